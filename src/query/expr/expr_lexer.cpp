/*
 * Cuts the expression into tokens for the grammar, one for each call of GetToken(). That method
 * skips white space, notes where the token starts for error messages, and picks a helper by the
 * first character. The helper moves m_pCur past what it has read and fills the field of
 * ExprValue_t that belongs to the token. Names take the longest way, through reserved words,
 * columns, functions, the hook and plug-ins, and what matches nowhere stays a plain identifier.
 * The end of the text gives 0, and an error gives -1 with its message in m_sLexerError.
 */
#include "query/expr/expr_parser.h"

#include "base/utf8_text.h"
#include "query/expr/expr_grammar.h"

#include <cstdarg>

int ExprParser_t::LexerError ( const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	m_sLexerError.SetSprintfVa ( sFmt, tArgs );
	va_end ( tArgs );
	return -1;
}

// A union cannot own a string, so the parser keeps the copy. Since it has its own allocation, the
// returned pointer survives the growth of m_dNames.
const char * ExprParser_t::KeepName ( const char * sName )
{
	m_dNames.push_back ( std::make_unique<CVexString> ( sName ) );
	return m_dNames.back ()->cstr ();
}

static bool IsDigit ( char c )
{
	return c >= '0' && c <= '9';
}

int ExprParser_t::GetToken ( ExprValue_t * pValue )
{
	// The cast matters for bytes above 127: as a negative char they would be outside what
	// isspace() accepts.
	while ( isspace ( uint8_t ( *m_pCur ) ) )
		m_pCur++;
	m_pLastTokenStart = m_pCur;

	const char c = *m_pCur;
	if ( !c )
		return 0;
	if ( IsDigit ( c ) )
		return GetNumber ( pValue );
	// An @ starts a name only if a name character other than a digit follows directly.
	if ( vexIsAttr ( uint8_t ( c ) ) || ( c == '@' && vexIsAttr ( uint8_t ( m_pCur[1] ) ) && !IsDigit ( m_pCur[1] ) ) )
		return GetName ( pValue );

	switch ( c )
	{
	case '\'':
	case '"': return GetText ( pValue );
	case '.': return GetAfterDot ( pValue );
	case '<':
		m_pCur++;
		if ( *m_pCur == '>' )
			return m_pCur++, TOK_NE;
		// Operators of one character are their own token number, and longer ones have a named
		// token.
		return *m_pCur == '=' ? ( m_pCur++, int ( TOK_LTE ) ) : '<';
	case '>': m_pCur++; return *m_pCur == '=' ? ( m_pCur++, int ( TOK_GTE ) ) : '>';
	// One equals sign and two mean the same.
	case '=': m_pCur += m_pCur[1] == '=' ? 2 : 1; return TOK_EQ;
	default: break;
	}
	// Set together with the brace, so that it already holds when the next name is read. It is a
	// flag and not a depth: a closing brace clears it whatever was open.
	if ( c == '{' || c == '}' )
		m_bInOptions = c == '{';
	// The end of the text has been handled above. Otherwise strchr() would find the terminating
	// zero and take it for an operator.
	if ( strchr ( "%&()*+,-/[]{|}`", c ) )
		return uint8_t ( *m_pCur++ );
	return LexerError ( "unknown operator '%c' near '%s'", c, m_pCur );
}

int ExprParser_t::GetNumber ( ExprValue_t * pValue )
{
	// long lists of ids are common: most numbers never see strtod()
	const char * p = m_pCur;
	// Unsigned, because overflow of a signed number is undefined while this one wraps around.
	uint64_t uValue = 0;
	for ( ; IsDigit ( *p ); p++ )
		uValue = uValue * 10 + uint64_t ( *p - '0' );
	// Setting bit 0x20 makes a letter lower case, so E and X are caught too. strtod() also reads
	// hexadecimal, which makes 0x10 the float 16.
	if ( *p == '.' || ( *p | 0x20 ) == 'e' || ( *p | 0x20 ) == 'x' )
	{
		char * pEnd;
		double fValue = strtod ( m_pCur, &pEnd );
		// If strtod() stopped where the digits end, the letter was no exponent: 12em gives the
		// integer 12, and em is left for the next call.
		if ( pEnd != p )
		{
			m_pCur = pEnd;
			pValue->m_fFloat = float ( fValue );
			return TOK_CONST_FLOAT;
		}
	}
	m_pCur = p;
	pValue->m_iInt = int64_t ( uValue );
	return TOK_CONST_INT;
}

int ExprParser_t::GetText ( ExprValue_t * pValue )
{
	const char * pStart = m_pCur;
	const char * p = pStart + 1;
	// A backslash takes the next character with it, so an escaped quote does not end the text. The
	// test of p[1] keeps the loop from stepping over the terminating zero.
	for ( ; *p && *p != *pStart; p++ )
		if ( *p == '\\' && p[1] )
			p++;
	if ( !*p )
		return LexerError ( "unterminated string constant near '%s'", pStart );
	m_pCur = p + 1;
	// Both quotes are inside the span: 'ab' at the start of the expression has start 0 and length
	// 4.
	pValue->m_tSpan = { int ( pStart - m_sExpr ), int ( m_pCur - pStart ) };
	return TOK_CONST_STRING;
}

int ExprParser_t::GetAfterDot ( ExprValue_t * pValue )
{
	if ( IsDigit ( m_pCur[1] ) )
	{
		char * pEnd;
		strtod ( m_pCur, &pEnd );
		// A name character right behind the number makes all of it a key: .25 is a number, but
		// .2nd is the key 2nd.
		if ( !vexIsAttr ( uint8_t ( *pEnd ) ) )
		{
			pValue->m_tSpan = { int ( m_pCur + 1 - m_sExpr ), int ( pEnd - m_pCur - 1 ) };
			m_pCur = pEnd;
			return TOK_DOT_NUMBER;
		}
	}
	m_pCur++;
	while ( isspace ( uint8_t ( *m_pCur ) ) )
		m_pCur++;
	const char * pStart = m_pCur;
	while ( vexIsAttr ( uint8_t ( *m_pCur ) ) )
		m_pCur++;
	// Unlike the span of a string, this one has no quotes. It has length 0 if no name character
	// follows the dot.
	pValue->m_tSpan = { int ( pStart - m_sExpr ), int ( m_pCur - pStart ) };
	return TOK_SUBKEY;
}

int ExprParser_t::GetName ( ExprValue_t * pValue )
{
	static const struct
	{
		const char * m_sWord;
		int m_iToken;
	} dWords[] = { { "@id", TOK_ATID }, { "@weight", TOK_ATWEIGHT }, { "id", TOK_ID }, { "weight", TOK_WEIGHT },
		{ "groupby", TOK_GROUPBY }, { "distinct", TOK_DISTINCT }, { "and", TOK_AND }, { "or", TOK_OR },
		{ "not", TOK_NOT }, { "div", TOK_DIV }, { "mod", TOK_MOD }, { "for", TOK_FOR }, { "is", TOK_IS },
		{ "null", TOK_NULL }, { "count", TOK_COUNT } };

	const char * pStart = m_pCur++;
	while ( vexIsAttr ( uint8_t ( *m_pCur ) ) )
		m_pCur++;
	const CVexString sName ( std::string_view ( pStart, size_t ( m_pCur - pStart ) ) );
	// Keeps the spelling of the expression, while reserved words and columns are compared in lower
	// case.
	const auto fnKeep = [&]
	{
		pValue->m_sName = KeepName ( sName.cstr () );
		return int ( TOK_IDENT );
	};
	// columns and functions may have the names of options and units, as "km"
	if ( m_bInOptions && *pStart != '@' )
		return fnKeep ();
	CVexString sLower = sName;
	sLower.ToLower ();

	// Reserved words come before the schema, so outside braces they hide a column of the same
	// name.
	for ( const auto & tWord : dWords )
		if ( sLower == tWord.m_sWord )
			return tWord.m_iToken;
	if ( sLower == "@geodist" )
	{
		pValue->m_iAttr = m_tSchema.GetAttrIndex ( "@geodist" );
		return pValue->m_iAttr >= 0 ? int ( TOK_ATTR_FLOAT )
									: LexerError ( "geoanchor is not set, @geodist expression unavailable" );
	}
	if ( *pStart == '@' )
	{
		// Each use gets an entry of its own, even if the same variable was named before. The @
		// stays part of the name.
		pValue->m_iId = int ( m_dUservars.size () );
		m_dUservars.push_back ( sLower );
		return TOK_USERVAR;
	}

	const int iAttr = m_tSchema.GetAttrIndex ( sLower.cstr () );
	if ( iAttr >= 0 )
		return ParseAttr ( iAttr, sLower.cstr (), pValue );

	// The hook is asked first because its function replaces a built-in one of the same name: the
	// block below is skipped once iHookFunc is 0 or more.
	const int iHookFunc = m_pHook ? m_pHook->IsKnownFunc ( sName.cstr () ) : -1;
	const int iFunc = LookupFunctionByName ( sName.cstr () );
	if ( iFunc >= 0 && iHookFunc < 0 )
	{
		pValue->m_iId = iFunc;
		switch ( iFunc )
		{
		case FUNC_IN: return TOK_FUNC_IN;
		case FUNC_REMAP: return TOK_FUNC_REMAP;
		case FUNC_PACKEDFACTORS:
		case FUNC_FACTORS: return TOK_FUNC_PF;
		case FUNC_ALL:
		case FUNC_ANY:
		case FUNC_INDEXOF: return TOK_FUNC_JA;
		case FUNC_RAND: return TOK_FUNC_RAND;
		default: return TOK_FUNC;
		}
	}
	if ( m_pHook )
	{
		// A name that the hook knows both as an identifier and as a function is taken as the
		// identifier.
		pValue->m_iId = m_pHook->IsKnownIdent ( sName.cstr () );
		if ( pValue->m_iId >= 0 )
			return TOK_HOOK_IDENT;
		pValue->m_iId = iHookFunc;
		if ( iHookFunc >= 0 )
			return TOK_HOOK_FUNC;
	}
	if ( PluginDesc_c * pPlugin = vexPluginGet ( PLUGIN_FUNCTION, sName.cstr () ) )
	{
		// Every call in the expression has its own UdfCall_t, since AddNodeUdf() collects the
		// argument types in it. The id is its position in m_dUdfCalls.
		pValue->m_iId = int ( m_dUdfCalls.size () );
		m_dUdfCalls.push_back ( std::make_unique<UdfCall_t> ( static_cast<PluginUDF_c *> ( pPlugin ) ) );
		return TOK_UDF;
	}
	return fnKeep ();
}

int ExprParser_t::ParseAttr ( int iAttr, const char * sName, ExprValue_t * pValue )
{
	pValue->m_iAttr = iAttr;
	const CVexColumnInfo & tCol = m_tSchema.GetAttr ( iAttr );
	switch ( tCol.m_eAttrType )
	{
	case VEX_ATTR_INTEGER:
	case VEX_ATTR_TIMESTAMP:
	case VEX_ATTR_BOOL:
	case VEX_ATTR_BIGINT:
	case VEX_ATTR_TOKENCOUNT:
		// Only a column that starts at a multiple of 32 bits and has at least 32 of them is a
		// TOK_ATTR_INT. With 8 bits at offset 32 it is a TOK_ATTR_BITS.
		return tCol.m_tLocator.m_iBitOffset % 32 || tCol.m_tLocator.m_iBitCount < 32 ? TOK_ATTR_BITS : TOK_ATTR_INT;
	case VEX_ATTR_FLOAT: return TOK_ATTR_FLOAT;
	case VEX_ATTR_STRING:
	case VEX_ATTR_STRINGPTR: return TOK_ATTR_STRING;
	case VEX_ATTR_JSON:
	case VEX_ATTR_JSON_FIELD:
	case VEX_ATTR_JSON_PTR:
	case VEX_ATTR_JSON_FIELD_PTR: return TOK_ATTR_JSON;
	case VEX_ATTR_FACTORS: return TOK_ATTR_FACTORS;
	case VEX_ATTR_UINT32SET:
	case VEX_ATTR_UINT32SET_PTR: return TOK_ATTR_MVA32;
	case VEX_ATTR_INT64SET:
	case VEX_ATTR_INT64SET_PTR: return TOK_ATTR_MVA64;
	default: return LexerError ( "attribute '%s' is of unsupported type (type=%d)", sName, int ( tCol.m_eAttrType ) );
	}
}
