#include "base/leftovers.h"

#include "base/locks.h"

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <string_view>
#include <unistd.h>

namespace
{
/// Names in blocks that are never freed, since a signal handler may be reading them.
struct Block_t
{
	static constexpr int NAMES = 64;
	std::atomic<char *> m_dNames[NAMES] = {};
	std::atomic<Block_t *> m_pNext = nullptr;
};

Block_t g_tFirst;
CVexMutex g_tLeftoversLock; ///< between threads; the handler goes without it
} // namespace

/// Calls the function for every place until it returns true.
template <typename FN> static bool FindPlace ( FN && fnTest )
{
	for ( Block_t * pBlock = &g_tFirst; pBlock; pBlock = pBlock->m_pNext )
		for ( std::atomic<char *> & pName : pBlock->m_dNames )
			if ( fnTest ( pName ) )
				return true;
	return false;
}

void vexAddLeftover ( const CVexString & sPath )
{
	CVexScopedLock<CVexMutex> tLock ( g_tLeftoversLock );
	char * sName = strdup ( sPath.scstr () );
	const auto fnStore = [sName] ( std::atomic<char *> & pName )
	{
		if ( pName )
			return false;
		pName = sName;
		return true;
	};
	if ( !sName || FindPlace ( fnStore ) )
		return;
	Block_t * pLast = &g_tFirst;
	while ( pLast->m_pNext )
		pLast = pLast->m_pNext;
	Block_t * pNew = new Block_t;
	pNew->m_dNames[0] = sName;
	pLast->m_pNext = pNew;
}

void vexForgetLeftover ( const CVexString & sPath )
{
	CVexScopedLock<CVexMutex> tLock ( g_tLeftoversLock );
	FindPlace (
		[&sPath] ( std::atomic<char *> & pName )
		{
			if ( !pName || !( sPath == pName ) )
				return false;
			free ( pName.exchange ( nullptr ) );
			return true;
		} );
}

void vexDeleteLeftovers ()
{
	// Locks go last: behind them another run may already write files of the same names.
	for ( const bool bLocks : { false, true } )
		FindPlace (
			[bLocks] ( std::atomic<char *> & pName )
			{
				const char * sName = pName;
				if ( sName && std::string_view ( sName ).ends_with ( ".vxl" ) == bLocks )
					unlink ( sName );
				return false;
			} );
}

SignalsWait_c::SignalsWait_c ()
{
	sigset_t tSignals;
	sigemptyset ( &tSignals );
	for ( int iSignal : { SIGINT, SIGTERM, SIGHUP } )
		sigaddset ( &tSignals, iSignal );
	pthread_sigmask ( SIG_BLOCK, &tSignals, &m_tOldMask );
}

SignalsWait_c::~SignalsWait_c ()
{
	pthread_sigmask ( SIG_SETMASK, &m_tOldMask, nullptr );
}
