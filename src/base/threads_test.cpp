/*
 * Tests threads, the pool and the locks with real threads. RunInThread() runs a function to its
 * end on another thread, so its results can be checked right after. Where timing matters, events
 * hold threads at known points, and Job_c counts destroyed jobs to show that each one, run or
 * dropped, is freed. Counters and events are captured by reference and must outlive the jobs.
 */
#include "base/file.h"
#include "base/log.h"
#include "base/refcount.h"
#include "base/thread_pool.h"
#include "base/threads.h"
#include "base/utf8_text.h"

#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <unistd.h>
#include <vector>

namespace
{
/// A job from a function, which tells when it is destroyed.
class Job_c : public IVexJob
{
public:
	Job_c ( std::function<void ()> fnCall, std::atomic<int> & iDestroyed )
		: m_fnCall ( std::move ( fnCall ) ), m_iDestroyed ( iDestroyed )
	{
	}
	~Job_c () override { m_iDestroyed++; }
	void Call () override { m_fnCall (); }

private:
	std::function<void ()> m_fnCall;
	std::atomic<int> & m_iDestroyed;
};

std::string ThreadName ()
{
	char sName[32] = "";
	pthread_getname_np ( pthread_self (), sName, sizeof ( sName ) );
	return sName;
}

// Inlined, the array could become part of the caller's frame and spoil the measurement made before
// this call.
[[gnu::noinline]] int64_t StackUsedBelow3MB ()
{
	char dDeep[3 << 20];
	asm volatile( "" : : "r"( dDeep ) : "memory" ); // else there is no array
	return vexGetStackUsed ();
}

/// Runs a function on a thread of the engine's and waits for it.
void RunInThread ( std::function<void ()> fnThread, const char * sName = nullptr )
{
	pthread_t tThread;
	// The thread gets the address of the parameter, which stays valid because this function joins
	// the thread before it returns.
	ASSERT_TRUE ( vexThreadCreate (
		&tThread, [] ( void * pFn ) { ( *static_cast<std::function<void ()> *> ( pFn ) ) (); }, &fnThread, false,
		sName ) );
	ASSERT_TRUE ( vexThreadJoin ( &tThread ) );
}
} // namespace

TEST ( Threads, KnowTheirNameAndStack )
{
	EXPECT_EQ ( 0, vexGetStackUsed () );
	EXPECT_EQ ( nullptr, vexMyStack () );
	int iOldSize = g_iThreadStackSize;
	// The default of 1 MB could not hold the array of 3 MB below.
	vexSetMyStackSize ( 4 << 20 );
	RunInThread (
		[]
		{
			// The first 15 characters of the name given below.
			EXPECT_EQ ( "a long name for", ThreadName () );
			int64_t iUsed = vexGetStackUsed ();
			EXPECT_TRUE ( iUsed > 0 && iUsed < 65536 ) << iUsed;
			EXPECT_GE ( StackUsedBelow3MB (), 3 << 20 );
		},
		"a long name for a thread" );
	vexSetMyStackSize ( iOldSize );
}

TEST ( Threads, CallBackAtTheirEndTheNewestFirst )
{
	static std::string sOrder;
	// The text is static and would keep its content if the test were repeated in one process.
	sOrder.clear ();
	static const auto fnNote = [] ( void * pText ) { sOrder += static_cast<const char *> ( pText ); };
	RunInThread (
		[]
		{
			vexThreadOnExit ( fnNote, const_cast<char *> ( "a" ) );
			vexThreadOnExit ( fnNote, const_cast<char *> ( "b" ) );
			sOrder += "run ";
		} );
	EXPECT_EQ ( "run ba", sOrder );
}

TEST ( CVexThdPool, RunsItsJobsInOrderAndDropsTheRest )
{
	CVexString sError;
	// Asks for no workers and gets one. With a single worker the order of the calls is certain,
	// and dCalled needs no lock.
	CVexScopedPtr<CVexThdPool> pPool ( vexThreadPoolCreate ( 0, "pq", sError ) );
	ASSERT_TRUE ( pPool ) << sError.scstr ();
	EXPECT_EQ ( 1, pPool->GetTotalWorkerCount () );

	std::atomic<int> iDestroyed = 0;
	std::vector<int> dCalled;
	CVexAutoEvent tReached, tGoOn;
	ASSERT_TRUE ( tReached.Init () && tGoOn.Init () );
	for ( int i = 0; i < 200; i++ )
		pPool->AddJob ( new Job_c (
			[&, i]
			{
				dCalled.push_back ( i );
				if ( i > 99 )
					vexSleepMsec ( 10 ); // time for the stop below
				// Job 99 holds the only worker until tGoOn, so the state of the pool can be
				// checked while nothing moves.
				if ( i != 99 )
					return;
				EXPECT_EQ ( "pq_0", ThreadName () );
				tReached.SetEvent ();
				tGoOn.WaitEvent ();
			},
			iDestroyed ) );
	tReached.WaitEvent ();
	EXPECT_EQ ( 1, pPool->GetActiveWorkerCount () );
	// Jobs 0 to 99 have been taken, which leaves 100 to 199.
	EXPECT_EQ ( 100, pPool->GetQueueLength () );

	pthread_t tStopper;
	// Shutdown() waits for the worker, which waits for tGoOn, so calling it on this thread would
	// block for good.
	ASSERT_TRUE ( vexThreadCreate (
		&tStopper, [] ( void * pStopped ) { static_cast<CVexThdPool *> ( pStopped )->Shutdown (); }, pPool.Ptr () ) );
	tGoOn.SetEvent ();
	ASSERT_TRUE ( vexThreadJoin ( &tStopper ) );
	EXPECT_EQ ( 0, pPool->GetQueueLength () );
	EXPECT_EQ ( 200, iDestroyed );
	// The 100 waiting jobs would take about a second at 10 ms each, so the stop comes before the
	// last of them.
	EXPECT_LT ( dCalled.size (), 200u );
	for ( size_t i = 0; i < dCalled.size (); i++ )
		EXPECT_EQ ( int ( i ), dCalled[i] );
}

TEST ( CVexThdPool, SharesManyJobsAmongItsWorkers )
{
	CVexString sError;
	std::atomic<int> iDestroyed = 0;
	std::atomic<int64_t> iSum = 0;
	CVexAutoEvent tDone;
	ASSERT_TRUE ( tDone.Init () );
	{
		CVexScopedPtr<CVexThdPool> pPool ( vexThreadPoolCreate ( 4, "many", sError ) );
		for ( int i = 1; i <= 10000; i++ )
			pPool->AddJob ( new Job_c (
				[&, i]
				{
					iSum += i;
					tDone.SetEvent ();
				},
				iDestroyed ) );
		ASSERT_TRUE ( pPool->StartJob ( new Job_c (
			[&]
			{
				EXPECT_EQ ( "many_Job", ThreadName () );
				tDone.SetEvent ();
			},
			iDestroyed ) ) );
		// One event for each of the 10000 queued jobs and one for the job on its own thread.
		for ( int i = 0; i < 10001; i++ )
			tDone.WaitEvent ();
	}
	// 10000 * 10001 / 2. Each job adds its number before it sets the event, so the sum is complete
	// here.
	EXPECT_EQ ( 50005000, iSum );
	// the job on its own thread is destroyed after its last word
	while ( iDestroyed < 10001 )
		sched_yield ();
}

TEST ( CVexMutex, GivesUpAfterATime )
{
	CVexMutex tMutex;
	CVexScopedLock<CVexMutex> tLock ( tMutex );
	RunInThread (
		[&]
		{
			int64_t iStart = vexMicroTimer ();
			EXPECT_FALSE ( tMutex.TimedLock ( 120 ) );
			int64_t iWaited = vexMicroTimer () - iStart;
			// Microseconds: a wait of 120 ms may measure 1 ms short, and the upper limit leaves
			// room for a busy machine.
			EXPECT_TRUE ( iWaited >= 119000 && iWaited < 5000000 ) << iWaited;
		} );
}

TEST ( CVexScopedLock, LetsOthersInUntilItLocksAgain )
{
	CVexMutex tMutex;
	const auto fnIsFree = [&]
	{
		bool bFree = false;
		RunInThread (
			[&]
			{
				// Tried on another thread, as this one may be the holder. A wait of 0 ms gives up
				// at once, and a lock that was obtained is given back.
				if ( !tMutex.TimedLock ( 0 ) )
					return;
				bFree = true;
				tMutex.Unlock ();
			} );
		return bFree;
	};
	{
		CVexScopedLock<CVexMutex> tLock ( tMutex );
		EXPECT_FALSE ( fnIsFree () );
		tLock.Unlock ();
		EXPECT_TRUE ( fnIsFree () );
		tLock.Lock ();
		EXPECT_FALSE ( fnIsFree () );
	}
	// The end of the block has released the lock that was taken again.
	EXPECT_TRUE ( fnIsFree () );
}

TEST ( CVexRwlock, KeepsWritersApartFromAll )
{
	for ( bool bPreferWriter : { false, true } )
	{
		CVexRwlock tLock;
		ASSERT_TRUE ( tLock.Init ( bPreferWriter ) );
		int iFirst = 0, iSecond = 0;
		auto fnUse = [&]
		{
			for ( int i = 0; i < 2000; i++ )
			{
				tLock.ReadLock ();
				// A reader let in between the two increments would find iFirst one ahead.
				EXPECT_EQ ( iFirst, iSecond );
				tLock.Unlock ();
				tLock.WriteLock ();
				iFirst++;
				iSecond++;
				tLock.Unlock ();
			}
		};
		pthread_t tOther;
		ASSERT_TRUE ( vexThreadCreate (
			&tOther, [] ( void * pFn ) { ( *static_cast<decltype ( fnUse ) *> ( pFn ) ) (); }, &fnUse ) );
		fnUse ();
		vexThreadJoin ( &tOther );
		// Two threads with 2000 rounds each; a lost update would make it less.
		EXPECT_EQ ( 4000, iSecond );
		EXPECT_TRUE ( tLock.Done () );
	}
}

TEST ( Threads, KeepWhatTheyUseAfterAFatalError )
{
	// The statement runs in a child process. Its standard output is sent to standard error, the
	// only stream that gets matched. The abort() handler would turn an exit that runs such
	// handlers into a signal, so code 1 shows that vexDie() leaves without them.
	EXPECT_EXIT ( ( dup2 ( 2, 1 ), atexit ( abort ), vexDie ( "the disk is full" ) ), testing::ExitedWithCode ( 1 ),
		"^FATAL: the disk is full\n$" );
}
