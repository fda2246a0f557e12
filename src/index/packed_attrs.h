// Values of variable length in their two packed forms: behind a length of 1 to 3 bytes in the string pool of an index,
// and as blocks that a match owns.

#pragma once

#include "index/schema.h"

/// The longest value that a string pool can hold.
constexpr int VEX_MAX_POOL_VALUE = 0x3FFFFF;

/// Writes the length of a pool value and returns the bytes it took.
inline int vexPackStrlen ( uint8_t * pOut, int iLength )
{
	if ( iLength < 0x80 )
	{
		pOut[0] = uint8_t ( iLength );
		return 1;
	}
	if ( iLength < 0x4000 )
	{
		pOut[0] = uint8_t ( 0x80 | iLength >> 8 );
		pOut[1] = uint8_t ( iLength );
		return 2;
	}
	pOut[0] = uint8_t ( 0xC0 | iLength >> 16 );
	pOut[1] = uint8_t ( iLength >> 8 );
	pOut[2] = uint8_t ( iLength );
	return 3;
}

/// The length of a pool value; *ppStr is its first byte.
inline int vexUnpackStr ( const uint8_t * pRow, const uint8_t ** ppStr )
{
	int iLength = *pRow++;
	if ( iLength & 0x80 )
	{
		if ( iLength & 0x40 )
		{
			iLength = ( iLength & 0x3F ) << 16 | pRow[0] << 8 | pRow[1];
			pRow += 2;
		}
		else
			iLength = ( iLength & 0x3F ) << 8 | *pRow++;
	}
	if ( ppStr )
		*ppStr = pRow;
	return iLength;
}

/// The text or JSON value at an offset that may be wrong; false when it does not lie in the pool.
inline bool vexGetPoolValue ( VecTraits_T<const uint8_t> dPool, uint64_t uOffset, VecTraits_T<const uint8_t> & dValue )
{
	if ( uOffset >= uint64_t ( dPool.GetLength () ) )
		return false;
	// the length takes 1 to 3 bytes, told by the top bits of the first
	const uint8_t * pValue = dPool.Begin () + uOffset;
	if ( dPool.end () - pValue < 1 + ( *pValue >= 0x80 ) + ( *pValue >= 0xC0 ) )
		return false;
	int iLength = vexUnpackStr ( pValue, &pValue );
	dValue = { pValue, iLength };
	return iLength <= dPool.end () - pValue;
}

/// The words of the list at an offset that may be wrong; false when they do not lie in the pool.
inline bool vexGetPoolList ( VecTraits_T<const uint32_t> dPool, uint64_t uOffset, VecTraits_T<const uint32_t> & dList )
{
	if ( uOffset >= uint64_t ( dPool.GetLength () ) )
		return false;
	const uint32_t * pList = dPool.Begin () + uOffset;
	const int64_t iWords = *pList++;
	if ( iWords > dPool.end () - pList )
		return false;
	dList = { pList, iWords };
	return true;
}

/// Whether values that lie in a pool from one place to another are worth calling: those side by side come from the
/// memory by themselves. Places count units of which a cache line has so many.
inline bool vexLieApart ( uint64_t uFirst, uint64_t uLast, int64_t iValues, int64_t iCacheLine )
{
	return uLast - uFirst >= uint64_t ( iValues * iCacheLine );
}

/// Lets the values that rows have in a string pool come from the memory together, before they are read so far.
void vexPrefetchTexts ( const uint8_t * pPool, const CVexAttrLocator & tLocator, RowList_t dRows, int64_t iBytes );

// Owned blocks: the length in groups of 7 bits, highest first, then the bytes. Length 0 is a null pointer. Blocks are
// freed with vexDeallocatePacked().

/// The size of the block for a value.
int vexCalcPackedLength ( int iLength );
/// Writes a length and returns the bytes it took.
int vexZipToPtr ( uint32_t uValue, uint8_t * pOut );
/// Writes a whole value into a buffer of the caller's and returns the size of the length part.
int vexPackPtrAttr ( uint8_t * pOut, const uint8_t * pData, int iLength );
uint8_t * vexPackPtrAttr ( const uint8_t * pData, int iLength );
/// A new block whose bytes the caller writes at *ppData.
uint8_t * vexPackPtrAttr ( int iLength, uint8_t ** ppData );
/// The length; *ppData is the first byte, null for an empty value.
int vexUnpackPtrAttr ( const uint8_t * pPacked, const uint8_t ** ppData );
void vexDeallocatePacked ( const uint8_t * pPacked );
