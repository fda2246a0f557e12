// Numbers as the texts of documents have them.

#pragma once

#include "base/utf8_text.h"

#include <cerrno>
#include <cstdint>
#include <cstdlib>

/// What stands behind the digits of a whole number: blanks, or a fraction of zeros.
inline bool vexEndsNumber ( const char * s )
{
	if ( *s == '.' )
		while ( *++s == '0' )
			;
	while ( vexIsSpace ( *s ) )
		s++;
	return !*s;
}

inline bool vexIsNegative ( const char * sNumber )
{
	while ( vexIsSpace ( *sNumber ) )
		sNumber++;
	return *sNumber == '-';
}

/// The number that begins the text, and whether it is all of it and fits into so many bits. A negative one fits as its
/// unsigned twin, which reads back as the same. No text at all is a fine 0.
inline uint64_t vexTextToUint ( const char * sText, int iBits, bool & bFits )
{
	char * sEnd;
	const uint64_t uValue = strtoull ( sText, &sEnd, 10 );
	bFits = vexEndsNumber ( sEnd );
	if ( uValue >> ( iBits - 1 ) > 1 ) [[unlikely]]
	{
		errno = 0;
		bFits &=
			vexIsNegative ( sText ) && strtoll ( sText, nullptr, 10 ) >= -( int64_t ( 1 ) << ( iBits - 1 ) ) && !errno;
	}
	return uValue;
}

inline int64_t vexTextToInt ( const char * sText, bool & bFits )
{
	char * sEnd;
	const int64_t iValue = strtoll ( sText, &sEnd, 10 );
	bFits = vexEndsNumber ( sEnd );
	if ( iValue == INT64_MAX || iValue == INT64_MIN ) [[unlikely]]
	{
		errno = 0;
		strtoll ( sText, nullptr, 10 );
		bFits &= !errno;
	}
	return iValue;
}
