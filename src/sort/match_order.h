// The orders of matches. Queues and group sorters are templates over these classes and call IsLess() directly: true
// when match a ranks after match b. The smaller document id wins between equals, and a value that is no number ranks
// after every number, whatever the direction.

#pragma once

#include "index/match_sorter.h"

enum EVexSortFunc : int
{
	FUNC_REL_DESC = 0,
	FUNC_ATTR_DESC = 1,
	FUNC_ATTR_ASC = 2,
	FUNC_TIMESEGS = 3,
	FUNC_GENERIC2 = 4,
	FUNC_GENERIC3 = 5,
	FUNC_GENERIC4 = 6,
	FUNC_GENERIC5 = 7,
	FUNC_EXPR = 8
};

template <typename COMP> class MatchComparator_T : public IVexMatchComparator
{
public:
	static bool BeginsWithRow ( const CVexMatchComparatorState & tState )
	{
		return tState.m_eKeypart[0] != VEX_KEYPART_WEIGHT;
	}
	/// The greatest weight comes first, whatever else a match has.
	static bool BeginsWithWeight ( const CVexMatchComparatorState & ) { return false; }
	/// Then, between equals, the smallest id.
	static bool IsWeightThenId ( const CVexMatchComparatorState & ) { return false; }
	bool VirtualIsLess ( const CVexMatch & a, const CVexMatch & b, const CVexMatchComparatorState & tState ) const final
	{
		return COMP::IsLess ( a, b, tState );
	}
	const CVexMatch & VirtualBest ( const CVexMatch & tFirst, VecTraits_T<const CVexMatch> dOthers,
		const CVexMatchComparatorState & tState ) const final
	{
		const CVexMatch * pBest = &tFirst;
		int64_t iBestRank = COMP::Rank ( tFirst, tState );
		int64_t iBestTie = COMP::TieRank ( tFirst, tState );
		for ( const CVexMatch & tMatch : dOthers )
		{
			const int64_t iRank = COMP::Rank ( tMatch, tState );
			if ( iRank < iBestRank )
				continue;
			const int64_t iTie = COMP::TieRank ( tMatch, tState );
			if ( iRank == iBestRank &&
				 ( iTie < iBestTie || ( iTie == iBestTie && !COMP::IsLess ( *pBest, tMatch, tState ) ) ) )
				continue;
			pBest = &tMatch;
			iBestRank = iRank;
			iBestTie = iTie;
		}
		return *pBest;
	}
};

/// Negative when a ranks after b, positive when it ranks before, 0 when the key does not tell.
[[gnu::always_inline]] inline int CompareFloatKeys ( float a, float b, bool bDesc )
{
	if ( a == b )
		return 0;
	const bool bNanA = a != a;
	const bool bNanB = b != b;
	if ( bNanA || bNanB )
		return int ( bNanB ) - int ( bNanA );
	return ( a > b ) == bDesc ? 1 : -1;
}

/// Inlined by order: at its size the compiler would call it, which takes longer than the comparison.
[[gnu::always_inline]] inline int CompareKeys (
	const CVexMatch & a, const CVexMatch & b, const CVexMatchComparatorState & tState, int iKey, bool bDesc )
{
	switch ( tState.m_eKeypart[iKey] )
	{
	case VEX_KEYPART_ID: return a.m_uDocID == b.m_uDocID ? 0 : ( a.m_uDocID > b.m_uDocID ) == bDesc ? 1 : -1;
	case VEX_KEYPART_WEIGHT: return a.m_iWeight == b.m_iWeight ? 0 : ( a.m_iWeight > b.m_iWeight ) == bDesc ? 1 : -1;
	case VEX_KEYPART_INT:
	{
		const int64_t iA = int64_t ( tState.GetKey ( a, iKey ) );
		const int64_t iB = int64_t ( tState.GetKey ( b, iKey ) );
		return iA == iB ? 0 : ( iA > iB ) == bDesc ? 1 : -1;
	}
	case VEX_KEYPART_FLOAT:
		return CompareFloatKeys ( tState.GetFloatKey ( a, iKey ), tState.GetFloatKey ( b, iKey ), bDesc );
	case VEX_KEYPART_STRING:
	case VEX_KEYPART_STRINGPTR:
	{
		const int iCmp = tState.CmpStrings ( a, b, iKey );
		return iCmp == 0 ? 0 : ( iCmp > 0 ) == bDesc ? 1 : -1;
	}
	case VEX_KEYPART_NONE: return 0;
	}
	return 0;
}

[[gnu::always_inline]] inline int64_t RankOfFloat ( float fKey, bool bDesc )
{
	fKey += 0.0f; // both zeros are one number
	if ( fKey != fKey )
		return INT64_MIN;
	const int32_t iBits = std::bit_cast<int32_t> ( fKey );
	const int64_t iRank = iBits ^ ( iBits >> 31 & INT32_MAX );
	return bDesc ? iRank : ~iRank;
}

/// What one key of a match says alone: a match with a lower rank than another ranks after it, if no key before tells
/// otherwise. Texts have no rank: theirs are equal and say nothing. Queues keep the ranks of their worst match, so that
/// refusing one reads no other.
///
/// Each order has a Rank() of its first key and a TieRank() of what decides between matches that are equal in it, 0
/// where that can't be told.
[[gnu::always_inline]] inline int64_t RankOfKey (
	const CVexMatch & tMatch, const CVexMatchComparatorState & tState, int iKey, bool bDesc )
{
	int64_t iRank = 0;
	switch ( tState.m_eKeypart[iKey] )
	{
	case VEX_KEYPART_ID: iRank = int64_t ( tMatch.m_uDocID ^ 1ull << 63 ); break;
	case VEX_KEYPART_WEIGHT: iRank = tMatch.m_iWeight; break;
	case VEX_KEYPART_INT: iRank = int64_t ( tState.GetKey ( tMatch, iKey ) ); break;
	case VEX_KEYPART_FLOAT: return RankOfFloat ( tState.GetFloatKey ( tMatch, iKey ), bDesc );
	default: return 0;
	}
	return bDesc ? iRank : ~iRank;
}
inline bool HasRank ( EVexSortKeyPart eKey )
{
	return eKey != VEX_KEYPART_STRING && eKey != VEX_KEYPART_STRINGPTR;
}

class MatchRelevanceLt_fn : public MatchComparator_T<MatchRelevanceLt_fn>
{
public:
	static bool BeginsWithRow ( const CVexMatchComparatorState & ) { return false; }
	static bool BeginsWithWeight ( const CVexMatchComparatorState & ) { return true; }
	static bool IsWeightThenId ( const CVexMatchComparatorState & ) { return true; }
	static int64_t Rank ( const CVexMatch & tMatch, const CVexMatchComparatorState & ) { return tMatch.m_iWeight; }
	static int64_t TieRank ( const CVexMatch & tMatch, const CVexMatchComparatorState & )
	{
		return int64_t ( ~tMatch.m_uDocID ^ 1ull << 63 );
	}
	static bool IsLess ( const CVexMatch & a, const CVexMatch & b, const CVexMatchComparatorState & )
	{
		return a.m_iWeight != b.m_iWeight ? a.m_iWeight < b.m_iWeight : a.m_uDocID > b.m_uDocID;
	}
};

class MatchAttrLt_fn : public MatchComparator_T<MatchAttrLt_fn>
{
public:
	[[gnu::always_inline]] static int64_t Rank ( const CVexMatch & tMatch, const CVexMatchComparatorState & tState )
	{
		return RankOfKey ( tMatch, tState, 0, true );
	}
	static int64_t TieRank ( const CVexMatch & tMatch, const CVexMatchComparatorState & tState )
	{
		return HasRank ( tState.m_eKeypart[0] ) ? tMatch.m_iWeight : 0;
	}
	static bool IsLess ( const CVexMatch & a, const CVexMatch & b, const CVexMatchComparatorState & tState )
	{
		const int iCmp = CompareKeys ( a, b, tState, 0, true );
		return iCmp ? iCmp < 0 : MatchRelevanceLt_fn::IsLess ( a, b, tState );
	}
};

class MatchAttrGt_fn : public MatchComparator_T<MatchAttrGt_fn>
{
public:
	[[gnu::always_inline]] static int64_t Rank ( const CVexMatch & tMatch, const CVexMatchComparatorState & tState )
	{
		return RankOfKey ( tMatch, tState, 0, false );
	}
	static int64_t TieRank ( const CVexMatch & tMatch, const CVexMatchComparatorState & tState )
	{
		return HasRank ( tState.m_eKeypart[0] ) ? tMatch.m_iWeight : 0;
	}
	static bool IsLess ( const CVexMatch & a, const CVexMatch & b, const CVexMatchComparatorState & tState )
	{
		const int iCmp = CompareKeys ( a, b, tState, 0, false );
		return iCmp ? iCmp < 0 : MatchRelevanceLt_fn::IsLess ( a, b, tState );
	}
};

/// The last hour, day, week, 30 days, 90 days and all before; within each the best weight, then the newest.
class MatchTimeSegments_fn : public MatchComparator_T<MatchTimeSegments_fn>
{
public:
	static int64_t Rank ( const CVexMatch & tMatch, const CVexMatchComparatorState & tState )
	{
		return -Segment ( tState.GetWholeKey ( tMatch, 0 ), tState.m_iNow );
	}
	static int64_t TieRank ( const CVexMatch & tMatch, const CVexMatchComparatorState & ) { return tMatch.m_iWeight; }
	static bool IsLess ( const CVexMatch & a, const CVexMatch & b, const CVexMatchComparatorState & tState )
	{
		const int iSegmentA = Segment ( tState.GetWholeKey ( a, 0 ), tState.m_iNow );
		const int iSegmentB = Segment ( tState.GetWholeKey ( b, 0 ), tState.m_iNow );
		if ( iSegmentA != iSegmentB )
			return iSegmentA > iSegmentB;
		if ( a.m_iWeight != b.m_iWeight )
			return a.m_iWeight < b.m_iWeight;
		const int iCmp = CompareKeys ( a, b, tState, 0, true );
		return iCmp ? iCmp < 0 : a.m_uDocID > b.m_uDocID;
	}

private:
	/// Most documents are old.
	static int Segment ( int64_t iTime, int64_t iNow )
	{
		static constexpr int dAges[] = { 3600, 86400, 604800, 2592000, 7776000 };
		int iSegment = 5;
		while ( iSegment && iTime >= iNow - dAges[iSegment - 1] )
			iSegment--;
		return iSegment;
	}
};

/// Up to KEYS keys, each with a direction of its own.
template <int KEYS> class MatchGeneric_T : public MatchComparator_T<MatchGeneric_T<KEYS>>
{
public:
	static bool BeginsWithWeight ( const CVexMatchComparatorState & tState )
	{
		return tState.m_eKeypart[0] == VEX_KEYPART_WEIGHT && tState.m_uAttrDesc & 1;
	}
	static bool IsWeightThenId ( const CVexMatchComparatorState & tState )
	{
		return BeginsWithWeight ( tState ) && tState.m_eKeypart[1] == VEX_KEYPART_ID && !( tState.m_uAttrDesc & 2 );
	}
	[[gnu::always_inline]] static int64_t Rank ( const CVexMatch & tMatch, const CVexMatchComparatorState & tState )
	{
		return RankOfKey ( tMatch, tState, 0, tState.m_uAttrDesc & 1 );
	}
	static int64_t TieRank ( const CVexMatch & tMatch, const CVexMatchComparatorState & tState )
	{
		return HasRank ( tState.m_eKeypart[0] ) ? RankOfKey ( tMatch, tState, 1, tState.m_uAttrDesc >> 1 & 1 ) : 0;
	}
	static bool IsLess ( const CVexMatch & a, const CVexMatch & b, const CVexMatchComparatorState & tState )
	{
		for ( int i = 0; i < KEYS; i++ )
			if ( const int iCmp = CompareKeys ( a, b, tState, i, tState.m_uAttrDesc >> i & 1 ) )
				return iCmp < 0;
		return a.m_uDocID > b.m_uDocID;
	}
};
using MatchGeneric2_fn = MatchGeneric_T<2>;
using MatchGeneric3_fn = MatchGeneric_T<3>;
using MatchGeneric4_fn = MatchGeneric_T<4>;
using MatchGeneric5_fn = MatchGeneric_T<5>;

class MatchExpr_fn : public MatchComparator_T<MatchExpr_fn>
{
public:
	static int64_t Rank ( const CVexMatch & tMatch, const CVexMatchComparatorState & tState )
	{
		return RankOfFloat ( tState.GetFloatKey ( tMatch, 0 ), true );
	}
	static int64_t TieRank ( const CVexMatch & tMatch, const CVexMatchComparatorState & )
	{
		return int64_t ( ~tMatch.m_uDocID ^ 1ull << 63 );
	}
	static bool IsLess ( const CVexMatch & a, const CVexMatch & b, const CVexMatchComparatorState & tState )
	{
		const int iCmp = CompareFloatKeys ( tState.GetFloatKey ( a, 0 ), tState.GetFloatKey ( b, 0 ), true );
		return iCmp ? iCmp < 0 : a.m_uDocID > b.m_uDocID;
	}
};

/// Lets vexSort() order matches by swapping them. The pivot is a shallow copy: its row stays the match's.
class MatchSortAccessor_t
{
public:
	using Key_t = const CVexMatch *;

	MatchSortAccessor_t () = default;
	MatchSortAccessor_t ( const MatchSortAccessor_t & ) {}
	MatchSortAccessor_t & operator= ( const MatchSortAccessor_t & ) { return *this; }
	~MatchSortAccessor_t () { m_tPivot.m_pDynamic = nullptr; }

	Key_t Key ( const CVexMatch * pMatch ) const { return pMatch; }
	void CopyKey ( Key_t & pKey, const CVexMatch * pMatch ) const
	{
		m_tPivot.m_uDocID = pMatch->m_uDocID;
		m_tPivot.m_pStatic = pMatch->m_pStatic;
		m_tPivot.m_pDynamic = pMatch->m_pDynamic;
		m_tPivot.m_iWeight = pMatch->m_iWeight;
		m_tPivot.m_iTag = pMatch->m_iTag;
		pKey = &m_tPivot;
	}
	void Swap ( CVexMatch * a, CVexMatch * b ) const { a->Swap ( *b ); }
	CVexMatch * Add ( CVexMatch * pMatch, int64_t iOffset ) const { return pMatch + iOffset; }
	int64_t Sub ( const CVexMatch * b, const CVexMatch * a ) const { return b - a; }

private:
	mutable CVexMatch m_tPivot;
};

/// Puts the best match first.
template <typename COMP> class MatchSort_fn : public MatchSortAccessor_t
{
public:
	explicit MatchSort_fn ( const CVexMatchComparatorState & tState ) : m_tState ( tState ) {}
	bool IsLess ( const CVexMatch * a, const CVexMatch * b ) const { return COMP::IsLess ( *b, *a, m_tState ); }

private:
	const CVexMatchComparatorState & m_tState;
};
