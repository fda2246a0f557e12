#include "percolate/match_documents.h"

#include "base/crash_query.h"
#include "base/thread_pool.h"
#include "base/utf8_text.h"
#include "index/query_result.h"
#include "index/search_limits.h"
#include "match/ranker_factory.h"
#include "percolate/early_reject.h"
#include "percolate/percolate_readers.h"
#include "query/filter_factory.h"
#include "query/filter_text.h"
#include "query/fulltext/query_height.h"
#include "query/query_context.h"
#include "rt/infix_bloom.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <vector>

static SegmentFormat_t GetFormat ( const MatchedIndex_t & tIndex )
{
	const CVexIndexSettings & tSettings = tIndex.m_tIndex.GetSettings ();
	return { true, PERCOLATE_CHECKPOINT_STEP, tSettings.m_iMinInfixLen, tSettings.m_bIndexExactWords,
		tIndex.m_iMaxCharBytes > 1 };
}

namespace
{
/// A query that matches. Many do, so it is small.
struct Found_t
{
	const StoredQueryKey_t * m_pKey;
	int m_iDocs;
	int m_iMicroseconds;
};
uint64_t GetQueryID ( const Found_t & tFound )
{
	return tFound.m_pKey->m_uQueryID;
}

/// What one thread needs and finds.
class PercolateMatchContext_t
{
public:
	vex::Vector_T<Found_t> m_dFound;
	vex::Vector_T<uint32_t> m_dDocs; ///< when they were asked for
	int m_iEvaluated = 0;
	int m_iOnlyTerms = 0;
	int m_iFailed = 0;
	uint64_t m_uFirstFailed = 0; ///< the least id of them, with the reason
	CVexString m_sFailure;
	int64_t m_iDocsMatched = 0;

	/// Without a summary every query goes through its tree.
	PercolateMatchContext_t ( const MatchedIndex_t & tIndex, const RtSegment_t & tSegment,
		const SegmentReject_t * pReject, const PercolateMatchResult_t & tRequest );

	void Match ( VecTraits_T<const StoredQueryKey_t> dKeys );

private:
	const CVexSchema & m_tSchema;
	const RtRows_t & m_tRows;
	const SegmentReject_t * const m_pReject;
	const PercolateMatchResult_t & m_tRequest;

	CVexQuery m_tWeighed;
	CVexQuery m_tUnweighed;
	CVexQueryContext m_tCtx{ m_tWeighed };
	SearchLimits_c m_tLimits;
	PercolateQwordSetup_c m_tSetup;
	CVexRefcountedPtr<PercolateDictProxy_c> m_pDict;
	vex::Vector_T<const StoredQueryKey_t *> m_dCandidates;
	SegmentReject_t::Common_t m_tCommon;
	CVexMatch m_tMatch;

	void MatchQuery ( const StoredQueryKey_t & tKey );
	bool CreateFilters ( const StoredQuery_t & tQuery, CVexString & sError );
	void TestRow ( int iRow );
	void RunTree ( const StoredQuery_t & tQuery );
};
} // namespace

PercolateMatchContext_t::PercolateMatchContext_t ( const MatchedIndex_t & tIndex, const RtSegment_t & tSegment,
	const SegmentReject_t * pReject, const PercolateMatchResult_t & tRequest )
	: m_tSchema ( tIndex.m_tSchema ), m_tRows ( *tSegment.m_pRows ), m_pReject ( pReject ), m_tRequest ( tRequest ),
	  m_tSetup ( *tSegment.m_pStreams, GetFormat ( tIndex ) ),
	  m_pDict ( new PercolateDictProxy_c ( tIndex.m_tIndex.GetDictionary () ) )
{
	m_tUnweighed.m_eRanker = VEX_RANK_NONE;
	m_tMatch.m_iWeight = 1;
	CVexString sWarning;
	m_tCtx.BindWeights ( &m_tWeighed, m_tSchema, sWarning );
	m_tCtx.m_tRows = RowCursor_c ( m_tRows.GetTable () );
	m_tCtx.m_iTotalDocs = tSegment.m_pRows->m_iRowCount;
	m_tCtx.m_bSkipQCache = true;
	m_tSetup.m_pDict = CVexRefcountedPtr<CVexDict>::Share ( m_pDict.Ptr () );
	m_tSetup.m_pIndex = &tIndex.m_tIndex;
	m_tSetup.m_pLimits = &m_tLimits;
	m_tSetup.m_pCtx = &m_tCtx;
}

void PercolateMatchContext_t::Match ( VecTraits_T<const StoredQueryKey_t> dKeys )
{
	for ( const StoredQueryKey_t & tKey : dKeys )
		m_iOnlyTerms += int ( tKey.m_uLastTerm & StoredQueryKey_t::TERMS_ONLY );
	if ( !m_pReject )
	{
		for ( const StoredQueryKey_t & tKey : dKeys )
			MatchQuery ( tKey );
		return;
	}
	m_pReject->FindCandidates ( dKeys, m_dCandidates );
	for ( const StoredQueryKey_t * pKey : m_dCandidates )
		MatchQuery ( *pKey );
}

void PercolateMatchContext_t::MatchQuery ( const StoredQueryKey_t & tKey )
{
	const StoredQuery_t & tQuery = *tKey.m_pQuery;
	const int64_t tmStart = m_tRequest.m_bVerbose ? vexMicroTimer () : 0;
	const bool bText = !tQuery.m_tParsed.m_bEmpty;
	if ( bText && m_pReject && m_pReject->Filter ( tQuery, m_tCommon ) )
		return;
	m_iEvaluated++;
	CVexString sError = tQuery.m_tParsed.m_sParseError;
	if ( tQuery.m_bFailed || !vexCheckQueryHeight ( tQuery.m_tParsed.m_pRoot, sError ) ||
		 !CreateFilters ( tQuery, sError ) )
	{
		if ( !m_iFailed++ || tKey.m_uQueryID < m_uFirstFailed )
		{
			m_uFirstFailed = tKey.m_uQueryID;
			m_sFailure = sError;
		}
		return;
	}

	const int64_t iFirstDoc = m_dDocs.GetLength ();
	if ( !bText )
		for ( int iRow = 0; iRow < m_tRows.m_iRowCount; iRow++ )
			TestRow ( iRow );
	else if ( m_pReject && tQuery.m_bPlainAnd && !m_tCtx.m_pWeightFilter )
		for ( int iRow : m_tCommon.m_dRows )
			TestRow ( iRow );
	else
		RunTree ( tQuery );

	const int iDocs = int ( m_dDocs.GetLength () - iFirstDoc );
	if ( !m_tRequest.m_bGetDocs )
		m_dDocs.Resize ( iFirstDoc );
	if ( !iDocs )
		return;
	m_iDocsMatched += iDocs;
	m_dFound.Add ( { &tKey, iDocs, m_tRequest.m_bVerbose ? int ( vexMicroTimer () - tmStart ) : 0 } );
}

bool PercolateMatchContext_t::CreateFilters ( const StoredQuery_t & tQuery, CVexString & sError )
{
	m_tCtx.m_pFilter.reset ();
	m_tCtx.m_pWeightFilter.reset ();
	m_tCtx.m_bLookupFilter = false;
	if ( tQuery.m_tDesc.m_dFilters.IsEmpty () )
		return true;
	CreateFilterContext_t tFilters;
	tFilters.m_pFilters = &tQuery.m_tDesc.m_dFilters;
	tFilters.m_pFilterTree = &tQuery.m_tDesc.m_dFilterTree;
	tFilters.m_pSchema = &m_tSchema;
	tFilters.m_pMvaPool = m_tRows.m_dMvaPool.Begin ();
	tFilters.m_pStrings = m_tRows.m_pTexts->m_dPool.Begin ();
	tFilters.m_bScan = tQuery.m_tParsed.m_bEmpty;
	CVexString sWarning;
	const bool bCreated = m_tCtx.CreateFilters ( tFilters, sError, sWarning );
	m_tCtx.m_bLookupFilter = m_tCtx.m_pFilter != nullptr;
	return bCreated;
}

void PercolateMatchContext_t::TestRow ( int iRow )
{
	const uint32_t * pRow = m_tRows.GetRow ( iRow );
	m_tMatch.m_uDocID = vexRowDocid ( pRow );
	m_tMatch.m_pStatic = vexRowAttrs ( pRow );
	if ( !m_tCtx.m_pFilter || m_tCtx.m_pFilter->Eval ( m_tMatch ) )
		m_dDocs.Add ( uint32_t ( m_tMatch.m_uDocID ) );
}

void PercolateMatchContext_t::RunTree ( const StoredQuery_t & tQuery )
{
	m_pDict->SetTerms ( tQuery.m_tTerms );
	const IVexFilter * pWeightFilter = m_tCtx.m_pWeightFilter.get ();
	CVexQueryResult tIgnored;
	const std::unique_ptr<IVexRanker> pRanker ( vexCreateRanker (
		tQuery.m_tParsed, pWeightFilter ? &m_tWeighed : &m_tUnweighed, &tIgnored, m_tSetup, m_tCtx, m_tSchema ) );
	if ( !pRanker )
		return;
	CVexMatch * pMatches = pRanker->GetMatchesBuffer ();
	while ( const int iMatches = pRanker->GetMatches () )
		for ( CVexMatch * pMatch = pMatches; pMatch < pMatches + iMatches; pMatch++ )
		{
			if ( pWeightFilter )
			{
				// nobody has needed the row so far
				pMatch->m_pStatic = vexRowAttrs ( m_tRows.FindRow ( pMatch->m_uDocID ) );
				if ( !pWeightFilter->Eval ( *pMatch ) )
					continue;
			}
			m_dDocs.Add ( uint32_t ( pMatch->m_uDocID ) );
		}
}

namespace
{
/// Hands the queries out to the threads, in blocks: a step for each one would cost more than the look at it.
class QueryBlocks_c
{
public:
	QueryBlocks_c ( VecTraits_T<const StoredQueryKey_t> dQueries, int iThreads )
		: m_dQueries ( dQueries ),
		  m_iBlock ( std::clamp<int64_t> ( dQueries.GetLength () / ( int64_t ( iThreads ) * 8 ), 1, 1024 ) )
	{
	}
	void Match ( PercolateMatchContext_t & tContext )
	{
		while ( true )
		{
			const int64_t iFirst = m_iNext.fetch_add ( m_iBlock, std::memory_order_relaxed );
			const int64_t iEnd = std::min ( iFirst + m_iBlock, m_dQueries.GetLength () );
			if ( iFirst >= iEnd )
				return;
			tContext.Match ( { m_dQueries.Begin () + iFirst, iEnd - iFirst } );
		}
	}

private:
	const VecTraits_T<const StoredQueryKey_t> m_dQueries;
	const int64_t m_iBlock;
	std::atomic<int64_t> m_iNext{ 0 };
};

class PercolateMatchJob_t : public IVexJob
{
public:
	PercolateMatchJob_t ( QueryBlocks_c & tQueries, PercolateMatchContext_t & tContext )
		: m_tQueries ( tQueries ), m_tContext ( tContext ), m_tRequest ( CrashQueryGet () )
	{
	}
	void Call () override
	{
		// a crash report names the request; the record ends with this job
		CrashQuery_t tRecord;
		CrashQuerySetTop ( &tRecord );
		CrashQuerySet ( m_tRequest );
		m_tQueries.Match ( m_tContext );
		CrashQuerySetTop ( nullptr );
	}

private:
	QueryBlocks_c & m_tQueries;
	PercolateMatchContext_t & m_tContext;
	const CrashQuery_t m_tRequest; ///< of the thread that adds the job
};
} // namespace

static void CopyQuery ( const StoredQueryDesc_t & tQuery, bool bFilters, PercolateQueryDesc & tDesc )
{
	constexpr int MAX_VALUES = 5; ///< of a list
	tDesc.m_sQuery = tQuery.m_sQuery;
	tDesc.m_sTags = tQuery.m_sTags;
	tDesc.m_bQL = tQuery.m_bQL;
	if ( !bFilters || tQuery.m_dFilters.IsEmpty () )
		return;
	StringBuilder_c sFilters;
	FormatFiltersQL ( tQuery.m_dFilters, &tQuery.m_dFilterTree, sFilters, MAX_VALUES );
	tDesc.m_sFilters = sFilters.cstr ();
}

static void PercolateMergeResults (
	const std::vector<std::unique_ptr<PercolateMatchContext_t>> & dContexts, PercolateMatchResult_t & tResult )
{
	tResult.m_iEarlyOutQueries = tResult.m_iTotalQueries;
	const PercolateMatchContext_t * pFailed = nullptr;
	vex::Vector_T<VecTraits_T<const Found_t>> dLists;
	for ( const auto & pContext : dContexts )
	{
		tResult.m_iEarlyOutQueries -= pContext->m_iEvaluated;
		tResult.m_iOnlyTerms += pContext->m_iOnlyTerms;
		tResult.m_iQueriesFailed += pContext->m_iFailed;
		if ( pContext->m_iFailed && ( !pFailed || pContext->m_uFirstFailed < pFailed->m_uFirstFailed ) )
			pFailed = pContext.get ();
		tResult.m_iQueriesMatched += int ( pContext->m_dFound.GetLength () );
		tResult.m_iDocsMatched += pContext->m_iDocsMatched;
		dLists.Add ( pContext->m_dFound );
	}
	if ( pFailed )
		tResult.m_sMessages.Warn ( vexFormat ( "%d queries failed, the first (id=%lu) with: %s",
			tResult.m_iQueriesFailed, (unsigned long)pFailed->m_uFirstFailed, pFailed->m_sFailure.scstr () ) );

	tResult.m_dQueryDesc.Reserve ( tResult.m_iQueriesMatched );
	if ( tResult.m_bGetDocs )
		tResult.m_dDocs.Reserve ( tResult.m_iQueriesMatched + tResult.m_iDocsMatched );
	vex::Vector_T<int64_t> dNextDoc ( dLists.GetLength () );
	dNextDoc.Fill ( 0 );
	vexMergeByQueryID<const Found_t> ( dLists,
		[&] ( int iContext, int64_t iFound )
		{
			const Found_t & tFound = dLists[iContext][iFound];
			PercolateQueryDesc & tDesc = tResult.m_dQueryDesc.Add ();
			tDesc.m_uQueryID = GetQueryID ( tFound );
			if ( tResult.m_bGetQuery )
				CopyQuery ( tFound.m_pKey->m_pQuery->m_tDesc, tResult.m_bGetFilters, tDesc );
			if ( tResult.m_bVerbose )
				tResult.m_dQueryDT.Add ( tFound.m_iMicroseconds );
			if ( !tResult.m_bGetDocs )
				return;
			tResult.m_dDocs.Add ( uint32_t ( tFound.m_iDocs ) );
			int64_t & iFirstDoc = dNextDoc[iContext];
			tResult.m_dDocs.Append ( { dContexts[size_t ( iContext )]->m_dDocs.Begin () + iFirstDoc, tFound.m_iDocs } );
			iFirstDoc += tFound.m_iDocs;
		} );
}

void vexMatchDocuments (
	const MatchedIndex_t & tIndex, RtSegment_t & tSegment, int iThreads, PercolateMatchResult_t & tResult )
{
	constexpr int MIN_QUERIES = 5; ///< fewer are not worth a thread
	const int64_t tmStart = vexMicroTimer ();
	const SegmentFormat_t tFormat = GetFormat ( tIndex );
	BuildSegmentInfixes ( *tSegment.m_pStreams, tFormat );
	std::unique_ptr<SegmentReject_t> pReject;
	if ( g_bPercolateShortWays )
		pReject = std::make_unique<SegmentReject_t> (
			tSegment, tFormat.m_iCheckpointStep, tIndex.m_tIndex.IsStarDict (), tFormat.m_bUtf8 );

	const int64_t iQueries = tIndex.m_dQueries.GetLength ();
	tResult.m_iTotalQueries = int ( iQueries );
	std::unique_ptr<CVexThdPool> pPool;
	if ( iThreads > 1 && iQueries >= MIN_QUERIES )
	{
		CVexString sError;
		iThreads = int ( std::min<int64_t> ( iThreads, iQueries ) );
		pPool.reset ( vexThreadPoolCreate ( iThreads - 1, "percolate", sError ) );
		if ( !pPool )
			vexWarning ( "failed to create thread_pool, single thread matching used: %s", sError.scstr () );
	}
	if ( !pPool )
		iThreads = 1;
	std::vector<std::unique_ptr<PercolateMatchContext_t>> dContexts;
	dContexts.reserve ( size_t ( iThreads ) );
	for ( int i = 0; i < iThreads; i++ )
		dContexts.push_back ( std::make_unique<PercolateMatchContext_t> ( tIndex, tSegment, pReject.get (), tResult ) );
	if ( tResult.m_bVerbose )
		tResult.m_tmSetup = vexMicroTimer () - tmStart;

	QueryBlocks_c tQueries ( tIndex.m_dQueries, iThreads );
	for ( int i = 1; i < iThreads; i++ )
		pPool->AddJob ( new PercolateMatchJob_t ( tQueries, *dContexts[size_t ( i )] ) );
	tQueries.Match ( *dContexts[0] );
	pPool.reset (); // waits for the jobs that run; the others have nothing left to do
	PercolateMergeResults ( dContexts, tResult );
}
