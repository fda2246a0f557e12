// Leveled messages go through one replaceable logger. Fatal errors take their own road: they print "FATAL: " and end
// the process, whatever the level or the logger.

#pragma once

#include <cstdarg>

enum EVexLogLevel : int
{
	VEX_LOG_FATAL = 0,
	VEX_LOG_WARNING = 1,
	VEX_LOG_INFO = 2,
	VEX_LOG_DEBUG = 3,
	VEX_LOG_RPL = 4,
	VEX_LOG_DEBUGV = 5,
	VEX_LOG_DEBUGVV = 6
};

using VexLogger_fn = void ( * ) ( EVexLogLevel eLevel, const char * sFmt, va_list tArgs );

/// The highest level that the default logger prints.
extern int g_eLogLevel;
extern VexLogger_fn g_pLogger;

void vexSetLogger ( VexLogger_fn fnLogger );
void vexLogToStdout ( EVexLogLevel eLevel, const char * sFmt, va_list tArgs );
void vexLogVa ( const char * sFmt, va_list tArgs, EVexLogLevel eLevel );

/// Only logs; vexDie() ends the process.
void vexLogFatal ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 1, 2 ) ) );
void vexWarning ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 1, 2 ) ) );
void vexInfo ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 1, 2 ) ) );
void vexLogDebug ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 1, 2 ) ) );
void vexLogDebugRpl ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 1, 2 ) ) );
void vexLogDebugv ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 1, 2 ) ) );
void vexLogDebugvv ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 1, 2 ) ) );

/// Silences the messages of a level whose format string begins with the prefix. The prefix is not copied.
void vexLogSupress ( const char * sPrefix, EVexLogLevel eLevel );
void vexLogSupressRemove ( const char * sPrefix, EVexLogLevel eLevel );

/// Prints "WARNING: " and the message to standard output, past the level and the logger.
void vexWarn ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 1, 2 ) ) );

/// Ends the process with status 1: the input or the environment is at fault.
[[noreturn]] void vexDie ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 1, 2 ) ) );
/// Ends the process with status 2: a resource ran out, a supervisor may start again.
[[noreturn]] void vexDieRestart ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 1, 2 ) ) );
/// The callback gets the message of a fatal error; when it returns false nothing is printed.
void vexSetDieCallback ( bool ( *fnCallback ) ( const char * sMessage ) );
