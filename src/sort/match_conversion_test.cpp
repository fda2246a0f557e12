/*
 * Runs the conversion on matches whose pools are small arrays in the test class. The first test
 * puts one value of many kinds into a row, converts it and reads the blocks back through the new
 * schema. The second feeds places that lead out of the pools, one column at a time, and expects 0
 * for them.
 */
#include "base/json/bson_format.h"
#include "base/refcount.h"
#include "index/packed_attrs.h"
#include "sort/match_conversion.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
class PoolConversion_c : public MatchesToNewSchema_c
{
public:
	using MatchesToNewSchema_c::MatchesToNewSchema_c;

	// The list at 1 has 2 values, 5 and 7. Read from 3, a list would claim 7 values where only 2
	// are left.
	const uint32_t m_dMva[6] = { 0, 2, 5, 7, 1, 9 };
	/// "abc" at 1, the 32-bit number 0x04030201 at 5
	const uint8_t m_dStrings[9] = { 0, 3, 'a', 'b', 'c', 1, 2, 3, 4 };

protected:
	VecTraits_T<const uint32_t> GetMVAPool ( const CVexMatch * ) override { return { m_dMva, 6 }; }
	VecTraits_T<const uint8_t> GetStringPool ( const CVexMatch * ) override { return { m_dStrings, 9 }; }
	bool GetArenaProhibitFlag ( const CVexMatch * ) override { return false; }
};
} // namespace

TEST ( MatchesToNewSchema, TakesValuesOutOfThePools )
{
	CVexSchema tOld;
	tOld.AddAttr ( { "gid", VEX_ATTR_INTEGER }, false );
	tOld.AddAttr ( { "title", VEX_ATTR_STRING }, false );
	tOld.AddAttr ( { "none", VEX_ATTR_STRING }, false );
	tOld.AddAttr ( { "tags", VEX_ATTR_UINT32SET }, false );
	tOld.AddAttr ( { "notags", VEX_ATTR_INT64SET }, false );
	tOld.AddAttr ( { "owned", VEX_ATTR_STRINGPTR }, true );
	tOld.AddAttr ( { "j.a", VEX_ATTR_JSON_FIELD }, true );
	tOld.AddAttr ( { "j.b", VEX_ATTR_JSON_FIELD }, true );
	tOld.AddAttr ( { "j.last", VEX_ATTR_JSON_FIELD }, true );
	tOld.AddAttr ( { "@int_str2ptr_title", VEX_ATTR_BIGINT }, true );
	CVexScopedPtr<CVexSchema> pNew ( vexCreateStandaloneSchema ( tOld ) );
	// The old schema has no such column, so nothing is copied to it and it must read as 0.
	pNew->AddAttr ( { "extra", VEX_ATTR_BIGINT }, true );

	// Columns without an entry in dStored keep 0, which stands for no string and no list.
	uint32_t dStatic[5] = {};
	const std::pair<const char *, uint64_t> dStored[] = { { "gid", 42 }, { "title", 1 }, { "tags", 1 } };
	for ( auto [sName, uValue] : dStored )
		vexSetRowAttr ( dStatic, tOld.GetAttr ( sName )->m_tLocator, uValue );
	uint8_t dOwned[] = { 'o' };
	CVexMatch tMatch;
	tMatch.m_uDocID = 7;
	tMatch.m_pStatic = dStatic;
	// Must come from new[], because the conversion hands this array to another match that frees
	// it.
	tMatch.m_pDynamic = new uint32_t[tOld.GetDynamicSize ()];
	// In the order of the dynamic columns, which begin at index 5. The true value lies at 9, the
	// very end of the string pool. The 77 has to give way to the pointer of the title's block.
	const uint64_t dComputed[] = { uint64_t ( vexPackPtrAttr ( dOwned, 1 ) ), uint64_t ( VEX_JSON_INT32 ) << 32 | 5,
		uint64_t ( VEX_JSON_NULL ) << 32 | 5, uint64_t ( VEX_JSON_TRUE ) << 32 | 9, 77 };
	for ( int i = 0; i < 5; i++ )
		tMatch.SetAttr ( tOld.GetAttr ( 5 + i ).m_tLocator, dComputed[i] );

	PoolConversion_c ( &tOld, pNew.Ptr () ).Process ( &tMatch );

	EXPECT_EQ ( 7u, tMatch.m_uDocID );
	EXPECT_EQ ( nullptr, tMatch.m_pStatic );
	auto fnValue = [&] ( const char * sName ) { return tMatch.GetAttr ( pNew->GetAttr ( sName )->m_tLocator ); };
	auto fnBlob = [&] ( const char * sName )
	{
		const uint8_t * pData;
		int iLength = vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( fnValue ( sName ) ), &pData );
		return std::string ( reinterpret_cast<const char *> ( pData ), size_t ( iLength ) );
	};
	EXPECT_EQ ( 42u, fnValue ( "gid" ) );
	EXPECT_EQ ( "abc", fnBlob ( "title" ) );
	// Two 32-bit numbers, lowest byte first. The length is given because the text would otherwise
	// end at the first zero.
	EXPECT_EQ ( std::string ( "\5\0\0\0\7\0\0\0", 8 ), fnBlob ( "tags" ) );
	EXPECT_EQ ( "o", fnBlob ( "owned" ) );
	// The type comes first, then the four bytes from place 5 of the pool.
	EXPECT_EQ ( "\1\1\2\3\4", fnBlob ( "j.a" ) );
	EXPECT_EQ ( "\13", fnBlob ( "j.last" ) ); // true, which takes no bytes
	for ( const char * sEmpty : { "none", "notags", "j.b", "extra" } )
		EXPECT_EQ ( 0u, fnValue ( sEmpty ) ) << sEmpty;
	// The same pointer, not just the same text.
	EXPECT_EQ ( fnValue ( "title" ), fnValue ( "@int_str2ptr_title" ) );
	// The row owns its blocks now, so they are released through the schema that knows which
	// columns have them.
	pNew->FreeDataPtrs ( tMatch );
}

/// As wrong bytes in the files of an index make them.
TEST ( MatchesToNewSchema, HasNothingWhereARowLeadsOutOfThePools )
{
	// String 8 finds a length of 4 with no bytes behind it. The number at 6 lacks its last byte.
	// False at 10 is one past the end, where 9 would still do.
	const struct
	{
		EVexAttr m_eType;
		uint64_t m_uValue;
	} dCases[] = { { VEX_ATTR_STRING, 9 }, { VEX_ATTR_STRING, 0xFFFFFFFF }, { VEX_ATTR_STRING, 8 },
		{ VEX_ATTR_JSON, 9 }, { VEX_ATTR_JSON, 8 }, { VEX_ATTR_JSON_FIELD, uint64_t ( VEX_JSON_INT32 ) << 32 | 6 },
		{ VEX_ATTR_JSON_FIELD, uint64_t ( VEX_JSON_STRING ) << 32 | 9 },
		{ VEX_ATTR_JSON_FIELD, uint64_t ( VEX_JSON_FALSE ) << 32 | 10 },
		{ VEX_ATTR_JSON_FIELD, uint64_t ( VEX_JSON_INT32 ) << 32 | 0xFFFFFFFF }, { VEX_ATTR_UINT32SET, 6 },
		{ VEX_ATTR_UINT32SET, 3 }, { VEX_ATTR_INT64SET, 0x7FFFFFFF }, { VEX_ATTR_UINT32SET, 0xFFFFFFFF } };
	for ( const auto & tCase : dCases )
	{
		CVexSchema tOld;
		tOld.AddAttr ( { "x", tCase.m_eType }, true );
		const CVexScopedPtr<CVexSchema> pNew ( vexCreateStandaloneSchema ( tOld ) );
		CVexMatch tMatch;
		tMatch.Reset ( tOld.GetDynamicSize () );
		tMatch.SetAttr ( tOld.GetAttr ( 0 ).m_tLocator, tCase.m_uValue );
		PoolConversion_c ( &tOld, pNew.Ptr () ).Process ( &tMatch );
		EXPECT_EQ ( 0u, tMatch.GetAttr ( pNew->GetAttr ( 0 ).m_tLocator ) ) << tCase.m_eType << " " << tCase.m_uValue;
	}
}
