#include "base/query_profile.h"
#include "rt/live_fixture.h"

/// Searches in memory, then in the plain index that it becomes.
TEST ( SearchStates, HaveTheTimeOfEachStep )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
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
		for ( int eState : { VEX_QSTATE_DICT_SETUP, VEX_QSTATE_PARSE, VEX_QSTATE_TRANSFORMS, VEX_QSTATE_INIT,
				  VEX_QSTATE_GET_DOCS, VEX_QSTATE_RANK, VEX_QSTATE_SORT, VEX_QSTATE_FINALIZE, VEX_QSTATE_STANDALONE } )
			EXPECT_LT ( 0, tProfile.m_dSwitches[eState] ) << eState << " in " << sWhere;
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( sError ) );
	}
}
