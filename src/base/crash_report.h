// What a process writes when it dies of a signal. The heap and the standard streams may be damaged then, so everything
// here uses static memory, write(2) and programs run in children: gdb and addr2line know the source lines.
//
//   vexBacktraceInit ();						// at the start
//   vexBacktraceSetBinaryName ( argv[0] );
//   vexSafeInfo ( STDERR_FILENO, "*** crashed in document %l", iDocid );		// in the signal handler
//   vexBacktrace ( STDERR_FILENO );

#pragma once

/// One line, formatted with the engine's own printf and cut to 1023 characters. Nothing for a negative descriptor.
void vexSafeInfo ( int iFD, const char * sFmt, ... );

/// Loads what the system's backtrace needs while the heap is still whole.
void vexBacktraceInit ();
/// For the case that the system cannot tell where the program lies.
void vexBacktraceSetBinaryName ( const char * sName );
/// To be called by the signal handler itself: the walk counts frames from here. bSafe leaves the thread's stack alone.
void vexBacktrace ( int iFD, bool bSafe = false );

/// Lets gdb print all threads of the process. False when it is being debugged already.
bool vexDumpGdb ( int iFD, const char * sExecutable, const char * sPid );
bool IsDebuggerPresent ();

/// A supervising process that makes the report in place of this one; 0 for none, -1 to ask for gdb.
int & getParentPID ();
/// Its presence asks for gdb too.
bool & getHaveJemalloc ();

/// The names of the callers, one a line, from frame iStart on; null when there are none. For running programs: it
/// allocates. The next call overwrites the text.
const char * DoBacktrace ( int iMax = 0, int iStart = 0 );
