/*
 * Runs one query over the parts of an index and feeds what it finds to one or more sorters.
 * Setup() comes first; then either CreateRanker() and MatchExtended() take matches from a ranker,
 * or the caller gives rows to Offer(), and Finish() completes the matches that the sorters kept.
 * The tag of a match is the first tag plus the number of its part, and leads back to the rows and
 * pools of that part. The first sorter works with the main context, while the others have contexts
 * and copies of matches of their own. MakeSortersStandalone() comes last, as it replaces the
 * schemas that the search points to.
 */
#include "search/index_search.h"

#include "base/random.h"
#include "index/query.h"
#include "match/posting_reader.h"
#include "match/ranker_factory.h"
#include "query/filter_factory.h"
#include "query/known_values.h"
#include "search/cold_texts.h"
#include "search/outranked_docs.h"
#include "sort/match_conversion.h"

#include <climits>

// Drops null entries and keeps the order. The first sorter left is the one whose schema serves the
// filters and the ranker.
vex::Vector_T<IVexMatchSorter *> vexCollectSorters ( IVexMatchSorter ** ppSorters, int iSorters )
{
	vex::Vector_T<IVexMatchSorter *> dSorters;
	for ( IVexMatchSorter * pSorter : VecTraits_T<IVexMatchSorter *> ( ppSorters, iSorters ) )
		if ( pSorter )
			dSorters.Add ( pSorter );
	return dSorters;
}

// A sorter marked ANY can take either kind of index. After one that isn't live it is marked LIVE,
// so just a live one may follow; after a live one it is marked NONE, and the next call fails.
bool vexTakeSorters ( VecTraits_T<IVexMatchSorter *> dSorters, bool bLive, CVexString & sError )
{
	using Next_e = IVexMatchSorter::Next_e;
	for ( const IVexMatchSorter * pSorter : dSorters )
		if ( pSorter->m_eNext != Next_e::ANY && !( bLive && pSorter->m_eNext == Next_e::LIVE ) )
			return vexFail ( sError, "the sorter has matches of another index: search each index with a sorter and a "
									 "result of its own, and merge the results" );
	// Marked in a second pass, so that a refusal leaves all sorters as they were.
	for ( IVexMatchSorter * pSorter : dSorters )
		pSorter->m_eNext = bLive ? Next_e::NONE : Next_e::LIVE;
	return true;
}

namespace
{
// One sorter may hold matches of several parts, so the pools are looked up for each match and not
// once for the conversion.
class MatchesOfPools_c final : public MatchesToNewSchema_c
{
public:
	MatchesOfPools_c (
		const IVexSchema * pOldSchema, const IVexSchema * pNewSchema, VecTraits_T<const ValuePools_t> dPools )
		: MatchesToNewSchema_c ( pOldSchema, pNewSchema ), m_dPools ( dPools )
	{
	}

protected:
	VecTraits_T<const uint32_t> GetMVAPool ( const CVexMatch * pMatch ) override { return Pools ( *pMatch ).GetMva (); }
	VecTraits_T<const uint8_t> GetStringPool ( const CVexMatch * pMatch ) override
	{
		return Pools ( *pMatch ).GetStrings ();
	}
	bool GetArenaProhibitFlag ( const CVexMatch * pMatch ) override { return Pools ( *pMatch ).m_bArenaProhibit; }

private:
	const VecTraits_T<const ValuePools_t> m_dPools;

	const ValuePools_t & Pools ( const CVexMatch & tMatch ) const { return vexPoolsOf ( tMatch, m_dPools ); }
};
} // namespace

// Makes the matches independent of the index by copying their values out of the pools. The old
// schemas are deleted, so a search that still points to them must have finished.
void MakeSortersStandalone ( VecTraits_T<IVexMatchSorter *> dSorters, VecTraits_T<const ValuePools_t> dPools )
{
	// Must precede the conversion, which copies the texts one by one, and needs the old schemas to
	// find the columns with texts.
	vexFetchTexts ( dSorters, dPools );
	for ( IVexMatchSorter * pSorter : dSorters )
	{
		const IVexSchema * pOldSchema = pSorter->GetSchema ();
		CVexSchema * pNewSchema = vexCreateStandaloneSchema ( *pOldSchema );
		MatchesOfPools_c tConversion ( pOldSchema, pNewSchema, dPools );
		// The conversion reads each match by the old schema, so the sorter gets the new one only
		// afterwards, and the old one is deleted last.
		pSorter->Finalize ( tConversion, false );
		pSorter->SetSchema ( pNewSchema, true );
		// Converted matches can't be mixed with those of another index, so vexTakeSorters()
		// refuses this sorter from now on.
		pSorter->m_eNext = IVexMatchSorter::Next_e::NONE;
		delete pOldSchema;
	}
}

IndexSearch_c::IndexSearch_c ( const CVexIndex & tIndex, const CVexQuery & tQuery, CVexQueryResult & tResult,
	VecTraits_T<IVexMatchSorter *> dSorters, const CVexMultiQueryArgs & tArgs, SearchLimits_c & tLimits )
	: m_tIndex ( tIndex ), m_tQuery ( tQuery ), m_tResult ( tResult ), m_dSorters ( dSorters ), m_tArgs ( tArgs ),
	  m_tLimits ( tLimits ), m_tPriority ( tQuery.m_bLowPriority ), m_tCtx ( tQuery )
{
	m_tCtx.m_pProfile = tResult.m_pProfile;
	m_tCtx.m_pCounts = tArgs.m_pCounts;
	m_tCtx.m_pLocalDocs = tArgs.m_pLocalDocs;
	m_tCtx.m_pKillList = &tArgs.m_dKillList;
	// Zero stands for no number from the caller; then the index counts for itself.
	m_tCtx.m_iTotalDocs = tArgs.m_iTotalDocs ? tArgs.m_iTotalDocs : tIndex.GetStats ().m_iTotalDocuments;
	m_tCtx.m_pFieldLens = tArgs.m_pFieldLens ? tArgs.m_pFieldLens : tIndex.GetFieldLens ();
	// Depends on the lengths and not on the number itself, so that lengths and the number of
	// documents they were summed over have the same source.
	m_tCtx.m_iFieldLenDocs = tArgs.m_pFieldLens ? tArgs.m_iFieldLenDocs : tIndex.GetStats ().m_iTotalDocuments;
	m_tCtx.m_uPackedFactorFlags = tArgs.m_uPackedFactorFlags;
}

// Needs at least one sorter; parts may be missing, and then none is selected. The parts are only
// referred to, so they must outlive the search.
bool IndexSearch_c::Setup ( const CVexSchema & tIndexSchema, VecTraits_T<const SearchPart_t> dParts, int iFirstTag )
{
	m_pIndexSchema = &tIndexSchema;
	m_pSchema = m_dSorters[0]->GetSchema ();
	m_dParts = dParts;
	m_iFirstTag = iFirstTag;
	KnownValues_c tKnown;
	// matches wait for others where nobody asks what became of each, and their values stay in the index
	const bool bBatches =
		!m_tLimits.HasCutoff () && !( m_tCtx.m_uPackedFactorFlags & 1 ) && !tIndexSchema.GetDynamicSize ();
	for ( int64_t i = 0; i < m_dSorters.GetLength (); i++ )
	{
		if ( i )
			m_dOthers.push_back ( std::make_unique<OtherSorter_t> ( *m_dSorters[i], m_tQuery,
				bBatches && m_dSorters[i]->LikesBatches () && !m_dSorters[i]->m_bRandomize ) );
		CVexQueryContext & tCtx = ContextOf ( i );
		const IVexSchema & tSchema = *m_dSorters[i]->GetSchema ();
		if ( !tCtx.SetupCalc ( &m_tResult, tSchema, tIndexSchema ) ||
			 !tCtx.SetupOverrides ( &m_tQuery, &m_tResult, tIndexSchema, tSchema ) )
			return false;
		// Matches are made with room for the widest schema, since the same one is offered to every
		// sorter.
		m_iDynamicWords = std::max ( m_iDynamicWords, tSchema.GetDynamicSize () );
		// The first sorter is left out here, because IsPlain() and MatchExtended() look at its
		// expressions themselves.
		m_bOthersCompute |=
			i && ( !tCtx.m_dCalcFilter.IsEmpty () || !tCtx.m_dCalcSort.IsEmpty () || tCtx.m_pOverrides );
		if ( m_dSorters.GetLength () > 1 && !tCtx.m_pOverrides ) // those lie elsewhere in each row
			tKnown.Share ( tCtx, i ? m_dOthers.back ()->m_pMatch : m_pMatch );
	}
	if ( !m_dParts.IsEmpty () )
		SelectPart ( 0 );
	return true;
}

// Takes the context as an argument because the final calculation switches pools too, match by
// match, without selecting a part.
void IndexSearch_c::UsePools ( CVexQueryContext & tCtx, int iPart ) const
{
	const ValuePools_t & tPools = m_dParts[iPart].m_tPools;
	tCtx.SetStringPool ( tPools.m_pStrings );
	tCtx.SetMVAPool ( tPools.m_pMva, tPools.m_bArenaProhibit );
}

// Moves all sorters and contexts to another part. Selecting the current one again changes nothing,
// so its row cursor keeps its place.
void IndexSearch_c::SelectPart ( int iPart )
{
	if ( iPart == m_iPart )
		return;
	// Waiting matches belong to the part that is left. They must reach their sorters before these
	// get the pools of the next one.
	for ( const auto & pOther : m_dOthers )
		PushBatch ( *pOther );
	m_iPart = iPart;
	const SearchPart_t & tPart = m_dParts[iPart];
	m_tCtx.m_tRows = RowCursor_c ( tPart.m_tRows );
	m_tCtx.m_tBlocks = tPart.m_tBlocks;
	for ( int64_t i = 0; i < m_dSorters.GetLength (); i++ )
	{
		UsePools ( ContextOf ( i ), iPart );
		m_dSorters[i]->SetStringPool ( tPart.m_tPools.m_pStrings );
		m_dSorters[i]->SetMVAPool ( tPart.m_tPools.m_pMva, tPart.m_tPools.m_bArenaProhibit );
	}
}

// Takes the pools of the selected part, so one must be selected. MatchExtended() creates the
// filters once, and SelectPart() gives the contexts new pools later.
bool IndexSearch_c::CreateFilters ( bool bScan )
{
	const ValuePools_t & tPools = m_dParts[m_iPart].m_tPools;
	CreateFilterContext_t tFilters;
	tFilters.m_pFilters = &m_tQuery.m_dFilters;
	tFilters.m_pFilterTree = &m_tQuery.m_dFilterTree;
	if ( !bScan || !m_dParts[m_iPart].m_tRows.HasRows () ) // a scan of rows passes them along the lists
		tFilters.m_pKillList = &m_tArgs.m_dKillList;
	tFilters.m_pSchema = m_pSchema;
	tFilters.m_pMvaPool = tPools.m_pMva;
	tFilters.m_pStrings = tPools.m_pStrings;
	tFilters.m_eCollation = m_tQuery.m_eCollation;
	tFilters.m_bScan = bScan;
	tFilters.m_bArenaProhibit = tPools.m_bArenaProhibit;
	return m_tCtx.CreateFilters ( tFilters, m_tResult.m_sError, m_tResult.m_sWarning );
}

// True means that a match can't be ruled out. The number behind the last block stands for the
// whole part: with 5 blocks, 0 to 4 ask for one block, 5 asks for all, and 6 is beyond what is
// known, so it gives true.
bool IndexSearch_c::CanMatchBlock ( const SearchPart_t & tPart, int64_t iBlock ) const
{
	const MinMaxBlocks_c & tBlocks = tPart.m_tBlocks;
	if ( !m_tCtx.m_pFilter || !tBlocks.GetLength () || iBlock > tBlocks.GetLength () )
		return true;
	return m_tCtx.m_pFilter->EvalBlock ( tBlocks.GetLeast ( iBlock ), tBlocks.GetGreatest ( iBlock ) );
}

// True if nothing has to be computed, checked or counted for single matches before they are
// pushed. MatchPart() then hands over whole batches.
bool IndexSearch_c::IsPlain () const
{
	return !( m_tCtx.m_uPackedFactorFlags & 1 ) && !m_tLimits.HasCutoff () && !m_tCtx.m_pWeightFilter &&
		   m_tCtx.m_dCalcFilter.IsEmpty () && m_tCtx.m_dCalcSort.IsEmpty () && !m_bOthersCompute;
}

static int GetRandomWeight ( int iIndexWeight )
{
	// Multiplied unsigned, so a large index weight wraps around instead of overflowing. Up to a
	// weight of 32768 the product stays positive or zero as an int: 65535 * 32768 is 2147450880.
	return int ( ( vexRand () & 0xFFFF ) * uint32_t ( iIndexWeight ) );
}

void IndexSearch_c::PushAll ( VecTraits_T<CVexMatch> dMatches )
{
	// a random weight overwrites the real one
	for ( const bool bRandom : { false, true } )
		for ( IVexMatchSorter * pSorter : m_dSorters )
		{
			if ( pSorter->m_bRandomize != bRandom )
				continue;
			// Drawn anew for each such sorter, so two of them don't get the same order.
			for ( int64_t i = 0; bRandom && i < dMatches.GetLength (); i++ )
				dMatches[i].m_iWeight = GetRandomWeight ( m_tArgs.m_iIndexWeight );
			pSorter->PushAll ( dMatches );
		}
}

// Returns whether the sorter counts the match as a new one, which is what the cutoff goes by.
bool IndexSearch_c::Push ( IVexMatchSorter & tSorter, CVexMatch & tMatch )
{
	if ( tSorter.m_bRandomize )
		tMatch.m_iWeight = GetRandomWeight ( m_tArgs.m_iIndexWeight );
	const bool bNew = tSorter.Push ( tMatch );
	if ( m_pRanker && m_tCtx.m_uPackedFactorFlags & 1 )
	{
		// The ranker keeps factors by match, so it must hear what came and what went after each
		// push, before the next one overwrites both. A scan has no ranker.
		m_pRanker->ExtraData ( EXTRA_SET_MATCHPUSHED, reinterpret_cast<void **> ( &tSorter.m_iJustPushed ) );
		m_pRanker->ExtraData ( EXTRA_SET_MATCHPOPPED, reinterpret_cast<void **> ( &tSorter.m_dJustPopped ) );
	}
	return bNew;
}

// Needs Setup(), which finds the schemas and the size of the matches. The setup object is kept for
// later resets of the ranker and must live as long as the search.
bool IndexSearch_c::CreateRanker ( const XQQuery_t & tParsed, IVexQwordSetup & tSetup, CVexQueryNodeCache * pNodeCache )
{
	if ( m_tQuery.m_eMode < VEX_MATCH_ALL || m_tQuery.m_eMode > VEX_MATCH_EXTENDED2 )
		return vexFail (
			m_tResult.m_sError, "INTERNAL ERROR: unknown matching mode (mode=%d)", int ( m_tQuery.m_eMode ) );
	m_pSetup = &tSetup;
	tSetup.m_pIndex = &m_tIndex;
	tSetup.m_iDynamicRowitems = m_iDynamicWords;
	tSetup.m_pCtx = &m_tCtx;
	tSetup.m_pLimits = &m_tLimits;
	m_tCtx.BindWeights ( &m_tQuery, *m_pIndexSchema, m_tResult.m_sWarning );
	m_pRanker.reset ( vexCreateRanker ( tParsed, &m_tQuery, &m_tResult, tSetup, m_tCtx, *m_pSchema, pNodeCache ) );
	if ( !m_pRanker )
		return false;
	for ( int64_t i = 0; i < m_dSorters.GetLength (); i++ )
		ContextOf ( i ).SetupExtraData ( m_pRanker.get (), m_dSorters[i] );

	// data of matches is kept for as many as the sorters hold, and for a batch on its way
	int64_t iCapacity = 0;
	// Summed in 64 bits and then capped, so that room for one more batch can be added to the
	// number without overflowing an int.
	for ( const IVexMatchSorter * pSorter : m_dSorters )
		iCapacity += pSorter->m_iMatchCapacity;
	int iMatches = int ( std::min<int64_t> ( iCapacity, INT_MAX - IVexRanker::MAX_MATCHES ) );
	// Has to come before the question for the pool size, which depends on the number of matches.
	m_pRanker->ExtraData ( EXTRA_SET_MAXMATCHES, reinterpret_cast<void **> ( &iMatches ) );
	int64_t iPoolSize = 0;
	// The message shows the size in units of 2^20 bytes: 3221225472 bytes become 3072.
	if ( m_pRanker->ExtraData ( EXTRA_GET_POOL_SIZE, reinterpret_cast<void **> ( &iPoolSize ) ) && iPoolSize > INT_MAX )
		return vexFail (
			m_tResult.m_sError, "ranking factors pool too big (%d Mb), reduce max_matches", int ( iPoolSize >> 20 ) );
	return true;
}

// False is for errors only. A search that was cut short returns true, and what it found so far
// stands.
bool IndexSearch_c::MatchExtended ()
{
	m_tLimits.BeginDocs ();
	if ( m_tCtx.m_uPackedFactorFlags & 1 && m_tQuery.m_eRanker != VEX_RANK_EXPR )
		m_tResult.m_sWarning = "packedfactors() and bm25f() requires using an expression ranker";
	if ( m_dParts.IsEmpty () )
		return true;
	if ( !CreateFilters ( false ) )
		return false;

	// rows are attached as late as possible: most candidates never need theirs
	m_tCtx.m_bLookupFilter =
		!m_tQuery.m_dFilters.IsEmpty () || !m_tCtx.m_dCalcFilter.IsEmpty () || m_pRanker->ReadsAttributes ();
	bool bSortRows = !m_tCtx.m_dCalcSort.IsEmpty () || m_bOthersCompute;
	for ( const IVexMatchSorter * pSorter : m_dSorters )
		bSortRows |= pSorter->UsesAttrs ();
	// Just one of the three ways is chosen: rows before the filters, rows for the sorters, or rows
	// in Finish(). A query without filters that is sorted by an attribute takes the second; if
	// only weights matter, it takes the third.
	m_tCtx.m_bLookupSort = !m_tCtx.m_bLookupFilter && bSortRows;
	m_bLateRows = !m_tCtx.m_bLookupFilter && !bSortRows;

	for ( int i = 0; i < m_dParts.GetLength (); i++ )
	{
		const SearchPart_t & tPart = m_dParts[i];
		// If the ranges of the whole part fail the filter, the part is skipped before anything is
		// set up for it.
		if ( !CanMatchBlock ( tPart, tPart.m_tBlocks.GetLength () ) )
			continue;
		SwitchState ( VEX_QSTATE_INIT_SEGMENT );
		SelectPart ( i );
		// The ranker may still stand in the lists of the part before, so it starts anew when the
		// setup has changed.
		if ( m_pSetup->SelectPart ( i ) )
			m_pRanker->Reset ( *m_pSetup );
		ExprMvaPool_t tMva{ tPart.m_tPools.m_pMva, 0, tPart.m_tPools.m_bArenaProhibit };
		m_pRanker->ExtraData ( EXTRA_SET_MVAPOOL, reinterpret_cast<void **> ( &tMva ) );
		m_pRanker->ExtraData (
			EXTRA_SET_STRINGPOOL, reinterpret_cast<void **> ( const_cast<uint8_t *> ( tPart.m_tPools.m_pStrings ) ) );
		if ( !MatchPart () || m_tLimits.IsStopped () )
			break;
	}
	return true;
}

/// Moves matches without attributes behind the others, whose number it returns.
int IndexSearch_c::KeepWithRows ( VecTraits_T<CVexMatch> dMatches )
{
	const int iMatches = int ( dMatches.GetLength () );
	if ( !m_tCtx.m_bLookupSort || !m_tCtx.m_tRows.GetTable ().HasRows () )
		return iMatches;
	// With overrides each match needs values of its own from CopyDocinfo(), so the quick way is
	// not taken and all go through the loop.
	int iFound = m_tCtx.m_pOverrides ? 0 : m_tCtx.m_tRows.AttachNext ( dMatches );
	for ( int i = iFound; i < iMatches; i++ )
	{
		CVexMatch & tMatch = dMatches[i];
		const uint32_t * pRow = m_tCtx.m_tRows.Find ( tMatch.m_uDocID );
		if ( !pRow )
		{
			m_tCtx.m_iBadRows++;
			continue;
		}
		m_tCtx.CopyDocinfo ( tMatch, pRow );
		// Swapped and not overwritten, since each match in the buffer keeps its own memory. If A
		// and C have rows and B has none, A B C becomes A C B, and 2 is returned.
		if ( iFound != i )
			tMatch.Swap ( dMatches[iFound] );
		iFound++;
	}
	return iFound;
}

/// As where new documents have the greatest ids and the newest are wanted: from the first row on each one would be
/// better than all before. Three pairs tell, since single rows may lie far from their neighbours.
bool IndexSearch_c::HasBestLast () const
{
	// The pairs span three fifths of the part. With 100001 rows they are 0 and 60000, 20000 and
	// 80000, 40000 and 100000. A part of no more than one block gives false without a look.
	constexpr int PAIRS = 3;
	const RowTable_c & tRows = m_dParts[m_iPart].m_tRows;
	int iLater = 0;
	for ( int i = 0; i < PAIRS && tRows.GetRows () > VEX_MINMAX_BLOCK; i++ )
	{
		CVexMatch dPair[2];
		for ( int j = 0; j < 2; j++ )
			SetRow ( dPair[j], tRows.GetRow ( ( tRows.GetRows () - 1 ) * ( i + j * PAIRS ) / ( PAIRS * 2 - 1 ) ) );
		iLater += m_dSorters[0]->IsBehind ( dPair[0], dPair[1] );
	}
	// Two of the three pairs must have the better row later.
	return iLater > PAIRS / 2;
}

/// After so many matches of the part it pays to refuse documents by their rows.
int64_t IndexSearch_c::CountBeforeRefusals () const
{
	const RowTable_c & tRows = m_dParts[m_iPart].m_tRows;
	// INT64_MAX means never. Overrides rule it out because the values in the rows are then not
	// those the sorter compares.
	if ( !m_dSorters[0]->BeginsWithRow () || !tRows.GetRows () || m_tCtx.m_pOverrides || m_tLimits.IsPredicted () )
		return INT64_MAX;
	// at once behind newer parts
	const uint32_t * pLast = tRows.GetRow ( tRows.GetRows () - 1 );
	return OutrankedDocs_c::Refuses ( *m_dSorters[0], pLast, pLast )
			   ? 0
			   : std::max ( m_dSorters[0]->m_iMatchCapacity, IVexRanker::MAX_MATCHES );
}

/// Behind the first matches of the part, which end with this document.
void IndexSearch_c::RefuseOutranked ( int64_t iMatches, uint64_t uLastDocid )
{
	// Runs are sized by how dense matches were so far: if the first 5000 rows gave 2000 matches
	// and the sorter holds 1000, the next run has 5000 * 1000 / 2000 + 1 = 2501 rows. If the best
	// don't come last, all rows are one run.
	const SearchPart_t & tPart = m_dParts[m_iPart];
	const int64_t iRows = tPart.m_tRows.GetRows ();
	const int64_t iFirst =
		vexSeekNear ( 0, iRows, [&] ( int64_t iRow ) { return tPart.m_tRows.GetID ( iRow ) <= uLastDocid; } );
	// No rows are left behind the last match, so there is nothing to refuse.
	if ( iFirst == iRows )
		return;
	if ( !m_pOutranked )
	{
		// Made once and used again for later parts. The joined filter owns it, so the member is
		// valid only while the context keeps that filter.
		m_pOutranked = new OutrankedDocs_c ( *m_dSorters[0] );
		m_tCtx.m_pFilter.reset ( vexJoinFilters ( m_tCtx.m_pFilter.release (), m_pOutranked ) );
		m_tCtx.m_bOnlyKills = false;
		// The new filter may need the rows of candidates. Unless rows come late they are now
		// attached before filtering, and KeepWithRows() must not look them up again.
		m_tCtx.m_bLookupFilter = !m_bLateRows;
		m_tCtx.m_bLookupSort = false;
	}
	// so many rows may fill the sorter anew
	const int64_t iRun = iMatches && HasBestLast () ? iFirst * m_dSorters[0]->m_iMatchCapacity / iMatches + 1 : iRows;
	// blocks tell nothing of documents without rows
	m_pOutranked->Begin (
		tPart.m_tRows, m_bLateRows ? MinMaxBlocks_c () : tPart.m_tBlocks, iFirst, uLastDocid + 1, iRun );
	// A ranker that has given matches must start over to see the new condition. One that hasn't is
	// still fresh.
	if ( iMatches )
		m_pRanker->Reset ( *m_pSetup );
}

/// False behind the last document of the part.
bool IndexSearch_c::BeginNextRun ()
{
	if ( !m_pOutranked )
		return false;
	// Refused documents match the query too, so they belong to the total. Added before the check
	// for a stop, which would lose them.
	m_dSorters[0]->m_iTotal += m_pOutranked->TakeCount ();
	if ( m_tLimits.IsStopped () || !m_pOutranked->NextRun () )
		return false;
	m_pRanker->Reset ( *m_pSetup );
	return true;
}

/// False when enough were found.
bool IndexSearch_c::MatchPart ()
{
	// Finish() gets the number of the part back from this tag.
	const int iTag = m_iFirstTag + m_iPart;
	const uint32_t uIndexWeight = uint32_t ( m_tArgs.m_iIndexWeight );
	IVexRanker & tRanker = *m_pRanker;
	CVexMatch * pMatches = tRanker.GetMatchesBuffer ();
	// most searches only hand matches from the ranker to the sorters
	const bool bPlain = IsPlain ();
	const bool bOneQueue = bPlain && m_dOthers.empty () && !m_dSorters[0]->m_bRandomize;
	// and only those that have a chance, by their weights
	const bool bOnlyBest = bOneQueue && uIndexWeight == 1;
	// or by their rows
	int64_t iBeforeRefusals = bOneQueue ? CountBeforeRefusals () : INT64_MAX;
	int64_t iFound = 0;
	uint64_t uLastDocid = 0;
	while ( true )
	{
		// Set before every batch, because the bar rises while the sorter fills.
		if ( bOnlyBest )
			tRanker.m_iLeastWeight =
				m_pOutranked ? m_pOutranked->GetLeastWeight () : m_dSorters[0]->GetLeastWeight ( uLastDocid );
		if ( iFound >= iBeforeRefusals && tRanker.GainsByConditions () )
		{
			// Done at most once for each part, since the limit is then set out of reach.
			RefuseOutranked ( iFound, uLastDocid );
			iBeforeRefusals = INT64_MAX;
		}
		int iMatches = tRanker.GetMatches ();
		// Documents left out for their weight still count as found. The counter is emptied so that
		// none is added twice.
		if ( bOnlyBest )
			m_dSorters[0]->m_iTotal += std::exchange ( tRanker.m_iLeftOut, 0 );
		// An empty batch may only be the end of a run. The part is done when no other run follows.
		if ( iMatches <= 0 && BeginNextRun () )
			continue;
		if ( iMatches <= 0 )
			return true;
		iFound += iMatches;
		// Must be read before KeepWithRows(), which may move another match to the end.
		uLastDocid = pMatches[iMatches - 1].m_uDocID;
		SwitchState ( VEX_QSTATE_SORT );
		iMatches = KeepWithRows ( { pMatches, iMatches } );
		if ( bPlain )
		{
			for ( CVexMatch & tMatch : VecTraits_T<CVexMatch> ( pMatches, iMatches ) )
				tMatch.m_iTag = iTag;
			if ( uIndexWeight != 1 )
				for ( CVexMatch & tMatch : VecTraits_T<CVexMatch> ( pMatches, iMatches ) )
					tMatch.m_iWeight = int ( uint32_t ( tMatch.m_iWeight ) * uIndexWeight );
			PushAll ( { pMatches, iMatches } );
			continue;
		}
		for ( CVexMatch * pMatch = pMatches; pMatch < pMatches + iMatches; pMatch++ )
		{
			pMatch->m_iWeight = int ( uint32_t ( pMatch->m_iWeight ) * uIndexWeight );
			// The match that ends the search has been freed by PushComputed() already; those
			// behind it haven't.
			if ( PushComputed ( *pMatch, iTag ) )
				continue;
			// the rest of the batch has what its filters needed
			while ( ++pMatch < pMatches + iMatches )
				m_tCtx.FreeDataFilter ( *pMatch );
			return false;
		}
	}
}

// Frees the computed values of the match whether it is pushed or not. False means that the limit
// on matches is reached, and only a match that is new to some sorter counts towards it.
bool IndexSearch_c::PushComputed ( CVexMatch & tMatch, int iTag )
{
	m_tCtx.CalcSort ( tMatch ); // the tag still tells where the match has its zone spans
	bool bNew = false;
	if ( !m_tCtx.m_pWeightFilter || m_tCtx.m_pWeightFilter->Eval ( tMatch ) )
	{
		// The others copy the match, so they come before the first sorter, whose push may give it
		// a random weight.
		if ( !m_dOthers.empty () )
			bNew = PushToOthers ( tMatch, iTag );
		tMatch.m_iTag = iTag;
		bNew |= Push ( *m_dSorters[0], tMatch );
	}
	m_tCtx.FreeDataFilter ( tMatch );
	m_tCtx.FreeDataSort ( tMatch );
	return !bNew || m_tLimits.CountMatch ();
}

/// Apart from the way of a single sorter, which it would slow down.
[[gnu::noinline]] bool IndexSearch_c::PushToOthers ( const CVexMatch & tMatch, int iTag )
{
	// Setup() let contexts share known values through these pointers, so both must be set before
	// anything is computed.
	m_pMatch = &tMatch;
	bool bNew = false;
	for ( const auto & pOther : m_dOthers )
	{
		OtherSorter_t & tOther = *pOther;
		CVexMatch & tOwn = tOther.m_dMatches[tOther.m_iMatches++];
		tOther.m_pMatch = &tOwn;
		// The matches of a batch are used again and again, so their memory is prepared only the
		// first time.
		if ( !tOwn.m_pDynamic )
			PrepareMatch ( tOwn );
		tOwn.Combine ( tMatch, m_pIndexSchema->GetDynamicSize () ); // with attributes that don't lie in a table
		// Late rows aren't attached yet; Finish() replaces the values then.
		if ( !m_bLateRows )
			tOther.m_tCtx.ReplaceAttrs ( tOwn );
		tOther.m_tCtx.CalcFilter ( tOwn );
		tOther.m_tCtx.CalcSort ( tOwn );
		tOwn.m_iTag = iTag;
		if ( !tOther.m_bBatches || tOther.m_iMatches == std::ssize ( tOther.m_dMatches ) )
			bNew |= PushBatch ( tOther );
	}
	return bNew;
}

// Without batches there is at most one match, as PushToOthers() passes each on at once. With them
// the result is false even for new matches, which is fine because batches are only used without a
// cutoff.
bool IndexSearch_c::PushBatch ( OtherSorter_t & tOther )
{
	const VecTraits_T<CVexMatch> dMatches ( tOther.m_dMatches, std::exchange ( tOther.m_iMatches, 0 ) );
	const bool bNew = !tOther.m_bBatches && !dMatches.IsEmpty () && Push ( tOther.m_tSorter, dMatches[0] );
	if ( tOther.m_bBatches )
		tOther.m_tSorter.PushAll ( dMatches );
	// Only after the push, which still reads the computed values.
	for ( CVexMatch & tMatch : dMatches )
	{
		tOther.m_tCtx.FreeDataFilter ( tMatch );
		tOther.m_tCtx.FreeDataSort ( tMatch );
	}
	return bNew;
}

// The way of a scan: the caller brings each match with its row, for the selected part. A document
// that the filter refuses gives true, which means to go on.
bool IndexSearch_c::Offer ( CVexMatch & tMatch )
{
	m_tCtx.CalcFilter ( tMatch );
	if ( !m_tCtx.m_pFilter || m_tCtx.m_pFilter->Eval ( tMatch ) )
		return PushComputed ( tMatch, m_iFirstTag + m_iPart );
	m_tCtx.FreeDataFilter ( tMatch );
	return true;
}

/// Completes the matches that the sorters keep of this search; others have what they need.
class IndexSearch_c::VexFinalMatchCalc_t final : public IVexMatchProcessor
{
public:
	VexFinalMatchCalc_t ( const IndexSearch_c & tSearch, CVexQueryContext & tCtx )
		: m_tSearch ( tSearch ), m_tCtx ( tCtx )
	{
	}
	void Process ( CVexMatch * pMatch ) override
	{
		// With a first tag of 4 and three parts, tags 4 to 6 belong to this search. Tag 3 gives
		// -1, and that match is left alone.
		const int iPart = pMatch->m_iTag - m_tSearch.m_iFirstTag;
		if ( iPart < 0 || iPart >= m_tSearch.m_dParts.GetLength () )
			return;
		if ( iPart != m_iPart )
			m_tSearch.UsePools ( m_tCtx, iPart );
		m_iPart = iPart;
		const SearchPart_t & tPart = m_tSearch.m_dParts[iPart];
		if ( m_tSearch.m_bLateRows && tPart.m_tRows.HasRows () )
		{
			const uint32_t * pRow = tPart.m_tRows.Find ( pMatch->m_uDocID );
			m_tCtx.m_iBadRows += !pRow;
			// a text may belong to a document without attributes; it is found, and its values are zeros
			pMatch->m_pStatic = pRow ? vexRowAttrs ( pRow ) : tPart.m_pNoRow;
			// Overrides go on top of the row, and before the final expressions, which may read
			// them.
			m_tCtx.ReplaceAttrs ( *pMatch );
		}
		m_tCtx.CalcFinal ( *pMatch );
	}

private:
	const IndexSearch_c & m_tSearch;
	CVexQueryContext & m_tCtx;
	int m_iPart = -1; ///< whose pools the expressions read; a sorter of groups has let them read others
};

// To be called once, after the last match and before the sorters are made standalone.
void IndexSearch_c::Finish ()
{
	SwitchState ( VEX_QSTATE_FINALIZE );
	// Batches that never filled up are still waiting, and their matches would be lost.
	for ( const auto & pOther : m_dOthers )
		PushBatch ( *pOther );
	for ( int64_t i = 0; i < m_dSorters.GetLength (); i++ )
	{
		CVexQueryContext & tCtx = ContextOf ( i );
		// With rows attached and no final expressions, the matches are complete as they are.
		if ( !m_bLateRows && tCtx.m_dCalcFinal.IsEmpty () )
			continue;
		// functions of users may count on the order of the result
		bool bUserFunction = false;
		for ( const auto & tItem : tCtx.m_dCalcFinal )
			if ( !bUserFunction )
				tItem.m_pExpr->Command ( VEX_EXPR_GET_UDF, &bUserFunction );
		VexFinalMatchCalc_t tFinal ( *this, tCtx );
		m_dSorters[i]->Finalize ( tFinal, bUserFunction );
	}
	if ( m_pRanker )
		m_pRanker->FinalizeCache ( *m_pSchema );
	// Added up, since the result may already hold the count of another search.
	m_tResult.m_iBadRows += m_tCtx.m_iBadRows;
}
