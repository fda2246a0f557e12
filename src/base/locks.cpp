/*
 * Implements the locks on POSIX threads. A mutex that can't be made or destroyed ends the process,
 * while the event and the read-write lock report failure through Init() and Done(). The event
 * counts its sets under its own mutex, and each wait takes one off.
 */
#include "base/locks.h"

#include "base/log.h"
#include "base/utf8_text.h"

#include <ctime>

CVexMutex::CVexMutex ()
{
	if ( int iError = pthread_mutex_init ( &m_tMutex, nullptr ) )
		vexDie ( "pthread_mutex_init() failed %s", strerrorm ( iError ) );
}

CVexMutex::~CVexMutex ()
{
	if ( int iError = pthread_mutex_destroy ( &m_tMutex ) )
		vexDie ( "pthread_mutex_destroy() failed %s", strerrorm ( iError ) );
}

bool CVexMutex::TimedLock ( int iMsec )
{
	// The deadline is absolute, and nanoseconds must stay below a second: 1500 ms from .7 s gives
	// 1200000000, so two seconds are added and 200000000 remain.
	timespec tDeadline;
	clock_gettime ( CLOCK_REALTIME, &tDeadline );
	long iNsec = tDeadline.tv_nsec + long ( iMsec % 1000 ) * 1000000;
	tDeadline.tv_sec += iMsec / 1000 + iNsec / 1000000000;
	tDeadline.tv_nsec = iNsec % 1000000000;
	return !pthread_mutex_timedlock ( &m_tMutex, &tDeadline );
}

bool CVexAutoEvent::Init ()
{
	if ( m_bInitialized )
		return true;
	if ( pthread_mutex_init ( &m_tMutex, nullptr ) )
		return false;
	if ( pthread_cond_init ( &m_tCond, nullptr ) )
	{
		pthread_mutex_destroy ( &m_tMutex );
		return false;
	}
	return m_bInitialized = true;
}

bool CVexAutoEvent::Done ()
{
	if ( !m_bInitialized )
		return true;
	m_bInitialized = false;
	bool bCondDone = !pthread_cond_destroy ( &m_tCond );
	return !pthread_mutex_destroy ( &m_tMutex ) && bCondDone;
}

void CVexAutoEvent::SetEvent ()
{
	if ( !m_bInitialized )
		return;
	pthread_mutex_lock ( &m_tMutex );
	m_iSent++;
	pthread_cond_signal ( &m_tCond );
	pthread_mutex_unlock ( &m_tMutex );
}

void CVexAutoEvent::WaitEvent ()
{
	if ( !m_bInitialized )
		return;
	pthread_mutex_lock ( &m_tMutex );
	// A loop, since a wait may wake without a signal or find the count already taken by another
	// thread.
	while ( !m_iSent )
		pthread_cond_wait ( &m_tCond, &m_tMutex );
	m_iSent--;
	pthread_mutex_unlock ( &m_tMutex );
}

bool CVexRwlock::Init ( bool bPreferWriter )
{
	pthread_rwlockattr_t tAttr;
	// Without attributes the lock falls back to the default kind.
	bool bAttr = bPreferWriter && !pthread_rwlockattr_init ( &tAttr );
	if ( bAttr )
		pthread_rwlockattr_setkind_np ( &tAttr, PTHREAD_RWLOCK_PREFER_WRITER_NONRECURSIVE_NP );
	m_bInitialized = !pthread_rwlock_init ( &m_tLock, bAttr ? &tAttr : nullptr );
	if ( bAttr )
		pthread_rwlockattr_destroy ( &tAttr );
	return m_bInitialized;
}

bool CVexRwlock::Done ()
{
	if ( m_bInitialized )
		m_bInitialized = pthread_rwlock_destroy ( &m_tLock ) != 0;
	return !m_bInitialized;
}
