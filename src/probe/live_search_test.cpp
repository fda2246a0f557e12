// Live indexes answer as plain ones do, wherever their documents lie.

#include "base/format.h"
#include "probe/test_probe.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
// The path equals the name, so several indexes can share a directory. sKeys is put inside the
// section as it stands: it may be empty, or hold several lines parted by newlines, more attributes
// among them.
std::string IndexConfig ( const std::string & sName, const std::string & sKeys )
{
	return "index " + sName + " {\ntype = rt\npath = " + sName +
		   "\nrt_field = title\nrt_field = body\nrt_attr_uint = gid\nrt_attr_string = tag\n" + sKeys + "\n}\n";
}

/// Requests for one index, as they are needed before and after its name.
class Requests_c
{
public:
	// One JSON object a line, in the order in which they are to run.
	std::string m_sAll;

	// sFields is the inside of a JSON object without its braces, and the comma is written only if
	// there are any. Do ( "live", "commit" ) appends {"do":"commit","index":"live"} and a newline.
	void Do ( const std::string & sIndex, const std::string & sOperation, const std::string & sFields = "" )
	{
		m_sAll += R"({"do":")" + sOperation + R"(","index":")" + sIndex + "\"" + ( sFields.empty () ? "" : "," ) +
				  sFields + "}\n";
		m_iRequests++;
	}
	// Uses "replace", so an id that is there already gets a new version. The gid follows from the
	// id, as 8 % 7 = 1 for document 8. Texts are not escaped: quotes and backslashes in them would
	// break the JSON.
	void Put ( const std::string & sIndex, int iID, const std::string & sTitle, const std::string & sBody = "",
		const std::string & sTag = "" )
	{
		Do ( sIndex, "replace",
			R"("doc":{"id":)" + std::to_string ( iID ) + R"(,"title":")" + sTitle + R"(","body":")" + sBody +
				R"(","gid":)" + std::to_string ( iID % 7 ) + R"(,"tag":")" + sTag + "\"}" );
	}
	// Taken before a Do, it is the place of that request's answer among the lines, as each request
	// is answered by one line.
	size_t GetCount () const { return m_iRequests; }

private:
	size_t m_iRequests = 0;
};
} // namespace

TEST ( LiveSearch, CountsNoPlaceForAStopwordThatIsKeptAsWritten )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "stops", "run" );
	// The title is exempt from stemming, so "running" is kept as written there, although its stem
	// "run" is the stopword. With a step of 0 a dropped stopword takes no place.
	tProbe.Write ( "x.conf", IndexConfig ( "live", "morphology = stem_en\nmorphology_skip_fields = title\n"
												   "index_exact_words = 1\nstopwords = stops\nstopword_step = 0" ) );
	Requests_c tRequests;
	tRequests.Put ( "live", 1, "fox running dog" );
	tRequests.Do ( "live", "commit" );
	// The = asks for the words as written. Query and document must agree on the places of all
	// three words, or the phrase is not found.
	tRequests.Do ( "live", "search", R"("query":"=\"fox running dog\"")" );
	const std::string sFound = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) ).back ();
	EXPECT_EQ ( 0u, sFound.find ( R"({"total":1,)" ) ) << sFound;
}

TEST ( LiveSearch, TellsWhatItsPartsHaveInCommon )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "" ) );
	Requests_c tOld;
	// A broken query comes first: it must be answered by its own error and must not keep the later
	// requests from running.
	tOld.Do ( "live", "search", R"("query":"(fox")" );
	tOld.Put ( "live", 1, "red foxes", "", "Beta" );
	tOld.Put ( "live", 2, "blue foxes", "", "beta" );
	tOld.Do ( "live", "commit" );
	// Puts both documents into a chunk whose words are not stemmed, so "foxes" is stored as it is.
	tOld.Do ( "live", "chunk" );
	const std::vector<std::string> dOld = SplitLines ( tProbe.Ask ( tOld.m_sAll ) );
	EXPECT_EQ ( 0u, dOld[0].find ( R"({"error":"syntax error)" ) ) << dOld[0];

	// new documents have other words than the old ones; both are looked for
	tProbe.Write ( "x.conf", IndexConfig ( "live", "morphology = stem_en" ) );
	Requests_c tNew;
	tNew.Do ( "live", "reconfigure" );
	// Six documents, 3 to 8, with "foxes d" to "foxes i". They are indexed after the change, so
	// their word is the stem "fox".
	for ( int i = 3; i < 9; i++ )
		tNew.Put ( "live", i, "foxes " + std::string ( 1, char ( 'a' + i ) ), "", "BETA" );
	tNew.Do ( "live", "commit" );
	// Here it is 8: one "reconfigure", six documents and one "commit" come before the first
	// search.
	const size_t uFirst = tNew.GetCount ();
	tNew.Do ( "live", "search", R"("query":"foxes","ranker":"none","limit":0)" );
	tNew.Do ( "live", "search", R"("query":"foxes","filters":[{"attr":"tag","string":"beta"}],"limit":0)" );
	tNew.Do ( "live", "search",
		R"("query":"foxes","filters":[{"attr":"tag","string":"BETA"}],"limit":0,"collation":"libc_cs")" );
	tNew.Do ( "live", "search", R"("query":"foxes -red","ranker":"expr","ranker_expr":"query_word_count","limit":2)" );
	tNew.Do ( "live", "search", R"("query":"foxes","limit":0,"stats":true)" );
	const std::vector<std::string> dNew = SplitLines ( tProbe.Ask ( tNew.m_sAll ) );
	// The lines are picked by number below, so a missing answer has to stop the test here.
	ASSERT_EQ ( tNew.GetCount (), dNew.size () );
	// The chunk gives 2 documents under "foxes" and the newer part 6 under "fox", 8 in all. Each
	// spelling keeps its own counts, and the warning names the one that differs.
	EXPECT_EQ ( R"({"total":8,"matches":[],"words":[["foxes",2,2],["fox",6,6]],)"
				R"("warning":"index 'live': query word(s) mismatch: fox"})",
		dNew[uFirst] );
	// The default collation ignores case, so "Beta", "beta" and the six "BETA" all match.
	EXPECT_EQ ( 0u, dNew[uFirst + 1].find ( R"({"total":8,)" ) ) << dNew[uFirst + 1];
	// With a collation that heeds case only the six "BETA" are left.
	EXPECT_EQ ( 0u, dNew[uFirst + 2].find ( R"({"total":6,)" ) ) << dNew[uFirst + 2];
	// The excluded word "red" must not be counted in query_word_count, nor may the two spellings
	// of "foxes" count as two words. So the weight is 1 and 2 must not occur.
	EXPECT_NE ( std::string::npos, dNew[uFirst + 3].find ( R"("weight":1,)" ) ) << dNew[uFirst + 3];
	EXPECT_EQ ( std::string::npos, dNew[uFirst + 3].find ( R"("weight":2,)" ) ) << dNew[uFirst + 3];
	// The 8 is the sum over the parts, 2 + 6.
	EXPECT_NE ( std::string::npos, dNew[uFirst + 4].find ( R"("fetched":[8,0,0])" ) ) << dNew[uFirst + 4];
}

TEST ( LiveSearch, KeepsTheKindOfItsDictionary )
{
	for ( const char * sKind : { "crc", "keywords" } )
	{
		// A new probe for each kind, so that nothing of the other kind is left over.
		const TestProbe_c tProbe;
		tProbe.Write ( "x.conf", IndexConfig ( "live", std::string ( "dict = " ) + sKind ) );
		Requests_c tOld;
		tOld.Put ( "live", 1, "foxes" );
		tOld.Do ( "live", "commit" );
		// Document 1 is written before the configuration changes, so the index already has its
		// kind of dictionary when the new file asks for the other.
		tProbe.Ask ( tOld.m_sAll );
		tProbe.Write ( "x.conf", IndexConfig ( "live", std::string ( "morphology = stem_en\ndict = " ) +
														   ( *sKind == 'c' ? "keywords" : "crc" ) ) );
		Requests_c tNew;
		tNew.Do ( "live", "reconfigure" );
		for ( int i = 2; i < 4; i++ )
		{
			tNew.Put ( "live", i, "foxes" );
			tNew.Do ( "live", "commit" );
			// Document 2 ends up in a chunk while document 3 is only committed, so that the search
			// below has to cover both places.
			if ( i == 2 )
				tNew.Do ( "live", "chunk" );
		}
		// The first {} shows that the other kind in the file is no error; the rest answer the two
		// documents, their commits and the chunk.
		EXPECT_EQ ( "{}\n{}\n{\"killed\":0}\n{}\n{}\n{\"killed\":0}\n", tProbe.Ask ( tNew.m_sAll ) ) << sKind;
		// All 3 are found, the unstemmed document 1 and the two that were stemmed.
		EXPECT_EQ ( 0u, tProbe.Ask ( R"({"do":"search","index":"live","query":"foxes"})" ).find ( R"({"total":3,)" ) );
		if ( *sKind != 'c' )
			continue;

		// wildcards need the other kind, which an empty index takes over
		tProbe.Write ( "x.conf", IndexConfig ( "live", "min_infix_len = 2" ) );
		Requests_c tWild;
		// Asked first while there are still documents, which must fail. After "truncate" the same
		// request has to succeed, which shows that only the documents stood in its way.
		tWild.Do ( "live", "reconfigure" );
		tWild.Do ( "live", "truncate" );
		tWild.Do ( "live", "reconfigure" );
		tWild.Put ( "live", 1, "foxes" );
		tWild.Do ( "live", "commit" );
		EXPECT_EQ ( "{\"error\":\"'live' has documents with dict=crc, which supports no prefixes and infixes\"}\n"
					"{}\n{}\n{}\n{\"killed\":0}\n",
			tProbe.Ask ( tWild.m_sAll ) );
		// Only the new document is there, since "truncate" removed the former three.
		EXPECT_EQ ( 0u, tProbe.Ask ( R"({"do":"search","index":"live","query":"*oxe*"})" ).find ( R"({"total":1,)" ) );
	}
}

TEST ( LiveSearch, FindsPhrasesOfMergedChunksThatHaveNoPairs )
{
	// Shared by both rounds, so the second one finds the chunk that the first one wrote without
	// pairs.
	const TestProbe_c tProbe;
	for ( const char * sKeys : { "", "bigram_index = all" } )
	{
		tProbe.Write ( "x.conf", IndexConfig ( "live", sKeys ) );
		Requests_c tRequests;
		tRequests.Do ( "live", "reconfigure" );
		// The ids differ so that the second round adds a document instead of replacing one.
		// Document 2 comes first, and the newer chunk then has the smaller id.
		tRequests.Put ( "live", *sKeys ? 1 : 2, "red fox" );
		tRequests.Do ( "live", "commit" );
		tRequests.Do ( "live", "chunk" );
		// In the second round this brings together a chunk without pairs and one with them. The
		// phrase has to be found in both documents, so the total grows from 1 to 2.
		tRequests.Do ( "live", "optimize" );
		tRequests.Do ( "live", "search", R"("query":"\"red fox\"","ranker":"none")" );
		EXPECT_EQ ( 0u, SplitLines ( tProbe.Ask ( tRequests.m_sAll ) )
							.back ()
							.find ( *sKeys ? R"({"total":2,)" : R"({"total":1,)" ) );
	}
}

TEST ( LiveSearch, KnowsStopwordsAfterAnIndexWasAttached )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "stop.txt", "the of" );
	// The plain index has the same fields, attributes and stopwords as the live one. Its single
	// row, made by printf, is document 1 with the title "the new fox", an empty body, gid 0 and an
	// empty tag.
	tProbe.Write ( "x.conf", IndexConfig ( "live", "stopwords = stop.txt" ) + R"(
source s {
type = tsvpipe
tsvpipe_command = printf '1\tthe new fox\t\t0\t\n'
tsvpipe_field = title
tsvpipe_field = body
tsvpipe_attr_uint = gid
tsvpipe_attr_string = tag
}
index main {
source = s
path = main
stopwords = stop.txt
}
)" );
	// Compared as a whole, so any text after the prefix fails the test too.
	ASSERT_EQ ( "[0] ", tProbe.Index ( "main" ) );
	Requests_c tRequests;
	tRequests.Put ( "live", 1, "the old fox" );
	tRequests.Put ( "live", 2, "the old dog" );
	tRequests.Do ( "live", "commit" );
	tRequests.Do ( "live", "chunk" );
	// The old document 1 is deleted before another one with the same id is attached. Its deletion
	// must not hide the new one.
	tRequests.Do ( "live", "delete", R"("ids":[1])" );
	tRequests.Do ( "live", "commit" );
	tRequests.Do ( "live", "attach", R"("from":"main")" );
	const std::vector<std::string> dDone = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) );
	// The last answer is that of "attach"; the searches below make sense only if it succeeded.
	ASSERT_EQ ( "{}", dDone.back () );
	// a new start finds the same
	Requests_c tSearches;
	for ( const char * sText : { "new", "old", "fox", "the dog", "" } )
		tSearches.Do ( "live", "search", R"("select":"id","ranker":"none","query":")" + std::string ( sText ) + "\"" );
	std::string sFound;
	// Ten characters are just {"total":1 with a count of one digit. A find that fails gives npos,
	// which is not below the size, so " has 1" is added only if document 1 is among the matches.
	for ( const std::string & sAnswer : SplitLines ( tProbe.Ask ( tSearches.m_sAll ) ) )
		sFound += sAnswer.substr ( 0, 10 ) + ( sAnswer.find ( R"({"id":1,)" ) < sAnswer.size () ? " has 1\n" : "\n" );
	// By query: "new" finds the attached document 1; "old" finds only document 2, as the old 1 is
	// gone; "fox" finds 1 alone; "the dog" finds 2, as the stopword is passed over; the empty
	// query finds both.
	EXPECT_EQ ( "{\"total\":1 has 1\n{\"total\":1\n{\"total\":1 has 1\n{\"total\":1\n{\"total\":2 has 1\n", sFound );
}

TEST ( LiveSearch, CountsPairsOfWordsInAllChunks )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "bigram_index = all" ) );
	Requests_c tRequests;
	// Each document gets a chunk of its own, so the counts of the pair have to be added up.
	for ( int i = 1; i < 3; i++ )
	{
		tRequests.Put ( "live", i, "red foxes" );
		tRequests.Do ( "live", "commit" );
		tRequests.Do ( "live", "chunk" );
	}
	tRequests.Do ( "live", "search", R"("query":"\"red foxes\"","limit":0)" );
	// The phrase is looked up as one word, the stored pair, and is therefore listed once: 1
	// document and 1 hit from each chunk make 2 and 2.
	EXPECT_EQ ( R"({"total":2,"matches":[],"words":[["\"red foxes\"",2,2]]})",
		SplitLines ( tProbe.Ask ( tRequests.m_sAll ) ).back () );
}

TEST ( LiveSearch, FindsWordsThatAreTooLongToBeStored )
{
	for ( const char * sKeys : { "exceptions = long.txt", "exceptions = long.txt\nmin_infix_len = 2" } )
	{
		const TestProbe_c tProbe;
		// The exception turns "long" into a word of 130 letters, which is more than the index
		// stores.
		tProbe.Write ( "long.txt", "long => " + std::string ( 130, 'z' ) + "\n" );
		tProbe.Write ( "x.conf", IndexConfig ( "live", sKeys ) );
		Requests_c tRequests;
		tRequests.Put ( "live", 1, "long fox" );
		tRequests.Do ( "live", "commit" );
		// Gives the answers 2 and 4 to the searches, after the document (0) and its commit (1):
		// the first is taken before the chunk is written, the second after. "status" merely fills
		// the last place.
		for ( const char * sThen : { "chunk", "status" } )
		{
			tRequests.Do ( "live", "search", R"("query":"long","limit":0)" );
			tRequests.Do ( "live", sThen );
		}
		const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) );
		// The listed word is cut to 126 letters. Document and query have to be cut alike, or the
		// word would not be found.
		EXPECT_EQ ( R"({"total":1,"matches":[],"words":[[")" + std::string ( 126, 'z' ) + R"(",1,1]]})", dAnswers[2] );
		EXPECT_EQ ( dAnswers[2], dAnswers[4] ) << sKeys;
	}
}

TEST ( LiveSearch, WeighsWordsByTheDocumentsThatTheyAreCountedIn )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "" ) );
	Requests_c tRequests;
	std::vector<size_t> dSearches;
	const auto fnSearch = [&]
	{
		// Remembers where the answer will be, as the rounds differ in their number of searches:
		// one in the first, two in the second.
		dSearches.push_back ( tRequests.GetCount () );
		tRequests.Do ( "live", "search", R"("query":"red","ranker":"bm25","local_df":true,"limit":1)" );
	};
	// Both rounds write the same ids 1 to 5, so the second replaces each document of the first by
	// an equal one.
	for ( int iRound = 0; iRound < 2; iRound++ )
	{
		int iID = 0;
		for ( const char * sTitle : { "red a", "red b", "b a", "b", "c" } )
			tRequests.Put ( "live", ++iID, sTitle );
		tRequests.Do ( "live", "commit" );
		if ( iRound )
			fnSearch (); // the new ones are in memory
		tRequests.Do ( "live", "chunk" );
		fnSearch ();
	}
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) );
	ASSERT_EQ ( tRequests.GetCount (), dAnswers.size () );
	for ( size_t i = 0; i < dSearches.size (); i++ )
	{
		const std::string & sAnswer = dAnswers[dSearches[i]];
		// The first search sees 2 of 5 documents with "red". Later the replaced ones still count,
		// which makes 4 of 10 and a lower weight. It must be the same whether the new ones are in
		// memory or in a chunk.
		EXPECT_NE ( std::string::npos, sAnswer.find ( i ? R"("weight":1553)" : R"("weight":1587)" ) ) << sAnswer;
	}
}

TEST ( LiveSearch, ComparesLengthsWithThoseOfAllParts )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "index_field_lengths = 1" ) );
	Requests_c tRequests;
	int iID = 0;
	// Documents 1 and 2 go to a chunk, 3 to 6 stay in memory. So "red" is in 1 of 2 documents in
	// one part and in 1 of 4 in the other, while each title has two words.
	for ( const char * sTitle : { "red a", "b a", "red a", "b a", "b a", "b a" } )
	{
		tRequests.Put ( "live", ++iID, sTitle );
		if ( iID != 2 && iID != 6 )
			continue;
		tRequests.Do ( "live", "commit" );
		if ( iID == 2 )
			tRequests.Do ( "live", "chunk" );
	}
	// With local_df the parts must be judged by common numbers, 2 of 6 documents, or the two
	// matches would get different weights.
	tRequests.Do (
		"live", "search", R"("query":"red","ranker":"expr","ranker_expr":"bm25a(1.2,0.75)*10000","local_df":true)" );
	const std::string sFound = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) ).back ();
	const std::string sWeight = R"("weight":6070)";
	const size_t uFirst = sFound.find ( sWeight );
	ASSERT_NE ( std::string::npos, uFirst ) << sFound;
	// Looks behind the first place, so both matches need this weight and not only one.
	EXPECT_NE ( std::string::npos, sFound.find ( sWeight, uFirst + 1 ) ) << sFound;
}

TEST ( LiveSearch, ComparesLengthsWithThoseOfLiveDocuments )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "index_field_lengths = 1" ) );
	// Kept as a text of its own, because it is sent both after the writes and alone. One match is
	// enough, as documents 1 and 2 are alike.
	const std::string sSearch = R"({"do":"search","index":"live","query":"red","ranker":"expr",)"
								R"("ranker_expr":"bm25a(1.2,0.75)*10000","limit":1})"
								"\n";
	std::string sFirst;
	// All six documents are replaced by equal ones each time. Two of them have 2 words and four
	// have 4, so the live ones average 20 / 6 words; lengths of replaced documents must not move
	// that.
	for ( int iRound = 0; iRound < 6; iRound++ )
	{
		Requests_c tRequests;
		for ( int iID = 1; iID < 7; iID++ )
			tRequests.Put ( "live", iID, iID < 3 ? "red a" : "b a c d" );
		tRequests.Do ( "live", "commit" );
		// Rounds 1, 3 and 5 write a chunk and round 4 merges what is there, so the same documents
		// are weighed while they lie in different places.
		if ( iRound % 2 )
			tRequests.Do ( "live", "chunk" );
		if ( iRound == 4 )
			tRequests.Do ( "live", "optimize" );
		// once more after a start
		for ( const std::string & sRequests : { tRequests.m_sAll + sSearch, sSearch } )
		{
			const std::string sFound = SplitLines ( tProbe.Ask ( sRequests ) ).back ();
			const size_t uWeight = sFound.find ( "\"weight\":" );
			ASSERT_NE ( std::string::npos, uWeight ) << sFound;
			// Cuts from the name up to the next comma or brace, so the whole number is compared,
			// whatever follows it.
			const std::string sWeight = sFound.substr ( uWeight, sFound.find_first_of ( ",}", uWeight ) - uWeight );
			// The first weight is the measure for all later ones. No number is written down here,
			// as only its constancy matters.
			if ( sFirst.empty () )
				sFirst = sWeight;
			EXPECT_EQ ( sFirst, sWeight ) << iRound;
		}
	}
}

TEST ( LiveSearch, SuggestsByTheCountsOfAllParts )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "min_infix_len = 2" ) );
	Requests_c tRequests;
	int iID = 0;
	// The empty title marks where the first part ends. The chunk holds "maple" twice; the rest has
	// "apple" three times and "maple" twice.
	for ( const char * sTitle : { "maple", "maple", "", "apple", "apple", "apple", "maple", "maple" } )
		if ( *sTitle )
			tRequests.Put ( "live", ++iID, sTitle );
		else
		{
			tRequests.Do ( "live", "commit" );
			tRequests.Do ( "live", "chunk" );
		}
	tRequests.Do ( "live", "commit" );
	for ( const char * sThen : { "optimize", "status" } )
	{
		// Both words are one letter away from "aple", so the count decides. The part in memory
		// alone would favour "apple" by 3 to 2, but together "maple" leads by 4 to 3.
		tRequests.Do ( "live", "suggest", R"("word":"aple","limit":1)" );
		tRequests.Do ( "live", sThen );
	}
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) );
	// The last four answers are suggest, optimize, suggest, status. So these are the suggestions
	// before and after the merge, which must be equal.
	EXPECT_EQ ( R"({"suggestions":[["maple",1,4]]})", dAnswers[dAnswers.size () - 4] );
	EXPECT_EQ ( dAnswers[dAnswers.size () - 4], dAnswers[dAnswers.size () - 2] );
}

TEST ( LiveSearch, WarnsOfWildcardsThatAreTooShort )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "min_infix_len = 1" ) );
	Requests_c tRequests;
	tRequests.Put ( "live", 1, "abc" );
	tRequests.Do ( "live", "commit" );
	tRequests.Do ( "live", "search", R"("query":"*b*","limit":0)" );
	// One letter is too short to be looked up even though min_infix_len is 1. The search then
	// finds nothing, and has to say why instead of just staying empty.
	EXPECT_EQ ( R"({"total":0,"matches":[],"words":[["*b*",0,0]],)"
				R"("warning":"Query word length is less than min infix length. word: '*b*' "})",
		SplitLines ( tProbe.Ask ( tRequests.m_sAll ) ).back () );
}

/// A letter may take more bytes than a longer part.
TEST ( LiveSearch, LooksForThePartWithTheMostLetters )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "min_infix_len = 2" ) );
	Requests_c tRequests;
	// The compiler turns the escape into the letter here. In the raw string below it stays an
	// escape, which the JSON parser decodes.
	tRequests.Put ( "live", 1, "\u0436afox" );
	for ( const char * sThen : { "commit", "chunk" } )
	{
		tRequests.Do ( "live", sThen );
		// The parts between the wildcards are one letter of two bytes and "fo", also two bytes but
		// two letters. Only "fo" is long enough for min_infix_len = 2, so the choice must go by
		// letters.
		tRequests.Do ( "live", "search", R"("query":"*\u0436?fo*","select":"id")" );
		const std::string sFound = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) ).back ();
		EXPECT_EQ ( 0u, sFound.find ( R"({"total":1,)" ) ) << sFound;
	}
}

/// The chunk has no file of lists any more when they come.
TEST ( LiveSearch, GroupsByListsThatOnlyUpdatesBrought )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "rt_attr_multi = old" ) );
	Requests_c tRequests;
	tRequests.Put ( "live", 1, "fox" );
	tRequests.Put ( "live", 2, "fox" );
	tRequests.Do ( "live", "commit" );
	tRequests.Do ( "live", "chunk" );
	// Removes the only list attribute, so that "cats" is added to a chunk without lists and gets
	// its values from the update alone.
	tRequests.Do ( "live", "drop_attribute", R"("name":"old")" );
	tRequests.Do ( "live", "add_attribute", R"("name":"cats","type":"multi")" );
	tRequests.Do ( "live", "update", R"("values":{"cats":{"1":[7],"2":[7,8]}})" );
	tRequests.Do ( "live", "search", R"("group":"cats","select":"id")" );
	const std::string sFound = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) ).back ();
	// A document belongs to one group for each of its values: 7 is in both lists, 8 only in that
	// of document 2.
	EXPECT_NE ( std::string::npos, sFound.find ( R"("@groupby":7,"@count":2})" ) ) << sFound;
	EXPECT_NE ( std::string::npos, sFound.find ( R"("@groupby":8,"@count":1})" ) ) << sFound;
}

TEST ( LiveSearch, FindsValuesOfListsThatCameInAnyOrder )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "rt_attr_multi = cats\nrt_attr_multi_64 = seen" ) );
	Requests_c tRequests;
	// Unsorted and with duplicates on purpose. 5000000000 does not fit in 32 bits, so it needs the
	// 64-bit list, and -7 checks that negative values sort before the others.
	tRequests.Do ( "live", "insert", R"("doc":{"id":1,"cats":[9,3,9,5],"seen":[5000000000,-7,5000000000]})" );
	tRequests.Do ( "live", "commit" );
	// 9 was written first and twice, 3 in the middle; a lookup that relies on sorted lists misses
	// values if they are stored as they came.
	for ( const char * sFilter :
		{ R"("attr":"cats","values":[3])", R"("attr":"cats","values":[9])", R"("attr":"seen","values":[-7])" } )
		tRequests.Do (
			"live", "search", vexFormat ( R"("select":"cats,seen","filters":[{%s,"mva":"any"}])", sFilter ).cstr () );
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) );
	// The first two answers belong to the insert and the commit. Each search must show both lists
	// sorted and without duplicates.
	for ( size_t i = 2; i < dAnswers.size (); i++ )
		EXPECT_NE ( std::string::npos, dAnswers[i].find ( R"("cats":[3,5,9],"seen":[-7,5000000000])" ) ) << dAnswers[i];
}

TEST ( LiveSearch, CountsTheDifferentListsOfAllParts )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "rt_attr_multi = cats" ) );
	Requests_c tRequests;
	int iID = 0;
	// Each list goes to a chunk of its own. [5] occurs in two of them but is one value, so the
	// expected number is 2 and not 3.
	for ( const char * sCats : { "[5]", "[6]", "[5]" } )
	{
		tRequests.Do ( "live", "insert", vexFormat ( R"("doc":{"id":%d,"cats":%s})", ++iID, sCats ).cstr () );
		tRequests.Do ( "live", "commit" );
		tRequests.Do ( "live", "chunk" );
	}
	// The longer raw string delimiter is needed because count(*) is followed by a quote, which
	// would end a plain one.
	tRequests.Do ( "live", "search", R"-("select":"count(*)","distinct":"cats")-" );
	const std::string sFound = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) ).back ();
	EXPECT_NE ( std::string::npos, sFound.find ( R"("@distinct":2)" ) ) << sFound;
}

/// Sums are whole only in the end; by then the JSON values that they are multiplied by lie in several parts.
TEST ( LiveSearch, ComputesFromSumsAndJsonOverAllParts )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "rt_attr_json = j" ) );
	Requests_c tRequests;
	const char * const dDocuments[] = { R"({"id":1,"gid":5,"tag":"a","j":{"f":2}})",
		R"({"id":2,"gid":1,"tag":"b","j":{"f":3}})", R"({"id":3,"gid":10,"tag":"a","j":{"long":"before","f":7}})",
		R"({"id":4,"gid":100,"tag":"b","j":{}})", R"({"id":5,"gid":2,"tag":"c","j":{"longer":"than it","f":9}})" };
	for ( const char * sDocument : dDocuments )
	{
		tRequests.Do ( "live", "insert", R"("doc":)" + std::string ( sDocument ) );
		tRequests.Do ( "live", "commit" );
		// Compares pointers, which works as sDocument is copied from this very array. Documents 1
		// and 2 form the first chunk, 3 the second, and 4 and 5 stay in memory.
		if ( sDocument == dDocuments[1] || sDocument == dDocuments[2] )
			tRequests.Do ( "live", "chunk" );
	}
	// The groups come to a: 15 * 2 = 30, b: 101 * 3 = 303 and c: 2 * 9 = 18. The two smallest are
	// c and a. Were b judged before document 4 is added, its 1 * 3 = 3 would wrongly put it first.
	tRequests.Do ( "live", "search",
		R"("select":"sum(gid) as s, s*j.f as b","group":"tag","group_sort":"b asc","max_matches":2)" );
	// within a group all are equal in that
	tRequests.Do ( "live", "search",
		R"("select":"sum(gid) as s, s*j.f as b","group":"tag","sort":"b desc, id desc","group_sort":"id asc")" );
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) );
	// As b is equal within a group, the id decides and the highest one stands for it: 3 for a, 4
	// for b, 5 for c. Sorted by id, 3 comes first.
	EXPECT_NE ( std::string::npos, dAnswers.back ().find ( R"("matches":[{"id":3,)" ) ) << dAnswers.back ();
	const std::string & sAnswer = dAnswers[dAnswers.size () - 2];
	const size_t uSecond = sAnswer.find ( R"("id":1,)" );
	// If document 5 is missing, its place is npos and the comparison fails too.
	EXPECT_LT ( sAnswer.find ( R"("id":5,)" ), uSecond ) << sAnswer;
	EXPECT_NE ( std::string::npos, sAnswer.find ( R"("s":2,"b":18,)" ) ) << sAnswer;
	// Searched from document 1 on, so that the numbers belong to its match.
	EXPECT_NE ( std::string::npos, sAnswer.find ( R"("s":15,"b":30,)", uSecond ) ) << sAnswer;
}

TEST ( LiveSearch, TakesAJsonNullForNoValue )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "rt_attr_json = j" ) );
	Requests_c tRequests;
	// A null and a missing attribute both count as no value. Document 3 holds an object, which is
	// a value even though its only member is null.
	for ( const char * sDocument : { R"({"id":1,"j":null})", R"({"id":2})", R"({"id":3,"j":{"a":null}})" } )
		tRequests.Do ( "live", "insert", R"("doc":)" + std::string ( sDocument ) );
	tRequests.Do ( "live", "commit" );
	tRequests.Do ( "live", "search", R"("filters":[{"attr":"j","null":true}],"select":"id")" );
	const std::string sFound = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) ).back ();
	EXPECT_TRUE ( sFound.starts_with ( R"({"total":2,)" ) ) << sFound;
}

TEST ( LiveSearch, FindsDocumentsByTheirIdsAsAmongAllOthers )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", IndexConfig ( "live", "" ) );
	Requests_c tRequests;
	// The number of requests so far makes each tag unique, so an answer shows which version of a
	// document it came from. The second version of document 2 gets "tag 8", after six documents, a
	// commit and a chunk.
	const auto fnPut = [&] ( const std::vector<int> & dIds )
	{
		for ( int iID : dIds )
			tRequests.Put ( "live", iID, "", "", "tag " + std::to_string ( tRequests.GetCount () ) );
		tRequests.Do ( "live", "commit" );
	};
	// Each list becomes a chunk. The second hides the first versions of 2 and 4.
	for ( const std::vector<int> & dIds : { std::vector<int>{ 1, 2, 3, 4, 5, 6 }, { 2, 4, 7 }, { 8, 9 } } )
	{
		fnPut ( dIds );
		tRequests.Do ( "live", "chunk" );
	}
	// those of the newest chunk come first, and against the order of the list only where one is hidden
	const struct
	{
		const char * m_sIds;
		bool m_bReverse;
		// The document that a cutoff of 1 has to find. Nothing is hidden in the chunk of 8 and 9,
		// so 8 comes first either way; 1 and 3 share a chunk with the replaced 2 and 4, so there
		// the reverse scan starts with 3.
		int m_iFirst;
	} dFirst[] = { { "1,8,9", false, 8 }, { "1,8,9", true, 8 }, { "1,3", false, 1 }, { "1,3", true, 3 } };
	const size_t uFirst = tRequests.GetCount ();
	for ( const auto & tCase : dFirst )
		tRequests.Do ( "live", "search",
			std::string ( R"("cutoff":1,"filters":[{"attr":"@id","values":[)" ) + tCase.m_sIds +
				R"(]}],"reverse_scan":)" + ( tCase.m_bReverse ? "true" : "false" ) );

	fnPut ( { 6, 10 } ); // these stay in memory
	tRequests.Do ( "live", "delete", R"("ids":[5,7])" );
	tRequests.Do ( "live", "commit" );
	const size_t uPairs = tRequests.GetCount ();
	// The lists cover a replaced document, deleted and unknown ids, duplicates without order, a
	// falling order, and a negative id beside one that is only in memory.
	for ( const char * sIds : { "2", "5,7,99", "9,5,2,9,1,3", "10,9,8,7,6,5,4,3,2,1", "-3,6" } )
		for ( const char * sMore : { R"("sort":"tag desc")", R"("group":"gid","group_sort":"tag asc")",
				  R"("select":"*, gid*2 g","sort":"g desc","kill":[2])",
				  R"("overrides":[{"attr":"gid","values":{"1":9,"2":8}}])" } )
			for ( const char * sSecond : { "", R"(,{"attr":"gid","range":[1,4]})",
					  R"(,{"attr":"tag","string":"tag 8"})", R"(,{"attr":"none","values":[1]})" } )
				for ( const std::string & sFirst : { R"("attr":"@id","values":[)" + std::string ( sIds ) + "]",
						  R"("attr":"in(id,)" + std::string ( sIds ) + ")\",\"expr\":true" } )
					tRequests.Do ( "live", "search", R"("filters":[{)" + sFirst + "}" + sSecond + "]," + sMore );
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) );
	ASSERT_EQ ( tRequests.GetCount (), dAnswers.size () );
	for ( size_t i = 0; i < std::size ( dFirst ); i++ )
		EXPECT_TRUE ( dAnswers[uFirst + i].starts_with (
			R"({"total":1,"matches":[{"id":)" + std::to_string ( dFirst[i].m_iFirst ) + "," ) )
			<< dAnswers[uFirst + i];
	// Equal answers could be equally wrong, so the first pair is also checked against what it has
	// to find.
	EXPECT_TRUE ( dAnswers[uPairs].starts_with ( R"({"total":1,"matches":[{"id":2,)" ) ) << dAnswers[uPairs];
	// Steps over pairs; the number in the message is that of the pair.
	for ( size_t i = uPairs; i < dAnswers.size (); i += 2 )
		EXPECT_EQ ( dAnswers[i + 1], dAnswers[i] ) << ( i - uPairs ) / 2;
}

TEST ( LiveSearch, CountsDocumentsThatAreTooOldForTheNewestFirst )
{
	// dates in any order, and such that nearly follow the ids: then the last rows come first
	for ( const bool bFollow : { false, true } )
	{
		const TestProbe_c tProbe;
		tProbe.Write ( "x.conf", IndexConfig ( "live", "" ) );
		Requests_c tRequests;
		const auto fnPut = [&] ( int iFirst, int iStep, const char * sThen )
		{
			// 7919 has no common divisor with 1000, so without bFollow the ids get 1000 different
			// values in scattered order. With it the value is the id plus 0 to 29, which rises
			// almost steadily.
			for ( int iID = iFirst; iID <= 1000; iID += iStep )
				tRequests.Do ( "live", "replace",
					R"("doc":{"id":)" + std::to_string ( iID ) + R"(,"gid":)" +
						std::to_string ( bFollow ? iID + iID * 7919 % 30 : iID * 7919 % 1000 ) + "}" );
			tRequests.Do ( "live", "commit" );
			tRequests.Do ( "live", sThen );
		};
		fnPut ( 1, 1, "chunk" );
		// Writes every ninth document again with the same values, which hides the older rows
		// without changing what should be found.
		fnPut ( 3, 9, "chunk" );
		fnPut ( 5, 70, "flush" ); // these hide documents of both chunks
		tRequests.Do ( "live", "delete", R"("ids":[500,501,502,3,12])" );
		tRequests.Do ( "live", "commit" );
		// Moves two documents after their chunks were written: 400 becomes the newest of all and
		// 700 one of the oldest. What a chunk noted about its range of values must not hide that.
		tRequests.Do ( "live", "update", R"("values":{"gid":{"400":5000,"700":0}})" );
		const size_t uFirst = tRequests.GetCount ();
		for ( const char * sSort :
			{ "gid desc", "gid asc", "gid desc, @id desc", "@id desc", "@weight desc, @id desc" } )
			for ( const char * sMore : { "", R"(,"reverse_scan":true)", R"(,"kill":[12,400,401,500,2000])" } )
				for ( const char * sKept : { "3", "1000" } )
					tRequests.Do ( "live", "search",
						std::string ( R"("limit":3,"sort":")" ) + sSort + R"(","max_matches":)" + sKept + sMore );
		const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) );
		ASSERT_EQ ( tRequests.GetCount (), dAnswers.size () );
		// 1000 documents less the 5 deleted ones, led by the one whose gid was raised to 5000.
		EXPECT_TRUE ( dAnswers[uFirst].starts_with ( R"({"total":995,"matches":[{"id":400,)" ) ) << dAnswers[uFirst];
		for ( size_t i = uFirst; i < dAnswers.size (); i += 2 )
			EXPECT_EQ ( dAnswers[i + 1], dAnswers[i] ) << ( i - uFirst ) / 2;
	}
}

TEST ( LiveSearch, EqualsThatOfAPlainIndex )
{
	// Chosen to collide: forms with a common stem, words that contain each other or differ in a
	// letter, and w1, w12 and w123, each the beginning of the next.
	const char * const dWords[] = { "apple", "apples", "maple", "ample", "run", "running", "rerun", "fox", "foxes",
		"red", "blue", "the", "of", "w1", "w12", "w123" };
	for ( const char * sKeys : { "min_infix_len = 2", "min_infix_len = 2\nmorphology = stem_en\nindex_exact_words = 1",
			  "dict = crc\nmorphology = stem_en", "bigram_index = all\nindex_exact_words = 1\nexpand_keywords = 1" } )
	{
		// The seed is fixed and the generator's sequence is laid down by the standard. Each set of
		// keys starts it anew, so a failure can be repeated.
		std::mt19937 tRandom ( 19 );
		// The smaller of two draws favours the front of the list: the first word comes with a
		// chance of 31 in 256, the last with 1 in 256. That yields frequent and rare words.
		const auto fnWord = [&] { return std::string ( dWords[std::min ( tRandom () % 16, tRandom () % 16 )] ); };
		const auto fnText = [&]
		{
			std::string sText;
			// Zero to eight words, so some fields are empty.
			for ( unsigned i = tRandom () % 9; i--; )
				sText += fnWord () + " ";
			return sText;
		};
		const TestProbe_c tProbe;
		tProbe.Write ( "x.conf", R"(
source s {
type = tsvpipe
tsvpipe_command = cat docs.tsv
tsvpipe_field = title
tsvpipe_field = body
tsvpipe_attr_uint = gid
tsvpipe_attr_string = tag
}
index main {
source = s
path = main
)" + std::string ( sKeys ) + "\n}\n" +
									 IndexConfig ( "memory", sKeys ) + IndexConfig ( "mixed", sKeys ) +
									 IndexConfig ( "parts", sKeys ) );
		constexpr int DOCUMENTS = 300;
		std::string sRows;
		Requests_c tRequests;
		// One row more than there are documents, so that an id can be used as the index; row 0 is
		// not used.
		std::string dTexts[DOCUMENTS + 1][2];
		for ( int i = 1; i <= DOCUMENTS; i++ )
		{
			for ( std::string & sText : dTexts[i] )
				sText = fnText ();
			// The columns follow the order of the source: id, title, body, gid, tag. The gid is
			// the same i % 7 that Put writes, or filters would tell the indexes apart.
			sRows += std::to_string ( i ) + "\t" + dTexts[i][0] + "\t" + dTexts[i][1] + "\t" +
					 std::to_string ( i % 7 ) + "\tt\n";
			tRequests.Put ( "memory", i, dTexts[i][0], dTexts[i][1], "t" );
			// 300 is no multiple of 11, so the last three documents need the second condition to
			// be committed.
			if ( i % 11 == 0 || i == DOCUMENTS )
				tRequests.Do ( "memory", "commit" );
		}
		// Chunks are written at 90, 180 and 270, and the last 30 documents stay outside them. No
		// document is replaced here, so the word counts of the parts add up to those of the plain
		// index.
		for ( int i = 1; i <= DOCUMENTS; i++ )
		{
			tRequests.Put ( "parts", i, dTexts[i][0], dTexts[i][1], "t" );
			if ( i % 30 == 0 )
				tRequests.Do ( "parts", "commit" );
			if ( i % 90 == 0 )
				tRequests.Do ( "parts", "chunk" );
		}
		// The command of the source reads this file, so it must be there before "main" is indexed.
		tProbe.Write ( "docs.tsv", sRows );
		ASSERT_TRUE ( tProbe.Index ( "main" ).starts_with ( "[0] " ) );
		// other texts come first, and some documents that are deleted later
		for ( int i = 1; i <= 2 * DOCUMENTS + 1; i++ )
		{
			// 5 and 301 have no common divisor, so the steps 301 to 601 reach each of 0 to 300
			// once, in scattered order: 302 gives 5 and 303 gives 10. The 0 at step 301 is no
			// document and is skipped.
			const int iID = i * 5 % ( DOCUMENTS + 1 );
			if ( i > DOCUMENTS && iID )
				tRequests.Put ( "mixed", iID, dTexts[iID][0], dTexts[iID][1], "t" );
			else if ( i <= DOCUMENTS )
				tRequests.Put ( "mixed", i % 3 ? i : i + 1000, fnText (), fnText () );
			else
				continue;
			if ( i % 13 == 0 )
				tRequests.Do ( "mixed", "commit" );
			// 117 is 9 * 13, so a chunk always follows a commit.
			if ( i % 117 == 0 )
				tRequests.Do ( "mixed", "chunk" );
		}
		// Removes the fillers above 1000. The commit below also takes in the last documents since
		// step 598, and leaves the same 300 documents as in "main".
		for ( int i = 3; i <= DOCUMENTS; i += 3 )
			tRequests.Do ( "mixed", "delete", R"("ids":[)" + std::to_string ( i + 1000 ) + "]" );
		tRequests.Do ( "mixed", "commit" );

		const size_t uFirst = tRequests.GetCount ();
		std::vector<std::string> dQueries;
		for ( int i = 0; i < 120; i++ )
		{
			// Drawn in separate declarators, which run from left to right, so the same seed gives
			// the same three words everywhere.
			const std::string a = fnWord (), b = fnWord (), c = fnWord ();
			std::string sEscaped; // "\A\B"
			// Two backslashes in the JSON are one in the query. Each letter is escaped and raised,
			// and must still be read as the ordinary word.
			for ( char cLetter : a )
				sEscaped += std::string ( "\\\\" ) + char ( toupper ( cLetter ) );
			const std::string dForms[] = { a, sEscaped, a + " " + b, a + " | " + b, a + " -" + b,
				"\\\"" + a + " " + b + "\\\"", "\\\"" + a + " " + b + " " + c + "\\\"~5", "@title " + a + " @body " + b,
				a + " NEAR/3 " + b, a + " << " + b, "^" + a + " | " + b + "$", a.substr ( 0, 2 ) + "* " + b,
				"*" + a.substr ( 1 ) + " -" + b, "(" + a + " | " + b + ") " + c, a + " MAYBE " + b };
			dQueries.push_back ( dForms[tRandom () % std::size ( dForms )] );
			const std::string sQuery = R"("query":")" + dQueries.back () + R"(","limit":1000,"select":"id",)";
			// Every third query is filtered, with an upper bound from 2 to 6: i = 3 gives the
			// range 2 to 5.
			const std::string sCondition =
				i % 3 ? "" : R"("filters":[{"attr":"gid","range":[2,)" + std::to_string ( 2 + i % 5 ) + "]}],";
			// Each query makes five searches, and the comparison below relies on this order: main,
			// memory, main, mixed, parts.
			for ( const char * sIndex : { "main", "memory" } )
				tRequests.Do ( sIndex, "search", sQuery + sCondition + R"("sort":"@weight desc, @id asc")" );
			// rarity counts dead documents too
			for ( const char * sIndex : { "main", "mixed" } )
				tRequests.Do ( sIndex, "search", sQuery + sCondition + R"("ranker":"wordcount","sort":"@id asc")" );
			// Here local_df lets the parts share their word counts, so the weights can be held
			// against those of "main" at offset 0.
			tRequests.Do (
				"parts", "search", sQuery + sCondition + R"("local_df":true,"sort":"@weight desc, @id asc")" );
		}

		// what limits and hides matches, with and without words; the number found is compared
		const size_t uLimited = tRequests.GetCount ();
		std::vector<std::string> dLimited;
		for ( int i = 0; i < 120; i++ )
		{
			// Every fourth search has no words and goes through all documents. The limit of 0
			// leaves only the numbers to compare, so the order of equal matches does not matter.
			std::string sSearch = R"("ranker":"wordcount","limit":0,"query":")" + ( i % 4 ? fnWord () : "" ) + "\"";
			if ( tRandom () % 2 )
				sSearch += R"(,"cutoff":)" + std::to_string ( 1 + tRandom () % 150 );
			if ( tRandom () % 2 )
				sSearch += R"(,"kill":[3,)" + std::to_string ( 10 + tRandom () % 200 ) + ",290,1000]";
			if ( tRandom () % 2 )
				sSearch += R"(,"sort":"@random")";
			if ( tRandom () % 2 )
				sSearch += R"(,"reverse_scan":true)";
			if ( tRandom () % 3 == 0 )
				sSearch += R"(,"select":"id,packedfactors() p")";
			const char * const dFilters[] = { "", R"(,"filters":[{"attr":"@weight","range":[2,3]}])",
				R"(,"filters":[{"attr":"gid","range":[2,4]},{"attr":"@weight","range":[1,1]}])",
				R"(,"filters":[{"attr":"@id","values":[3,17,150,290,299]}])" };
			sSearch += dFilters[tRandom () % std::size ( dFilters )];
			dLimited.push_back ( sSearch );
			// Three answers for each search, in the order main, memory, mixed.
			for ( const char * sIndex : { "main", "memory", "mixed" } )
				tRequests.Do ( sIndex, "search", sSearch );
		}
		const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( tRequests.m_sAll ) );
		ASSERT_EQ ( tRequests.GetCount (), dAnswers.size () ) << dAnswers.back ();
		for ( size_t i = 0; i < dQueries.size (); i++ )
		{
			const std::string * pAnswers = &dAnswers[uFirst + 5 * i];
			// Compared as a whole, word counts included, since "memory" never held any other
			// document.
			EXPECT_EQ ( pAnswers[0], pAnswers[1] ) << sKeys << ": " << dQueries[i];
			// Cuts off the word counts. If an answer has none, find gives npos and the whole text
			// is kept.
			const auto fnMatches = [] ( const std::string & s ) { return s.substr ( 0, s.find ( R"("words":)" ) ); };
			EXPECT_EQ ( fnMatches ( pAnswers[2] ), fnMatches ( pAnswers[3] ) ) << sKeys << ": " << dQueries[i];
			if ( dQueries[i].find ( '*' ) == std::string::npos ) // its rare words are merged, and counted by each part
				EXPECT_EQ ( fnMatches ( pAnswers[0] ), fnMatches ( pAnswers[4] ) ) << sKeys << ": " << dQueries[i];
		}
		for ( size_t i = 0; i < dLimited.size (); i++ )
		{
			const std::string * pAnswers = &dAnswers[uLimited + 3 * i];
			// Drops the word counts but keeps a warning that follows them. The smaller of the two
			// positions is needed because substr throws if it starts beyond the end; starting at
			// the size gives an empty text.
			const auto fnWithoutWords = [] ( const std::string & s )
			{
				const size_t uWords = s.find ( R"("words":)" );
				return s.substr ( 0, uWords ) + s.substr ( std::min ( s.find ( R"("warning":)", uWords ), s.size () ) );
			};
			EXPECT_EQ ( pAnswers[0], pAnswers[1] ) << sKeys << ": " << dLimited[i];
			// Replaced and deleted documents still show in the word counts of "mixed", so these
			// are left out, while the total and the warnings must agree.
			EXPECT_EQ ( fnWithoutWords ( pAnswers[0] ), fnWithoutWords ( pAnswers[2] ) )
				<< sKeys << ": " << dLimited[i];
		}
	}
}
