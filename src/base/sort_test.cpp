/*
 * Tests the sorts, the selection, the binary search and the bounded heap. Most sort tests use
 * elements that pair a key with their original position, so that the order of equal keys can be
 * checked as well as the keys. One test answers comparisons at random to show that the algorithms
 * stay within their range.
 */
#include "base/sort.h"

#include "base/vector.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

namespace
{
struct Keyed_t
{
	int m_iKey;
	int m_iOrder;
};

std::vector<Keyed_t> MakeKeyed ( int iCount, int iKeys )
{
	// The multiplication scatters the keys but repeats them on each run: with 7 keys they start 6,
	// 1, 3.
	std::vector<Keyed_t> dResult ( iCount );
	for ( int i = 0; i < iCount; i++ )
		dResult[i] = { int ( ( uint64_t ( i ) * 7919 + 13 ) % iKeys ), i };
	return dResult;
}

/// The same elements through an accessor of its own, which takes the general road of the sort.
struct SwappingAccessor_t : VexAccessor_T<Keyed_t>
{
};

const VexMemberFunctor_T tByKey ( &Keyed_t::m_iKey );
} // namespace

TEST ( vexSort, EqualNeighboursOfAShortRangeComeOutReversed )
{
	// 33 elements are the most that go to insertion sort without a split. With a single key each
	// one passes all before it, so the last comes out first.
	std::vector<Keyed_t> dData = MakeKeyed ( 33, 1 );
	vexSort ( dData.data (), 33, tByKey );
	for ( int i = 0; i < 33; i++ )
		EXPECT_EQ ( 32 - i, dData[i].m_iOrder );
}

TEST ( vexSort, BothRoadsLeaveTheSameOrder )
{
	// 33 and 34 lie on either side of the limit for insertion sort.
	for ( int iCount : { 2, 33, 34, 1000, 50000 } )
		for ( int iKeys : { 1, 7, 1000000 } )
		{
			std::vector<Keyed_t> dPlain = MakeKeyed ( iCount, iKeys );
			std::vector<Keyed_t> dSwapped = dPlain;
			vexSort ( dPlain.data (), iCount, tByKey );
			// The accessor is a type of its own, so InsertionSort() swaps neighbours instead of
			// moving a hole. Both ways must leave equal keys in the same order.
			vexSort ( dSwapped.data (), iCount, tByKey, SwappingAccessor_t () );
			for ( int i = 0; i < iCount; i++ )
			{
				ASSERT_EQ ( dPlain[i].m_iOrder, dSwapped[i].m_iOrder );
				ASSERT_TRUE ( !i || dPlain[i - 1].m_iKey <= dPlain[i].m_iKey );
			}
		}
}

TEST ( vexSort, HeapSortEndsAnInputThatDefeatsThePivot )
{
	// every middle element is the least of its range
	int iCount = 20000;
	std::vector<int> dData ( iCount );
	std::vector<int> dPlaces ( iCount );
	for ( int i = 0; i < iCount; i++ )
		dPlaces[i] = i;
	for ( int i = 0; i < iCount; i++ )
	{
		// dPlaces tells which original slot now stands at each position. Giving the middle one the
		// next least value and then swapping it to the front replays what Split() will do. Each
		// split takes off just one element, so the budget of 15 * 5 / 2 = 37 is spent after 36
		// splits.
		int iMiddle = i + ( iCount - 1 - i ) / 2;
		dData[dPlaces[iMiddle]] = i;
		std::swap ( dPlaces[i], dPlaces[iMiddle] );
	}
	vexSort ( dData.data (), iCount );
	EXPECT_TRUE ( std::is_sorted ( dData.begin (), dData.end () ) );
}

TEST ( vexMergeSort, KeepsTheOrderOfEqualElements )
{
	for ( int iCount : { 0, 1, 2, 3, 33, 1000 } )
	{
		std::vector<Keyed_t> dData = MakeKeyed ( iCount, 7 );
		vexMergeSort ( dData.data (), iCount, tByKey );
		// The pairs must ascend strictly: by key, and by original position where keys are equal.
		for ( int i = 1; i < iCount; i++ )
			ASSERT_LT ( std::pair ( dData[i - 1].m_iKey, dData[i - 1].m_iOrder ),
				std::pair ( dData[i].m_iKey, dData[i].m_iOrder ) );
	}
}

TEST ( vexSelect, MovesTheLeastToTheFront )
{
	std::mt19937 tRandom ( 1 );
	for ( int iCount : { 0, 1, 2, 33, 34, 1000 } )
		for ( int iKeys : { 1, 7, 1000000 } )
			for ( int iLeast : { 0, 1, iCount / 3, iCount / 2, iCount - 1, iCount } )
			{
				// A count of 0 makes the list above yield -1 and 1, which are no valid sizes.
				if ( iLeast < 0 || iLeast > iCount )
					continue;
				std::vector<int> dData ( iCount );
				for ( int & iValue : dData )
					iValue = int ( tRandom () % iKeys );
				std::vector<int> dSorted = dData;
				std::sort ( dSorted.begin (), dSorted.end () );
				vexSelect ( dData.data (), iCount, iLeast, VexLess_T<int> () );
				// The order within either part is open, so each is sorted by itself. The whole
				// matches dSorted only if no element lies on the wrong side.
				std::sort ( dData.begin (), dData.begin () + iLeast );
				std::sort ( dData.begin () + iLeast, dData.end () );
				EXPECT_EQ ( dSorted, dData ) << iCount << ' ' << iKeys << ' ' << iLeast;
			}
}

TEST ( vexSort, KeepsToItsElementsWhileKeysChange )
{
	struct Changing_t
	{
		// This member also keeps the type from being empty, which makes Split() check the bounds
		// of its scans. With answers like these the pivot would not stop them.
		std::mt19937 & m_tRandom;
		bool IsLess ( const Keyed_t &, const Keyed_t & ) const { return m_tRandom () % 8 != 0; }
	};
	std::mt19937 tRandom ( 1 );
	for ( int iCount : { 2, 33, 34, 40, 1000 } )
		for ( int iRound = 0; iRound < 100; iRound++ )
		{
			// others lie on both sides
			std::vector<Keyed_t> dData = MakeKeyed ( iCount * 3, 1 );
			if ( iRound % 3 == 0 )
				vexSort ( &dData[iCount], iCount, Changing_t{ tRandom } );
			else if ( iRound % 3 == 1 )
				vexMergeSort ( &dData[iCount], iCount, Changing_t{ tRandom } );
			else
				vexSelect ( &dData[iCount], iCount, iCount / 2, Changing_t{ tRandom } );
			// Only the middle third is put back in order. An element that was lost, doubled or
			// swapped with an outer third then shows as a wrong position.
			std::sort ( dData.begin () + iCount, dData.begin () + iCount * 2,
				[] ( const Keyed_t & a, const Keyed_t & b ) { return a.m_iOrder < b.m_iOrder; } );
			for ( int i = 0; i < iCount * 3; i++ )
				ASSERT_EQ ( i, dData[i].m_iOrder ) << iCount;
		}
}

TEST ( vexBinarySearch, AnswersLikeAScan )
{
	for ( int iCount = 0; iCount < 8; iCount++ )
	{
		vex::Vector_T<uint64_t> dData;
		for ( int i = 0; i < iCount; i++ )
			dData.Add ( i * 2 + 1 );
		// The values reach from below the least element, through the gaps between the odd ones, to
		// beyond the greatest, which is 13.
		for ( uint64_t uValue = 0; uValue < 18; uValue++ )
		{
			uint64_t * pFound = dData.BinarySearch ( uValue );
			ASSERT_EQ ( dData.Contains ( uValue ), pFound != nullptr );
			ASSERT_TRUE ( !pFound || *pFound == uValue );
		}
	}
}

TEST ( CVexQueue, HandsOutTheLeastFirstAndKeepsTheGreatestWhenFull )
{
	CVexQueue<int, VexLess_T<int>> tQueue ( 4 );
	// The first four fill the heap. Then 3 displaces 1, 8 displaces 3, and 0 is refused as less
	// than the root 5.
	for ( int iValue : { 5, 9, 1, 7, 3, 8, 0 } )
		tQueue.Push ( iValue );
	std::string sOrder;
	for ( ; tQueue.GetLength (); tQueue.Pop () )
		sOrder += std::to_string ( tQueue.Root () );
	EXPECT_EQ ( "5789", sOrder );
}
