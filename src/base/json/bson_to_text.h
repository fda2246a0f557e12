// Binary JSON (bson_format.h) back to JSON text, without blanks between its parts.

#pragma once

#include "base/json/bson_format.h"
#include "base/string_builder.h"

enum EVexEscape : uint8_t
{
	VEX_ESCAPE_BLANKS = 1,	  ///< tabs and line ends become blanks
	VEX_ESCAPE_QUOTED = 2,	  ///< escaped and in double quotes; the flag above has no effect then
	VEX_ESCAPE_SKIP_COMMA = 4 ///< no separator in front
};

/// What JSON needs escaped: these characters have a letter for it, other control characters a number.
struct EscapeJsonString_t
{
	static constexpr bool IsEscapeChar ( char c )
	{
		return c == '"' || c == '\\' || ( c >= '\b' && c <= '\r' && c != '\v' );
	}
	static constexpr bool IsNumbered ( char c ) { return uint8_t ( c ) < ' ' && !IsEscapeChar ( c ); }
	static constexpr char GetEscapedChar ( char c )
	{
		switch ( c )
		{
		case '\b': return 'b';
		case '\t': return 't';
		case '\n': return 'n';
		case '\f': return 'f';
		case '\r': return 'r';
		default: return c;
		}
	}
};

template <typename ESCAPE> class EscapedStringBuilder_T : public StringBuilder_c
{
public:
	using StringBuilder_c::StringBuilder_c;

	/// Adds one item. Length -1 takes a text up to its zero byte.
	void AppendEscaped ( const char * sText, uint8_t uFlags, int iLength = -1 )
	{
		if ( iLength < 0 || !sText )
			iLength = sText ? int ( strlen ( sText ) ) : 0;
		if ( uFlags & VEX_ESCAPE_SKIP_COMMA )
			SkipNextComma ();
		if ( uFlags & VEX_ESCAPE_QUOTED )
			AppendQuoted ( sText, sText + iLength );
		else
		{
			AppendChars ( sText, iLength );
			if ( uFlags & VEX_ESCAPE_BLANKS )
				std::replace_if (
					end () - iLength, end (), [] ( char c ) { return c == '\t' || c == '\n' || c == '\r'; }, ' ' );
		}
	}

private:
	void AppendQuoted ( const char * sText, const char * pEnd )
	{
		static constexpr char HEX[] = "0123456789abcdef";
		int iLength = 1;
		for ( const char * p = sText; p < pEnd; p++ )
			iLength += ESCAPE::IsNumbered ( *p ) ? 6 : ESCAPE::IsEscapeChar ( *p ) ? 2 : 1;

		AppendChars ( "\"", 1 );
		GrowEnough ( iLength );
		char * pOut = end ();
		for ( ; sText < pEnd; sText++ )
		{
			const char c = *sText;
			if ( ESCAPE::IsNumbered ( c ) )
			{
				for ( char cPart : { '\\', 'u', '0', '0', HEX[c >> 4], HEX[c & 15] } )
					*pOut++ = cPart;
				continue;
			}
			if ( ESCAPE::IsEscapeChar ( c ) )
				*pOut++ = '\\';
			*pOut++ = ESCAPE::GetEscapedChar ( c );
		}
		*pOut++ = '"';
		*pOut = '\0';
		*this += iLength;
	}
};

using JsonEscapedBuilder_c = EscapedStringBuilder_T<EscapeJsonString_t>;

/// Adds one value and returns the end of its bytes. Without bAsJson a text comes without quotes and escapes, true and
/// false as 1 and 0, and null as nothing; within arrays and objects all is JSON.
const uint8_t * vexJsonFieldFormat (
	JsonEscapedBuilder_c & tOut, const uint8_t * pValue, EVexJsonType eType, bool bAsJson = true );

/// Adds a whole blob. The empty one gives {}, a null pointer nothing.
void vexJsonFormat ( JsonEscapedBuilder_c & tOut, const uint8_t * pBlob );
