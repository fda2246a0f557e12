// A thin layer over POSIX files. Every failure gives a false or negative result and, where one is taken, an error text.

#pragma once

#include "base/owned_string.h"

#include <cstdint>
#include <fcntl.h>
#include <sys/types.h>

class CVexIndexProgress;

/// A descriptor that closes itself and, for a temporary file, deletes the file. Nothing but a kill leaves such a file.
class CVexAutofile
{
public:
	CVexAutofile () = default;
	CVexAutofile ( const CVexString & sName, int iFlags, CVexString & sError, bool bTemporary = false )
	{
		Open ( sName, iFlags, sError, bTemporary );
	}
	~CVexAutofile () { Close (); }
	CVexAutofile ( const CVexAutofile & ) = delete;
	CVexAutofile & operator= ( const CVexAutofile & ) = delete;

	/// Opens with the flags of open(2) and mode 0644; returns the descriptor, negative on failure.
	int Open ( const CVexString & sName, int iFlags, CVexString & sError, bool bTemporary = false );
	/// From now on the file is deleted when it is closed.
	void SetTemporary ();
	void Close ();

	int GetFD () const { return m_iFD; }
	const char * GetFilename () const { return m_sName.scstr (); }
	/// -1 on failure, or for a file smaller than iMinSize.
	int64_t GetSize ( int64_t iMinSize, CVexString & sError ) const;
	int64_t GetSize () const;

	/// Each chunk of a following Read() is shown.
	void SetProgressCallback ( CVexIndexProgress * pProgress ) { m_pProgress = pProgress; }
	/// Reads exactly uSize bytes.
	bool Read ( void * pBuffer, size_t uSize, CVexString & sError );

private:
	int m_iFD = -1;
	CVexString m_sName;
	bool m_bTemporary = false;
	bool m_bOpened = false;
	CVexIndexProgress * m_pProgress = nullptr;
};

int vexOpenFile ( const char * sPath, CVexString & sError, bool bWrite );
/// What can't be looked at counts as there, so that whoever opens it next tells the reason. Taken for missing, a file
/// that is only out of reach for a moment would be replaced or deleted.
bool IsMissing ( const CVexString & sPath );
/// For files that users name. Where something depends on a file being absent, ask IsMissing().
bool vexIsReadable ( const char * sPath, CVexString * pError = nullptr );
inline bool vexIsReadable ( const CVexString & sPath, CVexString * pError = nullptr )
{
	return vexIsReadable ( sPath.scstr (), pError );
}
/// Tells an open file from those that others put in its place. It still does so when the file is closed but mapped;
/// afterwards another file may get its numbers.
class FileIdentity_c
{
public:
	FileIdentity_c () = default;
	explicit FileIdentity_c ( int iFD );
	/// False where no file was opened.
	bool IsKnown () const { return m_bKnown; }
	/// True while the path leads to this file.
	bool IsAt ( const char * sPath ) const;

private:
	bool m_bKnown = false;
	bool m_bEmpty = false; ///< can't be mapped; but of empty files one is as good as the other
	dev_t m_uDevice = 0;
	ino_t m_uInode = 0;
};

int64_t vexGetFileSize ( int iFD, CVexString * pError = nullptr );
int64_t vexGetFileSize ( const char * sPath, CVexString * pError = nullptr );

/// Closes a descriptor that is open and sets it to -1.
void SafeClose ( int & iFD );
/// Cuts the file at the descriptor's offset.
bool vexTruncate ( int iFD );
/// Seeks to an absolute offset; a failure warns with the label.
bool SeekOrWarn ( int iFD, int64_t iOffset, const char * sLabel );

namespace vex
{
int rename ( const char * sOld, const char * sNew );
}

/// An exclusive lock of the whole file, which other processes see. Closing any descriptor of the file drops it.
bool vexLockEx ( int iFD, bool bWait );
/// Right after vexLockEx() has failed: another process has the lock.
bool vexIsLockTaken ();
bool vexLockUn ( int iFD );
/// Opens a file, made if it is missing, that nobody else has opened so: no other process, nor this one. -1 with the
/// reason.
int vexOpenLocked ( const CVexString & sPath, CVexString & sError );
/// Lets others have it, and sets the descriptor to -1.
void vexCloseLocked ( int & iFD );

void vexSleepMsec ( int iMsec );
/// True when one write(2) took all bytes.
bool vexWrite ( int iFD, const void * pData, size_t uSize );
