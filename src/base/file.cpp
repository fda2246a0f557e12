/*
 * Wraps descriptors, sizes, locks and short waits of POSIX, turning errno into text where the
 * caller passes a string for it. A temporary file is listed as a leftover from before its opening
 * until after its deletion, so the list covers its whole life. Locks come in two kinds:
 * vexLockEx() locks for the process, while vexOpenLocked() prefers a lock that belongs to the
 * opening and falls back to the first kind, which it notes in a list guarded by a mutex.
 */
#include "base/file.h"

#include "base/index_progress.h"
#include "base/io_throttle.h"
#include "base/leftovers.h"
#include "base/locks.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "base/vector.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <sys/select.h>
#include <sys/stat.h>
#include <unistd.h>

static constexpr mode_t FILE_MODE = 0644;

int CVexAutofile::Open ( const CVexString & sName, int iFlags, CVexString & sError, bool bTemporary )
{
	Close ();
	m_sName = sName;
	// Listed before open(2) can create it, so the file never exists unlisted. A failed opening
	// takes the entry back.
	if ( bTemporary )
		vexAddLeftover ( m_sName );
	m_iFD = ::open ( m_sName.scstr (), iFlags, FILE_MODE );
	if ( m_iFD < 0 )
	{
		vexFail ( sError, "failed to open %s: %s", m_sName.scstr (), strerrorm ( errno ) );
		if ( bTemporary )
			vexForgetLeftover ( m_sName );
		return m_iFD;
	}
	m_bTemporary = bTemporary;
	m_bOpened = true;
	return m_iFD;
}

void CVexAutofile::SetTemporary ()
{
	// The second condition keeps a file from being listed twice.
	if ( !m_bOpened || m_bTemporary )
		return;
	m_bTemporary = true;
	vexAddLeftover ( m_sName );
}

void CVexAutofile::Close ()
{
	// The name is needed for the deletion, so it is cleared only afterwards. A second call finds
	// -1 and does nothing, which lets the destructor follow an explicit Close().
	if ( m_iFD >= 0 )
	{
		::close ( m_iFD );
		if ( m_bTemporary )
		{
			::unlink ( m_sName.scstr () );
			vexForgetLeftover ( m_sName );
		}
	}
	m_iFD = -1;
	m_sName = "";
	m_bTemporary = m_bOpened = false;
}

int64_t CVexAutofile::GetSize ( int64_t iMinSize, CVexString & sError ) const
{
	// Asks by name, not by descriptor, so this is the size of whatever the path leads to now.
	struct stat tStat;
	if ( stat ( GetFilename (), &tStat ) < 0 )
	{
		vexFail ( sError, "failed to stat %s: %s", GetFilename (), strerrorm ( errno ) );
		return -1;
	}
	if ( tStat.st_size < iMinSize )
	{
		vexFail ( sError, "failed to load %s: bad size %li (at least %li bytes expected)", GetFilename (),
			(long)tStat.st_size, (long)iMinSize );
		return -1;
	}
	return tStat.st_size;
}

int64_t CVexAutofile::GetSize () const
{
	CVexString sError;
	return GetSize ( 0, sError );
}

bool CVexAutofile::Read ( void * pBuffer, size_t uSize, CVexString & sError )
{
	// a watched read goes in smaller steps, so that its progress moves
	const size_t uChunk = m_pProgress ? 8 << 20 : 32 << 20;
	size_t uDone = 0;
	// A step may bring less than it asked for; the next one goes on from uDone. Without progress,
	// 40 MB are asked for as 32 and 8 MB, with it as five times 8 MB.
	while ( uDone < uSize )
	{
		size_t uWant = std::min ( uChunk, uSize - uDone );
		int64_t iGot = vexReadOnce ( m_iFD, static_cast<char *> ( pBuffer ) + uDone, uWant );
		if ( iGot < 0 && errno == EINTR )
			continue;
		// Zero means the file ended before uSize bytes came, which is an error here; errno says
		// nothing about it, so 0 is passed instead.
		if ( iGot <= 0 )
			return vexFail ( sError,
				iGot < 0 ? "read error in %s (%s); %li of %li bytes read"
						 : "unexpected EOF in %s (%s); %li of %li bytes read",
				GetFilename (), strerrorm ( iGot < 0 ? errno : 0 ), (long)uDone, (long)uSize );
		uDone += size_t ( iGot );
		if ( m_pProgress )
		{
			m_pProgress->m_iBytes += iGot;
			m_pProgress->Show ( false );
		}
	}
	return true;
}

int vexOpenFile ( const char * sPath, CVexString & sError, bool bWrite )
{
	int iFD = ::open ( sPath, bWrite ? O_RDWR : O_RDONLY, FILE_MODE );
	if ( iFD < 0 )
		vexFail ( sError, "failed to open file '%s': '%s'", sPath, strerrorm ( errno ) );
	return iFD;
}

bool IsMissing ( const CVexString & sPath )
{
	// Only ENOENT counts. With EACCES, for example, the result is false.
	return ::access ( sPath.scstr (), F_OK ) && errno == ENOENT;
}

bool vexIsReadable ( const char * sPath, CVexString * pError )
{
	int iFD = ::open ( sPath, O_RDONLY );
	if ( iFD >= 0 )
	{
		::close ( iFD );
		return true;
	}
	return pError ? vexFail ( *pError, "%s unreadable: %s", sPath, strerrorm ( errno ) ) : false;
}

FileIdentity_c::FileIdentity_c ( int iFD ) : m_bKnown ( iFD >= 0 )
{
	struct stat tStat;
	if ( !m_bKnown || fstat ( iFD, &tStat ) )
		return;
	m_bEmpty = !tStat.st_size;
	m_uDevice = tStat.st_dev;
	m_uInode = tStat.st_ino;
}

bool FileIdentity_c::IsAt ( const char * sPath ) const
{
	struct stat tStat;
	// Inode numbers are unique only within a device, so both must agree. Emptiness must agree too:
	// a file that was empty when opened stops matching once it has content.
	return m_bKnown && !stat ( sPath, &tStat ) && tStat.st_ino == m_uInode && tStat.st_dev == m_uDevice &&
		   !tStat.st_size == m_bEmpty;
}

int64_t vexGetFileSize ( int iFD, CVexString * pError )
{
	struct stat tStat;
	if ( iFD >= 0 && !fstat ( iFD, &tStat ) )
		return tStat.st_size;
	if ( !pError )
		return -1;
	if ( iFD < 0 )
		vexFail ( *pError, "invalid descriptor to fstat '%d'", iFD );
	else
		vexFail ( *pError, "failed to fstat file '%d': '%s'", iFD, strerrorm ( errno ) );
	return -1;
}

int64_t vexGetFileSize ( const char * sPath, CVexString * pError )
{
	struct stat tStat;
	if ( !stat ( sPath, &tStat ) )
		return tStat.st_size;
	if ( pError )
		vexFail ( *pError, "failed to stat file '%s': '%s'", sPath, strerrorm ( errno ) );
	return -1;
}

void SafeClose ( int & iFD )
{
	if ( iFD >= 0 )
		::close ( iFD );
	iFD = -1;
}

bool vexTruncate ( int iFD )
{
	off_t iPos = lseek ( iFD, 0, SEEK_CUR );
	if ( iPos >= 0 )
		return !ftruncate ( iFD, iPos );
	vexWarning ( "vexTruncate: failed seek. Error: %d '%s'", errno, strerrorm ( errno ) );
	return false;
}

bool SeekOrWarn ( int iFD, int64_t iOffset, const char * sLabel )
{
	int64_t iGot = lseek ( iFD, iOffset, SEEK_SET );
	if ( iGot == iOffset )
		return true;
	if ( iGot < 0 )
	{
		int iError = errno;
		vexWarning ( "%s : seek error. Error: %d '%s'", sLabel, iError, strerrorm ( iError ) );
		errno = iError; // printing can change it, and callers report it too
	}
	else
		vexWarning ( "%s : seek error. Expected: %li, got %li", sLabel, (long)iOffset, (long)iGot );
	return false;
}

int vex::rename ( const char * sOld, const char * sNew )
{
	// Without the leading colons this would call itself.
	return ::rename ( sOld, sNew );
}

static bool SetLock ( int iFD, int iCommand, short iType )
{
	// The zeros matter: start 0 and length 0 cover the file to its end, however far it grows, and
	// F_OFD commands demand a zero l_pid.
	struct flock tLock = {};
	tLock.l_type = iType;
	tLock.l_whence = SEEK_SET;
	return fcntl ( iFD, iCommand, &tLock ) != -1;
}

bool vexLockEx ( int iFD, bool bWait )
{
	return SetLock ( iFD, bWait ? F_SETLKW : F_SETLK, F_WRLCK );
}

bool vexIsLockTaken ()
{
	// POSIX allows either code for a refused F_SETLK. Nothing that can change errno may come
	// between.
	return errno == EAGAIN || errno == EACCES;
}

bool vexLockUn ( int iFD )
{
	if ( SetLock ( iFD, F_SETLK, F_UNLCK ) )
		return true;
	vexWarning ( "vexLockUn: failed fcntl. Error: %d '%s'", errno, strerrorm ( errno ) );
	return false;
}

namespace
{
/// Where no lock belongs to an opening, as in some containers and WSL 1, that of the process keeps others out. It
/// doesn't keep this one out, and ends when any opening of the file is closed.
struct ProcessLock_t
{
	int m_iFD;
	pid_t m_iProcess; ///< a child has the list, but not the locks
	FileIdentity_c m_tFile;
};
CVexMutex g_tProcessLocksLock;
vex::Vector_T<ProcessLock_t> g_dProcessLocks;
} // namespace

int vexOpenLocked ( const CVexString & sPath, CVexString & sError )
{
	const char * sName = sPath.scstr ();
	// Reads errno, so call it straight after the step that failed.
	const auto fnFail = [&] ( const char * sStep )
	{
		vexFail ( sError, "failed to %s %s: %s", sStep, sName, strerrorm ( errno ) );
		return -1;
	};
	// Held from the look into the list to the new entry, so that no other thread gets in between.
	CVexScopedLock<CVexMutex> tLock ( g_tProcessLocksLock );
	for ( const ProcessLock_t & tOwn : g_dProcessLocks ) // before it is opened: it would have to be closed again
		if ( tOwn.m_iProcess == ::getpid () && tOwn.m_tFile.IsAt ( sName ) )
		{
			// No system call has failed here, so the reason is set by hand, the same as for a lock
			// held elsewhere.
			errno = EAGAIN;
			return fnFail ( "lock" );
		}
	int iFD = ::open ( sName, O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, FILE_MODE );
	if ( iFD < 0 )
		return fnFail ( "open" );
	if ( SetLock ( iFD, F_OFD_SETLK, F_WRLCK ) )
		return iFD;
	// EINVAL is the answer of a system that doesn't know F_OFD_SETLK. Other codes, such as EAGAIN
	// for a lock already taken, must not lead to the weaker lock.
	if ( errno == EINVAL && vexLockEx ( iFD, false ) )
	{
		g_dProcessLocks.Add ( { iFD, ::getpid (), FileIdentity_c ( iFD ) } );
		return iFD;
	}
	// The message comes first, because closing can change errno.
	fnFail ( "lock" );
	SafeClose ( iFD );
	return -1;
}

void vexCloseLocked ( int & iFD )
{
	if ( iFD < 0 )
		return;
	CVexScopedLock<CVexMutex> tLock ( g_tProcessLocksLock );
	SetLock ( iFD, F_OFD_SETLK, F_UNLCK ); // a child process has the file until its exec()
	// Goes backwards, so that a removal doesn't shift entries still to be visited.
	for ( int64_t i = g_dProcessLocks.GetLength (); i--; )
		if ( g_dProcessLocks[i].m_iFD == iFD )
			g_dProcessLocks.Remove ( i );
	// Closed after its entry is gone and still under the mutex: the system may give the number to
	// another file at once, and a stale entry would then match that one.
	SafeClose ( iFD );
}

void vexSleepMsec ( int iMsec )
{
	if ( iMsec < 0 )
		return;
	// The microseconds must stay below a million: 1500 becomes 1 s and 500000 us. A signal can end
	// the wait early.
	timeval tTimeout = { iMsec / 1000, ( iMsec % 1000 ) * 1000 };
	select ( 0, nullptr, nullptr, nullptr, &tTimeout );
}

bool vexWrite ( int iFD, const void * pData, size_t uSize )
{
	// A short write counts as a failure, and the rest is not tried again.
	return ::write ( iFD, pData, uSize ) == ssize_t ( uSize );
}
