// Stored queries through the whole engine: which documents they match, and that no end of the server loses one.

#include "probe/test_probe.h"

#include <gtest/gtest.h>

namespace
{
// The block is left open: a test adds its own settings, if any, and the closing brace.
constexpr char STORED[] = "index stored {\ntype = percolate\npath = stored\nrt_field = title\nrt_attr_uint = gid\n";
constexpr char LOG[] = "lookupd {\nbinlog_path = binlog\n}\n";
constexpr char LIST[] = R"({"do":"search","index":"stored"})";

// Takes the fields without braces and gives a whole line, so that requests can be strung together.
std::string Store ( const std::string & sFields )
{
	return R"({"do":"store","index":"stored",)" + sFields + "}\n";
}

// Only the first has an id; the others get 2 to 6 in this order. The fifth has no text, just a
// condition. They take answers 0 to 5, so a test's own requests begin at answer 6.
const std::string SIX_QUERIES =
	Store ( R"("id":1,"query":"red fox")" ) + Store ( R"("query":"red dog","tags":"a b")" ) +
	Store ( R"("query":"blue")" ) + Store ( R"("query":"red | green")" ) +
	Store ( R"("filters":[{"attr":"gid","range":[15,null]}])" ) + Store ( R"("query":"fox dog")" );
} // namespace

TEST ( StoredQueries, AreMatchedAndListed )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", STORED + std::string ( "}\n" ) );
	const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask (
		SIX_QUERIES +
		R"({"do":"percolate","index":"stored","docs":[{"title":"red fox","gid":10},{"title":"red dog","gid":20}]}
{"do":"search","index":"stored","select":"*, id*2 as twice","filters":[{"attr":"@id","range":[2,5]}],"sort":"twice desc","limit":2}
{"do":"search","index":"stored","group":"tags","group_sort":"@count desc"}
{"do":"search","index":"stored","query":"red"}
{"do":"delete","index":"stored","tags":"b"}
{"do":"delete","index":"stored","ids":[1,3,4,6]}
{"do":"search","index":"stored"}
{"do":"percolate","index":"stored","docs":[{"id":7,"title":"red"}]}
)" ) );
	ASSERT_EQ ( 14u, dAnswers.size () );
	EXPECT_EQ ( R"({"id":6})", dAnswers[5] );
	// Query 3 wants a word that neither document has, and query 6 wants fox and dog in one
	// document. Query 5 takes any text, but only the second document's gid, 20, reaches 15.
	EXPECT_EQ (
		R"({"queries":[{"id":1,"query":"red fox","docs":[1]},{"id":2,"query":"red dog","tags":"a b","docs":[2]},)"
		R"({"id":4,"query":"red | green","docs":[1,2]},{"id":5,"query":"","filters":"gid>=15","docs":[2]}]})",
		dAnswers[6] );
	// Ids 2 to 5 make a total of 4, though the limit shows two. The order goes by the computed
	// column: 5 * 2 = 10 before 4 * 2 = 8.
	EXPECT_EQ ( R"({"total":4,"matches":[{"id":5,"weight":1,"query":"","tags":"","filters":"gid>=15","twice":10},)"
				R"({"id":4,"weight":1,"query":"red | green","tags":"","filters":"","twice":8}],"words":[]})",
		dAnswers[7] );
	// Five of the six queries have no tags and form one group, which comes before the group of
	// query 2.
	EXPECT_NE ( std::string::npos, dAnswers[8].find ( R"("@groupby":0,"@count":5},{"id":2)" ) ) << dAnswers[8];
	EXPECT_EQ ( R"({"error":"failed without a reason"})", dAnswers[9] );
	// The tag took query 2 away and the ids took 1, 3, 4 and 6, so 5 is left.
	EXPECT_EQ ( R"({"total":1,"matches":[{"id":5,"weight":1,"query":"","tags":"","filters":"gid>=15"}],"words":[]})",
		dAnswers[12] );
	// Percolation numbers the documents itself, so one that brings an id is refused.
	EXPECT_EQ ( R"({"error":"documents to match have no ids"})", dAnswers[13] );
}

// The first query has two tags, parted by a comma. One of them is enough to find it, and the other
// is enough to delete it with both.
TEST ( StoredQueries, HaveTagsInAnyLanguage )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", STORED + std::string ( "}\n" ) );
	std::string sInput;
	for ( const char * sTags : { "цвет1, été", "номер1", "синий" } )
		sInput += Store ( R"("query":"red","tags":")" + std::string ( sTags ) + '"' );
	const std::vector<std::string> dAnswers = SplitLines (
		tProbe.Ask ( sInput +
					 R"({"do":"search","index":"stored","filters":[{"attr":"tags","strings":["été"],"mva":"any"}]}
{"do":"delete","index":"stored","tags":"цвет1"}
{"do":"search","index":"stored"}
{"do":"delete","index":"stored","tags":"синий"}
{"do":"search","index":"stored"}
)" ) );
	ASSERT_EQ ( 8u, dAnswers.size () );
	// Tells which queries an answer lists, always in the order given here, so the order of the
	// matches doesn't matter.
	const auto fnTags = [&] ( size_t uAnswer )
	{
		std::string sTags;
		for ( const char * sTag : { "цвет1, été", "номер1", "синий" } )
			if ( dAnswers[uAnswer].find ( sTag ) != std::string::npos )
				sTags += sTag + std::string ( ";" );
		return sTags;
	};
	EXPECT_EQ ( "цвет1, été;", fnTags ( 3 ) );
	EXPECT_EQ ( "номер1;синий;", fnTags ( 5 ) );
	EXPECT_EQ ( "номер1;", fnTags ( 7 ) );
}

TEST ( StoredQueries, AreListedByTheirTexts )
{
	const TestProbe_c tProbe;
	tProbe.Write ( "x.conf", STORED + std::string ( "}\n" ) );
	const std::vector<std::string> dAnswers =
		SplitLines ( tProbe.Ask ( SIX_QUERIES +
								  R"({"do":"search","index":"stored","filters":[{"attr":"query","string":"red fox"}]}
{"do":"search","index":"stored","select":"*, regex(query,'dog$') as dogs","filters":[{"attr":"dogs","values":[1]}]}
)" ) );
	ASSERT_EQ ( 8u, dAnswers.size () );
	// The filter compares the whole text: query 4 has the word red too, but isn't found.
	EXPECT_NE ( std::string::npos, dAnswers[6].find ( R"({"total":1,"matches":[{"id":1,)" ) ) << dAnswers[6];
	// The texts of queries 2 and 6 end with dog.
	EXPECT_NE ( std::string::npos, dAnswers[7].find ( R"({"total":2,"matches":[{"id":2,)" ) ) << dAnswers[7];
}

TEST ( StoredQueries, SurviveACrashBesideANewIndex )
{
	const TestProbe_c tProbe;
	const std::string sLive = "index live {\ntype = rt\npath = live\nrt_field = title\nrt_attr_uint = gid\n}\n";
	std::filesystem::create_directories ( tProbe.Folder () + "/binlog" );
	tProbe.Write ( "x.conf", LOG + sLive + STORED + "}\n" );
	tProbe.Write ( "requests", SIX_QUERIES + R"({"do":"insert","index":"live","doc":{"id":1,"title":"fox"}}
{"do":"commit","index":"live"}
)" );
	// Descriptor 3 holds the pipe open, so the probe sees no end of its input and can't finish in
	// an orderly way. It is killed once all eight answers are there: six queries, the insert and
	// the commit.
	tProbe.Shell ( "mkfifo pipe; >answers; " VEX_BINARY_DIR "/probe x.conf <pipe >answers 2>log & exec 3>pipe; "
				   "cat requests >&3; until [ $(wc -l <answers) = 8 ]; do sleep 0.05; done; kill -9 $!; wait" );
	// The new index goes in front, so both old ones have another place in the configuration than
	// they had when the log was written.
	tProbe.Write (
		"x.conf", LOG + std::string ( "index fresh {\ntype = percolate\npath = fresh\n}\n" ) + sLive + STORED + "}\n" );
	// The first round starts after the kill, the second after an ordinary end. Each expects one
	// query fewer than the id that its own Store() gets: 6 are listed and the new one is 7, then 7
	// and 8.
	for ( const char * sID : { "7", "8" } )
	{
		const std::vector<std::string> dAnswers = SplitLines (
			tProbe.Ask ( LIST + std::string ( "\n{\"do\":\"search\",\"index\":\"live\",\"query\":\"fox\"}\n" ) +
						 Store ( R"("query":"x")" ) ) );
		ASSERT_EQ ( 3u, dAnswers.size () );
		EXPECT_EQ ( 0u, dAnswers[0].find ( std::string ( R"({"total":)" ) + char ( sID[0] - 1 ) ) ) << dAnswers[0];
		EXPECT_EQ ( 0u, dAnswers[1].find ( R"({"total":1,)" ) ) << dAnswers[1];
		EXPECT_EQ ( R"({"id":)" + std::string ( sID ) + "}", dAnswers[2] );
	}
}

// New settings come with new fields.
TEST ( StoredQueries, RefuseSettingsThatWouldRefuseAllDocuments )
{
	const TestProbe_c tProbe;
	const struct
	{
		const char * m_sField;
		const char * m_sAnswer;
	} dCases[] = {
		{ "foot", R"({"error":"morphology_skip_fields contains out of schema fields: foot"})" }, { "body", "{}" } };
	for ( const auto & tCase : dCases )
	{
		tProbe.Write ( "x.conf", STORED + std::string ( "}\n" ) );
		tProbe.Ask ( Store ( R"("id":7,"query":"fox")" ) );
		tProbe.Write (
			"x.conf", STORED + std::string ( "rt_field = body\nmorphology = stem_en\nmorphology_skip_fields = " ) +
						  tCase.m_sField + "\n}\n" );
		const std::vector<std::string> dAnswers = SplitLines ( tProbe.Ask ( R"({"do":"reconfigure","index":"stored"}
{"do":"percolate","index":"stored","docs":[{"title":"a red fox"}]})" ) );
		ASSERT_EQ ( 2u, dAnswers.size () );
		EXPECT_EQ ( tCase.m_sAnswer, dAnswers[0] );
		EXPECT_EQ ( R"({"queries":[{"id":7,"query":"fox","docs":[1]}]})", dAnswers[1] );
	}
}

// A first run without faults lists the queries after every change. Then the probe is ended at its
// first call that changes files, at its second and so on, each time from the same saved folder,
// and a new probe must list one of the states that fit the answers given.
TEST ( StoredQueries, AreThereAfterAnEndAtAnyStep )
{
	const TestProbe_c tProbe;
	ASSERT_TRUE ( tProbe.PrepareFaults () );
	// saved under other settings than the configuration has later
	tProbe.Write ( "x.conf", LOG + std::string ( STORED ) + "}\n" );
	std::filesystem::create_directories ( tProbe.Folder () + "/binlog" );
	tProbe.Ask ( Store ( R"("query":"first")" ) );
	tProbe.Write ( "x.conf", LOG + std::string ( STORED ) + "min_infix_len = 2\n}\n" );
	ASSERT_EQ ( 0, tProbe.Shell ( "mkdir saved && cp -r binlog stored.* saved" ) );
	const std::string sReset = "rm -rf binlog stored.* && cp -r saved/. .";

	const std::vector<std::string> dChanges =
		SplitLines ( Store ( R"("query":"second")" ) + Store ( R"("query":"third","tags":"a")" ) +
					 R"({"do":"flush","index":"stored"}
{"do":"delete","index":"stored","ids":[2]}
{"do":"reconfigure","index":"stored"}
)" + Store ( R"("id":9,"query":"fo*")" ) +
					 R"({"do":"delete","index":"stored","tags":"a"}
{"do":"truncate","index":"stored"}
)" + Store ( R"("query":"last")" ) );
	// A listing comes first and after each change, so dStates[2 * n] is the listing after n
	// changes, and the odd places hold the answers to the changes themselves.
	std::string sChanges, sListed = LIST + std::string ( "\n" );
	for ( const std::string & sChange : dChanges )
	{
		sChanges += sChange + "\n";
		sListed += sChange + "\n" + LIST + "\n";
	}
	const std::vector<std::string> dStates = SplitLines ( tProbe.Ask ( sListed ) );
	ASSERT_EQ ( 2 * dChanges.size () + 1, dStates.size () );

	int iStep = 0;
	// The last round is the one in which the probe has fewer such calls than iStep: it ends by
	// itself, and all changes must be there.
	for ( bool bEnded = true; bEnded; )
	{
		// Keeps the loop from running forever if the probe fails each time for another reason.
		ASSERT_LT ( ++iStep, 400 );
		ASSERT_EQ ( 0, tProbe.Shell ( sReset ) );
		// An answered change must not be lost. After 3 answers the listing has to be dStates[6],
		// or dStates[8] if the fourth change was saved before its answer; after all 9 only
		// dStates[18] will do.
		const size_t uAnswers = SplitLines ( tProbe.AskAndEnd ( sChanges, iStep, bEnded ) ).size ();
		const std::string sFound = SplitLines ( tProbe.Ask ( LIST + std::string ( "\n" ) ) ).at ( 0 );
		// what was on its way may have come through
		EXPECT_TRUE (
			sFound == dStates[2 * uAnswers] || ( uAnswers < dChanges.size () && sFound == dStates[2 * uAnswers + 2] ) )
			<< "step " << iStep << ", " << uAnswers << " answers: " << sFound;
	}
	// If faults never struck, the loop would end after one round with nothing tested.
	EXPECT_GT ( iStep, 40 );
}
