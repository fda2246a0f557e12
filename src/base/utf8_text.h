// Characters, short texts and the clock: what nearly every file needs of them.

#pragma once

#include "base/owned_string.h"

#include <cstdint>
#include <cstring>

inline int vexStrlen ( const uint8_t * sText )
{
	return int ( strlen ( reinterpret_cast<const char *> ( sText ) ) );
}

/// Decodes one code point and advances past it. 0 at the end of the text, where a cut sequence ends too; -1 for bytes
/// that are no sequence. Overlong forms pass: stored keywords may hold them.
inline int vexUTF8Decode ( const uint8_t *& pText )
{
	uint8_t uLead = *pText++;
	if ( uLead < 0x80 )
		return uLead;

	int iBytes = 0;
	while ( uLead & 0x80 )
	{
		iBytes++;
		uLead = uint8_t ( uLead << 1 );
	}
	if ( iBytes < 2 || iBytes > 4 )
		return -1;

	int iCode = uLead >> iBytes;
	for ( iBytes--; iBytes; iBytes-- )
	{
		if ( !*pText )
			return 0;
		if ( ( *pText & 0xC0 ) != 0x80 )
			return -1;
		iCode = ( iCode << 6 ) + ( *pText++ & 0x3F );
	}
	return iCode;
}

/// Writes 1 to 4 bytes and returns their number.
inline int vexUTF8Encode ( uint8_t * pOut, int iCode )
{
	if ( iCode < 0x80 )
	{
		pOut[0] = uint8_t ( iCode );
		return 1;
	}
	if ( iCode < 0x800 )
	{
		pOut[0] = uint8_t ( 0xC0 | ( iCode >> 6 ) );
		pOut[1] = uint8_t ( 0x80 | ( iCode & 0x3F ) );
		return 2;
	}
	if ( iCode <= 0xFFFF )
	{
		pOut[0] = uint8_t ( 0xE0 | ( iCode >> 12 ) );
		pOut[1] = uint8_t ( 0x80 | ( ( iCode >> 6 ) & 0x3F ) );
		pOut[2] = uint8_t ( 0x80 | ( iCode & 0x3F ) );
		return 3;
	}
	pOut[0] = uint8_t ( 0xF0 | ( iCode >> 18 ) );
	pOut[1] = uint8_t ( 0x80 | ( ( iCode >> 12 ) & 0x3F ) );
	pOut[2] = uint8_t ( 0x80 | ( ( iCode >> 6 ) & 0x3F ) );
	pOut[3] = uint8_t ( 0x80 | ( iCode & 0x3F ) );
	return 4;
}

/// Decodes at most iMax code points and a closing 0; returns the number without the 0.
int vexUTF8ToWideChar ( const char * sText, int * pOut, int iMax );

/// The length of a sequence by its lead byte.
inline int vexUtf8CharBytes ( uint8_t uLead )
{
	return uLead < 0xC0 ? 1 : uLead < 0xE0 ? 2 : uLead < 0xF0 ? 3 : 4;
}

/// Writes groups of 7 bits, the lowest first: the order of temporary hit blocks, the reverse of
/// CVexWriter::ZipOffset().
inline int vexEncodeVLB8 ( uint8_t * pOut, uint64_t uValue )
{
	int iBytes = 0;
	for ( ; uValue >= 0x80; uValue >>= 7 )
		pOut[iBytes++] = uint8_t ( uValue | 0x80 );
	pOut[iBytes++] = uint8_t ( uValue );
	return iBytes;
}

constexpr bool vexIsSpace ( int c )
{
	return c == ' ' || c == '\t' || c == '\n' || c == '\r';
}
constexpr bool vexIsModifier ( int c )
{
	return c == '^' || c == '$' || c == '=' || c == '*';
}
constexpr bool vexIsAttr ( int c )
{
	return ( c >= '0' && c <= '9' ) || ( c >= 'a' && c <= 'z' ) || ( c >= 'A' && c <= 'Z' ) || c == '_';
}
/// Characters of configuration words.
constexpr bool vexIsAlpha ( int c )
{
	return vexIsAttr ( c ) || c == '-';
}

/// The text without the vexIsSpace() characters around it.
std::string_view vexTrimSpaces ( std::string_view sText );

/// Cuts the folders off an absolute path; a relative one stays whole, as index headers store it.
void StripPath ( CVexString & sPath );

/// The system's error text, with a hint for too many open files.
const char * strerrorm ( int iErrno );

/// Writes a number right-aligned into 32 bytes and returns its first character. Group keys hash this text.
const char * FormatInt32 ( char ( &sBuffer )[32], int32_t iValue );

/// Microseconds since the epoch, by the clock as it was at the first call: setting it later changes no interval.
int64_t vexMicroTimer ();

/// The byte-order self-check: null when all is well.
inline const char * vexCheckEndian ()
{
	return nullptr;
}
