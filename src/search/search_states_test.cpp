/*
 * Runs MultiQuery() on small live indexes with sorters that the tests create themselves. One test
 * looks at the profile that a search fills, the other at a computed column that two sorters with
 * different schemas derive from several segments.
 */
#include "base/query_profile.h"
#include "rt/live_fixture.h"

/// Searches in memory, then in the plain index that it becomes.
TEST ( SearchStates, HaveTheTimeOfEachStep )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	// The names only serve the messages: what moves the documents to disk is ForceDiskChunk() at
	// the end of the first round.
	for ( const char * sWhere : { "memory", "disk" } )
	{
		CVexQuery tQuery;
		tQuery.m_sQuery = "red fox";
		CVexString sError;
		VexQueueSettings_t tSettings ( tQuery, tLive.Index ().GetMatchSchema (), sError );
		const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		IVexMatchSorter * pOne = pSorter.Ptr ();
		CVexQueryProfile tProfile;
		CVexQueryResult tResult;
		tResult.m_pProfile = &tProfile;
		const KillListVector dNone;
		ASSERT_TRUE ( tLive.Index ().MultiQuery ( &tQuery, &tResult, 1, &pOne, CVexMultiQueryArgs ( dNone, 1 ) ) );
		EXPECT_EQ ( 1, pOne->GetTotalCount () );
		// Each of these states must have been entered at least once, in both rounds.
		for ( int eState : { VEX_QSTATE_DICT_SETUP, VEX_QSTATE_PARSE, VEX_QSTATE_TRANSFORMS, VEX_QSTATE_INIT,
				  VEX_QSTATE_GET_DOCS, VEX_QSTATE_RANK, VEX_QSTATE_SORT, VEX_QSTATE_FINALIZE, VEX_QSTATE_STANDALONE } )
			EXPECT_LT ( 0, tProfile.m_dSwitches[eState] ) << eState << " in " << sWhere;
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( sError ) );
	}
}

/// Groups compute with the same expressions as the search, over the texts of other segments.
TEST ( SearchOfSegments, ReadsTheTextsOfEachForSeveralSorters )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	// Committed apart from the animals, so that its texts lie in another segment.
	ASSERT_TRUE ( tLive.Add ( { 4, "brown cow", 40, "delta" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	CVexQuery tQuery;
	tQuery.m_dItems.Add ( { "gid", "s", VEX_AGGR_SUM } );
	// Needs the sum and a text at once: v is the sum only if the tag is read as "alpha", else 0.
	tQuery.m_dItems.Add ( { "if(tag='alpha',s,0)", "v" } );
	std::unique_ptr<IVexMatchSorter> dSorters[2];
	IVexMatchSorter * dBorrowed[2];
	for ( int i : { 0, 1 } )
	{
		CVexString sError;
		VexQueueSettings_t tSettings ( tQuery, tLive.Index ().GetMatchSchema (), sError );
		dSorters[i].reset ( vexCreateQueue ( tSettings ) );
		dBorrowed[i] = dSorters[i].get ();
		// Changed after the queue was made, so it affects only the second one: the first keeps the
		// default order.
		tQuery.m_eSort = VEX_SORT_EXTENDED; // the second one has a column more
		tQuery.m_sSortBy = "tag asc";
	}
	CVexQueryResult tResult;
	const KillListVector dNone;
	ASSERT_TRUE ( tLive.Index ().MultiQuery ( &tQuery, &tResult, 2, dBorrowed, CVexMultiQueryArgs ( dNone, 1 ) ) );
	for ( IVexMatchSorter * pSorter : dBorrowed )
	{
		CVexQueryResult tEach;
		tEach.m_tSchema = *pSorter->GetSchema ();
		// A sum without grouping leaves one row for all documents.
		ASSERT_EQ ( 1, vexFlattenQueue ( pSorter, &tEach, 0 ) );
		// The sum of all gid, 40 of it from the cow. A tag read from the wrong place would give 0.
		EXPECT_EQ ( 100u, tEach.m_dMatches[0].GetAttr ( tEach.m_tSchema.GetAttr ( "v" )->m_tLocator ) );
	}
}
