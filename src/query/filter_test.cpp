/*
 * Builds conditions, turns them into filters and compares what passes with results worked out by
 * hand or by a plain set lookup. Values(), With() and Fractions() make one condition per call, and
 * Table_t gives the schema and the packed rows they refer to. A test hands them to
 * vexCreateFilter() for one condition or to vexCreateFilters() for a whole context, then asks the
 * filter about a CVexMatch. Other tests print conditions as query text, compare and hash them,
 * check the depth of a tree or test bare numbers. The random tests use fixed seeds, so a failure
 * can be repeated.
 */
#include "query/filter_factory.h"

#include "index/filter_fixture.h"
#include "query/filter_text.h"
#include "query/percolate_filter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <random>
#include <set>

namespace
{
// The type stays at its default, which has to be FILTER_INTVALUES for texts such as "a=5" in
// ReadsLikeAQuery to come out.
CVexFilterSettings Values ( const char * sAttr, std::initializer_list<int64_t> dValues )
{
	CVexFilterSettings tFilter;
	tFilter.m_sAttrName = sAttr;
	tFilter.m_dValues = dValues;
	return tFilter;
}

// Changes its own copy, so the condition passed in stays as it was. The plain function pointer
// accepts lambdas only if they capture nothing.
CVexFilterSettings With ( CVexFilterSettings tFilter, void ( *fnChange ) ( CVexFilterSettings & ) )
{
	fnChange ( tFilter );
	return tFilter;
}

// A missing end keeps the default of the settings, and that default must count as no bound: {} and
// 2.5 are expected to print as "price<=2.500000".
CVexFilterSettings Fractions ( const char * sAttr, std::optional<float> tMin, std::optional<float> tMax )
{
	CVexFilterSettings tFilter;
	tFilter.m_sAttrName = sAttr;
	tFilter.m_eType = FILTER_FLOATRANGE;
	tFilter.m_fMinValue = tMin.value_or ( tFilter.m_fMinValue );
	tFilter.m_fMaxValue = tMax.value_or ( tFilter.m_fMaxValue );
	return tFilter;
}

/// Rows with the columns gid (32 bits), small (5 bits), price (float) and big (64 bits).
struct Table_t
{
	CVexSchema m_tSchema;
	CreateFilterContext_t m_tCtx;

	Table_t ()
	{
		CVexColumnInfo tSmall ( "small", VEX_ATTR_INTEGER );
		// Narrowed before AddAttr() gets the column. Five bits hold 0 to 31, so small values must
		// stay in that range.
		tSmall.m_tLocator.m_iBitCount = 5;
		m_tSchema.AddAttr ( { "gid", VEX_ATTR_INTEGER }, false );
		m_tSchema.AddAttr ( tSmall, false );
		m_tSchema.AddAttr ( { "price", VEX_ATTR_FLOAT }, false );
		m_tSchema.AddAttr ( { "big", VEX_ATTR_BIGINT }, false );
		m_tSchema.AddAttr ( { "mva", VEX_ATTR_UINT32SET }, false );
		// Points into this same object: a copy of Table_t would still refer to the schema of the
		// one it was copied from.
		m_tCtx.m_pSchema = &m_tSchema;
	}
	std::vector<uint32_t> Row ( uint64_t uDocid, int iGid, int iSmall, float fPrice, int64_t iBig ) const
	{
		// The vector starts zeroed, so mva, which is not among the values below, reads as 0.
		std::vector<uint32_t> dRow ( m_tSchema.GetStride () );
		// The document id takes the first two words, low half first; vexRowAttrs() finds the
		// attributes behind it.
		dRow[0] = uint32_t ( uDocid );
		dRow[1] = uint32_t ( uDocid >> 32 );
		// In the order of the AddAttr() calls, since the index i below picks both value and
		// column. The price goes in as its bit pattern, not converted to an integer.
		const uint64_t dValues[] = {
			uint64_t ( iGid ), uint64_t ( iSmall ), std::bit_cast<uint32_t> ( fPrice ), uint64_t ( iBig ) };
		for ( int i = 0; i < 4; i++ )
			vexSetRowAttr ( vexRowAttrs ( dRow.data () ), m_tSchema.GetAttr ( i ).m_tLocator, dValues[i] );
		return dRow;
	}
};
} // namespace

TEST ( Filter, PassesRowsAndSkipsBlocks )
{
	Table_t tTable;
	const std::vector<uint32_t> dRow = tTable.Row ( 7, 10, 3, 2.5f, -5 );
	// The block spans ids 5 to 9, gid 10 to 20, small 1 to 3, price 2.5 to 4.5 and big -9 to 20.
	// The row tested lies inside all of these.
	const std::vector<uint32_t> dMin = tTable.Row ( 5, 10, 1, 2.5f, -9 );
	const std::vector<uint32_t> dMax = tTable.Row ( 9, 20, 3, 4.5f, 20 );
	const auto fnOpen = [] ( CVexFilterSettings & t ) { t.m_bHasEqualMin = t.m_bHasEqualMax = false; };
	const auto fnExclude = [] ( CVexFilterSettings & t ) { t.m_bExclude = true; };
	const struct
	{
		CVexFilterSettings m_tFilter;
		// For the row with gid 10. The value -4294967286 is 10 - 2^32, so its low 32 bits equal
		// 10, yet it must not match.
		bool m_bRow;
		// False means that no row of the block can pass. An open range from 10 to 15 rejects gid
		// 10 but keeps the block, which may hold 11; an open one from 20 to 30 drops it, as 20 is
		// its greatest gid. A weight is not in the rows, so a condition on it keeps the block even
		// when the match fails.
		bool m_bBlock;
	} dCases[] = {
		{ RangeFilter ( "gid", 10, 15 ), true, true },
		{ With ( RangeFilter ( "gid", 10, 15 ), fnOpen ), false, true },
		{ With ( RangeFilter ( "gid", 20, 30 ), fnOpen ), false, false },
		{ RangeFilter ( "gid", 20, 30 ), false, true },
		{ With ( RangeFilter ( "gid", 12, 5 ), [] ( CVexFilterSettings & t ) { t.m_bOpenLeft = true; } ), false,
			false },
		{ With ( RangeFilter ( "gid", 5, 1 ), [] ( CVexFilterSettings & t ) { t.m_bOpenRight = true; } ), true, true },
		{ With ( RangeFilter ( "gid", 50, 60 ), fnExclude ), true, true },
		{ Values ( "gid", { 10 } ), true, true },
		{ Values ( "gid", { -4294967286 } ), false, false },
		{ Values ( "gid", { 1, 9, 10, 90 } ), true, true },
		{ Values ( "gid", { 1, 9, 21, 90 } ), false, false },
		{ Values ( "gid", { 90, 10, 9, 1 } ), true, true },
		{ Values ( "small", { 3 } ), true, true },
		{ Values ( "big", { -5 } ), true, true },
		{ RangeFilter ( "big", -10, -6 ), false, true },
		{ RangeFilter ( "price", 2, 3 ), true, true },
		{ Values ( "price", { 2 } ), false, false },
		{ Fractions ( "price", 2.5f, 2.5f ), true, true },
		{ Fractions ( "price", 2.5f, {} ), true, true },
		{ Fractions ( "price", 4.6f, {} ), false, false },
		{ Fractions ( "-price", {}, -2.0f ), true, true },
		{ RangeFilter ( "@id", 0, -1 ), true, true },
		{ RangeFilter ( "@id", 1, 4 ), false, false },
		{ Values ( "@id", { 2, 7 } ), true, true },
		{ Values ( "@id", { -9, -3, 2, 4 } ), false, false },
		{ Values ( "@id", { -9, -3, 2, 7 } ), true, true },
		{ RangeFilter ( "@weight", -3, -1 ), true, true },
		{ Values ( "@weight", { 1 } ), false, true },
	};
	CVexMatch tMatch;
	tMatch.m_uDocID = 7;
	tMatch.m_iWeight = -2;
	// Ids compare as unsigned numbers, weights as signed ones: the range 0 to -1 on @id lets id 7
	// through, while -3 to -1 on @weight lets -2 through.
	tMatch.m_pStatic = vexRowAttrs ( dRow.data () );
	for ( size_t i = 0; i < std::size ( dCases ); i++ )
	{
		CVexString sError;
		std::unique_ptr<IVexFilter> pFilter ( vexCreateFilter ( dCases[i].m_tFilter, tTable.m_tCtx, sError ) );
		ASSERT_TRUE ( pFilter ) << i << sError.cstr ();
		EXPECT_EQ ( dCases[i].m_bRow, pFilter->Eval ( tMatch ) ) << i;
		EXPECT_EQ ( dCases[i].m_bBlock, pFilter->EvalBlock ( dMin.data (), dMax.data () ) ) << i;
	}
}

TEST ( Filter, RefusesWhatItCannotTest )
{
	Table_t tTable;
	const struct
	{
		// Two values on a float column are refused, whereas the single value 2 in the test above
		// is taken as the range 2 to 2.
		CVexFilterSettings m_tFilter;
		const char * m_sError;
	} dCases[] = {
		{ RangeFilter ( "nope", 1, 2 ), "no such filter attribute 'nope'" },
		{ RangeFilter ( "@count", 1, 2 ), "unsupported filter column '@count'" },
		{ Values ( "price", { 1, 2 } ), "unsupported filter type 'intvalues' on float column" },
		{ With ( RangeFilter ( "@id", 1, 2 ), [] ( CVexFilterSettings & t ) { t.m_eType = FILTER_FLOATRANGE; } ),
			"unsupported filter type 'floatrange' on @id" },
		{ With ( RangeFilter ( "gid", 1, 2 ), [] ( CVexFilterSettings & t ) { t.m_eType = FILTER_STRINGLIST; } ),
			"unsupported filter type '(filter-type-6)' on int column" },
	};
	for ( const auto & tCase : dCases )
	{
		CVexString sError;
		EXPECT_EQ ( nullptr, vexCreateFilter ( tCase.m_tFilter, tTable.m_tCtx, sError ) );
		EXPECT_STREQ ( tCase.m_sError, sError.cstr () );
	}
}

TEST ( Filter, CombinesConditionsAndKillLists )
{
	Table_t tTable;
	const vex::Vector_T<CVexFilterSettings> dFilters = { RangeFilter ( "@id", 1, 500 ),
		Values ( "@id", { 3, 7, 100, 400 } ), RangeFilter ( "@weight", 5, 10 ), RangeFilter ( "@id", 7, 400 ) };
	// Holds 300 to 499 and is filled completely before its address goes into dKill, since growing
	// could move the numbers.
	std::vector<uint64_t> dLong;
	for ( uint64_t i = 0; i < 200; i++ )
		dLong.push_back ( 300 + i );
	const uint64_t dShort[] = { 7, 8 };
	const vex::Vector_T<KillListTrait_t> dKill = {
		{ dShort, 2 }, { dLong.data (), int64_t ( dLong.size () ) }, KillListTrait_t () };
	tTable.m_tCtx.m_pFilters = &dFilters;
	tTable.m_tCtx.m_pKillList = &dKill;
	CVexString sError;
	ASSERT_TRUE ( vexCreateFilters ( tTable.m_tCtx, sError ) );

	// Sets just the id and the weight, not the row, so the filters given here must not read
	// attributes.
	const auto fnPassed = [] ( IVexFilter & tFilter )
	{
		std::string sPassed;
		for ( uint64_t uDocid : { 3, 7, 100, 400, 600 } )
		{
			CVexMatch tMatch;
			tMatch.m_uDocID = uDocid;
			tMatch.m_iWeight = 6;
			if ( tFilter.Eval ( tMatch ) )
				sPassed += std::to_string ( uDocid ) + " ";
		}
		return sPassed;
	};
	// Id 3 lies below the range 7 to 400, 7 is in the short kill list, 400 in the long one and 600
	// is out of range; that leaves 100. The empty third list kills nothing.
	EXPECT_EQ ( "100 ", fnPassed ( *tTable.m_tCtx.m_pFilter ) );
	EXPECT_FALSE ( tTable.m_tCtx.m_pFilter->m_bUsesAttrs );
	// The weight condition is split off into a filter of its own: weight 6 lies in 5 to 10, so
	// even killed ids and 600 pass here.
	EXPECT_EQ ( "3 7 100 400 600 ", fnPassed ( *tTable.m_tCtx.m_pWeightFilter ) );

	// the first and the last condition, or neither the first; in a search without words a weight decides nothing apart
	const vex::Vector_T<FilterTreeItem_t> dTree = {
		{ -1, -1, 0, false }, { -1, -1, 3, false }, { 0, 1, -1, false }, { -1, -1, 2, false }, { 2, 3, -1, true } };
	// A fresh context without kill lists, so that ids 7 and 400 can pass again.
	CreateFilterContext_t tTreeCtx;
	tTreeCtx.m_pSchema = &tTable.m_tSchema;
	tTreeCtx.m_pFilters = &dFilters;
	tTreeCtx.m_pFilterTree = &dTree;
	ASSERT_TRUE ( vexCreateFilters ( tTreeCtx, sError ) );
	// Id 600 fails the first branch of the OR but passes by its weight. No condition on ids can
	// therefore reject a document before the weight is known, and the whole tree ends up in the
	// weight filter.
	EXPECT_FALSE ( tTreeCtx.m_pFilter );
	EXPECT_EQ ( "3 7 100 400 600 ", fnPassed ( *tTreeCtx.m_pWeightFilter ) );

	// Joins the range 1 to 500, the list 3, 7, 100, 400 and the range 7 to 400. Merged or not,
	// they must leave 7, 100 and 400.
	IVexFilter * pChain = nullptr;
	for ( int i : { 0, 1, 3 } )
		pChain = vexJoinFilters ( pChain, vexCreateFilter ( dFilters[i], tTreeCtx, sError ) );
	// From here on only the returned pointer is used and owned.
	std::unique_ptr<IVexFilter> pOptimized ( pChain->Optimize () );
	EXPECT_EQ ( "7 100 400 ", fnPassed ( *pOptimized ) );
}

TEST ( Filter, FindsKilledDocumentsInAnyOrder )
{
	std::mt19937 tRandom ( 1 );
	for ( int iLists : { 1, 2, 40 } )
		for ( uint64_t uMaxID : { 30u, 3000u } )
		{
			std::vector<std::set<uint64_t>> dSets ( static_cast<size_t> ( iLists ) );
			std::vector<std::vector<uint64_t>> dLists;
			vex::Vector_T<KillListTrait_t> dKill;
			std::set<uint64_t> dAll;
			for ( std::set<uint64_t> & dSet : dSets )
			{
				// The count is 0 to 299, so a list may be empty. The set sorts the ids and drops
				// duplicates.
				for ( uint32_t uLeft = tRandom () % 300; uLeft; uLeft-- )
					dSet.insert ( 1 + tRandom () % uMaxID );
				dAll.insert ( dSet.begin (), dSet.end () );
				dLists.emplace_back ( dSet.begin (), dSet.end () );
				// The address stays good while dLists grows, because moving an inner vector hands
				// over its buffer without moving the numbers.
				dKill.Add ( { dLists.back ().data (), int64_t ( dSet.size () ) } );
			}
			const std::unique_ptr<IVexFilter> pFilter ( vexCreateFilter ( dKill ) );
			std::vector<uint64_t> dIds;
			// Goes two ids past the largest that can be killed, to test behind the end of the
			// lists too.
			for ( uint64_t uID = 1; uID <= uMaxID + 2; uID++ )
				dIds.push_back ( uID );
			// One filter gets the ids ascending, then descending, then shuffled, so an answer that
			// depended on the id asked before would show up.
			std::vector<uint64_t> dOrder = dIds;
			dOrder.insert ( dOrder.end (), dIds.rbegin (), dIds.rend () );
			std::shuffle ( dIds.begin (), dIds.end (), tRandom );
			dOrder.insert ( dOrder.end (), dIds.begin (), dIds.end () );
			for ( uint64_t uID : dOrder )
			{
				CVexMatch tMatch;
				tMatch.m_uDocID = uID;
				ASSERT_EQ ( !dAll.contains ( uID ), pFilter->Eval ( tMatch ) ) << uID << " of " << iLists;
			}
		}
}

/// Whoever skips the others must lose none, in any combination of conditions and up to the greatest ids.
TEST ( Filter, KnowsTheNextIdsThatMayPass )
{
	std::mt19937 tRandom ( 3 );
	std::vector<uint64_t> dIds;
	// Three runs of 20 ids: from 1, across 2^63, where a signed reading turns negative, and just
	// below DOCID_MAX. They must stay in ascending order for the skipping loop below.
	for ( const uint64_t uFirst : { uint64_t ( 1 ), ( uint64_t ( 1 ) << 63 ) - 10, DOCID_MAX - 20 } )
		for ( uint64_t i = 0; i < 20; i++ )
			dIds.push_back ( uFirst + i );
	// About eight draws in nine hit one of these ids; the others give 0 or what 0 - 1 wraps around
	// to.
	const auto fnID = [&] { return int64_t ( tRandom () % 9 ? dIds[tRandom () % dIds.size ()] : tRandom () % 2 - 1 ); };
	Table_t tTable;
	const std::vector<uint32_t> dRow = tTable.Row ( 1, 10, 3, 2.5f, -5 );
	CVexMatch tMatch;
	tMatch.m_pStatic = vexRowAttrs ( dRow.data () );
	int iSkipped = 0;
	for ( int iRound = 0; iRound < 5000; iRound++ )
	{
		vex::Vector_T<CVexFilterSettings> dFilters;
		// The limit is drawn again on each pass: the first condition is certain, a fourth is the
		// most there can be.
		for ( uint32_t i = 0; i <= tRandom () % 4; i++ )
		{
			CVexFilterSettings & tFilter = dFilters.Add ( RangeFilter ( "@id", fnID (), fnID () ) );
			if ( tRandom () % 2 )
				tFilter = Values ( "@id", { fnID (), fnID (), fnID () } );
			else if ( tRandom () % 8 == 0 )
				tFilter = RangeFilter ( "gid", 1, 20 );
			// These flags come last because the assignments above replace the whole object.
			tFilter.m_bExclude = tRandom () % 8 == 0;
			tFilter.m_bHasEqualMin = tRandom () % 3;
			tFilter.m_bHasEqualMax = tRandom () % 3;
			tFilter.m_bOpenLeft = tRandom () % 3 == 0;
			tFilter.m_bOpenRight = tRandom () % 3 == 0;
		}
		const vex::Vector_T<FilterTreeItem_t> dTree = {
			{ -1, -1, 0, false }, { -1, -1, 1, false }, { 0, 1, -1, tRandom () % 2 == 0 } };
		CreateFilterContext_t tCtx;
		tCtx.m_pSchema = &tTable.m_tSchema;
		tCtx.m_pFilters = &dFilters;
		// The tree names conditions 0 and 1, so it fits exactly two; with another number they are
		// simply joined by AND.
		tCtx.m_pFilterTree = dFilters.GetLength () == 2 ? &dTree : nullptr;
		CVexString sError;
		ASSERT_TRUE ( vexCreateFilters ( tCtx, sError ) ) << sError.cstr ();
		for ( size_t i = 0; i < dIds.size (); i++ )
		{
			const IdRun_t tRun = tCtx.m_pFilter->GetNextIds ( dIds[i] );
			ASSERT_LE ( dIds[i], tRun.m_uFirst );
			ASSERT_LE ( tRun.m_uFirst, tRun.m_uLast );
			// The ids from the one asked for up to the start of the run are those a caller would
			// skip, so Eval() has to reject them all.
			for ( size_t j = i; j < dIds.size () && dIds[j] < tRun.m_uFirst; j++, iSkipped++ )
			{
				tMatch.m_uDocID = dIds[j];
				ASSERT_FALSE ( tCtx.m_pFilter->Eval ( tMatch ) ) << iRound << ", " << dIds[j];
			}
		}
	}
	// Guards against a GetNextIds() that just returns the id it was given, which would pass the
	// checks above. An id counts again for each start before it, so a round can add at most 60 +
	// 59 + ... + 1 = 1830.
	EXPECT_LT ( 1000000, iSkipped );
}

TEST ( Filter, ReadsLikeAQuery )
{
	const auto fnExclude = [] ( CVexFilterSettings & t ) { t.m_bExclude = true; };
	const auto fnHalf = [] ( CVexFilterSettings & t ) { t.m_bHasEqualMax = false; };
	const auto fnTags = [] ( CVexFilterSettings & t )
	{
		t.m_eType = FILTER_STRINGLIST;
		t.m_eMvaFunc = MVA_FUNC_ANY;
		t.m_dStrings = { "red", "green" };
	};
	const struct
	{
		CVexFilterSettings m_tFilter;
		// The lists are printed with a limit of 5: ten values lose their middle, six do not. An
		// excluded half-open range turns its one comparison round, so NOT a>=3 reads a<3.
		const char * m_sText;
	} dCases[] = {
		{ Values ( "a", { 5 } ), "a=5" },
		{ With ( Values ( "a", { 5 } ), fnExclude ), "a!=5" },
		{ Values ( "name", { 1, 2, 3, 4, 5, 6, 7, 8, 9, 10 } ), "name IN (1,2,3,...8,9,10)" },
		{ Values ( "name", { 1, 2, 3, 4, 5, 6 } ), "name IN (1,2,3,4,5,6)" },
		{ RangeFilter ( "a", INT64_MIN, INT64_MAX ), "a<=9223372036854775807" },
		{ RangeFilter ( "@id", 0, 9 ), "@id<=9" },
		{ With ( RangeFilter ( "a", 3, INT64_MAX ), fnExclude ), "a<3" },
		{ RangeFilter ( "a", 3, 9 ), "a BETWEEN 3 AND 9" },
		{ With ( RangeFilter ( "price", 5, 10 ), fnHalf ), "5<=price<10" },
		{ With ( RangeFilter ( "a", 3, 9 ),
			  [] ( CVexFilterSettings & t ) { t.m_bHasEqualMin = t.m_bHasEqualMax = false; } ),
			"a BETWEEN 4 AND 8" },
		{ With ( RangeFilter ( "gid", 5, 10 ),
			  [] ( CVexFilterSettings & t )
			  {
				  t.m_bHasEqualMax = false;
				  t.m_bExclude = true;
			  } ),
			"NOT 5<=gid<10" },
		{ With ( RangeFilter ( "@id", 0, 9 ), fnHalf ), "@id<9" },
		{ Fractions ( "price", 0.1f, 2.5f ), "price BETWEEN 0.100000 AND 2.500000" },
		{ Fractions ( "price", 0.1f, {} ), "price>=0.100000" },
		{ Fractions ( "price", {}, 2.5f ), "price<=2.500000" },
		{ With ( Values ( "tags", {} ), fnTags ), "tags ANY ('red', 'green')" },
		{ With ( Values ( "tags", {} ),
			  [] ( CVexFilterSettings & t )
			  {
				  t.m_eType = FILTER_STRINGLIST;
				  t.m_dStrings = { "", "a','b", "\\" };
			  } ),
			"tags IN ('', 'a\\',\\'b', '\\\\')" },
		{ With ( Values ( "title", {} ),
			  [] ( CVexFilterSettings & t )
			  {
				  t.m_eType = FILTER_STRING;
				  t.m_dStrings = { "it's" };
			  } ),
			"title='it\\'s'" },
		{ With ( Values ( "a", {} ), [] ( CVexFilterSettings & t ) { t.m_eType = FILTER_NULL; } ), "a IS NOT NULL" },
	};
	for ( const auto & tCase : dCases )
	{
		StringBuilder_c tBuf;
		FormatFilterQL ( tCase.m_tFilter, tBuf, 5 );
		EXPECT_STREQ ( tCase.m_sText, tBuf.cstr () );
	}

	const vex::Vector_T<CVexFilterSettings> dFilters = {
		Values ( "a", { 1 } ), Values ( "b", { 2 } ), Values ( "c", { 3 } ) };
	const vex::Vector_T<FilterTreeItem_t> dTree = {
		{ -1, -1, 0, false }, { -1, -1, 1, false }, { 0, 1, -1, true }, { -1, -1, 2, false }, { 2, 3, -1, false } };
	StringBuilder_c tBuf;
	FormatFiltersQL ( dFilters, &dTree, tBuf, 5 );
	EXPECT_STREQ ( "(a=1 OR b=2) AND c=3", tBuf.cstr () );
	// The formatter appends, so the text of the tree has to go first.
	tBuf.Clear ();
	FormatFiltersQL ( dFilters, nullptr, tBuf, 5 );
	EXPECT_STREQ ( "a=1 AND b=2 AND c=3", tBuf.cstr () );
}

TEST ( Filter, SaysHowMuchStackATreeNeeds )
{
	vex::Vector_T<FilterTreeItem_t> dTree = { { -1, -1, 0, false } };
	// Grows a chain to the left: each new operator joins the previous root, at length - 2, with
	// the leaf just added, at length - 1. Both indexes are computed before Add() lengthens the
	// list. The result has 2049 nested operators.
	for ( int i = 1; i < 2050; i++ )
	{
		dTree.Add ( { -1, -1, i, false } );
		dTree.Add ( { int ( dTree.GetLength () ) - 2, int ( dTree.GetLength () ) - 1, -1, true } );
	}
	CVexString sError;
	EXPECT_FALSE ( vexIsFilterTreeSound ( dTree, 2050, sError ) );
	EXPECT_TRUE ( sError.Begins ( "filter tree too deep, not enough stack (thread_stack=" ) ) << sError.cstr ();
	// Keeps the first leaf and 1000 pairs. Children stand before their parents, so the cut leaves
	// no dangling index, and an odd length ends on an operator, which is the root.
	dTree.Resize ( 2001 );
	EXPECT_TRUE ( vexIsFilterTreeSound ( dTree, 2050, sError ) );
}

TEST ( Filter, ComparesAndHashesConditions )
{
	EXPECT_TRUE ( RangeFilter ( "a", 1, 2 ) == RangeFilter ( "a", 1, 2 ) );
	// The attribute name does not enter the hash, so equal hashes alone don't show that two
	// conditions are about the same attribute.
	EXPECT_EQ ( RangeFilter ( "a", 1, 2 ).GetHash (), RangeFilter ( "b", 1, 2 ).GetHash () );
	EXPECT_NE ( RangeFilter ( "a", 1, 2 ).GetHash (), RangeFilter ( "a", 1, 3 ).GetHash () );
	CVexFilterSettings tOpen = RangeFilter ( "a", 1, 2 );
	tOpen.m_bHasEqualMax = false;
	EXPECT_FALSE ( tOpen == RangeFilter ( "a", 1, 2 ) );
	EXPECT_NE ( RangeFilter ( "a", 1, 2 ).GetHash (), tOpen.GetHash () );
	const CVexFilterSettings tAll =
		With ( RangeFilter ( "a", 1, 2 ), [] ( CVexFilterSettings & t ) { t.m_eMvaFunc = MVA_FUNC_ALL; } );
	EXPECT_FALSE ( tAll == RangeFilter ( "a", 1, 2 ) );
	EXPECT_NE ( RangeFilter ( "a", 1, 2 ).GetHash (), tAll.GetHash () );
	// Fixed numbers catch a change in how nodes are hashed even if different nodes still get
	// different hashes.
	EXPECT_EQ ( 0x756e7bbd3d79f197u, ( FilterTreeItem_t{ -1, -1, 0, false }.GetHash () ) );
	EXPECT_EQ ( 0x816544ea6df3ee23u, ( FilterTreeItem_t{ 0, 1, -1, true }.GetHash () ) );

	CVexFilterSettings tNull = RangeFilter ( "a", 1, 2 );
	tNull.m_eType = FILTER_NULL;
	// A null condition does not even equal itself, so equality can't be used to find it again. Its
	// hash still depends on m_bIsNull.
	EXPECT_FALSE ( tNull == tNull );
	CVexFilterSettings tIsNull = tNull;
	tIsNull.m_bIsNull = true;
	EXPECT_NE ( tNull.GetHash (), tIsNull.GetHash () );
}

TEST ( PercolateFilter, TestsBareNumbers )
{
	// Without settings there is no filter, so a caller has to check for null before Eval().
	EXPECT_EQ ( nullptr, CreatePercolateFilter ( nullptr ) );
	const struct
	{
		CVexFilterSettings m_tFilter;
		// Whether 5 passes. An empty list lets it through, and so does 6 to 9 with an open left
		// end, which leaves just the upper bound.
		bool m_bFive;
	} dCases[] = { { Values ( "", {} ), true }, { Values ( "", { 1, 5 } ), true },
		{ Values ( "", { 1, 4, 6 } ), false }, { RangeFilter ( "", 5, 6 ), true }, { RangeFilter ( "", 6, 9 ), false },
		{ With ( RangeFilter ( "", 6, 9 ), [] ( CVexFilterSettings & t ) { t.m_bOpenLeft = true; } ), true } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.m_bFive,
			std::unique_ptr<PercolateFilter_i> ( CreatePercolateFilter ( &tCase.m_tFilter ) )->Eval ( 5 ) );
}
