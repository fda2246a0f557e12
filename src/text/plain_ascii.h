// The part of a character table that most texts need: ASCII letters that are only folded, and ASCII that only separates
// words. A word of such letters is cut out in one piece, and where the table has no other ASCII, so are all words of 64
// bytes of text. Masks of one bit a byte tell where these are (each star is a byte that is not ASCII):
//
//   text      The (big) brown caf** is open
//   letters   111  111  11111 111   11 1111
//   others                       11
//   begins    1    1    1     1     1  1       a letter behind anything else
//   ends         1    1      1                 a separator behind a letter, before the first of the others
//
// The others may go on with a word or end it, so the caller reads "caf**" in his own way and comes back for the rest.

#pragma once

#include "text/dictionary/short_token.h"

#ifdef __SSE2__
#include <emmintrin.h>
#endif

class PlainAscii_c
{
public:
	/// What a separator is folded to. A character that needs a closer look is folded to 0.
	static constexpr uint8_t SEPARATOR = 1;
	static constexpr int WINDOW = 16;

	/// What each ASCII character is folded to.
	void Set ( const uint8_t ( &dFolded )[128] );

	bool IsSeparator ( uint8_t uByte ) const { return m_dFolded[uByte] == SEPARATOR; }
	bool IsLetter ( uint8_t uByte ) const { return m_dFolded[uByte] > SEPARATOR; }
	uint8_t Fold ( uint8_t uByte ) const { return m_dFolded[uByte]; }

	/// Folds the letters at the beginning of a window, fills up with zeros, and returns their number. Both sides have
	/// room for the window. All is written at once: who reads the word in one piece need not wait for smaller writes.
	int FoldWord ( const uint8_t * pWindow, uint8_t * pOut ) const
	{
#ifdef __SSE2__
		if ( m_bFewRanges ) [[likely]]
		{
			const int iLength = __builtin_ctz ( ~FindLetters ( Load ( pWindow ) ) );
			FoldLetters ( pWindow, iLength, pOut );
			return iLength;
		}
#endif
		int iLength = 0;
		for ( ; iLength < WINDOW && IsLetter ( pWindow[iLength] ); iLength++ )
			pOut[iLength] = Fold ( pWindow[iLength] );
		for ( int i = iLength; i < WINDOW; i++ )
			pOut[i] = 0;
		return iLength;
	}

	/// Takes plain words from the text, as long as there is nothing else, and up to iRoom. Moves pText behind them and
	/// returns their number. The text begins where a word may begin. Only for a table of letters and separators, and a
	/// processor with SSE2: otherwise there are none.
#ifdef __SSE2__
	int TakeWords ( const uint8_t *& pText, const uint8_t * pEnd, ShortToken_t * pTokens, int iRoom ) const
	{
		if ( !m_bFewRanges || !m_bOnlyPlain )
			return 0;
		while ( pText < pEnd && IsSeparator ( *pText ) )
			pText++;
		// in another script a look at more would be for nothing
		return pText < pEnd && IsLetter ( *pText ) ? TakeBlocks ( pText, pEnd, pTokens, iRoom ) : 0;
	}
#else
	int TakeWords ( const uint8_t *&, const uint8_t *, ShortToken_t *, int ) const
	{
		return 0;
	}
#endif

private:
	uint8_t m_dFolded[256] = {};

#ifdef __SSE2__
	/// From the byte WINDOW - n on, a mask for the first n bytes.
	alignas ( WINDOW ) static constexpr uint8_t BEGINNINGS[2 * WINDOW] = {
		255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255, 255 };

	/// The bytes from m_dFirst to m_dFirst + m_dSpan; each lane has the same.
	struct Range_t
	{
		__m128i m_dFirst;
		__m128i m_dSpan;

		Range_t () : Range_t ( 0, 0 ) {}
		Range_t ( int iFirst, int iLast )
			: m_dFirst ( _mm_set1_epi8 ( char ( iFirst ) ) ), m_dSpan ( _mm_set1_epi8 ( char ( iLast - iFirst ) ) )
		{
		}
		__m128i Find ( __m128i dText ) const
		{
			const __m128i dDistance = _mm_sub_epi8 ( dText, m_dFirst );
			return _mm_cmpeq_epi8 ( _mm_min_epu8 ( dDistance, m_dSpan ), dDistance );
		}
	};

	static __m128i Load ( const uint8_t * pText )
	{
		return _mm_loadu_si128 ( reinterpret_cast<const __m128i *> ( pText ) );
	}
	/// One bit a byte.
	uint32_t FindLetters ( __m128i dText ) const
	{
		// one expression, not a loop: the next word waits for this result
		return uint32_t ( _mm_movemask_epi8 (
			_mm_or_si128 ( _mm_or_si128 ( m_dLetters[0].Find ( dText ), m_dLetters[1].Find ( dText ) ),
				_mm_or_si128 ( m_dLetters[2].Find ( dText ), m_tCapitals.Find ( dText ) ) ) ) );
	}
	/// Folds so many letters of a window and fills up with zeros.
	void FoldLetters ( const uint8_t * pWindow, int iLength, void * pOut ) const
	{
		const __m128i dText = Load ( pWindow );
		const __m128i dFolded = _mm_add_epi8 ( dText, _mm_and_si128 ( m_tCapitals.Find ( dText ), m_dShift ) );
		_mm_storeu_si128 (
			static_cast<__m128i *> ( pOut ), _mm_and_si128 ( dFolded, Load ( BEGINNINGS + WINDOW - iLength ) ) );
	}
	int TakeBlocks ( const uint8_t *& pText, const uint8_t * pEnd, ShortToken_t * pTokens, int iRoom ) const;

	bool m_bOnlyPlain = false; ///< every ASCII character is a letter or a separator
	bool m_bFewRanges = false; ///< the ranges below say all that the table says
	Range_t m_tCapitals;	   ///< the letters that are folded to others
	__m128i m_dShift;		   ///< the distance to those others
	Range_t m_dLetters[3];	   ///< the letters that stay as they are

	void FindRanges ();
#endif
};
