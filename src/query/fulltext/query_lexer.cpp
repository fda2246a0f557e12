/*
 * Cuts the text of a query into tokens and makes the nodes of its words. The grammar calls
 * GetToken, which reads one token ahead through ReadToken, so that words left out before it can be
 * handed over first. ReadToken takes a token from the tokenizer, lets a plugin change it, and then
 * treats it as a sign, a word operator or a word. These steps share m_tPositions, which must move
 * on before a word's node is made, and m_iLast, which decides whether a number may come and
 * whether a word goes on.
 */
#include "query/fulltext/query_lexer.h"

#include "base/utf8_text.h"
#include "query/fulltext/lemma_rewrite.h"
#include "query/fulltext/query_grammar.h"
#include "text/token_filter.h"
#include "text/word_operators.h"

namespace
{
bool IsDigit ( char c )
{
	return c >= '0' && c <= '9';
}

/// What may follow a number directly.
bool IsSpecial ( char c )
{
	// strchr also finds the zero that ends its string, so a zero byte has to be ruled out first.
	return c && strchr ( "()|!@~/\"", c );
}

const char * GetChars ( const uint8_t * sToken )
{
	return reinterpret_cast<const char *> ( sToken );
}
} // namespace

// A token waits in m_iPending while a left-out word goes first. For "a x b" with x too short, the
// calls give a, a keyword without text, b and 0: the second call reads b but keeps it, the third
// only hands it over.
int XQParser_t::GetToken ( XQToken_t & tToken )
{
	if ( m_iPending < 0 )
	{
		const bool bWasEmpty = m_bEmpty;
		int iToken = 0;
		if ( !ReadToken ( m_tPending, iToken ) )
		{
			tToken = m_tPending;
			// ReadToken clears m_bEmpty even for signs that it then skips. If only such signs and
			// text without words were found, the query goes on counting as empty.
			if ( iToken == TOK_KEYWORD )
				m_bEmpty = bWasEmpty;
			return iToken;
		}
		m_iPending = iToken;
	}
	m_bEmpty = false;
	if ( std::exchange ( m_bLeftOut, false ) )
	{
		tToken = {};
		tToken.m_pNode = AddKeyword ( nullptr, 0 );
		return m_iLast = TOK_KEYWORD;
	}
	tToken = m_tPending;
	m_iLast = std::exchange ( m_iPending, -1 );
	// m_iLast keeps TOK_KEYWORD even when TOK_PIECE is returned, so in "a-b-c" the c is found to
	// go on from b.
	return m_bGoesOn ? TOK_PIECE : m_iLast;
}

/// Only blanks part words. What was left out between two tokens counts when it is no piece of a word beside it. Signs
/// may be words, too, but count only where there is no word before them.
bool XQParser_t::FindPieces ( const char * pText, const char * pEnd, bool bBeforeWord )
{
	bool bPiece = m_iLast == TOK_KEYWORD; // of the word before
	bool bOnlySigns = !bPiece;
	bool bText = false;
	bool bWord = false;
	const uint8_t * p = reinterpret_cast<const uint8_t *> ( pText );
	// Examples with x too short: in "a x b" a blank ends x while it touches no word, so bWord is
	// set and x counts. In "a-x b" it belongs to a, and in "a x-b" to b, so neither counts.
	while ( p < reinterpret_cast<const uint8_t *> ( pEnd ) )
	{
		const int iCode = vexUTF8Decode ( p );
		if ( vexIsBlank ( iCode ) )
		{
			bWord |= bText && !bPiece;
			bText = bPiece = false;
		}
		else if ( iCode >= 0x80 || isalnum ( iCode ) )
		{
			bText = true;
			bOnlySigns = false;
		}
	}
	// The flag is only cleared here; ReadToken sets it. It cannot stay set together with a true
	// result, which needs a word before and no blank, so GetToken may put a keyword first without
	// looking at m_bGoesOn.
	m_bLeftOut &= bWord || bOnlySigns || ( bText && !bPiece && !bBeforeWord );
	return bPiece && bBeforeWord;
}

/// Reads up to the next token of the grammar. False for one that ends the text: 0, -1 after an error, or the place of
/// words that were left out.
bool XQParser_t::ReadToken ( XQToken_t & tToken, int & iToken )
{
	bool bModifier = false; // one that waits for its word
	// Taken before the loop, since a quote read below turns the member over, while the text before
	// a closing quote still lies inside the quotes.
	const bool bInQuotes = m_bInQuotes;
	const char * const pLastEnd =
		m_pTokenizer->GetTokenEnd () ? m_pTokenizer->GetTokenEnd () : m_pTokenizer->GetBufferPtr ();
	const char * pStart = pLastEnd;
	while ( true )
	{
		m_pLastTokenStart = m_pTokenizer->GetBufferPtr ();
		const char * pText = m_pLastTokenStart;
		while ( pText < m_pTextEnd && isspace ( uint8_t ( *pText ) ) )
			pText++;

		tToken = {};
		// Numbers are tried before the tokenizer sees them, and only behind '~' or '/'; elsewhere
		// digits are read like other text.
		if ( ( m_iLast == '~' || m_iLast == '/' ) && ReadNumber ( pText, tToken, iToken ) )
			break;

		const uint8_t * sToken = m_pTokenizer->GetToken ();
		if ( !sToken )
		{
			iToken = ReadEnd ( pText, tToken );
			return false;
		}
		m_bEmpty = false;
		pStart = m_pTokenizer->GetTokenStart ();
		const int iShortWords = m_pTokenizer->GetOvershortCount ();
		m_bLeftOut |= iShortWords > 0;
		m_tPositions.PassShortWords ( iShortWords );
		if ( m_pTokenizer->WasTokenSpecial () && *sToken == MAGIC_CODE_SENTENCE )
		{
			// A sentence mark takes a place like a stored word, but gives the grammar no token.
			m_tPositions.TakeNext ();
			m_tPositions.SetStored ();
			continue;
		}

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
				// A plugin that answers null ends the query here, as if the text were over.
				iToken = 0;
				return false;
			}
			// The answer may point into sPlugin, which is gone after this block. Signs are told
			// apart by this copy, too, so a plugin can turn one sign into another.
			vexCopyToken ( sFiltered, sAnswer );
			sToken = sFiltered;
		}

		if ( m_pTokenizer->WasTokenSpecial () )
		{
			const Special_e eSpecial = ReadSpecial ( char ( *sToken ), tToken, iToken );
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
		// In quotes the name of an operator is a plain word.
		if ( !m_bInQuotes && ReadOperator ( tToken, iToken ) )
		{
			if ( iToken < 0 )
				return false;
			break;
		}
		// The place has to be taken before ReadWord, because the node gets the position that holds
		// when it is made.
		TakePlace ( iExtra );
		tToken.m_pNode = ReadWord ( sToken );
		iToken = TOK_KEYWORD;
		break;
	}
	if ( bModifier && iToken != TOK_KEYWORD )
		Warning ( "modifiers must be applied to keywords, not operators" );
	m_bGoesOn = !bInQuotes && FindPieces ( pLastEnd, pStart, iToken == TOK_KEYWORD );
	return true;
}

/// Text that gave no word at the end stands for one that is not in the index.
int XQParser_t::ReadEnd ( const char * pText, XQToken_t & tToken )
{
	if ( !std::exchange ( m_bLeftOut, false ) && pText >= m_pTextEnd )
		return 0;
	// With the buffer at the end and the flag cleared, the next call returns 0, so the grammar
	// gets this keyword only once.
	m_pTokenizer->SetBufferPtr ( m_pTextEnd );
	tToken.m_pNode = AddKeyword ( nullptr, 0 );
	return TOK_KEYWORD;
}

/// Goes to the place of the word just read.
void XQParser_t::TakePlace ( int iExtra )
{
	// Places that a plugin adds lie before the word. With iExtra 2 three places are taken: the
	// first two are marked as stored, the last is left for the caller to mark.
	m_tPositions.TakeNext ();
	for ( ; iExtra > 0; iExtra-- )
	{
		m_tPositions.SetStored ();
		m_tPositions.TakeNext ();
	}
}

/// Only a threshold may have a fraction.
bool XQParser_t::ReadNumber ( const char * pText, XQToken_t & tToken, int & iToken )
{
	const char * pEnd = pText;
	int iDots = 0;
	for ( ; pEnd < m_pTextEnd && ( IsDigit ( *pEnd ) || *pEnd == '.' ); pEnd++ )
		iDots += *pEnd == '.';
	const int iLength = int ( pEnd - pText );
	// At most nine digits, so atoi cannot overflow. "/0.5" gives TOK_FLOAT; "~0.5", "/1.2.3" and
	// "/3x" are no numbers and are left to the tokenizer.
	if ( iLength < 1 || iLength > 9 || iDots > 1 || ( iDots && ( iLength == 1 || m_iLast != '/' ) ) ||
		 ( pEnd < m_pTextEnd && !vexIsSpace ( *pEnd ) && !IsSpecial ( *pEnd ) ) )
		return false;
	iToken = iDots ? TOK_FLOAT : TOK_INT;
	tToken.m_iValue = atoi ( pText );
	tToken.m_fValue = float ( strtod ( pText, nullptr ) );
	m_pTokenizer->SetBufferPtr ( pEnd );
	TakePlace ( 0 );
	m_tPositions.SetStored ();
	m_bEmpty = false;
	return true;
}

/// Operators that look like words. iToken is -1 after an error.
bool XQParser_t::ReadOperator ( XQToken_t & tToken, int & iToken )
{
	const char * pText = m_pTokenizer->GetTokenStart ();
	const WordOperator_t * pOperator = vexFindWordOperator (
		{ pText, size_t ( m_pTextEnd - pText ) }, size_t ( m_pTokenizer->GetTokenEnd () - pText ) );
	bool bHead = false;
	int iForms = 0;
	// A word that comes from a wordform is no operator, even where the text at its place reads
	// like one.
	if ( !pOperator || m_pTokenizer->WasTokenMultiformDestination ( bHead, iForms ) )
		return false;

	pText += pOperator->m_sName.size ();
	switch ( pOperator->m_eType )
	{
	case WordOperator_e::SENTENCE: iToken = TOK_SENTENCE; break;
	case WordOperator_e::PARAGRAPH: iToken = TOK_PARAGRAPH; break;
	case WordOperator_e::MAYBE: iToken = TOK_MAYBE; break;
	case WordOperator_e::NEAR:
	case WordOperator_e::NOTNEAR:
	{
		int64_t iDistance = 0;
		// The limit at each step keeps the product within 64 bits and the result within an int:
		// 99999999999 gives 2147483647.
		for ( ; IsDigit ( *pText ); pText++ )
			iDistance = std::min ( iDistance * 10 + ( *pText - '0' ), int64_t ( INT_MAX ) );
		tToken.m_iValue = int ( iDistance );
		iToken = pOperator->m_eType == WordOperator_e::NEAR ? TOK_NEAR : TOK_NOTNEAR;
		// Without this the digits of the distance would be read again as a word.
		m_pTokenizer->SetBufferPtr ( pText );
		break;
	}
	case WordOperator_e::ZONE:
	case WordOperator_e::ZONESPAN:
		tToken.m_iValue = ParseZone ( pText );
		iToken = tToken.m_iValue < 0 ? -1 : pOperator->m_eType == WordOperator_e::ZONE ? TOK_ZONE : TOK_ZONESPAN;
		break;
	}
	return true;
}

XQParser_t::Special_e XQParser_t::ReadSpecial ( char cSpecial, XQToken_t & tToken, int & iToken )
{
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
		// The token carries only a number, since the limit takes effect when the grammar calls
		// SetFieldLimit.
		tToken.m_iValue = int ( m_dFieldLimits.GetLength () );
		m_dFieldLimits.Add ( tLimit );
		iToken = TOK_FIELDLIMIT;
		return Special_e::TOKEN;
	}
	case '<':
		// "<<" counts at its first sign. The buffer stays before the second, which is skipped when
		// it comes as a token, unless a third follows it.
		if ( *m_pTokenizer->GetBufferPtr () != '<' )
			return Special_e::SKIP;
		iToken = TOK_BEFORE;
		return Special_e::TOKEN;
	case '^': return Special_e::MODIFIER;
	case '$': Warning ( "modifiers must be applied to keywords, not operators" ); return Special_e::SKIP;
	case '"':
		m_bInQuotes = !m_bInQuotes;
		m_pTokenizer->SetPhrase ( m_bInQuotes );
		break;
	// The copy takes the limits set inside the brackets; popping it brings back the outer ones.
	case '(': m_dLimits.Add ( m_dLimits.Last () ); break;
	case ')':
		// The lowest entry stays even when there are too many closing brackets, as new nodes read
		// Last.
		if ( m_dLimits.GetLength () > 1 )
			m_dLimits.Pop ();
		break;
	default: break;
	}
	iToken = cSpecial;
	return Special_e::TOKEN;
}

/// A word with all that belongs to it: the parts of a blended word, and the words that a wordform puts behind it.
XQNode_t * XQParser_t::ReadWord ( const uint8_t * sToken )
{
	uint8_t sWord[VEX_TOKEN_BUFFER];
	vexCopyToken ( sWord, GetChars ( sToken ) );
	// The marks and the word are kept before any blended part or form is read, because that moves
	// the tokenizer on.
	const WordMarks_t tMarks = m_pTokenizer->GetMarks ();
	const bool bBlended = m_pTokenizer->TokenIsBlended ();
	bool bHead = false;
	int iForms = 0;
	if ( !m_pTokenizer->WasTokenMultiformDestination ( bHead, iForms ) || !bHead )
		iForms = 0;

	const bool bStar = !strcmp ( GetChars ( sWord ), "*" );
	const bool bStopword = bStar || IsStopword ( sWord );
	// A lone star has no text to search for, but its place counts as stored, unlike that of a
	// stopword.
	if ( bStar || !bStopword )
		m_tPositions.SetStored ();
	// m_iPartsBefore tells of the word before this one, so it is taken and reset before the parts
	// of this word are counted.
	XQNode_t * pNode = AddKeyword ( bStopword ? nullptr : GetChars ( sWord ), std::exchange ( m_iPartsBefore, 0 ) );

	if ( bBlended )
		m_iPartsBefore = ReadBlendedParts ();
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
	pNode->m_dWords[0].m_bFieldStart = tMarks.m_bFieldStart;
	pNode->m_dWords[0].m_bFieldEnd = tMarks.m_bFieldEnd;
	pNode->m_dWords[0].m_bFullStop = tMarks.m_bFullStop;
	pNode->m_dWords[0].m_fBoost = tMarks.m_fBoost;

	const int iMoreForms = int ( m_dDestForms.GetLength () ) - iFirstForm;
	if ( !iMoreForms )
		return pNode;
	if ( !m_bInQuotes )
	{
		m_dMultiforms.Add ( { pNode, iFirstForm, iMoreForms } );
		return pNode;
	}
	// In a phrase the forms become words of the same node, so the mark for the field's end moves
	// from the first word to the last, while the mark for its start stays.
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
	// The forms are in the node now. Only the tail is cut, so the indexes kept in m_dMultiforms
	// stay right.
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
	// 0 is kept for "no blended word before", so a blended word without parts counts as 1.
	return std::max ( iParts, 1 );
}

// Asks the plugin before and after the dictionary. Texts that it changes serve only for this
// answer; the node keeps the caller's word. sToken must point to a whole VEX_TOKEN_BUFFER, as that
// many bytes are copied.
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
	// The plugin gets the buffer as the dictionary left it, not the word that was looked up.
	memcpy ( sPlugin, sWord, sizeof ( sWord ) );
	const bool bCheckAgain = m_pPlugin->m_fnPostMorph ( m_pPluginData, sPlugin, &iStopword ) != 0;
	if ( iStopword || !bCheckAgain )
		return iStopword != 0;
	vexCopyToken ( sCut, sPlugin );
	memcpy ( sWord, sCut, sizeof ( sCut ) );
	// Reached only when the plugin asks for a second look at its text; an ID of 0 then makes the
	// word a stopword.
	return !m_pDict->GetWordIDNonStemmed ( sWord );
}

// A null sWord gives a keyword without text that still holds its place in the query.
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
