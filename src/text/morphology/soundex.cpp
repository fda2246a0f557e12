/*
 * Keeps the first letter and appends the digits of the others over the word itself, so "robert"
 * becomes "r163" and "tymczak" "t520".
 */
#include "text/morphology/soundex.h"

#include <algorithm>

bool stem_soundex ( uint8_t * pWord, int iLength )
{
	static constexpr char CODES[] = "01230120022455012623010202";
	if ( std::any_of ( pWord, pWord + iLength, [] ( uint8_t c ) { return c < 'a' || c > 'z'; } ) )
		return false;

	// dropped vowels do not separate equal digits
	int iCode = std::min ( iLength, 1 );
	for ( int i = 1; i < iLength; i++ )
	{
		uint8_t cDigit = uint8_t ( CODES[pWord[i] - 'a'] );
		if ( cDigit != '0' && cDigit != pWord[iCode - 1] )
			pWord[iCode++] = cDigit;
	}
	// Zeros fill up to four places but not beyond the old length: "at" gives "a3".
	while ( iCode < 4 && iCode < iLength )
		pWord[iCode++] = '0';
	pWord[iCode] = '\0';
	return iLength > 1;
}
