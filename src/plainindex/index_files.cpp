/*
 * Names the files of an index and moves, deletes and locks them as one set. A single table drives
 * the loops: which files a format version has, which must be there and which a rename takes along.
 * The header makes a set an index, so deletion starts with it and a rename puts it in place last.
 * Renames of a set go through FileSwitch_c, and vexLockFileSet() finishes one that was cut off
 * once it has the lock. Rollback() instead renames file by file.
 */
#include "plainindex/index_files.h"

#include "base/file.h"
#include "base/file_switch.h"
#include "base/leftovers.h"
#include "base/log.h"
#include "base/reader.h"
#include "base/utf8_text.h"
#include "index/index.h"
#include "plainindex/index_header.h"

#include <cerrno>
#include <iterator>
#include <unistd.h>

namespace
{
struct IndexFileExt_t
{
	const char * m_sExt;
	// The first format version that has the file; older sets are checked and renamed without it.
	uint32_t m_uMinVersion;
	// An optional file may be missing; Rename() then deletes the one at the target.
	bool m_bRequired;
	// False for the lock file, which RenameLock() moves for its owner.
	bool m_bMoves;
};

/// Every loop over the set goes in this order. The header is the first.
constexpr IndexFileExt_t g_dFiles[] = {
	{ ".vex", 1, true, true },
	{ ".vxa", 1, true, true },
	{ ".vxi", 1, true, true },
	{ ".vxd", 1, true, true },
	{ ".vxp", 3, true, true },
	{ ".vxm", 4, true, true },
	{ ".vxk", 10, true, true },
	{ ".vxs", 17, true, true },
	{ ".vxe", 31, true, true },
	{ ".mvp", 22, false, true },
	{ ".vxl", 1, false, false },
};

constexpr uint32_t SKIPLISTS_VERSION = 31;

#define EXTS_30( PREFIX )                                                                                              \
	PREFIX ".vex", PREFIX ".vxa", PREFIX ".vxi", PREFIX ".vxd", PREFIX ".vxp", PREFIX ".vxm", PREFIX ".vxk",           \
		PREFIX ".vxs"
#define EXTS_31( PREFIX ) EXTS_30 ( PREFIX ), PREFIX ".vxe"

// Indexed by EVexExtType, so the rows keep its order. A null ends each row, and the longest fills
// all 11 places: eight common files, two more and the null.
const char * const g_dExts30[][11] = {
	{ EXTS_30 ( "" ), ".mvp", nullptr },
	{ EXTS_30 ( ".new" ), nullptr },
	{ EXTS_30 ( ".old" ), ".old.mvp", nullptr },
	{ EXTS_30 ( "" ), ".vxl", nullptr },
	{ EXTS_30 ( "" ), ".vxl", ".mvp", nullptr },
};
const char * const g_dExts31[][12] = {
	{ EXTS_31 ( "" ), ".mvp", nullptr },
	{ EXTS_31 ( ".new" ), nullptr },
	{ EXTS_31 ( ".old" ), ".old.mvp", nullptr },
	{ EXTS_31 ( "" ), ".vxl", nullptr },
	{ EXTS_31 ( "" ), ".vxl", ".mvp", nullptr },
};

#undef EXTS_30
#undef EXTS_31

/// Opening a file would drop the locks that this process holds on it.
bool CanRead ( const CVexString & sPath )
{
	return !::access ( sPath.scstr (), R_OK );
}
} // namespace

const char * const * vexGetExts ( EVexExtType eType, uint32_t uVersion )
{
	if ( eType < VEX_EXT_TYPE_CUR || eType > VEX_EXT_TYPE_LOC )
		return nullptr;
	return uVersion < SKIPLISTS_VERSION ? g_dExts30[eType] : g_dExts31[eType];
}

int vexGetExtCount ( uint32_t uVersion )
{
	// Counts entries of the lists above, not of g_dFiles: version 2 gives eight here, though its
	// set has four files there.
	return uVersion < SKIPLISTS_VERSION ? 8 : 9;
}

const char * vexGetExt ( EVexExtType eType, EVexExt eExt )
{
	// Place 9 has .mvp just in the rows CUR and OLD. It is null in NEW, and .vxl in the two rows
	// with the lock file.
	return g_dExts31[eType][eExt];
}

IndexFiles_c::IndexFiles_c ( uint32_t uVersion, const CVexString & sFilename )
	: m_uVersion ( uVersion ), m_sFilename ( sFilename )
{
}

void IndexFiles_c::InitFrom ( const CVexIndex * pIndex )
{
	if ( !pIndex )
		return;
	m_sIndexName = pIndex->GetName ();
	// ReadVersion() builds its path from this, so it has to be set first.
	m_sFilename = pIndex->GetFilename ();
	(void)ReadVersion ( "" ); // the last error keeps the reason
}

// Takes the magic and the version from the first eight bytes. On a failure the version known
// before stays.
bool IndexFiles_c::ReadVersion ( const char * sSuffix )
{
	CVexString sPath = FullPath ( ".vex", sSuffix );
	uint8_t dBuffer[8];
	CVexAutoreader tReader ( dBuffer, sizeof ( dBuffer ) );
	if ( !tReader.Open ( sPath, m_sLastError ) )
		return false;
	if ( const char * sMessage = CheckFmtMagic ( tReader.GetDword () ) )
		return vexFail ( m_sLastError, sMessage, sPath.scstr () );
	uint32_t uVersion = tReader.GetDword ();
	if ( !uVersion || uVersion > INDEX_FORMAT_VERSION )
		return vexFail ( m_sLastError, "%s is v.%d, binary is v.%d", sPath.scstr (), int ( uVersion ),
			int ( INDEX_FORMAT_VERSION ) );
	m_uVersion = uVersion;
	return true;
}

CVexString IndexFiles_c::FullPath ( const char * sExt, const char * sSuffix, const char * sBase ) const
{
	// Base "a", suffix ".old" and extension ".vex" give "a.old.vex".
	return vexFormat ( "%s%s%s", sBase ? sBase : m_sFilename.scstr (), sSuffix, sExt );
}

CVexString IndexFiles_c::MakePath ( const char * sSuffix, const char * sBase ) const
{
	return FullPath ( "", sSuffix, sBase );
}

bool IndexFiles_c::HasAllFiles ( const char * sSuffix ) const
{
	if ( !m_uVersion )
		return false;
	for ( const IndexFileExt_t & tFile : g_dFiles )
		if ( tFile.m_bRequired && tFile.m_uMinVersion <= m_uVersion && !CanRead ( FullPath ( tFile.m_sExt, sSuffix ) ) )
			return false;
	return true;
}

bool IndexFiles_c::Unlink ( const char * sSuffix )
{
	// Goes through the whole table whatever the version is, the lock file included.
	for ( const IndexFileExt_t & tFile : g_dFiles )
	{
		const CVexString sPath = FullPath ( tFile.m_sExt, sSuffix );
		if ( !::unlink ( sPath.scstr () ) )
			continue;
		// A header that is already gone doesn't stop the rest, so a set deleted halfway can be
		// deleted again.
		if ( &tFile == g_dFiles && errno != ENOENT )
			return vexFail ( m_sLastError, "unlink %s failed: %s", sPath.scstr (), strerrorm ( errno ) );
		if ( tFile.m_bRequired )
			vexWarning ( "unlink failed (file '%s', error '%s'", sPath.scstr (), strerrorm ( errno ) );
	}
	return true;
}

bool IndexFiles_c::Rename ( const CVexString & sFrom, const CVexString & sTo )
{
	if ( !m_uVersion )
		return vexFail ( m_sLastError, "%s: the version of the files is not known", sFrom.scstr () );
	FileSwitch_c tSwitch ( sTo );
	// the header comes last: whoever looks in between finds no index instead of a mix
	for ( size_t i = std::size ( g_dFiles ); i--; )
	{
		const IndexFileExt_t & tFile = g_dFiles[i];
		// Files that came after this version are left alone on both sides.
		if ( !tFile.m_bMoves || tFile.m_uMinVersion > m_uVersion )
			continue;
		const CVexString sSource = FullPath ( tFile.m_sExt, "", sFrom.scstr () );
		const CVexString sTarget = FullPath ( tFile.m_sExt, "", sTo.scstr () );
		// An optional file missing at the source has to go at the target, or the old one would
		// join the new set. One that exists but can't be read is not missing: it goes to Move().
		if ( tFile.m_bRequired || !IsMissing ( sSource ) )
			tSwitch.Move ( sSource, sTarget );
		else
			tSwitch.Delete ( sTarget );
	}
	// The results of the single moves and deletions aren't looked at; a failure has to come out
	// here.
	return tSwitch.Commit ( m_sLastError );
}

bool IndexFiles_c::RenameSuffix ( const char * sFromSuffix, const char * sToSuffix )
{
	return Rename ( MakePath ( sFromSuffix ), MakePath ( sToSuffix ) );
}

bool IndexFiles_c::RenameLock ( const CVexString & sToBase, int iLockFD )
{
	if ( iLockFD < 0 )
		return true;
	CVexString sFrom = FullPath ( ".vxl" );
	CVexString sTo = FullPath ( ".vxl", "", sToBase.scstr () );
	// No signal may come between the rename and the two calls behind it, while the list of
	// leftovers still has the old name.
	SignalsWait_c tWait;
	// The lock belongs to the open file and not to its name, so it holds through the rename.
	if ( !vex::rename ( sFrom.scstr (), sTo.scstr () ) )
	{
		vexForgetLeftover ( sFrom );
		vexAddLeftover ( sTo );
		return true;
	}
	return vexFail ( m_sLastError, "failed to rename lock %s to %s, fd=%d, error %s (%d); ", sFrom.scstr (),
		sTo.scstr (), iLockFD, strerrorm ( errno ), errno );
}

// Stops at the first failed rename and leaves done what was done before. The version plays no
// part, and the lock file is treated like the others: without one at the source, the target's is
// deleted.
bool IndexFiles_c::Rollback ( const CVexString & sFrom, const CVexString & sTo )
{
	for ( const IndexFileExt_t & tFile : g_dFiles )
	{
		CVexString sSource = FullPath ( tFile.m_sExt, "", sFrom.scstr () );
		CVexString sTarget = FullPath ( tFile.m_sExt, "", sTo.scstr () );
		if ( IsMissing ( sSource ) )
			::unlink ( sTarget.scstr () );
		else if ( vex::rename ( sSource.scstr (), sTarget.scstr () ) )
		{
			vexLogDebug (
				"rollback rename %s to %s failed: %s", sSource.scstr (), sTarget.scstr (), strerrorm ( errno ) );
			return false;
		}
	}
	return true;
}

bool IndexFiles_c::RollbackSuff ( const char * sFromSuffix, const char * sToSuffix )
{
	return Rollback ( MakePath ( sFromSuffix ), MakePath ( sToSuffix ) );
}

CVexString IndexFiles_c::FatalMsg ( const char * sPrefix ) const
{
	CVexString sMessage = m_sIndexName.IsEmpty ()
							  ? vexFormat ( "%s", m_sLastError.scstr () )
							  : vexFormat ( "index '%s': %s", m_sIndexName.scstr (), m_sLastError.scstr () );
	if ( !sPrefix )
		return sMessage;
	// The prefix "failed" gives "failed index 'a': reason", or "failed: reason" when there is no
	// name.
	return vexFormat ( m_sIndexName.IsEmpty () ? "%s: %s" : "%s %s", sPrefix, sMessage.scstr () );
}

bool RawFileLock ( const CVexString & sLockFile, int & iLockFD, CVexString & sError, bool * pTaken )
{
	if ( pTaken )
		*pTaken = false;
	const char * sPath = sLockFile.scstr ();
	// until the lock is held the file may be another process's
	SignalsWait_c tWait;
	// Noted before the open below creates the file, so that a failure deletes what this call made
	// and keeps what was there.
	const bool bNew = IsMissing ( sLockFile );
	while ( true )
	{
		if ( iLockFD < 0 )
			iLockFD = ::open ( sPath, O_RDWR | O_CREAT | O_TRUNC, 0644 );
		if ( iLockFD < 0 )
		{
			vexFail ( sError, "failed to open %s: %s", sPath, strerrorm ( errno ) );
			vexLogDebug ( "%s", sError.scstr () );
			return false;
		}
		if ( !vexLockEx ( iLockFD, false ) )
		{
			const bool bTaken = vexIsLockTaken ();
			vexFail ( sError, "failed to lock %s: %s", sPath, strerrorm ( errno ) );
			if ( pTaken )
				*pTaken = bTaken;
			// A taken lock means that another process uses the file by now, even if it was missing
			// a moment ago.
			if ( bNew && !bTaken )
				::unlink ( sPath );
			SafeClose ( iLockFD );
			return false;
		}
		// another process may have deleted the file before we locked it: then we hold one that nobody sees
		if ( FileIdentity_c ( iLockFD ).IsAt ( sPath ) )
			break;
		// The next turn opens the path again; for that SafeClose() has to leave the descriptor
		// negative.
		SafeClose ( iLockFD );
	}
	vexAddLeftover ( sLockFile );
	vexLogDebug ( "lock %s success", sPath );
	return true;
}

void RawFileUnLock ( const CVexString & sLockFile, int & iLockFD )
{
	// Without a lock the file may be another process's, so it stays.
	if ( iLockFD < 0 )
		return;
	vexLogDebug ( "File ID ok, closing lock FD %d, unlinking %s", iLockFD, sLockFile.scstr () );
	// a signal right behind the deletion would delete the next process's file
	SignalsWait_c tWait;
	// deleted while still locked, so that nobody can lock it and then lose it
	::unlink ( sLockFile.scstr () );
	vexForgetLeftover ( sLockFile );
	vexLockUn ( iLockFD );
	SafeClose ( iLockFD );
}

static CVexString LockOf ( const CVexString & sBase )
{
	return vexFormat ( "%s.vxl", sBase.scstr () );
}

bool vexLockFileSet ( const CVexString & sBase, int & iLockFD, CVexString & sError, bool * pTaken )
{
	if ( !RawFileLock ( LockOf ( sBase ), iLockFD, sError, pTaken ) )
		return false;
	// Needs the lock, as it changes the files. When it fails the lock is given back, and pTaken
	// stays false: nobody else was in the way.
	if ( FileSwitch_c::Finish ( sBase, sError ) )
		return true;
	vexUnlockFileSet ( sBase, iLockFD );
	return false;
}

void vexUnlockFileSet ( const CVexString & sBase, int & iLockFD )
{
	RawFileUnLock ( LockOf ( sBase ), iLockFD );
}

static bool g_bUnlinkOld = false;

void vexSetUnlinkOld ( bool bUnlink )
{
	g_bUnlinkOld = bUnlink;
}

bool vexGetUnlinkOld ()
{
	return g_bUnlinkOld;
}

void vexUnlinkIndex ( const char * sName, bool bForce )
{
	IndexFiles_c tFiles ( INDEX_FORMAT_VERSION, sName );
	// Unlink() doesn't look at the version, so sets of older formats go as well.
	if ( ( g_bUnlinkOld || bForce ) && !tFiles.Unlink ( "" ) )
		vexWarning ( "%s", tFiles.ErrorMsg ().scstr () );
}

bool vexFinishFileSet ( const CVexString & sBase, CVexString & sError )
{
	FileSwitch_c tSwitch ( sBase );
	for ( const IndexFileExt_t & tFile : g_dFiles )
	{
		const CVexString sPath = vexFormat ( "%s%s", sBase.scstr (), tFile.m_sExt );
		// The data is synced before the header gets its name, or a power failure could leave a
		// header with incomplete files behind it. The header itself still has its temporary name
		// here.
		if ( tFile.m_bRequired && strcmp ( tFile.m_sExt, ".vex" ) != 0 )
			tSwitch.Sync ( sPath );
	}
	tSwitch.Move ( vexFormat ( "%s.vex.tmpnew", sBase.scstr () ), vexFormat ( "%s.vex", sBase.scstr () ) );
	return tSwitch.Commit ( sError );
}
