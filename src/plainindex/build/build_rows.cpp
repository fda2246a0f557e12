// The attribute file: rows by ascending document id, one for each id, and the block index behind them. Rows get the
// places of their multi-value lists here.

#include "plainindex/build/build_state.h"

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
		for ( int iAttr : tAttrs.m_dAttrs )
			m_dLocators.Add ( tSchema.GetAttr ( iAttr ).m_tLocator );
		ReadID ();
	}

	/// Writes into the row where its lists lie in the file. GetRecord() holds them afterwards.
	void Join ( uint32_t * pRow )
	{
		uint64_t uDocID = vexRowDocid ( pRow );
		m_dRecord.Resize ( 1 ); // no list lies at offset 0
		while ( m_uNextID < uDocID )
		{
			for ( int64_t i = 0; i < m_dLocators.GetLength (); i++ )
				SkipWords ( m_tReader.GetDword () );
			ReadID ();
		}
		bool bRecord = m_uNextID == uDocID;
		for ( int64_t i = 0; i < m_dLocators.GetLength (); i++ )
		{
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
			vexSetRowAttr ( vexRowAttrs ( pRow ), m_dLocators[i], uPlace );
		}
		if ( bRecord )
			ReadID ();
	}

	const vex::Vector_T<uint32_t> & GetRecord () const { return m_dRecord; }
	/// For a copy of the row: its lists lie in the record then.
	void PointIntoRecord ( uint32_t * pRow ) const
	{
		for ( int64_t i = 0; i < m_dLocators.GetLength (); i++ )
			vexSetRowAttr ( vexRowAttrs ( pRow ), m_dLocators[i], m_dOffsets[i] );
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
		if ( !m_uNextID )
			m_uNextID = UINT64_MAX; // the end of the file
	}
	void SkipWords ( uint32_t uWords )
	{
		m_tReader.SeekTo ( m_tReader.GetPos () + int64_t ( uWords ) * int64_t ( sizeof ( uint32_t ) ), 0 );
	}
};

/// Hands out the rows of all runs by ascending id, for each id the one that came first.
class RowMerger_c
{
public:
	RowMerger_c ( RunSet_t & dRuns, int iStride )
		: m_dRuns ( dRuns ), m_iStride ( iStride ), m_dRows ( int64_t ( dRuns.size () ) * iStride ),
		  m_tQueue ( int ( dRuns.size () ), { m_dRows.Begin (), iStride } )
	{
	}

	bool Warmup ()
	{
		for ( int i = 0; i < int ( m_dRuns.size () ); i++ )
		{
			if ( ReadRow ( i ) != CVexBin::BIN_READ_OK )
				return false;
			m_tQueue.Push ( i );
		}
		return true;
	}
	uint32_t * GetRow () { return m_tQueue.GetLength () ? GetRow ( m_tQueue.Root () ) : nullptr; }
	/// Adds the rows that it passes over, since they have the same id, to iDuplicates. False on a read error.
	bool Next ( bool bWarn, int & iDuplicates )
	{
		const uint64_t uDocID = vexRowDocid ( GetRow () );
		if ( !ReadNext () )
			return false;
		for ( ; GetRow () && vexRowDocid ( GetRow () ) == uDocID; bWarn = false )
		{
			if ( bWarn )
				vexWarn ( "duplicated document id=%lu", (unsigned long)uDocID );
			iDuplicates++;
			if ( !ReadNext () )
				return false;
		}
		return true;
	}

private:
	/// Orders runs by the ids of their current rows, those with the same id by age.
	struct CmpQueuedDocinfo_fn
	{
		const uint32_t * m_pStorage;
		int m_iStride;
		bool IsLess ( int a, int b ) const
		{
			const uint64_t uFirst = vexRowDocid ( m_pStorage + int64_t ( a ) * m_iStride );
			const uint64_t uSecond = vexRowDocid ( m_pStorage + int64_t ( b ) * m_iStride );
			return uFirst != uSecond ? uFirst < uSecond : a < b;
		}
	};

	RunSet_t & m_dRuns;
	const int m_iStride;
	CVexFixedVector<uint32_t> m_dRows;
	CVexQueue<int, CmpQueuedDocinfo_fn> m_tQueue;

	bool ReadNext ()
	{
		int iRun = m_tQueue.Root ();
		m_tQueue.Pop ();
		CVexBin::ReadResult_e eResult = ReadRow ( iRun );
		if ( eResult == CVexBin::BIN_READ_OK )
			m_tQueue.Push ( iRun );
		return eResult != CVexBin::BIN_READ_ERROR;
	}
	uint32_t * GetRow ( int iRun ) { return m_dRows.Begin () + int64_t ( iRun ) * m_iStride; }
	CVexBin::ReadResult_e ReadRow ( int iRun )
	{
		return m_dRuns[iRun]->ReadBytes ( GetRow ( iRun ), m_iStride * int ( sizeof ( uint32_t ) ) );
	}
};

/// Writes rows through a buffer. In place they go to the beginning of the file that the runs are read from.
class RowWriter_c
{
public:
	/// The relocator keeps unread runs out of the way; null when not in place.
	RowWriter_c ( const CVexAutofile & tOutput, VecTraits_T<uint32_t> dBuffer, int iStride, SharedFile_t & tRunsFile,
		RunRelocator_c * pRelocator )
		: m_tOutput ( tOutput ), m_dBuffer ( dBuffer ), m_iStride ( iStride ), m_tRunsFile ( tRunsFile ),
		  m_pRelocator ( pRelocator ), m_pOut ( dBuffer.begin () )
	{
	}

	/// The buffer holds whole rows.
	[[nodiscard]] bool Add ( const uint32_t * pRow, CVexString & sError )
	{
		m_pOut = std::copy_n ( pRow, m_iStride, m_pOut );
		return m_pOut != m_dBuffer.end () || Flush ( sError );
	}
	[[nodiscard]] bool Flush ( CVexString & sError )
	{
		int64_t iBytes = ( m_pOut - m_dBuffer.begin () ) * int64_t ( sizeof ( uint32_t ) );
		m_pOut = m_dBuffer.begin ();
		if ( m_pRelocator && !m_pRelocator->MakeRoom ( m_iPos + iBytes, sError ) )
			return false;
		if ( !SeekOrWarn ( m_tOutput.GetFD (), m_iPos, "sort_docinfo" ) )
			return vexFail ( sError, "sort_docinfo: seek error" );
		m_iPos += iBytes;
		if ( m_pRelocator )
			m_tRunsFile.m_iOffset = m_iPos;
		return vexWriteThrottled ( m_tOutput.GetFD (), m_dBuffer.begin (), iBytes, "sort_docinfo", sError );
	}

private:
	const CVexAutofile & m_tOutput;
	const VecTraits_T<uint32_t> m_dBuffer;
	const int m_iStride;
	SharedFile_t & m_tRunsFile;
	RunRelocator_c * const m_pRelocator;
	uint32_t * m_pOut;
	int64_t m_iPos = 0; ///< in the output
};

/// The block index of the rows on their way to the file.
class RowBlocks_c
{
public:
	RowBlocks_c ( const CVexSchema & tSchema, int iStride ) : m_tBuilder ( tSchema ), m_dRow ( iStride ) {}

	[[nodiscard]] bool Init ( int64_t iDocuments, CVexString & sError )
	{
		int64_t iMaxWords = m_tBuilder.GetMaxWords ( iDocuments );
		if ( iDocuments > INT_MAX || iMaxWords > INT_MAX )
			return vexFail ( sError,
				"attribute files (.vxa) over 128 GB are not supported (min-max approximate=%li, documents count=%li)",
				long ( iMaxWords ), long ( iDocuments ) );
		m_dIndex.Reset ( iMaxWords );
		m_dIndex.Fill ( 0 );
		m_tBuilder.Prepare ( m_dIndex.Begin () );
		return true;
	}
	/// The lists of the row are those that were joined last.
	[[nodiscard]] bool Collect ( const uint32_t * pRow, const MvaJoiner_c & tMvas, CVexString & sError )
	{
		std::copy_n ( pRow, m_dRow.GetLength (), m_dRow.begin () );
		tMvas.PointIntoRecord ( m_dRow.begin () );
		return m_tBuilder.Collect ( m_dRow.begin (), tMvas.GetRecord (), sError, false );
	}
	/// Behind the rows.
	[[nodiscard]] bool Write ( const CVexAutofile & tOutput, CVexString & sError )
	{
		m_tBuilder.FinishCollect ();
		return vexWriteThrottled ( tOutput.GetFD (), m_dIndex.Begin (),
			m_tBuilder.GetWords () * int64_t ( sizeof ( uint32_t ) ), "minmax_docinfo", sError );
	}

private:
	AttrIndexBuilder_t m_tBuilder;
	CVexFixedVector<uint32_t> m_dIndex;
	CVexFixedVector<uint32_t> m_dRow;
};
} // namespace

bool IndexBuild_c::MergeRows ()
{
	if ( !IsInplace () )
	{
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
	RowBlocks_c tBlocks ( m_tSchema, m_iStride );
	if ( !tBlocks.Init ( m_tIndex.m_tStats.m_iTotalDocuments, m_sError ) )
		return false;
	// the buffer that the rows were collected in serves as output buffer
	RowWriter_c tWriter ( tOutput, m_tRows->GetBuffer (), m_iStride, tFile, tRelocator ? &*tRelocator : nullptr );

	uint64_t uLastString = 0;
	int64_t iStrings = 0;
	while ( uint32_t * pRow = tMerger.GetRow () )
	{
		if ( m_tMvaAttrs.GetLength () )
			tMvas.Join ( pRow );
		if ( !tBlocks.Collect ( pRow, tMvas, m_sError ) )
			return false;
		for ( int iAttr : m_dStringAttrs )
			if ( uint64_t uOffset = GetRowAttr ( vexRowAttrs ( pRow ), m_tSchema.GetAttr ( iAttr ).m_tLocator ) )
			{
				m_bStringsInOrder &= uOffset > uLastString;
				uLastString = uOffset;
				iStrings++;
			}
		m_iRowsWritten++;
		if ( !tWriter.Add ( pRow, m_sError ) )
			return false;
		if ( !tMerger.Next ( m_tSettings.m_bVerbose, m_iDuplicates ) )
			return vexFail ( m_sError, "sort_docinfo: failed to read entry" );
	}
	if ( !tWriter.Flush ( m_sError ) )
		return false;
	for ( const StringBlock_t & tBlock : m_dStringBlocks )
		iStrings -= tBlock.m_iTexts;
	m_bStringsInOrder &= !iStrings;
	// there a read error looks like the end of the file, and documents would lose their lists
	if ( tMvaReader.IsError () )
	{
		m_sError = tMvaReader.GetErrorMessage ();
		return false;
	}

	if ( IsInplace () && !vexTruncate ( tOutput.GetFD () ) )
		return vexFail ( m_sError, "failed to truncate %s", tOutput.GetFilename () );
	if ( !tBlocks.Write ( tOutput, m_sError ) )
		return false;
	if ( tMvas.GetLastPlace () > INT_MAX )
		vexWarning (
			"MVA update disabled (collected MVA %li, should be less %d)", long ( tMvas.GetLastPlace () ), INT_MAX );
	m_tRows.reset ();
	if ( !IsInplace () )
		m_tRowsFile.Close ();
	return true;
}
