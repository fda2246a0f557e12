/*
 * Exercises an arena that hands out lists by tag and byte size and names each by the index of a
 * 32-bit word. The tests pin exact places, refusals with -1, reuse after freeing, the hold that
 * readers keep on freed lists, walks over one tag, and growth past the limit for accepted lists.
 * Several of them give the arena only three or four pages of 4096 bytes, the first of which goes
 * to the log, so that a single page lost or gained shows at once.
 */
#include "plainindex/update_arena.h"

#include "base/utf8_text.h"

#include <gtest/gtest.h>
#include <optional>
#include <random>
#include <set>
#include <vector>

// Rows store these places, so the layout must not change.
TEST ( CVexArena, GivesEverySizeItsOwnPages )
{
	constexpr int TAG = 7;
	CVexArena tArena;
	EXPECT_EQ ( -1, tArena.TaggedAlloc ( TAG, 20 ) );
	ASSERT_NE ( nullptr, tArena.Init ( 16384 ) );
	// A page has 1024 words. The log takes page 0, so the first list lies in page 1, two words in:
	// 1024 + 2 = 1026. The next ones follow 8 words, or 32 bytes, apart.
	EXPECT_EQ ( 1026, tArena.TaggedAlloc ( TAG, 20 ) );
	EXPECT_EQ ( 1034, tArena.TaggedAlloc ( TAG, 20 ) );
	EXPECT_EQ ( 1042, tArena.TaggedAlloc ( TAG, 20 ) );
	tArena.TaggedFreeIndex ( TAG, 1034 );
	// 24 bytes still fit a 32-byte piece and reuse the freed one. 25 bytes need larger pieces and
	// with them another page: 2048 + 2 = 2050.
	EXPECT_EQ ( 1034, tArena.TaggedAlloc ( TAG, 24 ) );
	EXPECT_EQ ( 2050, tArena.TaggedAlloc ( TAG, 25 ) );
	EXPECT_EQ ( 3074, tArena.TaggedAlloc ( TAG, 4088 ) );
	for ( int iBytes : { 0, 4088, 4089 } )
		EXPECT_EQ ( -1, tArena.TaggedAlloc ( TAG, iBytes ) ) << iBytes;
	EXPECT_EQ ( 1050, tArena.TaggedAlloc ( TAG, 1 + 16 ) ); // a refusal does not block the next call
}

TEST ( CVexArena, KeepsFreedListsForTheirReaders )
{
	constexpr int TAG = 7;
	CVexArena tArena;
	ASSERT_NE ( nullptr, tArena.Init ( 16384 ) );
	tArena.TaggedAlloc ( TAG, 20 ); // keeps the tag
	const int iList = tArena.TaggedAlloc ( TAG, 4088 );
	ASSERT_GE ( iList, 0 );
	std::optional<ArenaReader_c> tFirst ( std::in_place, tArena );
	tArena.TaggedFreeIndex ( TAG, iList );
	std::optional<ArenaReader_c> tSecond ( std::in_place, tArena );
	const int iOther = tArena.TaggedAlloc ( TAG, 4088 );
	// tFirst was there when iList was freed, so that page stays out of use and the last free one
	// serves instead.
	EXPECT_NE ( iList, iOther );
	tArena.TaggedFreeIndex ( TAG, iOther ); // the second may know this one
	EXPECT_EQ ( -1, tArena.TaggedAlloc ( TAG, 4088 ) );
	tFirst.reset ();
	// tSecond began after iList was freed, so only tFirst held it back. iOther was freed while
	// both lived and still waits for tSecond.
	EXPECT_EQ ( iList, tArena.TaggedAlloc ( TAG, 4088 ) );
	EXPECT_EQ ( -1, tArena.TaggedAlloc ( TAG, 4088 ) );
	tSecond.reset ();
	EXPECT_EQ ( iOther, tArena.TaggedAlloc ( TAG, 4088 ) );
}

TEST ( CVexArena, ReturnsEveryPageWhateverTheOrderOfFreeing )
{
	CVexArena tArena;
	ASSERT_NE ( nullptr, tArena.Init ( 16384 ) );
	for ( bool bForward : { true, false } )
	{
		std::vector<int> dLists;
		for ( int i = 0; i < 30; i++ )
			dLists.push_back ( tArena.TaggedAlloc ( 7, 20 ) );
		// 29 steps of 8 words from the first: 1026 + 232 = 1258. The second round expects the
		// same, so the first must have given every place back.
		EXPECT_EQ ( 1258, dLists.back () );
		std::vector<int> dSeen;
		tArena.ExamineTag ( 7, [&] ( int iIndex ) { dSeen.push_back ( iIndex ); } );
		std::sort ( dSeen.begin (), dSeen.end () );
		// Places were handed out in ascending order, so only the result of the walk needs sorting.
		EXPECT_EQ ( dLists, dSeen );
		if ( !bForward )
			std::reverse ( dLists.begin (), dLists.end () );
		for ( int iIndex : dLists )
			tArena.TaggedFreeIndex ( 7, iIndex );
	}
	// all four pages serve again: one for the log, three for lists
	for ( int i = 0; i < 3; i++ )
		EXPECT_NE ( -1, tArena.TaggedAlloc ( 8, 4088 ) );
	EXPECT_EQ ( -1, tArena.TaggedAlloc ( 8, 1 ) );
	tArena.TaggedFreeTag ( 8 );
	EXPECT_NE ( -1, tArena.TaggedAlloc ( 9, 20 ) );
}

TEST ( CVexArena, KnowsItsListsWhoeverFreesThem )
{
	CVexArena tArena;
	ASSERT_NE ( nullptr, tArena.Init ( 1 << 24 ) );
	std::vector<int> dLists[3];
	std::mt19937 tRandom ( 5 );
	// In even phases of 3000 steps about one step in four frees a list, in odd ones three in four,
	// so the lists grow by some 1500 and shrink again.
	for ( int i = 0; i < 60000; i++ )
	{
		const int iTag = int ( tRandom () % 3 );
		std::vector<int> & dTag = dLists[iTag];
		// now and then nothing is left
		if ( i / 3000 % 2 ? tRandom () % 4 : tRandom () % 4 == 0 )
		{
			if ( dTag.empty () )
				continue;
			// Brings a random list to the end, where it can be popped without moving the others.
			std::swap ( dTag[tRandom () % dTag.size ()], dTag.back () );
			tArena.TaggedFreeIndex ( iTag, dTag.back () );
			dTag.pop_back ();
		}
		else
			dTag.push_back ( tArena.TaggedAlloc ( iTag, 20 ) );
		if ( i % 500 )
			continue;
		std::vector<int> dSeen;
		tArena.ExamineTag ( iTag, [&] ( int iIndex ) { dSeen.push_back ( iIndex ); } );
		// Multisets show a list that the walk reports twice, which plain sets would hide.
		ASSERT_EQ (
			std::multiset<int> ( dTag.begin (), dTag.end () ), std::multiset<int> ( dSeen.begin (), dSeen.end () ) )
			<< i;
		ASSERT_EQ ( !dTag.empty (), tArena.HasLists ( iTag ) );
	}
}

// A second update of all documents frees the oldest lists first.
TEST ( CVexArena, FreesOldListsAsFastAsNewOnes )
{
	constexpr int LISTS = 400000;
	constexpr int TAG = 7;
	CVexArena tArena;
	ASSERT_NE ( nullptr, tArena.Init ( 1 << 26 ) );
	std::vector<int> dLists ( LISTS );
	int64_t dBest[2] = { INT64_MAX, INT64_MAX };
	// a busy machine may delay some tries, not all
	for ( int i = 0; i < 10 && ( i < 4 || dBest[0] > 10 * dBest[1] ); i++ )
	{
		for ( int & iList : dLists )
			iList = tArena.TaggedAlloc ( TAG, 20 );
		ASSERT_NE ( -1, dLists.back () );
		// Even tries free the oldest list first and count for dBest[0], odd ones the newest first
		// for dBest[1]. Four tries run in any case, so both are measured before the loop condition
		// multiplies dBest[1] by 10, which would overflow with INT64_MAX.
		if ( i % 2 )
			std::reverse ( dLists.begin (), dLists.end () );
		const int64_t iStart = vexMicroTimer ();
		for ( int iList : dLists )
			tArena.TaggedFreeIndex ( TAG, iList );
		dBest[i % 2] = std::min ( dBest[i % 2], vexMicroTimer () - iStart );
	}
	EXPECT_LE ( dBest[0], 10 * dBest[1] );
}

TEST ( CVexArena, KnowsAThousandTags )
{
	CVexArena tArena;
	ASSERT_NE ( nullptr, tArena.Init ( 1 << 20 ) );
	for ( int iTag = 1024; iTag > 0; iTag-- )
		ASSERT_NE ( -1, tArena.TaggedAlloc ( iTag, 8 ) );
	// The tag is refused, not the room: a tag that is already known still gets a list on the next
	// line.
	EXPECT_EQ ( -1, tArena.TaggedAlloc ( 2000, 8 ) );
	EXPECT_NE ( -1, tArena.TaggedAlloc ( 500, 8 ) );
	tArena.TaggedFreeTag ( 500 );
	EXPECT_NE ( -1, tArena.TaggedAlloc ( 2000, 8 ) );
}

TEST ( CVexArena, LimitsOnlyNewLists )
{
	constexpr int LONG = 1000000;
	CVexArena tArena;
	// The third argument marks a list as accepted. It is granted before any limit is set, and Init
	// keeps it.
	const int iFirst = tArena.TaggedAlloc ( 7, 20, true );
	EXPECT_EQ ( 1026, iFirst );
	EXPECT_EQ ( -1, tArena.TaggedAlloc ( 7, 20 ) ); // nobody has set the limit yet
	uint32_t * pBase = tArena.Init ( 3 * 4096 );
	ASSERT_NE ( nullptr, pBase );
	EXPECT_EQ ( 1034, tArena.TaggedAlloc ( 7, 20 ) );
	EXPECT_EQ ( 2050, tArena.TaggedAlloc ( 7, 4088 ) );
	EXPECT_EQ ( -1, tArena.TaggedAlloc ( 7, 4088 ) );
	std::vector<int> dLong;
	for ( int i = 0; i < 3; i++ )
	{
		// The log, the small lists and the list at 2050 use up all three pages of the limit.
		// Accepted lists go beyond it, and pBase still reaches them.
		dLong.push_back ( tArena.TaggedAlloc ( 7, LONG, true ) );
		std::fill_n ( pBase + dLong.back (), LONG / 4, i );
	}
	for ( int i = 0; i < 3; i++ )
		EXPECT_EQ ( LONG / 4, std::count ( pBase + dLong[i], pBase + dLong[i] + LONG / 4, i ) );
	// their pages serve all sizes again
	tArena.TaggedFreeIndex ( 7, dLong[0] );
	const int iSmall = tArena.TaggedAlloc ( 7, 1000, true );
	EXPECT_EQ ( dLong[0], iSmall );
	tArena.TaggedFreeIndex ( 7, dLong[1] );
	tArena.TaggedFreeIndex ( 7, iSmall );
	// Each long list fills 245 pages, as 1000000 / 4096 is 244.1, and this one needs 489. It fits
	// at dLong[0] only if the two freed ranges join, because dLong[2] is still in use.
	EXPECT_EQ ( dLong[0], tArena.TaggedAlloc ( 7, 2 * LONG, true ) );
	for ( int iTag = 100; iTag < 2000; iTag++ )
		ASSERT_NE ( -1, tArena.TaggedAlloc ( iTag, 8, true ) );
	EXPECT_EQ ( -1, tArena.TaggedAlloc ( 7, 4088 ) );
	EXPECT_TRUE ( tArena.HasLists ( 100 ) );
	tArena.TaggedFreeTag ( 100 );
	EXPECT_FALSE ( tArena.HasLists ( 100 ) );
}
