/*
 * Tests the folding of code points and the comparers behind CmpFn(). The first test condenses the
 * weights of whole blocks into one checksum and adds single cases; the second runs a table of text
 * pairs through three storage forms and expects the same sign from each.
 */
#include "query/collation.h"

#include "base/checksum.h"
#include "index/packed_attrs.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

TEST ( Collation, FoldsEveryCodeOfTheBlocksWithLetters )
{
	// Two bytes for each weight, the lower first: 8 blocks of 256 codes make 4096 bytes.
	std::string sWeights;
	for ( int iBlock : { 0, 1, 2, 3, 4, 5, 0x1E, 0x1F } )
		for ( int iLow = 0; iLow < 256; iLow++ )
		{
			const int iWeight = FoldUtf8GeneralCI ( iBlock << 8 | iLow );
			sWeights += { char ( iWeight ), char ( iWeight >> 8 ) };
		}
	EXPECT_EQ ( 0x1C192E38u, vexCRC32 ( sWeights.data (), int64_t ( sWeights.size () ) ) );

	const struct
	{
		// The codes that stay as they are include one above 0xFFFF and one below zero, which
		// FoldUtf8GeneralCI() returns before it looks at the table.
		int m_iCode, m_iWeight;
	} dCases[] = { { 0x2170, 0x2160 }, { 0x2180, 0x2180 }, { 0x24E9, 0x24CF }, { 0xFF41, 0xFF21 }, { 0xFF5B, 0xFF5B },
		{ 0x3042, 0x3042 }, { 0x1F600, 0x1F600 }, { -1, -1 } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.m_iWeight, FoldUtf8GeneralCI ( tCase.m_iCode ) ) << tCase.m_iCode;
}

TEST ( Collation, OrdersTextsAlikeInEveryStorage )
{
	// Longer than the 1024-byte stack buffers of vexCollateLibcCS(), so that its heap copy is
	// tested too.
	const std::string sLong ( 2000, 'x' );
	const struct
	{
		EVexCollation m_eCollation;
		std::string m_sLeft, m_sRight;
		int m_iSign;
	} dCases[] = { { VEX_COLLATION_UTF8_GENERAL_CI, "é", "E", 0 }, { VEX_COLLATION_UTF8_GENERAL_CI, "ß", "s", 0 },
		{ VEX_COLLATION_UTF8_GENERAL_CI, "ß", "ss", -1 }, { VEX_COLLATION_UTF8_GENERAL_CI, "й", "и", 1 },
		{ VEX_COLLATION_UTF8_GENERAL_CI, "æ", "ae", 1 }, { VEX_COLLATION_UTF8_GENERAL_CI, "abc", "ABCD", -1 },
		{ VEX_COLLATION_UTF8_GENERAL_CI, "\xC3", "\xC3", 0 }, { VEX_COLLATION_UTF8_GENERAL_CI, "\xC3", "a", -1 },
		{ VEX_COLLATION_UTF8_GENERAL_CI, "", "a", -1 }, { VEX_COLLATION_LIBC_CI, "Red", "rED", 0 },
		{ VEX_COLLATION_LIBC_CI, "red", "Redder", -1 }, { VEX_COLLATION_LIBC_CS, "red", "Red", 1 },
		{ VEX_COLLATION_LIBC_CS, "ab", "abc", -1 }, { VEX_COLLATION_LIBC_CS, sLong + "b", sLong + "a", 1 },
		{ VEX_COLLATION_LIBC_CS, sLong, sLong + "a", -1 }, { VEX_COLLATION_BINARY, "red", "Red", 1 },
		{ VEX_COLLATION_BINARY, "a", "", 1 }, { VEX_COLLATION_BINARY, "", "", 0 } };
	// Comparers differ in the size of their results, as memcmp() and differences of lengths do, so
	// they are reduced to -1, 0 or 1.
	const auto fnSign = [] ( int iValue ) { return ( iValue > 0 ) - ( iValue < 0 ); };
	for ( const auto & tCase : dCases )
	{
		SCOPED_TRACE ( tCase.m_sLeft.substr ( 0, 20 ) + " " + tCase.m_sRight.substr ( 0, 20 ) );
		const VexStringCmp_fn fnCmp = CmpFn ( tCase.m_eCollation );
		// blocks of their exact sizes, so that a sanitizer sees a step too far
		std::unique_ptr<uint8_t[]> dPool[2], dPlain[2];
		const uint8_t * dPacked[2];
		const std::string * dTexts[] = { &tCase.m_sLeft, &tCase.m_sRight };
		int dLengths[2];
		for ( int i = 0; i < 2; i++ )
		{
			const std::string & sText = *dTexts[i];
			dLengths[i] = int ( sText.size () );
			uint8_t dPrefix[3];
			// The STATIC form is the packed length followed directly by the bytes, without a
			// closing zero.
			const int iPrefix = vexPackStrlen ( dPrefix, dLengths[i] );
			dPool[i] = std::make_unique<uint8_t[]> ( size_t ( iPrefix ) + sText.size () );
			std::copy_n ( dPrefix, iPrefix, dPool[i].get () );
			std::copy ( sText.begin (), sText.end (), dPool[i].get () + iPrefix );
			dPlain[i] = std::make_unique<uint8_t[]> ( sText.size () );
			std::copy ( sText.begin (), sText.end (), dPlain[i].get () );
			// This allocates a packed copy, which the loop at the end of the case has to free.
			dPacked[i] = vexPackPtrAttr ( dPlain[i].get (), dLengths[i] );
		}
		// STATIC and PACKED values carry their own length, so the zeros passed here are
		// overwritten; PLAIN below needs the real lengths.
		EXPECT_EQ (
			tCase.m_iSign, fnSign ( fnCmp ( dPool[0].get (), dPool[1].get (), StringSource_e::STATIC, 0, 0 ) ) );
		EXPECT_EQ ( tCase.m_iSign, fnSign ( fnCmp ( dPacked[0], dPacked[1], StringSource_e::PACKED, 0, 0 ) ) );
		EXPECT_EQ ( tCase.m_iSign,
			fnSign ( fnCmp ( dPlain[0].get (), dPlain[1].get (), StringSource_e::PLAIN, dLengths[0], dLengths[1] ) ) );
		for ( const uint8_t * pPacked : dPacked )
			vexDeallocatePacked ( pPacked );
	}
}
