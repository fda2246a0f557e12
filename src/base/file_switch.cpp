#include "base/file_switch.h"

#include "base/checksum.h"
#include "base/file.h"
#include "base/leftovers.h"
#include "base/log.h"
#include "base/utf8_text.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <iterator>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace
{
/// What lies outside the folder of the list may be moved only when it looks like a file of an index.
constexpr std::string_view INDEX_EXTS[] = {
	".vex", ".vxa", ".vxi", ".vxd", ".vxp", ".vxm", ".vxk", ".vxs", ".vxe", ".mvp" };

std::string FolderOf ( const CVexString & sPath )
{
	std::string sFolder = fs::path ( sPath.scstr () ).parent_path ();
	return sFolder.empty () ? "." : sFolder;
}

std::string NameOf ( const CVexString & sPath )
{
	return fs::path ( sPath.scstr () ).filename ();
}

bool FailOn ( CVexString & sError, const char * sAction, const std::string & sPath )
{
	return vexFail ( sError, "%s %s failed: %s", sAction, sPath.c_str (), strerrorm ( errno ) );
}

bool SyncPath ( const std::string & sPath, CVexString & sError )
{
	int iFD = ::open ( sPath.c_str (), O_RDONLY | O_CLOEXEC );
	if ( iFD < 0 )
		return FailOn ( sError, "open", sPath );
	// some file systems can't sync a folder and need not
	bool bSynced = !::fsync ( iFD ) || errno == EINVAL;
	if ( !bSynced )
		FailOn ( sError, "sync", sPath );
	::close ( iFD );
	return bSynced;
}

/// A link counts, wherever it leads: moving takes the link. False when the file can't be looked at, since both answers
/// could lose files then.
bool FindFile ( const CVexString & sPath, bool & bThere, CVexString & sError )
{
	struct stat tStat;
	bThere = !::lstat ( sPath.scstr (), &tStat );
	return bThere || errno == ENOENT || FailOn ( sError, "stat", sPath.scstr () );
}

/// False only when the file is still there.
bool Remove ( const CVexString & sPath, bool & bChanged, CVexString & sError )
{
	if ( !::unlink ( sPath.scstr () ) )
		bChanged = true;
	else if ( errno != ENOENT )
		return FailOn ( sError, "unlink", sPath.scstr () );
	return true;
}

bool BelongsTo ( const CVexString & sBase, const CVexString & sFile )
{
	return FolderOf ( sFile ) == FolderOf ( sBase ) && NameOf ( sFile ).starts_with ( NameOf ( sBase ) + "." );
}

/// Sources elsewhere are named from the folder of the list, since a later process may start in another folder.
std::string NameInList ( const CVexString & sBase, const CVexString & sFile )
{
	if ( FolderOf ( sFile ) == FolderOf ( sBase ) )
		return NameOf ( sFile );
	std::error_code tCode;
	fs::path tFolder = fs::relative ( FolderOf ( sFile ), FolderOf ( sBase ), tCode );
	return tCode ? "" : tFolder / NameOf ( sFile );
}

/// Whether the system lets us take the file out of its folder. Where a folder is sticky, as /tmp, only its owner and
/// that of the file may.
bool MayLeave ( const CVexString & sFile )
{
	const std::string sFolder = FolderOf ( sFile );
	struct stat tFolder, tFile;
	if ( ::faccessat ( AT_FDCWD, sFolder.c_str (), W_OK | X_OK, AT_EACCESS ) || ::stat ( sFolder.c_str (), &tFolder ) ||
		 ::lstat ( sFile.scstr (), &tFile ) )
		return false;
	const uid_t uUser = ::geteuid ();
	errno = EPERM;
	return !( tFolder.st_mode & S_ISVTX ) || !uUser || uUser == tFolder.st_uid || uUser == tFile.st_uid;
}

/// The mount that a file or folder lies in, 0 where the system doesn't tell.
uint64_t MountOf ( const std::string & sPath, int iFlags )
{
	struct statx tStat = {};
	return ::statx ( AT_FDCWD, sPath.c_str (), iFlags, STATX_MNT_ID, &tStat ) ? 0 : tStat.stx_mnt_id;
}

bool MayMoveFrom ( const CVexString & sBase, const CVexString & sFile )
{
	if ( FolderOf ( sFile ) == FolderOf ( sBase ) )
		return true;
	std::string sExt = fs::path ( sFile.scstr () ).extension ();
	return std::find ( std::begin ( INDEX_EXTS ), std::end ( INDEX_EXTS ), sExt ) != std::end ( INDEX_EXTS );
}

CVexString ListName ( const CVexString & sBase )
{
	return vexFormat ( "%s.switch", sBase.scstr () );
}

CVexString NewListName ( const CVexString & sBase )
{
	return vexFormat ( "%s.switch.new", sBase.scstr () );
}

std::string Checksum ( std::string_view sText )
{
	return vexFormat ( ".%08x\n", vexCRC32 ( sText.data (), int64_t ( sText.size () ) ) ).scstr ();
}
} // namespace

bool FileSwitch_c::SyncFile ( const CVexString & sFile, CVexString & sError )
{
	return SyncPath ( sFile.scstr (), sError );
}

bool FileSwitch_c::SyncNewFiles ( CVexString & sError ) const
{
	for ( const CVexString & sFile : m_dSyncs )
		if ( !SyncPath ( sFile.scstr (), sError ) )
			return false;
	for ( const Move_t & tMove : m_dMoves )
	{
		if ( !tMove.m_bSynced && !SyncPath ( tMove.m_sFrom.scstr (), sError ) )
			return false;
		// the list must never be there without its sources: a missing one counts as moved
		if ( FolderOf ( tMove.m_sFrom ) != FolderOf ( m_sBase ) && !SyncPath ( FolderOf ( tMove.m_sFrom ), sError ) )
			return false;
	}
	return SyncPath ( FolderOf ( m_sBase ), sError );
}

bool FileSwitch_c::CheckMoves ( CVexString & sError ) const
{
	struct stat tFolder;
	if ( ::stat ( FolderOf ( m_sBase ).c_str (), &tFolder ) )
		return FailOn ( sError, "stat", FolderOf ( m_sBase ) );
	const uint64_t uMount = MountOf ( FolderOf ( m_sBase ), 0 );
	auto fnForeign = [&] ( const CVexString & sFile )
	{ return vexFail ( sError, "%s is no file of %s", sFile.scstr (), m_sBase.scstr () ); };
	for ( const CVexString & sFile : m_dDeletions )
		if ( !BelongsTo ( m_sBase, sFile ) )
			return fnForeign ( sFile );
	for ( const Move_t & tMove : m_dMoves )
	{
		const char * sFrom = tMove.m_sFrom.scstr ();
		const char * sTo = tMove.m_sTo.scstr ();
		if ( !BelongsTo ( m_sBase, tMove.m_sTo ) )
			return fnForeign ( tMove.m_sTo );
		if ( !MayMoveFrom ( m_sBase, tMove.m_sFrom ) )
			return fnForeign ( tMove.m_sFrom );
		struct stat tStat;
		if ( ::stat ( sFrom, &tStat ) || ::stat ( FolderOf ( tMove.m_sFrom ).c_str (), &tStat ) )
			return vexFail ( sError, "rename %s to %s failed: %s", sFrom, sTo, strerrorm ( errno ) );
		// the folders decide, since a file of an overlay has the device of its layer; but it may be a mount of its own
		if ( tStat.st_dev != tFolder.st_dev || MountOf ( sFrom, AT_SYMLINK_NOFOLLOW ) != uMount )
			return vexFail ( sError, "rename %s to %s failed: %s", sFrom, sTo, strerrorm ( EXDEV ) );
		if ( !MayLeave ( tMove.m_sFrom ) )
			return vexFail ( sError, "rename %s to %s failed: %s", sFrom, sTo, strerrorm ( errno ) );
		if ( !::stat ( sTo, &tStat ) && S_ISDIR ( tStat.st_mode ) )
			return vexFail ( sError, "rename %s to %s failed: %s", sFrom, sTo, strerrorm ( EISDIR ) );
	}
	return true;
}

/// One name a line behind the letter of its step: '-' deletes, '<' and the next line's '>' move. The last line is the
/// checksum of the others.
bool FileSwitch_c::WriteList ( CVexString & sError ) const
{
	std::string sList;
	bool bNamed = true;
	auto fnAdd = [&] ( char cStep, const CVexString & sFile )
	{
		std::string sName = NameInList ( m_sBase, sFile );
		bNamed &= !sName.empty () && sName.find ( '\n' ) == std::string::npos;
		sList += cStep + sName + '\n';
	};
	for ( const CVexString & sFile : m_dDeletions )
		fnAdd ( '-', sFile );
	for ( const Move_t & tMove : m_dMoves )
	{
		fnAdd ( '<', tMove.m_sFrom );
		fnAdd ( '>', tMove.m_sTo );
	}
	CVexString sNew = NewListName ( m_sBase );
	if ( !bNamed )
		return vexFail ( sError, "%s can't hold the names of all files", sNew.scstr () );
	sList += Checksum ( sList );

	vexAddLeftover ( sNew );
	int iFD = ::open ( sNew.scstr (), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644 );
	errno = iFD < 0 ? errno : ENOSPC; // a short write sets none
	bool bDone = iFD >= 0 && vexWrite ( iFD, sList.data (), sList.size () ) && !::fsync ( iFD );
	if ( !bDone )
		FailOn ( sError, iFD < 0 ? "open" : "write", sNew.scstr () );
	SafeClose ( iFD );
	if ( bDone && vex::rename ( sNew.scstr (), ListName ( m_sBase ).scstr () ) )
		bDone = FailOn ( sError, "rename", sNew.scstr () );
	if ( !bDone )
		::unlink ( sNew.scstr () );
	vexForgetLeftover ( sNew );
	return bDone;
}

bool FileSwitch_c::ReadList ( const std::string & sList )
{
	constexpr size_t CHECKSUM_LINE = 10;
	if ( sList.size () < CHECKSUM_LINE )
		return false;
	std::string_view sSteps ( sList.data (), sList.size () - CHECKSUM_LINE );
	if ( Checksum ( sSteps ) != sList.substr ( sSteps.size () ) )
		return false;
	const std::string sFolder = fs::path ( m_sBase.scstr () ).parent_path ();
	bool bHalfMove = false;
	while ( !sSteps.empty () )
	{
		size_t uEnd = sSteps.find ( '\n' );
		if ( uEnd == std::string_view::npos || uEnd < 2 || ( sSteps[0] == '>' ) != bHalfMove )
			return false;
		CVexString sFile = ( fs::path ( sFolder ) / sSteps.substr ( 1, uEnd - 1 ) ).c_str ();
		bHalfMove = sSteps[0] == '<';
		if ( sSteps[0] == '<' )
			m_dMoves.Add ().m_sFrom = sFile;
		else if ( !BelongsTo ( m_sBase, sFile ) )
			return false;
		else if ( sSteps[0] == '>' )
			m_dMoves.Last ().m_sTo = sFile;
		else if ( sSteps[0] == '-' )
			m_dDeletions.Add ( sFile );
		else
			return false;
		if ( bHalfMove && !MayMoveFrom ( m_sBase, sFile ) )
			return false;
		sSteps.remove_prefix ( uEnd + 1 );
	}
	return !bHalfMove;
}

/// May begin anew at any step: a source that is gone has been moved. bChanged tells whether anything moved or went.
bool FileSwitch_c::CarryOut ( bool & bChanged, CVexString & sError ) const
{
	bool bThere = false;
	if ( !m_dMoves.IsEmpty () && !FindFile ( m_dMoves.Last ().m_sFrom, bThere, sError ) )
		return false;
	if ( bThere && !Remove ( m_dMoves.Last ().m_sTo, bChanged, sError ) )
		return false;
	for ( const CVexString & sFile : m_dDeletions )
		if ( !Remove ( sFile, bChanged, sError ) )
			return false;
	for ( const Move_t & tMove : m_dMoves )
	{
		if ( !vex::rename ( tMove.m_sFrom.scstr (), tMove.m_sTo.scstr () ) )
		{
			bChanged = true;
			continue;
		}
		const int iError = errno;
		if ( iError == ENOENT && !FindFile ( tMove.m_sFrom, bThere, sError ) )
			return false;
		if ( iError != ENOENT || bThere )
			return vexFail ( sError, "rename %s to %s failed: %s", tMove.m_sFrom.scstr (), tMove.m_sTo.scstr (),
				strerrorm ( iError ) );
	}
	if ( !SyncPath ( FolderOf ( m_sBase ), sError ) )
		return false;
	// a list that a power failure brought back would move the files of a later change
	CVexString sList = ListName ( m_sBase );
	if ( ::unlink ( sList.scstr () ) && errno != ENOENT )
		return FailOn ( sError, "unlink", sList.scstr () );
	return SyncPath ( FolderOf ( m_sBase ), sError );
}

bool FileSwitch_c::Commit ( CVexString & sError )
{
	if ( !CheckMoves ( sError ) || !SyncNewFiles ( sError ) )
		return false;
	if ( m_dMoves.IsEmpty () && m_dDeletions.IsEmpty () )
		return true;
	if ( m_dMoves.GetLength () == 1 && m_dDeletions.IsEmpty () )
	{
		const Move_t & tMove = m_dMoves[0];
		if ( vex::rename ( tMove.m_sFrom.scstr (), tMove.m_sTo.scstr () ) )
			return vexFail ( sError, "rename %s to %s failed: %s", tMove.m_sFrom.scstr (), tMove.m_sTo.scstr (),
				strerrorm ( errno ) );
		if ( !SyncPath ( FolderOf ( m_sBase ), sError ) )
			vexDie ( "%s", sError.scstr () );
		return true;
	}

	if ( !WriteList ( sError ) )
		return false;
	bool bChanged = false;
	if ( SyncPath ( FolderOf ( m_sBase ), sError ) && CarryOut ( bChanged, sError ) )
		return true;
	CVexString sUndone;
	if ( bChanged || ::unlink ( ListName ( m_sBase ).scstr () ) || !SyncPath ( FolderOf ( m_sBase ), sUndone ) )
		vexDie ( "%s", sError.scstr () );
	return false;
}

bool FileSwitch_c::Finish ( const CVexString & sBase, CVexString & sError )
{
	CVexString sNew = NewListName ( sBase );
	if ( ::unlink ( sNew.scstr () ) && errno != ENOENT )
		return FailOn ( sError, "unlink", sNew.scstr () );

	CVexString sName = ListName ( sBase );
	int iFD = ::open ( sName.scstr (), O_RDONLY | O_CLOEXEC );
	if ( iFD < 0 )
		return errno == ENOENT || FailOn ( sError, "open", sName.scstr () );
	std::string sList;
	char dBuffer[4096];
	ssize_t iRead;
	while ( ( iRead = ::read ( iFD, dBuffer, sizeof ( dBuffer ) ) ) > 0 )
		sList.append ( dBuffer, size_t ( iRead ) );
	if ( iRead < 0 )
		FailOn ( sError, "read", sName.scstr () );
	::close ( iFD );
	if ( iRead < 0 )
		return false;

	FileSwitch_c tSwitch ( sBase );
	if ( !tSwitch.ReadList ( sList ) )
		return vexFail ( sError, "%s is no list of files to change", sName.scstr () );
	bool bChanged = false;
	return tSwitch.CarryOut ( bChanged, sError );
}
