// Worker threads that take jobs from one queue, the oldest first.

#pragma once

#include "base/locks.h"
#include "base/owned_string.h"
#include "base/vector.h"

#include <atomic>

class IVexJob
{
public:
	virtual ~IVexJob () = default;
	virtual void Call () = 0;
};

class CVexThdPool
{
public:
	/// Starts at least one worker, named after the pool. A failure leaves a text in sError and a pool of no use.
	CVexThdPool ( int iThreads, const char * sName, CVexString & sError );
	virtual ~CVexThdPool ();
	CVexThdPool ( const CVexThdPool & ) = delete;
	CVexThdPool & operator= ( const CVexThdPool & ) = delete;

	/// Waits for the jobs that run and drops those that wait.
	virtual void Shutdown ();
	/// The pool owns the job from now on.
	virtual void AddJob ( IVexJob * pJob );
	/// Runs the job at once, on a thread of its own that nobody waits for. The job stays the caller's on failure.
	virtual bool StartJob ( IVexJob * pJob );
	virtual int GetActiveWorkerCount () const { return int ( m_iActive ); }
	/// As many as were asked for.
	virtual int GetTotalWorkerCount () const { return m_iWorkers; }
	virtual int GetQueueLength () const { return m_iQueued; }

private:
	struct ThdJob_t;

	CVexAutoEvent m_tWakeup; ///< one for each queued job, and one for each worker at shutdown
	CVexMutex m_tQueueMutex;
	std::atomic<bool> m_bShutdown{ false };
	vex::Vector_T<pthread_t> m_dThreads; ///< those that were started
	int m_iWorkers = 0;
	ThdJob_t * m_pNewest = nullptr;
	ThdJob_t * m_pOldest = nullptr;
	std::atomic<int> m_iQueued{ 0 };
	std::atomic<int64_t> m_iActive{ 0 };
	CVexString m_sName;

	ThdJob_t * TakeOldest ();
	void DropJobs ();
	static void Tick ( void * pPool );
	static void Start ( void * pJob );
};

/// Null on failure. The caller owns the pool.
CVexThdPool * vexThreadPoolCreate ( int iThreads, const char * sName, CVexString & sError );
