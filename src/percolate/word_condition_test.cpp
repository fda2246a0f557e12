/*
 * Stores queries and compares the condition on words that each of them gets with what the query
 * itself asks for. The first test prints conditions as text and also looks at whether the words
 * alone decide and whether a tree is kept. The second generates deep random nests together with
 * two texts each, one of which must match, and runs all the texts against all the stored queries.
 * It does so with g_bPercolateShortWays off and on, and both runs must find the same documents.
 */
#include "percolate/word_condition.h"

#include "percolate/add_query.h"
#include "percolate/match_documents.h"
#include "percolate/percolate_fixture.h"

#include <random>

namespace
{
/// Writes a condition as text.
struct ConditionText_t
{
	using Set_t = std::string;
	// Leads from a term's hash back to its word. A hash that is not in the map prints as an empty
	// text, so a query that adds another plain word to the table below needs that word in the
	// constructor's list.
	std::map<uint64_t, std::string> m_hWords;

	ConditionText_t ()
	{
		for ( const char * sWord : { "fox", "dog", "red", "hen", "cat", "owl" } )
			m_hWords[vexHashTerm ( sWord )] = sWord;
	}
	Set_t All () const { return "all"; }
	Set_t Word ( uint64_t uTerm ) { return m_hWords[uTerm]; }
	Set_t Wildcard ( const char * sText ) const { return sText; }
	// Brackets around every operation show grouping and operand order in the text, so a condition
	// that is merely equivalent fails the comparison.
	Set_t And ( const Set_t & a, const Set_t & b ) const { return "(" + a + " & " + b + ")"; }
	Set_t Or ( const Set_t & a, const Set_t & b ) const { return "(" + a + " | " + b + ")"; }
	Set_t AndNot ( const Set_t & a, const Set_t & b ) const { return "(" + a + " - " + b + ")"; }
};
} // namespace

TEST ( WordCondition, KnowsWhatTheWordsOfADocumentTell )
{
	PercolateFixture_c tTest ( "min_infix_len = 2" );
	tTest.Open ();
	std::string sDeep = "fox";
	// Each round wraps the query in one more NOT: "dog -(red fox)", then "dog -(red dog -(red
	// fox))". After twenty rounds the expected condition is just "all", with the decision left to
	// the tree.
	for ( int i = 0; i < 20; i++ )
		sDeep = "dog -(red " + sDeep + ")";
	const struct
	{
		std::string m_sQuery;
		// May let through more documents than the query matches, but not fewer. For fox -"dog hen"
		// the excluded phrase is dropped, because a document with dog and hen apart from each
		// other still matches.
		std::string m_sCondition;
		bool m_bDecides; ///< whoever meets the condition matches
		bool m_bTermsOnly;
	} dCases[] = {
		{ "fox", "fox", true, true },
		{ "fox dog fox", "((fox & dog) & fox)", true, true },
		{ "fox -dog", "(fox - dog)", true, true },
		{ "fox -(dog | hen)", "(fox - (dog | hen))", true, true },
		{ "fox -(dog -hen)", "(fox - (dog - hen))", true, true },
		{ "fox -\"dog hen\"", "fox", false, true },
		{ "fox -^dog", "fox", false, true },
		{ "fox | dog", "(fox | dog)", true, false },
		{ "fox (dog | hen)", "(fox & (dog | hen))", true, false },
		{ "(fox | dog) (red | do*) hen", "(((red | do*) & (fox | dog)) & hen)", true, false },
		{ "fox | (red dog) | (cat -(owl hen))", "((fox | (red & dog)) | (cat - (owl & hen)))", true, false },
		{ "fox | (dog | (hen | (cat -(red owl))))", "((((cat - (red & owl)) | hen) | dog) | fox)", true, false },
		{ "fox f?x", "(fox & f?x)", true, true },
		{ "unstoppable*", "unstoppable*", true, true },
		{ "fox MAYBE dog", "fox", true, false },
		{ "\"fox dog\"", "(fox & dog)", false, false },
		{ "\"fox dog\" | hen", "((fox & dog) | hen)", false, false },
		{ "\"fox dog hen\"/2", "((fox | dog) | hen)", false, false },
		{ "\"fox dog\"~5 << hen", "((fox & dog) & hen)", false, false },
		{ "fox NEAR/3 dog", "(fox & dog)", false, false },
		{ "fox NOTNEAR/3 dog", "fox", false, false },
		{ "^fox dog", "(fox & dog)", false, true },
		{ "@title[3] fox", "fox", false, true },
		{ "", "all", true, true },
		{ "...", "all", false, true },
		{ sDeep, "all", false, true },
	};
	QueryChain_t tChain ( tTest.Index (), tTest.Index ().GetInternalSchema () );
	for ( const auto & tCase : dCases )
	{
		PercolateQueryArgs_t tArgs = StoreArgs ( tCase.m_sQuery.c_str () );
		std::unique_ptr<StoredQuery_t> pQuery ( AddQuery ( tArgs, tChain, tTest.m_sError ) );
		ASSERT_TRUE ( pQuery ) << tCase.m_sQuery << ": " << tTest.m_sError.scstr ();
		ConditionText_t tText;
		// Run gets its operations from the object passed in, so with strings as sets the result is
		// the condition's text.
		EXPECT_EQ ( tCase.m_sCondition, pQuery->m_tWords.Run ( tText ) ) << tCase.m_sQuery;
		EXPECT_EQ ( tCase.m_bDecides, pQuery->m_bWordsDecide ) << tCase.m_sQuery;
		EXPECT_EQ ( tCase.m_bTermsOnly, pQuery->m_bTermsOnly ) << tCase.m_sQuery;
		// A query that its words decide is stored without a tree, and one that they don't decide
		// must have it.
		EXPECT_EQ ( tCase.m_bDecides, !pQuery->m_pTree ) << tCase.m_sQuery;
		// weights come from the tree
		tArgs.m_dFilters.Add ( RangeFilter ( "@weight", 1500 ) );
		pQuery.reset ( AddQuery ( tArgs, tChain, tTest.m_sError ) );
		ASSERT_TRUE ( pQuery ) << tCase.m_sQuery << ": " << tTest.m_sError.scstr ();
		// With the filter on weight the tree has to stay even where words decide. The empty query
		// is the one case without a tree both times.
		EXPECT_EQ ( tCase.m_sQuery.empty (), !pQuery->m_pTree ) << tCase.m_sQuery;
	}
}

namespace
{
/// Deep queries of words that come once each, and texts for which the deepest word decides.
class RandomNest_c
{
public:
	// Each word in it is followed by a blank, so m_sDeepest can be appended directly.
	std::string m_sText; ///< without that word
	std::string m_sDeepest;

	/// iNots of a hundred operators are NOT.
	RandomNest_c ( uint32_t uSeed, int iNots ) : m_tRandom ( uSeed ), m_iNots ( iNots ) {}

	// Keeps one rule at each level: of m_sText and m_sText plus the deepest word, exactly one
	// matches. If the side operand matches, "side deep" or "side -deep" hangs on the deep one; if
	// it does not, "side | deep" or "deep -side" does. With w0x in the text, "(w0x) (w1x)" needs
	// w1x; without it, "(w0x) | (w1x)" does.
	std::string Query ( int iLevels )
	{
		// Taken from NewWord and not from Word, which might have put it into m_sText.
		if ( !iLevels )
			return m_sDeepest = NewWord ();
		bool bMatches = false;
		const std::string sOther = "(" + Side ( bMatches ) + ")";
		const std::string sDeep = "(" + Query ( iLevels - 1 ) + ")";
		// the operator leaves the decision to the deep operand
		if ( Below ( 100 ) < m_iNots )
			return bMatches ? sOther + " -" + sDeep : sDeep + " -" + sOther;
		const char * sOperator = bMatches ? " " : " | ";
		return Below ( 2 ) ? sOther + sOperator + sDeep : sDeep + sOperator + sOther;
	}

private:
	std::mt19937 m_tRandom;
	const int m_iNots;
	int m_iWords = 0;

	int Below ( int iLimit ) { return int ( m_tRandom () % uint32_t ( iLimit ) ); }
	// The closing x keeps one word from being the beginning of another: w1x* does not match w10x,
	// though w1* would.
	std::string NewWord () { return "w" + std::to_string ( m_iWords++ ) + "x"; }
	std::string Word ( bool & bMatches )
	{
		const std::string sWord = NewWord ();
		bMatches = Below ( 2 );
		if ( bMatches )
			m_sText += sWord + " ";
		// One word in four gets a star. As no other word begins with it, the star does not change
		// what bMatches says.
		return Below ( 4 ) ? sWord : sWord + "*";
	}
	/// A word, or a nest of its own.
	std::string Side ( bool & bMatches )
	{
		std::string sQuery = Word ( bMatches );
		// Two sides in three stay a single word; the others are wrapped up to 19 times.
		for ( int i = Below ( 3 ) ? 0 : Below ( 20 ); i > 0; i-- )
		{
			bool bWord = false;
			const std::string sWord = Word ( bWord );
			const bool bNot = Below ( 100 ) < m_iNots;
			const bool bOr = Below ( 2 );
			sQuery = sWord + ( bNot ? " -(" : bOr ? " | (" : " (" ) + sQuery + ")";
			// Follows the operator just written, with the new word on the left. A word in the text
			// before " -(" and a nest that matches give false.
			bMatches = bNot ? bWord && !bMatches : bOr ? bWord || bMatches : bWord && bMatches;
		}
		return sQuery;
	}
};
} // namespace

/// The trees are the judge.
TEST ( WordCondition, DecidesAboutDeepNests )
{
	constexpr int QUERIES = 100;
	PercolateFixture_c tTest ( "min_prefix_len = 2" );
	tTest.Open ();
	QueryChain_t tChain ( tTest.Index (), tTest.Index ().GetInternalSchema () );
	std::vector<std::string> dTexts;
	int iTooDeep = 0;
	for ( int i = 0; i < QUERIES; i++ )
	{
		// The share of NOT goes from 0 to 27 percent in steps of 3, and the depth below from 10 to
		// 49 levels.
		const int iNots = i % 10 * 3;
		RandomNest_c tNest ( uint32_t ( i ), iNots );
		const std::string sQuery = tNest.Query ( 10 + i % 40 );
		ASSERT_TRUE ( tTest.Store ( sQuery ) ) << sQuery << ": " << tTest.m_sError.scstr ();
		const std::unique_ptr<StoredQuery_t> pQuery (
			AddQuery ( StoreArgs ( sQuery.c_str () ), tChain, tTest.m_sError ) );
		iTooDeep += !pQuery->m_bWordsDecide;
		// Without NOT the words must decide at any depth; only nests with NOT may need the tree.
		EXPECT_TRUE ( pQuery->m_bWordsDecide || iNots ) << sQuery;
		dTexts.push_back ( tNest.m_sText );
		dTexts.push_back ( tNest.m_sText + tNest.m_sDeepest );
	}
	// Both kinds must be well represented, or the test would prove little: more than 20 and fewer
	// than 50 of the 100 queries are left to their trees.
	EXPECT_LT ( QUERIES / 5, iTooDeep );
	EXPECT_GT ( QUERIES / 2, iTooDeep );

	std::vector<std::vector<uint32_t>> dFound;
	for ( bool bShortWays : { false, true } )
	{
		g_bPercolateShortWays = bShortWays;
		for ( size_t i = 0; i < dTexts.size (); i++ )
			ASSERT_TRUE ( tTest.Add ( i + 1, dTexts[i] ) );
		PercolateMatchResult_t tResult;
		tResult.m_bGetDocs = true;
		ASSERT_TRUE ( tTest.Index ().MatchDocuments ( tResult, tTest.m_sError ) ) << tTest.m_sError.scstr ();
		ASSERT_EQ ( QUERIES, tResult.m_iQueriesMatched );
		const uint32_t * pDocs = tResult.m_dDocs.begin ();
		for ( uint32_t i = 1; i <= QUERIES; i++ )
		{
			// The list has for each query a count and then that many document ids, so the next
			// query begins count + 1 entries further on.
			const uint32_t * const pEnd = pDocs + *pDocs + 1;
			// Query i owns documents 2i-1 and 2i, and just one of them may match. Others are not
			// counted, because every nest starts its words at w0x and so may match texts made for
			// another one.
			EXPECT_EQ ( 1, std::count ( pDocs + 1, pEnd, 2 * i - 1 ) + std::count ( pDocs + 1, pEnd, 2 * i ) ) << i;
			pDocs = pEnd;
		}
		dFound.emplace_back ( tResult.m_dDocs.begin (), tResult.m_dDocs.end () );
	}
	EXPECT_EQ ( dFound[0], dFound[1] );
}
