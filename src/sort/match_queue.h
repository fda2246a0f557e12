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

	/// To so many, or else four times as many. Whoever has the address of a row must look it up again.
	void GrowRows ( int64_t iRows = 0 );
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
	const CVexMatch * const * GetWorst () override
	{
		Settle ();
		m_bWatched = true;
		return &m_pWorst;
	}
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
		Settle ();
		if ( !bInResultOrder )
			for ( int i = 0; i < m_iUsed; i++ )
				tProcessor.Process ( &m_dData[i] );
		else
			for ( const RankedRow_t & tRow : SortRows () )
				tProcessor.Process ( &m_dData[tRow.m_iRow] );
	}

	int Flatten ( CVexMatch * pTo, int iTag ) override
	{
		Settle ();
		for ( const RankedRow_t & tRow : SortRows () )
		{
			m_pSchema->FreeDataPtrs ( *pTo );
			pTo->Swap ( m_dData[tRow.m_iRow] );
			if ( iTag >= 0 )
				pTo->m_iTag = iTag;
			pTo++;
		}
		m_tKept.Clear ();
		m_bHeaped = true;
		m_iWorstRank = m_iWorstTie = NO_RANK;
		m_iTotal = 0;
		return std::exchange ( m_iUsed, 0 );
	}

protected:
	void FreeUnkeptRows () override
	{
		Settle ();
		CVexMatchQueueTraits::FreeUnkeptRows ();
	}

private:
	static constexpr int BATCH = 512;
	static constexpr int64_t NO_RANK = INT64_MIN;

	WorstRow_T<COMP> m_tKept;
	bool m_bHeaped = true; ///< m_tKept has all that is kept
	/// Somebody reads the worst match between batches.
	bool m_bWatched = false;
	// While matches gather: first the rows of those that may be among the best, then free ones.
	vex::Vector_T<RankedRow_t> m_dRows;
	int m_iGathered = 0; ///< 0 when none gather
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
		if ( IsKept ( tEntry, iRank, iTie ) )
			Insert ( tEntry, iRank, iTie );
	}
	/// For ranks that are not below the worst.
	[[gnu::always_inline]] bool IsKept ( const CVexMatch & tEntry, int64_t iRank, int64_t iTie ) const
	{
		return iRank > m_iWorstRank || iTie > m_iWorstTie ||
			   ( iTie == m_iWorstTie && ( m_iUsed < m_iSize || !COMP::IsLess ( tEntry, *m_pWorst, m_tState ) ) );
	}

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
		// by weight nearly all come in any order, and rankers ask for the worst one
		const bool bGathers = m_iGathered || ( !std::is_same_v<COMP, MatchRelevanceLt_fn> && m_iUsed == m_iSize &&
												 iBetter > std::max ( iMatches / 2, BATCH / 4 ) );
		const int64_t iLeast =
			iBetter > m_iSize * ( bGathers ? 4 : 2 ) ? ReachedByEnough ( dRanks, iMatches ) : NO_RANK;
		if ( bGathers )
		{
			Gather ( dMatches, dRanks, iLeast );
			if ( m_bWatched )
				Settle ();
			return;
		}
		for ( int i = 0; i < iMatches; i++ )
			if ( dRanks[i] >= iLeast )
				Offer ( dMatches[i], dRanks[i] );
	}

	/// A rank that as many matches have or exceed as the queue keeps: the least of the best ones of so many groups.
	/// Others of the batch need not get in.
	int64_t ReachedByEnough ( const int64_t * pRanks, int iRanks ) const
	{
		int64_t dBest[BATCH / 2] = {};
		std::copy_n ( pRanks, m_iSize, dBest );
		for ( int iGroups = m_iSize; iGroups < iRanks; iGroups += m_iSize )
			for ( int i = 0; i < std::min ( m_iSize, iRanks - iGroups ); i++ )
				dBest[i] = std::max ( dBest[i], pRanks[iGroups + i] );
		return *std::min_element ( dBest, dBest + m_iSize );
	}

	/// For matches that are mostly better than the worst, as where dates follow the ids and the newest are wanted. Each
	/// would take its turn in the heap, only to be displaced soon. So as many as are kept gather beside these, and the
	/// worse half goes at once. Until then a worst one of before decides who gets in.
	[[gnu::noinline]] void Gather ( VecTraits_T<CVexMatch> dMatches, const int64_t * pRanks, int64_t iLeast )
	{
		if ( !m_iGathered )
		{
			const int iRows = m_iSize + std::max ( m_iSize, BATCH );
			const int64_t iWorst = m_pWorst - m_dData.Begin ();
			GrowRows ( iRows );
			m_pWorst = &m_dData[iWorst];
			m_dRows.Resize ( iRows );
			for ( int i = 0; i < iRows; i++ )
				m_dRows[i] = i < m_iSize ? Order ().Rank ( i ) : RankedRow_t{ 0, 0, i };
			m_iGathered = m_iSize;
			m_bHeaped = false;
		}
		for ( const CVexMatch & tMatch : dMatches )
		{
			const int64_t iRank = *pRanks++;
			if ( iRank < std::max ( iLeast, m_iWorstRank ) )
				continue;
			const int64_t iTie = COMP::TieRank ( tMatch, m_tState );
			if ( !IsKept ( tMatch, iRank, iTie ) )
				continue;
			RankedRow_t & tRow = m_dRows[m_iGathered++];
			tRow = { iRank, iTie, tRow.m_iRow };
			m_pSchema->CloneMatch ( m_dData[tRow.m_iRow], tMatch );
			if ( m_iGathered == m_dRows.GetLength () )
				DropWorst ();
		}
	}
	void DropWorst ()
	{
		const auto tOrder = Order ();
		const auto fnBetter = [&] ( const RankedRow_t & a, const RankedRow_t & b ) { return tOrder.IsWorse ( b, a ); };
		const auto pWorst = m_dRows.begin () + m_iSize - 1;
		std::nth_element ( m_dRows.begin (), pWorst, m_dRows.begin () + m_iGathered, fnBetter );
		m_iGathered = m_iSize;
		SetWorst ( *pWorst );
	}
	/// Brings the kept matches back to the first rows.
	void Settle ()
	{
		if ( !m_iGathered )
			return;
		DropWorst ();
		m_iGathered = 0;
		const auto pKeptEnd = m_dRows.begin () + m_iSize;
		auto pFree = pKeptEnd;
		for ( auto pRow = m_dRows.begin (); pRow < pKeptEnd; pRow++ )
			if ( pRow->m_iRow >= m_iSize )
			{
				while ( pFree->m_iRow >= m_iSize )
					pFree++;
				m_dData[pRow->m_iRow].Swap ( m_dData[pFree->m_iRow] );
				std::swap ( pRow->m_iRow, pFree->m_iRow );
			}
		SetWorst ( pKeptEnd[-1] );
	}
	void MakeHeap ()
	{
		m_tKept.Clear ();
		for ( int i = 0; i < m_iUsed; i++ )
			m_tKept.Add ( Order ().Rank ( i ), Order () );
		m_bHeaped = true;
	}
	void SetWorst ( const RankedRow_t & tWorst )
	{
		m_pWorst = &m_dData[tWorst.m_iRow];
		m_iWorstRank = tWorst.m_iRank;
		m_iWorstTie = tWorst.m_iTie;
	}

	[[gnu::noinline]] void Insert ( const CVexMatch & tEntry, int64_t iRank, int64_t iTie )
	{
		if ( !m_bHeaped ) [[unlikely]]
		{
			Settle ();
			MakeHeap ();
			if ( iRank < m_iWorstRank || !IsKept ( tEntry, iRank, iTie ) )
				return;
		}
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
