// The files beside the disk chunks. Together they show the index after one transaction, the one that ".meta" names:
// whatever changes among them is written whole under other names and then put in place as one, ".meta" last.

#include "base/file.h"
#include "base/file_switch.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "index/binlog.h"
#include "plainindex/plain_index.h"
#include "plainindex/settings_blocks.h"
#include "rt/binlog_files.h"
#include "rt/chunk_files.h"
#include "rt/field_lengths.h"
#include "rt/infix_bloom.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"
#include "rt/rt_module.h"
#include "rt/segment_codecs.h"

#include <cerrno>
#include <cstdlib>
#include <unistd.h>

// Saves a live index to its side files and keeps track of what has been saved. A save copies a
// consistent state under the commit and update locks, writes it to ".new" files after letting
// these go, queues the renames in a FileSwitch_c, and has CommitFiles add the meta file and commit
// them together. Saved then records the state and tells the log how far it is covered. Callers of
// SaveRam hold m_tRamSaveLock, so two saves can't write the same ".new" files at once; the other
// locks come after it, commit before update.
int RtIndex_t::GetChunkNumber ( const CVexIndex & tChunk )
{
	const std::string_view sPath = tChunk.GetFilename ();
	// The number is the digits at the end: for "data/rt.12" the last other character is the dot,
	// so atoi reads "12". A path that ends in no digit gives 0.
	return atoi ( sPath.data () + sPath.find_last_not_of ( "0123456789" ) + 1 );
}

CVexString RtIndex_t::GetNextChunkPath ( const ChunkList_t & dChunks, CVexString & sError ) const
{
	constexpr int MAX_OTHERS = 1000; // on a disk that fails each place looks taken
	// Numbers go on from the last chunk in the list: behind "rt.7" the first try is "rt.8", and
	// the last is "rt.1007".
	const int iFirst = dChunks.IsEmpty () ? m_iFirstChunk : GetChunkNumber ( *dChunks.Last () ) + 1;
	for ( int iChunk = iFirst; iChunk < iFirst + MAX_OTHERS; iChunk++ )
		if ( CVexString sPath = vexFormat ( "%s.%d", m_sFilename.scstr (), iChunk ); !vexIsOtherIndex ( sPath ) )
			return sPath;
	vexFail ( sError, "no place for a chunk behind %s.%d", m_sFilename.scstr (), iFirst );
	return {};
}

RtSavedState_t RtIndex_t::TakeState ( const RtContents_t & tContents ) const
{
	// Marked while the caller still holds its locks, because WriteRamChunk reads the rows and
	// their text pool after these are released.
	for ( const SegmentPtr_t & pSegment : tContents.m_dSegments )
		pSegment->m_pRows->m_bSaving = pSegment->m_pRows->m_pTexts->m_bSaving = true;
	RtSavedState_t tState;
	tState.m_dSegments = tContents.m_dSegments;
	tState.m_dChunkKills = tContents.m_tChunkKills.GetAll ();
	tState.m_tTotals = tContents.m_tTotals;
	tState.m_iTID = m_iTID;
	tState.m_iChanges = m_iChanges;
	return tState;
}

template <typename VECTOR> static void PutVector ( CVexWriter & tWriter, const VECTOR & dValues )
{
	// The length counts elements, not bytes: three 64-bit ids give a 3 and then 24 raw bytes, so a
	// reader must know the element type.
	tWriter.PutDword ( uint32_t ( dValues.GetLength () ) );
	tWriter.PutBytes ( dValues.Begin (), dValues.GetLengthBytes () );
}

/// The file is on the disk then: large ones are written while transactions go on, and put in place while these wait.
static bool Close ( CVexWriter & tWriter, CVexString & sError )
{
	return tWriter.CloseFile () && FileSwitch_c::SyncFile ( tWriter.GetFilename (), sError );
}

// Runs on each way out of the function that owns the object: a failed save leaves no partial file,
// and after a successful switch the name is gone, so the unlink does nothing.
NewFile_t::~NewFile_t ()
{
	::unlink ( m_sPath.scstr () );
}

/// The 64-bit ids flag, the number of the last segment and their count; for each segment what it consists of, each part
/// behind its length; then the field lengths.
bool RtIndex_t::WriteRamChunk ( const RtSavedState_t & tState, CVexString & sError ) const
{
	FieldLengths_c tLengths ( m_tSchema );
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( Path ( "ram.new" ), sError ) )
		return false;
	tWriter.PutDword ( 1 );
	tWriter.PutDword ( uint32_t ( RtSegment_t::m_iSegments.load () ) );
	tWriter.PutDword ( uint32_t ( tState.m_dSegments.GetLength () ) );
	for ( const SegmentPtr_t & pSegment : tState.m_dSegments )
	{
		const RtStreams_t & tStreams = *pSegment->m_pStreams;
		const RtRows_t & tRows = *pSegment->m_pRows;
		tWriter.PutDword ( uint32_t ( pSegment->m_iSerial ) );
		PutVector ( tWriter, tStreams.m_dWordStream );
		// The text exists for a keywords dictionary alone, and nothing in the segment marks its
		// absence: whoever reads the file must know the kind of dictionary first.
		if ( m_bKeywords )
			PutVector ( tWriter, tStreams.m_dCheckpointText );
		tWriter.PutDword ( uint32_t ( tStreams.m_dCheckpointList.GetLength () ) );
		for ( const RtWordCheckpoint_t & tCheckpoint : tStreams.m_dCheckpointList )
		{
			tWriter.PutOffset ( tCheckpoint.m_iWordPos );
			tWriter.PutOffset ( int64_t ( tCheckpoint.m_uWordKey ) );
		}
		PutVector ( tWriter, tStreams.m_dDocStream );
		PutVector ( tWriter, tStreams.m_dHitStream );
		// Field lengths are summed over live rows, while the row data below is written whole, dead
		// rows included. The killed ids that follow tell them apart.
		RtRowIterator_t tAlive ( tRows, pSegment->m_pKilledIds->m_dIds );
		while ( const uint32_t * pRow = tAlive.GetNextAliveRow () )
			tLengths.Add ( pRow );
		tWriter.PutDword ( uint32_t ( tRows.m_iRowCount ) );
		tWriter.PutDword ( uint32_t ( pSegment->m_iLiveRowCount ) );
		PutVector ( tWriter, tRows.m_dRowData );
		PutVector ( tWriter, pSegment->m_pKilledIds->m_dIds );
		PutVector ( tWriter, tRows.m_pTexts->m_dPool );
		PutVector ( tWriter, tRows.m_dMvaPool );
		PutVector ( tWriter, tStreams.m_dBloomWords );
	}
	tWriter.PutDword ( uint32_t ( m_tSchema.GetFieldsCount () ) );
	tWriter.PutBytes ( tLengths.m_dSums.Begin (), m_tSchema.GetFieldsCount () * int64_t ( sizeof ( int64_t ) ) );
	return Close ( tWriter, sError );
}

bool RtIndex_t::WriteKillList ( const RtSavedState_t & tState, CVexString & sError ) const
{
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( Path ( "kill.new" ), sError ) )
		return false;
	tWriter.PutDword ( uint32_t ( tState.m_dChunkKills.GetLength () ) );
	uint64_t uLast = 0;
	for ( uint64_t uID : tState.m_dChunkKills )
		tWriter.ZipOffset ( uID - std::exchange ( uLast, uID ) );
	return Close ( tWriter, sError );
}

// The setup is a parameter because a change of settings or attributes writes the new one here
// before the index itself takes it over.
bool RtIndex_t::WriteMeta ( const RtSavedState_t & tState, const ChunkList_t & dChunks,
	const CVexReconfigureSetup & tSetup, CVexString & sError ) const
{
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( Path ( "meta.new" ), sError ) )
		return false;
	vex::Vector_T<uint32_t> dNumbers;
	for ( const ChunkPtr_t & pChunk : dChunks )
		dNumbers.Add ( uint32_t ( GetChunkNumber ( *pChunk ) ) );
	tWriter.PutDword ( RT_META_MAGIC );
	tWriter.PutDword ( RT_META_VERSION );
	tWriter.PutDword ( uint32_t ( dNumbers.GetLength () ) );
	// Kept besides the chunk numbers, since GetNextChunkPath starts from it when there are no
	// chunks.
	tWriter.PutDword ( uint32_t ( m_iFirstChunk ) );
	tWriter.PutDword ( uint32_t ( tState.m_tTotals.m_iTotalDocuments ) );
	tWriter.PutOffset ( tState.m_tTotals.m_iTotalBytes );
	// The number from the state, not the present m_iTID: transactions may have been committed
	// since the state was taken, and they are not in these files.
	tWriter.PutOffset ( tState.m_iTID );
	SaveTexts ( tWriter, tSetup );
	tWriter.PutDword ( uint32_t ( m_iCheckpointStep ) );
	tWriter.PutDword ( uint32_t ( tSetup.m_pTokenizer->GetMaxCodepointLength () ) );
	tWriter.PutByte ( BLOOM_PER_ENTRY_VALS_COUNT );
	tWriter.PutByte ( BLOOM_HASHES_COUNT );
	SaveFieldFilterSettings ( tWriter, tSetup.m_pFieldFilter.Ptr () );
	PutVector ( tWriter, dNumbers );
	return Close ( tWriter, sError );
}

bool RtIndex_t::CommitFiles ( FileSwitch_c & tSwitch, const RtSavedState_t & tState, const ChunkList_t & dChunks,
	const CVexReconfigureSetup & tSetup, CVexString & sError ) const
{
	const NewFile_t tMeta{ Path ( "meta.new" ) };
	// Queued after the moves of the caller, so that ".meta" comes last. The file need not exist
	// yet, as nothing moves before Commit.
	tSwitch.Move ( tMeta.m_sPath, Path ( "meta" ), true );
	// Files of a lost index must be set aside before Commit, which would put the new ones in their
	// places.
	return ( !m_bNew || KeepLostFiles ( sError ) ) && WriteMeta ( tState, dChunks, tSetup, sError ) &&
		   tSwitch.Commit ( sError );
}

/// Of an index that has lost its ".meta": whoever finds that file again has all documents back.
bool RtIndex_t::KeepLostFiles ( CVexString & sError ) const
{
	// A new index whose chunk numbers start above 0 counts as lost even when neither file below
	// exists, so the advice is still logged.
	bool bLost = m_iFirstChunk > 0;
	for ( const char * sExt : { "ram", "kill" } )
	{
		const CVexString sFile = Path ( sExt );
		if ( IsMissing ( sFile ) )
			continue;
		const CVexString sKept = GetKeptName ( sFile, "lost" );
		if ( vex::rename ( sFile.scstr (), sKept.scstr () ) )
			return vexFail (
				sError, "rename %s to %s failed: %s", sFile.scstr (), sKept.scstr (), strerrorm ( errno ) );
		vexWarning ( "index '%s': %s of the lost index is now %s", GetName (), sFile.scstr (), sKept.scstr () );
		bLost = true;
	}
	// beside the old ".meta" the new ones would show some documents twice, and hide others
	if ( bLost )
		vexWarning (
			"index '%s': to have the lost documents back in place of the new ones, while no server runs, delete "
			"%s and %s, give the kept files these names again, and put the lost %s back",
			GetName (), Path ( "ram" ).scstr (), Path ( "kill" ).scstr (), Path ( "meta" ).scstr () );
	return true;
}

bool RtIndex_t::WriteFirstMeta ( CVexString & sError )
{
	FileSwitch_c tSwitch ( m_sFilename );
	// Names no chunks and moves no other file. For an index that already has its ".meta" this does
	// nothing and succeeds.
	if ( m_bNew && !CommitFiles ( tSwitch, GetSaved (), {}, GetSetup (), sError ) )
		return false;
	m_bNew = false;
	return true;
}

/// The log does not tell how its documents were made: without ".meta", an index whose section has changed when the
/// server starts again would take them for its own.
bool RtIndex_t::PrepareForLog ( CVexString & sError )
{
	if ( !m_bNew || !g_pBinlog || !g_pBinlog->IsActive () )
		return true;
	// Keeps a save from writing "meta.new" at the same time. If that save came first,
	// WriteFirstMeta finds m_bNew cleared and writes nothing.
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	return CanSave ( sError ) && WriteFirstMeta ( sError );
}

void RtIndex_t::Saved ( RtSavedState_t tState )
{
	// Later comparisons need the numbers alone; holding on to the segments would keep their memory
	// in use.
	tState.m_dSegments.Reset ();
	m_tSaved = std::move ( tState );
	m_bNew = false;
	m_tmLastSave = vexMicroTimer ();
	// Ends the delay that NoteFailedSave set.
	m_tmNextSave = 0;
	m_sLoadFault = nullptr;
	// Comes after the files are in place: until then the log is what a restart would need for
	// these transactions.
	if ( g_pBinlog )
		g_pBinlog->NotifyIndexFlush ( GetName (), m_tSaved.m_iTID );
}

bool RtIndex_t::SaveAttrs ( const CVexIndex & tIndex, CVexString & sError ) const
{
	const CVexIndex_VLN & tChunk = static_cast<const CVexIndex_VLN &> ( tIndex );
	FileSwitch_c tSwitch ( tChunk.GetFilename () );
	CVexIndex_VLN::SaveState_t tState;
	bool bSaved;
	{
		// Held for the preparation but not for the commit, so updates need not wait for the disk.
		CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
		bSaved = tChunk.PrepareSave ( tSwitch, tState, sError, &m_tUpdateLock );
	}
	// A status of 0 means that there is nothing to put in place, which counts as success.
	// FinishSave is called either way and learns the outcome.
	bSaved = bSaved && ( !tState.m_uStatus || tSwitch.Commit ( sError ) );
	tChunk.FinishSave ( tState, bSaved );
	return bSaved;
}

bool RtIndex_t::SaveChunkAttrs ( CVexString & sError ) const
{
	bool bSaved = true;
	// Cleared before saving, not after: an update that comes meanwhile sets its bits again and
	// they survive. After a failure the old bits are added back.
	const uint32_t uDirty = m_uDirtyAttrs.exchange ( 0 );
	for ( const ChunkPtr_t & pChunk : GetChunks () )
		bSaved &= SaveAttrs ( *pChunk, sError );
	if ( !bSaved )
		m_uDirtyAttrs |= uDirty;
	return bSaved;
}

// Reconfigure calls this with the update lock held, which SaveAttrs would take itself. No update
// can slip in, so the flags are simply cleared at the end.
bool RtIndex_t::SaveLastAttrs ( CVexString & sError ) const
{
	bool bSaved = true;
	for ( const ChunkPtr_t & pChunk : m_pContents->m_dChunks )
		bSaved &= pChunk->SaveAttributes ( sError );
	if ( bSaved )
		m_uDirtyAttrs = 0;
	return bSaved;
}

int64_t RtIndex_t::GetFlushAge () const
{
	CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
	CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
	// The result is the time of the last save, not a duration; 0 means that nothing has changed
	// since.
	return m_iChanges > m_tSaved.m_iChanges ? m_tmLastSave.load () : 0;
}

void RtIndex_t::ProhibitSave ()
{
	Drop (
		[this]
		{
			// Taking all these locks waits for a running optimize, save, commit or update to end.
			// CheckRamFlush tests the flag under the save lock, so it starts no save afterwards.
			const OptimizeStop_c tStop ( m_iOptimizeStops, m_tMaintenanceLock );
			CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
			CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
			CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
			m_bDropped = true;
		} );
}

void RtIndex_t::NoteFailedSave ()
{
	// Ten seconds in microseconds, during which CheckRamFlush doesn't try again.
	m_tmNextSave = vexMicroTimer () + 10000000;
}

void RtIndex_t::CheckRamFlush ()
{
	FreeRetired (); // the last search may have ended since
	// Whole seconds: with a period of 60, an age of 59.9 seconds counts as 59 and is too early.
	if ( ( vexMicroTimer () - m_tmLastSave ) / 1000000 < GetRtFlushPeriod () )
		return;
	// Doesn't wait: when someone else holds the lock, this round is skipped.
	if ( !m_tRamSaveLock.TimedLock ( 0 ) )
		return;
	CVexString sError;
	if ( !m_bDropped && !m_bCheckMode && vexMicroTimer () >= m_tmNextSave && !SaveRam ( true, sError ) )
	{
		NoteFailedSave ();
		vexWarning ( "rt: index %s: ramchunk save FAILED! (error=%s)", GetName (), sError.scstr () );
	}
	m_tRamSaveLock.Unlock ();
}

bool RtIndex_t::ForceRamFlush ( bool bPeriodic, CVexString & sError )
{
	// Waits for the lock, and heeds neither the flush period nor the delay after a failure. The
	// flag bPeriodic just changes the word in the log message.
	CVexScopedLock<CVexMutex> tSave ( m_tRamSaveLock );
	return SaveRam ( bPeriodic, sError );
}

bool RtIndex_t::SaveRam ( bool bPeriodic, CVexString & sError )
{
	if ( !CanSave ( sError ) )
		return false;
	const int64_t tmStart = vexMicroTimer ();
	RtSavedState_t tState;
	{
		CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
		CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
		// With an active log, equal transaction numbers mean that there is nothing to write.
		// Without one the files are written each time.
		if ( g_pBinlog && g_pBinlog->IsActive () && m_tSaved.m_iTID >= m_iTID )
			return true;
		// Both locks are held, so that segments, killed ids, totals and transaction number belong
		// to the same moment.
		tState = TakeState ( *m_pContents );
	}
	const NewFile_t tRam{ Path ( "ram.new" ) };
	const NewFile_t tKills{ Path ( "kill.new" ) };
	// The slow part, done while commits and updates go on. A failure here leaves the files in
	// place as they were, since nothing has been switched yet.
	if ( !WriteRamChunk ( tState, sError ) || !WriteKillList ( tState, sError ) || !SaveChunkAttrs ( sError ) )
		return false;
	int64_t iRam = 0;
	for ( const SegmentPtr_t & pSegment : tState.m_dSegments )
		iRam += pSegment->GetUsedRam ();
	FileSwitch_c tSwitch ( m_sFilename );
	tSwitch.Move ( tRam.m_sPath, Path ( "ram" ), true );
	tSwitch.Move ( tKills.m_sPath, Path ( "kill" ), true );
	if ( !CommitFiles ( tSwitch, tState, GetChunks (), GetSetup (), sError ) )
		return false;
	int64_t iLastTID, iTID;
	// Read before Saved overwrites it, as is the last transaction number below.
	const int64_t tmLast = m_tmLastSave;
	{
		CVexScopedLock<CVexMutex> tCommit ( m_tCommitLock );
		{
			CVexScopedLock<CVexMutex> tUpdate ( m_tUpdateLock );
			// May be higher than the number just saved, as commits went on during the writing.
			iTID = m_iTID;
		}
		iLastTID = m_tSaved.m_iTID;
		Saved ( std::move ( tState ) );
	}
	const int64_t tmNow = vexMicroTimer ();
	// Times are in microseconds: 2345678 is shown as 2.345 sec.
	vexInfo ( "rt: index %s: ramchunk saved ok (mode=%s, last TID=%li, current TID=%li, ram=%d.%03d Mb, time delta=%d "
			  "sec, took=%d.%03d sec)",
		GetName (), bPeriodic ? "periodic" : "forced", long ( iLastTID ), long ( iTID ), int ( iRam >> 20 ),
		int ( ( iRam >> 10 ) % 1000 ), int ( ( tmNow - tmLast ) / 1000000 ), int ( ( tmNow - tmStart ) / 1000000 ),
		int ( ( tmNow - tmStart ) / 1000 % 1000 ) );
	return true;
}
