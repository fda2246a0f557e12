/*
 * Finds values in a blob by stepping over those in front of them. The entries of an object are
 * passed one at a time: type byte, key, then a jump over the value by the size that
 * vexJsonNodeSize() works out. A search moves the caller's pointer only on a hit and returns the
 * type, and the next call needs both. Sizes are believed as stored, so vexCheckBson() has to come
 * first for a blob that may be damaged. The last two functions work on plain text, a column name
 * and a number.
 */
#include "base/json/bson_reader.h"

#include "base/json/bson_writer.h"
#include "base/utf8_text.h"

#include <cmath>

JsonKey_t::JsonKey_t ( const char * sKey, int iLength )
	: m_uMask ( vexJsonKeyMask ( sKey, iLength ) ), m_iLength ( iLength )
{
	m_sKey.SetBinary ( sKey, iLength );
}

/// Calls fnEntry ( type, key, key length, value ) for each entry until it returns true; returns the end of the entries.
template <typename FN> static const uint8_t * WalkEntries ( const uint8_t * p, FN && fnEntry )
{
	while ( EVexJsonType eType = EVexJsonType ( *p++ ) )
	{
		int iKey = int ( vexJsonUnpackInt ( &p ) );
		const uint8_t * pKey = p;
		p += iKey;
		// After an early stop the pointer is at the value of that entry, not behind the entries.
		if ( fnEntry ( eType, pKey, iKey, p ) )
			return p;
		vexJsonSkipNode ( eType, &p );
	}
	return p;
}

static const uint8_t * SkipStrings ( const uint8_t * p, int iCount )
{
	for ( ; iCount; iCount-- )
	{
		uint32_t uLength = vexJsonUnpackInt ( &p );
		p += uLength;
	}
	return p;
}

int vexJsonNodeSize ( EVexJsonType eType, const uint8_t * pValue )
{
	const uint8_t * p = pValue;
	switch ( eType )
	{
	case VEX_JSON_INT32: return 4;
	case VEX_JSON_INT64:
	case VEX_JSON_DOUBLE: return 8;
	case VEX_JSON_STRING:
	case VEX_JSON_STRING_VECTOR:
	case VEX_JSON_MIXED_VECTOR:
	case VEX_JSON_OBJECT:
	{
		if ( !p )
			return -1;
		uint32_t uSize = vexJsonUnpackInt ( &p );
		// The prefix counts too: a text of 4 bytes takes 1 + 4 = 5.
		return int ( p - pValue + uSize );
	}
	case VEX_JSON_INT32_VECTOR:
	case VEX_JSON_INT64_VECTOR:
	case VEX_JSON_DOUBLE_VECTOR:
	{
		if ( !p )
			return -1;
		int64_t iCount = vexJsonUnpackInt ( &p );
		return int ( p - pValue + iCount * ( eType == VEX_JSON_INT32_VECTOR ? 4 : 8 ) );
	}
	case VEX_JSON_ROOT:
		if ( !p )
			return -1;
		// The top object stores no size, so its entries are walked from behind the 4-byte mask.
		// The result takes in the mask and the closing zero byte, but not the extra one from the
		// text parser.
		return int ( WalkEntries ( p + 4, [] ( auto... ) { return false; } ) - pValue );
	default: return 0;
	}
}

int vexJsonFieldLength ( EVexJsonType eType, const uint8_t * pValue )
{
	int iEntries = 0;
	switch ( eType )
	{
	case VEX_JSON_INT32:
	case VEX_JSON_INT64:
	case VEX_JSON_DOUBLE: return 1;
	case VEX_JSON_STRING_VECTOR:
	// These two store their size in front of the count, while the vectors of numbers start with
	// the count.
	case VEX_JSON_MIXED_VECTOR: vexJsonUnpackInt ( &pValue ); [[fallthrough]];
	case VEX_JSON_INT32_VECTOR:
	case VEX_JSON_INT64_VECTOR:
	case VEX_JSON_DOUBLE_VECTOR: return int ( vexJsonUnpackInt ( &pValue ) );
	case VEX_JSON_OBJECT: vexJsonUnpackInt ( &pValue ); [[fallthrough]];
	// The counter is at least 1 when it is negated, so the callback returns false and the walk
	// goes on to the end.
	case VEX_JSON_ROOT: WalkEntries ( pValue + 4, [&] ( auto... ) { return !++iEntries; } ); return iEntries;
	default: return 0;
	}
}

/// Keys are short. A call would take longer, and memcmp() reads 32 bytes at once: where they reach into the next cache
/// line, it waits for the memory.
static bool IsSameKey ( const uint8_t * pKey, const uint8_t * pOther, int iLength )
{
	for ( const uint8_t * pEnd = pKey + iLength; pKey < pEnd; )
		if ( *pKey++ != *pOther++ )
			return false;
	return true;
}

EVexJsonType vexJsonFindEntry ( const uint8_t * pEntries, const uint8_t ** ppValue, const void * pKey, int iLength )
{
	const uint8_t * p = pEntries;
	while ( const EVexJsonType eType = EVexJsonType ( *p++ ) )
	{
		const int iEntryKey = int ( vexJsonUnpackInt ( &p ) );
		const uint8_t * pEntryKey = p;
		p += iEntryKey;
		// The lengths are compared first, because IsSameKey() reads iLength bytes of both. Of two
		// equal keys the first one wins.
		if ( iEntryKey == iLength && IsSameKey ( pEntryKey, static_cast<const uint8_t *> ( pKey ), iLength ) )
		{
			*ppValue = p;
			return eType;
		}
		vexJsonSkipNode ( eType, &p );
	}
	return VEX_JSON_END;
}

EVexJsonType vexJsonFindByIndex ( EVexJsonType eType, const uint8_t ** ppValue, int iIndex )
{
	// Relies on the order of the enum, where the types 5 to 9 are the arrays.
	if ( eType < VEX_JSON_STRING_VECTOR || eType > VEX_JSON_MIXED_VECTOR || iIndex < 0 )
		return VEX_JSON_END;
	const uint8_t * p = *ppValue;
	if ( eType == VEX_JSON_STRING_VECTOR || eType == VEX_JSON_MIXED_VECTOR )
		vexJsonUnpackInt ( &p );
	if ( uint32_t ( iIndex ) >= vexJsonUnpackInt ( &p ) )
		return VEX_JSON_END;

	EVexJsonType eFound = VEX_JSON_STRING;
	if ( eType == VEX_JSON_STRING_VECTOR )
		p = SkipStrings ( p, iIndex );
	else if ( eType == VEX_JSON_MIXED_VECTOR )
	{
		// Index 1 of [{},[1.5,2.5],"x"] reads type 10, skips six bytes (size, mask and closing
		// zero) and reads type 8. The pointer then lies behind that type byte, at the value.
		eFound = EVexJsonType ( *p++ );
		for ( ; iIndex; iIndex-- )
		{
			vexJsonSkipNode ( eFound, &p );
			eFound = EVexJsonType ( *p++ );
		}
	}
	else
	{
		// The vector types 6, 7 and 8 become the number types 1, 2 and 3. Equal widths allow a
		// direct jump here, while the other arrays have to be walked.
		eFound = EVexJsonType ( eType - VEX_JSON_INT32_VECTOR + VEX_JSON_INT32 );
		p += int64_t ( iIndex ) * ( eFound == VEX_JSON_INT32 ? 4 : 8 );
	}
	*ppValue = p;
	return eFound;
}

bool vexJsonNameSplit ( const char * sName, CVexString * pColumn, CVexString * pPath )
{
	if ( !sName )
		return false;
	const char * p = sName;
	// Blanks are let through and later trimmed from the column, so "j .a" gives "j" and "a".
	while ( vexIsAttr ( *p ) || *p == ' ' )
		p++;
	if ( *p != '.' && *p != '[' )
		return false;
	if ( pColumn )
	{
		pColumn->SetBinary ( sName, int ( p - sName ) );
		pColumn->Trim ();
	}
	if ( pPath )
		*pPath = p + ( *p == '.' );
	return true;
}

bool vexJsonStringToNumberOld (
	const char * sText, int iLength, EVexJsonType & eType, int64_t & iValue, double & fValue )
{
	while ( iLength && ( vexIsSpace ( *sText ) || *sText == '\f' ) )
	{
		sText++;
		iLength--;
	}
	if ( !iLength || iLength > 31 || *sText == '+' )
		return false;
	int iPoints = 0, iExponents = 0, iSigns = 0;
	for ( int i = 0; i < iLength; i++ )
	{
		char c = sText[i];
		iPoints += c == '.';
		iExponents += c == 'e' || c == 'E';
		iSigns += i && ( c == '+' || c == '-' );
		// A sign behind the first character needs an exponent before it: "1e-7" passes, "5-3" does
		// not. A leading minus is not counted.
		if ( vexIsSpace ( c ) || c == '\f' || ( iSigns && !iExponents ) )
			return false;
	}
	return iPoints < 2 && iExponents < 2 && iSigns < 2 && *sText != 'e' && *sText != 'E' &&
		   vexJsonStringToNumber ( sText, iLength, eType, iValue, fValue );
}
