// Live indexes and stored queries as a server has them: through the interfaces alone.

#include "base/test_folder.h"
#include "percolate/test_server.h"
#include "text/tokenizer.h"

#include <cerrno>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

// The thread remembers the index of its open transaction from the first document to the commit. A
// transaction with an accumulator of its own leaves no such trace.
TEST ( LiveInterface, LeadsATransactionToItsEnd )
{
	const TestFolder_c tFolder;
	TestServer_c tServer ( tFolder.Folder () );
	tServer.Open ( "live", false );
	tServer.Open ( "stored", true );
	tServer.Start ();
	for ( const char * sName : { "live", "stored" } )
	{
		IVexRtIndex & tIndex = tServer.Index ( sName );
		EXPECT_EQ ( nullptr, vexGetCurrentIndexRT () );
		ASSERT_TRUE ( tServer.Add ( tIndex, 1 ) ) << tServer.m_sError.scstr ();
		ASSERT_EQ ( &tIndex, vexGetCurrentIndexRT () );
		// Starts at a value that the commit can't leave by chance: the 0 expected below has to be
		// written by it.
		int iKilled = -1;
		EXPECT_TRUE ( vexGetCurrentIndexRT ()->Commit ( &iKilled, tServer.m_sError ) ) << tServer.m_sError.scstr ();
		EXPECT_EQ ( 0, iKilled );
		EXPECT_EQ ( nullptr, vexGetCurrentIndexRT () );

		// a connection that goes from thread to thread
		const std::unique_ptr<IVexRtAccum> pAccum = tIndex.CreateAccum ();
		// One thread adds and another commits, so the changes must travel in the accumulator and
		// not in anything that belongs to a thread.
		std::thread ( [&] { EXPECT_TRUE ( tServer.Add ( tIndex, 2, pAccum.get () ) ); } ).join ();
		EXPECT_EQ ( nullptr, vexGetCurrentIndexRT () );
		EXPECT_TRUE ( tIndex.Commit ( nullptr, tServer.m_sError, pAccum.get () ) ) << tServer.m_sError.scstr ();

		// Documents that are added to stored queries leave no row there, so for that index the
		// list is empty, and neither an age nor a chunk is expected.
		const bool bLive = tIndex.IsRT ();
		EXPECT_EQ ( bLive ? "1 2 " : "", tServer.List ( tIndex ) );
		EXPECT_EQ ( bLive, tIndex.GetFlushAge () > 0 );
		EXPECT_TRUE ( tIndex.ForceDiskChunk ( tServer.m_sError ) ) << tServer.m_sError.scstr ();
		EXPECT_EQ ( 0, tIndex.GetFlushAge () );
		EXPECT_EQ ( bLive, tIndex.GetDiskChunk ( 0 ) != nullptr );
		EXPECT_EQ ( nullptr, tIndex.GetDiskChunk ( 1 ) );
		EXPECT_TRUE ( tIndex.Optimize ( tServer.m_sError ) );
		tIndex.GetStatus ( nullptr );
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( tIndex.CloneIndexingTokenizer () );
		EXPECT_TRUE ( pTokenizer );
	}
}

TEST ( LiveInterface, KeepsAChunkThatSomebodyHas )
{
	const TestFolder_c tFolder;
	TestServer_c tServer ( tFolder.Folder () );
	tServer.Open ( "live", false );
	tServer.Start ();
	IVexRtIndex & tIndex = tServer.Index ( "live" );
	// Saves after each document, which gives two chunks with one document each for Optimize() to
	// merge.
	for ( uint64_t uID : { 1, 2 } )
		ASSERT_TRUE ( tServer.Put ( "live", uID ) && tIndex.ForceDiskChunk ( tServer.m_sError ) );
	const std::shared_ptr<const CVexIndex> pChunk = tIndex.GetDiskChunk ( 0 );
	EXPECT_TRUE ( tIndex.Optimize ( tServer.m_sError ) ) << tServer.m_sError.scstr ();
	EXPECT_EQ ( nullptr, tIndex.GetDiskChunk ( 1 ) );
	// The merge has replaced this chunk, but the shared pointer keeps it readable with its old
	// content, document 1 alone.
	EXPECT_EQ ( "1 ", tServer.List ( *pChunk ) );
	EXPECT_EQ ( "1 2 ", tServer.List ( *tIndex.GetDiskChunk ( 0 ) ) );
}

TEST ( LiveInterface, LeavesAPlainIndexThatStoredQueriesCannotTake )
{
	const TestFolder_c tFolder;
	TestServer_c tServer ( tFolder.Folder () );
	tServer.Open ( "live", false );
	tServer.Open ( "stored", true );
	tServer.Start ();
	ASSERT_TRUE ( tServer.Put ( "live", 1 ) && tServer.Index ( "live" ).ForceDiskChunk ( tServer.m_sError ) );
	const std::shared_ptr<const CVexIndex> pPlain = tServer.Index ( "live" ).GetDiskChunk ( 0 );
	// The refusal must leave the source as it was: its file is still on disk and its document can
	// still be found.
	EXPECT_FALSE ( tServer.Index ( "stored" ).AttachDiskIndex ( *pPlain, tServer.m_sError ) );
	EXPECT_STREQ ( "not implemented", tServer.m_sError.scstr () );
	EXPECT_TRUE ( std::filesystem::exists ( tFolder.Folder () + "/live.0.vex" ) );
	EXPECT_EQ ( "1 ", tServer.List ( *pPlain ) );
}

// Tries to load the index, so it changes the object if the load succeeds. The message is looked at
// only after a failure, to tell a lock from other causes.
static bool IsRefused ( IVexRtIndex & tIndex )
{
	return !tIndex.Prealloc ( false ) && strstr ( tIndex.GetLastError ().scstr (), "failed to lock " );
}

/// Document 1 in an index "a".
static void ServeOneDocument ( TestServer_c & tServer, bool bStored )
{
	tServer.Open ( "a", bStored );
	tServer.Start ();
	EXPECT_TRUE ( tServer.Put ( "a", 1 ) ) << tServer.m_sError.scstr ();
}

TEST ( LiveInterface, GivesItsFilesToOneObjectAtATime )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		TestServer_c tServer ( tFolder.Folder () );
		ServeOneDocument ( tServer, bStored );
		// The link leads back to its own folder, so "link/a" and "a" are the same files under two
		// paths. A lock that went by the path would let the second one in.
		std::filesystem::create_directory_symlink ( ".", tFolder.Folder () + "/link" );
		for ( const char * sFolder : { "", "link/" } )
			EXPECT_TRUE ( IsRefused ( *tServer.Create ( "a", bStored, sFolder ) ) );
		// The object that serves the files is refused as well, once it is set up.
		EXPECT_TRUE ( IsRefused ( tServer.Index ( "a" ) ) );
		// Runs in a child process, since a lock has to hold between processes too. The exit code
		// is 0 if the child was refused.
		EXPECT_EXIT ( _exit ( !IsRefused ( *tServer.Create ( "a", bStored ) ) ), testing::ExitedWithCode ( 0 ), "" );
		EXPECT_TRUE ( tServer.Put ( "a", 2 ) ) << tServer.m_sError.scstr ();
		EXPECT_EQ ( "1 2 ", tServer.List ( tServer.Index ( "a" ) ) );

		// A started program has copies of the open descriptors until it executes. Closing and
		// opening must work even while such a copy of the lock's descriptor exists. The thread is
		// stopped and joined at the end of the round.
		const std::jthread tPrograms ( // each has all open files for a moment
			[] ( const std::stop_token & tStop )
			{
				while ( !tStop.stop_requested () && !system ( "true" ) )
					;
			} );
		for ( int i = 0; i < 100 && !testing::Test::HasFailure (); i++ )
		{
			tServer.Close ( "a" );
			tServer.Open ( "a", bStored );
		}
		EXPECT_EQ ( "1 2 ", tServer.List ( tServer.Index ( "a" ) ) );
	}
}

TEST ( LiveInterface, KeepsNoFilesThatItCantRead )
{
	// The iterator has a descriptor of its own open while it counts. It is in both counts, so they
	// can be compared.
	const auto fnCountOpen = []
	{ return std::distance ( std::filesystem::directory_iterator ( "/proc/self/fd" ), {} ); };
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		TestServer_c tServer ( tFolder.Folder () );
		ServeOneDocument ( tServer, bStored );
		tServer.Close ( "a" );
		const std::string sMeta = tFolder.ReadText ( "a.meta" );
		tFolder.Write ( "a.meta", "cut" );
		const std::unique_ptr<IVexRtIndex> pFailed = tServer.Create ( "a", bStored );
		const auto iOpen = fnCountOpen ();
		// Several failures in a row, so that a descriptor left open by each would add up.
		for ( int i = 0; i < 3; i++ )
			EXPECT_FALSE ( pFailed->Prealloc ( false ) );
		EXPECT_EQ ( iOpen, fnCountOpen () );
		tFolder.Write ( "a.meta", sMeta );
		tServer.Open ( "a", bStored );
		// The files now belong to the served index. The failed object had let go of them, and has
		// to ask for the lock again.
		EXPECT_TRUE ( IsRefused ( *pFailed ) );
		EXPECT_EQ ( "1 ", tServer.List ( tServer.Index ( "a" ) ) );
	}
}

TEST ( LiveInterface, MayLoadItsFilesAgainUntilItIsSetUp )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		TestServer_c tServer ( tFolder.Folder () );
		ServeOneDocument ( tServer, bStored );
		tServer.Close ( "a" );
		const std::unique_ptr<IVexRtIndex> pIndex = tServer.Create ( "a", bStored );
		// Loading twice is allowed as long as SetUp() hasn't run. After it, the same call is
		// refused below.
		EXPECT_TRUE ( pIndex->Prealloc ( false ) && pIndex->Prealloc ( false ) ) << pIndex->GetLastError ().scstr ();
		EXPECT_TRUE ( tServer.SetUp ( *pIndex ) ) << tServer.m_sError.scstr ();
		// Without the lock file a new one could be made and locked, so the refusal can't rest on
		// the file alone.
		std::filesystem::remove ( tFolder.Folder () + "/a.lock" );
		EXPECT_TRUE ( IsRefused ( *pIndex ) );
		EXPECT_EQ ( "1 ", tServer.List ( *pIndex ) );
	}
}

TEST ( LiveInterface, LeavesItsPlaceWhenItIsDropped )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		TestServer_c tServer ( tFolder.Folder () );
		ServeOneDocument ( tServer, bStored );
		tServer.Index ( "a" ).ProhibitSave ();
		std::filesystem::remove ( tFolder.Folder () + "/a.meta" );
		// Open() hands back the object that was served before. It still answers with document 1,
		// while the new one starts empty in the same place.
		const std::unique_ptr<IVexRtIndex> pDropped = tServer.Open ( "a", bStored );
		EXPECT_TRUE ( tServer.Put ( "a", 2 ) ) << tServer.m_sError.scstr ();
		EXPECT_EQ ( "1 ", tServer.List ( *pDropped ) );
		EXPECT_EQ ( "2 ", tServer.List ( tServer.Index ( "a" ) ) );
	}
}

/// Takes them from this process and those that it starts.
static bool RefuseLocksOfOpenings ()
{
	// The number of the call is compared first, then the command in its second argument. A
	// mismatch jumps to the last line, by 3 or by 1, and is allowed. Only fcntl with F_OFD_SETLK
	// falls through to the error EINVAL.
	sock_filter dFilter[] = {
		BPF_STMT ( BPF_LD | BPF_W | BPF_ABS, offsetof ( seccomp_data, nr ) ),
		BPF_JUMP ( BPF_JMP | BPF_JEQ | BPF_K, SYS_fcntl, 0, 3 ),
		BPF_STMT ( BPF_LD | BPF_W | BPF_ABS, offsetof ( seccomp_data, args[1] ) ),
		BPF_JUMP ( BPF_JMP | BPF_JEQ | BPF_K, F_OFD_SETLK, 0, 1 ),
		BPF_STMT ( BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EINVAL ),
		BPF_STMT ( BPF_RET | BPF_K, SECCOMP_RET_ALLOW ),
	};
	const sock_fprog tProgram = { std::size ( dFilter ), dFilter };
	// Without this an unprivileged process may not install a filter. The filter then outlives fork
	// and exec, which the test below relies on.
	prctl ( PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0 );
	prctl ( PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &tProgram );
	// A null lock would give another error from the kernel itself, so EINVAL shows that the filter
	// is at work.
	return fcntl ( 0, F_OFD_SETLK, nullptr ) && errno == EINVAL;
}

TEST ( LiveInterface, DoesAllOfThisWhereNoLockBelongsToAnOpening )
{
	// The child installs the filter and runs this program anew with the other tests of the group.
	// This test is left out, or it would start itself without end. execl returns only if it fails,
	// which gives exit code 1.
	EXPECT_EXIT (
		{
			if ( RefuseLocksOfOpenings () )
				execl (
					"/proc/self/exe", "percolate_test", "--gtest_filter=LiveInterface.*-*.DoesAllOfThis*", nullptr );
			_exit ( 1 );
		},
		testing::ExitedWithCode ( 0 ), "" );
}
