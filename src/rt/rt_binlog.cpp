#include "rt/rt_binlog.h"

#include "base/log.h"
#include "base/utf8_text.h"
#include "index/index.h"
#include "rt/binlog_bytes.h"

#include <algorithm>

static constexpr int64_t FLUSH_PERIOD = 1000000;

void RtBinlog_c::Configure ( const CVexConfigSection & hServer, bool bTestMode )
{
	const int iFlushMode = hServer.GetInt ( "binlog_flush", 2 );
	if ( iFlushMode < 0 || iFlushMode > 2 )
		vexDie ( "unknown binlog flush mode %d (must be 0, 1, or 2)\n", iFlushMode );
	m_tWriter.m_bSyncAll = iFlushMode == 1;
	const CVexString sFolder = hServer.GetStr ( "binlog_path", bTestMode ? "" : "/var/data" );
	m_bDisabled = sFolder.IsEmpty ();
	m_iMaxFileSize = hServer.GetSize64 ( "binlog_max_log_size", m_iMaxFileSize );
	if ( !m_bDisabled )
		m_tFiles.Open ( sFolder );
}

RtBinlog_c::~RtBinlog_c ()
{
	ListDrops ();
	if ( m_tWriter.HasFile () )
		WriteSummary ();
}

void RtBinlog_c::Replay ( const FindIndex_fn & fnFindIndex, uint32_t uFlags, const std::function<void ()> & fnProgress )
{
	if ( !m_bDisabled )
	{
		m_iLastTime = m_tRecovery.Start ( fnFindIndex, uFlags, fnProgress );
		int iNumber = 1;
		if ( const BinlogList_t & dFiles = m_tFiles.GetList (); !dFiles.IsEmpty () )
		{
			// one without changes gives its number to the next one
			const BinlogFileDesc_t & tLast = dFiles.Last ();
			iNumber = tLast.m_iNumber + ( tLast.m_dIndexes.IsEmpty () && !tLast.m_bDamaged ? 0 : 1 );
		}
		CVexString sError;
		if ( !OpenNewLog ( m_tFiles.GetNeeded (), iNumber, sError ) )
			vexDie ( "%s", sError.scstr () );
		m_tFiles.RemoveLeftovers ();
	}
	m_tRecovery.End ();
}

bool RtBinlog_c::OpenNewLog ( const BinlogList_t & dFiles, int iNumber, CVexString & sError )
{
	// later syncs reach only the new file; the old one may go
	const bool bStays = !dFiles.IsEmpty () && dFiles.Last ().m_iNumber == m_tFiles.GetList ().Last ().m_iNumber;
	if ( bStays && !m_tWriter.Sync ( sError ) )
		return false;
	const int iFile = m_tFiles.Begin ( dFiles, iNumber, sError );
	if ( iFile < 0 )
		return false;
	m_tWriter.SetFile ( iFile );
	return true;
}

bool RtBinlog_c::WriteRecord ( int64_t * pTID, const char * sIndexName, Blop_e eKind, const BinlogRecord_c & tPayload )
{
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	// the clock may be set back, but a log that goes back in time is damaged
	const int64_t iTime = std::max ( vexMicroTimer (), m_iLastTime );
	BinlogFileDesc_t & tFile = m_tFiles.GetList ().Last ();
	int64_t iIndex = tFile.FindIndex ( sIndexName );
	const bool bNew = iIndex < 0;
	if ( bNew )
		iIndex = tFile.m_dIndexes.GetLength ();
	// So is one whose changes count from 0 again. That does an index of the same name that took the place of another.
	const int64_t iTID =
		std::max ( *pTID, bNew ? m_tFiles.GetMaxTID ( sIndexName ) : tFile.m_dIndexes[iIndex].m_iMaxTID ) + 1;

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
	tRecord.PutBytes ( tPayload.m_dBytes.Begin (), tPayload.m_dBytes.GetLength () );
	tRecord.PutCrc ( iStart );
	if ( tPayload.m_bTooLong || tRecord.m_bTooLong )
	{
		vexWarning ( "binlog: a change of index '%s' is too long for the log", sIndexName );
		return false;
	}
	if ( !m_tWriter.Append ( tRecord.m_dBytes ) )
		return false;

	if ( bNew )
		tFile.m_dIndexes.Add ().m_sName = sIndexName;
	tFile.m_dIndexes[iIndex].Widen ( iTID, iTime );
	m_iLastTime = iTime;
	*pTID = iTID;

	const int64_t iSize = m_tWriter.GetSize ();
	if ( m_iMaxFileSize > 0 && iSize > m_iMaxFileSize )
	{
		CVexString sError;
		WriteSummary ();
		if ( !OpenNewLog ( m_tFiles.GetList (), tFile.m_iNumber + 1, sError ) )
		{
			vexWarning ( "binlog: %s", sError.scstr () );
			m_tWriter.CutBack ( iSize ); // more records follow, and the summary must be the last
		}
	}
	return true;
}

void RtBinlog_c::WriteSummary ()
{
	const BinlogFileDesc_t & tFile = m_tFiles.GetList ().Last ();
	BinlogRecord_c tRecord;
	tRecord.PutDword ( BINLOG_MARKER );
	tRecord.ZipOffset ( BLOP_ADD_CACHE );
	tRecord.ZipOffset ( uint64_t ( tFile.m_dIndexes.GetLength () ) );
	for ( const BinlogIndexInfo_t & tInfo : tFile.m_dIndexes )
	{
		tRecord.PutString ( tInfo.m_sName.cstr () );
		for ( int64_t iValue :
			{ tInfo.m_iMinTID, tInfo.m_iMaxTID, tInfo.m_iFlushedTID, tInfo.m_iMinTime, tInfo.m_iMaxTime } )
			tRecord.ZipOffset ( uint64_t ( iValue ) );
	}
	tRecord.PutCrc ( 0 );
	(void)m_tWriter.Append ( tRecord.m_dBytes ); // nothing depends on it
}

bool RtBinlog_c::BinlogCommit ( int64_t * pTID, const char * sIndexName, const RtSegment_t * pSegment,
	const vex::Vector_T<uint64_t> & dKilled, bool )
{
	return m_bDisabled || m_tRecovery.IsRunning () ||
		   WriteRecord ( pTID, sIndexName, BLOP_COMMIT, MakeCommitRecord ( pSegment, dKilled ) );
}

bool RtBinlog_c::BinlogUpdateAttributes ( int64_t * pTID, const char * sIndexName, const CVexAttrUpdate & tUpd )
{
	return m_bDisabled || m_tRecovery.IsRunning () ||
		   WriteRecord ( pTID, sIndexName, BLOP_UPDATE_ATTRS, MakeUpdateRecord ( tUpd ) );
}

bool RtBinlog_c::BinlogReconfigure ( int64_t * pTID, const char * sIndexName, const CVexReconfigureSetup & tSetup )
{
	if ( m_bDisabled )
		return true;
	if ( !m_tRecovery.IsRunning () )
		return WriteRecord ( pTID, sIndexName, BLOP_RECONFIGURE, MakeReconfigureRecord ( tSetup ) );
	++*pTID;
	return true;
}

bool RtBinlog_c::BinlogPqAdd ( int64_t * pTID, const char * sIndexName, const StoredQueryDesc_t & tStored )
{
	return WritePercolate ( pTID, sIndexName, BLOP_PQ_ADD, MakePqAddRecord ( tStored ) );
}

bool RtBinlog_c::BinlogPqDelete (
	int64_t * pTID, const char * sIndexName, const uint64_t * pQueries, int iCount, const char * sTags )
{
	return WritePercolate ( pTID, sIndexName, BLOP_PQ_DELETE, MakePqDeleteRecord ( { pQueries, iCount }, sTags ) );
}

/// Percolate indexes tell by their last change whether there is something to save.
bool RtBinlog_c::WritePercolate (
	int64_t * pTID, const char * sIndexName, Blop_e eKind, const BinlogRecord_c & tPayload )
{
	if ( !m_bDisabled )
		return m_tRecovery.IsRunning () || WriteRecord ( pTID, sIndexName, eKind, tPayload );
	++*pTID;
	return true;
}

void RtBinlog_c::NotifyIndexFlush ( const char * sIndexName, int64_t iTID )
{
	if ( m_bDisabled )
		return;
	if ( m_tRecovery.IsRunning () )
	{
		vexInfo ( "index '%s': ramchunk saved. TID=%li", sIndexName, long ( iTID ) );
		m_tFiles.SetSaved ( sIndexName, iTID );
		return;
	}
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	if ( m_tFiles.SetSaved ( sIndexName, iTID ) )
		RemoveSavedFiles ( false );
}

bool RtBinlog_c::ForgetChanges ( const char * sIndexName, int64_t iTID )
{
	if ( m_bDisabled )
		return true;
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	const int64_t iForgotten = m_tFiles.GetForgottenTID ( sIndexName );
	if ( !m_tFiles.Forget ( sIndexName, iTID ) || m_tRecovery.IsRunning () || RemoveSavedFiles ( true ) )
		return true;
	if ( iTID == INT64_MAX ) // no file has these values
		m_tFiles.Remember ( sIndexName, iForgotten );
	return false;
}

/// What becomes of the changes that the log has of its name, once it was replayed:
///
///   the object             others of the name                  the changes
///   was open               any                                 are forgotten up to its last one
///   could not be opened    one is open                         stay until that one saves them
///     but had the files    none, or closed without a save      are forgotten
///     and had no files     one was closed without a save       stay for the next one
///     and had no files     none since the server started       are forgotten
void RtBinlog_c::DropIndex ( const CVexIndex & tIndex, bool bHadFiles )
{
	if ( m_bDisabled )
		return;
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	const CVexString sName = tIndex.GetName ();
	CVexString sReason;
	const bool bLoaded = tIndex.CheckLoaded ( sReason );
	const bool bOthers = !m_tRecovery.IsMissing ( sName ) || ( !bHadFiles && m_dClosedUnsaved.Contains ( sName ) );
	if ( !bLoaded && bOthers && m_tFiles.HasUnsaved ( sName ) )
		return;
	if ( m_tFiles.Forget ( sName, bLoaded ? tIndex.m_iTID : INT64_MAX ) && !m_tRecovery.IsRunning () &&
		 !RemoveSavedFiles ( true ) && ( bHadFiles || !bOthers ) ) // else the name is another one's
		m_dUnlistedDrops.Add ( sName );
}

void RtBinlog_c::KeepChanges ( const char * sIndexName )
{
	if ( m_bDisabled || m_tRecovery.IsRunning () )
		return;
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	m_tRecovery.SetMissing ( sIndexName );
	if ( !m_dClosedUnsaved.Contains ( sIndexName ) )
		m_dClosedUnsaved.Add ( sIndexName );
}

bool RtBinlog_c::CatchUp ( CVexIndex & tIndex, CVexString & sError )
{
	if ( m_bDisabled )
		return true;
	if ( m_tRecovery.IsRunning () )
	{
		m_tRecovery.Expect ( tIndex );
		return true;
	}
	CVexScopedLock<CVexMutex> tLock ( m_tLock );
	ListDrops ();
	if ( m_dUnlistedDrops.Contains ( tIndex.GetName () ) )
	{
		m_tRecovery.SetMissing ( tIndex.GetName () ); // this object stays unloaded, even when there is room
		return vexFail ( sError, "index '%s': the log can't be written, and still has the changes of a dropped index",
			tIndex.GetName () );
	}
	if ( !m_tRecovery.IsMissing ( tIndex.GetName () ) )
		return true;
	if ( !m_tRecovery.CatchUp ( tIndex, sError ) )
		return false;
	m_dClosedUnsaved.RemoveValue ( tIndex.GetName () );
	RemoveSavedFiles ( false );
	return true;
}

bool RtBinlog_c::RemoveSavedFiles ( bool bSaveMeta )
{
	const BinlogList_t & dFiles = m_tFiles.GetList ();
	const BinlogFileDesc_t & tLast = dFiles.Last ();
	const bool bNewLog = !tLast.IsNeeded () && !tLast.m_dIndexes.IsEmpty ();
	BinlogList_t dKept = m_tFiles.GetNeeded ();
	if ( !tLast.IsNeeded () && !bNewLog )
		dKept.Add ( tLast );
	CVexString sError;
	if ( ( dKept.GetLength () == dFiles.GetLength () && !bSaveMeta ) ||
		 ( bNewLog ? OpenNewLog ( dKept, tLast.m_iNumber + 1, sError ) : m_tFiles.Replace ( dKept, sError ) ) )
		return true;
	vexWarning ( "binlog: %s", sError.scstr () );
	return false;
}

void RtBinlog_c::ListDrops ()
{
	if ( !m_dUnlistedDrops.IsEmpty () && RemoveSavedFiles ( true ) )
		m_dUnlistedDrops.Reset ();
}

void RtBinlog_c::DoAutoFlush ()
{
	if ( m_bDisabled || m_tRecovery.IsRunning () || m_tWriter.m_bSyncAll || vexMicroTimer () < m_tmNextFlush )
		return;
	m_tmNextFlush = vexMicroTimer () + FLUSH_PERIOD;
	m_tWriter.SyncBehind ( m_tLock );
}
