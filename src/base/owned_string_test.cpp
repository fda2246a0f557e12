/*
 * Pins down how the string class treats null, empty, long, binary and padded text. The cases state
 * exact lengths and pointers, so they also fix the size of the formatting buffer and the zero
 * bytes kept behind the data.
 */
#include "base/owned_string.h"

#include <gtest/gtest.h>
#include <string>

TEST ( CVexString, TellsNullFromEmpty )
{
	CVexString sNull;
	CVexString sEmpty ( "" );
	EXPECT_EQ ( nullptr, sNull.cstr () );
	EXPECT_EQ ( CVexString::EMPTY, sEmpty.cstr () );
	EXPECT_TRUE ( sNull == sEmpty );
	// Null and empty are equal, yet null sorts first, so the two operators differ on purpose here.
	EXPECT_TRUE ( sNull < sEmpty );
	EXPECT_FALSE ( sEmpty < sNull );
	EXPECT_FALSE ( sNull < sNull );
	// The string pointed at EMPTY, but what Leak hands over must be a heap array, since the caller
	// frees it with delete[].
	char * sLeaked = sEmpty.Leak ();
	EXPECT_STREQ ( "", sLeaked );
	delete[] sLeaked;
	EXPECT_EQ ( nullptr, sNull.Leak () );
}

TEST ( CVexString, CutsMessagesButNoPaths )
{
	std::string sLong ( 2000, 'x' );
	CVexString sText;
	EXPECT_EQ ( 1023, sText.SetSprintf ( "%s", sLong.c_str () ).Length () );
	// 1021 bytes and the three of the sign make 1024, one more than fits, so the whole sign goes.
	EXPECT_EQ ( 1021, sText.SetSprintf ( "%.1021s€", sLong.c_str () ).Length () ); // no part of a character
	EXPECT_EQ ( 2004, vexFormat ( "%s.vex", sLong.c_str () ).Length () );
	EXPECT_STREQ ( "", vexFormat ( "%s", "" ).cstr () );
}

TEST ( CVexString, KeepsBinaryData )
{
	CVexString sText ( "abcdefghijklmnop" );
	// The source lies inside the string's own buffer, so it must be copied before that buffer is
	// given up.
	sText.SetBinary ( sText.cstr () + 2, 14 );
	EXPECT_STREQ ( "cdefghijklmnop", sText.cstr () );
	sText.SetBinary ( "a\0b", 3 );
	// Eight bytes are compared: three of data and five zeros behind them.
	EXPECT_EQ ( 0, memcmp ( sText.cstr (), "a\0b\0\0\0\0", 8 ) );
	sText.SetBinary ( nullptr, 0 );
	EXPECT_EQ ( CVexString::EMPTY, sText.cstr () );
}

TEST ( CVexString, TrimsAndCompares )
{
	const struct
	{
		const char *sIn, *sOut;
	} dCases[] = { { " \t a b \n", "a b" }, { " \t ", "" }, { "", "" } };
	for ( const auto & tCase : dCases )
	{
		CVexString sText ( tCase.sIn );
		sText.Trim ();
		EXPECT_STREQ ( tCase.sOut, sText.cstr () );
	}
	CVexString sText ( "Index.New" );
	EXPECT_TRUE ( sText.Begins ( "Index" ) && sText.Ends ( ".New" ) );
	EXPECT_FALSE ( sText.Ends ( "a longer Index.New" ) || CVexString ().Begins ( "" ) );
	sText.ToLower ();
	EXPECT_STREQ ( "index.new", sText.cstr () );
}
