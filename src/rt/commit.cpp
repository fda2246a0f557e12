// A transaction becomes part of the index.

#include "base/bitvec.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "index/binlog.h"
#include "plainindex/plain_index.h"
#include "rt/field_lengths.h"
#include "rt/infix_bloom.h"
#include "rt/merge_segments.h"
#include "rt/rt_index.h"

#include <algorithm>

namespace
{
/// Below this number of segments searches are fast enough; from the second one on even uneven segments are merged.
constexpr int MIN_SEGMENTS = 24;
constexpr int MAX_SEGMENTS = 32;
/// Longer streams could not be loaded again.
constexpr int64_t MAX_STREAM = 1789569664;
/// Texts of one chunk are found by 32-bit offsets.
constexpr int64_t MAX_TEXTS = int64_t ( 15 ) << 28;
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
		BuildSegmentInfixes ( *pSegment, pAccum->GetFormat () );
	const vex::Vector_T<uint64_t> dKilled = pAccum->GetKilledIds ();
	const Transaction_t tChange{ pSegment, dKilled, pAccum->GetSettingsVersion (), pAccum->m_iTextBytes };
	pAccum->Cleanup ();
	return dKilled.IsEmpty () || ( WriteFirstMeta ( sError ) && Publish ( tChange, pKilled, sError ) );
}

bool RtIndex_t::CommitReplayable (
	const SegmentPtr_t & pSegment, const vex::Vector_T<uint64_t> & dKilled, int * pKilled, CVexString & sError )
{
	if ( pSegment ) // the log has no infixes
		BuildSegmentInfixes ( *pSegment, GetSegmentFormat () );
	return Publish ( { pSegment, dKilled, m_iSettingsVersion }, pKilled, sError );
}

void RtIndex_t::FreeRetired ()
{
	for ( int64_t i = m_dRetiredSegments.GetLength (); i--; )
		if ( m_dRetiredSegments[i]->GetRefcount () == 1 )
			m_dRetiredSegments.RemoveFast ( i );
}

/// Replaced segments and those that are being saved don't count: nothing here can free them.
int64_t RtIndex_t::GetRamLeft ( const vex::Vector_T<PendingSegment_t> & dWorking ) const
{
	int64_t iLeft = m_iRamBudget;
	int64_t iTexts = 0;
	for ( const PendingSegment_t & tPending : dWorking )
	{
		iLeft -= tPending.m_tView.m_pSegment->GetUsedRam ();
		iTexts += tPending.m_tView.m_pRows->m_pTexts->m_dPool.GetLength ();
	}
	return iTexts > MAX_TEXTS ? 0 : std::max<int64_t> ( iLeft, 0 );
}

/// Marks them as dead in these segments and subtracts their lengths. Tells how many of them were alive, and which ones
/// disk chunks must hear of.
int RtIndex_t::KillDocuments ( const vex::Vector_T<uint64_t> & dKilled, vex::Vector_T<PendingSegment_t> & dPending,
	vex::Vector_T<uint64_t> & dInChunks, FieldLengths_c & tLengths ) const
{
	int iKilled = 0;
	vex::Vector_T<vex::Vector_T<uint64_t>> dDead ( dPending.GetLength () );
	for ( uint64_t uID : dKilled )
	{
		int64_t iPlace = dPending.GetLength () - 1;
		while ( iPlace >= 0 && !dPending[iPlace].m_tView.FindAliveRow ( uID ) )
			iPlace--;
		int64_t iChunk;
		const uint32_t * pRow =
			iPlace < 0 ? FindInChunks ( uID, iChunk ) : dPending[iPlace].m_tView.FindAliveRow ( uID );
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
			dPending[i].m_iLiveRows -= int ( dDead[i].GetLength () );
			dDead[i].Append ( dPending[i].m_tView.m_pKilledIds->m_dIds );
			dDead[i].Sort ();
			dPending[i].m_tView.m_pKilledIds = new KlistRefcounted_t ( dDead[i] );
		}
	return iKilled;
}

const uint32_t * RtIndex_t::FindInChunks ( uint64_t uID, int64_t & iChunk ) const
{
	if ( m_tChunkKills.Contains ( uID ) )
		return nullptr;
	for ( iChunk = m_dDiskChunkList.GetLength (); iChunk--; )
	{
		const CVexIndex_VLN & tChunk = static_cast<const CVexIndex_VLN &> ( *m_dDiskChunkList[iChunk] );
		if ( const uint32_t * pRow = tChunk.FindDocinfo ( uID ) )
			return pRow;
		const uint64_t * pKilled = tChunk.GetKillList ();
		if ( std::binary_search ( pKilled, pKilled + tChunk.GetKillListSize (), uID ) )
			return nullptr;
	}
	return nullptr;
}

/// What a vector takes for the live part of two others.
static int64_t EstimateRam ( int64_t iA, int64_t iB, int iAliveA, int iRowsA, int iAliveB, int iRowsB )
{
	return vex::TightRelimit::Relimit ( 0, iA * iAliveA / iRowsA + iB * iAliveB / iRowsB );
}

void RtIndex_t::MergeSmall ( vex::Vector_T<PendingSegment_t> & dWorking, int64_t & iRamLeft, bool & bFull )
{
	int64_t iMergedAway = 0;
	// Each commit adds one. Where the loop has taken it away again, the next ones would do the same at ever higher
	// costs.
	const bool bMany = dWorking.GetLength () >= MAX_SEGMENTS;
	while ( iRamLeft > 0 )
	{
		dWorking.Sort ( CmpSegments_fn () );
		if ( dWorking.GetLength () < MIN_SEGMENTS )
			return;
		const PendingSegment_t & tSmall = dWorking.Last ();
		const PendingSegment_t & tNext = dWorking[dWorking.GetLength () - 2];
		const RtSegment_t & tS = *tSmall.m_tView.m_pSegment;
		const RtSegment_t & tP = *tNext.m_tView.m_pSegment;
		if ( int64_t ( tS.m_iRowCount ) * 2 < tP.m_iRowCount && dWorking.GetLength () < MAX_SEGMENTS )
			return;

		int64_t iEstimate = 0;
		bool bTooLong = false;
		auto fnAdd = [&] ( int64_t iS, int64_t iP )
		{
			bTooLong |= iS + iP >= MAX_STREAM;
			if ( !bTooLong )
				iEstimate +=
					EstimateRam ( iS, iP, tSmall.m_iLiveBefore, tS.m_iRowCount, tNext.m_iLiveBefore, tP.m_iRowCount );
		};
		fnAdd ( tS.m_dWordStream.GetLength (), tP.m_dWordStream.GetLength () );
		fnAdd ( tS.m_dDocStream.GetLength (), tP.m_dDocStream.GetLength () );
		fnAdd ( tS.m_dHitStream.GetLength (), tP.m_dHitStream.GetLength () );
		fnAdd ( tS.m_pRows->m_pTexts->m_dPool.GetLength (), tP.m_pRows->m_pTexts->m_dPool.GetLength () );
		fnAdd ( tS.m_pRows->m_dMvaPool.GetLength (), tP.m_pRows->m_dMvaPool.GetLength () );
		fnAdd ( tS.m_pRows->m_dRowData.GetLength (), tP.m_pRows->m_dRowData.GetLength () );
		fnAdd ( tS.m_dCheckpointText.GetLength (), tP.m_dCheckpointText.GetLength () );
		if ( bTooLong || iEstimate > iRamLeft )
		{
			bFull |= iRamLeft + iMergedAway <= iEstimate && bMany;
			return;
		}

		PendingSegment_t tMerged;
		SegmentPtr_t pMerged = vexMergeSegments ( tSmall.m_tView, tNext.m_tView, m_tSchema, GetSegmentFormat () );
		for ( int i = 0; i < 2; i++ )
		{
			iMergedAway += dWorking.Last ().m_tView.m_pSegment->GetUsedRam ();
			m_dRetiredSegments.Add ( dWorking.Last ().m_tView.m_pSegment );
			dWorking.Resize ( dWorking.GetLength () - 1 );
		}
		if ( !pMerged )
			continue;
		iRamLeft = std::max<int64_t> ( iRamLeft - pMerged->GetUsedRam (), 0 );
		tMerged.m_tView = RtSegmentView_t ( pMerged );
		tMerged.m_iLiveRows = tMerged.m_iLiveBefore = pMerged->m_iRowCount;
		dWorking.Add ( std::move ( tMerged ) );
	}
}

/// Of the segments and of these chunks. The ids are dead in all chunks.
vex::Vector_T<int64_t> RtIndex_t::CountFieldLens ( const ChunkList_t & dChunks, vex::Vector_T<uint64_t> dKilled ) const
{
	FieldLengths_c tLengths ( m_tSchema );
	if ( m_tSchema.GetAttrId_FirstFieldLen () >= 0 )
	{
		for ( const SegmentPtr_t & pSegment : m_dSegments )
			for ( int i = 0; i < pSegment->m_iRowCount; i++ )
				if ( const uint32_t * pRow = pSegment->m_pRows->GetRow ( i );
					 !pSegment->m_pKilledIds->Contains ( vexRowDocid ( pRow ) ) )
					tLengths.Add ( pRow );
		for ( int64_t iChunk = dChunks.GetLength (); iChunk--; )
		{
			const CVexIndex_VLN & tChunk = static_cast<const CVexIndex_VLN &> ( *dChunks[iChunk] );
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
	}
	tLengths.m_dSums.Resize ( VEX_MAX_FIELDS );
	std::fill ( tLengths.m_dSums.begin () + m_tSchema.GetFieldsCount (), tLengths.m_dSums.end (), 0 );
	return tLengths.m_dSums;
}

bool RtIndex_t::Publish ( const Transaction_t & tChange, int * pKilled, CVexString & sError )
{
	const SegmentPtr_t & pSegment = tChange.m_pSegment;
	const vex::Vector_T<uint64_t> & dKilled = tChange.m_dKilled;
	int iKilled = 0;
	bool bFull = false;
	{
		CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
		if ( m_bDropped )
			return CanSave ( sError );
		if ( pSegment && tChange.m_iSettingsVersion != m_iSettingsVersion )
			return vexFail ( sError, "index '%s' was changed since the transaction began", GetName () );
		CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
		if ( g_pBinlog && !g_pBinlog->BinlogCommit ( &m_iTID, GetName (), pSegment.Ptr (), dKilled, m_bKeywords ) )
			return vexFail ( sError, "index '%s': the write-ahead log can't be written", GetName () );

		m_iChanges++;
		// Everything is prepared first and published at once, so that no search sees half of a transaction.
		vex::Vector_T<PendingSegment_t> dOld;
		for ( const SegmentPtr_t & pOld : m_dSegments )
			dOld.Add ( { RtSegmentView_t ( pOld ), pOld->m_iLiveRowCount, pOld->m_iLiveRowCount } );
		FieldLengths_c tLengths ( m_tSchema );
		for ( int i = 0; pSegment && i < pSegment->m_iRowCount; i++ )
			tLengths.Add ( pSegment->m_pRows->GetRow ( i ) );
		vex::Vector_T<uint64_t> dInChunks;
		iKilled = KillDocuments ( dKilled, dOld, dInChunks, tLengths );

		FreeRetired ();
		vex::Vector_T<PendingSegment_t> dWorking;
		for ( int64_t i = m_iSavingSegments; i < dOld.GetLength (); i++ )
			dWorking.Add ( dOld[i] );
		if ( pSegment )
			dWorking.Add ( { RtSegmentView_t ( pSegment ), pSegment->m_iRowCount, pSegment->m_iRowCount } );
		int64_t iRamLeft = GetRamLeft ( dWorking );
		bFull = !iRamLeft;
		if ( pSegment )
			MergeSmall ( dWorking, iRamLeft, bFull );

		vex::Vector_T<SegmentPtr_t> dSegments;
		for ( int i = 0; i < m_iSavingSegments; i++ )
			dSegments.Add ( m_dSegments[i] );
		for ( const PendingSegment_t & tPending : dWorking )
			( tPending.m_iLiveRows ? dSegments : m_dRetiredSegments ).Add ( tPending.m_tView.m_pSegment );
		CVexKilllist tChunkKills = m_tChunkKills;
		if ( !dInChunks.IsEmpty () )
			tChunkKills.Add ( dInChunks );
		{
			const ListChange_c tChange ( *this );
			for ( vex::Vector_T<PendingSegment_t> * pPending : { &dOld, &dWorking } )
				for ( PendingSegment_t & tPending : *pPending )
				{
					tPending.m_tView.m_pSegment->m_pKilledIds = tPending.m_tView.m_pKilledIds;
					tPending.m_tView.m_pSegment->m_iLiveRowCount = tPending.m_iLiveRows;
				}
			m_dSegments.SwapData ( dSegments );
			m_tChunkKills = tChunkKills;
			m_tTotals.m_iTotalDocuments += ( pSegment ? pSegment->m_iRowCount : 0 ) - iKilled;
			for ( int64_t i = 0; i < tLengths.m_dSums.GetLength (); i++ )
				m_dFieldLens[i] += tLengths.m_dSums[i];
		}
		if ( m_iSavingSegments )
			m_dKilledDuringSave.Append ( dInChunks );
		m_tTotals.m_iTotalBytes += tChange.m_iTextBytes;
	}
	if ( pKilled )
		*pKilled = iKilled;

	// one save at a time; the next commit sees to what is left
	if ( bFull && m_tRamSaveLock.TimedLock ( 0 ) )
	{
		CVexString sSaveError;
		if ( vexMicroTimer () >= m_tmNextSave && !SaveDiskChunk ( sSaveError ) )
			vexWarning ( "rt: index %s: saving a disk chunk failed: %s", GetName (), sSaveError.scstr () );
		m_tRamSaveLock.Unlock ();
	}
	return true;
}
