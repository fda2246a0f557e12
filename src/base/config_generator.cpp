/*
 * Runs a program in a child process and collects what it prints through a pipe. The child puts the
 * write end in place of its standard output and then becomes the program. The parent drains the
 * pipe before it waits, since a child blocked on a full pipe would never exit. Exit status, signal
 * and read error are judged afterwards, in that order.
 */
#include "base/config_generator.h"

#include "base/utf8_text.h"
#include "base/utilities.h"

#include <cerrno>
#include <sys/wait.h>
#include <unistd.h>

static constexpr int READ_CHUNK = 65536;

/// In the child. Leaves with _exit(): the parent's output waits in buffers that exit() would print a second time.
[[noreturn]] static void ExecProgram ( const CVexString & sCommand, const char * sFileName, const char * sArgs )
{
	if ( sArgs )
	{
		vex::Vector_T<CVexString> dWords;
		vexSplit ( dWords, sArgs, " " );
		vex::Vector_T<char *> dArgv;
		// These pointers borrow the texts of dWords, which therefore has to live until execvp.
		for ( const CVexString & sWord : dWords )
			dArgv.Add ( const_cast<char *> ( sWord.cstr () ) );
		dArgv.Add ( nullptr );
		execvp ( dArgv[0] ? dArgv[0] : "", dArgv.Begin () );
		_exit ( 1 );
	}

	// The command "gen -a b" with the file x.conf runs gen with two arguments, "-a b" and
	// "x.conf".
	std::string_view sWhole = sCommand.View ();
	size_t uProgram = sWhole.find_first_of ( " \t\r\n" );
	CVexString sProgram ( sWhole.substr ( 0, uProgram ) );
	if ( uProgram == std::string_view::npos )
		execl ( sProgram.scstr (), sProgram.scstr (), sFileName, (char *)nullptr );
	else
		execl ( sProgram.scstr (), sProgram.scstr (),
			CVexString ( vexTrimSpaces ( sWhole.substr ( uProgram ) ) ).scstr (), sFileName, (char *)nullptr );
	_exit ( 1 );
}

bool TryToExec ( const char * sCommand, const char * sFileName, vex::Vector_T<char> & dResult, CVexString & sError,
	const char * sArgs )
{
	int dPipe[2];
	if ( pipe ( dPipe ) )
		return vexFail ( sError, "pipe() failed (error=%s)", strerrorm ( errno ) );

	CVexString sTrimmed ( vexTrimSpaces ( sCommand ) );
	pid_t iChild = fork ();
	if ( iChild < 0 )
	{
		vexFail ( sError, "fork failed: [%d] %s", errno, strerrorm ( errno ) );
		close ( dPipe[0] );
		close ( dPipe[1] );
		return false;
	}
	if ( !iChild )
	{
		close ( dPipe[0] );
		dup2 ( dPipe[1], STDOUT_FILENO );
		close ( dPipe[1] );
		ExecProgram ( sTrimmed, sFileName, sArgs );
	}

	// As long as the parent held a write end itself, read() would never report the end.
	close ( dPipe[1] );
	int iReadError = 0;
	while ( true )
	{
		// read() writes behind the current end, so the room must be there first; AddN then counts
		// in just the bytes that came.
		dResult.Reserve ( dResult.GetLength () + READ_CHUNK );
		ssize_t iRead = read ( dPipe[0], dResult.end (), READ_CHUNK );
		if ( iRead < 0 && errno == EINTR )
			continue;
		if ( iRead < 0 )
			iReadError = errno;
		if ( iRead <= 0 )
			break;
		dResult.AddN ( iRead );
	}
	close ( dPipe[0] );

	int iStatus = 0;
	while ( waitpid ( iChild, &iStatus, 0 ) < 0 )
	{
		// There is no status to be had; iStatus stays 0 and passes for a normal exit.
		if ( errno == ECHILD )
			break;
		if ( errno != EINTR )
			return vexFail ( sError, "waitpid() failed: [%d] %s", errno, strerrorm ( errno ) );
	}
	if ( WIFEXITED ( iStatus ) && WEXITSTATUS ( iStatus ) )
		return vexFail ( sError, "error executing '%s' status = %d", sTrimmed.scstr (), WEXITSTATUS ( iStatus ) );
	if ( WIFSIGNALED ( iStatus ) )
		return vexFail ( sError, "error executing '%s', killed by signal %d", sTrimmed.scstr (), WTERMSIG ( iStatus ) );
	if ( iReadError )
		return vexFail ( sError, "pipe read error: [%d] %s", iReadError, strerrorm ( iReadError ) );
	dResult.Add ( '\0' );
	return true;
}
