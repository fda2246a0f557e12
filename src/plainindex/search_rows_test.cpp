#include "index/filter_fixture.h"
#include "index/query.h"
#include "index/query_result.h"
#include "plainindex/build/build_fixture.h"
#include "sort/sorter_factory.h"

namespace
{
/// The ids found, in the order of the result, then the total and the documents read.
std::string Search ( const CVexIndex_VLN & tIndex, const CVexQuery & tQuery )
{
	CVexString sError;
	VexQueueSettings_t tSettings ( tQuery, tIndex.GetMatchSchema (), sError );
	CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	if ( !pSorter )
		return sError.scstr ();
	IVexMatchSorter * pOne = pSorter.Ptr ();
	CVexQueryResult tResult;
	const KillListVector dNone;
	if ( !tIndex.MultiQuery ( &tQuery, &tResult, 1, &pOne, CVexMultiQueryArgs ( dNone, 1 ) ) )
		return tResult.m_sError.scstr ();
	const int64_t iTotal = pOne->GetTotalCount ();
	vexFlattenQueue ( pOne, &tResult, 0 );
	std::string sFound;
	for ( int i = 0; i < std::min<int64_t> ( tResult.m_dMatches.GetLength (), 5 ); i++ )
		sFound += std::to_string ( tResult.m_dMatches[i].m_uDocID ) + " ";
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
	for ( int i = 1; i <= 300; i++ )
		sLines += std::to_string ( i ) + "\tx\t" + std::to_string ( i ) + "\ttext" + std::to_string ( i ) + "\n";
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint tag:string", sLines ) );
	CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
	{
		CVexQuery tQuery;
		EXPECT_EQ ( "index not preread", Search ( tIndex, tQuery ) );
	}
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );

	const struct
	{
		void ( *fnSet ) ( CVexQuery & );
		const char * sFound;
	} dCases[] = {
		{ [] ( CVexQuery & ) {}, "1 2 3 4 5 total 300, read 300" },
		{ [] ( CVexQuery & t ) { t.m_dFilters.Add ( RangeFilter ( "gid", 200, 210 ) ); },
			"200 201 202 203 204 total 11, read 128" },
		{ [] ( CVexQuery & t ) { t.m_dFilters.Add ( RangeFilter ( "gid", 400, 500 ) ); }, "total 0, read 0" },
		{ [] ( CVexQuery & t )
			{
				CVexFilterSettings tIds;
				tIds.m_sAttrName = "@id";
				tIds.m_dValues = { 5, 7, 999 };
				t.m_dFilters.Add ( tIds );
			},
			"5 7 total 2, read 3" },
		{ [] ( CVexQuery & t )
			{
				t.m_bReverseScan = true;
				t.m_iCutoff = 2;
			},
			"299 300 total 2, read 2" },
		{ [] ( CVexQuery & t )
			{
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

TEST ( SearchRows, EndInTimeHoweverLongEachConditionTakes )
{
	// each document takes some milliseconds
	std::string sList = "1";
	for ( int i = 2; i <= 1000; i++ )
		sList += "," + std::to_string ( i );
	std::string sLines;
	for ( int i = 1; i <= 300; i++ )
		sLines += std::to_string ( i ) + "\tx\t{\"l\":[" + sList + "]}\n";
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( "title:field j:json", sLines ) );
	CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );
	for ( const char * sText : { "", "x" } )
	{
		CVexQuery tQuery;
		tQuery.m_sQuery = sText;
		tQuery.m_uMaxQueryMsec = 10;
		CVexFilterSettings & tSlow = tQuery.m_dFilters.Add ();
		tSlow.m_sAttrName = "any(any(x>y+9999 for y in j.l) for x in j.l)";
		tSlow.m_eType = FILTER_EXPRESSION;
		tSlow.m_bExclude = true;
		const std::string sFound = Search ( tIndex, tQuery );
		EXPECT_GT ( 50, atoi ( sFound.c_str () + sFound.find ( "total" ) + 6 ) ) << sFound;
	}
}
