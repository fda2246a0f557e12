#include "text/plain_ascii.h"

#include <algorithm>
#include <iterator>

void PlainAscii_c::Set ( const uint8_t ( &dFolded )[128] )
{
	std::copy ( std::begin ( dFolded ), std::end ( dFolded ), m_dFolded );
#ifdef __SSE2__
	FindRanges ();
#endif
}

#ifdef __SSE2__
void PlainAscii_c::FindRanges ()
{
	int iRanges = 0;
	int iCapitals = 0;
	int iShift = 0;
	for ( int iFirst = 0; iFirst < 128; iFirst++ )
	{
		if ( !IsLetter ( uint8_t ( iFirst ) ) )
			continue;
		// as long as the letters are folded by the same distance
		const int iDistance = Fold ( uint8_t ( iFirst ) ) - iFirst;
		int iLast = iFirst;
		while ( IsLetter ( uint8_t ( iLast + 1 ) ) && Fold ( uint8_t ( iLast + 1 ) ) - iLast - 1 == iDistance )
			iLast++;
		const Range_t tRange ( iFirst, iLast );
		if ( iDistance )
		{
			m_tCapitals = tRange;
			iShift = iDistance;
			iCapitals++;
		}
		else if ( iRanges++ < int ( std::size ( m_dLetters ) ) )
			// what is left over repeats the last one
			std::fill ( m_dLetters + iRanges - 1, std::end ( m_dLetters ), tRange );
		iFirst = iLast;
	}
	if ( !iCapitals )
		m_tCapitals = m_dLetters[0];
	m_dShift = _mm_set1_epi8 ( char ( iShift ) );
	m_bFewRanges = iRanges && iRanges <= int ( std::size ( m_dLetters ) ) && iCapitals <= 1;
}
#endif
