/*
 * Reads the rows in file order and checks their ids, their float values and the lists and texts
 * that they point to. CheckRows loads one row at a time and passes it to MvaCheck_c and
 * StringCheck_c. MvaCheck_c moves through the list file alongside the rows and keeps its position
 * and the last list between calls, so rows must reach it in their stored order. StringCheck_c
 * scans the whole string pool once when it is built and then looks up the offsets of the rows.
 * Faults go to a shared report, and the check goes on with the next row.
 */
#include "plainindex/check/check_index.h"

#include "base/json/bson_check.h"
#include "plainindex/pool_attrs.h"

#include <algorithm>
#include <cmath>

/// The bytes of a text in the string pool, from the length before it.
static int ReadPackedStrlen ( CVexReader & tReader )
{
	// Lengths up to 127 take one byte. Bit 7 announces a second byte and bit 6 a third: 05 is 5,
	// 81 02 is 258 and C1 02 03 is 66051, all bytes in hexadecimal.
	int iLength = tReader.GetByte ();
	if ( !( iLength & 0x80 ) )
		return iLength;
	const bool bLong = ( iLength & 0x40 ) != 0;
	iLength = ( iLength & 0x3F ) << 8 | tReader.GetByte ();
	return bLong ? iLength << 8 | tReader.GetByte () : iLength;
}

namespace
{
/// Compares the lists that rows point to with the blocks in the file, which lie in the order of the rows.
class MvaCheck_c
{
public:
	MvaCheck_c ( const CVexSchema & tSchema, CVexAutoreader & tMva, CheckReport_c & tReport );
	void CheckRow ( CheckedRow_t tRow );
	int GetOrphans () const { return m_iOrphans; }

private:
	CVexAutoreader & m_tMva;
	CheckReport_c & m_tReport;
	const int64_t m_iSize;		 ///< of the file, in bytes
	vex::Vector_T<int> m_dItems; ///< words of a row: first those with lists of 32-bit values
	// Items from this index on have 64-bit values, which take two words each.
	int m_iNarrow = 0;
	vex::Vector_T<uint32_t> m_dValues;
	// Blocks met under an id other than that of the row being checked, and repeated blocks of the
	// same row.
	int m_iOrphans = 0;

	/// The last list that belongs to a row. The record of a later one must not begin within it.
	struct LastList_t
	{
		uint32_t m_uEnd = 0; ///< in words
		int64_t m_iRow = 0;
		int m_iItem = 0;
		uint64_t m_uDocid = 0;
		uint32_t m_uCount = 0;
	};
	LastList_t m_tLast;

	// Lists in the arena are not in the file, so their offsets must not be used to seek in it.
	// Which offsets count as such depends on the file's size in words.
	bool IsArena ( uint32_t uOffset ) const
	{
		return vexIsArenaList ( uOffset, vexIsArenaProhibited ( m_iSize / int64_t ( sizeof ( uint32_t ) ) ) );
	}
	// Rows give offsets in words while the reader counts bytes: byte 40 is word 10.
	uint32_t GetWordPos () const { return uint32_t ( m_tMva.GetPos () / int64_t ( sizeof ( uint32_t ) ) ); }
	void SeekToWord ( uint32_t uWord ) { m_tMva.SeekTo ( int64_t ( uWord ) * int64_t ( sizeof ( uint32_t ) ), 0 ); }
	void SeekToRecord ( uint64_t uDocid, uint32_t uFirstList );
	bool CheckBlock ( const CheckedRow_t & tRow, uint64_t uBlockID, bool bMatched );
	bool CheckList ( const CheckedRow_t & tRow, uint64_t uBlockID, int iItem );
};
} // namespace

// Notes which word of a row points to each list. Lists of 32-bit values come before those of
// 64-bit values, as they do in a block, so the item numbers in later messages follow this order
// and not the schema's.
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
		// Bit offset 96, for example, becomes word 3.
		if ( tAttr.m_eAttrType == VEX_ATTR_INT64SET )
			dWide.Add ( tLocator.m_iBitOffset / 32 );
		else if ( bBits && bAligned )
			m_dItems.Add ( tLocator.m_iBitOffset / 32 );
	}
	// Must be taken before the wide items are appended, or they would count as narrow.
	m_iNarrow = int ( m_dItems.GetLength () );
	m_dItems.Append ( dWide );
}

/// One list where the reader stands. False ends the scan of the row.
bool MvaCheck_c::CheckList ( const CheckedRow_t & tRow, uint64_t uBlockID, int iItem )
{
	if ( m_tMva.GetPos () >= m_iSize )
	{
		m_tReport.Fail ( "MVA index out of bounds (row=%li, mvaattr=%d, docid expected=%lu, got=%lu, index=%li)",
			tRow.m_iRow, iItem, tRow.m_uDocid, uBlockID, int64_t ( GetWordPos () ) );
		return false;
	}
	// Counts words, not values: three 64-bit values have a count of 6, and an odd count cannot be
	// right for them.
	const uint32_t uCount = m_tMva.GetDword ();
	const int64_t iBytes = int64_t ( uCount ) * int64_t ( sizeof ( uint32_t ) );
	const int iStep = iItem < m_iNarrow ? 1 : 2;
	// Reckoned in 64 bits, so a huge count from a damaged file does not wrap round and pass.
	if ( m_tMva.GetPos () + iBytes > m_iSize || uCount % uint32_t ( iStep ) )
	{
		m_tReport.Fail ( "MVA count out of bounds (row=%li, mvaattr=%d, docid expected=%lu, got=%lu, count=%u)",
			tRow.m_iRow, iItem, tRow.m_uDocid, uBlockID, uCount );
		m_tMva.SeekTo ( m_tMva.GetPos () + iBytes, 0 );
		return false;
	}
	// Comes after the bounds test, so a damaged count cannot ask for more memory than the file has
	// bytes.
	m_dValues.Resize ( uCount );
	m_tMva.GetBytes ( m_dValues.Begin (), int ( iBytes ) );

	// Lists of other blocks are not remembered, because CheckRow uses this to blame the row whose
	// list runs into the next record.
	if ( uBlockID == tRow.m_uDocid )
		m_tLast = { GetWordPos (), tRow.m_iRow, iItem, uBlockID, uCount };
	// The low word comes first: words 5 and 1 make 4294967301.
	const auto fnValue = [&] ( uint32_t i )
	{ return iStep == 1 ? int64_t ( m_dValues[i] ) : int64_t ( m_dValues[i] | uint64_t ( m_dValues[i + 1] ) << 32 ); };
	// Compares neighbours, so equal values fail too. A list with one value or none has nothing to
	// compare.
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

bool MvaCheck_c::CheckBlock ( const CheckedRow_t & tRow, uint64_t uBlockID, bool bMatched )
{
	// Set after an item without a list in the file. An old list may still lie there, so the next
	// list need not begin where the reader stands.
	bool bGap = false;
	for ( int i = 0; i < m_dItems.GetLength (); i++ )
	{
		const uint32_t uOffset = tRow.m_pAttrs[m_dItems[i]];
		if ( !uOffset || IsArena ( uOffset ) )
		{
			bGap = true;
			continue;
		}
		// With offsets 40, 0 and 50, the third list is read from word 50 and not from the end of
		// the first.
		if ( std::exchange ( bGap, false ) )
			SeekToWord ( uOffset );
		if ( uBlockID == tRow.m_uDocid && tRow.m_bIdOrdered && GetWordPos () != uOffset )
		{
			m_tReport.Fail (
				"unexpected MVA docid (row=%li, mvaattr=%d, docid expected=%lu, got=%lu, expected=%li, got=%u)",
				tRow.m_iRow, i, tRow.m_uDocid, uBlockID, int64_t ( GetWordPos () ), uOffset );
			// In a repeated block the reader stays where it is, since the row's offsets lead back
			// to the block already read.
			if ( !bMatched )
				SeekToWord ( uOffset );
		}
		if ( !CheckList ( tRow, uBlockID, i ) )
			return false;
	}
	return true;
}

/// The document id stands right before the lists. Where updates have emptied or replaced the first of them, it stands
/// further ahead, but behind the previous record, and the old lists lead from it to the first that is still used.
void MvaCheck_c::SeekToRecord ( uint64_t uDocid, uint32_t uFirstList )
{
	// Must be read before the seek below. The search begins here because the records before this
	// place have been read.
	const uint32_t uReached = GetWordPos ();
	// An id takes two words, so with the first list at word 102 it stands at word 100. The caller
	// makes sure that the offset is at least 2.
	SeekToWord ( uFirstList - 2 );
	const bool bRightBefore = uint64_t ( m_tMva.GetOffset () ) == uDocid; // old values further ahead may look like it
	for ( uint32_t uWord = uReached; !bRightBefore && uWord + 2 < uFirstList; uWord++ )
	{
		SeekToWord ( uWord );
		if ( uint64_t ( m_tMva.GetOffset () ) != uDocid )
			continue;
		// An id found by chance is not enough: the lists after it must lead exactly to the first
		// used one. From an id at word 10, lists with counts 2 and 3 begin at 12 and 15 and lead
		// to 19.
		uint64_t uList = uWord + 2;
		while ( uList < uFirstList )
		{
			SeekToWord ( uint32_t ( uList ) );
			uList += uint64_t ( m_tMva.GetDword () ) + 1;
		}
		if ( uList != uFirstList )
			continue;
		SeekToWord ( uWord );
		return;
	}
	// Nothing fitted, so the usual place is taken and CheckRow judges what it finds there.
	SeekToWord ( uFirstList - 2 );
}

// Takes a copy of the row because it may clear the order flag, which must stay as it is for the
// caller.
void MvaCheck_c::CheckRow ( CheckedRow_t tRow )
{
	bool bHasLists = false;
	bool bHasArena = false;
	bool bOpenEnd = false; // the record may end with lists that updates have emptied or replaced
	uint32_t uFirst = 0;
	for ( int i = 0; i < m_dItems.GetLength (); i++ )
	{
		const uint32_t uOffset = tRow.m_pAttrs[m_dItems[i]];
		bHasLists |= uOffset != 0;
		// Overwritten for each item on purpose: what counts is whether the last item has its list
		// in the file.
		bOpenEnd = !uOffset || IsArena ( uOffset );
		if ( bOpenEnd )
		{
			bHasArena |= uOffset != 0;
			continue;
		}
		if ( int64_t ( uOffset ) * int64_t ( sizeof ( uint32_t ) ) >= m_iSize )
		{
			m_tReport.Fail ( "MVA index out of bounds (row=%li, mvaattr=%d, docid=%lu, index=%u)", tRow.m_iRow, i,
				tRow.m_uDocid, uOffset );
			// Turns off the overlap test, the search for the record and the comparison of offsets,
			// since this row's offsets cannot be relied on.
			tRow.m_bIdOrdered = false;
		}
		else if ( !uFirst )
			uFirst = uOffset;
	}
	if ( !bHasLists || ( bHasArena && !uFirst ) )
		return;
	// The id of this row would lie inside the last list. If that list ends at word 52 and this
	// row's first list is at 53, the id would begin at 51, so the earlier row is reported.
	if ( uFirst >= 2 && tRow.m_bIdOrdered && m_tLast.m_uEnd > uFirst - 2 )
		m_tReport.Fail ( "MVA count out of bounds (row=%li, mvaattr=%d, docid expected=%lu, got=%lu, count=%u)",
			m_tLast.m_iRow, m_tLast.m_iItem, m_tLast.m_uDocid, m_tLast.m_uDocid, m_tLast.m_uCount );
	if ( uFirst >= 2 && tRow.m_bIdOrdered && GetWordPos () != uFirst - 2 )
		SeekToRecord ( tRow.m_uDocid, uFirst );

	bool bMatched = false;
	uint64_t uLastBlock = 0;
	int64_t iReached = -1;
	while ( m_tMva.GetPos () < m_iSize )
	{
		const int64_t iBlockPos = m_tMva.GetPos ();
		const uint64_t uBlockID = uint64_t ( m_tMva.GetOffset () );
		// The block belongs to a later row, so the reader goes back to its start for the next
		// call.
		if ( uBlockID > tRow.m_uDocid )
		{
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
		if ( !CheckBlock ( tRow, uBlockID, bMatched ) )
			break;
		// the offsets of a damaged row can lead back to the same block for ever
		if ( m_tMva.GetPos () <= iReached )
		{
			// With both flags cleared, the test after the loop reports the row as damaged.
			bMatched = bHasArena = false;
			break;
		}
		iReached = m_tMva.GetPos ();
		// Must come before the flag is updated, or the row's own block would count as an orphan.
		m_iOrphans += uBlockID != tRow.m_uDocid || bMatched;
		bMatched |= uBlockID == tRow.m_uDocid;
		// Old lists may follow here, and their words would be taken for the id of a block. Without
		// an open end the loop reads on, which is how duplicates are found.
		if ( bMatched && bOpenEnd )
			break;
		uLastBlock = uBlockID;
	}
	if ( !bMatched && !bHasArena )
		m_tReport.Fail ( "missed or damaged MVA (row=%li, docid expected=%lu)", tRow.m_iRow, tRow.m_uDocid );
}

namespace
{
// Accepts an offset if it is zero or the exact start of a text, so one that points into the middle
// of a text is found.
class StringCheck_c
{
public:
	StringCheck_c ( CVexAutoreader & tStrings, CheckReport_c & tReport );
	void Check ( const CheckedRow_t & tRow, int iAttr, uint32_t uOffset, bool bJson );

private:
	CVexAutoreader & m_tStrings;
	CheckReport_c & m_tReport;
	const int64_t m_iSize;
	// Ascending because the pool is scanned forwards, which the binary search needs. After a
	// damaged length the scan stops, and texts behind it are missing here.
	vex::Vector_T<uint32_t> m_dStarts;
	vex::Vector_T<uint8_t> m_dBlob;

	void CheckBlob ( uint32_t uOffset );
};
} // namespace

StringCheck_c::StringCheck_c ( CVexAutoreader & tStrings, CheckReport_c & tReport )
	: m_tStrings ( tStrings ), m_tReport ( tReport ), m_iSize ( tStrings.GetFilesize () )
{
	// Offset 0 stands for no text, so the first text begins at 1.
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

// Expects an offset from the list of starts, whose length the constructor has tested against the
// file's size.
void StringCheck_c::CheckBlob ( uint32_t uOffset )
{
	m_tStrings.SeekTo ( uOffset, 0 );
	m_dBlob.Resize ( ReadPackedStrlen ( m_tStrings ) );
	m_tStrings.GetBytes ( m_dBlob.Begin (), int ( m_dBlob.GetLength () ) );
	CVexString sError;
	if ( !vexCheckBson ( m_dBlob, sError ) )
		m_tReport.Fail ( "%s", sError.scstr () );
}

void StringCheck_c::Check ( const CheckedRow_t & tRow, int iAttr, uint32_t uOffset, bool bJson )
{
	if ( uOffset >= m_iSize )
	{
		m_tReport.Fail ( "string offset out of bounds (row=%li, stringattr=%d, docid=%lu, index=%u)", tRow.m_iRow,
			iAttr, tRow.m_uDocid, uOffset );
		return;
	}
	if ( !uOffset || std::binary_search ( m_dStarts.begin (), m_dStarts.end (), uOffset ) )
	{
		if ( uOffset && bJson )
			CheckBlob ( uOffset );
		return;
	}
	// Inside the pool, but not a known start. The length is read just to choose between the two
	// messages.
	m_tStrings.SeekTo ( uOffset, 0 );
	const int iLength = ReadPackedStrlen ( m_tStrings );
	if ( m_tStrings.GetPos () + iLength > m_iSize )
		m_tReport.Fail ( "string length out of bounds (row=%li, stringattr=%d, docid=%lu, index=%u)", tRow.m_iRow,
			iAttr, tRow.m_uDocid, uOffset );
	else
		m_tReport.Fail ( "string offset is not a string start (row=%li, stringattr=%d, docid=%lu, offset=%u)",
			tRow.m_iRow, iAttr, tRow.m_uDocid, uOffset );
}

// Takes the raw bits and returns null if there is no fault. 0x7F800000 and 0xFF800000 are the two
// infinities; a NaN passes.
const char * GetFloatFault ( uint32_t uRaw )
{
	return std::isinf ( std::bit_cast<float> ( uRaw ) ) ? "is infinity" : nullptr;
}

void IndexCheck_c::CheckRows ()
{
	m_tReport.Print ( "checking rows..." );
	const CVexSchema & tSchema = m_tIndex.m_tSchema;
	const int iRowSize = tSchema.GetRowSize ();
	const int64_t iRows = m_tIndex.m_tRows.GetRows ();
	// Behind the rows come two rows of minimum and maximum for each block and one pair more. A
	// stride of 5 words, 100 rows and 3 blocks give 5 * (100 + 6 + 2) = 540 words.
	const int64_t iExpected = tSchema.GetStride () * ( iRows + m_tIndex.m_iMinMaxBlocks * 2 + 2 );
	const int64_t iLoaded = m_tRows.GetFilesize () / int64_t ( sizeof ( uint32_t ) );
	if ( iExpected != iLoaded )
		m_tReport.Fail ( "rowitems count mismatch (expected=%li, loaded=%li)", iExpected, iLoaded );

	const vex::Vector_T<int> dStrings = vexStringAttrs ( tSchema );
	vex::Vector_T<CVexAttrLocator> dFloats;
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
		if ( tSchema.GetAttr ( i ).m_eAttrType == VEX_ATTR_FLOAT )
			dFloats.Add ( tSchema.GetAttr ( i ).m_tLocator );
	MvaCheck_c tMva ( tSchema, m_tMva, m_tReport );
	StringCheck_c tStrings ( m_tStrings, m_tReport );

	m_tRows.SeekTo ( 0, 0 );
	CVexFixedVector<uint32_t> dAttrs ( iRowSize );
	uint64_t uLast = 0;
	for ( int64_t iRow = 0; iRow < iRows; iRow++ )
	{
		// The id stands before the attributes and is not part of the row size, so it is read
		// separately.
		const uint64_t uDocid = uint64_t ( m_tRows.GetOffset () );
		m_tRows.GetBytes ( dAttrs.Begin (), int ( dAttrs.GetLengthBytes () ) );
		// Points into a buffer that the next row overwrites, so the checks must not keep the
		// pointer.
		const CheckedRow_t tRow{ iRow, uDocid, uDocid > uLast, dAttrs.Begin () };
		if ( !tRow.m_bIdOrdered )
			m_tReport.Fail ( "docid decreased (row=%li, id=%lu, lastid=%lu)", iRow, uDocid, uLast );
		uLast = uDocid;

		tMva.CheckRow ( tRow );
		// The attribute number in the messages counts the float attributes alone, and below the
		// string attributes alone, not all of the schema.
		for ( int i = 0; i < dFloats.GetLength (); i++ )
		{
			// A float is stored as its bit pattern, so the value is taken as an integer and not
			// converted.
			const uint32_t uRaw = uint32_t ( GetRowAttr ( tRow.m_pAttrs, dFloats[i] ) );
			if ( const char * sFault = GetFloatFault ( uRaw ) )
				m_tReport.Fail ( "float attribute %s (row=%li, attr=%d, id=%lu, raw=0x%x, value=%f)", sFault, iRow, i,
					uDocid, uRaw, std::bit_cast<float> ( uRaw ) );
		}
		for ( int i = 0; i < dStrings.GetLength (); i++ )
		{
			const CVexColumnInfo & tAttr = tSchema.GetAttr ( dStrings[i] );
			tStrings.Check ( tRow, i, uint32_t ( GetRowAttr ( tRow.m_pAttrs, tAttr.m_tLocator ) ),
				tAttr.m_eAttrType == VEX_ATTR_JSON );
		}
		m_tReport.Progress ( iRow, iRows );
	}
	if ( tMva.GetOrphans () )
		m_tReport.Print ( vexFormat ( "WARNING: %d orphaned MVA entries were found", tMva.GetOrphans () ).cstr () );
}
