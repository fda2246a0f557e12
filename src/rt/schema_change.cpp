// Changes what all parts of a live index have in common: its attributes, and the settings of its texts. Memory is saved
// as a disk chunk first, so that only files are left to change, and they change as one.

#include "base/file_switch.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "index/binlog.h"
#include "rt/chunk_files.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"
#include "rt/saved_state.h"

/// Opens the chunks anew. Their files were proved sound before they were put in place.
void RtIndex_t::ReloadChunks ()
{
	const ListChange_c tChange ( *this );
	for ( ChunkPtr_t & pChunk : m_dDiskChunkList )
	{
		const CVexString sPath = pChunk->GetFilename ();
		CVexString sError;
		pChunk.reset ();
		pChunk = LoadDiskChunk ( sPath, sError );
		if ( !pChunk )
			vexDie ( "%s", sError.scstr () );
	}
}

bool RtIndex_t::AddRemoveAttribute (
	bool bAddAttr, const CVexString & sAttrName, EVexAttr eAttrType, CVexString & sError )
{
	if ( !m_bLoaded )
		return vexFail ( sError, "index '%s' is not loaded", GetName () );
	OptimizeStops_t tStop ( m_bOptimizeCancel, m_tMaintenanceLock );
	CVexSchema tSchema = m_tSchema;
	if ( !vexAddRemoveAttr ( tSchema, bAddAttr, sAttrName, eAttrType, sError ) )
		return false;
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	std::optional<CVexScopedLock<CVexMutex>> tCommit;
	if ( !SaveAllMemory ( tCommit, sError ) )
		return false;
	if ( !m_dDiskChunkList.IsEmpty () && !m_tSchema.GetAttrsCount () )
		return vexFail ( sError, "index must already have attributes" );

	UpdateNotes_t tNotes ( m_pUpdatesOfChunks, m_tUpdateLock );
	{
		CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
		if ( !SaveChunkAttrs ( sError ) )
			return false;
	}
	vex::Vector_T<std::shared_ptr<NewChunkFiles_c>> dSets;
	for ( const ChunkPtr_t & pChunk : m_dDiskChunkList )
	{
		dSets.Add ( std::make_shared<NewChunkFiles_c> ( vexFormat ( "%s.alter", pChunk->GetFilename () ) ) );
		if ( !ChunkFiles_c ( pChunk->GetFilename () ).Link ( *dSets.Last (), sError ) )
			return false;
		const ChunkPtr_t pCopy = LoadDiskChunk ( dSets.Last ()->GetBase (), sError );
		if ( !pCopy || !pCopy->AddRemoveAttribute ( bAddAttr, sAttrName, eAttrType, sError ) )
			return false;
	}

	WriteLock_t tQuery ( m_tQueryLock );
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	for ( int64_t i = 0; i < dSets.GetLength () && !tNotes.m_dUpdates.IsEmpty (); i++ )
	{
		const ChunkPtr_t pCopy = LoadDiskChunk ( dSets[i]->GetBase (), sError );
		if ( !pCopy || !RepeatUpdates ( tNotes.m_dUpdates, *pCopy, sError ) )
			return false;
	}
	std::swap ( m_tSchema, tSchema ); // as the new ".meta" has it
	FileSwitch_c tSwitch ( m_sFilename );
	for ( int64_t i = 0; i < dSets.GetLength (); i++ )
		dSets[i]->Move ( ChunkFiles_c ( m_dDiskChunkList[i]->GetFilename () ), tSwitch );
	if ( !SwitchMeta ( tSwitch, sError ) )
	{
		std::swap ( m_tSchema, tSchema );
		return false;
	}
	ReloadChunks ();
	m_iSettingsVersion++;
	QcacheDeleteIndex ( m_iIndexId );
	return true;
}

/// The state with nothing in memory, under the commit lock.
bool RtIndex_t::SwitchMeta ( FileSwitch_c & tSwitch, CVexString & sError )
{
	const RtSavedState_t tState = TakeState ();
	tSwitch.Move ( Path ( "kill.new" ), Path ( "kill" ) );
	tSwitch.Delete ( Path ( "ram" ) );
	tSwitch.Move ( Path ( "meta.new" ), Path ( "meta" ) );
	if ( !WriteKillList ( tState, sError ) || !WriteMeta ( tState, m_dDiskChunkList, sError ) ||
		 !tSwitch.Commit ( sError ) )
		return false;
	m_dSavedKills = tState.m_dChunkKills;
	Saved ( tState, false );
	return true;
}

/// The log does not tell how its documents were made: without the file, an index whose section has changed when the
/// server starts again would take them for its own.
bool RtIndex_t::WriteFirstMeta ( CVexString & sError )
{
	if ( !m_bNew || !g_pBinlog || !g_pBinlog->IsActive () )
		return true;
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	if ( m_bNew && m_iTID == m_iSavedTxn )
	{
		FileSwitch_c tSwitch ( m_sFilename );
		tSwitch.Move ( Path ( "meta.new" ), Path ( "meta" ) );
		if ( !WriteMeta ( TakeState (), m_dDiskChunkList, sError ) || !tSwitch.Commit ( sError ) )
			return false;
	}
	m_bNew = false;
	return true;
}

bool RtIndex_t::IsSameSettings (
	const CVexReconfigureSettings & tSettings, CVexReconfigureSetup & tSetup, CVexString & sError ) const
{
	// chunks of two kinds could not be merged, so only an empty index takes over another kind of dictionary
	CVexReconfigureSettings tNew = tSettings;
	const VexChunkGuard_t tGuard = GetReaderChunks ();
	if ( !tGuard.m_dRamSegs.IsEmpty () || !tGuard.m_dDiskChunks.IsEmpty () )
		tNew.m_tDict.m_bKeywordsDict = m_bKeywords;
	if ( !tNew.m_tDict.m_bKeywordsDict && ( tNew.m_tIndex.m_iMinPrefixLen || tNew.m_tIndex.m_iMinInfixLen ) )
	{
		vexFail ( sError, "'%s' has documents with dict=crc, which supports no prefixes and infixes", GetName () );
		return true;
	}
	return CreateReconfigure ( *this, tNew, tSetup, sError, tNew.m_tDict.m_bKeywordsDict == m_bKeywords );
}

bool RtIndex_t::Reconfigure ( const CVexReconfigureSetup & tSetup, CVexString & sError )
{
	if ( !m_bLoaded )
		return vexFail ( sError, "index '%s' is not loaded", GetName () );
	OptimizeStops_t tStop ( m_bOptimizeCancel, m_tMaintenanceLock );
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	std::optional<CVexScopedLock<CVexMutex>> tCommit;
	if ( !SaveAllMemory ( tCommit, sError ) )
		return false;
	const bool bKeywords = tSetup.m_pDict->GetSettings ().m_bKeywordsDict;
	if ( bKeywords != m_bKeywords && !m_dDiskChunkList.IsEmpty () )
		return vexFail ( sError, "index '%s' is no longer empty", GetName () );
	WriteLock_t tQuery ( m_tQueryLock );
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	// the log forgets the updates that came before the new ".meta"
	if ( !SaveChunkAttrs ( sError ) )
		return false;
	CVexReconfigureSetup tOld;
	tOld.m_tSettings = m_tSettings;
	tOld.m_pTokenizer = m_pTokenizer;
	tOld.m_pDict = m_pDict;
	tOld.m_pFieldFilter = m_pFieldFilter;
	auto fnApply = [this] ( const CVexReconfigureSetup & tNew )
	{
		Setup ( tNew.m_tSettings );
		m_pTokenizer = tNew.m_pTokenizer;
		m_pDict = tNew.m_pDict;
		m_bKeywords = m_pDict->GetSettings ().m_bKeywordsDict;
		m_pFieldFilter = tNew.m_pFieldFilter;
		PostSetup ();
	};
	if ( g_pBinlog && !g_pBinlog->BinlogReconfigure ( &m_iTID, GetName (), tSetup ) )
		return vexFail ( sError, "index '%s': the write-ahead log can't be written", GetName () );
	fnApply ( tSetup );
	FileSwitch_c tSwitch ( m_sFilename );
	if ( SwitchMeta ( tSwitch, sError ) )
		return true;
	if ( g_pBinlog && g_pBinlog->IsActive () )
	{
		// the log has them until the next save
		vexWarning ( "rt: index %s: saving new settings failed: %s", GetName (), sError.scstr () );
		return true;
	}
	fnApply ( tOld );
	return false;
}
