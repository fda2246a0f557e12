/*
 * Runs vexRadixSort() over random keys and compares the outcome with std::sort(). The sizes lie on
 * both sides of the 256 elements below which it compares, and of the room for its copy.
 */
#include "base/radix_sort.h"

#include "base/random.h"

#include <gtest/gtest.h>
#include <vector>

namespace
{
struct Element_t
{
	uint64_t m_uKey;
	uint32_t m_uNumber;

	auto operator<=> ( const Element_t & ) const = default;
};
} // namespace

TEST ( RadixSort, SortsWhatFitsIntoItsRoomAndMore )
{
	// At 16 bytes an element, 65536 fill the room exactly; one more makes the sort split by the
	// highest differing bit first.
	constexpr size_t FITS = vex::detail::SORT_ROOM / sizeof ( Element_t );
	const struct
	{
		size_t m_uElements;
		uint64_t m_uMask; ///< of the keys
	} dCases[] = { { 0, ~0ull }, { 1, ~0ull }, { 100, ~0ull }, { 300, ~0ull }, { 300, 7 }, { FITS, 0xFFFFF },
		{ FITS + 1, 0xFFFFF }, { FITS + 1, 1 }, { FITS + 1, 1ull << 63 }, { FITS * 5, ~0ull }, { FITS * 5, 0x1FFFF } };
	vexSrand ( 1 );
	for ( const auto & tCase : dCases )
	{
		std::vector<Element_t> dElements;
		for ( size_t i = 0; i < tCase.m_uElements; i++ )
		{
			const uint64_t uHigh = vexRand ();
			dElements.push_back ( { ( uHigh << 32 | vexRand () ) & tCase.m_uMask, uint32_t ( i ) } );
		}
		std::vector<Element_t> dExpected = dElements;
		std::sort ( dExpected.begin (), dExpected.end () );

		vexRadixSort<Element_t> ( { dElements.data (), int64_t ( dElements.size () ) },
			[] ( const Element_t & tElement ) { return tElement.m_uKey; } );
		// Equal keys may come out in any order, so only keys are tested here; the full sort below
		// shows that no element was lost or doubled.
		EXPECT_TRUE ( std::is_sorted ( dElements.begin (), dElements.end (),
			[] ( const Element_t & a, const Element_t & b ) { return a.m_uKey < b.m_uKey; } ) );
		std::sort ( dElements.begin (), dElements.end () );
		EXPECT_EQ ( dExpected, dElements ) << tCase.m_uElements << " elements, keys of " << tCase.m_uMask;
	}
}
