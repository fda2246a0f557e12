/*
 * Creates threads through a wrapper that notes where the stack begins, sets the name, runs the
 * function and then the exit callbacks. The stack's beginning, the reserved bytes and the list of
 * callbacks are thread-local, so they need no lock. The stack size is global and reaches the
 * shared attributes whenever vexThreadInit() is called, which each creation does.
 */
#include "base/threads.h"

#include "base/log.h"

#include <cerrno>
#include <cstdio>
#include <memory>
#include <strings.h>
#include <unistd.h>
#include <utility>

int g_iThreadStackSize = 1048576;

/// What the thread needs beyond the stack that its users count on.
static constexpr int STACK_RESERVE = 16384;

namespace
{
struct ThreadStart_t
{
	void ( *m_fnThread ) ( void * );
	void * m_pArg;
	char m_sName[16]; ///< the system takes no longer ones
};

struct ExitCallback_t
{
	void ( *m_fnCleanup ) ( void * );
	void * m_pArg;
	ExitCallback_t * m_pOlder;
};
} // namespace

static thread_local const void * g_pStackStart = nullptr;
static thread_local int g_iStackReserved = 0;
static thread_local ExitCallback_t * g_pExitCallbacks = nullptr;

pthread_attr_t * vexThreadInit ( bool bDetached )
{
	static pthread_attr_t tJoinable;
	static pthread_attr_t tDetached;
	[[maybe_unused]] static const bool bReady = []
	{
		if ( pthread_attr_init ( &tJoinable ) )
			vexDie ( "FATAL: pthread_attr_init( joinable ) failed" );
		if ( pthread_attr_init ( &tDetached ) )
			vexDie ( "FATAL: pthread_attr_init( detached ) failed" );
		if ( pthread_attr_setdetachstate ( &tDetached, PTHREAD_CREATE_DETACHED ) )
			vexDie ( "FATAL: pthread_attr_setdetachstate( detached ) failed" );
		return true;
	}();
	// Set on each call and not just once, because g_iThreadStackSize may have changed since. By
	// default this makes 1048576 + 16384 = 1064960 bytes.
	if ( pthread_attr_setstacksize ( &tJoinable, g_iThreadStackSize + STACK_RESERVE ) )
		vexDie ( "FATAL: pthread_attr_setstacksize( joinable ) failed" );
	if ( pthread_attr_setstacksize ( &tDetached, g_iThreadStackSize + STACK_RESERVE ) )
		vexDie ( "FATAL: pthread_attr_setstacksize( detached ) failed" );
	return bDetached ? &tDetached : &tJoinable;
}

static void * vexThreadProcWrapper ( void * pStart )
{
	std::unique_ptr<ThreadStart_t> tStart ( static_cast<ThreadStart_t *> ( pStart ) );
	// The address of this local variable, not of the record it owns, marks the beginning: it lies
	// in the first function of the engine on this stack.
	g_pStackStart = &tStart;
	if ( *tStart->m_sName )
		pthread_setname_np ( pthread_self (), tStart->m_sName );
	tStart->m_fnThread ( tStart->m_pArg );
	tStart.reset ();

	// a callback may add another
	while ( std::unique_ptr<ExitCallback_t> pCallback{ g_pExitCallbacks } )
	{
		// Unlinked before the call, so that a callback added by this one becomes the new head and
		// runs next.
		g_pExitCallbacks = pCallback->m_pOlder;
		pCallback->m_fnCleanup ( pCallback->m_pArg );
	}
	return nullptr;
}

bool vexThreadCreate (
	pthread_t * pThread, void ( *fnThread ) ( void * ), void * pArg, bool bDetached, const char * sName )
{
	auto pStart = std::make_unique<ThreadStart_t> ();
	pStart->m_fnThread = fnThread;
	pStart->m_pArg = pArg;
	// Cuts the name to 15 characters and a terminator, since the system refuses a longer one
	// instead of cutting it. No name becomes an empty one, which the wrapper doesn't set.
	snprintf ( pStart->m_sName, sizeof ( pStart->m_sName ), "%s", sName ? sName : "" );
	// pthread_create() returns its error and doesn't set errno, where callers look for it. The
	// record stays owned here until the thread surely exists.
	errno = pthread_create ( pThread, vexThreadInit ( bDetached ), vexThreadProcWrapper, pStart.get () );
	if ( errno )
		return false;
	(void)pStart.release (); // now the thread's
	return true;
}

bool vexThreadJoin ( pthread_t * pThread )
{
	return !pthread_join ( *pThread, nullptr );
}

bool vexThreadOnExit ( void ( *fnCleanup ) ( void * ), void * pArg )
{
	g_pExitCallbacks = new ExitCallback_t{ fnCleanup, pArg, g_pExitCallbacks };
	return true;
}

void vexSetMyStackSize ( int iStackSize )
{
	// The call below applies the size at once, so one that the system rejects ends the program
	// here and not at the next thread. Running threads keep their stacks.
	g_iThreadStackSize = iStackSize;
	vexThreadInit ();
}

const void * vexMyStack ()
{
	return g_pStackStart;
}

int64_t vexGetStackUsed ()
{
	const char * pHere = static_cast<const char *> ( __builtin_frame_address ( 0 ) );
	// The absolute difference works whichever way the stack grows. Reserved bytes count even where
	// the beginning is unknown.
	return g_iStackReserved + ( g_pStackStart ? std::abs ( static_cast<const char *> ( g_pStackStart ) - pHere ) : 0 );
}

StackReserve_c::StackReserve_c ( int iBytes ) : m_iBytes ( iBytes )
{
	// Reserves add up when nested. The counter is thread-local, so each must be destroyed on the
	// thread that made it.
	g_iStackReserved += m_iBytes;
}

StackReserve_c::~StackReserve_c ()
{
	g_iStackReserved -= m_iBytes;
}

bool vexIsLtLib ()
{
	char sLibrary[64] = "";
	confstr ( _CS_GNU_LIBPTHREAD_VERSION, sLibrary, sizeof ( sLibrary ) );
	// Only the first 12 characters count, so a version may follow the name.
	return !strncasecmp ( sLibrary, "linuxthreads", 12 );
}

int vexCpuThreadsCount ()
{
	return int ( sysconf ( _SC_NPROCESSORS_ONLN ) );
}
