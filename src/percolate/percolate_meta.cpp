// The file of a percolate index: "QTVX", two versions, schema and settings in the blocks that all indexes share, the
// number of queries, the queries, and the last change that they include.

#include "base/file.h"
#include "base/file_switch.h"
#include "base/log.h"
#include "base/reader.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "index/binlog.h"
#include "percolate/percolate_index.h"
#include "plainindex/index_texts.h"
#include "plainindex/settings_blocks.h"
#include "rt/reconfigure.h"
#include "rt/rt_module.h"
#include "rt/snapshot.h"

static constexpr uint32_t META_MAGIC = 0x58565451; ///< "QTVX"
// LoadMeta takes versions 1 to this one, while WriteMeta writes this one alone, so a change of the
// layout needs a new number and a branch that still reads the old files.
static constexpr uint32_t META_VERSION = 7;

// A missing file is no error: nothing is loaded then and m_iSavedTID stays 0.
bool PercolateIndex_c::LoadFiles ( bool bStripPath )
{
	m_tmSaved = vexMicroTimer ();
	m_dLoaded.Reset ();
	m_iSavedTID = 0;
	const CVexString sMeta = Path ( "meta" );
	m_bMetaExists = !IsMissing ( sMeta );
	CVexAutoreader tReader;
	return !m_bMetaExists || ( tReader.Open ( sMeta, m_sLastError ) && LoadMeta ( tReader, bStripPath ) );
}

// Reads in the order in which WriteMeta writes. The queries gather in m_dLoaded, and a failure may
// leave some of them there.
bool PercolateIndex_c::LoadMeta ( CVexReader & tReader, bool bStripPath )
{
	const char * sPath = tReader.GetFilename ().scstr ();
	if ( tReader.GetDword () != META_MAGIC )
		return vexFail ( m_sLastError, "invalid meta file %s", sPath );
	const uint32_t uVersion = tReader.GetDword ();
	if ( !uVersion || uVersion > META_VERSION )
		return vexFail ( m_sLastError, "%s is v.%d, binary is v.%d", sPath, int ( uVersion ), int ( META_VERSION ) );
	if ( !LoadTexts ( tReader, bStripPath ) ||
		 ( uVersion >= 6 && !LoadFieldFilter ( tReader, *this, true, m_sLastWarning, m_sLastError ) ) )
		return false;
	// each query takes at least the length of its text
	const uint32_t uQueries = tReader.GetDword ();
	// A damaged count is caught before the loop: with 400 bytes left at most 100 queries can
	// follow, so a count of 1000 fails at once.
	bool bWhole = uQueries <= uint64_t ( tReader.GetBytesLeft () ) / sizeof ( uint32_t );
	for ( uint32_t i = 0; i < uQueries && bWhole; i++ )
	{
		StoredQueryDesc_t tDesc;
		bWhole = uVersion == META_VERSION ? LoadStoredQuery ( tReader, tDesc )
										  : LoadStoredQueryV6 ( uVersion, tReader, tDesc );
		m_dLoaded.Add ( std::move ( tDesc ) );
	}
	// Older layouts are not read for a TID, and m_iTID keeps the value it had.
	if ( uVersion == META_VERSION )
		m_iTID = tReader.GetOffset ();
	if ( !bWhole || tReader.IsEof () || tReader.IsError () )
		return vexFail ( m_sLastError, "%s: unexpected end of file", sPath );
	// ForceRamFlush has nothing to write until m_iTID grows past this.
	m_iSavedTID = m_iTID;
	return true;
}

// Writes beside the present file, which stays whole until SwitchMeta replaces it. The caller must
// hold m_tListLock, so that the count, the queries and m_iTID belong to one moment.
bool PercolateIndex_c::WriteMeta ( VecTraits_T<const StoredQueryKey_t> dQueries, CVexString & sError ) const
{
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( Path ( "meta.new" ), sError ) )
		return false;
	tWriter.PutDword ( META_MAGIC );
	tWriter.PutDword ( META_VERSION );
	SaveTexts ( tWriter, GetSetup () );
	SaveFieldFilterSettings ( tWriter, m_pFieldFilter.Ptr () );
	tWriter.PutDword ( uint32_t ( dQueries.GetLength () ) );
	for ( const StoredQueryKey_t & tKey : dQueries )
		SaveStoredQuery ( tKey.m_pQuery->m_tDesc, tWriter );
	tWriter.PutOffset ( m_iTID );
	return tWriter.CloseFile ();
}

// Takes iTID from the caller because m_iTID may have grown since the list lock was released. If
// the move fails, m_iSavedTID stays as it was, and a later flush writes again.
bool PercolateIndex_c::SwitchMeta ( int64_t iTID, CVexString & sError )
{
	FileSwitch_c tSwitch ( m_sFilename );
	tSwitch.Move ( Path ( "meta.new" ), Path ( "meta" ) );
	if ( !tSwitch.Commit ( sError ) )
		return false;
	m_bMetaExists = true;
	m_iSavedTID = iTID;
	m_tmSaved = vexMicroTimer ();
	// the log may drop what the file has from now on
	if ( g_pBinlog )
		g_pBinlog->NotifyIndexFlush ( GetName (), iTID );
	return true;
}

bool PercolateIndex_c::SaveMeta ( CVexString & sError )
{
	if ( !IsLoaded () || m_bDropped )
		return true;
	// Set before the attempt too, so that after a failure CheckRamFlush waits a whole period
	// before it tries again.
	m_tmSaved = vexMicroTimer ();
	int64_t iTID;
	{
		ReadLock_t tLock ( m_tListLock );
		iTID = m_iTID;
		if ( !WriteMeta ( m_tQueries.GetAll (), sError ) )
			return false;
	}
	return SwitchMeta ( iTID, sError );
}

void PercolateIndex_c::CheckRamFlush ()
{
	// Does not wait: if a save is under way, this check is needless.
	if ( !m_tSaveLock.TimedLock ( 0 ) )
		return;
	const bool bDue = ( vexMicroTimer () - m_tmSaved ) / 1000000 >= GetRtFlushPeriod ();
	// ForceRamFlush takes this lock itself, so it must be free by then.
	m_tSaveLock.Unlock ();
	CVexString sError;
	if ( bDue && !ForceRamFlush ( true, sError ) )
		vexWarning ( "percolate: index %s: %s", GetName (), sError.scstr () );
}

bool PercolateIndex_c::ForceRamFlush ( bool bPeriodic, CVexString & sError )
{
	CVexScopedLock<CVexMutex> tSave ( m_tSaveLock );
	const int64_t iOldTID = m_iSavedTID;
	const int64_t tmOld = m_tmSaved;
	const int64_t tmStart = vexMicroTimer ();
	{
		// The block releases the lock before SaveMeta takes it again.
		ReadLock_t tLock ( m_tListLock );
		if ( !IsLoaded () || m_iTID <= m_iSavedTID )
			return true;
	}
	if ( !SaveMeta ( sError ) )
		return false;
	const int64_t tmTook = vexMicroTimer () - tmStart;
	// A save of 2345678 microseconds is printed as 2.345 sec: 2 whole seconds, then 2345 % 1000 =
	// 345.
	vexInfo (
		"percolate: index %s: saved ok (mode=%s, last TID=%li, current TID=%li, time delta=%d sec, took=%d.%03d sec)",
		GetName (), bPeriodic ? "periodic" : "forced", long ( iOldTID ), long ( m_iSavedTID ),
		int ( ( tmStart - tmOld ) / 1000000 ), int ( tmTook / 1000000 ), int ( tmTook / 1000 % 1000 ) );
	return true;
}
