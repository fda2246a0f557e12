// What a character means by its neighbours: the full stop of a sentence or of an abbreviation, an operator of a query
// or a part of its words, and texts that are exceptions.

#include "base/utf8_text.h"
#include "text/utf8_tokenizer.h"

static constexpr int SENTENCE_MARK = int ( FLAG_CODEPOINT_SPECIAL ) | MAGIC_CODE_SENTENCE;

static bool IsUpper ( int c )
{
	return c >= 'A' && c <= 'Z';
}

static bool IsLower ( int c )
{
	return c >= 'a' && c <= 'z';
}

template <bool IS_QUERY> int CVexTokenizer_UTF8<IS_QUERY>::CodepointArbitrationI ( int iCode ) const
{
	int iChar = iCode & FLAG_CODEPOINT_MASK;
	if ( iChar == '?' || iChar == '!' )
		return SENTENCE_MARK;
	if ( iChar != '.' )
		return iCode;

	// outside the buffer everything is a separator
	const auto fnAt = [this] ( int iOffset )
	{
		int64_t i = m_pCur - m_pBuffer + iOffset;
		return i >= 0 && i < m_pBufferEnd - m_pBuffer ? int ( m_pBuffer[i] ) : 0;
	};
	const int iNext = fnAt ( 0 );
	const int iLast = fnAt ( -2 );
	const int iBeforeLast = fnAt ( -3 );

	bool bInside = vexIsAlpha ( iNext ) || iNext == ',';
	bInside |= vexIsSpace ( iNext ) && ( IsLower ( fnAt ( 1 ) ) || ( fnAt ( 1 ) == '(' && IsLower ( fnAt ( 2 ) ) ) );
	switch ( m_iAccum )
	{
	case 1: bInside |= IsUpper ( iLast ); break;
	case 2:
		bInside |= IsUpper ( iBeforeLast ) &&
				   ( !IsUpper ( iLast ) || ( iBeforeLast == 'M' && ( iLast == 'R' || iLast == 'S' ) ) ||
					   ( iBeforeLast == 'D' && iLast == 'R' ) );
		break;
	case 3: bInside |= !memcmp ( m_sAccum, "mrs", 3 ) || !memcmp ( m_sAccum, "drs", 3 ); break;
	default: break;
	}
	if ( !bInside )
		return SENTENCE_MARK;
	bool bPureSpecial = ( iCode & ~int ( FLAG_CODEPOINT_MASK ) ) == int ( FLAG_CODEPOINT_SPECIAL );
	return bPureSpecial ? 0 : iCode & ~int ( FLAG_CODEPOINT_SPECIAL | FLAG_CODEPOINT_DUAL );
}

template <bool IS_QUERY>
int CVexTokenizer_UTF8<IS_QUERY>::CodepointArbitrationQ ( int iCode, bool bEscaped, uint8_t uNextByte ) const
{
	if ( iCode & FLAG_CODEPOINT_NGRAM )
		return iCode;

	const int iSymbol = iCode & FLAG_CODEPOINT_MASK;
	const bool bPhraseText = m_bPhrase && iSymbol != '"' && !vexIsModifier ( iSymbol );

	if ( ( iCode & FLAG_CODEPOINT_BLEND ) && ( iCode & FLAG_CODEPOINT_SPECIAL ) )
	{
		bool bBlend = bEscaped || bPhraseText || ( m_iAccum && ( iSymbol == '@' || iSymbol == '/' || iSymbol == '-' ) );
		iCode &= bBlend ? ~int ( FLAG_CODEPOINT_SPECIAL | FLAG_CODEPOINT_DUAL )
						: ~int ( FLAG_CODEPOINT_BLEND | FLAG_CODEPOINT_DUAL );
	}

	if ( iCode & FLAG_CODEPOINT_SPECIAL )
	{
		// the parts of a blended word may end before it does
		const bool bInWord = ( m_iAccum && !( m_iAccum == 1 && vexIsModifier ( m_sAccum[0] ) ) ) ||
							 ( m_pBlendedTo && m_pCur == m_pBlendedTo + 1 );
		bool bDashInside = iSymbol == '-' && bInWord;
		bool bDollarInside = false;
		if ( iSymbol == '$' && m_iAccum )
		{
			bool bEnds = !uNextByte || vexIsSpace ( uNextByte ) || uNextByte == '"';
			bool bOperator = !m_bPhrase && ( uNextByte == '(' || uNextByte == ')' || uNextByte == '|' );
			bDollarInside = !bEnds && !bOperator;
		}
		if ( bDashInside || bEscaped || bDollarInside || bPhraseText )
			iCode = iCode & FLAG_CODEPOINT_DUAL ? iCode & ~int ( FLAG_CODEPOINT_SPECIAL | FLAG_CODEPOINT_DUAL ) : 0;
	}
	return iCode & FLAG_CODEPOINT_DUAL ? iSymbol | int ( FLAG_CODEPOINT_SPECIAL ) : iCode;
}

/// A replacement stands for the longest piece of text from pStart on that has one. It ends where a word ends.
template <bool IS_QUERY>
bool CVexTokenizer_UTF8<IS_QUERY>::CheckException ( const uint8_t * pStart, const uint8_t * pCur )
{
	const ExceptionsTrie_c & tTrie = *m_pExceptions;
	// a backslash goes with the character that it escapes, which may be another one
	const auto fnSkipEscape = [this] ( const uint8_t * p )
	{ return IS_QUERY && p < m_pBufferEnd && *p == '\\' ? p + 1 : p; };
	const uint8_t * pFirst = fnSkipEscape ( pStart );
	if ( pFirst >= m_pBufferEnd || tTrie.GetFirst ( *pFirst ) < 0 )
		return false;

	int iNode = 0;
	const uint8_t * p = pStart;
	while ( p < pCur && iNode >= 0 )
	{
		p = fnSkipEscape ( p );
		if ( p < pCur )
			iNode = tTrie.GetNext ( iNode, *p++ );
	}
	if ( iNode < 0 )
		return false;

	const uint8_t * sFound = nullptr;
	const uint8_t * pFoundEnd = nullptr;
	const auto fnRemember = [&] ( const uint8_t * pEnd )
	{
		if ( const uint8_t * sMapping = iNode > 0 ? tTrie.GetMapping ( iNode ) : nullptr )
		{
			sFound = sMapping;
			pFoundEnd = pEnd;
		}
	};
	while ( true )
	{
		const uint8_t * const pBefore = p;
		p = fnSkipEscape ( p );
		if ( p >= m_pBufferEnd )
		{
			fnRemember ( pBefore );
			break;
		}

		const uint8_t * pNext = p;
		int iEntry = m_tLC.ToLower ( Decode ( pNext ) );
		uint32_t uFlags = uint32_t ( iEntry ) & ~uint32_t ( FLAG_CODEPOINT_MASK );
		// a character for blending stays a separator when it is an operator of the query language too
		bool bWordChar = iEntry > 0 && ( iEntry & FLAG_CODEPOINT_MASK ) &&
						 ( !uFlags || ( ( uFlags & FLAG_CODEPOINT_DUAL ) &&
										  !( uFlags & ( FLAG_CODEPOINT_NGRAM | FLAG_CODEPOINT_BLEND ) ) ) );
		if ( !bWordChar )
			fnRemember ( pBefore );

		if ( vexIsSpace ( *p ) )
		{
			while ( p < m_pBufferEnd && vexIsSpace ( *p ) )
				p++;
			iNode = tTrie.GetNext ( iNode, ' ' );
		}
		else
			while ( p < pNext && iNode >= 0 )
				iNode = tTrie.GetNext ( iNode, *p++ );
		if ( iNode < 0 )
			break;
		if ( !bWordChar )
			fnRemember ( p );
	}
	if ( !sFound )
		return false;

	int iLength = std::min ( int ( strlen ( reinterpret_cast<const char *> ( sFound ) ) ), 128 );
	memcpy ( m_sAccum, sFound, iLength );
	m_sAccum[iLength] = '\0';
	m_pCur = m_pTokenEnd = pFoundEnd;
	m_pTokenStart = pStart;
	m_iLastTokenLen = iLength;
	m_bWasSynonym = true;
	// the replacement is a plain word, whatever the characters in its place were
	m_bBlended = m_bNonBlended = m_bBoundary = false;
	m_pBlendStart = nullptr;
	return true;
}

template int CVexTokenizer_UTF8<false>::CodepointArbitrationI ( int ) const;
template int CVexTokenizer_UTF8<true>::CodepointArbitrationQ ( int, bool, uint8_t ) const;
template bool CVexTokenizer_UTF8<false>::CheckException ( const uint8_t *, const uint8_t * );
template bool CVexTokenizer_UTF8<true>::CheckException ( const uint8_t *, const uint8_t * );
