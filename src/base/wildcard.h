// Patterns for names and keywords: '*' stands for any text, '?' for one character, '%' for one or none.

#pragma once

constexpr bool vexIsWild ( int c )
{
	return c == '*' || c == '?' || c == '%';
}

/// The whole text must fit. A pattern that is decoded to code points already, zero-terminated, can be given besides.
bool vexWildcardMatch ( const char * sString, const char * sPattern, const int * pPattern = nullptr );
