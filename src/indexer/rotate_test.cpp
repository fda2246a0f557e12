// New indexes are announced to a running server: a real process that counts the signals that it gets.

#include "indexer/test_program.h"
#include "plainindex/new_files.h"

#include <csignal>
#include <gtest/gtest.h>
#include <unistd.h>

namespace
{
/// Ends its child with the number of hang-up signals as the exit status.
class Server_c
{
public:
	// The child inherits the blocked mask and stays in Serve() until SIGTERM. Only the parent gets
	// past the fork, puts its own mask back and writes the child's number to the file that LOOKUPD
	// names, so a server must be made before the run that is to signal it.
	explicit Server_c ( const TestFolder_c & tFolder )
	{
		sigset_t tBefore, tBlocked;
		sigemptyset ( &tBlocked );
		sigaddset ( &tBlocked, SIGHUP );
		sigaddset ( &tBlocked, SIGTERM );
		// blocked before the fork, so that no signal can come too early
		sigprocmask ( SIG_BLOCK, &tBlocked, &tBefore );
		m_iPid = fork ();
		if ( !m_iPid )
			Serve ( tBlocked );
		// A signal mask is handed on through fork and exec, so programs that the test starts later
		// would otherwise run with SIGHUP and SIGTERM blocked.
		sigprocmask ( SIG_SETMASK, &tBefore, nullptr );
		tFolder.Write ( "pid", std::to_string ( m_iPid ) + "\n" );
	}
	~Server_c () { Stop (); }

	int GetPid () const { return m_iPid; }
	/// Returns the number of signals.
	int Stop ()
	{
		// A second call sends nothing and returns 0, because the status keeps this value. Take the
		// count from the first call.
		int iStatus = 0;
		// Waiting also reaps the child, so its number names no process afterwards. The first test
		// builds on that.
		if ( m_bRunning && !kill ( m_iPid, SIGTERM ) )
			waitpid ( m_iPid, &iStatus, 0 );
		m_bRunning = false;
		return WEXITSTATUS ( iStatus );
	}

private:
	int m_iPid;
	bool m_bRunning = true;

	[[noreturn]] static void Serve ( const sigset_t & tSignals )
	{
		// Each SIGHUP ends one round and adds one; SIGTERM leaves with the count. Signals of one
		// kind that are pending together merge, so the count is exact only when the senders run
		// one after the other. _exit() skips the exit handlers and the buffered output that were
		// copied from the test process.
		for ( int iHangups = 0, iSignal = 0;; iHangups++ )
			if ( sigwait ( &tSignals, &iSignal ) || iSignal == SIGTERM )
				_exit ( iHangups );
	}
};

const char * const LOOKUPD = "lookupd { pid_file = pid\n}";
} // namespace

// Goes through the failures of SendRotate() from the last one, kill(), back to the first, the
// missing section. The index is built each time, and status 2 tells that only the announcement
// failed.
TEST ( Rotation, SaysWhyTheServerWasNotTold )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\ta\n" );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none", LOOKUPD );
	Server_c tServer ( tProgram );
	const std::string sPid = std::to_string ( tServer.GetPid () );
	tServer.Stop ();
	const std::string sNotRotated = "WARNING: indices NOT rotated.\n";
	EXPECT_EQ ( "[2] WARNING: no process found by PID " + sPid + ".\n" + sNotRotated, tProgram.Index ( "--rotate i" ) );
	// Cut to 32 bits, this number is the process id again: for 1234 it is 4294968530. ReadPid()
	// has to refuse it for being above INT_MAX.
	const std::string sCutToPid = std::to_string ( ( int64_t ( 1 ) << 32 ) + std::stoi ( sPid ) );
	// The first two and the last fail the range check, "x" and the empty file the scan. As
	// arguments of kill(), 0 and negative numbers would mean whole process groups.
	for ( const std::string & sText : std::vector<std::string>{ "0\n", "-5\n", "x\n", "", sCutToPid } )
	{
		tProgram.Write ( "pid", sText );
		EXPECT_EQ (
			"[2] WARNING: failed to scanf pid from pid_file 'pid'.\n" + sNotRotated, tProgram.Index ( "--rotate i" ) );
	}
	std::filesystem::remove ( tProgram.Folder () + "/pid" );
	EXPECT_EQ ( "[2] WARNING: failed to open pid_file 'pid'.\n" + sNotRotated, tProgram.Index ( "--rotate i" ) );
	// The pid file is still gone, so the silence shows that SendRotate() returned before it tried
	// to read it.
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--rotate --nohup i" ) );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--sighup-each i" ) );

	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none", "lookupd { }" );
	EXPECT_EQ ( "[2] WARNING: 'pid_file' parameter not found in 'lookupd' config section.\n" + sNotRotated,
		tProgram.Index ( "--rotate i" ) );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none" );
	EXPECT_EQ (
		"[2] WARNING: 'lookupd' section not found in config file.\n" + sNotRotated, tProgram.Index ( "--rotate i" ) );
}

// Needs a process that exists but that the tool may not signal, so that kill() fails with EPERM
// and not with ESRCH.
TEST ( Rotation, SaysWhenTheServerIsSomebodyElses )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\ta\n" );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none", LOOKUPD );
	// For an ordinary user process 1 serves, as it normally belongs to root. Signal 0 only asks
	// for the permission; where it is granted, the test can't work and is skipped.
	pid_t iServer = 1;
	std::string sBefore;
	if ( !geteuid () )
	{
		// without the right to signal every process, root is like anybody else
		sBefore = "setpriv --bounding-set=-kill";
		// The child gives up root first and then stops itself. WUNTRACED lets the wait below
		// return at that stop, so the user has changed before the tool runs.
		iServer = fork ();
		if ( !iServer )
			_exit ( setuid ( 65534 ) || raise ( SIGSTOP ) );
		waitpid ( iServer, nullptr, WUNTRACED );
	}
	else if ( !kill ( iServer, 0 ) )
		GTEST_SKIP () << "all processes are this user's";
	tProgram.Write ( "pid", std::to_string ( iServer ) + "\n" );
	const ProgramRun_t tRun = tProgram.Run ( "--quiet --config x.conf --rotate i", sBefore );
	EXPECT_EQ ( "WARNING: access denied to PID " + std::to_string ( iServer ) + ".\nWARNING: indices NOT rotated.\n",
		tRun.m_sOut );
	EXPECT_EQ ( 2, tRun.m_iStatus );
	// Only a child of this test may be ended, never process 1. SIGKILL works on a stopped process
	// at once, while SIGTERM would wait until it is continued.
	if ( iServer > 1 )
	{
		kill ( iServer, SIGKILL );
		waitpid ( iServer, nullptr, 0 );
	}
}

// Index j has no source and fails in all three runs. The first and the third also finish i and
// send one signal each; the second finishes nothing and sends none. That makes the 2 at the end.
TEST ( Rotation, AnnouncesFinishedIndexesWhenAnotherOneFails )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\ta\n" );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none", std::string ( "index j { path = j\n}\n" ) + LOOKUPD );
	const std::string sError = "ERROR: index 'j': no valid sources configured; skipping.\n";
	Server_c tServer ( tProgram );
	EXPECT_EQ ( "[1] " + sError, tProgram.Index ( "--rotate i j" ) );
	EXPECT_EQ ( "[1] " + sError, tProgram.Index ( "--rotate j" ) );
	EXPECT_EQ ( "[0] " + sError, tProgram.Index ( "--rotate --all" ) );
	EXPECT_EQ ( 2, tServer.Stop () );
}

TEST ( Rotation, AnnouncesFinishedIndexesWhenAFatalErrorEndsTheRun )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\ta\n" );
	// Here j has a source, so its failure is a fatal error that ends the run after i is done. The
	// one signal counted below is for i.
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none",
		std::string ( "index j {\nsource = s\npath = j\nexceptions = none\n}\n" ) + LOOKUPD );
	Server_c tServer ( tProgram );
	const ProgramRun_t tRun = tProgram.Run ( "--quiet --config x.conf --rotate i j" );
	EXPECT_EQ ( 1, tRun.m_iStatus ) << tRun.m_sOut;
	EXPECT_TRUE ( tRun.m_sOut.starts_with ( "FATAL: " ) ) << tRun.m_sOut;
	EXPECT_EQ ( 1, tServer.Stop () );
}

TEST ( Rotation, AServerThatTakesNewFilesKeepsItsLock )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\ta\n" );
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none", LOOKUPD );
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	const std::unique_ptr<CVexIndex> pServed ( vexCreateIndexPhrase ( "", tProgram.Path ( "i" ).cstr () ) );
	// The test process holds this lock, while the pid file names its child. GetLockOwner() finds a
	// number that doesn't match, inside or outside a container, so IsServerElsewhere() lets the
	// signal pass.
	ASSERT_TRUE ( pServed->Lock () );
	Server_c tServer ( tProgram );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--rotate i" ) );
	CVexString sError;
	bool bBuilding;
	EXPECT_TRUE ( vexTakeNewFiles ( *pServed, nullptr, bBuilding, sError ) ) << sError.scstr ();
	EXPECT_TRUE ( tProgram.IsSound ( "i" ) );
	// A process loses its fcntl() lock on a file when it closes any descriptor of that file. This
	// run without --rotate must therefore still be refused after the new files were taken.
	EXPECT_EQ ( "[1] FATAL: failed to lock i.vxl: Resource temporarily unavailable, will not index. Try --rotate "
				"option.\n",
		tProgram.Index () );
}

TEST ( Rotation, OnlyDeliveredIndexesAreAnnouncedToTheDatabase )
{
	setenv ( "ASAN_OPTIONS", "detect_leaks=0", 1 ); // the driver of SQLite leaves memory behind
	TestProgram_c tProgram;
	// The query needs no table and gives one row with id 7, which the hook appends to "posted".
	// Because it appends, a wrong call in the first run would still show after the second.
	tProgram.Write (
		"x.conf", std::string ( "source s {\ntype = odbc\nodbc_dsn = DRIVER={SQLite3};Database=:memory:\n"
								"sql_query = SELECT 7, 'a' AS f\nhook_post_index = echo $maxid >>posted\n}\n"
								"index i {\nsource = s\npath = i\ndocinfo = none\n}\n" ) +
					  LOOKUPD );
	Server_c tServer ( tProgram );
	// A directory in the place of the new file makes the rename fail after the index was built, so
	// the hook must not have run yet.
	std::filesystem::create_directory ( tProgram.Folder () + "/i.new.vex" );
	EXPECT_EQ ( "[1] ERROR: index 'i': rename i.tmp.vex to i.new.vex failed: Is a directory.\n",
		tProgram.Index ( "--rotate i" ) );
	EXPECT_EQ ( "", tProgram.ReadText ( "posted" ) );
	std::filesystem::remove ( tProgram.Folder () + "/i.new.vex" );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--rotate i" ) );
	EXPECT_EQ ( "7\n", tProgram.ReadText ( "posted" ) );
}

TEST ( Rotation, ASignalLeavesNoFiles )
{
	TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "1\ta\n" );
	// $PPID is the tool that started this shell. The sleep keeps the pipe open, so the signal
	// comes while the tool is still waiting for input.
	tProgram.Configure ( "tsvpipe_field = f", "docinfo = none",
		"source slow : s {\ntsvpipe_command = cat s.tsv; kill -TERM "
		"$PPID; sleep 1\n}\nindex j : i {\nsource = slow\npath = j\n}" );
	const auto fnNames = [&]
	{
		std::string sNames;
		for ( const auto & tEntry : std::filesystem::directory_iterator ( tProgram.Folder () ) )
			sNames += tEntry.path ().filename ().string () + "\n";
		return sNames;
	};
	// Taken after the configuration is written, so anything more in the later listings was left by
	// the interrupted run.
	const std::string sBefore = fnNames ();
	std::vector<std::string> dPlaces = { "" };
	if ( MayMakeContainers () )
		dPlaces.push_back ( IN_CONTAINER ); // its first process can't end by a signal of its own
	for ( const std::string & sPlace : dPlaces )
		for ( const char * sArgs : { "--rotate j", "j" } )
		{
			const ProgramRun_t tRun = tProgram.Run ( std::string ( "--quiet --config x.conf " ) + sArgs, sPlace );
			// That is 143, the status by which shells report a process that SIGTERM ended.
			EXPECT_EQ ( 128 + SIGTERM, tRun.m_iStatus ) << sPlace;
			EXPECT_EQ ( sBefore, fnNames () ) << sPlace << sArgs;
		}
}
