// The two tests of numbers that all filters of values share: membership in a list, and a range whose bounds may belong
// to it or be missing.

#pragma once

#include "index/filter_settings.h"
#include "query/ascending_lists.h"

#include <algorithm>
#include <type_traits>

/// Ascending values. Without any nothing passes.
class ValueList_c : public VecTraits_T<const int64_t>
{
public:
	/// Ascending ones stay the caller's; others are copied, to be sorted.
	explicit ValueList_c ( VecTraits_T<const int64_t> dValues ) : VecTraits_T ( dValues )
	{
		if ( std::is_sorted ( begin (), end () ) )
			return;
		m_dSorted.Append ( dValues );
		m_dSorted.Sort ();
		m_pData = m_dSorted.Begin ();
	}
	ValueList_c ( const ValueList_c & ) = delete;
	ValueList_c & operator= ( const ValueList_c & ) = delete;

	bool Has ( int64_t iValue ) const { return vexHasValue ( *this, iValue ); }
	/// Some value lies between the two; of the type that orders them.
	template <typename T> bool HasBetween ( T tMin, T tMax ) const
	{
		const auto fnHas = [=] ( const int64_t * pFrom, const int64_t * pEnd )
		{
			const int64_t * pFirst = std::lower_bound (
				pFrom, pEnd, tMin, [] ( int64_t iValue, T tBound ) { return T ( iValue ) < tBound; } );
			return pFirst != pEnd && T ( *pFirst ) <= tMax;
		};
		// as unsigned numbers the negative ones ascend, too, but behind the others
		const int64_t * pMiddle =
			std::is_unsigned_v<T> && !IsEmpty () && *begin () < 0 ? std::lower_bound ( begin (), end (), 0 ) : begin ();
		return fnHas ( pMiddle, end () ) || fnHas ( begin (), pMiddle );
	}

private:
	vex::Vector_T<int64_t> m_dSorted;
};

template <bool HAS_EQUAL_MIN, bool HAS_EQUAL_MAX, bool OPEN_LEFT = false, bool OPEN_RIGHT = false> struct RangeTest_T
{
	template <typename T> static bool IsAboveMin ( T tValue, T tMin )
	{
		return OPEN_LEFT || ( HAS_EQUAL_MIN ? tValue >= tMin : tValue > tMin );
	}
	template <typename T> static bool IsBelowMax ( T tValue, T tMax )
	{
		return OPEN_RIGHT || ( HAS_EQUAL_MAX ? tValue <= tMax : tValue < tMax );
	}
	template <typename T> static bool Has ( T tValue, T tMin, T tMax )
	{
		return IsAboveMin ( tValue, tMin ) && IsBelowMax ( tValue, tMax );
	}
	/// Some value between the least and the greatest of a block can pass.
	template <typename T> static bool HasBlock ( T tLeast, T tGreatest, T tMin, T tMax )
	{
		return IsAboveMin ( tGreatest, tMin ) && IsBelowMax ( tLeast, tMax );
	}
};

/// Calls the function with the range test that the settings ask for.
template <typename FN> auto vexWithRange ( const CVexFilterSettings & tSettings, FN && fnCreate )
{
	if ( tSettings.m_bOpenLeft && tSettings.m_bOpenRight )
		return fnCreate ( RangeTest_T<true, true, true, true> () );
	if ( tSettings.m_bOpenLeft )
		return tSettings.m_bHasEqualMax ? fnCreate ( RangeTest_T<true, true, true, false> () )
										: fnCreate ( RangeTest_T<true, false, true, false> () );
	if ( tSettings.m_bOpenRight )
		return tSettings.m_bHasEqualMin ? fnCreate ( RangeTest_T<true, true, false, true> () )
										: fnCreate ( RangeTest_T<false, true, false, true> () );
	if ( tSettings.m_bHasEqualMin )
		return tSettings.m_bHasEqualMax ? fnCreate ( RangeTest_T<true, true> () )
										: fnCreate ( RangeTest_T<true, false> () );
	return tSettings.m_bHasEqualMax ? fnCreate ( RangeTest_T<false, true> () )
									: fnCreate ( RangeTest_T<false, false> () );
}
