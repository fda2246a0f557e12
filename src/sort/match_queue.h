// Keeps the best matches in a heap with the worst at its root, so that most matches are refused after one comparison.

#pragma once

#include "base/vector.h"
#include "sort/match_order.h"

/// What all sorters over a fixed array of matches share. Slots are made once; matches change place by Swap().
class CVexMatchQueueTraits : public IVexMatchSorter
{
public:
	CVexMatchQueueTraits ( int iSize, bool bUsesAttrs );
	~CVexMatchQueueTraits () override;
	CVexMatchQueueTraits ( const CVexMatchQueueTraits & ) = delete;
	CVexMatchQueueTraits & operator= ( const CVexMatchQueueTraits & ) = delete;

	bool UsesAttrs () const override { return m_bUsesAttrs; }
	bool CanMulti () const override { return !m_tState.UsesStringKeys (); }
	int GetLength () const override { return m_iUsed; }
	int GetDataLength () const override { return int ( m_dData.GetLength () ); }
	void SetState ( const CVexMatchComparatorState & tState ) override;
	void SetSchema ( IVexSchema * pSchema, bool bRemapCmp ) override;

protected:
	static constexpr int64_t NO_RANK = INT64_MIN;

	CVexFixedVector<CVexMatch> m_dData;
	int m_iUsed = 0;
	int m_iSize;					///< matches to keep
	int64_t m_iWorstRank = NO_RANK; ///< matches with a lower rank are refused,
	int64_t m_iWorstTie = NO_RANK;	///< and those with the same one and a lower rank behind it

	void ForgetWorst () { m_iWorstRank = m_iWorstTie = NO_RANK; }
	/// Only kept matches follow a change of schema; the rows of other slots are of the old layout and go.
	virtual void FreeUnkeptRows ();
	/// Frees the row of a slot with all that it owns.
	void FreeRow ( CVexMatch & tMatch ) const;

private:
	const bool m_bUsesAttrs;
};

/// With NOTIFY the sorter reports which document the last push kept and which it dropped.
template <typename COMP, bool NOTIFY> class CVexMatchQueue final : public CVexMatchQueueTraits
{
public:
	CVexMatchQueue ( int iSize, bool bUsesAttrs ) : CVexMatchQueueTraits ( iSize, bUsesAttrs )
	{
		if constexpr ( NOTIFY )
			m_dJustPopped.Reserve ( 1 );
	}

	bool IsGroupby () const override { return false; }
	const CVexMatch * GetWorst () const override { return m_dData.Begin (); }
	bool PushGrouped ( const CVexMatch &, bool ) override { return false; }
	int GetLeastWeight ( uint64_t uDocid ) const override
	{
		if ( NOTIFY || !std::is_same_v<COMP, MatchRelevanceLt_fn> || m_iWorstRank == NO_RANK )
			return INT_MIN;
		// the smaller id wins between equals
		const CVexMatch & tWorst = m_dData[0];
		return tWorst.m_iWeight + int ( tWorst.m_uDocID <= uDocid && tWorst.m_iWeight < INT_MAX );
	}

	bool Push ( const CVexMatch & tEntry ) override
	{
		m_iTotal++;
		if constexpr ( NOTIFY )
		{
			m_iJustPushed = 0;
			m_dJustPopped.Resize ( 0 );
		}

		return IsRefused ( tEntry, COMP::Rank ( tEntry, m_tState ) ) || Insert ( tEntry );
	}

	void PushAll ( VecTraits_T<CVexMatch> dMatches ) override
	{
		m_iTotal += dMatches.GetLength ();
		for ( int64_t iFrom = 0; iFrom < dMatches.GetLength (); iFrom += BATCH )
			PushBatch ( { &dMatches[iFrom], std::min<int64_t> ( dMatches.GetLength () - iFrom, BATCH ) } );
	}

	/// Removes the worst match.
	void Pop ()
	{
		ForgetWorst ();
		m_iUsed--;
		if ( m_iUsed )
		{
			m_dData[0].Swap ( m_dData[m_iUsed] );
			m_pSchema->FreeDataPtrs ( m_dData[m_iUsed] );
		}
		if constexpr ( NOTIFY )
		{
			m_dJustPopped.Resize ( 1 );
			m_dJustPopped[0] = m_dData[m_iUsed].m_uDocID;
		}
		SiftDown ();
	}

	void Finalize ( IVexMatchProcessor & tProcessor, bool bInResultOrder ) override
	{
		if ( !bInResultOrder )
		{
			for ( int i = 0; i < m_iUsed; i++ )
				tProcessor.Process ( &m_dData[i] );
			return;
		}
		CVexFixedVector<int> dOrder ( m_iUsed );
		for ( int i = 0; i < m_iUsed; i++ )
			dOrder[i] = i;
		dOrder.Sort ( CompareIndex_fn{ m_dData.Begin (), m_tState } );
		for ( int i : dOrder )
			tProcessor.Process ( &m_dData[i] );
	}

	int Flatten ( CVexMatch * pTo, int iTag ) override
	{
		const int iCount = m_iUsed;
		for ( CVexMatch * pOut = pTo + iCount; m_iUsed; )
		{
			pOut--;
			m_pSchema->FreeDataPtrs ( *pOut );
			pOut->Swap ( m_dData[0] );
			if ( iTag >= 0 )
				pOut->m_iTag = iTag;
			Pop ();
		}
		m_iTotal = 0;
		return iCount;
	}

private:
	static constexpr int BATCH = 512;

	bool IsRefused ( const CVexMatch & tEntry, int64_t iRank ) const
	{
		return iRank < m_iWorstRank || ( iRank == m_iWorstRank && COMP::TieRank ( tEntry, m_tState ) < m_iWorstTie );
	}

	/// The queue ends up with the same matches, whatever the order of pushes. So where most matches are better than the
	/// worst, as with keys that grow with the ids, those that others of the batch will displace never get in.
	void PushBatch ( VecTraits_T<CVexMatch> dMatches )
	{
		const int iMatches = int ( dMatches.GetLength () );
		int64_t dRanks[BATCH];
		int iBetter = 0;
		for ( int i = 0; i < iMatches; i++ )
		{
			dRanks[i] = COMP::Rank ( dMatches[i], m_tState );
			iBetter += dRanks[i] > m_iWorstRank;
		}
		const int64_t iLeast =
			iBetter > m_iSize * 2 ? std::max ( m_iWorstRank, ReachedByEnough ( dRanks, iMatches ) ) : m_iWorstRank;
		for ( int i = 0; i < iMatches; i++ )
			if ( dRanks[i] >= iLeast && !IsRefused ( dMatches[i], dRanks[i] ) )
				Insert ( dMatches[i] );
	}

	/// A rank that as many matches have or exceed as the queue keeps: the least of the best ones of so many groups.
	int64_t ReachedByEnough ( const int64_t * pRanks, int iRanks ) const
	{
		int64_t dBest[BATCH / 2] = {};
		std::copy_n ( pRanks, m_iSize, dBest );
		for ( int iGroups = m_iSize; iGroups < iRanks; iGroups += m_iSize )
			for ( int i = 0; i < std::min ( m_iSize, iRanks - iGroups ); i++ )
				dBest[i] = std::max ( dBest[i], pRanks[iGroups + i] );
		return *std::min_element ( dBest, dBest + m_iSize );
	}

	/// Apart from Push(), which refuses most matches and stays short.
	[[gnu::noinline]] bool Insert ( const CVexMatch & tEntry )
	{
		if ( m_iUsed == m_iSize )
		{
			CVexMatch & tRoot = m_dData[0];
			if ( COMP::IsLess ( tEntry, tRoot, m_tState ) )
				return true;
			if constexpr ( NOTIFY )
				m_dJustPopped.Add ( tRoot.m_uDocID );
			m_pSchema->CloneMatch ( tRoot, tEntry );
			SiftDown ();
		}
		else
		{
			m_pSchema->CloneMatch ( m_dData[m_iUsed], tEntry );
			SiftUp ( m_iUsed++ );
		}
		if constexpr ( NOTIFY )
			m_iJustPushed = tEntry.m_uDocID;
		if ( m_iUsed == m_iSize )
		{
			m_iWorstRank = COMP::Rank ( m_dData[0], m_tState );
			m_iWorstTie = COMP::TieRank ( m_dData[0], m_tState );
		}
		return true;
	}

	/// Puts the best match first.
	struct CompareIndex_fn
	{
		const CVexMatch * m_pMatches;
		const CVexMatchComparatorState & m_tState;
		bool IsLess ( int a, int b ) const { return COMP::IsLess ( m_pMatches[b], m_pMatches[a], m_tState ); }
	};

	void SiftUp ( int iEntry )
	{
		while ( iEntry )
		{
			const int iParent = ( iEntry - 1 ) / 2;
			if ( !COMP::IsLess ( m_dData[iEntry], m_dData[iParent], m_tState ) )
				break;
			m_dData[iEntry].Swap ( m_dData[iParent] );
			iEntry = iParent;
		}
	}
	void SiftDown ()
	{
		for ( int iEntry = 0, iChild = 1; iChild < m_iUsed; iChild = iEntry * 2 + 1 )
		{
			if ( iChild + 1 < m_iUsed && COMP::IsLess ( m_dData[iChild + 1], m_dData[iChild], m_tState ) )
				iChild++;
			if ( !COMP::IsLess ( m_dData[iChild], m_dData[iEntry], m_tState ) )
				break;
			m_dData[iChild].Swap ( m_dData[iEntry] );
			iEntry = iChild;
		}
	}
};
