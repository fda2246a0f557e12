// Merges disk chunks, two at a time, while searches and transactions go on.

#include "base/file_switch.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "base/utilities.h"
#include "base/writer.h"
#include "plainindex/index_files.h"
#include "plainindex/index_header.h"
#include "plainindex/merge_index.h"
#include "rt/rt_index.h"
#include "rt/rt_module.h"
#include "rt/saved_state.h"

#include <unistd.h>

static const char * const * GetExts ()
{
	return vexGetExts ( VEX_EXT_TYPE_CUR, INDEX_FORMAT_VERSION );
}

static void AppendKills ( const CVexIndex & tChunk, vex::Vector_T<uint64_t> & dIds )
{
	dIds.Append ( { tChunk.GetKillList (), tChunk.GetKillListSize () } );
}

bool RtIndex_t::IsOptimizeStopped () const
{
	return m_bOptimizeCancel || vexGetShutdown ();
}

/// The two chunks of the next pass, the older one first: the first two or, for less writing, the smallest ones.
static void PickChunks ( const vex::Vector_T<CVexIndex *> & dChunks, int & iOlder, int & iNewer )
{
	iOlder = 0;
	iNewer = 1;
	if ( !vexGetProgressiveMerge () )
		return;
	vex::Vector_T<int64_t> dSizes;
	for ( const CVexIndex * pChunk : dChunks )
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
vex::Vector_T<CVexIndex *> RtIndex_t::GetChunks () const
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
	const vex::Vector_T<CVexIndex *> dChunks = GetChunks ();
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

	const CVexString sTemp = vexFormat ( "%s.tmp", tOlder.GetFilename () );
	const CVexString sOlder = tOlder.GetFilename ();
	const CVexString sNewer = tNewer.GetFilename ();
	const CVexString sNeighbour = dChunks[iOlder + 1]->GetFilename ();
	const CVexString sNewKills = vexFormat ( "%s.vxk.new", sNeighbour.scstr () );
	DeleteChunkFiles ( sTemp );
	CVexIndexProgress tProgress;
	CVexString sReason;
	CVexScopedPtr<CVexIndex> pMerged;
	// the document counts of the merged set come from its rows, so killed documents are gone from both
	if ( !vexMerge ( &tOlder, &tNewer, dKilled, sReason, tProgress, &m_bOptimizeCancel, true ) )
		vexFail ( sError, "rt optimize: index %s: failed to merge %s to %s (error %s)", GetName (), sNewer.scstr (),
			sOlder.scstr (), sReason.scstr () );
	else if ( !vexWriteIds ( vexFormat ( "%s.vxk", sTemp.scstr () ), dMerged, sReason ) ||
			  ( !bNeighbours && !vexWriteIds ( sNewKills, dNeighbour, sReason ) ) )
		vexFail ( sError, "rt optimize: index %s: %s", GetName (), sReason.scstr () );
	else
	{
		pMerged = LoadDiskChunk ( sTemp, sReason );
		if ( !pMerged )
			vexFail (
				sError, "rt optimize: index %s: failed to load merged chunk (error %s)", GetName (), sReason.scstr () );
	}

	if ( !pMerged || !ReplaceTwoChunks ( iOlder, iNewer, bNeighbours ? CVexString () : sNewKills, *pMerged,
						 tNotes.m_dUpdates, sError ) )
	{
		vexWarning ( "%s", sError.scstr () );
		pMerged.Reset ();
		DeleteChunkFiles ( sTemp );
		::unlink ( sNewKills.scstr () );
		return false;
	}
	return true;
}

/// Puts the merged files in the place of the newer chunk and opens what has changed.
bool RtIndex_t::ReplaceTwoChunks ( int iOlder, int iNewer, const CVexString & sNewKills, CVexIndex & tMerged,
	const RtUpdates_t & dUpdates, CVexString & sError )
{
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	WriteLock_t tQuery ( m_tQueryLock );
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	if ( m_bMvaUpdated )
		return vexFail ( sError, "rt optimize: index %s: lists were updated meanwhile", GetName () );
	if ( !RepeatUpdates ( dUpdates, tMerged, sError ) )
		return false;
	CVexIndex * pOlder = m_dDiskChunkList[iOlder];
	CVexIndex * pNewer = m_dDiskChunkList[iNewer];
	CVexIndex * pNeighbour = sNewKills.IsEmpty () ? nullptr : m_dDiskChunkList[iOlder + 1];
	if ( pNeighbour && !pNeighbour->SaveAttributes ( sError ) ) // it is opened anew
		return false;
	const CVexString sNewer = pNewer->GetFilename ();

	FileSwitch_c tSwitch ( m_sFilename );
	for ( const char * const * ppExt = GetExts (); *ppExt; ppExt++ )
		tSwitch.Delete ( vexFormat ( "%s%s", pOlder->GetFilename (), *ppExt ) );
	for ( int i = 0; i < vexGetExtCount ( INDEX_FORMAT_VERSION ); i++ )
		tSwitch.Move ( vexFormat ( "%s%s", tMerged.GetFilename (), GetExts ()[i] ),
			vexFormat ( "%s%s", sNewer.scstr (), GetExts ()[i] ) );
	if ( pNeighbour )
		tSwitch.Move ( sNewKills, vexFormat ( "%s.vxk", pNeighbour->GetFilename () ) );
	tSwitch.Move ( Path ( "meta.new" ), Path ( "meta" ) );

	vex::Vector_T<CVexIndex *> dChunks = m_dDiskChunkList;
	m_dDiskChunkList.Remove ( iOlder ); // as the new ".meta" has them
	RtSavedState_t tState;
	tState.m_iTID = m_iSavedTxn;
	tState.m_tTotals = m_tSavedTotals;
	if ( !WriteMeta ( tState, -1, sError ) || !tSwitch.Commit ( sError ) )
	{
		m_dDiskChunkList.SwapData ( dChunks );
		return false;
	}
	for ( CVexIndex *& pChunk : m_dDiskChunkList )
		if ( pChunk == pNewer || pChunk == pNeighbour )
		{
			const CVexString sPath = pChunk->GetFilename ();
			delete pChunk;
			pChunk = LoadDiskChunk ( sPath, sError );
			if ( !pChunk )
				vexDie ( "%s", sError.scstr () );
		}
	delete pOlder;
	return true;
}
