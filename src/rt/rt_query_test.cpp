#include "index/query.h"
#include "rt/live_fixture.h"

TEST ( RtQuery, FindsWordsInMemory )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	ASSERT_TRUE ( tLive.Add ( { 2, "green dog" }, true ) && tLive.Add ( { 4, "red bird and red fox" } ) );
	ASSERT_EQ ( 1, tLive.Commit () );
	const struct
	{
		const char * m_sQuery;
		const char * m_sFound;
	} dCases[] = { { "red", "1 4" }, { "fox", "1 3 4" }, { "red fox", "1 4" }, { "\"blue fox\"", "3" },
		{ "fox -red", "3" }, { "^blue", "3" }, { "bird << fox", "4" }, { "dog | blue", "2 3" }, { "cat", "" },
		{ "", "1 2 3 4" } };
	for ( const auto & tCase : dCases )
	{
		CVexQuery tQuery;
		tQuery.m_sQuery = tCase.m_sQuery;
		tQuery.m_eSort = VEX_SORT_EXTENDED;
		tQuery.m_sSortBy = "@id asc";
		EXPECT_EQ ( tCase.m_sFound, tLive.Search ( tQuery ) ) << tCase.m_sQuery;
	}
}

TEST ( RtQuery, ScansMemoryAndChunks )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	ASSERT_TRUE ( tLive.Add ( { 1, "green fox", 40 }, true ) && tLive.Add ( { 4, "red bird", 50 } ) );
	ASSERT_EQ ( 1, tLive.Commit () );
	ASSERT_EQ ( 1, tLive.Delete ( { 3 } ) );
	CVexQuery tQuery;
	tQuery.m_eSort = VEX_SORT_EXTENDED;
	tQuery.m_sSortBy = "gid desc";
	EXPECT_EQ ( "4 1 2", tLive.Search ( tQuery ) );
	CVexFilterSettings & tFilter = tQuery.m_dFilters.Add ();
	tFilter.m_sAttrName = "gid";
	tFilter.m_eType = FILTER_INTRANGE;
	tFilter.m_iMinValue = 15;
	tFilter.m_iMaxValue = 45;
	EXPECT_EQ ( "1 2", tLive.Search ( tQuery ) );
}

TEST ( RtQuery, FindsTheSamePartsOfWordsInMemoryAndChunks )
{
	LiveFixture_c tLive ( "min_infix_len = 1" );
	tLive.Open ();
	tLive.AddAnimals ();
	for ( const char * sPlace : { "memory", "chunk" } )
	{
		CVexQuery tQuery;
		tQuery.m_eSort = VEX_SORT_EXTENDED;
		tQuery.m_sSortBy = "@id asc";
		tQuery.m_sQuery = "*x";
		EXPECT_EQ ( "", tLive.Search ( tQuery ) ) << sPlace;
		tQuery.m_sQuery = "*ox";
		EXPECT_EQ ( "1 3", tLive.Search ( tQuery ) ) << sPlace;
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	}
}
