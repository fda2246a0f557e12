/*
 * Maps one log file, walks it from record to record and makes in each index the changes whose
 * numbers are above the index's own. ReadRecord() takes the marker and the kind and hands the rest
 * on: an index record binds the next number of the file to an index, a summary is compared with
 * what was read, and a change is checked before Apply() makes it. The list of indexes in the
 * file's description and the list of targets grow together and share these numbers. False without
 * an error text means that the readable part ends here, false with one stops the whole replay.
 */
#include "rt/binlog_replay.h"

#include "base/log.h"
#include "base/utf8_text.h"
#include "index/index.h"

#include <algorithm>

bool BinlogReplay_c::Run ( CVexString & sError )
{
	vexInfo ( "binlog: replaying log %s", m_sPath.scstr () );
	const int64_t tmStart = vexMicroTimer ();
	sError = nullptr; // without one, a record that can't be read is the cut end
	if ( !m_tMapping.Setup ( m_sPath, sError ) )
	{
		// The reason is copied first, since vexFail() writes its new text into the very string
		// that the reason would be read from.
		const CVexString sReason = sError;
		vexFail ( sError, "binlog: log open error: %s", sReason.scstr () );
		if ( !( m_uFlags & REPLAY_UNOPENED ) )
			return false;
		// The exchange empties sError, so that a replay that goes on without this file leaves no
		// error behind.
		vexWarning ( "%s", std::exchange ( sError, nullptr ).scstr () );
		m_tFile.m_bDamaged = true;
		return true;
	}
	m_tReader = BinlogReader_c ( m_tMapping );
	// its making was cut short
	if ( m_tMapping.GetLength () < BINLOG_HEADER || m_tReader.IsRestZero () )
	{
		vexWarning ( "binlog: empty binlog %s detected, skipping", m_sPath.scstr () );
		return true;
	}
	if ( m_tReader.GetDword () != BINLOG_MAGIC )
		return vexFail ( sError, "binlog: log %s missing magic header (corrupted?)", m_sPath.scstr () );
	if ( const uint32_t uVersion = m_tReader.GetDword (); uVersion != BINLOG_VERSION )
		return vexFail ( sError, "binlog: log %s is v.%d, binary is v.%d; recovery requires previous binary version",
			m_sPath.scstr (), int ( uVersion ), int ( BINLOG_VERSION ) );

	while ( m_tReader.GetBytesLeft () )
	{
		const int64_t iPos = m_tReader.GetPos ();
		if ( ReadRecord ( sError ) )
			continue;
		// A text means that whole records contradict each other or that an index failed on a
		// change, which the caller must hear of. Without one the file just has nothing readable
		// from here on.
		if ( !sError.IsEmpty () )
			return false;
		vexWarning ( "binlog: replay error at pos=%li)", long ( iPos ) );
		// a cut end has no more records
		if ( m_tReader.HasMarkerBehind ( iPos ) )
		{
			// If the second of three records is broken, the marker of the third is still found, so
			// this was no cut. If the last one is broken, nothing follows and the file counts as
			// cut.
			m_tFile.m_bDamaged = true;
			vexWarning ( "binlog: log %s is damaged: its later changes are lost; once it is no longer needed, it is "
						 "kept as %s",
				m_sPath.scstr (), GetKeptName ( m_sPath, "damaged" ).scstr () );
		}
		break;
	}
	Report ( tmStart );
	return true;
}

bool BinlogReplay_c::ReadRecord ( CVexString & sError )
{
	if ( m_tReader.GetDword () != BINLOG_MARKER )
		return false;
	// The checksum is taken from here, so it covers the kind but not the marker. The position
	// behind the kind is used in messages alone.
	const int64_t iStart = m_tReader.GetPos ();
	const uint64_t uKind = m_tReader.UnzipOffset ();
	const int64_t iPos = m_tReader.GetPos ();
	const bool bDone = uKind == BLOP_ADD_INDEX	 ? ReadIndex ( iStart, iPos, sError )
					   : uKind == BLOP_ADD_CACHE ? ReadSummary ( iStart, iPos )
												 : ReadChange ( uKind, iStart, iPos, sError );
	// The count has BLOP_TOTAL places. A kind read from the file can't point outside them here,
	// because ReadChange() gives false when CreateLogRecord() has nothing for it.
	if ( bDone )
		m_dRecords[uKind]++;
	return bDone;
}

/// The number of an index and everything else in a record count only behind this.
bool BinlogReplay_c::CheckCrc (
	int64_t iStart, int64_t iPos, const char * sOperation, const CVexString & sIndex, int64_t iTID )
{
	// Running out of bytes is the ordinary cut end and stays silent. A wrong checksum over bytes
	// that are all there is worth a warning, though both give false without an error.
	if ( !m_tReader.IsEof () && m_tReader.CheckCrc ( iStart ) )
		return true;
	if ( !m_tReader.IsEof () )
		vexWarning ( "binlog: %s: CRC mismatch (index=%s, tid=%li, pos=%li)", sOperation, sIndex.scstr (),
			long ( iTID ), long ( iPos ) );
	return false;
}

bool BinlogReplay_c::ReadIndex ( int64_t iStart, int64_t iPos, CVexString & sError )
{
	const uint64_t uIndex = m_tReader.UnzipOffset ();
	const CVexString sName = m_tReader.GetString ();
	m_tReader.UnzipOffset (); // its first change and the time, which follow once more
	m_tReader.UnzipOffset ();
	if ( !CheckCrc ( iStart, iPos, "indexadd", sName, 0 ) )
		return false;
	// Numbers go up from 0 without gaps: a file that has named two indexes can only name number 2
	// next. Anything else would bind later changes to the wrong index, so it is an error and no
	// cut end.
	if ( uIndex != uint64_t ( m_tFile.m_dIndexes.GetLength () ) )
		return vexFail ( sError, "binlog: indexadd: unexpected index id (id=%lu, expected=%d, pos=%li)",
			static_cast<unsigned long> ( uIndex ), int ( m_tFile.m_dIndexes.GetLength () ), long ( iPos ) );
	BinlogIndexInfo_t & tInfo = m_tFile.m_dIndexes.Add ();
	Target_t & tTarget = m_dTargets.Add ();
	tInfo.m_sName = sName;
	tTarget.m_pIndex = m_fnFindIndex ( sName );
	// This is the number from before the file's changes, which Report() needs later. An index that
	// was not found keeps an empty target, so that the numbers of those behind it still fit.
	if ( tTarget.m_pIndex )
		tInfo.m_iFlushedTID = tTarget.m_iFirstTID = tTarget.m_pIndex->m_iTID;
	return true;
}

bool BinlogReplay_c::ReadSummary ( int64_t iStart, int64_t iPos )
{
	vex::Vector_T<BinlogIndexInfo_t> dCached;
	uint64_t uLeft = m_tReader.UnzipOffset ();
	// An entry has at least 9 bytes: four for the length of its name and one for each of the five
	// numbers. A count that the rest of the file can't hold ends the loop before it fills the list
	// with nonsense.
	for ( ; m_tReader.HasRoom ( uLeft, 9 ) && uLeft; uLeft-- )
	{
		BinlogIndexInfo_t & tInfo = dCached.Add ();
		tInfo.m_sName = m_tReader.GetString ();
		for ( int64_t * pValue :
			{ &tInfo.m_iMinTID, &tInfo.m_iMaxTID, &tInfo.m_iFlushedTID, &tInfo.m_iMinTime, &tInfo.m_iMaxTime } )
			*pValue = int64_t ( m_tReader.UnzipOffset () );
	}
	if ( !CheckCrc ( iStart, iPos, "cache", {}, 0 ) )
		return false;
	const vex::Vector_T<BinlogIndexInfo_t> & dRead = m_tFile.m_dIndexes;
	if ( dCached.GetLength () != dRead.GetLength () )
	{
		vexWarning ( "binlog: cache mismatch: %d indexes cached, %d replayed", int ( dCached.GetLength () ),
			int ( dRead.GetLength () ) );
		// A summary changes no index, so one that disagrees is reported and still counts as a
		// whole record. Going on to the comparison below would need lists of equal length.
		return true;
	}
	for ( int i = 0; i < dRead.GetLength (); i++ )
		if ( !( dCached[i].m_sName == dRead[i].m_sName ) )
			vexWarning ( "binlog: cache mismatch: index %d name mismatch (%s cached, %s replayed)", i,
				dCached[i].m_sName.scstr (), dRead[i].m_sName.scstr () );
		else if ( dCached[i].m_iMinTID != dRead[i].m_iMinTID || dCached[i].m_iMaxTID != dRead[i].m_iMaxTID )
			vexWarning (
				"binlog: cache mismatch: index %s tid ranges mismatch (cached %li to %li, replayed %li to %li)",
				dRead[i].m_sName.scstr (), long ( dCached[i].m_iMinTID ), long ( dCached[i].m_iMaxTID ),
				long ( dRead[i].m_iMinTID ), long ( dRead[i].m_iMaxTID ) );
	return true;
}

bool BinlogReplay_c::ReadChange ( uint64_t uKind, int64_t iStart, int64_t iPos, CVexString & sError )
{
	const std::unique_ptr<LogRecord_i> pRecord = CreateLogRecord ( uKind );
	const uint64_t uIndex = m_tReader.UnzipOffset ();
	const int64_t iTID = int64_t ( m_tReader.UnzipOffset () );
	const int64_t iTime = int64_t ( m_tReader.UnzipOffset () );
	if ( !pRecord || !pRecord->Read ( m_tReader ) )
		return false;
	const bool bKnown = uIndex < uint64_t ( m_tFile.m_dIndexes.GetLength () );
	const char * sOperation = pRecord->GetName ();
	// The number of the index may itself be broken, so it is an error only once the checksum is
	// right. Until then it merely chooses the name for the message.
	if ( !CheckCrc (
			 iStart, iPos, sOperation, bKnown ? m_tFile.m_dIndexes[int64_t ( uIndex )].m_sName : nullptr, iTID ) )
		return false;
	if ( !bKnown )
		return vexFail ( sError, "binlog: %s: unexpected index id (id=%d, max=%d, pos=%li)", sOperation, int ( uIndex ),
			int ( m_tFile.m_dIndexes.GetLength () ), long ( iPos ) );

	BinlogIndexInfo_t & tInfo = m_tFile.m_dIndexes[int64_t ( uIndex )];
	const char * sName = tInfo.m_sName.scstr ();
	// The same number twice in a row is let through here, and the comparison with the index below
	// then passes over the second one.
	if ( iTID < tInfo.m_iMaxTID )
		return vexFail ( sError, "binlog: %s: descending tid (index=%s, lasttid=%li, logtid=%li, pos=%li)", sOperation,
			sName, long ( tInfo.m_iMaxTID ), long ( iTID ), long ( iPos ) );
	if ( iTime < tInfo.m_iMaxTime )
	{
		// REPLAY_BACK_IN_TIME helps the other kinds of change, but an attribute update with an
		// earlier time stops the replay even then.
		if ( uKind == BLOP_UPDATE_ATTRS || !( m_uFlags & REPLAY_BACK_IN_TIME ) )
			return vexFail ( sError, "binlog: %s: descending time (index=%s, lasttime=%li, logtime=%li, pos=%li)",
				sOperation, sName, long ( tInfo.m_iMaxTime ), long ( iTime ), long ( iPos ) );
		vexWarning ( "binlog: %s: replaying txn despite descending time (index=%s, logtid=%li, lasttime=%li, "
					 "logtime=%li, pos=%li)",
			sOperation, sName, long ( iTID ), long ( tInfo.m_iMaxTime ), long ( iTime ), long ( iPos ) );
	}
	Target_t & tTarget = m_dTargets[int64_t ( uIndex )];
	// An index at 5 has change 5 in its files already, so the first one made is 6. Changes of an
	// index that was not found are read and checked, but not made.
	if ( tTarget.m_pIndex && tTarget.m_pIndex->m_iTID < iTID &&
		 !Apply ( *pRecord, tInfo, tTarget, iTID, iTime, iPos, sError ) )
		return false;
	m_iRows += pRecord->GetRows ();
	// This comes behind Apply(), whose messages still name the time of the change before. Changes
	// that were passed over widen the range too, and from it TellOfMissing() knows what a missing
	// index lacks.
	tInfo.Widen ( iTID, iTime );
	m_iLastTime = std::max ( m_iLastTime, iTime );
	return true;
}

bool BinlogReplay_c::Apply ( LogRecord_i & tRecord, const BinlogIndexInfo_t & tInfo, Target_t & tTarget, int64_t iTID,
	int64_t iTime, int64_t iPos, CVexString & sError )
{
	CVexIndex & tIndex = *tTarget.m_pIndex;
	const char * sOperation = tRecord.GetName ();
	const char * sName = tInfo.m_sName.scstr ();
	// An index at 4 expects change 5. If 7 comes instead, there is a warning, the change is made
	// all the same and the index is at 7 afterwards.
	const int64_t iOldTID = tIndex.m_iTID;
	// plain indexes begin at 0 with each start
	if ( iTID != iOldTID + 1 && ( iOldTID || tIndex.IsRT () || tIndex.IsPQ () ) )
		vexWarning ( "binlog: %s: unexpected tid (index=%s, indextid=%li, logtid=%li, pos=%li)", sOperation, sName,
			long ( iOldTID ), long ( iTID ), long ( iPos ) );
	// a save on the way must know that it has this change
	tIndex.m_iTID = iTID;
	CVexString sText;
	const Replayed_e eResult = tRecord.Apply ( tIndex, sText );
	if ( eResult == Replayed_e::UNFIT )
	{
		// The index keeps the raised number although it did not take the change, so the next one
		// follows without a gap. Report() tells of all misfits in one message.
		tTarget.m_dMisfits.Add ( iTID );
		tTarget.m_sMisfit = sText;
		return true;
	}
	if ( eResult == Replayed_e::FAILED )
	{
		// The change was not made, so the index must not count it.
		tIndex.m_iTID = iOldTID;
		return vexFail ( sError, "binlog: %s: apply error (index=%s, lasttime=%li, logtime=%li, pos=%li, '%s')",
			sOperation, sName, long ( tInfo.m_iMaxTime ), long ( iTime ), long ( iPos ), sText.scstr () );
	}
	if ( !sText.IsEmpty () )
		vexWarning ( "binlog: %s: wrong settings (index=%s, indextid=%li, logtid=%li, pos=%li, error=%s)", sOperation,
			sName, long ( iOldTID ), long ( iTID ), long ( iPos ), sText.scstr () );
	tIndex.m_iTID = iTID;
	return true;
}

void BinlogReplay_c::Report ( int64_t tmStart ) const
{
	for ( int64_t i = 0; i < m_dTargets.GetLength (); i++ )
	{
		const BinlogIndexInfo_t & tInfo = m_tFile.m_dIndexes[i];
		const Target_t & tTarget = m_dTargets[i];
		const char * sName = tInfo.m_sName.scstr ();
		if ( !tTarget.m_dMisfits.IsEmpty () )
			vexWarning ( "binlog: index %s: %d changes from tid %li to tid %li don't fit the index and are lost%s%s",
				sName, int ( tTarget.m_dMisfits.GetLength () ), long ( tTarget.m_dMisfits[0] ),
				long ( tTarget.m_dMisfits.Last () ), tTarget.m_sMisfit.IsEmpty () ? "" : ": ",
				tTarget.m_sMisfit.scstr () );
		if ( !tTarget.m_pIndex )
			continue;
		// An index that came with 2 and a file that ends at 5 give "recovered from tid 2 to tid
		// 5". One that came with 5 or more had nothing to take and is "skipped".
		if ( tTarget.m_iFirstTID < tInfo.m_iMaxTID )
			vexInfo ( "binlog: index %s: recovered from tid %li to tid %li", sName, long ( tTarget.m_iFirstTID ),
				long ( tInfo.m_iMaxTID ) );
		else
			vexInfo ( "binlog: index %s: skipped at tid %li and max binlog tid %li", sName,
				long ( tTarget.m_iFirstTID ), long ( tInfo.m_iMaxTID ) );
	}
	// These count what the file has, including the records that an index had no need of.
	vexInfo ( "binlog: replay stats: %ld rows in %d commits; %d updates, %d reconfigure; %d pq-add; %d pq-delete; %d "
			  "indexes",
		long ( m_iRows ), m_dRecords[BLOP_COMMIT], m_dRecords[BLOP_UPDATE_ATTRS], m_dRecords[BLOP_RECONFIGURE],
		m_dRecords[BLOP_PQ_ADD], m_dRecords[BLOP_PQ_DELETE], m_dRecords[BLOP_ADD_INDEX] );
	const int64_t iSize = m_tMapping.GetLength ();
	const int64_t tmTook = vexMicroTimer () - tmStart;
	// The digit behind the point is the rest of a megabyte in tenths, rounded down: 1572864 bytes
	// leave 524288, times ten and shifted by 20 that is 5, so 1.5 MB.
	vexInfo ( "binlog: finished replaying %s; %d.%d MB in %d.%03d sec", m_sPath.scstr (), int ( iSize >> 20 ),
		int ( ( iSize & 0xFFFFF ) * 10 >> 20 ), int ( tmTook / 1000000 ), int ( tmTook / 1000 % 1000 ) );
}
