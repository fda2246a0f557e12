#include "rt/binlog_writer.h"

#include "base/file.h"
#include "base/file_switch.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "index/attr_update.h"
#include "plainindex/settings_blocks.h"
#include "rt/binlog_record.h"
#include "rt/reconfigure.h"
#include "rt/rt_module.h"
#include "rt/segment.h"
#include "rt/stored_query.h"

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

bool RtBinlog_c::SaveMeta ( const vex::Vector_T<File_t> & dFiles, CVexString & sError ) const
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
	for ( const File_t & tFile : dFiles )
		tWriter.ZipInt ( uint32_t ( tFile.m_iNumber ) );
	if ( !tWriter.CloseFile () )
		return false;
	FileSwitch_c tSwitch ( vexFormat ( "%s/binlog", m_sPath.scstr () ) );
	tSwitch.Move ( sNew, sMeta );
	return tSwitch.Commit ( sError );
}

bool RtBinlog_c::OpenNewLog ( vex::Vector_T<File_t> dFiles, int iNumber, CVexString & sError )
{
	// later syncs reach only the new file
	if ( m_iFile >= 0 && ( !CutOff ( 1 ) || ::fsync ( m_iFile ) ) )
		return vexFail ( sError, "failed to sync: %s", strerrorm ( errno ) );
	const CVexString sName = FileName ( iNumber );
	int iFile = ::open ( sName.scstr (), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0644 );
	if ( iFile < 0 )
		return vexFail (
			sError, "failed to create %s: errno=%d, error=%s", sName.scstr (), errno, strerrorm ( errno ) );
	File_t tFile;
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
				 [&] ( const File_t & tOld ) { return tOld.m_iNumber == iNumber; } ) )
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
	int64_t iTID = 0;
	for ( const File_t & tFile : m_dFiles )
		for ( const IndexInfo_t & tInfo : tFile.m_dIndexes )
			if ( tInfo.m_sName == sIndexName )
				iTID = std::max ( iTID, tInfo.m_iMaxTID );
	return iTID;
}

bool RtBinlog_c::WriteRecord ( int64_t * pTID, const char * sIndexName, Blop_e eKind, const BinlogRecord_c & tPayload )
{
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	// the clock may be set back, but a log that goes back in time is damaged
	const int64_t iTime = std::max ( vexMicroTimer (), m_iLastTime );
	vex::Vector_T<IndexInfo_t> & dIndexes = m_dFiles.Last ().m_dIndexes;
	int64_t iIndex = 0;
	while ( iIndex < dIndexes.GetLength () && !( dIndexes[iIndex].m_sName == sIndexName ) )
		iIndex++;
	// So is one whose changes count from 0 again. That does an index of the same name that took the place of another.
	const bool bListed = iIndex < dIndexes.GetLength ();
	const int64_t iTID = std::max ( *pTID, bListed ? dIndexes[iIndex].m_iMaxTID : GetMaxTID ( sIndexName ) ) + 1;

	BinlogRecord_c tRecord;
	tRecord.m_dBytes.Reserve ( tPayload.m_dBytes.GetLength () + 256 );
	if ( iIndex == dIndexes.GetLength () )
	{
		tRecord.PutDword ( BINLOG_MARKER );
		tRecord.Zip ( BLOP_ADD_INDEX );
		tRecord.Zip ( uint64_t ( iIndex ) );
		tRecord.PutString ( sIndexName );
		tRecord.Zip ( uint64_t ( iTID ) );
		tRecord.Zip ( uint64_t ( iTime ) );
		tRecord.PutCrc ( 0 );
	}
	const int64_t iStart = tRecord.m_dBytes.GetLength ();
	tRecord.PutDword ( BINLOG_MARKER );
	tRecord.Zip ( eKind );
	tRecord.Zip ( uint64_t ( iIndex ) );
	tRecord.Zip ( uint64_t ( iTID ) );
	tRecord.Zip ( uint64_t ( iTime ) );
	tRecord.m_dBytes.Append ( tPayload.m_dBytes );
	tRecord.PutCrc ( iStart );
	if ( !Append ( tRecord.m_dBytes ) )
		return false;

	if ( iIndex == dIndexes.GetLength () )
		dIndexes.Add ().m_sName = sIndexName;
	IndexInfo_t & tInfo = dIndexes[iIndex];
	tInfo.m_iMinTID = std::min ( tInfo.m_iMinTID, iTID );
	tInfo.m_iMaxTID = std::max ( tInfo.m_iMaxTID, iTID );
	tInfo.m_iMinTime = std::min ( tInfo.m_iMinTime, iTime );
	tInfo.m_iMaxTime = m_iLastTime = iTime;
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
	tRecord.Zip ( BLOP_ADD_CACHE );
	tRecord.Zip ( uint64_t ( m_dFiles.Last ().m_dIndexes.GetLength () ) );
	for ( const IndexInfo_t & tInfo : m_dFiles.Last ().m_dIndexes )
	{
		tRecord.PutString ( tInfo.m_sName.cstr () );
		for ( int64_t iValue :
			{ tInfo.m_iMinTID, tInfo.m_iMaxTID, tInfo.m_iFlushedTID, tInfo.m_iMinTime, tInfo.m_iMaxTime } )
			tRecord.Zip ( uint64_t ( iValue ) );
	}
	tRecord.PutCrc ( 0 );
	(void)Append ( tRecord.m_dBytes ); // nothing depends on it
}

bool RtBinlog_c::BinlogCommit ( int64_t * pTID, const char * sIndexName, const RtSegment_t * pSegment,
	const vex::Vector_T<uint64_t> & dKilled, bool )
{
	if ( m_bDisabled || m_bReplaying )
		return true;
	BinlogRecord_c tRecord;
	tRecord.Zip ( pSegment ? uint64_t ( pSegment->m_iRowCount ) : 0 );
	if ( pSegment && pSegment->m_iRowCount )
	{
		tRecord.PutVector ( pSegment->m_dWordStream );
		tRecord.Zip ( uint64_t ( pSegment->m_dCheckpointList.GetLength () ) );
		for ( const RtWordCheckpoint_t & tCheckpoint : pSegment->m_dCheckpointList )
		{
			tRecord.Zip ( uint64_t ( tCheckpoint.m_iWordPos ) );
			tRecord.Zip ( tCheckpoint.m_uWordKey );
		}
		tRecord.PutVector ( pSegment->m_dDocStream );
		tRecord.PutVector ( pSegment->m_dHitStream );
		tRecord.PutVector ( pSegment->m_pRows->m_dRowData );
		tRecord.PutVector ( pSegment->m_pRows->m_dStringPool );
		tRecord.PutVector ( pSegment->m_pRows->m_dMvaPool );
		tRecord.PutVector ( pSegment->m_dCheckpointText );
	}
	tRecord.PutVector ( dKilled );
	return WriteRecord ( pTID, sIndexName, BLOP_COMMIT, tRecord );
}

bool RtBinlog_c::BinlogUpdateAttributes ( int64_t * pTID, const char * sIndexName, const CVexAttrUpdate & tUpd )
{
	if ( m_bDisabled || m_bReplaying )
		return true;
	BinlogRecord_c tRecord;
	tRecord.Zip ( uint64_t ( tUpd.m_dAttributes.GetLength () ) );
	for ( int64_t i = 0; i < tUpd.m_dAttributes.GetLength (); i++ )
	{
		tRecord.PutString ( tUpd.m_dAttributes[i].cstr () );
		tRecord.Zip ( uint32_t ( tUpd.m_dTypes[i] ) );
	}
	tRecord.PutVector ( tUpd.m_dPool );
	vex::Vector_T<uint64_t> dIds = tUpd.m_dDocids;
	for ( int64_t i = 0; i < dIds.GetLength (); i++ )
		if ( i < tUpd.m_dRows.GetLength () && tUpd.m_dRows[i] )
			dIds[i] = vexRowDocid ( tUpd.m_dRows[i] );
	tRecord.PutVector ( dIds );
	tRecord.PutVector ( tUpd.m_dRowOffset );
	return WriteRecord ( pTID, sIndexName, BLOP_UPDATE_ATTRS, tRecord );
}

bool RtBinlog_c::BinlogReconfigure ( int64_t * pTID, const char * sIndexName, const CVexReconfigureSetup & tSetup )
{
	if ( m_bDisabled )
		return true;
	if ( m_bReplaying )
	{
		++*pTID;
		return true;
	}
	BinlogRecord_c tRecord;
	{
		BinlogBlockWriter_c tBlocks ( tRecord );
		SaveIndexSettings ( tBlocks, tSetup.m_tSettings );
		SaveTokenizerSettings ( tBlocks, *tSetup.m_pTokenizer, 0 );
		SaveDictionarySettings ( tBlocks, *tSetup.m_pDict, false, 0 );
		SaveFieldFilterSettings ( tBlocks, tSetup.m_pFieldFilter.Ptr () );
	}
	return WriteRecord ( pTID, sIndexName, BLOP_RECONFIGURE, tRecord );
}

/// Percolate indexes tell by their last change whether there is something to save.
bool RtBinlog_c::WritePercolate (
	int64_t * pTID, const char * sIndexName, Blop_e eKind, const BinlogRecord_c & tPayload )
{
	if ( !m_bDisabled )
		return m_bReplaying || WriteRecord ( pTID, sIndexName, eKind, tPayload );
	++*pTID;
	return true;
}

bool RtBinlog_c::BinlogPqAdd ( int64_t * pTID, const char * sIndexName, const StoredQueryDesc_t & tStored )
{
	BinlogRecord_c tRecord;
	SaveStoredQuery ( tStored, tRecord );
	return WritePercolate ( pTID, sIndexName, BLOP_PQ_ADD, tRecord );
}

bool RtBinlog_c::BinlogPqDelete (
	int64_t * pTID, const char * sIndexName, const uint64_t * pQueries, int iCount, const char * sTags )
{
	BinlogRecord_c tRecord;
	tRecord.Zip ( uint64_t ( iCount ) );
	for ( const uint64_t * pQuery = pQueries; pQuery < pQueries + iCount; pQuery++ )
		tRecord.Zip ( *pQuery );
	tRecord.PutString ( sTags );
	return WritePercolate ( pTID, sIndexName, BLOP_PQ_DELETE, tRecord );
}

void RtBinlog_c::NotifyIndexFlush ( const char * sIndexName, int64_t iTID, bool bShutdown )
{
	if ( m_bDisabled || m_bReplaying )
		return;
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	auto fnNeeded = [] ( const File_t & tFile )
	{
		return std::any_of ( tFile.m_dIndexes.begin (), tFile.m_dIndexes.end (),
			[] ( const IndexInfo_t & tInfo ) { return tInfo.m_iFlushedTID < tInfo.m_iMaxTID; } );
	};
	for ( File_t & tFile : m_dFiles )
		for ( IndexInfo_t & tInfo : tFile.m_dIndexes )
			if ( tInfo.m_sName == sIndexName )
				tInfo.m_iFlushedTID = std::max ( tInfo.m_iFlushedTID, iTID );
	// From the oldest on: while one is kept, all later ones are. Otherwise old values would come back over newer ones.
	int64_t iDone = 0;
	while ( iDone < m_dFiles.GetLength () && !fnNeeded ( m_dFiles[iDone] ) )
		iDone++;
	const bool bCurrent = iDone == m_dFiles.GetLength ();
	if ( bCurrent && ( bShutdown || m_dFiles.Last ().m_dIndexes.IsEmpty () ) )
		iDone--;
	if ( iDone <= 0 )
		return;
	vex::Vector_T<File_t> dKept;
	vex::Vector_T<int> dGone;
	for ( int64_t i = 0; i < m_dFiles.GetLength (); i++ )
		if ( i < iDone )
			dGone.Add ( m_dFiles[i].m_iNumber );
		else
			dKept.Add ( m_dFiles[i] );
	CVexString sError;
	const bool bListed =
		dKept.IsEmpty () ? OpenNewLog ( dKept, m_dFiles.Last ().m_iNumber + 1, sError ) : SaveMeta ( dKept, sError );
	if ( !bListed )
	{
		vexWarning ( "binlog: %s", sError.scstr () );
		return;
	}
	if ( !dKept.IsEmpty () )
		m_dFiles.SwapData ( dKept );
	for ( int iNumber : dGone )
		if ( ::unlink ( FileName ( iNumber ).scstr () ) )
			vexWarning ( "binlog: failed to unlink %s: %s (remove it manually)", FileName ( iNumber ).scstr (),
				strerrorm ( errno ) );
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

void vexRTInit ( const CVexConfigSection &, bool bTestMode, const CVexConfigSection * pCommon )
{
	RTChangesAllowed () = false;
	if ( bTestMode )
		vexRTSetTestMode ();
	g_pBinlog = new RtBinlog_c;
	if ( pCommon )
		vexSetProgressiveMerge ( pCommon->GetInt ( "progressive_merge", 1 ) != 0 );
}

void vexRTConfigure ( const CVexConfigSection & hServer, bool bTestMode )
{
	static_cast<RtBinlog_c *> ( g_pBinlog )->Configure ( hServer, bTestMode );
	vexSetRtFlushPeriod ( hServer.GetInt ( "rt_flush_period", int ( GetRtFlushPeriod () ) ) );
}

void vexReplayBinlog ( const std::function<CVexIndex *( const CVexString & )> & fnFindIndex )
{
	static_cast<RtBinlog_c *> ( g_pBinlog )->Replay ( fnFindIndex );
	RTChangesAllowed () = true;
}

void vexFlushBinlog ()
{
	if ( g_pBinlog )
		static_cast<RtBinlog_c *> ( g_pBinlog )->DoAutoFlush ();
}

void vexRTDone ()
{
	delete std::exchange ( g_pBinlog, nullptr );
}
