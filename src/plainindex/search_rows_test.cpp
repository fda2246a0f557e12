/*
 * Builds small indexes from lines of text, searches them through MultiQuery and compares the
 * outcome as one string. The string holds the first ids, the total and the number of documents
 * read, so that a test can tell a skipped block from one that was read in vain. Fixed cases cover
 * blocks, lists of ids and cutoffs; random queries are held against a simple model that looks at
 * every row. The remaining tests concern long indexes and time limits. An index has to be built
 * and then preallocated before it can be searched.
 */
#include "index/filter_fixture.h"
#include "index/query.h"
#include "index/query_result.h"
#include "match/eval_node.h"
#include "plainindex/build/build_fixture.h"
#include "sort/sorter_factory.h"

#include <algorithm>
#include <random>

namespace
{
/// The ids found, in the order of the result, then the total and the documents read.
std::string Search ( const CVexIndex_VLN & tIndex, const CVexQuery & tQuery, const KillListVector & dKilled = {} )
{
	CVexString sError;
	VexQueueSettings_t tSettings ( tQuery, tIndex.GetMatchSchema (), sError );
	CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	// Errors come back in place of the result, so that a failed search shows its message in the
	// comparison.
	if ( !pSorter )
		return sError.scstr ();
	IVexMatchSorter * pOne = pSorter.Ptr ();
	CVexQueryResult tResult;
	// The index weight is 1, which leaves the weights as they are.
	if ( !tIndex.MultiQuery ( &tQuery, &tResult, 1, &pOne, CVexMultiQueryArgs ( dKilled, 1 ) ) )
		return tResult.m_sError.scstr ();
	// Taken before the queue is flattened, so that it is the count the search left behind.
	const int64_t iTotal = pOne->GetTotalCount ();
	vexFlattenQueue ( pOne, &tResult, 0 );
	std::string sFound;
	// Five ids are enough to tell the order and keep the expected strings short.
	for ( int i = 0; i < std::min<int64_t> ( tResult.m_dMatches.GetLength (), 5 ); i++ )
		sFound += std::to_string ( tResult.m_dMatches[i].m_uDocID ) + " ";
	// The matches own data that their schema knows how to free, so this must happen while the
	// sorter still exists.
	for ( CVexMatch & tMatch : tResult.m_dMatches )
		pOne->GetSchema ()->FreeDataPtrs ( tMatch );
	return sFound + "total " + std::to_string ( iTotal ) + ", read " +
		   std::to_string ( tResult.m_tStats.m_iFetchedDocs );
}
} // namespace

TEST ( SearchRows, PassesOverBlocksThatCannotMatch )
{
	BuildTest_t tTest;
	std::string sLines;
	// Id and gid are equal and rise together, which gives the blocks of 128 rows separate ranges:
	// 1 to 128, 129 to 256 and 257 to 300.
	for ( int i = 1; i <= 300; i++ )
		sLines += std::to_string ( i ) + "\tx\t" + std::to_string ( i ) + "\ttext" + std::to_string ( i ) + "\n";
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint tag:string", sLines ) );
	CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
	{
		// Before Prealloc the search has to fail with a message.
		CVexQuery tQuery;
		EXPECT_EQ ( "index not preread", Search ( tIndex, tQuery ) );
	}
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );

	// The number read shows which blocks were passed over. The gids 200 to 210 lie in the middle
	// block, so 128 rows are read for 11 matches; 400 to 500 lie outside the whole index, so none
	// is.
	const struct
	{
		void ( *fnSet ) ( CVexQuery & );
		const char * sFound;
	} dCases[] = {
		{ [] ( CVexQuery & ) {}, "1 2 3 4 5 total 300, read 300" },
		{ [] ( CVexQuery & t ) {
			 // A tree with a leaf but no filters to go with it must not narrow the result.
			 t.m_dFilterTree = { { -1, -1, 0 } };
		 },
			"1 2 3 4 5 total 300, read 300" },
		{ [] ( CVexQuery & t ) { t.m_dFilters.Add ( RangeFilter ( "gid", 200, 210 ) ); },
			"200 201 202 203 204 total 11, read 128" },
		{ [] ( CVexQuery & t ) { t.m_dFilters.Add ( RangeFilter ( "gid", 400, 500 ) ); }, "total 0, read 0" },
		{ [] ( CVexQuery & t )
			{
				CVexFilterSettings tIds;
				tIds.m_sAttrName = "@id";
				// There is no row 999, yet the lookup counts, hence 3 read for 2 found.
				tIds.m_dValues = { 5, 7, 999 };
				t.m_dFilters.Add ( tIds );
			},
			"5 7 total 2, read 3" },
		{ [] ( CVexQuery & t )
			{
				// The scan meets 300, then 299, and the cutoff ends it. The two are listed by id,
				// as their weights are equal.
				t.m_bReverseScan = true;
				t.m_iCutoff = 2;
			},
			"299 300 total 2, read 2" },
		{ [] ( CVexQuery & t )
			{
				// These values end within the second block, so the third is passed over and 256
				// rows are read. The time limit is far too long to be reached, but takes the scan
				// off its plain path.
				t.m_dFilters.Add ( RangeFilter ( "gid", 1, 200 ) );
				t.m_uMaxQueryMsec = 100000;
				t.m_eSort = VEX_SORT_EXTENDED;
				t.m_sSortBy = "gid desc";
			},
			"200 199 198 197 196 total 200, read 256" },
	};
	for ( const auto & tCase : dCases )
	{
		CVexQuery tQuery;
		tCase.fnSet ( tQuery );
		EXPECT_EQ ( tCase.sFound, Search ( tIndex, tQuery ) );
	}
}

// Lists of all lengths, as users write them. Documents come in the order of a scan, but those that are asked for by
// nothing else in that of the list; a search that ends early shows which came first.
TEST ( SearchRows, AreFoundByTheirIdsOnceAndInOrder )
{
	// Ids with the top bit set turn negative as int64_t, the type of filter values, so a signed
	// comparison anywhere would show.
	constexpr uint64_t HIGH = 1ull << 63;
	constexpr int ROWS = 1000;
	// Rows 0 to 499 have the even ids 2 to 1000, the others start at HIGH + 500. Odd small numbers
	// are thus ids that do not exist, and the ids still rise with the rows.
	const auto fnID = [] ( int iRow )
	{ return iRow < ROWS / 2 ? uint64_t ( iRow + 1 ) * 2 : HIGH + uint64_t ( iRow ); };
	const auto fnGid = [] ( int iRow ) { return iRow % 3; };
	std::string sLines;
	for ( int i = 0; i < ROWS; i++ )
		sLines += std::to_string ( fnID ( i ) ) + "\tx\t" + std::to_string ( fnGid ( i ) ) + "\n";
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", sLines ) );
	CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );

	// The seed is fixed, so that a failure comes back at the same iQuery, which the assertion
	// prints.
	std::mt19937 tRandom ( 7 );
	const auto fnBelow = [&] ( int iEnd ) { return int ( tRandom () % uint32_t ( iEnd ) ); };
	for ( int iQuery = 0; iQuery < 2000; iQuery++ )
	{
		CVexQuery tQuery;
		tQuery.m_bReverseScan = fnBelow ( 2 );
		// Half of the queries get a number from 0 to 5, where 0 again means no cutoff.
		tQuery.m_iCutoff = fnBelow ( 2 ) ? fnBelow ( 6 ) : 0;
		// With room for 2 matches the sorter has to drop some, while the total still counts them.
		tQuery.m_iMaxMatches = fnBelow ( 2 ) ? 2 : 1000;
		// fnBelow gives 0, 1 or 2, and halving makes that 0, 0 or 1: one query in three has two
		// lists.
		const int iLists = 1 + fnBelow ( 3 ) / 2;
		for ( int iList = 0; iList < iLists; iList++ )
		{
			CVexFilterSettings & tIds = tQuery.m_dFilters.Add ();
			tIds.m_sAttrName = "@id";
			tIds.m_bExclude = !fnBelow ( 5 );
			// Half of the lists have at most 8 values, the others up to 999.
			const int iIds = fnBelow ( fnBelow ( 2 ) ? 9 : ROWS );
			// Eight values in nine are ids of rows, possibly repeated. The rest are from 0 to 8,
			// of which 2, 4, 6 and 8 exist.
			for ( int i = 0; i < iIds; i++ )
				tIds.m_dValues.Add ( int64_t ( fnBelow ( 9 ) ? fnID ( fnBelow ( ROWS ) ) : fnBelow ( 9 ) ) );
			if ( fnBelow ( 2 ) )
				tIds.m_dValues.Uniq ();
		}
		const bool bGid = !fnBelow ( 3 );
		if ( bGid )
			tQuery.m_dFilters.Add ( RangeFilter ( "gid", 1, 2 ) );
		// The tree is written for exactly two filters: nodes 0 and 1 are the leaves, node 2 joins
		// them by OR or by AND.
		const bool bTree = tQuery.m_dFilters.GetLength () == 2 && fnBelow ( 2 );
		const bool bOr = bTree && fnBelow ( 2 );
		if ( bTree )
			tQuery.m_dFilterTree = { { -1, -1, 0 }, { -1, -1, 1 }, { 0, 1, -1, bOr } };
		vex::Vector_T<uint64_t> dKilled;
		// Two queries in three have no kill list; the others draw up to 999 ids.
		for ( int i = fnBelow ( 3 ) ? 0 : fnBelow ( ROWS ); i; i-- )
			dKilled.Add ( fnID ( fnBelow ( ROWS ) ) );
		dKilled.Uniq ();
		KillListVector dKillLists;
		// An empty list is left out, since its mere presence would keep a query from being
		// answered by looking up ids.
		if ( !dKilled.IsEmpty () )
			dKillLists.Add ( dKilled );

		// The model of a single filter. The range is 1 to 2 and gids are 0, 1 or 2, so above 0 is
		// the same test.
		const auto fnPasses = [&] ( const CVexFilterSettings & tFilter, int iRow )
		{
			return tFilter.m_eType == FILTER_INTRANGE
					   ? fnGid ( iRow ) > 0
					   : tFilter.m_dValues.Contains ( int64_t ( fnID ( iRow ) ) ) != tFilter.m_bExclude;
		};
		std::vector<uint64_t> dFound;
		for ( int i = 0; i < ROWS; i++ )
		{
			const int iRow = tQuery.m_bReverseScan ? ROWS - 1 - i : i;
			const auto fnOf = [&] ( const CVexFilterSettings & tFilter ) { return fnPasses ( tFilter, iRow ); };
			const auto & dFilters = tQuery.m_dFilters;
			// Killed documents are out before the filters are joined, so an OR cannot bring them
			// back.
			if ( !dKilled.Contains ( fnID ( iRow ) ) &&
				 ( bOr ? std::ranges::any_of ( dFilters, fnOf ) : std::ranges::all_of ( dFilters, fnOf ) ) )
				dFound.push_back ( fnID ( iRow ) );
		}
		const CVexFilterSettings & tFirst = tQuery.m_dFilters[0];
		if ( tQuery.m_dFilters.GetLength () == 1 && !tFirst.m_bExclude && dKilled.IsEmpty () )
			std::ranges::sort ( dFound, {},
				[&] ( uint64_t uID )
				{ return std::ranges::find ( tFirst.m_dValues, int64_t ( uID ) ) - tFirst.m_dValues.begin (); } );
		// Cut while the ids are still in the order of the visit, because a cutoff keeps those that
		// came first. Sorting by id has to wait until after this.
		if ( tQuery.m_iCutoff )
			dFound.resize ( std::min ( dFound.size (), size_t ( tQuery.m_iCutoff ) ) );
		const std::string sTotal = "total " + std::to_string ( dFound.size () );
		std::ranges::sort ( dFound );
		std::string sExpected;
		// What is listed is bounded by the cutoff, by the room in the sorter and by the five ids
		// that Search prints.
		for ( size_t i = 0; i < std::min ( { dFound.size (), size_t ( tQuery.m_iMaxMatches ), size_t ( 5 ) } ); i++ )
			sExpected += std::to_string ( dFound[i] ) + " ";
		const std::string sFound = Search ( tIndex, tQuery, dKillLists );
		// Compared up to the comma: the number of documents read depends on the path taken and is
		// not part of the model.
		ASSERT_EQ ( sExpected + sTotal, sFound.substr ( 0, sFound.find ( ',' ) ) ) << iQuery;
	}
}

// A hundred looks at blocks, each of which leads further than the one before.
TEST ( SearchRows, AreFoundBehindManyBlocksThatTellNothing )
{
	constexpr int ROWS = 100 * ExtNode_i::MAX_CHUNK;
	std::string sLines;
	// Neighbours have gid 1 and 3, so the range of a block includes 2 though no row in it has that
	// value. The last document alone has it, and the range of values rules out nothing before it.
	for ( int i = 1; i < ROWS; i++ )
		sLines += std::to_string ( i ) + "\tx\t" + ( i % 2 ? "1\n" : "3\n" );
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", sLines + std::to_string ( ROWS ) + "\tx\t2\n" ) );
	CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );
	CVexQuery tQuery;
	tQuery.m_sQuery = "x";
	tQuery.m_dFilters.Add ( RangeFilter ( "gid", 2, 2 ) );
	const std::string sFound = Search ( tIndex, tQuery );
	EXPECT_EQ ( std::to_string ( ROWS ) + " total 1", sFound.substr ( 0, sFound.find ( ',' ) ) );
}

TEST ( SearchRows, EndInTimeHoweverLongEachConditionTakes )
{
	// each document takes some milliseconds
	std::string sList = "1";
	// The condition compares each x with each y, so a list of 1000 numbers means a million
	// comparisons per document.
	for ( int i = 2; i <= 1000; i++ )
		sList += "," + std::to_string ( i );
	std::string sLines;
	for ( int i = 1; i <= 300; i++ )
		sLines += std::to_string ( i ) + "\tx\t{\"l\":[" + sList + "]}\n";
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field j:json", sLines ) );
	CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );
	// The empty text is answered by a scan, the other by a ranker.
	for ( const char * sText : { "", "x" } )
	{
		CVexQuery tQuery;
		tQuery.m_sQuery = sText;
		tQuery.m_uMaxQueryMsec = 10;
		CVexFilterSettings & tSlow = tQuery.m_dFilters.Add ();
		// x exceeds y by 999 at most, so this is never true and neither loop can end early. As the
		// filter excludes, every document passes, after the full work.
		tSlow.m_sAttrName = "any(any(x>y+9999 for y in j.l) for x in j.l)";
		tSlow.m_eType = FILTER_EXPRESSION;
		tSlow.m_bExclude = true;
		const std::string sFound = Search ( tIndex, tQuery );
		// Adding 6 skips the word and its blank, so that atoi starts at the number.
		EXPECT_GT ( 50, atoi ( sFound.c_str () + sFound.find ( "total" ) + 6 ) ) << sFound;
	}
}

TEST ( SearchRows, EndInTimeHoweverLongKillListsAre )
{
	constexpr uint64_t ROWS = 3000;
	constexpr uint64_t GAP = 1000;
	std::string sLines;
	for ( uint64_t i = 1; i <= ROWS; i++ )
		sLines += std::to_string ( i * GAP ) + "\tx\t" + std::to_string ( i ) + "\n";
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", sLines ) );
	CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );
	vex::Vector_T<uint64_t> dKilled;
	// Documents have the ids 1000, 2000 and so on to 3000000. The list takes the 999 numbers below
	// each of them, 2997000 in all, and so is long without killing a single document.
	for ( uint64_t uID = 1; uID < ROWS * GAP; uID++ )
		if ( uID % GAP )
			dKilled.Add ( uID );
	KillListVector dKillLists;
	dKillLists.Add ( dKilled );

	CVexQuery tQuery;
	tQuery.m_eSort = VEX_SORT_EXTENDED;
	// gid rises with the id, so the first row already is the best and no later block can improve
	// on it.
	tQuery.m_sSortBy = "gid asc";
	tQuery.m_iMaxMatches = 1; // all blocks but the first are only counted
	EXPECT_EQ ( "1000 total 3000, read 128", Search ( tIndex, tQuery, dKillLists ) );
	tQuery.m_uMaxQueryMsec = 1;
	const std::string sFound = Search ( tIndex, tQuery, dKillLists );
	EXPECT_GT ( 3000, atoi ( sFound.c_str () + sFound.find ( "total" ) + 6 ) ) << sFound;
}
