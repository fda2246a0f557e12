/*
 * Runs queued jobs on a fixed set of workers. AddJob() links a job into a list under the mutex and
 * then sets the event; a worker that wakes in Tick() takes the oldest job, calls it and destroys
 * it. Shutdown() raises a flag, wakes and joins the workers, and only then drops what is still
 * queued. StartJob() goes past the queue and the workers altogether.
 */
#include "base/thread_pool.h"

#include "base/threads.h"
#include "base/utf8_text.h"

#include <cerrno>
#include <memory>

struct CVexThdPool::ThdJob_t
{
	std::unique_ptr<IVexJob> m_pJob;
	ThdJob_t * m_pPrevNewer = nullptr;
};

CVexThdPool::CVexThdPool ( int iThreads, const char * sName, CVexString & sError ) : m_sName ( sName )
{
	if ( !m_tWakeup.Init () )
	{
		// Makes the Shutdown() of the destructor return at once, as there are no workers to wake
		// or join.
		m_bShutdown = true;
		vexFail ( sError, "thread-pool create failed %s", strerrorm ( errno ) );
		return;
	}
	m_iWorkers = std::max ( iThreads, 1 );
	for ( int i = 0; i < m_iWorkers; i++ )
	{
		CVexString sThread = vexFormat ( "%s_%d", m_sName.scstr (), int ( m_dThreads.GetLength () ) );
		pthread_t tThread;
		if ( vexThreadCreate ( &tThread, Tick, this, false, sThread.cstr () ) )
			m_dThreads.Add ( tThread );
	}
}

CVexThdPool::~CVexThdPool ()
{
	CVexThdPool::Shutdown ();
	// Shutdown() may have run long before, and jobs added since then are still in the queue.
	DropJobs ();
}

void CVexThdPool::Shutdown ()
{
	// Only the first call does the work; a later one returns at once, even while the first still
	// waits for the workers.
	if ( m_bShutdown.exchange ( true ) )
		return;
	for ( int i = 0; i < m_iWorkers; i++ )
		m_tWakeup.SetEvent ();
	for ( pthread_t & tThread : m_dThreads )
		vexThreadJoin ( &tThread );
	DropJobs ();
}

void CVexThdPool::DropJobs ()
{
	while ( ThdJob_t * pJob = TakeOldest () )
		delete pJob;
}

void CVexThdPool::AddJob ( IVexJob * pJob )
{
	ThdJob_t * pNew = new ThdJob_t{ std::unique_ptr<IVexJob> ( pJob ) };
	{
		CVexScopedLock<CVexMutex> tLock ( m_tQueueMutex );
		( m_pNewest ? m_pNewest->m_pPrevNewer : m_pOldest ) = pNew;
		m_pNewest = pNew;
		m_iQueued++;
	}
	m_tWakeup.SetEvent ();
}

CVexThdPool::ThdJob_t * CVexThdPool::TakeOldest ()
{
	CVexScopedLock<CVexMutex> tLock ( m_tQueueMutex );
	ThdJob_t * pJob = m_pOldest;
	if ( pJob )
	{
		m_pOldest = pJob->m_pPrevNewer;
		if ( !m_pOldest )
			m_pNewest = nullptr;
		m_iQueued--;
	}
	return pJob;
}

void CVexThdPool::Tick ( void * pPool )
{
	CVexThdPool & tPool = *static_cast<CVexThdPool *> ( pPool );
	while ( !tPool.m_bShutdown )
	{
		tPool.m_tWakeup.WaitEvent ();
		if ( tPool.m_bShutdown )
			return;
		std::unique_ptr<ThdJob_t> pJob ( tPool.TakeOldest () );
		// An event doesn't promise a job: DropJobs() may have emptied the queue first.
		if ( !pJob )
			continue;
		tPool.m_iActive++;
		pJob->m_pJob->Call ();
		// Destroyed before the count goes down, so a worker counts as active until its job is
		// gone.
		pJob.reset ();
		tPool.m_iActive--;
	}
}

void CVexThdPool::Start ( void * pJob )
{
	std::unique_ptr<IVexJob> ( static_cast<IVexJob *> ( pJob ) )->Call ();
}

bool CVexThdPool::StartJob ( IVexJob * pJob )
{
	pthread_t tThread;
	return vexThreadCreate ( &tThread, Start, pJob, true, vexFormat ( "%s_Job", m_sName.scstr () ).cstr () );
}

CVexThdPool * vexThreadPoolCreate ( int iThreads, const char * sName, CVexString & sError )
{
	// sError must come in empty, since a text in it is taken for a failure and the new pool is
	// destroyed.
	auto pPool = std::make_unique<CVexThdPool> ( iThreads, sName, sError );
	return sError.IsEmpty () ? pPool.release () : nullptr;
}
