/*
 * Turns a table of folded ASCII into a few byte ranges that SSE2 can test 16 bytes at a time, and
 * cuts words out of text with them. Set must come first: it derives the ranges and the flags that
 * TakeWords tests before it enters TakeBlocks.
 */
#include "text/plain_ascii.h"

#include <algorithm>
#include <iterator>

void PlainAscii_c::Set ( const uint8_t ( &dFolded )[128] )
{
	std::copy ( std::begin ( dFolded ), std::end ( dFolded ), m_dFolded );
#ifdef __SSE2__
	FindRanges ();
	m_bOnlyPlain = std::find ( std::begin ( dFolded ), std::end ( dFolded ), 0 ) == std::end ( dFolded );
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
		// Ends at 127 at the latest, since m_dFolded holds zeros from 128 on.
		while ( IsLetter ( uint8_t ( iLast + 1 ) ) && Fold ( uint8_t ( iLast + 1 ) ) - iLast - 1 == iDistance )
			iLast++;
		const Range_t tRange ( iFirst, iLast );
		if ( iDistance )
		{
			m_tCapitals = tRange;
			iShift = iDistance;
			// There is one m_dShift for all, 32 where A-Z become a-z, so a second folded range
			// rules out m_bFewRanges.
			iCapitals++;
		}
		else if ( iRanges++ < int ( std::size ( m_dLetters ) ) )
			// what is left over repeats the last one
			std::fill ( m_dLetters + iRanges - 1, std::end ( m_dLetters ), tRange );
		iFirst = iLast;
	}
	// The default range would take the byte 0 for a letter.
	if ( !iCapitals )
		m_tCapitals = m_dLetters[0];
	m_dShift = _mm_set1_epi8 ( char ( iShift ) );
	m_bFewRanges = iRanges && iRanges <= int ( std::size ( m_dLetters ) ) && iCapitals <= 1;
}

int PlainAscii_c::TakeBlocks ( const uint8_t *& pText, const uint8_t * pEnd, ShortToken_t * pTokens, int iRoom ) const
{
	static constexpr int BLOCK = 64;
	uint8_t dTail[BLOCK + WINDOW];
	int iWords = 0;
	while ( pText < pEnd )
	{
		// the window of the last word may reach beyond the block
		const uint8_t * pBlock = pText;
		if ( pEnd - pText < int ( sizeof ( dTail ) ) )
		{
			// The zeros end a word that ends with the text, and fill its window.
			memset ( dTail, 0, sizeof ( dTail ) );
			memcpy ( dTail, pText, std::min<size_t> ( pEnd - pText, BLOCK ) );
			pBlock = dTail;
		}
		uint64_t uLetters = 0;
		uint64_t uOthers = 0;
		for ( int i = 0; i < BLOCK; i += WINDOW )
		{
			const __m128i dText = Load ( pBlock + i );
			uLetters |= uint64_t ( FindLetters ( dText ) ) << i;
			uOthers |= uint64_t ( uint32_t ( _mm_movemask_epi8 ( dText ) ) ) << i;
		}
		uint64_t uBegins = uLetters & ~( uLetters << 1 );
		// The last term keeps the bits below the first of the others, or all bits if there are
		// none. "The " has letters at bits 0 to 2 and an end at bit 3, which gives length 3.
		uint64_t uEnds = ~uLetters & uLetters << 1 & ( ( uOthers & -uOthers ) - 1 );
		if ( !uEnds )
			break;
		int iEnd = 0;
		for ( ; uEnds; uBegins &= uBegins - 1, uEnds &= uEnds - 1 )
		{
			const int iBegin = __builtin_ctzll ( uBegins );
			const int iLength = __builtin_ctzll ( uEnds ) - iBegin;
			if ( iWords == iRoom || iLength > WINDOW )
				break;
			ShortToken_t & tToken = pTokens[iWords++];
			FoldLetters ( pBlock + iBegin, iLength, tToken.m_dText );
			tToken.m_dText[2] = 0;
			iEnd = iBegin + iLength + 1;
		}
		// The end of the last word may be a zero of dTail, so the step over its separator is
		// limited to pEnd.
		pText += std::min<int64_t> ( iEnd, pEnd - pText );
		if ( uEnds || uOthers )
			break;
	}
	return iWords;
}
#endif
