// The write-ahead log over the starts of servers that were killed.

#include "probe/test_probe.h"

#include <gtest/gtest.h>
#include <set>

namespace
{
constexpr char LIVE[] = "type = rt\nrt_field = title\nrt_attr_uint = gid\n";

std::string Section ( const std::string & sName, const std::string & sKeys )
{
	return "index " + sName + " {\npath = " + sName + "\n" + sKeys + "}\n";
}
// Adds and commits one document, which takes two requests and gives two answers. The gid equals
// the id, so Rows() shows 3=3 for document 3 and a value that went astray is visible.
std::string Insert ( const std::string & sIndex, int iID, const std::string & sTitle = "fox" )
{
	return R"({"do":"insert","index":")" + sIndex + R"(","doc":{"id":)" + std::to_string ( iID ) + R"(,"title":")" +
		   sTitle + R"(","gid":)" + std::to_string ( iID ) + "}}\n" + R"({"do":"commit","index":")" + sIndex + "\"}\n";
}
/// Some kilobytes for the log.
std::string ManyWords ()
{
	std::string sWords;
	for ( int i = 0; i < 300; i++ )
		sWords += " word" + std::to_string ( i );
	return sWords;
}

// Each test gets a new fixture and so a new probe. A test changes the configuration between
// servers and ends them with AskAndKill(), which leaves unsaved changes to the log, or with Ask(),
// which lets them stop cleanly.
class WriteAheadLog : public testing::Test
{
protected:
	TestProbe_c m_tProbe;

	/// The index "main" is there already, with gid 10 for document 1.
	void SetUp () override
	{
		ASSERT_EQ ( 0, m_tProbe.Shell ( "mkdir binlog" ) );
		Configure ( "" );
		Build ( 10 );
	}
	void Configure ( const std::string & sIndexes, const std::string & sServerKeys = "" ) const
	{
		m_tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid", "",
			sIndexes + "lookupd {\nbinlog_path = binlog\n" + sServerKeys + "\n}" );
	}
	void Build ( int iGid ) const
	{
		m_tProbe.Write ( "s.tsv", "1\tfox\t" + std::to_string ( iGid ) + "\n" );
		ASSERT_EQ ( "[0] ", m_tProbe.Index () );
	}
	/// "1=10 2=20": the ids and the attribute of all documents, as a new server finds them.
	std::string Rows ( const std::string & sIndex ) const
	{
		return RowsOf ( m_tProbe.Ask ( R"({"do":"search","index":")" + sIndex + R"(","sort":"@id asc"})" ) );
	}
	// Both keys are 6 characters long, so the number starts at +6, and atoi() stops at the comma
	// or brace after it. The search for gid starts at the id of the same row, so every row must
	// have a gid.
	static std::string RowsOf ( const std::string & sAnswer )
	{
		std::string sRows;
		for ( size_t uAt = 0; ( uAt = sAnswer.find ( R"({"id":)", uAt ) ) != std::string::npos; uAt++ )
			sRows += ( sRows.empty () ? "" : " " ) + std::to_string ( atoi ( &sAnswer[uAt + 6] ) ) + "=" +
					 std::to_string ( atoi ( &sAnswer[sAnswer.find ( R"("gid":)", uAt ) + 6] ) );
		return sRows;
	}
	/// The numbers of the log's files.
	std::string Files () const
	{
		// xargs puts the numbers on one line, so each name takes its own length and one separator.
		// Two files give 001 002 and a newline, 8 characters, and the tests below count files by
		// this size.
		EXPECT_EQ ( 0, m_tProbe.Shell ( "ls binlog | grep -v 'meta\\|lock' | sed 's/binlog.//' | xargs >files" ) );
		return m_tProbe.ReadText ( "files" );
	}
};
} // namespace

TEST_F ( WriteAheadLog, ForgetsWhatPlainIndexesHaveSaved )
{
	Configure ( Section ( "a", LIVE ) );
	const std::string sUpdate = R"({"do":"update","index":"i","values":{"gid":{"1":111}}})"
								"\n";
	// The save comes after the update, so the log has no more need of 111, and the rebuilt index
	// keeps its 555. Index a was not saved and still gets its document from the same log.
	m_tProbe.AskAndKill ( Insert ( "a", 1 ) + sUpdate + "{\"do\":\"save\",\"index\":\"i\"}\n" );
	Build ( 555 );
	EXPECT_EQ ( "1=555", Rows ( "i" ) );
	EXPECT_EQ ( "1=1", Rows ( "a" ) );

	// values that were never saved are for whatever index has the name
	m_tProbe.AskAndKill ( Insert ( "a", 2 ) + sUpdate );
	Build ( 666 );
	EXPECT_EQ ( "1=111", Rows ( "i" ) );
}

TEST_F ( WriteAheadLog, KeepsOnlyTheFilesThatAnIndexNeeds )
{
	Configure ( Section ( "a", LIVE ) + Section ( "b", LIVE ), "binlog_max_log_size = 4K" );
	// This puts the change of a into file 001. With a out of the configuration nothing can save
	// it, so 001 must stay through the runs of b, with just one other file beside it.
	m_tProbe.AskAndKill ( Insert ( "a", 1 ) );
	Configure ( Section ( "b", LIVE ), "binlog_max_log_size = 4K" );
	int iID = 0;
	for ( int iRun = 0; iRun < 3; iRun++ )
	{
		std::string sRequests;
		for ( int i = 0; i < 5; i++ )
			sRequests += Insert ( "b", ++iID, std::string ( 2000, char ( 'a' + i ) ) );
		m_tProbe.Ask ( sRequests );
		const std::string sFiles = Files ();
		EXPECT_EQ ( "001 ", sFiles.substr ( 0, 4 ) );
		EXPECT_EQ ( 8u, sFiles.size () ) << sFiles;
	}
	Configure ( Section ( "a", LIVE ) );
	EXPECT_EQ ( "1=1", Rows ( "a" ) );
}

TEST_F ( WriteAheadLog, HasNothingLeftBehindACleanStop )
{
	Configure (
		Section ( "a", LIVE ) + Section ( "stored", "type = percolate\nrt_field = title\nrt_attr_uint = gid\n" ) );
	m_tProbe.Ask ( Insert ( "a", 1 ) + R"({"do":"store","index":"stored","query":"fox"})" );
	// Without its files, a could get document 1 only from the log. An empty result shows that the
	// clean stop left no change there.
	ASSERT_EQ ( 0, m_tProbe.Shell ( "rm a.*" ) );
	EXPECT_EQ ( "", Rows ( "a" ) );
}

TEST_F ( WriteAheadLog, SaysOnceWhatItKeepsForAMissingIndex )
{
	const std::string sSmall = "binlog_max_log_size = 4K";
	const std::string sBoth = Section ( "a", LIVE ) + Section ( "b", LIVE );
	Configure ( sBoth, sSmall );
	std::string sRequests;
	// Documents 4 and 8 go to b, and 1, 2, 3, 5, 6 and 7 go to a. These six commits are the tids 1
	// to 6 of the warning.
	for ( int iID = 1; iID <= 8; iID++ )
		sRequests += Insert ( iID % 4 ? "a" : "b", iID, ManyWords () );
	m_tProbe.AskAndKill ( sRequests );
	const auto fnMissing = [this]
	{
		std::string sLines;
		for ( const std::string & sLine : SplitLines ( m_tProbe.ReadText ( "log" ) ) )
			if ( sLine.find ( "missing" ) != std::string::npos )
				sLines += sLine + "\n";
		return sLines;
	};
	Configure ( Section ( "b", LIVE ), sSmall );
	std::string sFiles = Files ();
	// More than 12 characters means at least four files, so the single warning has to sum up what
	// several of them hold.
	EXPECT_LT ( 12u, sFiles.size () ) << sFiles;
	for ( int iStart = 0; iStart < 3; iStart++ )
	{
		EXPECT_EQ ( "4=4 8=8", Rows ( "b" ) );
		EXPECT_EQ ( "WARNING: binlog: index a: missing; tids 1 to 6 skipped! The log keeps them until the index is "
					"opened and saves them. If it has left the configuration, put it back for one run of the server.\n",
			fnMissing () );
	}
	Configure ( sBoth, sSmall );
	// Once a is back it takes its six documents and they are saved. Then one log file is left, and
	// the next start without a has nothing to warn of.
	EXPECT_EQ ( "1=1 2=2 3=3 5=5 6=6 7=7", Rows ( "a" ) );
	EXPECT_EQ ( 4u, Files ().size () ) << Files ();
	Configure ( Section ( "b", LIVE ), sSmall );
	EXPECT_EQ ( "4=4 8=8", Rows ( "b" ) );
	EXPECT_EQ ( "", fnMissing () );
}

TEST_F ( WriteAheadLog, ReadsFilesThatOnlyALostListHad )
{
	const std::string sMeta = "binlog/binlog.meta";
	Configure ( Section ( "a", LIVE ), "binlog_max_log_size = 4K" );
	const auto fnInsert = [&] ( int iFirst )
	{
		std::string sRequests;
		for ( int iID = iFirst; iID < iFirst + 6; iID++ )
			sRequests += Insert ( "a", iID, ManyWords () );
		m_tProbe.AskAndKill ( sRequests );
		return m_tProbe.ReadText ( sMeta );
	};
	const std::string sOld = fnInsert ( 1 );
	const std::string sNew = fnInsert ( 7 );
	EXPECT_NE ( sOld, sNew );
	std::string sAll = "1=1";
	for ( int iID = 2; iID <= 12; iID++ )
		sAll += " " + std::to_string ( iID ) + "=" + std::to_string ( iID );
	ASSERT_EQ ( 0, m_tProbe.Shell ( "mkdir saved && cp -r binlog a.* saved" ) );
	// The list as the last server left it, one from before documents 7 to 12, and none. The rows
	// must be the same for each, so files that the list leaves out have to be found without it.
	for ( const std::string & sList : { sNew, sOld, std::string () } )
	{
		ASSERT_EQ ( 0, m_tProbe.Shell ( "rm -rf binlog a.* && cp -r saved/* . && rm " + sMeta ) );
		if ( !sList.empty () )
			m_tProbe.Write ( sMeta, sList );
		m_tProbe.AskAndKill ( Insert ( "a", 13 ) );
		EXPECT_EQ ( sAll + " 13=13", Rows ( "a" ) ) << sList.size ();
	}
}

TEST_F ( WriteAheadLog, PassesOverChangesThatDoNotFit )
{
	// The column before and after the change, and the value that document 7 has in it. The first
	// case adds a column, and the other three change the type of one.
	const struct
	{
		const char * sOld;
		const char * sValue;
		const char * sNew;
	} dCases[] = { { "", "", "rt_attr_uint = more\n" },
		{ "rt_attr_uint = more\n", ",\"more\":7", "rt_attr_string = more\n" },
		{ "rt_attr_uint = more\n", ",\"more\":7", "rt_attr_multi = more\n" },
		{ "rt_attr_string = more\n", ",\"more\":\"a longer text\"", "rt_attr_json = more\n" } };
	for ( const auto & tCase : dCases )
	{
		const auto fnConfigure = [&] ( const char * sColumn )
		{ Configure ( Section ( "a", std::string ( LIVE ) + sColumn ) + Section ( "b", LIVE ) ); };
		fnConfigure ( tCase.sOld );
		std::string sFirst = Insert ( "a", 7 );
		// The first }} ends the document, so the value lands inside it: "gid":7}} becomes
		// "gid":7,"more":7}}.
		sFirst.insert ( sFirst.find ( "}}" ), tCase.sValue );
		m_tProbe.AskAndKill ( sFirst + Insert ( "b", 2 ) );
		ASSERT_EQ ( 0, m_tProbe.Shell ( "rm a.*" ) );
		fnConfigure ( tCase.sNew );
		m_tProbe.AskAndKill ( Insert ( "a", 3 ) );
		EXPECT_NE (
			std::string::npos, m_tProbe.ReadText ( "log" ).find ( "index a: 1 changes from tid 1 to tid 1 don't fit" ) )
			<< m_tProbe.ReadText ( "log" );
		EXPECT_EQ ( "3=3", Rows ( "a" ) ) << tCase.sNew;
		EXPECT_EQ ( "2=2", Rows ( "b" ) );
		// The next case needs an empty log, as its message names tid 1 again.
		ASSERT_EQ ( 0, m_tProbe.Shell ( "rm a.* b.* binlog/*" ) );
	}
}

TEST_F ( WriteAheadLog, EndsWhereAFileIsDamaged )
{
	Configure ( Section ( "a", LIVE ), "binlog_flush = 1" );
	std::string sRequests;
	for ( int iID = 1; iID <= 10; iID++ )
		sRequests += Insert ( "a", iID, "word" + std::to_string ( iID ) );
	m_tProbe.AskAndKill ( sRequests );
	ASSERT_EQ ( 0, m_tProbe.Shell ( "mkdir saved && cp -r binlog a.* saved" ) );
	const std::string sLog = m_tProbe.ReadText ( "binlog/binlog.001" );
	std::vector<size_t> dRecords; // the first one names the index
	for ( size_t uAt = 0; ( uAt = sLog.find ( "TXN!", uAt ) ) != std::string::npos; uAt++ )
		dRecords.push_back ( uAt );
	// One record for the index and ten commits, so dRecords[n] is where the commit of document n
	// begins.
	ASSERT_EQ ( 11u, dRecords.size () );

	const size_t uSecond = dRecords[2];
	// Each case puts sBytes over the log at uFrom. In the middle of the file, replay ends there
	// and the file is kept as 001.damaged, though whole records follow. Within the last commit it
	// counts as an end that was cut off, and no such file is kept.
	const struct
	{
		const char * sDamage;
		size_t uFrom;
		std::string sBytes;
		const char * sRows;
		const char * sFiles;
		const char * sWarning;
	} dCases[] = {
		{ "a word", sLog.find ( "word2" ), "x", "1=1", "001.damaged 002\n",
			"binlog: commit: CRC mismatch (index=a, tid=2" },
		{ "the index's name", dRecords[0] + 10, "x", "", "001.damaged 002\n",
			"binlog: indexadd: CRC mismatch (index=x, tid=0, pos=13)" },
		{ "the marker", uSecond, "x", "1=1", "001.damaged 002\n", "binlog: replay error at pos=" },
		{ "the kind", uSecond + 4, "x", "1=1", "001.damaged 002\n", "binlog.001.damaged" },
		{ "a lost page", uSecond, std::string ( 30, '\0' ), "1=1", "001.damaged 002\n", "binlog.001.damaged" },
		{ "a cut end", dRecords[10] + 20, "", "1=1 2=2 3=3 4=4 5=5 6=6 7=7 8=8 9=9", "002\n", "replay error" },
		{ "an end of zeros", dRecords[10] + 20, std::string ( 99, '\0' ), "1=1 2=2 3=3 4=4 5=5 6=6 7=7 8=8 9=9",
			"002\n", "replay error" },
	};
	for ( const auto & tCase : dCases )
	{
		ASSERT_EQ ( 0, m_tProbe.Shell ( "rm -r binlog a.* && cp -r saved/* ." ) );
		const bool bEnd = tCase.uFrom > dRecords[10];
		// At the end nothing follows sBytes, which cuts the file. Elsewhere the rest follows at
		// its old place, so only the named bytes differ.
		m_tProbe.Write ( "binlog/binlog.001", sLog.substr ( 0, tCase.uFrom ) + tCase.sBytes +
												  ( bEnd ? "" : sLog.substr ( tCase.uFrom + tCase.sBytes.size () ) ) );
		EXPECT_EQ ( tCase.sRows, Rows ( "a" ) ) << tCase.sDamage;
		const std::string sMessages = m_tProbe.ReadText ( "log" );
		EXPECT_NE ( std::string::npos, sMessages.find ( tCase.sWarning ) ) << tCase.sDamage << "\n" << sMessages;
		EXPECT_EQ ( tCase.sFiles, Files () ) << tCase.sDamage;
		// what the server answers from then on is safe again
		m_tProbe.AskAndKill ( Insert ( "a", 11 ) );
		// Document 11 has to come from the new log, since the server was killed. It must appear
		// together with the rows from before the damage.
		EXPECT_EQ ( *tCase.sRows ? std::string ( tCase.sRows ) + " 11=11" : "11=11", Rows ( "a" ) ) << tCase.sDamage;
	}
}

TEST_F ( WriteAheadLog, KeepsADamagedFileWhateverEndsTheServer )
{
	Configure ( Section ( "a", LIVE ), "binlog_flush = 1" );
	m_tProbe.AskAndKill ( Insert ( "a", 1, "word1" ) + Insert ( "a", 2, "word2" ) + Insert ( "a", 3, "word3" ) );
	std::string sLog = m_tProbe.ReadText ( "binlog/binlog.001" );
	sLog[sLog.find ( "word2" )] = 'x';
	m_tProbe.Write ( "binlog/binlog.001", sLog );
	ASSERT_EQ ( 0, m_tProbe.Shell ( "mkdir saved && cp -r binlog a.* saved" ) );
	ASSERT_TRUE ( m_tProbe.PrepareFaults () );
	int iStep = 0;
	// AskAndEnd() ends the server at step iStep and tells by bEnded whether it got that far. Each
	// round goes one step further until a run gets through untouched, and the 200 keeps the loop
	// from running on.
	for ( bool bEnded = true; bEnded; )
	{
		ASSERT_LT ( ++iStep, 200 );
		ASSERT_EQ ( 0, m_tProbe.Shell ( "rm -rf binlog a.* && cp -r saved/* ." ) );
		m_tProbe.AskAndEnd ( Insert ( "a", 4 ), iStep, bEnded );
		const std::string sRows = Rows ( "a" );
		// Document 4 may be lacking only if the server was ended, as it may not have been
		// committed by then. Document 1 must be there in either case.
		EXPECT_TRUE ( sRows == "1=1 4=4" || ( bEnded && sRows == "1=1" ) ) << iStep << ": " << sRows;
		Rows ( "a" );
		EXPECT_EQ ( sLog, m_tProbe.ReadText ( "binlog/binlog.001.damaged" ) ) << iStep;
		const std::string sFiles = Files ();
		EXPECT_EQ ( 16u, sFiles.size () ) << iStep << ": " << sFiles; // and one that is in use
	}
	EXPECT_GT ( iStep, 20 );
}

TEST_F ( WriteAheadLog, KnowsWhichUpdatesHadRoom )
{
	const std::string sIndex = Section ( "a", std::string ( LIVE ) + "rt_attr_multi = cats\n" );
	const std::string sSmall = "mva_updates_pool = 64K";
	// 7 to 899 are 893 values, 3572 bytes at four each. Forty such lists need 142880 bytes and a
	// pool of 64K has 65536, so some fit and some don't.
	std::string sList = "7";
	for ( int i = 8; i < 900; i++ )
		sList += "," + std::to_string ( i );
	std::string sInserts, sUpdates;
	for ( int i = 1; i <= 40; i++ )
	{
		sInserts += Insert ( "a", i );
		sUpdates +=
			R"({"do":"update","index":"a","values":{"cats":{")" + std::to_string ( i ) + "\":[" + sList + "]}}}\n";
	}
	const std::string sRequests = sInserts + "{\"do\":\"chunk\",\"index\":\"a\"}\n" + sUpdates;
	const auto fnCount = [&]
	{
		return m_tProbe.Ask (
			R"({"do":"search","index":"a","select":"gid","filters":[{"attr":"cats","values":[7],"mva":"any"}]})" );
	};

	// what was refused is not in the log
	Configure ( sIndex, sSmall );
	const std::vector<std::string> dAnswers = SplitLines ( m_tProbe.AskAndKill ( sRequests ) );
	// 80 answers for the inserts and commits, 1 for the chunk and 40 for the updates.
	ASSERT_EQ ( 121u, dAnswers.size () );
	const int64_t iUpdated = std::count ( dAnswers.begin (), dAnswers.end (), R"({"updated":1})" );
	EXPECT_LT ( 0, iUpdated );
	EXPECT_EQ ( 40 - iUpdated,
		std::count ( dAnswers.begin (), dAnswers.end (), R"({"error":"out of pool memory on MVA update"})" ) );
	EXPECT_GT ( 40, iUpdated );
	Configure ( sIndex ); // with room for all
	// The answer must begin with this total, and the comma keeps 4 from matching 40. With room for
	// all, a refused update in the log would raise the count.
	EXPECT_EQ ( 0u, fnCount ().find ( "{\"total\":" + std::to_string ( iUpdated ) + "," ) );

	// what was accepted has room in a smaller pool, too, first from the log and then from the files
	ASSERT_EQ ( 0, m_tProbe.Shell ( "rm a.* binlog/*" ) );
	m_tProbe.AskAndKill ( sRequests );
	Configure ( sIndex, sSmall );
	for ( int i = 0; i < 2; i++ )
		EXPECT_EQ ( 0u, fnCount ().find ( "{\"total\":40," ) ) << i << m_tProbe.ReadText ( "log" );
	EXPECT_EQ ( "{}\n", m_tProbe.Ask ( R"({"do":"add_attribute","index":"a","name":"stock","type":"uint"})" ) );
	EXPECT_EQ ( 0u, fnCount ().find ( "{\"total\":40," ) );
}

TEST_F ( WriteAheadLog, BringsBackAnIndexThatOpensLate )
{
	const std::string sStored = "type = percolate\nrt_field = title\n";
	Configure ( Section ( "a", LIVE ) + Section ( "b", LIVE ) + Section ( "p", sStored ) );
	const auto fnStore = [] ( int iID )
	{ return R"({"do":"store","index":"p","query":"fox","id":)" + std::to_string ( iID ) + "}\n"; };
	const auto fnUpdate = [] ( int iGid )
	{ return R"({"do":"update","index":"i","values":{"gid":{"1":)" + std::to_string ( iGid ) + "}}}\n"; };
	m_tProbe.AskAndKill ( Insert ( "a", 1 ) + Insert ( "a", 2 ) + fnStore ( 1 ) + fnUpdate ( 77 ) + Insert ( "a", 3 ) );
	// these files are there, but nobody can open them for a while
	for ( const char * sFile : { "a.meta", "p.meta", "i.vxa" } )
		m_tProbe.Hide ( sFile );
	// b takes a change while the others cannot be opened. Then their files return, and a and p get
	// new changes before the kill, so the log has to bring back changes from before and after the
	// gap.
	m_tProbe.AskInSteps ( { Insert ( "b", 1 ), "for F in a.meta p.meta i.vxa; do mv $F.away $F; done",
		Insert ( "a", 4 ) + fnStore ( 2 ), "kill -9 $( cat pid )" } );
	EXPECT_EQ ( "1=1 2=2 3=3 4=4", Rows ( "a" ) );
	EXPECT_EQ ( "1=1", Rows ( "b" ) );
	EXPECT_EQ ( "1=77", Rows ( "i" ) );
	EXPECT_EQ ( "{\"queries\":[{\"id\":1,\"query\":\"fox\",\"docs\":[1]},"
				"{\"id\":2,\"query\":\"fox\",\"docs\":[1]}]}\n",
		m_tProbe.Ask ( R"({"do":"percolate","index":"p","docs":[{"title":"fox"}]})" ) );
}

namespace
{
/// All documents and queries that answers have.
std::set<std::string> Found ( const std::string & sAnswers )
{
	std::set<std::string> hFound;
	size_t uEnd;
	for ( size_t uAt = 0; ( uAt = sAnswers.find ( R"({"id":)", uAt ) ) != std::string::npos; uAt = uEnd )
	{
		// A row reaches to its first closing brace, which is left out, so it must hold no nested
		// object. In a set the rows compare without regard to their order.
		uEnd = sAnswers.find ( '}', uAt );
		hFound.insert ( sAnswers.substr ( uAt, uEnd - uAt ) );
	}
	return hFound;
}
} // namespace

TEST_F ( WriteAheadLog, LosesNothingWhenACallOfTheStartFails )
{
	m_tProbe.Write ( "s.tsv", "1\tfox\t10\t1\n2\tfox\t20\t2\n" );
	const std::string sLists = "rt_attr_multi = cats\n";
	m_tProbe.Configure ( "tsvpipe_field = title\ntsvpipe_attr_uint = gid\ntsvpipe_attr_multi = cats", "",
		Section ( "a", LIVE + sLists ) + Section ( "p", "type = percolate\nrt_field = title\n" ) +
			"lookupd {\nbinlog_path = binlog\nbinlog_flush = 1\n}" );
	ASSERT_EQ ( "[0] ", m_tProbe.Index () );
	ASSERT_TRUE ( m_tProbe.PrepareFaults () );
	// saved lists in the plain index and in a chunk, then changes that only the log has
	m_tProbe.AskAndKill ( Insert ( "a", 1 ) + Insert ( "a", 2 ) + R"({"do":"chunk","index":"a"}
{"do":"update","index":"a","values":{"cats":{"1":[70,80]}}}
{"do":"update","index":"i","values":{"cats":{"1":[71,81]}}}
{"do":"store","index":"p","id":1,"query":"fox"}
{"do":"save","index":"i"}
{"do":"flush","index":"a"}
{"do":"flush","index":"p"}
{"do":"update","index":"i","values":{"gid":{"1":11}}}
{"do":"update","index":"a","values":{"gid":{"2":22}}}
{"do":"store","index":"p","id":2,"query":"dog"}
)" + Insert ( "a", 3 ) );
	ASSERT_EQ ( 0, m_tProbe.Shell ( "mkdir saved && cp -r binlog a.* i.* p.* saved" ) );

	const std::string sLook = R"({"do":"search","index":"a"}
{"do":"search","index":"i"}
{"do":"search","index":"p"}
)";
	const std::string sChanges = Insert ( "a", 4 ) + R"({"do":"update","index":"i","values":{"gid":{"2":22}}}
{"do":"store","index":"p","id":3,"query":"cat"}
{"do":"save","index":"i"}
{"do":"flush","index":"a"}
{"do":"flush","index":"p"}
)";
	const auto fnRenew = [&] { ASSERT_EQ ( 0, m_tProbe.Shell ( "rm -rf binlog a.* i.* p.* && cp -r saved/* ." ) ); };
	std::set<std::string> hBefore = Found ( m_tProbe.Ask ( sLook ) );
	// Three rows from a, two from i and two from p.
	ASSERT_EQ ( 7u, hBefore.size () );
	// sChanges gives this row the gid 22, so after a failure it may be seen with either value. It
	// has no closing brace because Found() leaves that out.
	hBefore.erase ( R"({"id":2,"weight":1,"gid":20,"cats":[2])" );
	EXPECT_EQ ( 6u, hBefore.size () );
	fnRenew ();
	int iStatus;
	m_tProbe.AskWithFaults ( sChanges, "FAIL_LOG=calls", iStatus );
	// A run without a failure counts the calls, and the loop below then makes one of them fail at
	// a time.
	const int iCalls = atoi ( m_tProbe.ReadText ( "calls" ).substr ( strlen ( "calls " ) ).c_str () );
	const std::set<std::string> hAfter = Found ( m_tProbe.Ask ( sLook ) );
	// Document 4 and query 3 are new, which makes 7 + 2, while the update of i only replaces a
	// row.
	ASSERT_EQ ( 9u, hAfter.size () );
	ASSERT_GT ( iCalls, 300 );

	// By default calls 1, 14, 27 and so on fail. VEX_CRASH_STRIDE sets another distance, 1 for
	// every call, and must be above zero for the loop to move on.
	const char * sStride = getenv ( "VEX_CRASH_STRIDE" );
	for ( int iCall = 1; iCall <= iCalls; iCall += sStride ? atoi ( sStride ) : 13 )
	{
		fnRenew ();
		const std::string sAnswers =
			m_tProbe.AskWithFaults ( sChanges, "FAIL_LOG=calls FAIL_AT=" + std::to_string ( iCall ), iStatus );
		const std::string sMessages = m_tProbe.ReadText ( "calls" ) + m_tProbe.ReadText ( "log" ) + sAnswers;
		const std::string sAnswer = m_tProbe.Ask ( sLook );
		const std::set<std::string> hFound = Found ( sAnswer );
		// If the server ended with status 0 and reported no error, the changes were accepted and
		// must be there in full. Otherwise some of them may be, so only the older rows are
		// required. std::includes needs sorted ranges, which the sets give.
		if ( !iStatus && sAnswers.find ( "error" ) == std::string::npos )
			EXPECT_EQ ( hAfter, hFound ) << sMessages << sAnswer;
		else
			EXPECT_TRUE ( std::includes ( hFound.begin (), hFound.end (), hBefore.begin (), hBefore.end () ) )
				<< sMessages << sAnswer;
	}
}
