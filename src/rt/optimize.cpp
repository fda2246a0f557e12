// Merges disk chunks, two at a time, while searches and transactions go on.

#include "base/file_switch.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "base/utilities.h"
#include "plainindex/merge/merge_index.h"
#include "plainindex/plain_index.h"
#include "rt/chunk_copy.h"
#include "rt/chunk_files.h"
#include "rt/disk_chunk_writer.h"
#include "rt/hidden_docs.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"
#include "rt/rt_module.h"
#include "rt/same_words.h"
#include "rt/update_notes.h"

#include <algorithm>

static void AppendKills ( const CVexIndex & tChunk, vex::Vector_T<uint64_t> & dIds )
{
	dIds.Append ( { tChunk.GetKillList (), tChunk.GetKillListSize () } );
}

bool RtIndex_t::HasUpdatedLists ( const ChunkList_t & dChunks ) const
{
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	return std::any_of ( dChunks.begin (), dChunks.end (),
		[] ( const ChunkPtr_t & pChunk )
		{ return static_cast<const CVexIndex_VLN &> ( *pChunk ).HasUpdatedLists (); } );
}

bool RtIndex_t::IsOptimizeStopped () const
{
	return m_iOptimizeStops || vexGetShutdown ();
}

namespace
{
/// Chooses the two chunks of the next pass, the older one first: the first two or, for less writing, the smallest ones.
/// Searches make their words by the settings of the chunk, so only those of the same words go together, and only if
/// one chunk can hold their texts.
class ChunkPair_c
{
public:
	int m_iOlder = -1;
	int m_iNewer = -1;

	explicit ChunkPair_c ( const ChunkList_t & dChunks )
	{
		vex::Vector_T<int> dKinds; // the first chunk that has these words
		vex::Vector_T<int64_t> dSizes, dTexts;
		for ( const ChunkPtr_t & pChunk : dChunks )
		{
			int iKind = 0;
			while ( dChunks[iKind] != pChunk && ( dKinds[iKind] != iKind || !SameWords ( *dChunks[iKind], *pChunk ) ) )
				iKind++;
			dKinds.Add ( iKind );
			CVexIndexStatus tStatus;
			if ( vexGetProgressiveMerge () )
				pChunk->GetStatus ( &tStatus );
			dSizes.Add ( tStatus.m_iDiskUse );
			dTexts.Add ( static_cast<const CVexIndex_VLN &> ( *pChunk ).GetStringPool ().GetLength () );
		}
		const auto fnFit = [&] ( int a, int b )
		{ return a != b && dKinds[a] == dKinds[b] && dTexts[a] + dTexts[b] <= MAX_CHUNK_TEXTS; };
		// the first one takes no part in the first choice: it is the largest after a while
		const int iChunks = int ( dChunks.GetLength () );
		for ( int i = 1; i < iChunks; i++ )
		{
			bool bPartner = false;
			for ( int iOther = 0; iOther < iChunks && !bPartner; iOther++ )
				bPartner = fnFit ( i, iOther );
			if ( bPartner && ( m_iNewer < 0 || dSizes[i] < dSizes[m_iNewer] ) )
				m_iNewer = i;
		}
		for ( int i = 0; i < iChunks && m_iNewer >= 0; i++ )
			if ( fnFit ( i, m_iNewer ) && ( m_iOlder < 0 || dSizes[i] < dSizes[m_iOlder] ) )
				m_iOlder = i;
		if ( m_iOlder > m_iNewer )
			std::swap ( m_iOlder, m_iNewer );
		if ( m_iOlder >= 0 && vexGetProgressiveMerge () )
			vexLogDebug ( "progressive merge - merging %d (%d kb) with %d (%d kb)", m_iOlder,
				int ( dSizes[m_iOlder] / 1024 ), m_iNewer, int ( dSizes[m_iNewer] / 1024 ) );
	}
};
} // namespace

bool RtIndex_t::Optimize ( CVexString & sError )
{
	CVexScopedLock<CVexMutex> tMaintenance ( m_tMaintenanceLock );
	if ( !CanSave ( sError ) )
		return false;
	if ( HasUpdatedLists ( GetChunks () ) )
	{
		vexFail ( sError, "rt: index %s: optimization prohibited due to updated MVA", GetName () );
		vexWarning ( "%s", sError.scstr () );
		return false;
	}
	const int64_t tmStart = vexMicroTimer ();
	bool bMerged = ForceRamFlush ( false, sError ); // merges drop what is dead in the saved files
	int iMerged = 0;
	int iStay = 0;
	while ( bMerged && !IsOptimizeStopped () )
	{
		const ChunkList_t dChunks = GetChunks ();
		const ChunkPair_c tPair ( dChunks );
		if ( tPair.m_iOlder < 0 )
		{
			iStay = int ( dChunks.GetLength () );
			break;
		}
		bMerged = MergeTwoChunks ( tPair.m_iOlder, tPair.m_iNewer, iMerged, sError );
	}
	const int64_t tmTook = vexMicroTimer () - tmStart;
	const int iChunks = iMerged + int ( GetChunks ().GetLength () ); // new ones may have come
	const int iSeconds = int ( tmTook / 1000000 );
	const int iMsec = int ( tmTook / 1000 % 1000 );
	if ( vexGetShutdown () )
		vexWarning ( "rt: index %s: optimization terminated chunk(s) %d ( of %d ) in %d.%03d sec", GetName (), iMerged,
			iChunks, iSeconds, iMsec );
	else
		vexInfo ( "rt: index %s: optimized%s chunk(s) %d ( of %d ) in %d.%03d sec%s", GetName (),
			vexGetProgressiveMerge () ? " (progressive)" : "", iMerged, iChunks, iSeconds, iMsec,
			iStay > 1 ? vexFormat ( "; %d stay, made with different settings or too large for one", iStay ).cstr ()
					  : "" );
	return bMerged;
}

/// Two chunks on their way to one.
struct RtIndex_t::ChunkMerge_t
{
	const int m_iOlder;
	const int m_iNewer;
	UpdateNotes_c & m_tNotes;
	ChunkPtr_t m_pMerged;
	std::unique_ptr<ChunkCopy_t> m_pNeighbour; ///< behind the older one, if its kill-list grows
};

bool RtIndex_t::MergeTwoChunks ( int iOlder, int iNewer, int & iMerged, CVexString & sError )
{
	// A merge drops killed documents for good. So it may only know of those that are dead in the saved files, too: what
	// killed the others may still be lost in a crash.
	vex::Vector_T<uint64_t> dKilled;
	{
		CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
		dKilled = m_tSaved.m_dChunkKills;
	}
	const ChunkList_t dChunks = GetChunks ();
	const CVexIndex & tOlder = *dChunks[iOlder];
	const CVexIndex & tNewer = *dChunks[iNewer];
	for ( int64_t i = iOlder + 1; i < dChunks.GetLength (); i++ )
		AppendKills ( *dChunks[i], dKilled );
	dKilled.Uniq ();

	// What the older one kills in those before it goes on with its neighbour. Behind the first chunk there is nothing.
	const CVexIndex & tNeighbour = *dChunks[iOlder + 1];
	vex::Vector_T<uint64_t> dNeighbour, dMerged;
	if ( iOlder )
		AppendKills ( tOlder, dNeighbour );
	if ( iOlder || &tNeighbour != &tNewer )
		AppendKills ( tNeighbour, dNeighbour );
	dNeighbour.Uniq ();
	if ( &tNeighbour == &tNewer )
		dMerged = dNeighbour;
	else
		AppendKills ( tNewer, dMerged );

	UpdateNotes_c tNotes ( m_pChunkNotes, m_tUpdateLock );
	ChunkMerge_t tMerge{ iOlder, iNewer, tNotes, nullptr, nullptr };
	const NewChunkFiles_c tTemp ( vexFormat ( "%s.tmp", tOlder.GetFilename () ) );
	CVexIndexProgress tProgress;
	CVexString sReason;
	// the document counts of the merged set come from its rows, so killed documents are gone from both
	if ( !vexMerge ( &tOlder, &tNewer, dKilled, sReason, tProgress, &m_iOptimizeStops, true ) )
	{
		if ( IsOptimizeStopped () )
			return true;
		if ( HasUpdatedLists ( { dChunks[iOlder], dChunks[iNewer] } ) )
			sReason = "lists were updated meanwhile";
		vexFail ( sError, "rt optimize: index %s: failed to merge %s to %s (error %s)", GetName (),
			tNewer.GetFilename (), tOlder.GetFilename (), sReason.scstr () );
	}
	else if ( !tTemp.WriteKills ( dMerged, sReason ) || !tTemp.Sync ( sReason ) )
		vexFail ( sError, "rt optimize: index %s: %s", GetName (), sReason.scstr () );
	else
	{
		tMerge.m_pMerged = LoadDiskChunk ( tTemp.GetBase (), sReason );
		if ( !tMerge.m_pMerged )
			vexFail (
				sError, "rt optimize: index %s: failed to load merged chunk (error %s)", GetName (), sReason.scstr () );
	}
	bool bDone = tMerge.m_pMerged != nullptr;
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	if ( bDone && &tNeighbour != &tNewer && dNeighbour.GetLength () > tNeighbour.GetKillListSize () )
	{
		tMerge.m_pNeighbour = CopyChunk ( tNeighbour, &dNeighbour, sError );
		bDone = tMerge.m_pNeighbour != nullptr;
	}
	if ( bDone && ReplaceTwoChunks ( tMerge, sError ) )
	{
		iMerged++;
		return true;
	}
	vexWarning ( "%s", sError.scstr () );
	return false;
}

/// Puts the merged files in the place of the newer chunk. Under the save lock: a save would make the log forget updates
/// that only the notes have.
bool RtIndex_t::ReplaceTwoChunks ( ChunkMerge_t & tMerge, CVexString & sError )
{
	ChunkList_t dNew = { tMerge.m_pMerged };
	vex::Vector_T<int> dPlaces = { tMerge.m_iNewer };
	if ( tMerge.m_pNeighbour )
	{
		dNew.Add ( tMerge.m_pNeighbour->m_pChunk );
		dPlaces.Add ( tMerge.m_iOlder + 1 );
	}
	if ( !tMerge.m_tNotes.RepeatMost ( dNew, sError ) )
		return false;
	for ( const ChunkPtr_t & pNew : dNew )
		if ( !pNew->SaveAttributes ( sError ) )
			return false;
	if ( !tMerge.m_tNotes.RepeatMost ( dNew, sError ) )
		return false;

	const ChunkList_t dOld = GetChunks ();
	ChunkList_t dChunks = dOld;
	FileSwitch_c tSwitch ( m_sFilename );
	ChunkFiles_c ( dOld[tMerge.m_iOlder]->GetFilename () ).Delete ( tSwitch );
	for ( int64_t i = 0; i < dNew.GetLength (); i++ )
	{
		const ChunkFiles_c tPlace ( dOld[dPlaces[i]]->GetFilename () );
		ChunkFiles_c ( dNew[i]->GetFilename () ).Move ( tPlace, tSwitch );
		dNew[i]->SetBase ( tPlace.GetBase ().cstr () );
		dChunks[dPlaces[i]] = dNew[i];
	}
	dChunks.Remove ( tMerge.m_iOlder );
	if ( !CommitFiles ( tSwitch, GetSaved (), dChunks, GetSetup (), sError ) )
		return false;
	vexLogDebug (
		vexGetProgressiveMerge () ? "optimized (progressive) a=%s, b=%s, new=%s" : "optimized 0=%s, 1=%s, new=%s",
		dOld[tMerge.m_iOlder]->GetFilename (), dOld[tMerge.m_iNewer]->GetFilename (),
		tMerge.m_pMerged->GetFilename () );

	// in the other chunks the same documents stay hidden
	ListHidden ();
	HiddenDocs_t dHidden = GetContents ()->m_dHidden;
	dHidden[tMerge.m_iNewer] = vexFindHiddenIn ( dChunks, tMerge.m_iNewer - 1 );
	dHidden.Remove ( tMerge.m_iOlder );
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	for ( const ChunkPtr_t & pNew : dNew )
	{
		tMerge.m_tNotes.RepeatRest ( *pNew );
		m_uDirtyAttrs |= pNew->GetAttributeStatus ();
	}
	ContentsChange_c tContents ( *this );
	tContents->m_dChunks = dChunks;
	tContents->m_dHidden = dHidden;
	tContents.Publish ();
	return true;
}
