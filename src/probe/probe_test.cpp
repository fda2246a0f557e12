/*
 * Feeds request lines to the probe and compares the text of its answers. The fixture writes six
 * documents, a file of word counts and a configuration, and builds the index "i"; a test that
 * needs others writes them over these. Each Ask starts the probe anew, so what one call leaves for
 * the next goes through the files of the folder, and several tests check a restart that way.
 */
#include "probe/test_probe.h"

#include <gtest/gtest.h>

class Probe : public testing::Test
{
protected:
	TestProbe_c m_tProbe;

	void SetUp () override
	{
		// "dog" is in 3 of 1000 documents, "=dog" in 10
		const unsigned char dWords[] = { 0xe8, 3, 0, 0, 0, 0, 0, 0, 0x89, 0x1d, 0xc9, 0x9a, 0x8f, 0x77, 0xaa, 0x56, 3,
			0, 0, 0, 0xe9, 0x78, 0x74, 0xf4, 0x18, 0x3b, 0xaf, 0xca, 10, 0, 0, 0 };
		m_tProbe.Write ( "words.idf", { reinterpret_cast<const char *> ( dWords ), sizeof ( dWords ) } );
		// The counts expected below come from these rows: dog is in documents 1 and 2, cat in 1
		// and 3, bird in 4 to 6.
		m_tProbe.Write ( "s.tsv", "1\tdog cat\t5\n2\tdog\t7\n3\tcat\t5\n4\tbird\t6\n5\tbird\t6\n6\tbird\t6\n" );
		m_tProbe.Configure (
			"tsvpipe_field = title\ntsvpipe_attr_uint = gid", "global_idf = words.idf\nmorphology = stem_en" );
		ASSERT_EQ ( "[0] ", m_tProbe.Index () );
	}
};

// All requests go to one run, so a line that fails must not keep the later ones from their
// answers. With limit 0 the total stays 2; a filter for gid 6 finds no cat, yet the word keeps its
// counts.
TEST_F ( Probe, AnswersEachLine )
{
	const struct
	{
		const char * sRequest;
		const char * sAnswer;
	} dCases[] = {
		{ R"({"do":"search","index":"i","query":"dog","ranker":"none"})",
			R"({"total":2,"matches":[{"id":1,"weight":1,"gid":5},{"id":2,"weight":1,"gid":7}],"words":[["dog",2,2]]})" },
		{ R"({"do":"batch","index":"i","searches":[{"query":"cat","limit":0},{"query":"cat","filters":[{"attr":"gid","values":[6]}]}]})",
			R"({"results":[{"total":2,"matches":[],"words":[["cat",2,2]]},{"total":0,"matches":[],"words":[["cat",2,2]]}]})" },
		{ R"({"do":"batch","index":"i","searches":[]})", R"({"results":[]})" },
		{ "dog", R"({"error":"the line is no JSON"})" },
		{ R"({"do":"serve"})", R"({"error":"unknown request 'serve'"})" },
		{ R"({"do":"search","index":"k"})", R"({"error":"unknown index 'k'"})" },
		{ R"({"do":"search","index":"i","colour":1})", R"({"error":"unknown field 'colour'"})" },
		{ R"({"do":"search","index":"i","offset":-1})", R"({"error":"field 'offset' is out of range"})" },
		{ R"({"do":"search","index":"i","query":"dog | ("})", R"({"error":"syntax error, unexpected $end near ''"})" },
	};
	std::string sRequests, sAnswers;
	for ( const auto & tCase : dCases )
	{
		sRequests += std::string ( tCase.sRequest ) + "\n";
		sAnswers += std::string ( tCase.sAnswer ) + "\n";
	}
	EXPECT_EQ ( sAnswers, m_tProbe.Ask ( sRequests ) );
}

TEST_F ( Probe, RemembersAnswersAsConfigured )
{
	// Lacks the opening brace but has the closing one, so it ends a search request as well as the
	// inner object of "repeat".
	const std::string sSearch = R"("index":"i","query":"dog","stats":true})";
	const std::string sTwice = R"({"do":"search",)" + sSearch + "\n" + R"({"do":"search",)" + sSearch + "\n";
	const std::string sRequests = sTwice + R"({"do":"repeat","times":5,"search":{)" + sSearch + "}\n";
	const std::string sConfig = m_tProbe.ReadText ( "x.conf" );
	// Each expected text has the numbers of the first search, the second and the repeat. Only the
	// middle case lets the second search fetch nothing; the repeat fetches even then.
	const std::pair<const char *, const char *> dCases[] = {
		{ "", "[2,0,0] [2,0,0] [2,0,0] " },
		{ "qcache_thresh_msec = 0\nqcache_ttl_sec = 600\n", "[2,0,0] [0,0,0] [2,0,0] " },
		{ "qcache_thresh_msec = 0\nqcache_max_bytes = 0\n", "[2,0,0] [2,0,0] [2,0,0] " },
	};
	for ( const auto & [sKeys, sExpected] : dCases )
	{
		m_tProbe.Write ( "x.conf", sConfig + "lookupd {\n" + sKeys + "}\n" );
		std::string sFetched;
		for ( const std::string & sAnswer : SplitLines ( m_tProbe.Ask ( sRequests ) ) )
		{
			const size_t uFrom = sAnswer.find ( "\"fetched\":" ) + strlen ( "\"fetched\":" );
			sFetched += sAnswer.substr ( uFrom, sAnswer.find ( ']', uFrom ) + 1 - uFrom ) + " ";
		}
		EXPECT_EQ ( sExpected, sFetched ) << sKeys;
	}
}

// The weight of document 1 moves with the source of the counts: dog gives 1607 by those of the
// index and 1651 by those of words.idf.
TEST_F ( Probe, WeighsWordsByTheirCountsInAllIndexes )
{
	const struct
	{
		const char * sWord;
		const char * sGlobal;
		const char * sWeight;
	} dCases[] = { { "dog", "false", "1607" }, { "dog", "true", "1651" }, { "cat", "true", "1704" },
		// the file has words as the dictionary stores them
		{ "dogs", "true", "1651" } };
	for ( const auto & tCase : dCases )
	{
		const std::string sAnswer =
			m_tProbe.Ask ( std::string ( R"({"do":"search","index":"i","ranker":"bm25","query":")" ) + tCase.sWord +
						   R"(","global_idf":)" + tCase.sGlobal + "}\n" );
		EXPECT_NE ( std::string::npos, sAnswer.find ( std::string ( R"("id":1,"weight":)" ) + tCase.sWeight ) )
			<< sAnswer;
	}
}

TEST_F ( Probe, WeighsWordsByTheirCountsInAllIndexesWhereverTheDocumentsLie )
{
	m_tProbe.Write ( "x.conf", "index live {\ntype = rt\npath = live\nrt_field = title\nrt_attr_uint = gid\n"
							   "global_idf = words.idf\n}\n" );
	const std::string sSearch = R"({"do":"search","index":"live","ranker":"bm25","query":"dog","global_idf":true})"
								"\n";
	// The answers belong to insert, commit, search, chunk and search, so 2 and 4 are the same
	// search before and after the document goes to disk.
	const std::vector<std::string> dAnswers =
		SplitLines ( m_tProbe.Ask ( R"({"do":"insert","index":"live","doc":{"id":1,"title":"dog"}}
{"do":"commit","index":"live"}
)" + sSearch + R"({"do":"chunk","index":"live"}
)" + sSearch ) );
	ASSERT_EQ ( 5u, dAnswers.size () );
	// The same weight as in the index "i", though this one has one document and not six: the
	// counts come from words.idf.
	EXPECT_NE ( std::string::npos, dAnswers[2].find ( R"("weight":1651,)" ) ) << dAnswers[2];
	EXPECT_EQ ( dAnswers[2], dAnswers[4] );
	EXPECT_EQ ( dAnswers[2] + "\n", m_tProbe.Ask ( sSearch ) ) << "after a start";
}

TEST_F ( Probe, LeavesAnIndexWholeWhenASaveFindsNoRoom )
{
	std::string sRows;
	for ( int i = 1; i <= 100; i++ )
		sRows += std::to_string ( i ) + "\tx\t7\t{\"A\":1,\"t\":\"" + std::string ( 1000, 'x' ) + "\"}\n";
	m_tProbe.Write ( "s.tsv", sRows );
	m_tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid\ntsvpipe_attr_json = j" );
	ASSERT_EQ ( "[0] ", m_tProbe.Index () );
	// Run through the shell, because the limit on file sizes may only start after the copy into
	// "built" is made. The probe inherits the ignored XFSZ, so a write past the limit returns an
	// error where the signal would end the process.
	m_tProbe.Write ( "requests", R"({"do":"update","index":"i","values":{"gid":{"1":5}}}
{"do":"update","index":"i","values":{"j.A":{"1":5}}}
{"do":"save","index":"i"}
)" );
	// the rows would fit, the texts do not
	EXPECT_EQ ( 0, m_tProbe.Shell ( "mkdir built && cp i.* built && trap '' XFSZ && ulimit -f 64 && " VEX_BINARY_DIR
									"/probe x.conf <requests >answers 2>log" ) );
	const std::string sAnswers = m_tProbe.ReadText ( "answers" );
	EXPECT_EQ ( 0u, sAnswers.find ( "{\"updated\":1}\n{\"updated\":1}\n{\"error\":\"" ) ) << sAnswers;
	// Apart from i.vxl each file must equal its copy byte for byte. A new i.* file left by the
	// failed save has no copy, so cmp fails on it too.
	EXPECT_EQ ( 0, m_tProbe.Shell ( "rm -f i.vxl built/i.vxl; for f in i.*; do cmp $f built/$f || exit 1; done" ) );
}

TEST_F ( Probe, GivesANewAttributeNothingOfAnOldOneOfItsName )
{
	m_tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid", "", "lookupd {\nbinlog_path = .\n}" );
	// The log gets the update to 9, the drop and the new gid in this order. When the next start
	// replays it, the 9 belongs to the dropped column, so document 1 must show 0, neither 9 nor
	// its first value 5.
	EXPECT_EQ ( "{\"updated\":1}\n{}\n{}\n", m_tProbe.Ask ( R"({"do":"update","index":"i","values":{"gid":{"1":9}}}
{"do":"drop_attribute","index":"i","name":"gid"}
{"do":"add_attribute","index":"i","name":"gid","type":"uint"}
)" ) );
	// the next server starts with what the log has
	EXPECT_EQ ( R"({"total":6,"matches":[{"id":1,"weight":1,"gid":0}],"words":[]})"
				"\n",
		m_tProbe.Ask ( R"({"do":"search","index":"i","sort":"@id asc","limit":1})" ) );
}

TEST_F ( Probe, FindsExactWordsAsBeforeWithANewKillList )
{
	// The word "running" is in the stemmed title of document 1 and in the body of document 2,
	// which morphology skips. The exact word must find both.
	m_tProbe.Write ( "s.tsv", "1\trunning\tfox\n2\tfox\trunning\n" );
	m_tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_field = body",
		"docinfo = extern\nmorphology = stem_en\nmorphology_skip_fields = body" );
	ASSERT_EQ ( 0, m_tProbe.Run ( "--quiet --config x.conf i" ).m_iStatus );
	const std::string sSearch = R"({"do":"search","index":"i","query":"=running","limit":0})"
								"\n";
	const std::string sFound = m_tProbe.Ask ( sSearch );
	EXPECT_EQ ( 0u, sFound.find ( R"({"total":2,)" ) ) << sFound;
	// No document has the id 7, so the new kill list hides nothing and the whole answer must stay
	// the same.
	EXPECT_EQ ( "{}\n", m_tProbe.Ask ( R"({"do":"kill_list","index":"i","ids":[7]})"
									   "\n" ) );
	EXPECT_EQ ( sFound, m_tProbe.Ask ( sSearch ) );
}

TEST_F ( Probe, StartsAfterAStartThatFailed )
{
	m_tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid", "", "lookupd {\nbinlog_path = .\n}" );
	ASSERT_TRUE ( m_tProbe.PrepareFaults () );
	const std::string sRequest = R"({"do":"search","index":"i","query":"dog","limit":0})"
								 "\n";
	const std::string sAnswer = m_tProbe.Ask ( sRequest );
	// Each round lets another one of the counted calls fail, then a plain start must cope with the
	// folder as that run left it. The check against 5 keeps the test from passing with next to
	// nothing tried.
	const int iCalls = m_tProbe.CountChanges ( sRequest );
	ASSERT_GT ( iCalls, 5 );
	for ( int i = 1; i <= iCalls; i++ )
	{
		int iStatus;
		m_tProbe.AskWithFaults ( sRequest, "FAIL_CALLS=changes FAIL_AT=" + std::to_string ( i ), iStatus );
		ASSERT_EQ ( sAnswer, m_tProbe.Ask ( sRequest ) ) << i;
	}
}

TEST_F ( Probe, CountsPartsOfWordsAsItFindsThem )
{
	// The numbers of a word are documents, hits and its place in the text: *ir* finds bird in
	// three documents, do* finds dog in two. Both dictionaries must agree.
	for ( const char * sDict : { "crc", "keywords" } )
	{
		m_tProbe.Configure (
			"tsvpipe_field = title\ntsvpipe_attr_uint = gid", std::string ( "min_infix_len = 2\ndict = " ) + sDict );
		ASSERT_EQ ( 0, m_tProbe.Run ( "--quiet --config x.conf i" ).m_iStatus );
		EXPECT_EQ ( R"({"keywords":[["*ir*","*ir*",3,3,1],["do*","do*",2,2,2],["cat","cat",2,2,3]]})"
					"\n",
			m_tProbe.Ask (
				R"({"do":"keywords","index":"i","text":"*ir* do* cat","stats":true,"fold_wildcards":true})" ) )
			<< sDict;
	}
}

TEST_F ( Probe, ListsTheLemmasOfAWord )
{
	ASSERT_EQ ( 0, m_tProbe.Shell ( VEX_BINARY_DIR "/make_pak en " VEX_SOURCE_DIR
												   "/src/text/morphology/testdata/lexicon-en.txt en.pak" ) );
	m_tProbe.Write ( "s.tsv", "1\tcats of dogs\t1\n2\tleaf leaf\t1\n3\tleaves\t1\n" );
	for ( const char * sMorphology : { "lemmatize_en_all", "stem_en, lemmatize_en_all" } )
	{
		const std::string sKeys = std::string ( "morphology = " ) + sMorphology;
		m_tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid", sKeys,
			"common {\nlemmatizer_base = " + m_tProbe.Folder () +
				"\n}\nindex live {\ntype = rt\npath = live\nrt_field = title\nrt_attr_uint = gid\n" + sKeys + "\n}" );
		ASSERT_EQ ( 0, m_tProbe.Run ( "--quiet --config x.conf i" ).m_iStatus );
		// the same documents in two chunks and in memory
		m_tProbe.Shell ( "rm -f live.*" );
		// Each round asks for a chunk before it inserts, so documents 1 and 2 are written out by
		// the round after theirs, and document 3 stays in memory.
		std::string sFill;
		for ( const char * sDocument :
			{ R"("id":1,"title":"cats of dogs")", R"("id":2,"title":"leaf leaf")", R"("id":3,"title":"leaves")" } )
			sFill += std::string ( R"({"do":"chunk","index":"live"}
{"do":"insert","index":"live","doc":{"gid":1,)" ) +
					 sDocument + R"(}}
{"do":"commit","index":"live"}
)";
		m_tProbe.Ask ( sFill );
		std::vector<std::string> dAnswers[2];
		for ( int i = 0; i < 2; i++ )
		{
			std::string sRequests;
			for ( const char * sRequest : { R"("do":"keywords","text":"cats leaves","stats":true)",
					  R"("do":"keywords","text":"cats leaves","stats":true,"fold_lemmas":true)",
					  R"("do":"search","query":"leaves","ranker":"bm25","sort":"@id asc","local_df":true)" } )
				sRequests += std::string ( R"({"index":")" ) + ( i ? "live" : "i" ) + "\"," + sRequest + "}\n";
			// The lemma leave is only in document 3: 1 and 1. The lemma leaf is in documents 2 and
			// 3 with 2 + 1 hits: 2 and 3. Folded they add up to 3 and 4, which counts document 3
			// twice.
			dAnswers[i] = SplitLines ( m_tProbe.Ask ( sRequests ) );
			ASSERT_EQ ( 3u, dAnswers[i].size () );
			EXPECT_EQ ( R"({"keywords":[["cats","cat",1,1,1],["leaves","leave",1,1,2],["leaves","leaf",2,3,2]]})",
				dAnswers[i][0] )
				<< i << sMorphology;
			EXPECT_EQ ( R"({"keywords":[["cats","cat",1,1,1],["leaves","leaf",3,4,2]]})", dAnswers[i][1] )
				<< i << sMorphology;
		}
		// The plain index and the live one, split in three parts, must agree on matches and
		// weights, whatever the weights are.
		EXPECT_EQ ( dAnswers[0][2], dAnswers[1][2] );
	}

	// a lemma is no exact form, also where parts of words are words of their own
	for ( const char * sKeys : { "dict = crc", "dict = crc\nmin_infix_len = 2" } )
	{
		m_tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid",
			std::string ( "morphology = lemmatize_en_all\nindex_exact_words = 1\n" ) + sKeys,
			"common {\nlemmatizer_base = " + m_tProbe.Folder () + "\n}" );
		ASSERT_EQ ( 0, m_tProbe.Run ( "--quiet --config x.conf i" ).m_iStatus );
		// Only document 2 has leaf itself, twice. Document 3 has it as a lemma of leaves; if that
		// counted, the numbers would be 2 and 3.
		EXPECT_EQ ( R"({"total":1,"matches":[],"words":[["=leaf",1,2]]})"
					"\n",
			m_tProbe.Ask ( R"({"do":"search","index":"i","query":"=leaf","limit":0})" ) )
			<< sKeys;
	}
}

TEST ( ProbeLog, WarnsOnceOfWhatASectionGotWrong )
{
	TestProbe_c tProbe;
	tProbe.Write ( "x.conf", "index live {\ntype = rt\npath = live\nrt_field = title\nrt_attr_uint = gid:40\n"
							 "regexp_filter = (a => b\n}\n" );
	EXPECT_EQ ( "{\"total\":0,\"matches\":[],\"words\":[]}\n", tProbe.Ask ( R"({"do":"search","index":"live"})" ) );
	const std::string sLog = tProbe.ReadText ( "log" );
	// The text must open the log and run on into the next warning, so a second copy of either
	// message would break the match.
	EXPECT_EQ (
		0u, sLog.find ( "WARNING: index 'live': attribute 'gid': invalid bitcount=40 (bitcount ignored)\n"
						"WARNING: index 'live': \"(a => b\" is not a valid mapping: missing ): (a\nWARNING: rt: " ) )
		<< sLog;
}
