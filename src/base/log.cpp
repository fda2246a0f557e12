/*
 * Passes messages to a replaceable logger and ends the process on fatal errors. The functions for
 * the single levels go through Log(), which drops suppressed messages before it calls g_pLogger.
 * The level is checked in vexLogToStdout() and not in Log(), so a logger set by vexSetLogger()
 * receives all levels and has to filter for itself. vexWarn() and Die() write to stdout directly,
 * past logger and suppression.
 */
#include "base/log.h"

#include <cstdio>
#include <cstring>
#include <unistd.h>

int g_eLogLevel = VEX_LOG_INFO;
VexLogger_fn g_pLogger = vexLogToStdout;

static constexpr int LOG_LEVELS = VEX_LOG_DEBUGVV + 1;
static constexpr int SUPPRESSED_PER_LEVEL = 10;
// Holds the callers' pointers, not copies, so a prefix must outlive its entry. Used slots come
// first, and the first null ends the list.
static const char * dDisabledLevelLogs[LOG_LEVELS][SUPPRESSED_PER_LEVEL];
static bool ( *g_pDieCallback ) ( const char * ) = nullptr;

void vexSetLogger ( VexLogger_fn fnLogger )
{
	g_pLogger = fnLogger;
}

void vexLogToStdout ( EVexLogLevel eLevel, const char * sFmt, va_list tArgs )
{
	if ( eLevel > g_eLogLevel )
		return;

	// Information lines carry the prefix of warnings: scripts that read the output know it so.
	static const char * const dPrefixes[LOG_LEVELS] = {
		"FATAL: ", "WARNING: ", "WARNING: ", "DEBUG: ", "RPL: ", "DEBUG: ", "DEBUG: " };
	fputs ( dPrefixes[eLevel], stdout );
	vfprintf ( stdout, sFmt, tArgs );
	fputc ( '\n', stdout );
}

static void Log ( EVexLogLevel eLevel, const char * sFmt, va_list tArgs )
{
	if ( !g_pLogger )
		return;
	for ( const char * sPrefix : dDisabledLevelLogs[eLevel] )
	{
		if ( !sPrefix )
			break;
		// Compares with the format string, not the finished message: a prefix that includes a
		// filled-in value would not match.
		if ( !strncmp ( sFmt, sPrefix, strlen ( sPrefix ) ) )
			return;
	}
	g_pLogger ( eLevel, sFmt, tArgs );
}

void vexLogVa ( const char * sFmt, va_list tArgs, EVexLogLevel eLevel )
{
	Log ( eLevel, sFmt, tArgs );
}

#define LOG_AT_LEVEL( LEVEL )                                                                                          \
	va_list tArgs;                                                                                                     \
	va_start ( tArgs, sFmt );                                                                                          \
	Log ( LEVEL, sFmt, tArgs );                                                                                        \
	va_end ( tArgs )

void vexLogFatal ( const char * sFmt, ... )
{
	LOG_AT_LEVEL ( VEX_LOG_FATAL );
}
void vexWarning ( const char * sFmt, ... )
{
	LOG_AT_LEVEL ( VEX_LOG_WARNING );
}
void vexInfo ( const char * sFmt, ... )
{
	LOG_AT_LEVEL ( VEX_LOG_INFO );
}
void vexLogDebug ( const char * sFmt, ... )
{
	LOG_AT_LEVEL ( VEX_LOG_DEBUG );
}
void vexLogDebugRpl ( const char * sFmt, ... )
{
	LOG_AT_LEVEL ( VEX_LOG_RPL );
}
void vexLogDebugv ( const char * sFmt, ... )
{
	LOG_AT_LEVEL ( VEX_LOG_DEBUGV );
}
void vexLogDebugvv ( const char * sFmt, ... )
{
	LOG_AT_LEVEL ( VEX_LOG_DEBUGVV );
}

#undef LOG_AT_LEVEL

void vexLogSupress ( const char * sPrefix, EVexLogLevel eLevel )
{
	auto & dSlots = dDisabledLevelLogs[eLevel];
	for ( const char *& sSlot : dSlots )
	{
		// A new prefix goes into the first free slot and then matches itself below, which ends the
		// search. When ten others fill the level, the loop runs out and the last of them is
		// overwritten.
		if ( !sSlot )
			sSlot = sPrefix;
		if ( !strcmp ( sSlot, sPrefix ) )
			return;
	}
	dSlots[SUPPRESSED_PER_LEVEL - 1] = sPrefix;
}

void vexLogSupressRemove ( const char * sPrefix, EVexLogLevel eLevel )
{
	auto & dSlots = dDisabledLevelLogs[eLevel];
	int iKept = 0;
	// Moves the kept entries forward, since a gap would hide those behind it from Log(): a, b, c
	// without b becomes a, c, null. iKept never overtakes the slot being read.
	for ( const char * sSlot : dSlots )
		if ( sSlot && strcmp ( sSlot, sPrefix ) != 0 )
			dSlots[iKept++] = sSlot;
	while ( iKept < SUPPRESSED_PER_LEVEL )
		dSlots[iKept++] = nullptr;
}

void vexWarn ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	fputs ( "WARNING: ", stdout );
	vfprintf ( stdout, sFmt, tArgs );
	fputc ( '\n', stdout );
	va_end ( tArgs );
}

[[noreturn]] static void Die ( int iStatus, const char * sFmt, va_list tArgs )
{
	char sMessage[1024];
	vsnprintf ( sMessage, sizeof ( sMessage ), sFmt, tArgs );
	// A callback that returns false has dealt with the message, and nothing is printed. It sees at
	// most 1023 characters.
	if ( !g_pDieCallback || g_pDieCallback ( sMessage ) )
		fprintf ( stdout, "FATAL: %s\n", sMessage );
	// exit() would take global objects away from threads that still answer
	fflush ( stdout );
	// Does not flush stdio, so without the fflush() above the message could be lost.
	_exit ( iStatus );
}

void vexDie ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	Die ( 1, sFmt, tArgs );
}

void vexDieRestart ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	// Differs from vexDie() just in the exit status, 2 instead of 1.
	Die ( 2, sFmt, tArgs );
}

void vexSetDieCallback ( bool ( *fnCallback ) ( const char * sMessage ) )
{
	g_pDieCallback = fnCallback;
}
