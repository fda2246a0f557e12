// Binary JSON: a value that is read where it lies, without decoding it. Numbers are little-endian, nothing is aligned.
//
//   value      its bytes, after a type byte where the type is not known otherwise
//   string     packed length, bytes
//   vector     packed count, numbers; for strings and mixed elements the packed size of all that follows comes first
//   object     packed size, mask of the keys, entries, a zero byte
//   entry      type byte, key as a string, value
//   blob       the mask (not 0), the entries and the zero byte of the top object;
//              or a zero word, a type byte and a value; the type byte 0 says that there is none
//
// The text parser puts one more zero byte behind a blob. Stored files rely on every one of these bytes.

#pragma once

#include "base/checksum.h"
#include "base/updated_value.h"

#include <bit>
#include <cstring>

/// Stored values.
enum EVexJsonType : uint8_t
{
	VEX_JSON_END = 0,
	VEX_JSON_INT32 = 1,
	VEX_JSON_INT64 = 2,
	VEX_JSON_DOUBLE = 3,
	VEX_JSON_STRING = 4,
	VEX_JSON_STRING_VECTOR = 5,
	VEX_JSON_INT32_VECTOR = 6,
	VEX_JSON_INT64_VECTOR = 7,
	VEX_JSON_DOUBLE_VECTOR = 8,
	VEX_JSON_MIXED_VECTOR = 9,
	VEX_JSON_OBJECT = 10,
	VEX_JSON_TRUE = 11,
	VEX_JSON_FALSE = 12,
	VEX_JSON_NULL = 13,
	VEX_JSON_ROOT = 14, ///< the top object of a blob; never stored
	VEX_JSON_NONE = 15	///< not known yet; never stored
};

/// A value within a blob: its first byte after the type byte. Borrows the blob.
struct BsonNode_t
{
	const uint8_t * m_pValue = nullptr;
	EVexJsonType m_eType = VEX_JSON_END;
};

constexpr int VEX_JSON_MAX_STRING = 0xFFFFFF;

/// A mask or a size.
template <typename T> T vexJsonLoadFixed ( const uint8_t * pData )
{
	T tValue;
	memcpy ( &tValue, pData, sizeof ( tValue ) );
	return tValue;
}

/// A number. Unlike all else it may be updated meanwhile.
template <typename T> T vexJsonLoad ( const uint8_t * pData )
{
	return vexIsSplitValue<T> ( pData ) ? vexReadSplitValue<T> ( pData ) : vexJsonLoadFixed<T> ( pData );
}

/// Lengths, counts and sizes take 1 byte below 252; else 252, 253 or 254 and the 2, 3 or 4 bytes of the number.
inline uint32_t vexJsonUnpackInt ( const uint8_t ** ppData )
{
	const uint8_t * p = *ppData;
	uint32_t uFirst = *p++;
	if ( uFirst < 252 || uFirst == 255 ) [[likely]]
	{
		*ppData = p;
		return uFirst;
	}
	uint32_t uValue = vexJsonLoadFixed<uint16_t> ( p );
	if ( uFirst == 253 )
		uValue |= uint32_t ( p[2] ) << 16;
	else if ( uFirst == 254 )
		uValue = vexJsonLoadFixed<uint32_t> ( p );
	*ppData = p + ( uFirst - 250 );
	return uValue;
}

constexpr int vexJsonPackedLength ( uint32_t uValue )
{
	return uValue < 252 ? 1 : uValue <= 0xFFFF ? 3 : uValue <= 0xFFFFFF ? 4 : 5;
}

/// Returns the number of bytes written.
inline int vexJsonPackInt ( uint8_t * pOut, uint32_t uValue )
{
	int iLength = vexJsonPackedLength ( uValue );
	if ( iLength == 1 ) [[likely]]
	{
		*pOut = uint8_t ( uValue );
		return 1;
	}
	*pOut++ = uint8_t ( 249 + iLength );
	memcpy ( pOut, &uValue, iLength - 1 );
	return iLength;
}

/// An object stores the union of its keys' masks, so that most look-ups of a missing key end there. The two bits are
/// added: equal ones give the next higher bit, and two of bit 31 give 0.
inline uint32_t vexJsonKeyMask ( const char * sKey, int iLength )
{
	uint32_t uCrc = vexCRC32 ( sKey, iLength );
	return ( 1u << ( uCrc >> 8 & 31 ) ) + ( 1u << ( uCrc & 31 ) );
}

/// What the top object stores. Without any bit it would be taken for an array, so keys that all have the mask 0 get bit
/// 0, which is no key's only bit.
constexpr uint32_t vexJsonRootMask ( uint32_t uKeys, bool bEntries )
{
	return uKeys || !bEntries ? uKeys : 1;
}
