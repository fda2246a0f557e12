// Locks over POSIX threads: a mutex, an event that counts, and a read-write lock.

#pragma once

#include <pthread.h>

/// What clang proves about locks (-Wthread-safety); other compilers see nothing of it.
#ifdef __clang__
#define VEX_LOCKS( ... ) __attribute__ ( ( __VA_ARGS__ ) )
#else
#define VEX_LOCKS( ... )
#endif
/// Behind a member: whoever uses it holds that lock.
#define VEX_GUARDED_BY( LOCK ) VEX_LOCKS ( guarded_by ( LOCK ) )
/// Behind the declaration of a function: whoever calls it holds these locks.
#define VEX_UNDER( ... ) VEX_LOCKS ( requires_capability ( __VA_ARGS__ ) )
/// Behind a function that clang can't follow; the reason stands there.
#define VEX_UNPROVEN VEX_LOCKS ( no_thread_safety_analysis )

class VEX_LOCKS ( capability ( "mutex" ) ) CVexMutex
{
public:
	CVexMutex ();
	~CVexMutex ();
	CVexMutex ( const CVexMutex & ) = delete;
	CVexMutex & operator= ( const CVexMutex & ) = delete;

	bool Lock () VEX_LOCKS ( acquire_capability () ) { return !pthread_mutex_lock ( &m_tMutex ); }
	bool Unlock () VEX_LOCKS ( release_capability () ) { return !pthread_mutex_unlock ( &m_tMutex ); }
	bool TimedLock ( int iMsec ) VEX_LOCKS ( try_acquire_capability ( true ) );

private:
	pthread_mutex_t m_tMutex;
};

/// Locks for as long as it lives, but for the time from Unlock() to Lock().
template <typename LOCK> class VEX_LOCKS ( scoped_lockable ) CVexScopedLock
{
public:
	explicit CVexScopedLock ( LOCK & tLock ) VEX_LOCKS ( acquire_capability ( tLock ) ) : m_tLock ( tLock ) { Lock (); }
	~CVexScopedLock () VEX_LOCKS ( release_capability () )
	{
		if ( m_bLocked )
			m_tLock.Unlock ();
	}
	CVexScopedLock ( const CVexScopedLock & ) = delete;
	CVexScopedLock & operator= ( const CVexScopedLock & ) = delete;

	void Lock () VEX_LOCKS ( acquire_capability () )
	{
		m_tLock.Lock ();
		m_bLocked = true;
	}
	void Unlock () VEX_LOCKS ( release_capability () )
	{
		m_bLocked = false;
		m_tLock.Unlock ();
	}

private:
	LOCK & m_tLock;
	bool m_bLocked;
};

/// Each set releases exactly one wait; sets that come before the wait are not lost.
class CVexAutoEvent
{
public:
	CVexAutoEvent () = default;
	~CVexAutoEvent () { Done (); }
	CVexAutoEvent ( const CVexAutoEvent & ) = delete;
	CVexAutoEvent & operator= ( const CVexAutoEvent & ) = delete;

	[[nodiscard]] bool Init ();
	bool Done ();
	/// Both do nothing before Init().
	void SetEvent ();
	void WaitEvent ();

private:
	bool m_bInitialized = false;
	int m_iSent = 0;
	pthread_cond_t m_tCond;
	pthread_mutex_t m_tMutex;
};

class VEX_LOCKS ( capability ( "mutex" ) ) CVexRwlock
{
public:
	CVexRwlock () = default;
	~CVexRwlock () { Done (); }
	CVexRwlock ( const CVexRwlock & ) = delete;
	CVexRwlock & operator= ( const CVexRwlock & ) = delete;

	[[nodiscard]] bool Init ( bool bPreferWriter = false );
	bool Done ();
	bool ReadLock () VEX_LOCKS ( acquire_shared_capability () ) { return !pthread_rwlock_rdlock ( &m_tLock ); }
	bool WriteLock () VEX_LOCKS ( acquire_capability () ) { return !pthread_rwlock_wrlock ( &m_tLock ); }
	bool Unlock () VEX_LOCKS ( release_generic_capability () ) { return !pthread_rwlock_unlock ( &m_tLock ); }

private:
	bool m_bInitialized = false;
	pthread_rwlock_t m_tLock;
};
