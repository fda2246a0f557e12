// Small entries stand for the matches that a sorter keeps: these are sorted, and the rows stay where they are. Two
// entries are compared without a look at any row, unless both ranks are equal.

#pragma once

#include "sort/match_order.h"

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
	/// For sorts that put the best first.
	bool IsLess ( const RankedRow_t & a, const RankedRow_t & b ) const { return IsWorse ( b, a ); }

private:
	const CVexMatch * m_pRows;
	const CVexMatchComparatorState & m_tState;
};
