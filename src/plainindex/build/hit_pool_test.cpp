/*
 * Pushes small sets of hits through HitPool_c, writes them as runs to a temporary file and reads
 * them back with CVexBin, comparing the result as text. RunTest_t holds the folder, the file and a
 * dictionary with keywords off; its WriteAndRead() makes a fresh pool for each call and appends
 * one run to the file. Other tests look at the raw bytes, at runs that are cut short and at the
 * memory that joining documents takes.
 */
#include "plainindex/build/hit_pool.h"

#include "base/file.h"
#include "base/test_folder.h"
#include "text/dictionary/dictionary.h"
#include "text/dictionary/run_reader.h"

#include <gtest/gtest.h>
#include <random>
#include <sys/resource.h>
#include <tuple>
#include <vector>

namespace
{
/// A hit as text: word, document, position.
std::string ToText ( uint64_t uWord, uint64_t uDoc, uint32_t uPos )
{
	char sText[100];
	snprintf ( sText, sizeof ( sText ), "%lu %lu %x", uWord, uDoc, uPos );
	return sText;
}

// The order of the members matters: m_tFile is opened from m_tFolder and m_sError, so both must be
// declared before it.
struct RunTest_t
{
	TestFolder_c m_tFolder;
	CVexString m_sError;
	CVexAutofile m_tFile{ m_tFolder.Path ( "runs" ), O_RDWR | O_CREAT | O_TRUNC, m_sError };
	CVexRefcountedPtr<CVexDict> m_pDict;

	RunTest_t ()
	{
		CVexDictSettings tSettings;
		tSettings.m_bKeywordsDict = false;
		m_pDict = vexCreateDictionaryCRC ( tSettings, nullptr, nullptr, "test", false, m_sError );
	}

	// Each hit is a batch of its own, so a list has to survive many calls of Add(). Hits are given
	// as document, word, position, but come back as text with the word first.
	std::vector<std::string> WriteAndRead ( std::vector<CVexWordHit> dHits )
	{
		HitPool_c tPool ( m_pDict.Ptr (), 0, m_sError );
		EXPECT_TRUE ( tPool.Alloc ( 1 << 20 ) );
		for ( CVexWordHit & tHit : dHits )
			EXPECT_TRUE ( tPool.Add ( { &tHit, 1 } ) );
		CVexBin tRun;
		// The run begins where the descriptor stands, so this is read before WriteRun() moves it.
		tRun.m_iFilePos = lseek ( m_tFile.GetFD (), 0, SEEK_CUR );
		tRun.m_iFileLeft = tPool.WriteRun ( m_tFile.GetFD () );
		int64_t iEnd = tRun.m_iFilePos + tRun.m_iFileLeft;
		int64_t iOffset = -1;
		tRun.Init ( m_tFile.GetFD (), &iOffset, 8192 );

		std::vector<std::string> dRead;
		// ReadHit() refills the hit that this reference names, so the loop can ignore what later
		// calls return. Word id 0 ends it, after an error too, hence the check below.
		const CVexAggregateHit & tHit = tRun.ReadHit ();
		for ( ; tHit.m_uWordID; tRun.ReadHit () )
			dRead.push_back ( ToText ( tHit.m_uWordID, tHit.m_uDocID, tHit.m_uWordPos ) );
		EXPECT_FALSE ( tRun.IsError () );
		// Reading in blocks leaves the descriptor wherever the last block ended. The next run must
		// follow this one.
		lseek ( m_tFile.GetFD (), iEnd, SEEK_SET );
		return dRead;
	}
};
} // namespace

TEST ( HitPool, AreLaidOutAsReadersExpect )
{
	RunTest_t tTest;
	tTest.WriteAndRead ( { { 7, 5, HitPos::Create ( 1, 3 ) }, { 7, 5, HitPos::Create ( 1, 7 ) } } );
	// After the two leading zeros come word 5 and document 7. The 4 is the distance from position
	// 3 to position 7, and the three zeros close the document, the word and the run.
	EXPECT_EQ ( std::string ( "\0\0\5\7\15\4\0\0\0", 9 ), tTest.m_tFolder.ReadText ( "runs" ) );
}

TEST ( HitPool, KeepHitsWithoutPositionAndTwinsApart )
{
	using List_t = std::vector<std::string>;
	RunTest_t tTest;
	// Position 0 would read as the end of a document, so it comes back with the end-of-field flag
	// alone, as 800000.
	EXPECT_EQ ( List_t ( { "5 7 800000", "6 7 2", "9 8 4" } ),
		tTest.WriteAndRead ( { { 7, 5, 0 }, { 7, 6, 2 }, { 8, 9, 4 } } ) );
	// 800001 and 1 are one place, and the flagged hit stays. 800003 is another place and stays as
	// well.
	EXPECT_EQ ( List_t ( { "5 7 800001", "5 7 800003" } ),
		tTest.WriteAndRead ( { { 7, 5, 0x800001 }, { 7, 5, 1 }, { 7, 5, 0x800003 } } ) );
}

// The end of a run is a number like others: what a cut file lacks must not pass for it.
TEST ( HitPool, ACutRunIsAnError )
{
	RunTest_t tTest;
	std::vector<CVexWordHit> dHits;
	// A distance of 1000 needs more than one byte, so some cuts fall inside a number.
	for ( uint32_t i = 1; i <= 5; i++ )
		dHits.push_back ( { 1000 * i, 5, 3 } );
	tTest.WriteAndRead ( dHits );
	const int64_t iWhole = int64_t ( tTest.m_tFolder.ReadText ( "runs" ).size () );
	// The file only ever shrinks here, so one written run serves for all cuts.
	for ( int64_t iCut = iWhole - 1; iCut > 0; iCut-- )
		for ( bool bKnownLength : { true, false } )
		{
			ASSERT_EQ ( 0, ftruncate ( tTest.m_tFile.GetFD (), iCut ) );
			CVexBin tRun;
			// With the whole length the reader expects bytes that the file lacks; with the cut
			// length its input ends as announced, but without the closing zeros.
			tRun.m_iFileLeft = bKnownLength ? iWhole : iCut;
			int64_t iOffset = -1;
			tRun.Init ( tTest.m_tFile.GetFD (), &iOffset, 8192 );
			while ( tRun.ReadHit ().m_uWordID )
				;
			EXPECT_TRUE ( tRun.IsError () ) << iCut;
		}
}

TEST ( HitPool, GiveBackWhatSortingAndDroppingTwinsLeaves )
{
	std::mt19937 tRandom ( 11 );
	RunTest_t tTest;
	for ( int iRound = 0; iRound < 3000; iRound++ )
	{
		std::vector<CVexWordHit> dHits;
		// The limit is drawn anew on each pass, which makes short lists more frequent than long
		// ones. Four documents and twelve words give many repeats, and word ids near 1, 2^30 and
		// 2^60 give distances of very different size.
		for ( uint32_t i = 0; i < 1 + tRandom () % 60; i++ )
			dHits.push_back ( { 1 + tRandom () % 4, uint64_t ( 1 ) << tRandom () % 3 * 30 | tRandom () % 4 << 1 | 1,
				HitPos::Create ( int ( tRandom () % 3 * 100 ), tRandom () % 5 ) |
					( tRandom () % 4 ? 0 : HitPos::END_FLAG ) } );
		std::vector<CVexWordHit> dCollected = dHits;
		auto fnKey = [] ( const CVexWordHit & t )
		{ return std::tuple ( t.m_uWordID, t.m_uDocID, vexHitPlace ( t.m_uWordPos ) ); };
		// Hits with equal keys are equal in all three values, so an unstable sort does no harm.
		std::sort ( dHits.begin (), dHits.end (),
			[&] ( const CVexWordHit & a, const CVexWordHit & b ) { return fnKey ( a ) < fnKey ( b ); } );
		// Odd rounds add the hits in order, even ones as they were drawn, so both sorted and
		// unsorted lists are met.
		if ( iRound % 2 )
			dCollected = dHits;

		std::vector<std::string> dExpected;
		const CVexWordHit * pLast = nullptr;
		for ( const CVexWordHit & tHit : dHits )
		{
			// The flag is left out of the comparison. As the flagged hit sorts first, it is the
			// one that stays.
			const bool bTwin = pLast && pLast->m_uWordID == tHit.m_uWordID && pLast->m_uDocID == tHit.m_uDocID &&
							   !( ( pLast->m_uWordPos ^ tHit.m_uWordPos ) & ~HitPos::END_FLAG );
			if ( !bTwin )
				dExpected.push_back (
					ToText ( tHit.m_uWordID, tHit.m_uDocID, tHit.m_uWordPos ? tHit.m_uWordPos : HitPos::END_FLAG ) );
			pLast = &tHit;
		}
		ASSERT_EQ ( dExpected, tTest.WriteAndRead ( dCollected ) ) << iRound;
	}
}

TEST ( HitPool, JoinDocumentsThatComeTwiceWithLittleMemory )
{
	static constexpr uint64_t DOCS = 100000;
	RunTest_t tTest;
	HitPool_c tPool ( tTest.m_pDict.Ptr (), 0, tTest.m_sError );
	ASSERT_TRUE ( tPool.Alloc ( 32 << 20 ) );
	// The second field starts again at document 1 after document 100000, so the single list is out
	// of order and holds each document in two parts, 6,000,000 hits in all.
	for ( const int iField : { 0, 1 } )
		for ( uint64_t uDoc = 1; uDoc <= DOCS; uDoc++ )
		{
			CVexWordHit dHits[30];
			for ( uint32_t i = 0; i < std::size ( dHits ); i++ )
				dHits[i] = { uDoc, 1, HitPos::Create ( iField, 1 + i ) };
			ASSERT_TRUE ( tPool.Add ( { dHits, int64_t ( std::size ( dHits ) ) } ) );
		}

	const auto fnPeak = []
	{
		rusage tUsage;
		getrusage ( RUSAGE_SELF, &tUsage );
		// Linux gives the peak in kilobytes. It never falls, so the difference below shows just
		// what WriteRun() adds to the peak reached while filling the pool.
		return tUsage.ru_maxrss / 1024;
	};
	const long iBefore = fnPeak ();
	EXPECT_LT ( 0, tPool.WriteRun ( tTest.m_tFile.GetFD () ) ) << tTest.m_sError.scstr ();
	EXPECT_GT ( 80, fnPeak () - iBefore ) << "MB";
}
