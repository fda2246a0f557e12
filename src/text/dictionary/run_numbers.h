// Numbers in runs of hits, with their lowest 7 bits first; bit 7 is set on every byte but the last.
//
// A position is stored as the distance to the one before it. The first one of a document has none, and its field in the
// upper bits would make it 4 bytes long: so the lowest bits of the field change places with the position.

#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

/// A number takes up to 10 bytes, and at least 8 may be written over.
inline uint8_t * vexPutVLB ( uint8_t * pOut, uint64_t uValue )
{
	// While hits are collected, lengths follow no pattern that a processor could foresee: no branches for the usual
	// ones.
	if ( uValue < uint64_t ( 1 ) << 35 ) [[likely]]
	{
		const int iBytes = ( std::bit_width ( uValue | 1 ) + 6 ) / 7;
		uint64_t uGroups = ( uValue & 0x7F ) | ( uValue & 0x3F80 ) << 1 | ( uValue & 0x1FC000 ) << 2 |
						   ( uValue & 0xFE00000 ) << 3 | uValue >> 28 << 32;
		uGroups |= 0x80808080 & ( ( uint64_t ( 1 ) << 8 * ( iBytes - 1 ) ) - 1 );
		memcpy ( pOut, &uGroups, sizeof ( uGroups ) );
		return pOut + iBytes;
	}
	while ( uValue >= 0x80 )
	{
		*pOut++ = uint8_t ( uValue | 0x80 );
		uValue >>= 7;
	}
	*pOut++ = uint8_t ( uValue );
	return pOut;
}

/// The number of a position; uPrevious is 0 for the first one of a document. Only a position of 0 becomes 0.
constexpr uint32_t vexPackPosition ( uint32_t uWordPos, uint32_t uPrevious )
{
	return uPrevious ? uWordPos - uPrevious
					 : ( uWordPos & 0xFC000000 ) | ( uWordPos & 0xFFFFFF ) << 2 | ( uWordPos >> 24 & 3 );
}

constexpr uint32_t vexUnpackPosition ( uint32_t uNumber, uint32_t uPrevious )
{
	return uPrevious ? uNumber + uPrevious
					 : ( uNumber & 0xFC000000 ) | ( uNumber & 3 ) << 24 | ( uNumber >> 2 & 0xFFFFFF );
}

inline uint64_t vexGetVLB ( const uint8_t *& pData )
{
	uint64_t uResult = *pData++;
	if ( uResult < 0x80 )
		return uResult;
	uResult &= 0x7F;
	for ( int iShift = 7; iShift < 70; iShift += 7 )
	{
		const uint64_t uByte = *pData++;
		uResult |= ( uByte & 0x7F ) << iShift;
		if ( uByte < 0x80 )
			break;
	}
	return uResult;
}
