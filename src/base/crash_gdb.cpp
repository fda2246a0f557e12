/*
 * Runs gdb on the calling process and sends what it prints to a file descriptor. The caller forks
 * a supervisor and waits for it. The supervisor forks two timers and gdb, then handles whichever
 * ends first: the end of gdb stops the timers, and the end of a timer kills the children of gdb or
 * gdb itself. It exits once it has no children left to collect.
 */
#include "base/crash_report.h"
#include "base/file.h"
#include "base/format.h"

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

// A debugger that looks into a broken process can hang, and so can what it starts. After the first time its children
// are killed, after the second time it is killed itself.
static constexpr int CHILDREN_TIMEOUT = 30000;
static constexpr int GDB_TIMEOUT = 60000;

// The timer is a child that just sleeps, so one wait() serves for gdb and for both timeouts. The
// result is negative when the fork failed.
static pid_t StartTimer ( int iMsec )
{
	pid_t iTimer = fork ();
	if ( !iTimer )
	{
		vexSleepMsec ( iMsec );
		_exit ( 0 );
	}
	return iTimer;
}

[[noreturn]] static void RunGdb ( int iFD, const char * sExecutable, const char * sPid )
{
	vexSafeInfo ( iFD, "Will run gdb on %s, pid %s", sExecutable, sPid );
	dup2 ( iFD, STDOUT_FILENO );
	dup2 ( iFD, STDERR_FILENO );
	// the handler of the crash blocks every signal, and a program inherits that
	sigset_t tNone;
	sigemptyset ( &tNone );
	sigprocmask ( SIG_SETMASK, &tNone, nullptr );
	execlp ( "gdb", "gdb", "--batch", "-n", "-ex", "info threads", "-ex", "thread apply all bt", "-ex",
		"echo \\nMain thread:\\n", "-ex", "bt", "-ex", "echo \\nLocal variables:\\n", "-ex", "info locals", "-ex",
		"detach", sExecutable, sPid, nullptr );
	_exit ( 1 );
}

// The supervisor sets ended processes to -1, and kill() with -1 would signal every process that it
// may.
static void Kill ( pid_t iProcess )
{
	if ( iProcess > 0 )
		kill ( iProcess, SIGKILL );
}

[[noreturn]] static void SuperviseGdb ( int iFD, const char * sExecutable, const char * sPid )
{
	pid_t iChildrenTimer = StartTimer ( CHILDREN_TIMEOUT );
	if ( iChildrenTimer < 0 )
		_exit ( 1 );
	pid_t iGdbTimer = StartTimer ( GDB_TIMEOUT );
	if ( iGdbTimer < 0 )
	{
		kill ( iChildrenTimer, SIGKILL );
		_exit ( 1 );
	}
	pid_t iGdb = fork ();
	if ( !iGdb )
		RunGdb ( iFD, sExecutable, sPid );
	// The loop below then collects the two timers and exits with 1.
	if ( iGdb < 0 )
	{
		Kill ( iChildrenTimer );
		Kill ( iGdbTimer );
	}

	int iResult = 1;
	while ( true )
	{
		int iStatus = 0;
		pid_t iEnded = wait ( &iStatus );
		if ( iEnded < 0 && errno == EINTR )
			continue;
		if ( iEnded < 0 )
			_exit ( iResult );
		if ( iEnded == iGdb )
		{
			iGdb = -1;
			iResult = WIFEXITED ( iStatus ) && !WEXITSTATUS ( iStatus ) ? 0 : 2;
			Kill ( iChildrenTimer );
			Kill ( iGdbTimer );
		}
		else if ( iEnded == iChildrenTimer )
		{
			iChildrenTimer = -1;
			// Here gdb itself lives on, so it can still finish its output without the children
			// that held it up.
			if ( iGdb > 0 )
			{
				char sCommand[64];
				vex::Sprintf ( sCommand, "pkill -KILL -P %d", int ( iGdb ) );
				(void)!system ( sCommand );
			}
		}
		else if ( iEnded == iGdbTimer )
		{
			iGdbTimer = -1;
			Kill ( iGdb );
			Kill ( iChildrenTimer );
		}
	}
}

bool vexDumpGdb ( int iFD, const char * sExecutable, const char * sPid )
{
	// A process can have one tracer at a time, so gdb could not attach to it.
	if ( IsDebuggerPresent () )
		return false;

	sigset_t tSignals;
	sigemptyset ( &tSignals );
	for ( int iSignal : { SIGTERM, SIGINT, SIGSEGV, SIGABRT, SIGILL, SIGUSR1, SIGHUP } )
		sigaddset ( &tSignals, iSignal );
	// The supervisor inherits the blocked signals and keeps them so, which lets it outlast a
	// SIGTERM or SIGINT while gdb works. The caller unblocks them after the fork, and RunGdb does
	// so for gdb.
	sigprocmask ( SIG_BLOCK, &tSignals, nullptr );
	pid_t iChild = fork ();
	if ( !iChild )
		SuperviseGdb ( iFD, sExecutable, sPid );
	sigprocmask ( SIG_UNBLOCK, &tSignals, nullptr );
	if ( iChild < 0 )
		return false;

	// some systems let only a process's parents debug it, unless it agrees
	prctl ( PR_SET_PTRACER, iChild );
	int iStatus;
	pid_t iEnded;
	do
		iEnded = waitpid ( iChild, &iStatus, 0 );
	while ( iEnded < 0 && errno == EINTR );
	return iEnded == iChild;
}
