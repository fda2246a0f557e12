/*
 * Writes the report of a crash to a file descriptor: build data, the stack and the source lines.
 * vexBacktrace first walks the frame pointers itself if it knows the stack, then asks the system
 * for the frames and keeps them in g_dFrames. After that it signals a parent process, or tries
 * gdb, or hands the kept frames to addr2line in a child. The text goes through static buffers that
 * the functions share, so a result in g_sText lasts until the next user of it. vexBacktraceInit
 * should run before a crash can happen.
 */
#include "base/crash_report.h"

#include "base/file.h"
#include "base/format.h"
#include "base/threads.h"
#include "base/utf8_text.h"

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <execinfo.h>
#include <link.h>
#include <sys/wait.h>
#include <unistd.h>

/// Where the program was loaded, made by the linker.
extern "C" const ElfW ( Ehdr ) __executable_start;

static constexpr int MAX_FRAMES = 128;
// With addr2line, -e, the program and the ending null, this makes 128 entries in dArgs.
static constexpr int ADDR2LINE_FRAMES = 124;

// All memory of a report. Two threads that crash at once share it.
static char g_sLine[1024];
static char g_sText[4096];
static char g_sExecutable[512];
static char g_sPid[16];
static void * g_dFrames[MAX_FRAMES];

static CVexString g_sBinaryName ( "./lookupd" );
static int g_iParentPID = 0;
static bool g_bHaveJemalloc = false;

int & getParentPID ()
{
	return g_iParentPID;
}

bool & getHaveJemalloc ()
{
	return g_bHaveJemalloc;
}

void vexSafeInfo ( int iFD, const char * sFmt, ... )
{
	if ( iFD < 0 || !sFmt )
		return;
	va_list tArgs;
	va_start ( tArgs, sFmt );
	int iLength = vex::vSnprintf ( g_sLine, sizeof ( g_sLine ), sFmt, tArgs );
	va_end ( tArgs );
	// The newline takes the place of the ending zero, since the write goes by the length.
	g_sLine[iLength++] = '\n';
	vexWrite ( iFD, g_sLine, iLength );
}

void vexBacktraceInit ()
{
	// The first call of backtrace() can load a library and allocate memory, which is better done
	// now than in the handler of a crash.
	backtrace ( g_dFrames, MAX_FRAMES );
	g_bHaveJemalloc = dlsym ( RTLD_DEFAULT, "mallctl" ) != nullptr;
}

void vexBacktraceSetBinaryName ( const char * sName )
{
	g_sBinaryName = sName;
}

bool IsDebuggerPresent ()
{
	int iFD = ::open ( "/proc/self/status", O_RDONLY );
	if ( iFD < 0 )
		return false;
	ssize_t iRead = ::read ( iFD, g_sText, sizeof ( g_sText ) - 1 );
	::close ( iFD );
	// A failed read gives -1, which leaves an empty text and so the answer false.
	g_sText[std::max<ssize_t> ( iRead, 0 )] = '\0';
	const char * sTracer = strstr ( g_sText, "TracerPid:" );
	if ( !sTracer )
		return false;
	sTracer += strlen ( "TracerPid:" );
	while ( vexIsSpace ( *sTracer ) )
		sTracer++;
	// The number is 0 without a tracer, and the number of a process does not begin with 0.
	return *sTracer >= '1' && *sTracer <= '9';
}

// Not for the handler of a crash, as backtrace_symbols() allocates memory. An iMax outside 1 to
// 127 means 128 frames. The result lies in g_sText, which the next call, IsDebuggerPresent and
// ConvertToSourceLines overwrite; it is null when there is nothing to show.
const char * DoBacktrace ( int iMax, int iStart )
{
	int iFrames = backtrace ( g_dFrames, iMax > 0 && iMax < MAX_FRAMES ? iMax : MAX_FRAMES );
	char ** ppNames = backtrace_symbols ( g_dFrames, iFrames );
	if ( !ppNames )
		return nullptr;
	char * pOut = g_sText;
	for ( int i = iStart; i < iFrames; i++ )
	{
		size_t uLength = strlen ( ppNames[i] );
		// The 2 keeps room for the newline and the ending zero. The list ends at the first name
		// that does not fit.
		if ( pOut + uLength + 2 > g_sText + sizeof ( g_sText ) )
			break;
		memcpy ( pOut, ppNames[i], uLength );
		pOut += uLength;
		*pOut++ = '\n';
	}
	*pOut = '\0';
	free ( ppNames );
	return pOut == g_sText ? nullptr : g_sText;
}

/// A frame begins with the pointer to its caller's frame and the return address. False for a chain that breaks.
static bool WalkFrames ( int iFD, const uintptr_t * pFrame, const void * pStack, int iStackSize )
{
	if ( !pFrame )
	{
		vexSafeInfo (
			iFD, "Frame pointer is null, manual backtrace failed (did you build with -fomit-frame-pointer?)" );
		return false;
	}
	uintptr_t uFrame = uintptr_t ( pFrame );
	uintptr_t uLimit = uintptr_t ( pStack );
	if ( uFrame > uLimit )
	{
		vexSafeInfo ( iFD, "Something wrong with thread stack, manual backtrace may be incorrect (fp=0x%p)", pFrame );
		// The given bottom lies below the frame, so another is guessed: the next multiple of 65536
		// above a local variable. With a stack of at least that size, a variable at 0x12340 gives
		// 0x20000. The guess holds if the frame is below it by no more than 8 stack sizes.
		uLimit = ( uintptr_t ( &uFrame ) + std::min ( iStackSize, 65536 ) ) & ~uintptr_t ( 65535 );
		if ( uFrame > uLimit || uFrame < uLimit - 8 * uintptr_t ( iStackSize ) )
		{
			vexSafeInfo ( iFD,
				"Wrong stack limit or frame pointer, manual backtrace failed (fp=0x%p, stack=0x%p, stacksize=0x%x)",
				pFrame, uLimit, iStackSize );
			return false;
		}
	}

	vexSafeInfo ( iFD, "Stack looks OK, attempting backtrace." );
	// Frame 0 belongs to vexBacktrace. The count from there to the frame of the signal is one
	// higher when vexIsLtLib () is true.
	const int iSignalFrame = vexIsLtLib () ? 2 : 1;
#ifdef __x86_64__
	// The handler's caller is the kernel: the address of the fault lies among the registers that it saved there.
	constexpr int FAULT = 23;
#else
	constexpr int FAULT = 1; // ARM's kernel adds a frame from which the walk goes on to the caller
#endif
	for ( int i = 0; uintptr_t ( pFrame ) < uLimit; i++ )
	{
		const uintptr_t * pNext = reinterpret_cast<const uintptr_t *> ( pFrame[0] );
		vexSafeInfo ( iFD, "0x%p", pFrame[i == iSignalFrame ? FAULT : 1] );
		// The stack grows down, so the frame of a caller must lie higher. As pFrame then rises
		// with each step, the walk also comes to an end.
		if ( pNext <= pFrame )
		{
			vexSafeInfo ( iFD, "Something wrong in frame pointers, manual backtrace failed (fp=%p)", pNext );
			return false;
		}
		pFrame = pNext;
	}
	return true;
}

/// When addr2line cannot be run, its command is printed for people to run.
[[noreturn]] static void RunAddr2line ( int iFD, const char * sExecutable, const char ** ppArgs )
{
	if ( iFD != STDOUT_FILENO )
		dup2 ( iFD, STDOUT_FILENO );
	// What follows runs only if this call fails, because success replaces the program.
	execvp ( ppArgs[0], const_cast<char * const *> ( ppArgs ) );
	vexSafeInfo ( STDOUT_FILENO,
		"conversion failed (error '%s'):\n"
		"  1. Run the command provided below over the crashed binary (for example, '%s'):\n"
		"  2. Attach the source.txt to the bug report.",
		strerrorm ( errno ), sExecutable );
	size_t uColumn = 0;
	for ( ; *ppArgs; ppArgs++ )
	{
		size_t uLength = strlen ( *ppArgs );
		vexWrite ( STDOUT_FILENO, *ppArgs, uLength );
		vexWrite ( STDOUT_FILENO, " ", 1 );
		uColumn += uLength + 1;
		// The backslash before the newline lets a shell read the pieces as one command.
		if ( uColumn > 80 )
		{
			vexWrite ( STDOUT_FILENO, "\\\n", 2 );
			uColumn = 0;
		}
	}
	vexSafeInfo ( STDOUT_FILENO, "> source.txt" );
	_exit ( 1 );
}

static void ConvertToSourceLines ( int iFD, const char * sExecutable, int iFrames )
{
	iFrames = std::min ( iFrames, ADDR2LINE_FRAMES );
	vexSafeInfo ( iFD, "--- BT to source lines (depth %d): ---", iFrames );

	// a program that is loaded anywhere has addresses of its own, which begin at 0
	uintptr_t uBase = __executable_start.e_type == ET_DYN ? uintptr_t ( &__executable_start ) : 0;
	static const char * dArgs[ADDR2LINE_FRAMES + 4] = { "addr2line", "-e" };
	dArgs[2] = sExecutable;
	int iArgs = 3;
	char * pOut = g_sText;
	// The addresses stand one behind the other in g_sText, each with its ending zero, and dArgs
	// points at them. Another is added only while 48 bytes are free.
	for ( int i = 0; i < iFrames && pOut + 48 <= g_sText + sizeof ( g_sText ); i++ )
	{
		dArgs[iArgs++] = pOut;
		// A frame at 0x555555555234 in a program loaded at 0x555555554000 becomes 0x1234, the
		// address that addr2line finds in the file.
		pOut += vex::Sprintf ( pOut, "0x%p", uintptr_t ( g_dFrames[i] ) - uBase ) + 1;
	}
	// The array is static, so without this null a longer list from an earlier call could show
	// behind the new one.
	dArgs[iArgs] = nullptr;

	pid_t iChild = fork ();
	if ( !iChild )
		RunAddr2line ( iFD, sExecutable, dArgs );
	if ( iChild < 0 )
	{
		vexSafeInfo ( iFD, "fork for running execvp failed: [%d] %s", errno, strerrorm ( errno ) );
		return;
	}
	int iStatus;
	while ( waitpid ( iChild, &iStatus, 0 ) < 0 )
	{
		if ( errno == EINTR )
			continue;
		// ECHILD means that the child has ended and was already collected, as happens when SIGCHLD
		// is ignored. That counts as finished.
		if ( errno != ECHILD )
		{
			vexSafeInfo ( iFD, "waitpid() failed: [%d] %s", errno, strerrorm ( errno ) );
			return;
		}
		break;
	}
	vexSafeInfo ( iFD, "--- BT to source lines finished ---" );
}

// It must not be inlined: WalkFrames starts at the frame of this function and counts from there to
// that of the signal. With bSafe the stack is not asked for and the manual walk is left out.
[[gnu::noinline]] void vexBacktrace ( int iFD, bool bSafe )
{
	if ( iFD < 0 )
		return;
	vexSafeInfo ( iFD, "-------------- backtrace begins here ---------------" );
	vexSafeInfo ( iFD, "Program compiled with %s", __VERSION__ );
	vexSafeInfo ( iFD, "Configured with flags: %s", VEX_BUILD_OPTIONS );
	vexSafeInfo ( iFD, "Host OS is %s", VEX_BUILD_SYSTEM );

	const void * pStack = bSafe ? nullptr : vexMyStack ();
	int iStackSize = bSafe ? 0 : g_iThreadStackSize;
	vexSafeInfo ( iFD, "Stack bottom = 0x%p, thread stack size = 0x%x", pStack, iStackSize );
	bool bWalked = true;
	if ( pStack )
	{
		vexSafeInfo ( iFD, "Trying manual backtrace:" );
		bWalked =
			WalkFrames ( iFD, static_cast<const uintptr_t *> ( __builtin_frame_address ( 0 ) ), pStack, iStackSize );
	}

	vexSafeInfo ( iFD, "Trying system backtrace:" );
	// ConvertToSourceLines needs these frames later, so nothing in between may fill g_dFrames
	// again.
	int iFrames = backtrace ( g_dFrames, MAX_FRAMES );
	vexSafeInfo ( iFD, "begin of system symbols:" );
	backtrace_symbols_fd ( g_dFrames, iFrames, iFD );
	vexSafeInfo ( iFD, "-------------- backtrace ends here ---------------" );
	if ( iFrames > 0 || bWalked )
		vexSafeInfo ( iFD, "Please report this crash with the whole text above and below, and how to repeat it." );

	// The parent gets the signal and three seconds to act while this process still exists; gdb and
	// addr2line are then not started here. A value of -1 stands for no parent and makes this
	// process try gdb itself.
	if ( g_iParentPID > 0 )
	{
		kill ( g_iParentPID, SIGUSR1 );
		vexSleepMsec ( 3000 );
		return;
	}

	vex::Sprintf ( g_sPid, "%d", int ( getpid () ) );
	// readlink() writes no ending zero, so one byte is kept for it. A failure leaves an empty
	// name.
	ssize_t iPath = readlink ( "/proc/self/exe", g_sExecutable, sizeof ( g_sExecutable ) - 1 );
	g_sExecutable[std::max<ssize_t> ( iPath, 0 )] = '\0';
	// When gdb is not wanted or vexDumpGdb returns false, the report falls back to addr2line.
	if ( ( g_bHaveJemalloc || g_iParentPID == -1 ) && vexDumpGdb ( iFD, g_sExecutable, g_sPid ) )
		return;
	// a program found through the search path has a name that says little
	ConvertToSourceLines ( iFD, iPath > 0 ? g_sExecutable : g_sBinaryName.scstr (), iFrames );
}
