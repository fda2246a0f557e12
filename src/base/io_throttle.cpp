/*
 * Performs file reads and writes, spaces the throttled ones out in time and counts them per
 * thread. The throttled functions split a request into chunks and wait for a time slot before each
 * one; the slot is one atomic shared by all threads. vexReadOnce() and vexPread() are counted but
 * do not wait by themselves. Counting goes to the CVexIOStats object started last on the thread,
 * and only while collecting is switched on.
 */
#include "base/io_throttle.h"

#include "base/file.h"
#include "base/utf8_text.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <thread>
#include <unistd.h>

static constexpr int MAX_CHUNK = 1 << 30;
static constexpr int MIN_WRITE_CHUNK = 4096;
/// Above 2 MB the kernel takes three times as long for each byte.
static constexpr int QUICK_WRITE = 1 << 20;

static int g_iMinInterval = 0; ///< microseconds between two operations; 0 for no throttle
static int g_iMaxIOSize = 0;
static std::atomic<int64_t> g_iNextSlot{ 0 };

static int g_iReadBuffer = 262144;
static int g_iReadUnhinted = 32768;

static bool g_bCollectStats = false;
static thread_local CVexIOStats * g_pThreadStats = nullptr;

void vexSetThrottling ( int iMaxIOps, int iMaxIOSize )
{
	// 200 operations a second give 5000 microseconds between two. Above 1000000 the division
	// yields 0, which means no throttle.
	g_iMinInterval = iMaxIOps ? 1000000 / iMaxIOps : 0;
	g_iMaxIOSize = iMaxIOSize;
}

void vexSetReadBuffers ( int iReadBuffer, int iReadUnhinted )
{
	g_iReadBuffer = iReadBuffer <= 0 ? 262144 : std::max ( iReadBuffer, 8192 );
	g_iReadUnhinted = iReadUnhinted <= 0 ? 32768 : std::max ( iReadUnhinted, 1024 );
}

int vexGetReadBuffer ()
{
	return g_iReadBuffer;
}

int vexGetReadUnhinted ()
{
	return g_iReadUnhinted;
}

int vexGetWriteBuffer ()
{
	return g_iMinInterval ? 8 << 20 : 256 << 10;
}

/// Waits for the next free slot, which all threads share, and takes it.
static void WaitThrottleSlot ()
{
	if ( !g_iMinInterval )
		return;
	int64_t iNow = vexMicroTimer ();
	int64_t iSlot = g_iNextSlot.load ();
	while ( true )
	{
		// the clock may have been set back since the slot was taken, so one interval is the longest wait
		int64_t iWait = std::min<int64_t> ( iSlot - iNow, g_iMinInterval );
		if ( iWait > 0 )
		{
			std::this_thread::sleep_for ( std::chrono::microseconds ( iWait ) );
			iNow = vexMicroTimer ();
		}
		// Succeeds only if no other thread took the slot meanwhile; otherwise iSlot receives the
		// new value and the wait is worked out again. With an interval of 5000, a slot at 12000
		// and the time at 10000, the thread sleeps about 2000 and moves the slot to about 17000.
		// Idle time is not saved up for a later burst.
		if ( g_iNextSlot.compare_exchange_strong ( iSlot, iNow + g_iMinInterval ) )
			return;
	}
}

CVexIOStats * vexGetIOStats ()
{
	return g_bCollectStats && g_pThreadStats && g_pThreadStats->IsCollecting () ? g_pThreadStats : nullptr;
}

/// Runs one operation and counts it; the clock is read only while somebody counts.
template <typename OPERATION> static int64_t CountRead ( int64_t iBytes, OPERATION && fnRead )
{
	CVexIOStats * pStats = vexGetIOStats ();
	if ( !pStats )
		return fnRead ();
	int64_t iStart = vexMicroTimer ();
	int64_t iResult = fnRead ();
	// Kept aside because reading the clock may change errno, which the caller may still need.
	int iError = errno;
	pStats->m_iReadTime += vexMicroTimer () - iStart;
	pStats->m_iReadOps++;
	pStats->m_iReadBytes += iResult >= 0 ? iBytes : 0;
	errno = iError;
	return iResult;
}

int64_t vexReadOnce ( int iFD, void * pBuffer, size_t uSize )
{
	return CountRead ( int64_t ( uSize ), [&] { return ::read ( iFD, pBuffer, uSize ); } );
}

int64_t vexPread ( int iFD, void * pBuffer, size_t uSize, int64_t iOffset )
{
	return CountRead ( int64_t ( uSize ), [&] { return ::pread ( iFD, pBuffer, uSize, iOffset ); } );
}

int64_t vexReadThrottled ( int iFD, void * pBuffer, int64_t iSize )
{
	const int64_t iChunk = g_iMaxIOSize > 0 ? std::min<int64_t> ( g_iMaxIOSize, iSize ) : iSize;
	int64_t iDone = 0;
	while ( iDone < iSize )
	{
		WaitThrottleSlot ();
		int64_t iWant = std::min ( iChunk, iSize - iDone );
		int64_t iGot = vexReadOnce ( iFD, static_cast<char *> ( pBuffer ) + iDone, size_t ( iWant ) );
		if ( iGot > 0 )
			iDone += iGot;
		// A short read means the end of the file or an error, so no further slot is spent on
		// finding out.
		if ( iGot != iWant )
			break;
	}
	return iDone;
}

bool vexWriteThrottled ( int iFD, const void * pData, int64_t iSize, const char * sName, CVexString & sError )
{
	const bool bLimited = g_iMaxIOSize >= MIN_WRITE_CHUNK && g_iMaxIOSize <= MAX_CHUNK;
	// A size limit outside 4096 to 1 << 30 is ignored for writes. Then a throttle on the number of
	// operations asks for the largest chunks, and without one the quick size is used. Either way a
	// chunk fits an int.
	const int iChunk = bLimited ? g_iMaxIOSize : g_iMinInterval ? MAX_CHUNK : QUICK_WRITE;
	const char * p = static_cast<const char *> ( pData );
	CVexIOStats * pStats = vexGetIOStats ();
	while ( iSize > 0 )
	{
		WaitThrottleSlot ();
		int iWant = int ( std::min<int64_t> ( iSize, iChunk ) );
		int64_t iStart = pStats ? vexMicroTimer () : 0;
		int64_t iGot = ::write ( iFD, p, size_t ( iWant ) );
		int iError = errno;
		if ( pStats )
		{
			pStats->m_iWriteTime += vexMicroTimer () - iStart;
			pStats->m_iWriteOps++;
			pStats->m_iWriteBytes += std::max<int64_t> ( iGot, 0 );
		}
		if ( iGot < 0 )
			return vexFail ( sError, "%s: write error: %s", sName, strerrorm ( iError ) );
		// Without this a write that returns 0 would repeat forever.
		if ( !iGot )
			return vexFail ( sError, "%s: write error: %d of %d bytes written", sName, int ( iGot ), iWant );
		// when less was written than asked, the next call names the reason
		p += iGot;
		iSize -= iGot;
	}
	return true;
}

void CVexIOStats::Start ()
{
	// Starting twice would make m_pPrev point to the object itself. Collectors nest: the newest
	// one counts alone until its Stop() brings back the previous one, so they must stop in reverse
	// order and on the thread that started them.
	if ( !g_bCollectStats || m_bCollecting )
		return;
	m_pPrev = g_pThreadStats;
	g_pThreadStats = this;
	m_bCollecting = true;
}

void CVexIOStats::Stop ()
{
	if ( !m_bCollecting )
		return;
	m_bCollecting = false;
	g_pThreadStats = m_pPrev;
}

void CVexIOStats::Add ( const CVexIOStats & rhs )
{
	m_iReadTime += rhs.m_iReadTime;
	m_iReadOps += rhs.m_iReadOps;
	m_iReadBytes += rhs.m_iReadBytes;
	m_iWriteTime += rhs.m_iWriteTime;
	m_iWriteOps += rhs.m_iWriteOps;
	m_iWriteBytes += rhs.m_iWriteBytes;
}

bool vexInitIOStats ()
{
	return g_bCollectStats = true;
}

void vexDoneIOStats ()
{
	// Makes vexGetIOStats() return null at once, but started objects stay linked until their own
	// Stop().
	g_bCollectStats = false;
}
