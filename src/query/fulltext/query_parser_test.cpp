/*
 * Tests the way of a query from text to tree and through the rewrites that follow. Most tests
 * parse with a Language_c, print the tree in a short form and compare it with a table. The random
 * ones have no table: they compare two spellings of a query, the documents accepted before and
 * after optimizing, or the rules a tree must keep. Their generators have fixed seeds, so a failure
 * comes back on the next run.
 */
#include "query/fulltext/query_parser.h"

#include "index/index.h"
#include "index/keywords.h"
#include "index/query_result.h"
#include "query/fulltext/boolean_optimizer.h"
#include "query/fulltext/common_subtrees.h"
#include "query/fulltext/keyword_expansion.h"
#include "query/fulltext/query_height.h"
#include "query/fulltext/query_rewrites.h"
#include "query/fulltext/test_language.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

namespace
{
// Read gives the printed tree or, after a failed parse, the text of the error, so the expected
// text may be either.
struct Case_t
{
	const char * m_sQuery;
	const char * m_sExpected;
};
} // namespace

TEST ( FulltextQuery, BuildsTrees )
{
	const Language_c tLanguage;
	// Three spaces stand for AND. A stopword vanishes, and brackets that held only a stopword and
	// a NOT then match nothing: they empty an AND, but drop out of an OR, a MAYBE or a NOT. So b
	// (the -a) is empty, while b | (the -a) is b. A minus followed by a space or by another minus
	// excludes nothing. A quorum of 0.7 is printed as 70 percent.
	const Case_t dCases[] = {
		{ "a b | c d", "( a   ( b | c )   d )" },
		{ "a -b c d", "( ( a   d   c ) AND NOT b )" },
		{ "a -b -c", "( a AND NOT ( b | c ) )" },
		{ "a NEAR/3 b NEAR/3 c NEAR/5 d", "( ( a NEAR b NEAR c ) NEAR d )" },
		{ "a | b MAYBE c | d", "( ( ( a | b ) MAYBE c ) | d )" },
		{ "a << b", "( a BEFORE b )" },
		{ "a << (b << (c << d)) << e", "( a BEFORE b BEFORE c BEFORE d BEFORE e )" },
		{ "a - b! (!c d) -.e-f --g -> \"h\" -i", "( ( a   b   ( d AND NOT c )   h   g ) AND NOT ( ( e   f ) | i ) )" },
		{ "x a-b | c-d MAYBE e-f", "( x   ( ( ( a   b ) | ( c   d ) ) MAYBE ( e   f ) ) )" },
		{ "a-b NEAR/2 c-d << e-f g-h", "( a   ( b NEAR c )   ( d BEFORE e )   f   g   h )" },
		{ "@title (a | @body b) c", "( ( ( @title: a ) | ( @body: b ) )   ( @title: c ) )" },
		{ "@!(title,tags) a", "( @body: a )" },
		{ "@@relaxed @nosuch a | @title b", "( @title: b )" },
		{ "\"a b\"~3 \"a b\"/2 \"a b\"/0.7 =\"a b\"", "( \"a b\"~3   \"a b\"/2   \"a b\"/70   \"=a =b\" )" },
		{ "=\"a =b\"", "\"=a =b\"" },
		{ "\"a the\"", "a" },
		{ "maybe near", "( maybe   near )" },
		{ "=a", "=a" },
		{ "", "" },
		{ "  ", "" },
		{ "the", "" },
		{ "the -a", "" },
		{ "b (the -a)", "" },
		{ "b | (the -a)", "b" },
		{ "x ((the -a) | (the -b))", "" },
		{ "x MAYBE (the -a)", "x" },
		{ "a -(the -b)", "a" },
		{ "\"\" a", "a" },
	};
	for ( const Case_t & tCase : dCases )
		EXPECT_EQ ( tCase.m_sExpected, tLanguage.Read ( tCase.m_sQuery ) ) << tCase.m_sQuery;
	// A minus right after c++ only parts two words, while one that follows a space excludes the
	// next word.
	EXPECT_EQ ( "( c++   builder )", Language_c ( "+" ).Read ( "c++-builder" ) );
	EXPECT_EQ ( "( c+   builder )", Language_c ( "+" ).Read ( "c+-builder" ) );
	EXPECT_EQ ( "( c++ AND NOT builder )", Language_c ( "+" ).Read ( "c++ -builder" ) );
}

/// The pieces of a word are one operand, as if they stood in brackets.
TEST ( FulltextQuery, KeepsWordsTogether )
{
	const Language_c dLanguages[] = { Language_c (), Language_c ( "", 2 ), Language_c ( "&, U+2D", 2 ) };
	static constexpr const char * PIECES[] = { "cat", "dog", "fox", "the", "e", "at&t", "x9" };
	static constexpr const char * SIGNS[] = { "-", "'", ".", "!", ":", "--", "$" };
	// NEAR and << are left out, as they bind just the pieces next to them: BuildsTrees reads a-b
	// NEAR/2 c-d as a, b NEAR c and d. For the same reason the left side of NOTNEAR is a single
	// word here.
	static constexpr const char * OPERATORS[] = { " | ", "|", " MAYBE ", " -", " !", " cat NOTNEAR/2 " };
	std::mt19937 tRandom ( 3 );
	for ( int i = 0; i < 20000; i++ )
	{
		// The same query twice, such as cat-dog | fox and (cat-dog) | (fox).
		std::string sTyped, sBrackets;
		// Two to four words, each with a random number of further pieces joined by signs.
		for ( int iWords = 2 + int ( tRandom () % 3 ); iWords; iWords-- )
		{
			std::string sWord = PIECES[tRandom () % std::size ( PIECES )];
			while ( tRandom () % 2 )
				sWord +=
					std::string ( SIGNS[tRandom () % std::size ( SIGNS )] ) + PIECES[tRandom () % std::size ( PIECES )];
			// The first word has no operator before it, so no query starts with a NOT.
			const char * sOperator = sTyped.empty () ? "" : OPERATORS[tRandom () % std::size ( OPERATORS )];
			sTyped += sOperator + sWord;
			sBrackets += std::string ( sOperator ) + "(" + sWord + ")";
		}
		const Language_c & tLanguage = dLanguages[i % 3];
		ASSERT_EQ ( tLanguage.Read ( sBrackets.c_str () ), tLanguage.Read ( sTyped.c_str () ) ) << sTyped;
	}
}

TEST ( FulltextQuery, ReportsErrors )
{
	const Language_c tLanguage;
	// A syntax error quotes the text from where reading stopped. The errors about a wrong
	// character name it whole, even when it takes several bytes, as ö and € do. The last cases are
	// well formed but can't be evaluated, or have a threshold that is out of range.
	const Case_t dCases[] = {
		{ "a |", "syntax error, unexpected $end near ''" },
		{ "a near/3 b", "syntax error, unexpected '/' near '/3 b'" },
		{ "a | -b", "syntax error, unexpected '-' near ' -b'" },
		{ "\"a b\"/x", "syntax error, unexpected TOK_KEYWORD, expecting TOK_INT or TOK_FLOAT near 'x'" },
		{ "@title @body a", "syntax error, unexpected TOK_FIELDLIMIT near ' @body a'" },
		{ "@(title, body) a",
			"query error: error parsing field list: invalid field block operator syntax near ' body) a'" },
		{ "@(title;body) a", "query error: error parsing field list: invalid character ';' in field block operator" },
		{ "@(title", "query error: error parsing field list: missing closing ')' in field block operator" },
		{ "@nosuch a", "query error: no field 'nosuch' found in schema" },
		{ "@(title,größe) a", "query error: error parsing field list: invalid character 'ö' in field block operator" },
		{ "ZONE:(h1;h2) a", "query error: unexpected character ';' in zone block operator" },
		{ "ZONE:(h1,größe) a", "query error: unexpected character 'ö' in zone block operator" },
		{ "ZONE:(€) a", "query error: unexpected character '€' in zone block operator" },
		{ "ZONE:(h1", "query error: missing closing ')' in zone block operator" },
		{ "ZONESPAN:(", "query error: missing closing ')' in zone block operator" },
		{ "a | (-b)", "query error: query is non-computable (NOT is not allowed within OR)" },
		{ "a << -b", "query error: query is non-computable (NOT cannot be used as before operand)" },
		{ "a -(-b)", "query error: query is non-computable (node consists of NOT operators only)" },
		{ "-a", "query error: query is non-computable (single NOT operator)" },
		{ "the -b \"x y\"~0", "query error: proximity threshold too low (0)" },
		{ "\"x y\"/0", "query error: quorum threshold too low (0)" },
		{ "\"x y\"/0.0", "query error: quorum threshold out of bounds 0.0 and 1.0f (0.000000)" },
	};
	for ( const Case_t & tCase : dCases )
		EXPECT_EQ ( tCase.m_sExpected, tLanguage.Read ( tCase.m_sQuery ) ) << tCase.m_sQuery;

	// a long one is cut between characters
	std::string sLong = "@(title, ";
	// 9 bytes and 200 signs of 3 bytes, far more than the message holds.
	for ( int i = 0; i < 200; i++ )
		sLong += "€";
	const std::string sError = tLanguage.Read ( sLong.c_str () );
	// The message has 82 bytes up to the first sign, then 57 whole signs: 82 + 171 = 253. One more
	// would make 256.
	EXPECT_EQ ( 253u, sError.size () );
	EXPECT_TRUE ( sError.ends_with ( "€" ) ) << sError;
}

// A phrase matches by the distance between its words, so a query must number them as the index
// did, with the places of words that are left out.
TEST ( FulltextQuery, CountsPlacesLikeTheIndex )
{
	const Language_c tPlain;
	const Language_c tBlended ( "&", 2 );
	const Language_c tMultiform ( "", 1, true );
	// Words prints each word with its place, then its boost; ^ and $ mark the start and the end of
	// a field. A star or a stopword in a phrase takes a place, so in "maple * the lilac" the last
	// word is at 4. So does the number of a quorum, but not that of a boost. The blended at&t
	// takes two places, one for each part. When new york becomes nyc big, the boost goes to both
	// words, the field start to the first and the field end to the last.
	const struct
	{
		const Language_c & m_tLanguage;
		const char * m_sQuery;
		const char * m_sWords;
	} dCases[] = {
		{ tPlain, "\"a * b\"", "a:1 b:3" },
		{ tPlain, "\"a * b\" \"c d\"", "a:1 b:3 c:4 d:5" },
		{ tPlain, "\"maple * the lilac\"", "maple:1 lilac:4" },
		{ tPlain, "\"a the b\" c", "a:1 b:3 c:4" },
		{ tPlain, "\"a b\"/2 c", "a:1 b:2 c:4" },
		{ tPlain, "word^2 ^start end$", "word:1^2 ^start:2 end$:3" },
		{ tPlain, "word^. x", "word:1 x:2" },
		{ tPlain, "caf\u00e9^2 \"a caf\u00e9$\"", "caf:1^2 a:2 caf$:3" },
		{ tPlain, "fox!$^3 | ^-x", "fox$:1^3 x:2" },
		{ tPlain, "fox\\!$^3 \"x\\^2 fox\\$\"", "fox$:1^3 x:2 2:3 fox:4" },
		{ tBlended, "\"red at&t fox\"", "red:1 at&t:2 fox:4" },
		{ tBlended, "\"at&t^2 fox\"~1", "at&t:1^2 fox:3" },
		{ tMultiform, "new york^3 x", "nyc:1^3 big:2^3 x:3" },
		{ tMultiform, "\"^new york$ x\"", "^nyc:1 big$:2 x:3" },
		{ tMultiform, "\"hello! world\"", "hello:1 world:2" },
	};
	for ( const auto & tCase : dCases )
	{
		const auto pQuery = tCase.m_tLanguage.Parse ( tCase.m_sQuery );
		// A failed parse has no tree to print, so its error is reported and the next case still
		// runs.
		if ( pQuery->m_pRoot )
			EXPECT_EQ ( tCase.m_sWords, Words ( pQuery->m_pRoot ) ) << tCase.m_sQuery;
		else
			ADD_FAILURE () << tCase.m_sQuery << ": " << pQuery->m_sParseError.scstr ();
	}
}

TEST ( FulltextQuery, RefusesTreesThatAreTooHigh )
{
	std::string sQuery = "a";
	// The distance changes at every step because operands with equal distances join one node, as
	// in a NEAR/3 b NEAR/3 c. This way each NEAR adds a level.
	for ( int i = 0; i < 12000; i++ )
		sQuery += i % 2 ? " NEAR/1 b" : " NEAR/2 b";
	const std::string sError = Language_c ().Read ( sQuery.c_str () );
	EXPECT_EQ ( 0u, sError.find ( "query too complex, not enough stack (thread_stack=" ) ) << sError.substr ( 0, 80 );

	// read as one level, and as high only when it is evaluated
	std::string sFlat = "a";
	for ( int i = 0; i < 12000; i++ )
		sFlat += " NOTNEAR/1 b";
	// The second query puts the chain below another operator, so the check has to look into the
	// operands as well.
	for ( const std::string & sHigh : { sFlat, "c << (" + sFlat + ")" } )
	{
		// The parse itself must succeed here, as the root is used without a test.
		const auto pQuery = Language_c ().Parse ( sHigh.c_str () );
		CVexString sRefused;
		EXPECT_FALSE ( vexCheckQueryHeight ( pQuery->m_pRoot, sRefused ) );
		EXPECT_TRUE ( sRefused.View ().starts_with ( "query too complex, not enough stack (thread_stack=" ) );
	}

	// Brackets add no nodes: 4998 pairs around a word leave just the word.
	const std::string sNested = std::string ( 4998, '(' ) + "a" + std::string ( 4998, ')' );
	EXPECT_EQ ( "a", Language_c ().Read ( sNested.c_str () ) );
}

// With pairs of words in the index, a phrase can look for a pair instead of two words. The pair is
// written with byte 3 between its words.
TEST ( FulltextQuery, JoinsPairsOfPhrases )
{
	Language_c tLanguage;
	tLanguage.m_tSettings.m_eBigramIndex = VEX_BIGRAM_ALL;
	// Two such words have 44 bytes together, over the 41 that a pair may have, so the phrase stays
	// as it is.
	const std::string sLong ( 22, 'x' );
	const std::string sLongPhrase = "\"" + sLong + " " + sLong + "\"";
	// In "a b c" the words a and b each begin a pair, and c is dropped since the second pair
	// covers it. A phrase left with one pair becomes a plain word. The stopword in "a the b"
	// leaves a gap, and b* is a wildcard, so neither makes a pair. A quorum of one turns into an
	// OR, and the AND inside NEAR gives up its operands.
	const Case_t dCases[] = {
		{ "\"a b c\"", "\"a\3b b\3c\"" },
		{ "\"a b\"", "a\3b" },
		{ "\"a the b\"", "\"a b\"" },
		{ "\"a b* c d\"", "\"a b* c\3d\"" },
		{ sLongPhrase.c_str (), sLongPhrase.c_str () },
		{ "\"a b c\"/1", "( a | b | c )" },
		{ "a NEAR/2 (b c)", "( a NEAR b NEAR c )" },
	};
	for ( const Case_t & tCase : dCases )
	{
		const auto pQuery = tLanguage.Parse ( tCase.m_sQuery );
		// Without optimizing there is no use for document counts, hence the null.
		vexTransformExtendedQuery ( &pQuery->m_pRoot, tLanguage.m_tSettings, false, nullptr );
		EXPECT_EQ ( tCase.m_sExpected, tLanguage.Print ( pQuery->m_pRoot ) ) << tCase.m_sQuery;
	}
	// where the words of a pair may lie apart, the last one tells that they don't
	const auto pQuery = tLanguage.Parse ( "\"a b c\"" );
	vexTransformExtendedQuery ( &pQuery->m_pRoot, tLanguage.m_tSettings, false, nullptr, Pairs_e::MAYBE_APART );
	EXPECT_EQ ( "\"a\3b b\3c c\"", tLanguage.Print ( pQuery->m_pRoot ) );
}

namespace
{
/// Answers every wildcard with the words w0, w1, ...
class MadeWordlist_c final : public IVexWordlist
{
public:
	int m_iWords = 5;

	void GetPrefixedWords ( const char *, int, const char *, Args_t & tArgs ) const override { Add ( tArgs ); }
	void GetInfixedWords ( const char *, int, const char *, Args_t & tArgs ) const override { Add ( tArgs ); }

private:
	// The wildcard itself is ignored, so the expected tree depends only on m_iWords.
	void Add ( Args_t & tArgs ) const
	{
		for ( int i = 0; i < m_iWords; i++ )
		{
			const std::string sWord = "w" + std::to_string ( i );
			tArgs.AddExpanded ( reinterpret_cast<const uint8_t *> ( sWord.c_str () ), int ( sWord.size () ), 1, 1 );
		}
	}
};
} // namespace

// Two ways to widen a query: by flags that add forms of each keyword, and by the word list that
// replaces a wildcard with the words it stands for.
TEST ( FulltextQuery, WidensKeywords )
{
	Language_c tLanguage;
	tLanguage.m_tSettings.m_iMinInfixLen = 2;
	// With both flags a becomes a, *a* or =a, and the phrase keeps these as alternatives at each
	// place. Without morphology a plain word becomes its exact form, and one that is exact already
	// gets no second sign. A lone stopword leaves nothing to widen.
	const struct
	{
		const char * m_sQuery;
		int m_iFlags;
		const char * m_sExpected;
	} dCases[] = {
		{ "\"a b\"", KWE_EXACT | KWE_STAR, "( \"( a | *a* | =a ) ( b | *b* | =b )\" )" },
		{ "=\"a b\"", KWE_MORPH_NONE, "( \"=a =b\" )" },
		{ "a", KWE_MORPH_NONE, "=a" },
		{ "the", KWE_STAR, "" },
	};
	for ( const auto & tCase : dCases )
	{
		const auto pQuery = tLanguage.Parse ( tCase.m_sQuery );
		pQuery->m_pRoot = vexQueryExpandKeywords ( pQuery->m_pRoot, tLanguage.m_tSettings, tCase.m_iFlags );
		EXPECT_EQ ( tCase.m_sExpected, tLanguage.Print ( pQuery->m_pRoot ) ) << tCase.m_sQuery;
	}

	const MadeWordlist_c tWordlist;
	CVexQueryResultMeta tMeta;
	ExpansionContext_t tContext;
	tContext.m_pWordlist = &tWordlist;
	tContext.m_pResult = &tMeta;
	tContext.m_iMinInfixLen = 2;
	const auto pQuery = tLanguage.Parse ( "ab*" );
	// The call returns the root to use from now on, which may differ from the one it was given.
	pQuery->m_pRoot = vexExpandXQNode ( pQuery->m_pRoot, tContext );
	// The five words hang in ORs of two operands each, not in one long list.
	EXPECT_EQ ( "( ( w2 | ( w3 | w4 ) ) | ( w0 | w1 ) )", tLanguage.Print ( pQuery->m_pRoot ) );
	const auto pShort = tLanguage.Parse ( "*a*" );
	pShort->m_pRoot = vexExpandXQNode ( pShort->m_pRoot, tContext );
	// One letter is below the shortest infix of two, so the word stays as typed and the result
	// gets a warning. The whole text is compared, which also shows that ab* left none.
	EXPECT_EQ ( "*a*", tLanguage.Print ( pShort->m_pRoot ) );
	EXPECT_STREQ ( "Query word length is less than min infix length. word: '*a*' ", tMeta.m_sWarning.scstr () );
}

namespace
{
/// The word x is in 1,000 documents, all others in 10.
class MadeCounts_c final : public IVexKeywordsStat
{
public:
	bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords ) const override
	{
		for ( CVexKeywordInfo & tInfo : dKeywords )
			tInfo.m_iDocs = tInfo.m_sTokenized == "x" ? 1000 : 10;
		return true;
	}
};

using Document_t = std::string; ///< each letter is a word; the title

/// Where a phrase node begins and ends in a document, over all its matches.
using Spans_t = std::set<std::pair<int, int>>;

// Declared ahead because it and FindTerm call each other: a phrase may have operands, and an
// operand may be a phrase.
Spans_t FindPhrase ( const XQNode_t & tNode, const Document_t & sDoc );

// The spans of one operand of a phrase. An OR gives those of all its branches, an inner phrase its
// own, and a word one place per hit. Words are compared by their first letter, so queries for this
// must use words of one letter.
Spans_t FindTerm ( const XQNode_t & tNode, const Document_t & sDoc )
{
	Spans_t tSpans;
	if ( tNode.GetOp () == VEX_QUERY_OR )
	{
		for ( const XQNode_t * pChild : tNode.m_dChildren )
			tSpans.merge ( FindTerm ( *pChild, sDoc ) );
		return tSpans;
	}
	if ( tNode.GetOp () == VEX_QUERY_PHRASE )
		return FindPhrase ( tNode, sDoc );
	for ( int i = 0; i < int ( sDoc.size () ); i++ )
		if ( sDoc[i] == tNode.m_dWords[0].m_sWord.cstr ()[0] )
			tSpans.insert ( { i, i } );
	return tSpans;
}

// Handles both shapes of a phrase: the parser's, with a list of words, and the optimizer's, with
// two operands that must follow each other.
Spans_t FindPhrase ( const XQNode_t & tNode, const Document_t & sDoc )
{
	Spans_t tSpans;
	for ( int i = 0; !tNode.m_dWords.IsEmpty () && i < int ( sDoc.size () ); i++ )
	{
		// Places count from the first word, so words at 1 and 3 keep their gap wherever the phrase
		// begins.
		const int iFirst = tNode.m_dWords[0].m_iAtomPos;
		bool bFits = true;
		for ( const XQKeyword_t & tWord : tNode.m_dWords )
		{
			// The bound is tested before the letter is read. A negative place would become a huge
			// one and fail the same test.
			const size_t uPlace = size_t ( i + tWord.m_iAtomPos - iFirst );
			bFits &= uPlace < sDoc.size () && sDoc[uPlace] == tWord.m_sWord.cstr ()[0];
		}
		if ( bFits )
			tSpans.insert ( { i, i + tNode.m_dWords.Last ().m_iAtomPos - iFirst } );
	}
	if ( tNode.m_dChildren.IsEmpty () )
		return tSpans;
	// For "a b" (c | d) in xabd, the first operand spans 1 to 2 and the second 3 to 3. As 3 is 2 +
	// 1, the whole spans 1 to 3.
	for ( auto [iFirst, iMiddle] : FindTerm ( *tNode.m_dChildren[0], sDoc ) )
		for ( auto [iNext, iLast] : FindTerm ( *tNode.m_dChildren[1], sDoc ) )
			if ( iNext == iMiddle + 1 )
				tSpans.insert ( { iFirst, iLast } );
	return tSpans;
}

// A small search of its own that tells whether a document matches a tree, to judge the optimizer
// without the real one. Fields and distances are ignored, so it suits only queries without them.
// Phrases come first, since they may have words too and would otherwise pass for a single word.
bool Accepts ( const XQNode_t & tNode, const Document_t & sDoc )
{
	if ( tNode.GetOp () == VEX_QUERY_PHRASE )
		return !FindPhrase ( tNode, sDoc ).empty ();
	if ( !tNode.m_dWords.IsEmpty () )
		return sDoc.find ( tNode.m_dWords[0].m_sWord.cstr ()[0] ) != std::string::npos;
	const auto & dChildren = tNode.m_dChildren;
	const auto fnAccepts = [&] ( const XQNode_t * pChild ) { return Accepts ( *pChild, sDoc ); };
	switch ( tNode.GetOp () )
	{
	case VEX_QUERY_OR: return std::any_of ( dChildren.begin (), dChildren.end (), fnAccepts );
	case VEX_QUERY_ANDNOT: return fnAccepts ( dChildren[0] ) && !fnAccepts ( dChildren[1] );
	// a NOT below an ANDNOT only names what is excluded
	default: return std::all_of ( dChildren.begin (), dChildren.end (), fnAccepts );
	}
}
} // namespace

TEST ( FulltextQuery, OptimizesBooleanQueries )
{
	const Language_c tLanguage;
	const MadeCounts_c tCounts;
	// In (x -n1) | (x -n2) a document is refused only if it has both n1 and n2, so the two go
	// under one NOT as an AND. With y1 and y2 the branches differ and stay apart. A phrase drops
	// out beside a word it contains, but not when the word is sought in another field, when a gap
	// sets the phrases apart, or inside NEAR, where the end of a match counts.
	const Case_t dCases[] = {
		{ "((x | y1) z1) | ((x | y2) z2)", "( ( z1   y1 ) | ( z2   y2 ) | ( ( z1 | z2 )   x ) )" },
		{ "(a -x) | (b -x)", "( ( a | b ) AND NOT x )" },
		{ "(x -n1) | (x -n2)", "( x AND NOT ( n1   n2 ) )" },
		{ "(x y1 -n1) | (x y2 -n2)", "( ( ( x   y1 ) AND NOT n1 ) | ( ( x   y2 ) AND NOT n2 ) )" },
		{ "\"a b c\" | \"a b d\"", "( \"\"a b\" ( c | d )\" )" },
		{ "a | \"a b\" | \"c d\"", "( a | \"c d\" )" },
		{ "(@title cat) | (@body \"cat food\")", "( ( @title: cat ) | ( @body: \"cat food\" ) )" },
		{ "\"a b\" | \"a * b c\"", "( \"a b\" | \"a b c\" )" },
		{ "c NEAR/2 (a | \"a b\")", "( c NEAR ( a | \"a b\" ) )" },
	};
	for ( const Case_t & tCase : dCases )
	{
		const auto pQuery = tLanguage.Parse ( tCase.m_sQuery );
		vexTransformExtendedQuery ( &pQuery->m_pRoot, tLanguage.m_tSettings, true, &tCounts );
		EXPECT_EQ ( tCase.m_sExpected, tLanguage.Print ( pQuery->m_pRoot ) ) << tCase.m_sQuery;
	}
}

// Whatever the optimizer does to a tree, it must accept the same documents. Random queries are
// checked against random short documents.
TEST ( FulltextQuery, OptimizerKeepsTheDocuments )
{
	const Language_c tLanguage;
	const MadeCounts_c tCounts;
	std::mt19937 tRandom ( 1 );
	// x comes up in three draws of seven, so that branches often have something in common to be
	// taken out.
	const auto fnWord = [&] { return std::string ( 1, "xxxabcd"[tRandom () % 7] ); };
	const auto fnTerm = [&]
	{
		switch ( tRandom () % 6 )
		{
		case 0: return "\"" + fnWord () + " " + fnWord () + "\"";
		case 1: return "\"" + fnWord () + " " + fnWord () + " " + fnWord () + "\"";
		case 2: return "(" + fnWord () + " | " + fnWord () + ")";
		case 3: return "(" + fnWord () + " " + fnWord () + ")";
		default: return fnWord ();
		}
	};
	for ( int i = 0; i < 20000; i++ )
	{
		std::string sQuery;
		for ( int iBranches = 2 + int ( tRandom () % 3 ); iBranches; iBranches-- )
		{
			// Each branch starts with a term that isn't excluded, since a NOT alone is an error.
			std::string sBranch = fnTerm ();
			for ( int iTerms = int ( tRandom () % 3 ); iTerms; iTerms-- )
				sBranch += " " + fnTerm ();
			if ( tRandom () % 2 )
				sBranch += " -" + fnTerm ();
			sQuery += ( sQuery.empty () ? "(" : " | (" ) + sBranch + ")";
		}
		const auto pPlain = tLanguage.Parse ( sQuery.c_str () );
		// Parsed a second time because the transformation changes the tree in place, and the plain
		// one is needed for comparison.
		const auto pOptimized = tLanguage.Parse ( sQuery.c_str () );
		vexTransformExtendedQuery ( &pOptimized->m_pRoot, tLanguage.m_tSettings, true, &tCounts );
		for ( int j = 0; j < 20; j++ )
		{
			Document_t sDoc;
			// Zero to six words, so the empty document occurs as well.
			for ( int iWords = int ( tRandom () % 7 ); iWords; iWords-- )
				sDoc += "xabcd"[tRandom () % 5];
			ASSERT_EQ ( Accepts ( *pPlain->m_pRoot, sDoc ), Accepts ( *pOptimized->m_pRoot, sDoc ) )
				<< sQuery << "\nbecame " << tLanguage.Print ( pOptimized->m_pRoot ) << "\ndocument " << sDoc;
		}
	}
}

TEST ( FulltextQuery, FindsCommonSubtrees )
{
	const Language_c tLanguage;
	// m_iCommon is the number of different shared subtrees, m_iCounter how many times the one in
	// the last branch occurs. In the second case a b is part of three branches, so it moves into a
	// node of its own in each: one subtree, counted three times. The same phrase in two fields
	// isn't shared, nor is a single word.
	const struct
	{
		const char * m_sQuery;
		int m_iCommon;
		int m_iCounter;
		const char * m_sExpected;
	} dCases[] = {
		{ "(a b) | (a b)", 1, 2, "( ( a   b ) | ( a   b ) )" },
		{ "(a b c) | (a b d) | (a b e)", 1, 3, "( ( c   ( a   b ) ) | ( d   ( a   b ) ) | ( e   ( a   b ) ) )" },
		{ "(@title \"big cat\") | (@body \"big cat\")", 0, 0, "( ( @title: \"big cat\" ) | ( @body: \"big cat\" ) )" },
		{ "(a c) | (a d)", 0, 0, "( ( a   c ) | ( a   d ) )" },
	};
	for ( const auto & tCase : dCases )
	{
		const auto pQuery = tLanguage.Parse ( tCase.m_sQuery );
		EXPECT_EQ ( tCase.m_iCommon, vexMarkCommonSubtrees ( 1, pQuery.get () ) ) << tCase.m_sQuery;
		EXPECT_EQ ( tCase.m_sExpected, tLanguage.Print ( pQuery->m_pRoot ) );
		const XQNode_t * pBranch = pQuery->m_pRoot->m_dChildren.Last ();
		// The counter is on the branch when all of it is shared, as in the first case, or on its
		// last operand when only a part is, as in the second. The larger one fits both.
		EXPECT_EQ (
			tCase.m_iCounter, std::max ( pBranch->m_iCounter,
								  pBranch->m_dChildren.IsEmpty () ? 0 : pBranch->m_dChildren.Last ()->m_iCounter ) );
	}
}

/// Where each sign looked ahead to the end of the text, one of these took half a minute.
TEST ( FulltextQuery, ReadsLongRunsOfSigns )
{
	const Language_c tLanguage ( "&, U+25, ." );
	// Each run is tried bare and inside quotes. No time is measured: a parser that is too slow
	// shows as a test that hardly ends.
	for ( const char * sSigns : { "&,", "%,", "?", "%", ".,", "a$,", "a^", "-," } )
		for ( std::string sQuery : { "a ", "\"a " } )
		{
			while ( sQuery.size () < 60000 )
				sQuery += sSigns;
			EXPECT_TRUE ( tLanguage.Parse ( ( sQuery + ( sQuery[0] == '"' ? "\"" : "" ) ).c_str () )->m_pRoot )
				<< sSigns;
		}
}

// Feeds random mixtures of tokens and expects no certain tree, only that every tree obeys the
// rules in fnCheck, both as parsed and after each rewrite.
TEST ( FulltextQuery, SurvivesAnyText )
{
	const Language_c dLanguages[] = { Language_c (), Language_c ( "&, U+2D", 2, true ) };
	// Quotes and brackets are listed twice, so that they close more often.
	static constexpr const char * TOKENS[] = { "a", "b", "the", "at&t", "new york", "x-y", "@title", "@(title,body)",
		"@!body", "@nosuch", "@title[2]", "NEAR/2", "NOTNEAR/3", "MAYBE", "SENTENCE", "PARAGRAPH", "ZONE:h1",
		"ZONESPAN:(h1,h2)", "<<", "<", "\"", "\"", "~2", "/2", "/0.5", "/0.001", "(", ")", "(", ")", "-", "!", "|", "=",
		"^", "$", "^2", "*", "a*", "\\", "12", "@@relaxed", "." };
	std::mt19937 tRandom ( 2 );
	const MadeCounts_c tCounts;
	// A std::function, since a lambda can't call itself by name.
	const std::function<void ( const XQNode_t *, const std::string & )> fnCheck =
		[&] ( const XQNode_t * pNode, const std::string & sQuery )
	{
		ASSERT_NE ( VEX_QUERY_NULL, pNode->GetOp () ) << sQuery;
		// A node has words or operands, not both, and by the next check only the root may have
		// neither.
		ASSERT_TRUE ( pNode->m_dWords.IsEmpty () || pNode->m_dChildren.IsEmpty () ) << sQuery;
		ASSERT_TRUE ( !pNode->m_pParent || !pNode->m_dWords.IsEmpty () || !pNode->m_dChildren.IsEmpty () ) << sQuery;
		for ( const XQNode_t * pChild : pNode->m_dChildren )
		{
			ASSERT_EQ ( pNode, pChild->m_pParent ) << sQuery;
			fnCheck ( pChild, sQuery );
		}
	};
	// A failed ASSERT leaves just the call of fnCheck it is in, so the loop has to ask for it.
	for ( int i = 0; i < 60000 && !HasFatalFailure (); i++ )
	{
		std::string sQuery;
		// Up to nine tokens. One in three has no space before it and runs into the one before.
		for ( int iTokens = int ( tRandom () % 10 ); iTokens; iTokens-- )
			sQuery += std::string ( tRandom () % 3 ? " " : "" ) + TOKENS[tRandom () % std::size ( TOKENS )];
		const Language_c & tLanguage = dLanguages[i % 2];
		XQQuery_t tQuery;
		CVexString sText = sQuery.c_str ();
		const auto pQuery = tLanguage.Parse ( sText.cstr () );
		if ( !pQuery->m_pRoot )
			continue;
		fnCheck ( pQuery->m_pRoot, sQuery );
		vexTransformExtendedQuery ( &pQuery->m_pRoot, tLanguage.m_tSettings, true, &tCounts );
		fnCheck ( pQuery->m_pRoot, sQuery );
		vexMarkCommonSubtrees ( 1, pQuery.get () );
		fnCheck ( pQuery->m_pRoot, sQuery );
	}
}
