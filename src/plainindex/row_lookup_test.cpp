#include "plainindex/row_lookup.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

TEST ( RowLookup, FindsExactlyTheIdsThatAreThere )
{
	std::mt19937_64 tRandom ( 3 );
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
