#include "match/ranker.h"

#include "match/collecting_node.h"
#include "match/killed_docs.h"
#include "match/or_words_node.h"
#include "match/query_cache.h"
#include "match/query_cache_entry.h"
#include "query/fulltext/query_tree.h"

#include <algorithm>
#include <bit>
#include <climits>

ExtRanker_c::ExtRanker_c ( const XQQuery_t & tQuery, const TreeArgs_t & tArgs, bool bSkipQCache )
	: m_pCtx ( tArgs.m_tSetup.m_pCtx ), m_iZones ( int ( tQuery.m_dZones.GetLength () ) ),
	  m_bKeepZoneSpans ( tQuery.m_bKeepZoneSpans ), m_tLimits ( *tArgs.m_tSetup.m_pLimits ),
	  m_pIndex ( tArgs.m_tSetup.m_pIndex ),
	  m_iInlineRowitems ( std::min ( tArgs.m_tSetup.m_iInlineRowitems, tArgs.m_tSetup.m_iDynamicRowitems ) ),
	  m_iDynamicRowitems ( tArgs.m_tSetup.m_iDynamicRowitems )
{
	if ( !bSkipQCache && QcacheGetMaxBytes () > 0 )
		m_tNote.Begin ( m_pIndex->GetIndexId () );
	TreeArgs_t tTree = tArgs;
	tTree.m_pZoneChecker = this;
	MergedLists_t dMerged;
	tTree.m_pMerged = &dMerged;
	if ( tQuery.m_pRoot )
		m_pRoot.reset ( ExtNode_i::Create ( tQuery.m_pRoot, tTree ) );
	if ( m_pCtx->m_pProfile )
		m_pCtx->m_pProfile->BuildResult ( tQuery.m_pRoot, m_pIndex->GetMatchSchema (), tQuery.m_dZones );
	m_tZones.Init ( tQuery.m_dZones, tArgs.m_tSetup );
	m_dFiltered[0].m_uDocid = DOCID_MAX;
}

ExtRanker_c::~ExtRanker_c ()
{
	FreeLeftMatches ();
}

/// What early columns computed for matches that nobody got.
void ExtRanker_c::FreeLeftMatches ()
{
	for ( int i = 0; i < m_iFiltered; i++ )
		if ( !m_dTaken[i] )
			m_pCtx->FreeDataFilter ( m_dFilteredMatches[i] );
	m_iFiltered = 0;
}

void ExtRanker_c::Reset ( const IVexQwordSetup & tSetup )
{
	FreeLeftMatches ();
	if ( m_pRoot )
		m_pRoot->Reset ( tSetup );
	m_tZones.Reset ( tSetup );
	if ( m_pKilled )
		m_pKilled->Restart ();
	m_uLastDocid = m_uReadDocid = 0;
	m_bTestChosen = false;
	m_tIds = { 0, 0 };
	m_uIdsRead = m_uDocsRead = 0;
	m_iRefused = m_iBlock = m_iBlocksAhead = 0;
	if ( GetCacheEntry () )
		GetCacheEntry ()->RankerReset ();
}

template <typename APPEND> void ExtRanker_c::UpdateQcache ( int iMatches, uint64_t uLastDocid, const APPEND & fnAppend )
{
	if ( !m_tNote.Takes ( iMatches, uLastDocid, *m_pCtx, *m_pIndex ) )
		return;
	CVexScopedProfile tProfile ( m_pCtx->m_pProfile, VEX_QSTATE_QCACHE_UP );
	fnAppend ( *GetCacheEntry () );
}

void ExtRanker_c::Remember ( const ExtDoc_t * pDocs, const int * pWeights, int iDocs )
{
	if ( !GetCacheEntry () || !iDocs )
		return;
	UpdateQcache ( iDocs, pDocs[iDocs - 1].m_uDocid,
		[=] ( QcacheEntry_c & tEntry )
		{
			for ( int i = 0; i < iDocs; i++ )
				tEntry.Append ( pDocs[i].m_uDocid, uint32_t ( pWeights[i] ) );
		} );
}

void ExtRanker_c::RememberMatches ( int iMatches )
{
	if ( !GetCacheEntry () || !iMatches )
		return;
	UpdateQcache ( iMatches, m_dMatches[iMatches - 1].m_uDocID,
		[this, iMatches] ( QcacheEntry_c & tEntry )
		{
			for ( int i = 0; i < iMatches; i++ )
				tEntry.Append ( m_dMatches[i].m_uDocID, uint32_t ( m_dMatches[i].m_iWeight ) );
		} );
}

bool ExtRanker_c::WantsAll ( const ExtDoc_t * pDocs )
{
	if ( !GetCacheEntry () )
		return false;
	const ExtDoc_t * pEnd = pDocs;
	while ( pEnd->m_uDocid != DOCID_MAX )
		pEnd++;
	m_tNote.Review ( pEnd - pDocs, pEnd[-1].m_uDocid, *m_pCtx, *m_pIndex );
	return GetCacheEntry ();
}

void ExtRanker_c::FinalizeCache ( const IVexSchema & tSorterSchema )
{
	CVexScopedProfile tProfile ( GetCacheEntry () ? m_pCtx->m_pProfile : nullptr, VEX_QSTATE_QCACHE_FINAL );
	// a part of the answer is none
	m_tNote.Finish ( m_bComplete && m_tLimits.IsWhole (), *m_pCtx, tSorterSchema, *m_pIndex );
}

void ExtRanker_c::TakeAnyOrder ()
{
	if ( auto * pWords = dynamic_cast<ExtOrWords_c *> ( m_pRoot.get () ); pWords && !m_bKeepZoneSpans )
		pWords->LeaveHitsUnmerged ();
}

void ExtRanker_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	m_iQwords = hQwords.GetLength ();
	if ( m_pRoot )
		m_pRoot->SetQwordsIDF ( hQwords );
}

int ExtRanker_c::GetMatches ()
{
	if ( !m_pRoot )
		return 0;
	if ( m_pCtx->m_pProfile )
		m_pCtx->m_pProfile->Switch ( VEX_QSTATE_RANK );
	const int iMatches = RankDocs ();
	m_bComplete = !iMatches;
	return iMatches;
}

static VecTraits_T<const ExtDoc_t> GetChunk ( const ExtDoc_t * pDocs )
{
	int64_t iDocs = 0;
	while ( pDocs[iDocs].m_uDocid != DOCID_MAX )
		iDocs++;
	return { pDocs, iDocs };
}

/// The others of a chunk, where nothing else is asked of them; null for none.
const ExtDoc_t * ExtRanker_c::DropKilled ( const ExtDoc_t * pDocs )
{
	if ( !m_pKilled )
		m_pKilled = std::make_unique<KilledDocs_c> ( *m_pCtx->m_pKillList );
	const VecTraits_T<const ExtDoc_t> dOthers = m_pKilled->Drop ( GetChunk ( pDocs ), m_dFiltered );
	return dOthers.IsEmpty () ? nullptr : dOthers.begin ();
}

void ExtRanker_c::NoteChunk ( int iDocs, uint64_t uLastDocid )
{
	m_tLimits.ChargeMatches ( iDocs );
	m_uLastDocid = uLastDocid;
}

// Those that most searches need are inline, since some operators hand out one document at a time.

/// Calls the function for each, while the rows of those behind come from the memory. False when the search has to stop.
template <typename TEST>
[[gnu::always_inline]] inline bool ExtRanker_c::TestDocs ( VecTraits_T<const ExtDoc_t> dDocs, const TEST & fnTest )
{
	constexpr int64_t AHEAD = 16; // measured with a frequent word and a range of numbers
	const int64_t iDocs = dDocs.GetLength ();
	RowCursor_c & tRows = m_pCtx->m_tRows;
	for ( int64_t i = 1; i < std::min ( AHEAD, iDocs ); i++ )
		tRows.Prefetch ( dDocs[i].m_uDocid );
	for ( int64_t i = 0; i < iDocs; )
	{
		if ( m_tLimits.GetUntilLook () <= 0 && m_tLimits.MustStop ( false ) )
			return false;
		const int64_t iEnd = std::min ( iDocs, i + m_tLimits.GetUntilLook () );
		m_tLimits.CountTested ( iEnd - i );
		for ( ; i < iEnd; i++ )
		{
			if ( i + AHEAD < iDocs )
				tRows.Prefetch ( dDocs[i + AHEAD].m_uDocid );
			fnTest ( dDocs[i] );
		}
	}
	return true;
}

/// Where conditions read nothing but rows, only documents that pass get a match.
[[gnu::always_inline]] inline bool ExtRanker_c::TestRows ( VecTraits_T<const ExtDoc_t> dDocs, int & iPassed )
{
	const IVexFilter * const pFilter = m_pCtx->m_pFilter.get ();
	const bool bSingle = dDocs.GetLength () == 1;
	if ( !m_tTest.m_pDynamic )
		m_tTest.Reset ( m_iDynamicRowitems );
	return TestDocs ( dDocs,
		[&, this] ( const ExtDoc_t & tDoc )
		{
			const uint32_t * pRow = m_pCtx->m_tRows.Find ( tDoc.m_uDocid );
			if ( !pRow ) [[unlikely]]
			{
				m_pCtx->m_iBadRows++;
				return;
			}
			m_tTest.m_uDocID = tDoc.m_uDocid;
			m_tTest.m_pStatic = vexRowAttrs ( pRow );
			const bool bPasses = !pFilter || pFilter->Eval ( m_tTest );
			// a branch would often be guessed wrong, but a single document is not worth waiting for its row
			if ( bSingle && !bPasses )
				return;
			m_dFiltered[iPassed] = tDoc;
			m_dRows[iPassed] = m_tTest.m_pStatic;
			iPassed += bPasses;
		} );
}

/// Gives the filtered matches the rows of these documents, up to the first one without. Returns its place.
int ExtRanker_c::AttachToFiltered ( VecTraits_T<const ExtDoc_t> dDocs )
{
	const int iDocs = int ( dDocs.GetLength () );
	m_dFilteredMatches.Make ( iDocs );
	for ( int i = 0; i < iDocs; i++ )
		m_dFilteredMatches[i].m_uDocID = dDocs[i].m_uDocid;
	return m_pCtx->m_tRows.AttachNext ( { m_dFilteredMatches.Begin (), iDocs } );
}

/// Like TestRows(), where rows lie among gaps or conditions read texts, too: those of many documents come from the
/// memory together. Apart from its caller, which would leave the others too few registers.
[[gnu::noinline]] bool ExtRanker_c::TestTogether ( VecTraits_T<const ExtDoc_t> dDocs, int & iPassed )
{
	constexpr int BATCH = 64;
	const IVexFilter & tFilter = *m_pCtx->m_pFilter;
	RowCursor_c & tRows = m_pCtx->m_tRows;
	const int iDocs = int ( dDocs.GetLength () );
	if ( !m_tTest.m_pDynamic )
		m_tTest.Reset ( m_iDynamicRowitems );
	// rows among gaps are found sooner together, others one by one
	const int iAttached = tRows.IsDense () ? 0 : AttachToFiltered ( dDocs );
	int iCalled = iAttached; // their rows are on their way
	for ( int iNext = 0; iNext < iDocs; )
	{
		if ( m_tLimits.GetUntilLook () <= 0 && m_tLimits.MustStop ( false ) )
			return false;
		const int iEnd = int ( std::min<int64_t> (
			std::min ( iNext + BATCH, iNext < iAttached ? iAttached : iDocs ), iNext + m_tLimits.GetUntilLook () ) );
		const uint32_t * dRows[BATCH];
		int iBatch = 0;
		if ( iNext < iAttached )
			for ( ; iNext + iBatch < iEnd; iBatch++ )
				dRows[iBatch] = m_dFilteredMatches[iNext + iBatch].m_pStatic;
		else
		{
			for ( ; iCalled < std::min ( iEnd + BATCH, iDocs ); iCalled++ )
				tRows.Prefetch ( dDocs[iCalled].m_uDocid );
			for ( ; iNext + iBatch < iEnd; iBatch++ )
			{
				const uint32_t * pRow = tRows.Find ( dDocs[iNext + iBatch].m_uDocid );
				if ( !pRow ) [[unlikely]]
					break;
				dRows[iBatch] = vexRowAttrs ( pRow );
			}
		}
		tFilter.PrefetchTexts ( { dRows, iBatch } );
		for ( int i = 0; i < iBatch; i++ )
		{
			const ExtDoc_t & tDoc = dDocs[iNext + i];
			m_tTest.m_uDocID = tDoc.m_uDocid;
			m_tTest.m_pStatic = dRows[i];
			const bool bPasses = tFilter.Eval ( m_tTest );
			m_dFiltered[iPassed] = tDoc;
			m_dRows[iPassed] = dRows[i];
			iPassed += bPasses;
		}
		if ( iNext + iBatch < iEnd ) [[unlikely]]
		{
			m_pCtx->m_iBadRows++;
			iBatch++;
		}
		m_tLimits.CountTested ( iBatch );
		iNext += iBatch;
	}
	return true;
}

bool ExtRanker_c::TestMatches ( VecTraits_T<const ExtDoc_t> dDocs, int & iPassed )
{
	return TestDocs ( dDocs,
		[&, this] ( const ExtDoc_t & tDoc )
		{
			if ( !m_tTest.m_pDynamic )
				m_tTest.Reset ( m_iDynamicRowitems );
			m_tTest.m_uDocID = tDoc.m_uDocid;
			m_tTest.m_pStatic = nullptr;
			if ( tDoc.m_pDocinfo )
				memcpy ( m_tTest.m_pDynamic, tDoc.m_pDocinfo, m_iInlineRowitems * sizeof ( uint32_t ) );
			if ( m_pCtx->EarlyReject ( m_tTest ) )
				return;
			m_dFiltered[iPassed] = tDoc;
			m_dTaken[iPassed] = false;
			m_dFilteredMatches.Make ( iPassed + 1 );
			m_dFilteredMatches[iPassed++].Swap ( m_tTest );
		} );
}

/// Leads the tree to the next document that conditions on ids may pass. False when there is none.
[[gnu::always_inline]] inline bool ExtRanker_c::SkipToIds ()
{
	// Each hint takes as long as some documents, and some nodes read fewer at once behind it. Measured with a frequent
	// word among a hundred given ids.
	constexpr double MANY = 64;
	const uint64_t uNext = m_uReadDocid + 1;
	if ( m_tIds.m_uFirst <= uNext && uNext <= m_tIds.m_uLast )
		return true;
	// whoever charges the tree for what it reads wants the same documents read
	if ( !m_pCtx->m_pFilter || m_tLimits.IsPredicted () )
		return true;
	if ( uNext > m_tIds.m_uLast )
		m_tIds = m_pCtx->m_pFilter->GetNextIds ( uNext );
	if ( m_tIds.m_uFirst == DOCID_MAX )
		return false;
	if ( m_tIds.m_uFirst <= uNext ||
		 double ( m_tIds.m_uFirst - uNext ) * double ( m_uDocsRead ) < double ( m_uIdsRead ) * MANY )
		return true;
	m_pRoot->HintDocid ( m_tIds.m_uFirst );
	m_uReadDocid = m_tIds.m_uFirst - 1;
	return true;
}

/// Where many documents in turn were refused: leads the tree over blocks of rows whose values tell that none can pass.
/// False behind the last one that may have any.
[[gnu::noinline]] bool ExtRanker_c::SkipBlocks ()
{
	constexpr int64_t PER_BLOCK = 4; // documents, or to look at a block takes longer than to test them
	const MinMaxBlocks_c & tBlocks = m_pCtx->m_tBlocks;
	const int64_t iFirst = tBlocks.Find ( m_uReadDocid + 1, m_iBlock );
	const int64_t iPassed = iFirst - std::exchange ( m_iBlock, iFirst );
	const int64_t iRefused = std::exchange ( m_iRefused, 0 );
	if ( iRefused < iPassed * PER_BLOCK )
		return true;
	// further and further, since the tree may be about to end
	m_iBlocksAhead = std::clamp<int64_t> ( m_iBlocksAhead * 2, 16, INT_MAX );
	const int64_t iEnd = std::min ( iFirst + m_iBlocksAhead, tBlocks.GetLength () );
	while ( m_iBlock < iEnd &&
			!m_pCtx->m_pFilter->EvalBlock ( tBlocks.GetLeast ( m_iBlock ), tBlocks.GetGreatest ( m_iBlock ) ) )
		m_iBlock++;
	if ( m_iBlock == tBlocks.GetLength () )
		return false;
	if ( m_iBlock == iFirst )
		return true;
	const uint64_t uFirst = vexRowDocid ( tBlocks.GetLeast ( m_iBlock ) );
	m_pRoot->HintDocid ( uFirst );
	m_uReadDocid = uFirst - 1;
	return true;
}

/// Those of a chunk that conditions on ids may pass.
[[gnu::always_inline]] inline VecTraits_T<const ExtDoc_t> ExtRanker_c::KeepIds ( VecTraits_T<const ExtDoc_t> dDocs )
{
	const uint64_t uLast = dDocs.Last ().m_uDocid;
	if ( uLast > m_uReadDocid ) // else the tree took no hint
		m_uIdsRead += uLast - m_uReadDocid;
	m_uDocsRead += uint64_t ( dDocs.GetLength () );
	m_uReadDocid = uLast;
	const IVexFilter * const pFilter = m_pCtx->m_pFilter.get ();
	if ( !pFilter || ( m_tIds.m_uFirst <= dDocs[0].m_uDocid && uLast <= m_tIds.m_uLast ) )
		return dDocs;
	int64_t iKept = 0;
	for ( const ExtDoc_t * pDoc = dDocs.begin (); pDoc < dDocs.end (); )
	{
		if ( pDoc->m_uDocid > m_tIds.m_uLast )
			m_tIds = pFilter->GetNextIds ( pDoc->m_uDocid );
		if ( pDoc->m_uDocid >= m_tIds.m_uFirst )
			m_dFiltered[iKept++] = *pDoc++;
		else
			pDoc = vexSkipFar ( pDoc, dDocs.end (), m_tIds.m_uFirst );
	}
	return { m_dFiltered, iKept };
}

void ExtRanker_c::ChooseTest ()
{
	m_bTestChosen = true;
	m_bRows = m_pCtx->m_bLookupFilter && m_pCtx->m_tRows.GetTable ().HasRows () && m_pCtx->m_dCalcFilter.IsEmpty () &&
			  !m_pCtx->m_pOverrides;
	m_bMatches = !m_bRows && ( m_iInlineRowitems || m_pCtx->NeedsEarlyReject () );
}

/// Documents are tested in one of four ways:
/// - not at all: there are no conditions, and kill-lists are passed along by DropKilled()
/// - TestRows(): conditions read nothing but rows and what lies in pools
/// - TestTogether(): the same for chunks of some documents whose rows or texts would each be waited for
/// - TestMatches(): conditions read ids alone, computed columns, or values that the caller replaced
const ExtDoc_t * ExtRanker_c::GetFilteredDocs ()
{
	constexpr int64_t MANY = 8; // fewer are tested one by one: some operators hand out few documents at a time
	constexpr int64_t MANY_REFUSED = 100; // measured with values that most documents have: blocks save nothing there
	FreeLeftMatches ();
	m_tZones.Forget ( m_uLastDocid );
	if ( !m_bTestChosen ) // once for a part: some operators hand out one document at a time
		ChooseTest ();
	const bool bUnfiltered = !m_bRows && !m_bMatches;
	CVexQueryProfile * pProfile = m_pCtx->m_pProfile;
	while ( true )
	{
		if ( pProfile )
			pProfile->Switch ( VEX_QSTATE_GET_DOCS );
		const ExtDoc_t * pDoc = bUnfiltered || SkipToIds () ? m_pRoot->GetDocsChunk () : nullptr;
		if ( pProfile )
			pProfile->Switch ( pDoc ? VEX_QSTATE_FILTER : VEX_QSTATE_RANK );
		if ( !pDoc )
			return nullptr;
		if ( bUnfiltered )
		{
			if ( m_pCtx->m_bOnlyKills && !( pDoc = DropKilled ( pDoc ) ) )
				continue;
			if ( pProfile )
				pProfile->Switch ( VEX_QSTATE_RANK );
			const ExtDoc_t * pLast = pDoc;
			if ( m_tLimits.IsPredicted () || m_iZones )
				while ( pLast[1].m_uDocid != DOCID_MAX )
					pLast++;
			NoteChunk ( int ( pLast - pDoc ) + 1, pLast->m_uDocid );
			return pDoc;
		}

		int iDocs = 0;
		const VecTraits_T<const ExtDoc_t> dChunk = KeepIds ( GetChunk ( pDoc ) );
		const bool bTogether = m_bRows && dChunk.GetLength () >= MANY && m_pCtx->m_pFilter &&
							   ( m_pCtx->m_pFilter->ExpectRows ( dChunk.GetLength () ) || !m_pCtx->m_tRows.IsDense () );
		const bool bStopped = !( bTogether ? TestTogether ( dChunk, iDocs )
								 : m_bRows ? TestRows ( dChunk, iDocs )
										   : TestMatches ( dChunk, iDocs ) );
		if ( pProfile )
			pProfile->Switch ( VEX_QSTATE_RANK );
		if ( !iDocs && bStopped )
			return nullptr;
		m_iRefused = iDocs ? 0 : m_iRefused + dChunk.GetLength ();
		if ( m_iRefused > MANY_REFUSED && m_bRows && m_pCtx->m_tBlocks.GetLength () && m_pCtx->m_pFilter &&
			 !m_tLimits.IsPredicted () && !SkipBlocks () )
			return nullptr;
		if ( !iDocs )
			continue;
		m_iFiltered = m_bMatches ? iDocs : 0;
		NoteChunk ( iDocs, m_dFiltered[iDocs - 1].m_uDocid );
		m_dFiltered[iDocs].m_uDocid = DOCID_MAX;
		return m_dFiltered;
	}
}

const ExtHit_t * ExtRanker_c::GetHits ( const ExtDoc_t * pDocs )
{
	CVexScopedProfile tProfile ( m_pCtx->m_pProfile, VEX_QSTATE_GET_HITS );
	return m_pRoot->GetHitsChunk ( pDocs );
}

bool ExtRanker_c::FindsHitsFirst () const
{
	return dynamic_cast<const ExtCollecting_c *> ( m_pRoot.get () );
}

/// Once the sorter is full, most documents are too light for it: so many are passed over with one branch.
constexpr int BLOCK = 8;

static bool AreLighter ( const int * pWeights, int iLeast )
{
	int iHeavy = 0;
	for ( int i = 0; i < BLOCK; i++ )
		iHeavy |= int ( pWeights[i] >= iLeast );
	return !iHeavy;
}

int ExtRankerOfDocs_c::RankDocs ()
{
	int iMatches = 0;
	while ( iMatches < MAX_MATCHES )
	{
		if ( m_iNext == m_iDocs )
		{
			m_iNext = m_iDocs = 0;
			m_pDocs = GetFilteredDocs ();
			if ( !m_pDocs )
				break;
			m_iDocs = WeighDocs ( m_pDocs, m_dWeights );
			Remember ( m_pDocs, m_dWeights, m_iDocs );
		}
		MakeMatches ( std::min ( iMatches + m_iDocs - m_iNext, MAX_MATCHES ) );
		// matches are written in between, so members would be read again for each
		const ExtDoc_t * const pDocs = m_pDocs;
		const int iDocs = m_iDocs;
		const int iLeast = m_iLeastWeight;
		const int iFirst = m_iNext - iMatches;
		int iDoc = m_iNext;
		while ( iDoc < iDocs && iMatches < MAX_MATCHES )
		{
			// without a least weight all of them count
			const int iBlockEnd = iLeast > INT_MIN ? std::min ( iDoc + BLOCK, iDocs ) : iDocs;
			if ( iBlockEnd - iDoc == BLOCK && AreLighter ( m_dWeights + iDoc, iLeast ) )
			{
				iDoc = iBlockEnd;
				continue;
			}
			for ( ; iDoc < iBlockEnd && iMatches < MAX_MATCHES; iDoc++ )
				if ( const int iWeight = m_dWeights[iDoc]; iWeight >= iLeast )
					TakeMatch ( pDocs + iDoc, iMatches++ ).m_iWeight = iWeight;
		}
		m_iLeftOut += iDoc - iMatches - iFirst;
		m_iNext = iDoc;
	}
	return iMatches;
}

int ExtRanker_None_c::WeighDocs ( const ExtDoc_t * pDocs, int * pWeights ) const
{
	int iDocs = 0;
	for ( ; pDocs[iDocs].m_uDocid != DOCID_MAX; iDocs++ )
		pWeights[iDocs] = 1;
	return iDocs;
}

void FieldSums_c::Init ( const CVexQueryContext & tCtx )
{
	m_iWeights = std::min ( tCtx.m_iWeights, 32 );
	m_pWeights = tCtx.m_dWeights;
	for ( uint32_t uFields = 0; uFields < std::size ( m_dKnown ); uFields++ )
		m_dKnown[uFields] = Sum ( uFields );
}

uint32_t FieldSums_c::Sum ( uint32_t uFields ) const
{
	// the fields from 32 on are not told apart
	if ( !uFields )
		return 1;
	uint32_t uSum = 0;
	for ( ; uFields; uFields &= uFields - 1 )
		if ( const int iField = std::countr_zero ( uFields ); iField < m_iWeights )
			uSum += uint32_t ( m_pWeights[iField] );
	return uSum;
}

template <bool USE_BM25> int ExtRanker_WeightSum_c<USE_BM25>::WeighDocs ( const ExtDoc_t * pDocs, int * pWeights ) const
{
	int iDocs = 0;
	for ( ; pDocs[iDocs].m_uDocid != DOCID_MAX; iDocs++ )
	{
		uint32_t uWeight = m_tSums.Get ( pDocs[iDocs].m_uDocFields );
		if constexpr ( USE_BM25 )
			uWeight = uWeight * 1000 + uint32_t ( WeightOfWords ( pDocs[iDocs] ) );
		pWeights[iDocs] = int ( uWeight );
	}
	return iDocs;
}

template class ExtRanker_WeightSum_c<false>;
template class ExtRanker_WeightSum_c<true>;
