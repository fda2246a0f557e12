/*
 * Checks how the byte limit of a transaction works, from refusing a document to loading a longer
 * transaction from the log, and that a rollback returns memory. Most tests lower the shared static
 * limit through a fixture, so that a few small documents reach it, and then add, commit and look
 * at what the index holds. The memory test does without the fixture, because it needs a
 * transaction far above the lowered limit.
 */
#include "rt/disk_chunk_writer.h"
#include "rt/logged_fixture.h"

#include <fstream>
#include <functional>
#include <thread>
#include <unistd.h>

namespace
{
class TransactionLimit : public testing::Test
{
protected:
	void SetUp () override { RtAccum_t::m_iMaxBytes = 10000; }
	void TearDown () override { RtAccum_t::m_iMaxBytes = m_iUsual; }

private:
	// Set when the object is made, before SetUp() changes the limit. Each test gets a new object,
	// so TearDown() can undo whatever a test did to the static value.
	const int64_t m_iUsual = RtAccum_t::m_iMaxBytes;
};
} // namespace

TEST_F ( TransactionLimit, CountsAllParts )
{
	// Each case fills the 10000 bytes mainly with one kind of data. Ten texts of 1000 bytes would
	// use all of it and leave nothing for their rows, so exactly 9 fit.
	const struct
	{
		const char * m_sPart;
		std::function<LiveDoc_t ( uint64_t )> m_fnMake;
		int m_iLeast; ///< documents that have room
		int m_iMost;
	} dCases[] = { { "rows",
					   [] ( uint64_t uID ) {
						   return LiveDoc_t{ uID, "" };
					   },
					   150, 300 },
		{ "hits",
			[] ( uint64_t uID ) {
				return LiveDoc_t{ uID, "a a a a a a a a" };
			},
			30, 50 },
		{ "words",
			[] ( uint64_t uID ) {
				return LiveDoc_t{ uID, std::string ( 36, 'a' ) + std::to_string ( uID ) };
			},
			85, 110 },
		{ "texts",
			[] ( uint64_t uID ) {
				return LiveDoc_t{ uID, "", 0, std::string ( 1000, 'x' ) };
			},
			9, 9 },
		{ "lists",
			[] ( uint64_t uID )
			{
				LiveDoc_t tDoc{ uID, "" };
				for ( uint32_t uCat = 0; uCat < 250; uCat++ )
					tDoc.m_dCats.push_back ( uCat );
				return tDoc;
			},
			9, 9 } };
	LiveFixture_c tLive;
	tLive.Open ();
	std::vector<uint64_t> dExpected;
	uint64_t uNext = 1;
	for ( const auto & tCase : dCases )
	{
		int iAdded = 0;
		// A refused document keeps its number for the next case, so the expected ids have no gaps.
		for ( ; tLive.Add ( tCase.m_fnMake ( uNext ) ); uNext++, iAdded++ )
			dExpected.push_back ( uNext );
		EXPECT_EQ ( 0u, std::string ( tLive.m_sError.scstr () ).find ( "transaction too long (" ) )
			<< tLive.m_sError.scstr ();
		EXPECT_LE ( tCase.m_iLeast, iAdded ) << tCase.m_sPart;
		EXPECT_GE ( tCase.m_iMost, iAdded ) << tCase.m_sPart;
		// what came before stays
		EXPECT_EQ ( 0, tLive.Commit () ) << tLive.m_sError.scstr ();
		EXPECT_EQ ( dExpected, tLive.Ids () ) << tCase.m_sPart;
	}
	// One id given a thousand times takes room a thousand times, though it names one document.
	const std::vector<uint64_t> dMany ( 1000, 1 );
	EXPECT_FALSE ( tLive.Index ().DeleteDocument ( { dMany.data (), 1000 }, tLive.m_sError ) );
	EXPECT_EQ ( 1, tLive.Delete ( { 1 } ) );
}

TEST_F ( TransactionLimit, TakesNoRoomForARefusedDocument )
{
	LiveFixture_c tLive;
	tLive.Open ();
	std::string sWords;
	for ( int i = 0; i < 400; i++ )
		sWords += "word" + std::to_string ( i ) + " ";
	for ( int i = 0; i < 10; i++ )
		EXPECT_FALSE ( tLive.Add ( { 1, sWords + std::to_string ( i ) } ) );
	// The first 1500 characters hold word0 to word200 and a stray "wo". This fits only if the ten
	// refused documents left none of their words behind.
	EXPECT_TRUE ( tLive.Add ( { 2, sWords.substr ( 0, 1500 ) } ) ) << tLive.m_sError.scstr ();
	EXPECT_FALSE ( tLive.Add ( { 3, sWords } ) );
	EXPECT_TRUE ( tLive.Add ( { 4, "word1 word299 other" } ) ) << tLive.m_sError.scstr ();
	EXPECT_EQ ( 0, tLive.Commit () );
	// Documents 1 and 3 were refused, so word298 finds nothing, and word299 is found only through
	// document 4, which came after them.
	for ( const auto & [sQuery, sFound] : std::map<std::string, std::string>{
			  { "word1", "2 4" }, { "word299", "4" }, { "other", "4" }, { "word150", "2" }, { "word298", "" } } )
	{
		CVexQuery tQuery;
		tQuery.m_sQuery = sQuery.c_str ();
		tQuery.m_eRanker = VEX_RANK_NONE;
		EXPECT_EQ ( sFound, tLive.Search ( tQuery ) ) << sQuery;
	}
}

TEST_F ( TransactionLimit, BringsBackLongerOnesAsDiskChunks )
{
	LoggedFixture_c tTest;
	LiveFixture_c & tLive = tTest.m_tLive;
	// Room for 100000 bytes lets the 20 long texts pass as one transaction. At the next start the
	// limit is 10000 again: they become a disk chunk, while document 21 fits into a RAM segment.
	RtAccum_t::m_iMaxBytes *= 10;
	tTest.Start ();
	for ( uint64_t uID = 1; uID <= 20; uID++ )
		ASSERT_TRUE ( tLive.Add ( { uID, "red fox", 0, std::string ( 1000, 'x' ) } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	ASSERT_TRUE ( tLive.Add ( { 21, "red fox" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	tTest.Kill ();
	RtAccum_t::m_iMaxBytes /= 10;
	tTest.Check ();
	tTest.Start ();
	EXPECT_EQ ( 21u, tLive.Ids ().size () );
	EXPECT_EQ ( 1, tLive.Index ().GetReaderChunks ().m_dDiskChunks.GetLength () );
	EXPECT_EQ ( 1, tLive.Index ().GetReaderChunks ().m_dRamSegs.GetLength () );
}

#ifndef VEX_SANITIZED // a sanitizer keeps what was freed
TEST ( Transaction, GivesBackTheMemoryOfALargeOne )
{
	const auto fnMegabytes = []
	{
		int64_t iPages = 0;
		// The second number is the resident size, in pages; it overwrites the first.
		std::ifstream ( "/proc/self/statm" ) >> iPages >> iPages;
		return iPages * getpagesize () >> 20;
	};
	const auto fnTransaction = [&] ( const char * sDict )
	{
		LiveFixture_c tLive ( sDict );
		tLive.Open ();
		std::string sWords;
		for ( int i = 0; i < 2000; i++ )
			sWords += " word" + std::to_string ( i );
		const int64_t iBefore = fnMegabytes ();
		for ( uint64_t uID = 1; uID <= 1500; uID++ )
			ASSERT_TRUE ( tLive.Add ( { uID, sWords } ) );
		const int64_t iFilled = fnMegabytes ();
		EXPECT_LT ( iBefore + 60, iFilled ) << sDict;
		tLive.Index ().RollBack ();
		// At least half of the growth must be gone: from 20 to 120 megabytes, less than 70 may
		// remain.
		EXPECT_GT ( ( iBefore + iFilled ) / 2, fnMegabytes () ) << sDict;
	};
	// A new thread has an accumulator of its own, so neither run finds room left by an earlier
	// one.
	for ( const char * sDict : { "dict = keywords", "dict = crc" } )
		std::thread ( fnTransaction, sDict ).join ();
}
#endif

TEST_F ( TransactionLimit, LeavesRoomForOneMoreInEachChunk )
{
	LiveFixture_c tLive;
	// This leaves 20000 bytes before one more transaction of full length might not fit into a
	// chunk. Three texts make 18000, the fourth 24000, so only that one leads to a disk chunk.
	RtAccum_t::m_iMaxBytes = MAX_CHUNK_TEXTS - 20000;
	tLive.Open ();
	const auto fnChunks = [&] { return tLive.Index ().GetReaderChunks ().m_dDiskChunks.GetLength (); };
	for ( uint64_t uID = 1; uID <= 4; uID++ )
	{
		EXPECT_EQ ( 0, fnChunks () );
		ASSERT_TRUE ( tLive.Add ( { uID, "red fox", 0, std::string ( 6000, 'x' ) } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
	}
	EXPECT_EQ ( 1, fnChunks () );
}
