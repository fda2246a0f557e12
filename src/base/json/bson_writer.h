// Writes binary JSON byte by byte (bson_format.h), and what its producers do with texts.

#pragma once

#include "base/json/bson_format.h"
#include "base/vector.h"

/// Appends to a vector of the caller's. It moves as it grows: keep offsets, not pointers.
class BsonHelper
{
public:
	explicit BsonHelper ( vex::Vector_T<uint8_t> & dOut ) : m_dBson ( dOut ) {}

	void StoreInt ( int iValue ) { memcpy ( m_dBson.AddN ( sizeof ( iValue ) ), &iValue, sizeof ( iValue ) ); }
	void StoreBigint ( int64_t iValue ) { memcpy ( m_dBson.AddN ( sizeof ( iValue ) ), &iValue, sizeof ( iValue ) ); }
	void PackInt ( uint32_t uValue );
	/// Cuts the text at VEX_JSON_MAX_STRING bytes.
	void PackStr ( const char * sText );
	/// The same for a token, quoted or not. Returns the string's bytes, which end where the vector ends.
	char * PackStrUnescaped ( const char * sToken, int iLength );

	/// The size of a container is known after its content is written: reserve it, write the content, pack it.
	int ReserveSize ();
	void PackSize ( int iOffset );
	void StoreMask ( int iOffset, uint32_t uMask ) { memcpy ( m_dBson.Begin () + iOffset, &uMask, sizeof ( uMask ) ); }

protected:
	vex::Vector_T<uint8_t> & m_dBson;
};

/// The type of an array whose elements all have the given type.
constexpr EVexJsonType vexJsonVectorType ( EVexJsonType eElement )
{
	switch ( eElement )
	{
	case VEX_JSON_INT32: return VEX_JSON_INT32_VECTOR;
	case VEX_JSON_INT64: return VEX_JSON_INT64_VECTOR;
	case VEX_JSON_DOUBLE: return VEX_JSON_DOUBLE_VECTOR;
	case VEX_JSON_STRING: return VEX_JSON_STRING_VECTOR;
	default: return VEX_JSON_MIXED_VECTOR;
	}
}

constexpr bool vexJsonFitsInt32 ( int64_t iValue )
{
	return iValue == int32_t ( iValue );
}

/// Reads a whole text as an INT64 or, with a point or an exponent, a DOUBLE; white space around it is allowed.
bool vexJsonStringToNumber ( const char * sText, int iLength, EVexJsonType & eType, int64_t & iValue, double & fValue );

/// Drops a token's quotes and resolves its escapes. Never writes more than iLength bytes; returns their number.
int JsonUnescape ( char * pOut, const char * sToken, int iLength );

/// Reads the four digits behind "\u" and, with bSurrogates, the other half of a pair, and moves behind them; -1 for
/// what is no character.
int vexJsonReadCodePoint ( const char *& sText, const char * pEnd, bool bSurrogates = true );

constexpr char Mytolower ( char c )
{
	return c >= 'A' && c <= 'Z' ? char ( c + 'a' - 'A' ) : c;
}
