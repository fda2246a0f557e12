// Sorting by a number, digit by digit: where there are many elements, this takes a tenth of the time of comparing them.

#pragma once

#include "base/vector.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <type_traits>
#include <utility>

namespace vex::detail
{
/// Bytes for a second copy of the elements, which each thread keeps. The heap often gives new memory back to the system
/// at the end of a search, and to get it again each time took longer than to compare.
constexpr int64_t SORT_ROOM = 1 << 20;
inline thread_local std::unique_ptr<uint8_t[]> g_pSortRoom;

template <typename T, typename KEY> void SortDigits ( VecTraits_T<T> dData, T * pRoom, int iBits, const KEY & fnKey )
{
	constexpr int DIGIT = 11; // the counters leave room in the first cache
	VecTraits_T<T> dFrom = dData;
	VecTraits_T<T> dTo ( pRoom, dData.GetLength () );
	for ( int iShift = 0; iShift < iBits; iShift += DIGIT )
	{
		const auto fnDigit = [&] ( const T & tElement )
		{ return fnKey ( tElement ) >> iShift & ( ( 1 << DIGIT ) - 1 ); };
		uint32_t dPlaces[1 << DIGIT] = {};
		for ( const T & tElement : dFrom )
			dPlaces[fnDigit ( tElement )]++;
		uint32_t uPlace = 0;
		for ( uint32_t & uCount : dPlaces )
			uPlace += std::exchange ( uCount, uPlace );
		for ( const T & tElement : dFrom )
			dTo[dPlaces[fnDigit ( tElement )]++] = tElement;
		std::swap ( dFrom, dTo );
	}
	if ( dFrom.Begin () != dData.Begin () )
		std::copy ( dFrom.begin (), dFrom.end (), dData.begin () );
}

/// Keys differ in the lowest bits only.
template <typename T, typename KEY> void RadixSort ( VecTraits_T<T> dData, int iBits, const KEY & fnKey )
{
	if ( !iBits )
		return;
	if ( dData.GetLengthBytes () <= SORT_ROOM )
		return SortDigits ( dData, reinterpret_cast<T *> ( g_pSortRoom.get () ), iBits, fnKey );
	// halves until they fit
	iBits--;
	T * const pUpper = std::partition (
		dData.begin (), dData.end (), [&] ( const T & tElement ) { return !( fnKey ( tElement ) >> iBits & 1 ); } );
	RadixSort<T> ( { dData.begin (), pUpper - dData.begin () }, iBits, fnKey );
	RadixSort<T> ( { pUpper, dData.end () - pUpper }, iBits, fnKey );
}
} // namespace vex::detail

/// By the unsigned number that fnKey() makes of an element. The order of equal ones is not defined.
template <typename T, typename KEY> void vexRadixSort ( VecTraits_T<T> dData, const KEY & fnKey )
{
	static_assert ( std::is_trivially_copyable_v<T> ); // the room for the copy is mere bytes
	constexpr int64_t FEW = 256;					   // are compared sooner than the digits are counted
	struct Less_t
	{
		const KEY & m_fnKey;
		bool IsLess ( const T & a, const T & b ) const { return m_fnKey ( a ) < m_fnKey ( b ); }
		bool operator() ( const T & a, const T & b ) const { return IsLess ( a, b ); }
	};
	const Less_t tLess = { fnKey };
	if ( std::is_sorted ( dData.begin (), dData.end (), tLess ) )
		return;
	if ( dData.GetLength () < FEW )
		return dData.Sort ( tLess );
	uint64_t uBits = 0;
	for ( const T & tElement : dData )
		uBits |= fnKey ( tElement ) ^ fnKey ( dData[0] );
	if ( !vex::detail::g_pSortRoom )
		vex::detail::g_pSortRoom.reset ( new uint8_t[vex::detail::SORT_ROOM] );
	vex::detail::RadixSort ( dData, int ( std::bit_width ( uBits ) ), fnKey );
}
