#include "indexer/crash_handler.h"

#include "base/crash_report.h"
#include "base/leftovers.h"
#include "base/utf8_text.h"
#include "indexer/command_line.h"
#include "source/build_position.h"

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <unistd.h>

/// No destructors on the way out: the heap and its locks may be damaged.
[[noreturn]] static void sigsegv ( int )
{
	const auto fnLine = [] ( const char * sFmt, auto... tArgs ) { vexSafeInfo ( STDERR_FILENO, sFmt, tArgs... ); };
	fnLine ( "*** Oops, indexer crashed! Please send the following report to developers." );
	fnLine ( "%s", GetProductLine () );
	fnLine ( "-------------- report begins here ---------------" );
	fnLine ( "Current document: docid=%l, hits=%l", g_iIndexerCurrentDocID, g_iIndexerCurrentHits );
	fnLine ( "Current batch: minid=%l, maxid=%l", g_iIndexerCurrentRangeMin, g_iIndexerCurrentRangeMax );
	fnLine ( "Hit pool start: docid=%l, hit=%l", g_iIndexerPoolStartDocID, g_iIndexerPoolStartHit );
	vexBacktrace ( STDERR_FILENO );
	vexDeleteLeftovers ();
	_exit ( 2 );
}

static void EndBySignal ( int iSignal )
{
	vexDeleteLeftovers ();
	raise ( iSignal ); // it is handled once, so this one ends the process
	sigset_t tSignals;
	sigemptyset ( &tSignals );
	sigaddset ( &tSignals, iSignal );
	pthread_sigmask ( SIG_UNBLOCK, &tSignals, nullptr );
	_exit ( 128 + iSignal ); // but not the first one of a container: the system drops what that sends to itself
}

/// What a signal would do is reported by the call that it interrupts.
static void DoNothing ( int ) {}

static void Handle ( int iSignal, void ( *fnHandler ) ( int ) )
{
	struct sigaction tAction = {};
	tAction.sa_handler = fnHandler;
	sigfillset ( &tAction.sa_mask );
	tAction.sa_flags = fnHandler == DoNothing ? SA_RESTART : SA_RESETHAND;
	if ( sigaction ( iSignal, &tAction, nullptr ) )
	{
		fprintf ( stderr, "sigaction(): %s", strerrorm ( errno ) );
		exit ( 1 );
	}
}

/// Unless whoever started us ignores it, as nohup does.
static void HandleUnlessIgnored ( int iSignal, void ( *fnHandler ) ( int ) )
{
	struct sigaction tOld;
	if ( !sigaction ( iSignal, nullptr, &tOld ) && tOld.sa_handler != SIG_IGN )
		Handle ( iSignal, fnHandler );
}

void SetSignalHandlers ()
{
	vexBacktraceInit ();
	for ( int iSignal : { SIGSEGV, SIGBUS, SIGABRT, SIGILL, SIGFPE } )
		Handle ( iSignal, sigsegv );
	for ( int iSignal : { SIGINT, SIGTERM, SIGHUP } )
		HandleUnlessIgnored ( iSignal, EndBySignal );
	// A closed pipe or a full file must not kill a build. They are not ignored, not even when whoever started us does,
	// as services do: the commands of sources would inherit that, and "zcat x | head" would fail or read all of x.
	for ( int iSignal : { SIGPIPE, SIGXFSZ } )
		Handle ( iSignal, DoNothing );
}
