/*
 * Checks where schemas place attributes in a row, how they find, compare and copy them, and how
 * packed values read back. The order in which a test adds columns matters, since each place
 * depends on the columns before. The last test passes a pointer value through a match, its clone
 * and the freeing of both.
 */
#include "base/checksum.h"
#include "index/packed_attrs.h"
#include "index/result_schema.h"

#include <gtest/gtest.h>

// The constructor takes only a type, so another width has to be set in the locator before the
// column is added.
static CVexColumnInfo BitField ( const char * sName, int iBits )
{
	CVexColumnInfo tCol ( sName, VEX_ATTR_INTEGER );
	tCol.m_tLocator.m_iBitCount = iBits;
	return tCol;
}

TEST ( CVexSchema, PacksBitsIntoTheFirstWordWithRoom )
{
	CVexSchema tSchema;
	const struct
	{
		CVexColumnInfo tCol;
		// In bits from the start of the row. b fills word 0, so c opens word 1; d takes two whole
		// words, and e goes back to bit 34, right behind c.
		int iOffset;
	} dCases[] = { { { "a", VEX_ATTR_BOOL }, 0 }, { BitField ( "b", 31 ), 1 }, { BitField ( "c", 2 ), 32 },
		{ { "d", VEX_ATTR_BIGINT }, 64 }, { { "e", VEX_ATTR_BOOL }, 34 }, { { "f", VEX_ATTR_TIMESTAMP }, 128 },
		{ { "g", VEX_ATTR_FLOAT }, 160 } };
	for ( const auto & tCase : dCases )
		tSchema.AddAttr ( tCase.tCol, false );
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
		EXPECT_EQ ( dCases[i].iOffset, tSchema.GetAttr ( i ).m_tLocator.m_iBitOffset ) << i;
	EXPECT_EQ ( 6, tSchema.GetRowSize () );
	EXPECT_EQ ( 0xC607E250BBC1DBBFULL, vexCalcLocatorHash ( { 32, 32, false }, VEX_FNV64_SEED ) );

	uint32_t dRow[6] = {};
	for ( uint32_t & uWord : dRow )
		uWord = 0x55555555;
	// All writes come before the first read, so that a value spilling into its neighbour can show.
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
		vexSetRowAttr ( dRow, tSchema.GetAttr ( i ).m_tLocator, i % 2 ? UINT64_MAX : 0 );
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		const CVexAttrLocator & tLoc = tSchema.GetAttr ( i ).m_tLocator;
		// Only the low bits are kept: b reads back as 31 ones.
		EXPECT_EQ ( i % 2 ? UINT64_MAX >> ( 64 - tLoc.m_iBitCount ) : 0, GetRowAttr ( dRow, tLoc ) ) << i;
	}
}

TEST ( CVexSchema, FindsNamesAlsoThroughItsHash )
{
	CVexSchema tSchema;
	// 60 attributes pass HASH_THRESH, 32, so that names are looked up both by scanning and by
	// hash.
	for ( int i = 0; i < 60; i++ )
	{
		// every third one goes to the middle, which shifts the hash links
		int iPos = i % 3 ? i : i / 2;
		tSchema.InsertAttr ( iPos, CVexColumnInfo ( vexFormat ( "Attr%d", i ).cstr (), VEX_ATTR_INTEGER ), false );
		for ( int j = 0; j <= i; j++ )
		{
			CVexString sName = vexFormat ( "attr%d", j );
			ASSERT_TRUE ( tSchema.GetAttr ( tSchema.GetAttrIndex ( sName.cstr () ) ).m_sName == sName );
		}
	}
	EXPECT_EQ ( -1, tSchema.GetAttrIndex ( "Attr1" ) );
	// Emptying the source shows that the copy has columns of its own.
	CVexSchema tCopy = tSchema;
	tSchema.Reset ();
	tCopy.RemoveAttr ( "attr5", false );
	// The gap is closed: 59 integers of one word each.
	EXPECT_EQ ( 59, tCopy.GetRowSize () );
	EXPECT_EQ ( -1, tCopy.GetAttrIndex ( "attr5" ) );
	EXPECT_GE ( tCopy.GetAttrIndex ( "attr59" ), 0 );
}

TEST ( CVexSchema, NamesTheFirstDifference )
{
	CVexSchema tFirst ( "one" );
	CVexSchema tSecond ( "two" );
	for ( CVexSchema * pSchema : { &tFirst, &tSecond } )
	{
		pSchema->AddField ( "title" );
		pSchema->AddAttr ( { "gid", VEX_ATTR_INTEGER }, false );
	}
	CVexString sError;
	EXPECT_TRUE ( tFirst.CompareTo ( tSecond, sError ) );
	tSecond.RemoveAttr ( "gid", false );
	tSecond.AddAttr ( { "gid", VEX_ATTR_BOOL }, false );
	EXPECT_FALSE ( tFirst.CompareTo ( tSecond, sError ) );
	EXPECT_STREQ (
		"attribute mismatch (me=one, in=two, idx=0, myattr=uint gid:32@0, inattr=bool gid:1@0)", sError.cstr () );
	EXPECT_EQ ( 0, tFirst.GetFieldIndex ( "TITLE" ) );
	EXPECT_TRUE ( CVexSchema::IsReserved ( "facet" ) && !CVexSchema::IsReserved ( "facets" ) );
}

TEST ( CVexSchema, LowersNamesUpToTheirPath )
{
	// Lowering ends at a dot or bracket, but goes on behind a closing quote.
	const struct
	{
		const char *sIn, *sOut;
	} dCases[] = { { "Foo.Bar", "foo.Bar" }, { "A['X']", "a['X']" }, { "'Ab'Cd", "'Ab'cd" } };
	for ( const auto & tCase : dCases )
		EXPECT_STREQ ( tCase.sOut, CVexColumnInfo ( tCase.sIn ).m_sName.cstr () );
}

TEST ( CVexRsetSchema, HidesAndAddsAttributes )
{
	CVexSchema tIndex;
	for ( const char * sName : { "a", "b", "c", "d", "e" } )
		tIndex.AddAttr ( { sName, VEX_ATTR_INTEGER }, false );
	CVexRsetSchema tRset;
	tRset = tIndex;
	tRset.RemoveStaticAttr ( 1 );
	// b is hidden by now, so 2 counts in a, c, d, e and hides d.
	tRset.RemoveStaticAttr ( 2 );
	tRset.AddAttr ( { "x", VEX_ATTR_STRINGPTR }, true );
	EXPECT_EQ ( 4, tRset.GetAttrsCount () );
	EXPECT_STREQ ( "c", tRset.GetAttr ( 1 ).m_sName.cstr () );
	EXPECT_EQ ( 2, tRset.GetAttrIndex ( "e" ) );
	EXPECT_EQ ( 3, tRset.GetAttrIndex ( "x" ) );
	EXPECT_EQ ( -1, tRset.GetAttrIndex ( "b" ) );
	// A hidden attribute has no index, yet its name still finds it.
	EXPECT_NE ( nullptr, tRset.GetAttr ( "b" ) );
	// Hidden attributes keep their words: 5 for the integers, and 2 for the pointer.
	EXPECT_EQ ( 7, tRset.GetRowSize () );
}

TEST ( PackedAttrs, ReadBackEveryLength )
{
	uint8_t dOut[8];
	// The pairs lie where 7 and 14 bits no longer hold the length.
	for ( int iLength : { 0, 127, 128, 16383, 16384, VEX_MAX_POOL_VALUE } )
	{
		const uint8_t * pData;
		int iBytes = vexPackStrlen ( dOut, iLength );
		EXPECT_EQ ( iLength, vexUnpackStr ( dOut, &pData ) );
		EXPECT_EQ ( dOut + iBytes, pData );
	}
	CVexSchema tSchema;
	tSchema.AddAttr ( { "s", VEX_ATTR_STRINGPTR }, true );
	tSchema.AddAttr ( { "t", VEX_ATTR_STRINGPTR }, true );
	CVexMatch tMatch, tClone;
	tMatch.Reset ( tSchema.GetRowSize () );
	uint8_t dValue[300] = { 1, 2, 3 };
	uint8_t * pBlob = vexPackPtrAttr ( dValue, 300 );
	// 300 is 2 * 128 + 44: the upper part comes first, its top bit set because another byte
	// follows.
	EXPECT_EQ ( 0x82, pBlob[0] );
	EXPECT_EQ ( 0x2C, pBlob[1] );
	tMatch.SetAttr ( tSchema.GetAttr ( 0 ).m_tLocator, uint64_t ( pBlob ) );
	tSchema.CloneMatch ( tClone, tMatch );
	// The original goes first, so the clone must hold a value of its own, which is freed at the
	// end.
	tSchema.FreeDataPtrs ( tMatch );
	const uint8_t * pData;
	auto pCloned = reinterpret_cast<const uint8_t *> ( tClone.GetAttr ( tSchema.GetAttr ( 0 ).m_tLocator ) );
	EXPECT_EQ ( 300, vexUnpackPtrAttr ( pCloned, &pData ) );
	EXPECT_EQ ( 3, pData[2] );
	tSchema.FreeDataPtrs ( tClone );
}
