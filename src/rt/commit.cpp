// A transaction becomes part of the index.

#include "base/bitvec.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "index/binlog.h"
#include "plainindex/plain_index.h"
#include "rt/disk_chunk_writer.h"
#include "rt/field_lengths.h"
#include "rt/infix_bloom.h"
#include "rt/merge_segments.h"
#include "rt/rt_index.h"
#include "rt/segment_codecs.h"

#include <algorithm>

namespace
{
/// Below this number of segments searches are fast enough; from the second one on even uneven segments are merged.
constexpr int MIN_SEGMENTS = 24;
constexpr int MAX_SEGMENTS = 32;

/// The smallest come last.
struct CmpSegments_fn
{
	bool IsLess ( const SegmentPtr_t & a, const SegmentPtr_t & b ) const
	{
		return a->GetMergeFactor () > b->GetMergeFactor ();
	}
};
} // namespace

SegmentFormat_t RtIndex_t::GetSegmentFormat () const
{
	return { m_bKeywords, m_iCheckpointStep, m_tSettings.m_iMinInfixLen, m_tSettings.m_bIndexExactWords,
		m_iMaxCharBytes > 1 };
}

struct RtIndex_t::Transaction_t
{
	SegmentPtr_t m_pSegment; ///< null without documents
	const vex::Vector_T<uint64_t> & m_dKilled;
	int64_t m_iSettingsVersion = 0; ///< that the documents were made for
	int64_t m_iTextBytes = 0;
};

bool RtIndex_t::Commit ( int * pKilled, CVexString & sError, IVexRtAccum * pGiven )
{
	if ( pKilled )
		*pKilled = 0;
	RtAccum_t * pAccum = AcquireAccum ( pGiven, sError );
	if ( !pAccum )
		return false;
	const SegmentPtr_t pSegment = pAccum->CreateSegment ();
	if ( pSegment )
		BuildSegmentInfixes ( *pSegment->m_pStreams, pAccum->GetFormat () );
	const vex::Vector_T<uint64_t> dKilled = pAccum->GetKilledIds ();
	const Transaction_t tChange{ pSegment, dKilled, pAccum->GetSettingsVersion (), pAccum->m_iTextBytes };
	pAccum->Cleanup ();
	return dKilled.IsEmpty () ||
		   ( ( !pSegment || MakeRoom ( sError ) ) && PrepareForLog ( sError ) && Publish ( tChange, pKilled, sError ) );
}

bool RtIndex_t::CommitReplayable (
	const SegmentPtr_t & pSegment, const vex::Vector_T<uint64_t> & dKilled, int * pKilled, CVexString & sError )
{
	if ( pSegment ) // the log has no infixes
		BuildSegmentInfixes ( *pSegment->m_pStreams, GetSegmentFormat () );
	return Publish ( { pSegment, dKilled, m_iSettingsVersion }, pKilled, sError );
}

void RtIndex_t::ContentsChange_c::Publish ()
{
	RtContentsPtr_t pOld ( m_pNew.Leak () );
	{
		WriteLock_t tList ( m_tIndex.m_tListLock );
		std::swap ( pOld, m_tIndex.m_pContents );
	}
	for ( const SegmentPtr_t & pSegment : pOld->m_dSegments )
		if ( !m_tIndex.m_pContents->FindVersion ( *pSegment ) )
			m_tIndex.m_dRetiredSegments.Add ( pSegment );
}

void RtIndex_t::FreeRetired () const
{
	vex::Vector_T<SegmentPtr_t> dFree; // without the lock: it takes a while
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	dFree.SwapData ( m_dRetiredSegments );
	for ( const SegmentPtr_t & pSegment : dFree ) // searches may have this version of it or an older one
		if ( pSegment->GetRefcount () > 1 || pSegment->m_pStreams->GetRefcount () > 1 )
			m_dRetiredSegments.Add ( pSegment );
}

/// Memory becomes one chunk, with all its texts and those of one more transaction.
static int64_t GetMaxTexts ()
{
	return MAX_CHUNK_TEXTS - RtAccum_t::m_iMaxBytes;
}

/// Replaced segments and those that are being saved don't count: nothing here can free them.
int64_t RtIndex_t::GetRamLeft ( const vex::Vector_T<SegmentPtr_t> & dWorking ) const
{
	if ( m_bCheckMode )
		return INT64_MAX / 2; // it has to hold all that the log has
	int64_t iLeft = m_iRamBudget;
	int64_t iTexts = 0;
	for ( const SegmentPtr_t & pSegment : dWorking )
	{
		iLeft -= pSegment->GetUsedRam ();
		iTexts += pSegment->m_pRows->m_pTexts->m_dPool.GetLength ();
	}
	return iTexts > GetMaxTexts () ? 0 : std::max<int64_t> ( iLeft, 0 );
}

/// While one save runs, commits may fill the memory anew, but no more: they must not outrun the disk. False when it
/// takes nothing.
bool RtIndex_t::MakeRoom ( CVexString & sError )
{
	const auto fnHasRoom = [this]
	{
		int64_t iUsed = 0;
		int64_t iTexts = 0;
		const RtContentsPtr_t pContents = GetContents ();
		for ( const SegmentPtr_t & pSegment : pContents->m_dSegments )
		{
			iUsed += pSegment->GetUsedRam ();
			iTexts += pSegment->m_pRows->m_pTexts->m_dPool.GetLength ();
		}
		return iUsed < m_iRamBudget * 2 && iTexts <= GetMaxTexts ();
	};
	while ( !fnHasRoom () )
		if ( m_tRamSaveLock.TimedLock ( 10 ) )
		{
			bool bRoom = fnHasRoom ();
			if ( !bRoom && vexMicroTimer () < m_tmNextSave )
				vexFail ( sError, "index '%s': memory is full, and the last save failed", GetName () );
			else if ( !bRoom )
				bRoom = SaveDiskChunk ( sError );
			m_tRamSaveLock.Unlock ();
			return bRoom;
		}
	return true;
}

/// Marks them as dead and subtracts their lengths. Tells how many of them were alive.
int RtIndex_t::KillDocuments ( const vex::Vector_T<uint64_t> & dKilled, RtContents_t & tNew, FieldLengths_c & tLengths )
{
	int iKilled = 0;
	vex::Vector_T<vex::Vector_T<uint64_t>> dDead ( tNew.m_dSegments.GetLength () );
	vex::Vector_T<uint64_t> dInChunks;
	for ( uint64_t uID : dKilled )
	{
		int64_t iPlace = tNew.m_dSegments.GetLength ();
		const uint32_t * pRow = nullptr;
		while ( !pRow && iPlace-- )
			pRow = tNew.m_dSegments[iPlace]->FindAliveRow ( uID );
		int64_t iChunk;
		if ( !pRow )
			pRow = tNew.FindInChunks ( uID, iChunk );
		if ( !pRow )
			continue;
		if ( iPlace >= 0 )
			dDead[iPlace].Add ( uID );
		if ( iPlace < m_iSavingSegments ) // what is being saved now will be in the newest chunk
			dInChunks.Add ( uID );
		tLengths.Subtract ( pRow );
		iKilled++;
	}
	for ( int64_t i = 0; i < dDead.GetLength (); i++ )
		if ( !dDead[i].IsEmpty () )
		{
			SegmentPtr_t & pSegment = tNew.m_dSegments[i];
			pSegment = new RtSegment_t ( *pSegment );
			pSegment->m_iLiveRowCount -= int ( dDead[i].GetLength () );
			pSegment->m_pKilledIds = new KlistRefcounted_t ( *pSegment->m_pKilledIds, dDead[i] );
		}
	if ( !dInChunks.IsEmpty () )
		tNew.m_tChunkKills.Add ( dInChunks );
	if ( m_iSavingSegments )
		m_dKilledDuringSave.Append ( dInChunks );
	return iKilled;
}

/// What a vector takes for the live part of two others.
static int64_t EstimateRam ( int64_t iA, int64_t iB, int iAliveA, int iRowsA, int iAliveB, int iRowsB )
{
	return vex::TightRelimit::Relimit ( 0, iA * iAliveA / iRowsA + iB * iAliveB / iRowsB );
}

/// The merges of one commit.
struct RtIndex_t::MemoryMerge_t
{
	vex::Vector_T<SegmentPtr_t> m_dSegments; ///< all but those that are being saved
	int64_t m_iRamLeft = 0;
	int64_t m_iMergedAway = 0;
	/// Each commit adds one. Where the merges have taken it away again, the next ones would do the same at ever higher
	/// costs.
	bool m_bMany = false;
	bool m_bFull = false;
	bool m_bMore = false; ///< larger ones are left
};

/// Up to so many bytes a merge.
void RtIndex_t::MergeSmall ( MemoryMerge_t & tMerge, int64_t iMaxBytes ) const
{
	vex::Vector_T<SegmentPtr_t> & dWorking = tMerge.m_dSegments;
	while ( tMerge.m_iRamLeft > 0 )
	{
		dWorking.Sort ( CmpSegments_fn () );
		if ( dWorking.GetLength () < MIN_SEGMENTS )
			return;
		const SegmentPtr_t pS = dWorking.Last ();
		const SegmentPtr_t pP = dWorking[dWorking.GetLength () - 2];
		const int iRowsS = pS->GetMergeFactor ();
		const int iRowsP = pP->GetMergeFactor ();
		if ( int64_t ( iRowsS ) * 2 < iRowsP && dWorking.GetLength () < MAX_SEGMENTS )
			return;

		int64_t iEstimate = 0;
		bool bTooLong = false;
		auto fnAdd = [&] ( int64_t iS, int64_t iP )
		{
			bTooLong |= iS + iP >= RT_MAX_STREAM;
			if ( !bTooLong )
				iEstimate += EstimateRam ( iS, iP, pS->m_iLiveRowCount, iRowsS, pP->m_iLiveRowCount, iRowsP );
		};
		fnAdd ( pS->m_pStreams->m_dWordStream.GetLength (), pP->m_pStreams->m_dWordStream.GetLength () );
		fnAdd ( pS->m_pStreams->m_dDocStream.GetLength (), pP->m_pStreams->m_dDocStream.GetLength () );
		fnAdd ( pS->m_pStreams->m_dHitStream.GetLength (), pP->m_pStreams->m_dHitStream.GetLength () );
		fnAdd ( pS->m_pRows->m_pTexts->m_dPool.GetLength (), pP->m_pRows->m_pTexts->m_dPool.GetLength () );
		fnAdd ( pS->m_pRows->m_dMvaPool.GetLength (), pP->m_pRows->m_dMvaPool.GetLength () );
		fnAdd ( pS->m_pRows->m_dRowData.GetLength (), pP->m_pRows->m_dRowData.GetLength () );
		fnAdd ( pS->m_pStreams->m_dCheckpointText.GetLength (), pP->m_pStreams->m_dCheckpointText.GetLength () );
		if ( bTooLong || iEstimate > tMerge.m_iRamLeft )
		{
			tMerge.m_bFull |= tMerge.m_iRamLeft + tMerge.m_iMergedAway <= iEstimate && tMerge.m_bMany;
			return;
		}
		const int64_t iBytes = pS->GetUsedRam () + pP->GetUsedRam ();
		tMerge.m_bMore = iBytes > iMaxBytes;
		if ( tMerge.m_bMore )
			return;

		const SegmentPtr_t pMerged = vexMergeSegments ( *pS, *pP, m_tSchema, GetSegmentFormat () );
		tMerge.m_iMergedAway += iBytes;
		dWorking.Resize ( dWorking.GetLength () - 2 );
		if ( !pMerged )
			continue;
		tMerge.m_iRamLeft = std::max<int64_t> ( tMerge.m_iRamLeft - pMerged->GetUsedRam (), 0 );
		dWorking.Add ( pMerged );
	}
}

/// Under the commit lock alone. Updates go on, and the merged segments get them before searches see these.
void RtIndex_t::MergeLarge ( MemoryMerge_t & tMerge )
{
	vex::Vector_T<UpdatedRow_t> dUpdated;
	RtContentsPtr_t pContents;
	int iSaving = 0;
	const auto fnTakeUpdated = [&] // the first call lets updates tell what they change
	{
		CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
		m_pUpdatedRows = &dUpdated;
		pContents = m_pContents;
		iSaving = m_iSavingSegments;
		return std::move ( dUpdated );
	};
	fnTakeUpdated ();
	tMerge.m_dSegments.Reset ();
	for ( int64_t i = iSaving; i < pContents->m_dSegments.GetLength (); i++ )
		tMerge.m_dSegments.Add ( pContents->m_dSegments[i] );
	MergeSmall ( tMerge, INT64_MAX );
	vex::Vector_T<SegmentPtr_t> dMerged;
	for ( const SegmentPtr_t & pSegment : tMerge.m_dSegments )
		if ( !pContents->FindVersion ( *pSegment ) )
			dMerged.Add ( pSegment );

	// each round leaves fewer updates to the next one, and few to the end, when others wait
	for ( int iRound = 0; iRound < 4; iRound++ )
	{
		const vex::Vector_T<UpdatedRow_t> dTaken = fnTakeUpdated ();
		vexRepeatUpdates ( dTaken, pContents->m_dSegments, dMerged, m_tSchema );
	}
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	m_pUpdatedRows = nullptr;
	vexRepeatUpdates ( dUpdated, m_pContents->m_dSegments, dMerged, m_tSchema );
	ContentsChange_c tNew ( *this );
	vex::Vector_T<SegmentPtr_t> dSegments;
	dSegments.Append ( { m_pContents->m_dSegments.Begin (), m_iSavingSegments } );
	for ( const SegmentPtr_t & pSegment : tMerge.m_dSegments )
	{
		const SegmentPtr_t * pNow = m_pContents->FindVersion ( *pSegment );
		dSegments.Add ( pNow ? *pNow : pSegment );
	}
	tNew->m_dSegments.SwapData ( dSegments );
	tNew.Publish ();
}

void RtIndex_t::CountFieldLens ( RtContents_t & tNew ) const
{
	tNew.m_dFieldLens.Reset ();
	if ( !m_tSettings.m_bIndexFieldLengths )
		return;
	FieldLengths_c tLengths ( m_tSchema );
	for ( const SegmentPtr_t & pSegment : tNew.m_dSegments )
	{
		RtRowIterator_t tRows ( *pSegment->m_pRows, pSegment->m_pKilledIds->m_dIds );
		while ( const uint32_t * pRow = tRows.GetNextAliveRow () )
			tLengths.Add ( pRow );
	}
	vex::Vector_T<uint64_t> dKilled = tNew.m_tChunkKills.GetAll ();
	for ( int64_t iChunk = tNew.m_dChunks.GetLength (); iChunk--; )
	{
		const CVexIndex_VLN & tChunk = static_cast<const CVexIndex_VLN &> ( *tNew.m_dChunks[iChunk] );
		if ( const int64_t * pLens = tChunk.GetFieldLens () )
		{
			for ( int i = 0; i < m_tSchema.GetFieldsCount (); i++ )
				tLengths.m_dSums[i] += pLens[i];
			for ( uint64_t uID : dKilled )
				if ( const uint32_t * pRow = tChunk.FindDocinfo ( uID ) )
					tLengths.Subtract ( pRow );
		}
		dKilled.Append ( { tChunk.GetKillList (), tChunk.GetKillListSize () } );
		dKilled.Uniq ();
	}
	tNew.m_dFieldLens = tLengths.m_dSums;
}

/// The log gets it first. Returns how many documents it has killed, or -1 with the reason.
int RtIndex_t::AddTransaction ( const Transaction_t & tChange, MemoryMerge_t & tMerge, CVexString & sError )
{
	constexpr int64_t MAX_BYTES = 1 << 16; // takes 0.1 ms: updates may wait, and few commits have to publish twice
	const SegmentPtr_t & pSegment = tChange.m_pSegment;
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	if ( g_pBinlog &&
		 !g_pBinlog->BinlogCommit ( &m_iTID, GetName (), pSegment.Ptr (), tChange.m_dKilled, m_bKeywords ) )
	{
		vexFail ( sError, "index '%s': the write-ahead log can't be written", GetName () );
		return -1;
	}
	m_iChanges++;
	ContentsChange_c tNew ( *this );
	FieldLengths_c tLengths ( m_tSchema );
	const int iKilled = KillDocuments ( tChange.m_dKilled, *tNew, tLengths );

	vex::Vector_T<SegmentPtr_t> dSegments;
	for ( int64_t i = 0; i < tNew->m_dSegments.GetLength (); i++ )
		( i < m_iSavingSegments ? dSegments : tMerge.m_dSegments ).Add ( tNew->m_dSegments[i] );
	if ( pSegment )
		tMerge.m_dSegments.Add ( pSegment );
	tMerge.m_iRamLeft = GetRamLeft ( tMerge.m_dSegments );
	tMerge.m_bFull = !tMerge.m_iRamLeft;
	tMerge.m_bMany = tMerge.m_dSegments.GetLength () >= MAX_SEGMENTS;
	if ( pSegment )
	{
		for ( int i = 0; i < pSegment->m_iLiveRowCount; i++ )
			tLengths.Add ( pSegment->m_pRows->GetRow ( i ) );
		tNew->m_tTotals.m_iTotalDocuments += pSegment->m_iLiveRowCount;
		MergeSmall ( tMerge, MAX_BYTES );
	}
	for ( const SegmentPtr_t & pLeft : tMerge.m_dSegments )
		if ( pLeft->m_iLiveRowCount )
			dSegments.Add ( pLeft );
	tNew->m_dSegments.SwapData ( dSegments );
	tNew->m_tTotals.m_iTotalDocuments -= iKilled;
	tNew->m_tTotals.m_iTotalBytes += tChange.m_iTextBytes;
	for ( int64_t i = 0; i < tNew->m_dFieldLens.GetLength (); i++ )
		tNew->m_dFieldLens[i] += tLengths.m_dSums[i];
	tNew.Publish ();
	return iKilled;
}

bool RtIndex_t::Publish ( const Transaction_t & tChange, int * pKilled, CVexString & sError )
{
	FreeRetired ();
	MemoryMerge_t tMerge;
	{
		CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
		if ( m_bDropped )
			return CanSave ( sError );
		if ( tChange.m_pSegment && tChange.m_iSettingsVersion != m_iSettingsVersion )
			return vexFail ( sError, "index '%s' was changed since the transaction began", GetName () );
		const int iKilled = AddTransaction ( tChange, tMerge, sError );
		if ( iKilled < 0 )
			return false;
		if ( pKilled )
			*pKilled = iKilled;
		if ( tMerge.m_bMore )
			MergeLarge ( tMerge );
	}

	// one save at a time; later commits see to what is left
	if ( tMerge.m_bFull && m_tRamSaveLock.TimedLock ( 0 ) )
	{
		CVexString sSaveError;
		if ( vexMicroTimer () >= m_tmNextSave && !SaveDiskChunk ( sSaveError ) )
			vexWarning ( "rt: index %s: saving a disk chunk failed: %s", GetName (), sSaveError.scstr () );
		m_tRamSaveLock.Unlock ();
	}
	return true;
}
