#include "plainindex/build_fixture.h"
#include "sort/search_cases.h"

namespace
{
class IndexedDocuments_c : public SearchedDocuments_i
{
public:
	IndexedDocuments_c ()
	{
		EXPECT_TRUE ( m_tTest.Build ( "title:field gid:uint price:float cats:mva name:string j:json",
			"1\ta\t1\t-2.5\t3,7\tpear-green\t{\"kind\":\"b\",\"n\":5,\"tags\":[\"x\",\"y\"]}\n"
			"2\ta\t2\t4\t7\tapple-red\t{\"kind\":\"a\",\"n\":50000000,\"tags\":[\"y\"]}\n"
			"3\ta\t1\t1.5\t\tpear-yellow\t{\"kind\":\"c\",\"n\":-1}\n"
			"4\ta\t2\tnan\t3\tfig\t{\"kind\":\"a\",\"n\":7,\"tags\":[\"x\",\"y\",\"x\"]}\n"
			"5\ta\t1\t-7\t7,9\tapple-green\t{\"n\":0}\n" ) );
		m_pIndex = new CVexIndex_VLN ( "t", m_tTest.m_tFolder.Path ( "t" ).cstr () );
		EXPECT_TRUE ( m_pIndex->Prealloc ( false ) );
		m_pIndex->Preread ();
	}

	std::string Search ( const CVexQuery & tQuery, const std::vector<const char *> & dColumns = {},
		const CVexFilterSettings * pHaving = nullptr ) override
	{
		CVexString sError;
		VexQueueSettings_t tSettings ( tQuery, m_pIndex->GetMatchSchema (), sError );
		tSettings.m_pAggrFilter = pHaving;
		const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		if ( !pSorter )
			return sError.scstr ();
		IVexMatchSorter * pOne = pSorter.Ptr ();
		CVexQueryResult tResult;
		if ( !m_pIndex->MultiQuery ( &tQuery, &tResult, 1, &pOne, CVexMultiQueryArgs ( KillListVector (), 1 ) ) )
			return tResult.m_sError.scstr ();
		return Print ( *pSorter, dColumns );
	}

private:
	BuildTest_t m_tTest;
	CVexScopedPtr<CVexIndex_VLN> m_pIndex;
};
} // namespace

TEST ( SearchRows, SortsAndGroupsMatches )
{
	IndexedDocuments_c tDocuments;
	CheckOrders ( tDocuments );
	CheckGroups ( tDocuments );
	CheckHaving ( tDocuments );
	CheckReplacedColumns ( tDocuments );
}
