// The example of stored queries as a user runs it, and killed.

#include "indexer/example_process.h"
#include "indexer/test_program.h"

#include <fstream>
#include <sstream>

namespace
{
// A folder of its own for each test, with a copy of the examples, so that queries stored by one
// test are not there for the next. A skip or a failed assertion in SetUp keeps the test body from
// running.
class ExampleAlerts : public testing::Test
{
protected:
	const TestFolder_c m_tFolder{};

	void SetUp () override
	{
		if ( !std::filesystem::exists ( VEX_BINARY_DIR "/alerts" ) )
			GTEST_SKIP () << "left out where another project takes in the engine";
		ASSERT_EQ ( 0, m_tFolder.Shell ( "cp -r " VEX_SOURCE_DIR "/examples . && mkdir -p build/alerts" ) );
	}
};
} // namespace

TEST_F ( ExampleAlerts, AnswersAsTheManualSays )
{
	ExampleProcess_c tAlerts ( m_tFolder, "alerts", "" );
	std::ifstream tManual ( VEX_SOURCE_DIR "/SEARCHING.md" );
	std::string sLine;
	// Stops at the command that starts the program in the manual. What follows, up to the closing
	// fence, is the session.
	while ( std::getline ( tManual, sLine ) && !sLine.ends_with ( "alerts examples/alerts.conf" ) )
		;
	std::string sManual;
	std::string sSession;
	while ( std::getline ( tManual, sLine ) && sLine != "```" )
	{
		// Every line goes into sManual, but sSession gets only requests and real answers. The two
		// are equal only if each other line of the manual is what the program printed.
		sManual += sLine + '\n';
		if ( sLine.starts_with ( "store " ) || sLine.starts_with ( "match " ) || sLine.starts_with ( "delete " ) )
			sSession += sLine + '\n' + tAlerts.Ask ( sLine );
	}
	// If the command were missing from the manual, both texts would be empty and equal.
	EXPECT_NE ( "", sSession );
	EXPECT_EQ ( sManual, sSession );
}

TEST_F ( ExampleAlerts, StoresWhatCanMatch )
{
	static constexpr char USAGE[] = "store QUERY, match TEXT, or delete NUMBER\n";
	static constexpr char NO_WORDS[] = "failed: the query has no words\n";
	ExampleProcess_c tAlerts ( m_tFolder, "alerts", "" );
	// One process answers all of these in order, so the numbers depend on the cases before.
	// Refused requests use up no number, and a deleted one is not given out again: after 1 and 2,
	// and with 1 deleted, the next query is 3. A carriage return at the end of a request is
	// dropped, as the listing of query 2 shows.
	const struct
	{
		std::string m_sRequest;
		const char * m_sAnswer;
	} dCases[] = {
		{ "store owl* -barn", "stored 1\n" },
		{ "store \"barn owl\" | =hawks\r", "stored 2\n" },
		{ "match store Owls", "1 match\n1 owl* -barn\n" },
		{ "match The hawks, a barn\r", "1 match\n2 \"barn owl\" | =hawks\n" },
		{ "match hawk", "0 match\n" },
		{ "match", "0 match\n" },
		{ "store", NO_WORDS },
		{ "store , *", NO_WORDS },
		{ "store (owl", "failed: syntax error, unexpected $end near ''\n" },
		{ "store -owl", "failed: query error: query is non-computable (single NOT operator)\n" },
		{ "store " + std::string ( 10001, 'a' ), "failed: a query has up to 10000 bytes\n" },
		{ "delete 3", "failed: no query has this number\n" },
		{ "delete 1x", USAGE },
		{ "delete", USAGE },
		{ "", USAGE },
		{ "delete 1\r", "done\n" },
		{ "match owls", "0 match\n" },
		{ "store owl", "stored 3\n" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.m_sAnswer, tAlerts.Ask ( tCase.m_sRequest ) ) << tCase.m_sRequest;
	EXPECT_EQ ( 0, tAlerts.Stop ( 0 ) );
}

TEST_F ( ExampleAlerts, HasAllQueriesAgainHoweverItEnded )
{
	std::string sMatches;
	int iQueries = 0;
	// Each round starts the program anew in the same folder and adds two queries, so the second
	// round has to find four and the last one ten. A round follows each kind of ending, and 0
	// stands for an end without a signal.
	for ( int iSignal : { SIGKILL, SIGTERM, 0, SIGKILL, 0 } )
	{
		ExampleProcess_c tAlerts ( m_tFolder, "alerts", "" );
		for ( int i = 0; i < 2; i++ )
		{
			const std::string sNumber = std::to_string ( ++iQueries );
			EXPECT_EQ ( "stored " + sNumber + "\n", tAlerts.Ask ( "store owl | w" + sNumber ) );
			sMatches += sNumber + " owl | w" + sNumber + "\n";
		}
		EXPECT_EQ ( std::to_string ( iQueries ) + " match\n" + sMatches, tAlerts.Ask ( "match owl" ) );
		EXPECT_EQ ( iSignal, tAlerts.Stop ( iSignal ) );
	}
}

TEST_F ( ExampleAlerts, StoresNothingThatTheDiskRefuses )
{
	int iStored = 0;
	{
		// With the signal ignored, a write past 1000 bytes fails with an error that the program
		// can report, instead of ending it.
		ExampleProcess_c tAlerts ( m_tFolder, "alerts", "--ignore-signal=XFSZ prlimit --fsize=1000" );
		while ( tAlerts.Ask ( "store owl" ) == "stored " + std::to_string ( iStored + 1 ) + "\n" )
			iStored++;
		EXPECT_EQ ( "failed: index 'alerts': the write-ahead log can't be written\n", tAlerts.Ask ( "store owl" ) );
		// Killed, it can't tidy up on its way out, so the next start has only what was on disk.
		EXPECT_EQ ( SIGKILL, tAlerts.Stop ( SIGKILL ) );
	}
	EXPECT_LT ( 0, iStored );
	ExampleProcess_c tAlerts ( m_tFolder, "alerts", "" );
	// Without the limit, exactly the confirmed queries are back: none is lost, and no refused one
	// turns up.
	EXPECT_TRUE ( tAlerts.Ask ( "match owl" ).starts_with ( std::to_string ( iStored ) + " match\n" ) );
}
