/*
 * Checks how the cache packs answers and reads them back, which searches share a key, when an
 * entry may serve another search, and what makes entries go. The tests share one query, schema and
 * context in the fixture: Keep() stores an answer for the query as it stands, and Find() tells
 * whether the cache serves it. As the cache outlives a test, TearDown() drops the entries and puts
 * the usual settings back.
 */
#include "match/query_cache.h"

#include "match/query_cache_entry.h"
#include "match/query_cache_key.h"
#include "match/test_memory_postings.h"
#include "query/query_context.h"

#include <random>
#include <unistd.h>

namespace
{
class QueryCache : public ::testing::Test
{
protected:
	static constexpr int64_t INDEX_ID = 1000000;

	CVexSchema m_tSchema;
	CVexQuery m_tQuery;
	// Built on m_tQuery, which must be declared before it; changes to the query reach the cache
	// through this context.
	CVexQueryContext m_tCtx{ m_tQuery };

	QueryCache ()
	{
		m_tQuery.m_sQuery = "cat";
		m_tSchema.AddAttr ( CVexColumnInfo ( "gid", VEX_ATTR_INTEGER ), false );
	}
	void SetUp () override { QcacheSetup ( 1 << 20, 0, 60 ); }
	void TearDown () override
	{
		QcacheDeleteIndex ( INDEX_ID );
		const QcacheStatus_t tUsual;
		QcacheSetup ( tUsual.m_iMaxBytes, tUsual.m_iThreshMsec, tUsual.m_iTtlSec );
	}

	// The entry lists ids 1 to iMatches, all of weight 1, so that KeepsToItsLimits can count on
	// equal sizes for equal iMatches.
	void Keep ( const char * sQuery, int iMatches = 1 )
	{
		m_tQuery.m_sQuery = sQuery;
		const CVexRefcountedPtr<QcacheEntry_c> pEntry ( new QcacheEntry_c ( INDEX_ID ) );
		for ( int i = 1; i <= iMatches; i++ )
			pEntry->Append ( uint64_t ( i ), 1 );
		QcacheAdd ( m_tCtx, pEntry.Ptr (), m_tSchema, m_tSchema );
	}
	bool Find ( const char * sQuery )
	{
		m_tQuery.m_sQuery = sQuery;
		return bool ( CVexRefcountedPtr<QcacheEntry_c> ( QcacheFind ( INDEX_ID, m_tCtx, m_tSchema, m_tSchema ) ) );
	}
	void AddFilter ( const char * sColumn, FilterType_e eType, int64_t iMin )
	{
		CVexFilterSettings & tFilter = m_tQuery.m_dFilters.Add ();
		tFilter = {};
		tFilter.m_sAttrName = sColumn;
		tFilter.m_eType = eType;
		tFilter.m_iMinValue = iMin;
	}
};
} // namespace

TEST_F ( QueryCache, PacksMatches )
{
	const CVexRefcountedPtr<QcacheEntry_c> pEntry ( new QcacheEntry_c ( 7 ) );
	for ( uint64_t uDocid = 10; uDocid <= 320; uDocid += 10 )
		pEntry->Append ( uDocid, uDocid % 20 ? 1500 : 2500 );
	pEntry->Append ( 700, 70000 );
	pEntry->RankerReset ();
	pEntry->Append ( 5, 1 );
	pEntry->Finish ();
	std::string sFrames;
	for ( uint8_t uByte : pEntry->GetFrames () )
		sFrames += vexFormat ( "%02x", int ( uByte ) ).cstr ();
	// 20 is the header of a full frame of 32 matches that keeps weights as indexes. Ids are stored
	// as the gap less one, hence 09, followed by index 00 for 1500 or 01 for 2500.
	std::string sExpected = "20";
	for ( int i = 0; i < 16; i++ )
		sExpected += "09000901";
	// The gap from 320 to 700 is 380, stored as 379 or 7b01, low byte first; 70000 is 701101 and
	// stands there itself, not as an index. 40 marks the reset, after which 5 is counted from zero
	// and becomes 04.
	EXPECT_EQ ( sExpected + "91017b01701101408001"
							"0401",
		sFrames );
	ASSERT_EQ ( 2, pEntry->GetWeights ().GetLength () );
	EXPECT_EQ ( 1500, pEntry->GetWeights ()[0] );
	EXPECT_EQ ( 2500, pEntry->GetWeights ()[1] );
}

TEST_F ( QueryCache, HandsOutWhatWentIn )
{
	std::mt19937_64 tRandom ( 8 );
	std::vector<std::pair<uint64_t, int>> dMatches;
	const CVexRefcountedPtr<QcacheEntry_c> pEntry ( new QcacheEntry_c ( 7 ) );
	// more matches than are packed at once, more different weights than a table of them holds, and ids from neighbours
	// to the ends of the range
	for ( int iRun = 0; iRun < 3; iRun++ )
	{
		uint64_t uDocid = 0;
		for ( int i = 0; i < 70000 + iRun; i++ )
		{
			// Steps lie between 1 and 16, but every thousandth may reach 2^56. A run has at most
			// 71 of the large ones, so ids stay below 2^63 and do not wrap.
			uDocid += 1 + ( tRandom () >> ( i % 1000 ? 60 : 8 ) );
			dMatches.push_back ( { uDocid, int ( tRandom () >> ( i % 3 ? 32 : 60 ) ) } );
			pEntry->Append ( uDocid, uint32_t ( dMatches.back ().second ) );
		}
		pEntry->RankerReset ();
	}
	pEntry->Finish ();

	const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexTemplate () );
	MemoryPostings_c tSetup;
	tSetup.m_pIndex = pIndex.get ();
	tSetup.m_pCtx = &m_tCtx;
	// The ranker takes over a reference, so the copy gives up its own with Leak() while pEntry
	// keeps another.
	const std::unique_ptr<IVexRanker> pRanker ( QcacheRanker ( CVexRefcountedPtr ( pEntry ).Leak (), tSetup ) );
	size_t uFound = 0;
	while ( const int iMatches = pRanker->GetMatches () )
		for ( int i = 0; i < iMatches; i++, uFound++ )
		{
			const CVexMatch & tMatch = pRanker->GetMatchesBuffer ()[i];
			ASSERT_EQ ( dMatches.at ( uFound ), std::make_pair ( tMatch.m_uDocID, tMatch.m_iWeight ) ) << uFound;
		}
	EXPECT_EQ ( dMatches.size (), uFound );
}

TEST_F ( QueryCache, TellsSearchesApart )
{
	m_tQuery.m_sQuery = "cat dog";
	// The literal pins the key: a change in how it is computed shows here.
	EXPECT_EQ ( 0x53bd82c16a7aad10u, QcacheGetKey ( 7, m_tQuery, m_tSchema ) );
	m_tQuery.m_eRanker = VEX_RANK_EXPR;
	m_tQuery.m_sRankerExpr = "bm25";

	void ( *const dChanges[] ) ( CVexQuery & ) = {
		[] ( CVexQuery & ) {},
		[] ( CVexQuery & tQuery ) { tQuery.m_bGlobalIDF = true; },
		[] ( CVexQuery & tQuery ) { tQuery.m_bPlainIDF = true; },
		[] ( CVexQuery & tQuery ) { tQuery.m_bNormalizedTFIDF = false; },
		[] ( CVexQuery & tQuery ) { tQuery.m_iExpandKeywords = 1; },
		[] ( CVexQuery & tQuery ) { tQuery.m_bSimplify = true; },
		[] ( CVexQuery & tQuery ) { tQuery.m_eCollation = VEX_COLLATION_BINARY; },
		[] ( CVexQuery & tQuery ) { tQuery.m_dWeights.Add ( 10 ); },
		[] ( CVexQuery & tQuery ) {
			tQuery.m_dFieldWeights.Add ( { "title", 10 } );
		},
		[] ( CVexQuery & tQuery ) {
			tQuery.m_dFieldWeights.Add ( { "body", 10 } );
		},
	};
	std::map<uint64_t, int> hKeys;
	// Zero stands for no key: the first three formulas change by themselves, even inside an
	// aggregate.
	for ( const char * sFormula : { "rand()", "now()", "sum(rand())", "no formula" } )
	{
		m_tQuery.m_sRankerExpr = sFormula;
		EXPECT_EQ ( 0u, QcacheGetKey ( 7, m_tQuery, m_tSchema ) ) << sFormula;
	}
	const char * const dFormulas[] = { "gid", "sum(lcs)", "top(lcs)", "sum(gid)", "sum(lcs*gid)",
		"sum(max_window_hits(2))", "sum(max_window_hits(3))", "bm25f(1.2,0.5)", "bm25f(1.2,0.5,{title=2})",
		"bm25f(1.2,0.5,{title=3})" };
	for ( const char * sFormula : dFormulas )
	{
		m_tQuery.m_sRankerExpr = sFormula;
		hKeys[QcacheGetKey ( 7, m_tQuery, m_tSchema )]++;
	}
	m_tQuery.m_sRankerExpr = " BM25 ";
	for ( const auto fnChange : dChanges )
	{
		CVexQuery tChanged = m_tQuery;
		fnChange ( tChanged );
		hKeys[QcacheGetKey ( 7, tChanged, m_tSchema )]++;
	}
	// Ten changes, the first of which leaves the query as it is, and ten formulas make 20 keys
	// only if no two are equal.
	EXPECT_EQ ( std::size ( dChanges ) + std::size ( dFormulas ), hKeys.size () );
}

/// An answer serves searches with more conditions, never with fewer or others.
TEST_F ( QueryCache, ServesSearchesThatFindLess )
{
	AddFilter ( "GID", FILTER_INTRANGE, 1 );
	Keep ( "cat" );
	EXPECT_TRUE ( Find ( "cat" ) );
	EXPECT_FALSE ( Find ( "dog" ) );
	// The entry knows one filter, the search has two: the second can still be applied to the
	// stored matches.
	AddFilter ( "@id", FILTER_INTRANGE, 1 );
	EXPECT_TRUE ( Find ( "cat" ) );
	m_tQuery.m_dFilterTree.Add ( { -1, -1, 0, false } );
	EXPECT_FALSE ( Find ( "cat" ) );
	m_tQuery.m_dFilterTree.Reset ();
	m_tCtx.m_iTotalDocs = 5;
	EXPECT_FALSE ( Find ( "cat" ) );
	m_tCtx.m_iTotalDocs = 0;

	// An entry made without a kill list serves a search that has one, as killed documents can
	// still be dropped. One made with 4 and 5 killed serves neither a search that kills 6 as well
	// nor one without a list.
	const uint64_t dKilled[] = { 4, 5, 6 };
	KillListVector dKillList;
	dKillList.Add ( { dKilled, 2 } );
	m_tCtx.m_pKillList = &dKillList;
	EXPECT_TRUE ( Find ( "cat" ) );
	Keep ( "killed" );
	EXPECT_TRUE ( Find ( "killed" ) );
	dKillList[0] = { dKilled, 3 };
	EXPECT_FALSE ( Find ( "killed" ) );
	m_tCtx.m_pKillList = nullptr;
	EXPECT_FALSE ( Find ( "killed" ) );
	// the id that is killed equals the number of documents before
	m_tCtx.m_iTotalDocs = 4;
	Keep ( "grown" );
	m_tCtx.m_iTotalDocs = 5;
	dKillList[0] = { dKilled, 1 };
	m_tCtx.m_pKillList = &dKillList;
	EXPECT_FALSE ( Find ( "grown" ) );
	m_tCtx.m_pKillList = nullptr;
	m_tCtx.m_iTotalDocs = 0;

	m_tQuery.m_dFilters.Resize ( 0 );
	EXPECT_FALSE ( Find ( "cat" ) );
	AddFilter ( "rand()", FILTER_INTRANGE, 0 );
	Keep ( "changing" );
	EXPECT_FALSE ( Find ( "changing" ) );
	// CanCacheQuery() goes by the type of the filter here: it accepts the range filter even on
	// rand(), for which the lookup above found nothing.
	for ( FilterType_e eType : { FILTER_INTRANGE, FILTER_USERVAR, FILTER_EXPRESSION } )
	{
		m_tQuery.m_dFilters[0].m_eType = eType;
		EXPECT_EQ ( eType == FILTER_INTRANGE, CanCacheQuery ( m_tCtx ) ) << eType;
	}
}

TEST_F ( QueryCache, KeepsToItsLimits )
{
	// the last used entries stay
	for ( const char * sQuery : { "a", "b", "c" } )
		Keep ( sQuery, 100000 );
	// Finding "a" leaves "b" unused for longest, so "b" goes when the limit shrinks to one byte
	// less than the three need.
	EXPECT_TRUE ( Find ( "a" ) );
	const QcacheStatus_t tStatus = QcacheGetStatus ();
	EXPECT_EQ ( 3, tStatus.m_iCachedQueries );
	QcacheSetup ( tStatus.m_iUsedBytes - 1, 0, 60 );
	EXPECT_TRUE ( Find ( "a" ) );
	EXPECT_FALSE ( Find ( "b" ) );
	EXPECT_TRUE ( Find ( "c" ) );
	EXPECT_EQ ( tStatus.m_iUsedBytes / 3 * 2, QcacheGetStatus ().m_iUsedBytes );
	// A million matches take two bytes each and cannot fit a limit below 1 MiB; the entry is
	// turned away without pushing out the other two.
	Keep ( "large", 1000000 );
	EXPECT_FALSE ( Find ( "large" ) );
	EXPECT_EQ ( 2, QcacheGetStatus ().m_iCachedQueries );

	// the fast ones go when only slow ones are wanted
	QcacheSetup ( 1 << 20, 10000, 60 );
	EXPECT_EQ ( 0, QcacheGetStatus ().m_iCachedQueries );
	EXPECT_EQ ( 0, QcacheGetStatus ().m_iUsedBytes );
	Keep ( "fast" );
	EXPECT_FALSE ( Find ( "fast" ) );

	QcacheSetup ( 1 << 20, 0, 1 );
	for ( int i = 0; i < 2000; i++ )
		Keep ( ( "q" + std::to_string ( i ) ).c_str () );
	EXPECT_TRUE ( Find ( "q0" ) );
	EXPECT_TRUE ( Find ( "q1999" ) );
	usleep ( 1001000 );
	EXPECT_FALSE ( Find ( "q0" ) );
	// Expired entries go when they are looked up: one lookup lowers the count from 2000 to 1999,
	// and the rest wait.
	EXPECT_EQ ( 1999, QcacheGetStatus ().m_iCachedQueries );
	QcacheDeleteIndex ( INDEX_ID );
	EXPECT_EQ ( 0, QcacheGetStatus ().m_iCachedQueries );

	// Values that are too low are raised to 0 bytes, 0 msec and 1 sec. With 0 bytes nothing is
	// kept.
	QcacheSetup ( -5, -1, 0 );
	EXPECT_EQ ( 0, QcacheGetStatus ().m_iMaxBytes );
	EXPECT_EQ ( 0, QcacheGetStatus ().m_iThreshMsec );
	EXPECT_EQ ( 1, QcacheGetStatus ().m_iTtlSec );
	Keep ( "off" );
	EXPECT_FALSE ( Find ( "off" ) );
}
