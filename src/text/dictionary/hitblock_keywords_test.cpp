/*
 * Checks that words keep ids of their own when their checksums collide. Each round feeds random
 * words to one reused HitblockKeywords_c, reads their texts back by id, then sorts and patches the
 * hits and expects them by checksum, text and document. The seed is fixed, so a failing round can
 * be repeated.
 */
#include "text/dictionary/hitblock_keywords.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <string>

TEST ( HitblockKeywords, KeepsWordsApartThatShareAChecksum )
{
	std::mt19937 tRandom ( 1 );
	HitblockKeywords_c tKeywords;
	for ( int iBlock = 0; iBlock < 200; iBlock++ )
	{
		tKeywords.Reset ();
		// made checksums in a narrow range: nearly every word collides with another, or with the number one got instead
		const uint32_t uChecksums = 2 + tRandom () % 60;
		std::map<std::string, uint32_t> hCrcs;
		std::map<std::string, uint64_t> hIDs;
		std::vector<CVexWordHit> dHits;
		for ( uint32_t uHit = 0; uHit < 300; uHit++ )
		{
			const std::string sWord = "w" + std::to_string ( tRandom () % 50 );
			// A word keeps the checksum of its first draw, as with a real hash; up to 50 words
			// share 2 to 61 values.
			const uint32_t uCrc =
				hCrcs.try_emplace ( sWord, 1000 + uint32_t ( tRandom () ) % uChecksums ).first->second;
			const uint64_t uID = tKeywords.GetID ( (const uint8_t *)sWord.c_str (), int ( sWord.size () ), uCrc );
			EXPECT_EQ ( uID, hIDs.try_emplace ( sWord, uID ).first->second );
			dHits.push_back ( { uHit, BlockWordID_t::GetCrcID ( uID ), 0 } );
		}
		for ( const auto & [sWord, uID] : hIDs )
			ASSERT_EQ ( sWord, tKeywords.GetKeyword ( uID ) );

		const auto fnByID = [] ( const CVexWordHit & a, const CVexWordHit & b ) { return a.m_uWordID < b.m_uWordID; };
		// Hits were added by ascending document, and a stable sort keeps that order within each
		// id, which the last check relies on.
		std::stable_sort ( dHits.begin (), dHits.end (), fnByID );
		tKeywords.Patch ( dHits.data (), int64_t ( dHits.size () ) );
		const auto fnByWord = [&] ( const CVexWordHit & a, const CVexWordHit & b )
		{
			const std::string sA = tKeywords.GetKeyword ( a.m_uWordID );
			const std::string sB = tKeywords.GetKeyword ( b.m_uWordID );
			return std::tuple ( hCrcs[sA], sA, a.m_uDocID ) < std::tuple ( hCrcs[sB], sB, b.m_uDocID );
		};
		ASSERT_TRUE ( std::is_sorted ( dHits.begin (), dHits.end (), fnByWord ) ) << "block " << iBlock;
	}
}
