// What the signs of a query mean, and where:
//
//   "          anywhere                                      begins or ends a quote
//   =          anywhere                                      the word as written
//   ( ) | < ~  outside quotes                                brackets, alternatives, order, distance
//   @ /        outside quotes, but not in a blended word     fields, threshold
//   - !        outside quotes, directly before text and      without it
//              behind a blank or one of ( ) " |
//   ^          directly behind a blank or an operator        first in its field
//   $          directly behind a word                        last in its field
//   ^2         directly behind a word or its $               the weight of the word
//   *          anywhere; alone in quotes                     any letters; any word
//   ? %        beside a letter                               one letter; one or none
//
// Elsewhere, behind a backslash, and in an index that has no use for it, a sign is text as documents have it. So is a
// full stop. Whether one ends a sentence only documents tell, so a word is looked for with it and without.

#include "base/utf8_text.h"
#include "base/wildcard.h"
#include "text/utf8_tokenizer.h"
#include "text/word_operators.h"

#include <cfloat>
#include <charconv>

/// Most characters are none, whatever their place.
static bool IsSign ( int iEntry, int iCode )
{
	return ( iEntry & FLAG_CODEPOINT_SPECIAL ) || vexIsWild ( iCode );
}

static bool IsOneOf ( int iCode, std::string_view sSigns )
{
	return iCode < 0x80 && sSigns.find ( char ( iCode ) ) != sSigns.npos;
}

/// Who looks further ahead from each sign takes minutes for a text of signs.
static const uint8_t * GetHorizon ( const uint8_t * pText, const uint8_t * pEnd )
{
	return pText + std::min<int64_t> ( pEnd - pText, VEX_MAX_WORD_LEN );
}

/// Behind a weight such as "^2"; null when there is none.
template <bool IS_QUERY>
const uint8_t * CVexTokenizer_UTF8<IS_QUERY>::ReadWeight ( const uint8_t * pText, float * pWeight ) const
{
	if ( m_pBufferEnd - pText < 2 || *pText != '^' || !( isdigit ( pText[1] ) || pText[1] == '.' ) )
		return nullptr;
	const char * const pNumber = reinterpret_cast<const char *> ( pText + 1 );
	double fRead = FLT_MAX; // stays where a number is too large
	const char * const pRest = std::from_chars ( pNumber, GetBufferEnd (), fRead ).ptr;
	const uint8_t * const pEnd = reinterpret_cast<const uint8_t *> ( pRest );
	// "x^2y" is text
	if ( pRest == pNumber || IsLetter ( GetNext ( pEnd ) ) )
		return nullptr;
	if ( pWeight )
		*pWeight = float ( std::min ( fRead, double ( FLT_MAX ) ) );
	return pEnd;
}

template <bool IS_QUERY>
auto CVexTokenizer_UTF8<IS_QUERY>::GetSign ( int iEntry, int iSign, const uint8_t * pSign ) const -> Sign_e
{
	const bool bPart = pSign < m_pBlendEnd; // the whole word was read before, and without operators
	if ( bPart && !vexIsWild ( iSign ) )
		return Sign_e::TEXT;

	const int iBefore = GetBefore ( pSign );
	const int iNext = GetNext ( pSign + 1 );
	const bool bBehindOperator = pSign == m_pOperatorEnd;
	const bool bBegins = vexIsBlank ( iBefore ) || bBehindOperator;
	const bool bEnds = vexIsBlank ( iNext ) || IsOneOf ( iNext, m_bPhrase ? "\"" : "()|\"" );
	const auto fnIf = [] ( bool bPlace, Sign_e eSign ) { return bPlace ? eSign : Sign_e::TEXT; };
	switch ( iSign )
	{
	case '"':
	case '=': return Sign_e::OPERATOR;
	case '@':
	case '/': return fnIf ( !m_bPhrase && !( m_iAccum && ( iEntry & FLAG_CODEPOINT_BLEND ) ), Sign_e::OPERATOR );
	case '-':
	case '!':
		return fnIf ( !m_bPhrase && ( vexIsBlank ( iBefore ) || ( bBehindOperator && IsOneOf ( iBefore, "()|\"" ) ) ) &&
						  IsBeforeText ( pSign + 1 ),
			Sign_e::OPERATOR );
	case '^':
		return bBegins ? fnIf ( !vexIsBlank ( iNext ), Sign_e::OPERATOR )
					   : fnIf ( ReadWeight ( pSign ), Sign_e::WEIGHT );
	case '$':
		// an operator belongs to no word, and the parser says so
		return bBegins ? fnIf ( !m_bPhrase && bEnds && IsOneOf ( iBefore, ")\"" ), Sign_e::OPERATOR )
					   : fnIf ( bEnds || ReadWeight ( pSign + 1 ), Sign_e::FIELD_END );
	case '*': return fnIf ( iEntry || ( m_bPhrase && bBegins && bEnds ), Sign_e::WILDCARD );
	case '?':
	case '%': return fnIf ( iEntry && ( bPart || m_iAccum || IsBeforeLetter ( pSign + 1 ) ), Sign_e::WILDCARD );
	default: return fnIf ( !m_bPhrase, Sign_e::OPERATOR );
	}
}

/// A blank at the beginning of the text.
template <bool IS_QUERY> int CVexTokenizer_UTF8<IS_QUERY>::GetBefore ( const uint8_t * pText ) const
{
	if ( pText == m_pBuffer )
		return ' ';
	do
		pText--;
	while ( pText > m_pBuffer && ( *pText & 0xC0 ) == 0x80 );
	return Decode ( pText );
}

/// A blank at the end.
template <bool IS_QUERY> int CVexTokenizer_UTF8<IS_QUERY>::GetNext ( const uint8_t * pText ) const
{
	return pText < m_pBufferEnd ? Decode ( pText ) : ' ';
}

/// A character as documents have it, without the backslash before it.
template <bool IS_QUERY>
int CVexTokenizer_UTF8<IS_QUERY>::DecodeEscaped ( const uint8_t *& pText, bool * pEscaped ) const
{
	const bool bEscaped = *pText == '\\' && pText + 1 < m_pBufferEnd;
	if ( pEscaped )
		*pEscaped = bEscaped;
	pText += bEscaped;
	return Decode ( pText );
}

/// In documents. Signs that may also end a word are none.
template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::IsLetter ( int iCodepoint ) const
{
	const int iEntry = GetPlainEntry ( GetDocumentEntry ( iCodepoint ) );
	return iEntry && iCodepoint != '.' &&
		   !( iEntry & ( FLAG_CODEPOINT_BOUNDARY | FLAG_CODEPOINT_IGNORE | FLAG_CODEPOINT_BLEND ) );
}

template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::IsBeforeText ( const uint8_t * pText ) const
{
	while ( pText < m_pBufferEnd )
	{
		bool bEscaped;
		const int iCode = DecodeEscaped ( pText, &bEscaped );
		if ( vexIsBlank ( iCode ) || ( !bEscaped && IsOneOf ( iCode, ")|-!" ) ) )
			return false;
		if ( iCode >= 0x80 || isalnum ( iCode ) || ( !bEscaped && IsOneOf ( iCode, "(\"@" ) ) || IsLetter ( iCode ) )
			return true;
	}
	return false;
}

/// Other wildcards may lie between.
template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::IsBeforeLetter ( const uint8_t * pText ) const
{
	const uint8_t * const pEnd = GetHorizon ( pText, m_pBufferEnd );
	while ( pText < pEnd && ( *pText == '?' || *pText == '%' ) )
		pText++;
	return pText < pEnd && ( *pText == '*' || IsLetter ( DecodeEscaped ( pText ) ) );
}

/// The entry of the character at pCur, as the query has it. A weight is passed: it comes with its word.
template <bool IS_QUERY>
int CVexTokenizer_UTF8<IS_QUERY>::ReadSign ( int iCode, int iCodepoint, bool bEscaped, const uint8_t * pCur )
{
	if ( iCode & FLAG_CODEPOINT_NGRAM )
		return iCode;
	switch ( !bEscaped && IsSign ( iCode, iCodepoint ) ? GetSign ( iCode, iCodepoint, pCur ) : Sign_e::TEXT )
	{
	case Sign_e::OPERATOR: return iCodepoint | int ( FLAG_CODEPOINT_SPECIAL );
	case Sign_e::WILDCARD: return iCode ? iCode : iCodepoint;
	case Sign_e::WEIGHT: m_pCur = ReadWeight ( pCur ); [[fallthrough]];
	case Sign_e::FIELD_END: return FLAG_CODEPOINT_BOUNDARY;
	case Sign_e::TEXT: break;
	}
	iCode = GetTextEntry ( iCodepoint, m_pCur, bEscaped );
	return iCode == SENTENCE_MARK && !m_bPhrase ? int ( FLAG_CODEPOINT_BOUNDARY ) : iCode;
}

/// A sign for blending may be a word of its own.
template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::BeginsWord ( int iEntry ) const
{
	return iEntry && iEntry != SENTENCE_MARK && !( iEntry & ( FLAG_CODEPOINT_BOUNDARY | FLAG_CODEPOINT_IGNORE ) ) &&
		   !( m_bBlendSkipPure && ( iEntry & FLAG_CODEPOINT_BLEND ) );
}

/// Whether the query leaves open how the text goes on behind a word that ends here.
template <bool IS_QUERY> bool CVexTokenizer_UTF8<IS_QUERY>::IsLastWord ( const uint8_t * pText ) const
{
	const uint8_t * const pEnd = GetHorizon ( pText, m_pBufferEnd );
	while ( m_bPhrase && pText < pEnd && *pText != '"' )
		if ( IsLetter ( DecodeEscaped ( pText ) ) )
			return false;
	return !m_bPhrase || pText < pEnd;
}

template <bool IS_QUERY> WordMarks_t CVexTokenizer_UTF8<IS_QUERY>::GetMarks () const
{
	WordMarks_t tMarks;
	if ( !IS_QUERY || !m_pTokenStart )
		return tMarks;
	tMarks.m_bFieldStart = m_pTokenStart == m_pOperatorEnd && GetBefore ( m_pTokenStart ) == '^';
	const uint8_t * p = m_pTokenEnd;
	if ( m_bDetectSentences && !m_bWasSynonym && GetPlainEntry ( GetDocumentEntry ( '.' ) ) )
		tMarks.m_bFullStop = ( p[-1] == '.' || GetNext ( p + ( GetNext ( p ) == '\\' ) ) == '.' ) && IsLastWord ( p );

	// text that the index doesn't know may lie between, as in "café^2"
	const uint8_t * const pEnd = GetHorizon ( p, m_pBufferEnd );
	while ( p < pEnd )
	{
		const uint8_t * const pSign = p;
		bool bEscaped;
		const int iCode = DecodeEscaped ( p, &bEscaped );
		if ( vexIsBlank ( iCode ) )
			break;
		const int iEntry = m_tLC.ToLower ( iCode );
		const Sign_e eSign = !bEscaped && IsSign ( iEntry, iCode ) ? GetSign ( iEntry, iCode, pSign ) : Sign_e::TEXT;
		if ( eSign == Sign_e::WEIGHT )
			ReadWeight ( pSign, &tMarks.m_fBoost );
		tMarks.m_bFieldEnd |= eSign == Sign_e::FIELD_END;
		if ( eSign != Sign_e::FIELD_END &&
			 ( eSign != Sign_e::TEXT || BeginsWord ( GetTextEntry ( iCode, p, bEscaped ) ) ) )
			break;
	}
	return tMarks;
}

template int CVexTokenizer_UTF8<true>::ReadSign ( int, int, bool, const uint8_t * );
template bool CVexTokenizer_UTF8<true>::IsLastWord ( const uint8_t * ) const;
template WordMarks_t CVexTokenizer_UTF8<false>::GetMarks () const;
template WordMarks_t CVexTokenizer_UTF8<true>::GetMarks () const;
