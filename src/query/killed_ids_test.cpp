/*
 * Checks both ways of asking for hidden rows against a plain set of killed ids, over 200 rounds of
 * random rows and lists. One KilledIds_c serves a whole round, so the places it remembers pass
 * from counted blocks to single questions and back. The seed is fixed, so a failing round fails
 * again.
 */
#include "query/killed_ids.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

/// Lists may have many ids for each row, or none for many. A scan asks in one direction, and counts some blocks.
TEST ( KilledIds, CountsHiddenRowsAsItTellsOfThem )
{
	constexpr int64_t BLOCK = 16;
	std::mt19937_64 tRandom ( 7 );
	for ( int iRound = 0; iRound < 200; iRound++ )
	{
		const uint64_t uFirst = iRound % 2 ? 1 : DOCID_MAX - 3000; // the greatest id has a document, too
		const auto fnIds = [&] ( uint64_t uIds )
		{
			std::set<uint64_t> hIds;
			for ( uint64_t i = 0; i < uIds; i++ )
				hIds.insert ( uFirst + tRandom () % 3000 );
			return hIds;
		};
		std::vector<uint32_t> dRows;
		std::set<uint64_t> hKilled;
		std::vector<uint64_t> dDead;
		for ( const uint64_t uID : fnIds ( 1 + tRandom () % 300 ) )
		{
			dRows.push_back ( uint32_t ( uID ) );
			dRows.push_back ( uint32_t ( uID >> 32 ) );
			if ( tRandom () % 3 == 0 )
				dDead.push_back ( uID );
		}
		// The kill lists point into these vectors. When the outer one grows it moves them, and
		// their elements stay where they are.
		std::vector<std::vector<uint64_t>> dLists;
		KillListVector dKills;
		for ( int iLists = iRound % 4; iLists; iLists-- )
		{
			const std::set<uint64_t> hIds = fnIds ( iRound % 3 ? 2500 : 9 );
			hKilled.insert ( hIds.begin (), hIds.end () );
			dLists.emplace_back ( hIds.begin (), hIds.end () );
			dKills.Add ( { dLists.back ().data (), int64_t ( hIds.size () ) } );
		}
		// Dead rows stay only in each fifth round. Round 20 has no other lists either, so
		// CountAmong can take the difference of two places.
		if ( iRound % 5 )
			dDead.clear ();
		hKilled.insert ( dDead.begin (), dDead.end () );

		KilledIds_c tKilled ( dKills, { dDead.data (), int64_t ( dDead.size () ) } );
		const RowTable_c tRows ( dRows.data (), int64_t ( dRows.size () ) / ROW_ID_WORDS, ROW_ID_WORDS );
		const int64_t iBlocks = ( tRows.GetRows () + BLOCK - 1 ) / BLOCK;
		for ( int64_t i = 0; i < iBlocks; i++ )
		{
			// Three of seven rounds go backwards. With 40 rows, they begin with the 8 rows from 32
			// on.
			const int64_t iFrom = ( iRound % 7 < 3 ? iBlocks - 1 - i : i ) * BLOCK;
			const int64_t iRows = std::min ( BLOCK, tRows.GetRows () - iFrom );
			int64_t iExpected = 0;
			for ( int64_t iRow = iFrom; iRow < iFrom + iRows; iRow++ )
				iExpected += hKilled.contains ( tRows.GetID ( iRow ) );
			int64_t iFound = 0;
			if ( tRandom () % 2 )
				iFound = tKilled.CountAmong ( { tRows.GetRow ( iFrom ), iRows, ROW_ID_WORDS } );
			else
				for ( int64_t iRow = iFrom; iRow < iFrom + iRows; iRow++ )
					iFound += tKilled.Has ( tRows.GetID ( iRow ) );
			ASSERT_EQ ( iExpected, iFound ) << iRound << ", block " << i;
		}
	}
}
