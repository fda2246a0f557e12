// Finds values within binary JSON (bson_format.h) without decoding it. The readers trust the stored sizes.
//
//   JsonKey_t tKey ( "price", 5 );						// once a query
//   const uint8_t * pValue = pBlob;					// for each match
//   EVexJsonType eType = vexJsonFindFirst ( &pValue );
//   eType = vexJsonFindByKey ( eType, &pValue, tKey.m_sKey.cstr (), tKey.m_iLength, tKey.m_uMask );
//
// A search that finds nothing returns VEX_JSON_END and leaves the pointer where it was.

#pragma once

#include "base/json/bson_format.h"
#include "base/owned_string.h"

/// A key for many look-ups.
struct JsonKey_t
{
	CVexString m_sKey;
	uint32_t m_uMask = 0;
	int m_iLength = 0;

	JsonKey_t () = default;
	JsonKey_t ( const char * sKey, int iLength );
};

/// The top value of a blob.
inline EVexJsonType vexJsonFindFirst ( const uint8_t ** ppData )
{
	if ( vexJsonLoadFixed<uint32_t> ( *ppData ) )
		return VEX_JSON_ROOT;
	*ppData += 5;
	return EVexJsonType ( ( *ppData )[-1] );
}

/// The bytes of a value; -1 for a null pointer to a value of variable size.
int vexJsonNodeSize ( EVexJsonType eType, const uint8_t * pValue );

/// Moves behind a value and returns its size.
inline int vexJsonSkipNode ( EVexJsonType eType, const uint8_t ** ppData )
{
	int iSize = vexJsonNodeSize ( eType, *ppData );
	*ppData += iSize;
	return iSize;
}

/// Elements of an array, entries of an object, 1 for a number, 0 for anything else.
int vexJsonFieldLength ( EVexJsonType eType, const uint8_t * pValue );

/// Among the entries of an object, which follow its mask.
EVexJsonType vexJsonFindEntry ( const uint8_t * pEntries, const uint8_t ** ppValue, const void * pKey, int iLength );
inline EVexJsonType vexJsonFindByKey (
	EVexJsonType eType, const uint8_t ** ppValue, const void * pKey, int iLength, uint32_t uMask )
{
	if ( eType != VEX_JSON_OBJECT && eType != VEX_JSON_ROOT )
		return VEX_JSON_END;
	const uint8_t * p = *ppValue;
	if ( eType == VEX_JSON_OBJECT )
		vexJsonUnpackInt ( &p );
	if ( ( vexJsonLoadFixed<uint32_t> ( p ) & uMask ) != uMask )
		return VEX_JSON_END;
	return vexJsonFindEntry ( p + sizeof ( uint32_t ), ppValue, pKey, iLength );
}
EVexJsonType vexJsonFindByIndex ( EVexJsonType eType, const uint8_t ** ppValue, int iIndex );

/// Cuts "column.path" and "column[path]" in two; the path keeps its bracket. Either result may be null. False for any
/// other name.
bool vexJsonNameSplit ( const char * sName, CVexString * pColumn, CVexString * pPath );

/// Towards zero; what does not fit gives the nearest limit, and no number gives 0.
constexpr int64_t vexJsonDoubleToInt ( double fValue )
{
	if ( fValue != fValue )
		return 0;
	return fValue >= 0x1p63 ? INT64_MAX : fValue < -0x1p63 ? INT64_MIN : int64_t ( fValue );
}

/// Stricter than vexJsonStringToNumber(): no white space behind, at most 31 characters.
bool vexJsonStringToNumberOld (
	const char * sText, int iLength, EVexJsonType & eType, int64_t & iValue, double & fValue );

/// Rewrites a token in place, without its quotes and escapes, moves the pointer to the text and returns its length.
/// Unlike JsonUnescape() it takes each "\u" for a character of its own.
int vexJsonUnescape ( char ** ppText, int iLength );
inline int vexJsonUnescape1 ( char ** ppText, int iLength )
{
	return vexJsonUnescape ( ppText, iLength );
}
