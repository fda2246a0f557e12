/*
 * Checks the stored rows of an index in two passes and reports what does not fit. CheckRows reads
 * the rows front to back and compares them with the list file and the string pool; its list
 * checker moves its own reader along, so it needs the rows in file order. CheckBlocks reads the
 * rows again and holds their values against the least and greatest rows stored for each block.
 * Both passes use the same readers, so each seeks to where it needs to start. Most failures are
 * reported and the scan goes on, so one damaged spot can cause several messages.
 */
#include "plainindex/check_index.h"

#include "plainindex/minmax_index.h"

#include <algorithm>
#include <cmath>

/// The list lies in the update arena, not in the file; a pool too large for the mark has none.
static bool IsArenaList ( uint32_t uOffset, int64_t iPoolWords )
{
	// In a pool of 1000 words, 0x80000005 is marked as an arena list. Once the pool has more than
	// INT32_MAX words, the top bit may belong to an ordinary offset.
	return uOffset >> 31 && iPoolWords <= INT32_MAX;
}

/// The bytes of a text in the string pool, from the length before it.
static int ReadPackedStrlen ( CVexReader & tReader )
{
	// The top two bits of the first byte tell how many bytes the length takes. 0x05 is 5; 0x81
	// 0x2C is 1 * 256 + 44 = 300; 0xC1 0x00 0x00 is 65536. One byte reaches 127, two reach 16383
	// and three 4194303.
	int iLength = tReader.GetByte ();
	if ( !( iLength & 0x80 ) )
		return iLength;
	const bool bLong = ( iLength & 0x40 ) != 0;
	iLength = ( iLength & 0x3F ) << 8 | tReader.GetByte ();
	return bLong ? iLength << 8 | tReader.GetByte () : iLength;
}

static uint64_t ReadDocid ( CVexReader & tReader )
{
	return uint64_t ( tReader.GetOffset () );
}

namespace
{
// A row as the checks see it. The attributes point behind the id into a buffer that is reused, so
// they hold only until the next row is read.
struct Row_t
{
	int64_t m_iRow;
	uint64_t m_uDocid;
	// When false, the row's offsets are not used to find its record or to judge where the reader
	// stands.
	bool m_bIdOrdered;
	const uint32_t * m_pAttrs;
};

/// Compares the lists that rows point to with the blocks in the file, which lie in the order of the rows.
class MvaCheck_c
{
public:
	MvaCheck_c ( const CVexSchema & tSchema, CVexAutoreader & tMva, CheckReport_c & tReport );
	void CheckRow ( Row_t tRow );
	int GetOrphans () const { return m_iOrphans; }

private:
	CVexAutoreader & m_tMva;
	CheckReport_c & m_tReport;
	const int64_t m_iSize;		 ///< of the file, in bytes
	vex::Vector_T<int> m_dItems; ///< words of a row: first those with lists of 32-bit values
	// Items below this index hold 32-bit values, the rest 64-bit ones. Messages of this class give
	// the index in this order, not the attribute's number in the schema.
	int m_iNarrow = 0;
	vex::Vector_T<uint32_t> m_dValues;
	// Counts blocks passed over whose id is not the current row's, and further blocks with an id
	// already matched.
	int m_iOrphans = 0;

	bool IsArena ( uint32_t uOffset ) const
	{
		return IsArenaList ( uOffset, m_iSize / int64_t ( sizeof ( uint32_t ) ) );
	}
	uint32_t GetWordPos () const { return uint32_t ( m_tMva.GetPos () / int64_t ( sizeof ( uint32_t ) ) ); }
	void SeekToWord ( uint32_t uWord ) { m_tMva.SeekTo ( int64_t ( uWord ) * int64_t ( sizeof ( uint32_t ) ), 0 ); }
	void SeekToRecord ( uint64_t uDocid, uint32_t uBeforeList );
	bool CheckBlock ( const Row_t & tRow, uint64_t uBlockID, bool bMatched );
	bool CheckList ( const Row_t & tRow, uint64_t uBlockID, int iItem );
};
} // namespace

MvaCheck_c::MvaCheck_c ( const CVexSchema & tSchema, CVexAutoreader & tMva, CheckReport_c & tReport )
	: m_tMva ( tMva ), m_tReport ( tReport ), m_iSize ( tMva.GetFilesize () )
{
	vex::Vector_T<int> dWide;
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = tSchema.GetAttr ( i );
		if ( !vexIsMvaAttr ( tAttr.m_eAttrType ) )
			continue;
		const CVexAttrLocator & tLocator = tAttr.m_tLocator;
		const bool bBits = tLocator.m_iBitCount == 32;
		const bool bAligned = tLocator.m_iBitOffset % 32 == 0;
		if ( !bBits )
			m_tReport.Fail ( "unexpected MVA bitcount (attr=%d, expected=%d, got=%d)", i, 32, tLocator.m_iBitCount );
		if ( !bAligned )
			m_tReport.Fail ( "unaligned MVA bitoffset (attr=%d, bitoffset=%d)", i, tLocator.m_iBitOffset );
		// Offsets are kept as word numbers within the row: bit offset 64 is word 2.
		if ( tAttr.m_eAttrType == VEX_ATTR_INT64SET )
			dWide.Add ( tLocator.m_iBitOffset / 32 );
		else if ( bBits && bAligned )
			m_dItems.Add ( tLocator.m_iBitOffset / 32 );
	}
	// Has to be taken before the wide items are appended, as it marks where they begin.
	m_iNarrow = int ( m_dItems.GetLength () );
	m_dItems.Append ( dWide );
}

/// One list where the reader stands. False ends the scan of the row.
bool MvaCheck_c::CheckList ( const Row_t & tRow, uint64_t uBlockID, int iItem )
{
	if ( m_tMva.GetPos () >= m_iSize )
	{
		m_tReport.Fail ( "MVA index out of bounds (row=%li, mvaattr=%d, docid expected=%lu, got=%lu, index=%li)",
			tRow.m_iRow, iItem, tRow.m_uDocid, uBlockID, int64_t ( GetWordPos () ) );
		return false;
	}
	// The count is in 32-bit words, so a list of three 64-bit values has 6. Its size is computed
	// in 64 bits because a damaged count of 0xFFFFFFFF would wrap otherwise, and it is compared
	// with the file before the buffer grows.
	const uint32_t uCount = m_tMva.GetDword ();
	const int64_t iBytes = int64_t ( uCount ) * int64_t ( sizeof ( uint32_t ) );
	if ( m_tMva.GetPos () + iBytes > m_iSize )
	{
		m_tReport.Fail ( "MVA count out of bounds (row=%li, mvaattr=%d, docid expected=%lu, got=%lu, count=%u)",
			tRow.m_iRow, iItem, tRow.m_uDocid, uBlockID, uCount );
		m_tMva.SeekTo ( m_tMva.GetPos () + iBytes, 0 );
		return false;
	}
	m_dValues.Resize ( uCount );
	m_tMva.GetBytes ( m_dValues.Begin (), int ( iBytes ) );

	const int iStep = iItem < m_iNarrow ? 1 : 2;
	// A 64-bit value has its low word first: the words 1, 2 give 2 * 2^32 + 1 = 8589934593. Wide
	// values compare as signed, narrow ones as unsigned.
	const auto fnValue = [&] ( uint32_t i )
	{ return iStep == 1 ? int64_t ( m_dValues[i] ) : int64_t ( m_dValues[i] | uint64_t ( m_dValues[i + 1] ) << 32 ); };
	// Values must rise strictly, so 3, 5, 5 fails at the second 5. The upper bound keeps a wide
	// list with an odd count from being read past its end.
	for ( uint32_t i = uint32_t ( iStep ); i + uint32_t ( iStep ) <= uCount; i += uint32_t ( iStep ) )
		if ( fnValue ( i ) <= fnValue ( i - uint32_t ( iStep ) ) )
		{
			m_tReport.Fail (
				"unsorted MVA values (row=%li, mvaattr=%d, docid expected=%lu, got=%lu, val[%u]=%u, val[%u]=%u)",
				tRow.m_iRow, iItem, tRow.m_uDocid, uBlockID, i - uint32_t ( iStep ), m_dValues[i - uint32_t ( iStep )],
				i, m_dValues[i] );
			return false;
		}
	return true;
}

// Walks the lists of one block using the offsets of the row. Lists follow each other without
// padding, so the reader normally stands at the next one already. Returns false when a list is
// damaged and the position can no longer be relied on.
bool MvaCheck_c::CheckBlock ( const Row_t & tRow, uint64_t uBlockID, bool bMatched )
{
	bool bGap = false;
	for ( int i = 0; i < m_dItems.GetLength (); i++ )
	{
		const uint32_t uOffset = tRow.m_pAttrs[m_dItems[i]];
		if ( !uOffset || IsArena ( uOffset ) )
		{
			bGap = true;
			continue;
		}
		// A list emptied or replaced by an update may still have its old words in the file. With
		// offsets 0, 0, 40 the reader therefore jumps to word 40 before the third list; after that
		// it runs on by itself.
		if ( std::exchange ( bGap, false ) )
			SeekToWord ( uOffset );
		if ( uBlockID == tRow.m_uDocid && tRow.m_bIdOrdered && GetWordPos () != uOffset )
		{
			m_tReport.Fail (
				"unexpected MVA docid (row=%li, mvaattr=%d, docid expected=%lu, got=%lu, expected=%li, got=%u)",
				tRow.m_iRow, i, tRow.m_uDocid, uBlockID, int64_t ( GetWordPos () ), uOffset );
			// In a second block with the same id the reader stays where it is, since the offset
			// belongs to the first block and would lead back to it.
			if ( !bMatched )
				SeekToWord ( uOffset );
		}
		if ( !CheckList ( tRow, uBlockID, i ) )
			return false;
	}
	return true;
}

/// The document id stands right before the lists. Where updates have emptied or replaced the first of them, it stands
/// further ahead, but behind the previous record.
void MvaCheck_c::SeekToRecord ( uint64_t uDocid, uint32_t uBeforeList )
{
	// With a record at word 10 whose first list at 12 was replaced, the next list may start at 14.
	// The caller then passes 12, and the search finds the id at 10. If no word matches, or the
	// reader is already beyond, it ends up right before the list.
	for ( uint32_t uWord = std::min ( GetWordPos (), uBeforeList ); uWord < uBeforeList; uWord++ )
	{
		SeekToWord ( uWord );
		if ( ReadDocid ( m_tMva ) != uDocid )
			continue;
		SeekToWord ( uWord );
		return;
	}
	SeekToWord ( uBeforeList );
}

// Finds the row's first list in the file, moves the reader to its record and then reads blocks up
// to the row's id. The row is taken by value because a bad offset clears its ordered flag.
void MvaCheck_c::CheckRow ( Row_t tRow )
{
	bool bHasLists = false;
	bool bHasArena = false;
	uint32_t uFirst = 0;
	for ( int i = 0; i < m_dItems.GetLength (); i++ )
	{
		const uint32_t uOffset = tRow.m_pAttrs[m_dItems[i]];
		bHasLists |= uOffset != 0;
		if ( !uOffset || IsArena ( uOffset ) )
		{
			bHasArena |= uOffset != 0;
			continue;
		}
		if ( int64_t ( uOffset ) * int64_t ( sizeof ( uint32_t ) ) >= m_iSize )
		{
			m_tReport.Fail ( "MVA index out of bounds (row=%li, mvaattr=%d, docid=%lu, index=%u)", tRow.m_iRow, i,
				tRow.m_uDocid, uOffset );
			// With one offset outside the file the others are not used for positioning either, and
			// blocks are read from where the reader stands.
			tRow.m_bIdOrdered = false;
		}
		else if ( !uFirst )
			uFirst = uOffset;
	}
	if ( !bHasLists )
		return;
	// The id takes the two words before the first list, so a smaller offset would wrap in the
	// subtraction. A row with lists in the arena alone has no first offset and leaves the reader
	// in place.
	if ( uFirst >= 2 && tRow.m_bIdOrdered && GetWordPos () != uFirst - 2 )
		SeekToRecord ( tRow.m_uDocid, uFirst - 2 );

	bool bMatched = false;
	uint64_t uLastBlock = 0;
	int64_t iReached = -1;
	while ( m_tMva.GetPos () < m_iSize )
	{
		const int64_t iBlockPos = m_tMva.GetPos ();
		const uint64_t uBlockID = ReadDocid ( m_tMva );
		if ( uBlockID > tRow.m_uDocid )
		{
			// An id above the row's belongs to a later row, so it is put back: while checking row
			// 5, a block with id 7 stays unread.
			m_tMva.SeekTo ( iBlockPos, 0 );
			break;
		}
		if ( uBlockID == tRow.m_uDocid && bMatched )
			m_tReport.Fail ( "duplicate docid found (row=%li, docid expected=%lu, got=%lu, index=%li)", tRow.m_iRow,
				tRow.m_uDocid, uBlockID, iBlockPos );
		if ( uBlockID < uLastBlock )
		{
			m_tReport.Fail (
				"MVA docid decreased (row=%li, vxa docid=%lu, last MVA docid=%lu, MVA docid=%lu, index=%li)",
				tRow.m_iRow, tRow.m_uDocid, uLastBlock, uBlockID, iBlockPos );
			break;
		}
		// A block that fails here is not marked as matched, so the row is also reported as missed
		// or damaged below, unless it was matched before or has arena lists.
		if ( !CheckBlock ( tRow, uBlockID, bMatched ) )
			break;
		// the offsets of a damaged row can lead back to the same block for ever
		if ( m_tMva.GetPos () <= iReached )
		{
			// Clearing both flags makes the check behind the loop report the row.
			bMatched = bHasArena = false;
			break;
		}
		iReached = m_tMva.GetPos ();
		// Has to come before the flag is updated, or the row's own first block would count as an
		// orphan.
		m_iOrphans += uBlockID != tRow.m_uDocid || bMatched;
		bMatched |= uBlockID == tRow.m_uDocid;
		uLastBlock = uBlockID;
	}
	// Rows with arena lists are exempt, as their record need not be found in the file.
	if ( !bMatched && !bHasArena )
		m_tReport.Fail ( "missed or damaged MVA (row=%li, docid expected=%lu)", tRow.m_iRow, tRow.m_uDocid );
}

namespace
{
class StringCheck_c
{
public:
	StringCheck_c ( CVexAutoreader & tStrings, CheckReport_c & tReport );
	void Check ( const Row_t & tRow, int iAttr, uint32_t uOffset );

private:
	CVexAutoreader & m_tStrings;
	CheckReport_c & m_tReport;
	const int64_t m_iSize;
	// Ascending, because the constructor walks the pool from front to back; the binary search in
	// Check depends on it.
	vex::Vector_T<uint32_t> m_dStarts;
};
} // namespace

StringCheck_c::StringCheck_c ( CVexAutoreader & tStrings, CheckReport_c & tReport )
	: m_tStrings ( tStrings ), m_tReport ( tReport ), m_iSize ( tStrings.GetFilesize () )
{
	// Offset 0 means no string, so texts begin at byte 1. With "alpha" and "beta" the starts are 1
	// and 7: one length byte and five letters lie between them. A length that runs past the file
	// ends the walk, and starts behind it stay unknown.
	m_tStrings.SeekTo ( 1, 0 );
	while ( m_tStrings.GetPos () < m_iSize )
	{
		const int64_t iStart = m_tStrings.GetPos ();
		const int iLength = ReadPackedStrlen ( m_tStrings );
		if ( m_tStrings.GetPos () + iLength > m_iSize )
		{
			m_tReport.Fail ( "string length out of bounds (offset=%li, len=%d)", iStart, iLength );
			return;
		}
		m_dStarts.Add ( uint32_t ( iStart ) );
		m_tStrings.SkipBytes ( iLength );
	}
}

void StringCheck_c::Check ( const Row_t & tRow, int iAttr, uint32_t uOffset )
{
	if ( uOffset >= m_iSize )
	{
		m_tReport.Fail ( "string offset out of bounds (row=%li, stringattr=%d, docid=%lu, index=%u)", tRow.m_iRow,
			iAttr, tRow.m_uDocid, uOffset );
		return;
	}
	if ( !uOffset || std::binary_search ( m_dStarts.begin (), m_dStarts.end (), uOffset ) )
		return;
	// The offset is already known to be wrong here; reading a length from it only decides which
	// message fits.
	m_tStrings.SeekTo ( uOffset, 0 );
	const int iLength = ReadPackedStrlen ( m_tStrings );
	if ( m_tStrings.GetPos () + iLength > m_iSize )
		m_tReport.Fail ( "string length out of bounds (row=%li, stringattr=%d, docid=%lu, index=%u)", tRow.m_iRow,
			iAttr, tRow.m_uDocid, uOffset );
	else
		m_tReport.Fail ( "string offset is not a string start (row=%li, stringattr=%d, docid=%lu, offset=%u)",
			tRow.m_iRow, iAttr, tRow.m_uDocid, uOffset );
}

static void CheckFloat ( CheckReport_c & tReport, const Row_t & tRow, int iAttr, uint32_t uRaw )
{
	// The raw bits are reinterpreted, not converted: 0x00000001 is a subnormal number and
	// 0x7F800000 is infinity.
	const float fValue = std::bit_cast<float> ( uRaw );
	if ( std::fpclassify ( fValue ) == FP_SUBNORMAL )
		tReport.Fail ( "float attribute value is unnormalized (row=%li, attr=%d, id=%lu, raw=0x%x, value=%f)",
			tRow.m_iRow, iAttr, tRow.m_uDocid, uRaw, fValue );
	else if ( std::isinf ( fValue ) )
		tReport.Fail ( "float attribute is infinity (row=%li, attr=%d, id=%lu, raw=0x%x, value=%f)", tRow.m_iRow, iAttr,
			tRow.m_uDocid, uRaw, fValue );
}

void IndexCheck_c::CheckRows ()
{
	m_tReport.Print ( "checking rows..." );
	const CVexSchema & tSchema = m_tIndex.m_tSchema;
	const int iRowSize = tSchema.GetRowSize ();
	const int64_t iRows = m_tIndex.m_tRows.GetRows ();
	// Counted in 32-bit words: each row has two for the id, and a least and a greatest row are
	// stored per block and once more for the whole index. Five attribute words, 3 rows and 1 block
	// give 7 * (3 + 2 + 2) = 49. A mismatch does not stop the check.
	const int64_t iExpected = ( iRowSize + 2 ) * ( iRows + m_tIndex.m_iMinMaxBlocks * 2 + 2 );
	const int64_t iLoaded = m_tRows.GetFilesize () / int64_t ( sizeof ( uint32_t ) );
	if ( iExpected != iLoaded )
		m_tReport.Fail ( "rowitems count mismatch (expected=%li, loaded=%li)", iExpected, iLoaded );

	vex::Vector_T<CVexAttrLocator> dFloats, dStrings;
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = tSchema.GetAttr ( i );
		if ( tAttr.m_eAttrType == VEX_ATTR_FLOAT )
			dFloats.Add ( tAttr.m_tLocator );
		else if ( tAttr.m_eAttrType == VEX_ATTR_STRING || tAttr.m_eAttrType == VEX_ATTR_JSON )
			dStrings.Add ( tAttr.m_tLocator );
	}
	// Both checkers live through the whole loop: the first carries its reader's position and
	// orphan count from row to row, the second walks the pool just once.
	MvaCheck_c tMva ( tSchema, m_tMva, m_tReport );
	StringCheck_c tStrings ( m_tStrings, m_tReport );

	m_tRows.SeekTo ( 0, 0 );
	CVexFixedVector<uint32_t> dAttrs ( iRowSize );
	uint64_t uLast = 0;
	for ( int64_t iRow = 0; iRow < iRows; iRow++ )
	{
		const uint64_t uDocid = ReadDocid ( m_tRows );
		m_tRows.GetBytes ( dAttrs.Begin (), int ( dAttrs.GetLengthBytes () ) );
		// Ids must rise strictly, so a repeated id is reported like a smaller one, and so is 0 in
		// the first row. The last id is replaced even then: of 1, 9, 3, 4 only the 3 is reported.
		const Row_t tRow{ iRow, uDocid, uDocid > uLast, dAttrs.Begin () };
		if ( !tRow.m_bIdOrdered )
			m_tReport.Fail ( "docid decreased (row=%li, id=%lu, lastid=%lu)", iRow, uDocid, uLast );
		uLast = uDocid;

		tMva.CheckRow ( tRow );
		for ( int i = 0; i < dFloats.GetLength (); i++ )
			CheckFloat ( m_tReport, tRow, i, uint32_t ( GetRowAttr ( tRow.m_pAttrs, dFloats[i] ) ) );
		for ( int i = 0; i < dStrings.GetLength (); i++ )
			tStrings.Check ( tRow, i, uint32_t ( GetRowAttr ( tRow.m_pAttrs, dStrings[i] ) ) );
		m_tReport.Progress ( iRow, iRows );
	}
	if ( tMva.GetOrphans () )
		m_tReport.Print ( vexFormat ( "WARNING: %d orphaned MVA entries were found", tMva.GetOrphans () ).cstr () );
}

namespace
{
/// The least and the greatest values of the block that a row lies in.
struct Block_t
{
	int64_t m_iBlock;
	// The range itself is checked on this row only, so an inverted one gives one message per
	// attribute and block.
	bool m_bFirstRow;
	const uint32_t * m_pMin;
	const uint32_t * m_pMax;
};
} // namespace

static void CheckInteger (
	CheckReport_c & tReport, const Row_t & tRow, const Block_t & tBlock, int iAttr, const CVexAttrLocator & tLocator )
{
	// Signed comparison keeps negative 64-bit values below positive ones; as unsigned, -1 would be
	// the greatest of all.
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

static void CheckFloatRange (
	CheckReport_c & tReport, const Row_t & tRow, const Block_t & tBlock, int iAttr, const CVexAttrLocator & tLocator )
{
	// The bits have to be compared as floats: -1.0 is 0xBF800000, which as an integer is above 1.0
	// with 0x3F800000.
	const auto fnFloat = [&] ( const uint32_t * pRow )
	{ return std::bit_cast<float> ( uint32_t ( GetRowAttr ( pRow, tLocator ) ) ); };
	const float fValue = fnFloat ( tRow.m_pAttrs );
	const float fMin = fnFloat ( tBlock.m_pMin );
	const float fMax = fnFloat ( tBlock.m_pMax );
	if ( tBlock.m_bFirstRow && fMin > fMax )
		tReport.Fail (
			"invalid attribute range (row=%li, block=%li, min=%f, max=%f)", tRow.m_iRow, tBlock.m_iBlock, fMin, fMax );
	if ( fValue < fMin || fValue > fMax )
		tReport.Fail ( "unexpected attribute value (row=%li, attr=%u, docid=%lu, block=%li, value=%f, min=%f, max=%f)",
			tRow.m_iRow, unsigned ( iAttr ), tRow.m_uDocid, tBlock.m_iBlock, fValue, fMin, fMax );
}

/// bCheckID turns off once the id before the row's first list was compared.
static void CheckListRange ( CheckReport_c & tReport, const Row_t & tRow, const Block_t & tBlock, int iAttr,
	const CVexAttrLocator & tLocator, CVexAutoreader & tMva, bool & bCheckID )
{
	const uint32_t uMin = uint32_t ( GetRowAttr ( tBlock.m_pMin, tLocator ) );
	const uint32_t uMax = uint32_t ( GetRowAttr ( tBlock.m_pMax, tLocator ) );
	// The pair UINT32_MAX and 0 admits no value at all and is not reported as inverted.
	if ( tBlock.m_bFirstRow && uMin != UINT32_MAX && uMax && uMin > uMax )
		tReport.Fail (
			"invalid MVA range (row=%li, block=%li, min=0x%x, max=0x%x)", tRow.m_iRow, tBlock.m_iBlock, uMin, uMax );

	const int64_t iWords = tMva.GetFilesize () / int64_t ( sizeof ( uint32_t ) );
	const uint32_t uOffset = uint32_t ( GetRowAttr ( tRow.m_pAttrs, tLocator ) );
	const bool bArena = IsArenaList ( uOffset, iWords );
	// Only the first list has the id right before it. With offsets 0, 40, 44 the id at word 38 is
	// compared for the second list, while the words before 44 belong to the list at 40. An arena
	// list in first place turns the test off as well.
	const bool bTestID = std::exchange ( bCheckID, bCheckID && !uOffset );
	if ( !uOffset || bArena || uOffset >= iWords )
		return;
	if ( bTestID && uOffset >= 2 )
	{
		tMva.SeekTo ( int64_t ( uOffset - 2 ) * int64_t ( sizeof ( uint32_t ) ), 0 );
		const uint64_t uListID = ReadDocid ( tMva );
		if ( uListID && uListID != tRow.m_uDocid )
		{
			tReport.Fail ( "unexpected MVA docid (row=%li, mvaattr=%d, expected=%lu, got=%lu, block=%li, index=%u)",
				tRow.m_iRow, iAttr, tRow.m_uDocid, uListID, tBlock.m_iBlock, uOffset );
			return;
		}
	}
	tMva.SeekTo ( int64_t ( uOffset ) * int64_t ( sizeof ( uint32_t ) ), 0 );
	const uint32_t uCount = tMva.GetDword ();
	// A list takes one word for its count and then its values. One that runs past the file is
	// skipped without a message, as CheckList is the one that reports such counts.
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
	// Rounds up, so a last block that is only partly filled counts too.
	const int64_t iBlocks = ( iRows + VEX_MINMAX_BLOCK - 1 ) / VEX_MINMAX_BLOCK;
	if ( iBlocks != m_tIndex.m_iMinMaxBlocks )
		m_tReport.Fail ( "block count differs (expected=%li, got=%li)", iBlocks, m_tIndex.m_iMinMaxBlocks );

	const int iStride = tSchema.GetRowSize () + 2;
	const int64_t iRowBytes = iStride * int64_t ( sizeof ( uint32_t ) );
	const int64_t iIndexStart = m_tIndex.m_iMinMaxIndex * int64_t ( sizeof ( uint32_t ) );
	// The extra pair is the range of the whole index, which lies behind those of the blocks.
	const int64_t iIndexEnd = iIndexStart + ( m_tIndex.m_iMinMaxBlocks + 1 ) * 2 * iRowBytes;
	CVexFixedVector<uint32_t> dRow ( iStride );
	CVexFixedVector<uint32_t> dBlock ( 2 * iStride );
	dBlock.Fill ( 0 );
	for ( int64_t iRow = 0; iRow < iRows; iRow++ )
	{
		const int64_t iBlock = iRow / VEX_MINMAX_BLOCK;
		const bool bFirst = iRow % VEX_MINMAX_BLOCK == 0;
		if ( bFirst )
		{
			// Each block has its least row followed by its greatest. With rows of 28 bytes, the
			// pair of block 1 starts 56 bytes into the min-max part.
			const int64_t iBlockPos = iIndexStart + iBlock * 2 * iRowBytes;
			if ( iBlockPos + iRowBytes > iIndexEnd )
				m_tReport.Fail ( "unexpected block index end (row=%li, block=%li)", iRow, iBlock );
			m_tRows.SeekTo ( iBlockPos, 0 );
			m_tRows.GetBytes ( dBlock.Begin (), int ( dBlock.GetLengthBytes () ) );
			if ( m_tRows.IsError () )
			{
				m_tReport.Fail ( "unexpected block index (row=%li, block=%li)", iRow, iBlock );
				// The same reader goes on with the rows, so the error is cleared to keep it from
				// being reported again for the next block.
				m_tRows.ResetError ();
			}
			// Back from the min-max rows to the first row of the block; the other rows of the
			// block then follow without a seek.
			m_tRows.SeekTo ( iRow * iRowBytes, 0 );
		}
		m_tRows.GetBytes ( dRow.Begin (), int ( iRowBytes ) );

		// The ordered flag is not read by the range checks, and the order of ids is judged in
		// CheckRows, so it is simply set.
		const Row_t tRow{ iRow, vexRowDocid ( dRow.Begin () ), true, dRow.Begin () + 2 };
		const Block_t tBlock{ iBlock, bFirst, dBlock.Begin () + 2, dBlock.Begin () + iStride + 2 };
		const uint64_t uMinID = vexRowDocid ( dBlock.Begin () );
		const uint64_t uMaxID = vexRowDocid ( dBlock.Begin () + iStride );
		if ( bFirst && uMaxID < uMinID )
			m_tReport.Fail (
				"invalid docid range (row=%li, block=%li, min=%lu, max=%lu)", iRow, iBlock, uMinID, uMaxID );
		if ( tRow.m_uDocid < uMinID || tRow.m_uDocid > uMaxID )
			m_tReport.Fail ( "unexpected docid range (row=%li, docid=%lu, block=%li, min=%lu, max=%lu)", iRow,
				tRow.m_uDocid, iBlock, uMinID, uMaxID );

		// Starts anew for each row, and the list attributes of the row share it.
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
			// Strings, JSON and lists of 64-bit values are not compared with the block.
			default: break;
			}
		}
		m_tReport.Progress ( iRow, iRows );
	}
}
