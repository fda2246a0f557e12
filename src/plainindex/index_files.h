// The files of a plain index: which there are, and how they move as one.

#pragma once

#include "base/owned_string.h"

#include <cstdint>

class CVexIndex;

enum EVexExtType : int
{
	VEX_EXT_TYPE_CUR = 0,
	VEX_EXT_TYPE_NEW = 1,
	VEX_EXT_TYPE_OLD = 2,
	VEX_EXT_TYPE_CUR_LOCKED = 3, ///< with the lock file
	VEX_EXT_TYPE_LOC = 4		 ///< all there are
};

enum EVexExt : int
{
	VEX_EXT_VEX = 0, ///< header
	VEX_EXT_VXA = 1, ///< attributes
	VEX_EXT_VXI = 2, ///< dictionary
	VEX_EXT_VXD = 3, ///< doclists
	VEX_EXT_VXP = 4, ///< hitlists
	VEX_EXT_VXM = 5, ///< multi-value attributes
	VEX_EXT_VXK = 6, ///< kill-list
	VEX_EXT_VXS = 7, ///< texts of attributes
	VEX_EXT_VXE = 8, ///< skiplists
	VEX_EXT_MVP = 9	 ///< updated multi-value attributes
};

/// Extensions with their dots. The files that every index has come first; vexGetExtCount() of them.
const char * const * vexGetExts ( EVexExtType eType, uint32_t uVersion );
int vexGetExtCount ( uint32_t uVersion );
/// Of the newest format.
const char * vexGetExt ( EVexExtType eType, EVexExt eExt );

/// Moves, deletes and examines the file set of one base path. A suffix stands between the path and the extension.
class IndexFiles_c
{
public:
	/// Version 0 when ReadVersion() or InitFrom() is to tell it: until then the set has no files.
	IndexFiles_c ( uint32_t uVersion, const CVexString & sFilename );

	/// Takes name, path and, from the header, the version of an index; null does nothing.
	void InitFrom ( const CVexIndex * pIndex );
	[[nodiscard]] bool ReadVersion ( const char * sSuffix );

	CVexString FullPath ( const char * sExt, const char * sSuffix = "", const char * sBase = nullptr ) const;
	CVexString MakePath ( const char * sSuffix, const char * sBase = nullptr ) const;
	/// All that an index of this version needs.
	bool HasAllFiles ( const char * sSuffix = "" ) const;
	/// The header goes first. When it can't be deleted, the others stay as well, and the result is false. About these
	/// there are only warnings.
	bool Unlink ( const char * sSuffix );

	// Each moves the whole set as one or, on a failure, not at all. A set that is already there is replaced. The caller
	// has the lock of what changes.
	[[nodiscard]] bool Rename ( const CVexString & sFrom, const CVexString & sTo );
	[[nodiscard]] bool RenameSuffix ( const char * sFromSuffix, const char * sToSuffix );
	[[nodiscard]] bool RenameBase ( const CVexString & sToBase ) { return Rename ( m_sFilename, sToBase ); }
	/// The lock file apart: only its owner may move it. Without a lock there is nothing to do.
	[[nodiscard]] bool RenameLock ( const CVexString & sToBase, int iLockFD );

	/// For servers alone: make one set equal to another, which is gone then. Its lock goes along, and a crash in
	/// between leaves a mix, so the tool renames instead.
	[[nodiscard]] bool Rollback ( const CVexString & sFrom, const CVexString & sTo );
	[[nodiscard]] bool RollbackSuff ( const char * sFromSuffix, const char * sToSuffix );
	[[nodiscard]] bool RelocateToNew ( const CVexString & sFrom ) { return Rollback ( sFrom, MakePath ( ".new" ) ); }

	const CVexString & ErrorMsg () const { return m_sLastError; }
	CVexString FatalMsg ( const char * sPrefix = nullptr ) const;

private:
	uint32_t m_uVersion;
	CVexString m_sIndexName;
	CVexString m_sFilename;
	CVexString m_sLastError;
};

/// Completes a new set whose header still waits as ".vex.tmpnew": from then on no power failure can take it back.
[[nodiscard]] bool vexFinishFileSet ( const CVexString & sBase, CVexString & sError );

/// Locks a file against other processes without waiting. A negative descriptor is opened first. A failure tells whether
/// another process has the lock.
[[nodiscard]] bool RawFileLock (
	const CVexString & sLockFile, int & iLockFD, CVexString & sError, bool * pTaken = nullptr );
/// Also deletes the file.
void RawFileUnLock ( const CVexString & sLockFile, int & iLockFD );
/// The lock of the index at that path. Whoever takes it completes a change of the files that was left halfway.
[[nodiscard]] bool vexLockFileSet (
	const CVexString & sBase, int & iLockFD, CVexString & sError, bool * pTaken = nullptr );
void vexUnlockFileSet ( const CVexString & sBase, int & iLockFD );

/// For servers: whether files are deleted that a truncated live index, or vexUnlinkIndex(), would leave. Off at the
/// start; what the tool replaces is gone in any case.
void vexSetUnlinkOld ( bool bUnlink );
bool vexGetUnlinkOld ();
/// Deletes the file set when old files go or bForce says so.
void vexUnlinkIndex ( const char * sName, bool bForce );
