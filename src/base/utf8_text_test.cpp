/*
 * Checks the UTF-8 decoder by a table of whole and broken sequences and by a round trip through
 * the encoder, and the smaller text helpers by single known results.
 */
#include "base/utf8_text.h"

#include <cerrno>
#include <gtest/gtest.h>
#include <string>

TEST ( Utf8, DecodesAndStopsWhereASequenceBreaks )
{
	const struct
	{
		const char * sText;
		int iCode, iBytes;
	} dCases[] = { { "a", 'a', 1 }, { "\xD0\xB0", 0x430, 2 }, { "\x80x", -1, 1 }, { "\xE2\x82", 0, 2 },
		{ "\xE2x", -1, 1 }, { "\xF8\x80\x80", -1, 1 }, { "\xC1\x81", 0x41, 2 }, { "\xF4\x8F\xBF\xBF", 0x10FFFF, 4 } };
	for ( const auto & tCase : dCases )
	{
		const uint8_t * pStart = reinterpret_cast<const uint8_t *> ( tCase.sText );
		const uint8_t * p = pStart;
		EXPECT_EQ ( tCase.iCode, vexUTF8Decode ( p ) ) << tCase.sText;
		// The cut sequence 0xE2 0x82 stops at the terminator after 2 bytes; in 0xE2 'x' the letter
		// stays unread after 1.
		EXPECT_EQ ( tCase.iBytes, p - pStart ) << tCase.sText;
	}
}

TEST ( Utf8, ReadsBackWhatItWrites )
{
	// Each code below 0x3000 is tried, then one in 997, which still reaches the three- and
	// four-byte forms.
	for ( int iCode = 1; iCode <= 0x10FFFF; iCode += iCode < 0x3000 ? 1 : 997 )
	{
		uint8_t dBytes[5] = {};
		int iBytes = vexUTF8Encode ( dBytes, iCode );
		const uint8_t * p = dBytes;
		ASSERT_EQ ( iCode, vexUTF8Decode ( p ) );
		ASSERT_EQ ( iBytes, p - dBytes );
		ASSERT_EQ ( iBytes, vexUtf8CharBytes ( dBytes[0] ) );
	}
}

TEST ( TextFunctions, GiveTheDocumentedTexts )
{
	char sBuffer[32];
	for ( int32_t iValue : { 0, -5, 2147483647, INT32_MIN } )
		EXPECT_EQ ( std::to_string ( iValue ), FormatInt32 ( sBuffer, iValue ) );

	uint8_t dBytes[10];
	// 300 is 2 * 128 + 44: the low group goes first as 44 + 0x80 = 0xAC, then 2.
	EXPECT_EQ ( 2, vexEncodeVLB8 ( dBytes, 300 ) );
	EXPECT_EQ ( 0xAC, dBytes[0] );
	EXPECT_EQ ( 2, dBytes[1] );

	const struct
	{
		const char *sPath, *sStripped;
	} dPaths[] = { { "/var/data/stop.txt", "stop.txt" }, { "data/stop.txt", "data/stop.txt" } };
	for ( const auto & tCase : dPaths )
	{
		CVexString sPath ( tCase.sPath );
		StripPath ( sPath );
		EXPECT_STREQ ( tCase.sStripped, sPath.cstr () );
	}
	EXPECT_TRUE ( strstr ( strerrorm ( EMFILE ), "ulimit -n" ) );
}
