#include "base/random.h"
#include "sort/distinct_counter.h"

#include <gtest/gtest.h>
#include <map>

/// Rows are taken again and again, and a group never sees the values of those that had its row before.
TEST ( DistinctCounter, AgreesWithAMapOfEachGroup )
{
	constexpr int ROWS = 50;
	for ( bool bCounts : { false, true } )
		for ( uint32_t uValues : { 3u, 100u, 3000u } )
		{
			vexSrand ( uValues );
			CVexUniqounter tCounter;
			std::map<int, std::map<int64_t, int>> dGroups; // by row: the greatest count of each value
			for ( int i = 0; i < 100000; i++ )
			{
				const int iRow = int ( vexRand () % ROWS );
				const uint32_t uChance = vexRand () % 1000;
				if ( uChance < 3 )
				{
					tCounter.Forget ( iRow );
					dGroups.erase ( iRow );
					continue;
				}
				const int64_t iValue = ( int64_t ( vexRand () % uValues ) - 1 ) * ( iRow % 2 ? 1ll << 40 : 1 );
				const int iCount = bCounts && uChance < 100 ? int ( vexRand () % 5 ) : 1;
				tCounter.Add ( iRow, iValue, iCount );
				int & iGreatest = dGroups[iRow].try_emplace ( iValue, iCount ).first->second;
				iGreatest = std::max ( iGreatest, iCount );
				if ( i % 100 )
					continue;
				int64_t iSum = 0;
				for ( const auto & [iOf, iGreatestOf] : dGroups[iRow] )
					iSum += iGreatestOf;
				ASSERT_EQ ( iSum, tCounter.GetCount ( iRow ) ) << bCounts << ' ' << uValues << ' ' << i;
			}
		}
}
