/*
 * Checks matching through the interface of an index: queries are stored in a fixture, documents
 * are added and matched, and the ids that come back are compared as text. The first tests have
 * small cases with known results. The later ones draw random queries and texts and compare
 * percolation with searches in a normal index, or the short ways with the trees. Matching uses up
 * the documents, so they are added again before each round. The number of threads and
 * g_bPercolateShortWays outlive a test, so the tests that change them set them back at their end.
 */
#include "percolate/match_documents.h"

#include "percolate/percolate_fixture.h"
#include "rt/live_fixture.h"
#include "rt/reconfigure.h"
#include "text/common_settings.h"
#include "text/morphology/lemmatize_word.h"
#include "text/morphology/test_lexicon.h"

#include <random>
#include <sstream>
#include <thread>

// The position in the stream is 0 only before the first value, so spaces come between values and
// an empty list gives an empty string.
static std::string Join ( const vex::Vector_T<uint32_t> & dValues )
{
	std::ostringstream sOut;
	for ( uint32_t uValue : dValues )
		sOut << ( sOut.tellp () ? " " : "" ) << uValue;
	return sOut.str ();
}

/// The ids of the queries that match these texts, each text a document with its number as id.
static std::string Match ( PercolateFixture_c & tStored, const std::vector<std::string> & dTexts )
{
	// Ids start at 1, because 0 is refused. EXPECT is used throughout, since ASSERT does not
	// compile in a function that returns a value.
	for ( size_t i = 0; i < dTexts.size (); i++ )
		EXPECT_TRUE ( tStored.Add ( i + 1, dTexts[i] ) ) << tStored.m_sError.scstr ();
	PercolateMatchResult_t tResult;
	EXPECT_TRUE ( tStored.Index ().MatchDocuments ( tResult, tStored.m_sError ) ) << tStored.m_sError.scstr ();
	vex::Vector_T<uint32_t> dIds;
	for ( const PercolateQueryDesc & tQuery : tResult.m_dQueryDesc )
		dIds.Add ( uint32_t ( tQuery.m_uQueryID ) );
	return Join ( dIds );
}

TEST ( MatchDocuments, MatchesWhatCameBeforeTheyGotTooLong )
{
	PercolateFixture_c tStored;
	tStored.Open ();
	ASSERT_TRUE ( tStored.Store ( "red fox" ) && tStored.Store ( "blue" ) );
	// The limit is static and would hold for all later tests, so the usual one is kept and put
	// back below.
	const int64_t iUsual = std::exchange ( RtAccum_t::m_iMaxBytes, 1000 );
	ASSERT_TRUE ( tStored.Add ( 1, "red fox" ) );
	// 4 letters and 1000 spaces are 1004 bytes, over the limit of 1000. The document before it
	// must survive the refusal.
	EXPECT_FALSE ( tStored.Add ( 2, "blue" + std::string ( 1000, ' ' ) ) );
	EXPECT_EQ ( 0u, std::string ( tStored.m_sError.scstr () ).find ( "transaction too long (" ) );
	RtAccum_t::m_iMaxBytes = iUsual;
	// No further texts are added, so only document 1 is matched. Query 2 would show up if the
	// refused text had got in.
	EXPECT_EQ ( "1", Match ( tStored, {} ) );
}

TEST ( MatchDocuments, CountsWhatItDoes )
{
	PercolateFixture_c tStored;
	tStored.Open ();
	// The queries get ids in the order in which they are stored, from 1 on.
	for ( const char * sQuery : { "red fox", "red dog", "blue", "red | green" } )
		ASSERT_TRUE ( tStored.Store ( sQuery ) );
	// Without text, so only the filter decides: gid 20 passes and gid 10 does not.
	PercolateQueryArgs_t tFilterOnly;
	tFilterOnly.m_dFilters.Add ( RangeFilter ( "gid", 15 ) );
	ASSERT_EQ ( 5u, tStored.Store ( tFilterOnly ) );
	// Both words occur, but not in the same document, so this query must be ruled out without
	// being evaluated.
	ASSERT_TRUE ( tStored.Store ( "fox dog" ) );
	// The counts and the order of the results must not depend on the number of threads.
	for ( int iThreads : { 1, 4 } )
	{
		SetPercolateThreads ( iThreads );
		ASSERT_TRUE ( tStored.Add ( 1, "red fox", 10 ) && tStored.Add ( 2, "red dog", 20 ) );
		PercolateMatchResult_t tResult;
		tResult.m_bGetDocs = tResult.m_bGetQuery = tResult.m_bVerbose = true;
		ASSERT_TRUE ( tStored.Index ().MatchDocuments ( tResult, tStored.m_sError ) );
		// Each matching query gives a count and then its ids: query 1 has document 1, query 2 has
		// document 2, query 4 has both and query 5 has document 2.
		EXPECT_EQ ( "1 1 1 2 2 1 2 1 2", Join ( tResult.m_dDocs ) );
		EXPECT_EQ ( 4, tResult.m_iQueriesMatched );
		EXPECT_EQ ( 5, tResult.m_iDocsMatched );
		EXPECT_EQ ( 6, tResult.m_iTotalQueries );
		// These are "blue" and "fox dog"; the other four of the six are evaluated and match.
		EXPECT_EQ ( 2, tResult.m_iEarlyOutQueries );
		EXPECT_EQ ( 5, tResult.m_iOnlyTerms );
		// One time for each query that matched, not for each one that was stored.
		EXPECT_EQ ( 4, tResult.m_dQueryDT.GetLength () );
		// The fourth match is query 5, as query 3 is not among them.
		EXPECT_STREQ ( "gid>=15", tResult.m_dQueryDesc[3].m_sFilters.scstr () );
	}
	SetPercolateThreads ( 1 );

	// without documents the result stays as it was
	PercolateMatchResult_t tNothing;
	// The loop has used up its documents, so there is nothing left to match here.
	EXPECT_TRUE ( tStored.Index ().MatchDocuments ( tNothing, tStored.m_sError ) );
	EXPECT_EQ ( 0, tNothing.m_iTotalQueries );
}

TEST ( MatchDocuments, ReadsQueriesAsSearchesDo )
{
	const std::string sStems = "\nmorphology = stem_en\nindex_exact_words = 1";
	const TestFolder_c tFolder;
	// The lexicon has to be in its folder, and the base path has to point there, before a fixture
	// opens an index that lemmatizes.
	BuildPak ( AOT_RU, ReadLexicon ( AOT_RU ), tFolder.Path ( "ru.pak" ) );
	g_sLemmatizerBase = tFolder.Folder ().c_str ();
	// The second form gives a word with an asterisk in it, which must be taken as a plain word and
	// not as a wildcard that finds "fox".
	tFolder.Write ( "forms", "jogging > running\nstar > f*x" );
	const std::string sForms = std::string ( "\nwordforms = " ) + tFolder.Path ( "forms" ).cstr ();
	const std::string sLemmas = "morphology = lemmatize_ru_all, stem_en" + sForms;
	// The asterisk is a letter here and prefixes are indexed as well, so the result of the
	// wordform could be mistaken for a wildcard.
	const std::string sStar = "charset_table = a..z, *\nmin_prefix_len = 1" + sForms;
	const struct
	{
		std::string m_sKeys;
		const char * m_sQuery;
		const char * m_sText;
		bool m_bMatches;
	} dCases[] = {
		{ "min_infix_len = 2" + sStems, "\"fo* dog\"", "fox dog foe running wolves", true },
		{ "min_infix_len = 2" + sStems, "\"fo* fox\"", "fox dog foe running wolves", false },
		{ "min_infix_len = 2" + sStems, "ru?ning", "running", true },
		{ "min_infix_len = 2" + sStems, "=runn*", "running", true },
		{ "min_infix_len = 2" + sStems, "?olves", "wolves", true },
		{ "min_infix_len = 2" + sStems, "*olve*", "wolves", true },
		{ "min_infix_len = 2" + sStems, "*wolf*", "wolves", false },
		{ "min_infix_len = 2" + sStems, "\"fo* foe\"~2", "fox foe", true },
		{ "min_infix_len = 2", "^fo*$", "fox", true },
		{ "min_infix_len = 2", "^fo*$", "fox dog", false },
		{ "min_infix_len = 2", "@title[2] do*", "red fox dog", false },
		{ "min_infix_len = 2", "*\u0430\u0442*", "\u0431\u0440\u0430\u0442\u044c\u044f", true },
		{ "min_infix_len = 2", "*\u0436?ox*", "\u0436fox", true },
		{ "min_prefix_len = 2" + sStems, "*fox", "foxy", false },
		{ "min_prefix_len = 2" + sStems, "*fox", "fox", true },
		{ "min_prefix_len = 2" + sStems, "f*", "fox", true },
		// without parts of words these are no letters
		{ "", "who is the fox?", "who is the fox", true },
		{ "", "fox*", "fox", true },
		{ "", "fox*", "foxes", false },
		{ "charset_table = a..z, *", "f*x", "f*x", true },
		{ "charset_table = a..z, *", "f*x", "fox", false },
		{ "charset_table = a..z, *", "\"f*x dog\"", "f*x fox dog", false },
		{ "charset_table = a..z, *", "\"f*x dog\"", "fox f*x dog", true },
		{ "blend_chars = %", "\"100% wool\"", "100% cotton, 100 wool", false },
		{ "blend_chars = %", "\"100% wool\"", "100% wool", true },
		// a text without words finds nothing, but no text all documents
		{ "min_word_len = 2", "c++", "fox", false },
		{ "", "...", "fox", false },
		{ "regexp_filter = dog =>", "dog", "fox", false },
		{ "", " ", "fox", true },
		// what a wordform gives is final, but "running" as typed has the stem "run"
		{ sLemmas, "jogging running", "jogging", false },
		{ sLemmas, "running jogging", "runs", false },
		{ sLemmas, "running jogging", "jogging runs", true },
		{ sLemmas, "\"jogging running\"", "jogging jogging", false },
		{ sLemmas, "\"jogging running\"", "jogging runs", true },
		// nor has anybody typed this wildcard
		{ sStar, "star", "fox", false },
		{ sStar, "star", "star", true },
		{ sStar, "\"star dog\"", "star fox dog", false },
		{ sStar, "\"star dog\"", "fox star dog", true },
	};
	// The settings differ from case to case, so each one has an index of its own with a single
	// query and a single document.
	for ( const auto & tCase : dCases )
	{
		PercolateFixture_c tStored ( tCase.m_sKeys );
		tStored.Open ();
		ASSERT_TRUE ( tStored.Store ( tCase.m_sQuery ) ) << tStored.m_sError.scstr ();
		// The only query has id 1, so the result is either that or empty.
		EXPECT_EQ ( tCase.m_bMatches ? "1" : "", Match ( tStored, { tCase.m_sText } ) )
			<< tCase.m_sQuery << " in " << tCase.m_sText;
	}
	// After the loop, when no fixture that uses the lemmatizer is left.
	vexAotShutdown ();
}

TEST ( MatchDocuments, TakesDocumentsWithAnyIds )
{
	PercolateFixture_c tStored ( "min_infix_len = 2" );
	tStored.Open ();
	PercolateQueryArgs_t tArgs;
	tArgs.m_sQuery = "red fox";
	tArgs.m_dFilters.Add ( RangeFilter ( "gid", 15 ) );
	ASSERT_TRUE ( tStored.Store ( tArgs ) && tStored.Store ( "red dog" ) && tStored.Store ( "r* fox" ) );
	// The ids are neither dense nor in order, and 4000000000 needs all 32 bits. The last document
	// has a gid of 10, which the filter of query 1 rejects.
	ASSERT_TRUE ( tStored.Add ( 900, "red fox", 20 ) && tStored.Add ( 7, "red dog", 20 ) &&
				  tStored.Add ( 4000000000, "old red fox", 20 ) && tStored.Add ( 80, "red fox", 10 ) );
	// the last one of an id counts
	ASSERT_TRUE ( tStored.Add ( 900, "red dog", 20 ) );
	// The two ids just outside the range: 0 and 4294967296, the first that does not fit into 32
	// bits.
	EXPECT_FALSE ( tStored.Add ( 0, "red dog" ) );
	EXPECT_STREQ ( "document id 0 is out of range", tStored.m_sError.cstr () );
	EXPECT_FALSE ( tStored.Add ( 1ull << 32, "red dog" ) );
	PercolateMatchResult_t tResult;
	tResult.m_bGetDocs = true;
	ASSERT_TRUE ( tStored.Index ().MatchDocuments ( tResult, tStored.m_sError ) );
	// Documents come in the order of their ids, not in that of adding. Query 1 has only
	// 4000000000, as 900 became "red dog" and 80 fails the filter. Query 2 has 7 and 900, and
	// query 3 has 80 and 4000000000.
	EXPECT_EQ ( "1 4000000000 2 7 900 2 80 4000000000", Join ( tResult.m_dDocs ) );
}

TEST ( MatchDocuments, WeighsWordsThatAreAlsoExcluded )
{
	PercolateFixture_c tStored;
	tStored.Open ();
	// The same word is excluded on one side and wanted on the other. The filter by weight makes
	// the query go through a ranker, and documents with either word must reach the limit.
	PercolateQueryArgs_t tArgs = StoreArgs ( "(cat -dog) | dog" );
	tArgs.m_dFilters.Add ( RangeFilter ( "@weight", 1590 ) );
	ASSERT_TRUE ( tStored.Store ( tArgs ) );
	uint64_t uID = 0;
	// "dog" and "cat" occur in one of four documents each; the two others match nothing.
	for ( const char * sText : { "dog", "cat", "fox", "fox" } )
		ASSERT_TRUE ( tStored.Add ( ++uID, sText ) );
	PercolateMatchResult_t tResult;
	tResult.m_bGetDocs = true;
	ASSERT_TRUE ( tStored.Index ().MatchDocuments ( tResult, tStored.m_sError ) );
	// Two documents, with the ids 1 and 2.
	EXPECT_EQ ( "2 1 2", Join ( tResult.m_dDocs ) );
}

TEST ( MatchDocuments, LooksIntoAllFields )
{
	std::string sFields = "morphology = stem_en\nindex_exact_words = 1\nmorphology_skip_fields = f39\n";
	// With the title in front these make 40 fields, so the number in a name is also the position
	// of the field, and some positions lie beyond 32 bits.
	for ( int i = 1; i < 40; i++ )
		sFields += "rt_field = f" + std::to_string ( i ) + "\n";
	PercolateFixture_c tStored ( sFields );
	tStored.Open ();
	for ( const char * sQuery :
		{ "fox", "@f35 fox", "@f34 fox", "@f35 ^fox$", "@f39 =running", "@f39 run", "@f35 run" } )
		ASSERT_TRUE ( tStored.Store ( sQuery ) ) << tStored.m_sError.scstr ();
	std::vector<VecTraits_T<const char>> dFields ( 40, VecTraits_T<const char> ( "", 0 ) );
	// The number is the length of the text in bytes, here 11 and below 7.
	dFields[35] = { "fox running", 11 };
	dFields[39] = { "running", 7 };
	ASSERT_TRUE ( tStored.AddFields ( 1, dFields ) ) << tStored.m_sError.scstr ();
	// Query 3 looks into an empty field, and query 4 wants "fox" to be the whole field. Query 6
	// fails because field 39 is left out of stemming, while query 7 finds the stem of "running" in
	// field 35.
	EXPECT_EQ ( "1 2 5 7", Match ( tStored, {} ) );
}

TEST ( MatchDocuments, FindsWordsThatAreStoredCut )
{
	PercolateFixture_c tStored ( "charset_table = U+10428..U+1044F" );
	tStored.Open ();
	std::string sLong;
	// Each of these characters takes 4 bytes in UTF-8, so the word has 128 bytes.
	for ( int i = 0; i < 32; i++ )
		sLong += "\U00010428";
	ASSERT_TRUE ( tStored.Store ( sLong ) );
	// The query and the text must be cut in the same way, or the word would not be found again.
	EXPECT_EQ ( "1", Match ( tStored, { sLong } ) );
}

TEST ( MatchDocuments, ReportsFailedFilters )
{
	PercolateFixture_c tStored ( "rt_attr_uint = old" );
	tStored.Open ();
	PercolateQueryArgs_t tArgs = StoreArgs ( "fox" );
	tArgs.m_dFilters.Add ( RangeFilter ( "nothing", 15 ) );
	// A filter by an unknown attribute is refused on storing. For one to fail in matching, its
	// attribute has to vanish later.
	EXPECT_FALSE ( tStored.Store ( tArgs ) );
	EXPECT_STREQ ( "no such filter attribute 'nothing'", tStored.m_sError.scstr () );
	tArgs.m_dFilters[0].m_sAttrName = "old";
	// Query 1 filters by the attribute "old", and query 2 has no filter.
	ASSERT_TRUE ( tStored.Store ( tArgs ) && tStored.Store ( "fox" ) );
	// a variable may come later
	tArgs.m_dFilters[0].m_eType = FILTER_USERVAR;
	tArgs.m_dFilters[0].m_dStrings.Add ( "@later" );
	// Accepted although nobody has set the variable, so this filter, too, can only fail in
	// matching.
	ASSERT_TRUE ( tStored.Store ( tArgs ) );

	CVexReconfigureSettings tSettings;
	CVexReconfigureSetup tSetup;
	// The schema of a fixture with default settings, which lacks the attribute "old".
	tSettings.m_tSchema = PercolateFixture_c ().Create ()->GetInternalSchema ();
	ASSERT_FALSE ( tStored.Index ().IsSameSettings ( tSettings, tSetup, tStored.m_sError ) );
	ASSERT_TRUE ( tStored.Index ().Reconfigure ( tSetup, tStored.m_sError ) ) << tStored.m_sError.scstr ();
	ASSERT_TRUE ( tStored.Add ( 1, "fox" ) );
	PercolateMatchResult_t tResult;
	ASSERT_TRUE ( tStored.Index ().MatchDocuments ( tResult, tStored.m_sError ) );
	// Queries 1 and 3 fail while query 2 still matches: one bad query must not spoil the others.
	// The message names the least id with its own reason.
	EXPECT_EQ ( 2, tResult.m_iQueriesFailed );
	EXPECT_EQ ( 1, tResult.m_iQueriesMatched );
	EXPECT_STREQ (
		"2 queries failed, the first (id=1) with: no such filter attribute 'old'", tResult.m_sMessages.sWarning () );
}

TEST ( MatchDocuments, MatchesWhileQueriesComeAndGo )
{
	constexpr int ROUNDS = 40;
	PercolateFixture_c tStored;
	tStored.Open ();
	// All 50 match the text "a red fox", the odd ones by both words and the even ones by "red"
	// alone.
	for ( int i = 0; i < 50; i++ )
		ASSERT_TRUE ( tStored.Store ( i % 2 ? "red fox" : "red | \"old fox\"" ) );
	SetPercolateThreads ( 4 );
	std::thread tChanges (
		[&]
		{
			// Adds 20 queries and deletes them again in each round, so clients may see any number
			// of them, but the 50 stay.
			for ( int i = 0; i < ROUNDS; i++ )
			{
				PercolateQueryArgs_t tArgs;
				tArgs.m_sQuery = "fox red";
				tArgs.m_sTags = "passing";
				CVexString sError;
				for ( int j = 0; j < 20; j++ )
					EXPECT_TRUE (
						tStored.Index ().CommitPercolate ( tStored.Index ().Query ( tArgs, sError ), sError ) );
				// All 20 must be found by their tag, so none is left over for the next round.
				EXPECT_EQ ( 20, tStored.Index ().DeleteQueries ( "passing", sError ) );
			}
		} );
	std::vector<std::thread> dClients;
	for ( int iClient = 0; iClient < 3; iClient++ )
		dClients.emplace_back (
			[&]
			{
				for ( int i = 0; i < ROUNDS; i++ )
				{
					PercolateMatchResult_t tResult;
					CVexString sError;
					// The first text matches each query that can be stored at that moment, the
					// passing ones included. That is what lets the checks below be exact while the
					// number of queries changes.
					EXPECT_TRUE ( tStored.Add ( 1, "a red fox" ) && tStored.Add ( 2, "a blue fox" ) );
					EXPECT_TRUE ( tStored.Index ().MatchDocuments ( tResult, sError ) ) << sError.scstr ();
					EXPECT_LE ( 50, tResult.m_iQueriesMatched );
					// Both numbers must come from the same state of the list. A query that was
					// counted but gone before it was matched would make them differ.
					EXPECT_EQ ( tResult.m_iTotalQueries, tResult.m_iQueriesMatched );
					EXPECT_EQ ( 0, tResult.m_iEarlyOutQueries );
				}
			} );
	tChanges.join ();
	for ( std::thread & tClient : dClients )
		tClient.join ();
	SetPercolateThreads ( 1 );
}

namespace
{
/// Texts of few words, which therefore often match, and queries for them.
class RandomTexts_c
{
public:
	/// What the settings of an index allow in queries and texts.
	struct Language_t
	{
		bool m_bParts = false; ///< wildcards
		bool m_bExact = false; ///< "=word"
		bool m_bMarkup = false;
		bool m_bBlended = false; ///< "word-word"
	};

	// The same seed gives the same texts and queries in each run, so a failure can be repeated.
	RandomTexts_c ( uint32_t uSeed, const Language_t & tLanguage ) : m_tRandom ( uSeed ), m_tLanguage ( tLanguage ) {}
	// From 0 to iLimit - 1. The limit must be positive, as it is a divisor.
	int Below ( int iLimit ) { return int ( m_tRandom () % uint32_t ( iLimit ) ); }
	std::string Text ()
	{
		// From 1 to 12 words, so a text is never empty.
		std::string sText;
		for ( int i = 1 + Below ( 12 ); i > 0; i-- )
		{
			// The full stop ends sentences, "p" ends paragraphs and "h1" is the zone that the
			// leaves ask for. Tags are drawn singly, so they may be unbalanced.
			static const char * const dMarkup[] = { ". ", "<h1>", "</h1> ", "<p>" };
			sText += Word () + " ";
			if ( m_tLanguage.m_bMarkup && !Below ( 3 ) )
				sText += dMarkup[Below ( 4 )];
		}
		return sText;
	}
	// Each level takes one off the depth, and at 0 only leaves are left. A third of the calls stop
	// earlier, so queries of all sizes come up.
	std::string Query ( int iDepth = 2 )
	{
		if ( !iDepth || !Below ( 3 ) )
			return Leaf ();
		const std::string sLeft = Query ( iDepth - 1 );
		const std::string sRight = Query ( iDepth - 1 );
		// Cases 5 to 7 fall to the default, so a plain "and" is the most frequent of the
		// operators.
		switch ( Below ( 8 ) )
		{
		case 0: return "(" + sLeft + " | " + sRight + ")";
		case 1: return "(" + sLeft + " !" + ( Below ( 2 ) ? Leaf () : sRight ) + ")";
		case 2: return "(" + sLeft + " MAYBE " + sRight + ")";
		case 3: return "(" + Leaf () + " << " + Leaf () + ")";
		case 4: return "(" + Word () + " NEAR/3 " + Word () + ")";
		default: return "(" + sLeft + " " + sRight + ")";
		}
	}

private:
	std::mt19937 m_tRandom;
	const Language_t m_tLanguage;

	std::string Word ()
	{
		if ( m_tLanguage.m_bBlended && !Below ( 6 ) )
			return PlainWord () + "-" + PlainWord ();
		return PlainWord ();
	}
	std::string PlainWord ()
	{
		// The order matters, since the lesser of two draws picks the word: "run" comes up in 39 of
		// 400 cases and "unhoused" in 1. Many words share a stem or contain one another, such as
		// "under" and "thunder".
		static const char * const dWords[] = { "run", "running", "runner", "runs", "fox", "foxes", "wolf", "wolves",
			"red", "redder", "dog", "dogs", "under", "thunder", "walked", "walking", "a", "house", "housing",
			"unhoused" };
		// some words are frequent
		return dWords[std::min ( Below ( 20 ), Below ( 20 ) )];
	}
	std::string Part ()
	{
		const std::string sWord = Word ();
		// Shorter words stay whole, because the cuts below need at least 4 letters. Half of the
		// longer ones stay whole, too.
		if ( !m_tLanguage.m_bParts || sWord.size () < 4 || Below ( 2 ) )
			return m_tLanguage.m_bExact && !Below ( 5 ) ? "=" + sWord : sWord;
		// From "wolf" these make "*olf*", "?olf", "wo?f" and "wol*".
		switch ( Below ( 4 ) )
		{
		case 0: return "*" + sWord.substr ( 1, 3 ) + "*";
		case 1: return "?" + sWord.substr ( 1 );
		case 2: return sWord.substr ( 0, 2 ) + "?" + sWord.substr ( 3 );
		default: return sWord.substr ( 0, 3 ) + "*";
		}
	}
	std::string Leaf ()
	{
		if ( m_tLanguage.m_bMarkup && !Below ( 3 ) )
			switch ( Below ( 4 ) )
			{
			case 0: return "(ZONE:h1 " + Part () + ")";
			case 1: return "(ZONESPAN:h1 " + Word () + " " + Word () + ")";
			case 2: return "(" + Word () + " SENTENCE " + Part () + ")";
			default: return "(" + Word () + " PARAGRAPH " + Word () + ")";
			}
		// Half of the draws, 6 to 11, give a single word or a part of one.
		switch ( Below ( 12 ) )
		{
		case 0: return "\"" + Part () + " " + Part () + "\"";
		case 1: return "\"" + Word () + " " + Word () + " " + Word () + "\"~4";
		case 2: return "\"" + Word () + " " + Word () + " " + Word () + "\"/2";
		case 3: return "^" + Word ();
		case 4: return Word () + "$";
		case 5: return "@title[3] " + Part ();
		default: return Part ();
		}
	}
};
} // namespace

/// A percolate index and a normal one have the same documents, and answer the same queries.
TEST ( MatchDocuments, EqualsSearchesInANormalIndex )
{
	constexpr int DOCUMENTS = 150;
	constexpr int QUERIES = 400;
	const std::string sStems = "morphology = stem_en\nindex_exact_words = 1";
	const std::string sMarkup = "html_strip = 1\nindex_sp = 1\nindex_zones = h*";
	const struct
	{
		std::string m_sKeys;
		RandomTexts_c::Language_t m_tLanguage;
	} dCases[] = { { "", {} }, { sStems, { .m_bExact = true } }, { "min_infix_len = 3", { .m_bParts = true } },
		{ "min_infix_len = 3\n" + sStems, { .m_bParts = true, .m_bExact = true } },
		{ "min_infix_len = 3\n" + sMarkup, { .m_bParts = true, .m_bMarkup = true } },
		{ "bigram_index = all\nexpand_keywords = 1\n" + sStems, { .m_bExact = true } },
		{ "blend_chars = -\nblend_mode = trim_none, trim_all", { .m_bBlended = true } },
		{ "dict = crc\n" + sMarkup, { .m_bMarkup = true } } };
	// Goes up with each case, so that they do not all get the same texts.
	uint32_t uSeed = 1;
	for ( const auto & tCase : dCases )
	{
		RandomTexts_c tTexts ( uSeed++, tCase.m_tLanguage );
		PercolateFixture_c tStored ( tCase.m_sKeys );
		LiveFixture_c tNormal ( tCase.m_sKeys );
		tStored.Open ();
		tNormal.Open ();
		std::vector<std::string> dTexts;
		for ( int i = 0; i < DOCUMENTS; i++ )
		{
			dTexts.push_back ( tTexts.Text () );
			ASSERT_TRUE ( tNormal.Add ( { uint64_t ( i ) + 1, dTexts.back (), uint32_t ( i ) } ) );
		}
		ASSERT_EQ ( 0, tNormal.Commit () );
		// The expected results come from a disk chunk, whose code for reading differs from that
		// for the small segment which is percolated.
		ASSERT_TRUE ( tNormal.Index ().ForceDiskChunk ( tNormal.m_sError ) ) << tNormal.m_sError.scstr ();

		// Holds only queries that find something; any other one must not be reported at all.
		std::map<uint64_t, std::pair<std::string, std::string>> hExpected; // a query and its documents
		for ( int i = 0; i < QUERIES; i++ )
		{
			CVexQuery tQuery;
			const std::string sQuery = tTexts.Query ();
			tQuery.m_sQuery = sQuery.c_str ();
			tQuery.m_eSort = VEX_SORT_EXTENDED;
			// Percolation lists documents by rising id, and the two lists are compared as text.
			tQuery.m_sSortBy = "@id asc";
			// The lower bound is below 30 and the upper one is not, so the range cannot run
			// backwards.
			if ( !tTexts.Below ( 4 ) )
				tQuery.m_dFilters.Add ( RangeFilter ( "gid", tTexts.Below ( 30 ), 30 + tTexts.Below ( 30 ) ) );
			// with wildcards the weights depend on how an index expands them
			if ( !tCase.m_tLanguage.m_bParts && !tTexts.Below ( 5 ) )
				tQuery.m_dFilters.Add ( RangeFilter ( "@weight", 1400 + tTexts.Below ( 1500 ) ) );
			// The stored query gets the same text and the same filters as the search.
			PercolateQueryArgs_t tArgs;
			tArgs.m_sQuery = tQuery.m_sQuery;
			tArgs.m_dFilters = tQuery.m_dFilters;
			const uint64_t uID = tStored.Store ( tArgs );
			ASSERT_TRUE ( uID ) << sQuery << ": " << tStored.m_sError.scstr ();
			if ( const std::string sFound = tNormal.Search ( tQuery ); !sFound.empty () )
				hExpected[uID] = { sQuery, sFound };
		}
		// Keeps the test from passing with queries that hardly ever match: more than 100 of the
		// 400 must find something.
		EXPECT_LT ( size_t ( QUERIES / 4 ), hExpected.size () );

		// The four combinations must all give the results of the normal index, so an error shows
		// whether it lies in the trees, the short ways or the sharing among threads.
		for ( bool bShortWays : { false, true } )
			for ( int iThreads : { 1, 8 } )
			{
				SCOPED_TRACE ( tCase.m_sKeys + ( bShortWays ? ", short ways, threads: " : ", threads: " ) +
							   std::to_string ( iThreads ) );
				g_bPercolateShortWays = bShortWays;
				SetPercolateThreads ( iThreads );
				// 150 rows do not fit into one mask of 64 bits, so a query may have several
				// candidates that have to stay together.
				for ( int i = 0; i < DOCUMENTS; i++ )
					ASSERT_TRUE ( tStored.Add ( uint64_t ( i ) + 1, dTexts[size_t ( i )], uint32_t ( i ) ) );
				PercolateMatchResult_t tResult;
				tResult.m_bGetDocs = tResult.m_bGetQuery = true;
				ASSERT_TRUE ( tStored.Index ().MatchDocuments ( tResult, tStored.m_sError ) );
				// A fresh copy for each combination, from which every reported query is struck
				// off.
				auto hMissing = hExpected;
				int64_t iDoc = 0;
				for ( const PercolateQueryDesc & tQuery : tResult.m_dQueryDesc )
				{
					vex::Vector_T<uint32_t> dDocs;
					// A count comes before the ids of each query, so iDoc moves by one more than
					// the number of documents.
					const int64_t iDocs = tResult.m_dDocs[iDoc++];
					dDocs.Append ( { tResult.m_dDocs.Begin () + iDoc, iDocs } );
					iDoc += iDocs;
					// An id that is not expected gets an empty entry here, which differs from its
					// documents, so a query reported by mistake fails as well.
					EXPECT_EQ ( hMissing[tQuery.m_uQueryID].second, Join ( dDocs ) )
						<< tQuery.m_uQueryID << ": " << tQuery.m_sQuery.cstr ();
					hMissing.erase ( tQuery.m_uQueryID );
				}
				// What is left was found by the normal index but not by percolation.
				for ( const auto & [uID, tMissing] : hMissing )
					ADD_FAILURE () << uID << ": " << tMissing.first << " lacks " << tMissing.second;
			}
		// one document alone takes other ways than several
		SetPercolateThreads ( 1 );
		int64_t iFound = 0;
		for ( int i = 0; i < 10; i++ )
		{
			// Indexed by whether the short ways are on: 0 holds what the trees found and 1 what
			// the short ways found.
			vex::Vector_T<uint32_t> dFound[2];
			for ( bool bShortWays : { false, true } )
			{
				g_bPercolateShortWays = bShortWays;
				ASSERT_TRUE ( tStored.Add ( 1, dTexts[size_t ( i )], uint32_t ( i ) ) );
				PercolateMatchResult_t tResult;
				ASSERT_TRUE ( tStored.Index ().MatchDocuments ( tResult, tStored.m_sError ) );
				for ( const PercolateQueryDesc & tQuery : tResult.m_dQueryDesc )
					dFound[bShortWays].Add ( uint32_t ( tQuery.m_uQueryID ) );
			}
			iFound += dFound[0].GetLength ();
			EXPECT_EQ ( Join ( dFound[0] ), Join ( dFound[1] ) ) << tCase.m_sKeys << ": " << dTexts[size_t ( i )];
		}
		// Two empty lists would be equal, too, so the ten documents together must find more than
		// 100 queries.
		EXPECT_LT ( 100, iFound );
		g_bPercolateShortWays = true;
		SetPercolateThreads ( 1 );
	}
}

/// The lists by words must follow every change, and the trees are the judge of what they find.
TEST ( MatchDocuments, FollowsQueriesThatComeAndGo )
{
	PercolateFixture_c tStored ( "min_infix_len = 3" );
	tStored.Open ();
	RandomTexts_c tTexts ( 1, { .m_bParts = true } );
	// Returns nothing, as ASSERT demands, so the result goes out through the parameter.
	const auto fnMatch = [&] ( const std::vector<std::string> & dTexts, PercolateMatchResult_t & tResult )
	{
		for ( size_t i = 0; i < dTexts.size (); i++ )
			ASSERT_TRUE ( tStored.Add ( i + 1, dTexts[i], uint32_t ( i ) ) );
		tResult.m_bGetDocs = true;
		ASSERT_TRUE ( tStored.Index ().MatchDocuments ( tResult, tStored.m_sError ) );
	};
	for ( int iRound = 0; iRound < 200; iRound++ )
	{
		for ( int i = 0; i < 10; i++ )
		{
			// Only 100 ids for 2000 stores, so most of these replace a query and the lists by
			// words must drop the old one.
			PercolateQueryArgs_t tArgs = StoreArgs ( tTexts.Query ().c_str (), uint64_t ( 1 + tTexts.Below ( 100 ) ) );
			tArgs.m_bReplace = true;
			// Without text a query belongs to no word, and it may change places with one that
			// does.
			if ( !tTexts.Below ( 10 ) )
				tArgs.m_sQuery = "";
			// A filter by "gid" can go with the short ways, but one by "@weight" sends the query
			// through its tree.
			if ( !tTexts.Below ( 5 ) )
				tArgs.m_dFilters.Add ( RangeFilter ( tTexts.Below ( 2 ) ? "gid" : "@weight", tTexts.Below ( 30 ) ) );
			ASSERT_TRUE ( tStored.Store ( tArgs ) ) << tArgs.m_sQuery.scstr () << ": " << tStored.m_sError.scstr ();
		}
		// Up to 19 ids, which may repeat or have no query. Deleting must put up with both.
		std::vector<uint64_t> dGone ( size_t ( tTexts.Below ( 20 ) ) );
		for ( uint64_t & uID : dGone )
			uID = uint64_t ( 1 + tTexts.Below ( 100 ) );
		ASSERT_LE (
			0, tStored.Index ().DeleteQueries ( { dGone.data (), int64_t ( dGone.size () ) }, tStored.m_sError ) );

		// One document alone in odd rounds. The 70 of the even rounds are more than one mask of 64
		// rows can hold.
		std::vector<std::string> dTexts ( iRound % 2 ? 1 : 70 );
		for ( std::string & sText : dTexts )
			sText = tTexts.Text ();
		PercolateMatchResult_t tByTrees;
		// The trees go first and set the standard. Both runs see the same queries, as nothing is
		// stored or deleted between them.
		g_bPercolateShortWays = false;
		fnMatch ( dTexts, tByTrees );
		g_bPercolateShortWays = true;
		PercolateMatchResult_t tByWords;
		fnMatch ( dTexts, tByWords );
		ASSERT_EQ ( Join ( tByTrees.m_dDocs ), Join ( tByWords.m_dDocs ) ) << iRound << ": " << dTexts[0];
		ASSERT_EQ ( tByTrees.m_iOnlyTerms, tByWords.m_iOnlyTerms );
		// Checks the number of queries against the list of the index, which shows whether replaced
		// or deleted ones are still counted.
		ASSERT_EQ ( int ( tStored.List ().size () ), tByWords.m_iTotalQueries );
		// The lists of documents hold no query ids, so two queries with equal documents could be
		// mixed up unnoticed without this.
		for ( int64_t i = 0; i < tByTrees.m_dQueryDesc.GetLength (); i++ )
			ASSERT_EQ ( tByTrees.m_dQueryDesc[i].m_uQueryID, tByWords.m_dQueryDesc[i].m_uQueryID );
	}
}
