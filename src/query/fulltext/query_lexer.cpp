#include "query/fulltext/query_lexer.h"

#include "base/utf8_text.h"
#include "query/fulltext/lemma_rewrite.h"
#include "query/fulltext/query_grammar.h"
#include "text/token_filter.h"

#include <cfloat>
#include <strings.h>

namespace
{
/// A word with what lies before it, for whoever counts places.
struct Place_t
{
	int m_iShortWords;

	bool TokenSharesPlace () const { return false; }
	int GetOvershortCount () const { return m_iShortWords; }
	bool GetBoundary () const { return false; }
};

bool IsDigit ( char c )
{
	return c >= '0' && c <= '9';
}

/// What may follow a number directly.
bool IsSpecial ( char c )
{
	return c && strchr ( "()|!@~/\"", c );
}

const char * GetChars ( const uint8_t * sToken )
{
	return reinterpret_cast<const char *> ( sToken );
}

bool IsLoneStar ( const uint8_t * sToken )
{
	return sToken[0] == '*' && !sToken[1];
}

/// The word operators that take no number.
constexpr struct
{
	const char * m_sName;
	int m_iToken;
} WORD_OPERATORS[] = { { "SENTENCE", TOK_SENTENCE }, { "PARAGRAPH", TOK_PARAGRAPH }, { "MAYBE", TOK_MAYBE } };
} // namespace

int XQParser_t::GetToken ( XQToken_t & tToken )
{
	if ( m_iPending < 0 )
	{
		const bool bWasEmpty = m_bEmpty;
		int iToken = 0;
		if ( !ReadToken ( m_tPending, iToken ) )
		{
			tToken = m_tPending;
			if ( iToken == TOK_KEYWORD )
				m_bEmpty = bWasEmpty;
			return iToken;
		}
		m_iPending = iToken;
	}
	m_bEmpty = false;
	if ( m_iPendingNulls > 0 )
	{
		m_iPendingNulls--;
		tToken = {};
		tToken.m_pNode = AddKeyword ( nullptr, 0 );
		return TOK_KEYWORD;
	}
	tToken = m_tPending;
	m_bWasKeyword = m_iPending == TOK_KEYWORD;
	return std::exchange ( m_iPending, -1 );
}

/// Reads up to the next token of the grammar. False for one that ends the text: 0, -1 after an error, or the place of
/// words that were left out.
bool XQParser_t::ReadToken ( XQToken_t & tToken, int & iToken )
{
	bool bModifier = false; // one that waits for its word
	while ( true )
	{
		const bool bWasKeyword = std::exchange ( m_bWasKeyword, false );
		m_pLastTokenStart = m_pTokenizer->GetBufferPtr ();
		const char * pPrevEnd = m_pTokenizer->GetTokenEnd ();
		if ( !pPrevEnd )
			pPrevEnd = m_pLastTokenStart;
		const char * pText = m_pLastTokenStart;
		while ( pText < m_pTextEnd && isspace ( uint8_t ( *pText ) ) )
			pText++;

		tToken = {};
		if ( std::exchange ( m_bCheckNumber, false ) && ReadNumber ( pText, tToken, iToken ) )
			break;

		const uint8_t * sToken = m_pTokenizer->GetToken ();
		if ( !sToken )
		{
			iToken = ReadEnd ( pText, tToken );
			return false;
		}
		m_bEmpty = false;

		uint8_t sFiltered[VEX_TOKEN_BUFFER];
		int iExtra = 0;
		if ( m_pPlugin && m_pPlugin->m_fnPushToken )
		{
			char sPlugin[PluginQueryTokenFilter_c::WORD_BUFFER] = {};
			vexCopyToken ( sFiltered, GetChars ( sToken ) );
			memcpy ( sPlugin, sFiltered, sizeof ( sFiltered ) );
			const char * sAnswer = m_pPlugin->m_fnPushToken ( m_pPluginData, sPlugin, &iExtra,
				m_pTokenizer->GetTokenStart (), int ( m_pTokenizer->GetTokenEnd () - m_pTokenizer->GetTokenStart () ) );
			if ( !sAnswer )
			{
				iToken = 0;
				return false;
			}
			vexCopyToken ( sFiltered, sAnswer );
			sToken = sFiltered;
		}

		const int iShortWords = m_pTokenizer->GetOvershortCount ();
		m_iPendingNulls = iShortWords * m_pSettings->m_iOvershortStep;
		if ( !m_bInQuotes && ReadOperator ( pText, sToken, tToken, iToken ) )
		{
			if ( iToken < 0 )
				return false;
			break;
		}
		m_iShortWords += iShortWords;
		if ( m_bInQuotes )
			NoteStar ( pPrevEnd, sToken );

		if ( m_pTokenizer->WasTokenSpecial () )
		{
			const Special_e eSpecial = ReadSpecial ( char ( *sToken ), bWasKeyword, tToken, iToken );
			if ( eSpecial == Special_e::TOKEN )
				break;
			if ( eSpecial == Special_e::FAIL )
			{
				iToken = -1;
				return false;
			}
			bModifier |= eSpecial == Special_e::MODIFIER;
			continue;
		}
		TakePlace ( iExtra );
		tToken.m_pNode = ReadWord ( sToken );
		iToken = TOK_KEYWORD;
		break;
	}
	if ( bModifier && iToken != TOK_KEYWORD )
		Warning ( "modifiers must be applied to keywords, not operators" );
	return true;
}

/// Text that gave no word at the end stands for one that is not in the index.
int XQParser_t::ReadEnd ( const char * pText, XQToken_t & tToken )
{
	const bool bShortWords = m_pTokenizer->GetOvershortCount () * m_pSettings->m_iOvershortStep != 0;
	if ( !bShortWords && pText >= m_pTextEnd )
		return 0;
	m_pTokenizer->SetBufferPtr ( m_pTextEnd );
	m_iPendingNulls = 0;
	tToken.m_pNode = AddKeyword ( nullptr, 0 );
	return TOK_KEYWORD;
}

/// Goes to the place of the word just read.
void XQParser_t::TakePlace ( int iExtra )
{
	Place_t tPlace{ std::exchange ( m_iShortWords, 0 ) };
	m_tPositions.Take ( tPlace );
	for ( ; iExtra > 0; iExtra-- )
	{
		m_tPositions.SetStored ();
		tPlace.m_iShortWords = 0;
		m_tPositions.Take ( tPlace );
	}
}

bool XQParser_t::ReadNumber ( const char * pText, XQToken_t & tToken, int & iToken )
{
	const char * pEnd = pText;
	int iDots = 0;
	for ( ; pEnd < m_pTextEnd && ( IsDigit ( *pEnd ) || *pEnd == '.' ); pEnd++ )
		iDots += *pEnd == '.';
	const int iLength = int ( pEnd - pText );
	const bool bThreshold = m_iPhraseEnd == m_iSlash && m_iSlash == GetPlace ();
	if ( iLength < 1 || iLength > 9 || iDots > 1 || ( iDots && ( iLength == 1 || !bThreshold ) ) )
		return false;
	if ( pEnd < m_pTextEnd && !vexIsSpace ( *pEnd ) && !IsSpecial ( *pEnd ) )
		return false;

	// a number that goes on as a blended word or an exception is a word
	if ( m_pTokenizer->GetToken () && !bThreshold &&
		 ( m_pTokenizer->TokenIsBlended () || m_pTokenizer->WasTokenSynonym () ) )
	{
		m_pTokenizer->SetBufferPtr ( m_pLastTokenStart );
		return false;
	}

	const CVexString sNumber ( std::string_view ( pText, size_t ( iLength ) ) );
	tToken.m_iText = -1;
	iToken = iDots ? TOK_FLOAT : TOK_INT;
	if ( iDots )
		tToken.m_fValue = float ( strtod ( sNumber.cstr (), nullptr ) );
	else
		tToken.m_iValue = atoi ( sNumber.cstr () );

	m_pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sNumber.cstr () ), iLength );
	if ( const uint8_t * sToken = m_pTokenizer->GetToken () )
	{
		uint8_t sWord[VEX_TOKEN_BUFFER];
		vexCopyToken ( sWord, GetChars ( sToken ) );
		if ( m_pDict->GetTokenID ( sWord ) )
		{
			tToken.m_iText = int ( m_dNumbers.GetLength () );
			m_dNumbers.Add ( GetChars ( sWord ) );
		}
	}
	m_pTokenizer->SetBuffer (
		reinterpret_cast<const uint8_t *> ( m_sText.cstr () ), int ( m_pTextEnd - m_sText.cstr () ) );
	m_pTokenizer->SetBufferPtr ( pEnd );
	TakePlace ( 0 );
	m_tPositions.SetStored ();
	m_iPendingNulls = 0;
	m_bEmpty = false;
	return true;
}

/// Operators that look like words. iToken is -1 after an error.
bool XQParser_t::ReadOperator ( const char * pText, const uint8_t * sToken, XQToken_t & tToken, int & iToken )
{
	// few words begin like an operator
	if ( !*pText || !strchr ( "MNPSZ", *pText ) )
		return false;
	bool bHead = false;
	int iForms = 0;
	if ( m_pTokenizer->WasTokenMultiformDestination ( bHead, iForms ) )
		return false;

	for ( const char * sName : { "NEAR/", "NOTNEAR/" } )
	{
		const size_t uLength = strlen ( sName );
		if ( strncmp ( pText, sName, uLength ) || !IsDigit ( pText[uLength] ) )
			continue;
		int64_t iDistance = 0;
		for ( pText += uLength; IsDigit ( *pText ); pText++ )
			iDistance = std::min ( iDistance * 10 + ( *pText - '0' ), int64_t ( INT_MAX ) );
		tToken.m_iValue = int ( iDistance );
		iToken = uLength == 5 ? TOK_NEAR : TOK_NOTNEAR;
		m_pTokenizer->SetBufferPtr ( pText );
		// the name itself may have been too short for a word
		m_iPendingNulls = 0;
		return true;
	}
	for ( const auto & tOperator : WORD_OPERATORS )
		if ( !strcasecmp ( GetChars ( sToken ), tOperator.m_sName ) &&
			 !strncmp ( pText, tOperator.m_sName, strlen ( tOperator.m_sName ) ) )
		{
			iToken = tOperator.m_iToken;
			return true;
		}
	for ( const char * sName : { "ZONE:", "ZONESPAN:" } )
	{
		const size_t uLength = strlen ( sName );
		if ( strncmp ( pText, sName, uLength ) || !( vexIsAlpha ( pText[uLength] ) || pText[uLength] == '(' ) )
			continue;
		tToken.m_iValue = ParseZone ( pText + uLength );
		iToken = tToken.m_iValue < 0 ? -1 : uLength == 5 ? TOK_ZONE : TOK_ZONESPAN;
		m_iPendingNulls = 0;
		return true;
	}
	return false;
}

/// A star that stands alone in a phrase takes the place of one word. Where stars belong to words, it is one itself.
void XQParser_t::NoteStar ( const char * pPrevEnd, const uint8_t * sToken )
{
	if ( IsLoneStar ( sToken ) )
		return;
	WordPositions_c tNext = m_tPositions;
	Place_t tPlace{ m_iShortWords };
	tNext.Take ( tPlace );
	const int iPlace = int ( tNext.GetPos () );
	for ( const char * p = pPrevEnd; p + 2 < m_pTokenizer->GetTokenStart (); p++ )
		if ( vexIsSpace ( p[0] ) && p[1] == '*' && vexIsSpace ( p[2] ) )
			m_dStars.Add ( iPlace );
}

XQParser_t::Special_e XQParser_t::ReadSpecial ( char cSpecial, bool bWasKeyword, XQToken_t & tToken, int & iToken )
{
	const char * pStart = m_pTokenizer->GetTokenStart ();
	const char * pNext = m_pTokenizer->GetBufferPtr ();
	switch ( cSpecial )
	{
	case '@':
	{
		FieldLimit_t tLimit;
		bool bIgnore;
		if ( !ParseFields ( tLimit.m_tFields, tLimit.m_iMaxPos, bIgnore ) )
			return Special_e::FAIL;
		if ( bIgnore )
			return Special_e::SKIP;
		tToken.m_iValue = int ( m_dFieldLimits.GetLength () );
		m_dFieldLimits.Add ( tLimit );
		iToken = TOK_FIELDLIMIT;
		return Special_e::TOKEN;
	}
	case '<':
		if ( pNext < m_pTextEnd && *pNext == '<' )
		{
			iToken = TOK_BEFORE;
			return Special_e::TOKEN;
		}
		if ( !m_iPendingNulls )
			return Special_e::SKIP;
		m_iPendingNulls = 0;
		tToken.m_pNode = AddKeyword ( nullptr, 0 );
		iToken = TOK_KEYWORD;
		return Special_e::TOKEN;
	case '^': return pNext < m_pTextEnd && !vexIsSpace ( *pNext ) ? Special_e::MODIFIER : Special_e::SKIP;
	case '$':
		if ( bWasKeyword || ( pStart > m_sText.cstr () && vexIsSpace ( pStart[-1] ) ) )
			return Special_e::SKIP;
		if ( m_iPendingNulls == 1 )
		{
			m_iPendingNulls = 0;
			tToken.m_pNode = AddKeyword ( nullptr, std::exchange ( m_iSkippedBefore, 0 ) );
			iToken = TOK_KEYWORD;
			return Special_e::TOKEN;
		}
		Warning ( "modifiers must be applied to keywords, not operators" );
		return Special_e::SKIP;
	case '"':
		m_bInQuotes = !m_bInQuotes;
		m_pTokenizer->SetPhrase ( m_bInQuotes );
		if ( !m_bInQuotes )
		{
			// no word behind the phrase may have the place of one that the stars move
			if ( const int iStars = int ( m_dStars.GetLength () ) )
			{
				m_tPositions.SetStored ();
				TakePlace ( iStars - 1 );
				m_tPositions.SetStored ();
			}
			m_iPhraseEnd = GetPlace ();
			// the grammar may see the next quote before it closes this phrase
			m_dPhraseStars.SwapData ( m_dStars );
		}
		m_dStars.Resize ( 0 );
		break;
	case '(': m_dLimits.Add ( m_dLimits.Last () ); break;
	case ')':
		if ( m_dLimits.GetLength () > 1 )
			m_dLimits.Pop ();
		break;
	case '/': m_iSlash = GetPlace (); break;
	default: break;
	}
	m_bCheckNumber = cSpecial == '~' || cSpecial == '/';
	iToken = cSpecial;
	return Special_e::TOKEN;
}

/// A word with all that belongs to it: the parts of a blended word, and the words that a wordform puts behind it.
XQNode_t * XQParser_t::ReadWord ( const uint8_t * sToken )
{
	uint8_t sWord[VEX_TOKEN_BUFFER];
	vexCopyToken ( sWord, GetChars ( sToken ) );
	const char * pStart = m_pTokenizer->GetTokenStart ();
	const char * pEnd = m_pTokenizer->GetTokenEnd ();
	const bool bBlended = m_pTokenizer->TokenIsBlended ();
	bool bHead = false;
	int iForms = 0;
	if ( !m_pTokenizer->WasTokenMultiformDestination ( bHead, iForms ) || !bHead )
		iForms = 0;

	const bool bStar = IsLoneStar ( sWord );
	const bool bStopword = bStar || IsStopword ( sWord );
	if ( bStar || !bStopword )
		m_tPositions.SetStored ();
	XQNode_t * pNode = AddKeyword ( bStopword ? nullptr : GetChars ( sWord ), std::exchange ( m_iSkippedBefore, 0 ) );

	// a boost makes the tokenizer forget what is left of the word, so that comes first
	if ( bBlended )
		m_iSkippedBefore = ReadBlendedParts ();
	const int iFirstForm = int ( m_dDestForms.GetLength () );
	for ( int i = 1; i < iForms; i++ )
	{
		const uint8_t * sForm = m_pTokenizer->GetToken ();
		if ( !sForm )
			break;
		vexCopyToken ( sWord, GetChars ( sForm ) );
		TakePlace ( 0 );
		const bool bStored = !IsStopword ( sWord );
		if ( bStored )
			m_tPositions.SetStored ();
		m_dDestForms.Add (
			{ bStored ? CVexString ( GetChars ( sWord ) ) : CVexString (), int ( m_tPositions.GetPos () ) } );
	}
	HandleModifiers ( pNode->m_dWords[0], pStart, pEnd );

	const int iMoreForms = int ( m_dDestForms.GetLength () ) - iFirstForm;
	if ( !iMoreForms )
		return pNode;
	if ( !m_bInQuotes )
	{
		m_dMultiforms.Add ( { pNode, iFirstForm, iMoreForms } );
		return pNode;
	}
	const bool bFieldEnd = std::exchange ( pNode->m_dWords[0].m_bFieldEnd, false );
	for ( int i = 0; i < iMoreForms; i++ )
	{
		XQKeyword_t tWord = pNode->m_dWords[0];
		tWord.m_sWord = m_dDestForms[iFirstForm + i].m_sWord;
		tWord.m_iAtomPos = m_dDestForms[iFirstForm + i].m_iAtomPos;
		tWord.m_iSkippedBefore = 0;
		tWord.m_bFieldStart = false;
		pNode->m_dWords.Add ( std::move ( tWord ) );
	}
	pNode->m_dWords.Last ().m_bFieldEnd = bFieldEnd;
	m_dDestForms.Resize ( iFirstForm );
	return pNode;
}

/// They have places in the index, but the whole word stands for them. Returns their number, but at least 1.
int XQParser_t::ReadBlendedParts ()
{
	int iParts = 0;
	while ( const uint8_t * sPart = m_pTokenizer->GetBlendedPart () )
	{
		uint8_t sWord[VEX_TOKEN_BUFFER];
		vexCopyToken ( sWord, GetChars ( sPart ) );
		m_tPositions.Take ( *m_pTokenizer );
		if ( vexIsWordStored ( GetChars ( sWord ), *m_pDict, *m_pSettings ) )
			m_tPositions.SetStored ();
		iParts++;
	}
	return std::max ( iParts, 1 );
}

void XQParser_t::HandleModifiers ( XQKeyword_t & tKeyword, const char * pStart, const char * pEnd )
{
	const char * pText = m_sText.cstr ();
	if ( !pStart || !pEnd )
		return;
	tKeyword.m_bFieldStart = pStart > pText && pStart[-1] == '^' && !( pStart > pText + 1 && pStart[-2] == '\\' );
	// the text ends in zero bytes
	tKeyword.m_bFieldEnd = *pEnd == '$';
	pEnd += tKeyword.m_bFieldEnd;
	if ( *pEnd != '^' || !( IsDigit ( pEnd[1] ) || pEnd[1] == '.' ) )
		return;
	char * pNumberEnd;
	const double fBoost = strtod ( pEnd + 1, &pNumberEnd );
	if ( pNumberEnd == pEnd + 1 )
		return;
	tKeyword.m_fBoost = float ( std::min ( fBoost, double ( FLT_MAX ) ) );
	// short parts at the end of a blended word count with the token behind them, which is the '^'
	if ( m_iSkippedBefore && m_pTokenizer->GetToken () )
		m_iShortWords += m_pTokenizer->GetOvershortCount ();
	m_pTokenizer->SetBufferPtr ( pNumberEnd );
}

bool XQParser_t::IsStopword ( const uint8_t * sToken )
{
	if ( !m_pPlugin )
		return !vexIsWordStored ( GetChars ( sToken ), *m_pDict, *m_pSettings );

	// plugins may write as much as they were told at the start; the dictionary takes less
	char sPlugin[PluginQueryTokenFilter_c::WORD_BUFFER] = {};
	memcpy ( sPlugin, sToken, VEX_TOKEN_BUFFER );
	int iStopword = 0;
	if ( m_pPlugin->m_fnPreMorph )
		m_pPlugin->m_fnPreMorph ( m_pPluginData, sPlugin, &iStopword );
	if ( iStopword )
		return true;
	uint8_t sCut[VEX_TOKEN_BUFFER];
	uint8_t sWord[VEX_WORD_BUFFER] = {};
	vexCopyToken ( sCut, sPlugin );
	if ( !vexIsWordStored ( GetChars ( sCut ), *m_pDict, *m_pSettings ) )
		return true;
	if ( !m_pPlugin->m_fnPostMorph )
		return false;

	memcpy ( sWord, sCut, sizeof ( sCut ) );
	m_pDict->GetWordID ( sWord );
	memcpy ( sPlugin, sWord, sizeof ( sWord ) );
	const bool bCheckAgain = m_pPlugin->m_fnPostMorph ( m_pPluginData, sPlugin, &iStopword ) != 0;
	if ( iStopword || !bCheckAgain )
		return iStopword != 0;
	vexCopyToken ( sCut, sPlugin );
	memcpy ( sWord, sCut, sizeof ( sCut ) );
	return !m_pDict->GetWordIDNonStemmed ( sWord );
}

XQNode_t * XQParser_t::AddKeyword ( const char * sWord, int iSkippedBefore )
{
	XQNode_t * pNode = SpawnNode ( m_dLimits.Last () );
	XQKeyword_t tWord;
	tWord.m_sWord = sWord;
	tWord.m_iAtomPos = int ( m_tPositions.GetPos () );
	tWord.m_iSkippedBefore = iSkippedBefore;
	pNode->m_dWords.Add ( std::move ( tWord ) );
	return pNode;
}
