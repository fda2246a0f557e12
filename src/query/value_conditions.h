// The two tests of numbers that all filters of values share: membership in an ascending list, and a range whose bounds
// may belong to it or be missing.

#pragma once

#include "index/filter_settings.h"

#include <algorithm>
#include <type_traits>

/// Ascending values, which stay the caller's. Without any nothing passes.
class ValueList_c
{
public:
	explicit ValueList_c ( VecTraits_T<const int64_t> dValues )
		: m_pValues ( dValues.Begin () ), m_iValues ( dValues.GetLength () )
	{
	}
	bool IsEmpty () const { return !m_iValues; }
	const int64_t * begin () const { return m_pValues; }
	const int64_t * end () const { return m_pValues + m_iValues; }
	bool Has ( int64_t iValue ) const { return std::binary_search ( m_pValues, m_pValues + m_iValues, iValue ); }
	/// Some value lies between the two; of the type that orders them.
	template <typename T> bool HasBetween ( T tMin, T tMax ) const
	{
		const int64_t * pEnd = m_pValues + m_iValues;
		// as unsigned numbers the values ascend only when none is negative
		if ( std::is_unsigned_v<T> && m_iValues && *m_pValues < 0 )
			return std::any_of (
				m_pValues, pEnd, [=] ( int64_t iValue ) { return T ( iValue ) >= tMin && T ( iValue ) <= tMax; } );
		const int64_t * pFirst = std::lower_bound (
			m_pValues, pEnd, tMin, [] ( int64_t iValue, T tBound ) { return T ( iValue ) < tBound; } );
		return pFirst != pEnd && T ( *pFirst ) <= tMax;
	}

private:
	const int64_t * const m_pValues;
	const int64_t m_iValues;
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
