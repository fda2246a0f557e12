/*
 * Turns binary JSON into text in one walk from front to back. vexJsonFormat() finds the top value
 * of a blob, vexJsonFieldFormat() picks a formatter by type, and arrays and objects call back into
 * it for what they hold. The formatters get a pointer to the value behind its type byte and return
 * the first byte after it, which is how the caller finds the next element.
 */
#include "base/json/bson_to_text.h"

#include "base/json/bson_reader.h"

#include <cmath>

/// JSON has no word for what exceeds all numbers: this one reads back as that.
static void FormatDouble ( JsonEscapedBuilder_c & tOut, double fValue )
{
	// NaN has to be told apart before the sign is asked for: it compares false with 0 and would
	// come out as -1e999.
	if ( std::isfinite ( fValue ) )
		tOut.Appendf ( "%f", fValue );
	else
		tOut += std::isnan ( fValue ) ? "null" : fValue > 0 ? "1e999" : "-1e999";
}

static const uint8_t * FormatNumber ( JsonEscapedBuilder_c & tOut, const uint8_t * p, EVexJsonType eType )
{
	if ( eType == VEX_JSON_INT32 )
	{
		tOut.Sprintf ( "%d", vexJsonLoad<int> ( p ) );
		return p + 4;
	}
	if ( eType == VEX_JSON_INT64 )
		tOut.Sprintf ( "%l", vexJsonLoad<int64_t> ( p ) );
	else
		FormatDouble ( tOut, vexJsonLoad<double> ( p ) );
	return p + 8;
}

static const uint8_t * FormatString ( JsonEscapedBuilder_c & tOut, const uint8_t * p, bool bAsJson )
{
	int iLength = int ( vexJsonUnpackInt ( &p ) );
	tOut.AppendEscaped ( reinterpret_cast<const char *> ( p ), bAsJson ? VEX_ESCAPE_QUOTED : 0, iLength );
	return p + iLength;
}

static const uint8_t * FormatArray ( JsonEscapedBuilder_c & tOut, const uint8_t * p, EVexJsonType eType )
{
	// These two kinds store their size in bytes before the count; it is read just to step over it.
	if ( eType == VEX_JSON_STRING_VECTOR || eType == VEX_JSON_MIXED_VECTOR )
		vexJsonUnpackInt ( &p );
	tOut.StartBlock ( ",", "[", "]" );
	for ( uint32_t uLeft = vexJsonUnpackInt ( &p ); uLeft; uLeft-- )
	{
		// Only mixed elements have a type byte. A numeric vector gives its element type by its
		// distance from VEX_JSON_INT32_VECTOR, so both runs of the enum must keep the same order.
		if ( eType == VEX_JSON_STRING_VECTOR )
			p = FormatString ( tOut, p, true );
		else if ( eType == VEX_JSON_MIXED_VECTOR )
			p = vexJsonFieldFormat ( tOut, p + 1, EVexJsonType ( *p ) );
		else
			p = FormatNumber ( tOut, p, EVexJsonType ( eType - VEX_JSON_INT32_VECTOR + VEX_JSON_INT32 ) );
	}
	tOut.FinishBlock ( false );
	return p;
}

static const uint8_t * FormatObject ( JsonEscapedBuilder_c & tOut, const uint8_t * p, EVexJsonType eType )
{
	if ( eType == VEX_JSON_OBJECT )
		vexJsonUnpackInt ( &p );
	p += 4;
	tOut.StartBlock ( ",", "{", "}" );
	// The end mark is a zero type byte, which stops the loop.
	while ( EVexJsonType eEntry = EVexJsonType ( *p++ ) )
	{
		p = FormatString ( tOut, p, true );
		// The key counts as the item and gets the comma; colon and value must follow it without
		// one.
		tOut.AppendRawChars ( ":" );
		tOut.SkipNextComma ();
		p = vexJsonFieldFormat ( tOut, p, eEntry );
	}
	tOut.FinishBlock ( false );
	return p;
}

const uint8_t * vexJsonFieldFormat (
	JsonEscapedBuilder_c & tOut, const uint8_t * pValue, EVexJsonType eType, bool bAsJson )
{
	switch ( eType )
	{
	case VEX_JSON_INT32:
	case VEX_JSON_INT64:
	case VEX_JSON_DOUBLE: return FormatNumber ( tOut, pValue, eType );
	case VEX_JSON_STRING: return FormatString ( tOut, pValue, bAsJson );
	case VEX_JSON_STRING_VECTOR:
	case VEX_JSON_INT32_VECTOR:
	case VEX_JSON_INT64_VECTOR:
	case VEX_JSON_DOUBLE_VECTOR:
	case VEX_JSON_MIXED_VECTOR: return FormatArray ( tOut, pValue, eType );
	case VEX_JSON_OBJECT:
	case VEX_JSON_ROOT: return FormatObject ( tOut, pValue, eType );
	// Literals have no bytes behind their type, so the pointer goes back unmoved.
	case VEX_JSON_TRUE: tOut += bAsJson ? "true" : "1"; return pValue;
	case VEX_JSON_FALSE: tOut += bAsJson ? "false" : "0"; return pValue;
	case VEX_JSON_NULL: tOut += bAsJson ? "null" : ""; return pValue;
	default: return pValue;
	}
}

void vexJsonFormat ( JsonEscapedBuilder_c & tOut, const uint8_t * pBlob )
{
	if ( !pBlob )
		return;
	EVexJsonType eType = vexJsonFindFirst ( &pBlob );
	if ( eType == VEX_JSON_END )
		tOut += "{}";
	else
		vexJsonFieldFormat ( tOut, pBlob, eType );
}
