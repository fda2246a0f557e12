// Texts and JSON values: they came in the order of documents, and go to their file in the order of rows. Their file has
// a 0, then for each value its packed length and its bytes.

#include "plainindex/build_state.h"

#include "base/io_throttle.h"
#include "index/packed_attrs.h"

static bool ReadBlock ( const CVexAutofile & tFile, int64_t iFrom, void * pData, int64_t iBytes, CVexString & sError )
{
	// Fewer bytes than asked for count as a failure.
	if ( SeekOrWarn ( tFile.GetFD (), iFrom, "remap strings" ) &&
		 vexReadThrottled ( tFile.GetFD (), pData, iBytes ) == iBytes )
		return true;
	return vexFail ( sError, "failed to read %s", tFile.GetFilename () );
}

/// The entries of a list, ordered by the block of their values but otherwise as they are. The last block begins each
/// list.
static CVexFixedVector<uint32_t> OrderByBlock ( const VexTightVector_T<uint32_t> & dOffsets,
	const vex::Vector_T<int64_t> & dBlocks, vex::Vector_T<int64_t> & dEnds )
{
	// The last block that starts at or before the offset. No offset may lie before the first
	// block, or the index would be -1.
	auto fnBlock = [&] ( uint32_t uOffset )
	{ return std::upper_bound ( dBlocks.begin (), dBlocks.end (), int64_t ( uOffset ) ) - dBlocks.begin () - 1; };
	dEnds.Resize ( dBlocks.GetLength () );
	dEnds.Fill ( 0 );
	// A counting sort. With blocks at 1, 1000 and 2000, the offsets 1500, 10, 1200, 2500 give the
	// counts 1, 2, 1, then the starts 0, 1, 3. Placing the entries moves each start to the end of
	// its block: 1, 3, 4, with the order 1, 0, 2, 3.
	for ( uint32_t uOffset : dOffsets )
		dEnds[fnBlock ( uOffset )]++;
	int64_t iStart = 0;
	for ( int64_t & iEnd : dEnds )
		iStart += std::exchange ( iEnd, iStart );
	CVexFixedVector<uint32_t> dOrder ( dOffsets.GetLength () );
	for ( int64_t i = 0; i < dOffsets.GetLength (); i++ )
		dOrder[dEnds[fnBlock ( dOffsets[i] )]++] = uint32_t ( i );
	return dOrder;
}

bool IndexBuild_c::RemapStrings ()
{
	CVexWriter tWriter;
	if ( !tWriter.OpenFile ( Path ( "vxs" ), m_sError ) )
		return false;
	// Zero in a row means that it has no value, so no value may begin at offset 0.
	tWriter.PutByte ( 0 );
	if ( !MoveStrings ( tWriter ) )
		return false;
	tWriter.CloseFile ();
	if ( tWriter.IsError () )
		return false;
	m_tStringsFile.Close ();
	// Rows hold the old offsets until they are patched, which needs the finished list from
	// MoveStrings().
	return m_dStringOffsets.IsEmpty () || PatchRows ();
}

/// Copies the values and puts their new places into the list of offsets.
bool IndexBuild_c::MoveStrings ( CVexWriter & tWriter )
{
	vex::Vector_T<int64_t> dEnds;
	// Going by block, the old file is read once from front to back instead of with a seek for each
	// value.
	CVexFixedVector<uint32_t> dOrder = OrderByBlock ( m_dStringOffsets, m_dStringBlocks, dEnds );
	CVexFixedVector<uint8_t> dBlock;
	int64_t iEntry = 0;
	for ( int64_t i = 0; i < m_dStringBlocks.GetLength () && !m_dStringOffsets.IsEmpty (); i++ )
	{
		int64_t iStart = m_dStringBlocks[i];
		// The last block ends where writing of the texts ended.
		int64_t iBytes =
			( i + 1 < m_dStringBlocks.GetLength () ? m_dStringBlocks[i + 1] : m_tStrings.GetPos () ) - iStart;
		if ( dBlock.GetLength () < iBytes )
			dBlock.Reset ( iBytes );
		if ( !ReadBlock ( m_tStringsFile, iStart, dBlock.Begin (), iBytes, m_sError ) )
			return false;
		for ( ; iEntry < dEnds[i]; iEntry++ )
		{
			// A reference into the list: the entry changes but keeps its position, so the list
			// stays in the order of rows.
			uint32_t & uOffset = m_dStringOffsets[dOrder[iEntry]];
			const uint8_t * pPacked = dBlock.Begin () + ( uOffset - iStart );
			const uint8_t * pValue;
			int iLength = vexUnpackStr ( pPacked, &pValue );
			int64_t iPos = tWriter.GetPos ();
			// Only the start of a value has to fit into 32 bits; the value itself may reach
			// beyond.
			if ( iPos > int64_t ( UINT32_MAX ) )
				return vexFail ( m_sError, "too many string attributes (current index format allows up to 4 GB)" );
			// Packed length and bytes are copied together as they are.
			tWriter.PutBytes ( pPacked, pValue + iLength - pPacked );
			uOffset = uint32_t ( iPos );
		}
	}
	return true;
}

bool IndexBuild_c::PatchRows ()
{
	static constexpr int64_t CHUNK_WORDS = 1048576;
	const CVexAutofile & tFile = IsInplace () ? m_tRowsFile : m_tRowsOutput;
	vex::Vector_T<CVexAttrLocator> dLocators;
	for ( int iAttr : m_dStringAttrs )
		dLocators.Add ( m_tSchema.GetAttr ( iAttr ).m_tLocator );

	// Whole rows only, and at least one: a stride of 10 gives 104857 rows, or 1048570 words.
	CVexFixedVector<uint32_t> dRows ( std::max<int64_t> ( CHUNK_WORDS / m_iStride, 1 ) * m_iStride );
	const uint32_t * pOffset = m_dStringOffsets.begin ();
	int64_t iPos = 0;
	// Counts just the rows, so the block index behind them stays untouched.
	for ( int64_t iLeft = m_iRowsWritten * m_iStride; iLeft > 0; )
	{
		int64_t iWords = std::min ( iLeft, dRows.GetLength () );
		int64_t iBytes = iWords * int64_t ( sizeof ( uint32_t ) );
		if ( !ReadBlock ( tFile, iPos, dRows.Begin (), iBytes, m_sError ) )
			return false;
		for ( uint32_t * pRow = dRows.begin (); pRow < dRows.begin () + iWords; pRow += m_iStride )
			for ( const CVexAttrLocator & tLocator : dLocators )
				if ( GetRowAttr ( pRow + 2, tLocator ) )
					vexSetRowAttr ( pRow + 2, tLocator, *pOffset++ );
		// Reading has moved the descriptor, so it goes back to write the chunk over itself.
		if ( !SeekOrWarn ( tFile.GetFD (), iPos, "remap strings" ) )
			return vexFail ( m_sError, "failed to seek in %s", tFile.GetFilename () );
		if ( !vexWriteThrottled ( tFile.GetFD (), dRows.Begin (), iBytes, "remap strings", m_sError ) )
			return false;
		iPos += iBytes;
		iLeft -= iWords;
	}
	m_dStringOffsets.Reset ();
	return true;
}
