#include "indexer/index_locks.h"

#include "base/file.h"
#include "base/file_switch.h"
#include "plainindex/index_files.h"
#include "plainindex/index_header.h"

#include <cstdio>

IndexLocks_c::~IndexLocks_c ()
{
	vexUnlockFileSet ( Beside (), m_iBesideLock );
	vexUnlockFileSet ( m_sPath, m_iIndexLock );
}

CVexString IndexLocks_c::Beside () const
{
	return vexFormat ( "%s.tmp", m_sPath.scstr () );
}

bool IndexLocks_c::LockIndex ( CVexString & sError )
{
	return vexLockFileSet ( m_sPath, m_iIndexLock, sError, &m_bTaken );
}

bool IndexLocks_c::LockBeside ( CVexString & sError )
{
	static constexpr int WAIT_MSEC = 100;
	static constexpr int TRIES = 50;
	for ( int i = 0; !vexLockFileSet ( Beside (), m_iBesideLock, sError, &m_bTaken ); i++ )
	{
		if ( !m_bTaken || i == TRIES )
			return false;
		vexSleepMsec ( WAIT_MSEC );
	}
	if ( FinishOlderChanges ( sError ) )
		return true;
	vexUnlockFileSet ( Beside (), m_iBesideLock );
	return false;
}

/// Their lists may name files beside the index, which are written anew now.
bool IndexLocks_c::FinishOlderChanges ( CVexString & sError )
{
	if ( !FileSwitch_c::Finish ( vexFormat ( "%s.new", m_sPath.scstr () ), sError ) )
		return false;
	if ( m_iIndexLock >= 0 || IsMissing ( vexFormat ( "%s.switch", m_sPath.scstr () ) ) )
		return true;
	int iLock = -1;
	bool bTaken;
	const bool bDone = vexLockFileSet ( m_sPath, iLock, sError, &bTaken );
	vexUnlockFileSet ( m_sPath, iLock );
	return bDone || bTaken; // who has the lock has completed them
}

bool IndexLocks_c::DropWaiting ( const char * sIndexName )
{
	IndexFiles_c tWaiting ( INDEX_FORMAT_VERSION, vexFormat ( "%s.new", m_sPath.scstr () ) );
	if ( IsMissing ( tWaiting.FullPath ( ".vex" ) ) && IsMissing ( tWaiting.FullPath ( ".switch" ) ) )
		return true;
	CVexString sError;
	if ( m_iBesideLock < 0 && !LockBeside ( sError ) )
	{
		if ( m_bTaken ) // whoever has the lock is about to replace the set
			return true;
	}
	else if ( tWaiting.Unlink ( "" ) )
		return true;
	else
		sError = tWaiting.ErrorMsg ();
	printf ( "ERROR: index '%s': the older '%s' still waits for the server, which will undo this change: %s\n",
		sIndexName, tWaiting.MakePath ( "" ).scstr (), sError.scstr () );
	return false;
}
