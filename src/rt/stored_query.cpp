/*
 * Turns stored queries and delete requests into bytes and back. SaveQuery() and LoadQuery() are
 * templates, so files, the binlog and blobs in memory all have the same fields in the same order;
 * there are no tags between them, so a change to one function needs the same change in the other.
 * Counts come before their items and are checked against the bytes that are left before room is
 * made. LoadStoredQueryV6() reads another layout, with numbers of fixed width and fields that
 * depend on the version.
 */
#include "rt/stored_query.h"

#include "base/byte_cursor.h"
#include "base/reader.h"
#include "base/writer.h"
#include "rt/binlog_bytes.h"
#include "rt/segment_codecs.h"

#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>

namespace
{
/// Peers get numbers as segments have them.
class MemoryWriter_c
{
public:
	explicit MemoryWriter_c ( vex::Vector_T<uint8_t> & dOut ) : m_dOut ( dOut ) {}

	void ZipOffset ( uint64_t uValue ) { vexZipLow ( m_dOut, uValue ); }
	void PutBytes ( const void * pData, int64_t iLength )
	{
		// An empty text may come with a null pointer, which memcpy must not get even for a length
		// of 0.
		if ( iLength )
			memcpy ( m_dOut.AddN ( iLength ), pData, size_t ( iLength ) );
	}

private:
	vex::Vector_T<uint8_t> & m_dOut;
};

/// Reads what MemoryWriter_c wrote.
struct MemoryReader_t : ByteCursor_c
{
	explicit MemoryReader_t ( VecTraits_T<const uint8_t> dBlob )
		: ByteCursor_c ( std::span ( dBlob.begin (), dBlob.end () ) )
	{
	}
	uint64_t UnzipOffset () { return UnzipLow (); }
};

template <typename WRITER> void PutText ( WRITER & tWriter, const CVexString & sText )
{
	// The length is four plain bytes, not groups of seven bits, and no zero byte follows the text:
	// "abc" takes 7 bytes, an empty text 4.
	const uint32_t uLength = uint32_t ( sText.Length () );
	tWriter.PutBytes ( &uLength, sizeof ( uLength ) );
	tWriter.PutBytes ( sText.cstr (), uLength );
}

/// Bounds of floats are stored in the lower halves of those of integers. The largest number stands for an open end.
uint64_t GetStoredBound ( const CVexFilterSettings & tFilter, int64_t iBound, float fBound )
{
	static constexpr uint64_t UPPER_HALF = 0xFFFFFFFF00000000;
	const uint64_t uBound = uint64_t ( iBound );
	// Infinite bounds become -FLT_MAX or FLT_MAX, which SetStoredBounds() takes for open ends. A
	// bound of 1.0 puts 0x3F800000 in the lower half, and the upper half stays that of the
	// integer.
	return tFilter.m_eType == FILTER_FLOATRANGE
			   ? ( uBound & UPPER_HALF ) | std::bit_cast<uint32_t> ( std::clamp ( fBound, -FLT_MAX, FLT_MAX ) )
			   : uBound;
}

void SetStoredBounds ( CVexFilterSettings & tFilter, uint64_t uMin, uint64_t uMax )
{
	// With floats these get the whole stored number as well: its upper half is what
	// GetStoredBound() keeps when the filter is saved again.
	tFilter.m_iMinValue = int64_t ( uMin );
	tFilter.m_iMaxValue = int64_t ( uMax );
	if ( tFilter.m_eType != FILTER_FLOATRANGE )
		return;
	const float fMin = std::bit_cast<float> ( uint32_t ( uMin ) );
	// An open end leaves the float as the filter had it.
	if ( fMin != -FLT_MAX )
		tFilter.m_fMinValue = fMin;
	// older files have half of INT64_MAX, which is no number, where no bound was set
	const float fMax = std::bit_cast<float> ( uint32_t ( uMax ) );
	// NaN differs from FLT_MAX too, so it needs a test of its own. The lower half of INT64_MAX is
	// 0xFFFFFFFF, which is a NaN.
	if ( fMax != FLT_MAX && !std::isnan ( fMax ) )
		tFilter.m_fMaxValue = fMax;
}

template <typename WRITER> void SaveQuery ( const StoredQueryDesc_t & tDesc, WRITER & tWriter )
{
	tWriter.ZipOffset ( tDesc.m_uQueryID );
	tWriter.ZipOffset ( tDesc.m_bQL );
	PutText ( tWriter, tDesc.m_sQuery );
	PutText ( tWriter, tDesc.m_sTags );
	// Both counts stand before the first filter, and LoadQuery() makes room for both lists before
	// it reads either.
	tWriter.ZipOffset ( uint64_t ( tDesc.m_dFilters.GetLength () ) );
	tWriter.ZipOffset ( uint64_t ( tDesc.m_dFilterTree.GetLength () ) );
	for ( const CVexFilterSettings & tFilter : tDesc.m_dFilters )
	{
		PutText ( tWriter, tFilter.m_sAttrName );
		for ( bool bFlag : { tFilter.m_bExclude, tFilter.m_bHasEqualMin, tFilter.m_bHasEqualMax, tFilter.m_bOpenLeft,
				  tFilter.m_bOpenRight, tFilter.m_bIsNull } )
			tWriter.ZipOffset ( bFlag );
		tWriter.ZipOffset ( tFilter.m_eType );
		tWriter.ZipOffset ( tFilter.m_eMvaFunc );
		tWriter.ZipOffset ( GetStoredBound ( tFilter, tFilter.m_iMinValue, tFilter.m_fMinValue ) );
		tWriter.ZipOffset ( GetStoredBound ( tFilter, tFilter.m_iMaxValue, tFilter.m_fMaxValue ) );
		tWriter.ZipOffset ( uint64_t ( tFilter.GetValues ().GetLength () ) );
		tWriter.ZipOffset ( uint64_t ( tFilter.m_dStrings.GetLength () ) );
		for ( int64_t iValue : tFilter.GetValues () )
			tWriter.ZipOffset ( uint64_t ( iValue ) );
		for ( const CVexString & sText : tFilter.m_dStrings )
			PutText ( tWriter, sText );
	}
	for ( const FilterTreeItem_t & tItem : tDesc.m_dFilterTree )
	{
		// The cast to 32 bits keeps negative indexes short: -1 becomes 4294967295, which needs
		// five groups of seven bits, where 64 bits would need ten. The reader casts it back to -1.
		for ( int iIndex : { tItem.m_iLeft, tItem.m_iRight, tItem.m_iFilterItem } )
			tWriter.ZipOffset ( uint32_t ( iIndex ) );
		tWriter.ZipOffset ( tItem.m_bOr );
	}
}

/// Makes room for a stored count, unless the rest of the data can't hold so many.
template <typename VECTOR, typename READER>
[[nodiscard]] bool Resize ( VECTOR & dValues, uint64_t uCount, const READER & tReader, int iLeastBytes )
{
	// Drops old items first, so that a description that is used again keeps none of them, even
	// when the count is refused.
	dValues.Reset ();
	// most counts are 0, and files have to be asked for their size
	if ( uCount && uCount > uint64_t ( tReader.GetBytesLeft () / iLeastBytes ) )
		return false;
	// The count is now at most the bytes left divided by the least size of an item: 160 bytes
	// allow 10 filters of 16. A damaged count can't ask for a huge block of memory.
	dValues.Resize ( int64_t ( uCount ) );
	return true;
}

template <typename READER> bool LoadQuery ( READER & tReader, StoredQueryDesc_t & tDesc )
{
	// The fewest bytes an item can take: 4 for the length of a filter's name and 1 for each of 6
	// flags, 2 types, 2 bounds and 2 counts make 16. A new field may raise these, but a value
	// above the true least would refuse good data.
	static constexpr int LEAST_FILTER = 16;
	static constexpr int LEAST_TREE_ITEM = 4;
	static constexpr int LEAST_TEXT = 4;
	// Fields are filled as they are read, so after a false result the description is partly
	// overwritten.
	tDesc.m_uQueryID = tReader.UnzipOffset ();
	tDesc.m_bQL = tReader.UnzipOffset () != 0;
	tDesc.m_sQuery = tReader.GetString ();
	tDesc.m_sTags = tReader.GetString ();
	const uint64_t uFilters = tReader.UnzipOffset ();
	const uint64_t uTree = tReader.UnzipOffset ();
	if ( !Resize ( tDesc.m_dFilters, uFilters, tReader, LEAST_FILTER ) ||
		 !Resize ( tDesc.m_dFilterTree, uTree, tReader, LEAST_TREE_ITEM ) )
		return false;
	for ( CVexFilterSettings & tFilter : tDesc.m_dFilters )
	{
		tFilter.m_sAttrName = tReader.GetString ();
		for ( bool * pFlag : { &tFilter.m_bExclude, &tFilter.m_bHasEqualMin, &tFilter.m_bHasEqualMax,
				  &tFilter.m_bOpenLeft, &tFilter.m_bOpenRight, &tFilter.m_bIsNull } )
			*pFlag = tReader.UnzipOffset () != 0;
		tFilter.m_eType = FilterType_e ( tReader.UnzipOffset () );
		tFilter.m_eMvaFunc = MvaFunc_e ( tReader.UnzipOffset () );
		// Read on its own, since the order in which arguments are evaluated isn't fixed and the
		// bounds could be swapped. The type has to be known by now, as it decides whether they
		// hold floats.
		const uint64_t uMin = tReader.UnzipOffset ();
		SetStoredBounds ( tFilter, uMin, tReader.UnzipOffset () );
		const uint64_t uValues = tReader.UnzipOffset ();
		const uint64_t uStrings = tReader.UnzipOffset ();
		if ( !Resize ( tFilter.m_dValues, uValues, tReader, 1 ) ||
			 !Resize ( tFilter.m_dStrings, uStrings, tReader, LEAST_TEXT ) )
			return false;
		for ( int64_t & iValue : tFilter.m_dValues )
			iValue = int64_t ( tReader.UnzipOffset () );
		for ( CVexString & sText : tFilter.m_dStrings )
			sText = tReader.GetString ();
	}
	for ( FilterTreeItem_t & tItem : tDesc.m_dFilterTree )
	{
		for ( int * pIndex : { &tItem.m_iLeft, &tItem.m_iRight, &tItem.m_iFilterItem } )
			*pIndex = int ( uint32_t ( tReader.UnzipOffset () ) );
		tItem.m_bOr = tReader.UnzipOffset () != 0;
	}
	return !tReader.IsEof ();
}
} // namespace

void SaveStoredQuery ( const StoredQueryDesc_t & tDesc, CVexWriter & tWriter )
{
	SaveQuery ( tDesc, tWriter );
}

void SaveStoredQuery ( const StoredQueryDesc_t & tDesc, BinlogRecord_c & tWriter )
{
	SaveQuery ( tDesc, tWriter );
}

void SaveStoredQuery ( const StoredQueryDesc_t & tDesc, vex::Vector_T<uint8_t> & dOut )
{
	MemoryWriter_c tWriter ( dOut );
	SaveQuery ( tDesc, tWriter );
}

bool LoadStoredQuery ( CVexReader & tReader, StoredQueryDesc_t & tDesc )
{
	// A file can also fail while it is read, which the end of the data doesn't tell.
	return LoadQuery ( tReader, tDesc ) && !tReader.IsError ();
}

bool LoadStoredQuery ( BinlogReader_c & tReader, StoredQueryDesc_t & tDesc )
{
	return LoadQuery ( tReader, tDesc );
}

bool LoadStoredQuery ( VecTraits_T<const uint8_t> dBlob, StoredQueryDesc_t & tDesc )
{
	MemoryReader_t tReader ( dBlob );
	return LoadQuery ( tReader, tDesc );
}

bool LoadStoredQueryV6 ( uint32_t uVersion, CVexReader & tReader, StoredQueryDesc_t & tDesc )
{
	// Numbers have a fixed width here: a filter takes 4 bytes each for the length of its name, 3
	// flags, 2 types and 2 counts, and 8 for each of 2 bounds, which makes 48. A tree item has
	// four numbers of 4 bytes.
	static constexpr int LEAST_FILTER = 48;
	static constexpr int LEAST_TREE_ITEM = 16;
	// Version 1 has only the text, 2 adds tags and filters, 3 the id and 4 m_bQL. What a version
	// lacks stays as the caller had it.
	if ( uVersion >= 3 )
		tDesc.m_uQueryID = uint64_t ( tReader.GetOffset () );
	if ( uVersion >= 4 )
		tDesc.m_bQL = tReader.GetDword () != 0;
	tDesc.m_sQuery = tReader.GetString ();
	if ( uVersion == 1 )
		return !tReader.IsEof () && !tReader.IsError ();
	tDesc.m_sTags = tReader.GetString ();
	const uint32_t uFilters = tReader.GetDword ();
	const uint32_t uTree = tReader.GetDword ();
	if ( !Resize ( tDesc.m_dFilters, uFilters, tReader, LEAST_FILTER ) ||
		 !Resize ( tDesc.m_dFilterTree, uTree, tReader, LEAST_TREE_ITEM ) )
		return false;
	for ( CVexFilterSettings & tFilter : tDesc.m_dFilters )
	{
		tFilter.m_sAttrName = tReader.GetString ();
		// Only three flags are stored here; the open ends and m_bIsNull keep the values of a new
		// filter.
		for ( bool * pFlag : { &tFilter.m_bExclude, &tFilter.m_bHasEqualMin, &tFilter.m_bHasEqualMax } )
			*pFlag = tReader.GetDword () != 0;
		tFilter.m_eType = FilterType_e ( tReader.GetDword () );
		tFilter.m_eMvaFunc = MvaFunc_e ( tReader.GetDword () );
		const int64_t iMin = tReader.GetOffset ();
		SetStoredBounds ( tFilter, uint64_t ( iMin ), uint64_t ( tReader.GetOffset () ) );
		const uint32_t uValues = tReader.GetDword ();
		const uint32_t uStrings = tReader.GetDword ();
		if ( !Resize ( tFilter.m_dValues, uValues, tReader, sizeof ( int64_t ) ) ||
			 !Resize ( tFilter.m_dStrings, uStrings, tReader, sizeof ( uint32_t ) ) )
			return false;
		for ( int64_t & iValue : tFilter.m_dValues )
			iValue = tReader.GetOffset ();
		for ( CVexString & sText : tFilter.m_dStrings )
			sText = tReader.GetString ();
	}
	for ( FilterTreeItem_t & tItem : tDesc.m_dFilterTree )
	{
		for ( int * pIndex : { &tItem.m_iLeft, &tItem.m_iRight, &tItem.m_iFilterItem } )
			*pIndex = int ( tReader.GetDword () );
		tItem.m_bOr = tReader.GetDword () != 0;
	}
	return !tReader.IsEof () && !tReader.IsError ();
}

void SaveDeleteQuery ( VecTraits_T<const uint64_t> dIds, const CVexString & sTags, vex::Vector_T<uint8_t> & dOut )
{
	MemoryWriter_c tWriter ( dOut );
	// The ids are stored whole, not as distances, so they may come in any order. Without ids the
	// blob is a 0 and the tags.
	tWriter.ZipOffset ( uint64_t ( dIds.GetLength () ) );
	for ( uint64_t uID : dIds )
		tWriter.ZipOffset ( uID );
	PutText ( tWriter, sTags );
}

bool LoadDeleteQuery ( VecTraits_T<const uint8_t> dBlob, vex::Vector_T<uint64_t> & dIds, CVexString & sTags )
{
	MemoryReader_t tReader ( dBlob );
	const uint64_t uIds = tReader.UnzipOffset ();
	// An id takes at least one byte, so a count above the bytes left can't be true.
	if ( !Resize ( dIds, uIds, tReader, 1 ) )
		return false;
	for ( uint64_t & uID : dIds )
		uID = tReader.UnzipOffset ();
	sTags = tReader.GetString ();
	return !tReader.IsEof ();
}
