// Which documents whole searches find, where that hangs on how the index was built.

#include "base/json/json_object.h"
#include "probe/test_probe.h"

#include <gtest/gtest.h>
#include <random>
#include <sstream>

namespace
{
// One search and what its answer must hold. CheckSearches() compares both the ids and the warning,
// so a case that names no warning also demands that the answer has none.
struct SearchCase_t
{
	// Borrowed, not copied. Text made at run time, as in AnswersOrRefusesDeepQueries, must outlive
	// the check and stay unchanged after c_str() is taken.
	const char * m_sQuery;
	// Compared as one string: ids ascending, one space between them, and "z" in brackets right
	// behind its id, as in "1( 1:1 1:2) 2( 1:1)". Empty means that nothing may be found.
	std::string m_sFound; ///< ids, and the column "z" where the search has one
	const char * m_sWarning = "";
};

/// A search as the probe reads it, without the end of its line.
std::string MakeSearch ( const char * sQuery )
{
	// Built as a JSON object rather than by joining strings, as many queries here hold quotes and
	// backslashes that have to be escaped.
	JsonObj_c tRequest;
	tRequest.AddStr ( "do", "search" );
	tRequest.AddStr ( "index", "i" );
	tRequest.AddStr ( "query", sQuery );
	// A fixed order lets the ids be compared as plain text, whatever weights the ranker gives.
	tRequest.AddStr ( "sort", "@id asc" );
	const CVexString sRequest = tRequest.AsString ();
	// Drops the closing brace, so that callers can add more keys. What they add has to begin with
	// a comma, and they must close the object and the line themselves with "}\n".
	return { sRequest.cstr (), size_t ( sRequest.Length () - 1 ) };
}

/// Builds the index of the rows and lets the probe answer all queries.
template <size_t CASES>
void CheckSearches ( const std::string & sRows, const std::string & sFields, const std::string & sIndexKeys,
	const SearchCase_t ( &dCases )[CASES], const std::string & sOptions = "" )
{
	// Every call starts from a new probe and index. A row is the id, the fields in the order of
	// sFields, and gid, with tabs between them and a newline at the end; an empty field still
	// needs its tab.
	TestProbe_c tProbe;
	tProbe.Write ( "s.tsv", sRows );
	// These three files do nothing by themselves: they count only where sIndexKeys names them. The
	// same fox.txt serves as a list of stopwords in one test and of hitless words in another.
	tProbe.Write ( "fox.txt", "fox\n" );
	tProbe.Write ( "exceptions.txt", "19\" => 19inch\n.net => dotnet\n" );
	// The last two forms make a chain on purpose: "gnu" is indexed as "yak", while a "yak" in the
	// text is indexed as "emu". FindsFrequentWordsOfWildcardsAsTheyAre relies on a form not being
	// applied twice.
	tProbe.Write ( "forms.txt", "new york > bigapple\ngnu > yak\nyak > emu\n" );
	// The attribute is appended directly, so sFields has to end with a newline.
	tProbe.Configure ( sFields + "tsvpipe_attr_uint = gid", sIndexKeys );
	// The whole result is compared, so extra output fails it too. ASSERT_EQ leaves this function
	// only: the calling test goes on with its next check.
	ASSERT_EQ ( "[0] ", tProbe.Index () );
	// All requests go to the probe in one run. It writes one line for each in the order asked, so
	// the second loop can pair answers with cases by position alone.
	std::string sRequests;
	for ( const SearchCase_t & tCase : dCases )
		sRequests += MakeSearch ( tCase.m_sQuery ) + sOptions + "}\n";
	std::istringstream tAnswers ( tProbe.Ask ( sRequests ) );
	for ( const SearchCase_t & tCase : dCases )
	{
		std::string sAnswer;
		std::getline ( tAnswers, sAnswer );
		const JsonObj_c tAnswer ( sAnswer.c_str () );
		const JsonObj_c tMatches = tAnswer.GetItem ( "matches" );
		std::string sFound;
		// Writes the matches in the form of m_sFound. Documents 1 and 2 give "1 2"; with a column
		// "z" of " 1:1" for document 2, that one becomes "2( 1:1)", the inner space being part of
		// the value.
		for ( int i = 0; i < tMatches.Size (); i++ )
		{
			sFound += ( i ? " " : "" ) + std::to_string ( tMatches[i].GetItem ( "id" ).IntVal () );
			if ( tMatches[i].HasItem ( "z" ) )
				sFound += std::string ( "(" ) + tMatches[i].GetItem ( "z" ).SzVal () + ")";
		}
		EXPECT_EQ ( tCase.m_sFound, sFound ) << tCase.m_sQuery << ": " << sAnswer;
		// A missing warning is read as "", which equals the default of SearchCase_t. An unexpected
		// warning therefore fails a case even when its ids are right.
		EXPECT_STREQ ( tCase.m_sWarning, tAnswer.HasItem ( "warning" ) ? tAnswer.GetItem ( "warning" ).SzVal () : "" )
			<< tCase.m_sQuery;
	}
}
/// Asks for each text by a query of its own. Exceptions and wordforms are in the files that CheckSearches() writes, but
/// with more of them.
void CheckTextsFindThemselves (
	const std::vector<std::string> & dTexts, const std::vector<std::string> & dQueries, const std::string & sKeys )
{
	// dTexts and dQueries run in parallel: query i must find text i. The texts are all in one
	// index and may repeat, so a filter on the id ties each query to its own document.
	TestProbe_c tProbe;
	std::string sRows, sRequests;
	for ( size_t i = 0; i < dTexts.size (); i++ )
	{
		// Ids begin at 1, so the text at index 4 becomes document 5, and its request gets the
		// filter "values":[5].
		sRows += std::to_string ( i + 1 ) + "\t" + dTexts[i] + "\t1\n";
		sRequests += MakeSearch ( dQueries[i].c_str () ) + R"(,"filters":[{"attr":"@id","values":[)" +
					 std::to_string ( i + 1 ) + "]}]}\n";
	}
	tProbe.Write ( "s.tsv", sRows );
	tProbe.Write ( "exceptions.txt", "u.s. => usa\ninc => corp\nat&t => att\n" );
	tProbe.Write ( "forms.txt", "new york > bigapple\nacme inc > acme\n" );
	tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid", sKeys );
	ASSERT_EQ ( "[0] ", tProbe.Index () );
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( sRequests ) );
	// Stops here if an answer is missing, since the loop below reads dAnswers by the index of the
	// text.
	ASSERT_EQ ( dTexts.size (), dAnswers.size () );
	// The answer has to begin with this text, so find() must return 0. The comma belongs to the
	// check: without it a total of 10 would pass as well.
	for ( size_t i = 0; i < dTexts.size (); i++ )
		EXPECT_EQ ( 0u, dAnswers[i].find ( R"({"total":1,)" ) ) << sKeys << "\n" << dQueries[i] << "\n" << dAnswers[i];
}
} // namespace

// The same words are put in one span, in two spans and in nested ones. ZONE accepts words from
// different spans of a zone, while ZONESPAN wants them in one: document 1 has "red" and "fox" in
// two h1, so it answers to ZONE:h1 but not to ZONESPAN:h1.
TEST ( Matching, KeepsToPartsOfMarkup )
{
	// In document 3 the h2 opens between the two words, which keeps it out of "red SENTENCE fox".
	// Document 4 has two sentences in its first paragraph and "cat" in a second, so "dog" shares a
	// paragraph with "red", but "cat" does not.
	const std::string sRows = "1\t<h1>red</h1> <h1>fox</h1> <h2>red fox</h2>\t1\n2\t<h1>red fox</h1>\t1\n"
							  "3\t<h1>red <h2>fox</h2></h1>\t1\n4\t<p>red fox. Big dog.</p><p>old cat</p>\t1\n";
	const std::string sKeys = "html_strip = 1\nindex_sp = 1\nindex_zones = h1, h2";
	const SearchCase_t dCases[] = {
		{ "ZONE:h1 red fox", "1 2 3" },
		{ "ZONESPAN:h1 red fox", "2 3" },
		{ "ZONESPAN:h2 red fox", "1" },
		{ "red PARAGRAPH dog", "4" },
		{ "red PARAGRAPH cat", "" },
		{ "\"red fox\" PARAGRAPH dog", "4" },
		{ "\"red * fox\" PARAGRAPH dog", "" },
		{ "red SENTENCE fox", "1 2 4" },
		{ "red SENTENCE dog", "" },
	};
	CheckSearches ( sRows, "tsvpipe_field = title\n", sKeys, dCases );
	// The pairs are the zone's number in the query and the span's number in the document. For
	// ZONE:(h1,h2) fox, document 1 gives 1:2 for the second h1 and 2:1 for the first h2. The
	// nested "fox" of document 3 lies in both zones, hence 1:1 2:1.
	const SearchCase_t dSpans[] = {
		{ "ZONE:h1 red fox", "1( 1:1 1:2) 2( 1:1) 3( 1:1)" },
		{ "ZONE:(h1,h2) fox", "1( 1:2 2:1) 2( 1:1) 3( 1:1 2:1)" },
	};
	CheckSearches ( sRows, "tsvpipe_field = title\n", sKeys, dSpans, R"(,"select":"zonespanlist() as z")" );
	// a wildcard is one word, whatever it finds
	const SearchCase_t dParts[] = {
		{ "ZONESPAN:h1 re* fo*", "2 3" },
		{ "ZONESPAN:h1 re* fox", "2 3" },
	};
	// In document 5, "re*" matches in the first h1 while "fo*" matches two words in the second.
	// Two matches of one wildcard in a span must not pass for both words of the query.
	CheckSearches ( sRows + "5\t<h1>reed</h1> <h1>fog fox</h1>\t1\n", "tsvpipe_field = title\n",
		sKeys + "\nmin_prefix_len = 2", dParts );
	// The same searches without ranking: the limits of a span have to hold even where no weight is
	// computed.
	CheckSearches ( sRows + "5\t<h1>reed</h1> <h1>fog fox</h1>\t1\n", "tsvpipe_field = title\n",
		sKeys + "\nmin_prefix_len = 2", dParts, R"(,"ranker":"none")" );
}

// Checks operators where places in the text decide: at the edges of zones, sentences and fields,
// next to stopwords, and with repeated words. The settings differ so much that each case builds an
// index of its own.
TEST ( Matching, KeepsOperatorsToTheirPlaces )
{
	// Some cases worth tracing: an h1 left open in the title does not reach into the body, so
	// ZONE:h1 b finds nothing. "fox fox cat"/2 needs two places of "fox", which document 1 lacks.
	// "@title[2] ^bo*" refuses "red bob", since "bob" is within the first two words but does not
	// begin the field.
	const struct
	{
		const char * m_sKeys;
		// Two tabs in a row stand for an empty body, which most cases have.
		const char * m_sRows; ///< fields title and body
		SearchCase_t m_tSearch;
	} dCases[] = {
		{ "index_zones = h1\nhtml_strip = 1", "1\t<h1>blue</h1> <h1>dog</h1>\t\t1\n2\t<h1>blue dog</h1>\t\t1\n",
			{ "ZONESPAN:h1 (red | blue) dog", "2" } },
		{ "index_zones = h1\nhtml_strip = 1", "1\t<h1>blue</h1> <h1>dog</h1>\t\t1\n2\t<h1>blue dog</h1>\t\t1\n",
			{ "ZONESPAN:h1 (blue NEAR/9 dog)", "2" } },
		{ "index_zones = h1\nhtml_strip = 1", "1\t<h1>blue</h1> <h1>dog</h1>\t\t1\n2\t<h1>blue dog</h1>\t\t1\n",
			{ "ZONESPAN:h1 \"dog blue\"~9", "2" } },
		{ "index_zones = h1\nhtml_strip = 1", "1\t<h1>blue</h1> <h1>dog</h1>\t\t1\n2\t<h1>blue dog</h1>\t\t1\n",
			{ "ZONESPAN:h1 \"dog blue cat\"/2", "1 2",
				"quorum operator is incompatible with ZONESPAN, ZONESPAN ignored" } },
		{ "index_zones = h1\nhtml_strip = 1", "1\t<h1>a b</h1> <h1>c d</h1>\t\t1\n2\t<h1>a b c d</h1>\t\t1\n",
			{ "(ZONESPAN:h1 a b) (ZONESPAN:h1 c d)", "1 2" } },
		{ "index_zones = h1\nhtml_strip = 1", "1\t<h1>a\tb <h1>c</h1>\t1\n", { "ZONE:h1 b", "" } },
		{ "index_sp = 1\nhtml_strip = 1", "1\tRed alert\tFox seen.\t1\n", { "red SENTENCE fox", "" } },
		{ "stopwords = fox.txt", "1\tfox red\t\t1\n", { "fox NOTNEAR/1 red", "" } },
		{ "stopwords = fox.txt", "1\tfox red\t\t1\n", { "red NOTNEAR/1 fox", "1" } },
		{ "min_infix_len = 2\nexpand_keywords = 1", "1\tfox\t\t1\n2\tfox fox\t\t1\n", { "\"fox fox cat\"/2", "2" } },
		{ "", "1\tx a b\t\t1\n", { "\"^a a b\"/2", "1" } },
		{ "index_sp = 1\nhtml_strip = 1", "1\tred fox.\t\t1\n2\tfox. Red.\t\t1\n", { "fox$", "1" } },
		{ "index_zones = h1\nhtml_strip = 1", "1\t<h1>red fox</h1>\t\t1\n2\tfox <h1>red</h1>\t\t1\n",
			{ "\"^red fox$\"", "1" } },
		{ "", "1\ta b\t\t1\n2\tb a\t\t1\n", { "@title[2] ^b", "2" } },
		{ "min_prefix_len = 2", "1\tred bob\t\t1\n2\tbob red\t\t1\n3\tbore red\t\t1\n", { "@title[2] ^bo*", "2 3" } },
		{ "", "1\td c a c d b d\t\t1\n2\ta b a\t\t1\n", { "a NEAR/1 b NEAR/1 c NEAR/1 d", "1" } },
		{ "", "1\td c a c d b d\t\t1\n2\ta b a\t\t1\n", { "\"a b\" NEAR/1 a", "2" } },
		{ "", "1\tb a c\t\t1\n2\ta b c\t\t1\n", { "a << (b << c)", "2" } },
		{ "morphology = stem_en\nbigram_index = all", "1\trunning shoes\t\t1\n2\trun shoe\t\t1\n",
			{ "\"run shoes\"", "1 2" } },
		{ "morphology = metaphone\nbigram_index = all", "1\ta b c d e\t\t1\n2\tcat\t\t1\n", { "cat", "2" } },
		{ "hitless_words = all", "1\tleft\t\t1\n2\tleft red fox\t\t1\n",
			{ "left \"red fox\"", "2", "can't create phrase node, hitlists unavailable (hitlists=0, nodes=2)" } },
	};
	for ( const auto & tCase : dCases )
	{
		// CheckSearches() takes its number of cases from the type of an array, so a single case
		// needs an array of one.
		const SearchCase_t dSearches[] = { tCase.m_tSearch };
		CheckSearches ( tCase.m_sRows, "tsvpipe_field = title\ntsvpipe_field = body\n", tCase.m_sKeys, dSearches );
	}
}

// All hits of a blended word that ends a field have a mark, and so have signs behind it. Of a word that comes again
// there only the last has.
TEST ( Matching, OrdersTheLastWordsOfAFieldByTheirPlaces )
{
	const SearchCase_t dCases[] = {
		{ "this SENTENCE test", "1" },
		{ "\"row a-row-row\"", "2" },
		{ "row << a-row-row", "2" },
		{ "(row | cat) NEAR/1 a-row-row", "2" },
	};
	// With "-" as a blended character, "a-row-row" is indexed whole and by its parts, so several
	// words share places at the end of the field. The operators above need those hits in the right
	// order to find document 2.
	CheckSearches ( "1\tIs this a test?!\t1\n2\tthe row a-row-row\t1\n", "tsvpipe_field = title\n",
		"html_strip = 1\nindex_sp = 1\nblend_chars = -", dCases );
}

// Here "fox" is indexed without places, so the index knows which documents have it but not where.
// Searches that need no places stay exact, as "red -fox" shows; the others must give the stated
// result and warning instead of failing.
TEST ( Matching, DoesWithoutPlacesWhereTheIndexHasNone )
{
	// What a lost phrase means depends on where it stands. Alone, "red fox" falls back to
	// documents with both words, 1 and 2. Behind a minus it excludes nothing, so "dog" keeps 1, 2
	// and 4. An order operator finds nothing at all. With "dog" added, two words with places are
	// left and their distance still tells document 1 from 2.
	const SearchCase_t dCases[] = {
		{ "fox", "1 2" },
		{ "\"red fox\"", "1 2", "can't create phrase node, hitlists unavailable (hitlists=1, nodes=2)" },
		{ "dog -\"red fox\"", "1 2 4", "can't create phrase node, hitlists unavailable (hitlists=1, nodes=2)" },
		{ "\"red fox dog\"", "1" },
		{ "^fox", "1 2", "hitlist unavailable, position limit ignored" },
		{ "red << fox", "", "failed to create order node, hitlist unavailable" },
		{ "\"red fox\" -dog", "", "can't create phrase node, hitlists unavailable (hitlists=1, nodes=2)" },
		{ "(fox NOTNEAR/1 cat) NEAR/3 red NEAR/3 dog", "1 2" },
		{ "cat | fox", "1 2 3" },
		{ "red -fox", "3 4" },
	};
	const std::string sRows = "1\tred fox dog\t1\n2\tfox red dog\t1\n3\tcat red\t1\n4\tred dog\t1\n";
	CheckSearches ( sRows, "tsvpipe_field = title\n", "hitless_words = fox.txt", dCases );
	// Two of the three words are enough: 1 and 2 have "red" and "fox", 3 has "red" and "cat", and
	// 4 has just "red". Prefixes in the index must not change that.
	const SearchCase_t dQuorums[] = { { "\"red fox cat\"/2", "1 2 3" } };
	for ( const char * sKeys : { "hitless_words = fox.txt", "hitless_words = fox.txt\nmin_prefix_len = 2" } )
		CheckSearches ( sRows, "tsvpipe_field = title\n", sKeys, dQuorums );
}

/// A document's short list of fields has only the first 32.
TEST ( Matching, TellsManyFieldsApart )
{
	std::string sFields, sRows;
	for ( int i = 0; i < 40; i++ )
		sFields += "tsvpipe_field = f" + std::to_string ( i ) + "\n";
	for ( int iDoc = 1; iDoc <= 3; iDoc++ )
	{
		sRows += std::to_string ( iDoc );
		// Document 1 has "red fox" in f35, documents 2 and 3 have it in f3, and document 3 has it
		// in f39 too; the other fields are "blue". The numbers are chosen to collide: 35 - 32 = 3,
		// so a list that wraps at 32 mixes up f35 and f3. The partners of f34 and f39, f2 and f7,
		// are never red, so those two stay exact.
		for ( int i = 0; i < 40; i++ )
			sRows += i == ( iDoc == 1 ? 35 : 3 ) || ( iDoc == 3 && i == 39 ) ? "\tred fox" : "\tblue";
		sRows += "\t1\n";
	}
	const SearchCase_t dCases[] = {
		{ "red", "1 2 3" },
		{ "@f35 red", "1" },
		{ "@f3 red", "2 3" },
		{ "@f39 \"red fox\"", "3" },
		{ "@(f3,f35) red", "1 2 3" },
		{ "@!f35 red", "2 3" },
		{ "@f34 red", "" },
		{ "@f39 ^red << fox$", "3" },
	};
	// without places, f35 can't be told from f3: nothing is lost at least
	const SearchCase_t dHitless[] = {
		{ "red", "1 2 3" }, { "@f35 red", "1 2 3" }, { "@f39 red", "3" }, { "@f34 red", "" } };
	// The ranker must not decide which documents a field limit lets through, so both have to find
	// the same.
	for ( const char * sRanker : { R"(,"ranker":"proximity_bm25")", R"(,"ranker":"wordcount")" } )
	{
		CheckSearches ( sRows, sFields, "", dCases, sRanker );
		CheckSearches ( sRows, sFields, "hitless_words = all", dHitless, sRanker );
	}
}

/// Rare words of a wildcard share one list.
TEST ( Matching, FindsMergedWordsOfWildcards )
{
	// Each of the 14 words, word10 to word23, is in one document, whose id is its number. Odd
	// documents begin with the word, even ones with "blue", so operators of place split the merged
	// list in halves: sFirst is "11 13 ... 23", sSecond "10 12 ... 22".
	std::string sRows, sAll, sFirst, sSecond;
	for ( int i = 10; i < 24; i++ )
	{
		const std::string sWord = "word" + std::to_string ( i );
		sRows += std::to_string ( i ) + "\t" + ( i % 2 ? sWord + " blue" : "blue " + sWord ) + "\t1\n";
		sAll += ( sAll.empty () ? "" : " " ) + std::to_string ( i );
		( i % 2 ? sFirst : sSecond ) += ( ( i % 2 ? sFirst : sSecond ).empty () ? "" : " " ) + std::to_string ( i );
	}
	// In the last case "word1*" finds 10 to 19, and taking away 11 to 18 leaves 10 and 19. Merged
	// words must still be told from those typed in full.
	const SearchCase_t dCases[] = {
		{ "word*", sAll },
		{ "^word*", sFirst },
		{ "\"blue word*\"", sSecond },
		{ "@title[1] word*", sFirst },
		{ "word* << blue", sFirst },
		{ "blue -word*", "" },
		{ "word1* -word11 -word12 -word13 -word14 -word15 -word16 -word17 -word18", "10 19" },
	};
	CheckSearches ( sRows, "tsvpipe_field = title\n", "min_prefix_len = 2", dCases );
}

/// "bb$bb" and its first part begin at one place, but only one of them ends the field. Which came first depended on
/// where their lists lie in the file.
TEST ( Matching, TellsWhetherMergedWordsAreTheWholeField )
{
	const SearchCase_t dCases[] = { { "bb | *bb", "" } };
	// The ranker makes exact_hit, summed over the fields, the weight, and the filter keeps
	// documents with a weight of 1. The expected list is empty, so neither document may get that
	// weight.
	CheckSearches ( "1\taa bb$bb\t1\n2\tbb\t1\n", "tsvpipe_field = title\n", "min_infix_len = 2\nblend_chars = $",
		dCases,
		",\"ranker\":\"expr\",\"ranker_expr\":\"sum(exact_hit)\",\"filters\":[{\"attr\":\"@weight\",\"values\":[1]}]" );
}

/// Frequent ones are looked up again, as the dictionary has them: a wordform must not change them.
TEST ( Matching, FindsFrequentWordsOfWildcardsAsTheyAre )
{
	// "gnu" is in 300 documents, so its word counts as frequent. By the forms, the dictionary has
	// "yak" for documents 1 to 300 and "emu" for 301.
	std::string sRows, sFirst;
	for ( int i = 1; i <= 300; i++ )
	{
		sRows += std::to_string ( i ) + "\tgnu\t1\n";
		// The searches set no limit, and the answer then lists 20 matches. So the ids 1 to 20
		// stand for all 300 documents.
		if ( i <= 20 )
			sFirst += ( i > 1 ? " " : "" ) + std::to_string ( i );
	}
	// "ya*" expands to the stored "yak" and must find the documents of "gnu". Were the forms
	// applied to it again, "yak" would turn into "emu" and the search would find 301, as the typed
	// "yak" rightly does.
	const SearchCase_t dCases[] = { { "ya*", sFirst }, { "gnu", sFirst }, { "em*", "301" }, { "yak", "301" },
		// like rare ones, they are no repetition of a typed word
		{ "\"ya* gnu zebra\"/2", sFirst } };
	CheckSearches (
		sRows + "301\tyak\t1\n", "tsvpipe_field = title\n", "min_prefix_len = 2\nwordforms = forms.txt", dCases );
}

/// The way to read each query, over two fields.
TEST ( Matching, ReadsTheQueryLanguage )
{
	// Document 6 has its words in different fields: it answers to "red fox" without quotes, but
	// not to a phrase or NEAR. Document 4 has "red" at the start of the body, so "^red" finds it
	// and "@title[1] red" does not.
	const std::string sRows = "1\tred fox\tquick dog\t1\n2\tfox red\tthe red big fox\t1\n3\tred blue fox\tcat\t1\n"
							  "4\tblue\tred dog fox\t1\n5\tdog cat\tcat dog cat\t1\n6\tred\tfox\t1\n";
	// Each star in a phrase stands for exactly one word: "the * * fox" fits "the red big fox". For
	// << the right side must come after the whole left side within a field, so in document 5
	// neither "dog cat" nor "cat dog cat" satisfies "dog cat" << cat.
	const SearchCase_t dCases[] = {
		{ "red fox", "1 2 3 4 6" },
		{ "\"red fox\"", "1" },
		{ "\"red * fox\"", "2 3 4" },
		{ "\"the * * fox\"", "2" },
		{ "\"red fox\"~2", "1 2 3 4" },
		{ "\"red blue dog\"/2", "1 3 4" },
		{ "@title red @body fox", "2 6" },
		{ "(fox -red) | (dog -red)", "5" },
		{ "red -blue", "1 2 6" },
		{ "(red | blue) dog", "1 4" },
		{ "^red", "1 3 4 6" },
		{ "@title[1] red", "1 3 6" },
		{ "red << fox", "1 2 3 4" },
		{ "red NEAR/2 fox", "1 2 3 4" },
		{ "\" * fox\" NEAR/3 dog", "4" },
		{ "\"red blue\" NEAR/1 fox", "3" },
		{ "\"dog cat\" << cat", "" },
		{ "@title[1] \"red fox\"", "" },
	};
	// where stars belong to words, one that stands alone is a word itself, or too short for one
	for ( const char * sKeys : { "", "min_infix_len = 2", "min_infix_len = 2\nmin_word_len = 2",
			  "min_prefix_len = 2\nstopword_step = 0", "bigram_index = all" } )
		CheckSearches ( sRows, "tsvpipe_field = title\ntsvpipe_field = body\n", sKeys, dCases,
			*sKeys ? R"(,"simplify":true)" : "" );
	// With keywords expanded by the request, a typed "re" finds "red" as well. The phrase "re fo"
	// still wants neighbours in this order, which only document 1 has.
	const SearchCase_t dWide[] = { { "re*", "1 2 3 4 6" }, { "re", "1 2 3 4 6" }, { "\"re fo\"", "1" } };
	for ( const char * sKeys : { "min_infix_len = 2", "min_infix_len = 2\nbigram_index = all" } )
		CheckSearches (
			sRows, "tsvpipe_field = title\ntsvpipe_field = body\n", sKeys, dWide, R"(,"expand_keywords":2)" );
}

// Covers signs that can be operators or plain text, and words that the settings drop or join. A
// dash inside a word excludes nothing: "café-bar" finds document 1. Behind a space, even the wide
// U+3000, it does exclude, and document 2 is found. A dash standing alone, as in "Star Wars - A
// New Hope", is no operator either.
TEST ( Matching, ReadsAQueryAlikeWithAnySettings )
{
	// Words of one letter are dropped and leave no gap. The last case shows it: with
	// overshort_step = 0, "red x fox" answers to the phrase "red fox", while without it the gap
	// remains and the phrase fails.
	const char * const sShort = "min_word_len = 2\novershort_step = 0";
	const char * const sMarks = "index_sp = 1\nhtml_strip = 1";
	// Ends with a newline, unlike sMarks, so that cases can append further settings to it.
	const std::string sStops = "index_sp = 1\nhtml_strip = 1\nblend_chars = .\n";
	const struct
	{
		std::string m_sKeys;
		std::vector<std::string> m_dTitles; ///< of the documents 1, 2, ...
		SearchCase_t m_tCase;
	} dCases[] = {
		{ "", { "Ke$ha sings" }, { "Ke$ha", "1" } },
		{ "", { "a fox", "fox a" }, { "fox$^2", "1" } },
		{ "", { "x m^n y" }, { "\"x m^n y\"", "1" } },
		{ "", { "U.S.-China trade", "U.S. trade" }, { "U.S.-China", "1" } },
		{ "", { "C#-code", "c" }, { "C#-code", "1" } },
		{ "", { "café-bar", "café" }, { "café-bar", "1" } },
		{ "", { "café-bar", "café" }, { "café\u3000-bar", "2" } },
		{ "", { "my café", "café 2" }, { "café^2", "1 2" } },
		{ "", { "my café", "café 2" }, { "café$", "1" } },
		{ "", { "x^2y", "x" }, { "x^2y", "1" } },
		{ "blend_chars = U+24", { "only $5", "5" }, { "$5", "1" } },
		{ "", { "red fox" }, { "red & NEAR/5 fox", "1" } },
		{ "min_word_len = 2", { "hepatitis b virus" }, { "hepatitis b NEAR/5 virus", "1" } },
		{ "min_word_len = 2", { "hepatitis b virus" }, { "hepatitis b MAYBE virus", "1" } },
		{ "min_word_len = 2", { "hepatitis virus", "hepatitis" }, { "hepatitis-b NOTNEAR/3 virus", "2" } },
		{ "min_word_len = 6", { "hepatitis", "hepatitis viruses" }, { "hepatitis MAYBE viruses", "1 2" } },
		{ "min_word_len = 5", { "brown a bears", "brown a a a bears" }, { "brown NEAR/2 bears", "1" } },
		{ sShort, { "vitamin c", "vitamin deficiency" }, { "c | vitamin", "1 2" } },
		{ sShort, { "vitamin c", "vitamin deficiency" }, { "vitamin -c deficiency", "2" } },
		{ sShort, { "vitamin c", "vitamin 10" }, { "vitamin c^10", "1 2" } },
		{ sMarks, { "He left home. She stayed.", "home she stayed" }, { "\"home. She stayed\"", "1" } },
		{ sMarks, { "He left home? She stayed." }, { "\"left home\\? She stayed\"", "1" } },
		{ sStops, { "Acme Inc. was sold.", "Made by Acme Inc." }, { "acme inc.", "1 2" } },
		{ sStops, { "in the U.S. of old", "in the U.S.", "in the U.S. Senate" }, { "\"the U.S.\"", "1 2 3" } },
		{ sStops, { "a Ph.D. student", "Ph.D.", "Ph" }, { "Ph\\.D\\.", "1 2" } },
		{ sStops + "min_word_len = 2", { "Take vitamin c.", "vitamin c. helps" }, { "vitamin c.", "1 2" } },
		{ sStops + "wordforms = forms.txt", { "I love New York.", "new york" }, { "I love New York.", "1" } },
		{ sStops + "wordforms = forms.txt", { "I am new. York is old." }, { "I am new. York is old.", "1" } },
		{ "index_exact_words = 1\nwordforms = forms.txt", { "in New York" }, { "=new =york", "1" } },
		{ "index_exact_words = 1\nwordforms = forms.txt", { "in New York" }, { "\"in new =york\"", "1" } },
		{ "index_exact_words = 1\nwordforms = forms.txt", { "a new =york", "new fox" }, { "new =fox", "2" } },
		{ "min_prefix_len = 2", { "what is love?" }, { "what is love\\?", "1" } },
		{ "min_infix_len = 2", { "100 % cotton" }, { "100 % cotton", "1" } },
		{ "", { "Star Wars - A New Hope", "Star Wars New Hope" }, { "Star Wars - A New Hope", "1" } },
		{ "", { "Hello World", "hello" }, { "Hello! World", "1" } },
		{ "", { "Airplane!" }, { "Airplane!", "1" } },
		{ "", { "fox", "fox e-mail", "fox mail" }, { "fox -e-mail", "1 3" } },
		{ "", { "fox t", "fox don't", "fox" }, { "fox -don't", "1 3" } },
		{ "min_word_len = 2", { "cat", "mail" }, { "cat | e-mail", "1 2" } },
		{ "min_word_len = 2\nblend_chars = -", { "e-mail", "cat" }, { "mail-e | cat", "2" } },
		{ "ngram_chars = U+4E00..U+9FFF\nngram_len = 1", { "cat", "中文", "中" }, { "cat | 中文", "1 2" } },
		{ "min_word_len = 2\nblend_chars = &", { "fast red car at&t" }, { "\"fast car\"~5 at&t", "1" } },
		{ "exceptions = exceptions.txt", { "room 19" }, { "\"room 19\"", "1" } },
		{ "exceptions = exceptions.txt\nignore_chars = U+2D", { "the .net-framework" }, { ".net-framework", "1" } },
		{ "blend_chars = *", { "a *nix system", "nix" }, { "*nix", "1" } },
		{ "blend_chars = *", { "the a* search", "a plain letter" }, { "a*", "1" } },
		{ "", { "costs 100$ today", "costs 100" }, { "\"costs 100\\$\"", "1 2" } },
		{ "", { "pay 5$ now" }, { "\"pay 5\\$ now\"", "1" } },
		{ "blend_chars = ., -, @", { "the 'lisp'." }, { "\"^the \\'lisp\\'\\.$\"", "1" } },
		{ "charset_table = 0..9, a..z, .", { "use '%s'." }, { "\"^use \\'\\%s\\'\\.$\"", "1" } },
		{ "", { "red fox", "red" }, { "red -\\-fox", "2" } },
		{ "bigram_index = all\nphrase_boundary = .\nphrase_boundary_step = 9", { "red. Fox", "red fox" },
			{ "\"red fox\"", "2" } },
		{ "bigram_index = all\nmin_word_len = 2", { "red x fox", "a red fox" }, { "\"red fox\"", "2" } },
		{ "bigram_index = all\nmin_word_len = 2\novershort_step = 0", { "red x fox" }, { "\"red fox\"", "1" } },
	};
	for ( const auto & tCase : dCases )
	{
		std::string sRows;
		// Ids follow the order of the titles, so "2" in a case means its second title.
		for ( size_t i = 0; i < tCase.m_dTitles.size (); i++ )
			sRows += std::to_string ( i + 1 ) + "\t" + tCase.m_dTitles[i] + "\t1\n";
		const SearchCase_t dOne[] = { tCase.m_tCase };
		CheckSearches ( sRows, "tsvpipe_field = title\n", tCase.m_sKeys, dOne );
	}
}

/// Whoever types a sentence finds it.
TEST ( Matching, FindsSentencesByThemselves )
{
	// Pieces that are awkward in a query: abbreviations with dots, signs that could be operators,
	// words of one letter, and words that the forms or exceptions change. They go into the query
	// without any escaping.
	static constexpr const char * WORDS[] = { "the", "quick", "fox", "acme", "Inc.", "inc.", "U.S.", "Ph.D.", "e.g.",
		"Mr. Smith", "J. R. Lee", "etc.", "vitamin c", "No. 5", "a.m.", "3.14", "café", "C#", "e-mail", "don't", "x^2y",
		"Ke$ha", "$5", "50 %", "AT&T", "U.S.-based", "Hello!", "- A New Hope", "and so on...", "New York", "Senate" };
	// The full stop is listed twice to be drawn twice as often as the others, two times in five.
	static constexpr const char * ENDS[] = { ".", ".", "!", "...", "" };
	// The fixed seed gives the same numbers on each run, so that a failure can be repeated.
	std::mt19937 tRandom ( 5 );
	std::vector<std::string> dTexts, dQueries;
	for ( int i = 0; i < 300; i++ )
	{
		// The plain first word makes sure that each query has something to search for, whatever
		// signs follow.
		std::string sText = "Red";
		for ( int iWords = 1 + int ( tRandom () % 8 ); iWords; iWords-- )
			sText += std::string ( tRandom () % 9 ? " " : ", " ) + WORDS[tRandom () % std::size ( WORDS )];
		sText += ENDS[tRandom () % std::size ( ENDS )];
		// Each text is asked for twice, bare and as a phrase. It is also indexed twice, to keep
		// dTexts and dQueries in step: 300 texts make 600 documents.
		for ( const char * sQuote : { "", "\"" } )
		{
			dTexts.push_back ( sText );
			dQueries.push_back ( sQuote + sText + sQuote );
		}
	}
	const std::string sMarks = "index_sp = 1\nhtml_strip = 1\n";
	for ( const std::string & sKeys : { std::string (), sMarks + "blend_chars = .",
			  sMarks + "blend_chars = ., -, !, &, U+24, U+5E\nmin_word_len = 2\nwordforms = forms.txt",
			  sMarks + "blend_chars = ., -\nblend_mode = trim_head, trim_tail\nexceptions = exceptions.txt",
			  sMarks + "charset_table = 0..9, A..Z->a..z, a..z, ., U+24\nmin_infix_len = 2" } )
		CheckTextsFindThemselves ( dTexts, dQueries, sKeys );
}

/// So does a program that asks for all that somebody typed, with a backslash before each sign.
TEST ( Matching, FindsTextsOfSignsByTheirPhrases )
{
	std::mt19937 tRandom ( 6 );
	std::vector<std::string> dTexts, dQueries;
	for ( int i = 0; i < 1000; i++ )
	{
		// The query is a phrase from "^" to "$", so it has to match the field from its first word
		// to its last. A sign that shifts places or counts as a word on one side only would break
		// it.
		std::string sText = "red", sQuery = "\"^red";
		for ( int iPieces = 1 + int ( tRandom () % 12 ); iPieces; iPieces-- )
		{
			// Draws one of the 94 visible ASCII characters, '!' (33) to '~' (126), letters and
			// digits included. About two times in three it is added as it is; otherwise a space
			// and one character of "2xfox" are.
			const char cSign = char ( '!' + tRandom () % ( '~' - '!' + 1 ) );
			// documents may lose what looks like markup
			sText += tRandom () % 3 && cSign != '<' ? std::string ( 1, cSign )
													: std::string ( " " ) + "2xfox"[tRandom () % 5];
		}
		// Skips "red", which the query already has, and puts a backslash before whatever is not a
		// letter, digit or space. The text "red! f" becomes the query "^red\! f$" in quotes.
		for ( char c : sText.substr ( 3 ) )
			sQuery += ( isalnum ( c ) || c == ' ' ? "" : "\\" ) + std::string ( 1, c );
		dTexts.push_back ( sText );
		dQueries.push_back ( sQuery + "$\"" );
	}
	for ( const char * sKeys : { "", "min_infix_len = 2", "blend_chars = ., -, @", "blend_chars = U+24, U+5E, %, *, ?",
			  "blend_chars = ', !\nblend_mode = trim_none, skip_pure", "charset_table = 0..9, A..Z->a..z, a..z, .",
			  "charset_table = 0..9, A..Z->a..z, a..z, U+24, U+5E, %, -\nmorphology = stem_en\nindex_exact_words = 1",
			  "min_word_len = 2\nphrase_boundary = ., !", "index_sp = 1\nhtml_strip = 1\nblend_chars = ., -" } )
		CheckTextsFindThemselves ( dTexts, dQueries, sKeys );
}

// The rows of a joined field make one text, but no pair reaches from one to the next.
TEST ( Matching, FindsPhrasesAcrossJoinedRows )
{
	// Replaces a value already set, and stays in force for the rest of this process. It has to
	// come before Index(), which runs the driver.
	setenv ( "ASAN_OPTIONS", "detect_leaks=0", 1 ); // the driver of SQLite leaves memory behind
	TestProbe_c tProbe;
	for ( const char * sPairs : { "", "bigram_index = all", "bigram_index = first_freq\nbigram_freq_words = red" } )
	{
		// Written out here because the source is a database, not the file of rows that the other
		// tests use. Document 1 gets "red" and "fox" as two joined rows, document 2 gets "red dog"
		// as one, so the phrases test both an edge between rows and a pair inside a row.
		tProbe.Write (
			"x.conf", std::string ( "source s {\ntype = odbc\nodbc_dsn = DRIVER={SQLite3};Database=:memory:\n"
									"sql_query = SELECT 1, 5 AS gid, 'a cat' AS title UNION SELECT 2, 6, 'a dog'\n"
									"sql_attr_uint = gid\nsql_joined_field = tags from query; "
									"SELECT 1, 'red' UNION ALL SELECT 1, 'fox' UNION ALL SELECT 2, 'red dog'\n}\n"
									"index i {\nsource = s\npath = i\n" ) +
						  sPairs + "\n}\n" );
		ASSERT_EQ ( "[0] ", tProbe.Index () );
		std::string sRequests, sTotals;
		for ( const char * sQuery : { "\"red fox\"", "\"red dog\"", "\"fox red\"" } )
			sRequests += MakeSearch ( sQuery ) + "}\n";
		// Keeps each answer up to its first comma, such as {"total":1, and joins the three pieces.
		// One comparison then checks all totals: "red fox" and "red dog" find one document each,
		// "fox red" none.
		for ( const std::string & sAnswer : SplitLines ( tProbe.Ask ( sRequests ) ) )
			sTotals += sAnswer.substr ( 0, sAnswer.find ( ',' ) );
		EXPECT_EQ ( R"({"total":1{"total":1{"total":0)", sTotals ) << sPairs;
	}
}

TEST ( Matching, FindsNoMarksAndPairs )
{
	// Zones and pairs of words have entries of their own in the index, and a wildcard must not
	// reach them. "*h1*" finds the real word "h1x" but not the zone of document 1, and "red*fox"
	// does not match the pair "red fox" of document 3.
	const SearchCase_t dCases[] = { { "*h1*", "2" }, { "red*fox", "" }, { "*red*", "1 3" } };
	CheckSearches ( "1\t<h1>red</h1> fox\t1\n2\tthe h1x tag\t1\n3\tred fox\t1\n", "tsvpipe_field = title\n",
		"html_strip = 1\nindex_zones = h1\nbigram_index = all\nmin_infix_len = 2", dCases );
}

TEST ( Matching, ExpandsWildcardsOfExactWords )
{
	// The wildcard has to be compared with the words as written, not with their stems: "=*olves"
	// finds "wolves" but not "wolf". Before a phrase, the mark applies to the words inside it.
	const SearchCase_t dCases[] = {
		{ "=*olves", "1" }, { "=?ol*", "1 2" }, { "=wol*", "1 2" }, { "=\"*ed *olves\"", "1" } };
	CheckSearches ( "1\tred wolves\t1\n2\tred wolf\t1\n", "tsvpipe_field = title\n",
		"min_infix_len = 2\nmorphology = stem_en\nindex_exact_words = 1", dCases );
	// the mark of an exact word is no part of its length
	const SearchCase_t dShort[] = {
		{ "=f*", "", "Query word length is less than min prefix length. word: '=f*' " }, { "=fo*", "1" } };
	CheckSearches ( "1\tf fox\t1\n", "tsvpipe_field = title\n",
		"min_prefix_len = 2\nmorphology = stem_en\nindex_exact_words = 1", dShort );
}

TEST ( Matching, AnswersOrRefusesDeepQueries )
{
#if defined( __SANITIZE_ADDRESS__ ) || defined( __SANITIZE_THREAD__ )
	GTEST_SKIP () << "the sanitizer needs more stack for each level";
#endif
	// Three shapes of depth: sDeep has 2000 operators in a row, sNested 900 nested brackets, and
	// sTooDeep 3000 operators. The distances alternate between 8 and 9, so no two neighbouring
	// operators are alike.
	std::string sDeep = "red", sNested = "red", sTooDeep;
	for ( int i = 0; i < 3000; i++ )
	{
		( i < 2000 ? sDeep : sTooDeep ) += i % 2 ? " NEAR/9 fox" : " NEAR/8 fox";
		// Each level turns the result around: "fox -red" finds document 2, and "fox" without that
		// finds document 1 again. After 900 levels, an even number, the answer is 1; an odd number
		// would give 2.
		if ( i < 900 )
			sNested = "(fox -" + sNested + ")";
	}
	// So far sTooDeep holds just the last 1000 operators; with sDeep in front it becomes a whole
	// query. This must come before the cases below take pointers into the strings.
	sTooDeep = sDeep + sTooDeep;
	const SearchCase_t dCases[] = { { sDeep.c_str (), "1" }, { sNested.c_str (), "1" }, { sTooDeep.c_str (), "" } };
	// The query that is too deep must come back without matches and without a warning. It is asked
	// last, after the two deep ones that have to be answered.
	CheckSearches ( "1\tred fox\t1\n2\tfox\t1\n", "tsvpipe_field = title\n", "", dCases );
}
