/*
 * Turns filter conditions into query text, appended to the caller's StringBuilder_c.
 * FormatFiltersQL() joins a flat list with AND or, given a tree, checks it and lets
 * FormatFilterTreeQL() descend from the last node. Both reach FormatFilterQL() for a single
 * condition, which picks a printer by type. Integer and float ranges turn their bounds into text
 * first and then share FormatRange(), which chooses the notation.
 */
#include "query/filter_text.h"

#include "base/format.h"

#include <algorithm>
#include <cfloat>
#include <cstring>

static void FormatValues ( const CVexFilterSettings & tFilter, StringBuilder_c & tBuf, int iCompactLimit )
{
	// the last values too say what a long list is about
	static constexpr int64_t LAST = 3;
	const vex::Vector_T<int64_t> & dValues = tFilter.m_dValues;
	const int64_t iCount = dValues.GetLength ();
	tBuf << tFilter.m_sAttrName;
	if ( iCount == 1 )
	{
		tBuf.Sprintf ( tFilter.m_bExclude ? "!=%l" : "=%l", dValues[0] );
		return;
	}
	ScopedComma_c tList ( tBuf, ",", tFilter.m_bExclude ? " NOT IN (" : " IN (", ")" );
	// With a limit of 5, six values are printed in full. Seven come out as the first max(5 - 3, 3)
	// = 3, dots and the last 3: 1,2,3,...5,6,7.
	const bool bCompact = iCompactLimit > 0 && iCount > iCompactLimit + 1;
	const int64_t iFirst = bCompact ? std::max<int64_t> ( iCompactLimit - LAST, LAST ) : iCount;
	for ( int64_t i = 0; i < iFirst; i++ )
		tBuf.Sprintf ( "%l", dValues[i] );
	if ( !bCompact )
		return;
	// The dots open the inner list, so they follow the outer comma and the next value stands right
	// behind them.
	ScopedComma_c tEnd ( tBuf, ",", "..." );
	for ( int64_t i = iCount - LAST; i < iCount; i++ )
		tBuf.Sprintf ( "%l", dValues[i] );
}

/// Numbers come as texts, since floats and integers are printed apart.
static void FormatRange ( const CVexFilterSettings & tFilter, StringBuilder_c & tBuf, bool bNoMin, bool bNoMax,
	const CVexString & sMin, const CVexString & sMax, const CVexString & sMinBetween, const CVexString & sMaxBetween )
{
	const char * sName = tFilter.m_sAttrName.scstr ();
	const bool bExclude = tFilter.m_bExclude;
	const bool bMin = tFilter.m_bHasEqualMin;
	const bool bMax = tFilter.m_bHasEqualMax;
	// The lower end is looked at first, so a range without either bound prints as an upper bound.
	// Exclusion reverses the comparison: not a<=9 becomes a>9.
	if ( bNoMin )
		tBuf.Appendf ( "%s%s%s", sName, bExclude ? ( bMax ? ">" : ">=" ) : ( bMax ? "<=" : "<" ), sMax.cstr () );
	else if ( bNoMax )
		tBuf.Appendf ( "%s%s%s", sName, bExclude ? ( bMin ? "<" : "<=" ) : ( bMin ? ">=" : ">" ), sMin.cstr () );
	else if ( bMin == bMax )
		tBuf.Appendf (
			"%s%s BETWEEN %s AND %s", sName, bExclude ? " NOT" : "", sMinBetween.cstr (), sMaxBetween.cstr () );
	else
		tBuf.Appendf ( "%s%s%s%s%s%s", bExclude ? "NOT " : "", sMin.cstr (), bMin ? "<=" : "<", sName,
			bMax ? "<=" : "<", sMax.cstr () );
}

static void FormatIntRange ( const CVexFilterSettings & tFilter, StringBuilder_c & tBuf )
{
	const int64_t iMin = tFilter.m_iMinValue;
	const int64_t iMax = tFilter.m_iMaxValue;
	const bool bID = tFilter.m_sAttrName == "@id";
	// One when both ends are open, else zero: 3 to 9 without its ends prints as BETWEEN 4 AND 8.
	const int iInside = !tFilter.m_bHasEqualMin && !tFilter.m_bHasEqualMax;
	const auto fnText = [] ( int64_t iValue ) { return vexFormat ( "%li", iValue ); };
	// Ids are unsigned, so 0 and -1, the greatest id, mean no bound for @id. The narrowed bounds
	// are computed even if FormatRange() does not use them; unsigned arithmetic lets them wrap at
	// the ends of int64_t, where signed overflow would be undefined.
	FormatRange ( tFilter, tBuf, iMin == INT64_MIN || ( bID && !iMin ), iMax == INT64_MAX || ( bID && iMax == -1 ),
		fnText ( iMin ), fnText ( iMax ), fnText ( int64_t ( uint64_t ( iMin ) + uint64_t ( iInside ) ) ),
		fnText ( int64_t ( uint64_t ( iMax ) - uint64_t ( iInside ) ) ) );
}

static void FormatFloatRange ( const CVexFilterSettings & tFilter, StringBuilder_c & tBuf )
{
	const auto fnText = [] ( float fValue )
	{
		StringBuilder_c tValue;
		tValue.Sprintf ( "%f", double ( fValue ) );
		return CVexString ( tValue.cstr () );
	};
	const CVexString sMin = fnText ( tFilter.m_fMinValue );
	const CVexString sMax = fnText ( tFilter.m_fMaxValue );
	// Bounds at or beyond the largest finite float count as missing, infinities included.
	FormatRange (
		tFilter, tBuf, tFilter.m_fMinValue <= -FLT_MAX, tFilter.m_fMaxValue >= FLT_MAX, sMin, sMax, sMin, sMax );
}

/// In quotes, as the query language reads it back.
static CVexString Quote ( const CVexString & sText )
{
	StringBuilder_c tQuoted;
	tQuoted.AppendRawChars ( "'" );
	for ( const char * p = sText.scstr (); *p; p++ )
	{
		const char dEscaped[] = { '\\', *p, '\0' };
		// Skips the backslash by starting one character later unless the character needs it: it's
		// becomes 'it\'s'. Going byte by byte keeps UTF-8 intact, as the bytes of longer
		// characters equal neither a quote nor a backslash.
		tQuoted.AppendRawChars ( dEscaped + ( *p != '\'' && *p != '\\' ) );
	}
	tQuoted.AppendRawChars ( "'" );
	return tQuoted.cstr ();
}

static void FormatStrings ( const CVexFilterSettings & tFilter, StringBuilder_c & tBuf )
{
	const char * sPrefix = tFilter.m_eMvaFunc == MVA_FUNC_ANY	? " ANY ("
						   : tFilter.m_eMvaFunc == MVA_FUNC_ALL ? " ALL ("
																: " IN (";
	tBuf << tFilter.m_sAttrName;
	// Goes out before the list is opened, since the prefix with the bracket has to follow it: tags
	// NOT IN (...).
	if ( tFilter.m_bExclude )
		tBuf += " NOT";
	ScopedComma_c tList ( tBuf, ", ", sPrefix, ")" );
	for ( const CVexString & sString : tFilter.m_dStrings )
		tBuf << Quote ( sString );
}

void FormatFilterQL ( const CVexFilterSettings & tFilter, StringBuilder_c & tBuf, int iCompactLimit )
{
	// Without a separator of its own, this scope makes the pieces one item of the caller's list,
	// so AND falls between conditions and not between a name and its value.
	ScopedComma_c tItem ( tBuf, nullptr );
	const char * sName = tFilter.m_sAttrName.scstr ();
	switch ( tFilter.m_eType )
	{
	case FILTER_INTVALUES: FormatValues ( tFilter, tBuf, iCompactLimit ); break;
	case FILTER_INTRANGE: FormatIntRange ( tFilter, tBuf ); break;
	case FILTER_FLOATRANGE: FormatFloatRange ( tFilter, tBuf ); break;
	case FILTER_STRING:
	case FILTER_USERVAR:
		// Any number of strings other than one prints as '', which also avoids reading the first
		// element of an empty list.
		tBuf.Appendf ( "%s%s%s", sName, tFilter.m_bExclude ? "!=" : "=",
			Quote ( tFilter.m_dStrings.GetLength () == 1 ? tFilter.m_dStrings[0] : CVexString () ).cstr () );
		break;
	case FILTER_NULL: tBuf.Appendf ( "%s%s", sName, tFilter.m_bIsNull ? " IS NULL" : " IS NOT NULL" ); break;
	case FILTER_STRINGLIST: FormatStrings ( tFilter, tBuf ); break;
	// Here the attribute name is itself the text of the expression.
	case FILTER_EXPRESSION: tBuf += sName; break;
	default: tBuf += "1 /* oops, unknown filter type */";
	}
}

CVexString FormatFilterTreeQL ( int iNode, const vex::Vector_T<FilterTreeItem_t> & dTree,
	const vex::Vector_T<CVexFilterSettings> & dFilters, int iCompactLimit )
{
	// Indexes are used unchecked and the recursion is as deep as the tree, so a caller must have
	// the tree checked first, as FormatFiltersQL() does.
	const FilterTreeItem_t & tNode = dTree[iNode];
	if ( tNode.m_iFilterItem >= 0 )
	{
		StringBuilder_c tBuf;
		FormatFilterQL ( dFilters[tNode.m_iFilterItem], tBuf, iCompactLimit );
		return tBuf.cstr ();
	}
	const auto fnChild = [&] ( int iChild )
	{
		const FilterTreeItem_t & tChild = dTree[iChild];
		CVexString sText = FormatFilterTreeQL ( iChild, dTree, dFilters, iCompactLimit );
		// Brackets are needed just where AND and OR meet, as in (a=1 OR b=2) AND c=3. A leaf or a
		// child with the same operator reads the same without them.
		const bool bMixed = tChild.m_iFilterItem < 0 && tChild.m_bOr != tNode.m_bOr;
		return bMixed ? vexFormat ( "(%s)", sText.cstr () ) : sText;
	};
	// The texts of both children are temporaries that live until vexFormat() has returned, so
	// their pointers hold.
	return vexFormat (
		tNode.m_bOr ? "%s OR %s" : "%s AND %s", fnChild ( tNode.m_iLeft ).cstr (), fnChild ( tNode.m_iRight ).cstr () );
}

void FormatFiltersQL ( const vex::Vector_T<CVexFilterSettings> & dFilters,
	const vex::Vector_T<FilterTreeItem_t> * pTree, StringBuilder_c & tBuf, int iCompactLimit )
{
	if ( pTree && !pTree->IsEmpty () )
	{
		CVexString sError;
		// Children stand before their parents, so the root is the last node. An unsound tree is
		// not walked; its error goes into the text as a comment behind a constant.
		if ( vexIsFilterTreeSound ( *pTree, dFilters.GetLength (), sError ) )
			tBuf << FormatFilterTreeQL ( int ( pTree->GetLength () ) - 1, *pTree, dFilters, iCompactLimit );
		else
			tBuf << vexFormat ( "1 /* oops, %s */", sError.cstr () );
		return;
	}
	ScopedComma_c tAnd ( tBuf, " AND " );
	for ( const CVexFilterSettings & tFilter : dFilters )
		FormatFilterQL ( tFilter, tBuf, iCompactLimit );
}
