#include "indexer/crash_handler.h"

#include "base/crash_report.h"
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
	_exit ( 2 );
}

void SetSignalHandlers ()
{
	vexBacktraceInit ();
	struct sigaction tAction = {};
	tAction.sa_handler = sigsegv;
	sigfillset ( &tAction.sa_mask );
	tAction.sa_flags = SA_RESETHAND;
	for ( int iSignal : { SIGSEGV, SIGBUS, SIGABRT, SIGILL, SIGFPE } )
		if ( sigaction ( iSignal, &tAction, nullptr ) )
		{
			fprintf ( stderr, "sigaction(): %s", strerrorm ( errno ) );
			exit ( 1 );
		}
}
