// Changes what all parts of a live index have in common: its attributes, and the settings of its texts. Memory is saved
// as a disk chunk first, so that only files are left to change, and they change as one.

#include "base/file_switch.h"
#include "base/log.h"
#include "index/binlog.h"
#include "rt/chunk_copy.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"
#include "rt/update_notes.h"

std::unique_ptr<ChunkCopy_t> RtIndex_t::CopyChunk ( const CVexIndex & tChunk, const UpdateNotes_c & tNotes,
	const vex::Vector_T<uint64_t> * pKills, CVexString & sError ) const
{
	auto pCopy = std::make_unique<ChunkCopy_t> ( vexFormat ( "%s.copy", tChunk.GetFilename () ) );
	{
		CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
		if ( !tChunk.SaveAttributes ( sError ) ||
			 !ChunkFiles_c ( tChunk.GetFilename () ).Link ( pCopy->m_tFiles, sError ) )
			return nullptr;
		pCopy->m_iFirstNote = tNotes.GetLength ();
	}
	if ( pKills && !pCopy->m_tFiles.WriteKills ( *pKills, sError ) )
		return nullptr;
	pCopy->m_pChunk = LoadDiskChunk ( pCopy->m_tFiles.GetBase (), sError );
	return pCopy->m_pChunk ? std::move ( pCopy ) : nullptr;
}

bool RtIndex_t::AddRemoveAttribute (
	bool bAddAttr, const CVexString & sAttrName, EVexAttr eAttrType, CVexString & sError )
{
	const OptimizeStop_c tStop ( m_iOptimizeStops, m_tMaintenanceLock );
	if ( !CanSave ( sError ) )
		return false;
	CVexSchema tSchema = m_tSchema;
	if ( !vexAddRemoveAttr ( tSchema, bAddAttr, sAttrName, eAttrType, sError ) )
		return false;

	UpdateNotes_c tNotes ( m_pChunkNotes, m_tUpdateLock );
	vex::Vector_T<std::unique_ptr<ChunkCopy_t>> dCopies;
	const auto fnAlterNew = [&]
	{
		const ChunkList_t dChunks = GetChunks ();
		if ( !dChunks.IsEmpty () && !m_tSchema.GetAttrsCount () )
			return vexFail ( sError, "index must already have attributes" );
		while ( dCopies.GetLength () < dChunks.GetLength () )
		{
			dCopies.Add ( CopyChunk ( *dChunks[dCopies.GetLength ()], tNotes, nullptr, sError ) );
			if ( !dCopies.Last () ||
				 !dCopies.Last ()->m_pChunk->AddRemoveAttribute ( bAddAttr, sAttrName, eAttrType, sError ) )
				return false;
		}
		return true;
	};
	// While transactions and searches go on: first what takes long, then memory, until no new chunk has come. Little is
	// left for the end, when all have to wait.
	if ( !fnAlterNew () )
		return false;
	{
		CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
		if ( !SaveDiskChunk ( sError ) )
			return false;
	}
	while ( dCopies.GetLength () < GetChunks ().GetLength () )
		if ( !fnAlterNew () )
			return false;

	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	WriteLock_t tQuery ( m_tQueryLock );
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	if ( !SaveRest ( sError ) || !fnAlterNew () )
		return false;
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	ChunkList_t dChunks;
	FileSwitch_c tSwitch ( m_sFilename );
	for ( int64_t i = 0; i < dCopies.GetLength (); i++ )
	{
		const ChunkCopy_t & tCopy = *dCopies[i];
		if ( !tNotes.Repeat ( tCopy.m_iFirstNote, *tCopy.m_pChunk, sError ) )
			return false;
		const ChunkFiles_c tPlace ( m_dDiskChunkList[i]->GetFilename () );
		tCopy.m_tFiles.Move ( tPlace, tSwitch );
		tCopy.m_pChunk->SetBase ( tPlace.GetBase ().cstr () );
		dChunks.Add ( tCopy.m_pChunk );
	}
	std::swap ( m_tSchema, tSchema ); // as the new ".meta" has it
	if ( !SwitchMeta ( tSwitch, sError ) )
	{
		std::swap ( m_tSchema, tSchema );
		return false;
	}
	const ListChange_c tChange ( *this );
	m_dDiskChunkList.SwapData ( dChunks );
	m_iSettingsVersion++;
	m_iSchemaVersion++;
	QcacheDeleteIndex ( m_iIndexId );
	return true;
}

/// The state with nothing in memory, under the commit lock.
bool RtIndex_t::SwitchMeta ( FileSwitch_c & tSwitch, CVexString & sError )
{
	const RtSavedState_t tState = TakeState ();
	tSwitch.Move ( Path ( "kill.new" ), Path ( "kill" ) );
	tSwitch.Delete ( Path ( "ram" ) );
	if ( !WriteKillList ( tState, sError ) || !CommitFiles ( tSwitch, tState, m_dDiskChunkList, sError ) )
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
	if ( m_bNew && m_iTID == m_iSavedTxn && !m_bDropped )
	{
		FileSwitch_c tSwitch ( m_sFilename );
		if ( !CommitFiles ( tSwitch, TakeState (), m_dDiskChunkList, sError ) )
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
	const OptimizeStop_c tStop ( m_iOptimizeStops, m_tMaintenanceLock );
	if ( !CanSave ( sError ) )
		return false;
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	if ( !SaveDiskChunk ( sError ) )
		return false;
	WriteLock_t tQuery ( m_tQueryLock );
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	if ( !SaveRest ( sError ) )
		return false;
	const bool bKeywords = tSetup.m_pDict->GetSettings ().m_bKeywordsDict;
	if ( bKeywords != m_bKeywords && !m_dDiskChunkList.IsEmpty () )
		return vexFail ( sError, "index '%s' is no longer empty", GetName () );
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
