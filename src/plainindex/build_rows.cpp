// The attribute file: rows by ascending document id, one for each id, and the block index behind them. Rows get the
// places of their multi-value lists here.

#include "plainindex/build_state.h"

#include "base/io_throttle.h"
#include "base/reader.h"
#include "plainindex/minmax_index.h"

namespace
{
/// Walks the records of the multi-value file beside the rows; both ascend.
class MvaJoiner_c
{
public:
	MvaJoiner_c ( const CVexSchema & tSchema, const MvaAttrs_t & tAttrs, CVexReader & tReader )
		: m_tReader ( tReader ), m_dOffsets ( tAttrs.GetLength () )
	{
		// The locators keep the order of tAttrs, which is also the order of the lists within a
		// record.
		for ( int iAttr : tAttrs.m_dAttrs )
			m_dLocators.Add ( tSchema.GetAttr ( iAttr ).m_tLocator );
		ReadID ();
	}

	/// Writes into the row where its lists lie in the file. GetRecord() holds them afterwards.
	void Join ( uint32_t * pRow )
	{
		// Ids must ascend from call to call, and each may come only once: its record is consumed
		// here, and a second call would find no lists.
		uint64_t uDocID = vexRowDocid ( pRow );
		m_dRecord.Resize ( 1 ); // no list lies at offset 0
		// Passes over records of ids that have no row, such as those that only a query delivered.
		// The lengths are in words, so lists can be skipped without knowing how wide their values
		// are.
		while ( m_uNextID < uDocID )
		{
			for ( int64_t i = 0; i < m_dLocators.GetLength (); i++ )
				SkipWords ( m_tReader.GetDword () );
			ReadID ();
		}
		bool bRecord = m_uNextID == uDocID;
		for ( int64_t i = 0; i < m_dLocators.GetLength (); i++ )
		{
			// Places count in words of 4 bytes and point to the length before the list. In the
			// first record the id takes 8 bytes, so the first list has place 2; if it has 3 words,
			// the next one has place 6. In m_dRecord the same two lists lie at 1 and 5. Without a
			// record the place is 0, while an empty list in a record has the place of its zero
			// length.
			uint64_t uPlace = 0;
			m_dOffsets[i] = 0;
			if ( bRecord )
			{
				uPlace = uint64_t ( m_tReader.GetPos () ) / sizeof ( uint32_t );
				m_dOffsets[i] = uint32_t ( m_dRecord.GetLength () );
				uint32_t uWords = m_tReader.GetDword ();
				m_dRecord.Add ( uWords );
				m_tReader.GetBytes ( m_dRecord.AddN ( uWords ), int ( uWords * sizeof ( uint32_t ) ) );
				m_uLastPlace = uPlace;
			}
			if ( uPlace > UINT32_MAX )
				vexDie (
					"MVA counter overflows %lu at document %lu, total MVA entries %lu ( try to index less documents )",
					(unsigned long)uPlace, (unsigned long)uDocID, (unsigned long)m_tReader.GetPos () );
			// The attributes begin behind the two words of the id.
			vexSetRowAttr ( pRow + 2, m_dLocators[i], uPlace );
		}
		if ( bRecord )
			ReadID ();
	}

	const vex::Vector_T<uint32_t> & GetRecord () const { return m_dRecord; }
	/// For a copy of the row: its lists lie in the record then.
	void PointIntoRecord ( uint32_t * pRow ) const
	{
		for ( int64_t i = 0; i < m_dLocators.GetLength (); i++ )
			vexSetRowAttr ( pRow + 2, m_dLocators[i], m_dOffsets[i] );
	}
	uint64_t GetLastPlace () const { return m_uLastPlace; }

private:
	CVexReader & m_tReader;
	vex::Vector_T<CVexAttrLocator> m_dLocators;
	vex::Vector_T<uint32_t> m_dOffsets;
	vex::Vector_T<uint32_t> m_dRecord;
	uint64_t m_uNextID = 0;
	uint64_t m_uLastPlace = 0;

	void ReadID ()
	{
		m_uNextID = uint64_t ( m_tReader.GetOffset () );
		// The largest id stops the loop in Join(), so that all further rows get no lists.
		if ( !m_uNextID )
			m_uNextID = UINT64_MAX; // the end of the file
	}
	void SkipWords ( uint32_t uWords )
	{
		m_tReader.SeekTo ( m_tReader.GetPos () + int64_t ( uWords ) * int64_t ( sizeof ( uint32_t ) ), 0 );
	}
};

/// Hands out the rows of all runs by ascending id.
class RowMerger_c
{
public:
	// The queue holds only run numbers and compares through a pointer into m_dRows, so m_dRows
	// must be declared before m_tQueue and must not be resized.
	RowMerger_c ( RunSet_t & dRuns, int iStride )
		: m_dRuns ( dRuns ), m_iStride ( iStride ), m_dRows ( int64_t ( dRuns.size () ) * iStride ),
		  m_tQueue ( int ( dRuns.size () ), { m_dRows.Begin (), iStride } )
	{
	}

	bool Warmup ()
	{
		for ( int i = 0; i < int ( m_dRuns.size () ); i++ )
		{
			// The end of the file is an error here too, since empty buffers are never written as
			// runs.
			if ( ReadRow ( i ) != CVexBin::BIN_READ_OK )
				return false;
			m_tQueue.Push ( i );
		}
		return true;
	}
	// The row may be changed in place, except for its id, and holds until Next() reads over it.
	uint32_t * GetRow () { return m_tQueue.GetLength () ? GetRow ( m_tQueue.Root () ) : nullptr; }
	/// False on a read error.
	bool Next ()
	{
		int iRun = m_tQueue.Root ();
		// The run has to leave the queue before its next row is read: that row overwrites the id
		// by which the queue is ordered. A run that has ended does not come back.
		m_tQueue.Pop ();
		CVexBin::ReadResult_e eResult = ReadRow ( iRun );
		if ( eResult == CVexBin::BIN_READ_OK )
			m_tQueue.Push ( iRun );
		return eResult != CVexBin::BIN_READ_ERROR;
	}

private:
	/// Orders runs by the ids of their current rows.
	struct CmpQueuedDocinfo_fn
	{
		const uint32_t * m_pStorage;
		int m_iStride;
		bool IsLess ( int a, int b ) const
		{
			return vexRowDocid ( m_pStorage + int64_t ( a ) * m_iStride ) <
				   vexRowDocid ( m_pStorage + int64_t ( b ) * m_iStride );
		}
	};

	RunSet_t & m_dRuns;
	const int m_iStride;
	CVexFixedVector<uint32_t> m_dRows;
	CVexQueue<int, CmpQueuedDocinfo_fn> m_tQueue;

	uint32_t * GetRow ( int iRun ) { return m_dRows.Begin () + int64_t ( iRun ) * m_iStride; }
	CVexBin::ReadResult_e ReadRow ( int iRun )
	{
		return m_dRuns[iRun]->ReadBytes ( GetRow ( iRun ), m_iStride * int ( sizeof ( uint32_t ) ) );
	}
};
} // namespace

bool IndexBuild_c::MergeRows ()
{
	if ( !IsInplace () )
	{
		// Opened even when there are no rows, so that the attribute file exists in any case.
		m_tRowsOutput.Open ( Path ( "vxa" ), O_RDWR | O_CREAT | O_TRUNC, m_sError );
		if ( m_tRowsOutput.GetFD () < 0 )
			return false;
	}
	CVexAutofile & tOutput = IsInplace () ? m_tRowsFile : m_tRowsOutput;
	if ( !m_tRows || m_tRows->GetRuns ().IsEmpty () )
		return true;
	const vex::Vector_T<int64_t> & dRunLengths = m_tRows->GetRuns ();

	CVexAutoreader tMvaReader;
	if ( !tMvaReader.Open ( Path ( "vxm" ), m_sError ) )
		return false;
	MvaJoiner_c tMvas ( m_tSchema, m_tMvaAttrs, tMvaReader );

	// In place, the merge memory is divided between the readers and the buffer for moving runs:
	// with a factor of 0.1, a tenth goes to moving.
	float fMoving = IsInplace () ? m_tIndex.m_fRelocFactor : 0.0f;
	int iMovingBuffer = int ( float ( m_tBudget.m_iMergeMemory ) * fMoving );
	int iBinSize = CVexBin::CalcBinSize ( int64_t ( float ( m_tBudget.m_iMergeMemory ) * ( 1.0f - fMoving ) ),
		int ( dRunLengths.GetLength () ), "sort_docinfos" );
	SharedFile_t tFile{ m_tRowsFile.GetFD () };
	RunSet_t dRuns;
	int64_t iFileEnd = vexOpenRuns ( dRuns, tFile, dRunLengths, iBinSize, m_iRowGap );
	std::optional<RunRelocator_c> tRelocator;
	if ( IsInplace () )
		tRelocator.emplace ( tFile, dRuns, iFileEnd, iMovingBuffer );

	RowMerger_c tMerger ( dRuns, m_iStride );
	if ( !tMerger.Warmup () )
		return vexFail ( m_sError, "sort_docinfos: warmup failed (io error?)" );

	AttrIndexBuilder_t tMinMax ( m_tSchema );
	int64_t iDocuments = m_tIndex.m_tStats.m_iTotalDocuments;
	int64_t iMinMaxWords = tMinMax.GetMaxWords ( iDocuments );
	if ( iDocuments > INT_MAX || iMinMaxWords > INT_MAX )
		return vexFail ( m_sError,
			"attribute files (.vxa) over 128 GB are not supported (min-max approximate=%li, documents count=%li)",
			long ( iMinMaxWords ), long ( iDocuments ) );
	CVexFixedVector<uint32_t> dMinMax ( iMinMaxWords );
	// The buffer has the size of the upper bound; what is written at the end is only GetWords() of
	// it.
	dMinMax.Fill ( 0 );
	tMinMax.Prepare ( dMinMax.Begin () );

	// the buffer that the rows were collected in serves as output buffer
	CVexFixedVector<uint32_t> & dOutput = m_tRows->GetBuffer ();
	// All runs are in the file by now, so the buffer is free. It holds a whole number of rows, so
	// pOut meets its end exactly.
	uint32_t * pOut = dOutput.begin ();
	int64_t iOutputPos = 0;
	auto fnFlush = [&]
	{
		int64_t iBytes = ( pOut - dOutput.begin () ) * int64_t ( sizeof ( uint32_t ) );
		pOut = dOutput.begin ();
		// In place, output and unread runs share one file, so room must be made before the write,
		// or it would overwrite rows still to be merged.
		if ( tRelocator && !tRelocator->MakeRoom ( iOutputPos + iBytes, m_sError ) )
			return false;
		if ( !SeekOrWarn ( tOutput.GetFD (), iOutputPos, "sort_docinfo" ) )
			return vexFail ( m_sError, "sort_docinfo: seek error" );
		iOutputPos += iBytes;
		// The readers use the same descriptor and must know that its place has changed.
		if ( IsInplace () )
			tFile.m_iOffset = iOutputPos;
		return vexWriteThrottled ( tOutput.GetFD (), dOutput.Begin (), iBytes, "sort_docinfo", m_sError );
	};

	uint64_t uLastID = 0;
	uint64_t uLastDuplicate = 0;
	vex::Vector_T<uint32_t> dRow ( m_iStride );
	for ( ; uint32_t * pRow = tMerger.GetRow (); )
	{
		uint64_t uDocID = vexRowDocid ( pRow );
		// Only the first row of an id is written. With 5, 5, 5 two duplicates are counted, but
		// there is at most one warning.
		if ( uDocID == uLastID )
		{
			if ( uDocID != uLastDuplicate && m_tSettings.m_bVerbose )
				vexWarn ( "duplicated document id=%lu", (unsigned long)uDocID );
			uLastDuplicate = uDocID;
			m_iDuplicates++;
		}
		else
		{
			uLastID = uDocID;
			if ( m_tMvaAttrs.GetLength () )
				tMvas.Join ( pRow );
			const uint32_t * pCollect = pRow;
			if ( m_tMvaAttrs.GetLength () )
			{
				// The written row needs places in the file, while Collect() looks up the values in
				// the record in memory. Hence a copy with other offsets.
				std::copy_n ( pRow, m_iStride, dRow.begin () );
				tMvas.PointIntoRecord ( dRow.begin () );
				pCollect = dRow.begin ();
			}
			if ( !tMinMax.Collect ( pCollect, tMvas.GetRecord (), m_sError, false ) )
				return false;
			// Offsets are gathered by row, then by attribute, without zeros. PatchRows() takes
			// them back in just this order.
			for ( int iAttr : m_dStringAttrs )
				if ( uint64_t uOffset = GetRowAttr ( pRow + 2, m_tSchema.GetAttr ( iAttr ).m_tLocator ) )
					m_dStringOffsets.Add ( uint32_t ( uOffset ) );
			pOut = std::copy_n ( pRow, m_iStride, pOut );
			m_iRowsWritten++;
			if ( pOut == dOutput.end () && !fnFlush () )
				return false;
		}
		// Duplicates have to be passed as well. After this, pRow holds another row or is stale.
		if ( !tMerger.Next () )
			return vexFail ( m_sError, "sort_docinfo: failed to read entry" );
	}
	if ( !fnFlush () )
		return false;
	// there a read error looks like the end of the file, and documents would lose their lists
	if ( tMvaReader.IsError () )
	{
		m_sError = tMvaReader.GetErrorMessage ();
		return false;
	}

	tMinMax.FinishCollect ();
	// In place, remains of the runs may lie behind the last row and must go before the block index
	// is appended. The last fnFlush() left the descriptor at the end of the rows.
	if ( IsInplace () && !vexTruncate ( tOutput.GetFD () ) )
		return vexFail ( m_sError, "failed to truncate %s", tOutput.GetFilename () );
	if ( !vexWriteThrottled ( tOutput.GetFD (), dMinMax.Begin (), tMinMax.GetWords () * int64_t ( sizeof ( uint32_t ) ),
			 "minmax_docinfo", m_sError ) )
		return false;
	// Places up to UINT32_MAX still fit into the rows, so the build goes on with a warning.
	if ( tMvas.GetLastPlace () > INT_MAX )
		vexWarning (
			"MVA update disabled (collected MVA %li, should be less %d)", long ( tMvas.GetLastPlace () ), INT_MAX );
	// dOutput refers to the buffer of m_tRows and must not be used from here on. In place,
	// m_tRowsFile stays open, as PatchRows() still works on it.
	m_tRows.reset ();
	if ( !IsInplace () )
		m_tRowsFile.Close ();
	return true;
}
