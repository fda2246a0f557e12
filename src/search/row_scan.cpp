// Searches without words: every row is looked at, but for blocks that cannot match. Few documents are found by their
// ids.

#include "index/query.h"
#include "query/killed_ids.h"
#include "search/index_search.h"
#include "search/wanted_ids.h"

#include <algorithm>
#include <utility>

static constexpr int64_t BLOCK_ROWS = VEX_MINMAX_BLOCK;

/// One match that visits the rows.
class IndexSearch_c::RowScan_c
{
public:
	explicit RowScan_c ( IndexSearch_c & tSearch ) : m_tSearch ( tSearch ) { tSearch.PrepareMatch ( m_tMatch ); }
	~RowScan_c ()
	{
		for ( CVexMatch & tMatch : m_dBatch )
			tMatch.m_pDynamic = nullptr;
	}

	// Of the selected part. False when the scan is over.
	bool ScanIds ( WantedIds_c & tIds )
	{
		const SearchPart_t & tPart = Part ();
		const vex::Vector_T<uint64_t> & dIds = tIds.Get ();
		const int64_t iIds = dIds.GetLength ();
		// then each lies far from the last one, or in no row of this part
		const bool bFew = iIds <= 32 || iIds * 1024 <= tPart.m_tRows.GetRows ();
		m_tSearch.m_tLimits.CountRows ( iIds );
		KilledIds_c tDead ( m_tSearch.m_tArgs.m_dKillList, tPart.m_dKilled );
		for ( const uint64_t uID : dIds )
		{
			if ( MustStop () )
				return false;
			const uint32_t * pRow = bFew ? tPart.m_tRows.Find ( uID ) : m_tSearch.m_tCtx.m_tRows.Find ( uID );
			if ( pRow && !tDead.Has ( uID ) && !OfferRow ( pRow ) )
				return false;
		}
		return true;
	}
	/// False when the scan is over.
	bool VisitRow ( const uint32_t * pRow ) { return !MustStop () && OfferRow ( pRow ); }
	bool ScanRows ()
	{
		if ( m_dBatch.IsEmpty () && m_bPlain && m_bBatches )
			m_dBatch.Reset ( BLOCK_ROWS * 2 );
		for ( CVexMatch & tMatch : m_dBatch )
		{
			tMatch.m_pDynamic = m_tMatch.m_pDynamic;
			tMatch.m_iTag = m_tSearch.m_iFirstTag + m_tSearch.m_iPart;
		}
		m_bReverse = m_tSearch.m_tQuery.m_bReverseScan || ( m_bOrdered && m_tSearch.HasBestLast () );
		const bool bGoesOn = ScanBlocks ();
		PushBatch ();
		return bGoesOn;
	}

private:
	IndexSearch_c & m_tSearch;
	CVexMatch m_tMatch;
	/// All have the computed row of m_tMatch, which stays empty then.
	CVexFixedVector<CVexMatch> m_dBatch;
	int64_t m_iBatch = 0;
	bool m_bReverse = false; ///< from the last row on
	/// Nothing to do for a row but to filter and push it.
	const bool m_bPlain = m_tSearch.IsPlain () && !m_tSearch.m_tCtx.m_pOverrides;
	/// It is quicker to give a plain queue each row at once.
	const bool m_bBatches = !m_tSearch.m_dOthers.empty () || m_tSearch.m_dSorters[0]->LikesBatches ();
	/// One queue keeps the best matches, whatever comes first, and their rows have all that it goes by.
	const bool m_bOrdered = m_bPlain && !m_bBatches && IsOrdered ();

	const SearchPart_t & Part () const { return m_tSearch.m_dParts[m_tSearch.m_iPart]; }

	bool IsOrdered () const
	{
		const IVexMatchSorter & tSorter = *m_tSearch.m_dSorters[0];
		const CVexMatchComparatorState & tOrder = tSorter.GetState ();
		for ( int i = 0; i < CVexMatchComparatorState::MAX_ATTRS; i++ )
			if ( tOrder.m_tLocator[i].m_bDynamic ||
				 ( tOrder.m_dAttrs[i] >= 0 &&
					 !vexIsNumberAttr ( tSorter.GetSchema ()->GetAttr ( tOrder.m_dAttrs[i] ).m_eAttrType ) ) )
				return false;
		return !tSorter.m_bRandomize;
	}
	/// The queue keeps better matches than any of a block.
	bool IsRefused ( int64_t iBlock ) const
	{
		CVexMatch tLeast;
		CVexMatch tGreatest;
		m_tSearch.SetRow ( tLeast, Part ().m_tBlocks.GetLeast ( iBlock ) );
		m_tSearch.SetRow ( tGreatest, Part ().m_tBlocks.GetGreatest ( iBlock ) );
		return m_tSearch.m_dSorters[0]->RefusesBetween ( tLeast, tGreatest );
	}

	/// Before each document that is found by its id.
	bool MustStop ()
	{
		if ( m_tSearch.m_tLimits.GetUntilLook () <= 0 && m_tSearch.m_tLimits.MustStop () )
			return true;
		m_tSearch.m_tLimits.CountTested ( 1 );
		return false;
	}
	bool OfferRow ( const uint32_t * pRow )
	{
		m_tMatch.m_uDocID = vexRowDocid ( pRow );
		m_tMatch.m_iWeight = m_tSearch.m_tArgs.m_iIndexWeight; // sorters may have got a random one
		m_tSearch.m_tCtx.CopyDocinfo ( m_tMatch, pRow );
		return m_tSearch.Offer ( m_tMatch );
	}

	/// Apart from its caller, for the same reason as PushRows().
	[[gnu::noinline]] bool ScanBlocks ()
	{
		const SearchPart_t & tPart = Part ();
		const int64_t iRows = tPart.m_tRows.GetRows ();
		const int64_t iBlocks = ( iRows + BLOCK_ROWS - 1 ) / BLOCK_ROWS;
		KilledIds_c tDead ( m_tSearch.m_tArgs.m_dKillList, tPart.m_dKilled );
		for ( int64_t i = 0; i < iBlocks; i++ )
		{
			const int64_t iBlock = m_bReverse ? iBlocks - 1 - i : i;
			// what follows the blocks is for all rows
			if ( iBlock < tPart.m_tBlocks.GetLength () && !m_tSearch.CanMatchBlock ( tPart, iBlock ) )
				continue;
			const int64_t iFirst = iBlock * BLOCK_ROWS;
			const int64_t iCount = std::min ( BLOCK_ROWS, iRows - iFirst );
			if ( m_bOrdered && !m_tSearch.m_tCtx.m_pFilter && iBlock < tPart.m_tBlocks.GetLength () &&
				 IsRefused ( iBlock ) )
			{
				const RowTable_c tRows ( tPart.m_tRows.GetRow ( iFirst ), iCount, tPart.m_tRows.GetStride () );
				m_tSearch.m_dSorters[0]->m_iTotal += iCount - tDead.CountAmong ( tRows );
				// the lists may have millions of ids between these rows
				m_tSearch.m_tLimits.CountTested ( tDead.IsEmpty () ? 0 : iCount );
				if ( m_tSearch.m_tLimits.GetUntilLook () <= 0 && m_tSearch.m_tLimits.MustStop () )
					return false;
				continue;
			}
			if ( !ScanBlock ( iFirst, iCount, tDead ) )
				return false;
		}
		return true;
	}

	bool ScanBlock ( int64_t iFirst, int64_t iCount, KilledIds_c & tDead )
	{
		m_tMatch.m_iWeight = m_tSearch.m_tArgs.m_iIndexWeight;
		m_tMatch.m_iTag = m_tSearch.m_iFirstTag + m_tSearch.m_iPart;
		const RowTable_c & tRows = Part ().m_tRows;
		if ( m_tSearch.m_tCtx.m_pFilter )
			m_tSearch.m_tCtx.m_pFilter->Prefetch ( { tRows.GetRow ( iFirst ), iCount, tRows.GetStride () } );
		const uint32_t * pRow = tRows.GetRow ( m_bReverse ? iFirst + iCount - 1 : iFirst );
		for ( int64_t iRows; iCount; iCount -= iRows, pRow += iRows * GetStep () )
		{
			iRows = std::min ( iCount, m_tSearch.m_tLimits.GetUntilLook () );
			m_tSearch.m_tLimits.CountTested ( iRows );
			if ( !VisitRows ( pRow, iRows, tDead ) || m_tSearch.m_tLimits.MustStop () )
				return false;
		}
		return true;
	}
	int64_t GetStep () const { return m_bReverse ? -Part ().m_tRows.GetStride () : Part ().m_tRows.GetStride (); }

	/// The choice lies outside the loops, which take a few nanoseconds for a row.
	bool VisitRows ( const uint32_t * pRow, int64_t iCount, KilledIds_c & tDead )
	{
		if ( !m_bPlain )
			return OfferRows ( pRow, iCount, tDead );
		const bool bDead = !tDead.IsEmpty ();
		if ( m_bBatches )
			bDead ? PushRows<true, true> ( pRow, iCount, tDead ) : PushRows<false, true> ( pRow, iCount, tDead );
		else
			bDead ? PushRows<true, false> ( pRow, iCount, tDead ) : PushRows<false, false> ( pRow, iCount, tDead );
		return true;
	}

	bool OfferRows ( const uint32_t * pRow, int64_t iCount, KilledIds_c & tDead )
	{
		const int64_t iStep = GetStep ();
		for ( ; iCount; iCount--, pRow += iStep )
		{
			if ( tDead.Has ( vexRowDocid ( pRow ) ) )
				continue;
			m_tSearch.m_tLimits.CountRows ( 1 );
			if ( !OfferRow ( pRow ) )
				return false;
		}
		return true;
	}

	/// Apart from its callers, which would leave the loop too few registers.
	template <bool DEAD, bool BATCH>
	[[gnu::noinline]] void PushRows ( const uint32_t * pRow, int64_t iCount, KilledIds_c & tDead )
	{
		const int64_t iStep = GetStep ();
		const IVexFilter * const pFilter = m_tSearch.m_tCtx.m_pFilter.get ();
		IVexMatchSorter & tSorter = *m_tSearch.m_dSorters[0];
		int64_t iDead = 0;
		if ( BATCH && m_iBatch > BLOCK_ROWS )
			PushBatch ();
		int64_t iBatch = m_iBatch;
		CVexMatch * const pBatch = m_dBatch.Begin ();
		for ( int64_t i = 0; i < iCount; i++, pRow += iStep )
		{
			m_tMatch.m_uDocID = vexRowDocid ( pRow );
			if ( DEAD && tDead.Has ( m_tMatch.m_uDocID ) )
			{
				iDead++;
				continue;
			}
			m_tMatch.m_pStatic = vexRowAttrs ( pRow );
			if constexpr ( BATCH )
			{
				// a branch would often be guessed wrong
				const bool bPasses = !pFilter || pFilter->Eval ( m_tMatch );
				pBatch[iBatch].m_uDocID = m_tMatch.m_uDocID;
				pBatch[iBatch].m_pStatic = m_tMatch.m_pStatic;
				pBatch[iBatch].m_iWeight = m_tMatch.m_iWeight;
				iBatch += bPasses;
				continue;
			}
			if ( !pFilter || pFilter->Eval ( m_tMatch ) )
				tSorter.m_bRandomize ? m_tSearch.Push ( tSorter, m_tMatch ) : tSorter.Push ( m_tMatch );
		}
		m_iBatch = iBatch;
		m_tSearch.m_tLimits.CountRows ( iCount - iDead );
	}
	void PushBatch ()
	{
		if ( m_iBatch )
			m_tSearch.PushAll ( { m_dBatch.Begin (), std::exchange ( m_iBatch, 0 ) } );
	}
};

bool IndexSearch_c::BeginScan ()
{
	if ( m_tCtx.m_uPackedFactorFlags & 1 )
		m_tResult.m_sWarning = "packedfactors() will not work with a fullscan; you need to specify a query";
	if ( !m_dParts.IsEmpty () && !CreateFilters ( true ) )
		return false;
	SwitchState ( VEX_QSTATE_FULLSCAN );
	return true;
}

bool IndexSearch_c::ScanFound ( VecTraits_T<const FoundRow_t> dRows )
{
	if ( !BeginScan () )
		return false;
	RowScan_c tScan ( *this );
	m_tLimits.CountRows ( dRows.GetLength () );
	for ( const FoundRow_t & tRow : dRows )
	{
		SelectPart ( tRow.m_iPart );
		if ( !tScan.VisitRow ( tRow.m_pRow ) )
			break;
	}
	return true;
}

bool IndexSearch_c::MultiScan ()
{
	if ( !BeginScan () )
		return false;
	if ( m_dParts.IsEmpty () )
		return true;
	WantedIds_c tIds ( m_tQuery, m_tArgs );
	RowScan_c tScan ( *this );
	const int iParts = int ( m_dParts.GetLength () );
	for ( int i = 0; i < iParts; i++ )
	{
		const int iPart = m_tQuery.m_bReverseScan ? iParts - 1 - i : i;
		if ( !CanMatchBlock ( m_dParts[iPart], m_dParts[iPart].m_tBlocks.GetLength () ) )
			continue;
		SelectPart ( iPart );
		const bool bByIds = tIds.AreBetterFound ( m_dParts[iPart].m_tRows );
		if ( !( bByIds ? tScan.ScanIds ( tIds ) : tScan.ScanRows () ) )
			break;
	}
	return true;
}
