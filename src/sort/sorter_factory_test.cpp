/*
 * Builds queues with vexCreateQueue() and checks what they give. The first test runs the shared
 * search cases through SortedDocuments_c. The others fill in a query and its settings themselves
 * and look at one thing each: the type of an aggregate column, the value of an expression, or the
 * ids put into a list.
 */
#include "sort/search_fixture.h"

TEST ( SorterFactory, SortsAndGroupsMatches )
{
	SortedDocuments_c tDocuments;
	CheckOrders ( tDocuments );
	CheckGroups ( tDocuments );
	CheckHaving ( tDocuments );
	CheckReplacedColumns ( tDocuments );
}

TEST ( SorterFactory, GivesAggregatesRoomForTheirValues )
{
	SortedDocuments_c tDocuments;
	// MIN and MAX of gid stay INTEGER, its SUM is widened to BIGINT and its AVG is a float. The
	// expression gid-2, which is -1 for gid 1, is BIGINT.
	const struct
	{
		EVexAggrFunc eFunc;
		const char * sExpr;
		EVexAttr eType;
	} dCases[] = { { VEX_AGGR_MIN, "gid", VEX_ATTR_INTEGER }, { VEX_AGGR_MAX, "GID", VEX_ATTR_INTEGER },
		{ VEX_AGGR_MIN, "gid-2", VEX_ATTR_BIGINT }, { VEX_AGGR_SUM, "gid", VEX_ATTR_BIGINT },
		{ VEX_AGGR_AVG, "gid", VEX_ATTR_FLOAT }, { VEX_AGGR_MAX, "price", VEX_ATTR_FLOAT } };
	for ( const auto & tCase : dCases )
	{
		CVexString sError;
		const CVexQuery tQuery = Grouped ( { Item ( tCase.sExpr, "a", tCase.eFunc ) }, "gid", "@groupby asc" );
		VexQueueSettings_t tSettings ( tQuery, tDocuments.m_tSchema, sError );
		const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		ASSERT_TRUE ( pSorter ) << sError.scstr ();
		EXPECT_EQ ( tCase.eType, pSorter->GetSchema ()->GetAttr ( "a" )->m_eAttrType )
			<< tCase.eFunc << ' ' << tCase.sExpr;
	}
}

TEST ( SorterFactory, ComputesDistances )
{
	static constexpr double RADIANS = 3.14159265358979323846 / 180;
	CVexSchema tSchema;
	tSchema.AddAttr ( { "lat", VEX_ATTR_FLOAT }, false );
	tSchema.AddAttr ( { "lon", VEX_ATTR_FLOAT }, false );
	const struct
	{
		// All angles are in radians. The first point lies a quarter of the equator from the anchor
		// and must match exactly, as its error is 0; the second may be off by 0.2 m.
		float fLat, fLon, fAnchorLat, fAnchorLon, fMetres, fError;
	} dCases[] = { { 0.0f, 1.5707964f, 0.0f, 0.0f, 10027964.0f, 0.0f },
		{ float ( 48.8566 * RADIANS ), float ( 2.3522 * RADIANS ), float ( 52.52 * RADIANS ),
			float ( 13.405 * RADIANS ), 879253.8f, 0.2f } };
	for ( const auto & tCase : dCases )
	{
		CVexQuery tQuery;
		tQuery.m_bGeoAnchor = true;
		tQuery.m_sGeoLatAttr = "lat";
		tQuery.m_sGeoLongAttr = "lon";
		tQuery.m_fGeoLatitude = tCase.fAnchorLat;
		tQuery.m_fGeoLongitude = tCase.fAnchorLon;
		CVexString sError;
		VexQueueSettings_t tSettings ( tQuery, tSchema, sError );
		const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		ASSERT_TRUE ( pSorter ) << sError.scstr ();
		// The order is that of the AddAttr() calls, latitude first, and each value keeps the bits
		// of its float.
		const uint32_t dRow[] = { std::bit_cast<uint32_t> ( tCase.fLat ), std::bit_cast<uint32_t> ( tCase.fLon ) };
		CVexMatch tMatch;
		tMatch.m_pStatic = dRow;
		EXPECT_NEAR (
			tCase.fMetres, pSorter->GetSchema ()->GetAttr ( "@geodist" )->m_pExpr->Eval ( tMatch ), tCase.fError );
	}
}

TEST ( SorterFactory, ListsDocuments )
{
	SortedDocuments_c tDocuments;
	CVexQuery tQuery;
	// There is room for one match, yet all five ids are expected in the list.
	tQuery.m_iMaxMatches = 1;
	CVexString sError;
	VexQueueSettings_t tSettings ( tQuery, tDocuments.m_tSchema, sError );
	vex::Vector_T<uint64_t> dDocids;
	tSettings.m_pCollection = &dDocids;
	const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	tDocuments.Scan ( *pSorter );
	// Asked before flattening, since Flatten() of a collecting queue sets the total back to 0.
	EXPECT_EQ ( 5, pSorter->GetTotalCount () );
	CVexQueryResult tResult;
	EXPECT_EQ ( 0, vexFlattenQueue ( pSorter.Ptr (), &tResult, 0 ) );
	EXPECT_EQ ( 5, dDocids.GetLength () );
}
