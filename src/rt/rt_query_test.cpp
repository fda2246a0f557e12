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

/// As a server asks for several groupings at once.
TEST ( RtQuery, GivesEachSorterItsWeights )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	for ( const char * sPlace : { "memory", "chunk" } )
	{
		for ( const char * sText : { "red", "" } )
			for ( const bool bRandomFirst : { false, true } )
			{
				CVexQuery dQueries[2];
				for ( CVexQuery & tQuery : dQueries )
				{
					tQuery.m_sQuery = sText;
					tQuery.m_eRanker = VEX_RANK_FIELDMASK;
					tQuery.m_eSort = VEX_SORT_EXTENDED;
					tQuery.m_sSortBy = "@weight desc";
				}
				dQueries[!bRandomFirst].m_sSortBy = "@random";
				std::unique_ptr<IVexMatchSorter> dSorters[2];
				IVexMatchSorter * dBorrowed[2];
				for ( int i = 0; i < 2; i++ )
				{
					VexQueueSettings_t tSettings ( dQueries[i], tLive.Index ().GetInternalSchema (), tLive.m_sError );
					dSorters[i].reset ( vexCreateQueue ( tSettings ) );
					dBorrowed[i] = dSorters[i].get ();
				}
				CVexQueryResult tResult;
				const KillListVector dNone;
				ASSERT_TRUE (
					tLive.Index ().MultiQuery ( dQueries, &tResult, 2, dBorrowed, CVexMultiQueryArgs ( dNone, 1 ) ) );
				const std::string sCase =
					std::string ( sPlace ) + " '" + sText + "' " + std::to_string ( bRandomFirst );
				for ( int i = 0; i < 2; i++ )
				{
					CVexQueryResult tFound;
					vexFlattenQueue ( dBorrowed[i], &tFound, 0 );
					ASSERT_EQ ( *sText ? 2 : 3, tFound.m_dMatches.GetLength () ) << sCase;
					int iReal = 0;
					for ( CVexMatch & tMatch : tFound.m_dMatches )
					{
						iReal += tMatch.m_iWeight == 1;
						dBorrowed[i]->GetSchema ()->FreeDataPtrs ( tMatch );
					}
					EXPECT_EQ ( i == int ( bRandomFirst ) ? tFound.m_dMatches.GetLength () : 0, iReal ) << sCase;
				}
			}
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	}
}

/// The schema with the most columns is not always the widest.
TEST ( RtQuery, HasRoomForTheColumnsOfEverySorter )
{
	LiveFixture_c tLive ( "rt_attr_bool = flag\nrt_attr_bigint = big" );
	tLive.Open ();
	tLive.AddAnimals ();
	CVexQuery dQueries[2];
	dQueries[0].m_sGroupBy = "flag";
	dQueries[1].m_sGroupBy = "big";
	std::unique_ptr<IVexMatchSorter> dSorters[2];
	IVexMatchSorter * dBorrowed[2];
	for ( int i = 0; i < 2; i++ )
	{
		VexQueueSettings_t tSettings ( dQueries[i], tLive.Index ().GetInternalSchema (), tLive.m_sError );
		dSorters[i].reset ( vexCreateQueue ( tSettings ) );
		dBorrowed[i] = dSorters[i].get ();
	}
	for ( const char * sText : { "fox", "" } )
	{
		dQueries[0].m_sQuery = sText;
		CVexQueryResult tResult;
		const KillListVector dNone;
		CVexMultiQueryArgs tArgs ( dNone, 1 );
		tArgs.m_bModifySorterSchemas = !*sText;
		ASSERT_TRUE ( tLive.Index ().MultiQuery ( dQueries, &tResult, 2, dBorrowed, tArgs ) );
	}
	for ( IVexMatchSorter * pSorter : dBorrowed )
		EXPECT_EQ ( 1, pSorter->GetLength () );
}
