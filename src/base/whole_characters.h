// Texts counted and cut by their characters, not by bytes.

#pragma once

#include "base/utf8_text.h"

/// The characters of a text, by their lead bytes.
inline int vexCountCharacters ( std::string_view sText )
{
	int iCharacters = 0;
	for ( size_t i = 0; i < sText.size (); i += size_t ( vexUtf8CharBytes ( uint8_t ( sText[i] ) ) ) )
		iCharacters++;
	return iCharacters;
}

/// How much of a text to keep: at most iMax bytes, whole characters only.
inline int vexCutLength ( const char * sText, int iMax )
{
	int iLength = int ( strnlen ( sText, size_t ( iMax ) + 1 ) );
	if ( iLength > iMax )
		for ( iLength--; iLength && ( sText[iLength] & 0xC0 ) == 0x80; )
			iLength--;
	return iLength;
}
