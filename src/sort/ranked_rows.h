// Small entries stand for the matches that a sorter keeps: these are sorted, and the rows stay where they are. Two
// entries are compared without a look at any row, unless both ranks are equal.

#pragma once

#include "base/vector.h"
#include "sort/match_order.h"

#include <algorithm>
#include <utility>

struct RankedRow_t
{
	int64_t m_iRank;
	int64_t m_iTie; ///< decides between equal ranks
	int m_iRow;
};

template <typename COMP> class RankedRows_T
{
public:
	/// Both outlive the object.
	RankedRows_T ( const CVexMatch * pRows, const CVexMatchComparatorState & tState )
		: m_pRows ( pRows ), m_tState ( tState )
	{
	}

	RankedRow_t Rank ( int iRow ) const
	{
		return { COMP::Rank ( m_pRows[iRow], m_tState ), COMP::TieRank ( m_pRows[iRow], m_tState ), iRow };
	}
	/// True when a ranks after b.
	[[gnu::always_inline]] bool IsWorse ( const RankedRow_t & a, const RankedRow_t & b ) const
	{
		if ( a.m_iRank != b.m_iRank )
			return a.m_iRank < b.m_iRank;
		if ( a.m_iTie != b.m_iTie )
			return a.m_iTie < b.m_iTie;
		return COMP::IsLess ( m_pRows[a.m_iRow], m_pRows[b.m_iRow], m_tState );
	}
	/// Which of them is worse, without a look at their rows.
	static bool IsToldByRank ( const RankedRow_t & a, const RankedRow_t & b )
	{
		return a.m_iRank != b.m_iRank || a.m_iTie != b.m_iTie;
	}
	/// For sorts that put the best first.
	bool IsLess ( const RankedRow_t & a, const RankedRow_t & b ) const { return IsWorse ( b, a ); }

private:
	const CVexMatch * m_pRows;
	const CVexMatchComparatorState & m_tState;
};

/// Has the worst of its entries at hand. Those that come as the best of all, like the newest documents when these are
/// asked for first, wait in a line beside the heap: they get in and out without being sorted among others.
template <typename COMP> class WorstRow_T
{
public:
	using Order_t = RankedRows_T<COMP>;

	/// The entry's row is filled. Inlined, or the entry would be copied before the processor has stored it, which
	/// waits.
	[[gnu::always_inline]] void Add ( const RankedRow_t & tNew, const Order_t & tOrder )
	{
		if ( !AddToLine ( tNew, tOrder ) )
		{
			m_dHeap.Add ( tNew );
			std::push_heap ( m_dHeap.begin (), m_dHeap.end (), Better_fn{ tOrder } );
		}
		m_bInLine = m_dHeap.GetLength () == 0 ||
					( m_iFirst < m_dLine.GetLength () && tOrder.IsWorse ( m_dLine[m_iFirst], m_dHeap[0] ) );
	}
	const RankedRow_t & Get () const { return m_bInLine ? m_dLine[m_iFirst] : m_dHeap[0]; }
	/// Drops the worst. Get() is wrong until the next Add().
	void Drop ( const Order_t & tOrder )
	{
		if ( m_bInLine )
		{
			m_iFirst++;
			return;
		}
		std::pop_heap ( m_dHeap.begin (), m_dHeap.end (), Better_fn{ tOrder } );
		m_dHeap.Pop ();
	}
	void Clear ()
	{
		m_dHeap.Resize ( 0 );
		m_dLine.Resize ( 0 );
		m_iFirst = 0;
	}

private:
	static constexpr int NEAR = 4; ///< places from the end of the line at which an entry may get in

	struct Better_fn
	{
		const Order_t & m_tOrder;
		bool operator() ( const RankedRow_t & a, const RankedRow_t & b ) const { return m_tOrder.IsWorse ( b, a ); }
	};

	vex::Vector_T<RankedRow_t> m_dHeap; ///< the worst is its root
	vex::Vector_T<RankedRow_t> m_dLine; ///< the worst first; those before m_iFirst are gone
	int64_t m_iFirst = 0;
	bool m_bInLine = false; ///< the worst of all is

	[[gnu::always_inline]] bool AddToLine ( const RankedRow_t & tNew, const Order_t & tOrder )
	{
		if ( m_dLine.GetLength () == m_dLine.GetLimit () && m_iFirst > m_dLine.GetLimit () / 2 )
		{
			std::copy ( m_dLine.begin () + m_iFirst, m_dLine.end (), m_dLine.begin () );
			m_dLine.Resize ( m_dLine.GetLength () - std::exchange ( m_iFirst, 0 ) );
		}
		const int64_t iEnd = m_dLine.GetLength ();
		int64_t iPlace = iEnd;
		while ( iPlace > m_iFirst && tOrder.IsWorse ( tNew, m_dLine[iPlace - 1] ) )
			if ( iEnd - --iPlace > NEAR || !tOrder.IsToldByRank ( tNew, m_dLine[iPlace] ) )
				return false;
		m_dLine.Add ();
		for ( int64_t i = iEnd; i > iPlace; i-- )
			m_dLine[i] = m_dLine[i - 1];
		m_dLine[iPlace] = tNew;
		return true;
	}
};
