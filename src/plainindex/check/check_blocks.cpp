/*
 * Walks the rows in file order and compares ids, numbers and 32-bit lists with the least and
 * greatest values stored for the block of each row. CheckBlocks loads the pair of bounds at the
 * first row of a block, keeps it for the rows that follow, and picks a helper by attribute type.
 * Rows and bounds come through one reader, m_tRows, so a read of bounds has to be followed by a
 * seek back to the row. List values come through m_tMva. A failure is reported and the walk goes
 * on.
 */
#include "plainindex/check/check_index.h"

#include "plainindex/minmax_index.h"
#include "plainindex/pool_attrs.h"

#include <bit>
#include <cfloat>

namespace
{
/// The least and the greatest values of the block that a row lies in.
struct Block_t
{
	int64_t m_iBlock;
	// Bounds that contradict each other are reported at this row alone, once for the block and not
	// once for every row in it.
	bool m_bFirstRow;
	// Both pointers lead into the buffer of CheckBlocks, past the ids, and change their contents
	// when the next block is loaded.
	const uint32_t * m_pMin;
	const uint32_t * m_pMax;
};
} // namespace

static void CheckInteger ( CheckReport_c & tReport, const CheckedRow_t & tRow, const Block_t & tBlock, int iAttr,
	const CVexAttrLocator & tLocator )
{
	// Value and bounds are compared as signed 64-bit numbers, whatever the width of the attribute.
	const int64_t iValue = int64_t ( GetRowAttr ( tRow.m_pAttrs, tLocator ) );
	const int64_t iMin = int64_t ( GetRowAttr ( tBlock.m_pMin, tLocator ) );
	const int64_t iMax = int64_t ( GetRowAttr ( tBlock.m_pMax, tLocator ) );
	if ( tBlock.m_bFirstRow && iMin > iMax )
		tReport.Fail ( "invalid attribute range (row=%li, block=%li, min=%li, max=%li)", tRow.m_iRow, tBlock.m_iBlock,
			iMin, iMax );
	if ( iValue < iMin || iValue > iMax )
		tReport.Fail (
			"unexpected attribute value (row=%li, attr=%u, docid=%lu, block=%li, value=0x%lu, min=0x%lu, max=0x%lu)",
			tRow.m_iRow, unsigned ( iAttr ), tRow.m_uDocid, tBlock.m_iBlock, uint64_t ( iValue ), uint64_t ( iMin ),
			uint64_t ( iMax ) );
}

static void CheckFloatRange ( CheckReport_c & tReport, const CheckedRow_t & tRow, const Block_t & tBlock, int iAttr,
	const CVexAttrLocator & tLocator )
{
	const auto fnFloat = [&] ( const uint32_t * pRow )
	{ return std::bit_cast<float> ( uint32_t ( GetRowAttr ( pRow, tLocator ) ) ); };
	const float fValue = fnFloat ( tRow.m_pAttrs );
	const float fMin = fnFloat ( tBlock.m_pMin );
	const float fMax = fnFloat ( tBlock.m_pMax );
	// FLT_MAX with -FLT_MAX is the pair of a block that holds no number. It is inverted yet valid,
	// and any ordinary number in such a block still fails the test below.
	const bool bNoNumbers = fMin == FLT_MAX && fMax == -FLT_MAX;
	if ( tBlock.m_bFirstRow && fMin > fMax && !bNoNumbers )
		tReport.Fail (
			"invalid attribute range (row=%li, block=%li, min=%f, max=%f)", tRow.m_iRow, tBlock.m_iBlock, fMin, fMax );
	// Both comparisons are false for a NaN, so a NaN passes whatever the bounds are.
	if ( fValue < fMin || fValue > fMax )
		tReport.Fail ( "unexpected attribute value (row=%li, attr=%u, docid=%lu, block=%li, value=%f, min=%f, max=%f)",
			tRow.m_iRow, unsigned ( iAttr ), tRow.m_uDocid, tBlock.m_iBlock, fValue, fMin, fMax );
}

/// The id of the row stands before its first list alone, so bCheckID turns off behind that one, also where an update
/// has emptied it.
static void CheckListRange ( CheckReport_c & tReport, const CheckedRow_t & tRow, const Block_t & tBlock, int iAttr,
	const CVexAttrLocator & tLocator, CVexAutoreader & tMva, bool & bCheckID )
{
	const uint32_t uMin = uint32_t ( GetRowAttr ( tBlock.m_pMin, tLocator ) );
	const uint32_t uMax = uint32_t ( GetRowAttr ( tBlock.m_pMax, tLocator ) );
	// A least value of UINT32_MAX or a greatest value of 0 can stand for a block without list
	// values, so such a pair is not taken for an inverted range.
	if ( tBlock.m_bFirstRow && uMin != UINT32_MAX && uMax && uMin > uMax )
		tReport.Fail (
			"invalid MVA range (row=%li, block=%li, min=0x%x, max=0x%x)", tRow.m_iRow, tBlock.m_iBlock, uMin, uMax );

	// Offsets in a row count 32-bit words, not bytes, so the file size is brought to the same
	// unit.
	const int64_t iWords = tMva.GetFilesize () / int64_t ( sizeof ( uint32_t ) );
	const uint32_t uOffset = uint32_t ( GetRowAttr ( tRow.m_pAttrs, tLocator ) );
	const bool bArena = vexIsArenaList ( uOffset, vexIsArenaProhibited ( iWords ) );
	// The flag is cleared before the early return below, so an empty first list uses it up too.
	const bool bTestID = std::exchange ( bCheckID, false );
	if ( !uOffset || bArena || uOffset >= iWords )
		return;
	// The id fills the two words before the list. A list at word 2 has its id at byte 0, its count
	// at byte 8 and its first value at byte 12; a smaller offset leaves no room for an id.
	if ( bTestID && uOffset >= 2 )
	{
		tMva.SeekTo ( int64_t ( uOffset - 2 ) * int64_t ( sizeof ( uint32_t ) ), 0 );
		const uint64_t uListID = uint64_t ( tMva.GetOffset () );
		if ( uListID && uListID != tRow.m_uDocid )
		{
			tReport.Fail ( "unexpected MVA docid (row=%li, mvaattr=%d, expected=%lu, got=%lu, block=%li, index=%u)",
				tRow.m_iRow, iAttr, tRow.m_uDocid, uListID, tBlock.m_iBlock, uOffset );
			// The values belong to another row, so comparing them with this block would only add
			// misleading failures.
			return;
		}
	}
	tMva.SeekTo ( int64_t ( uOffset ) * int64_t ( sizeof ( uint32_t ) ), 0 );
	const uint32_t uCount = tMva.GetDword ();
	// The sum is made in 64 bits, so a huge count cannot wrap round and pass. A list that runs
	// past the end of the file is left unread.
	if ( int64_t ( uOffset ) + 1 + uCount > iWords )
		return;
	for ( uint32_t i = 0; i < uCount; i++ )
	{
		const uint32_t uValue = tMva.GetDword ();
		if ( uValue < uMin || uValue > uMax )
			tReport.Fail ( "unexpected MVA value (row=%li, attr=%u, docid=%lu, block=%li, index=%u, value=0x%x, "
						   "min=0x%x, max=0x%x)",
				tRow.m_iRow, unsigned ( iAttr ), tRow.m_uDocid, tBlock.m_iBlock, i, uValue, uMin, uMax );
	}
}

void IndexCheck_c::CheckBlocks ()
{
	m_tReport.Print ( "checking attribute blocks index..." );
	const CVexSchema & tSchema = m_tIndex.m_tSchema;
	const int64_t iRows = m_tIndex.m_tRows.GetRows ();
	// Rounds up, so a last block that is only partly filled counts: with 128 rows a block, 300
	// rows give 427 / 128 = 3.
	const int64_t iBlocks = ( iRows + VEX_MINMAX_BLOCK - 1 ) / VEX_MINMAX_BLOCK;
	if ( iBlocks != m_tIndex.m_iMinMaxBlocks )
		m_tReport.Fail ( "block count differs (expected=%li, got=%li)", iBlocks, m_tIndex.m_iMinMaxBlocks );

	const int iStride = tSchema.GetStride ();
	const int64_t iRowBytes = iStride * int64_t ( sizeof ( uint32_t ) );
	const int64_t iIndexStart = m_tIndex.m_iMinMaxIndex * int64_t ( sizeof ( uint32_t ) );
	// Each block has two rows, the least and the greatest values, and one more such pair follows
	// the blocks. Three blocks of 24-byte rows thus take 4 * 2 * 24 = 192 bytes.
	const int64_t iIndexEnd = iIndexStart + ( m_tIndex.m_iMinMaxBlocks + 1 ) * 2 * iRowBytes;
	CVexFixedVector<uint32_t> dRow ( iStride );
	CVexFixedVector<uint32_t> dBlock ( 2 * iStride );
	// Gives the bounds a defined content even if the very first read fails.
	dBlock.Fill ( 0 );
	for ( int64_t iRow = 0; iRow < iRows; iRow++ )
	{
		const int64_t iBlock = iRow / VEX_MINMAX_BLOCK;
		const bool bFirst = iRow % VEX_MINMAX_BLOCK == 0;
		if ( bFirst )
		{
			const int64_t iBlockPos = iIndexStart + iBlock * 2 * iRowBytes;
			if ( iBlockPos + iRowBytes > iIndexEnd )
				m_tReport.Fail ( "unexpected block index end (row=%li, block=%li)", iRow, iBlock );
			m_tRows.SeekTo ( iBlockPos, 0 );
			m_tRows.GetBytes ( dBlock.Begin (), int ( dBlock.GetLengthBytes () ) );
			if ( m_tRows.IsError () )
			{
				m_tReport.Fail ( "unexpected block index (row=%li, block=%li)", iRow, iBlock );
				// Without this the error of one block would still be set when the next one is
				// tested.
				m_tRows.ResetError ();
			}
			// Returns from the index to the row. The other rows of the block follow one another
			// and need no seek.
			m_tRows.SeekTo ( iRow * iRowBytes, 0 );
		}
		m_tRows.GetBytes ( dRow.Begin (), int ( iRowBytes ) );

		const CheckedRow_t tRow{ iRow, vexRowDocid ( dRow.Begin () ), true, vexRowAttrs ( dRow.Begin () ) };
		const Block_t tBlock{
			iBlock, bFirst, vexRowAttrs ( dBlock.Begin () ), vexRowAttrs ( dBlock.Begin () + iStride ) };
		const uint64_t uMinID = vexRowDocid ( dBlock.Begin () );
		const uint64_t uMaxID = vexRowDocid ( dBlock.Begin () + iStride );
		if ( bFirst && uMaxID < uMinID )
			m_tReport.Fail (
				"invalid docid range (row=%li, block=%li, min=%lu, max=%lu)", iRow, iBlock, uMinID, uMaxID );
		if ( tRow.m_uDocid < uMinID || tRow.m_uDocid > uMaxID )
			m_tReport.Fail ( "unexpected docid range (row=%li, docid=%lu, block=%li, min=%lu, max=%lu)", iRow,
				tRow.m_uDocid, iBlock, uMinID, uMaxID );

		// Starts anew for each row and is shared by its lists through the reference.
		bool bCheckID = true;
		for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
		{
			const CVexAttrLocator & tLocator = tSchema.GetAttr ( i ).m_tLocator;
			switch ( tSchema.GetAttr ( i ).m_eAttrType )
			{
			case VEX_ATTR_INTEGER:
			case VEX_ATTR_TIMESTAMP:
			case VEX_ATTR_BOOL:
			case VEX_ATTR_BIGINT: CheckInteger ( m_tReport, tRow, tBlock, i, tLocator ); break;
			case VEX_ATTR_FLOAT: CheckFloatRange ( m_tReport, tRow, tBlock, i, tLocator ); break;
			case VEX_ATTR_UINT32SET: CheckListRange ( m_tReport, tRow, tBlock, i, tLocator, m_tMva, bCheckID ); break;
			default: break;
			}
		}
		m_tReport.Progress ( iRow, iRows );
	}
}
