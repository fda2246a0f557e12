// What is in memory becomes a disk chunk.

#include "base/file_switch.h"
#include "base/utf8_text.h"
#include "rt/chunk_files.h"
#include "rt/disk_chunk_writer.h"
#include "rt/hidden_docs.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"
#include "rt/update_notes.h"

#include <malloc.h>

bool RtIndex_t::ForceDiskChunk ( CVexString & sError )
{
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	// without new documents there may still be deletions and updated values
	const bool bDocuments = !GetContents ()->m_dSegments.IsEmpty ();
	return bDocuments ? SaveDiskChunk ( sError ) : SaveRam ( false, sError );
}

bool RtIndex_t::SaveDiskChunk ( CVexString & sError )
{
	if ( !CanSave ( sError ) )
		return false;
	UpdateNotes_c tNotes ( m_pSegmentNotes, m_tUpdateLock );
	RtSavedState_t tState;
	{
		CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
		if ( !BeginDiskChunk ( tState ) )
			return true;
	}
	const ChunkPtr_t pChunk = ListNewChunk ( tState, WriteDiskChunk ( tState, sError ), sError );
	{
		CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
		AddDiskChunk ( tState, pChunk );
	}
	FreeRetired ();
	ListHidden ();
	malloc_trim ( 0 ); // the segments lay between others, so their memory would stay with the process
	return pChunk != nullptr;
}

bool RtIndex_t::SaveRest ( CVexString & sError )
{
	UpdateNotes_c tNotes ( m_pSegmentNotes, m_tUpdateLock );
	RtSavedState_t tState;
	if ( !BeginDiskChunk ( tState ) )
		return true;
	const ChunkPtr_t pChunk = ListNewChunk ( tState, WriteDiskChunk ( tState, sError ), sError );
	AddDiskChunk ( tState, pChunk );
	return pChunk != nullptr;
}

/// False without documents.
bool RtIndex_t::BeginDiskChunk ( RtSavedState_t & tState )
{
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	if ( m_pContents->m_dSegments.IsEmpty () )
		return false;
	tState = TakeState ( *m_pContents );
	m_iSavingSegments = int ( m_pContents->m_dSegments.GetLength () );
	m_dKilledDuringSave.Resize ( 0 );
	return true;
}

/// Null with the reason.
ChunkPtr_t RtIndex_t::WriteDiskChunk ( const RtSavedState_t & tState, CVexString & sError )
{
	const CVexString sPath = GetNextChunkPath ( GetChunks (), sError );
	if ( sPath.IsEmpty () )
		return nullptr;
	const ChunkFiles_c tFiles ( sPath );
	tFiles.Remove ();
	ChunkPtr_t pChunk;
	// without a ".meta" what a killed server has left of the chunk would look like that of a lost index
	if ( WriteFirstMeta ( sError ) && SaveChunkAttrs ( sError ) &&
		 vexWriteDiskChunk ( tFiles.GetBase (), tState, GetSetup (), GetSegmentFormat (), sError ) &&
		 tFiles.Sync ( sError ) )
		pChunk = LoadDiskChunk ( tFiles.GetBase (), sError );
	// what was updated since the state was taken is in the log
	if ( pChunk && !m_pSegmentNotes->RepeatMost ( { &pChunk, 1 }, sError ) )
		pChunk = nullptr;
	if ( !pChunk )
		tFiles.Remove ();
	return pChunk;
}

/// The files show it from then on. Null with the reason.
ChunkPtr_t RtIndex_t::ListNewChunk ( const RtSavedState_t & tState, const ChunkPtr_t & pChunk, CVexString & sError )
{
	if ( !pChunk )
		return nullptr;
	ChunkList_t dChunks = GetChunks ();
	dChunks.Add ( pChunk );
	FileSwitch_c tSwitch ( m_sFilename );
	tSwitch.Delete ( Path ( "ram" ) );
	tSwitch.Delete ( Path ( "kill" ) );
	if ( CommitFiles ( tSwitch, tState, dChunks, GetSetup (), sError ) )
		return pChunk;
	ChunkFiles_c ( pChunk->GetFilename () ).Remove ();
	return nullptr;
}

/// In the place of the segments; without a chunk they stay.
void RtIndex_t::AddDiskChunk ( RtSavedState_t & tState, const ChunkPtr_t & pChunk )
{
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	const int iSaved = std::exchange ( m_iSavingSegments, 0 );
	if ( !pChunk )
	{
		NoteFailedSave ();
		return;
	}
	m_pSegmentNotes->RepeatRest ( *pChunk );
	m_uDirtyAttrs |= pChunk->GetAttributeStatus ();
	ContentsChange_c tNew ( *this );
	tNew->m_dChunks.Add ( pChunk );
	tNew->m_dSegments.Reset ();
	for ( int64_t i = iSaved; i < m_pContents->m_dSegments.GetLength (); i++ )
		tNew->m_dSegments.Add ( m_pContents->m_dSegments[i] );
	tNew->m_tChunkKills.Reset ( m_dKilledDuringSave );
	tNew.Publish ();
	m_dKilledDuringSave.Reset ();
	tState.m_dChunkKills.Reset (); // the chunk has them
	Saved ( std::move ( tState ) );
}

void RtIndex_t::ListHidden ()
{
	ChunkList_t dChunks;
	HiddenDocs_t dHidden;
	{
		// not for longer: it keeps segments that are replaced meanwhile
		const RtContentsPtr_t pContents = GetContents ();
		dChunks = pContents->m_dChunks;
		dHidden = pContents->m_dHidden;
	}
	if ( dHidden.GetLength () == dChunks.GetLength () )
		return;
	dHidden = vexFindHidden ( dChunks, dHidden );
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	ContentsChange_c tNew ( *this );
	tNew->m_dHidden.SwapData ( dHidden );
	tNew.Publish ();
}
