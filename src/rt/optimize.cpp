// Merges disk chunks, two at a time, while searches and transactions go on.

#include "base/file_switch.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "base/utilities.h"
#include "plainindex/merge_index.h"
#include "rt/chunk_files.h"
#include "rt/rt_index.h"
#include "rt/rt_module.h"
#include "rt/saved_state.h"

#include <unistd.h>

static void AppendKills ( const CVexIndex & tChunk, vex::Vector_T<uint64_t> & dIds )
{
	dIds.Append ( { tChunk.GetKillList (), tChunk.GetKillListSize () } );
}

bool RtIndex_t::IsOptimizeStopped () const
{
	return m_bOptimizeCancel || vexGetShutdown ();
}

/// The two chunks of the next pass, the older one first: the first two or, for less writing, the smallest ones.
static void PickChunks ( const ChunkList_t & dChunks, int & iOlder, int & iNewer )
{
	iOlder = 0;
	iNewer = 1;
	if ( !vexGetProgressiveMerge () )
		return;
	vex::Vector_T<int64_t> dSizes;
	for ( const ChunkPtr_t & pChunk : dChunks )
	{
		CVexIndexStatus tStatus;
		pChunk->GetStatus ( &tStatus );
		dSizes.Add ( tStatus.m_iDiskUse );
	}
	// the first one takes no part in the first choice: it is the largest after a while
	for ( int i = 2; i < dSizes.GetLength (); i++ )
		if ( dSizes[i] < dSizes[iNewer] )
			iNewer = i;
	for ( int i = 0; i < dSizes.GetLength (); i++ )
		if ( i != iNewer && ( iOlder == iNewer || dSizes[i] < dSizes[iOlder] ) )
			iOlder = i;
	if ( iOlder > iNewer )
		std::swap ( iOlder, iNewer );
}

/// For holders of the maintenance lock: nobody else removes chunks, but saves may add some at the end.
ChunkList_t RtIndex_t::GetChunks () const
{
	ReadLock_t tList ( m_tListLock );
	return m_dDiskChunkList;
}

bool RtIndex_t::Optimize ( CVexString & sError )
{
	if ( !m_bLoaded )
		return vexFail ( sError, "index '%s' is not loaded", GetName () );
	CVexScopedLock<CVexMutex> tMaintenance ( m_tMaintenanceLock );
	bool bMvaUpdated;
	{
		CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
		bMvaUpdated = m_bMvaUpdated;
	}
	if ( bMvaUpdated )
	{
		vexFail ( sError, "rt: index %s: optimization prohibited due to updated MVA", GetName () );
		vexWarning ( "%s", sError.scstr () );
		return false;
	}
	const int64_t tmStart = vexMicroTimer ();
	const int iChunks = int ( GetChunks ().GetLength () );
	bool bMerged = iChunks > 1 || ForceRamFlush ( false, sError ); // each merge saves memory, too
	while ( bMerged && GetChunks ().GetLength () > 1 && !IsOptimizeStopped () )
		bMerged = MergeTwoChunks ( sError );
	const int64_t tmTook = vexMicroTimer () - tmStart;
	vexInfo ( "rt: index %s: optimized%s chunk(s) %d ( of %d ) in %d.%03d sec", GetName (),
		vexGetProgressiveMerge () ? " (progressive)" : "", iChunks - int ( GetChunks ().GetLength () ), iChunks,
		int ( tmTook / 1000000 ), int ( tmTook / 1000 % 1000 ) );
	return bMerged;
}

bool RtIndex_t::MergeTwoChunks ( CVexString & sError )
{
	// A merge drops killed documents for good. So it may only know of those that are dead in the saved files, too: what
	// killed the others may still be lost in a crash.
	UpdateNotes_t tNotes ( m_pUpdatesOfChunks, m_tUpdateLock );
	vex::Vector_T<uint64_t> dKilled;
	{
		CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
		if ( !SaveRam ( false, sError ) )
			return false;
		dKilled = m_dSavedKills;
	}
	const ChunkList_t dChunks = GetChunks ();
	int iOlder, iNewer;
	PickChunks ( dChunks, iOlder, iNewer );
	const CVexIndex & tOlder = *dChunks[iOlder];
	const CVexIndex & tNewer = *dChunks[iNewer];
	for ( int64_t i = iOlder + 1; i < dChunks.GetLength (); i++ )
		AppendKills ( *dChunks[i], dKilled );
	dKilled.Add ( 0 );
	dKilled.Add ( UINT64_MAX );
	dKilled.Uniq ();

	// What the older one kills in those before it goes on with its neighbour. Behind the first chunk there is nothing.
	vex::Vector_T<uint64_t> dNeighbour, dMerged;
	if ( iOlder )
	{
		AppendKills ( tOlder, dNeighbour );
		AppendKills ( *dChunks[iOlder + 1], dNeighbour );
		dNeighbour.Uniq ();
	}
	const bool bNeighbours = iOlder + 1 == iNewer;
	if ( bNeighbours )
		dMerged = dNeighbour;
	else
		AppendKills ( tNewer, dMerged );

	const NewChunkFiles_c tTemp ( vexFormat ( "%s.tmp", tOlder.GetFilename () ) );
	const NewChunkFiles_c tNewKills ( vexFormat ( "%s.kills", dChunks[iOlder + 1]->GetFilename () ) );
	CVexIndexProgress tProgress;
	CVexString sReason;
	ChunkPtr_t pMerged;
	// the document counts of the merged set come from its rows, so killed documents are gone from both
	if ( !vexMerge ( &tOlder, &tNewer, dKilled, sReason, tProgress, &m_bOptimizeCancel, true ) )
		vexFail ( sError, "rt optimize: index %s: failed to merge %s to %s (error %s)", GetName (),
			tNewer.GetFilename (), tOlder.GetFilename (), sReason.scstr () );
	else if ( !tTemp.WriteKills ( dMerged, sReason ) ||
			  ( !bNeighbours && !tNewKills.WriteKills ( dNeighbour, sReason ) ) )
		vexFail ( sError, "rt optimize: index %s: %s", GetName (), sReason.scstr () );
	else
	{
		pMerged = LoadDiskChunk ( tTemp.GetBase (), sReason );
		if ( !pMerged )
			vexFail (
				sError, "rt optimize: index %s: failed to load merged chunk (error %s)", GetName (), sReason.scstr () );
	}

	if ( !pMerged || !ReplaceTwoChunks ( iOlder, iNewer, bNeighbours ? CVexString () : tNewKills.Path ( "vxk" ),
						 pMerged, tNotes.m_dUpdates, sError ) )
	{
		vexWarning ( "%s", sError.scstr () );
		return false;
	}
	return true;
}

/// Puts the merged files in the place of the newer chunk and opens what has changed.
bool RtIndex_t::ReplaceTwoChunks ( int iOlder, int iNewer, const CVexString & sNewKills, const ChunkPtr_t & pMerged,
	const RtUpdates_t & dUpdates, CVexString & sError )
{
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	if ( m_bMvaUpdated )
		return vexFail ( sError, "rt optimize: index %s: lists were updated meanwhile", GetName () );
	if ( !RepeatUpdates ( dUpdates, *pMerged, sError ) )
		return false;
	const ChunkFiles_c tNewer ( m_dDiskChunkList[iNewer]->GetFilename () );
	const ChunkFiles_c tNeighbour ( m_dDiskChunkList[iOlder + 1]->GetFilename () );
	const bool bNewKills = !sNewKills.IsEmpty ();
	if ( bNewKills && !m_dDiskChunkList[iOlder + 1]->SaveAttributes ( sError ) ) // it is opened anew
		return false;

	FileSwitch_c tSwitch ( m_sFilename );
	ChunkFiles_c ( m_dDiskChunkList[iOlder]->GetFilename () ).Delete ( tSwitch );
	ChunkFiles_c ( pMerged->GetFilename () ).Move ( tNewer, tSwitch );
	if ( bNewKills )
		tSwitch.Move ( sNewKills, tNeighbour.Path ( "vxk" ) );
	tSwitch.Move ( Path ( "meta.new" ), Path ( "meta" ) );

	pMerged->SetBase ( tNewer.GetBase ().cstr () );
	ChunkList_t dChunks = m_dDiskChunkList;
	dChunks[iNewer] = pMerged;
	dChunks.Remove ( iOlder );
	RtSavedState_t tState;
	tState.m_iTID = m_iSavedTxn;
	tState.m_tTotals = m_tSavedTotals;
	if ( !WriteMeta ( tState, dChunks, sError ) || !tSwitch.Commit ( sError ) )
		return false;
	if ( bNewKills )
	{
		dChunks[iOlder] = LoadDiskChunk ( tNeighbour.GetBase (), sError );
		if ( !dChunks[iOlder] )
			vexDie ( "%s", sError.scstr () );
	}
	const ListChange_c tChange ( *this );
	m_dDiskChunkList.SwapData ( dChunks );
	return true;
}
