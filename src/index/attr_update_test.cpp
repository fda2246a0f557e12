#include "index/attr_update.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

// Wherever a row lies: two values in turn, and any other is half of each.
TEST ( UpdateRowAttr, ShowsAWideValueWhole )
{
	alignas ( 64 ) uint32_t dRow[18] = {};
	for ( int iWord = 0; iWord <= 16; iWord++ )
	{
		const CVexAttrLocator tLocator ( iWord * 32, 64, false );
		std::atomic<bool> bDone{ false };
		std::thread tUpdates (
			[&]
			{
				for ( int i = 0; i < 1000000; i++ )
					vexUpdateRowAttr ( dRow, tLocator, i % 2 ? 0 : UINT64_MAX );
				bDone = true;
			} );
		int iHalf = 0;
		while ( !bDone )
			iHalf += GetRowAttr ( dRow, tLocator ) + 1 > 1;
		tUpdates.join ();
		EXPECT_EQ ( 0, iHalf ) << iWord;
	}
}
