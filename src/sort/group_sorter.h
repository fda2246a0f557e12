// Groups of matches, at most 4K rows of them however many come: when these are full, the best groups with 2K rows stay.
//
// Only the head of a group (group_rows.h) has the columns of the group while matches come. Finalize() brings all groups
// to their final form (aggregates.h), and the next push takes them back.

#pragma once

#include "sort/distinct_counter.h"
#include "sort/group_rows.h"
#include "sort/group_sorter_base.h"
#include "sort/match_queue.h"

/// Sorts the heads of groups by the order of groups, the best first: the only code that depends on it. With iBest the
/// so many best come first, in any order, as do those behind them. The last argument lends its memory.
using GroupSort_fn = void ( * ) ( const GroupRows_c & tRows, const CVexMatch * pRows,
	const CVexMatchComparatorState & tState, int iBest, vex::Vector_T<RankedRow_t> & dRanked );

template <typename COMPGROUP>
void vexSortGroups ( const GroupRows_c & tRows, const CVexMatch * pRows, const CVexMatchComparatorState & tState,
	int iBest, vex::Vector_T<RankedRow_t> & dRanked )
{
	/// Groups of a list can share their best document, and be equal in all that it says. Then the greater value comes
	/// first.
	struct GroupOrder_fn
	{
		const GroupRows_c & m_tRows;
		const CVexMatch * m_pRows;
		const RankedRows_T<COMPGROUP> m_tOrder;
		bool IsLess ( const RankedRow_t & a, const RankedRow_t & b ) const
		{
			if ( a.m_iRank != b.m_iRank || a.m_iTie != b.m_iTie ||
				 m_pRows[a.m_iRow].m_uDocID != m_pRows[b.m_iRow].m_uDocID )
				return m_tOrder.IsWorse ( b, a );
			return m_tOrder.IsWorse ( b, a ) ||
				   ( !m_tOrder.IsWorse ( a, b ) &&
					   int64_t ( m_tRows.GetKey ( a.m_iRow ) ) > int64_t ( m_tRows.GetKey ( b.m_iRow ) ) );
		}
	};
	const GroupOrder_fn tOrder{ tRows, pRows, { pRows, tState } };
	const VecTraits_T<int> dHeads = tRows.GetHeads ();
	dRanked.Resize ( dHeads.GetLength () );
	for ( int64_t i = 0; i < dHeads.GetLength (); i++ )
		dRanked[i] = tOrder.m_tOrder.Rank ( dHeads[i] );
	if ( iBest )
		vexSelect ( dRanked.Begin (), dRanked.GetLength (), iBest, tOrder );
	else
		dRanked.Sort ( tOrder );
	for ( int64_t i = 0; i < dHeads.GetLength (); i++ )
		dHeads[i] = dRanked[i].m_iRow;
}

struct GroupSorterArgs_t
{
	/// Which match of a group is the best. The sorter holds a reference of its own.
	const IVexMatchComparator & m_tMatchComp;
	GroupSort_fn m_fnSortGroups;
	int m_iMaxMatches;
	const CVexGroupSorterSettings & m_tSettings;
	int m_iPerGroup = 1; ///< rows to keep of each group
};

template <bool DISTINCT, bool NOTIFY>
class CVexKBufferGroupSorter : public CVexMatchQueueTraits, protected BaseGroupSorter_c
{
public:
	explicit CVexKBufferGroupSorter ( const GroupSorterArgs_t & tArgs )
		: CVexMatchQueueTraits ( tArgs.m_iMaxMatches * 4, true ), BaseGroupSorter_c ( tArgs.m_tSettings ),
		  m_fnSortGroups ( tArgs.m_fnSortGroups ), m_iPerGroup ( tArgs.m_iPerGroup ),
		  m_pMatchComp ( CVexRefcountedPtr<const IVexMatchComparator>::Share ( &tArgs.m_tMatchComp ) ),
		  m_tRows ( int ( m_dData.GetLength () ) )
	{
		m_iMaxMatches = tArgs.m_iMaxMatches;
	}

	bool IsGroupby () const override { return true; }
	bool CanMulti () const override
	{
		return m_tGroup.m_pGrouper->CanMulti () && !m_tState.UsesStringKeys () && !m_bOwnGroupKeys;
	}
	int GetLength () const override { return std::min ( m_tRows.GetUsed (), m_iMaxMatches ); }

	void SetGroupState ( const CVexMatchComparatorState & tState ) override
	{
		m_bOwnGroupKeys = tState.UsesStringKeys ();
		// keys that need more than a column have one by now
		m_tGroupState.m_fnStrCmp = tState.m_fnStrCmp;
		m_tGroupState.m_uAttrDesc = tState.m_uAttrDesc;
		m_tGroupState.m_iNow = tState.m_iNow;
		for ( int i = 0; i < CVexMatchComparatorState::MAX_ATTRS; i++ )
		{
			m_tGroupState.m_eKeypart[i] = tState.m_eKeypart[i];
			m_tGroupState.m_tLocator[i] = tState.m_tLocator[i];
		}
		m_tGroupState.PlaceKeys ();
	}
	void SetStringPool ( const uint8_t * pStrings ) override
	{
		m_tPools.m_pStrings = pStrings;
		m_tGroup.m_pGrouper->SetStringPool ( pStrings );
		SetValuePool ( pStrings );
	}
	void SetMVAPool ( const uint32_t * pPool, bool bArenaProhibit ) override
	{
		m_tPools.m_tMva = { pPool, 0, bArenaProhibit };
		m_tGroup.m_pGrouper->SetMvaPool ( m_tPools.m_tMva );
	}
	void SetSchema ( IVexSchema * pSchema, bool bRemapCmp ) override
	{
		const IVexSchema * pOldSchema = m_pSchema;
		if ( pOldSchema )
			m_tGroupState.FixupLocators ( pOldSchema, pSchema, bRemapCmp );
		SetupBaseGrouper ( pOldSchema, *pSchema );
		m_dPools.Reset (); // rows of another index need none
		m_dPools.Resize ( m_bComputesFromPools ? m_dData.GetLength () : 0 );
		CVexMatchQueueTraits::SetSchema ( pSchema, bRemapCmp );

		m_bSortByDistinct = m_bSortByFinal = false;
		for ( const CVexAttrLocator & tLoc : m_tGroupState.m_tLocator )
		{
			m_bSortByDistinct |= DISTINCT && tLoc == m_tGroup.m_tLocDistinct;
			m_bSortByFinal |= HasFinalForm ( tLoc );
		}
	}

	bool Push ( const CVexMatch & tEntry ) override
	{
		return PushMatch ( tEntry, m_tGroup.m_pGrouper->KeyFromMatch ( tEntry ) );
	}
	bool LikesBatches () const override { return !NOTIFY && m_iPerGroup == 1; }
	void PushAll ( VecTraits_T<CVexMatch> dMatches ) override
	{
		if ( !LikesBatches () )
			return CVexMatchQueueTraits::PushAll ( dMatches );
		static constexpr int BATCH = 512;
		uint64_t dKeys[BATCH];
		for ( int64_t iFrom = 0; iFrom < dMatches.GetLength (); iFrom += BATCH )
		{
			const VecTraits_T<const CVexMatch> dBatch (
				&dMatches[iFrom], std::min<int64_t> ( dMatches.GetLength () - iFrom, BATCH ) );
			m_tGroup.m_pGrouper->KeysFromMatches ( dBatch, dKeys );
			PushRuns ( dBatch, dKeys );
		}
	}
	/// Takes a row of another sorter's result. Of the rows of one group in one result only the first is counted. True
	/// when it found room in its group.
	bool PushGrouped ( const CVexMatch & tEntry, bool bNewSet ) override
	{
		StartPush ();
		const uint64_t uKey = tEntry.GetAttr ( m_tGroup.m_tLocGroupby );
		const bool bCounted = m_iPerGroup > 1 && !bNewSet && m_tLastKey == uKey;
		m_tLastKey = uKey;
		const int * pHead = m_tRows.FindHead ( uKey );
		if ( !pHead )
			return OpenGroup ( tEntry, uKey, true );
		if ( !bCounted )
			Count ( *pHead, tEntry, true );
		if ( m_iPerGroup > 1 )
			return InsertMatch ( *pHead, tEntry, uKey, true );
		ReplaceHead ( *pHead, tEntry );
		return false;
	}

	void Finalize ( IVexMatchProcessor & tProcessor, bool ) override
	{
		if ( !m_tRows.GetUsed () )
			return;
		if ( !m_bFinal ) // else there were no pushes since: a look at all rows takes a fifth of a small search
			FreeUnkeptRows ();
		SetFinalForm ();
		for ( int iHead : m_tRows.GetHeads () )
			for ( int iRow = iHead; iRow >= 0; iRow = m_tRows.GetNext ( iRow ) )
				tProcessor.Process ( &m_dData[iRow] );
	}

	/// Groups that the HAVING condition refuses use up places too.
	int Flatten ( CVexMatch * pTo, int iTag ) override
	{
		SetFinalForm ();
		m_fnSortGroups ( m_tRows, m_dData.Begin (), m_tGroupState, 0, m_dRanked );
		CVexMatch * pOut = pTo;
		int iLeft = GetLength ();
		for ( int iHead : m_tRows.GetHeads () )
		{
			if ( !iLeft )
				break;
			const bool bPasses = !m_pHaving || m_pHaving->Eval ( m_dData[iHead] );
			for ( int iRow = iHead; iRow >= 0 && iLeft; iRow = m_tRows.GetNext ( iRow ), iLeft-- )
				if ( bPasses )
				{
					m_pSchema->FreeDataPtrs ( *pOut );
					pOut->Swap ( m_dData[iRow] );
					if ( iTag >= 0 )
						pOut->m_iTag = iTag;
					pOut++;
				}
		}
		Clear ();
		return int ( pOut - pTo );
	}

protected:
	RowPools_t m_tPools; ///< of the matches that come now

	/// True when it opens a group. The value in the string pool is what a JSON group stands for.
	bool PushMatch ( const CVexMatch & tEntry, uint64_t uKey, const int64_t * pGroupValue = nullptr )
	{
		StartPush ();
		const int * pHead = m_tRows.FindHead ( uKey );
		if ( !pHead )
			return OpenGroup ( tEntry, uKey, false, pGroupValue );
		Count ( *pHead, tEntry, false );
		if ( m_iPerGroup > 1 )
			InsertMatch ( *pHead, tEntry, uKey, false );
		else
			ReplaceHead ( *pHead, tEntry, pGroupValue );
		return false;
	}

private:
	const GroupSort_fn m_fnSortGroups;
	const int m_iPerGroup;
	int m_iMaxMatches;
	CVexRefcountedPtr<const IVexMatchComparator> m_pMatchComp;
	CVexMatchComparatorState m_tGroupState;
	bool m_bOwnGroupKeys = false; ///< the order of groups has columns that other sorters lack
	CVexUniqounter m_tDistinct;
	bool m_bSortByDistinct = false;
	bool m_bSortByFinal = false; ///< the order of groups reads columns that change with the final form
	bool m_bFinal = false;
	std::optional<uint64_t> m_tLastKey; ///< of the last row from another result

	GroupRows_c m_tRows;
	vex::Vector_T<RankedRow_t> m_dRanked; ///< for sorting groups
	vex::Vector_T<RowPools_t> m_dPools;	  ///< by row, where columns are computed from them

	void FreeUnkeptRows () override
	{
		for ( int iRow : m_tRows.GetFree () )
			FreeRow ( m_dData[iRow] );
	}

	void Clear ()
	{
		m_iTotal = 0;
		m_bFinal = false;
		m_tLastKey.reset ();
		m_tRows.Clear ();
		m_tDistinct.Reset ();
	}

	void StartPush ()
	{
		if constexpr ( NOTIFY )
		{
			m_iJustPushed = 0;
			m_dJustPopped.Resize ( 0 );
		}
		if ( m_bFinal )
			SetRunningForm ();
	}

	/// Adds a match, or with bGrouped a whole group, to what a group says.
	void Count ( int iHead, const CVexMatch & tEntry, bool bGrouped )
	{
		CVexMatch & tHead = m_dData[iHead];
		AddToCount ( tHead, bGrouped ? tEntry.GetAttr ( m_tGroup.m_tLocCount ) : 1 );
		for ( const auto & pAggregate : m_dAggregates )
			pAggregate->Update ( tHead, tEntry, bGrouped );
		AddDistinct ( iHead, tEntry, bGrouped );
	}

	void AddDistinct ( int iHead, const CVexMatch & tEntry, bool bGrouped )
	{
		if constexpr ( DISTINCT )
			m_tDistinct.Add ( iHead,
				CalcDistinctValue ( tEntry, m_tGroup.m_tDistinctLoc, m_tGroup.m_eDistinctAttr, m_tPools ),
				bGrouped ? int ( tEntry.GetAttr ( m_tGroup.m_tLocDistinct ) ) : 1 );
	}

	/// The hottest store of all: the column has 64 bits, as its type says.
	void AddToCount ( CVexMatch & tHead, uint64_t uCount ) const
	{
		uint32_t * pCount = tHead.m_pDynamic + m_tGroup.m_tLocCount.m_iBitOffset / 32;
		uint64_t uOld;
		memcpy ( &uOld, pCount, sizeof ( uOld ) );
		uOld += uCount;
		memcpy ( pCount, &uOld, sizeof ( uOld ) );
	}

	/// Neighbours often share their group, as dates and sources do: they are counted at once.
	void PushRuns ( VecTraits_T<const CVexMatch> dMatches, const uint64_t * pKeys )
	{
		if ( m_bFinal )
			SetRunningForm ();
		const int iMatches = int ( dMatches.GetLength () );
		for ( int iFrom = 0, iTo; iFrom < iMatches; iFrom = iTo )
		{
			iTo = iFrom + 1;
			const uint64_t uKey = pKeys[iFrom];
			const int * pHead = m_tRows.FindHead ( uKey );
			if ( !pHead )
			{
				OpenGroup ( dMatches[iFrom], uKey, false );
				continue;
			}
			while ( iTo < iMatches && pKeys[iTo] == uKey )
				iTo++;
			AddRun ( *pHead, { &dMatches[iFrom], iTo - iFrom } );
		}
	}

	void AddRun ( int iHead, VecTraits_T<const CVexMatch> dRun )
	{
		CVexMatch & tHead = m_dData[iHead];
		AddToCount ( tHead, uint64_t ( dRun.GetLength () ) );
		if ( DISTINCT || !m_dAggregates.empty () )
			for ( const CVexMatch & tMatch : dRun )
			{
				for ( const auto & pAggregate : m_dAggregates )
					pAggregate->Update ( tHead, tMatch, false );
				AddDistinct ( iHead, tMatch, false );
			}
		const CVexMatch & tBest = m_pMatchComp->VirtualBest ( tHead, dRun, m_tState );
		if ( &tBest != &tHead )
		{
			m_tCloner.Clone ( tHead, tBest );
			NotePools ( iHead );
		}
	}

	/// Always true: there is a new group.
	bool OpenGroup ( const CVexMatch & tEntry, uint64_t uKey, bool bGrouped, const int64_t * pGroupValue = nullptr )
	{
		if ( m_tRows.IsFull () && !Grow () )
			CutWorst ( m_iMaxMatches * 2 );
		const int iHead = m_tRows.OpenGroup ( uKey );
		CVexMatch & tHead = m_dData[iHead];
		SetMatch ( iHead, tEntry );
		m_iTotal++;

		if ( bGrouped )
			UngroupGroup ( tHead );
		else
		{
			tHead.SetAttr ( m_tGroup.m_tLocGroupby, m_tGroup.m_pGrouper->GetGroupby ( tEntry, uKey ) );
			tHead.SetAttr ( m_tGroup.m_tLocCount, 1 );
			if constexpr ( DISTINCT )
				tHead.SetAttr ( m_tGroup.m_tLocDistinct, 0 );
			if ( pGroupValue )
				SetGroupValue ( tHead, *pGroupValue );
			for ( const auto & pAggregate : m_dAggregates )
				pAggregate->Start ( tHead );
		}
		AddDistinct ( iHead, tEntry, bGrouped );
		return true;
	}

	void SetMatch ( int iRow, const CVexMatch & tEntry )
	{
		m_pSchema->CloneMatch ( m_dData[iRow], tEntry );
		NotePools ( iRow );
		if constexpr ( NOTIFY )
			m_iJustPushed = tEntry.m_uDocID;
	}
	void NoteDropped ( int iRow )
	{
		if constexpr ( NOTIFY )
			m_dJustPopped.Add ( m_dData[iRow].m_uDocID );
	}

	void ReplaceHead ( int iHead, const CVexMatch & tEntry, const int64_t * pGroupValue = nullptr )
	{
		CVexMatch & tHead = m_dData[iHead];
		if ( !m_pMatchComp->VirtualIsLess ( tHead, tEntry, m_tState ) )
			return;
		NoteDropped ( iHead );
		if constexpr ( NOTIFY )
			m_iJustPushed = tEntry.m_uDocID;
		m_tCloner.Clone ( tHead, tEntry );
		NotePools ( iHead );
		if ( pGroupValue )
			SetGroupValue ( tHead, *pGroupValue );
	}

	bool IsBetter ( const CVexMatch & tEntry, int iRow ) const
	{
		return m_pMatchComp->VirtualIsLess ( m_dData[iRow], tEntry, m_tState );
	}

	/// Puts a counted match in its place among the rows of its group. True when a group of another result has grown
	/// this one.
	bool InsertMatch ( int iHead, const CVexMatch & tEntry, uint64_t uKey, bool bGrouped )
	{
		const bool bRoom = m_tRows.GetLength ( iHead ) < m_iPerGroup;
		if ( !bRoom )
		{
			const int iLast = m_tRows.GetLast ( iHead );
			if ( !IsBetter ( tEntry, iLast ) )
				return false;
			NoteDropped ( iLast );
			m_tRows.DropLast ( iHead );
		}
		else if ( m_tRows.IsFull () && !Grow () )
		{
			// the group may be gone afterwards, with what it counted
			CutWorst ( m_iMaxMatches * 2 );
			if ( const int * pHead = m_tRows.FindHead ( uKey ) )
				InsertMatch ( *pHead, tEntry, uKey, bGrouped );
			else
				OpenGroup ( tEntry, uKey, bGrouped );
			return false;
		}
		else
			m_iTotal += !bGrouped;

		if ( IsBetter ( tEntry, iHead ) )
		{
			const int iRow = m_tRows.InsertBehind ( iHead, iHead );
			CVexMatch & tHead = m_dData[iHead];
			m_dData[iRow].Swap ( tHead );
			if ( m_bComputesFromPools )
				m_dPools[iRow] = m_dPools[iHead];
			SetMatch ( iHead, tEntry );
			m_tCloner.TakeGroupColumns ( tHead, m_dData[iRow] );
		}
		else
		{
			int iBefore = m_tRows.GetLast ( iHead ); // those that come in their order belong there
			if ( IsBetter ( tEntry, iBefore ) )
			{
				iBefore = iHead;
				for ( int i; ( i = m_tRows.GetNext ( iBefore ) ) >= 0 && !IsBetter ( tEntry, i ); )
					iBefore = i;
			}
			SetMatch ( m_tRows.InsertBehind ( iBefore, iHead ), tEntry );
		}
		return bRoom && bGrouped;
	}

	/// False when there are as many rows as there may be.
	bool Grow ()
	{
		if ( m_dData.GetLength () == m_iSize )
			return false;
		GrowRows ( m_iMatchCapacity );
		m_tRows.Grow ( int ( m_dData.GetLength () ) );
		if ( m_bComputesFromPools )
			m_dPools.Resize ( m_dData.GetLength () );
		return true;
	}

	/// Keeps the best groups with iRows rows in all.
	void CutWorst ( int iRows )
	{
		const bool bFinalize = m_bSortByFinal && !m_bFinal;
		if ( m_bSortByDistinct )
			CountDistinct ();
		if ( bFinalize )
			for ( int iHead : m_tRows.GetHeads () )
				FinalizeHead ( iHead );
		// groups of several rows may be cut at the end of their order
		m_fnSortGroups ( m_tRows, m_dData.Begin (), m_tGroupState, m_iPerGroup > 1 ? 0 : iRows, m_dRanked );
		if ( bFinalize )
			for ( int iHead : m_tRows.GetHeads () )
				UngroupGroup ( m_dData[iHead] );

		m_tRows.Cut ( iRows,
			[this] ( int iRow )
			{
				NoteDropped ( iRow );
				m_pSchema->FreeDataPtrs ( m_dData[iRow] );
				if constexpr ( DISTINCT )
					m_tDistinct.Forget ( iRow );
			} );
	}

	void CountDistinct ()
	{
		for ( int iHead : m_tRows.GetHeads () )
			m_dData[iHead].SetAttr ( m_tGroup.m_tLocDistinct, uint64_t ( m_tDistinct.GetCount ( iHead ) ) );
	}

	void NotePools ( int iRow )
	{
		if ( m_bComputesFromPools )
			m_dPools[iRow] = m_tPools;
	}
	/// The form in which groups are sorted and handed out.
	void FinalizeHead ( int iHead )
	{
		FinalizeGroup ( m_dData[iHead] );
		ComputeRow ( iHead );
	}
	void ComputeRow ( int iRow )
	{
		if ( m_bComputesFromPools )
			BindPools ( m_dPools[iRow] );
		ComputeColumns ( m_dData[iRow] );
		if ( m_bComputesFromPools )
			BindPools ( m_tPools );
	}
	void SetFinalForm ()
	{
		if ( m_bFinal )
			return;
		if constexpr ( DISTINCT )
			CountDistinct ();
		for ( int iHead : m_tRows.GetHeads () )
		{
			FinalizeHead ( iHead );
			for ( int iRow = m_tRows.GetNext ( iHead ); iRow >= 0; iRow = m_tRows.GetNext ( iRow ) )
			{
				m_tCloner.Combine ( m_dData[iRow], m_dData[iHead] );
				ComputeRow ( iRow );
			}
		}
		m_bFinal = true;
	}
	void SetRunningForm ()
	{
		for ( int iHead : m_tRows.GetHeads () )
			UngroupGroup ( m_dData[iHead] );
		m_bFinal = false;
	}
};
