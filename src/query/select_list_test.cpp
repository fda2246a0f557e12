/*
 * Checks how select lists are cut into items, with what errors they fail and which options they
 * set. Parse runs ParseSelectList on a query and flattens the outcome to one string, so that items
 * and error messages are compared in the same way. The aggregate shows up as the number of its
 * enum value, 0 for none.
 */
#include "query/select_list.h"

#include "index/query.h"

#include <gtest/gtest.h>

namespace
{
/// "expression:alias:aggregate" of each item, or the error.
std::string Parse ( const char * sSelect, CVexQuery & tQuery )
{
	tQuery.m_sSelect = sSelect;
	CVexString sError;
	if ( !ParseSelectList ( sError, tQuery ) )
		return sError.cstr ();
	std::string sItems;
	for ( const CVexQueryItem & tItem : tQuery.m_dItems )
		sItems += ( sItems.empty () ? "" : "; " ) + std::string ( tItem.m_sExpr.scstr () ) + ":" +
				  tItem.m_sAlias.scstr () + ":" + std::to_string ( tItem.m_eAggrFunc );
	return sItems;
}
} // namespace

TEST ( SelectList, CutsItems )
{
	// min with two arguments remains a function with aggregate 0, while MIN(a) is cut down to its
	// argument with aggregate 2. Errors quote the list from the last token read to its end.
	const struct
	{
		const char * sSelect;
		const char * sItems;
	} dCases[] = {
		{ "", "" },
		{ "*", "*:*:0" },
		{ "*, id", "*:*:0; id:id:0" },
		{ "Price AS P, AVG(Price), J.Key", "price:p:0; price:avg(price):1; j.Key:j.Key:0" },
		{ "COUNT(DISTINCT x), count(*) c, groupby()",
			"@distinct:count(distinct x):0; count(*):c:0; groupby():groupby():0" },
		{ "a = 'x' AS f", "a = 'x':f:0" },
		{ "`gid` g, min(a, b), MIN(a), max ( a ) m", "gid:g:0; min(a, b):min(a, b):0; a:min(a):2; a:m:3" },
		{ "`gid` + 1, 2*`gid` g, sum(`gid`)", "`gid` + 1:`gid` + 1:0; 2*`gid`:g:0; gid:sum(`gid`):4" },
		{ "j.count, j.option, j['a b'][0] > 1 x", "j.count:j.count:0; j.option:j.option:0; j['a b'][0] > 1:x:0" },
		{ "any(x > 2 for x in j.arr) f, in(gid, 1, 2) i, bm25f(1.2, 0.8, {title=3}) b",
			"any(x > 2 for x in j.arr):f:0; in(gid, 1, 2):i:0; bm25f(1.2, 0.8, {title=3}):b:0" },
		{ "geodist(a, b, 0, 1, {in=deg, out=in}) d", "geodist(a, b, 0, 1, {in=deg, out=in}):d:0" },
		{ "a*2+weight() w, j.a is not null n, -a m", "a*2+weight():w:0; j.a is not null:n:0; -a:m:0" },
		{ "a 'xyz", "a:a:0" },
		{ "'c:\\\\' = a", "syntax error, unexpected TOK_CONST_STRING near ''c:\\\\' = a'" },
		{ "CRC32('It\\'s RED') x", "crc32('It\\'s RED'):x:0" },
		{ "crc32('c:\\\\') x, b", "crc32('c:\\\\'):x:0; b:b:0" },
		{ "a, 'xyz", "syntax error, unexpected $end near ''xyz'" },
		{ "AVG(price) + 1", "syntax error, unexpected '+', expecting $end near '+ 1'" },
		{ "x AS AS", "syntax error, unexpected SEL_AS, expecting SEL_TOKEN near 'AS'" },
		{ "\"a\"", "syntax error, unexpected $undefined near '\"a\"'" },
	};
	for ( const auto & tCase : dCases )
	{
		// A fresh query for each case keeps the outcome of one list from the next.
		CVexQuery tQuery;
		EXPECT_EQ ( tCase.sItems, Parse ( tCase.sSelect, tQuery ) ) << tCase.sSelect;
	}
	CVexQuery tQuery;
	// Brackets nested this deep exhaust the parser's stack, which has to end in an error message.
	// Only its beginning is compared, since the text of the list follows.
	std::string sDeep ( 300, '(' );
	sDeep.append ( "a" ).append ( 300, ')' );
	EXPECT_EQ ( 0u, Parse ( sDeep.c_str (), tQuery ).find ( "memory exhausted near '" ) );
}

TEST ( SelectList, FollowsItsOption )
{
	// One query serves all three lists: each parse replaces the items, while options set before
	// remain.
	CVexQuery tQuery;
	EXPECT_EQ ( "*:*:0", Parse ( "* /*option reverse_scan=1*/", tQuery ) );
	EXPECT_TRUE ( tQuery.m_bReverseScan );
	EXPECT_EQ ( "", Parse ( "/*OPTION sort_method=KBUFFER*/", tQuery ) );
	EXPECT_TRUE ( tQuery.m_bSortKbuffer );
	EXPECT_EQ ( "a:a:0", Parse ( "a /*option max_predicted_time=3000000000*/", tQuery ) );
	EXPECT_EQ ( INT32_MAX, tQuery.m_iMaxPredictedMsec );
}
