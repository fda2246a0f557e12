// The example server as a user runs it, a real process that is asked, gets new files from indexer --rotate, and is
// killed; and as one who copies it does, with threads and more columns.

#include "base/file.h"
#include "base/utf8_text.h"
#include "indexer/example_process.h"
#include "indexer/test_program.h"

#include <climits>
#include <csignal>
#include <fcntl.h>
#include <map>
#include <random>
#include <regex>
#include <set>

#define main ExampleMain
#include "../examples/server.cpp"
#undef main

namespace
{
class ExampleServer_c : public ExampleProcess_c
{
public:
	explicit ExampleServer_c ( const TestFolder_c & tFolder, const std::string & sEnvironment = "" )
		: ExampleProcess_c ( tFolder, "server", sEnvironment )
	{
	}
};

class ExampleServer : public testing::Test
{
protected:
	const TestProgram_c m_tProgram{};

	void SetUp () override { BuildExample ( m_tProgram, "server.conf" ); }

	/// So that one document fills more than half of it.
	void LimitMemory () const
	{
		const std::string sConfig = m_tProgram.ReadText ( "examples/server.conf" );
		m_tProgram.Write ( "examples/server.conf",
			std::regex_replace ( sConfig, std::regex ( "type += rt" ), "$&\n\trt_mem_limit = 24K" ) );
	}
	static std::string FillingText ()
	{
		std::string sText;
		for ( int i = 0; i < 1000; i++ )
			sText += " w" + std::to_string ( i );
		return sText;
	}
	/// Begins the first bird's title with a word that is in no other build. The program may run in another place.
	int Rotate ( const std::string & sWord, const std::string & sPlace = "" ) const
	{
		m_tProgram.Shell ( "sed -i '1s/\t[a-z0-9]* */\t" + sWord + " /i' examples/birds.tsv" );
		return m_tProgram.Run ( "--quiet --config examples/server.conf --rotate birds", sPlace ).m_iStatus;
	}
};
} // namespace

TEST_F ( ExampleServer, AsksBothIndexesAsOne )
{
	ExampleServer_c tServer ( m_tProgram );
	const struct
	{
		const char * sRequest;
		const char * sAnswer;
	} dCases[] = {
		{ "search mice",
			"2 found\n"
			"8 Tawny owl: Its hooting is heard in forests and parks at night. It hunts mice from a perch.\n"
			"9 Barn owl: Hunts mice over open fields on silent wings, and nests in church towers and barns.\n" },
		{ "replace 8 Tawny owl without prey", "done\n" },
		{ "replace 17 Snowy owl: eats mice, mice and mice", "done\n" },
		{ "delete 9", "done\n" },
		{ "search mice", "1 found\n17 Snowy owl: eats mice, mice and mice\n" },
		// a frequent word and a rare one weigh the same in both
		{ "search tawny", "1 found\n8 Tawny owl without prey\n" },
		{ "search AC/DC (24\" -owl", "0 found\n" },
		{ "search \"TAWNY (owl!", "1 found\n8 Tawny owl without prey\n" },
		{ "find", "search WORDS, replace ID TEXT, or delete ID\n" },
		{ "replace 0 x", "failed: document id 0 is out of range\n" },
		{ "delete 0", "failed: document id 0 is out of range\n" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sAnswer, tServer.Ask ( tCase.sRequest ) ) << tCase.sRequest;

	// all are counted, and the first page is shown
	std::string sPage = "30 found\n";
	for ( int iID = 100; iID < 130; iID++ )
	{
		EXPECT_EQ ( "done\n", tServer.Ask ( "replace " + std::to_string ( iID ) + " emu" ) );
		sPage += iID < 120 ? std::to_string ( iID ) + " emu\n" : "";
	}
	EXPECT_EQ ( sPage, tServer.Ask ( "search emu" ) );

	// whatever a stranger types is found, or not, but never wrong
	static const std::vector<std::string> PIECES{ "owl", "NEAR/3", "MAYBE", "ZONE:h1", "SENTENCE", "the", "5", "ü",
		"中", " ", " ", "\"", "-", "!", "|", "(", ")", "@", "@name", "~3", "/", "/2", "<<", "=", "^", "$", "*", "?",
		"%", "\\", "'", "&", "." };
	std::mt19937 tRandom ( 1 );
	for ( int i = 0; i < 2000; i++ )
	{
		std::string sTyped = "x";
		for ( int iPieces = int ( tRandom () % 8 ); iPieces > 0; iPieces-- )
			sTyped += PIECES[tRandom () % PIECES.size ()];
		const std::string sAnswer = tServer.Ask ( "search " + sTyped );
		ASSERT_NE ( std::string::npos, sAnswer.find ( " found\n" ) ) << sTyped << ": " << sAnswer;
	}
	EXPECT_EQ ( 0, tServer.Stop ( 0 ) );
}

/// Also one that it never keeps as a whole.
TEST_F ( ExampleServer, RefusesSearchesThatAreTooLong )
{
	ExampleServer_c tServer ( m_tProgram );
	const auto fnGetPeak = [&]
	{
		std::ifstream tStatus ( "/proc/" + std::to_string ( tServer.GetPid () ) + "/status" );
		const std::string sStatus{ std::istreambuf_iterator<char> ( tStatus ), {} };
		return atoi ( sStatus.c_str () + sStatus.find ( "VmHWM:" ) + 6 ); // KB
	};
	EXPECT_EQ ( "0 found\n", tServer.Ask ( "search " + std::string ( 10000, 'a' ) ) );
	const int iPeak = fnGetPeak ();
	for ( size_t uBytes : { 10001, 10002, 20000000 } )
	{
		EXPECT_EQ (
			"failed: a search has up to 10000 bytes\n", tServer.Ask ( "search " + std::string ( uBytes, 'a' ) ) )
			<< uBytes;
		EXPECT_EQ ( "1 found\n", tServer.Ask ( "search tawny" ).substr ( 0, 8 ) );
	}
	EXPECT_GT ( iPeak + 10000, fnGetPeak () );
	const std::string sText ( 100000, 'a' ); // documents may be longer
	EXPECT_EQ ( "done\n", tServer.Ask ( "replace 20 emu " + sText ) );
	EXPECT_EQ ( "1 found\n20 emu aaa", tServer.Ask ( "search emu" ).substr ( 0, 18 ) );
}

/// Letters and numbers that an index cuts stay together, and words that it joins can still be joined.
TEST_F ( ExampleServer, FindsWhatWasTyped )
{
	m_tProgram.Write ( "examples/birds.tsv", "1\tAC/DC\tlive\n2\tDC\tor AC\n3\t만들고\t먹다\n4\t고\t들 다 만\n"
											 "5\tflight\tto New York\n6\tYork\thas new walls\n7\t24\" screen\t3.14\n"
											 "8\t14 screens\t3 in 24\n9\t東京の\tタワー\n"
											 "10\tDon't\tstop\n11\tDon\tisn't here\n"
											 "12\tבית־ספר\tצה״ל\n13\tספר\tבית\n14\tל\tצה\n"
											 "15\tcol·lecció\tnova\n16\tlecció\tcol\n17\tตลาด\tใหญ่\n18\tดตา\tลม\n" );
	m_tProgram.Write ( "forms", "new york > nyc\n" );
	m_tProgram.Shell ( "sed -i 's/morphology  *=/wordforms = forms\\ncharset_table = non_cjk\\nngram_len = 1\\n"
					   "ngram_chars = cjk\\n&/' examples/server.conf" );
	ASSERT_EQ ( "", m_tProgram.Run ( "--quiet --config examples/server.conf birds" ).m_sOut );
	ExampleServer_c tServer ( m_tProgram );
	const struct
	{
		const char * m_sTyped;
		std::set<int> m_dIds;
	} dCases[] = { { "AC/DC", { 1 } }, { "dc ac", { 1, 2 } }, { "만들고", { 3 } }, { "고 만", { 3, 4 } },
		{ "new york?", { 5 } }, { "York, new", { 6 } }, { "24\"", { 7, 8 } }, { "screen \"24\"", { 7, 8 } },
		{ "3.14", { 7 } }, { "タワー　東京", { 9 } }, { "don’t", { 10 } }, { "!", {} }, { "בית־ספר", { 12 } },
		{ "ספר בית", { 12, 13 } }, { "צה״ל", { 12 } }, { "col·lecció", { 15 } }, { "ตลาด", { 17 } } };
	for ( const auto & tCase : dCases )
	{
		std::istringstream tAnswer ( tServer.Ask ( std::string ( "search " ) + tCase.m_sTyped ) );
		std::set<int> dIds;
		std::string sLine;
		for ( std::getline ( tAnswer, sLine ); std::getline ( tAnswer, sLine ); )
			dIds.insert ( atoi ( sLine.c_str () ) );
		EXPECT_EQ ( tCase.m_dIds, dIds ) << tCase.m_sTyped;
	}
}

/// Fields are not in the order of the source.
TEST_F ( ExampleServer, PutsTextsIntoTheirOwnFields )
{
	std::string sConfig = m_tProgram.ReadText ( "examples/server.conf" );
	for ( const auto & [sPattern, sNew] : std::map<std::string, std::string>{
			  { "= title", "$&\n\ttsvpipe_field = notes" }, { "/2'", "/2; s/$/\\tnone/'" },
			  { "= stem_en", "$&\n\tindex_exact_words = 1\n\tmorphology_skip_fields = notes" } } )
		sConfig = std::regex_replace ( sConfig, std::regex ( sPattern ), sNew );
	m_tProgram.Write ( "examples/server.conf", sConfig );
	ASSERT_EQ ( "", m_tProgram.Run ( "--quiet --config examples/server.conf birds" ).m_sOut );
	ExampleServer_c tServer ( m_tProgram );
	EXPECT_EQ ( "done\n", tServer.Ask ( "replace 8 hooting" ) );
	EXPECT_EQ ( "1 found\n8 hooting\n", tServer.Ask ( "search hoots" ) ); // words of notes are found as written
}

/// Ids and weights, the best first.
static std::string Describe ( const CVexQueryResult & tResult )
{
	std::string sFound;
	for ( const CVexMatch & tMatch : tResult.m_dMatches )
		sFound += ' ' + std::to_string ( tMatch.m_uDocID ) + ':' + std::to_string ( tMatch.m_iWeight );
	return sFound;
}

static std::string FindInOne ( const CVexIndex & tIndex, const CVexQuery & tQuery )
{
	CVexQueryResult tResult;
	VexQueueSettings_t tSettings ( tQuery, tIndex.GetMatchSchema (), tResult.m_sError );
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	IVexMatchSorter * pBest = pSorter.get ();
	const KillListVector dNone;
	if ( !tIndex.MultiQuery ( &tQuery, &tResult, 1, &pBest, CVexMultiQueryArgs ( dNone, 1 ) ) )
		return tResult.m_sError.scstr ();
	tResult.m_tSchema = *pSorter->GetSchema ();
	vexFlattenQueue ( pBest, &tResult, 0 );
	return Describe ( tResult );
}

/// Gives the server the texts from that one on. Notes in a file where it finds others than the index of all of them, or
/// weighs them differently.
static int CompareWithOneIndex ( const TestFolder_c & tFolder, const std::vector<std::string> & dTexts, size_t uFirst )
{
	CVexString sError;
	CVexConfigParser tParser;
	vexSetLogger ( nullptr );
	if ( chdir ( tFolder.Folder ().c_str () ) || !vexInitCharsetAliasTable ( sError ) ||
		 !tParser.Parse ( "examples/server.conf" ) )
		return 2;
	Server_c tServer ( tParser.m_tConfig );
	for ( size_t i = uFirst; i < dTexts.size (); i++ )
		tServer.Replace ( i, dTexts[i] );
	const std::unique_ptr<CVexIndex> pAll ( vexCreateIndexPhrase ( "all", "build/server/all" ) );
	if ( !pAll->Prealloc ( false ) )
		return 3;
	std::ofstream tWrong ( "wrong" );
	std::mt19937 tRandom ( 7 );
	for ( int i = 0; i < 1000; i++ )
	{
		// some words of a document, in any case
		std::istringstream tText ( dTexts[1 + tRandom () % ( dTexts.size () - 1 )] );
		std::string sTyped;
		for ( std::string sWord; tText >> sWord; )
			if ( tRandom () % 4 == 0 )
				sTyped += ( tRandom () % 2 ? char ( toupper ( sWord[0] ) ) : sWord[0] ) + sWord.substr ( 1 ) + ' ';
		CVexQuery tQuery;
		tQuery.m_sQuery = PlainText ( sTyped );
		tQuery.m_eRanker = i % 2 ? VEX_RANK_EXPR : VEX_RANK_PROXIMITY_BM25;
		tQuery.m_sRankerExpr = "10000*bm25f(1.2,0.8,{title=3})";
		CVexQueryResult tResult;
		const std::string sFound = tServer.Find ( tQuery, tResult ) ? Describe ( tResult ) : tResult.m_sError.scstr ();
		const std::string sExpected = FindInOne ( *pAll, tQuery );
		if ( sFound != sExpected || sFound.empty () )
			tWrong << sTyped << "finds" << sFound << "\n  in place of" << sExpected << '\n';
	}
	return 0;
}

TEST_F ( ExampleServer, WeighsDocumentsLikeOneIndexOfAll )
{
	static const char * const WORDS[] = { "owl", "owls", "hunt", "hunts", "hunting", "Hunted", "mouse", "mice", "night",
		"Nights", "AC/DC", "AC", "ring", "rings", "it's", "24\"", "\\o/", "nest", "nests", "Nesting" };
	LimitMemory (); // so that the live index has chunks, too
	m_tProgram.Write ( "examples/server.conf", m_tProgram.ReadText ( "examples/server.conf" ) +
												   "source all : birds\n{\ntsvpipe_command = cat all.tsv\n}\n"
												   "source half : all\n{\ntsvpipe_command = head -n 150 all.tsv\n}\n"
												   "index all : birds\n{\nsource = all\npath = build/server/all\n}\n" );
	m_tProgram.Shell ( "sed -i 's/source  *= birds/source = half\\nindex_field_lengths = 1/' examples/server.conf" );
	std::mt19937 tRandom ( 1 );
	std::vector<std::string> dTexts ( 301 ); // by id
	std::string sRows;
	for ( size_t i = 1; i < dTexts.size (); i++ )
	{
		// the later ones are longer; the first words are frequent
		for ( int iWords = 1 + int ( tRandom () % 12 + i / 20 ); iWords > 0; iWords-- )
			dTexts[i] += std::string ( WORDS[std::min ( tRandom (), tRandom () ) % std::size ( WORDS )] ) + ' ';
		sRows += std::to_string ( i ) + '\t' + dTexts[i] + '\n';
	}
	m_tProgram.Write ( "all.tsv", sRows );
	ASSERT_EQ ( "", m_tProgram.Run ( "--quiet --config examples/server.conf birds all" ).m_sOut );
	const pid_t iServer = fork ();
	if ( !iServer )
		_exit ( CompareWithOneIndex ( m_tProgram, dTexts, 151 ) );
	int iStatus = -1;
	waitpid ( iServer, &iStatus, 0 );
	EXPECT_EQ ( 0, iStatus );
	EXPECT_EQ ( "", m_tProgram.ReadText ( "wrong" ).substr ( 0, 2000 ) );
}

TEST_F ( ExampleServer, ForgetsNoDeletionNorEmptyTextAndLeavesNoPidFile )
{
	const auto fnHasPidFile = [&] { return std::filesystem::exists ( m_tProgram.Folder () + "/build/server/pid" ); };
	m_tProgram.Shell ( "sed -i 's/^7\t/18446744073709551607\t/' examples/birds.tsv" ); // a number without a sign
	ASSERT_EQ ( 0, m_tProgram.Run ( "--quiet --config examples/server.conf birds" ).m_iStatus );
	for ( int iSignal : { SIGKILL, SIGTERM, 0 } )
	{
		ExampleServer_c tServer ( m_tProgram );
		tServer.Ask ( "delete 9" );
		tServer.Ask ( "replace 9 back again" );
		tServer.Ask ( "delete 8" );
		EXPECT_EQ ( "done\n", tServer.Ask ( "replace 18446744073709551607" ) );
		EXPECT_EQ ( "15 found\n", tServer.Ask ( "search" ).substr ( 0, 9 ) );
		EXPECT_TRUE ( fnHasPidFile () );
		EXPECT_EQ ( iSignal == SIGKILL ? SIGKILL : 0, tServer.Stop ( iSignal ) );
		EXPECT_EQ ( iSignal == SIGKILL, fnHasPidFile () );
	}
	ExampleServer_c tServer ( m_tProgram );
	EXPECT_EQ ( "15 found\n", tServer.Ask ( "search" ).substr ( 0, 9 ) );
	m_tProgram.Write ( "build/server/pid", "1\n" ); // by another server
	EXPECT_EQ ( 0, tServer.Stop ( 0 ) );
	EXPECT_TRUE ( fnHasPidFile () );
}

TEST_F ( ExampleServer, TellsOfProblemsAlone )
{
	{
		ExampleServer_c tServer ( m_tProgram );
		EXPECT_EQ ( "done\n", tServer.Ask ( "replace 8 Tawny owl" ) );
		EXPECT_EQ ( SIGKILL, tServer.Stop ( SIGKILL ) );
	}
	EXPECT_EQ ( 0, ExampleServer_c ( m_tProgram ).Stop ( 0 ) ); // makes the change again
	EXPECT_EQ ( "", m_tProgram.ReadText ( "server.log" ) );
	m_tProgram.Shell ( "sed -i 's/^index changes/index live/' examples/server.conf" );
	EXPECT_EQ ( 1, WEXITSTATUS ( ExampleServer_c ( m_tProgram ).Stop ( 0 ) ) );
	EXPECT_EQ (
		"FATAL: the configuration lacks section 'changes' (type='index')\n", m_tProgram.ReadText ( "server.log" ) );
	m_tProgram.Shell ( "rm examples/server.conf" );
	EXPECT_EQ ( 1, WEXITSTATUS ( ExampleServer_c ( m_tProgram ).Stop ( 0 ) ) );
	EXPECT_EQ (
		"FATAL: examples/server.conf unreadable: No such file or directory\n", m_tProgram.ReadText ( "server.log" ) );
}

/// Searches would wait for the change that does so.
TEST_F ( ExampleServer, WritesItsMemoryToTheDiskBeforeItIsFull )
{
	LimitMemory ();
	ExampleServer_c tServer ( m_tProgram );
	EXPECT_EQ ( "done\n", tServer.Ask ( "replace 20" + FillingText () ) );
	const auto fnHasChunk = [&]
	{ return std::filesystem::exists ( m_tProgram.Path ( "build/server/changes.0.vex" ).cstr () ); };
	EXPECT_FALSE ( fnHasChunk () );
	for ( int i = 0; i < 100 && !fnHasChunk (); i++ )
		vexSleepMsec ( 100 );
	EXPECT_TRUE ( fnHasChunk () );
}

/// Each takes time from all searches.
TEST_F ( ExampleServer, KeepsFewChunks )
{
	LimitMemory ();
	ExampleServer_c tServer ( m_tProgram );
	static constexpr int DOCS = 20;
	for ( int i = 0; i < DOCS; i++ ) // too much for the memory, so each becomes a chunk at once
		EXPECT_EQ ( "done\n",
			tServer.Ask ( "replace " + std::to_string ( 20 + i ) + FillingText () + FillingText () + FillingText () ) );
	const auto fnChunks = [&]
	{ return m_tProgram.Shell ( "exit $(ls build/server/changes.*.vex 2>/dev/null | wc -l)" ) >> 8; };
	int iLeast = DOCS;
	for ( int i = 0; i < 100 && iLeast > 2; i++, vexSleepMsec ( 100 ) )
		iLeast = std::min ( iLeast, fnChunks () );
	EXPECT_GE ( 2, iLeast );
	EXPECT_EQ ( "20 found\n", tServer.Ask ( "search w999" ).substr ( 0, 9 ) );
}

TEST_F ( ExampleServer, RestsWhenTheDiskTakesNoMemory )
{
	LimitMemory ();
	ExampleServer_c tServer ( m_tProgram );
	EXPECT_EQ ( "done\n", tServer.Ask ( "replace 20 one" ) );
	std::filesystem::create_directory ( m_tProgram.Path ( "build/server/changes.meta.new" ).cstr () );
	EXPECT_EQ ( "done\n", tServer.Ask ( "replace 21" + FillingText () ) );
	vexSleepMsec ( 3500 );
	const std::string sLog = m_tProgram.ReadText ( "server.log" );
	const size_t uTold = sLog.find ( "changes.meta.new" );
	EXPECT_NE ( std::string::npos, uTold ) << sLog;
	EXPECT_EQ ( std::string::npos, sLog.find ( "changes.meta.new", uTold + 1 ) ) << sLog;
}

/// A process has other numbers there, and its own may be a stranger's here.
TEST_F ( ExampleServer, IsOnlyToldOfNewFilesWhereItsNumberIsKnown )
{
	if ( !MayMakeContainers () )
		GTEST_SKIP () << "containers need root";
	const auto fnFinds = [] ( ExampleServer_c & tServer, const std::string & sWord )
	{ return tServer.Ask ( "search " + sWord ).starts_with ( "1 found\n" ); };
	{
		ExampleServer_c tServer ( m_tProgram, IN_CONTAINER );
		EXPECT_FALSE ( fnFinds ( tServer, "first" ) );
		EXPECT_EQ ( 2, Rotate ( "first" ) );
		EXPECT_EQ ( 2, Rotate ( "first", IN_CONTAINER ) );
		EXPECT_FALSE ( fnFinds ( tServer, "first" ) );
		EXPECT_EQ ( 0, Rotate ( "second", "nsenter --pid --mount --wd=. --target $(pgrep -P " +
											  std::to_string ( tServer.GetPid () ) + ")" ) );
		for ( int i = 0; i < 100 && !fnFinds ( tServer, "second" ); i++ )
			vexSleepMsec ( 100 );
		EXPECT_TRUE ( fnFinds ( tServer, "second" ) );
	}
	m_tProgram.Write ( "build/server/pid", "1\n" ); // by a killed one
	EXPECT_EQ ( 2, Rotate ( "third", IN_CONTAINER ) );
	ExampleServer_c tServer ( m_tProgram );
	EXPECT_TRUE ( fnFinds ( tServer, "third" ) );
	EXPECT_EQ ( 2, Rotate ( "fourth", IN_CONTAINER ) );
	EXPECT_FALSE ( fnFinds ( tServer, "fourth" ) );
}

/// Only a build that succeeds sends a signal.
TEST_F ( ExampleServer, TakesFilesThatWaitedForABuildThatFails )
{
	ExampleServer_c tServer ( m_tProgram );
	EXPECT_EQ ( "0 found\n", tServer.Ask ( "search tonight" ) );
	m_tProgram.Shell ( "kill -STOP $(cat build/server/pid)" );
	EXPECT_EQ ( 0, Rotate ( "tonight" ) );
	CVexString sError;
	int iLock = -1;
	const CVexString sBeside = m_tProgram.Path ( "build/server/birds.tmp" ); // locked by each build
	ASSERT_TRUE ( vexLockFileSet ( sBeside, iLock, sError ) ) << sError.scstr ();
	m_tProgram.Shell ( "kill -CONT $(cat build/server/pid)" );
	vexSleepMsec ( 1500 );
	EXPECT_EQ ( "0 found\n", tServer.Ask ( "search tonight" ) );
	vexUnlockFileSet ( sBeside, iLock );
	const auto fnTaken = [&] { return tServer.Ask ( "search tonight" ).starts_with ( "1 found\n" ); };
	for ( int i = 0; i < 100 && !fnTaken (); i++ )
		vexSleepMsec ( 100 );
	EXPECT_TRUE ( fnTaken () );
}

/// Rows of both indexes go through one sorter.
TEST_F ( ExampleServer, HasTheSameColumnsInBothIndexes )
{
	const std::string sOwl =
		" found\n8 Tawny owl without prey\n9 Barn owl: Hunts mice over open fields on silent wings, "
		"and nests in church towers and barns.\n";
	std::string sConfig = m_tProgram.ReadText ( "examples/server.conf" );
	const auto fnInsert = [&] ( const char * sBefore, const char * sText )
	{ sConfig.insert ( sConfig.find ( sBefore ), sText ); };
	fnInsert ( "tsvpipe_field_string",
		"tsvpipe_attr_multi = months\ntsvpipe_attr_json = more\ntsvpipe_attr_multi_64 = seen\ntsvpipe_attr_bigint = "
		"ring\ntsvpipe_attr_float = price\ntsvpipe_attr_uint = wings\ntsvpipe_attr_string = latin\n" );
	fnInsert ( "\n\ttsvpipe_attr_multi",
		" | sed 's/\\t/\\t7,3,7\\t{\"a\":[1,\"x\"]}\\t6000000000,5\\t5000000000\\t0.5\\t9\\tstrix\\t/'" );
	m_tProgram.Write ( "examples/server.conf", sConfig );
	{
		// there is a live index without them
		ExampleServer_c tServer ( m_tProgram );
		EXPECT_EQ ( "done\n", tServer.Ask ( "replace 8 Tawny owl without prey" ) );
		EXPECT_EQ ( 0, Rotate ( "swallow" ) );
		EXPECT_EQ ( "2" + sOwl, tServer.Ask ( "search owl" ) );
	}
	const auto fnRefused = [&]
	{ return m_tProgram.ReadText ( "server.log" ).find ( "is not taken: attribute count" ) != std::string::npos; };
	EXPECT_TRUE ( fnRefused () );
	EXPECT_EQ ( 0, m_tProgram.Run ( "--quiet --config examples/server.conf birds" ).m_iStatus );
	EXPECT_EQ ( 1, WEXITSTATUS ( ExampleServer_c ( m_tProgram ).Stop ( 0 ) ) );
	m_tProgram.Shell ( "rm build/server/changes.* build/server/binlog.*" );
	for ( int i = 0; i < 2; i++ )
	{
		ExampleServer_c tServer ( m_tProgram );
		EXPECT_EQ ( "done\n", tServer.Ask ( "replace 8 Tawny owl without prey" ) );
		EXPECT_EQ ( "2" + sOwl, tServer.Ask ( "search owl" ) );
		EXPECT_EQ ( 0, Rotate ( "night" + std::to_string ( i ) ) );
	}
	EXPECT_FALSE ( fnRefused () );
}

/// Each document is found once at any time, while it changes, and moves from one index to the other. Ends with 0 when
/// this was so, and no change had to wait until nobody searches.
static int AskFromManyThreads ( const TestFolder_c & tFolder )
{
	static constexpr int CHANGES = 200;
	CVexString sError;
	CVexConfigParser tParser;
	vexSetLogger ( nullptr );
	if ( chdir ( tFolder.Folder ().c_str () ) || !vexInitCharsetAliasTable ( sError ) ||
		 !tParser.Parse ( "examples/server.conf" ) )
		return 2;
	Server_c tServer ( tParser.m_tConfig );
	// a change waits for a few searches, a starved one for thousands
	std::atomic<int> iSearchesLeft{ 2 * CHANGES * 1000 };
	std::atomic<int> iChanging{ 2 };
	std::atomic<bool> bWrong{ false };
	const auto fnSearch = [&]
	{
		while ( iChanging && !bWrong )
			for ( const std::string & sFound :
				{ tServer.Search ( "tawny owl" ), tServer.Search ( "church owl" ), tServer.Search ( "swift" ) } )
				bWrong = bWrong || !sFound.starts_with ( "1 found\n" ) || --iSearchesLeft < 0;
	};
	const auto fnChange = [&] ( uint64_t uID, const std::string & sText )
	{
		for ( int i = 0; i < CHANGES && !bWrong; i++ )
			bWrong = bWrong || tServer.Replace ( uID, sText + std::to_string ( i ) ) != "done\n";
		iChanging--;
	};
	{
		std::vector<std::jthread> dThreads;
		for ( int i = 0; i < 4; i++ )
			dThreads.emplace_back ( fnSearch );
		dThreads.emplace_back ( fnChange, 8, "Tawny owl " );
		dThreads.emplace_back ( fnChange, 9, "Church owl " );
	}
	return bWrong;
}

TEST_F ( ExampleServer, MayHaveManyThreads )
{
	const pid_t iServer = fork ();
	if ( !iServer )
		_exit ( AskFromManyThreads ( m_tProgram ) );
	int iStatus = -1;
	for ( int iNight = 1; !waitpid ( iServer, &iStatus, WNOHANG ); iNight++ )
		Rotate ( "night" + std::to_string ( iNight ) );
	EXPECT_EQ ( 0, iStatus );
}

/// Between any two steps that change names: the next start has the changes and the new files.
TEST_F ( ExampleServer, LosesNothingWhenItIsKilledWhileItTakesNewFiles )
{
#ifdef VEX_SANITIZED
	GTEST_SKIP () << "sanitizers report nonsense when their own calls end the process";
#endif
	std::ifstream tFaults ( VEX_SOURCE_DIR "/src/indexer/fail_nth.c" );
	ASSERT_TRUE ( m_tProgram.Compile ( "fail.so", { std::istreambuf_iterator<char> ( tFaults ), {} } ) );
	{
		ExampleServer_c tServer ( m_tProgram );
		EXPECT_EQ ( "done\n", tServer.Ask ( "replace 8 Tawny owl without prey" ) );
		EXPECT_EQ ( "done\n", tServer.Ask ( "delete 9" ) );
		EXPECT_EQ ( SIGKILL, tServer.Stop ( SIGKILL ) );
	}
	EXPECT_EQ ( 2, Rotate ( "tonight" ) );
	m_tProgram.Shell ( "mv build/server before" );
	int iStatus = SIGKILL;
	for ( int iStep = 1; iStatus == SIGKILL; iStep++ )
	{
		m_tProgram.Shell ( "rm -rf build/server && cp -r before build/server" );
		iStatus = ExampleServer_c ( m_tProgram,
			"LD_PRELOAD=./fail.so FAIL_MODE=kill FAIL_CALLS=rename,unlink FAIL_AT=" + std::to_string ( iStep ) )
					  .Stop ( 0 );
		ExampleServer_c tServer ( m_tProgram );
		EXPECT_EQ ( "1 found\n8 Tawny owl without prey\n", tServer.Ask ( "search owl" ) ) << iStep;
		EXPECT_EQ ( "1 found\n", tServer.Ask ( "search tonight" ).substr ( 0, 8 ) ) << iStep;
		tServer.Stop ( SIGKILL );
	}
	EXPECT_EQ ( 0, iStatus );
}

/// Whatever it has answered is there after a kill, before, during and behind the change to new files.
TEST_F ( ExampleServer, KeepsAllWhenItIsKilledBesideARotation )
{
	std::mt19937 tRandom ( 1 );
	std::map<int, std::string> hTexts; // what was answered; empty for deleted ones
	for ( int iNight = 1; iNight <= 12; iNight++ )
	{
		const std::string sNight = "night" + std::to_string ( iNight );
		ExampleServer_c tServer ( m_tProgram );
		std::atomic<bool> bRotated{ false };
		std::thread tIndexer (
			[&]
			{
				Rotate ( sNight );
				bRotated = true;
			} );
		// now and then before the new files are there, else while the server takes them, or soon after
		const int iChanges = iNight % 4 ? INT_MAX : int ( tRandom () % 100 );
		for ( int i = 0; i < iChanges && !bRotated; i++ )
		{
			const int iID = 2 + int ( tRandom () % 40 );
			const std::string sText = tRandom () % 4 ? "word" + std::to_string ( tRandom () % 1000 ) : "";
			EXPECT_EQ ( "done\n", tServer.Ask ( sText.empty () ? "delete " + std::to_string ( iID )
															   : "replace " + std::to_string ( iID ) + " " + sText ) );
			hTexts[iID] = sText;
		}
		usleep ( tRandom () % 4000 );
		EXPECT_EQ ( SIGKILL, tServer.Stop ( SIGKILL ) );
		tIndexer.join ();

		ExampleServer_c tAfter ( m_tProgram );
		EXPECT_EQ ( "1 found\n1 " + sNight, tAfter.Ask ( "search " + sNight ).substr ( 0, 10 + sNight.size () ) );
		for ( const auto & [iID, sText] : hTexts )
			if ( !sText.empty () )
				EXPECT_NE ( std::string::npos,
					tAfter.Ask ( "search " + sText ).find ( "\n" + std::to_string ( iID ) + " " + sText + "\n" ) );
		EXPECT_EQ ( 0, tAfter.Stop ( 0 ) );
	}
}
