#include "percolate/match_threads.h"

#include "base/crash_query.h"
#include "base/log.h"
#include "base/thread_pool.h"

#include <algorithm>
#include <memory>

namespace
{
class Job_c : public IVexJob
{
public:
	Job_c ( const std::function<void ( int )> & fnWork, int iThread )
		: m_fnWork ( fnWork ), m_iThread ( iThread ), m_tRequest ( CrashQueryGet () )
	{
	}
	void Call () override
	{
		// a crash report names the request; the record ends with this job
		CrashQuery_t tRecord;
		CrashQuerySetTop ( &tRecord );
		CrashQuerySet ( m_tRequest );
		m_fnWork ( m_iThread );
		CrashQuerySetTop ( nullptr );
	}

private:
	const std::function<void ( int )> & m_fnWork;
	const int m_iThread;
	const CrashQuery_t m_tRequest; ///< of the thread that adds the job
};
} // namespace

int vexCountThreads ( int iMost, int64_t iMicroseconds )
{
	return int ( std::clamp<int64_t> ( iMicroseconds / g_iThreadWorth, 1, iMost ) );
}

void vexRunThreads ( int iThreads, const std::function<void ( int )> & fnWork )
{
	std::unique_ptr<CVexThdPool> pPool;
	if ( iThreads > 1 )
	{
		CVexString sError;
		pPool.reset ( vexThreadPoolCreate ( iThreads - 1, "percolate", sError ) );
		if ( !pPool )
			vexWarning ( "failed to create thread_pool, single thread matching used: %s", sError.scstr () );
	}
	for ( int i = 1; i < iThreads && pPool; i++ )
		pPool->AddJob ( new Job_c ( fnWork, i ) );
	fnWork ( 0 );
	// waits for the jobs that run; the others have nothing left to do
}
