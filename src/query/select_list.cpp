/*
 * Turns the text of a select list into the items of a query, without parsing the expressions
 * themselves. ParseSelectList settles the empty list and the lone star at once and hands the rest
 * to yyselectparse, which works on a SelectParser_t: GetToken cuts tokens from the text, and the
 * other methods store items, aliases and options straight in the query. Tokens and parts are
 * passed as offsets in that text, which has to stay unchanged until the parser returns. The error
 * message alone decides whether the parse has failed.
 */
#include "query/select_list.h"

#include "base/utf8_text.h"
#include "index/query.h"
#include "index/schema.h"
#include "query/select_grammar.h"
#include "query/select_parser.h"

#include <cctype>
#include <climits>
#include <cstdlib>
#include <strings.h>

// The lengths come first, since a view need not end in a zero and a mere prefix must not match.
static bool IsSame ( std::string_view a, std::string_view b )
{
	return a.size () == b.size () && !strncasecmp ( a.data (), b.data (), a.size () );
}

static int KeywordOf ( std::string_view sWord )
{
	static constexpr struct
	{
		std::string_view m_sName;
		int m_iToken;
	} dKeywords[] = { { "ID", SEL_ID }, { "AS", SEL_AS }, { "OR", TOK_OR }, { "AND", TOK_AND }, { "NOT", TOK_NOT },
		{ "DIV", TOK_DIV }, { "MOD", TOK_MOD }, { "AVG", SEL_AVG }, { "MIN", SEL_MIN }, { "MAX", SEL_MAX },
		{ "SUM", SEL_SUM }, { "GROUP_CONCAT", SEL_GROUP_CONCAT }, { "GROUPBY", SEL_GROUPBY }, { "COUNT", SEL_COUNT },
		{ "DISTINCT", SEL_DISTINCT }, { "WEIGHT", SEL_WEIGHT }, { "OPTION", SEL_OPTION }, { "IS", TOK_IS },
		{ "NULL", TOK_NULL }, { "FOR", TOK_FOR }, { "IN", TOK_FUNC_IN }, { "RAND", TOK_FUNC_RAND } };
	for ( const auto & tKeyword : dKeywords )
		if ( IsSame ( sWord, tKeyword.m_sName ) )
			return tKeyword.m_iToken;
	return SEL_TOKEN;
}

int SelectParser_t::GetToken ( SelectBounds_t * pBounds )
{
	while ( isspace ( uint8_t ( *m_sCurrent ) ) )
		m_sCurrent++;
	const char * p = m_sLastToken = m_sCurrent;
	const auto fnToken = [&] ( const char * pEnd, int iToken )
	{
		m_sCurrent = pEnd;
		*pBounds = { int ( p - m_sStart ), int ( pEnd - m_sStart ) };
		return iToken;
	};
	// The cursor stays on the terminating zero, so further calls give 0 as well.
	if ( !*p )
		return fnToken ( p, 0 );

	// strtod takes decimals and exponents too, so 1.2 is one token; a sign before it is a token of
	// its own.
	if ( isdigit ( uint8_t ( *p ) ) )
	{
		char * pEnd;
		strtod ( p, &pEnd );
		return fnToken ( pEnd, SEL_TOKEN );
	}
	if ( vexIsAttr ( *p ) || ( *p == '@' && vexIsAttr ( p[1] ) && !isdigit ( uint8_t ( p[1] ) ) ) )
	{
		const char * pEnd = p + 1;
		while ( vexIsAttr ( *pEnd ) )
			pEnd++;
		return fnToken ( pEnd, KeywordOf ( { p, size_t ( pEnd - p ) } ) );
	}
	if ( *p == '\'' )
	{
		for ( const char * pEnd = p + 1; *pEnd; pEnd++ )
			if ( *pEnd == '\'' )
				return fnToken ( pEnd + 1, TOK_CONST_STRING );
			else if ( *pEnd == '\\' && pEnd[1] )
				pEnd++; // an escaped backslash escapes nothing
		// Without a closing quote the list ends here: "a 'xyz" gives the item a, while "a, 'xyz"
		// fails because an item is missing.
		return fnToken ( p, 0 );
	}

	static constexpr struct
	{
		char m_sText[3];
		int m_iToken;
	} dPairs[] = { { "/*", SEL_COMMENT_OPEN }, { "*/", SEL_COMMENT_CLOSE }, { "<>", TOK_NE }, { "<=", TOK_LTE },
		{ ">=", TOK_GTE }, { "==", TOK_EQ } };
	// Pairs are tried before single characters, or <= would come out as < and =.
	for ( const auto & tPair : dPairs )
		if ( p[0] == tPair.m_sText[0] && p[1] == tPair.m_sText[1] )
			return fnToken ( p + 2, tPair.m_iToken );
	return fnToken ( p + 1, *p == '=' ? int ( TOK_EQ ) : int ( uint8_t ( *p ) ) );
}

void SelectParser_t::SyntaxError ( const char * sMessage )
{
	m_sParserError = vexFormat ( "%s near '%s'", sMessage, m_sLastToken );
}

// The next quote has to be the last character: in a sum of two quoted names it only closes the
// first one, so all quotes stay.
static CVexString LowerColumn ( std::string_view sText )
{
	// a name alone goes without its quotes; within an expression they stay
	if ( sText.size () > 2 && sText[0] == '`' && sText.find ( '`', 1 ) == sText.size () - 1 )
		sText = sText.substr ( 1, sText.size () - 2 );
	return vexLowerColumn ( sText );
}

void SelectParser_t::AddItem ( const SelectBounds_t & tExpr, EVexAggrFunc eAggr, const SelectBounds_t & tWhole )
{
	m_tQuery.m_dItems.Add ( { LowerColumn ( Text ( tExpr ) ), LowerColumn ( Text ( tWhole ) ), eAggr } );
}

void SelectParser_t::AddItem ( const char * sExpr, const SelectBounds_t & tWhole )
{
	m_tQuery.m_dItems.Add ( { sExpr, LowerColumn ( Text ( tWhole ) ), VEX_AGGR_NONE } );
}

void SelectParser_t::AliasLastItem ( const SelectBounds_t & tAlias )
{
	// Needs an item in the list, so it has to follow AddItem, whose alias it replaces.
	CVexString & sAlias = m_tQuery.m_dItems.Last ().m_sAlias;
	sAlias = CVexString ( Text ( tAlias ) );
	sAlias.ToLower ();
}

bool SelectParser_t::IsTokenEqual ( const SelectBounds_t & tBounds, std::string_view sName ) const
{
	return IsSame ( Text ( tBounds ), sName );
}

// Other names are ignored. Flags are only ever set here, so reverse_scan=0 does not clear one that
// is set already.
void SelectParser_t::AddOption ( const SelectBounds_t & tName, const SelectBounds_t & tValue )
{
	if ( IsTokenEqual ( tName, "reverse_scan" ) )
		m_tQuery.m_bReverseScan |= IsTokenEqual ( tValue, "1" );
	else if ( IsTokenEqual ( tName, "sort_method" ) )
		m_tQuery.m_bSortKbuffer |= IsTokenEqual ( tValue, "kbuffer" );
	else if ( IsTokenEqual ( tName, "max_predicted_time" ) )
	{
		// Times beyond the range of int are cut to it: 3000000000 becomes 2147483647.
		const uint64_t uTime = strtoull ( m_sStart + tValue.m_iStart, nullptr, 10 );
		m_tQuery.m_iMaxPredictedMsec = uTime > INT_MAX ? INT_MAX : int ( uTime );
	}
}

bool ParseSelectList ( CVexString & sError, CVexQuery & tQuery )
{
	tQuery.m_dItems.Reset ();
	if ( tQuery.m_sSelect.IsEmpty () )
		return true;
	// most searches ask for everything
	if ( tQuery.m_sSelect == "*" )
	{
		tQuery.m_dItems.Add ( { "*", "*", VEX_AGGR_NONE } );
		sError = nullptr;
		return true;
	}
	SelectParser_t tParser ( tQuery.m_sSelect.cstr (), tQuery );
	yyselectparse ( &tParser );
	sError = tParser.m_sParserError;
	return sError.IsEmpty ();
}
