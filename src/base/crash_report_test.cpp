/*
 * Each crash test forks a child that installs a SIGSEGV handler, writes to a bad address and lets
 * the handler report into a file. The parent waits, expects exit status 2 and looks for parts of
 * the text in their order. What a test sets before the fork reaches the child; what the crashing
 * function sets ends with the child, so it can't disturb later tests. The last test calls the
 * backtrace in the running program instead.
 */
#include "base/crash_report.h"
#include "base/file.h"
#include "base/test_folder.h"
#include "base/threads.h"

#include <csignal>
#include <functional>
#include <gtest/gtest.h>
#include <unistd.h>

namespace
{
// A handler gets only the signal number, so the rest comes through globals. The child sets the
// descriptor after the fork; the parent sets the flag before it.
int g_iReport = -1;
bool g_bSafe = false;
/// Not null: the sanitizers would stop that first.
int * volatile g_pNowhere = reinterpret_cast<int *> ( 16 );

[[gnu::noinline]] void CrashHandler ( int )
{
	vexBacktrace ( g_iReport, g_bSafe );
	// Ends the child without the exit handlers it shares with the test program. The 2 tells a
	// report from a function that returned, which gives 0.
	_exit ( 2 );
}

[[gnu::noinline]] void CrashHere ()
{
	*g_pNowhere = 1;
	asm volatile( "" ); // no jump out of the last call
}

/// Crashes a process of its own and returns its report.
std::string CrashProcess ( const std::function<void ()> & fnCrash )
{
	TestFolder_c tFolder;
	CVexString sError;
	CVexAutofile tReport ( tFolder.Path ( "report" ), O_CREAT | O_RDWR, sError );
	pid_t iChild = fork ();
	if ( !iChild )
	{
		g_iReport = tReport.GetFD ();
		struct sigaction tAction = {};
		tAction.sa_handler = CrashHandler;
		sigfillset ( &tAction.sa_mask );
		// A second fault inside the handler then kills the child by signal, and WIFEXITED() below
		// is false.
		tAction.sa_flags = int ( SA_RESETHAND );
		sigaction ( SIGSEGV, &tAction, nullptr );
		vexBacktraceInit ();
		fnCrash ();
		_exit ( 0 );
	}
	int iStatus = -1;
	waitpid ( iChild, &iStatus, 0 );
	EXPECT_TRUE ( WIFEXITED ( iStatus ) && WEXITSTATUS ( iStatus ) == 2 ) << iStatus;
	return tFolder.ReadText ( "report" );
}

void ExpectInOrder ( const std::string & sText, std::initializer_list<const char *> dParts )
{
	// Each search starts behind the last match, so a line feed that ends one part can't also begin
	// the next.
	size_t uPos = 0;
	for ( const char * sPart : dParts )
	{
		size_t uFound = sText.find ( sPart, uPos );
		ASSERT_NE ( std::string::npos, uFound ) << sPart << "\nin\n" << sText;
		uPos = uFound + strlen ( sPart );
	}
}
} // namespace

TEST ( CrashReport, NamesTheSourceLineOfTheFault )
{
	std::string sReport = CrashProcess ( [] { CrashHere (); } );
	ExpectInOrder (
		sReport, { "-------------- backtrace begins here ---------------\n",
					 "\nStack bottom = 0x0, thread stack size = 0x100000\n",
					 "Trying system backtrace:\nbegin of system symbols:\n",
					 "\n-------------- backtrace ends here ---------------\n", "\n--- BT to source lines (depth ",
					 "src/base/crash_report_test.cpp:", "\n--- BT to source lines finished ---\n" } );
}

TEST ( CrashReport, WalksTheStackOfAThread )
{
	auto fnCrashInThread = []
	{
		pthread_t tThread;
		if ( vexThreadCreate (
				 &tThread, [] ( void * ) { CrashHere (); }, nullptr ) )
			vexThreadJoin ( &tThread );
	};
	std::string sReport = CrashProcess ( fnCrashInThread );
	ExpectInOrder ( sReport, { "Trying manual backtrace:\nStack looks OK, attempting backtrace.\n0x", "\n0x",
								 "\nTrying system backtrace:" } );
	EXPECT_EQ ( std::string::npos, sReport.find ( "wrong" ) ) << sReport;

	// the second address is that of the fault: the first frame of the program in the system's backtrace
	size_t uWalk = sReport.find ( "\n0x", sReport.find ( "attempting backtrace.\n0x" ) + 23 ) + 1;
	// Offset 23 is the x of the first address, behind its line feed, so the search finds the
	// second address. The 1 skips that one's own line feed.
	std::string sFault = sReport.substr ( uWalk, sReport.find ( '\n', uWalk ) - uWalk );
	EXPECT_NE ( std::string::npos, sReport.find ( "[" + sFault + "]" ) ) << sFault << "\n" << sReport;

	g_bSafe = true;
	sReport = CrashProcess ( fnCrashInThread );
	g_bSafe = false;
	// This is one unbroken part, so a manual backtrace between the two lines would fail it.
	ExpectInOrder ( sReport, { "\nStack bottom = 0x0, thread stack size = 0x0\nTrying system backtrace:\n" } );
}

TEST ( CrashReport, PrintsTheCommandWhenAddr2lineIsMissing )
{
	std::string sReport = CrashProcess (
		[]
		{
			// Runs in the child, so the test program keeps its own PATH.
			setenv ( "PATH", "/nowhere", 1 );
			CrashHere ();
		} );
	ExpectInOrder ( sReport,
		{ "conversion failed (error 'No such file or directory'):\n", "addr2line -e /", " 0x", "> source.txt\n" } );
}

TEST ( CrashReport, HandsTheProcessToGdb )
{
	std::string sReport = CrashProcess (
		[]
		{
			getParentPID () = -1;
			CrashHere ();
		} );
	ExpectInOrder ( sReport, { "\nWill run gdb on /", ", pid ", "CrashHere", "Main thread:", "Local variables:" } );
	EXPECT_EQ ( std::string::npos, sReport.find ( "BT to source lines" ) );
}

TEST ( CrashReport, NamesCallersOfARunningProgram )
{
	EXPECT_FALSE ( IsDebuggerPresent () );
	std::string sAll = DoBacktrace ();
	// The limit of 3 includes the skipped frame 0, which leaves two lines.
	std::string sInner = DoBacktrace ( 3, 1 );
	EXPECT_NE ( std::string::npos, sAll.find ( "testing" ) ) << sAll;
	EXPECT_EQ ( 2, std::count ( sInner.begin (), sInner.end (), '\n' ) ) << sInner;
}
