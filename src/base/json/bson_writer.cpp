/*
 * Appends packed integers, length-prefixed strings and container sizes to a byte vector, and turns
 * JSON tokens into plain text or numbers. A container is written in three steps: ReserveSize, the
 * content, PackSize with the offset the first step gave. Quoted text goes through one unescape
 * loop, which joins surrogate pairs for JsonUnescape and leaves them apart for vexJsonUnescape.
 */
#include "base/json/bson_writer.h"

#include "base/json/bson_reader.h"
#include "base/utf8_text.h"

#include <cerrno>
#include <cstdlib>

void BsonHelper::PackInt ( uint32_t uValue )
{
	vexJsonPackInt ( m_dBson.AddN ( vexJsonPackedLength ( uValue ) ), uValue );
}

void BsonHelper::PackStr ( const char * sText )
{
	// A null text is packed as an empty string. strnlen stops at the limit, so a longer text is
	// not read to its end.
	int iLength = sText ? int ( strnlen ( sText, VEX_JSON_MAX_STRING ) ) : 0;
	PackInt ( iLength );
	m_dBson.Append ( { reinterpret_cast<const uint8_t *> ( sText ), iLength } );
}

char * BsonHelper::PackStrUnescaped ( const char * sToken, int iLength )
{
	// The final length is known only after unescaping, so the space is reserved for the raw
	// length, which unescaping never exceeds. The pointer returned holds until the vector grows
	// again.
	iLength = std::min ( iLength, VEX_JSON_MAX_STRING );
	int iPrefix = vexJsonPackedLength ( iLength );
	uint8_t * pOut = m_dBson.AddN ( iPrefix + iLength );
	char * sText = reinterpret_cast<char *> ( pOut + iPrefix );
	int iText = JsonUnescape ( sText, sToken, iLength );

	int iPacked = vexJsonPackInt ( pOut, iText );
	// A shorter text may need a shorter prefix; the text then moves down to close the gap. The
	// prefix can be written first because it never reaches past iPrefix.
	if ( iPacked < iPrefix )
		sText = static_cast<char *> ( memmove ( pOut + iPacked, sText, iText ) );
	// Gives back what was reserved in excess. The five raw bytes of "a\n" with its quotes become
	// two; with a one-byte prefix, six bytes were reserved and three stay.
	m_dBson.Resize ( m_dBson.GetLength () - ( iPrefix + iLength ) + ( iPacked + iText ) );
	return sText;
}

int BsonHelper::ReserveSize ()
{
	// One byte is enough for a small size; PackSize widens it when needed.
	m_dBson.Add ( 0 );
	return int ( m_dBson.GetLength () ) - 1;
}

void BsonHelper::PackSize ( int iOffset )
{
	// Everything behind the reserved byte counts as content, so inner containers must be packed
	// before outer ones. With offset 4 and a vector of 15 bytes the size is 10.
	uint32_t uSize = uint32_t ( m_dBson.GetLength () - iOffset - 1 );
	if ( int iMore = vexJsonPackedLength ( uSize ) - 1 )
	{
		m_dBson.AddN ( iMore );
		// Taken after AddN, which may move the buffer. Offsets into the content that were kept
		// from before are now too low by iMore.
		uint8_t * pContent = m_dBson.Begin () + iOffset + 1;
		memmove ( pContent + iMore, pContent, uSize );
	}
	vexJsonPackInt ( m_dBson.Begin () + iOffset, uSize );
}

static bool IsJsonSpace ( char c )
{
	return vexIsSpace ( c ) || c == '\f';
}

// The outputs are set on success alone, so a caller may pass the type of an existing value and
// find it unchanged after a refusal.
bool vexJsonStringToNumber ( const char * sText, int iLength, EVexJsonType & eType, int64_t & iValue, double & fValue )
{
	const char * pEnd = sText + iLength;
	while ( sText < pEnd && IsJsonSpace ( *sText ) )
		sText++;
	while ( sText < pEnd && IsJsonSpace ( pEnd[-1] ) )
		pEnd--;

	// The C functions need a terminated text, which a token is not. The copy holds up to 63
	// characters; longer texts are refused.
	char sNumber[64];
	if ( sText == pEnd || pEnd - sText >= int ( sizeof ( sNumber ) ) )
		return false;
	bool bDouble = false;
	char * pNumber = sNumber;
	for ( ; sText < pEnd; *pNumber++ = *sText++ )
	{
		bool bFraction = *sText == '.' || *sText == 'e' || *sText == 'E';
		// Keeps out what strtod would take but JSON does not, such as "inf", "nan" and hexadecimal
		// numbers.
		if ( !bFraction && *sText != '+' && *sText != '-' && ( *sText < '0' || *sText > '9' ) )
			return false;
		bDouble |= bFraction;
	}
	*pNumber = '\0';

	char * pRead = nullptr;
	errno = 0;
	if ( bDouble )
	{
		double fRead = strtod ( sNumber, &pRead );
		if ( errno || pRead != pNumber )
			return false;
		fValue = fRead;
	}
	else
	{
		int64_t iRead = strtoll ( sNumber, &pRead, 10 );
		// A partial read such as "1-2" stops before pNumber, and 9223372036854775808 sets errno;
		// both are refused.
		if ( errno || pRead != pNumber )
			return false;
		iValue = iRead;
	}
	eType = bDouble ? VEX_JSON_DOUBLE : VEX_JSON_INT64;
	return true;
}

/// Four hexadecimal digits, or -1.
static int ReadCodeUnit ( const char * sText, const char * pEnd )
{
	if ( pEnd - sText < 4 )
		return -1;
	int iCode = 0;
	for ( int i = 0; i < 4; i++ )
	{
		// Setting bit 0x20 makes letters lower case. Digits are tested on the original character,
		// or the control character 0x10 would pass for '0'.
		int c = sText[i] | 0x20;
		int iDigit = sText[i] >= '0' && sText[i] <= '9' ? sText[i] - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
		if ( iDigit < 0 )
			return -1;
		iCode = iCode << 4 | iDigit;
	}
	return iCode;
}

int vexJsonReadCodePoint ( const char *& sText, const char * pEnd, bool bSurrogates )
{
	int iCode = ReadCodeUnit ( sText, pEnd );
	if ( iCode < 0 )
		return -1;
	const char * pNext = sText + 4;
	if ( bSurrogates && ( iCode & 0xF800 ) == 0xD800 )
	{
		// Only a high half can start a pair, and the low half needs six more bytes: the backslash,
		// the 'u' and four digits.
		bool bPair = iCode < 0xDC00 && pEnd - pNext >= 6 && pNext[0] == '\\' && pNext[1] == 'u';
		int iLow = bPair ? ReadCodeUnit ( pNext + 2, pEnd ) : -1;
		if ( iLow < 0 || ( iLow & 0xFC00 ) != 0xDC00 )
			return -1;
		// Each half gives ten bits: D83D and DE00 give 0xF400 | 0x200, and with 0x10000 added
		// 0x1F600.
		iCode = ( ( iCode & 0x3FF ) << 10 | ( iLow & 0x3FF ) ) + 0x10000;
		pNext += 6;
	}
	sText = pNext;
	return iCode;
}

/// The output may overwrite the text: it never gets ahead of it.
static int Unescape ( char * pOut, const char * sText, int iLength, bool bSurrogates )
{
	const char * pStart = pOut;
	const char * pEnd = sText + iLength;
	while ( sText < pEnd )
	{
		const char * pSlash = static_cast<const char *> ( memchr ( sText, '\\', pEnd - sText ) );
		const char * pRunEnd = pSlash ? pSlash : pEnd;
		memmove ( pOut, sText, pRunEnd - sText );
		pOut += pRunEnd - sText;
		// Steps over the backslash. Without one this lies behind pEnd, and a backslash that ends
		// the text is dropped.
		sText = pRunEnd + 1;
		if ( sText >= pEnd )
			break;

		char cEscape = *sText++;
		switch ( cEscape )
		{
		case 'b': *pOut++ = '\b'; break;
		case 'f': *pOut++ = '\f'; break;
		case 'n': *pOut++ = '\n'; break;
		case 'r': *pOut++ = '\r'; break;
		case 't': *pOut++ = '\t'; break;
		case 'u':
			if ( int iCode = vexJsonReadCodePoint ( sText, pEnd, bSurrogates ); iCode >= 0 )
			{
				pOut += vexUTF8Encode ( reinterpret_cast<uint8_t *> ( pOut ), iCode );
				break;
			}
			// A failed read has not moved sText, so the 'u' is written as it is and the digits
			// follow as ordinary text.
			[[fallthrough]];
		default: *pOut++ = cEscape;
		}
	}
	return int ( pOut - pStart );
}

static bool IsQuoted ( const char * sText, int iLength )
{
	// The minimum of two keeps a lone quote from serving as both the opening and the closing one.
	return iLength >= 2 && ( *sText == '"' || *sText == '\'' ) && sText[iLength - 1] == *sText;
}

int JsonUnescape ( char * pOut, const char * sToken, int iLength )
{
	bool bQuoted = IsQuoted ( sToken, iLength );
	return Unescape ( pOut, sToken + bQuoted, iLength - 2 * bQuoted, true );
}

// Works in place and moves the caller's pointer past an opening quote. No terminator is written,
// so the returned length must be used.
int vexJsonUnescape ( char ** ppText, int iLength )
{
	bool bQuoted = IsQuoted ( *ppText, iLength );
	*ppText += bQuoted;
	return Unescape ( *ppText, *ppText, iLength - 2 * bQuoted, false );
}
