// The memory of a live index within its searches.

#include "base/random.h"
#include "match/ranker_factory.h"
#include "plainindex/finish_matches.h"
#include "query/fulltext/query_parser.h"
#include "rt/live_search.h"
#include "rt/rt_index.h"
#include "search/index_query.h"

#include <climits>

namespace
{
/// Counts words in the parts that the search has: it must not ask the index for others.
class SnapshotWords_c final : public IVexKeywordsStat
{
public:
	SnapshotWords_c ( const RtIndex_t & tIndex, const VexChunkGuard_t & tGuard )
		: m_tIndex ( tIndex ), m_tGuard ( tGuard )
	{
	}
	bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords ) const override
	{
		m_tIndex.FillKeywords ( dKeywords, m_tGuard );
		return true;
	}

private:
	// Only references, so the index and the guard must outlive this; ParseText() needs it just for
	// the one parse.
	const RtIndex_t & m_tIndex;
	const VexChunkGuard_t & m_tGuard;
};
} // namespace

// Must come before CreateRanker(), which takes m_pDict and m_tParsed from here. bScan is set only
// when parsing succeeds; after a false it is as the caller left it.
bool LiveSearch_c::ParseText ( bool & bScan )
{
	m_pDict = m_tIndex.GetQueryDict ( nullptr );
	const ExpansionContext_t tExpansion = m_tIndex.MakeExpansionContext ( m_tGuard );
	IndexWords_t tWords{ m_tIndex, m_tIndex.GetInternalSchema (), *m_pDict };
	const SnapshotWords_c tCounts ( m_tIndex, m_tGuard );
	tWords.m_pCounts = &tCounts;
	if ( m_tIndex.IsWordDict () && m_tIndex.IsStarDict () )
		tWords.m_pExpansion = &tExpansion;
	if ( !vexParseIndexQuery ( m_tQuery, tWords, m_tResult, m_dPayloads, m_tParsed ) )
		return false;
	bScan = vexGetQueryParser ( m_tQuery ).IsFullscan ( m_tParsed );
	return true;
}

bool LiveSearch_c::CreateRanker ()
{
	m_tCtx.BindWeights ( &m_tQuery, m_tIndex.GetInternalSchema (), m_tResult.m_sWarning );
	m_pSetup = std::make_unique<RtQwordSetup_t> ( m_tGuard, m_tIndex.GetSegmentFormat () );
	m_pSetup->m_pDict = m_pDict;
	m_pSetup->m_pIndex = &m_tIndex;
	m_pSetup->m_iDynamicRowitems = m_pSchema->GetDynamicSize ();
	m_pSetup->m_pCtx = &m_tCtx;
	m_pSetup->m_pLimits = &m_tLimits;
	m_pRanker.reset ( vexCreateRanker ( m_tParsed, &m_tQuery, &m_tResult, *m_pSetup, m_tCtx, *m_pSchema ) );
	if ( !m_pRanker )
		return false;
	m_tCtx.SetupExtraData ( m_pRanker.get (), m_dSorters.GetLength () == 1 ? m_dSorters[0] : nullptr );
	WarnOfOtherWords ();

	// Each sorter keeps matches of its own, so the ranker has to reckon with the sum, and is told
	// it before the question for the pool size.
	int iCapacity = 0;
	for ( const IVexMatchSorter * pSorter : m_dSorters )
		iCapacity += pSorter->m_iMatchCapacity;
	m_pRanker->ExtraData ( EXTRA_SET_MAXMATCHES, reinterpret_cast<void **> ( &iCapacity ) );
	// The message gives the size in units of 2^20 bytes: 3221225472 shifted by 20 is 3072.
	int64_t iPoolSize = 0;
	if ( m_pRanker->ExtraData ( EXTRA_GET_POOL_SIZE, reinterpret_cast<void **> ( &iPoolSize ) ) && iPoolSize > INT_MAX )
		return vexFail (
			m_tResult.m_sError, "ranking factors pool too big (%d Mb), reduce max_matches", int ( iPoolSize >> 20 ) );
	return true;
}

/// False when enough were found.
bool LiveSearch_c::PushMatch ( CVexMatch & tMatch, IVexRanker * pRanker )
{
	// A match counts once towards the limit however many sorters take it, and not at all when none
	// does; then the search goes on.
	bool bNew = false;
	for ( IVexMatchSorter * pSorter : m_dSorters )
	{
		bNew |= pSorter->Push ( tMatch );
		if ( pRanker && m_tCtx.m_uPackedFactorFlags & 1 )
		{
			pRanker->ExtraData ( EXTRA_SET_MATCHPUSHED, reinterpret_cast<void **> ( &pSorter->m_iJustPushed ) );
			pRanker->ExtraData ( EXTRA_SET_MATCHPOPPED, reinterpret_cast<void **> ( &pSorter->m_dJustPopped ) );
		}
	}
	return !bNew || m_tLimits.CountMatch ();
}

void LiveSearch_c::ScanSegments ()
{
	SwitchState ( VEX_QSTATE_FULLSCAN );
	CVexMatch tMatch;
	tMatch.Reset ( m_pSchema->GetDynamicSize () );
	const bool bRandomize = m_dSorters[0]->m_bRandomize;
	for ( int iSegment = 0; iSegment < m_tGuard.m_dRamSegs.GetLength (); iSegment++ )
	{
		const RtSegmentView_t & tView = m_tGuard.m_dRamSegs[iSegment];
		SetPools ( iSegment );
		RtRowIterator_t tRows ( *tView.m_pRows, tView.m_pKilledIds->m_dIds );
		while ( const uint32_t * pRow = tRows.GetNextAliveRow () )
		{
			m_tLimits.CountRows ( 1 );
			tMatch.m_uDocID = vexRowDocid ( pRow );
			m_tCtx.AttachRow ( tMatch, pRow );
			// Set anew for each row, as one match serves them all and may still have the random
			// weight of the last.
			tMatch.m_iWeight = m_tArgs.m_iIndexWeight;
			m_tCtx.CalcFilter ( tMatch );
			bool bMore = true;
			if ( !m_tCtx.m_pFilter || m_tCtx.m_pFilter->Eval ( tMatch ) )
			{
				if ( bRandomize )
					tMatch.m_iWeight = int ( ( vexRand () & 0xFFFF ) * uint32_t ( m_tArgs.m_iIndexWeight ) );
				m_tCtx.CalcSort ( tMatch );
				tMatch.m_iTag = iSegment + 1;
				bMore = PushMatch ( tMatch, nullptr );
				m_tCtx.FreeDataSort ( tMatch );
			}
			// Needed for rejected rows as well, and before the return below; sort values exist
			// only for rows that passed the filter.
			m_tCtx.FreeDataFilter ( tMatch );
			if ( !bMore )
				return;
		}
		if ( m_tLimits.MustStop () )
			return;
	}
}

void LiveSearch_c::SearchSegments ()
{
	// Rows are needed at the filter step, at the sort step or at neither: exactly one of
	// m_bLookupFilter, m_bLookupSort and m_bLateRows ends up true. A sorter that uses attributes
	// gives m_bLookupSort, provided there are no filters, nothing is calculated for them and the
	// ranker reads no attributes.
	m_tCtx.m_bLookupFilter =
		!m_tQuery.m_dFilters.IsEmpty () || !m_tCtx.m_dCalcFilter.IsEmpty () || m_pRanker->ReadsAttributes ();
	// rows are attached as late as possible: most matches never need theirs
	bool bSortRows = !m_tCtx.m_dCalcSort.IsEmpty ();
	for ( const IVexMatchSorter * pSorter : m_dSorters )
		bSortRows |= pSorter->UsesAttrs ();
	m_tCtx.m_bLookupSort = !m_tCtx.m_bLookupFilter && bSortRows;
	m_bLateRows = !m_tCtx.m_bLookupFilter && !bSortRows;
	for ( int iSegment = 0; iSegment < m_tGuard.m_dRamSegs.GetLength (); iSegment++ )
		if ( !SearchSegment ( iSegment ) )
			return;
}

/// Moves matches without attributes behind the others, whose number it returns.
int LiveSearch_c::AttachRows ( VecTraits_T<CVexMatch> dMatches )
{
	// In the other two cases no row is looked up here, so all matches stay where they are and
	// count as found.
	if ( !m_tCtx.m_bLookupSort )
		return int ( dMatches.GetLength () );
	int iFound = 0;
	for ( CVexMatch & tMatch : dMatches )
	{
		const uint32_t * pRow = m_tCtx.m_tRows.Find ( tMatch.m_uDocID );
		if ( !pRow )
		{
			m_tCtx.m_iBadRows++;
			continue;
		}
		m_tCtx.AttachRow ( tMatch, pRow );
		// Those found keep their order: of the ids 5, 7, 9 with no row for 7, the last changes
		// places with 7, which gives 5, 9, 7 and a return of 2.
		if ( &tMatch != &dMatches[iFound] )
			tMatch.Swap ( dMatches[iFound] );
		iFound++;
	}
	return iFound;
}

/// False when enough were found.
bool LiveSearch_c::SearchSegment ( int iSegment )
{
	SwitchState ( VEX_QSTATE_INIT_SEGMENT );
	SetPools ( iSegment );
	if ( m_pSetup->SelectPart ( iSegment ) )
		m_pRanker->Reset ( *m_pSetup );
	const RtRows_t & tRows = *m_tGuard.m_dRamSegs[iSegment].m_pRows;
	// Offsets in rows lead into the pools of their own segment, so the ranker gets the pools anew
	// for each one.
	ExprMvaPool_t tMva{ tRows.m_dMvaPool.Begin (), 0, false };
	m_pRanker->ExtraData ( EXTRA_SET_MVAPOOL, reinterpret_cast<void **> ( &tMva ) );
	m_pRanker->ExtraData (
		EXTRA_SET_STRINGPOOL, reinterpret_cast<void **> ( const_cast<uint8_t *> ( tRows.m_dStringPool.Begin () ) ) );

	const bool bRandomize = m_dSorters[0]->m_bRandomize;
	// most searches only hand matches from the ranker to the sorter, and only those that have a chance
	const bool bPlain = m_dSorters.GetLength () == 1 && !bRandomize && !( m_tCtx.m_uPackedFactorFlags & 1 ) &&
						!m_tLimits.HasCutoff () && !m_tCtx.m_pWeightFilter && m_tCtx.m_dCalcFilter.IsEmpty () &&
						m_tCtx.m_dCalcSort.IsEmpty ();
	// Matches may be held against the sorter early only if the ranker's weight is already the
	// final one, hence an index weight of 1, and if none can drop out later for want of a row.
	const bool bOnlyBest = bPlain && !m_tCtx.m_bLookupSort && m_tArgs.m_iIndexWeight == 1;
	uint64_t uLastDocid = 0;
	auto fnGetMatches = [&]
	{ return bOnlyBest ? vexGetBestMatches ( *m_pRanker, *m_dSorters[0], uLastDocid ) : m_pRanker->GetMatches (); };
	CVexMatch * pMatches = m_pRanker->GetMatchesBuffer ();
	// Ends when the ranker gives no more. AttachRows() may bring iMatches down to 0 without ending
	// it, as the condition is a fresh call each time.
	while ( int iMatches = fnGetMatches () )
	{
		SwitchState ( VEX_QSTATE_SORT );
		iMatches = AttachRows ( { pMatches, iMatches } );
		if ( bPlain )
		{
			for ( CVexMatch & tMatch : VecTraits_T<CVexMatch> ( pMatches, iMatches ) )
			{
				// Multiplied as unsigned, so that a product beyond 32 bits wraps, while signed
				// overflow would be undefined.
				tMatch.m_iWeight = int ( uint32_t ( tMatch.m_iWeight ) * uint32_t ( m_tArgs.m_iIndexWeight ) );
				tMatch.m_iTag = iSegment + 1;
			}
			m_dSorters[0]->PushAll ( { pMatches, iMatches } );
			continue;
		}
		for ( CVexMatch * pMatch = pMatches; pMatch < pMatches + iMatches; pMatch++ )
		{
			pMatch->m_iWeight = int ( ( bRandomize ? vexRand () & 0xFFFF : uint32_t ( pMatch->m_iWeight ) ) *
									  uint32_t ( m_tArgs.m_iIndexWeight ) );
			// Comes before the weight filter, so matches that it rejects have been through this,
			// too, and are freed below like the others.
			m_tCtx.CalcSort ( *pMatch );
			bool bMore = true;
			if ( !m_tCtx.m_pWeightFilter || m_tCtx.m_pWeightFilter->Eval ( *pMatch ) )
			{
				pMatch->m_iTag = iSegment + 1;
				bMore = PushMatch ( *pMatch, m_pRanker.get () );
			}
			m_tCtx.FreeDataFilter ( *pMatch );
			m_tCtx.FreeDataSort ( *pMatch );
			if ( !bMore )
			{
				// The rest of the buffer has not reached CalcSort(), so only what was calculated
				// for filters is freed.
				while ( ++pMatch < pMatches + iMatches )
					m_tCtx.FreeDataFilter ( *pMatch );
				return false;
			}
		}
	}
	return true;
}
