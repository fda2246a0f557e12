// What is in memory becomes a disk chunk.

#include "base/file_switch.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "index/attr_update.h"
#include "plainindex/index_files.h"
#include "plainindex/index_header.h"
#include "rt/disk_chunk_writer.h"
#include "rt/rt_index.h"
#include "rt/saved_state.h"

#include <optional>
#include <unistd.h>

/// After a save that failed; the disk may have room again then.
static constexpr int64_t RETRY_MICROSECONDS = 10000000;

bool RtIndex_t::ForceDiskChunk ( CVexString & sError )
{
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	// without new documents there may still be deletions and updated values
	const bool bDocuments = !GetReaderChunks ().m_dRamSegs.IsEmpty ();
	return bDocuments ? SaveDiskChunk ( sError ) : SaveRam ( false, sError );
}

/// What was updated while the chunk was being written.
bool RtIndex_t::RepeatUpdates ( const RtUpdates_t & dUpdates, CVexIndex & tChunk, CVexString & sError )
{
	for ( const std::shared_ptr<CVexAttrUpdate> & pUpdate : dUpdates )
	{
		CVexString sWarning; // a JSON value may have no place in a version that is dead
		if ( tChunk.UpdateAttributes ( *pUpdate, 0, sError, sWarning ) < 0 && sWarning.IsEmpty () )
			return false;
	}
	return dUpdates.IsEmpty () || tChunk.SaveAttributes ( sError );
}

bool RtIndex_t::SaveDiskChunk ( CVexString & sError, bool bCommitLocked )
{
	if ( !m_bLoaded )
		return vexFail ( sError, "index '%s' is not loaded", GetName () );
	RtSavedState_t tState;
	int iChunk = 0;
	std::unique_ptr<CVexScopedLock<CVexMutex>> pCommit;
	auto fnLockCommits = [&]
	{
		if ( !bCommitLocked )
			pCommit = std::make_unique<CVexScopedLock<CVexMutex>> ( m_tCommitLock );
	};
	fnLockCommits ();
	{
		CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
		if ( m_dSegments.IsEmpty () )
			return true;
		tState = TakeState ();
		if ( !m_dDiskChunkList.IsEmpty () )
			iChunk = GetChunkNumber ( *m_dDiskChunkList.Last () ) + 1;
		m_iSavingSegments = int ( m_dSegments.GetLength () );
		m_dKilledDuringSave.Resize ( 0 );
		m_dUpdatesDuringSave.Resize ( 0 );
	}
	pCommit.reset ();

	const CVexString sChunk = vexFormat ( "%s.%d", m_sFilename.scstr (), iChunk );
	DeleteChunkFiles ( sChunk );
	ChunkSettings_t tSettings;
	tSettings.m_pSchema = &m_tSchema;
	tSettings.m_pSettings = &m_tSettings;
	tSettings.m_pTokenizer = m_pTokenizer.Ptr ();
	tSettings.m_pDict = m_pDict.Ptr ();
	tSettings.m_pFieldFilter = m_pFieldFilter.Ptr ();
	tSettings.m_tFormat = GetSegmentFormat ();
	CVexScopedPtr<CVexIndex> pChunk;
	if ( vexWriteDiskChunk ( sChunk, tState, tSettings, sError ) )
		pChunk = LoadDiskChunk ( sChunk, sError );

	fnLockCommits ();
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	bool bSaved = false;
	if ( pChunk && RepeatUpdates ( m_dUpdatesDuringSave, *pChunk, sError ) && SaveChunkAttrs ( sError ) )
	{
		FileSwitch_c tSwitch ( m_sFilename );
		for ( int i = 0; i < vexGetExtCount ( INDEX_FORMAT_VERSION ); i++ )
			tSwitch.Sync (
				vexFormat ( "%s%s", sChunk.scstr (), vexGetExts ( VEX_EXT_TYPE_CUR, INDEX_FORMAT_VERSION )[i] ) );
		tSwitch.Delete ( Path ( "ram" ) );
		tSwitch.Delete ( Path ( "kill" ) );
		tSwitch.Move ( Path ( "meta.new" ), Path ( "meta" ) );
		bSaved = WriteMeta ( tState, iChunk, sError ) && tSwitch.Commit ( sError );
	}
	const int iSaved = std::exchange ( m_iSavingSegments, 0 );
	if ( !bSaved )
	{
		pChunk.Reset ();
		DeleteChunkFiles ( sChunk );
		m_tmNextSave = vexMicroTimer () + RETRY_MICROSECONDS;
		return false;
	}

	vex::Vector_T<SegmentPtr_t> dSegments;
	for ( int64_t i = iSaved; i < m_dSegments.GetLength (); i++ )
		dSegments.Add ( m_dSegments[i] );
	for ( int i = 0; i < iSaved; i++ )
		m_dRetiredSegments.Add ( m_dSegments[i] );
	{
		const ListChange_c tChange ( *this );
		m_dSegments.SwapData ( dSegments );
		m_dDiskChunkList.Add ( pChunk.Leak () );
		m_tChunkKills.Reset ( m_dKilledDuringSave );
	}
	for ( int i = 0; i < m_tSchema.GetFieldsCount () && m_tSchema.GetAttrId_FirstFieldLen () >= 0; i++ )
	{
		m_dFieldLenRam[i] -= tState.m_dFieldLens[i];
		m_dFieldLenDisk[i] += tState.m_dFieldLens[i];
	}
	m_dKilledDuringSave.Reset ();
	tState.m_dSegments.Reset ();
	dSegments.Reset ();
	FreeRetired ();
	m_dUpdatesDuringSave.Reset ();
	Saved ( tState, false );
	return true;
}
