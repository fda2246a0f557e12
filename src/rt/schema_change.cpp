// Changes what all parts of a live index have in common: its attributes, and the settings of its texts. Memory is saved
// as a disk chunk first, so that only files are left to change, and they change as one.

#include "base/file_switch.h"
#include "base/log.h"
#include "index/binlog.h"
#include "rt/chunk_copy.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"
#include "rt/update_notes.h"

#include <algorithm>
#include <optional>

std::unique_ptr<ChunkCopy_t> RtIndex_t::CopyChunk (
	const CVexIndex & tChunk, const vex::Vector_T<uint64_t> * pKills, CVexString & sError ) const
{
	auto pCopy = std::make_unique<ChunkCopy_t> ( vexFormat ( "%s.copy", tChunk.GetFilename () ) );
	if ( !SaveAttrs ( tChunk, sError ) || !ChunkFiles_c ( tChunk.GetFilename () ).Link ( pCopy->m_tFiles, sError ) ||
		 ( pKills && !pCopy->m_tFiles.WriteKills ( *pKills, sError ) ) || !pCopy->m_tFiles.Sync ( sError ) )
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
	CVexReconfigureSetup tSetup = GetSetup ();
	if ( !vexAddRemoveAttr ( tSetup.m_tSchema, bAddAttr, sAttrName, eAttrType, sError ) )
		return false;

	UpdateNotes_c tNotes ( m_pChunkNotes, m_tUpdateLock );
	vex::Vector_T<std::unique_ptr<ChunkCopy_t>> dCopies;
	const auto fnUpdateCopies = [&]
	{
		ChunkList_t dChunks;
		for ( const std::unique_ptr<ChunkCopy_t> & pCopy : dCopies )
			dChunks.Add ( pCopy->m_pChunk );
		return tNotes.RepeatMost ( dChunks, sError );
	};
	const auto fnAlterNew = [&] ( bool bOthersSave ) VEX_UNPROVEN // the last call comes with the save lock held
	{
		const ChunkList_t dChunks = GetChunks ();
		if ( !dChunks.IsEmpty () && !m_tSchema.GetAttrsCount () )
			return vexFail ( sError, "index must already have attributes" );
		// a newer chunk may have another version of a document, which was never updated
		if ( dCopies.GetLength () < dChunks.GetLength () && !fnUpdateCopies () )
			return false;
		while ( dCopies.GetLength () < dChunks.GetLength () )
		{
			{
				std::optional<CVexScopedLock<CVexMutex>> tSave;
				if ( bOthersSave )
					tSave.emplace ( m_tRamSaveLock );
				dCopies.Add ( CopyChunk ( *dChunks[dCopies.GetLength ()], nullptr, sError ) );
			}
			if ( !dCopies.Last () ||
				 !dCopies.Last ()->m_pChunk->AddRemoveAttribute ( bAddAttr, sAttrName, eAttrType, sError ) )
				return false;
		}
		return true;
	};
	// While transactions and searches go on: first what takes long, then memory, until no new chunk has come. Little is
	// left for the end, when all have to wait.
	if ( !fnAlterNew ( true ) )
		return false;
	{
		CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
		if ( !SaveDiskChunk ( sError ) )
			return false;
	}
	while ( dCopies.GetLength () < GetChunks ().GetLength () )
		if ( !fnAlterNew ( true ) )
			return false;

	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	if ( !fnUpdateCopies () )
		return false;
	for ( const std::unique_ptr<ChunkCopy_t> & pCopy : dCopies )
		if ( !pCopy->m_pChunk->SaveAttributes ( sError ) )
			return false;
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	if ( !SaveRest ( sError ) || !fnAlterNew ( false ) )
		return false;
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	ContentsChange_c tNew ( *this );
	FileSwitch_c tSwitch ( m_sFilename );
	for ( int64_t i = 0; i < dCopies.GetLength (); i++ )
	{
		const ChunkCopy_t & tCopy = *dCopies[i];
		if ( !tNotes.m_tValues.Repeat ( *tCopy.m_pChunk, sError ) || !tCopy.m_pChunk->SaveAttributes ( sError ) )
			return false;
		const ChunkFiles_c tPlace ( m_pContents->m_dChunks[i]->GetFilename () );
		tCopy.m_tFiles.Move ( tPlace, tSwitch );
		tCopy.m_pChunk->SetBase ( tPlace.GetBase ().cstr () );
		tNew->m_dChunks[i] = tCopy.m_pChunk;
	}
	if ( !SwitchMeta ( tSwitch, tSetup, sError ) )
		return false;
	TakeOver ( tSetup, *tNew );
	tNew.Publish ();
	QcacheDeleteIndex ( m_iIndexId );
	return true;
}

bool RtIndex_t::SwitchMeta ( FileSwitch_c & tSwitch, const CVexReconfigureSetup & tSetup, CVexString & sError )
{
	RtSavedState_t tState = TakeState ( *m_pContents );
	const NewFile_t tKills{ Path ( "kill.new" ) };
	tSwitch.Move ( tKills.m_sPath, Path ( "kill" ), true );
	tSwitch.Delete ( Path ( "ram" ) );
	if ( !WriteKillList ( tState, sError ) || !CommitFiles ( tSwitch, tState, m_pContents->m_dChunks, tSetup, sError ) )
		return false;
	Saved ( std::move ( tState ) );
	return true;
}

void RtIndex_t::TakeOver ( const CVexReconfigureSetup & tSetup, RtContents_t & tNew )
{
	WriteLock_t tQuery ( m_tQueryLock );
	const bool bNewDict = tSetup.m_pDict.Ptr () != m_pDict.Ptr ();
	SetSetup ( tSetup );
	if ( bNewDict )
		m_bKeywords = m_pDict->GetSettings ().m_bKeywordsDict;
	CVexIndex::PostSetup ();
	SetupTexts ();
	tNew.m_pSetup = MakeSetup ();
}

bool RtIndex_t::IsSameSettings (
	const CVexReconfigureSettings & tSettings, CVexReconfigureSetup & tSetup, CVexString & sError ) const
{
	if ( !CheckLoaded ( sError ) )
		return true;
	CVexReconfigureSettings tNew = tSettings;
	const VexChunkGuard_t tGuard = GetReaderChunks ();
	const LiveSetup_c & tOld = tGuard.GetSetup ();
	const bool bKeywords = tOld.m_tFormat.m_bKeywords;
	tNew.m_tIndex.m_bIndexFieldLengths = tOld.GetSettings ().m_bIndexFieldLengths; // as the columns, which stay
	// chunks of two kinds could not be merged, so only an empty index takes over another kind of dictionary
	if ( !tGuard.m_dRamSegs.IsEmpty () || !tGuard.m_dDiskChunks.IsEmpty () )
		tNew.m_tDict.m_bKeywordsDict = bKeywords;
	if ( !tNew.m_tDict.m_bKeywordsDict && ( tNew.m_tIndex.m_iMinPrefixLen || tNew.m_tIndex.m_iMinInfixLen ) )
	{
		vexFail ( sError, "'%s' has documents with dict=crc, which supports no prefixes and infixes", GetName () );
		return true;
	}
	tSetup.m_tSchema = tOld.GetMatchSchema ();
	return CreateReconfigure ( tOld, tNew, tSetup, sError, tNew.m_tDict.m_bKeywordsDict == bKeywords );
}

bool RtIndex_t::Reconfigure ( const CVexReconfigureSetup & tSetup, CVexString & sError )
{
	const OptimizeStop_c tStop ( m_iOptimizeStops, m_tMaintenanceLock );
	if ( !CanSave ( sError ) )
		return false;
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	if ( !SaveDiskChunk ( sError ) )
		return false;
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	if ( !SaveRest ( sError ) )
		return false;
	const bool bKeywords = tSetup.m_pDict->GetSettings ().m_bKeywordsDict;
	if ( bKeywords != m_bKeywords && !GetChunks ().IsEmpty () )
		return vexFail ( sError, "index '%s' is no longer empty", GetName () );
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	// the log forgets the updates that came before the new ".meta"
	if ( !SaveLastAttrs ( sError ) )
		return false;
	if ( g_pBinlog && !g_pBinlog->BinlogReconfigure ( &m_iTID, GetName (), tSetup ) )
		return vexFail ( sError, "index '%s': the write-ahead log can't be written", GetName () );
	CVexReconfigureSetup tNew = tSetup;
	tNew.m_tSchema = m_tSchema;
	FileSwitch_c tSwitch ( m_sFilename );
	if ( !SwitchMeta ( tSwitch, tNew, sError ) )
	{
		if ( !g_pBinlog || !g_pBinlog->IsActive () )
			return false;
		// the log has them until the next save
		vexWarning ( "rt: index %s: saving new settings failed: %s", GetName (), sError.scstr () );
	}
	ContentsChange_c tContents ( *this );
	TakeOver ( tNew, *tContents );
	tContents.Publish ();
	return true;
}
