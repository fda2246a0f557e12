// The example server as a user runs it: a real process that is asked, gets new files from indexer --rotate, and is
// killed.

#include "indexer/test_program.h"

#include <climits>
#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <unistd.h>

namespace
{
class ExampleServer_c
{
public:
	/// In the folder of the test, which has the examples.
	explicit ExampleServer_c ( const TestFolder_c & tFolder )
	{
		int dIn[2], dOut[2];
		if ( pipe2 ( dIn, O_CLOEXEC ) || pipe2 ( dOut, O_CLOEXEC ) )
			abort ();
		m_iPid = fork ();
		if ( !m_iPid )
		{
			dup2 ( dIn[0], STDIN_FILENO );
			dup2 ( dOut[1], STDOUT_FILENO );
			if ( !chdir ( tFolder.Folder ().c_str () ) )
				execl ( VEX_BINARY_DIR "/server", "server", "examples/server.conf", nullptr );
			_exit ( 127 );
		}
		close ( dIn[0] );
		close ( dOut[1] );
		m_fpIn = fdopen ( dIn[1], "w" );
		m_fpOut = fdopen ( dOut[0], "r" );
	}
	~ExampleServer_c () { Stop ( 0 ); }

	/// The answer; of a search the lines behind the number as well.
	std::string Ask ( const std::string & sRequest )
	{
		fprintf ( m_fpIn, "%s\n", sRequest.c_str () );
		fflush ( m_fpIn );
		std::string sAnswer = ReadLine ();
		if ( sAnswer.ends_with ( " found\n" ) )
			for ( int i = std::min ( atoi ( sAnswer.c_str () ), 20 ); i > 0; i-- )
				sAnswer += ReadLine ();
		return sAnswer;
	}
	/// Kills it, or lets it end with its input. Returns what waitpid() says.
	int Stop ( int iSignal )
	{
		int iStatus = 0;
		if ( !m_fpIn )
			return iStatus;
		if ( iSignal )
			kill ( m_iPid, iSignal );
		fclose ( std::exchange ( m_fpIn, nullptr ) );
		while ( fgetc ( m_fpOut ) != EOF )
			;
		fclose ( m_fpOut );
		waitpid ( m_iPid, &iStatus, 0 );
		return iStatus;
	}

private:
	pid_t m_iPid;
	FILE * m_fpIn;
	FILE * m_fpOut;

	std::string ReadLine ()
	{
		char sLine[1000];
		while ( fgets ( sLine, sizeof ( sLine ), m_fpOut ) )
			if ( strncmp ( sLine, "WARNING: ", 9 ) != 0 ) // the log of the engine
				return sLine;
		return "";
	}
};

class ExampleServer : public testing::Test
{
protected:
	const TestProgram_c m_tProgram;

	void SetUp () override
	{
		if ( !std::filesystem::exists ( VEX_BINARY_DIR "/server" ) )
			GTEST_SKIP () << "left out where another project takes in the engine";
		ASSERT_EQ ( 0, m_tProgram.Shell ( "cp -r " VEX_SOURCE_DIR "/examples . && mkdir -p build/server" ) );
		ASSERT_EQ ( 0, m_tProgram.Run ( "--quiet --config examples/server.conf birds" ).m_iStatus );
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
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.sAnswer, tServer.Ask ( tCase.sRequest ) ) << tCase.sRequest;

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

/// Whatever it has answered is there after a kill, before, during and behind the change to new files.
TEST_F ( ExampleServer, KeepsAllWhenItIsKilledBesideARotation )
{
	std::mt19937 tRandom ( 1 );
	std::map<int, std::string> hTexts; // what was answered; empty for deleted ones
	for ( int iNight = 1; iNight <= 12; iNight++ )
	{
		const std::string sNight = "night" + std::to_string ( iNight );
		ExampleServer_c tServer ( m_tProgram );
		m_tProgram.Shell ( "sed -i '1s/\t[a-z0-9]* */\t" + sNight + " /i' examples/birds.tsv" );
		ASSERT_EQ (
			0, m_tProgram.Shell ( "( " VEX_BINARY_DIR "/indexer --quiet --config examples/server.conf --rotate birds; "
								  "echo $? >rotated ) & " ) );
		// now and then before the new files are there, else while the server takes them, or soon after
		const int iChanges = iNight % 4 ? INT_MAX : int ( tRandom () % 100 );
		for ( int i = 0; i < iChanges && !std::filesystem::exists ( m_tProgram.Path ( "rotated" ).cstr () ); i++ )
		{
			const int iID = 2 + int ( tRandom () % 40 );
			const std::string sText = tRandom () % 4 ? "word" + std::to_string ( tRandom () % 1000 ) : "";
			ASSERT_EQ ( "done\n", tServer.Ask ( sText.empty () ? "delete " + std::to_string ( iID )
															   : "replace " + std::to_string ( iID ) + " " + sText ) );
			hTexts[iID] = sText;
		}
		usleep ( tRandom () % 4000 );
		EXPECT_EQ ( SIGKILL, tServer.Stop ( SIGKILL ) );
		m_tProgram.Shell ( "while [ ! -s rotated ]; do sleep 0.01; done; rm rotated" );

		ExampleServer_c tAfter ( m_tProgram );
		EXPECT_EQ ( "1 found\n1 " + sNight, tAfter.Ask ( "search " + sNight ).substr ( 0, 10 + sNight.size () ) );
		for ( const auto & [iID, sText] : hTexts )
			if ( !sText.empty () )
				EXPECT_NE ( std::string::npos,
					tAfter.Ask ( "search " + sText ).find ( "\n" + std::to_string ( iID ) + " " + sText + "\n" ) );
		EXPECT_EQ ( 0, tAfter.Stop ( 0 ) );
	}
}
