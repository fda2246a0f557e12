// The program "probe": asks the engine what a search server would, for tests, measurements and a look by hand. Requests
// come as JSON objects on standard input, one a line; each gets one line on standard output.

#include "base/answer_stream.h"
#include "base/config_parser.h"
#include "base/crash_report.h"
#include "base/threads.h"
#include "probe/operations.h"
#include "text/charset_parser.h"

#include <clocale>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <unistd.h>

static constexpr int EXIT_NO_CONFIG = 2;

namespace
{
struct Session_t
{
	const CVexConfig & m_hConf;
	const char * m_sConfigFile;
	FILE * m_fpAnswers;
};
} // namespace

/// On a thread like those of a server, whose stack has a known size.
static void Serve ( void * pArg )
{
	const Session_t & tSession = *static_cast<const Session_t *> ( pArg );
	Engine_c tEngine ( tSession.m_hConf, tSession.m_sConfigFile );
	char * sLine = nullptr;
	size_t uSize = 0;
	while ( getline ( &sLine, &uSize, stdin ) >= 0 )
	{
		fprintf ( tSession.m_fpAnswers, "%s\n", AnswerRequest ( tEngine, JsonObj_c ( sLine ) ).AsString ().cstr () );
		fflush ( tSession.m_fpAnswers );
		tEngine.Tick ();
	}
	free ( sLine );
}

[[noreturn]] static void ReportCrash ( int )
{
	vexSafeInfo ( STDERR_FILENO, "*** probe crashed" );
	vexBacktrace ( STDERR_FILENO );
	_exit ( 2 );
}

static void InstallCrashReport ( const char * sBinary )
{
	vexBacktraceInit ();
	vexBacktraceSetBinaryName ( sBinary );
	struct sigaction tAction = {};
	tAction.sa_handler = ReportCrash;
	sigfillset ( &tAction.sa_mask );
	tAction.sa_flags = SA_RESETHAND;
	for ( int iSignal : { SIGSEGV, SIGBUS, SIGABRT, SIGILL, SIGFPE } )
		sigaction ( iSignal, &tAction, nullptr );
}

int main ( int iArgs, char ** ppArgs )
{
	FILE * fpAnswers = vexTakeStdout ();
	if ( !fpAnswers )
		return EXIT_FAILURE;
	if ( iArgs != 2 )
	{
		fprintf ( stderr, "usage: probe CONFIG <REQUESTS\n" );
		return EXIT_FAILURE;
	}
	InstallCrashReport ( ppArgs[0] );

	CVexString sError;
	CVexConfigParser tParser;
	if ( !vexInitCharsetAliasTable ( sError ) || !tParser.Parse ( ppArgs[1] ) )
	{
		fprintf ( stderr, "cannot read '%s' %s\n", ppArgs[1], sError.scstr () );
		return EXIT_NO_CONFIG;
	}
	Session_t tSession{ tParser.m_tConfig, ppArgs[1], fpAnswers };
	pthread_t tThread;
	if ( !vexThreadCreate ( &tThread, Serve, &tSession, false, "probe" ) || !vexThreadJoin ( &tThread ) )
		return EXIT_FAILURE;
	return fclose ( fpAnswers ) ? EXIT_FAILURE : EXIT_SUCCESS;
}
