#include "search/thread_priority.h"

#include <pthread.h>
#include <sched.h>

static bool SetPolicy ( int iPolicy )
{
	sched_param tParam = {};
	return !pthread_setschedparam ( pthread_self (), iPolicy, &tParam );
}

/// An ordinary user may enter the idle policy but not always leave it. A thread of its own finds out.
static bool CanLeaveIdle ()
{
	bool bCan = false;
	pthread_t tThread;
	auto fnTry = [] ( void * pCan ) -> void *
	{
		*static_cast<bool *> ( pCan ) = SetPolicy ( SCHED_IDLE ) && SetPolicy ( SCHED_OTHER );
		return nullptr;
	};
	if ( !pthread_create ( &tThread, nullptr, fnTry, &bCan ) )
		pthread_join ( tThread, nullptr );
	return bCan;
}

ScopedThreadPriority_c::ScopedThreadPriority_c ( bool bLowPriority )
{
	if ( !bLowPriority )
		return;
	static const bool bCanLeave = CanLeaveIdle ();
	m_bRestore = bCanLeave && SetPolicy ( SCHED_IDLE );
}

ScopedThreadPriority_c::~ScopedThreadPriority_c ()
{
	if ( m_bRestore )
		SetPolicy ( SCHED_OTHER );
}
