// Makes the changes again that the log has and the files of an index lack.

#include "base/log.h"
#include "base/mapped_memory.h"
#include "base/reader.h"
#include "base/utf8_text.h"
#include "index/attr_update.h"
#include "plainindex/index_header.h"
#include "plainindex/settings_blocks.h"
#include "rt/binlog_record.h"
#include "rt/binlog_writer.h"
#include "rt/reconfigure.h"
#include "rt/rt_index.h"
#include "rt/stored_query.h"

#include <cerrno>
#include <unistd.h>

void RtBinlog_c::LoadMeta ()
{
	const CVexString sMeta = vexFormat ( "%s/binlog.meta", m_sPath.scstr () );
	if ( ::access ( sMeta.scstr (), F_OK ) && errno == ENOENT )
		return;
	CVexString sError;
	CVexAutoreader tReader;
	if ( !tReader.Open ( sMeta, sError ) )
		vexDie ( "%s error: %s", sMeta.scstr (), sError.scstr () );
	if ( tReader.GetDword () != BINLOG_META_MAGIC )
		vexDie ( "invalid meta file %s", sMeta.scstr () );
	const uint32_t uVersion = tReader.GetDword ();
	const bool b64 = tReader.GetByte () != 0;
	const uint32_t uFiles = tReader.UnzipInt ();
	if ( uVersion <= 1 || uVersion > BINLOG_VERSION || ( uFiles && uVersion != BINLOG_VERSION ) )
		vexDie ( "binlog meta file %s is v.%d, binary is v.%d; recovery requires previous binary version",
			sMeta.scstr (), int ( uVersion ), int ( BINLOG_VERSION ) );
	if ( uFiles && !b64 )
		vexDie ( "indexes with 32-bit docids are no longer supported; recovery requires previous binary version" );
	for ( uint32_t i = 0; i < uFiles && !tReader.IsEof (); i++ )
		m_dFiles.Add ().m_iNumber = int ( tReader.UnzipInt () );
	if ( tReader.IsEof () || tReader.IsError () )
		vexDie ( "invalid meta file %s", sMeta.scstr () );
}

void RtBinlog_c::Replay ( const std::function<CVexIndex *( const CVexString & )> & fnFindIndex )
{
	if ( m_bDisabled )
	{
		m_bReplaying = false;
		return;
	}
	const int64_t tmStart = vexMicroTimer ();
	bool bLastUsed = false;
	for ( File_t & tFile : m_dFiles )
		bLastUsed = ReplayFile ( tFile, fnFindIndex );
	const int64_t tmTook = vexMicroTimer () - tmStart;
	if ( !m_dFiles.IsEmpty () )
		vexInfo ( "binlog: finished replaying total %d in %d.%03d sec", int ( m_dFiles.GetLength () ),
			int ( tmTook / 1000000 ), int ( tmTook / 1000 % 1000 ) );

	// a file without changes gives its number to the next one
	vex::Vector_T<File_t> dFiles = m_dFiles;
	int iNumber = dFiles.IsEmpty () ? 1 : dFiles.Last ().m_iNumber + 1;
	if ( !dFiles.IsEmpty () && !bLastUsed )
		iNumber = dFiles.Pop ().m_iNumber;
	CVexString sError;
	if ( !OpenNewLog ( dFiles, iNumber, sError ) )
		vexDie ( "%s", sError.scstr () );
	m_bReplaying = false;
}

bool RtBinlog_c::ReplayFile ( File_t & tFile, const std::function<CVexIndex *( const CVexString & )> & fnFindIndex )
{
	const CVexString sName = FileName ( tFile.m_iNumber );
	vexInfo ( "binlog: replaying log %s", sName.scstr () );
	CVexString sError;
	const int64_t iSize = vexGetFileSize ( sName.scstr (), &sError );
	if ( iSize < 0 )
		vexDie ( "binlog: log open error: %s", sError.scstr () );
	CVexMappedBuffer<uint8_t> tMapping;
	if ( iSize && !tMapping.Setup ( sName, sError ) )
		vexDie ( "binlog: log open error: %s", sError.scstr () );
	BinlogReader_c tReader ( tMapping );
	// its making was cut short
	if ( iSize < BINLOG_HEADER || tReader.IsRestZero () )
	{
		vexWarning ( "binlog: empty binlog %s detected, skipping", sName.scstr () );
		return false;
	}
	if ( tReader.GetDword () != BINLOG_MAGIC )
		vexDie ( "binlog: log %s missing magic header (corrupted?)", sName.scstr () );
	if ( const uint32_t uVersion = tReader.GetDword (); uVersion != BINLOG_VERSION )
		vexDie ( "binlog: log %s is v.%d, binary is v.%d; recovery requires previous binary version", sName.scstr (),
			int ( uVersion ), int ( BINLOG_VERSION ) );

	const int64_t tmStart = vexMicroTimer ();
	int dRecords[BLOP_PQ_DELETE + 1] = {}; // by their kind
	m_iReplayedRows = 0;
	while ( tReader.GetBytesLeft () )
	{
		const int64_t iPos = tReader.GetPos ();
		// a cut log ends in the middle of a record, or in room that was never written
		bool bWhole = !tReader.IsCutMarker ();
		if ( bWhole )
		{
			if ( tReader.GetDword () != BINLOG_MARKER )
				vexDie ( "binlog: log missing txn marker at pos=%li (corrupted?)", long ( iPos ) );
			const uint64_t uKind = tReader.Unzip ();
			if ( !tReader.IsPastEnd () && ( uKind < BLOP_COMMIT || uKind > BLOP_PQ_DELETE ) )
				vexDie ( "binlog: unexpected entry (blop=%lu, pos=%li)", static_cast<unsigned long> ( uKind ),
					long ( iPos ) );
			bWhole = !tReader.IsPastEnd () && ReplayRecord ( tFile, int ( uKind ), tReader, fnFindIndex );
			if ( bWhole )
				dRecords[uKind]++;
		}
		if ( !bWhole )
		{
			vexWarning ( "binlog: replay error at pos=%li)", long ( iPos ) );
			break;
		}
	}
	for ( const IndexInfo_t & tInfo : tFile.m_dIndexes )
		if ( !tInfo.m_pIndex )
			vexWarning ( "binlog: index %s: missing; tids %li to %li skipped!", tInfo.m_sName.scstr (),
				long ( tInfo.m_iMinTID ), long ( tInfo.m_iMaxTID ) );
		else if ( tInfo.m_iFlushedTID < tInfo.m_iMaxTID )
			vexInfo ( "binlog: index %s: recovered from tid %li to tid %li", tInfo.m_sName.scstr (),
				long ( tInfo.m_iFlushedTID ), long ( tInfo.m_iMaxTID ) );
		else
			vexInfo ( "binlog: index %s: skipped at tid %li and max binlog tid %li", tInfo.m_sName.scstr (),
				long ( tInfo.m_iFlushedTID ), long ( tInfo.m_iMaxTID ) );
	vexInfo ( "binlog: replay stats: %ld rows in %d commits; %d updates, %d reconfigure; %d pq-add; %d pq-delete; %d "
			  "indexes",
		long ( m_iReplayedRows ), dRecords[BLOP_COMMIT], dRecords[BLOP_UPDATE_ATTRS], dRecords[BLOP_RECONFIGURE],
		dRecords[BLOP_PQ_ADD], dRecords[BLOP_PQ_DELETE], dRecords[BLOP_ADD_INDEX] );
	const int64_t tmTook = vexMicroTimer () - tmStart;
	vexInfo ( "binlog: finished replaying %s; %d.%d MB in %d.%03d sec", sName.scstr (), int ( iSize >> 20 ),
		int ( ( iSize & 0xFFFFF ) * 10 >> 20 ), int ( tmTook / 1000000 ), int ( tmTook / 1000 % 1000 ) );
	return !tFile.m_dIndexes.IsEmpty ();
}

/// False for a record that is not whole.
bool RtBinlog_c::ReplayRecord ( File_t & tFile, int iKind, BinlogReader_c & tReader,
	const std::function<CVexIndex *( const CVexString & )> & fnFindIndex )
{
	const int64_t iPos = tReader.GetPos ();
	const int64_t iStart = iPos - 1; // the kind takes one byte, and the checksum begins with it
	if ( iKind == BLOP_ADD_CACHE )
	{
		for ( uint64_t uLeft = tReader.Unzip (); uLeft && !tReader.IsPastEnd (); uLeft-- )
		{
			tReader.GetString ();
			for ( int i = 0; i < 5; i++ )
				tReader.Unzip ();
		}
		return tReader.CheckCrc ( iStart );
	}
	const uint64_t uIndex = tReader.Unzip ();
	if ( iKind == BLOP_ADD_INDEX )
	{
		IndexInfo_t tInfo;
		tInfo.m_sName = tReader.GetString ();
		tReader.Unzip ();
		tReader.Unzip ();
		if ( !tReader.CheckCrc ( iStart ) )
			return false;
		if ( uIndex != uint64_t ( tFile.m_dIndexes.GetLength () ) )
			vexDie ( "binlog: indexadd: unexpected index id (id=%lu, expected=%d, pos=%li)",
				static_cast<unsigned long> ( uIndex ), int ( tFile.m_dIndexes.GetLength () ), long ( iPos ) );
		tInfo.m_pIndex = fnFindIndex ( tInfo.m_sName );
		tInfo.m_iFlushedTID = tInfo.m_pIndex ? tInfo.m_pIndex->m_iTID : 0;
		tFile.m_dIndexes.Add ( std::move ( tInfo ) );
		return true;
	}

	const int64_t iTID = int64_t ( tReader.Unzip () );
	const int64_t iTime = int64_t ( tReader.Unzip () );
	if ( tReader.IsPastEnd () )
		return false;
	struct Change_t
	{
		int m_iKind;
		const char * m_sName;
		bool ( RtBinlog_c::*m_fnReplay ) ( IndexInfo_t &, int64_t, BinlogReader_c & );
	};
	static constexpr Change_t dChanges[] = {
		{ BLOP_COMMIT, "commit", &RtBinlog_c::ReplayCommit },
		{ BLOP_UPDATE_ATTRS, "update", &RtBinlog_c::ReplayUpdate },
		{ BLOP_RECONFIGURE, "reconfigure", &RtBinlog_c::ReplayReconfigure },
		{ BLOP_PQ_ADD, "pq-add", &RtBinlog_c::ReplayPqAdd },
		{ BLOP_PQ_DELETE, "pq-delete", &RtBinlog_c::ReplayPqDelete },
	};
	const Change_t * pChange = std::find_if ( std::begin ( dChanges ), std::end ( dChanges ),
		[iKind] ( const Change_t & tChange ) { return tChange.m_iKind == iKind; } );
	if ( uIndex >= uint64_t ( tFile.m_dIndexes.GetLength () ) )
		vexDie ( "binlog: %s: unexpected index id (id=%d, max=%d, pos=%li)", pChange->m_sName, int ( uIndex ),
			int ( tFile.m_dIndexes.GetLength () ), long ( iPos ) );
	IndexInfo_t & tInfo = tFile.m_dIndexes[int64_t ( uIndex )];

	// the whole record is proved before anything is done with it
	BinlogReader_c tProof = tReader;
	IndexInfo_t tNobody;
	if ( !( this->*pChange->m_fnReplay ) ( tNobody, iTID, tProof ) )
		return false;
	if ( !tProof.CheckCrc ( iStart ) )
	{
		if ( !tProof.IsPastEnd () )
			vexWarning ( "binlog: %s: CRC mismatch (index=%s, tid=%li, pos=%li)", pChange->m_sName,
				tInfo.m_sName.scstr (), long ( iTID ), long ( iPos ) );
		return false;
	}
	if ( iTID < tInfo.m_iMaxTID )
		vexDie ( "binlog: %s: descending tid (index=%s, lasttid=%li, logtid=%li, pos=%li)", pChange->m_sName,
			tInfo.m_sName.scstr (), long ( tInfo.m_iMaxTID ), long ( iTID ), long ( iPos ) );
	if ( iTime < tInfo.m_iMaxTime )
		vexDie ( "binlog: %s: descending time (index=%s, lasttime=%li, logtime=%li, pos=%li)", pChange->m_sName,
			tInfo.m_sName.scstr (), long ( tInfo.m_iMaxTime ), long ( iTime ), long ( iPos ) );
	if ( tInfo.m_pIndex && tInfo.m_pIndex->m_iTID < iTID )
	{
		if ( iTID != tInfo.m_pIndex->m_iTID + 1 )
			vexWarning ( "binlog: %s: unexpected tid (index=%s, indextid=%li, logtid=%li, pos=%li)", pChange->m_sName,
				tInfo.m_sName.scstr (), long ( tInfo.m_pIndex->m_iTID ), long ( iTID ), long ( iPos ) );
		// a save on the way must know that it has this change
		tInfo.m_pIndex->m_iTID = iTID;
		(void)( this->*pChange->m_fnReplay ) ( tInfo, iTID, tReader );
	}
	tReader = tProof;
	tInfo.m_iMinTID = std::min ( tInfo.m_iMinTID, iTID );
	tInfo.m_iMaxTID = iTID;
	tInfo.m_iMinTime = std::min ( tInfo.m_iMinTime, iTime );
	tInfo.m_iMaxTime = iTime;
	m_iLastTime = std::max ( m_iLastTime, iTime );
	return true;
}

/// Without an index it only reads.
bool RtBinlog_c::ReplayCommit ( IndexInfo_t & tInfo, int64_t iTID, BinlogReader_c & tReader )
{
	SegmentPtr_t pSegment;
	if ( const uint64_t uRows = tReader.Unzip () )
	{
		pSegment = new RtSegment_t;
		RtRows_t & tRows = *pSegment->m_pRows;
		tReader.GetVector ( pSegment->m_dWordStream );
		uint64_t uCheckpoints = tReader.Unzip ();
		for ( ; tReader.HasRoom ( uCheckpoints, 2 ) && uCheckpoints; uCheckpoints-- )
		{
			RtWordCheckpoint_t & tCheckpoint = pSegment->m_dCheckpointList.Add ();
			tCheckpoint.m_iWordPos = int ( tReader.Unzip () );
			tCheckpoint.m_uWordKey = tReader.Unzip ();
		}
		tReader.GetVector ( pSegment->m_dDocStream );
		tReader.GetVector ( pSegment->m_dHitStream );
		tReader.GetVector ( tRows.m_dRowData );
		tReader.GetVector ( tRows.m_dStringPool );
		tReader.GetVector ( tRows.m_dMvaPool );
		tReader.GetVector ( pSegment->m_dCheckpointText );
		if ( uRows > INT_MAX || tRows.m_dRowData.GetLength () % int64_t ( uRows ) )
			return false;
		if ( !tInfo.m_pIndex ) // once for each record
			m_iReplayedRows += int64_t ( uRows );
		pSegment->m_iRowCount = pSegment->m_iLiveRowCount = tRows.m_iRowCount = int ( uRows );
		tRows.m_iStride = int ( tRows.m_dRowData.GetLength () / int64_t ( uRows ) );
	}
	vex::Vector_T<uint64_t> dKilled;
	tReader.GetVector ( dKilled );
	if ( tReader.IsPastEnd () )
		return false;
	RtIndex_t * pIndex = dynamic_cast<RtIndex_t *> ( tInfo.m_pIndex );
	if ( !pIndex )
		return true;
	if ( pSegment && pSegment->m_pRows->m_iStride != pIndex->GetInternalSchema ().GetRowSize () + 2 )
		vexDie ( "binlog: commit: the rows don't fit the schema of index %s (logtid=%li)", tInfo.m_sName.scstr (),
			long ( iTID ) );
	CVexString sError;
	if ( !pIndex->CommitReplayable ( pSegment, dKilled, nullptr, sError ) )
		vexDie ( "binlog: commit: %s", sError.scstr () );
	return true;
}

/// Without an index it only reads.
bool RtBinlog_c::ReplayUpdate ( IndexInfo_t & tInfo, int64_t, BinlogReader_c & tReader )
{
	CVexAttrUpdate tUpd;
	tUpd.m_bIgnoreNonexistent = true;
	uint64_t uAttrs = tReader.Unzip ();
	for ( ; tReader.HasRoom ( uAttrs, 5 ) && uAttrs; uAttrs-- )
	{
		tUpd.m_dAttributes.Add ( tReader.GetString () );
		tUpd.m_dTypes.Add ( EVexAttr ( tReader.Unzip () ) );
	}
	tReader.GetVector ( tUpd.m_dPool );
	tReader.GetVector ( tUpd.m_dDocids );
	tReader.GetVector ( tUpd.m_dRowOffset );
	if ( tReader.IsPastEnd () || tUpd.m_dRowOffset.GetLength () != tUpd.m_dDocids.GetLength () )
		return false;
	if ( !tInfo.m_pIndex )
		return true;
	tUpd.m_dRows.Resize ( tUpd.m_dDocids.GetLength () );
	tUpd.m_dRows.Fill ( nullptr );
	CVexString sError, sWarning;
	tInfo.m_pIndex->UpdateAttributes ( tUpd, -1, sError, sWarning );
	return true;
}

/// Without an index it only reads.
bool RtBinlog_c::ReplayReconfigure ( IndexInfo_t & tInfo, int64_t iTID, BinlogReader_c & tReader )
{
	CVexReconfigureSettings tSettings;
	CVexEmbeddedFiles tEmbeddedFiles;
	CVexString sNotice, sError;
	bool bLoaded = false;
	tReader.GetBlocks (
		[&] ( CVexReader & tBlocks )
		{
			LoadIndexSettings ( tSettings.m_tIndex, tBlocks, INDEX_FORMAT_VERSION );
			bLoaded = LoadTokenizerSettings (
				tBlocks, tSettings.m_tTokenizer, tEmbeddedFiles, INDEX_FORMAT_VERSION, sNotice, sError );
			LoadDictionarySettings ( tBlocks, tSettings.m_tDict, tEmbeddedFiles, INDEX_FORMAT_VERSION, sNotice );
			LoadFieldFilterSettings ( tBlocks, tSettings.m_tFieldFilter );
		} );
	if ( tReader.IsPastEnd () )
		return false;
	if ( !bLoaded ) // where the record ends is unknown
		vexDie (
			"binlog: reconfigure: failed to load settings (logtid=%li, error=%s)", long ( iTID ), sError.scstr () );
	RtIndex_t * pIndex = dynamic_cast<RtIndex_t *> ( tInfo.m_pIndex );
	if ( !pIndex )
		return true;

	pIndex->m_iTID = iTID - 1; // the index saves what it has before it changes
	CVexReconfigureSetup tSetup;
	const bool bSame = pIndex->IsSameSettings ( tSettings, tSetup, sError );
	if ( !sError.IsEmpty () )
		vexWarning ( "binlog: reconfigure: wrong settings (index=%s, logtid=%li, error=%s)", tInfo.m_sName.scstr (),
			long ( iTID ), sError.scstr () );
	if ( !bSame && !pIndex->Reconfigure ( tSetup, sError ) )
		vexDie ( "binlog: reconfigure: apply error (index=%s, logtid=%li, '%s')", tInfo.m_sName.scstr (), long ( iTID ),
			sError.scstr () );
	pIndex->m_iTID = iTID;
	return true;
}

/// Without an index it only reads.
bool RtBinlog_c::ReplayPqAdd ( IndexInfo_t & tInfo, int64_t iTID, BinlogReader_c & tReader )
{
	PercolateQueryArgs_t tArgs;
	tArgs.m_bReplace = true;
	if ( !LoadStoredQuery ( tReader, tArgs ) )
		return false;
	PercolateIndex_i * pIndex = dynamic_cast<PercolateIndex_i *> ( tInfo.m_pIndex );
	if ( !pIndex )
		return true;
	CVexString sError;
	StoredQuery_i * pQuery = pIndex->Query ( tArgs, sError );
	if ( !pQuery || !pIndex->CommitPercolate ( pQuery, sError ) )
		vexDie ( "binlog: pq-add: apply error (index=%s, logtid=%li, '%s')", tInfo.m_sName.scstr (), long ( iTID ),
			sError.scstr () );
	return true;
}

/// Without an index it only reads.
bool RtBinlog_c::ReplayPqDelete ( IndexInfo_t & tInfo, int64_t iTID, BinlogReader_c & tReader )
{
	vex::Vector_T<uint64_t> dIds;
	uint64_t uIds = tReader.Unzip ();
	for ( ; tReader.HasRoom ( uIds, 1 ) && uIds; uIds-- )
		dIds.Add ( tReader.Unzip () );
	const CVexString sTags = tReader.GetString ();
	if ( tReader.IsPastEnd () )
		return false;
	PercolateIndex_i * pIndex = dynamic_cast<PercolateIndex_i *> ( tInfo.m_pIndex );
	if ( !pIndex )
		return true;
	CVexString sError;
	if ( ( dIds.IsEmpty () ? pIndex->DeleteQueries ( sTags, sError ) : pIndex->DeleteQueries ( dIds, sError ) ) < 0 )
		vexDie ( "binlog: pq-delete: apply error (index=%s, logtid=%li, '%s')", tInfo.m_sName.scstr (), long ( iTID ),
			sError.scstr () );
	return true;
}
