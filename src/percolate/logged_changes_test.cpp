// What becomes of changes that only the log has, while indexes are opened, closed and dropped, disks are full and
// servers are killed.

#include "base/test_folder.h"
#include "percolate/test_server.h"
#include "rt/logged_fixture.h"

#include <cstdlib>
#include <cstring>
#include <functional>
#include <random>
#include <set>
#include <thread>

// Copies the folder while the server still runs, so the copy has the files as a kill would leave
// them, without what an orderly end writes. The name of the copy should be new, because copying
// over existing files throws.
static std::string CopyOfKilled ( const TestFolder_c & tFolder, const std::string & sServer, const std::string & sCopy )
{
	std::string sKilled = tFolder.Folder () + "/" + sCopy;
	std::filesystem::copy ( tFolder.Folder () + "/" + sServer, sKilled, std::filesystem::copy_options::recursive );
	return sKilled;
}

TEST ( LoggedChanges, LeavesNothingOfADroppedIndex )
{
	// Covers both kinds of index, each with and without a new document after the drop. Without
	// one, only the old changes in the log could bring anything back.
	for ( bool bStored : { false, true } )
		for ( bool bNewDocument : { false, true } )
		{
			const TestFolder_c tFolder;
			std::string sKilled;
			{
				TestServer_c tServer ( tFolder.Folder () + "/server" );
				tServer.Open ( "a", bStored );
				tServer.Open ( "other", false );
				tServer.Start ();
				ASSERT_TRUE ( tServer.Put ( "a", 1 ) && tServer.Put ( "a", 2 ) && tServer.Put ( "other", 5 ) );
				// From here on the index is dropped: it takes no more changes, but the object
				// still answers searches.
				tServer.Index ( "a" ).ProhibitSave ();
				EXPECT_FALSE ( tServer.Put ( "a", 3 ) );
				EXPECT_STREQ ( "index 'a' was dropped", tServer.m_sError.scstr () );
				tServer.DeleteFiles ( "a" );
				// The dropped object lives on beside its successor of the same name, as it does
				// while a search still uses it.
				std::unique_ptr<IVexRtIndex> pOld = tServer.Open ( "a", bStored );
				if ( bNewDocument )
				{
					EXPECT_TRUE ( tServer.Put ( "a", 9 ) ) << tServer.m_sError.scstr ();
					// Puts document 9 into the files of the new index, which the end of the old
					// object must not touch.
					EXPECT_TRUE ( tServer.Index ( "a" ).ForceRamFlush ( false, tServer.m_sError ) );
				}
				EXPECT_EQ ( "1 2 ", tServer.List ( *pOld ) ); // the last search ends
				pOld.reset ();
				// Taken inside the block, before the server ends in order and saves anything.
				sKilled = CopyOfKilled ( tFolder, "server", "killed" );
			}
			TestServer_c tServer ( sKilled );
			tServer.Open ( "a", bStored );
			tServer.Open ( "other", false );
			tServer.Start ();
			// Documents 1 and 2 are still expected nowhere, although they were logged under the
			// name that the new index has.
			EXPECT_EQ ( bNewDocument ? "9 " : "", tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
			EXPECT_EQ ( "5 ", tServer.List ( tServer.Index ( "other" ) ) );
		}
}

TEST ( LoggedChanges, StayWhenTheIndexBeforeIsDroppedAgain )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		const std::string sServer = tFolder.Folder () + "/server";
		{
			// The first server ends in order, so the next one finds the index in its files and can
			// begin a log of its own.
			TestServer_c tServer ( sServer );
			tServer.Open ( "a", bStored );
			tServer.Start ();
			EXPECT_TRUE ( tServer.Put ( "a", 1 ) && tServer.Put ( "a", 2 ) ) << tServer.m_sError.scstr ();
		}
		std::string sKilled;
		{
			TestServer_c tServer ( sServer ); // its log begins anew, and so does the next index, at change 1
			tServer.Open ( "a", bStored );
			tServer.Start ();
			IVexRtIndex & tIndex = tServer.Index ( "a" );
			// Two threads drop the same object. The second call may come before or after the new
			// index opens, and neither may harm it.
			std::thread tOther ( [&] { tIndex.ProhibitSave (); } );
			tIndex.ProhibitSave ();
			tServer.DeleteFiles ( "a" );
			// Owns the dropped object from here on, so that it is still there for the other thread
			// until the join.
			const std::unique_ptr<IVexRtIndex> pDropped = tServer.Open ( "a", bStored );
			tOther.join ();
			EXPECT_TRUE ( tServer.Put ( "a", 9 ) ) << tServer.m_sError.scstr ();
			// Dropped once more after the new index has logged document 9. A drop that went by the
			// name alone would discard that change.
			pDropped->ProhibitSave ();
			sKilled = CopyOfKilled ( tFolder, "server", "killed" );
		}
		TestServer_c tServer ( sKilled );
		tServer.Open ( "a", bStored );
		tServer.Start ();
		EXPECT_EQ ( "9 ", tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
	}
}

/// The folder of a killed server, whose log alone has what is in its index "a", but for number 9.
static std::string FillAndKill ( const TestFolder_c & tFolder, bool bStored, bool bWithSaved = false )
{
	// This server ends in order only after the copy is made, since the returned value is built
	// before local objects are destroyed. Tests go on with the copy.
	TestServer_c tServer ( tFolder.Folder () + "/server" );
	tServer.Open ( "a", bStored );
	tServer.Start ();
	// Number 9 is saved before the others are added, so the files have it, and 1 and 2 come after
	// that in the log.
	if ( bWithSaved )
		EXPECT_TRUE ( tServer.Put ( "a", 9 ) && tServer.Index ( "a" ).ForceRamFlush ( false, tServer.m_sError ) );
	EXPECT_TRUE ( tServer.Put ( "a", 1 ) && tServer.Put ( "a", 2 ) ) << tServer.m_sError.scstr ();
	return CopyOfKilled ( tFolder, "server", "killed" );
}

TEST ( LoggedChanges, KeepsTheLogOfAnIndexThatCantBeOpened )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		const std::string sKilled = FillAndKill ( tFolder, bStored );
		const std::string sMeta = tFolder.ReadText ( "killed/a.meta" );
		// Two servers use the same folder in turn. The first can't open the index, because its
		// meta file is cut to five bytes. It must leave the log in such a state that the second,
		// with the file restored, still finds both documents.
		for ( bool bSound : { false, true } )
		{
			tFolder.Write ( "killed/a.meta", bSound ? sMeta : sMeta.substr ( 0, 5 ) );
			TestServer_c tServer ( sKilled );
			tServer.Open ( "a", bStored, bSound );
			tServer.Start ();
			if ( bSound )
				EXPECT_EQ ( "1 2 ", tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
		}
	}
}

TEST ( LoggedChanges, ForgetsTheLogOfADroppedIndexThatCouldntBeOpened )
{
	for ( bool bStored : { false, true } )
		for ( const char * sDamage : { "echo cut >killed/a.meta", "rm killed/a.lock; mkdir killed/a.lock" } )
		{
			const TestFolder_c tFolder;
			const std::string sKilled = FillAndKill ( tFolder, bStored );
			tFolder.Shell ( sDamage );
			TestServer_c tServer ( sKilled );
			tServer.Open ( "a", bStored, false );
			tServer.Start ();
			// The object never loaded its files, yet dropping it has to cancel the changes that
			// the log has for its name.
			tServer.Index ( "a" ).ProhibitSave ();
			tServer.DeleteFiles ( "a" );
			tServer.Open ( "a", bStored );
			// Empty before anything is added, so nothing of 1 and 2 came from the log when the new
			// index opened.
			EXPECT_EQ ( "", tServer.List ( tServer.Index ( "a" ) ) ) << bStored << sDamage;
			EXPECT_TRUE ( tServer.Put ( "a", 9 ) ) << tServer.m_sError.scstr ();
			EXPECT_EQ ( "9 ", tServer.List ( tServer.Index ( "a" ) ) ) << bStored << sDamage;
		}
}

TEST ( LoggedChanges, HasWhatWasLoggedInWhateverOrderItIsOpened )
{
	// Each letter is one step in the opening of an index, and a string of them is an order to try.
	// "prs" loads the files, reads the log and then sets the index up.
	const struct
	{
		char m_cStep;
		std::function<void ( TestServer_c &, IVexRtIndex & )> m_fnDo;
	} dSteps[] = {
		{ 'p', [] ( TestServer_c &, IVexRtIndex & tIndex ) { EXPECT_TRUE ( tIndex.Prealloc ( false ) ); } },
		{ 's', [] ( TestServer_c &, IVexRtIndex & tIndex ) { tIndex.PostSetup (); } },
		{ 'f', [] ( TestServer_c & tServer, IVexRtIndex & tIndex ) { EXPECT_TRUE ( tServer.SetUp ( tIndex ) ); } },
		{ 'r', [] ( TestServer_c & tServer, IVexRtIndex & ) { tServer.Start (); } },
		{ 'R', [] ( TestServer_c & tServer, IVexRtIndex & ) { tServer.Start ( false ); } },
	};
	// In each order the files are loaded before any setup, and the log is read exactly once, at
	// any point. Some orders set the index up in both ways.
	for ( bool bStored : { false, true } )
		for ( const std::string sOrder : { "psr", "prs", "rps", "pfr", "prf", "rpf", "psfr", "pfrs", "prsf", "psR",
				  "pRs", "Rps", "pfR", "pRf", "psfR", "pfRs" } )
		{
			SCOPED_TRACE ( sOrder + ( bStored ? ", stored queries" : ", documents" ) );
			const TestFolder_c tFolder;
			const std::string sKilled = FillAndKill ( tFolder, bStored );
			{
				TestServer_c tServer ( sKilled );
				// Served before it is loaded, so that a log which is read first already meets an
				// object of that name.
				IVexRtIndex & tIndex = tServer.Serve ( tServer.Create ( "a", bStored ) );
				for ( char cStep : sOrder )
					for ( const auto & tStep : dSteps )
						if ( tStep.m_cStep == cStep )
							tStep.m_fnDo ( tServer, tIndex );
				EXPECT_EQ ( "1 2 ", tServer.List ( tIndex ) );
				// A change made after such a start must be logged properly too. The next server
				// has to find it together with the old ones.
				EXPECT_TRUE ( tServer.Put ( "a", 3 ) ) << tServer.m_sError.scstr ();
			}
			TestServer_c tServer ( sKilled );
			tServer.Open ( "a", bStored );
			tServer.Start ();
			EXPECT_EQ ( "1 2 3 ", tServer.List ( tServer.Index ( "a" ) ) );
		}
}

TEST ( LoggedChanges, WaitForTheIndexWhenObjectsOfItsNameAreGone )
{
	for ( bool bStored : { false, true } )
		for ( bool bOpen : { false, true } )
		{
			const TestFolder_c tFolder;
			TestServer_c tServer ( FillAndKill ( tFolder, bStored ) );
			std::filesystem::create_directory ( tFolder.Folder () + "/killed/other" );
			tServer.Open ( "a", bStored );
			// Closed before the log is read, so the index has come and gone without its changes.
			// They have to wait for the next one.
			if ( !bOpen )
				tServer.Close ( "a" );
			// Has the same name but a folder of its own. When it is set up and destroyed, it must
			// not use up the changes that belong to the first folder.
			std::unique_ptr<IVexRtIndex> pOther = tServer.Create ( "a", bStored, "other/" );
			EXPECT_TRUE ( pOther->Prealloc ( false ) && tServer.SetUp ( *pOther ) ) << tServer.m_sError.scstr ();
			pOther.reset ();
			// This one is in the right folder, but its files were not loaded. The result of the
			// setup is ignored, as only its effect on the log matters.
			pOther = tServer.Create ( "a", bStored ); // it is set up, though it isn't open
			(void)tServer.SetUp ( *pOther );
			// Answers with the unloaded object for whatever name the log asks. Its changes can't
			// go there and must still reach the index that is served.
			vexReplayBinlog ( [&] ( const CVexString & ) { return pOther.get (); } );
			if ( !bOpen )
				tServer.Open ( "a", bStored );
			EXPECT_EQ ( "1 2 ", tServer.List ( tServer.Index ( "a" ) ) );
		}
}

TEST ( LoggedChanges, WaitForTheNextObjectWhenOneWasOnlyChecked )
{
	for ( bool bBefore : { false, true } )
		for ( bool bTell : { false, true } )
		{
			const TestFolder_c tFolder;
			// Number 9 is in the files, while 1 and 2 are in the log, so the lists below show
			// whether both sources were read.
			TestServer_c tServer ( FillAndKill ( tFolder, false, true ) );
			if ( !bBefore )
				tServer.Start ();
			std::unique_ptr<IVexRtIndex> pChecked = tServer.Create ( "a", false );
			// Has to come before the files are loaded. Such an object shows the logged changes but
			// may not take them out of the log.
			pChecked->SetDebugCheck ();
			EXPECT_TRUE ( pChecked->Prealloc ( false ) && tServer.SetUp ( *pChecked ) ) << tServer.m_sError.scstr ();
			tServer.Serve ( std::move ( pChecked ) );
			if ( bBefore )
				tServer.Start ( bTell );
			EXPECT_EQ ( "1 2 9 ", tServer.List ( tServer.Index ( "a" ) ) );
			// Closing the checked object must not count as saving: the next object needs 1 and 2
			// from the log again.
			tServer.Close ( "a" );
			tServer.Open ( "a", false );
			EXPECT_EQ ( "1 2 9 ", tServer.List ( tServer.Index ( "a" ) ) );
		}
}

TEST ( LoggedChanges, AreNotSavedByAnObjectThatOnlyChecks )
{
	for ( bool bBefore : { false, true } )
	{
		const TestFolder_c tFolder;
		std::string sKilled;
		{
			TestServer_c tServer ( tFolder.Folder () + "/server" );
			tServer.Open ( "a", false );
			tServer.Start ();
			IVexRtIndex & tIndex = tServer.Index ( "a" );
			const uint64_t uDeleted = 1;
			// Documents 1 and 2 go to a disk chunk. The deletion of 1 and the new document 3 come
			// after it, so the log alone has them.
			EXPECT_TRUE ( tServer.Put ( "a", 1 ) && tServer.Put ( "a", 2 ) &&
						  tIndex.ForceDiskChunk ( tServer.m_sError ) &&
						  tIndex.DeleteDocument ( { &uDeleted, 1 }, tServer.m_sError ) &&
						  tIndex.Commit ( nullptr, tServer.m_sError ) && tServer.Put ( "a", 3 ) )
				<< tServer.m_sError.scstr ();
			sKilled = CopyOfKilled ( tFolder, "server", "killed" );
		}
		TestServer_c tServer ( sKilled );
		std::unique_ptr<IVexRtIndex> pChecked = tServer.Create ( "a", false, "", 1 ); // the log fills its memory
		pChecked->SetDebugCheck ();
		if ( !bBefore )
			tServer.Start ();
		EXPECT_TRUE ( pChecked->Prealloc ( false ) && tServer.SetUp ( *pChecked ) ) << tServer.m_sError.scstr ();
		if ( bBefore )
			tServer.Start ();
		// The three methods have the same signature, so one loop can call them through a pointer.
		// Each must refuse with the same message.
		for ( auto fnSave : { &IVexRtIndex::ForceDiskChunk, &IVexRtIndex::Optimize, &IVexRtIndex::Truncate } )
		{
			EXPECT_FALSE ( ( *pChecked.*fnSave ) ( tServer.m_sError ) );
			EXPECT_STREQ ( "index 'a' was opened only to be checked", tServer.m_sError.scstr () );
		}
		EXPECT_FALSE ( pChecked->ForceRamFlush ( false, tServer.m_sError ) );
		// Destroyed before the index is opened again, because its end is one more moment at which
		// it could save.
		pChecked.reset ();
		tServer.Open ( "a", false );
		// Without the log this would be "1 2 ": both the deletion and the new document have to
		// come from there.
		EXPECT_EQ ( "2 3 ", tServer.List ( tServer.Index ( "a" ) ) ) << bBefore;
	}
}

TEST ( LoggedChanges, AreMadeAnewWhenTheLogCouldntBeReadToItsEnd )
{
	// The second flag tells who recovers: another object, or the same one after it has loaded its
	// files again.
	for ( const auto & [bStored, bAnother] :
		{ std::pair{ false, true }, { true, true }, { false, false }, { true, false } } )
	{
		const TestFolder_c tFolder;
		TestServer_c tServer ( FillAndKill ( tFolder, bStored, true ) );
		// The log is read before there is an index to take the changes, so they are made when one
		// is set up.
		tServer.Start ();
		const std::string sLog = tFolder.ReadText ( "killed/log/binlog.002" );
		const std::string sMeta = tFolder.ReadText ( "killed/a.meta" );
		std::vector<std::string> dRecords = SplitRecords ( sLog );
		ASSERT_EQ ( 3u, dRecords.size () ); // the index and two changes
		// Only the last record is changed, in its time. The setup therefore makes the first change
		// and then fails at the second.
		tFolder.Write ( "killed/log/binlog.002",
			sLog.substr ( 0, BINLOG_HEADER ) + dRecords[0] + dRecords[1] + AtTimeOne ( dRecords[2] ) );
		std::unique_ptr<IVexRtIndex> pIndex = tServer.Create ( "a", bStored );
		ASSERT_TRUE ( pIndex->Prealloc ( false ) );
		EXPECT_FALSE ( tServer.SetUp ( *pIndex ) );
		EXPECT_NE ( std::string::npos, std::string_view ( tServer.m_sError.scstr () ).find ( "descending time" ) )
			<< tServer.m_sError.scstr ();
		tFolder.Write ( "killed/log/binlog.002", sLog );
		// The log is whole again, but to read it from the start would make the first change twice.
		// The object stays unusable until its files are loaded anew.
		EXPECT_FALSE ( tServer.SetUp ( *pIndex ) ); // it has the first change
		EXPECT_FALSE ( pIndex->CheckLoaded ( tServer.m_sError ) );
		if ( bAnother )
			tServer.Open ( "a", bStored );
		else
			EXPECT_TRUE ( pIndex->Prealloc ( false ) && tServer.SetUp ( *pIndex ) ) << tServer.m_sError.scstr ();
		EXPECT_EQ ( "1 2 9 ", tServer.List ( bAnother ? tServer.Index ( "a" ) : *pIndex ) );
		if ( !bAnother )
			continue;
		// The end of the half-filled object must not save it, so the meta file has to be the same
		// as before.
		pIndex.reset ();
		EXPECT_EQ ( sMeta, tFolder.ReadText ( "killed/a.meta" ) );
	}
}

TEST ( LoggedChanges, HasThemInAnObjectThatOpensAtTheSecondTry )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		const std::string sKilled = FillAndKill ( tFolder, bStored );
		tFolder.Write ( "killed/log/binlog.001", tFolder.ReadText ( "killed/log/binlog.001" ) + "TXN!" ); // a cut end
		std::filesystem::remove ( sKilled + "/a.lock" );
		// A folder in the place of the lock file makes the first try fail. Once it is removed, the
		// same object can try again.
		std::filesystem::create_directory ( sKilled + "/a.lock" );
		TestServer_c tServer ( sKilled );
		IVexRtIndex & tIndex = tServer.Serve ( tServer.Create ( "a", bStored ) );
		EXPECT_FALSE ( tIndex.Prealloc ( false ) );
		// Reads the log while the served object is not loaded. The changes must be kept for its
		// second try.
		tServer.Start ();
		std::filesystem::remove ( sKilled + "/a.lock" );
		EXPECT_TRUE ( tIndex.Prealloc ( false ) && tServer.SetUp ( tIndex ) ) << tServer.m_sError.scstr ();
		EXPECT_EQ ( "1 2 ", tServer.List ( tIndex ) );
	}
}

TEST ( LoggedChanges, KeepsTheLogOfAnIndexWhileAnotherObjectOfItsNameIsThrownAway )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		std::string sKilled;
		{
			TestServer_c tServer ( FillAndKill ( tFolder, bStored ) );
			tServer.Open ( "a", bStored );
			tServer.Start ();
			// The folder doesn't exist, so this object never gets as far as any files. It shares
			// only the name with the served index.
			const std::unique_ptr<IVexRtIndex> pOther = tServer.Create ( "a", bStored, "missing/" );
			EXPECT_FALSE ( pOther->Prealloc ( false ) );
			// Must drop nothing but the object itself. The next server shows whether the log still
			// counts for the served index.
			pOther->ProhibitSave ();
			sKilled = CopyOfKilled ( tFolder, "killed", "again" );
		}
		TestServer_c tServer ( sKilled );
		tServer.Open ( "a", bStored );
		tServer.Start ();
		EXPECT_EQ ( "1 2 ", tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
	}
}

TEST ( LoggedChanges, LeavesNothingOfAnIndexThatWasDroppedToMakeRoom )
{
	for ( bool bStored : { false, true } )
		for ( bool bSound : { true, false } )
		{
			const TestFolder_c tFolder;
			// A folder of this name stops the log from writing its new list, and so from recording
			// that an index was dropped.
			const std::string sFull = tFolder.Folder () + "/killed/log/binlog.meta.new"; // can't be written
			std::string sKilled;
			{
				TestServer_c tServer ( FillAndKill ( tFolder, bStored ) );
				tServer.Open ( "a", bStored );
				tServer.Open ( "other", false );
				tServer.Start ();
				// The log file also has a change that "other" still needs, so it can't simply be
				// deleted together with the changes of "a".
				EXPECT_TRUE ( tServer.Put ( "other", 5 ) && tServer.Put ( "a", 3 ) ); // in one file of the log
				// In this variant the index is dropped by an object that could not load its files.
				if ( !bSound )
				{
					tServer.Close ( "a" );
					tFolder.Write ( "killed/a.meta", "cut" );
					tServer.Open ( "a", bStored, false );
				}
				std::filesystem::create_directory ( sFull );
				tServer.Index ( "a" ).ProhibitSave ();
				tServer.Close ( "a" );
				tServer.DeleteFiles ( "a" );
				std::unique_ptr<IVexRtIndex> pNew = tServer.Create ( "a", bStored );
				EXPECT_TRUE ( pNew->Prealloc ( false ) );
				// Setting up a new index now could mix it with the changes of the dropped one, so
				// it is refused until the list can be written.
				EXPECT_FALSE ( tServer.SetUp ( *pNew ) );
				EXPECT_STREQ ( "index 'a': the log can't be written, and still has the changes of a dropped index",
					tServer.m_sError.scstr () );
				std::filesystem::remove ( sFull );
				EXPECT_FALSE ( tServer.SetUp ( *pNew ) ); // it stays unloaded
				// Even with the disk writable again a new object is needed, which then opens
				// normally.
				pNew.reset ();
				tServer.Open ( "a", bStored );
				EXPECT_TRUE ( tServer.Put ( "a", 9 ) ) << tServer.m_sError.scstr ();
				sKilled = CopyOfKilled ( tFolder, "killed", "again" );
			}
			TestServer_c tServer ( sKilled );
			tServer.Open ( "a", bStored );
			tServer.Open ( "other", false );
			tServer.Start ();
			EXPECT_EQ ( "9 ", tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
			EXPECT_EQ ( "5 ", tServer.List ( tServer.Index ( "other" ) ) );
		}
}

TEST ( LoggedChanges, HasWhatCouldNotBeSavedWhenItWasClosed )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		const std::string sKilled = FillAndKill ( tFolder, bStored );
		// The rounds use the same folder. The second one needs document 3, which the first could
		// not save on closing.
		for ( const char * sAll : { "1 2 3 ", "1 2 3 4 " } )
		{
			TestServer_c tServer ( sKilled );
			tServer.Open ( "a", bStored );
			tServer.Start ();
			// Stored queries are saved by way of the meta file, documents by way of the ram file.
			// A folder with the name of the new file makes that fail.
			const std::string sFull = sKilled + ( bStored ? "/a.meta.new" : "/a.ram.new" );
			// The last id of the expected list: "1 2 3 " has six characters, and the one at place
			// 4 is '3'.
			EXPECT_TRUE ( tServer.Put ( "a", uint64_t ( sAll[strlen ( sAll ) - 2] - '0' ) ) );
			std::filesystem::create_directory ( sFull );
			tServer.Close ( "a" );
			std::filesystem::remove ( sFull );
			// The same server opens it again, so the changes that the closing could not save must
			// come from the log that is in use.
			tServer.Open ( "a", bStored );
			EXPECT_EQ ( sAll, tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
		}
	}
}

namespace
{
/// A server and its disk, with a list of all that was answered. One index has documents, the other one stored queries.
class RandomLife_c
{
public:
	// Choices are drawn from the seed alone, so a failed round can be played again with the same
	// steps.
	explicit RandomLife_c ( uint32_t uSeed ) : m_tRandom ( uSeed ) { Start (); }
	void Step ()
	{
		const std::string sName = Chance ( 2 ) ? "live" : "stored";
		// Numbers 0 to 3 add a document, which makes that the most frequent step. Steps that need
		// an open index do nothing if it is closed.
		const uint32_t uStep = m_tRandom () % 12;
		m_sDone += sName + " " + std::to_string ( uStep ) + ", ";
		const bool bOpen = m_hOpen.contains ( sName );
		if ( uStep < 4 && bOpen )
		{
			const uint64_t uID = ++m_uLast;
			// Only a change that was answered with success goes into the model. A refused one uses
			// up its id and must not appear.
			if ( m_pServer->Put ( sName, uID ) )
				m_hModel[sName] += std::to_string ( uID ) + " ";
		}
		else if ( uStep == 4 && bOpen )
			(void)m_pServer->Index ( sName ).ForceRamFlush ( false, m_pServer->m_sError );
		else if ( uStep == 5 )
			Block ( LIST );
		else if ( uStep == 6 )
			Block ( sName + ( IsStored ( sName ) ? ".meta.new" : ".ram.new" ) );
		else if ( uStep == 7 )
			Unblock ();
		else if ( uStep == 8 )
		{
			// Also reached when the index is closed, which makes this a way to open it again after
			// a drop.
			Close ( sName );
			if ( Chance ( 2 ) )
				ThrowAwayAnother ( sName );
			Open ( sName );
		}
		else if ( uStep == 9 && bOpen )
			Drop ( sName );
		else if ( uStep == 10 )
			ThrowAwayAnother ( sName );
		else if ( uStep == 11 )
			EndAndStart ();
		// Compares after every step, so the list of steps in the message ends with the one that
		// broke something.
		for ( const std::string & sServed : m_hOpen )
			ASSERT_EQ ( m_hModel[sServed], m_pServer->List ( m_pServer->Index ( sServed ) ) )
				<< sServed << ": " << m_sDone;
	}

private:
	// The new list of the log's files. While it is blocked, a drop can't be recorded there.
	static constexpr const char * LIST = "log/binlog.meta.new";

	std::mt19937 m_tRandom;
	const TestFolder_c m_tFolder;
	std::string m_sPlace = "0"; ///< in the folder
	std::unique_ptr<TestServer_c> m_pServer;
	// For each index the text that List() should give: "101 102 " after two successful additions.
	std::map<std::string, std::string> m_hModel;
	std::set<std::string> m_hOpen;
	std::set<std::string> m_hBlocked;
	bool m_bDropUnlisted = false; ///< as long as it is, a kill brings the old documents back
	// The first id is 101, and with 40 steps in a life the last is at most 140, so they all have
	// three digits.
	uint64_t m_uLast = 100;		  ///< ids of one length have the order of texts
	int m_iStarts = 0;
	std::string m_sDone;

	bool Chance ( uint32_t uOneIn ) { return m_tRandom () % uOneIn == 0; }
	static bool IsStored ( const std::string & sName ) { return sName == "stored"; }
	std::string Path ( const std::string & sFile ) const { return m_tFolder.Folder () + "/" + m_sPlace + "/" + sFile; }
	/// As a full disk does.
	void Block ( const std::string & sFile )
	{
		std::filesystem::create_directory ( Path ( sFile ) );
		m_hBlocked.insert ( sFile );
	}
	void Unblock ()
	{
		// Paths are made from the current place, so blocks are removed there and not in the folder
		// of an earlier server.
		for ( const std::string & sFile : m_hBlocked )
			std::filesystem::remove ( Path ( sFile ) );
		m_hBlocked.clear ();
	}
	void Open ( const std::string & sName )
	{
		// Goes round again only after a refused setup. That may happen only while a drop is
		// unlisted and the list blocked, and then the block is removed before a new object tries.
		while ( !m_hOpen.contains ( sName ) )
		{
			std::unique_ptr<IVexRtIndex> pIndex = m_pServer->Create ( sName, IsStored ( sName ) );
			ASSERT_TRUE ( pIndex->Prealloc ( false ) ) << pIndex->GetLastError ().scstr ();
			if ( m_pServer->SetUp ( *pIndex ) )
			{
				m_pServer->Serve ( std::move ( pIndex ) );
				m_hOpen.insert ( sName );
				// An index was set up. If the list could be written by then, the drop is recorded
				// and a kill is harmless again.
				m_bDropUnlisted &= m_hBlocked.contains ( LIST );
			}
			else
			{
				ASSERT_TRUE ( m_bDropUnlisted && m_hBlocked.contains ( LIST ) )
					<< m_pServer->m_sError.scstr () << ": " << m_sDone;
				Unblock ();
			}
		}
	}
	void Close ( const std::string & sName )
	{
		m_pServer->Close ( sName );
		m_hOpen.erase ( sName );
	}
	void ThrowAwayAnother ( const std::string & sName )
	{
		// Lives only in this function: it fails to load, is dropped and destroyed, and must leave
		// the real index of that name alone.
		const std::unique_ptr<IVexRtIndex> pOther = m_pServer->Create ( sName, IsStored ( sName ), "missing/" );
		EXPECT_FALSE ( pOther->Prealloc ( false ) );
		pOther->ProhibitSave ();
	}
	void Drop ( const std::string & sName )
	{
		// Comes before the closing, which would otherwise save the index. The files are deleted
		// once nothing has them open.
		m_pServer->Index ( sName ).ProhibitSave ();
		Close ( sName );
		m_pServer->DeleteFiles ( sName );
		m_hModel[sName].clear ();
		// Set if the drop came while the list was blocked, and left as it is otherwise, since an
		// earlier drop may still be unlisted.
		m_bDropUnlisted |= m_hBlocked.contains ( LIST );
		if ( Chance ( 2 ) )
			Open ( sName );
	}
	void Start ()
	{
		// Half of the servers get a small limit for a log file, so that changes are also spread
		// over several files.
		m_pServer = std::make_unique<TestServer_c> ( Path ( "" ), Chance ( 2 ) ? "binlog_max_log_size = 250" : "" );
		m_hOpen.clear ();
		m_bDropUnlisted = false;
		// Puts the reading of the log before, between or after the two openings. With 0 the order
		// is log, live, stored; with 1 live, log, stored; with 2 live, stored, log.
		const uint32_t uReplay = m_tRandom () % 3;
		for ( uint32_t i = 0; i < 3; i++ )
			if ( i == uReplay )
				m_pServer->Start ( Chance ( 2 ) );
			else
				Open ( i == ( uReplay ? 0 : 1 ) ? "live" : "stored" );
	}
	void EndAndStart ()
	{
		// The drop must be recorded before the server ends, or the old documents would rightly be
		// back and the model would be wrong.
		if ( m_bDropUnlisted )
			Unblock ();
		// Counted at each start, killed or not, so the folder name for a copy is always new.
		const std::string sNext = std::to_string ( ++m_iStarts );
		if ( Chance ( 2 ) && !m_bDropUnlisted )
		{
			CopyOfKilled ( m_tFolder, m_sPlace, sNext );
			// The old server ends in its own folder after the copy was made, so what it saves
			// there doesn't reach the next one.
			m_pServer.reset ();
			m_sPlace = sNext;
		}
		m_pServer.reset ();
		// After a kill this clears the copy, which got the blocking folders too. After an orderly
		// end it comes late on purpose of the order: the server had to close with the blocks in
		// place.
		Unblock ();
		Start ();
	}
};
} // namespace

TEST ( LoggedChanges, AreThereAsLongAsTheyShouldBe )
{
	const char * sRounds = getenv ( "VEX_CRASH_ROUNDS" );
	// The number of a round is its seed, so more rounds repeat the first 16 and add new ones.
	const uint32_t uRounds = sRounds ? uint32_t ( atoi ( sRounds ) ) : 16;
	for ( uint32_t uRound = 0; uRound < uRounds && !HasFailure (); uRound++ )
	{
		SCOPED_TRACE ( uRound );
		RandomLife_c tLife ( uRound );
		for ( int iStep = 0; iStep < 40 && !HasFailure (); iStep++ )
			tLife.Step ();
	}
}
