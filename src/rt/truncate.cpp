// Removes all documents of a live index.

#include "base/file_switch.h"
#include "plainindex/index_files.h"
#include "rt/chunk_files.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"

// Builds empty contents that keep just the setup, and publishes them only after their files are
// committed. A failed commit thus returns false with the old documents still being searched.
bool RtIndex_t::Truncate ( CVexString & sError )
{
	const OptimizeStop_c tStop ( m_iOptimizeStops, m_tMaintenanceLock );
	if ( !CanSave ( sError ) )
		return false;
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );

	ContentsChange_c tNew ( *this );
	*tNew = RtContents_t ();
	tNew->m_pSetup = m_pContents->m_pSetup;
	CountFieldLens ( *tNew );
	RtSavedState_t tEmpty = TakeState ( *tNew );
	FileSwitch_c tSwitch ( m_sFilename );
	tSwitch.Delete ( Path ( "ram" ) );
	tSwitch.Delete ( Path ( "kill" ) );
	if ( vexGetUnlinkOld () )
		for ( const ChunkPtr_t & pChunk : m_pContents->m_dChunks )
			ChunkFiles_c ( pChunk->GetFilename () ).Delete ( tSwitch );
	if ( !CommitFiles ( tSwitch, tEmpty, {}, GetSetup (), sError ) )
		return false;

	tNew.Publish ();
	// The chunks whose changed attributes waited to be written are no longer part of the index.
	m_uDirtyAttrs = 0;
	QcacheDeleteIndex ( m_iIndexId );
	Saved ( std::move ( tEmpty ) );
	return true;
}
