/*
 * Random documents go through Drop in chunks of random size. What is left is compared with what a
 * lookup in a plain set leaves. Each round makes one to four lists and passes three sets of
 * documents by them, with a Restart after each set, as the ids begin low again.
 */
#include "match/killed_docs.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

/// Lists may have a thousand ids for each document, or one for a thousand.
TEST ( KilledDocs, DropsWhatAnyListHas )
{
	std::mt19937_64 tRandom ( 5 );
	const auto fnSet = [&tRandom] ( uint64_t uFirst, uint64_t uIds )
	{
		std::set<uint64_t> hIds;
		// Up to uIds - 1 draws, sometimes none; equal ones fall together, so the set may be
		// smaller still.
		for ( uint64_t i = tRandom () % uIds; i; i-- )
			hIds.insert ( uFirst + tRandom () % 5000 );
		return hIds;
	};
	int iWhole = 0;
	for ( int iRound = 0; iRound < 300; iRound++ )
	{
		const uint64_t uFirst = iRound % 2 ? 1 : DOCID_MAX - 5000; // the greatest id has a document, too
		std::vector<std::vector<uint64_t>> dLists;
		KillListVector dKills;
		std::set<uint64_t> hKilled;
		for ( int iLists = 1 + iRound % 4; iLists; iLists-- )
		{
			const std::set<uint64_t> hIds = fnSet ( uFirst, iRound % 3 ? 4000 : 10 );
			hKilled.insert ( hIds.begin (), hIds.end () );
			dLists.emplace_back ( hIds.begin (), hIds.end () );
			// Growth of dLists moves the inner vectors but not their ids, so the pointers handed
			// over here stay good.
			dKills.Add ( { dLists.back ().data (), int64_t ( hIds.size () ) } );
		}
		KilledDocs_c tKilled ( dKills );
		for ( int iSegment = 0; iSegment < 3; iSegment++, tKilled.Restart () )
		{
			std::vector<uint64_t> dExpected, dLeft;
			std::vector<ExtDoc_t> dDocs;
			for ( const uint64_t uDocid : fnSet ( uFirst, iRound % 5 ? 3000 : 10 ) )
			{
				dDocs.push_back ( { uDocid, nullptr, uDocid * 3, 0, 0.0f } );
				if ( !hKilled.contains ( uDocid ) )
					dExpected.push_back ( uDocid );
			}
			for ( size_t uFrom = 0; uFrom < dDocs.size (); )
			{
				const size_t uDocs = std::min ( 1 + tRandom () % ExtNode_i::MAX_CHUNK, dDocs.size () - uFrom );
				ExtDoc_t dOthers[ExtNode_i::MAX_CHUNK + 1];
				std::vector<ExtDoc_t> dChunk ( &dDocs[uFrom], &dDocs[uFrom] + uDocs );
				dChunk.push_back ( { DOCID_MAX, nullptr, 0, 0, 0.0f } );
				const VecTraits_T<const ExtDoc_t> dFound =
					tKilled.Drop ( { dChunk.data (), int64_t ( uDocs ) }, dOthers );
				// Counts chunks handed back where they were, without a copy; the last check wants
				// more than 50, so that this way is tried, too.
				iWhole += dFound.begin () == dChunk.data ();
				for ( const ExtDoc_t & tDoc : dFound )
				{
					EXPECT_EQ ( tDoc.m_uDocid * 3, tDoc.m_uHitlistOffset );
					dLeft.push_back ( tDoc.m_uDocid );
				}
				if ( dFound.begin () == dOthers )
				{
					EXPECT_EQ ( DOCID_MAX, dFound.end ()->m_uDocid );
				}
				uFrom += uDocs;
			}
			ASSERT_EQ ( dExpected, dLeft ) << iRound;
		}
	}
	EXPECT_LT ( 50, iWhole );
}
