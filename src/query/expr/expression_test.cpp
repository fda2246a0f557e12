/*
 * Checks expression texts from parsing to value on four documents supplied by ExprDocuments_c.
 * Usually a test hands a text to Compute, which returns the values joined by blanks, or the
 * parser's message if the text is refused, and the answer is compared as a string. Tests that look
 * at the type, stage, hash or columns of a parsed tree call vexExprParse themselves. Distance and
 * polygon helpers are called directly. The time zone and g_pUservarsHook belong to the whole
 * process, so what one test leaves there is seen by those that run after it.
 */
#include "query/expr/build_expr.h"

#include "base/threads.h"
#include "query/expr/expr_fixture.h"
#include "query/expr/function_table.h"
#include "query/expr/geo_distance.h"
#include "query/expr/polygon_nodes.h"
#include "query/user_variables.h"

#include <cmath>
#include <ctime>
#include <gtest/gtest.h>

TEST ( Expression, ComputesValuesOfDocuments )
{
	// The rows with yearmonthday() and hour() are written for UTC. tzset() makes the C library
	// take up the changed variable before anything is computed.
	setenv ( "TZ", "UTC", 1 );
	tzset ();
	ExprDocuments_c tDocs;
	// The fourth gid is 4294967295, which 32-bit arithmetic takes as -1: gid*2 gives -2 and gid>15
	// fails there, while bigint(gid)*2 widens first and gives 8589934590. Likewise
	// 60*60*24*365*100 is 3153600000 and prints as -1141367296 in 32 bits, yet the row that
	// compares big and price with it expects the number before wrapping; against the wrapped one,
	// no document would pass.
	const struct
	{
		// DIV cuts towards zero and % takes the sign of the dividend: for big = -5, DIV 2 gives -2
		// and % 4 gives -1. Dividing by zero gives 0, with DIV as with /. The constant 16777217 is
		// 2^24+1, which a float can't hold: the row expects (7+1+1)*0.5 = 4.5, but rounded to
		// 16777216 it would come to (6+0+1)*0.5 = 3.5.
		const char * sExpr;
		// One value per document, in the order of the ids, with texts in quotes. The third
		// document has j.ms = 1700000000123, whose low 32 bits read as -807049093. Its row expects
		// 10; a comparison that cut j.ms to 32 bits would find it equal to that number and spoil
		// the result.
		const char * sValues;
	} dCases[] = {
		{ "id", "1 2 3 4" },
		{ "gid*2", "20 40 60 -2" },
		{ "bigint(gid)*2", "20 40 60 8589934590" },
		{ "sint(gid)", "10 20 30 -1" },
		{ "big*1.5", "-7.5 10.5 -10.5 0" },
		{ "floor(big)", "-5 7 -7 0" },
		{ "floor(-price)", "-2 -3 -10 -9" },
		{ "big DIV 2", "-2 3 -3 0" },
		{ "big % 4", "-1 3 -3 0" },
		{ "big DIV (gid-10)", "0 0 0 0" },
		// whole numbers stay whole beside fractions, and keep their 64 bits until uint() cuts them
		{ "(16777217 % 10 + (16777217 & 1) + (id+50000000000) DIV 50000000000)*0.5", "4.5 4.5 4.5 4.5" },
		{ "uint((id+1709210096999) DIV 1000)", "1709210097 1709210097 1709210097 1709210097" },
		{ "timediff((id+1709210096999) DIV 1000, 1709210096)", "'00:00:01' '00:00:01' '00:00:01' '00:00:01'" },
		{ "price/0", "0 0 0 0" },
		{ "price*2+1", "4 6 20 19" },
		{ "2*price*big", "-15 35 -133 0" },
		{ "if(gid>15,1,2)", "2 1 1 2" },
		{ "gid=10 OR gid=20 AND price>5", "1 0 0 0" },
		{ "NOT (gid=10)", "0 1 1 1" },
		{ "min(price,2)", "1.5 2 2 2" },
		{ "max(big,1)", "1 7 1 1" },
		{ "abs(big)", "5 7 7 0" },
		{ "interval(gid,15,25)", "0 1 2 0" },
		{ "interval(price,2,9)", "0 1 2 2" },
		{ "interval(gid,gid-1,gid+1)", "1 1 1 1" },
		{ "bitdot(gid,10,20,30,40)", "60 30 90 100" },
		{ "remap(gid,0,(10,20,10),(5,6,7))", "5 6 0 0" },
		{ "remap(gid,0.5,(10,20),(5.5,6.0))", "5.5 6 0.5 0.5" },
		{ "in(gid,30,10)", "1 0 1 0" },
		{ "price IN (1.5,9)", "1 0 0 1" },
		{ "cats IN (10,3)", "1 0 0 1" },
		{ "length(cats)", "2 0 1 2" },
		{ "greatest(cats)", "5 0 9 10" },
		{ "least(cats)", "3 0 9 1" },
		{ "to_string(cats)", "'3,5' '' '9' '1,10'" },
		{ "length(wide)", "2 0 1 2" },
		{ "greatest(wide)", "4294967301 0 4294967305 4294967306" },
		{ "least(wide)", "4294967299 0 4294967305 4294967297" },
		{ "in(wide,3,4294967306)", "0 0 0 1" },
		{ "to_string(wide)", "'4294967299,4294967301' '' '4294967305' '4294967297,4294967306'" },
		{ "to_string(gid)", "'10' '20' '30' '4294967295'" },
		{ "to_string(price)", "'1.500000' '2.500000' '9.500000' '9.000000'" },
		{ "to_string(j.a)", "'[1,5,3]' '[]' '' ''" },
		{ "length(to_string(cats))", "3 0 1 4" },
		{ "crc32(tag)", "-790611606 0 -1234020499 1991812459" },
		{ "regex(tag,'^A')", "1 0 1 0" },
		{ "length(substring_index(tag,'.',-2))", "5 0 3 4" },
		{ "length(substring_index(tag,'.',1))", "5 0 1 4" },
		{ "integer(substring_index(tag,' ',1))", "0 0 0 7" },
		{ "double(substring_index('-2.5 9000000000 x',' ',1))", "-2.5 -2.5 -2.5 -2.5" },
		{ "bigint(substring_index('-2.5 9000000000 x',' ',2))", "-2 -2 -2 -2" },
		{ "j.p*1.0", "12 20.9 0 0" },
		{ "double(j.p)*2", "24 41.8 0 0" },
		{ "1 + -j.p", "-11 -19 1 1" },
		{ "j[1]+0", "0 0 0 2" },
		{ "j['a'][1]+0", "5 0 0 0" },
		{ "j.a[j.a[0]]+0", "5 0 0 0" },
		{ "j.a[gid*0.15]+0", "5 0 0 0" },
		{ "(j.ms > 5)*10 + (j.ms = -807049093)", "0 0 10 0" },
		{ "(j.ms = j.next) + (j.ms <> j.next)*10 + (j.ms < j.next)*100 + (j.ms >= j.next)*1000", "1001 1001 110 1001" },
		{ "j.a[j.a[j.a[j.a[j.a[j.a[0]=1]=5]=1]=5]=1]+0", "5 0 0 0" },
		{ "j.ms DIV 1000", "0 0 1700000000 0" },
		{ "j.ms % 1000", "0 0 123 0" },
		{ "min(j.ms,100)*10 + interval(j.ms,1,1000)", "0 0 1002 0" },
		{ "j.p + 1 - j['a'][1]", "8 21 1 1" },
		{ "in(j.s,'red')", "0 0 0 0" },
		{ "in(j.s,'Red')", "1 0 0 0" },
		{ "in(j.a,4294967301,3)", "1 0 0 0" },
		{ "in(j.p,20.9)", "0 1 0 0" },
		{ "in(j.p,30.5,20.9,12.1,11.9999995,-7)", "1 1 0 0" },
		{ "j.p IS NULL", "0 0 1 1" },
		{ "j.q IS NOT NULL", "0 0 1 0" },
		{ "price IS NULL", "0 0 0 0" },
		{ "length(j.a)", "3 0 0 0" },
		{ "greatest(j.a)", "'5' '0.000000' '' ''" },
		{ "indexof(x>2 FOR x IN j.a)", "1 -1 -1 -1" },
		{ "any(X=5 FOR x IN j.a)", "1 0 0 0" },
		{ "all(x>0 FOR x IN j.a)", "1 0 0 0" },
		{ "yearmonthday(ts)", "20240229 19700101 19700101 19700101" },
		{ "hour(ts)*10000+minute(ts)*100+second(ts)", "123456 0 0 0" },
		{ "timediff(0, 90061)", "'-25:01:01' '-25:01:01' '-25:01:01' '-25:01:01'" },
		{ "timediff(id/2,price*2)", "'-00:00:03' '-00:00:04' '-00:00:18' '-00:00:16'" },
		{ "contains(poly2d(0,0,4,0,0,4),price,price)", "1 0 0 0" },
		{ "contains(poly2d(0,0,price*4,0,0,9),price,price)", "1 1 0 0" },
		{ "contains(poly2d('0 0 4 0 0 4'),price,price)", "1 0 0 0" },
		{ "contains(poly2d(tag),price,price)", "0 0 0 0" },
		{ "contains(geopoly2d('0 0 4 0 0 4'),price,price)", "1 0 0 0" },
		{ "contains(geopoly2d(0,0,4,0,0,4),price,price)", "1 0 0 0" },
		{ "integer(gid/4)", "2 5 7 1073741824" },
		{ "integer(j.p)*1.5", "18 30 0 0" },
		{ "(j.p > 20) + (j.p >= 12)*10 + (j.p = 20)*100 + (bigint(j.p) = 20)*1000", "10 1011 0 0" },
		{ "integer(gid*1.5)", "15 30 45 6442450944" },
		{ "floor((bigint(gid)+31)/41)", "1 1 1 104755296" },
		{ "exist('price',0)", "1 2 9 9" },
		{ "exist(' Price ',0.0)", "1.5 2.5 9.5 9" },
		{ "exist('nosuch',5)", "5 5 5 5" },
		{ "fibonacci(47)", "-1323752223 -1323752223 -1323752223 -1323752223" },
		{ "fibonacci(2000000000)", "-1741843003 -1741843003 -1741843003 -1741843003" },
		{ "rand(gid/4)=rand(integer(gid/4))", "1 1 1 1" },
		{ "rand(5)", "0.258577 0.586016 0.542022 0.459106" },
		{ "floor((id+52)*100/(id+99))", "53 53 53 54" },
		{ "floor(53/(100/(id+99)))", "53 53 54 54" },
		{ "7/2", "3.5 3.5 3.5 3.5" },
		{ "7 DIV 2", "3 3 3 3" },
		{ "60*60*24*365*100", "-1141367296 -1141367296 -1141367296 -1141367296" },
		{ "(big < 60*60*24*365*100) + (price < 60*60*24*365*100)", "2 2 2 2" },
		{ "2147483648", "2147483648 2147483648 2147483648 2147483648" },
		{ "ceil(2.1)+ln(0)+.5", "3.5 3.5 3.5 3.5" },
		{ "min_top_weight()", "-2147483647 -2147483647 -2147483647 -2147483647" },
		{ "zonespanlist()", "'' '' '' ''" },
	};
	// Two rows traced: interval() counts the bounds reached, a bound itself included, so price 9
	// with bounds 2 and 9 gives 2. bitdot() adds the argument at the place of each set bit: gid 10
	// has bits 1 and 3 set, hence 20+40 = 60. The text is added to the message because all rows
	// share this one check.
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sValues, tDocs.Compute ( tCase.sExpr ) ) << tCase.sExpr;
}

TEST ( Expression, TellsTheTime )
{
	ExprDocuments_c tDocs;
	// Formats the present second in local time or UTC, as fnBreak decides, with the quotes that
	// Compute puts around texts already in the format.
	const auto fnNow = [] ( const char * sFormat, tm * ( *fnBreak ) (const time_t *))
	{
		const time_t iNow = time ( nullptr );
		char sText[32];
		strftime ( sText, sizeof ( sText ), sFormat, fnBreak ( &iNow ) );
		return std::string ( sText );
	};
	const struct
	{
		const char * sExpr;
		const char * sFormat;
		tm * ( *fnBreak ) ( const time_t * );
	} dCases[] = { { "to_string(now())", "'%s'", localtime }, { "curtime()", "'%H:%M:%S'", localtime },
		{ "utc_time()", "'%H:%M:%S'", gmtime }, { "utc_timestamp()", "'%Y-%m-%d %H:%M:%S'", gmtime } };
	// Five hours west of UTC, so that a function that mixes up local time and UTC shows the wrong
	// hour. In the UTC zone used elsewhere both would agree.
	setenv ( "TZ", "XYZ5", 1 );
	tzset ();
	for ( const auto & tCase : dCases )
	{
		std::string sBefore, sValues;
		// The clock is read before and after computing. Equal readings mean that the expression
		// ran within that same second; otherwise the round is repeated.
		do // until the second does not change meanwhile
		{
			sBefore = fnNow ( tCase.sFormat, tCase.fnBreak );
			sValues = tDocs.Compute ( tCase.sExpr );
		} while ( sBefore != fnNow ( tCase.sFormat, tCase.fnBreak ) );
		// Compute returns values for four documents, but only the first is compared, by cutting
		// the answer to the length of the expected text.
		EXPECT_EQ ( sBefore, sValues.substr ( 0, sBefore.size () ) ) << tCase.sExpr;
	}
	// The zone outlasts the test, so it goes back to UTC for whatever runs next.
	setenv ( "TZ", "UTC", 1 );
	tzset ();
}

namespace
{
/// Knows "answer" and "twice ( x )".
class TwoNames_c final : public IVexExprHook
{
public:
	// Trace of the walk over the parsed tree: "<" and the id on entering a node, the id and ">" on
	// leaving it.
	std::string m_sEntered;

	// The ids given out here, 1 for the name and 2 for the function, come back in CreateNode,
	// CheckEnter and CheckExit. -1 means unknown and leaves the parser to refuse the word.
	int IsKnownIdent ( const char * sIdent ) override { return strcmp ( sIdent, "answer" ) ? -1 : 1; }
	int IsKnownFunc ( const char * sFunc ) override { return strcmp ( sFunc, "twice" ) ? -1 : 2; }
	// Serves both the name and the function. Id 1 gets a node without an argument, which Eval
	// takes as the sign to return 42. Both kinds ask for the presort stage, if the caller wants to
	// know the stage at all.
	IVexExpr * CreateNode ( int iId, IVexExpr * pLeft, EVexEvalStage * pEvalStage, CVexString & ) override
	{
		if ( pEvalStage )
			*pEvalStage = VEX_EVAL_PRESORT;
		return new Node_c ( iId == 1 ? nullptr : pLeft );
	}
	EVexAttr GetIdentType ( int ) override { return VEX_ATTR_INTEGER; }
	// The result has the type of the single argument. A constant argument is refused too, which
	// lets the test see that a message set here reaches the caller of the parser.
	EVexAttr GetReturnType ( int, const vex::Vector_T<EVexAttr> & dArgs, bool bAllConst, CVexString & sError ) override
	{
		if ( dArgs.GetLength () == 1 && !bAllConst )
			return dArgs[0];
		sError = "twice() needs one thing that varies";
		return VEX_ATTR_NONE;
	}
	void CheckEnter ( int iId ) override { m_sEntered += "<" + std::to_string ( iId ); }
	void CheckExit ( int iId ) override { m_sEntered += std::to_string ( iId ) + ">"; }

private:
	class Node_c final : public Expr_Unary_c
	{
	public:
		explicit Node_c ( IVexExpr * pArg ) : Expr_Unary_c ( "Node_c", ExprPtr_t::Share ( pArg ) ) {}
		float Eval ( const CVexMatch & tMatch ) const override
		{
			if ( !m_pFirst )
				return 42;
			// The argument may come wrapped in an argument list, even when there is just one, so
			// it is unwrapped before it is evaluated.
			return 2 * ( m_pFirst->IsArglist () ? m_pFirst->GetArg ( 0 ) : m_pFirst.Ptr () )->Eval ( tMatch );
		}
	};
};
} // namespace

TEST ( Expression, LetsItsCallerAddNames )
{
	ExprDocuments_c tDocs;
	TwoNames_c tNames;
	CVexString sError;
	EVexAttr eType = VEX_ATTR_NONE;
	// Starts at a stage other than the one the hook asks for, so that finding VEX_EVAL_PRESORT
	// later proves it was written.
	EVexEvalStage eStage = VEX_EVAL_FINAL;
	// Type, error and stage are shared by the calls, so they have to be checked before the next
	// text is parsed.
	const auto fnParse = [&] ( const char * sExpr )
	{
		return ExprPtr_t ( vexExprParse ( sExpr, tDocs.m_tSchema, &eType, nullptr, sError, nullptr,
			VEX_COLLATION_LIBC_CI, &tNames, nullptr, nullptr, &eStage ) );
	};
	const ExprPtr_t pExpr = fnParse ( "twice(price+answer)+1" );
	ASSERT_TRUE ( pExpr ) << sError.scstr ();
	// For the first document price is 1.5: 2*(1.5+42)+1 = 88.
	EXPECT_EQ ( "88", ExprDocuments_c::Print ( *pExpr, eType, tDocs.m_dMatches[0] ) );
	EXPECT_EQ ( VEX_EVAL_PRESORT, eStage );
	// The name is entered and left inside the function. The plus signs and the price column leave
	// no trace, as they don't belong to the hook.
	EXPECT_EQ ( "<2<11>2>", tNames.m_sEntered );
	EXPECT_FALSE ( fnParse ( "twice(5)" ) );
	EXPECT_STREQ ( "twice() needs one thing that varies", sError.cstr () );
	EXPECT_FALSE ( fnParse ( "thrice(price)" ) );
}

TEST ( Expression, ComparesTextsByTheCollation )
{
	ExprDocuments_c tDocs;
	const struct
	{
		const char * sExpr;
		const char * sValues;
	} dCases[] = {
		{ "tag='ALPHA'", "1 0 0 0" },
		{ "in(tag,'7 UP','x','Alpha')", "1 0 0 1" },
		{ "j.s='red'", "1 0 0 0" },
		{ "j.s=j.s", "1 1 1 1" },
		{ "j.s<>j.s", "0 0 0 0" },
		{ "to_string(gid)=j.s", "0 0 0 0" },
	};
	// Equality on a JSON text follows the collation, unlike in(): j.s='red' holds for the first
	// document here, while in(j.s,'red') gives 0 and only in(j.s,'Red') gives 1.
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sValues, tDocs.Compute ( tCase.sExpr ) ) << tCase.sExpr;
	// The same comparison with bytes taken as they are: the case differs, so the row that gave 1
	// above gives 0.
	EXPECT_EQ ( "0 0 0 0", tDocs.Compute ( "tag='ALPHA'", VEX_COLLATION_BINARY ) );
}

TEST ( Expression, KeepsOptionsApartFromColumnsAndFunctions )
{
	ExprDocuments_c tDocs;
	// Taken before the columns are added, to serve as the yardstick. One degree along the equator
	// is about 111.3 km.
	const std::string sKilometres = tDocs.Compute ( "geodist(0,0,0,1,{in=deg,out=km})" );
	const std::string sInches = tDocs.Compute ( "geodist(0,0,0,1,{in=deg,out=inch})" );
	EXPECT_EQ ( "111.3", sKilometres.substr ( 0, 5 ) );
	// Now the option words are names of columns as well. Inside the braces they must still be read
	// as options, whatever their case.
	for ( const char * sName : { "out", "deg", "km" } )
		tDocs.m_tSchema.AddAttr ( { sName, VEX_ATTR_FLOAT }, true );
	EXPECT_EQ ( sKilometres, tDocs.Compute ( "geodist(0,0,0,1,{in=deg,out=km})" ) );
	EXPECT_EQ ( sKilometres, tDocs.Compute ( "GEODIST(0,0,0,1,{IN=deg, OUT=km})" ) );
	// Here "in" is both an option and a unit, besides being the IN operator; it has to mean the
	// same as "inch".
	EXPECT_EQ ( sInches, tDocs.Compute ( "geodist(0,0,0,1,{in=deg,out=in})" ) );
}

TEST ( Expression, RefusesWhatMakesNoSense )
{
	ExprDocuments_c tDocs;
	const struct
	{
		const char * sExpr;
		const char * sError;
	} dCases[] = {
		{ "price 5", "Vexlor expr: syntax error, unexpected TOK_CONST_INT, expecting $end near '5'" },
		{ "price != 5", "unknown operator '!' near '!= 5'" },
		{ "count", "Vexlor expr: syntax error, unexpected TOK_COUNT near 'count'" },
		{ "tag = 5", "equal operation applied to part string operands" },
		{ "'abc", "unterminated string constant near ''abc'" },
		{ "@geodist", "geoanchor is not set, @geodist expression unavailable" },
		{ "gid + 1 #", "unknown operator '#' near '#'" },
		{ "nosuch + 1", "unknown column: nosuch" },
		{ "any(y>1 FOR x IN j.a)", "unknown column: y" },
		{ "any(x>1 FOR x IN gid)", "any() needs an array of a JSON attribute" },
		{ "any(all(x>any(z=x FOR z IN j.a) FOR x IN j.a) FOR y IN j.a)",
			"too many loops within each other (at most 2)" },
		{ "j.a[j.a[j.a[j.a[j.a[j.a[j.a[0]=1]=1]=1]=1]=1]=1]", "too many computed keys within each other (at most 5)" },
		{ "gid+cats", "numeric operation applied to non-numeric operands" },
		{ "gid*2+cats", "numeric operation applied to non-numeric operands" },
		{ "cats = 5", "numeric operation applied to non-numeric operands" },
		{ "-cats", "numeric operation applied to non-numeric operands" },
		{ "j.a + j.b", "numeric operation applied to non-numeric operands" },
		{ "gid AND 1.5", "AND arguments must be integer" },
		{ "gid | 1.5", "OR arguments must be integer" },
		{ "5.5 % 2", "MOD arguments must be integer" },
		{ "NOT price", "NOT argument must be integer" },
		{ "abs()", "abs() called without args, 1 args expected" },
		{ "abs(1,2)", "abs() called with 2 args, 1 args expected" },
		{ "interval(1)", "interval() called with 1 args, at least 2 args expected" },
		{ "abs(tag)", "abs() arguments can not be string" },
		{ "abs(cats)", "abs() arguments can not be MVA" },
		{ "sint(big)", "sint() argument must be integer" },
		{ "bm25f(1, 2)", "bm25f() arguments 1,2 must be numeric" },
		{ "poly2d(1,2)", "bad poly2d() argument count, must be either 1 (string) or 6+ (x/y pairs list)" },
		{ "poly2d(1,2,3,4,5,6)", "empty expression" },
		{ "remap(gid,0,(1,2),(3))", "remap() both constlists should have the same length" },
		{ "in(gid,@ids)", "internal error: no uservars hook" },
		{ "in(gid,'a')", "IN() takes strings only for string and JSON attributes" },
		{ "length(gid)", "LENGTH() argument must be MVA or JSON field" },
		{ "exist('cats',1)", "MVA and STRING in EXIST() prohibited" },
		{ "exist('j',1)", "MVA and STRING in EXIST() prohibited" },
		{ "regex(tag,'[')", "REGEX() argument 2: missing ]: [" },
		{ "regex(tag,tag)", "REGEX() argument 2 must be a constant" },
		{ "substring_index(tag,'.',gid)", "SUBSTRING_INDEX() argument 3 must be a constant" },
	};
	// The limits are tested from both sides: the values test accepts five computed keys within
	// each other and two nested loops are allowed, while the rows here have six keys and three
	// loops. A constant key such as the innermost [0] isn't counted.
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sError, tDocs.Compute ( tCase.sExpr ) ) << tCase.sExpr;
}

TEST ( Expression, FindsEachFunctionByItsName )
{
	for ( int i = 0; i < FUNC_TOTAL; i++ )
	{
		std::string sUpper = g_dFuncs[i].m_sName;
		for ( char & c : sUpper )
			c = char ( toupper ( c ) );
		// The table is indexed by the enumerator, so a new function needs its row at the same
		// place as its enumerator. A row out of order fails here.
		EXPECT_EQ ( i, g_dFuncs[i].m_eFunc );
		EXPECT_EQ ( i, LookupFunctionByName ( g_dFuncs[i].m_sName ) );
		EXPECT_EQ ( i, LookupFunctionByName ( sUpper.c_str () ) );
	}
	// A mere beginning of a name must not be found.
	EXPECT_EQ ( -1, LookupFunctionByName ( "A" ) );
}

TEST ( Expression, ReadsUserVariables )
{
	ExprDocuments_c tDocs;
	// Stands in for the server's variables. The name arrives with its "@", and null means that
	// there is no such variable, which turns into the "undefined user variable" message.
	g_pUservarsHook = [] ( const CVexString & sName ) -> UservarIntSet_c *
	{
		if ( !( sName == "@ids" ) )
			return nullptr;
		UservarIntSet_c * pSet = new UservarIntSet_c;
		for ( int64_t iValue : { 5, 10, 30 } )
			pSet->Add ( iValue );
		return pSet;
	};
	EXPECT_EQ ( "1 0 1 0", tDocs.Compute ( "in(gid,@IDS)" ) );
	// price*2 is 3, 5, 19 and 18, so only the second document hits the set. For cats and j.a
	// below, one member in the set is enough.
	EXPECT_EQ ( "0 1 0 0", tDocs.Compute ( "in(price*2,@ids)" ) );
	EXPECT_EQ ( "1 0 0 1", tDocs.Compute ( "in(cats,@ids)" ) );
	EXPECT_EQ ( "1 0 0 0", tDocs.Compute ( "in(j.a,@ids)" ) );
	EXPECT_EQ ( "undefined user variable '@no'", tDocs.Compute ( "in(gid,@no)" ) );
	// Without this, the "no uservars hook" row of RefusesWhatMakesNoSense would fail if it ran
	// later, as with shuffled or repeated tests.
	g_pUservarsHook = nullptr;
}

/// Joins texts around "price".
static std::string Nested ( const char * sOpen, const char * sClose, int iLevels )
{
	std::string sExpr;
	for ( int i = 0; i < iLevels; i++ )
		sExpr += sOpen;
	sExpr += "price";
	for ( int i = 0; i < iLevels; i++ )
		sExpr += sClose;
	return sExpr;
}

/// Were a level to ask its argument twice, this would take for ever.
TEST ( Expression, EvaluatesEachLevelOnce )
{
	ExprDocuments_c tDocs;
	// Asking twice at each of 90 levels would mean 2^90 evaluations of price.
	EXPECT_EQ ( "1.5 2.5 9.5 9", tDocs.Compute ( Nested ( "abs(", ")", 90 ).c_str () ) );
	// The same chain below integer(), whose result is cut to a whole number: 9.5 gives 9.
	EXPECT_EQ ( "1 2 9 9", tDocs.Compute ( ( "integer(" + Nested ( "abs(", ")", 90 ) + ")" ).c_str () ) );
}

// Thread body. It pushes the results in the order in which KeepsWithinTheStack reads them: a long
// sum, nested brackets, and a sum too deep to be accepted.
static void ComputeDeepOnes ( void * pResults )
{
	ExprDocuments_c tDocs;
	auto & dResults = *static_cast<std::vector<std::string> *> ( pResults );
	dResults.push_back ( tDocs.Compute ( Nested ( "price+", "", 6499 ).c_str () ) );
	dResults.push_back ( tDocs.Compute ( Nested ( "price+(", ")", 3000 ).c_str () ) );
	dResults.push_back ( tDocs.Compute ( Nested ( "price+", "", 6999 ).c_str () ) );
}

TEST ( Expression, KeepsWithinTheStack )
{
#if defined( __SANITIZE_ADDRESS__ ) || defined( __SANITIZE_THREAD__ )
	GTEST_SKIP () << "the sanitizer needs more stack for each level";
#endif
	std::vector<std::string> dResults;
	pthread_t tThread;
	// How deep an expression may go depends on the stack of the thread that parses it, so the work
	// runs in a thread made by vexThreadCreate and not in the one that runs the tests.
	ASSERT_TRUE ( vexThreadCreate ( &tThread, ComputeDeepOnes, &dResults ) );
	// dResults lives in this frame and the thread writes to it, so it may be neither read nor left
	// before the join.
	vexThreadJoin ( &tThread );
	ASSERT_EQ ( 3u, dResults.size () );
	// 6500 terms of 1.5 make 9750. The bracketed one has 3001 terms, which make 4501.5.
	EXPECT_EQ ( "9750 16250 61750 58500", dResults[0] );
	EXPECT_EQ ( "4501.5 7502.5 28509.5 27009", dResults[1] );
	// Position 0 means that the message starts with this text. The stack size after it is left
	// open.
	EXPECT_EQ ( 0u, dResults[2].find ( "query too complex, not enough stack (thread_stack=" ) ) << dResults[2];
}

TEST ( Expression, HashesTellDifferentValuesApart )
{
	ExprDocuments_c tDocs;
	std::vector<uint64_t> dHashes;
	// Neighbours differ in one thing only: a constant, a column, a separator or the order of the
	// operands. A hash that left that thing out would give the same number twice.
	for ( const char * sExpr : { "in(j.s,'red')", "in(j.s,'tan')", "regex(j.a,'x')", "regex(j.b,'x')",
			  "substring_index(tag,'.',1)", "substring_index(tag,',',1)", "gid+1", "gid+2", "gid-big", "big-gid" } )
	{
		CVexString sError;
		ExprPtr_t pExpr ( vexExprParse ( sExpr, tDocs.m_tSchema, nullptr, nullptr, sError, nullptr ) );
		ASSERT_TRUE ( bool ( pExpr ) ) << sError.scstr ();
		bool bDisable = false;
		const uint64_t uHash = pExpr->GetHash ( tDocs.m_tSchema, VEX_FNV64_SEED, bDisable );
		// These expressions depend on nothing but the document, so none of them may raise the
		// flag.
		EXPECT_FALSE ( bDisable );
		EXPECT_EQ ( dHashes.end (), std::find ( dHashes.begin (), dHashes.end (), uHash ) ) << sExpr;
		dHashes.push_back ( uHash );
	}
	CVexString sError;
	// rand() gives another value each time, so its hash can't stand for its value. The flag has to
	// come up from the operand through the plus above it.
	ExprPtr_t pRandom ( vexExprParse ( "1+rand()", tDocs.m_tSchema, nullptr, nullptr, sError, nullptr ) );
	bool bDisable = false;
	pRandom->GetHash ( tDocs.m_tSchema, 0, bDisable );
	EXPECT_TRUE ( bDisable );
}

TEST ( Expression, FollowsItsColumnsToAnotherSchema )
{
	ExprDocuments_c tDocs;
	// Has big and tag in new places and no gid at all.
	CVexSchema tNew;
	tNew.AddAttr ( { "big", VEX_ATTR_BIGINT }, true );
	tNew.AddAttr ( { "tag", VEX_ATTR_STRINGPTR }, true );
	CVexString sError;
	ExprPtr_t pExpr ( vexExprParse ( "crc32(tag)+big+gid", tDocs.m_tSchema, nullptr, nullptr, sError, nullptr ) );
	pExpr->FixupLocator ( &tDocs.m_tSchema, &tNew );
	vex::Vector_T<int> dCols;
	pExpr->Command ( VEX_EXPR_GET_DEPENDENT_COLS, &dCols );
	// The columns come in the order of the expression: tag is now 1 and big is 0. gid has no place
	// in the new schema and is not reported.
	ASSERT_EQ ( 2, dCols.GetLength () );
	EXPECT_EQ ( 1, dCols[0] );
	EXPECT_EQ ( 0, dCols[1] );
}

// Points are given as latitude and longitude, two for each row. 12.9 and 13 degrees come to about
// 111321 and 111194 metres a degree, so the adaptive function changes its method between them. The
// pair at 179 and -179 must be measured across the date line, 2 degrees and not 358, and at the
// pole the longitude makes no difference.
TEST ( GeoDistance, AgreesWithinTwoMetres )
{
	const struct
	{
		Geodist_fn fnDistance;
		float dPoints[4];
		float fMetres;
	} dCases[] = { { GeodistAdaptiveDeg, { 55.75f, 37.62f, 59.93f, 30.31f }, 636612 },
		{ GeodistSphereDeg, { 55.75f, 37.62f, 59.93f, 30.31f }, 635592 },
		{ GeodistAdaptiveDeg, { 0, 0, 0, 12.9f }, 1436037 }, { GeodistAdaptiveDeg, { 0, 0, 0, 13 }, 1445527 },
		{ GeodistAdaptiveDeg, { 0, 179, 0, -179 }, 222641 }, { GeodistAdaptiveDeg, { 90, 0, 90, 10 }, 0 } };
	for ( const auto & tCase : dCases )
		EXPECT_NEAR ( tCase.fMetres,
			tCase.fnDistance ( tCase.dPoints[0], tCase.dPoints[1], tCase.dPoints[2], tCase.dPoints[3] ), 2 );
	// documents can hold anything: it must end, and read no table beyond its end
	for ( float fOdd : { 1e12f, -1e38f, HUGE_VALF, NAN } )
		for ( Geodist_fn fnDistance : { GeodistAdaptiveDeg, GeodistAdaptiveRad, GeodistSphereDeg, GeodistFlatDeg } )
		{
			fnDistance ( fOdd, 1, 2, 3 );
			// The odd value is now the longitude of both points, so the difference between them
			// can become NaN as well.
			fnDistance ( 1, fOdd, 2, fOdd );
		}
}

TEST ( Polygon, HoldsItsEdges )
{
	const Polygon_t dPolygon{ 0, 0, 4, 0, 0, 4 };
	EXPECT_TRUE ( vexPolygonContains ( 1.5f, 1.5f, dPolygon ) );
	// Lies on the slanting edge, where x+y = 4; the next point is a corner. Both count as inside.
	EXPECT_TRUE ( vexPolygonContains ( 2, 2, dPolygon ) );
	EXPECT_TRUE ( vexPolygonContains ( 4, 0, dPolygon ) );
	EXPECT_FALSE ( vexPolygonContains ( 2.5f, 2.5f, dPolygon ) );
	// On the line of the lower edge but beyond its end, so being in line with an edge is not
	// enough.
	EXPECT_FALSE ( vexPolygonContains ( 5, 0, dPolygon ) );

	Polygon_t dParsed;
	ParsePoly ( "(1 -2.5), .5 x 3,.5", dParsed );
	// Brackets, commas, blanks and letters merely separate numbers. The list is flat and isn't
	// checked for pairs: five numbers stay five.
	EXPECT_EQ ( ( Polygon_t{ 1, -2.5f, 5, 3, 0.5f } ), dParsed );
	Polygon_t dLong{ 0, 0, 0, 10.8f, 1, 5 }; // 1200 km along the equator
	DensifyGeoPolygon ( dLong );
	// Three corners and four added points make 7, each stored as two floats.
	EXPECT_EQ ( 7 * 2u, dLong.size () ); // 2, 1 and 1 points more on its edges
}

TEST ( Expression, GivesTheSameWithAndWithoutSimplification )
{
	// what is written as one expression is folded; the same through parts that can't be folded is not
	ExprDocuments_c tDocs;
	// Traced for big = -5: (5-big)-(2+big) is 10-(-3) = 13, and 3-(big+big) is 13 too. The row
	// with 2000000000 twice needs a folded constant of 4000000000, which is beyond a signed 32-bit
	// number.
	const struct
	{
		const char * sFolded;
		const char * sPlain;
	} dCases[] = {
		{ "1+gid+2", "sint(gid)+3" },
		{ "10-(3-big)", "big+max(7,7)" },
		{ "2000000000+(2000000000+big)", "big+max(4000000000,4000000000)" },
		{ "(5-big)-(2+big)", "max(3,3)-(big+big)" },
		{ "8/(2/price)", "price*max(4,4)" },
		{ "(2*price)/4", "price*max(.5,.5)" },
		{ "big-5-5-5", "big-max(15,15)" },
		{ "(price/41)*41", "max(price,0)" },
		{ "-(-(3))*big", "big*max(3,3)" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tDocs.Compute ( tCase.sPlain ), tDocs.Compute ( tCase.sFolded ) ) << tCase.sFolded;
}
