// What a character means by its neighbours: the full stop of a sentence or of an abbreviation, and texts that are
// exceptions.

#include "base/utf8_text.h"
#include "base/wildcard.h"
#include "text/utf8_tokenizer.h"

static bool IsUpper ( int c )
{
	return c >= 'A' && c <= 'Z';
}

static bool IsLower ( int c )
{
	return c >= 'a' && c <= 'z';
}

/// What a character is to documents with marks of sentences. The text goes on at pBehind.
template <bool IS_QUERY>
int CVexTokenizer_UTF8<IS_QUERY>::CodepointArbitrationI ( int iCode, const uint8_t * pBehind, bool bEscaped ) const
{
	int iChar = iCode & FLAG_CODEPOINT_MASK;
	if ( iChar == '?' || iChar == '!' )
		return SENTENCE_MARK;
	if ( iChar != '.' )
		return iCode;

	// outside the buffer everything is a separator; quoted text has backslashes that the document has not
	const auto fnBefore = [&] ( int iOffset )
	{
		const int64_t i = pBehind - m_pBuffer - 1 - bEscaped - iOffset;
		return i >= 0 ? int ( m_pBuffer[i] ) : 0;
	};
	const auto fnBehind = [this, pBehind] ( int iOffset )
	{
		const uint8_t * p = pBehind;
		for ( ; p < m_pBufferEnd; p++ )
		{
			p += IS_QUERY && *p == '\\';
			if ( !--iOffset )
				break;
		}
		return p < m_pBufferEnd ? int ( *p ) : 0;
	};
	const int iNext = fnBehind ( 1 );
	const int iLast = fnBefore ( 1 );
	const int iBeforeLast = fnBefore ( 2 );

	bool bInside = vexIsAlpha ( iNext ) || iNext == ',';
	bInside |= vexIsSpace ( iNext ) &&
			   ( IsLower ( fnBehind ( 2 ) ) || ( fnBehind ( 2 ) == '(' && IsLower ( fnBehind ( 3 ) ) ) );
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
	return bInside ? GetPlainEntry ( iCode ) : SENTENCE_MARK;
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
		// an exception may have quotes, as in 19", but the one that ends a phrase is no part of it
		const bool bPhraseEnd = m_bPhrase && p == pBefore && p < m_pBufferEnd && *p == '"';
		if ( p >= m_pBufferEnd || bPhraseEnd )
		{
			fnRemember ( pBefore );
			break;
		}

		const uint8_t * pNext = p;
		const int iCodepoint = Decode ( pNext );
		// signs that are operators elsewhere are text here, as in documents
		const bool bText = IS_QUERY && ( p != pBefore || !vexIsWild ( iCodepoint ) );
		const int iEntry = bText ? GetDocumentEntry ( iCodepoint ) : m_tLC.ToLower ( iCodepoint );
		uint32_t uFlags = uint32_t ( iEntry ) & ~uint32_t ( FLAG_CODEPOINT_MASK );
		// a character for blending stays a separator when it ends sentences too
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

	int iLength = std::min ( vexStrlen ( sFound ), 128 );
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

template int CVexTokenizer_UTF8<false>::CodepointArbitrationI ( int, const uint8_t *, bool ) const;
template int CVexTokenizer_UTF8<true>::CodepointArbitrationI ( int, const uint8_t *, bool ) const;
template bool CVexTokenizer_UTF8<false>::CheckException ( const uint8_t *, const uint8_t * );
template bool CVexTokenizer_UTF8<true>::CheckException ( const uint8_t *, const uint8_t * );
