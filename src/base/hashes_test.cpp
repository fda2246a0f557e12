/*
 * Tests the checksums and the two hash containers. The checksums are compared with known values
 * and computed in pieces; the ordered hash must keep its order while entries are deleted during
 * iteration and after a copy. The integer hash is tried with extreme keys, against std::map as a
 * model, and for the number of slots it keeps.
 */
#include "base/checksum.h"
#include "base/open_hash.h"
#include "base/ordered_hash.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <string>

TEST ( Checksum, GivesThePublishedValues )
{
	EXPECT_EQ ( 0xCBF43926u, vexCRC32 ( "123456789" ) );
	EXPECT_EQ ( 0x85944171F73967E8ULL, vexFNV64 ( "foobar" ) );
	EXPECT_EQ ( 0u, vexCRC32 ( "" ) );
	EXPECT_EQ ( 0x77073096u, g_dVexlorCRC32[1] );
}

TEST ( Checksum, ContinuesOverPieces )
{
	std::string sText ( 100, '\0' );
	for ( int i = 0; i < 100; i++ )
		sText[i] = char ( i * 37 );
	uint32_t uWhole = vexCRC32 ( sText.data (), 100 );
	// The cuts at 0 and 100 leave one piece empty, so continuing over no bytes must not change the
	// checksum.
	for ( int iCut = 0; iCut <= 100; iCut++ )
		ASSERT_EQ ( uWhole, vexCRC32 ( sText.data () + iCut, 100 - iCut, vexCRC32 ( sText.data (), iCut ) ) );
}

TEST ( CVexOrderedHash, KeepsInsertionOrderWhileEntriesGo )
{
	VexStrHash_T<int> hHash;
	for ( int i = 0; i < 600; i++ )
		EXPECT_TRUE ( hHash.Add ( i, vexFormat ( "key%d", i ) ) );
	EXPECT_FALSE ( hHash.Add ( -1, "key7" ) );
	EXPECT_EQ ( 7, *hHash ( "key7" ) );

	int iExpected = 0;
	hHash.IterateStart ();
	while ( hHash.IterateNext () )
	{
		EXPECT_EQ ( iExpected, *hHash ( hHash.IterateGetKey () ) );
		// Deletes the entry the iterator stands on, and IterateNext() must still find the next
		// one. Only multiples of 3 stay, which makes 200 of 600.
		if ( iExpected++ % 3 )
			EXPECT_TRUE ( hHash.Delete ( CVexString ( hHash.IterateGetKey () ) ) );
	}
	EXPECT_EQ ( 200, hHash.GetLength () );

	VexStrHash_T<int> hCopy = hHash;
	// The copy is read after the original is emptied, so it must hold entries of its own.
	hHash.Reset ();
	iExpected = 0;
	for ( const auto & tEntry : hCopy )
	{
		EXPECT_EQ ( iExpected, tEntry.m_tValue );
		iExpected += 3;
	}
	EXPECT_EQ ( 600, iExpected );
}

TEST ( CVexHash, TakesEveryKey )
{
	CVexHash<int> hHash ( 256 );
	EXPECT_EQ ( nullptr, hHash.Find ( INT64_MAX ) );
	EXPECT_TRUE ( hHash.Add ( INT64_MAX, 7 ) );
	EXPECT_TRUE ( hHash.Add ( INT64_MAX - 1, 8 ) );
	for ( int i = 0; i < 300; i++ )
		hHash.Add ( i, i );
	EXPECT_EQ ( 7, *hHash.Find ( INT64_MAX ) );
	EXPECT_EQ ( 8, *hHash.Find ( INT64_MAX - 1 ) );
	EXPECT_FALSE ( hHash.Add ( INT64_MAX, 9 ) );
	EXPECT_TRUE ( hHash.Delete ( INT64_MAX ) );
	EXPECT_EQ ( nullptr, hHash.Find ( INT64_MAX ) );
}

TEST ( CVexHash, AgreesWithAMapUnderRandomOperations )
{
	std::mt19937_64 tRandom ( 42 );
	CVexHash<int> hHash ( 0 );
	std::map<int64_t, int> dModel;
	for ( int i = 0; i < 200000; i++ )
	{
		// Shifts about half of the drawn keys into the upper 32 bits, where their lower halves are
		// all zero. Few distinct keys make repeated adds and successful deletes common.
		int64_t iKey = int64_t ( tRandom () % 500 ) << ( tRandom () % 2 * 32 );
		if ( tRandom () % 2 )
		{
			ASSERT_EQ ( dModel.emplace ( iKey, i ).second, hHash.Add ( iKey, i ) );
		}
		else
		{
			ASSERT_EQ ( dModel.erase ( iKey ) != 0, hHash.Delete ( iKey ) );
		}
		ASSERT_EQ ( int ( dModel.size () ), hHash.GetLength () );
	}
	for ( const auto & [iKey, iValue] : dModel )
		ASSERT_EQ ( iValue, *hHash.Find ( iKey ) );
}

TEST ( CVexHash, DoesNotGrowWithWhatWasDeleted )
{
	static int iSlots = 0;
	struct Counted_t
	{
		Counted_t () { iSlots++; }
		Counted_t ( const Counted_t & ) { iSlots++; }
		Counted_t & operator= ( const Counted_t & ) = default;
		~Counted_t () { iSlots--; }
	};
	CVexHash<Counted_t> hHash ( 16 );
	for ( int i = 0; i < 100000; i++ )
	{
		hHash.Acquire ( i );
		// Leaves the ten newest keys: the last round adds 99999 and deletes 99989. In the first
		// ten rounds the key is negative and not there.
		hHash.Delete ( i - 10 );
	}
	EXPECT_EQ ( 10, hHash.GetLength () );
	EXPECT_LT ( iSlots, 100 );
}
