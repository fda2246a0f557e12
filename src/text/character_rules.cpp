// What a character means by its neighbours: the full stop of a sentence or of an abbreviation, an operator of a query
// or a part of its words, and texts that are exceptions.

#include "base/utf8_text.h"
#include "base/wildcard.h"
#include "text/utf8_tokenizer.h"
#include "text/word_operators.h"

static constexpr int SENTENCE_MARK = int ( FLAG_CODEPOINT_SPECIAL ) | MAGIC_CODE_SENTENCE;

static bool IsUpper ( int c )
{
	return c >= 'A' && c <= 'Z';
}

static bool IsLower ( int c )
{
	return c >= 'a' && c <= 'z';
}

/// An entry without its role as a special character.
static int GetPlainEntry ( int iCode )
{
	const bool bPureSpecial = ( iCode & ~int ( FLAG_CODEPOINT_MASK ) ) == int ( FLAG_CODEPOINT_SPECIAL );
	return bPureSpecial ? 0 : iCode & ~int ( FLAG_CODEPOINT_SPECIAL | FLAG_CODEPOINT_DUAL );
}

/// What a character is to documents with marks of sentences.
template <bool IS_QUERY> int CVexTokenizer_UTF8<IS_QUERY>::CodepointArbitrationI ( int iCode, bool bEscaped ) const
{
	int iChar = iCode & FLAG_CODEPOINT_MASK;
	if ( iChar == '?' || iChar == '!' )
		return SENTENCE_MARK;
	if ( iChar != '.' )
		return iCode;

	// outside the buffer everything is a separator; quoted text has backslashes that the document has not
	const auto fnBefore = [&] ( int iOffset )
	{
		const int64_t i = m_pCur - m_pBuffer - 1 - bEscaped - iOffset;
		return i >= 0 ? int ( m_pBuffer[i] ) : 0;
	};
	const auto fnBehind = [this] ( int iOffset )
	{
		const uint8_t * p = m_pCur;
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

/// What the character at pCur is to a query: an operator, a wildcard, or what documents have there.
template <bool IS_QUERY>
int CVexTokenizer_UTF8<IS_QUERY>::CodepointArbitrationQ (
	int iCode, int iCodepoint, bool bEscaped, const uint8_t * pCur ) const
{
	if ( iCode & FLAG_CODEPOINT_NGRAM )
		return iCode;
	if ( !bEscaped && ( iCode & FLAG_CODEPOINT_SPECIAL ) && IsOperator ( iCode, pCur ) )
		return ( iCode & FLAG_CODEPOINT_MASK ) | int ( FLAG_CODEPOINT_SPECIAL );
	if ( !bEscaped && iCode && IsWildcard ( iCodepoint, pCur ) )
		return iCode;
	iCode = GetDocumentEntry ( iCodepoint );
	return m_bPhrase && m_bDetectSentences ? CodepointArbitrationI ( iCode, bEscaped ) : GetPlainEntry ( iCode );
}

/// Inside a blended token nothing is one: the whole token was read without any.
template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::IsOperator ( int iCode, const uint8_t * pCur ) const
{
	const int iSymbol = iCode & FLAG_CODEPOINT_MASK;
	if ( pCur < m_pBlendEnd || ( m_bPhrase && iSymbol != '"' && !vexIsModifier ( iSymbol ) ) )
		return false;
	// the parts of a blended word may end before it does
	const bool bBehindWord =
		( m_iAccum && !( m_iAccum == 1 && vexIsModifier ( m_sAccum[0] ) ) ) || ( m_pJoinedEnd && pCur == m_pJoinedEnd );
	const bool bBlended = m_iAccum && ( iCode & FLAG_CODEPOINT_BLEND );
	switch ( iSymbol )
	{
	case '@':
	case '/': return !bBlended;
	case '-':
	case '!': return !bBehindWord && IsNegation ( pCur );
	case '^': return !bBehindWord || IsBoost ( pCur );
	case '$': return !bBehindWord || IsFieldEndMark ( pCur );
	default: return true;
	}
}

/// In documents.
template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::IsLetter ( int iCodepoint ) const
{
	const int iEntry = GetPlainEntry ( GetDocumentEntry ( iCodepoint ) );
	return iEntry && !( iEntry & ( FLAG_CODEPOINT_BOUNDARY | FLAG_CODEPOINT_IGNORE ) );
}

/// Only where a word can begin, and directly before it: "fox -cat" and "(!cat fox)", but neither "U.S.-based" nor
/// "Hello! World" nor "a - b".
template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::IsNegation ( const uint8_t * pCur ) const
{
	if ( pCur > m_pBuffer )
	{
		const uint8_t * pBefore = pCur - 1;
		while ( pBefore > m_pBuffer && ( *pBefore & 0xC0 ) == 0x80 )
			pBefore--;
		if ( !strchr ( "()\"|", *pBefore ) && !vexIsBlank ( Decode ( pBefore ) ) )
			return false;
	}
	const uint8_t * p = pCur + 1;
	while ( p < m_pBufferEnd )
	{
		const int iCode = Decode ( p );
		if ( vexIsBlank ( iCode ) || iCode == ')' || iCode == '|' || iCode == '-' || iCode == '!' )
			return false;
		if ( iCode >= 0x80 || isalnum ( iCode ) || iCode == '(' || iCode == '"' || iCode == '@' || IsLetter ( iCode ) )
			return true;
	}
	return false;
}

/// A question or percent sign that belongs to no word is text: "100 % cotton", "what now ??".
template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::IsWildcard ( int iCodepoint, const uint8_t * pCur ) const
{
	if ( !vexIsWild ( iCodepoint ) || iCodepoint == '*' || m_iAccum || pCur < m_pBlendEnd )
		return vexIsWild ( iCodepoint );
	const uint8_t * p = m_pCur;
	const uint8_t * const pEnd = std::min ( m_pBufferEnd, p + VEX_MAX_WORD_LEN );
	while ( p < pEnd && ( *p == '?' || *p == '%' ) )
		p++;
	return p < pEnd && ( *p == '*' || IsLetter ( Decode ( p ) ) );
}

template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::IsFieldEndMark ( const uint8_t * pText ) const
{
	if ( pText >= m_pBufferEnd || *pText != '$' )
		return false;
	if ( ++pText == m_pBufferEnd || !*pText || vexIsSpace ( *pText ) || *pText == '"' )
		return true;
	return IsBoost ( pText ) || ( !m_bPhrase && ( *pText == '(' || *pText == ')' || *pText == '|' ) );
}

/// The weight of a word, as in "fox^2".
template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::IsBoost ( const uint8_t * pText ) const
{
	return m_pBufferEnd - pText > 1 && *pText == '^' && ( isdigit ( pText[1] ) || pText[1] == '.' );
}

template <bool IS_QUERY> FieldMarks_t CVexTokenizer_UTF8<IS_QUERY>::GetFieldMarks () const
{
	if ( !IS_QUERY || !m_pTokenStart )
		return {};
	return { m_pTokenStart == m_pFieldStartMarkEnd, IsFieldEndMark ( m_pTokenEnd ) };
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
	m_pCur = m_pTokenEnd = m_pJoinedEnd = pFoundEnd;
	m_pTokenStart = pStart;
	m_iLastTokenLen = iLength;
	m_bWasSynonym = true;
	// the replacement is a plain word, whatever the characters in its place were
	m_bBlended = m_bNonBlended = m_bBoundary = false;
	m_pBlendStart = nullptr;
	return true;
}

template int CVexTokenizer_UTF8<false>::CodepointArbitrationI ( int, bool ) const;
template int CVexTokenizer_UTF8<true>::CodepointArbitrationQ ( int, int, bool, const uint8_t * ) const;
template FieldMarks_t CVexTokenizer_UTF8<false>::GetFieldMarks () const;
template FieldMarks_t CVexTokenizer_UTF8<true>::GetFieldMarks () const;
template bool CVexTokenizer_UTF8<false>::CheckException ( const uint8_t *, const uint8_t * );
template bool CVexTokenizer_UTF8<true>::CheckException ( const uint8_t *, const uint8_t * );
