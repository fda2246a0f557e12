/*
 * Prints progress and I/O totals for people to read; quiet mode silences only the progress, and
 * the end of a phase is shown even without a live display.
 */
#include "indexer/terminal_report.h"

#include "indexer/tool_settings.h"

#include <cstdio>

void ShowProgress ( const CVexIndexProgress * pProgress, bool bPhaseEnd )
{
	if ( g_tTool.m_bQuiet || ( !g_tTool.m_bProgress && !bPhaseEnd ) )
		return;
	printf ( "%s%c", pProgress->BuildMessage (), bPhaseEnd ? '\n' : '\r' );
	fflush ( stdout );
}

void ReportIOStats ( const char * sName, int64_t iOps, int64_t iTime, int64_t iBytes )
{
	int64_t iOpBytes = iOps ? iBytes / iOps : 0;
	int64_t iOpTime = iOps ? iTime / iOps : 0;
	// Fractions are cut, not rounded: 1500 microseconds a call print as 1.5 msec, 1590 too.
	printf ( "total %d %s, %d.%03d sec, %d.%d kb/call avg, %d.%d msec/call avg\n", int ( iOps ), sName,
		int ( iTime / 1000000 ), int ( iTime % 1000000 / 1000 ), int ( iOpBytes / 1024 ),
		int ( iOpBytes % 1024 * 10 / 1024 ), int ( iOpTime / 1000 ), int ( iOpTime / 100 % 10 ) );
}
