/*
 * Follows one thread's kept memory from array to array by the limits that new arrays start with,
 * up to the bound and one element past it.
 */
#include "percolate/find_candidates.h"

#include <gtest/gtest.h>
#include <thread>

TEST ( KeptVector, KeepsTheMemoryOfOneArray )
{
	using Array_t = KeptVector_T<uint64_t>;
	constexpr int64_t MOST = 1 << 16;
	{
		Array_t dLarger;
		dLarger.Resize ( 1024 );
		Array_t dOther;
		EXPECT_EQ ( 0, dOther.GetLimit () );
		// Destroyed first, so its 128 elements are kept until dLarger, destroyed next, swaps in
		// its 1024.
		dOther.Resize ( 128 );
	}
	{
		const Array_t dNext;
		EXPECT_EQ ( 1024, dNext.GetLimit () );
		EXPECT_EQ ( 0, dNext.GetLength () );
	}
	std::thread ( [] { EXPECT_EQ ( 0, Array_t ().GetLimit () ); } ).join ();
	Array_t ().Resize ( MOST );
	EXPECT_EQ ( MOST, Array_t ().GetLimit () );
	Array_t ().Resize ( MOST + 1 );
	EXPECT_EQ ( 0, Array_t ().GetLimit () );
}
