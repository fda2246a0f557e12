#include "source/utf8_repair.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

bool vexIsXmlUTF8 ( std::string_view sStart )
{
	sStart = sStart.substr ( 0, sStart.find ( "?>" ) );
	const size_t uKey = sStart.starts_with ( "<?xml" ) ? sStart.find ( "encoding" ) : std::string_view::npos;
	const size_t uQuote = sStart.find_first_of ( "'\"", uKey );
	if ( uQuote == std::string_view::npos )
		return true;
	const auto fnIs = [sName = sStart.substr ( uQuote + 1 )] ( std::string_view sEncoding ) {
		return sName.size () > sEncoding.size () &&
			   !strncasecmp ( sName.data (), sEncoding.data (), sEncoding.size () );
	};
	return fnIs ( "utf-8" ) || fnIs ( "us-ascii" );
}

static bool IsControl ( uint8_t uByte )
{
	return uByte < 0x20 && uByte != '\r' && uByte != '\n';
}

void vexBlankControls ( uint8_t * pText, int64_t iLength )
{
	std::replace_if ( pText, pText + iLength, IsControl, uint8_t ( ' ' ) );
}

/// What a sequence of 2 to 4 bytes stands for is a character that XML may hold.
static bool IsValid ( int iCode, int iBytes )
{
	if ( iBytes == 4 )
		return iCode >= 0x10000 && iCode <= 0x10FFFF;
	const bool bSurrogate = iCode >= 0xD800 && iCode <= 0xDFFF;
	const bool bOverlong = iBytes == 3 && iCode < 0x800;
	return !bSurrogate && !bOverlong && iCode < 0xFFF0;
}

int64_t vexRepairUTF8 ( uint8_t * pText, int64_t iLength, bool bLast )
{
	uint8_t * const pEnd = pText + iLength;
	for ( uint8_t * p = pText; p < pEnd; )
	{
		const uint8_t uLead = *p;
		if ( uLead < 0xC2 || uLead >= 0xF5 )
		{
			if ( uLead >= 0x80 || IsControl ( uLead ) )
				*p = ' ';
			p++;
			continue;
		}
		const int iBytes = uLead < 0xE0 ? 2 : uLead < 0xF0 ? 3 : 4;
		if ( pEnd - p < iBytes && !bLast )
			return p - pText;

		int iCode = uLead & ( 0xFF >> ( iBytes + 1 ) );
		int iRead = 1;
		for ( ; iRead < iBytes && p + iRead < pEnd && ( p[iRead] & 0xC0 ) == 0x80; iRead++ )
			iCode = iCode << 6 | ( p[iRead] & 0x3F );
		if ( iRead < iBytes || !IsValid ( iCode, iBytes ) )
			memset ( p, ' ', size_t ( iRead ) );
		p += iRead;
	}
	return iLength;
}
