#include "rt/binlog_writer.h"

#include "base/file.h"
#include "base/file_switch.h"
#include "base/log.h"
#include "base/reader.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "index/index.h"
#include "rt/binlog_bytes.h"

#include <algorithm>
#include <cerrno>
#include <unistd.h>

static constexpr int64_t FLUSH_PERIOD = 1000000;
static constexpr int CUT_TRIES = 100;
static constexpr int CUT_PAUSE = 10; ///< milliseconds

CVexString RtBinlog_c::FileName ( int iNumber ) const
{
	return vexFormat ( "%s/binlog.%03d", m_sPath.scstr (), iNumber );
}

void RtBinlog_c::Configure ( const CVexConfigSection & hServer, bool bTestMode )
{
	m_iFlushMode = hServer.GetInt ( "binlog_flush", m_iFlushMode );
	if ( m_iFlushMode < 0 || m_iFlushMode > 2 )
		vexDie ( "unknown binlog flush mode %d (must be 0, 1, or 2)\n", m_iFlushMode );
	m_sPath = hServer.GetStr ( "binlog_path", bTestMode ? "" : "/var/data" );
	m_bDisabled = m_sPath.IsEmpty ();
	m_iMaxFileSize = hServer.GetSize64 ( "binlog_max_log_size", m_iMaxFileSize );
	if ( m_bDisabled )
		return;
	const CVexString sLock = vexFormat ( "%s/binlog.lock", m_sPath.scstr () );
	m_iLockFile = ::open ( sLock.scstr (), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0644 );
	if ( m_iLockFile < 0 )
		vexDie ( "failed to open '%s': %u '%s'", sLock.scstr (), unsigned ( errno ), strerrorm ( errno ) );
	if ( !vexLockEx ( m_iLockFile, false ) )
		vexDie ( "failed to lock '%s': %u '%s'", sLock.scstr (), unsigned ( errno ), strerrorm ( errno ) );
	LoadMeta ();
}

RtBinlog_c::~RtBinlog_c ()
{
	if ( m_bDisabled )
		return;
	if ( m_iFile >= 0 )
	{
		WriteSummary ();
		::fsync ( m_iFile );
		SafeClose ( m_iFile );
	}
	if ( m_iLockFile >= 0 )
		::unlink ( vexFormat ( "%s/binlog.lock", m_sPath.scstr () ).scstr () );
	SafeClose ( m_iLockFile );
}

void RtBinlog_c::LoadMeta ()
{
	const CVexString sMeta = vexFormat ( "%s/binlog.meta", m_sPath.scstr () );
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

bool RtBinlog_c::SaveMeta ( const vex::Vector_T<BinlogFileDesc_t> & dFiles, CVexString & sError ) const
{
	const CVexString sMeta = vexFormat ( "%s/binlog.meta", m_sPath.scstr () );
	const CVexString sNew = vexFormat ( "%s.new", sMeta.scstr () );
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( sNew, sError ) )
		return false;
	tWriter.PutDword ( BINLOG_META_MAGIC );
	tWriter.PutDword ( BINLOG_VERSION );
	tWriter.PutByte ( 1 ); // document ids have 64 bits
	tWriter.ZipInt ( uint32_t ( dFiles.GetLength () ) );
	for ( const BinlogFileDesc_t & tFile : dFiles )
		tWriter.ZipInt ( uint32_t ( tFile.m_iNumber ) );
	for ( const Forgotten_t & tForgotten : m_dForgotten )
		if ( std::any_of ( dFiles.begin (), dFiles.end (),
				 [&] ( const BinlogFileDesc_t & tFile ) { return tFile.FindIndex ( tForgotten.m_sName ) >= 0; } ) )
		{
			tWriter.PutString ( tForgotten.m_sName );
			tWriter.ZipOffset ( uint64_t ( tForgotten.m_iTID ) );
		}
	if ( !tWriter.CloseFile () )
		return false;
	FileSwitch_c tSwitch ( vexFormat ( "%s/binlog", m_sPath.scstr () ) );
	tSwitch.Move ( sNew, sMeta );
	return tSwitch.Commit ( sError );
}

bool RtBinlog_c::OpenNewLog ( vex::Vector_T<BinlogFileDesc_t> dFiles, int iNumber, CVexString & sError )
{
	// later syncs reach only the new file
	if ( m_iFile >= 0 && ( !CutOff ( 1 ) || ::fsync ( m_iFile ) ) )
		return vexFail ( sError, "failed to sync: %s", strerrorm ( errno ) );
	const CVexString sName = FileName ( iNumber );
	int iFile = ::open ( sName.scstr (), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0644 );
	if ( iFile < 0 )
		return vexFail (
			sError, "failed to create %s: errno=%d, error=%s", sName.scstr (), errno, strerrorm ( errno ) );
	BinlogFileDesc_t tFile;
	tFile.m_iNumber = iNumber;
	dFiles.Add ( std::move ( tFile ) );
	const uint32_t dHeader[] = { BINLOG_MAGIC, BINLOG_VERSION };
	errno = ENOSPC; // a short write sets none
	bool bDone = vexWrite ( iFile, dHeader, sizeof ( dHeader ) ) && !::fsync ( iFile );
	if ( !bDone )
		vexFail ( sError, "failed to create %s: errno=%d, error=%s", sName.scstr (), errno, strerrorm ( errno ) );
	// its records count only once it is listed
	bDone = bDone && SaveMeta ( dFiles, sError );
	if ( !bDone )
	{
		SafeClose ( iFile );
		// one that took the number of an empty file is listed already: without it no server would start
		if ( std::none_of ( m_dFiles.begin (), m_dFiles.end (),
				 [&] ( const BinlogFileDesc_t & tOld ) { return tOld.m_iNumber == iNumber; } ) )
			::unlink ( sName.scstr () );
		return false;
	}
	SafeClose ( m_iFile );
	m_iFile = iFile;
	m_iFileSize = BINLOG_HEADER;
	m_dFiles.SwapData ( dFiles );
	return true;
}

/// Removes what was refused: it must not come back, and no record may follow a part of one.
bool RtBinlog_c::CutOff ( int iTries )
{
	for ( ; m_bUncut && iTries; iTries-- )
	{
		m_bUncut = ::ftruncate ( m_iFile, m_iFileSize ) != 0;
		if ( m_bUncut && iTries > 1 )
			vexSleepMsec ( CUT_PAUSE );
	}
	return !m_bUncut;
}

/// All or nothing.
bool RtBinlog_c::Append ( const vex::Vector_T<uint8_t> & dBytes )
{
	if ( !CutOff ( 1 ) )
		return false;
	const uint8_t * pData = dBytes.Begin ();
	int64_t iLeft = dBytes.GetLength ();
	bool bDone = true;
	for ( int64_t iPos = m_iFileSize; bDone && iLeft; )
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
	if ( bDone && m_iFlushMode == 1 && ::fsync ( m_iFile ) )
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
	m_iFileSize += dBytes.GetLength ();
	m_iWritten += dBytes.GetLength ();
	return true;
}

int64_t RtBinlog_c::GetMaxTID ( const char * sIndexName ) const
{
	int64_t iTID = GetForgottenTID ( sIndexName );
	for ( const BinlogFileDesc_t & tFile : m_dFiles )
		if ( const int64_t iIndex = tFile.FindIndex ( sIndexName ); iIndex >= 0 )
			iTID = std::max ( iTID, tFile.m_dIndexes[iIndex].m_iMaxTID );
	return iTID;
}

bool RtBinlog_c::WriteRecord ( int64_t * pTID, const char * sIndexName, Blop_e eKind, const BinlogRecord_c & tPayload )
{
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	// the clock may be set back, but a log that goes back in time is damaged
	const int64_t iTime = std::max ( vexMicroTimer (), m_iLastTime );
	BinlogFileDesc_t & tFile = m_dFiles.Last ();
	int64_t iIndex = tFile.FindIndex ( sIndexName );
	const bool bNew = iIndex < 0;
	if ( bNew )
		iIndex = tFile.m_dIndexes.GetLength ();
	// So is one whose changes count from 0 again. That does an index of the same name that took the place of another.
	const int64_t iTID = std::max ( *pTID, bNew ? GetMaxTID ( sIndexName ) : tFile.m_dIndexes[iIndex].m_iMaxTID ) + 1;

	BinlogRecord_c tRecord;
	tRecord.m_dBytes.Reserve ( tPayload.m_dBytes.GetLength () + 256 );
	if ( bNew )
	{
		tRecord.PutDword ( BINLOG_MARKER );
		tRecord.ZipOffset ( BLOP_ADD_INDEX );
		tRecord.ZipOffset ( uint64_t ( iIndex ) );
		tRecord.PutString ( sIndexName );
		tRecord.ZipOffset ( uint64_t ( iTID ) );
		tRecord.ZipOffset ( uint64_t ( iTime ) );
		tRecord.PutCrc ( 0 );
	}
	const int64_t iStart = tRecord.m_dBytes.GetLength ();
	tRecord.PutDword ( BINLOG_MARKER );
	tRecord.ZipOffset ( eKind );
	tRecord.ZipOffset ( uint64_t ( iIndex ) );
	tRecord.ZipOffset ( uint64_t ( iTID ) );
	tRecord.ZipOffset ( uint64_t ( iTime ) );
	tRecord.m_dBytes.Append ( tPayload.m_dBytes );
	tRecord.PutCrc ( iStart );
	if ( !Append ( tRecord.m_dBytes ) )
		return false;

	if ( bNew )
		tFile.m_dIndexes.Add ().m_sName = sIndexName;
	tFile.m_dIndexes[iIndex].Widen ( iTID, iTime );
	m_iLastTime = iTime;
	*pTID = iTID;

	if ( m_iMaxFileSize > 0 && m_iFileSize > m_iMaxFileSize )
	{
		CVexString sError;
		const int64_t iSize = m_iFileSize;
		WriteSummary ();
		if ( !OpenNewLog ( m_dFiles, m_dFiles.Last ().m_iNumber + 1, sError ) )
		{
			vexWarning ( "binlog: %s", sError.scstr () );
			m_iFileSize = iSize; // more records follow, and the summary must be the last
			m_bUncut = true;
		}
	}
	return true;
}

void RtBinlog_c::WriteSummary ()
{
	if ( m_dFiles.IsEmpty () )
		return;
	BinlogRecord_c tRecord;
	tRecord.PutDword ( BINLOG_MARKER );
	tRecord.ZipOffset ( BLOP_ADD_CACHE );
	tRecord.ZipOffset ( uint64_t ( m_dFiles.Last ().m_dIndexes.GetLength () ) );
	for ( const BinlogIndexInfo_t & tInfo : m_dFiles.Last ().m_dIndexes )
	{
		tRecord.PutString ( tInfo.m_sName.cstr () );
		for ( int64_t iValue :
			{ tInfo.m_iMinTID, tInfo.m_iMaxTID, tInfo.m_iFlushedTID, tInfo.m_iMinTime, tInfo.m_iMaxTime } )
			tRecord.ZipOffset ( uint64_t ( iValue ) );
	}
	tRecord.PutCrc ( 0 );
	(void)Append ( tRecord.m_dBytes ); // nothing depends on it
}

void RtBinlog_c::Replay ( const FindIndex_fn & fnFindIndex, uint32_t uFlags, const std::function<void ()> & fnProgress )
{
	if ( m_bDisabled )
	{
		m_bReplaying = false;
		return;
	}
	const int64_t tmStart = vexMicroTimer ();
	m_uReplayFlags = uFlags;
	const FindIndex_fn fnFind = [&] ( const CVexString & sName )
	{
		CVexIndex * pIndex = fnFindIndex ( sName );
		if ( pIndex )
			pIndex->m_iTID = std::max ( pIndex->m_iTID, GetForgottenTID ( sName ) );
		else if ( !m_dMissing.Contains ( sName ) )
			m_dMissing.Add ( sName );
		return pIndex;
	};
	CVexString sError;
	if ( fnProgress )
		fnProgress ();
	for ( BinlogFileDesc_t & tFile : m_dFiles )
	{
		BinlogReplay_c tReplay ( tFile, FileName ( tFile.m_iNumber ), fnFind, uFlags );
		if ( !tReplay.Run ( sError ) )
			vexDie ( "%s", sError.scstr () );
		m_iLastTime = std::max ( m_iLastTime, tReplay.GetLastTime () );
		if ( fnProgress )
			fnProgress ();
	}
	const int64_t tmTook = vexMicroTimer () - tmStart;
	if ( !m_dFiles.IsEmpty () )
		vexInfo ( "binlog: finished replaying total %d in %d.%03d sec", int ( m_dFiles.GetLength () ),
			int ( tmTook / 1000000 ), int ( tmTook / 1000 % 1000 ) );

	for ( const Forgotten_t & tForgotten : m_dForgotten )
		SetSaved ( tForgotten.m_sName, tForgotten.m_iTID );
	vex::Vector_T<BinlogFileDesc_t> dKept, dGone;
	for ( const BinlogFileDesc_t & tFile : m_dFiles )
		( tFile.IsNeeded () ? dKept : dGone ).Add ( tFile );
	int iNumber = m_dFiles.IsEmpty () ? 1 : m_dFiles.Last ().m_iNumber + 1;
	// one without changes gives its number to the next one
	if ( !m_dFiles.IsEmpty () && m_dFiles.Last ().m_dIndexes.IsEmpty () && !m_dFiles.Last ().m_bDamaged )
		iNumber = dGone.Pop ().m_iNumber;
	if ( !OpenNewLog ( dKept, iNumber, sError ) )
		vexDie ( "%s", sError.scstr () );
	RemoveFiles ( dGone );
	m_bReplaying = false;
}

static thread_local bool t_bCatchingUp = false;

bool RtBinlog_c::IsReplaying () const
{
	return m_bReplaying || t_bCatchingUp;
}

bool RtBinlog_c::CatchUp ( CVexIndex & tIndex, CVexString & sError )
{
	if ( m_bDisabled || m_bReplaying )
		return true;
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	const CVexString sName = tIndex.GetName ();
	int64_t iMissing = m_dMissing.GetLength ();
	while ( iMissing-- && !( m_dMissing[iMissing] == sName ) )
		;
	if ( iMissing < 0 )
		return true;
	const int64_t iSaved = tIndex.m_iTID = std::max ( tIndex.m_iTID, GetForgottenTID ( sName ) );
	const FindIndex_fn fnFind = [&] ( const CVexString & sSought ) { return sSought == sName ? &tIndex : nullptr; };
	bool bDone = true;
	t_bCatchingUp = true;
	for ( int64_t i = 0; i < m_dFiles.GetLength () && bDone; i++ )
		if ( m_dFiles[i].FindIndex ( sName ) >= 0 )
		{
			BinlogFileDesc_t tFile;
			bDone = BinlogReplay_c ( tFile, FileName ( m_dFiles[i].m_iNumber ), fnFind, m_uReplayFlags, false )
						.Run ( sError );
		}
	t_bCatchingUp = false;
	if ( !bDone )
		return false;
	m_dMissing.Remove ( iMissing );
	SetSaved ( sName, iSaved );
	RemoveSavedFiles ( false, false );
	return true;
}

int64_t RtBinlog_c::GetForgottenTID ( const CVexString & sIndexName ) const
{
	for ( const Forgotten_t & tForgotten : m_dForgotten )
		if ( tForgotten.m_sName == sIndexName )
			return tForgotten.m_iTID;
	return 0;
}

bool RtBinlog_c::SetSaved ( const CVexString & sIndexName, int64_t iTID )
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

void RtBinlog_c::NotifyIndexFlush ( const char * sIndexName, int64_t iTID, bool bShutdown )
{
	if ( m_bDisabled )
		return;
	if ( IsReplaying () )
	{
		vexInfo ( "index '%s': ramchunk saved. TID=%li", sIndexName, long ( iTID ) );
		SetSaved ( sIndexName, iTID );
		return;
	}
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	if ( SetSaved ( sIndexName, iTID ) )
		RemoveSavedFiles ( bShutdown, false );
}

void RtBinlog_c::ForgetChanges ( const char * sIndexName, int64_t iTID )
{
	if ( m_bDisabled )
		return;
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	Forgotten_t * pForgotten = std::find_if ( m_dForgotten.begin (), m_dForgotten.end (),
		[&] ( const Forgotten_t & tForgotten ) { return tForgotten.m_sName == sIndexName; } );
	if ( pForgotten == m_dForgotten.end () )
	{
		pForgotten = &m_dForgotten.Add ();
		pForgotten->m_sName = sIndexName;
	}
	pForgotten->m_iTID = std::max ( pForgotten->m_iTID, iTID );
	if ( SetSaved ( sIndexName, iTID ) && !m_bReplaying )
		RemoveSavedFiles ( false, true );
}

void RtBinlog_c::RemoveSavedFiles ( bool bShutdown, bool bSaveMeta )
{
	vex::Vector_T<BinlogFileDesc_t> dKept, dGone;
	for ( const BinlogFileDesc_t & tFile : m_dFiles )
		( tFile.IsNeeded () ? dKept : dGone ).Add ( tFile );
	const BinlogFileDesc_t & tLast = m_dFiles.Last ();
	const bool bNewLog = !tLast.IsNeeded () && !tLast.m_dIndexes.IsEmpty () && !bShutdown;
	if ( !tLast.IsNeeded () && !bNewLog )
		dKept.Add ( dGone.Pop () );
	if ( dGone.IsEmpty () && !bSaveMeta )
		return;
	CVexString sError;
	if ( !( bNewLog ? OpenNewLog ( dKept, tLast.m_iNumber + 1, sError ) : SaveMeta ( dKept, sError ) ) )
	{
		vexWarning ( "binlog: %s", sError.scstr () );
		return;
	}
	if ( !bNewLog )
		m_dFiles.SwapData ( dKept );
	RemoveFiles ( dGone );
}

/// Those that are no longer listed.
void RtBinlog_c::RemoveFiles ( const vex::Vector_T<BinlogFileDesc_t> & dFiles ) const
{
	for ( const BinlogFileDesc_t & tFile : dFiles )
	{
		const CVexString sName = FileName ( tFile.m_iNumber );
		if ( tFile.m_bDamaged )
		{
			if ( ::rename ( sName.scstr (), GetDamagedName ( sName ).scstr () ) )
				vexWarning ( "binlog: failed to rename %s: %s", sName.scstr (), strerrorm ( errno ) );
		}
		else if ( ::unlink ( sName.scstr () ) )
			vexWarning ( "binlog: failed to unlink %s: %s (remove it manually)", sName.scstr (), strerrorm ( errno ) );
	}
}

void RtBinlog_c::DoAutoFlush ()
{
	if ( m_bDisabled || m_bReplaying || m_iFlushMode == 1 || vexMicroTimer () < m_tmNextFlush )
		return;
	m_tmNextFlush = vexMicroTimer () + FLUSH_PERIOD;
	// what comes while the disk works is for the next time; a duplicate keeps the file open when it is replaced
	const int64_t iWritten = m_iWritten;
	if ( iWritten == m_iSynced )
		return;
	int iFile;
	{
		CVexScopedLock<CVexMutex> tLock ( m_tLock );
		iFile = ::fcntl ( m_iFile, F_DUPFD_CLOEXEC, 0 );
	}
	if ( iFile < 0 || ::fsync ( iFile ) )
		vexWarning ( "binlog: failed to sync: %s", strerrorm ( errno ) );
	else
		m_iSynced = iWritten;
	SafeClose ( iFile );
}
