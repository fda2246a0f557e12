/*
 * Matches the documents of one segment against the stored queries and adds what it finds to a
 * result. A list of candidates, each a query with a mask of rows, is dealt out in blocks to
 * threads. Each thread has its own context, which sets up the filters and, where needed, the tree
 * of a query, then collects the documents that pass. Contexts write only to themselves while the
 * threads run, and their finds are merged by query id afterwards. The infixes of the segment have
 * to be built before candidates are looked for.
 */
#include "percolate/match_documents.h"

#include "base/utf8_text.h"
#include "index/query_result.h"
#include "index/search_limits.h"
#include "match/ranker_factory.h"
#include "percolate/add_query.h"
#include "percolate/find_candidates.h"
#include "percolate/match_threads.h"
#include "percolate/percolate_readers.h"
#include "query/filter_factory.h"
#include "query/filter_text.h"
#include "query/fulltext/query_height.h"
#include "query/query_context.h"
#include "rt/infix_bloom.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <memory>
#include <vector>

// The segment's infixes, the candidate search and the readers of each context all take their
// format from here, so that they agree on how the segment is laid out.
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
	// Not owned. It stays valid because the index keeps its queries as they are until matching has
	// ended.
	const StoredQuery_t * m_pQuery;
	uint64_t m_uQueryID;
	// Also the number of entries in m_dDocs that belong to this query, when documents are kept.
	int m_iDocs;
	int m_iMicroseconds;
};
uint64_t GetQueryID ( const Found_t & tFound )
{
	return tFound.m_uQueryID;
}

/// What one thread needs and finds.
class PercolateMatchContext_t
{
public:
	KeptVector_T<Found_t> m_dFound;
	// One run of ids for each entry of m_dFound, in the same order and without separators. Only
	// m_iDocs tells where a run ends.
	vex::Vector_T<uint32_t> m_dDocs; ///< when they were asked for
	int m_iEvaluated = 0;
	int m_iFailed = 0;
	uint64_t m_uFirstFailed = 0; ///< the least id of them, with the reason
	CVexString m_sFailure;
	int64_t m_iDocsMatched = 0;

	PercolateMatchContext_t (
		const MatchedIndex_t & tIndex, const RtSegment_t & tSegment, const PercolateMatchResult_t & tRequest );

	/// One query, with all of its rows.
	void Match ( VecTraits_T<const Candidate_t> dRows );

private:
	const MatchedIndex_t & m_tIndex;
	const RtRows_t & m_tRows;
	// Shared by all threads and only read here; the merge writes to the same object once they are
	// done.
	const PercolateMatchResult_t & m_tRequest;

	CVexQuery m_tWeighed;
	CVexQuery m_tUnweighed;
	// Initialized from m_tWeighed, so it has to be declared after it.
	CVexQueryContext m_tCtx{ m_tWeighed };
	SearchLimits_c m_tLimits;
	PercolateQwordSetup_c m_tSetup;
	CVexRefcountedPtr<PercolateDictProxy_c> m_pDict;
	CVexMatch m_tMatch;

	// Of the current query
	const QueryTree_t * m_pTree = nullptr; ///< null when its words decide
	// Owns the tree that m_pTree points to when the stored query came without one.
	std::unique_ptr<QueryTree_t> m_pMadeTree;
	std::unique_ptr<QueryChain_t> m_pChain; ///< makes the trees that nobody kept

	/// Makes the filters and the tree.
	[[nodiscard]] bool Prepare ( const StoredQuery_t & tQuery, CVexString & sError );
	[[nodiscard]] bool CreateFilters ( const StoredQuery_t & tQuery, CVexString & sError );
	void TestRow ( int iRow );
	void RunTree ();
};
} // namespace

PercolateMatchContext_t::PercolateMatchContext_t (
	const MatchedIndex_t & tIndex, const RtSegment_t & tSegment, const PercolateMatchResult_t & tRequest )
	: m_tIndex ( tIndex ), m_tRows ( *tSegment.m_pRows ), m_tRequest ( tRequest ),
	  m_tSetup ( *tSegment.m_pStreams, GetFormat ( tIndex ), tIndex.m_tIndex.IsStarDict () ),
	  m_pDict ( new PercolateDictProxy_c ( tIndex.m_tIndex.GetDictionary () ) )
{
	m_tUnweighed.m_eRanker = VEX_RANK_NONE;
	// Rows that are tested without a ranker get no other weight than this.
	m_tMatch.m_iWeight = 1;
	CVexString sWarning;
	m_tCtx.BindWeights ( &m_tWeighed, tIndex.m_tSchema, sWarning );
	m_tCtx.m_tRows = RowCursor_c ( m_tRows.GetTable () );
	m_tCtx.m_iTotalDocs = tSegment.m_pRows->m_iRowCount;
	m_tCtx.m_bSkipQCache = true;
	// The same object as m_pDict, so the terms that RunTree sets there reach the rankers through
	// the setup.
	m_tSetup.m_pDict = CVexRefcountedPtr<CVexDict>::Share ( m_pDict.Ptr () );
	m_tSetup.m_pIndex = &tIndex.m_tIndex;
	m_tSetup.m_pLimits = &m_tLimits;
	m_tSetup.m_pCtx = &m_tCtx;
}

// The rows must not be empty and must all belong to one query, as only the first one is asked for
// the query and its id.
void PercolateMatchContext_t::Match ( VecTraits_T<const Candidate_t> dRows )
{
	const StoredQuery_t & tQuery = *dRows[0].m_pQuery;
	const uint64_t uQueryID = dRows[0].m_uQueryID;
	const int64_t tmStart = m_tRequest.m_bVerbose ? vexMicroTimer () : 0;
	// Counts before anything can fail, so a failed query is not taken for one that was ruled out
	// early.
	m_iEvaluated++;
	CVexString sError;
	if ( !Prepare ( tQuery, sError ) )
	{
		// The first failure is taken whatever its id, since m_uFirstFailed is still 0 then and no
		// id is less. If 7 fails and then 3, the reason of 3 stays.
		if ( !m_iFailed++ || uQueryID < m_uFirstFailed )
		{
			m_uFirstFailed = uQueryID;
			m_sFailure = sError;
		}
		return;
	}

	const int64_t iFirstDoc = m_dDocs.GetLength ();
	// A tree runs over the whole segment and ignores the masks. Without one, each set bit is a row
	// to test: with a first row of 64 and the mask 1010 in binary, these are rows 65 and 67.
	if ( m_pTree )
		RunTree ();
	else
		for ( const Candidate_t & tBlock : dRows )
			for ( uint64_t uLeft = tBlock.m_uDocuments; uLeft; uLeft &= uLeft - 1 )
				TestRow ( tBlock.m_iFirstRow + std::countr_zero ( uLeft ) );

	// The documents are collected even if nobody wants them, because their number is needed; the
	// next line then drops them again.
	const int iDocs = int ( m_dDocs.GetLength () - iFirstDoc );
	if ( !m_tRequest.m_bGetDocs )
		m_dDocs.Resize ( iFirstDoc );
	if ( !iDocs )
		return;
	m_iDocsMatched += iDocs;
	m_dFound.Add ( { &tQuery, uQueryID, iDocs, m_tRequest.m_bVerbose ? int ( vexMicroTimer () - tmStart ) : 0 } );
}

bool PercolateMatchContext_t::Prepare ( const StoredQuery_t & tQuery, CVexString & sError )
{
	// Such a query still has a tree, which holds the parse error.
	if ( tQuery.m_bFailed )
		return vexFail ( sError, "%s", tQuery.m_pTree->m_tParsed.m_sParseError.scstr () );
	// Has to come before the choice below, which depends on whether there is a filter by weight.
	if ( !CreateFilters ( tQuery, sError ) )
		return false;
	m_pTree = nullptr;
	// A weight comes only from a ranker, so a filter by weight forces the tree even where the
	// words decide. Queries without text stay with TestRow even when the short ways are off.
	if ( tQuery.m_bNoText || ( g_bPercolateShortWays && tQuery.m_bWordsDecide && !m_tCtx.m_pWeightFilter ) )
		return true;
	m_pTree = tQuery.m_pTree.get ();
	if ( !m_pTree )
	{
		// Made at the first need and then kept for all later queries of this thread.
		if ( !m_pChain )
			m_pChain = std::make_unique<QueryChain_t> ( m_tIndex.m_tIndex, m_tIndex.m_tSchema );
		m_pMadeTree = std::make_unique<QueryTree_t> ();
		m_pTree = m_pMadeTree.get ();
		if ( !vexParseStoredQuery ( tQuery.m_tDesc, *m_pChain, *m_pMadeTree ) )
			return vexFail ( sError, "%s", m_pTree->m_tParsed.m_sParseError.scstr () );
	}
	return vexCheckQueryHeight ( m_pTree->m_tParsed.m_pRoot, sError );
}

bool PercolateMatchContext_t::CreateFilters ( const StoredQuery_t & tQuery, CVexString & sError )
{
	// The context is used for one query after the other, and a query without filters would
	// otherwise be tested with those of its predecessor.
	m_tCtx.m_pFilter.reset ();
	m_tCtx.m_pWeightFilter.reset ();
	m_tCtx.m_bLookupFilter = false;
	if ( tQuery.m_tDesc.m_dFilters.IsEmpty () )
		return true;
	CreateFilterContext_t tFilters;
	tFilters.m_pFilters = &tQuery.m_tDesc.m_dFilters;
	tFilters.m_pFilterTree = &tQuery.m_tDesc.m_dFilterTree;
	tFilters.m_pSchema = &m_tIndex.m_tSchema;
	// Attributes of variable length point into the pools of this segment, so the filters must read
	// from the same ones.
	tFilters.m_pMvaPool = m_tRows.m_dMvaPool.Begin ();
	tFilters.m_pStrings = m_tRows.m_pTexts->m_dPool.Begin ();
	tFilters.m_bScan = tQuery.m_bNoText;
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

void PercolateMatchContext_t::RunTree ()
{
	// Before the ranker is made, since that looks up its words in this dictionary.
	m_pDict->SetTerms ( m_pTree->m_tTerms );
	const IVexFilter * pWeightFilter = m_tCtx.m_pWeightFilter.get ();
	CVexQueryResult tIgnored;
	const std::unique_ptr<IVexRanker> pRanker ( vexCreateRanker ( m_pTree->m_tParsed,
		pWeightFilter ? &m_tWeighed : &m_tUnweighed, &tIgnored, m_tSetup, m_tCtx, m_tIndex.m_tSchema ) );
	// The query then counts as evaluated, with no documents and no failure.
	if ( !pRanker )
		return;
	// One buffer for all batches: each call of GetMatches fills it anew, and 0 ends the loop.
	// Filters by attributes are not tested here, because the ranker has them in m_tCtx.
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
	// What no context has evaluated was ruled out by its words: 6 queries of which 4 were
	// evaluated leave 2.
	tResult.m_iEarlyOutQueries = tResult.m_iTotalQueries;
	const PercolateMatchContext_t * pFailed = nullptr;
	vex::Vector_T<VecTraits_T<const Found_t>> dLists;
	for ( const auto & pContext : dContexts )
	{
		tResult.m_iEarlyOutQueries -= pContext->m_iEvaluated;
		tResult.m_iQueriesFailed += pContext->m_iFailed;
		// The least id over all contexts, so the message does not depend on how the threads shared
		// the work.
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
	// Each query takes one entry for its count besides those for its ids: 4 queries with 5
	// documents take 9.
	if ( tResult.m_bGetDocs )
		tResult.m_dDocs.Reserve ( tResult.m_iQueriesMatched + tResult.m_iDocsMatched );
	// Where the next run of ids starts in m_dDocs of each context. This works because the finds of
	// a context are visited in their own order.
	vex::Vector_T<int64_t> dNextDoc ( dLists.GetLength () );
	dNextDoc.Fill ( 0 );
	vexMergeByQueryID<const Found_t> ( dLists,
		[&] ( int iContext, int64_t iFound )
		{
			const Found_t & tFound = dLists[iContext][iFound];
			PercolateQueryDesc & tDesc = tResult.m_dQueryDesc.Add ();
			tDesc.m_uQueryID = GetQueryID ( tFound );
			if ( tResult.m_bGetQuery )
				CopyQuery ( tFound.m_pQuery->m_tDesc, tResult.m_bGetFilters, tDesc );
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

/// Every query with every row.
static KeptVector_T<Candidate_t> ListAll ( const QueryList_c & tQueries, int iRows )
{
	// The mask 1 stands for the row itself. The candidates of a query lie side by side, so it is
	// still matched only once.
	KeptVector_T<Candidate_t> dAll;
	for ( const StoredQueryKey_t & tKey : tQueries.GetAll () )
		for ( int iRow = 0; iRow < iRows; iRow++ )
			dAll.Add ( { tKey.m_uQueryID, tKey.m_pQuery, iRow, 1 } );
	return dAll;
}

/// Queries that need more than a look at their words take nearly all of the time, a microsecond or so for each word. It
/// hardly depends on the number of documents.
static int64_t GuessMicroseconds ( VecTraits_T<const Candidate_t> dCandidates )
{
	// A query with 3 steps adds 5. Those that their words decide and that have no filters add
	// nothing.
	int64_t iMicroseconds = 0;
	for ( const Candidate_t & tCandidate : dCandidates )
		if ( !tCandidate.m_pQuery->m_bWordsDecide || !tCandidate.m_pQuery->m_tDesc.m_dFilters.IsEmpty () )
			iMicroseconds += 2 + tCandidate.m_pQuery->m_tWords.CountSteps ();
	return iMicroseconds;
}

void vexMatchDocuments (
	const MatchedIndex_t & tIndex, RtSegment_t & tSegment, int iThreads, PercolateMatchResult_t & tResult )
{
	const int64_t tmStart = vexMicroTimer ();
	const SegmentFormat_t tFormat = GetFormat ( tIndex );
	// Changes the segment, so it comes before the threads, which only read it.
	BuildSegmentInfixes ( *tSegment.m_pStreams, tFormat );
	const QueryList_c & tQueries = tIndex.m_tQueries;
	const int iRows = tSegment.m_pRows->m_iRowCount;
	const KeptVector_T<Candidate_t> dCandidates =
		g_bPercolateShortWays
			? vexFindCandidates ( tQueries, tSegment, tFormat, tIndex.m_tIndex.IsStarDict (), iThreads )
			: ListAll ( tQueries, iRows );
	tResult.m_iTotalQueries = int ( tQueries.GetLength () );
	tResult.m_iOnlyTerms = tQueries.GetTermsOnly ();

	// From here on this is the number of threads for matching, which may differ from what the
	// search for candidates was given.
	iThreads = vexCountThreads ( iThreads, GuessMicroseconds ( dCandidates ) );
	// Held by pointer, because a context has pointers to its own members and must not move.
	std::vector<std::unique_ptr<PercolateMatchContext_t>> dContexts;
	dContexts.reserve ( size_t ( iThreads ) );
	for ( int i = 0; i < iThreads; i++ )
		dContexts.push_back ( std::make_unique<PercolateMatchContext_t> ( tIndex, tSegment, tResult ) );
	if ( tResult.m_bVerbose )
		tResult.m_tmSetup = vexMicroTimer () - tmStart;

	// in blocks, since a step for each one would cost more than many need
	const int64_t iCandidates = dCandidates.GetLength ();
	// With 4 threads, 10000 candidates give blocks of 312. The lower limit matters for short
	// lists: a block of 0 would leave iNext where it is, and the loop would not end.
	const int64_t iBlock = std::clamp<int64_t> ( iCandidates / ( int64_t ( iThreads ) * 8 ), 1, 1024 );
	std::atomic<int64_t> iNext{ 0 };
	vexRunThreads ( iThreads,
		[&] ( int iThread )
		{
			// Looks at the candidate before i, so i must be at least 1. Relies on equal ids being
			// neighbours.
			const auto fnIsSame = [&] ( int64_t i )
			{ return i < iCandidates && dCandidates[i].m_uQueryID == dCandidates[i - 1].m_uQueryID; };
			for ( int64_t i = iNext.fetch_add ( iBlock ); i < iCandidates; i = iNext.fetch_add ( iBlock ) )
			{
				const int64_t iEnd = std::min ( i + iBlock, iCandidates );
				// a query belongs to whoever has its first rows
				while ( i && fnIsSame ( i ) )
					i++;
				while ( i < iEnd )
				{
					// May run past the end of the block. With blocks of 3 and the ids 1 1 2 2 2 3,
					// the first block takes queries 1 and 2 whole, and the second skips two
					// candidates and takes 3.
					const int64_t iFirst = i++;
					while ( fnIsSame ( i ) )
						i++;
					dContexts[size_t ( iThread )]->Match ( { dCandidates.Begin () + iFirst, i - iFirst } );
				}
			}
		} );
	PercolateMergeResults ( dContexts, tResult );
}
