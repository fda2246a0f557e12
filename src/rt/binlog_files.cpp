/*
 * Keeps the list in memory, binlog.meta and the numbered files in step. Open() takes the lock,
 * finishes an interrupted switch, and only then reads the list and adds newer files behind it. A
 * new list takes effect in Replace(), directly or by way of Begin(): it is written beside the old
 * one and switched in, and after that memory and folder follow. What indexes have saved is noted
 * in the entries of each file and in m_dForgotten, which reaches the disk only when a list is
 * written.
 */
#include "rt/binlog_files.h"

#include "base/file.h"
#include "base/file_switch.h"
#include "base/log.h"
#include "base/reader.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "rt/binlog_bytes.h"

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <unistd.h>

// Without index entries the answer is false. ReadList() fills in numbers alone, so this tells
// nothing before the records of a file are read.
bool BinlogFileDesc_t::IsNeeded () const
{
	return std::any_of ( m_dIndexes.begin (), m_dIndexes.end (), std::mem_fn ( &BinlogIndexInfo_t::HasUnsaved ) );
}

int64_t BinlogFileDesc_t::FindIndex ( const CVexString & sName ) const
{
	// Goes from the back. With two names and no match iIndex is 1, then 0, and the last test still
	// lowers it to the -1 that is returned.
	int64_t iIndex = m_dIndexes.GetLength ();
	while ( iIndex-- && !( m_dIndexes[iIndex].m_sName == sName ) )
		;
	return iIndex;
}

CVexString GetKeptName ( const CVexString & sFile, const char * sEnd )
{
	// Tries binlog.003.damaged, then binlog.003.damaged2, damaged3 and so on. It only looks for a
	// free name and creates nothing.
	CVexString sName = vexFormat ( "%s.%s", sFile.scstr (), sEnd );
	for ( int i = 2; !::access ( sName.scstr (), F_OK ); i++ )
		sName = vexFormat ( "%s.%s%d", sFile.scstr (), sEnd, i );
	return sName;
}

static bool HasNumber ( const BinlogList_t & dFiles, int iNumber )
{
	return std::any_of (
		dFiles.begin (), dFiles.end (), [=] ( const BinlogFileDesc_t & tFile ) { return tFile.m_iNumber == iNumber; } );
}

void BinlogFiles_c::Open ( const CVexString & sFolder )
{
	m_sFolder = sFolder;
	const CVexString sLock = vexFormat ( "%s/binlog.lock", m_sFolder.scstr () );
	m_iLockFile = ::open ( sLock.scstr (), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0644 );
	if ( m_iLockFile < 0 )
		vexDie ( "failed to open '%s': %u '%s'", sLock.scstr (), unsigned ( errno ), strerrorm ( errno ) );
	if ( !vexLockEx ( m_iLockFile, false ) )
		vexDie ( "failed to lock '%s': %u '%s'", sLock.scstr (), unsigned ( errno ), strerrorm ( errno ) );
	CVexString sError;
	// Must come before ReadList(): Replace() switches binlog.meta and the names of damaged files
	// under this same base name, and half of that would be a list that doesn't match the folder.
	if ( !FileSwitch_c::Finish ( vexFormat ( "%s/binlog", m_sFolder.scstr () ), sError ) )
		vexDie ( "%s", sError.scstr () );
	ReadList ();
	AddNewerFiles ();
}

BinlogFiles_c::~BinlogFiles_c ()
{
	// The name goes while the lock is held. After a close another server could lock this very file
	// and then lose its name to the unlink.
	if ( m_iLockFile >= 0 )
		::unlink ( vexFormat ( "%s/binlog.lock", m_sFolder.scstr () ).scstr () );
	SafeClose ( m_iLockFile );
}

CVexString BinlogFiles_c::GetPath ( int iNumber ) const
{
	return vexFormat ( "%s/binlog.%03d", m_sFolder.scstr (), iNumber );
}

void BinlogFiles_c::ReadList ()
{
	const CVexString sMeta = vexFormat ( "%s/binlog.meta", m_sFolder.scstr () );
	if ( IsMissing ( sMeta ) )
		return;
	CVexString sError;
	CVexAutoreader tReader;
	if ( !tReader.Open ( sMeta, sError ) )
		vexDie ( "%s error: %s", sMeta.scstr (), sError.scstr () );
	if ( tReader.GetDword () != BINLOG_META_MAGIC )
		vexDie ( "invalid meta file %s", sMeta.scstr () );
	const uint32_t uVersion = tReader.GetDword ();
	const bool b64 = tReader.GetByte () != 0;
	const uint32_t uFiles = tReader.UnzipInt ();
	// An older version will do if it lists no files: version 5 with none goes on, with one it
	// dies, and 1 or 8 die in any case.
	if ( uVersion <= 1 || uVersion > BINLOG_VERSION || ( uFiles && uVersion != BINLOG_VERSION ) )
		vexDie ( "binlog meta file %s is v.%d, binary is v.%d; recovery requires previous binary version",
			sMeta.scstr (), int ( uVersion ), int ( BINLOG_VERSION ) );
	if ( uFiles && !b64 )
		vexDie ( "indexes with 32-bit docids are no longer supported; recovery requires previous binary version" );
	for ( uint32_t i = 0; i < uFiles && !tReader.IsEof (); i++ )
		m_dFiles.Add ().m_iNumber = int ( tReader.UnzipInt () );
	while ( !tReader.IsEof () && !tReader.IsError () && tReader.GetBytesLeft () )
	{
		Forgotten_t & tForgotten = m_dForgotten.Add ();
		tForgotten.m_sName = tReader.GetString ();
		tForgotten.m_iTID = int64_t ( tReader.UnzipOffset () );
	}
	if ( tReader.IsEof () || tReader.IsError () )
		vexDie ( "invalid meta file %s", sMeta.scstr () );
}

vex::Vector_T<int> BinlogFiles_c::FindLogs () const
{
	vex::Vector_T<int> dNumbers;
	std::error_code tCode;
	for ( const auto & tEntry : std::filesystem::directory_iterator ( m_sFolder.scstr (), tCode ) )
	{
		const std::string sName = tEntry.path ().filename ();
		// Takes the digits at the end; the comparison below then wants the whole name back. So
		// binlog.012 fits, but binlog.12 and binlog.003.damaged2, which gives 2, do not.
		const int iNumber = atoi ( sName.c_str () + sName.find_last_not_of ( "0123456789" ) + 1 );
		CVexString sError;
		CVexAutoreader tReader;
		if ( vexFormat ( "binlog.%03d", iNumber ) == sName.c_str () && tReader.Open ( GetPath ( iNumber ), sError ) &&
			 tReader.GetDword () == BINLOG_MAGIC && tReader.GetDword () == BINLOG_VERSION )
			dNumbers.Add ( iNumber );
	}
	dNumbers.Sort ();
	return dNumbers;
}

/// No record goes to a file before it is listed, and the last one of a list stays: behind it are only files of a newer
/// list. When somebody has lost that, their changes may be nowhere else.
void BinlogFiles_c::AddNewerFiles ()
{
	const int iLast = m_dFiles.IsEmpty () ? 0 : m_dFiles.Last ().m_iNumber;
	// With 3 and 4 listed and 2, 5 and 6 in the folder, 5 and 6 are added if they have more than a
	// header, and 2 is left to RemoveLeftovers(). The ascending order keeps the list oldest first.
	for ( int iNumber : FindLogs () )
		if ( const CVexString sPath = GetPath ( iNumber );
			 iNumber > iLast && vexGetFileSize ( sPath.scstr () ) > BINLOG_HEADER )
		{
			vexWarning (
				"binlog: binlog.meta is older than %s and doesn't list it; it counts all the same", sPath.scstr () );
			m_dFiles.Add ().m_iNumber = iNumber;
		}
}

bool BinlogFiles_c::WriteList ( const CVexString & sPath, const BinlogList_t & dFiles, CVexString & sError ) const
{
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( sPath, sError ) )
		return false;
	tWriter.PutDword ( BINLOG_META_MAGIC );
	tWriter.PutDword ( BINLOG_VERSION );
	tWriter.PutByte ( 1 ); // document ids have 64 bits
	tWriter.ZipInt ( uint32_t ( dFiles.GetLength () ) );
	for ( const BinlogFileDesc_t & tFile : dFiles )
		tWriter.ZipInt ( uint32_t ( tFile.m_iNumber ) );
	// A name is written only while a file of the new list has an entry for it. Files that haven't
	// been read have none, so a list written too early would lose forgotten names.
	for ( const Forgotten_t & tForgotten : m_dForgotten )
		if ( std::any_of ( dFiles.begin (), dFiles.end (),
				 [&] ( const BinlogFileDesc_t & tFile ) { return tFile.FindIndex ( tForgotten.m_sName ) >= 0; } ) )
		{
			tWriter.PutString ( tForgotten.m_sName );
			tWriter.ZipOffset ( uint64_t ( tForgotten.m_iTID ) );
		}
	return tWriter.CloseFile ();
}

BinlogList_t BinlogFiles_c::GetNeeded () const
{
	BinlogList_t dNeeded;
	for ( const BinlogFileDesc_t & tFile : m_dFiles )
		if ( tFile.IsNeeded () )
			dNeeded.Add ( tFile );
	return dNeeded;
}

bool BinlogFiles_c::Replace ( BinlogList_t dFiles, CVexString & sError )
{
	const CVexString sMeta = vexFormat ( "%s/binlog.meta", m_sFolder.scstr () );
	const CVexString sNew = vexFormat ( "%s.new", sMeta.scstr () );
	if ( !WriteList ( sNew, dFiles, sError ) )
		return false;
	FileSwitch_c tSwitch ( vexFormat ( "%s/binlog", m_sFolder.scstr () ) );
	// a damaged one must not be without a list under its old name: the next start would delete it
	for ( const BinlogFileDesc_t & tFile : m_dFiles )
		if ( const CVexString sName = GetPath ( tFile.m_iNumber );
			 tFile.m_bDamaged && !HasNumber ( dFiles, tFile.m_iNumber ) && !IsMissing ( sName ) )
			tSwitch.Move ( sName, GetKeptName ( sName, "damaged" ), true );
	tSwitch.Move ( sNew, sMeta );
	if ( !tSwitch.Commit ( sError ) )
		return false;
	// After the swap dFiles is the old list: with 1, 2, 3 before and 3, 4 now, 1 and 2 are
	// deleted. This waits for the commit because until then the old list still counts.
	m_dFiles.SwapData ( dFiles );
	for ( const BinlogFileDesc_t & tFile : dFiles )
		if ( !tFile.m_bDamaged && !HasNumber ( m_dFiles, tFile.m_iNumber ) )
			Remove ( tFile.m_iNumber );
	return true;
}

void BinlogFiles_c::Remove ( int iNumber ) const
{
	const CVexString sName = GetPath ( iNumber );
	if ( ::unlink ( sName.scstr () ) )
		vexWarning ( "binlog: failed to unlink %s: %s (remove it manually)", sName.scstr (), strerrorm ( errno ) );
}

void BinlogFiles_c::RemoveLeftovers () const
{
	// Files above the last listed number stay, as they may belong to a newer list. Last() needs a
	// list that isn't empty once the folder has logs.
	for ( int iNumber : FindLogs () )
		if ( iNumber < m_dFiles.Last ().m_iNumber && !HasNumber ( m_dFiles, iNumber ) )
			Remove ( iNumber );
}

// The number must be above those in dFiles, since the last file is taken as the newest, and must
// not be that of a file with records, since opening truncates it. The caller has to close the
// returned descriptor.
int BinlogFiles_c::Begin ( BinlogList_t dFiles, int iNumber, CVexString & sError )
{
	const CVexString sName = GetPath ( iNumber );
	int iFile = ::open ( sName.scstr (), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0644 );
	const bool bMade = iFile >= 0;
	const uint32_t dHeader[] = { BINLOG_MAGIC, BINLOG_VERSION };
	errno = bMade ? ENOSPC : errno; // a short write sets none
	// The header has to be on disk before the list names the file, or a crash could leave a listed
	// log without one.
	if ( bMade && vexWrite ( iFile, dHeader, sizeof ( dHeader ) ) && !::fsync ( iFile ) )
	{
		// its records count only once it is listed
		dFiles.Add ().m_iNumber = iNumber;
		if ( Replace ( dFiles, sError ) )
			return iFile;
	}
	else
		vexFail ( sError, "failed to create %s: errno=%d, error=%s", sName.scstr (), errno, strerrorm ( errno ) );
	SafeClose ( iFile );
	// one that took the number of an empty file is listed already: without it no server would start
	if ( bMade && !HasNumber ( m_dFiles, iNumber ) )
		::unlink ( sName.scstr () );
	return -1;
}

int64_t BinlogFiles_c::GetMaxTID ( const CVexString & sIndexName ) const
{
	// Files that held the forgotten change may be gone, so it is the lower limit: forgotten 15 and
	// files up to 12 give 15.
	int64_t iTID = GetForgottenTID ( sIndexName );
	for ( const BinlogFileDesc_t & tFile : m_dFiles )
		if ( const int64_t iIndex = tFile.FindIndex ( sIndexName ); iIndex >= 0 )
			iTID = std::max ( iTID, tFile.m_dIndexes[iIndex].m_iMaxTID );
	return iTID;
}

bool BinlogFiles_c::HasUnsaved ( const CVexString & sIndexName ) const
{
	return std::any_of ( m_dFiles.begin (), m_dFiles.end (),
		[&] ( const BinlogFileDesc_t & tFile )
		{
			const int64_t iIndex = tFile.FindIndex ( sIndexName );
			return iIndex >= 0 && tFile.m_dIndexes[iIndex].HasUnsaved ();
		} );
}

bool BinlogFiles_c::SetSaved ( const CVexString & sIndexName, int64_t iTID )
{
	bool bFound = false;
	for ( BinlogFileDesc_t & tFile : m_dFiles )
		for ( BinlogIndexInfo_t & tInfo : tFile.m_dIndexes )
			if ( tInfo.m_sName == sIndexName )
			{
				tInfo.m_iFlushedTID = std::max ( tInfo.m_iFlushedTID, iTID );
				bFound = true;
			}
	return bFound;
}

bool BinlogFiles_c::Forget ( const CVexString & sIndexName, int64_t iTID )
{
	// Asked to forget up to INT64_MAX when 20 is the last change, this keeps 20. Otherwise change
	// 21 of a new index with the same name would count as saved.
	iTID = std::min ( iTID, GetMaxTID ( sIndexName ) ); // later changes come behind it
	Forgotten_t * pForgotten = std::find_if ( m_dForgotten.begin (), m_dForgotten.end (),
		[&] ( const Forgotten_t & tForgotten ) { return tForgotten.m_sName == sIndexName; } );
	if ( pForgotten == m_dForgotten.end () )
	{
		pForgotten = &m_dForgotten.Add ();
		pForgotten->m_sName = sIndexName;
	}
	pForgotten->m_iTID = std::max ( pForgotten->m_iTID, iTID );
	return SetSaved ( sIndexName, iTID );
}

void BinlogFiles_c::Remember ( const CVexString & sIndexName, int64_t iForgotten )
{
	// Assigns where SetSaved() takes the maximum, because the value has to fall here, even below
	// what the index itself has reported.
	for ( Forgotten_t & tForgotten : m_dForgotten )
		if ( tForgotten.m_sName == sIndexName )
			tForgotten.m_iTID = iForgotten;
	for ( BinlogFileDesc_t & tFile : m_dFiles )
		if ( const int64_t iIndex = tFile.FindIndex ( sIndexName ); iIndex >= 0 )
			tFile.m_dIndexes[iIndex].m_iFlushedTID = iForgotten;
}

int64_t BinlogFiles_c::GetForgottenTID ( const CVexString & sIndexName ) const
{
	for ( const Forgotten_t & tForgotten : m_dForgotten )
		if ( tForgotten.m_sName == sIndexName )
			return tForgotten.m_iTID;
	return 0;
}

void BinlogFiles_c::SetForgottenSaved ()
{
	// SetSaved() finds only entries that exist, so for names from binlog.meta this has to follow
	// the reading of the records.
	for ( const Forgotten_t & tForgotten : m_dForgotten )
		SetSaved ( tForgotten.m_sName, tForgotten.m_iTID );
}
