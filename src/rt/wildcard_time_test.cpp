#include "match/query_cache.h"
#include "rt/live_fixture.h"

#include <algorithm>

namespace
{
constexpr int DOCS = 2000;
constexpr int WORDS = 100; ///< of each document, and in no other one

/// It keeps every search, but none from before.
void StartCache ()
{
	QcacheSetup ( 0, 0, 60 );
	QcacheSetup ( 64 << 20, 0, 60 );
}

struct Answer_t
{
	int64_t m_iTotal = 0;
	std::string m_sWarning;
};

Answer_t Search ( const CVexIndex & tIndex, const char * sText, uint32_t uMsec )
{
	CVexQuery tQuery;
	tQuery.m_sQuery = sText;
	tQuery.m_uMaxQueryMsec = uMsec;
	CVexString sError;
	VexQueueSettings_t tSettings ( tQuery, tIndex.GetMatchSchema (), sError );
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	IVexMatchSorter * pOne = pSorter.get ();
	CVexQueryResult tResult;
	const KillListVector dNone;
	EXPECT_TRUE ( tIndex.MultiQuery ( &tQuery, &tResult, 1, &pOne, CVexMultiQueryArgs ( dNone, 1 ) ) );
	return { pOne->GetTotalCount (), tResult.m_sWarning.scstr () };
}

/// Looking for all words takes some milliseconds. How many are found in less depends on the machine, so the time
/// changes until the search ends between them.
void CheckWildcards ( const CVexIndex & tIndex )
{
	for ( const char * sText : { "wx*", "*wx*", "red wx*", "wx??????", "wx* | *wx*" } )
	{
		Answer_t tCut;
		uint32_t uMsec = 1;
		for ( int i = 0; i < 1000 && ( !tCut.m_iTotal || tCut.m_iTotal == DOCS ); i++ )
		{
			StartCache (); // else a whole answer stays the answer
			tCut = Search ( tIndex, sText, uMsec );
			uMsec = tCut.m_iTotal ? std::max ( uMsec * 3 / 4, 1u ) : uMsec + uMsec / 4 + 1;
		}
		EXPECT_LT ( 0, tCut.m_iTotal ) << sText;
		EXPECT_GT ( DOCS, tCut.m_iTotal ) << sText;
		EXPECT_EQ ( "query time exceeded max_query_time", tCut.m_sWarning ) << sText;
		const Answer_t tAll = Search ( tIndex, sText, 0 );
		EXPECT_EQ ( DOCS, tAll.m_iTotal ) << sText << ": a part of the answer was remembered";
		EXPECT_EQ ( "", tAll.m_sWarning );
	}
	// every document has such words, whether they are found in time or not
	for ( const char * sText : { "red -wx*", "red NOTNEAR/200 wx*", "(red wx*) -(red wx*)", "red -(red *wx*)" } )
		for ( const uint32_t uMsec : { 0, 1, 3, 8, 20 } )
			EXPECT_EQ ( 0, Search ( tIndex, sText, uMsec ).m_iTotal ) << sText << " in " << uMsec;
}
} // namespace

TEST ( WildcardTime, FindsDocumentsOfTheWordsThatAreFoundInTime )
{
	const QcacheStatus_t tUsual;
	LiveFixture_c tLive ( "min_infix_len = 2" );
	tLive.Open ();
	for ( int i = 0; i < DOCS; i++ )
	{
		std::string sText = "red";
		for ( int j = 0; j < WORDS; j++ )
			sText += " wx" + std::to_string ( 100000 + i * WORDS + j );
		ASSERT_TRUE ( tLive.Add ( { uint64_t ( i + 1 ), sText } ) );
	}
	ASSERT_EQ ( 0, tLive.Commit () ) << tLive.m_sError.scstr ();
	CheckWildcards ( tLive.Index () );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	CheckWildcards ( *tLive.Index ().GetReaderChunks ().m_dDiskChunks[0] );
	CheckWildcards ( tLive.Index () );
	QcacheSetup ( tUsual.m_iMaxBytes, tUsual.m_iThreshMsec, tUsual.m_iTtlSec );
}
