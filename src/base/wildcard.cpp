/*
 * Matches whole texts against wildcard patterns. Plain ASCII texts are compared as bytes, others
 * are first decoded to code points. Match() then counts the stars and gives simple patterns to the
 * recursive matcher, the rest to a table whose cost is text length times pattern length. The
 * search for the longest plain part stands apart from this.
 */
#include "base/wildcard.h"

#include "base/vector.h"
#include "base/whole_characters.h"

/// Longer texts are judged by their beginning.
static constexpr int MAX_CODES = 42;

/// The characters of texts are bytes or code points, and so are those of patterns.
template <typename T1, typename T2> static bool MatchRecursive ( const T1 * s, const T2 * p )
{
	while ( *s )
		switch ( *p )
		{
		case '\\':
			if ( *s != p[1] )
				return false;
			s++;
			p += 2;
			break;
		case '?':
			s++;
			p++;
			break;
		case '%':
		{
			const T2 uNext = *++p;
			if ( uNext == '*' )
				break;
			// Taking no character and taking one can both succeed only in these cases; otherwise a
			// look at the text decides, as "%b" on "ab" must take the a.
			if ( uNext == '%' || uNext == '?' || uNext == '\\' || ( uNext == *s && s[1] == *s ) )
			{
				// it can go either way
				if ( MatchRecursive ( s, p ) )
					return true;
				s++;
			}
			else if ( uNext != *s && *++s != uNext )
				return false;
			break;
		}
		case '*':
			// Wildcards after a star merge into it, but each '?' still uses up one character.
			for ( p++; *p == '*' || *p == '?' || *p == '%'; p++ )
				if ( *p == '?' && !*s++ )
					return false;
			if ( !*p )
				return true;
			for ( ; *s; s++ )
				if ( *s == *p && MatchRecursive ( s + 1, p + 1 ) )
					return true;
			return false;
		default:
			if ( *s++ != *p++ )
				return false;
		}
	// The text is used up: only signs that can stand for nothing may be left.
	while ( *p == '*' || *p == '%' )
		p++;
	return !*p;
}

/// For patterns with many '*' and '%', where recursion takes forever. Row by row: which beginnings of the text fit the
/// pattern so far.
template <typename T1, typename T2> static bool MatchTable ( const T1 * s, const T2 * p )
{
	int iLength = 0;
	while ( s[iLength] )
		iLength++;
	CVexFixedVector<bool> dRows ( 2 * ( iLength + 1 ) );
	dRows.Fill ( false );
	bool * pPrev = dRows.Begin ();
	bool * pRow = pPrev + iLength + 1;
	// Cell i tells whether the pattern so far fits the first i characters; the empty pattern fits
	// only the empty beginning.
	pPrev[0] = true;

	for ( ; *p; p++ )
	{
		const bool bEscaped = *p == '\\' && p[1];
		p += bEscaped;
		const bool bStar = !bEscaped && *p == '*';
		const bool bMaybe = !bEscaped && *p == '%';
		pRow[0] = ( bStar || bMaybe ) && pPrev[0];
		// For "a%" on "ab" the rows are 1 0 0, 0 1 0 and 0 1 1; the last cell is the answer.
		for ( int i = 0; i < iLength; i++ )
			if ( bStar )
				pRow[i + 1] = pPrev[i] || pRow[i] || pPrev[i + 1];
			else if ( bMaybe )
				pRow[i + 1] = pPrev[i] || pPrev[i + 1];
			else
				pRow[i + 1] = pPrev[i] && ( *p == s[i] || ( !bEscaped && *p == '?' ) );
		std::swap ( pPrev, pRow );
	}
	return pPrev[iLength];
}

template <typename T1, typename T2> static bool Match ( const T1 * s, const T2 * p )
{
	int iStars = 0;
	int iLength = 0;
	for ( ; p[iLength]; iLength++ )
		iStars += p[iLength] == '*' || p[iLength] == '%';
	// Six to ten stars still recurse if the pattern has at most 17 characters; '%' and escaped
	// stars count too.
	if ( iStars <= 10 && ( iStars <= 5 || iLength <= 17 ) )
		return MatchRecursive ( s, p );
	return MatchTable ( s, p );
}

bool vexWildcardMatch ( const char * sString, const char * sPattern, const int * pPattern )
{
	if ( !sString || !sPattern || !*sString || !*sPattern )
		return false;
	const uint8_t * s = reinterpret_cast<const uint8_t *> ( sString );
	const uint8_t * p = reinterpret_cast<const uint8_t *> ( sPattern );
	const uint8_t * pWide = s;
	while ( *pWide && *pWide < 0x80 )
		pWide++;
	if ( !*pWide )
		return pPattern ? Match ( s, pPattern ) : Match ( s, p );

	int dCodes[MAX_CODES + 1];
	vexUTF8ToWideChar ( sString, dCodes, MAX_CODES );
	// A pattern with letters beyond ASCII needs pPattern here, since the bytes of sPattern would
	// be compared with whole code points.
	return pPattern ? Match ( dCodes, pPattern ) : Match ( dCodes, p );
}

std::string_view vexLongestPlainPart ( std::string_view sPattern )
{
	std::string_view sLongest;
	int iLongest = 0;
	for ( size_t uStart = 0; uStart < sPattern.size (); uStart++ )
	{
		size_t uEnd = uStart;
		while ( uEnd < sPattern.size () && !vexIsWild ( sPattern[uEnd] ) )
			uEnd++;
		const std::string_view sPart = sPattern.substr ( uStart, uEnd - uStart );
		if ( const int iCharacters = vexCountCharacters ( sPart ); iCharacters > iLongest )
		{
			iLongest = iCharacters;
			// A view into sPattern, valid only as long as that text is.
			sLongest = sPart;
		}
		uStart = uEnd;
	}
	return sLongest;
}
