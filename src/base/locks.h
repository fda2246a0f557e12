// Locks over POSIX threads: a mutex, an event that counts, and a read-write lock.

#pragma once

#include <pthread.h>

class CVexMutex
{
public:
	CVexMutex ();
	~CVexMutex ();
	CVexMutex ( const CVexMutex & ) = delete;
	CVexMutex & operator= ( const CVexMutex & ) = delete;

	bool Lock () { return !pthread_mutex_lock ( &m_tMutex ); }
	bool Unlock () { return !pthread_mutex_unlock ( &m_tMutex ); }
	bool TimedLock ( int iMsec );

private:
	pthread_mutex_t m_tMutex;
};

/// Locks for as long as it lives.
template <typename LOCK> class CVexScopedLock
{
public:
	explicit CVexScopedLock ( LOCK & tLock ) : m_tLock ( tLock ) { m_tLock.Lock (); }
	~CVexScopedLock () { m_tLock.Unlock (); }
	CVexScopedLock ( const CVexScopedLock & ) = delete;
	CVexScopedLock & operator= ( const CVexScopedLock & ) = delete;

private:
	LOCK & m_tLock;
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

class CVexRwlock
{
public:
	CVexRwlock () = default;
	~CVexRwlock () { Done (); }
	CVexRwlock ( const CVexRwlock & ) = delete;
	CVexRwlock & operator= ( const CVexRwlock & ) = delete;

	[[nodiscard]] bool Init ( bool bPreferWriter = false );
	bool Done ();
	bool ReadLock () { return !pthread_rwlock_rdlock ( &m_tLock ); }
	bool WriteLock () { return !pthread_rwlock_wrlock ( &m_tLock ); }
	bool Unlock () { return !pthread_rwlock_unlock ( &m_tLock ); }

private:
	bool m_bInitialized = false;
	pthread_rwlock_t m_tLock;
};
