// Kinds of attributes and their place in a row. The codes are stored in index headers.

#pragma once

#include "base/updated_value.h"

#include <cstdint>

enum EVexAttr : uint32_t
{
	VEX_ATTR_NONE = 0,
	VEX_ATTR_INTEGER = 1,
	VEX_ATTR_TIMESTAMP = 2,
	VEX_ATTR_BOOL = 4,
	VEX_ATTR_FLOAT = 5,
	VEX_ATTR_BIGINT = 6,
	VEX_ATTR_STRING = 7,			 ///< offset into the string pool
	VEX_ATTR_STRINGPTR = 10,		 ///< pointer to a packed string
	VEX_ATTR_TOKENCOUNT = 11,		 ///< words of a field
	VEX_ATTR_JSON = 12,				 ///< offset of a binary JSON value in the string pool
	VEX_ATTR_UINT32SET = 0x40000001, ///< offset into the multi-value pool
	VEX_ATTR_INT64SET = 0x40000002,

	// these exist only in memory
	VEX_ATTR_MAPARG = 1000,
	VEX_ATTR_FACTORS = 1001,
	VEX_ATTR_JSON_FIELD = 1002,
	VEX_ATTR_FACTORS_JSON = 1003,
	VEX_ATTR_UINT32SET_PTR = 1004,
	VEX_ATTR_INT64SET_PTR = 1005,
	VEX_ATTR_JSON_PTR = 1006,
	VEX_ATTR_JSON_FIELD_PTR = 1007
};

const char * vexTypeName ( EVexAttr eType );
/// The configuration key that declares an attribute of this type.
const char * vexTypeDirective ( EVexAttr eType );
/// The type of a value that leaves the pools of its index for memory of its own.
EVexAttr vexPlainAttrToPtrAttr ( EVexAttr eType );
/// The row holds a pointer to memory that the match owns.
bool vexIsDataPtrAttr ( EVexAttr eType );
inline bool vexIsMvaAttr ( EVexAttr eType )
{
	return eType == VEX_ATTR_UINT32SET || eType == VEX_ATTR_INT64SET;
}
/// The row holds the value itself, neither an address nor a place in a pool.
inline bool vexIsNumberAttr ( EVexAttr eType )
{
	return eType == VEX_ATTR_INTEGER || eType == VEX_ATTR_TIMESTAMP || eType == VEX_ATTR_BOOL ||
		   eType == VEX_ATTR_FLOAT || eType == VEX_ATTR_BIGINT || eType == VEX_ATTR_TOKENCOUNT;
}

/// The bits of an attribute inside a row.
struct CVexAttrLocator
{
	int m_iBitOffset = -1;
	int m_iBitCount = -1;
	bool m_bDynamic = false; ///< in the computed row of a match, not in the stored row of the index

	CVexAttrLocator () = default;
	CVexAttrLocator ( int iBitOffset, int iBitCount, bool bDynamic )
		: m_iBitOffset ( iBitOffset ), m_iBitCount ( iBitCount ), m_bDynamic ( bDynamic )
	{
	}
	/// Reads the document id of a match; no row holds it.
	bool IsDocid () const { return m_iBitOffset == -64 && m_iBitCount == 64; }
	bool operator== ( const CVexAttrLocator & rhs ) const = default;
};

/// Continues a hash over a locator.
uint64_t vexCalcLocatorHash ( const CVexAttrLocator & tLoc, uint64_t uPrevHash );

/// Values inside a row of 32-bit words. Wide values begin at a word; a bit field never crosses one.
inline uint64_t GetRowAttrBits ( const uint32_t * pRow, int iBitOffset, int iBitCount )
{
	const uint32_t * pWord = pRow + ( iBitOffset >> 5 );
	if ( iBitCount == 32 )
		return *pWord;
	if ( iBitCount == 64 )
	{
		if ( vexIsSplitValue<uint64_t> ( pWord ) ) [[unlikely]]
			return vexReadSplitValue<uint64_t> ( pWord );
		uint64_t uValue;
		memcpy ( &uValue, pWord, sizeof ( uValue ) );
		return uValue;
	}
	return ( *pWord >> ( iBitOffset & 31 ) ) & ( ( 1ULL << iBitCount ) - 1 );
}

inline uint64_t GetRowAttr ( const uint32_t * pRow, const CVexAttrLocator & tLoc )
{
	return GetRowAttrBits ( pRow, tLoc.m_iBitOffset, tLoc.m_iBitCount );
}

inline void vexSetRowAttr ( uint32_t * pRow, const CVexAttrLocator & tLoc, uint64_t uValue )
{
	uint32_t * pWord = pRow + ( tLoc.m_iBitOffset >> 5 );
	if ( tLoc.m_iBitCount == 32 )
	{
		*pWord = uint32_t ( uValue );
	}
	else if ( tLoc.m_iBitCount == 64 )
	{
		pWord[0] = uint32_t ( uValue );
		pWord[1] = uint32_t ( uValue >> 32 );
	}
	else
	{
		int iShift = tLoc.m_iBitOffset & 31;
		uint32_t uMask = uint32_t ( ( 1ULL << tLoc.m_iBitCount ) - 1 ) << iShift;
		*pWord = ( *pWord & ~uMask ) | ( uint32_t ( uValue << iShift ) & uMask );
	}
}

/// An index stores a row as the document id in so many words, then the attributes.
constexpr int ROW_ID_WORDS = 2;

inline uint64_t vexRowDocid ( const uint32_t * pRow )
{
	return pRow[0] | uint64_t ( pRow[1] ) << 32;
}

inline const uint32_t * vexRowAttrs ( const uint32_t * pRow )
{
	return pRow + ROW_ID_WORDS;
}

inline uint32_t * vexRowAttrs ( uint32_t * pRow )
{
	return pRow + ROW_ID_WORDS;
}
