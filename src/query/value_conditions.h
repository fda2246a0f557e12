// The two tests of numbers that all filters of values share: membership in a list, and a range whose bounds may belong
// to it or be missing.

#pragma once

#include "index/filter_settings.h"
#include "query/ascending_lists.h"

#include <algorithm>
#include <bit>
#include <type_traits>

/// Ascending values. Without any nothing passes.
class ValueList_c : public VecTraits_T<const int64_t>
{
public:
	/// Ascending ones stay the caller's; others are copied, to be sorted.
	explicit ValueList_c ( VecTraits_T<const int64_t> dValues ) : VecTraits_T ( dValues )
	{
		if ( !std::is_sorted ( begin (), end () ) )
		{
			m_dSorted.Append ( dValues );
			m_dSorted.Sort ();
			m_pData = m_dSorted.Begin ();
		}
		if ( m_iCount < MIN_SIEVE )
			return;
		m_iSieveShift = std::countl_zero ( uint64_t ( m_iCount ) ) - 3; // 8 to 16 bits for each value
		m_dSieve.Resize ( ( UINT64_MAX >> m_iSieveShift ) / 64 + 1 );
		m_dSieve.Fill ( 0 );
		for ( const int64_t iValue : *this )
			m_dSieve[GetSieveBit ( iValue ) / 64] |= uint64_t ( 1 ) << GetSieveBit ( iValue ) % 64;
	}
	ValueList_c ( const ValueList_c & ) = delete;
	ValueList_c & operator= ( const ValueList_c & ) = delete;

	bool Has ( int64_t iValue ) const
	{
		if ( m_iCount <= FEW )
		{
			bool bHas = false;
			for ( const int64_t iListed : *this )
				bHas |= iListed == iValue;
			return bHas;
		}
		const uint64_t uBit = GetSieveBit ( iValue );
		return ( m_dSieve.IsEmpty () || ( m_dSieve[uBit / 64] >> uBit % 64 & 1 ) ) && vexHasValue ( *this, iValue );
	}
	/// The other list is ascending, too.
	template <typename LIST> bool HasAnyOf ( const LIST & dOthers ) const
	{
		if ( dOthers.GetLength () > GetLength () )
			return vexHaveCommonValue ( *this, dOthers );
		for ( int64_t i = 0; i < dOthers.GetLength (); i++ )
			if ( Has ( dOthers[i] ) )
				return true;
		return false;
	}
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
	static constexpr int64_t FEW = 4;		 ///< are compared sooner than cut in halves
	static constexpr int64_t MIN_SIEVE = 64; ///< shorter lists are searched as fast
	vex::Vector_T<int64_t> m_dSorted;
	/// Of a long list: a bit for the hash of each value. Most values that are not listed are known by it, without a
	/// search.
	vex::Vector_T<uint64_t> m_dSieve;
	int m_iSieveShift = 0;

	uint64_t GetSieveBit ( int64_t iValue ) const { return uint64_t ( iValue ) * 0x9E3779B97F4A7C15 >> m_iSieveShift; }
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
