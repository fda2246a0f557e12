/*
 * Turns changes of an index into the bytes of log records and repeats them from there. For each
 * kind a function writes the fields, and a LogRecord_i class takes them back in the same order in
 * Read() and carries them out in Apply(); whoever edits one side has to edit the other. Read()
 * needs no index and judges only the bytes, while Apply() finds out whether the index can take the
 * change. CreateLogRecord() picks the class for a kind. Marker, kind, index number and checksum
 * are not put in here.
 */
#include "rt/binlog_records.h"

#include "base/json/bson_check.h"
#include "index/attr_update.h"
#include "plainindex/index_header.h"
#include "plainindex/pool_attrs.h"
#include "plainindex/settings_blocks.h"
#include "rt/binlog_bytes.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"
#include "rt/stored_query.h"

#include <climits>

static Replayed_e MadeIf ( bool bDone )
{
	return bDone ? Replayed_e::MADE : Replayed_e::FAILED;
}

BinlogRecord_c MakeCommitRecord ( const RtSegment_t * pSegment, const vex::Vector_T<uint64_t> & dKilled )
{
	BinlogRecord_c tOut;
	// A missing or empty segment leaves just a zero, so that a record can consist of deletions
	// alone: with two killed ids it has 1 + 1 + 16 = 18 bytes.
	tOut.ZipOffset ( pSegment ? uint64_t ( pSegment->m_pRows->m_iRowCount ) : 0 );
	if ( pSegment && pSegment->m_pRows->m_iRowCount )
	{
		const RtStreams_t & tStreams = *pSegment->m_pStreams;
		tOut.PutVector ( tStreams.m_dWordStream );
		tOut.ZipOffset ( uint64_t ( tStreams.m_dCheckpointList.GetLength () ) );
		// One by one and zipped, so that the record doesn't depend on how RtWordCheckpoint_t lies
		// in memory.
		for ( const RtWordCheckpoint_t & tCheckpoint : tStreams.m_dCheckpointList )
		{
			tOut.ZipOffset ( uint64_t ( tCheckpoint.m_iWordPos ) );
			tOut.ZipOffset ( tCheckpoint.m_uWordKey );
		}
		tOut.PutVector ( tStreams.m_dDocStream );
		tOut.PutVector ( tStreams.m_dHitStream );
		tOut.PutVector ( pSegment->m_pRows->m_dRowData );
		tOut.PutVector ( pSegment->m_pRows->m_pTexts->m_dPool );
		tOut.PutVector ( pSegment->m_pRows->m_dMvaPool );
		tOut.PutVector ( tStreams.m_dCheckpointText );
	}
	tOut.PutVector ( dKilled );
	return tOut;
}

namespace
{
class CommitRecord_c : public LogRecord_i
{
public:
	bool Read ( BinlogReader_c & tIn ) override
	{
		const uint64_t uRows = tIn.UnzipOffset ();
		if ( uRows > INT_MAX || ( uRows && !ReadSegment ( int ( uRows ), tIn ) ) )
			return false;
		tIn.GetVector ( m_dKilled );
		return !tIn.IsEof ();
	}
	const char * GetName () const override { return "commit"; }
	int GetRows () const override { return m_pSegment ? m_pSegment->m_pRows->m_iRowCount : 0; }
	// Deletions without a segment fit any RtIndex_t. ForceDiskChunk() stands last in the condition
	// below, so it runs only for a segment above the limit and not in an index that is only
	// checked.
	Replayed_e Apply ( CVexIndex & tIndex, CVexString & sError ) override
	{
		RtIndex_t * pLive = dynamic_cast<RtIndex_t *> ( &tIndex );
		if ( !pLive || ( m_pSegment && !Fits ( *pLive ) ) )
			return Replayed_e::UNFIT;
		if ( !pLive->CommitReplayable ( m_pSegment, m_dKilled, nullptr, sError ) )
			return Replayed_e::FAILED;
		// nothing limited the transactions of earlier servers: such a segment can be a disk chunk, but not be saved and
		// loaded as memory
		return MadeIf ( !m_pSegment || m_pSegment->GetUsedRam () <= RtAccum_t::m_iMaxBytes || pLive->IsOnlyChecked () ||
						pLive->ForceDiskChunk ( sError ) );
	}

private:
	SegmentPtr_t m_pSegment;
	vex::Vector_T<uint64_t> m_dKilled;

	bool Fits ( const RtIndex_t & tIndex ) const
	{
		// words of dict=keywords have texts at their checkpoints
		const RtStreams_t & tStreams = *m_pSegment->m_pStreams;
		// With keywords there must be texts, without them none. A segment that has no checkpoints
		// gives nothing to judge by and passes.
		const bool bWords = tStreams.m_dCheckpointList.IsEmpty () ||
							tStreams.m_dCheckpointText.IsEmpty () != tIndex.GetSegmentFormat ().m_bKeywords;
		const CVexSchema & tSchema = tIndex.GetInternalSchema ();
		// FitsSchema() has to come before HasSoundJson(), which reads the rows at places that this
		// schema gives.
		return bWords && m_pSegment->m_pRows->FitsSchema ( tSchema ) && HasSoundJson ( tSchema );
	}
	/// What was a text or a number could be anything else to readers of JSON.
	bool HasSoundJson ( const CVexSchema & tSchema ) const
	{
		const RtRows_t & tRows = *m_pSegment->m_pRows;
		// The type is tested in the loop condition, so other string attributes take no round. A
		// place of 0 means that the row has no value, and is skipped.
		for ( int iAttr : vexStringAttrs ( tSchema ) )
			for ( int i = 0; i < tRows.m_iRowCount && tSchema.GetAttr ( iAttr ).m_eAttrType == VEX_ATTR_JSON; i++ )
			{
				VecTraits_T<const uint8_t> dBlob;
				CVexString sError;
				const uint64_t uPlace =
					GetRowAttr ( vexRowAttrs ( tRows.GetRow ( i ) ), tSchema.GetAttr ( iAttr ).m_tLocator );
				if ( uPlace &&
					 !( vexGetPoolValue ( tRows.m_pTexts->m_dPool, uPlace, dBlob ) && vexCheckBson ( dBlob, sError ) ) )
					return false;
			}
		return true;
	}
	bool ReadSegment ( int iRows, BinlogReader_c & tIn )
	{
		m_pSegment = new RtSegment_t;
		RtStreams_t & tStreams = *m_pSegment->m_pStreams;
		RtRows_t & tRows = *m_pSegment->m_pRows;
		tIn.GetVector ( tStreams.m_dWordStream );
		uint64_t uCheckpoints = tIn.UnzipOffset ();
		// A checkpoint takes at least two bytes, one for each zipped number, so a count too large
		// for the rest of the record ends the loop early.
		for ( ; tIn.HasRoom ( uCheckpoints, 2 ) && uCheckpoints; uCheckpoints-- )
		{
			RtWordCheckpoint_t & tCheckpoint = tStreams.m_dCheckpointList.Add ();
			tCheckpoint.m_iWordPos = int ( tIn.UnzipOffset () );
			tCheckpoint.m_uWordKey = tIn.UnzipOffset ();
		}
		tIn.GetVector ( tStreams.m_dDocStream );
		tIn.GetVector ( tStreams.m_dHitStream );
		tIn.GetVector ( tRows.m_dRowData );
		tIn.GetVector ( tRows.m_pTexts->m_dPool );
		tIn.GetVector ( tRows.m_dMvaPool );
		tIn.GetVector ( tStreams.m_dCheckpointText );
		m_pSegment->m_iLiveRowCount = tRows.m_iRowCount = iRows;
		// The stride is not in the record: 3 rows with 12 elements give 4. With 13 the division
		// gives 4 as well, but 3 * 4 is not 13 and the record is refused. Read() calls this only
		// with at least one row, so nothing is divided by zero.
		tRows.m_iStride = int ( tRows.m_dRowData.GetLength () / iRows );
		return tRows.m_dRowData.GetLength () == int64_t ( iRows ) * tRows.m_iStride;
	}
};
} // namespace

BinlogRecord_c MakeUpdateRecord ( const CVexAttrUpdate & tUpd )
{
	BinlogRecord_c tOut;
	tOut.ZipOffset ( uint64_t ( tUpd.m_dAttributes.GetLength () ) );
	for ( int64_t i = 0; i < tUpd.m_dAttributes.GetLength (); i++ )
	{
		tOut.PutString ( tUpd.m_dAttributes[i].cstr () );
		tOut.ZipOffset ( uint32_t ( tUpd.m_dTypes[i] ) );
	}
	tOut.PutVector ( tUpd.m_dPool );
	vex::Vector_T<uint64_t> dIds = tUpd.m_dDocids;
	// An update may name a row by its address, which means nothing to a later server, so the id is
	// taken from the row. Where there is no address the given id stays.
	for ( int64_t i = 0; i < dIds.GetLength (); i++ )
		if ( i < tUpd.m_dRows.GetLength () && tUpd.m_dRows[i] )
			dIds[i] = vexRowDocid ( tUpd.m_dRows[i] );
	tOut.PutVector ( dIds );
	tOut.PutVector ( tUpd.m_dRowOffset );
	return tOut;
}

namespace
{
class UpdateRecord_c : public LogRecord_i
{
public:
	bool Read ( BinlogReader_c & tIn ) override
	{
		uint64_t uAttrs = tIn.UnzipOffset ();
		// An attribute takes at least 5 bytes: 4 for the length of its name and 1 for the type.
		for ( ; tIn.HasRoom ( uAttrs, 5 ) && uAttrs; uAttrs-- )
		{
			m_tUpd.m_dAttributes.Add ( tIn.GetString () );
			m_tUpd.m_dTypes.Add ( EVexAttr ( tIn.UnzipOffset () ) );
		}
		tIn.GetVector ( m_tUpd.m_dPool );
		tIn.GetVector ( m_tUpd.m_dDocids );
		tIn.GetVector ( m_tUpd.m_dRowOffset );
		m_tUpd.m_dRows.Resize ( m_tUpd.m_dDocids.GetLength () );
		m_tUpd.m_dRows.Fill ( nullptr );
		m_tUpd.m_bIgnoreNonexistent = m_tUpd.m_bRepeated = true;
		// Each id needs its own offset into the pool, so a record with 3 ids and 2 offsets is
		// refused.
		return !tIn.IsEof () && m_tUpd.m_dRowOffset.GetLength () == m_tUpd.m_dDocids.GetLength ();
	}
	const char * GetName () const override { return "update"; }
	Replayed_e Apply ( CVexIndex & tIndex, CVexString & sError ) override
	{
		CVexString sWarning; // whoever made the update was told
		// Zero updated rows still count as made. A negative result gives UNFIT, so an update never
		// reports FAILED.
		return tIndex.UpdateAttributes ( m_tUpd, -1, sError, sWarning ) >= 0 ? Replayed_e::MADE : Replayed_e::UNFIT;
	}

private:
	CVexAttrUpdate m_tUpd;
};
} // namespace

BinlogRecord_c MakeReconfigureRecord ( const CVexReconfigureSetup & tSetup )
{
	BinlogRecord_c tOut;
	BinlogBlockWriter_c tBlocks ( tOut );
	SaveIndexSettings ( tBlocks, tSetup.m_tSettings );
	SaveTokenizerSettings ( tBlocks, *tSetup.m_pTokenizer, 0 );
	SaveDictionarySettings ( tBlocks, *tSetup.m_pDict, false, 0 );
	SaveFieldFilterSettings ( tBlocks, tSetup.m_pFieldFilter.Ptr () );
	// The destructor flushes too, but only after the return value has been made, and the settings
	// could be missing from it.
	tBlocks.Flush ();
	return tOut;
}

namespace
{
class ReconfigureRecord_c : public LogRecord_i
{
public:
	bool Read ( BinlogReader_c & tIn ) override
	{
		CVexEmbeddedFiles tEmbeddedFiles;
		CVexString sNotice, sError;
		bool bLoaded = false;
		// The blocks come in the order in which they were saved. Only the tokenizer's result is
		// kept; if the reader fails or runs past the end in any block, GetBlocks() lets tIn run
		// out, which the last check sees.
		tIn.GetBlocks (
			[&] ( CVexReader & tBlocks )
			{
				LoadIndexSettings ( m_tSettings.m_tIndex, tBlocks, INDEX_FORMAT_VERSION );
				bLoaded = LoadTokenizerSettings (
					tBlocks, m_tSettings.m_tTokenizer, tEmbeddedFiles, INDEX_FORMAT_VERSION, sNotice, sError );
				LoadDictionarySettings ( tBlocks, m_tSettings.m_tDict, tEmbeddedFiles, INDEX_FORMAT_VERSION, sNotice );
				LoadFieldFilterSettings ( tBlocks, m_tSettings.m_tFieldFilter );
			} );
		return bLoaded && !tIn.IsEof ();
	}
	const char * GetName () const override { return "reconfigure"; }
	Replayed_e Apply ( CVexIndex & tIndex, CVexString & sError ) override
	{
		RtIndex_t * pLive = dynamic_cast<RtIndex_t *> ( &tIndex );
		CVexReconfigureSetup tSetup;
		if ( !pLive )
			return Replayed_e::UNFIT;
		if ( pLive->IsOnlyChecked () || // new settings need a save
			 pLive->IsSameSettings ( m_tSettings, tSetup, sError ) )
			return Replayed_e::MADE;
		// For change 8 the number goes to 7, and Reconfigure() brings it back to 8. The returns
		// above come first because they must leave it as it is.
		pLive->m_iTID--; // the index saves what it has before it changes, and counts this change itself
		return MadeIf ( pLive->Reconfigure ( tSetup, sError ) );
	}

private:
	CVexReconfigureSettings m_tSettings;
};
} // namespace

BinlogRecord_c MakePqAddRecord ( const StoredQueryDesc_t & tStored )
{
	BinlogRecord_c tOut;
	SaveStoredQuery ( tStored, tOut );
	return tOut;
}

namespace
{
class PqAddRecord_c : public LogRecord_i
{
public:
	bool Read ( BinlogReader_c & tIn ) override
	{
		m_tArgs.m_bReplace = m_tArgs.m_bStored = true;
		return LoadStoredQuery ( tIn, m_tArgs );
	}
	const char * GetName () const override { return "pq-add"; }
	Replayed_e Apply ( CVexIndex & tIndex, CVexString & sError ) override
	{
		PercolateIndex_i * pStored = dynamic_cast<PercolateIndex_i *> ( &tIndex );
		// No query means that the index is of another type or can't take this one, hence UNFIT.
		// Only a query that was made and then not committed is FAILED.
		StoredQuery_i * pQuery = pStored ? pStored->Query ( m_tArgs, sError ) : nullptr;
		return pQuery ? MadeIf ( pStored->CommitPercolate ( pQuery, sError ) ) : Replayed_e::UNFIT;
	}

private:
	PercolateQueryArgs_t m_tArgs;
};
} // namespace

BinlogRecord_c MakePqDeleteRecord ( VecTraits_T<const uint64_t> dIds, const char * sTags )
{
	BinlogRecord_c tOut;
	// Ids are zipped singly: 5 and 300 take 1 + 2 bytes behind a count of 1 byte. Null tags become
	// a length of zero.
	tOut.ZipOffset ( uint64_t ( dIds.GetLength () ) );
	for ( uint64_t uID : dIds )
		tOut.ZipOffset ( uID );
	tOut.PutString ( sTags );
	return tOut;
}

namespace
{
class PqDeleteRecord_c : public LogRecord_i
{
public:
	bool Read ( BinlogReader_c & tIn ) override
	{
		uint64_t uIds = tIn.UnzipOffset ();
		for ( ; tIn.HasRoom ( uIds, 1 ) && uIds; uIds-- )
			m_dIds.Add ( tIn.UnzipOffset () );
		m_sTags = tIn.GetString ();
		return !tIn.IsEof ();
	}
	const char * GetName () const override { return "pq-delete"; }
	Replayed_e Apply ( CVexIndex & tIndex, CVexString & sError ) override
	{
		PercolateIndex_i * pStored = dynamic_cast<PercolateIndex_i *> ( &tIndex );
		if ( !pStored )
			return Replayed_e::UNFIT;
		// Ids win over tags, which are used only when the list is empty. Deleting nothing returns
		// 0 and counts as made, since the queries may be gone already.
		return MadeIf ( ( m_dIds.IsEmpty () ? pStored->DeleteQueries ( m_sTags, sError )
											: pStored->DeleteQueries ( m_dIds, sError ) ) >= 0 );
	}

private:
	vex::Vector_T<uint64_t> m_dIds;
	CVexString m_sTags; ///< count when there are no ids
};
} // namespace

std::unique_ptr<LogRecord_i> CreateLogRecord ( uint64_t uKind )
{
	switch ( uKind )
	{
	case BLOP_COMMIT: return std::make_unique<CommitRecord_c> ();
	case BLOP_UPDATE_ATTRS: return std::make_unique<UpdateRecord_c> ();
	case BLOP_RECONFIGURE: return std::make_unique<ReconfigureRecord_c> ();
	case BLOP_PQ_ADD: return std::make_unique<PqAddRecord_c> ();
	case BLOP_PQ_DELETE: return std::make_unique<PqDeleteRecord_c> ();
	// Callers must check for null before they use the result. A new kind of change needs its case
	// above.
	default: return nullptr;
	}
}
