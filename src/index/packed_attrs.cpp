/*
 * Packs values into blocks that matches own, and frees or copies those blocks along with their
 * rows. A dynamic row holds only the addresses of its blocks, so a copied row still points at
 * those of its source. Cloning therefore frees the target's blocks, copies the row and then puts a
 * new block in place of each address. Apart from that, texts in a string pool can be called from
 * memory ahead of their use.
 */
#include "index/packed_attrs.h"

#include "base/reader.h"

#include <algorithm>
#include <bit>

int vexZipToPtr ( uint32_t uValue, uint8_t * pOut )
{
	uint8_t * pStart = pOut;
	// The shift begins at the highest group in use; the | 1 gives 0 a byte too. 300 has 9 bits, so
	// the shift is 7: 0x82 comes first, then 0x2C without the top bit, which ends the length.
	for ( int iShift = ( std::bit_width ( uValue | 1 ) - 1 ) / 7 * 7; iShift; iShift -= 7 )
		*pOut++ = uint8_t ( uValue >> iShift | 0x80 );
	*pOut++ = uint8_t ( uValue & 0x7F );
	return int ( pOut - pStart );
}

void vexPrefetchTexts ( const uint8_t * pPool, const CVexAttrLocator & tLocator, RowList_t dRows, int64_t iBytes )
{
	constexpr int64_t CACHE_LINE = 64;
	constexpr int64_t MAX_BYTES = 4 * CACHE_LINE; // what follows comes without being called
	const auto fnPlace = [&] ( const uint32_t * pRow ) { return GetRowAttr ( pRow, tLocator ); };
	iBytes = std::min ( iBytes, MAX_BYTES );
	for ( const uint32_t * pRow : dRows )
	{
		const uint8_t * pText = pPool + fnPlace ( pRow );
		for ( int64_t i = 0; i < iBytes; i += CACHE_LINE )
			__builtin_prefetch ( pText + i );
		// A text may begin in the middle of a cache line, so its end can lie in one more line than
		// the steps reach.
		__builtin_prefetch ( pText + iBytes );
	}
}

int vexCalcPackedLength ( int iLength )
{
	// The bits are rounded up to groups of 7, as vexZipToPtr() writes them: 300 takes 2 + 300
	// bytes.
	return ( std::bit_width ( uint32_t ( iLength ) | 1 ) + 6 ) / 7 + iLength;
}

int vexPackPtrAttr ( uint8_t * pOut, const uint8_t * pData, int iLength )
{
	int iPrefix = vexZipToPtr ( uint32_t ( iLength ), pOut );
	if ( iLength )
		memcpy ( pOut + iPrefix, pData, iLength );
	// Only the length part is counted; the whole value takes iLength bytes more.
	return iPrefix;
}

uint8_t * vexPackPtrAttr ( int iLength, uint8_t ** ppData )
{
	uint8_t * pPacked = new uint8_t[vexCalcPackedLength ( iLength )];
	*ppData = pPacked + vexZipToPtr ( uint32_t ( iLength ), pPacked );
	return pPacked;
}

uint8_t * vexPackPtrAttr ( const uint8_t * pData, int iLength )
{
	if ( !iLength )
		return nullptr;
	uint8_t * pBytes;
	uint8_t * pPacked = vexPackPtrAttr ( iLength, &pBytes );
	memcpy ( pBytes, pData, iLength );
	return pPacked;
}

int vexUnpackPtrAttr ( const uint8_t * pPacked, const uint8_t ** ppData )
{
	// Reading the length moves pPacked on to the first byte of the value; null stays null.
	int iLength = pPacked ? int ( vexUnzipInt ( pPacked ) ) : 0;
	if ( ppData )
		*ppData = pPacked;
	return iLength;
}

void vexDeallocatePacked ( const uint8_t * pPacked )
{
	delete[] pPacked;
}

// A row is an array of 32-bit words, so a pointer in it need not be aligned.
static uint8_t * GetPtr ( const uint32_t * pRow, int iWord )
{
	uint8_t * pBlob;
	memcpy ( &pBlob, pRow + iWord, sizeof ( pBlob ) );
	return pBlob;
}

static void SetPtr ( uint32_t * pRow, int iWord, const uint8_t * pBlob )
{
	memcpy ( pRow + iWord, &pBlob, sizeof ( pBlob ) );
}

void CVexSchemaHelper::FreeDataSpecial ( CVexMatch & tMatch, const vex::Vector_T<int> & dOffsets )
{
	if ( !tMatch.m_pDynamic )
		return;
	for ( int iWord : dOffsets )
	{
		vexDeallocatePacked ( GetPtr ( tMatch.m_pDynamic, iWord ) );
		// With the address cleared, freeing the match's data again does no harm.
		SetPtr ( tMatch.m_pDynamic, iWord, nullptr );
	}
}

void CVexSchemaHelper::CopyPtrsSpecial (
	CVexMatch & tTo, const uint32_t * pFromRow, const vex::Vector_T<int> & dOffsets )
{
	for ( int iWord : dOffsets )
		if ( const uint8_t * pBlob = GetPtr ( pFromRow, iWord ) )
		{
			const uint8_t * pData;
			int iLength = vexUnpackPtrAttr ( pBlob, &pData );
			SetPtr ( tTo.m_pDynamic, iWord, vexPackPtrAttr ( pData, iLength ) );
		}
}

void CVexSchemaHelper::CloneMatchSpecial (
	CVexMatch & tTo, const CVexMatch & tFrom, const vex::Vector_T<int> & dOffsets ) const
{
	// Combine() overwrites the addresses, so the old blocks must be freed first. A match must not
	// be cloned into itself, as this would free the very blocks to be copied.
	FreeDataSpecial ( tTo, dOffsets );
	tTo.Combine ( tFrom, GetDynamicSize () );
	CopyPtrsSpecial ( tTo, tFrom.m_pDynamic, dOffsets );
}

void CVexSchemaHelper::FreeDataPtrs ( CVexMatch & tMatch ) const
{
	FreeDataSpecial ( tMatch, m_dDataPtrAttrs );
}

void CVexSchemaHelper::CopyPtrs ( CVexMatch & tTo, const CVexMatch & tFrom ) const
{
	CopyPtrsSpecial ( tTo, tFrom.m_pDynamic, m_dDataPtrAttrs );
}

void CVexSchemaHelper::CloneMatch ( CVexMatch & tTo, const CVexMatch & tFrom ) const
{
	CloneMatchSpecial ( tTo, tFrom, m_dDataPtrAttrs );
}

vex::Vector_T<int> CVexSchemaHelper::SubsetPtrs ( vex::Vector_T<int> & dOffsets ) const
{
	// The binary search needs sorted offsets, so the caller's own list is sorted and loses its
	// duplicates. With pointers at 2, 4 and 6, a list of 4 gives back 2 and 6.
	dOffsets.Uniq ();
	vex::Vector_T<int> dRest;
	for ( int iWord : m_dDataPtrAttrs )
		if ( !dOffsets.BinarySearch ( iWord ) )
			dRest.Add ( iWord );
	dRest.Uniq ();
	return dRest;
}

void CVexSchema::CloneWholeMatch ( CVexMatch & tTo, const CVexMatch & tFrom ) const
{
	// The order matters here as in CloneMatchSpecial().
	FreeDataPtrs ( tTo );
	tTo.Combine ( tFrom, GetRowSize () );
	CopyPtrs ( tTo, tFrom );
}
