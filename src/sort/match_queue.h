// Keeps the best matches. They gather until there are at least twice as many as wanted, then the worst go at once, and
// the worst that stays refuses most of what comes.

#pragma once

#include "sort/ranked_rows.h"

#include <utility>
#include <vector>

/// What all sorters over an array of matches share. Matches change place by Swap().
class CVexMatchQueueTraits : public IVexMatchSorter
{
public:
	/// Room for more than a few thousand matches comes with GrowRows().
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

	/// To four times as many, or iMost. Whoever has the address of a row must look it up again.
	void GrowRows ( int64_t iMost );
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
	int GetLength () const override { return std::min ( m_iUsed, m_iSize ); }
	bool PushGrouped ( const CVexMatch &, bool ) override { return false; }
	bool BeginsWithRow () const override
	{
		return COMP::BeginsWithRow ( m_tState ) &&
			   std::ranges::none_of ( m_tState.m_tLocator, &CVexAttrLocator::m_bDynamic );
	}
	bool IsBehind ( const CVexMatch & a, const CVexMatch & b ) const override
	{
		return COMP::IsLess ( a, b, m_tState );
	}
	const CVexMatch * const * GetWorst () override
	{
		if ( !std::exchange ( m_bHeap, true ) )
		{
			DropWorst ();
			std::make_heap ( m_dRows.begin (), m_dRows.begin () + m_iUsed, Better () );
		}
		m_pWorst = &m_dData[m_iUsed ? m_dRows[0].m_iRow : 0];
		return &m_pWorst;
	}
	// Whoever asks for the worst passes over documents by it, so it has to be a recent one.
	int GetLeastWeight ( uint64_t uDocid ) override
	{
		if ( NOTIFY || !COMP::BeginsWithWeight ( m_tState ) || m_iUsed < m_iSize )
			return INT_MIN;
		DropWorst ( m_iSize / 8 );
		const CVexMatch & tWorst = m_dData[m_tWorst.m_iRow];
		const bool bIdDecides = COMP::IsWeightThenId ( m_tState ) && tWorst.m_uDocID <= uDocid;
		return tWorst.m_iWeight + int ( bIdDecides && tWorst.m_iWeight < INT_MAX );
	}
	bool RefusesBetween ( const CVexMatch & tLeast, const CVexMatch & tGreatest ) override
	{
		DropWorst ( m_iSize / 8 );
		const int64_t iBest = std::max ( COMP::Rank ( tLeast, m_tState ), COMP::Rank ( tGreatest, m_tState ) );
		return iBest < m_tWorst.m_iRank ||
			   ( iBest == m_tWorst.m_iRank && std::max ( COMP::TieRank ( tLeast, m_tState ),
												  COMP::TieRank ( tGreatest, m_tState ) ) < m_tWorst.m_iTie );
	}

	bool Push ( const CVexMatch & tEntry ) override
	{
		m_iTotal++;
		if constexpr ( NOTIFY )
		{
			m_iJustPushed = 0;
			m_dJustPopped.Resize ( 0 );
		}
		// refuses most of them; what follows stays out of its way
		const int64_t iRank = COMP::Rank ( tEntry, m_tState );
		if ( iRank >= m_tWorst.m_iRank )
			CompareTies ( tEntry, iRank );
		return true;
	}
	/// The better end comes first, or each match of a batch could displace the one before. That is the last one where
	/// keys grow with the ids.
	void PushAll ( VecTraits_T<CVexMatch> dMatches ) override
	{
		const int64_t iMatches = dMatches.GetLength ();
		const bool bFromEnd = iMatches && COMP::IsLess ( dMatches[0], dMatches[iMatches - 1], m_tState );
		for ( int64_t i = 0; i < iMatches; i++ )
			Push ( dMatches[bFromEnd ? iMatches - 1 - i : i] );
	}

	void Finalize ( IVexMatchProcessor & tProcessor, bool bInResultOrder ) override
	{
		if ( bInResultOrder )
		{
			for ( const RankedRow_t & tRow : SortRows () )
				tProcessor.Process ( &m_dData[tRow.m_iRow] );
			std::reverse ( m_dRows.begin (), m_dRows.begin () + m_iUsed ); // a heap, too
			return;
		}
		// in the order of memory
		DropWorst ();
		std::vector<bool> dKept ( size_t ( m_dRows.GetLength () ) );
		for ( int i = 0; i < m_iUsed; i++ )
			dKept[m_dRows[i].m_iRow] = true;
		for ( size_t i = 0; i < dKept.size (); i++ )
			if ( dKept[i] )
				tProcessor.Process ( &m_dData[i] );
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
		m_tWorst = NONE;
		m_iTotal = 0;
		return std::exchange ( m_iUsed, 0 );
	}

protected:
	void FreeUnkeptRows () override
	{
		DropWorst ();
		for ( int64_t i = m_iUsed; i < m_dRows.GetLength (); i++ )
			FreeRow ( m_dData[m_dRows[i].m_iRow] );
	}

private:
	static constexpr RankedRow_t NONE = { INT64_MIN, INT64_MIN, 0 };

	/// Those of the m_iUsed gathered matches, in any order or as a heap with the worst at its root, then free ones.
	vex::Vector_T<RankedRow_t> m_dRows;
	/// So many gather before the worst go. By weight few do, as rankers leave out what is lighter than the worst, and
	/// small searches have no time for the room. Others take half the time when these are most of them.
	const int m_iMost = std::is_same_v<COMP, MatchRelevanceLt_fn>
							? m_iSize + m_iSize / 8 + 2
							: std::max ( m_iSize * 2, std::min ( m_iSize * 4, 4000 ) );
	/// Refuses what ranks behind it, once there are as many matches as wanted.
	RankedRow_t m_tWorst = NONE;
	/// For who follows the worst match from push to push: no more gather than are wanted.
	bool m_bHeap = NOTIFY;
	const CVexMatch * m_pWorst = m_dData.Begin (); ///< of the heap

	RankedRows_T<COMP> Order () const { return { m_dData.Begin (), m_tState }; }
	auto Better () const
	{
		return [tOrder = Order ()] ( const RankedRow_t & a, const RankedRow_t & b ) { return tOrder.IsWorse ( b, a ); };
	}

	[[gnu::noinline, gnu::flatten]] void CompareTies ( const CVexMatch & tEntry, int64_t iRank )
	{
		const int64_t iTie = COMP::TieRank ( tEntry, m_tState );
		if ( m_iUsed < m_iSize || iRank > m_tWorst.m_iRank || iTie > m_tWorst.m_iTie ||
			 ( iTie == m_tWorst.m_iTie && !COMP::IsLess ( tEntry, m_dData[m_tWorst.m_iRow], m_tState ) ) )
			Insert ( tEntry, iRank, iTie );
	}
	[[gnu::noinline]] void Insert ( const CVexMatch & tEntry, int64_t iRank, int64_t iTie )
	{
		if ( m_bHeap && m_iUsed == m_iSize )
		{
			std::pop_heap ( m_dRows.begin (), m_dRows.begin () + m_iUsed--, Better () );
			if constexpr ( NOTIFY )
				m_dJustPopped.Add ( m_dData[m_dRows[m_iUsed].m_iRow].m_uDocID );
		}
		if ( m_iUsed == m_dRows.GetLength () )
		{
			if ( m_iUsed == m_dData.GetLength () )
				GrowRows ( m_iUsed < m_iSize ? m_iSize : m_iMost ); // often no more come
			m_dRows.Add ( { 0, 0, m_iUsed } );
		}
		RankedRow_t & tRow = m_dRows[m_iUsed++];
		tRow = { iRank, iTie, tRow.m_iRow };
		m_pSchema->CloneMatch ( m_dData[tRow.m_iRow], tEntry );
		if constexpr ( NOTIFY )
			m_iJustPushed = tEntry.m_uDocID;
		if ( m_bHeap )
		{
			std::push_heap ( m_dRows.begin (), m_dRows.begin () + m_iUsed, Better () );
			m_pWorst = &m_dData[m_dRows[0].m_iRow];
			if ( m_iUsed == m_iSize )
				m_tWorst = m_dRows[0];
		}
		else if ( m_iUsed == m_iSize || m_iUsed == m_iMost )
			FindWorst ();
	}
	/// There are at least as many as wanted, and no more behind it.
	void FindWorst ()
	{
		vexSelect ( m_dRows.Begin (), m_iUsed, m_iSize, Order () );
		m_iUsed = m_iSize;
		m_tWorst = *std::max_element ( m_dRows.begin (), m_dRows.begin () + m_iUsed, Better () );
	}
	/// Unless only a few are too many.
	void DropWorst ( int iFew = 0 )
	{
		if ( m_iUsed - m_iSize > iFew )
			FindWorst ();
	}

	/// The best first.
	VecTraits_T<const RankedRow_t> SortRows ()
	{
		DropWorst ();
		vexMergeSort ( m_dRows.Begin (), m_iUsed, Order () ); // texts take long to compare
		return { m_dRows.Begin (), m_iUsed };
	}
};
