/*
 * Turns an ORDER BY text such as "gid desc, id asc" into the state that match comparators read.
 * The tokenizer cuts the text into names, and vexParseSortClause takes them in pairs of key and
 * direction. ParseKey fills one slot of the state per key, as the weight, the id, a column or an
 * expression. The number of slots in use then selects the comparator. On an error the text goes to
 * sError, and the state may be partly filled.
 */
#include "sort/sort_clause.h"

#include "index/expression.h"
#include "query/expr/attribute_nodes.h"
#include "query/expr/build_expr.h"

#include <string>
#include <strings.h>

namespace
{
/// Cuts a clause at everything that is no part of a name. Names are lower-cased; paths within JSON attributes are not,
/// and what stands in quotes stays as it is.
class SortClauseTokenizer_t
{
public:
	// Separators become zeros in place, so each token is a C string within m_sText. "J.Kind DESC,
	// Id" yields j.Kind, desc and id: the dot starts a path that keeps its case, and the space
	// ends it.
	explicit SortClauseTokenizer_t ( const char * sClause ) : m_sText ( sClause )
	{
		bool bPath = false;
		bool bEscaped = false;
		char cQuote = '\0';
		for ( char & c : m_sText )
		{
			const bool bUpper = c >= 'A' && c <= 'Z';
			if ( cQuote )
			{
				if ( c == cQuote && !bEscaped )
					cQuote = '\0';
				// A backslash that is itself escaped doesn't escape what follows, so a quote after
				// two of them closes the text.
				bEscaped = c == '\\' && !bEscaped;
			}
			else if ( c == '\'' || c == '"' )
				cQuote = c;
			else if ( !bUpper && !IsTokenChar ( c ) )
			{
				c = '\0';
				bPath = false;
			}
			else if ( bUpper && !bPath )
				c = char ( c + 'a' - 'A' );
			else if ( c == '.' || c == '[' )
				bPath = true;
		}
	}

	/// Null at the end.
	const char * GetToken ()
	{
		// Several separators in a row, like a comma and a space, leave several zeros, which are
		// skipped so that no token is empty.
		while ( m_iPos < m_sText.size () && !m_sText[m_iPos] )
			m_iPos++;
		if ( m_iPos == m_sText.size () )
			return nullptr;
		const char * sToken = m_sText.c_str () + m_iPos;
		m_iPos += strlen ( sToken );
		return sToken;
	}

	/// Takes "(*)" with any white space in it, if it comes next.
	bool IsSparseCount ()
	{
		// Works on a copy of the position, so a mismatch takes nothing and the next GetToken goes
		// on as if this had not been called.
		size_t iPos = m_iPos;
		for ( char cWanted : { '(', '*', ')' } )
		{
			while ( iPos < m_sText.size () && !m_sText[iPos] )
				iPos++;
			if ( iPos == m_sText.size () || m_sText[iPos++] != cWanted )
				return false;
		}
		if ( iPos == m_sText.size () || m_sText[iPos] )
			return false;
		m_iPos = iPos;
		return true;
	}

private:
	std::string m_sText;
	size_t m_iPos = 0;

	/// Letters beyond ASCII are in no name, which is up to who reads it to say.
	static bool IsTokenChar ( char c )
	{
		// The test of c comes first because strchr also finds the terminating zero, which would
		// make a zero part of a name.
		return ( c >= 'a' && c <= 'z' ) || ( c >= '0' && c <= '9' ) || ( c && strchr ( "()*.@[]_", c ) ) ||
			   uint8_t ( c ) >= 0x80;
	}
};

bool IsAnyOf ( const char * sText, std::initializer_list<const char *> dWords )
{
	return std::any_of (
		dWords.begin (), dWords.end (), [=] ( const char * sWord ) { return !strcasecmp ( sText, sWord ); } );
}

/// The column that a key names, itself or through an alias of the select list.
int FindColumn ( const CVexQuery & tQuery, const char * sName, const IVexSchema & tSchema )
{
	// A column of the schema wins over an alias of the same name.
	const int iAttr = tSchema.GetAttrIndex ( sName );
	if ( iAttr >= 0 )
		return iAttr;
	for ( const CVexQueryItem & tItem : tQuery.m_dItems )
	{
		if ( strcasecmp ( tItem.m_sAlias.scstr (), sName ) )
			continue;
		// The first item with this alias decides. If its column isn't in the schema the result is
		// -1, even if a later item has the same alias.
		if ( tItem.m_sExpr.Begins ( "@" ) )
			return tSchema.GetAttrIndex ( tItem.m_sExpr.cstr () );
		if ( tItem.m_sExpr == "count(*)" )
			return tSchema.GetAttrIndex ( "@count" );
		if ( !( tItem.m_sExpr == "groupby()" ) )
			return -1;
		// The text form of the group key is preferred where the schema has it.
		const int iText = tSchema.GetAttrIndex ( "@groupbystr" );
		return iText >= 0 ? iText : tSchema.GetAttrIndex ( "@groupby" );
	}
	return -1;
}

bool HasOrder ( EVexAttr eType, CVexString & sError )
{
	if ( vexIsMvaAttr ( eType ) || eType == VEX_ATTR_UINT32SET_PTR || eType == VEX_ATTR_INT64SET_PTR )
		return vexFail ( sError, "order by MVA is undefined" );
	if ( eType == VEX_ATTR_FACTORS || eType == VEX_ATTR_FACTORS_JSON )
		return vexFail ( sError, "order by ranking factors is undefined" );
	return true;
}

bool ParseKey ( const CVexQuery & tQuery, const char * sKey, const IVexSchema & tSchema, int iKey,
	CVexMatchComparatorState & tState, CVexString & sError )
{
	if ( IsAnyOf ( sKey, { "@relevance", "@rank", "@weight", "weight()" } ) )
	{
		tState.m_eKeypart[iKey] = VEX_KEYPART_WEIGHT;
		return true;
	}
	if ( IsAnyOf ( sKey, { "@id", "id" } ) )
	{
		tState.m_eKeypart[iKey] = VEX_KEYPART_ID;
		return true;
	}

	const int iAttr = FindColumn ( tQuery, sKey, tSchema );
	if ( iAttr >= 0 )
		return vexSetSortColumn ( tSchema, iAttr, sKey, iKey, tState, sError );

	CVexString sColumn;
	CVexString sPath;
	// Remembers that the key is a path into an existing column. If it doesn't parse, the parser's
	// own message then says more than that the attribute was not found.
	const bool bPath = vexJsonNameSplit ( sKey, &sColumn, &sPath ) && tSchema.GetAttrIndex ( sColumn.scstr () ) >= 0;
	EVexAttr eType = VEX_ATTR_NONE;
	CVexString sParseError;
	CVexRefcountedPtr<IVexExpr> pExpr (
		vexExprParse ( sKey, tSchema, &eType, nullptr, sParseError, nullptr, tQuery.m_eCollation ) );
	if ( !pExpr )
	{
		if ( bPath )
			return vexFail ( sError, "%s", sParseError.scstr () );
		// The last resort for a key that is no expression: a column that carries the key's name
		// behind this prefix.
		const int iText = tSchema.GetAttrIndex ( vexFormat ( "@int_str2ptr_%s", sKey ).cstr () );
		if ( iText < 0 )
			return vexFail ( sError, "sort-by attribute '%s' not found", sKey );
		return vexSetSortColumn ( tSchema, iText, sKey, iKey, tState, sError );
	}
	if ( !HasOrder ( eType, sError ) )
		return false;

	tState.m_tSubKeys[iKey] = JsonKey_t ( sKey, int ( strlen ( sKey ) ) );
	tState.m_tSubExpr[iKey] = pExpr;
	if ( eType == VEX_ATTR_JSON_FIELD )
	{
		// in brackets, too; the column comes first, then what the path reads besides
		vex::Vector_T<int> dColumns;
		pExpr->Command ( VEX_EXPR_GET_DEPENDENT_COLS, &dColumns );
		tState.m_eKeypart[iKey] = VEX_KEYPART_STRINGPTR;
		tState.m_tLocator[iKey] = tSchema.GetAttr ( dColumns[0] ).m_tLocator;
		tState.m_dAttrs[iKey] = dColumns[0];
		return true;
	}
	// its column comes later; whole numbers keep their sign there
	tState.m_dIsExpr[iKey] = true;
	// The value gets a type that can be stored with a match: an index string becomes a pointer,
	// and an integer becomes 64 bits wide, so that gid - 5 sorts as -2 and not as a huge number.
	// No locator is set here, which m_dIsExpr marks.
	tState.m_tSubType[iKey] = eType == VEX_ATTR_STRING	  ? VEX_ATTR_STRINGPTR
							  : eType == VEX_ATTR_INTEGER ? VEX_ATTR_BIGINT
														  : eType;
	tState.m_eKeypart[iKey] = Attr2Keypart ( tState.m_tSubType[iKey] );
	return true;
}
} // namespace

bool vexSetSortColumn ( const IVexSchema & tSchema, int iAttr, const char * sName, int iKey,
	CVexMatchComparatorState & tState, CVexString & sError )
{
	const CVexColumnInfo & tCol = tSchema.GetAttr ( iAttr );
	const EVexAttr eType = tCol.m_eAttrType;
	if ( !HasOrder ( eType, sError ) )
		return false;
	// JSON values need more than a locator to be compared, so the key and the column's expression
	// are kept beside it.
	if ( eType == VEX_ATTR_JSON || eType == VEX_ATTR_JSON_FIELD || eType == VEX_ATTR_JSON_PTR ||
		 eType == VEX_ATTR_JSON_FIELD_PTR )
	{
		tState.m_tSubKeys[iKey] = JsonKey_t ( sName, int ( strlen ( sName ) ) );
		tState.m_tSubExpr[iKey] = tCol.m_pExpr;
		// the value that a group stands for
		if ( eType == VEX_ATTR_JSON_FIELD && !tCol.m_pExpr )
			tState.m_tSubExpr[iKey] = vexCreateAttrNode ( { tCol.m_tLocator, iAttr, eType } );
	}
	tState.m_eKeypart[iKey] = Attr2Keypart ( eType );
	tState.m_tLocator[iKey] = tCol.m_tLocator;
	tState.m_dAttrs[iKey] = iAttr;
	return true;
}

EVexSortKeyPart Attr2Keypart ( EVexAttr eType )
{
	switch ( eType )
	{
	case VEX_ATTR_FLOAT: return VEX_KEYPART_FLOAT;
	case VEX_ATTR_STRING: return VEX_KEYPART_STRING;
	case VEX_ATTR_JSON:
	case VEX_ATTR_STRINGPTR:
	case VEX_ATTR_JSON_FIELD:
	case VEX_ATTR_JSON_PTR:
	case VEX_ATTR_JSON_FIELD_PTR: return VEX_KEYPART_STRINGPTR;
	// All other types are compared as integers. Lists and factors would end up here as well, but
	// HasOrder turns them away before either caller in this file asks.
	default: return VEX_KEYPART_INT;
	}
}

ESortClauseParseResult vexParseSortClause ( const CVexQuery & tQuery, const char * sClause, const IVexSchema & tSchema,
	EVexSortFunc & eFunc, CVexMatchComparatorState & tState, CVexString & sError )
{
	auto fnFail = [&] ( auto... tArgs )
	{
		(void)vexFail ( sError, tArgs... );
		return SORT_CLAUSE_ERROR;
	};

	SortClauseTokenizer_t tTokens ( sClause );
	int iKeys = 0;
	while ( const char * sToken = tTokens.GetToken () )
	{
		// Random order counts only as the first key, and returns with eFunc and the state
		// untouched.
		if ( !iKeys && !strcmp ( sToken, "@random" ) )
			return SORT_CLAUSE_RANDOM;
		// Tested before the key is parsed, as ParseKey writes to slot iKeys without a check of its
		// own.
		if ( iKeys == CVexMatchComparatorState::MAX_ATTRS )
			return fnFail ( "too many sort-by attributes; maximum count is %d", CVexMatchComparatorState::MAX_ATTRS );

		if ( IsAnyOf ( sToken, { "@group", "facet()" } ) )
			sToken = "@groupby";
		else if ( !strcmp ( sToken, "count(*)" ) || ( !strcmp ( sToken, "count" ) && tTokens.IsSparseCount () ) )
			sToken = "@count";

		// a last key without a direction must make sense, but does not count
		const char * sOrder = tTokens.GetToken ();
		CVexMatchComparatorState tIgnored;
		if ( !ParseKey ( tQuery, sToken, tSchema, iKeys, sOrder ? tState : tIgnored, sError ) )
			return SORT_CLAUSE_ERROR;
		if ( !sOrder )
			break;
		// Each key has its bit: "a desc, b asc, c desc" sets bits 0 and 2, which is 5. An
		// ascending key leaves its bit clear.
		if ( !strcmp ( sOrder, "desc" ) )
			tState.m_uAttrDesc |= 1u << iKeys;
		else if ( strcmp ( sOrder, "asc" ) )
			return fnFail ( "invalid sorting order '%s'", sOrder );
		iKeys++;
	}

	if ( !iKeys )
		return fnFail ( "no sort order defined" );
	// The smallest generic comparator takes two keys, so a single one is followed by the id. Its
	// bit isn't set, so ties go by ascending id.
	if ( iKeys == 1 )
		tState.m_eKeypart[iKeys++] = VEX_KEYPART_ID;
	// Relies on the generic functions being numbered in a row: "gid desc" has two keys by now and
	// gives FUNC_GENERIC2, while five give FUNC_GENERIC5.
	eFunc = EVexSortFunc ( FUNC_GENERIC2 + iKeys - 2 );
	return SORT_CLAUSE_OK;
}
