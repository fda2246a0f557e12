// Removes all documents of a live index.

#include "base/file_switch.h"
#include "plainindex/index_files.h"
#include "plainindex/index_header.h"
#include "rt/rt_index.h"

bool RtIndex_t::Truncate ( CVexString & sError )
{
	if ( !m_bLoaded )
		return vexFail ( sError, "index '%s' is not loaded", GetName () );
	OptimizeStops_t tStop ( m_bOptimizeCancel, m_tMaintenanceLock );
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	WriteLock_t tQuery ( m_tQueryLock );
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );

	RtSavedState_t tEmpty;
	tEmpty.m_iTID = m_iTID;
	vex::Vector_T<CVexIndex *> dChunks;
	dChunks.SwapData ( m_dDiskChunkList ); // the new ".meta" lists none
	FileSwitch_c tSwitch ( m_sFilename );
	tSwitch.Delete ( Path ( "ram" ) );
	tSwitch.Delete ( Path ( "kill" ) );
	if ( vexGetUnlinkOld () )
		for ( const CVexIndex * pChunk : dChunks )
			for ( const char * const * ppExt = vexGetExts ( VEX_EXT_TYPE_CUR, INDEX_FORMAT_VERSION ); *ppExt; ppExt++ )
				tSwitch.Delete ( vexFormat ( "%s%s", pChunk->GetFilename (), *ppExt ) );
	tSwitch.Move ( Path ( "meta.new" ), Path ( "meta" ) );
	if ( !WriteMeta ( tEmpty, -1, sError ) || !tSwitch.Commit ( sError ) )
	{
		dChunks.SwapData ( m_dDiskChunkList );
		return false;
	}

	{
		const ListChange_c tChange ( *this );
		m_dSegments.Reset ();
		m_tChunkKills.Reset ( {} );
	}
	m_dRetiredSegments.Reset ();
	for ( CVexIndex * pChunk : dChunks )
		delete pChunk;
	m_tTotals = CVexSourceStats ();
	m_bMvaUpdated = false;
	m_uDirtyAttrs = 0;
	for ( vex::Vector_T<int64_t> * pLens : { &m_dFieldLenTotal, &m_dFieldLenRam, &m_dFieldLenDisk } )
		pLens->Fill ( 0 );
	QcacheDeleteIndex ( m_iIndexId );
	Saved ( tEmpty, false );
	return true;
}
