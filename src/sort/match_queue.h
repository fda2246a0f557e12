// Keeps the best matches in a heap with the worst at its root, so that most matches are refused after one comparison.

#pragma once

#include "sort/ranked_rows.h"

#include <utility>

/// What all sorters over an array of matches share. Matches change place by Swap().
class CVexMatchQueueTraits : public IVexMatchSorter
{
public:
	/// The room for iSize matches comes as GrowRows() asks for it.
	CVexMatchQueueTraits ( int iSize, bool bUsesAttrs );
	~CVexMatchQueueTraits () override;
	CVexMatchQueueTraits ( const CVexMatchQueueTraits & ) = delete;
	CVexMatchQueueTraits & operator= ( const CVexMatchQueueTraits & ) = delete;

	bool UsesAttrs () const override { return m_bUsesAttrs; }
	bool CanMulti () const override { return !m_tState.UsesStringKeys (); }
	int GetLength () const override { return m_iUsed; }
	int GetDataLength () const override { return m_iMatchCapacity; }
	void SetSchema ( IVexSchema * pSchema, bool bRemapCmp ) override;

protected:
	CVexFixedVector<CVexMatch> m_dData;
	int m_iUsed = 0;
	int m_iSize; ///< matches to keep

	/// Four times as many. Whoever has the address of a row must look it up again.
	void GrowRows ();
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
	const CVexMatch * const * GetWorst () const override { return &m_pWorst; }
	bool PushGrouped ( const CVexMatch &, bool ) override { return false; }
	bool ReadsWeights () const override { return NOTIFY || COMP::ReadsWeights ( m_tState ); }
	int GetLeastWeight ( uint64_t uDocid ) const override
	{
		if ( NOTIFY || !std::is_same_v<COMP, MatchRelevanceLt_fn> || m_iUsed < m_iSize )
			return INT_MIN;
		// the smaller id wins between equals
		return m_pWorst->m_iWeight + int ( m_pWorst->m_uDocID <= uDocid && m_pWorst->m_iWeight < INT_MAX );
	}
	bool IsBehind ( const CVexMatch & a, const CVexMatch & b ) const override
	{
		return COMP::IsLess ( a, b, m_tState );
	}
	bool RefusesBetween ( const CVexMatch & tLeast, const CVexMatch & tGreatest ) const override
	{
		const int64_t iBest = std::max ( COMP::Rank ( tLeast, m_tState ), COMP::Rank ( tGreatest, m_tState ) );
		return iBest < m_iWorstRank ||
			   ( iBest == m_iWorstRank && std::max ( COMP::TieRank ( tLeast, m_tState ),
											  COMP::TieRank ( tGreatest, m_tState ) ) < m_iWorstTie );
	}

	bool Push ( const CVexMatch & tEntry ) override
	{
		m_iTotal++;
		if constexpr ( NOTIFY )
		{
			m_iJustPushed = 0;
			m_dJustPopped.Resize ( 0 );
		}
		Offer ( tEntry, COMP::Rank ( tEntry, m_tState ) );
		return true;
	}

	void PushAll ( VecTraits_T<CVexMatch> dMatches ) override
	{
		m_iTotal += dMatches.GetLength ();
		for ( int64_t iFrom = 0; iFrom < dMatches.GetLength (); iFrom += BATCH )
			PushBatch ( { &dMatches[iFrom], std::min<int64_t> ( dMatches.GetLength () - iFrom, BATCH ) } );
	}

	void Finalize ( IVexMatchProcessor & tProcessor, bool bInResultOrder ) override
	{
		if ( !bInResultOrder )
			for ( int i = 0; i < m_iUsed; i++ )
				tProcessor.Process ( &m_dData[i] );
		else
			for ( const RankedRow_t & tRow : SortRows () )
				tProcessor.Process ( &m_dData[tRow.m_iRow] );
	}

	int Flatten ( CVexMatch * pTo, int iTag ) override
	{
		for ( const RankedRow_t & tRow : SortRows () )
		{
			m_pSchema->FreeDataPtrs ( *pTo );
			pTo->Swap ( m_dData[tRow.m_iRow] );
			if ( iTag >= 0 )
				pTo->m_iTag = iTag;
			pTo++;
		}
		m_tKept.Clear ();
		m_iWorstRank = m_iWorstTie = NO_RANK;
		m_iTotal = 0;
		return std::exchange ( m_iUsed, 0 );
	}

private:
	static constexpr int BATCH = 512;
	static constexpr int64_t NO_RANK = INT64_MIN;

	WorstRow_T<COMP> m_tKept;
	const CVexMatch * m_pWorst = m_dData.Begin ();
	// a full queue refuses matches with a lower rank than its worst, and those with the same one and a lower tie rank
	int64_t m_iWorstRank = NO_RANK;
	int64_t m_iWorstTie = NO_RANK;

	RankedRows_T<COMP> Order () const { return { m_dData.Begin (), m_tState }; }

	// Most matches are refused by the first comparison. What follows stays out of its way: apart, but with the
	// comparison of texts inlined, which have no rank and are all compared.
	[[gnu::always_inline]] void Offer ( const CVexMatch & tEntry, int64_t iRank )
	{
		if ( iRank >= m_iWorstRank )
			CompareTies ( tEntry, iRank );
	}
	[[gnu::noinline, gnu::flatten]] void CompareTies ( const CVexMatch & tEntry, int64_t iRank )
	{
		const int64_t iTie = COMP::TieRank ( tEntry, m_tState );
		if ( iRank > m_iWorstRank || iTie > m_iWorstTie ||
			 ( iTie == m_iWorstTie && ( m_iUsed < m_iSize || !COMP::IsLess ( tEntry, *m_pWorst, m_tState ) ) ) )
			Insert ( tEntry, iRank, iTie );
	}

	/// The queue ends up with the same matches, whatever the order of pushes. So where most matches are better than the
	/// worst, as with keys that grow with the ids, those that others of the batch will displace never get in.
	void PushBatch ( VecTraits_T<CVexMatch> dMatches )
	{
		const int iMatches = int ( dMatches.GetLength () );
		int64_t dRanks[BATCH];
		int iBetter = 0;
		int64_t iBest = NO_RANK;
		for ( int i = 0; i < iMatches; i++ )
		{
			dRanks[i] = COMP::Rank ( dMatches[i], m_tState );
			iBetter += dRanks[i] > m_iWorstRank;
			iBest = std::max ( iBest, dRanks[i] );
		}
		if ( iBest < m_iWorstRank )
			return;
		const int64_t iLeast = iBetter > m_iSize * 2 ? ReachedByEnough ( dRanks, iMatches ) : NO_RANK;
		for ( int i = 0; i < iMatches; i++ )
			if ( dRanks[i] >= iLeast )
				Offer ( dMatches[i], dRanks[i] );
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

	[[gnu::noinline]] void Insert ( const CVexMatch & tEntry, int64_t iRank, int64_t iTie )
	{
		int iRow = m_iUsed;
		if ( m_iUsed == m_iSize )
		{
			iRow = m_tKept.Get ().m_iRow;
			if constexpr ( NOTIFY )
				m_dJustPopped.Add ( m_pWorst->m_uDocID );
			m_tKept.Drop ( Order () );
		}
		else if ( m_iUsed++ == m_dData.GetLength () )
			GrowRows ();
		m_pSchema->CloneMatch ( m_dData[iRow], tEntry );
		if constexpr ( NOTIFY )
			m_iJustPushed = tEntry.m_uDocID;
		m_tKept.Add ( { iRank, iTie, iRow }, Order () );
		const RankedRow_t & tWorst = m_tKept.Get ();
		m_pWorst = &m_dData[tWorst.m_iRow];
		if ( m_iUsed == m_iSize )
		{
			m_iWorstRank = tWorst.m_iRank;
			m_iWorstTie = tWorst.m_iTie;
		}
	}

	/// The best first.
	CVexFixedVector<RankedRow_t> SortRows () const
	{
		const RankedRows_T<COMP> tOrder = Order ();
		CVexFixedVector<RankedRow_t> dRows ( m_iUsed );
		for ( int i = 0; i < m_iUsed; i++ )
			dRows[i] = tOrder.Rank ( i );
		vexMergeSort ( dRows.Begin (), m_iUsed, tOrder ); // texts take long to compare
		return dRows;
	}
};
