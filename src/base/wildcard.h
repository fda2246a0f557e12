// Patterns for names and keywords: '*' stands for any text, '?' for one character, '%' for one or none.

#pragma once

#include <string_view>

constexpr bool vexIsWild ( int c )
{
	return c == '*' || c == '?' || c == '%';
}

/// The whole text must fit. A pattern that is decoded to code points already, zero-terminated, can be given besides.
bool vexWildcardMatch ( const char * sString, const char * sPattern, const int * pPattern = nullptr );

/// The part of a pattern that has no wildcards and the most characters, the first one of several.
std::string_view vexLongestPlainPart ( std::string_view sPattern );
