// What changes of a live index leave of its answers: requests, and the whole answer to the last one.

#include "probe/test_probe.h"

#include <gtest/gtest.h>

namespace
{
// Leaves document 1 in a chunk of its own. The closing line break lets more requests follow.
constexpr char ADD_RED[] = R"({"do":"insert","index":"live","doc":{"id":1,"title":"red foxes"}}
{"do":"commit","index":"live"}
{"do":"chunk","index":"live"}
)";
// Makes a second chunk and then asks for a merge, which has an effect only if the settings of both
// chunks agree.
constexpr char ADD_BLUE[] = R"({"do":"insert","index":"live","doc":{"id":2,"title":"blue foxes"}}
{"do":"commit","index":"live"}
{"do":"chunk","index":"live"}
{"do":"optimize","index":"live"}
)";
// There is no line break at the end, as this is meant to be the last request, whose answer is
// compared.
constexpr char WEIGH_FOXES[] =
	R"-({"do":"search","index":"live","query":"foxes","ranker":"expr","ranker_expr":"1000*bm25f(1.2,0.7)"})-";
constexpr char JSON[] = "rt_attr_json = j";
constexpr char LISTS[] = "rt_attr_multi = cats";
// Starts with a line break so that it can follow a request that has none. The answer to "optimize"
// comes last and is the one that a case sees.
constexpr char MERGE[] = R"(
{"do":"chunk","index":"live"}
{"do":"optimize","index":"live"})";
// One document in a chunk, one in memory.
constexpr char ADD_LISTS[] = R"({"do":"insert","index":"live","doc":{"id":1,"cats":[1]}}
{"do":"commit","index":"live"}
{"do":"chunk","index":"live"}
{"do":"insert","index":"live","doc":{"id":2,"cats":[2]}}
{"do":"commit","index":"live"}
)";
constexpr char ADD_JSON[] = R"({"do":"insert","index":"live","doc":{"id":1,"j":{"a":1}}}
{"do":"commit","index":"live"}
{"do":"chunk","index":"live"}
{"do":"insert","index":"live","doc":{"id":2,"j":{"c":2}}}
{"do":"commit","index":"live"}
)";
constexpr char NO_PLACE[] = R"-({"error":"attribute 'j.b' can not be updated (not found or incompatible types)"})-";
// Without a ranker and sorted by id, the rows do not depend on where the documents lie.
constexpr char FIND_FOXES[] =
	R"({"do":"search","index":"live","query":"foxes","ranker":"none","select":"gid","sort":"@id asc"})";

// The keys are added to the sections as they are, so a case can declare attributes as well as
// settings. The raw string keeps the backslashes for printf in the shell, which turns them into
// tabs: "main" holds document 7 with gid 10.
std::string Config (
	const std::string & sKeys, const std::string & sMainKeys = "min_infix_len = 3\nregexp_filter = azure => blue" )
{
	return "index live {\ntype = rt\npath = live\nrt_field = title\nrt_attr_uint = gid\n" + sKeys + R"(
}
source s {
type = tsvpipe
tsvpipe_command = printf '7\told foxes\t10\n'
tsvpipe_field = title
tsvpipe_attr_uint = gid
}
index main {
source = s
path = main
)" + sMainKeys +
		   "\n}\n";
}
} // namespace

TEST ( LiveChanges, KeepWordsAndValues )
{
	// Each case makes an index with the first keys and requests, then continues with the new keys
	// and requests. In the strict update of j.c, document 2 has a place for the value and document
	// 1 has none, so the search after it must still show 2 for document 2. Without "strict" the
	// same update changes one document and warns of the other.
	const struct
	{
		const char * m_sKeys;
		std::string m_sRequests;
		const char * m_sNewKeys;
		std::string m_sMore;
		// The last answer in full, so a missing or an additional warning fails the case too.
		const char * m_sAnswer;
	} dCases[] = {
		// chunks that were made with other settings are not merged
		{ "", ADD_RED, "morphology = stem_en",
			std::string ( R"({"do":"reconfigure","index":"live"})"
						  "\n" ) +
				ADD_BLUE + FIND_FOXES,
			R"({"total":2,"matches":[{"id":1,"weight":1,"gid":0},{"id":2,"weight":1,"gid":0}],)"
			R"("words":[["fox",1,1]],"warning":"index 'live': query word(s) mismatch: fox"})" },
		// lengths of fields have no columns in an index that was made without them
		{ "", ADD_RED, "index_field_lengths = 1",
			R"({"do":"reconfigure","index":"live"}
{"do":"insert","index":"live","doc":{"id":2,"title":"foxes"}}
{"do":"commit","index":"live"}
)" + std::string ( WEIGH_FOXES ),
			R"({"total":2,"matches":[{"id":1,"weight":731,"gid":0},{"id":2,"weight":731,"gid":0}],)"
			R"("words":[["foxes",2,2]]})" },
		// settings that would refuse all documents are refused themselves
		{ "", ADD_RED, "html_strip = 1\nhtml_index_attrs = foo", R"({"do":"reconfigure","index":"live"})",
			R"-({"error":"SetIndexedAttrs(): '=' expected near ''"})-" },
		{ "", ADD_RED, "html_strip = 1\nhtml_index_attrs = foo",
			R"({"do":"reconfigure","index":"live"}
)" + std::string ( ADD_BLUE ) +
				FIND_FOXES,
			R"({"total":2,"matches":[{"id":1,"weight":1,"gid":0},{"id":2,"weight":1,"gid":0}],"words":[["foxes",2,2]]})" },
		// an update that was never saved goes with the index
		{ "", "", "", R"({"do":"update","index":"main","values":{"gid":{"7":111}}}
{"do":"attach","index":"live","from":"main"}
)" + std::string ( FIND_FOXES ),
			R"({"total":1,"matches":[{"id":7,"weight":1,"gid":111}],"words":[["foxes",1,1]]})" },
		// values without a place are refused in chunks as in memory, and then nothing is written anywhere
		{ JSON, ADD_JSON, JSON, R"({"do":"update","index":"live","values":{"j.b":{"1":5}},"strict":true})", NO_PLACE },
		{ JSON, ADD_JSON, JSON, R"({"do":"update","index":"live","values":{"j.b":{"2":5}},"strict":true})", NO_PLACE },
		{ JSON, ADD_JSON, JSON, R"({"do":"update","index":"live","values":{"j.b":{"1":5}}})",
			R"-({"error":"1 attribute(s) can not be updated (not found or incompatible types)"})-" },
		{ JSON, ADD_JSON, JSON, R"({"do":"update","index":"live","values":{"j.c":{"1":5,"2":5}},"strict":true}
{"do":"search","index":"live","select":"j","sort":"@id asc"})",
			R"({"total":2,"matches":[{"id":1,"weight":1,"gid":0,"j":{"a":1}},)"
			R"({"id":2,"weight":1,"gid":0,"j":{"c":2}}],"words":[]})" },
		{ JSON, ADD_JSON, JSON, R"({"do":"update","index":"live","values":{"j.c":{"1":5,"2":5}}})",
			R"-({"updated":1,"warning":"1 attribute(s) can not be updated (not found or incompatible types)"})-" },
		// only new lists of documents on the disk keep chunks from being merged
		{ LISTS, ADD_LISTS, LISTS,
			R"({"do":"update","index":"live","values":{"cats":{"2":[5,7]}}})" + std::string ( MERGE ), "{}" },
		{ LISTS, ADD_LISTS, LISTS,
			R"({"do":"update","index":"live","values":{"cats":{"1":[5,7]}}})" + std::string ( MERGE ),
			R"({"error":"rt: index live: optimization prohibited due to updated MVA"})" },
		{ LISTS, ADD_LISTS, LISTS,
			R"({"do":"update","index":"live","values":{"cats":{"1":[5,7]}}}
{"do":"drop_attribute","index":"live","name":"cats"})" +
				std::string ( MERGE ),
			"{}" },
	};
	for ( const auto & tCase : dCases )
	{
		// A new probe for each case, so that none sees the index of another.
		TestProbe_c tProbe;
		tProbe.Write ( "x.conf", Config ( tCase.m_sKeys ) );
		// Built for all cases, though only the one that attaches needs it.
		EXPECT_EQ ( "[0] ", tProbe.Index ( "main" ) );
		tProbe.Ask ( tCase.m_sRequests );
		// The keys change between the two rounds of requests. The index has been made with the old
		// ones by now, and "reconfigure" in the second round meets the new ones.
		tProbe.Write ( "x.conf", Config ( tCase.m_sNewKeys ) );
		const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( tCase.m_sMore ) );
		// Taking the last answer of an empty list would be undefined, so the test has to stop
		// here.
		ASSERT_FALSE ( dAnswers.empty () );
		EXPECT_EQ ( tCase.m_sAnswer, dAnswers.back () ) << tCase.m_sMore;
	}
}

/// The value of any other expression is no place in memory, and the log would repeat it with each start. An index that
/// is read may have changed by then, too.
TEST ( LiveChanges, UpdateValuesByPathsAlone )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", Config ( std::string ( JSON ) + "\n" + LISTS ) );
	// Document 1 goes to a chunk and document 2 stays in memory, with the same values, so that
	// each update below meets both kinds of storage. The expected answers grow along with the
	// requests.
	std::string sRequests = R"({"do":"insert","index":"live","doc":{"id":1,"gid":1,"cats":[1],"j":{"a":1,"l":[5,6,7]}}}
{"do":"commit","index":"live"}
{"do":"chunk","index":"live"}
{"do":"insert","index":"live","doc":{"id":2,"gid":1,"cats":[1],"j":{"a":1,"l":[5,6,7]}}}
{"do":"commit","index":"live"}
)",
				sExpected = "{}\n{\"killed\":0}\n{}\n{}\n{\"killed\":0}\n";
	// Arithmetic, comparisons, and indexes into the list that depend on the document, on the
	// query, on the time or on chance.
	for ( const std::string sName :
		{ "j.a*10000000000", "j.a*0+4294967320", "j.a=1", "j.l[id]", "j.l[weight()]", "j.l[gid]", "j.l[greatest(cats)]",
			"j.l[j.a]", "j.l[j.a+1]", "j.l[length(j.l)-1]", "j[j.k]", "j.l[now()%3]", "j.l[rand()*3]" } )
	{
		// The name must be refused although "ignore_nonexistent" is set, since an expression is
		// not the same as an attribute that happens to be missing.
		sRequests += R"({"do":"update","index":"live","values":{")" + sName +
					 R"(":{"1":9,"2":9}},"ignore_nonexistent":true})" + "\n";
		sExpected += R"({"error":"attribute ')" + sName + "' not found\"}\n";
	}
	// An index made of constants is still a path: 1+1 is 2, so the third element changes and
	// [5,6,7] becomes [5,6,9] in both documents. The next update gives a list instead of values by
	// document id, and gid must stay 1 after it.
	sRequests += R"({"do":"update","index":"live","values":{"j['l'][1+1]":{"1":9,"2":9}}}
{"do":"update","index":"live","values":{"gid":[5]}}
{"do":"search","index":"live","select":"j"})";
	sExpected += R"({"updated":2}
{"error":"the values of 'gid' must be numbers or lists of them, by document id"}
{"total":2,"matches":[{"id":1,"weight":1,"gid":1,"j":{"a":1,"l":[5,6,9]},"cats":[1]},{"id":2,"weight":1,"gid":1,"j":{"a":1,"l":[5,6,9]},"cats":[1]}],"words":[]}
)";
	// Comparing everything at once also shows that no refused update has left a trace, as the
	// final search prints the whole of j, gid and cats.
	EXPECT_EQ ( sExpected, tProbe.Ask ( sRequests ) );
}

TEST ( LiveChanges, MergesAnAttachedIndexWithWhatComesAfterIt )
{
	const TestProbe_c tProbe;
	// Here "live" has no filter of its own. Only "main" turns azure into blue.
	tProbe.Write ( "x.conf", Config ( "" ) );
	EXPECT_EQ ( "[0] ", tProbe.Index ( "main" ) );
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( R"({"do":"attach","index":"live","from":"main"}
)" + std::string ( ADD_RED ) + ADD_BLUE + R"({"do":"search","index":"live","query":"azure"}
{"do":"status","index":"live"})" ) );
	// One answer for "attach", three for the red document, four for the blue one, then the search
	// and the status, at 8 and 9.
	ASSERT_EQ ( 10u, dAnswers.size () );
	// The query says azure and document 2 says blue, so a match proves that the live index has
	// taken over the filter of the attached one.
	EXPECT_NE ( std::string::npos, dAnswers[8].find ( R"("words":[["blue",1,1]])" ) ) << dAnswers[8];
	// The attached chunk and the two that were saved after it have become one.
	EXPECT_NE ( std::string::npos, dAnswers[9].find ( R"("chunks":1,)" ) ) << dAnswers[9];
}

// In memory, in chunks and after a start, and it takes a second index that was made in the same way.
TEST ( LiveChanges, MakeTheWordsOfTheIndexThatWasAttached )
{
	// The word files turn "old foxes" into wolf. In the last two cases the infix is found with
	// asterisks, while the bare "oxe" must find nothing, though infixes are indexed.
	const struct
	{
		const char * m_sMainKeys;
		const char * m_sQuery;
		bool m_bFound = true;
	} dCases[] = {
		{ "wordforms = forms\nstopwords = stops", "wolf" },
		{ "exceptions = exceptions", "wolf" },
		{ "dict = crc\nmin_infix_len = 2", "*oxe*" },
		{ "dict = crc\nmin_infix_len = 2", "oxe", false },
	};
	for ( const auto & tCase : dCases )
	{
		const TestProbe_c tProbe;
		// All files are written each time, and the keys of a case decide which of them are used.
		tProbe.Write ( "forms", "old foxes > wolf" );
		tProbe.Write ( "exceptions", "old foxes => wolf" );
		tProbe.Write ( "stops", "the" );
		tProbe.Write ( "x.conf", Config ( "", tCase.m_sMainKeys ) );
		const std::string sAttach = R"({"do":"attach","index":"live","from":"main"}
)";
		// The search comes right after the commit, so the new document is still in memory when it
		// has to be found.
		const auto fnAdd = [&] ( int iID )
		{
			return R"({"do":"insert","index":"live","doc":{"id":)" + std::to_string ( iID ) + R"(,"title":"old foxes"}}
{"do":"commit","index":"live"}
{"do":"search","index":"live","query":")" +
				   tCase.m_sQuery + "\"}\n";
		};
		// Builds "main" anew before each round, as the second round attaches it again. The answers
		// are returned for further checks.
		const auto fnAsk = [&] ( const std::string & sRequests, int iDocuments )
		{
			EXPECT_TRUE ( tProbe.Index ( "main" ).starts_with ( "[0] " ) );
			const std::string sAnswers = tProbe.Ask ( sRequests );
			// The comma ends the number, so that a total of 2 is not found in one of 20.
			const std::string sTotal = "{\"total\":" + std::to_string ( tCase.m_bFound ? iDocuments : 0 ) + ",";
			EXPECT_NE ( std::string::npos, sAnswers.find ( sTotal ) ) << tCase.m_sQuery << "\n" << sAnswers;
			return sAnswers;
		};
		// Document 7 came with the attached index and 1 was added to it.
		fnAsk ( sAttach + fnAdd ( 1 ), 2 );
		// The search runs before the second "attach" and finds 7, 1 and 2, the older ones read
		// from the files of the first round. Then the new copy of "main" must be accepted by an
		// index that already has documents, and all of it merged.
		const std::string sAnswers = fnAsk ( fnAdd ( 2 ) + sAttach + R"({"do":"optimize","index":"live"}
{"do":"status","index":"live"}
)",
			3 );
		// Two empty answers in a row can only be those of "attach" and "optimize", since an insert
		// is followed by the answer to its commit.
		EXPECT_NE ( std::string::npos, sAnswers.find ( "\n{}\n{}\n" ) ) << sAnswers;
		EXPECT_NE ( std::string::npos, sAnswers.find ( R"("chunks":1,)" ) ) << sAnswers;
	}
}

// An index that was spoiled once gets well when the file looks new, though it says the same.
TEST ( LiveChanges, ReadWordformsAnewFromATouchedFile )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "forms", "old foxes > wolf" );
	tProbe.Write ( "x.conf", Config ( "wordforms = forms" ) );
	tProbe.Ask ( ADD_RED );
	// The copy of the word forms inside the index is changed to another word of the same length,
	// which keeps the layout of the file. The new time makes "forms" look changed, while its text
	// remains as it was.
	tProbe.Shell ( "sed -i 's/old foxes > wolf/mad foxes > wolf/' live.meta; touch -d '1 hour ago' forms" );
	// Document 2 becomes wolf only if "reconfigure" takes the forms from the file. With the
	// spoiled copy, "old foxes" would stay two plain words.
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( R"({"do":"reconfigure","index":"live"}
{"do":"insert","index":"live","doc":{"id":2,"title":"old foxes"}}
{"do":"commit","index":"live"}
{"do":"search","index":"live","query":"wolf"})" ) );
	ASSERT_EQ ( 4u, dAnswers.size () );
	// Document 1 says "red foxes", which matches neither form, so the total is 1 and not 2.
	EXPECT_EQ ( 0u, dAnswers[3].find ( R"({"total":1,)" ) ) << dAnswers[3];
}

// Queries get other words by then than its documents have.
TEST ( LiveChanges, TellOfChunksThatOtherLemmatizersHaveMade )
{
	const TestProbe_c tProbe;
	// The dictionary is looked for in the directory of the probe, where each step below builds it.
	tProbe.Write ( "x.conf", Config ( "morphology = lemmatize_en" ) + "common {\nlemmatizer_base = .\n}\n" );
	// The first two steps build the same dictionary, so the search in the second has nothing to
	// report. The third leaves out the lines with "cats", and the chunk from the first step no
	// longer fits.
	const struct
	{
		const char * m_sWithout; ///< words that the lemmatizer does not know
		const char * m_sRequests;
		bool m_bTold;
	} dSteps[] = { { "none", ADD_RED, false }, { "none", FIND_FOXES, false }, { "cats", FIND_FOXES, true } };
	for ( const auto & tStep : dSteps )
	{
		// The status is that of make_pak, as the semicolon drops the one of grep.
		ASSERT_EQ ( 0,
			tProbe.Shell ( std::string ( "grep -v " ) + tStep.m_sWithout +
						   " " VEX_SOURCE_DIR "/src/text/morphology/testdata/lexicon-en.txt >lexicon; " VEX_BINARY_DIR
						   "/make_pak en lexicon en.pak" ) );
		tProbe.Ask ( tStep.m_sRequests );
		const std::string sLog = tProbe.ReadText ( "log" );
		// Checks both ways: the message has to be there in the last step and absent before.
		EXPECT_EQ ( tStep.m_bTold, sLog.find ( "disk chunk live.0: different lemmatizer" ) != sLog.npos ) << sLog;
	}
}

TEST ( LiveChanges, TakeANewLimitForCopiesOfFiles )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "forms", "foxes > wolf" );
	// With a limit of 0 the index keeps no copy of the file and depends on it at each start.
	tProbe.Write ( "x.conf", Config ( "wordforms = forms\nembedded_limit = 0" ) );
	tProbe.Ask ( ADD_RED );
	tProbe.Write ( "x.conf", Config ( "wordforms = forms" ) );
	// With the default limit, "reconfigure" has to bring the copy into the index, although the
	// text of the file is the same.
	EXPECT_EQ ( "{}\n{}\n{\"killed\":0}\n", tProbe.Ask ( R"({"do":"reconfigure","index":"live"}
{"do":"insert","index":"live","doc":{"id":2,"title":"old foxes"}}
{"do":"commit","index":"live"}
)" ) );
	// From here on only the copy in the index can turn foxes into wolf, in which form document 2
	// was indexed.
	tProbe.Shell ( "rm forms" );
	const std::string sAnswer = tProbe.Ask ( FIND_FOXES );
	EXPECT_NE ( std::string::npos, sAnswer.find ( R"({"id":2,)" ) ) << sAnswer;
}

// Neither files nor memory, nor what the plain index has not saved yet.
TEST ( LiveChanges, AttachChangesNothingWhenItRefuses )
{
	const struct
	{
		const char * m_sLiveKeys;
		const char * m_sMainKeys;
		// A colon does nothing in the shell, which lets the checksum command be appended in every
		// case.
		const char * m_sBefore; ///< in the shell
		const char * m_sError;
		// The live index has no documents before "attach", which is another case than adding to
		// existing ones.
		bool m_bEmpty = false;
	} dCases[] = {
		{ "", "stopword_step = 0", ":",
			"ATTACH currently requires stopword_step=1 in disk index (RT-side support not implemented yet)" },
		{ "", "docinfo = inline", ":",
			"ATTACH currently requires docinfo=extern in disk index (RT-side support not implemented yet)" },
		{ "", "charset_table = a..z", ":",
			"ATTACH currently requires same tokenizer settings (RT-side support not implemented yet)" },
		{ "", "morphology = stem_en", ":",
			"ATTACH currently requires same dictionary settings (RT-side support not implemented yet)" },
		{ "rt_attr_uint = price", "", ":",
			"ATTACH currently requires same attributes declaration (RT-side support not implemented yet)" },
		{ "", "", "rm main.vxs", "link to main.vxs failed: No such file or directory" },
		{ "", "", "rm main.vxs", "link to main.vxs failed: No such file or directory", true },
		{ "", "stopwords = stops\nembedded_limit = 0", "rm stops",
			"ATTACH failed, stops unreadable: No such file or directory", true },
	};
	for ( const auto & tCase : dCases )
	{
		const TestProbe_c tProbe;
		tProbe.Write ( "stops", "the" );
		// The log lies beside the indexes, so the checksums cover it too.
		tProbe.Write ( "x.conf", Config ( tCase.m_sLiveKeys, tCase.m_sMainKeys ) + "lookupd {\nbinlog_path = .\n}\n" );
		tProbe.Index ( "main" );
		const std::string sShow = R"({"do":"status","index":"live"}
{"do":"search","index":"live","query":"foxes"}
)";
		const std::string sAdd = R"({"do":"insert","index":"live","doc":{"id":1,"title":"red foxes"}}
{"do":"commit","index":"live"}
)";
		// Requests and shell commands take turns while the index stays open. The update gives
		// "main" a value that is not in its files yet, and the first checksums are taken after the
		// case has removed its file, so only what "attach" does can make a difference.
		const std::vector<std::string> dAnswers =
			SplitLines ( tProbe.AskInSteps ( { R"({"do":"update","index":"main","values":{"gid":{"7":111}}}
)" + ( tCase.m_bEmpty ? "" : sAdd ) + sShow,
				tCase.m_sBefore + std::string ( "; cksum live* main* binlog* >before" ),
				R"({"do":"attach","index":"live","from":"main"}
)" + sShow,
				"cksum live* main* binlog* >after" } ) );
		// An empty live index gives six answers: the update, two to look, "attach" and two to look
		// again. With fewer, the range of five below could begin before the list.
		ASSERT_LE ( 6u, dAnswers.size () );
		const std::vector<std::string> dLast ( dAnswers.end () - 5, dAnswers.end () );
		EXPECT_EQ ( "{\"error\":\"" + std::string ( tCase.m_sError ) + "\"}", dLast[2] );
		// Status and search before the refused "attach" against those after it.
		EXPECT_EQ ( dLast[0], dLast[3] );
		EXPECT_EQ ( dLast[1], dLast[4] );
		EXPECT_EQ ( tProbe.ReadText ( "before" ), tProbe.ReadText ( "after" ) ) << tCase.m_sError;
	}
}

// New documents are not stemmed then, which nobody would see for long.
TEST ( LiveChanges, TellOfAnUnknownStemmer )
{
	// Both kinds of index that change through transactions have to tell.
	for ( const std::string sType : { "rt", "percolate" } )
	{
		const auto fnConfig = [&] ( const char * sMorphology )
		{
			return "index live {\ntype = " + sType + "\npath = live\nrt_field = title\nrt_attr_uint = gid\n" +
				   sMorphology + "\n}\n";
		};
		const std::string sWarning = "WARNING: index 'live': unknown stemmer stem_eng; skipped\n";
		const TestProbe_c tProbe;
		tProbe.Write ( "x.conf", fnConfig ( "" ) );
		tProbe.Write ( "new.conf", fnConfig ( "morphology = stem_eng" ) );
		// The configuration is replaced while the index is open, so the warning must come from
		// "reconfigure" and not from opening it.
		EXPECT_EQ ( 2, SplitLines ( tProbe.AskInSteps ( { R"({"do":"status","index":"live"}
)",
										"cp new.conf x.conf", R"({"do":"reconfigure","index":"live"}
)" } ) )
						   .size () );
		EXPECT_TRUE ( tProbe.ReadText ( "log" ).starts_with ( sWarning ) ) << tProbe.ReadText ( "log" );
		// Without its files the index is made anew from the configuration, the second way by which
		// the stemmer can get in.
		tProbe.Shell ( "rm live.*" );
		tProbe.Ask ( R"({"do":"status","index":"live"})" ); // a new one
		EXPECT_TRUE ( tProbe.ReadText ( "log" ).starts_with ( sWarning ) ) << tProbe.ReadText ( "log" );
	}
}
