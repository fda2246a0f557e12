// Groups of matches, at most 4K rows of them however many come: when the room is full, the best groups with 2K rows
// stay.
//
// Each group is a chain of rows, the best match first. Only this head has the columns of the group while matches come.
// Finalize() brings all groups to their final form (aggregates.h), and the next push takes them back.

#pragma once

#include "sort/distinct_counter.h"
#include "sort/group_sorter_base.h"
#include "sort/match_queue.h"

/// Sorts rows of groups by their numbers, the best first: the only code that depends on the order of groups.
using GroupSort_fn = void ( * ) (
	VecTraits_T<int> dHeads, const CVexMatch * pRows, const CVexMatchComparatorState & tState );

template <typename COMPGROUP>
void vexSortGroups ( VecTraits_T<int> dHeads, const CVexMatch * pRows, const CVexMatchComparatorState & tState )
{
	struct GroupSorter_fn
	{
		const CVexMatch * m_pRows;
		const CVexMatchComparatorState & m_tState;
		bool IsLess ( int a, int b ) const { return COMPGROUP::IsLess ( m_pRows[b], m_pRows[a], m_tState ); }
	};
	dHeads.Sort ( GroupSorter_fn{ pRows, tState } );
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
		  m_hGroups ( m_iSize ), m_dHeads ( m_iSize ), m_dFree ( m_iSize ), m_dNext ( m_iSize ), m_dLength ( m_iSize ),
		  m_dKeys ( m_iSize ), m_dPools ( 0 )
	{
		m_iMaxMatches = tArgs.m_iMaxMatches;
		Clear ();
	}

	bool IsGroupby () const override { return true; }
	bool CanMulti () const override
	{
		return m_tGroup.m_pGrouper->CanMulti () && !m_tState.UsesStringKeys () && !m_bOwnGroupKeys;
	}
	int GetLength () const override { return std::min ( m_iUsed, m_iMaxMatches ); }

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
	}
	void SetSchema ( IVexSchema * pSchema, bool bRemapCmp ) override
	{
		const IVexSchema * pOldSchema = m_pSchema;
		if ( pOldSchema )
			m_tGroupState.FixupLocators ( pOldSchema, pSchema, bRemapCmp );
		SetupBaseGrouper ( pOldSchema, *pSchema );
		m_dPools.Reset ( m_bComputesFromPools ? m_iSize : 0 );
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
		return PushEx ( tEntry, m_tGroup.m_pGrouper->KeyFromMatch ( tEntry ), false, false, nullptr );
	}
	void PushAll ( VecTraits_T<CVexMatch> dMatches ) override
	{
		if ( NOTIFY || m_iPerGroup > 1 )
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
	/// Takes a row of another sorter's result. Of the rows of one group in one result only the first is counted.
	bool PushGrouped ( const CVexMatch & tEntry, bool bNewSet ) override
	{
		return PushEx ( tEntry, tEntry.GetAttr ( m_tGroup.m_tLocGroupby ), true, bNewSet, nullptr );
	}

	void Finalize ( IVexMatchProcessor & tProcessor, bool ) override
	{
		if ( !m_iUsed )
			return;
		if ( m_iUsed > m_iMaxMatches )
			CutWorst ( m_iMaxMatches );
		FreeUnkeptRows ();
		SetFinalForm ();
		for ( int iHead : Heads () )
			for ( int iRow = iHead; iRow >= 0; iRow = m_dNext[iRow] )
				tProcessor.Process ( &m_dData[iRow] );
	}

	/// Groups that the HAVING condition refuses use up places too.
	int Flatten ( CVexMatch * pTo, int iTag ) override
	{
		SetFinalForm ();
		m_fnSortGroups ( Heads (), m_dData.Begin (), m_tGroupState );
		CVexMatch * pOut = pTo;
		int iLeft = GetLength ();
		for ( int iHead : Heads () )
		{
			if ( !iLeft )
				break;
			const bool bPasses = !m_pHaving || m_pHaving->Eval ( m_dData[iHead] );
			for ( int iRow = iHead; iRow >= 0 && iLeft; iRow = m_dNext[iRow], iLeft-- )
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

	/// True when a group was added, or when a row of another result found room in its group.
	bool PushEx ( const CVexMatch & tEntry, uint64_t uKey, bool bGrouped, bool bNewSet, const int64_t * pGroupValue )
	{
		if constexpr ( NOTIFY )
		{
			m_iJustPushed = 0;
			m_dJustPopped.Resize ( 0 );
		}
		if ( m_bFinal )
			SetRunningForm ();

		const int * pHead = m_hGroups.Find ( uKey );
		if ( !pHead )
		{
			OpenGroup ( tEntry, uKey, bGrouped, pGroupValue );
			return true;
		}

		const int iHead = *pHead;
		if ( !bGrouped || m_iPerGroup == 1 || bNewSet || m_tLastKey != uKey )
		{
			CVexMatch & tHead = m_dData[iHead];
			AddToCount ( tHead, bGrouped ? tEntry.GetAttr ( m_tGroup.m_tLocCount ) : 1 );
			for ( const auto & pAggregate : m_dAggregates )
				pAggregate->Update ( tHead, tEntry, bGrouped );
			AddDistinct ( tEntry, uKey, bGrouped );
		}
		if ( bGrouped )
			m_tLastKey = uKey;

		if ( m_iPerGroup == 1 )
		{
			ReplaceHead ( iHead, tEntry, pGroupValue );
			return false;
		}
		return InsertMatch ( iHead, tEntry, uKey, bGrouped );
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

	CVexFixedHash<int> m_hGroups; ///< from keys to heads
	CVexFixedVector<int> m_dHeads;
	int m_iHeads = 0;
	CVexFixedVector<int> m_dFree; ///< rows without a match; all but the m_iUsed last
	// by row; the last two of heads only
	CVexFixedVector<int> m_dNext; ///< the next best match of the group, -1 for none
	CVexFixedVector<int> m_dLength;
	CVexFixedVector<uint64_t> m_dKeys;
	CVexFixedVector<RowPools_t> m_dPools; ///< by row, where columns are computed from them

	VecTraits_T<int> Heads () const { return { m_dHeads.Begin (), m_iHeads }; }
	int GetFreeRow () { return m_dFree[m_iSize - ++m_iUsed]; }

	void FreeUnkeptRows () override
	{
		for ( int i = 0; i < m_iSize - m_iUsed; i++ )
			FreeRow ( m_dData[m_dFree[i]] );
	}

	void Clear ()
	{
		m_iUsed = m_iHeads = 0;
		m_iTotal = 0;
		m_bFinal = false;
		m_tLastKey.reset ();
		m_hGroups.Reset ();
		m_tDistinct.Reset ();
		for ( int i = 0; i < m_iSize; i++ )
			m_dFree[i] = m_iSize - 1 - i;
	}

	void AddDistinct ( const CVexMatch & tEntry, uint64_t uKey, bool bGrouped )
	{
		if constexpr ( DISTINCT )
			m_tDistinct.Add ( int64_t ( uKey ),
				CalcDistinctValue ( tEntry, m_tGroup.m_tDistinctLoc, m_tGroup.m_eDistinctAttr, m_tPools.m_pStrings ),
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
			const int * pHead = m_hGroups.Find ( uKey );
			if ( !pHead )
			{
				OpenGroup ( dMatches[iFrom], uKey, false, nullptr );
				continue;
			}
			while ( iTo < iMatches && pKeys[iTo] == uKey )
				iTo++;
			AddRun ( *pHead, { &dMatches[iFrom], iTo - iFrom }, uKey );
		}
	}

	void AddRun ( int iHead, VecTraits_T<const CVexMatch> dRun, uint64_t uKey )
	{
		CVexMatch & tHead = m_dData[iHead];
		AddToCount ( tHead, uint64_t ( dRun.GetLength () ) );
		if ( DISTINCT || !m_dAggregates.empty () )
			for ( const CVexMatch & tMatch : dRun )
			{
				for ( const auto & pAggregate : m_dAggregates )
					pAggregate->Update ( tHead, tMatch, false );
				AddDistinct ( tMatch, uKey, false );
			}
		const CVexMatch & tBest = m_pMatchComp->VirtualBest ( tHead, dRun, m_tState );
		if ( &tBest != &tHead )
		{
			m_tCloner.Clone ( tHead, tBest );
			NotePools ( iHead );
		}
	}

	void OpenGroup ( const CVexMatch & tEntry, uint64_t uKey, bool bGrouped, const int64_t * pGroupValue )
	{
		if ( m_iUsed == m_iSize )
			CutWorst ( m_iMaxMatches * 2 );
		const int iHead = GetFreeRow ();
		CVexMatch & tHead = m_dData[iHead];
		m_pSchema->CloneMatch ( tHead, tEntry );
		NotePools ( iHead );
		m_dHeads[m_iHeads++] = iHead;
		m_dNext[iHead] = -1;
		m_dLength[iHead] = 1;
		m_dKeys[iHead] = uKey;
		m_hGroups.Add ( iHead, uKey );
		m_iTotal++;
		if constexpr ( NOTIFY )
			m_iJustPushed = tEntry.m_uDocID;

		if ( bGrouped )
		{
			UngroupGroup ( tHead );
			m_tLastKey = uKey;
		}
		else
		{
			tHead.SetAttr ( m_tGroup.m_tLocGroupby, uKey );
			tHead.SetAttr ( m_tGroup.m_tLocCount, 1 );
			if constexpr ( DISTINCT )
				tHead.SetAttr ( m_tGroup.m_tLocDistinct, 0 );
			if ( pGroupValue )
				SetGroupValue ( tHead, *pGroupValue );
			for ( const auto & pAggregate : m_dAggregates )
				pAggregate->Start ( tHead );
		}
		AddDistinct ( tEntry, uKey, bGrouped );
	}

	void ReplaceHead ( int iHead, const CVexMatch & tEntry, const int64_t * pGroupValue )
	{
		CVexMatch & tHead = m_dData[iHead];
		if ( !m_pMatchComp->VirtualIsLess ( tHead, tEntry, m_tState ) )
			return;
		if constexpr ( NOTIFY )
		{
			m_iJustPushed = tEntry.m_uDocID;
			m_dJustPopped.Add ( tHead.m_uDocID );
		}
		m_tCloner.Clone ( tHead, tEntry );
		NotePools ( iHead );
		if ( pGroupValue )
			SetGroupValue ( tHead, *pGroupValue );
	}

	/// Puts a counted match in its place among the rows of its group.
	bool InsertMatch ( int iHead, const CVexMatch & tEntry, uint64_t uKey, bool bGrouped )
	{
		int iBefore = -1;
		int iAfter = iHead;
		while ( iAfter >= 0 && !m_pMatchComp->VirtualIsLess ( m_dData[iAfter], tEntry, m_tState ) )
		{
			iBefore = iAfter;
			iAfter = m_dNext[iAfter];
		}

		const bool bRoom = m_dLength[iHead] < m_iPerGroup;
		if ( !bRoom && iAfter < 0 )
			return false;
		if ( bRoom && m_iUsed == m_iSize )
		{
			// the group may be gone afterwards, with what it counted
			CutWorst ( m_iMaxMatches * 2 );
			if ( const int * pHead = m_hGroups.Find ( uKey ) )
				InsertMatch ( *pHead, tEntry, uKey, bGrouped );
			else
				OpenGroup ( tEntry, uKey, bGrouped, nullptr );
			return false;
		}

		int iRow;
		if ( bRoom )
		{
			iRow = GetFreeRow ();
			m_dLength[iHead]++;
			m_iTotal += !bGrouped;
		}
		else
		{
			// the last row gives way
			int iNewLast = iHead;
			for ( iRow = m_dNext[iHead]; m_dNext[iRow] >= 0; iRow = m_dNext[iRow] )
				iNewLast = iRow;
			m_dNext[iNewLast] = -1;
			if ( iAfter == iRow )
				iAfter = -1;
			if constexpr ( NOTIFY )
				m_dJustPopped.Add ( m_dData[iRow].m_uDocID );
		}
		if constexpr ( NOTIFY )
			m_iJustPushed = tEntry.m_uDocID;

		if ( iAfter == iHead )
		{
			CVexMatch & tHead = m_dData[iHead];
			m_dData[iRow].Swap ( tHead );
			m_pSchema->CloneMatch ( tHead, tEntry );
			m_tCloner.TakeGroupColumns ( tHead, m_dData[iRow] );
			if ( m_bComputesFromPools )
				m_dPools[iRow] = m_dPools[iHead];
			NotePools ( iHead );
			iBefore = iHead;
			iAfter = m_dNext[iHead];
		}
		else
		{
			m_pSchema->CloneMatch ( m_dData[iRow], tEntry );
			NotePools ( iRow );
		}
		m_dNext[iBefore] = iRow;
		m_dNext[iRow] = iAfter;
		return bRoom && bGrouped;
	}

	void FreeChain ( int iRow )
	{
		for ( ; iRow >= 0; iRow = m_dNext[iRow] )
		{
			if constexpr ( NOTIFY )
				m_dJustPopped.Add ( m_dData[iRow].m_uDocID );
			m_pSchema->FreeDataPtrs ( m_dData[iRow] );
			m_dFree[m_iSize - m_iUsed--] = iRow;
		}
	}

	/// Keeps the best groups with iRows rows in all. The last of them may lose its worst rows.
	void CutWorst ( int iRows )
	{
		const bool bFinalize = m_bSortByFinal && !m_bFinal;
		if ( m_bSortByDistinct )
			CountDistinct ();
		if ( bFinalize )
			for ( int iHead : Heads () )
				FinalizeHead ( iHead );
		m_fnSortGroups ( Heads (), m_dData.Begin (), m_tGroupState );
		if ( bFinalize )
			for ( int iHead : Heads () )
				UngroupGroup ( m_dData[iHead] );

		int iKeptHeads = 0;
		for ( int iHead : Heads () )
		{
			if ( !iRows )
			{
				FreeChain ( iHead );
				continue;
			}
			iKeptHeads++;
			if ( m_dLength[iHead] > iRows )
			{
				int iLast = iHead;
				for ( int i = 1; i < iRows; i++ )
					iLast = m_dNext[iLast];
				FreeChain ( std::exchange ( m_dNext[iLast], -1 ) );
				m_dLength[iHead] = iRows;
			}
			iRows -= m_dLength[iHead];
		}
		m_iHeads = iKeptHeads;

		m_hGroups.Reset ();
		for ( int iHead : Heads () )
			m_hGroups.Add ( iHead, m_dKeys[iHead] );
		if constexpr ( DISTINCT )
			m_tDistinct.Compact ( [this] ( int64_t iKey ) { return m_hGroups.Find ( uint64_t ( iKey ) ) != nullptr; } );
	}

	void CountDistinct ()
	{
		for ( int iHead : Heads () )
			m_dData[iHead].SetAttr ( m_tGroup.m_tLocDistinct, 0 );
		m_tDistinct.ForEach (
			[this] ( int64_t iKey, int iCount )
			{
				CVexMatch & tHead = m_dData[*m_hGroups.Find ( uint64_t ( iKey ) )];
				tHead.SetAttr (
					m_tGroup.m_tLocDistinct, tHead.GetAttr ( m_tGroup.m_tLocDistinct ) + uint64_t ( iCount ) );
			} );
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
		for ( int iHead : Heads () )
		{
			FinalizeHead ( iHead );
			for ( int iRow = m_dNext[iHead]; iRow >= 0; iRow = m_dNext[iRow] )
			{
				m_tCloner.Combine ( m_dData[iRow], m_dData[iHead] );
				ComputeRow ( iRow );
			}
		}
		m_bFinal = true;
	}
	void SetRunningForm ()
	{
		for ( int iHead : Heads () )
			UngroupGroup ( m_dData[iHead] );
		m_bFinal = false;
	}
};
