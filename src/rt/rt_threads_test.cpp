/*
 * Runs searches, commits, updates, saves, merges, schema changes and attaches of real-time indexes
 * against each other in threads, and checks that nothing is lost, doubled or mixed up. Many of
 * these meetings need a slow disk: throttling, which is one setting for the whole process,
 * stretches a rebuild, and the appearance of one of its files tells the other thread to act.
 * Longer tests let threads loop until a shared flag is set, and keep models of what was committed.
 * The flag has to be set and the threads joined before results that they share are compared.
 * Reopening or restarting the index then shows whether the files, with the log where there is one,
 * hold the same as memory did.
 */
#include "base/io_throttle.h"
#include "base/json/test_json_text.h"
#include "index/attr_update.h"
#include "index/keywords.h"
#include "plainindex/index_texts.h"
#include "plainindex/update_arena.h"
#include "rt/logged_fixture.h"
#include "rt/reconfigure.h"
#include "text/common_settings.h"
#include "text/morphology/test_lexicon.h"

#include <atomic>
#include <cstring>
#include <functional>
#include <numeric>
#include <optional>
#include <random>
#include <thread>

// Replaces 40 documents 15 times each while one thread saves and merges and another one searches.
// A replacement kills the old version and adds the new one in one commit, so a search has to see
// exactly one of the two: a missing id or a double one changes the size or the order of the list.
TEST ( RtThreads, SearchesNeverMissADocumentThatIsReplaced )
{
	constexpr uint64_t DOCUMENTS = 40;
	LiveFixture_c tLive;
	tLive.Open ();
	for ( uint64_t uID = 1; uID <= DOCUMENTS; uID++ )
		ASSERT_TRUE ( tLive.Add ( { uID, "first" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );

	std::atomic<bool> bDone{ false };
	std::thread tSaves (
		[&]
		{
			// The thread has an error string of its own, as the main thread's commits report
			// theirs in the fixture.
			CVexString sError;
			while ( !bDone )
				EXPECT_TRUE ( tLive.Index ().ForceDiskChunk ( sError ) && tLive.Index ().Optimize ( sError ) &&
							  tLive.Index ().ForceRamFlush ( false, sError ) )
					<< sError.scstr ();
		} );
	std::thread tSearches (
		[&]
		{
			while ( !bDone )
			{
				const std::vector<uint64_t> dIds = tLive.Ids ();
				ASSERT_EQ ( DOCUMENTS, dIds.size () );
				for ( uint64_t i = 0; i < DOCUMENTS; i++ )
					ASSERT_EQ ( i + 1, dIds[i] );
			}
		} );
	for ( uint32_t i = 0; i < 600; i++ )
	{
		// From here to the joins only EXPECT is used. ASSERT would return from the test, and
		// destroying a thread that was not joined ends the process.
		EXPECT_TRUE ( tLive.Add ( { 1 + i % DOCUMENTS, "again " + std::to_string ( i ), i }, true ) );
		EXPECT_EQ ( 1, tLive.Commit () ) << i;
		// A pause after each 16th commit spreads the 600 commits over at least 380 milliseconds,
		// so that saves and merges get in between.
		if ( i % 16 == 0 )
			std::this_thread::sleep_for ( std::chrono::milliseconds ( 10 ) );
	}
	bDone = true;
	tSaves.join ();
	tSearches.join ();
	EXPECT_EQ ( int64_t ( DOCUMENTS ), tLive.Index ().GetStats ().m_iTotalDocuments );
	// Opens the index anew, so the ids now come from what was written.
	tLive.Open ();
	EXPECT_EQ ( DOCUMENTS, tLive.Ids ().size () );
}

/// Does the first thing slowly, with so many reads and writes a second, and the second one once that file is there.
template <typename REBUILD, typename MEANWHILE>
static void ActDuring (
	LiveFixture_c & tLive, int iIops, const char * sFile, const REBUILD & fnRebuild, const MEANWHILE & fnMeanwhile )
{
	// The throttling has to be set before the thread starts and is taken back only after the join,
	// so that the rebuild stays slow while fnMeanwhile runs.
	vexSetThrottling ( iIops, 0 );
	std::atomic<bool> bDone{ false };
	std::thread tRebuild (
		[&]
		{
			CVexString sError;
			EXPECT_TRUE ( fnRebuild ( tLive.Index (), sError ) ) << sError.scstr ();
			bDone = true;
		} );
	// bDone ends the wait if the rebuild fails, or is over before the file is seen. fnMeanwhile
	// then runs after the rebuild and not during it.
	while ( !bDone && !std::filesystem::exists ( tLive.m_tFolder.Folder () + "/" + sFile ) )
		std::this_thread::sleep_for ( std::chrono::milliseconds ( 1 ) );
	fnMeanwhile ();
	tRebuild.join ();
	vexSetThrottling ( 0, 0 );
}

TEST ( RtThreads, UpdatesStayWhileFilesAreWrittenAnew )
{
	// The order matters. The save turns document 2 into chunk 1, the merge then has two chunks to
	// join, and the new column is added to the chunk that the merge left.
	const struct
	{
		const char * m_sFile; ///< when it is there, the values were read
		bool ( *m_fnRebuild ) ( RtIndex_t & tIndex, CVexString & sError );
	} dCases[] = {
		{ "rt.1.vxa", [] ( RtIndex_t & tIndex, CVexString & sError ) { return tIndex.ForceDiskChunk ( sError ); } },
		{ "rt.0.tmp.vxa", [] ( RtIndex_t & tIndex, CVexString & sError ) { return tIndex.Optimize ( sError ); } },
		{ "rt.0.copy.vxa", [] ( RtIndex_t & tIndex, CVexString & sError )
			{ return tIndex.AddRemoveAttribute ( true, "stock", VEX_ATTR_INTEGER, sError ); } },
	};
	LiveFixture_c tLive ( "rt_attr_json = j" );
	tLive.Open ();
	const vex::Vector_T<uint8_t> dBlob = ParseJson ( R"({"a":0})" );
	const std::vector<uint8_t> dJson ( dBlob.begin (), dBlob.end () );
	// Document 1 goes to disk and 2 stays in memory, so that the first update reaches a chunk and
	// a segment at once.
	ASSERT_TRUE ( tLive.Add ( { 1, "red", 0, "", {}, dJson } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	ASSERT_TRUE ( tLive.Add ( { 2, "red", 0, "", {}, dJson } ) );
	ASSERT_EQ ( 0, tLive.Commit () );

	// of both documents
	const auto fnUpdate = [&] ( std::vector<std::pair<const char *, int64_t>> dValues )
	{
		CVexAttrUpdate tUpdate;
		for ( const auto & [sAttr, iValue] : dValues )
		{
			tUpdate.m_dAttributes.Add ( sAttr );
			tUpdate.m_dTypes.Add ( VEX_ATTR_BIGINT );
			// A 64-bit value takes two words of the pool, the low one first.
			tUpdate.m_dPool.Add ( uint32_t ( iValue ) );
			tUpdate.m_dPool.Add ( uint32_t ( iValue >> 32 ) );
		}
		for ( uint64_t uID : { 1, 2 } )
		{
			tUpdate.m_dDocids.Add ( uID );
			tUpdate.m_dRows.Add ( nullptr );
			// Both documents have offset 0 and so share one set of values in the pool.
			tUpdate.m_dRowOffset.Add ( 0 );
		}
		EXPECT_EQ ( 2, tLive.Index ().UpdateAttributes ( tUpdate, -1, tLive.m_sError, tLive.m_sWarning ) )
			<< tLive.m_sError.scstr ();
	};
	int64_t iValue = 0;
	for ( const auto & tCase : dCases )
	{
		ActDuring ( tLive, 100, tCase.m_sFile, tCase.m_fnRebuild,
			[&]
			{
				std::this_thread::sleep_for ( std::chrono::milliseconds ( 5 ) );
				// In the first case j.a becomes 9 and then 10, by two spellings of one path. The
				// last update sets gid to 10 too, but 1 << 40 doesn't fit where j.a is stored, so
				// j.a stays 10 while both documents still count as updated.
				iValue += 10;
				fnUpdate ( { { "j['a']", iValue - 1 } } );
				fnUpdate ( { { "j.a", iValue } } );
				fnUpdate ( { { "gid", iValue }, { "j.a", int64_t ( 1 ) << 40 } } ); // too large for its place
			} );
		// First asks the index as the rebuild left it, then the files after they are opened again.
		// Either value might survive in one of them and not in the other.
		for ( bool bReopen : { false, true } )
		{
			if ( bReopen )
				tLive.Open ();
			for ( const char * sAttr : { "gid", "j.a" } )
			{
				CVexQuery tQuery;
				tQuery.m_dFilters.Add ().m_sAttrName = sAttr;
				tQuery.m_dFilters.Last ().m_dValues.Add ( iValue );
				EXPECT_EQ ( "1 2", tLive.Search ( tQuery ) ) << sAttr << " " << tCase.m_sFile << " " << bReopen;
			}
		}
	}
}

/// Files show the new chunk already, and searches still read the old ones.
TEST ( RtThreads, UpdatesStayWhileANewChunkIsListed )
{
	LoggedFixture_c tLogged;
	tLogged.Start ();
	LiveFixture_c & tLive = tLogged.m_tLive;
	const auto fnUpdateDuring = [&] ( const auto & fnRebuild, uint32_t uGid )
	{
		// The wait is for the new list of chunks, so the update comes when the new files are
		// complete but may not be in use yet.
		ActDuring ( tLive, 20, "rt.meta.new", fnRebuild, [&] { EXPECT_EQ ( 1, UpdateGid ( tLive, 1, uGid ) ); } );
		EXPECT_EQ ( uGid, Contents ( tLive )[1] );
	};
	const auto fnSave = [] ( RtIndex_t & tIndex, CVexString & sError ) { return tIndex.ForceDiskChunk ( sError ); };
	ASSERT_TRUE ( tLive.Add ( { 1, "red", 1 } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	fnUpdateDuring ( fnSave, 5 );
	ASSERT_TRUE ( tLive.Add ( { 2, "red", 1 } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	ASSERT_TRUE ( fnSave ( tLive.Index (), tLive.m_sError ) ) << tLive.m_sError.scstr ();
	fnUpdateDuring ( [] ( RtIndex_t & tIndex, CVexString & sError ) { return tIndex.Optimize ( sError ); }, 6 );
	EXPECT_EQ ( 1, tLive.Index ().GetReaderChunks ().m_dDiskChunks.GetLength () );
	// The merge left a single chunk. After the restart document 1 must have the 6 that it got
	// during the merge, and neither the 1 that it was added with nor the 5 from the save.
	tLogged.Kill ();
	tLogged.Start ();
	EXPECT_EQ ( ( Model_t{ { 1, 6 }, { 2, 1 } } ), Contents ( tLive ) );
}

/// The log forgets what a save has, and the merged files are made of older values.
TEST ( RtThreads, MergedFilesHaveTheUpdatesThatTheLogForgot )
{
	LoggedFixture_c tLogged;
	tLogged.Start ();
	LiveFixture_c & tLive = tLogged.m_tLive;
	for ( uint64_t uID : { 1, 2 } )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "red", 1 } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	}
	ActDuring (
		tLive, 20, "rt.0.tmp.vxd",
		[] ( RtIndex_t & tIndex, CVexString & sError ) { return tIndex.Optimize ( sError ); },
		[&]
		{
			// The update of document 1 comes before the flush, after which the log no longer has
			// it, so only the merged files can bring it back. The update of document 2 comes after
			// the flush and is still in the log. Both documents must have their new values after
			// the restart.
			EXPECT_EQ ( 1, UpdateGid ( tLive, 1, 5 ) );
			EXPECT_TRUE ( tLive.Index ().ForceRamFlush ( false, tLive.m_sError ) ) << tLive.m_sError.scstr ();
			EXPECT_EQ ( 1, UpdateGid ( tLive, 2, 6 ) );
		} );
	EXPECT_EQ ( 1, tLive.Index ().GetReaderChunks ().m_dDiskChunks.GetLength () );
	tLogged.Kill ();
	tLogged.Start ();
	EXPECT_EQ ( ( Model_t{ { 1, 5 }, { 2, 6 } } ), Contents ( tLive ) );
}

TEST ( RtThreads, ListsOfDocumentsThatAreBeingSavedNeedNoRoom )
{
	constexpr uint64_t DOCUMENTS = 400;
	// The arena gets no room for updated lists, so whatever succeeds below does so without it. A
	// null pointer means that there was no error.
	ASSERT_EQ ( nullptr, vexArenaInit ( 0 ) );
	LoggedFixture_c tLogged;
	tLogged.Start ();
	LiveFixture_c & tLive = tLogged.m_tLive;
	std::vector<uint64_t> dIds;
	for ( uint64_t uID = 1; uID <= DOCUMENTS; uID++ )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "red" } ) );
		dIds.push_back ( uID );
	}
	ASSERT_EQ ( 0, tLive.Commit () );
	// The values run from 7 to 3006, so a search for 3006 finds just the documents that got the
	// whole list.
	std::vector<uint32_t> dLong ( 3000 ); // more than a page has room for
	std::iota ( dLong.begin (), dLong.end (), 7 );
	ActDuring (
		tLive, 20, "rt.0.vxa",
		[] ( RtIndex_t & tIndex, CVexString & sError ) { return tIndex.ForceDiskChunk ( sError ); },
		[&]
		{
			// All 400 documents first get the list { 5 }, and then 1 and 2 get the long one in its
			// place. That leaves 398 with 5.
			EXPECT_EQ ( int ( DOCUMENTS ), UpdateCats ( tLive, dIds, { 5 } ) );
			EXPECT_EQ ( 2, UpdateCats ( tLive, { 1, 2 }, dLong ) );
		} );
	const auto fnExpectAll = [&]
	{
		EXPECT_EQ ( DOCUMENTS - 2, CountWith ( tLive, "cats", 5 ) );
		// The gid is expected to be 5 for the same 398 documents, as UpdateCats sets it together
		// with the list.
		EXPECT_EQ ( DOCUMENTS - 2, CountWith ( tLive, "gid", 5 ) );
		EXPECT_EQ ( 2u, CountWith ( tLive, "cats", 3006 ) );
		EXPECT_EQ ( 0, tLive.Index ().DebugCheck ( stdout ) );
	};
	fnExpectAll ();
	// The documents are saved now, so a list of 1000 values would need room in the arena and is
	// refused. The checks after the restart still count document 3 among those with 5: a refused
	// update changes nothing.
	EXPECT_EQ ( -1, UpdateCats ( tLive, { 3 }, { dLong.begin (), dLong.begin () + 1000 } ) );
	EXPECT_STREQ ( "out of pool memory on MVA update", tLive.m_sError.scstr () );
	tLogged.Kill ();
	tLogged.Start ();
	fnExpectAll ();
	// Adding a column writes the rows anew, so the updated lists have to move along with them. The
	// restart after it shows that they did.
	EXPECT_TRUE ( tLive.Index ().AddRemoveAttribute ( true, "stock", VEX_ATTR_INTEGER, tLive.m_sError ) )
		<< tLive.m_sError.scstr ();
	tLogged.Stop ();
	tLogged.Start ();
	fnExpectAll ();
}

/// Rows refer to updated lists, which lie in another file.
TEST ( RtThreads, ListsThatAreUpdatedWhileRowsAreSavedFitTheRows )
{
	constexpr uint64_t DOCUMENTS = 4000;
	ASSERT_EQ ( nullptr, vexArenaInit ( 16 << 20 ) );
	std::string sColumns; // the rows are written part by part
	for ( int i = 0; i < 100; i++ )
		sColumns += "rt_attr_uint = a" + std::to_string ( i ) + "\n";
	LoggedFixture_c tLogged ( "", false, sColumns );
	tLogged.Start ();
	LiveFixture_c & tLive = tLogged.m_tLive;
	for ( uint64_t uID = 1; uID <= DOCUMENTS; uID++ )
		ASSERT_TRUE ( tLive.Add ( { uID, "red", 0, "", { 3 } } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	// Gives SaveAttributes something to write; without a changed row the file that the wait is for
	// might not appear.
	ASSERT_EQ ( 1, UpdateGid ( tLive, 1, 5 ) );

	ActDuring (
		tLive, 10, "rt.0.vxa.tmpnew",
		[] ( RtIndex_t & tIndex, CVexString & sError ) { return tIndex.SaveAttributes ( sError ); },
		[&] {
			// This is the last document, so that its row is likely to be still unwritten when the
			// list changes. The row in the file must not refer to a list that the file of lists
			// doesn't have.
			EXPECT_EQ ( 1, UpdateCats ( tLive, { DOCUMENTS }, { 3, 9 } ) );
		} );
	tLogged.Kill ();
	tLogged.Start ();
	EXPECT_EQ ( 0, tLive.Index ().DebugCheck ( stdout ) );
	// Document 4000 has 3 in its old list as well as in the new one, so the count is 4000
	// whichever of the two the restart brings back.
	EXPECT_EQ ( DOCUMENTS, CountWith ( tLive, "cats", 3 ) );
}

/// They are saved part by part.
TEST ( RtThreads, JsonThatIsUpdatedWhileItIsSavedStays )
{
	constexpr uint64_t DOCUMENTS = 3000;
	LoggedFixture_c tLogged ( "", true, "rt_attr_json = j" );
	tLogged.Start ();
	LiveFixture_c & tLive = tLogged.m_tLive;
	// Each text is 3000 bytes long, which makes about 9 MB for the 3000 documents, too much for a
	// single write.
	const vex::Vector_T<uint8_t> dBlob =
		ParseJson ( ( R"({"a":0,"t":")" + std::string ( 3000, 'x' ) + "\"}" ).c_str () );
	for ( uint64_t uID = 1; uID <= DOCUMENTS; uID++ )
		ASSERT_TRUE ( tLive.Add ( { uID, "red", 0, "", {}, { dBlob.begin (), dBlob.end () } } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();

	// Updates each tenth document from uFrom on, which is 300 of the 3000. They share one value in
	// the pool, as their offsets are all 0.
	const auto fnUpdate = [&] ( uint64_t uFrom, uint32_t uValue )
	{
		CVexAttrUpdate tUpdate;
		tUpdate.m_dAttributes.Add ( "j.a" );
		tUpdate.m_dTypes.Add ( VEX_ATTR_INTEGER );
		tUpdate.m_dPool.Add ( uValue );
		for ( uint64_t uID = uFrom; uID <= DOCUMENTS; uID += 10 )
		{
			tUpdate.m_dDocids.Add ( uID );
			tUpdate.m_dRows.Add ( nullptr );
			tUpdate.m_dRowOffset.Add ( 0 );
		}
		EXPECT_EQ (
			int ( DOCUMENTS / 10 ), tLive.Index ().UpdateAttributes ( tUpdate, -1, tLive.m_sError, tLive.m_sWarning ) );
	};
	// Makes the attributes differ from their files, so that the flush below has something to save.
	fnUpdate ( 1, 5 );
	const auto fnSave = [] ( RtIndex_t & tIndex, CVexString & sError )
	{ return tIndex.ForceRamFlush ( false, sError ); };
	ActDuring ( tLive, 10, "rt.0.vxs.tmpnew", fnSave,
		[&]
		{
			// The ten starts reach ten times 300 documents, and each document is updated once.
			// Some are changed before the save has come to them and others after it, and both have
			// to end with 7.
			for ( uint64_t uFrom = 1; uFrom <= 10; uFrom++ )
				fnUpdate ( uFrom, 7 );
		} );
	EXPECT_TRUE ( fnSave ( tLive.Index (), tLive.m_sError ) ) << tLive.m_sError.scstr (); // the log forgets them
	tLogged.Kill ();
	tLogged.Start ();
	EXPECT_EQ ( 0, tLive.Index ().DebugCheck ( stdout ) );
	// The second flush is over, so 7 has to come from the files. A save that took the late updates
	// for written would leave 0 or 5 in some documents.
	EXPECT_EQ ( DOCUMENTS, CountWith ( tLive, "j.a", 7 ) );
}

/// Some files are gone for a moment while a save replaces them.
TEST ( RtThreads, ChecksReadNoFilesThatAreBeingSaved )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	const auto fnSave = [] ( RtIndex_t & tIndex, CVexString & sError ) { return tIndex.SaveAttributes ( sError ); };
	vexSetThrottling ( 10, 0 );
	ASSERT_EQ ( 1, UpdateGid ( tLive, 1, 5 ) );
	ASSERT_TRUE ( fnSave ( tLive.Index (), tLive.m_sError ) ); // so that the next one has to wait
	ASSERT_EQ ( 1, UpdateGid ( tLive, 1, 6 ) );
	ActDuring ( tLive, 10, "rt.0.vxa.tmpnew", fnSave,
		[&]
		{
			EXPECT_EQ ( 0, tLive.Index ().DebugCheck ( stdout ) );
			// The temporary file was there when the check began and is gone when it returns, so
			// the check waited for the end of the save.
			EXPECT_FALSE ( std::filesystem::exists ( tLive.m_tFolder.Folder () + "/rt.0.vxa.tmpnew" ) );
		} );
}

/// The update before it was of the version that it replaced.
TEST ( RtThreads, ANewDocumentKeepsItsValuesWhileAnAttributeIsAdded )
{
	LiveFixture_c tLive;
	tLive.Open ();
	ASSERT_TRUE ( tLive.Add ( { 1, "red", 5 } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );

	// Slows down the copy that gets the new column, so that the update and the replacement fall
	// between its start and its end.
	vexSetThrottling ( 20, 0 );
	std::thread tAdd (
		[&]
		{
			CVexString sError;
			EXPECT_TRUE ( tLive.Index ().AddRemoveAttribute ( true, "stock", VEX_ATTR_INTEGER, sError ) )
				<< sError.scstr ();
		} );
	while ( !std::filesystem::exists ( tLive.m_tFolder.Folder () + "/rt.0.copy.vxa" ) )
		std::this_thread::sleep_for ( std::chrono::milliseconds ( 1 ) );
	// This changes the old version of document 1, which is in the chunk that is being copied. It
	// has to be repeated on the copy, but it belongs to that version only.
	EXPECT_EQ ( 1, UpdateGid ( tLive, 1, 6 ) );
	// The new version has the same id and gid 7. If the update were applied by id once more when
	// the copy is ready, the document would get 6.
	EXPECT_TRUE ( tLive.Add ( { 1, "red", 7 }, true ) );
	EXPECT_EQ ( 1, tLive.Commit () ) << tLive.m_sError.scstr ();
	tAdd.join ();
	vexSetThrottling ( 0, 0 );
	CVexQuery tQuery;
	tQuery.m_dFilters.Add ().m_sAttrName = "gid";
	tQuery.m_dFilters.Last ().m_dValues.Add ( 7 );
	// The answer is a single 1: the old version is dead in the copy too, and the new one kept its
	// value.
	EXPECT_EQ ( "1", tLive.Search ( tQuery ) );
}

// Deletes and replaces documents whose segment is being written. The kills have to reach both the
// segment that searches still read and the chunk that takes its place.
TEST ( RtThreads, DeletedDocumentsStayDeadWhileTheyAreSaved )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	vexSetThrottling ( 50, 0 );
	std::atomic<bool> bDone{ false };
	std::thread tSave (
		[&]
		{
			CVexString sError;
			EXPECT_TRUE ( tLive.Index ().ForceDiskChunk ( sError ) ) << sError.scstr ();
			bDone = true;
		} );
	while ( !bDone && !std::filesystem::exists ( tLive.m_tFolder.Folder () + "/rt.0.vxd" ) )
		std::this_thread::yield ();
	EXPECT_EQ ( 1, tLive.Delete ( { 2 } ) );
	// The second delete finds nothing, as the document is dead at once and not only after the
	// save.
	EXPECT_EQ ( 0, tLive.Delete ( { 2 } ) );
	EXPECT_TRUE ( tLive.Add ( { 1, "red fox", 11 }, true ) );
	EXPECT_EQ ( 1, tLive.Commit () );
	// The three commits above must not wait for the save; otherwise the rounds below would all
	// come after it.
	EXPECT_FALSE ( bDone );
	CVexQuery tQuery;
	tQuery.m_eSort = VEX_SORT_EXTENDED;
	tQuery.m_sSortBy = "@id asc";
	int iWhileSaving = 0;
	for ( bool bLast = false; !bLast; )
	{
		// Read before the searches, so the last round runs entirely after the save has ended and
		// reads the new chunk.
		bLast = bDone;
		iWhileSaving += !bLast;
		for ( const char * sText : { "", "red | fox" } )
		{
			tQuery.m_sQuery = sText;
			// Document 1 is found once although its old version is in the segment being saved, and
			// 2 is not found. This holds for the scan as well as for the words.
			ASSERT_EQ ( "1 3", tLive.Search ( tQuery ) ) << iWhileSaving;
		}
	}
	EXPECT_GT ( iWhileSaving, 0 );
	tSave.join ();
	vexSetThrottling ( 0, 0 );
	EXPECT_EQ ( 2, tLive.Index ().GetStats ().m_iTotalDocuments );
	tLive.Open ();
	// tQuery still has the text of the last round, and both documents that are left have one of
	// its words.
	EXPECT_EQ ( "1 3", tLive.Search ( tQuery ) );
}

TEST ( RtThreads, SegmentsAreMergedWhileOthersAreSaved )
{
	LiveFixture_c tLive ( "", 1 << 20 );
	tLive.Open ();
	tLive.AddAnimals ();
	// Slow enough for the save to last during the commits below, as its segments can't be merged
	// with new ones meanwhile.
	vexSetThrottling ( 5, 0 );
	std::thread tSave (
		[&]
		{
			CVexString sError;
			EXPECT_TRUE ( tLive.Index ().ForceDiskChunk ( sError ) ) << sError.scstr ();
		} );
	while ( !std::filesystem::exists ( tLive.m_tFolder.Folder () + "/rt.0.vxa" ) )
		std::this_thread::yield ();
	std::string sText;
	// 300 different words make each document large enough for its segment to take some room.
	for ( int i = 0; i < 300; i++ )
		sText += "w" + std::to_string ( i ) + " ";
	for ( uint64_t uID = 10; uID < 150; uID++ )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, sText } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
	}
	// There were 140 commits of one document each. At most 33 segments may be left, so the new
	// ones were merged while the save kept its own.
	EXPECT_GE ( 33, tLive.Index ().GetReaderChunks ().m_dRamSegs.GetLength () );
	// Taken back before the join, so that the rest of the save runs at full speed.
	vexSetThrottling ( 0, 0 );
	tSave.join ();
}

// A guard on the chunks stands for a search that lasts. Merging, deleting and truncating have to
// finish while it is held, and all in one thread: if one of them waited for the guard, the test
// would hang.
TEST ( RtThreads, NothingWaitsForSearches )
{
	LiveFixture_c tLive;
	tLive.Open ();
	RtIndex_t & tIndex = tLive.Index ();
	for ( uint64_t uID = 1; uID <= 3; uID++ )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "red fox" } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
		ASSERT_TRUE ( tIndex.ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	}
	{
		const VexChunkGuard_t tSearch = tIndex.GetReaderChunks ();
		EXPECT_TRUE ( tIndex.Optimize ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
		// A new guard sees the one merged chunk, while tSearch still refers to the three old ones.
		EXPECT_EQ ( 1, tIndex.GetReaderChunks ().m_dDiskChunks.GetLength () );
		EXPECT_EQ ( 1, tLive.Delete ( { 1 } ) );
		EXPECT_TRUE ( tIndex.Truncate ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
		EXPECT_TRUE ( tLive.Ids ().empty () );
		// it goes on with what it began with
		ASSERT_EQ ( 3, tSearch.m_dDiskChunks.GetLength () );
		// Each old chunk still counts its one document with fox, though the index has dropped
		// these chunks and their documents.
		for ( int i = 0; i < 3; i++ )
		{
			vex::Vector_T<CVexKeywordInfo> dWords;
			dWords.Add ().m_sTokenized = "fox";
			tSearch.m_dDiskChunks[i]->FillKeywords ( dWords );
			EXPECT_EQ ( 1, dWords[0].m_iDocs );
		}
	}
	// The guard is gone by now. The index has to take new documents after that, and opening it
	// again must not bring back the truncated ones.
	EXPECT_TRUE ( tLive.Add ( { 4, "red fox" } ) );
	EXPECT_EQ ( 0, tLive.Commit () );
	tLive.Open ();
	EXPECT_EQ ( std::vector<uint64_t>{ 4 }, tLive.Ids () );
}

TEST ( RtThreads, NobodyWaitsForALongSearch )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	// Optional, so that it can be let go before the end of the test.
	std::optional<VexChunkGuard_t> tLong ( tLive.Index ().GetReaderChunks () );
	std::atomic<bool> bChanged{ false };
	std::thread tChange (
		[&]
		{
			EXPECT_TRUE ( tLive.Index ().AddRemoveAttribute ( true, "stock", VEX_ATTR_INTEGER, tLive.m_sError ) );
			bChanged = true;
		} );
	// Waits for up to ten seconds. If the change were waiting for the guard, bChanged would still
	// be false afterwards.
	for ( int i = 0; i < 1000 && !bChanged; i++ )
		std::this_thread::sleep_for ( std::chrono::milliseconds ( 10 ) );
	EXPECT_TRUE ( bChanged );
	const auto fnFindColumn = [] ( const VexChunkGuard_t & tGuard )
	{ return tGuard.GetSetup ().GetMatchSchema ().GetAttr ( "stock" ) != nullptr; };
	// The old guard keeps the schema that it began with and has no stock; a guard taken now has
	// it.
	EXPECT_FALSE ( fnFindColumn ( *tLong ) );
	EXPECT_TRUE ( fnFindColumn ( tLive.Index ().GetReaderChunks () ) );
	// Let go before the join: if the change does wait for the guard, the test fails above and yet
	// comes to an end.
	tLong.reset ();
	tChange.join ();
}

TEST ( RtThreads, SearchesDontNoticeAnAttachThatFails )
{
	LiveFixture_c tOther, tLive;
	for ( LiveFixture_c * pLive : { &tOther, &tLive } )
	{
		pLive->Open ();
		pLive->AddAnimals ();
		ASSERT_TRUE ( pLive->Index ().ForceDiskChunk ( pLive->m_sError ) ) << pLive->m_sError.scstr ();
	}
	// Shared, so the chunk stays in memory for all the attaches below.
	const std::shared_ptr<const CVexIndex> pPlain = tOther.Index ().GetDiskChunk ( 0 );
	// in the way of the last file that an attach writes
	std::filesystem::create_directories ( tLive.m_tFolder.Folder () + "/rt.meta.new/folder" );

	std::atomic<bool> bDone{ false };
	std::vector<std::thread> dSearches;
	for ( int i = 0; i < 3; i++ )
		dSearches.emplace_back (
			[&]
			{
				CVexQuery tQuery;
				tQuery.m_sQuery = "red | fox";
				tQuery.m_eSort = VEX_SORT_EXTENDED;
				tQuery.m_sSortBy = "gid desc";
				// Each search has to find each animal once, with the gids 30, 20 and 10. Finding
				// fewer, or the attached ones beside the old ones, would show that an attach let
				// others see it before it was complete.
				while ( !bDone )
					ASSERT_EQ ( "3 2 1", tLive.Search ( tQuery ) );
			} );
	// Each attach does its work and fails only at the list of chunks, so it has to take everything
	// back. 300 of them make it likely that some search falls into such a moment.
	for ( int i = 0; i < 300; i++ )
		EXPECT_FALSE ( tLive.Index ().AttachDiskIndex ( *pPlain, tLive.m_sError ) );
	EXPECT_TRUE ( strstr ( tLive.m_sError.scstr (), "rt.meta.new" ) ) << tLive.m_sError.scstr ();
	bDone = true;
	for ( std::thread & tSearch : dSearches )
		tSearch.join ();
	std::filesystem::remove_all ( tLive.m_tFolder.Folder () + "/rt.meta.new" );
	// With the folder out of the way the same attach works. Its documents have the ids that are
	// there already and replace them, so there are three and not six.
	EXPECT_TRUE ( tLive.Index ().AttachDiskIndex ( *pPlain, tLive.m_sError ) ) << tLive.m_sError.scstr ();
	EXPECT_EQ ( ( std::vector<uint64_t>{ 1, 2, 3 } ), tLive.Ids () );
}

/// It looks for them while transactions go on.
TEST ( RtThreads, AnAttachedIndexReplacesWhatIsThereInTheEnd )
{
	constexpr uint64_t DOCUMENTS = 5000;
	LiveFixture_c tLive, tOther;
	tLive.Open ();
	tOther.Open ();
	std::atomic<bool> bDone{ false };
	std::thread tWriter (
		[&]
		{
			// A fixed seed gives the same sequence of changes in each run; only their timing
			// differs.
			std::mt19937 tRandom ( 3 );
			while ( !bDone )
			{
				for ( int i = 0; i < 20; i++ )
				{
					// The ids run from 1 to 10000. The even ones are also in each attached index,
					// so changes meet attached documents all the time, while the odd ones belong
					// to the writer alone.
					const uint64_t uID = 1 + tRandom () % ( 2 * DOCUMENTS );
					EXPECT_TRUE ( tRandom () % 3 ? tLive.Add ( { uID, "red fox" }, true )
												 : tLive.Index ().DeleteDocument ( { &uID, 1 }, tLive.m_sError ) );
				}
				if ( tLive.Commit () < 0 ) // the first one is attached to an empty index, and changes its settings
					tLive.Index ().RollBack ();
			}
		} );
	for ( int iRound = 0; iRound < 6; iRound++ )
	{
		ASSERT_TRUE ( tOther.Index ().Truncate ( tOther.m_sError ) ) << tOther.m_sError.scstr ();
		// Adds the even ids from 2 to 10000.
		for ( uint64_t uID = 1; uID <= DOCUMENTS; uID++ )
			ASSERT_TRUE ( tOther.Add ( { uID * 2, "red dog" } ) );
		ASSERT_EQ ( 0, tOther.Commit () );
		ASSERT_TRUE ( tOther.Index ().ForceDiskChunk ( tOther.m_sError ) ) << tOther.m_sError.scstr ();
		ASSERT_TRUE ( tLive.Index ().AttachDiskIndex ( *tOther.Index ().GetDiskChunk ( 0 ), tLive.m_sError ) )
			<< tLive.m_sError.scstr ();
	}
	bDone = true;
	tWriter.join ();
	// Contents has one entry for each id, while the statistics count documents. If an attached
	// document and an older one with its id were both alive, the two numbers would differ.
	EXPECT_EQ ( int64_t ( Contents ( tLive ).size () ), tLive.Index ().GetStats ().m_iTotalDocuments );
}

// Updates replace the lists that a search is reading.
static void SearchBesideNewLists ( bool bOnDisk )
{
	constexpr uint32_t DOCUMENTS = 8;
	// Document n has values only from n * 900 to n * 900 + 899, so a value divided by 900 names
	// its owner: 1805 belongs to document 2.
	constexpr uint32_t MAX_VALUES = 900;
	ASSERT_EQ ( nullptr, vexArenaInit ( 16 << 20 ) );
	LiveFixture_c tLive;
	tLive.Open ();
	for ( uint32_t uID = 1; uID <= DOCUMENTS; uID++ )
		ASSERT_TRUE ( tLive.Add ( { uID, "red", 0, "", { uID * MAX_VALUES } } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	if ( bOnDisk )
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	// Taken before the updates begin, so a search can go straight to the chunk as well as through
	// the index.
	const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
	CVexSchema tSchema;
	// The sorters are built from this copy, and its version goes along with each search so that
	// the index can tell which schema they were made for.
	const int64_t iSchemaVersion = tLive.Index ().CopySchema ( RowsOf_e::MATCHES, tSchema );

	std::atomic<bool> bDone{ false };
	std::atomic<uint32_t> uSearches{ 0 };
	// Only the searching thread changes it, and it is read after the join, so it need not be
	// atomic.
	int64_t iForeign = 0;
	const auto fnSearch = [&] ( const CVexIndex & tIndex )
	{
		CVexQuery tQuery;
		tQuery.m_sGroupBy = "cats"; // takes its time over each list
		// Room for a group for each of the 7200 possible values, so that no group is dropped.
		tQuery.m_iMaxMatches = DOCUMENTS * MAX_VALUES;
		CVexString sError;
		VexQueueSettings_t tSettings ( tQuery, tSchema, sError );
		const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		IVexMatchSorter * pOne = pSorter.Ptr ();
		CVexQueryResult tResult;
		const KillListVector dNone;
		CVexMultiQueryArgs tArgs ( dNone, 1 );
		tArgs.m_iSchemaVersion = iSchemaVersion;
		ASSERT_TRUE ( tIndex.MultiQuery ( &tQuery, &tResult, 1, &pOne, tArgs ) ) << tResult.m_sError.scstr ();
		const CVexAttrLocator tValue = pOne->GetSchema ()->GetAttr ( "@groupby" )->m_tLocator;
		const CVexAttrLocator tCount = pOne->GetSchema ()->GetAttr ( "@count" )->m_tLocator;
		tResult.m_tSchema = *pOne->GetSchema (); // frees what the matches own
		vexFlattenQueue ( pOne, &tResult, 0 );
		EXPECT_GE ( tResult.m_dMatches.GetLength (), int64_t ( DOCUMENTS ) );
		// Each value belongs to one document, so a group counts exactly one. Another owner or
		// another count means that a list was read after its place went to other values.
		for ( const CVexMatch & tMatch : tResult.m_dMatches )
			iForeign += tMatch.GetAttr ( tValue ) / MAX_VALUES != tMatch.m_uDocID || tMatch.GetAttr ( tCount ) != 1;
		uSearches++;
	};
	std::thread tSearches (
		[&]
		{
			while ( !bDone )
			{
				fnSearch ( tLive.Index () );
				if ( bOnDisk )
					fnSearch ( *tGuard.m_dDiskChunks[0] );
			}
		} );

	CVexAttrUpdate tUpdate;
	tUpdate.m_dAttributes.Add ( "cats" );
	tUpdate.m_dTypes.Add ( VEX_ATTR_UINT32SET );
	tUpdate.m_dDocids.Add ( 0 );
	tUpdate.m_dRows.Add ( nullptr );
	tUpdate.m_dRowOffset.Add ( 0 );
	const auto tEnd = std::chrono::steady_clock::now () + std::chrono::seconds ( 1 );
	uint32_t uSearched = 0;
	uint32_t uFirst = 0; // update of the current search
	for ( uint32_t i = 0; std::chrono::steady_clock::now () < tEnd; )
	{
		// A change of the counter means that a search has ended. At most about 500 updates are
		// made before the next one does; i grows only with an update, so waiting rounds don't
		// count.
		if ( uSearched != uSearches )
		{
			uSearched = uSearches;
			uFirst = i;
		}
		if ( i - uFirst > 500 )
		{
			std::this_thread::yield (); // a search that has to wait for its turn keeps all lists, and room is limited
			continue;
		}
		const uint32_t uID = 1 + i % DOCUMENTS;
		// Between 1 and 900 values, so that lists of very different lengths take each other's
		// place: for i = 1 document 2 gets 7919 % 900 + 1 = 720 of them.
		const uint32_t uValues = 1 + i * 7919 % MAX_VALUES;
		tUpdate.m_dDocids[0] = uID;
		tUpdate.m_dPool.Resize ( 0 );
		// The pool begins with the number of words that follow, two for each value: 720 values
		// give 1440. Each value is its low word and a high word of 0.
		tUpdate.m_dPool.Add ( uValues * 2 );
		for ( uint32_t j = 0; j < uValues; j++ )
		{
			tUpdate.m_dPool.Add ( uID * MAX_VALUES + j );
			tUpdate.m_dPool.Add ( 0 );
		}
		i++;
		CVexString sError, sWarning;
		EXPECT_EQ ( 1, tLive.Index ().UpdateAttributes ( tUpdate, -1, sError, sWarning ) ) << sError.scstr ();
	}
	bDone = true;
	tSearches.join ();
	EXPECT_GT ( uSearches, 0u );
	EXPECT_EQ ( 0, iForeign );
}
TEST ( RtThreads, SearchesGetNoListsOfOtherDocuments )
{
	// With the documents on disk, the index and the chunk are searched in turn; in memory there is
	// only the index to ask.
	for ( bool bOnDisk : { true, false } )
		SearchBesideNewLists ( bOnDisk );
}

// Beside all that changes an index each search finds every document once.
TEST ( RtThreads, EverythingAtOnce )
{
	constexpr uint64_t DOCUMENTS = 60;
	LiveFixture_c tLive ( "min_infix_len = 2" );
	tLive.Open ();
	RtIndex_t & tIndex = tLive.Index ();
	std::string sAll;
	for ( uint64_t uID = 1; uID <= DOCUMENTS; uID++ )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "red fox" } ) );
		sAll += ( uID > 1 ? " " : "" ) + std::to_string ( uID );
	}
	ASSERT_EQ ( 0, tLive.Commit () );
	CVexQuery tQuery;
	// Written so that each of the four texts used below matches: a fox by its first half, b again
	// by its second. Whatever version of a document a search sees, the answer is all 60 ids.
	tQuery.m_sQuery = "((red | a) fox) | ((red | b) again)";
	tQuery.m_bSimplify = true;
	tQuery.m_eSort = VEX_SORT_EXTENDED;
	tQuery.m_sSortBy = "@id asc";

	std::atomic<bool> bDone{ false };
	std::vector<std::thread> dThreads;
	// Runs fnStep with 0, 1, 2 and so on until bDone is set. The step is copied into the thread,
	// while bDone and what the step itself refers to have to outlive the join.
	const auto fnStart = [&] ( auto fnStep )
	{
		dThreads.emplace_back (
			[&bDone, fnStep]
			{
				for ( int i = 0; !bDone; i++ )
					fnStep ( i );
			} );
	};
	// The two errors that are allowed when the index changes between the start and the end of a
	// search or a transaction.
	const auto fnIsRefused = [] ( std::string_view sError )
	{
		return sError == "index 'rt': the schema was changed meanwhile" ||
			   sError == "index 'rt' was changed since the transaction began";
	};
	std::atomic<int> iSearches{ 0 };
	fnStart (
		[&] ( int )
		{
			const std::string sFound = tLive.Search ( tQuery );
			// A search may be refused, but a check at the end asks for at least one full answer,
			// so that refusals alone don't pass.
			iSearches += sFound == sAll;
			EXPECT_TRUE ( sFound == sAll || fnIsRefused ( sFound ) ) << sFound;
		} );
	fnStart (
		[&] ( int i )
		{
			CVexAttrUpdate tUpdate;
			tUpdate.m_dAttributes.Add ( "gid" );
			tUpdate.m_dTypes.Add ( VEX_ATTR_INTEGER );
			tUpdate.m_dPool.Add ( uint32_t ( i ) );
			CVexString sError, sWarning;
			CVexAttrUpdateEx tFound{ &tUpdate, &tIndex, &sError, &sWarning };
			CVexQuery tSmall = tQuery;
			tSmall.m_iMaxMatches = 7; // so that most updates are made while it searches
			const std::string sResult = tLive.Search ( tSmall, &tFound );
			EXPECT_TRUE ( sResult.empty () || fnIsRefused ( sResult ) ) << sResult;
			EXPECT_TRUE ( sError.IsEmpty () ) << sError.scstr ();
		} );
	fnStart (
		[&] ( int i )
		{
			CVexString sError;
			EXPECT_TRUE ( i % 3 == 0   ? tIndex.ForceDiskChunk ( sError )
						  : i % 3 == 1 ? tIndex.Optimize ( sError )
									   : tIndex.ForceRamFlush ( false, sError ) )
				<< sError.scstr ();
		} );
	fnStart (
		[&] ( int i )
		{
			CVexString sError;
			// Only this thread touches the column, adding it in even steps and removing it in odd
			// ones, so each call has something to do and has to succeed.
			EXPECT_TRUE ( tIndex.AddRemoveAttribute ( i % 2 == 0, "stock", VEX_ATTR_INTEGER, sError ) )
				<< sError.scstr ();
		} );
	fnStart (
		[&] ( int i )
		{
			CVexReconfigureSettings tSettings;
			CVexReconfigureSetup tSetup;
			CVexString sError;
			vexConfTokenizer ( tLive.Section (), tSettings.m_tTokenizer );
			vexConfDictionary ( tLive.Section (), tSettings.m_tDict );
			EXPECT_TRUE ( vexConfIndex ( tLive.Section (), tSettings.m_tIndex, sError ) );
			// The index starts without morphology and step 0 asks for stem_en, so the wanted
			// settings differ from the present ones in each step. IsSameSettings fills tSetup,
			// which Reconfigure then needs.
			tSettings.m_tDict.m_sMorphology = i % 2 ? "" : "stem_en";
			EXPECT_FALSE ( tIndex.IsSameSettings ( tSettings, tSetup, sError ) ) << sError.scstr ();
			EXPECT_TRUE ( tIndex.Reconfigure ( tSetup, sError ) ) << sError.scstr ();
		} );
	std::atomic<int> iSuggested{ 0 };
	fnStart (
		[&] ( int )
		{
			SuggestArgs_t tArgs;
			tArgs.m_sText = "agains";
			SuggestResult_t tResult;
			tIndex.GetSuggest ( tArgs, tResult );
			iSuggested += !tResult.m_dMatched.IsEmpty ();
		} );
	fnStart (
		[&] ( int )
		{
			char * sText = nullptr;
			size_t uText = 0;
			// The report goes to memory, so that it is shown only with a failure. The text is
			// complete after fclose and has to be freed by hand.
			FILE * pReport = open_memstream ( &sText, &uText );
			const int iFails = tIndex.DebugCheck ( pReport );
			fclose ( pReport );
			EXPECT_EQ ( 0, iFails ) << sText;
			free ( sText );
		} );

	static constexpr const char * TEXTS[] = { "red fox", "a fox", "b again", "red again" };
	int iCommits = 0;
	const auto tEnd = std::chrono::steady_clock::now () + std::chrono::seconds ( 3 );
	for ( uint64_t i = 0; std::chrono::steady_clock::now () < tEnd; i++ )
	{
		// The two ids are 7 apart in a ring of 60 and so differ: i = 55 gives 56 and 3. Both
		// documents exist, so a commit that is not refused kills two.
		const bool bDoneBoth = tLive.Add ( { 1 + i % DOCUMENTS, TEXTS[i % 4], 1 }, true ) &&
							   tLive.Add ( { 1 + ( i + 7 ) % DOCUMENTS, TEXTS[( i + 1 ) % 4], 2 }, true );
		const int iKilled = bDoneBoth ? tLive.Commit () : -1;
		if ( iKilled < 0 )
		{
			EXPECT_TRUE ( fnIsRefused ( tLive.m_sError.scstr () ) ) << tLive.m_sError.scstr ();
			// Drops what the refused transaction has collected; otherwise it would be part of the
			// next one.
			tIndex.RollBack ();
			continue;
		}
		EXPECT_EQ ( 2, iKilled );
		iCommits++;
	}
	bDone = true;
	for ( std::thread & tThread : dThreads )
		tThread.join ();
	EXPECT_GT ( iCommits, 0 );
	EXPECT_GT ( iSearches, 0 );
	EXPECT_GT ( iSuggested, 0 );
	EXPECT_EQ ( 0, tIndex.DebugCheck ( stdout ) );
	EXPECT_EQ ( int64_t ( DOCUMENTS ), tIndex.GetStats ().m_iTotalDocuments );
	EXPECT_EQ ( sAll, tLive.Search ( tQuery ) );
	tLive.Open ();
	EXPECT_EQ ( sAll, tLive.Search ( tQuery ) );
	EXPECT_EQ ( int64_t ( DOCUMENTS ), tLive.Index ().GetStats ().m_iTotalDocuments );
}

// Beside everything that rebuilds the index, nothing that was committed gets lost, and nothing else is there. With
// lists of their own, documents have the same value there. Some updates find no room, and then change nothing.
static void LetThreeWritersCommit ( bool bLists )
{
	// The writers have the ids 100 to 149, 150 to 199 and 200 to 249. None of them touches a
	// document of another or the animals 1 to 3, so each can keep a model of its own without a
	// lock.
	constexpr uint64_t IDS = 50; // of each writer
	constexpr uint32_t FIRST_CAT = 1000;
	LiveFixture_c tLive ( "", 1 << 20 ), tOther;
	tLive.Open ();
	tOther.Open ();
	RtIndex_t & tIndex = tLive.Index ();
	const auto fnIsRefused = [&]
	{
		const std::string_view sError = tLive.m_sError.scstr ();
		return sError == "index 'rt': the schema was changed meanwhile" ||
			   sError == "index 'rt' was changed since the transaction began";
	};
	std::atomic<bool> bDone{ false };
	std::atomic<int> iRefused{ 0 };
	Model_t dModels[3];
	std::vector<std::thread> dThreads;
	for ( uint64_t uWriter = 0; uWriter < 3; uWriter++ )
		dThreads.emplace_back (
			[&, uWriter]
			{
				Model_t & hModel = dModels[uWriter];
				std::mt19937 tRandom ( 7 + unsigned ( uWriter ) );
				for ( uint32_t uStep = 1; !bDone; uStep++ )
				{
					const uint64_t uFirst = 100 + uWriter * IDS;
					const uint64_t uID = uFirst + tRandom () % IDS;
					const uint32_t uValue = FIRST_CAT + uStep;
					if ( tRandom () % 4 == 0 )
					{
						// Up to 900 values in rising order. The first one becomes uValue, which is
						// far below 1 << 30, so the order remains.
						std::vector<uint32_t> dCats ( 1 + tRandom () % 900 );
						std::iota ( dCats.begin (), dCats.end (), 1 << 30 );
						dCats[0] = uValue;
						const int iUpdated =
							bLists ? UpdateCats ( tLive, { uID }, dCats ) : UpdateGid ( tLive, uID, uValue );
						// There is no room for the list. The model stays as it is, so the
						// comparison at the end shows whether the refused update changed anything.
						if ( bLists && iUpdated < 0 )
						{
							EXPECT_STREQ ( "out of pool memory on MVA update", tLive.m_sError.scstr () );
							iRefused++;
							continue;
						}
						// An update of a document that doesn't exist changes none, so 0 or 1 is
						// expected, as the model has it.
						EXPECT_EQ ( int ( hModel.count ( uID ) ), iUpdated ) << tLive.m_sError.scstr ();
						if ( hModel.contains ( uID ) )
							hModel[uID] = uValue;
						continue;
					}
					Model_t hNew = hModel;
					const uint64_t uDead = uFirst + tRandom () % IDS;
					// Erased before uID is set, like the order of the calls in the transaction: if
					// both ids are the same, the document lives on with its new value.
					hNew.erase ( uDead );
					hNew[uID] = uValue;
					// Up to 1999 bytes in each document fill the limit of 1 MB quickly, so that
					// saves also begin by themselves.
					const std::string sTag ( tRandom () % 2000, 't' );
					// The model takes the new state only after a commit. A delete, an add and a
					// commit that fail have to leave the documents as they were.
					if ( tIndex.DeleteDocument ( { &uDead, 1 }, tLive.m_sError ) &&
						 tLive.Add ( { uID, "red fox", uValue, sTag, { uValue } }, true ) && tLive.Commit () >= 0 )
						hModel.swap ( hNew );
					else
					{
						EXPECT_TRUE ( fnIsRefused () ) << tLive.m_sError.scstr ();
						tIndex.RollBack ();
					}
				}
			} );
	dThreads.emplace_back (
		[&]
		{
			CVexQuery tQuery;
			tQuery.m_sQuery = "red";
			tQuery.m_iMaxMatches = 1000;
			while ( !bDone )
			{
				tLive.m_sError = tLive.Search ( tQuery ).c_str ();
				const std::string_view sFound = tLive.m_sError.scstr ();
				// Search returns either ids or an error in one string, so what is not a known
				// refusal may have only digits and spaces.
				EXPECT_TRUE ( fnIsRefused () || sFound.find_first_not_of ( "0123456789 " ) == sFound.npos ) << sFound;
			}
		} );

	const auto fnReconfigure = [&] ( const char * sMorphology )
	{
		CVexReconfigureSettings tSettings;
		CVexReconfigureSetup tSetup;
		vexConfTokenizer ( tLive.Section (), tSettings.m_tTokenizer );
		vexConfDictionary ( tLive.Section (), tSettings.m_tDict );
		tSettings.m_tDict.m_sMorphology = sMorphology;
		return vexConfIndex ( tLive.Section (), tSettings.m_tIndex, tLive.m_sError ) &&
			   !tIndex.IsSameSettings ( tSettings, tSetup, tLive.m_sError ) &&
			   tIndex.Reconfigure ( tSetup, tLive.m_sError );
	};
	const auto fnAttach = [&]
	{
		// Each round makes the other index anew with the three animals. Attached again, they
		// replace those from the round before.
		if ( !tOther.Index ().Truncate ( tLive.m_sError ) )
			return false;
		tOther.AddAnimals ();
		return tOther.Index ().ForceDiskChunk ( tLive.m_sError ) &&
			   tIndex.AttachDiskIndex ( *tOther.Index ().GetDiskChunk ( 0 ), tLive.m_sError );
	};
	// With lists of their own a merge may be refused because of updates, and then says so; without
	// them it has to succeed.
	const auto fnOptimize = [&]
	{ return tIndex.Optimize ( tLive.m_sError ) || ( bLists && strstr ( tLive.m_sError.scstr (), "updated" ) ); };
	// The order makes each step possible again in the next round: stock is added before it is
	// removed, and stem_en is set before it is cleared. When the attach comes, the column and the
	// morphology are gone, as in the other index.
	const std::function<bool ()> dSteps[] = { [&] { return tIndex.ForceRamFlush ( false, tLive.m_sError ); },
		[&] { return tIndex.ForceDiskChunk ( tLive.m_sError ); },
		[&] { return tIndex.AddRemoveAttribute ( true, "stock", VEX_ATTR_INTEGER, tLive.m_sError ); }, fnOptimize,
		[&] { return tIndex.AddRemoveAttribute ( false, "stock", VEX_ATTR_INTEGER, tLive.m_sError ); },
		[&] { return fnReconfigure ( "stem_en" ); }, [&] { return tIndex.ForceDiskChunk ( tLive.m_sError ); },
		[&] { return fnReconfigure ( "" ); }, fnAttach, fnOptimize };
	const auto tEnd = std::chrono::steady_clock::now () + std::chrono::seconds ( 3 );
	// At least one whole round runs, however long it takes. The number before the error tells the
	// step.
	do
		for ( const auto & fnStep : dSteps )
			EXPECT_TRUE ( fnStep () ) << &fnStep - dSteps << " " << tLive.m_sError.scstr ();
	while ( std::chrono::steady_clock::now () < tEnd );
	bDone = true;
	for ( std::thread & tThread : dThreads )
		tThread.join ();

	// The animals come from the attach; the loop at the end skips them because their values are
	// below FIRST_CAT.
	Model_t hExpected{ { 1, 10 }, { 2, 20 }, { 3, 30 } };
	for ( const Model_t & hModel : dModels )
		hExpected.insert ( hModel.begin (), hModel.end () );
	for ( bool bReopen : { false, true } )
	{
		if ( bReopen )
			tLive.Open ();
		EXPECT_EQ ( hExpected, Contents ( tLive ) );
		EXPECT_EQ ( int64_t ( hExpected.size () ), tLive.Index ().GetStats ().m_iTotalDocuments );
		EXPECT_EQ ( 0, tLive.Index ().DebugCheck ( stdout ) );
		// Writers count their steps alike, so up to three documents may have the same value. The
		// counts by gid and by list are therefore compared with each other and not with 1.
		for ( const auto & [uID, uValue] : hExpected )
			if ( bLists && uValue >= FIRST_CAT )
				EXPECT_EQ ( CountWith ( tLive, "gid", uValue ), CountWith ( tLive, "cats", uValue ) ) << uID;
	}
	// Without lists nothing may be refused for want of room, and with them it has to happen at
	// least once, or the refusals would go untested.
	EXPECT_EQ ( bLists, iRefused > 0 );
}
TEST ( RtThreads, KeepWhatThreeWritersCommit )
{
	LetThreeWritersCommit ( false );
}
TEST ( RtThreads, KeepListsWhoeverHasTakenTheirRoom )
{
	// Tiny on purpose: lists have up to 900 values, so only a few long ones fit at a time.
	ASSERT_EQ ( nullptr, vexArenaInit ( 8192 ) );
	LetThreeWritersCommit ( true );
}

/// All of them share the rules of a file, and the lemmatizers.
TEST ( RtThreads, MakeDictionariesWhileOthersDo )
{
	constexpr uint64_t DOCUMENTS = 20;
	const TestFolder_c tFolder;
	BuildPak ( AOT_EN, ReadLexicon ( AOT_EN ), tFolder.Path ( "en.pak" ) );
	g_sLemmatizerBase = tFolder.Folder ().c_str ();
	// Silences the messages about the many rebuilds; the last line turns them on again.
	vexSetLogger ( nullptr );
	// The number of threads that still change their files. The makers go on until it is 0, so that
	// dictionaries are built during the whole time.
	std::atomic<int> iChanging{ 2 };
	const auto fnChange = [&] ( const std::string & sForms )
	{
		LiveFixture_c tLive (
			"morphology = lemmatize_en\nwordforms = " + std::string ( tFolder.Path ( sForms ).cstr () ) );
		for ( uint64_t i = 1; i <= DOCUMENTS; i++ )
		{
			// The path stays the same while the second rule differs in each round, so the settings
			// differ only by what the file holds. It is written before Open, which needs the file.
			tFolder.Write ( sForms, "went > go\nword" + std::to_string ( i ) + " > go" );
			if ( i == 1 )
				tLive.Open ();
			CVexReconfigureSettings tSettings;
			CVexReconfigureSetup tSetup;
			vexConfTokenizer ( tLive.Section (), tSettings.m_tTokenizer );
			vexConfDictionary ( tLive.Section (), tSettings.m_tDict );
			EXPECT_TRUE ( vexConfIndex ( tLive.Section (), tSettings.m_tIndex, tLive.m_sError ) );
			// In the first round the index was just opened with this very file. Later the file is
			// another one, which has to be noticed, and tSetup then serves Reconfigure.
			EXPECT_EQ ( i == 1, tLive.Index ().IsSameSettings ( tSettings, tSetup, tLive.m_sError ) );
			EXPECT_TRUE ( i == 1 || tLive.Index ().Reconfigure ( tSetup, tLive.m_sError ) );
			EXPECT_TRUE ( tLive.Add ( { i, "they went" } ) && tLive.Commit () == 0 );
			EXPECT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
		}
		EXPECT_EQ ( DOCUMENTS, tLive.Ids ().size () );
		// The checks above are EXPECT and don't return early, so the makers' loops always get
		// their end.
		iChanging--;
	};
	const auto fnMake = [&] ( const std::string & sForms )
	{
		tFolder.Write ( sForms, "went > go" );
		CVexString sError;
		const CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( {}, nullptr, sError ) );
		CVexDictSettings tSettings;
		tSettings.m_sMorphology = "lemmatize_en";
		tSettings.m_dWordforms.Add ( tFolder.Path ( sForms ) );
		while ( iChanging )
		{
			const CVexRefcountedPtr<CVexDict> pDict (
				vexCreateDictionaryCRC ( tSettings, nullptr, pTokenizer.Ptr (), "made", false, sError ) );
			uint8_t sWord[VEX_WORD_BUFFER] = "went";
			ASSERT_TRUE ( pDict ) << sError.scstr ();
			// Works in the buffer itself, which therefore has the full size of a word and not just
			// that of went.
			pDict->ApplyStemmers ( sWord );
			EXPECT_STREQ ( "go", reinterpret_cast<const char *> ( sWord ) );
		}
	};
	std::vector<std::thread> dThreads;
	// Each thread has a file of its own, so no one reads a file that another thread is writing.
	for ( const char * sForms : { "a", "b" } )
		dThreads.emplace_back ( fnChange, sForms );
	for ( const char * sForms : { "c", "d", "e" } )
		dThreads.emplace_back ( fnMake, sForms );
	for ( std::thread & tThread : dThreads )
		tThread.join ();
	vexSetLogger ( vexLogToStdout );
}

/// What one thread updates while another one merges their documents must be in the merged segment.
TEST ( RtThreads, UpdatesStayWhileSegmentsAreMerged )
{
	constexpr uint64_t IDS = 60; // of each writer
	static constexpr struct
	{
		const char * m_sName;
		EVexAttr m_eType;
	} ATTRS[] = { { "gid", VEX_ATTR_INTEGER }, { "cats", VEX_ATTR_UINT32SET }, { "j.a", VEX_ATTR_INTEGER } };
	ASSERT_EQ ( nullptr, vexArenaInit ( 64 << 20 ) );
	LiveFixture_c tLive ( "rt_attr_json = j" );
	tLive.Open ();
	RtIndex_t & tIndex = tLive.Index ();
	std::string sText; // a long one: others update while it is merged
	// 7919 has no common factor with 3000, so each of w0 to w2999 comes exactly once, but not in
	// order: w0, w1919, w838 and so on.
	for ( int i = 0; i < 3000; i++ )
		sText += "w" + std::to_string ( i * 7919 % 3000 ) + " ";
	std::atomic<bool> bDone{ false };
	std::map<uint64_t, std::array<uint32_t, 3>> dModels[3];
	std::vector<std::thread> dThreads;
	for ( uint64_t uWriter = 0; uWriter < 3; uWriter++ )
		dThreads.emplace_back (
			[&, uWriter]
			{
				std::mt19937 tRandom ( 7 + unsigned ( uWriter ) );
				for ( uint32_t uStep = 1; !bDone; uStep++ )
				{
					const uint64_t uID = 1 + uWriter * IDS + tRandom () % IDS;
					const auto tFound = dModels[uWriter].find ( uID );
					// A document has to exist before it can be updated, so an unknown id is always
					// added. Known ones are replaced about once in 16 steps, which keeps making
					// new segments to merge.
					if ( tFound == dModels[uWriter].end () || tRandom () % 16 == 0 )
					{
						const vex::Vector_T<uint8_t> dBlob =
							ParseJson ( ( R"({"t":"text","a":)" + std::to_string ( uStep ) + "}" ).c_str () );
						const LiveDoc_t tDoc{ uID, sText, uStep, "tag", { uStep }, { dBlob.begin (), dBlob.end () } };
						ASSERT_TRUE ( tLive.Add ( tDoc, true ) && tLive.Commit () >= 0 ) << tLive.m_sError.scstr ();
						dModels[uWriter][uID] = { uStep, uStep, uStep };
						continue;
					}
					const uint32_t uAttr = tRandom () % 3;
					CVexAttrUpdate tUpdate;
					tUpdate.m_dAttributes.Add ( ATTRS[uAttr].m_sName );
					tUpdate.m_dTypes.Add ( ATTRS[uAttr].m_eType );
					std::vector<uint32_t> dWords{ uStep };
					// The first word is the number of words that follow, two for each value. Odd
					// steps write one value, even ones 1 and uStep, so the lists change their
					// length.
					if ( vexIsMvaAttr ( ATTRS[uAttr].m_eType ) )
						dWords = uStep % 2 ? std::vector<uint32_t>{ 2, uStep, 0 }
										   : std::vector<uint32_t>{ 4, 1, 0, uStep, 0 };
					tUpdate.m_dPool.Append ( { dWords.data (), int64_t ( dWords.size () ) } );
					tUpdate.m_dDocids.Add ( uID );
					tUpdate.m_dRows.Add ( nullptr );
					tUpdate.m_dRowOffset.Add ( 0 );
					ASSERT_EQ ( 1, tIndex.UpdateAttributes ( tUpdate, -1, tLive.m_sError, tLive.m_sWarning ) )
						<< tLive.m_sError.scstr ();
					// Changed only after the update was accepted. No other thread writes this
					// document, so the model always has its last value.
					tFound->second[uAttr] = uStep;
				}
			} );
	const auto tEnd = std::chrono::steady_clock::now () + std::chrono::seconds ( 3 );
	for ( int i = 0; std::chrono::steady_clock::now () < tEnd; i++ )
	{
		std::this_thread::sleep_for ( std::chrono::milliseconds ( 50 ) );
		// A new chunk in the first round and in each eighth one, and a flush in the others, so
		// that updates meet these too.
		EXPECT_TRUE (
			i % 8 ? tIndex.ForceRamFlush ( false, tLive.m_sError ) : tIndex.ForceDiskChunk ( tLive.m_sError ) )
			<< tLive.m_sError.scstr ();
	}
	bDone = true;
	for ( std::thread & tThread : dThreads )
		tThread.join ();
	for ( bool bReopen : { false, true } )
	{
		if ( bReopen )
			tLive.Open ();
		EXPECT_EQ ( 0, tLive.Index ().DebugCheck ( stdout ) );
		for ( const auto & hModel : dModels )
			for ( const auto & [uID, dValues] : hModel )
			{
				CVexQuery tQuery;
				// The filters ask for all three values and the id at once. A single update that
				// was lost in a merge leaves the result empty.
				for ( size_t u = 0; u < 3; u++ )
				{
					CVexFilterSettings & tFilter = tQuery.m_dFilters.Add ();
					tFilter.m_sAttrName = ATTRS[u].m_sName;
					tFilter.m_dValues.Add ( dValues[u] );
				}
				tQuery.m_dFilters.Add ().m_sAttrName = "@id";
				tQuery.m_dFilters.Last ().m_dValues.Add ( int64_t ( uID ) );
				EXPECT_EQ ( std::to_string ( uID ), tLive.Search ( tQuery ) ) << bReopen;
			}
	}
}

TEST ( RtThreads, CommitsDontOutrunTheDisk )
{
	constexpr int64_t LIMIT = 1 << 20;
	// The tag alone takes 16000 bytes of it.
	constexpr int64_t SEGMENT = 20000; ///< more than one of the documents takes
	constexpr int WRITERS = 3;
	LiveFixture_c tLive ( "", LIMIT );
	tLive.Open ();
	// The writers add about 7 MB, which is far more than the limit, and at this speed saving can't
	// keep up unless commits wait.
	vexSetThrottling ( 20, 0 );
	std::atomic<int> iWriting{ WRITERS };
	std::vector<std::thread> dWriters;
	for ( uint64_t uWriter = 0; uWriter < WRITERS; uWriter++ )
		dWriters.emplace_back (
			[&, uWriter]
			{
				for ( uint64_t i = 1; i <= 150; i++ )
				{
					EXPECT_TRUE ( tLive.Add ( { uWriter * 1000 + i, "red fox", 1, std::string ( 16000, 'x' ) } ) );
					EXPECT_EQ ( 0, tLive.Commit () ) << tLive.m_sError.scstr ();
				}
				iWriting--;
			} );
	int64_t iMost = 0;
	while ( iWriting )
	{
		CVexIndexStatus tStatus;
		tLive.Index ().GetStatus ( &tStatus );
		// Retired segments count too: they are out of the index but still take memory.
		iMost = std::max ( iMost, tStatus.m_iRamChunkSize + tStatus.m_iRamRetired );
	}
	for ( std::thread & tWriter : dWriters )
		tWriter.join ();
	vexSetThrottling ( 0, 0 );
	// Shows that the writers did press against the limit; without that the upper bound would say
	// nothing.
	EXPECT_GT ( iMost, LIMIT );
	// a save begins with the segment that passes the limit, and each writer may find room for one at the same time
	EXPECT_LT ( iMost, 3 * LIMIT + ( 1 + WRITERS ) * SEGMENT );
	// Three writers with 150 documents each, whose ids lie 1000 apart, so waiting has cost no
	// commit.
	EXPECT_EQ ( 450u, tLive.Ids ().size () );
}
