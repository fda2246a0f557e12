/*
 * Checks how an id leads to its row: single finds before and after the bucket table is filled, and
 * the attaching of many ascending matches up to the first id without a row. Both tests make rows
 * of three words, the low and high half of the id and a value, from fixed seeds, so a failure
 * comes back on the next run.
 */
#include "plainindex/row_lookup.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

TEST ( RowLookup, FindsExactlyTheIdsThatAreThere )
{
	std::mt19937_64 tRandom ( 3 );
	// From crowded to sparse: 900 draws out of 1000 ids repeat many, which the set merges. The 1
	// that is added keeps 0 out, and the last span ends at UINT64_MAX - 1, so neither value looked
	// for below the loop is an id.
	for ( uint64_t uSpan : { uint64_t ( 1000 ), uint64_t ( 262144 ), uint64_t ( 1 ) << 40, UINT64_MAX - 1 } )
	{
		std::set<uint64_t> hIDs;
		for ( int i = 0; i < 900; i++ )
			hIDs.insert ( 1 + tRandom () % uSpan );
		std::vector<uint32_t> dRows;
		for ( uint64_t uID : hIDs )
			dRows.insert ( dRows.end (), { uint32_t ( uID ), uint32_t ( uID >> 32 ), uint32_t ( dRows.size () ) } );

		RowLookup_c tRows;
		CVexString sError;
		ASSERT_TRUE ( tRows.AllocHash ( sError ) );
		tRows.SetRows ( dRows.data (), int64_t ( hIDs.size () ), 3 );
		for ( bool bHashed : { false, true } )
		{
			if ( bHashed )
				tRows.BuildHash ();
			for ( uint64_t uID : hIDs )
				for ( uint64_t uFind : { uID - 1, uID, uID + 1 } )
				{
					const uint32_t * pRow = tRows.Find ( uFind );
					ASSERT_EQ ( hIDs.count ( uFind ), size_t ( pRow != nullptr ) ) << uFind;
					if ( pRow )
						ASSERT_EQ ( uFind, vexRowDocid ( pRow ) );
				}
			EXPECT_EQ ( nullptr, tRows.Find ( 0 ) );
			EXPECT_EQ ( nullptr, tRows.Find ( UINT64_MAX ) );
		}
	}
	EXPECT_EQ ( nullptr, RowLookup_c ().Find ( 1 ) );
}

TEST ( RowLookup, AttachesRowsUpToTheFirstIdWithout )
{
	// stretches without gaps, and some with many
	std::mt19937 tRandom ( 3 );
	std::vector<uint32_t> dRows;
	std::vector<CVexMatch> dMatches ( 2000 );
	uint32_t uID = 5;
	for ( size_t i = 0; i < dMatches.size (); i++ )
	{
		dMatches[i].m_uDocID = uID;
		if ( i != 700 )
			dRows.insert ( dRows.end (), { uID, 0, uID * 7 } );
		// Stretches of 300 take turns: after 0 to 299 the id grows by 1, rarely by 2; after 300 to
		// 599 by 1 to 9.
		uID += i / 300 % 2 ? 1 + tRandom () % 9 : 1 + uint32_t ( tRandom () % 100 == 0 );
	}
	RowLookup_c tRows;
	tRows.SetRows ( dRows.data (), int64_t ( dRows.size () / 3 ), 3 );
	const auto fnAttach = [&] ( size_t uFrom, uint64_t uOffset ) {
		return tRows.AttachNext ( { &dMatches[uFrom], int64_t ( dMatches.size () - uFrom ) }, uOffset );
	};
	// Row 0 has id 5, so 5 is the right start; a wrong one may cost a search but must not change
	// the answers.
	for ( uint64_t uOffset : { uint64_t ( 0 ), uint64_t ( 5 ), uint64_t ( 700 ), UINT64_MAX } )
	{
		for ( CVexMatch & tMatch : dMatches )
			tMatch.m_pStatic = nullptr;
		EXPECT_EQ ( 700, fnAttach ( 0, uOffset ) ) << uOffset;
		EXPECT_EQ ( 0, fnAttach ( 700, uOffset ) ) << uOffset;
		EXPECT_EQ ( 1299, fnAttach ( 701, uOffset ) ) << uOffset;
		for ( size_t i = 0; i < dMatches.size (); i++ )
		{
			ASSERT_EQ ( i == 700, !dMatches[i].m_pStatic ) << uOffset << ' ' << i;
			if ( i != 700 )
				ASSERT_EQ ( uint32_t ( dMatches[i].m_uDocID ) * 7, *dMatches[i].m_pStatic ) << uOffset << ' ' << i;
		}
	}
	uint64_t uOffset = 0;
	EXPECT_EQ ( 0, RowLookup_c ().AttachNext ( { dMatches.data (), 2000 }, uOffset ) );
}
