// New values for attributes of documents.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"
#include "index/match.h"

#include <bit>

class CVexIndex;

struct CVexAttrUpdate
{
	vex::Vector_T<CVexString> m_dAttributes;
	vex::Vector_T<EVexAttr> m_dTypes;
	/// One row after the other, each with its values in the order of the attributes. A bigint takes two words, the low
	/// one first. A list is its count of words and they, two for each value, also where these have 32 bits.
	vex::Vector_T<uint32_t> m_dPool;
	vex::Vector_T<uint64_t> m_dDocids;
	vex::Vector_T<const uint32_t *> m_dRows; ///< one for each document, null where it is found by its id
	vex::Vector_T<int> m_dRowOffset;		 ///< where each row begins in the pool
	bool m_bIgnoreNonexistent = false;		 ///< pass over attributes that the index lacks
	bool m_bStrict = false;					 ///< fail unless every attribute can be updated
	bool m_bRepeated = false;				 ///< accepted before: its lists find room beyond the limit of new ones
};

inline int64_t vexGetWideValue ( const uint32_t * pValue )
{
	return int64_t ( pValue[0] | uint64_t ( pValue[1] ) << 32 );
}

/// The words that a value takes in the pool.
inline int vexGetUpdateWidth ( EVexAttr eValue, const uint32_t * pValue )
{
	return vexIsMvaAttr ( eValue ) ? 1 + int ( *pValue ) : eValue == VEX_ATTR_BIGINT ? 2 : 1;
}

/// One document of an update and its values alone. Nothing changes for a number that the update does not have.
CVexAttrUpdate vexGetOneOfUpdate ( const CVexAttrUpdate & tAll, int iDoc );

/// The bits that a column gets of a number.
inline uint64_t vexGetUpdateBits ( EVexAttr eColumn, EVexAttr eValue, const uint32_t * pValue )
{
	if ( eValue == VEX_ATTR_FLOAT )
	{
		if ( eColumn == VEX_ATTR_FLOAT )
			return *pValue;
		// towards zero; what does not fit gives the nearest limit
		const float fValue = std::bit_cast<float> ( *pValue );
		if ( fValue != fValue )
			return 0;
		return uint64_t ( fValue >= 0x1p63f ? INT64_MAX : fValue < -0x1p63f ? INT64_MIN : int64_t ( fValue ) );
	}
	const int64_t iValue = eValue == VEX_ATTR_BIGINT ? vexGetWideValue ( pValue ) : int64_t ( *pValue );
	return eColumn == VEX_ATTR_FLOAT ? std::bit_cast<uint32_t> ( float ( iValue ) ) : uint64_t ( iValue );
}

// Rows of an index are updated while others read them, value by value.
inline uint32_t vexLoadRowWord ( const uint32_t & uWord )
{
	return __atomic_load_n ( &uWord, __ATOMIC_RELAXED );
}
inline void vexUpdateRowAttr ( uint32_t * pAttrs, const CVexAttrLocator & tLocator, uint64_t uValue )
{
	uint32_t * pWord = pAttrs + ( tLocator.m_iBitOffset >> 5 );
	if ( tLocator.m_iBitCount == 64 )
	{
		vexUpdateValue ( pWord, uValue );
		return;
	}
	uint32_t uWord = *pWord;
	vexSetRowAttr ( &uWord, { tLocator.m_iBitOffset & 31, tLocator.m_iBitCount, false }, uValue );
	__atomic_store_n ( pWord, uWord, __ATOMIC_RELEASE ); // behind the list that it may refer to
}

/// The words of a list as a column stores it: ascending, each value once.
void vexGetUpdateList ( EVexAttr eColumn, const uint32_t * pValue, vex::Vector_T<uint32_t> & dList );

/// An update of whatever a query finds.
struct CVexAttrUpdateEx
{
	const CVexAttrUpdate * m_pUpdate = nullptr;
	CVexIndex * m_pIndex = nullptr;
	CVexString * m_pError = nullptr;
	CVexString * m_pWarning = nullptr;
	int m_iAffected = 0;
};
