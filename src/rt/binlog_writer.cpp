#include "rt/binlog_writer.h"

#include "base/file.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "rt/binlog_bytes.h"

#include <cerrno>
#include <unistd.h>

static constexpr int CUT_TRIES = 100;
static constexpr int CUT_PAUSE = 10; ///< milliseconds

BinlogWriter_c::~BinlogWriter_c ()
{
	if ( HasFile () )
		::fsync ( m_iFile );
	SafeClose ( m_iFile );
}

void BinlogWriter_c::SetFile ( int iFile )
{
	SafeClose ( m_iFile );
	m_iFile = iFile;
	m_iSize = BINLOG_HEADER;
}

void BinlogWriter_c::CutBack ( int64_t iSize )
{
	m_iSize = iSize;
	m_bUncut = true;
}

/// Removes what was refused: it must not come back, and no record may follow a part of one.
bool BinlogWriter_c::CutOff ( int iTries )
{
	for ( ; m_bUncut && iTries; iTries-- )
	{
		m_bUncut = ::ftruncate ( m_iFile, m_iSize ) != 0;
		if ( m_bUncut && iTries > 1 )
			vexSleepMsec ( CUT_PAUSE );
	}
	return !m_bUncut;
}

bool BinlogWriter_c::Append ( const vex::Vector_T<uint8_t> & dBytes )
{
	if ( !CutOff ( 1 ) )
		return false;
	const uint8_t * pData = dBytes.Begin ();
	int64_t iLeft = dBytes.GetLength ();
	bool bDone = true;
	for ( int64_t iPos = m_iSize; bDone && iLeft; )
	{
		const ssize_t iWritten = ::pwrite ( m_iFile, pData, size_t ( iLeft ), iPos );
		if ( iWritten < 0 && errno == EINTR )
			continue;
		bDone = iWritten > 0;
		if ( !bDone )
			vexWarning ( "binlog: write error: %s", strerrorm ( iWritten ? errno : ENOSPC ) );
		else
		{
			m_bUncut = true;
			pData += iWritten;
			iPos += iWritten;
			iLeft -= iWritten;
		}
	}
	if ( bDone && m_bSyncAll && ::fsync ( m_iFile ) )
	{
		vexWarning ( "binlog: failed to sync: %s", strerrorm ( errno ) );
		bDone = false;
	}
	if ( !bDone )
	{
		// whoever hears of the refusal may end the server at once
		if ( !CutOff ( CUT_TRIES ) )
			vexWarning ( "binlog: failed to cut off a record, so no more are written: %s", strerrorm ( errno ) );
		return false;
	}
	m_bUncut = false;
	m_iSize += dBytes.GetLength ();
	m_iWritten += dBytes.GetLength ();
	return true;
}

bool BinlogWriter_c::Sync ( CVexString & sError )
{
	return !HasFile () || ( CutOff ( 1 ) && !::fsync ( m_iFile ) ) ||
		   vexFail ( sError, "failed to sync: %s", strerrorm ( errno ) );
}

void BinlogWriter_c::SyncBehind ( CVexMutex & tLock )
{
	// what comes while the disk works is for the next time; a duplicate keeps the file open when it is replaced
	const int64_t iWritten = m_iWritten;
	if ( iWritten == m_iSynced )
		return;
	int iFile;
	{
		CVexScopedLock<CVexMutex> tScoped ( tLock );
		iFile = ::fcntl ( m_iFile, F_DUPFD_CLOEXEC, 0 );
	}
	if ( iFile < 0 || ::fsync ( iFile ) )
		vexWarning ( "binlog: failed to sync: %s", strerrorm ( errno ) );
	else
		m_iSynced = iWritten;
	SafeClose ( iFile );
}
