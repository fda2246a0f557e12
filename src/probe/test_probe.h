// Whole searches for tests: the real probe, asked in a fresh folder about indexes that the real indexer built there.

#pragma once

#include "indexer/test_program.h"

#include <sstream>

class TestProbe_c : public TestProgram_c
{
public:
	/// One request a line; the answers come one a line as well. A probe that ends with a status says so last.
	std::string Ask ( const std::string & sRequests ) const
	{
		Write ( "requests", sRequests );
		const int iStatus = Shell ( VEX_BINARY_DIR "/probe x.conf <requests >answers 2>log" );
		return ReadText ( "answers" ) +
			   ( iStatus ? "status " + std::to_string ( iStatus ) + "\n" + ReadText ( "log" ) : "" );
	}

	/// Requests and shell commands in turn: a command runs when all requests before it are answered. The file "pid" has
	/// the process's id.
	std::string AskInSteps ( const std::vector<std::string> & dSteps ) const
	{
		std::string sScript = "Answered () { for i in $( seq 3000 ); do [ $( wc -l <answers ) -ge $1 ] && break; "
							  "sleep 0.01; done; }\n";
		int64_t iRequests = 0;
		for ( size_t i = 0; i < dSteps.size (); i++ )
			if ( i % 2 )
				sScript += "Answered " + std::to_string ( iRequests ) + "\n" + dSteps[i] + "\n";
			else
			{
				Write ( "requests" + std::to_string ( i ), dSteps[i] );
				sScript += "cat requests" + std::to_string ( i ) + "\n";
				iRequests += std::count ( dSteps[i].begin (), dSteps[i].end (), '\n' );
			}
		Write ( "script", sScript );
		Shell ( ">answers; sh script | sh -c 'echo $$ >pid; exec " VEX_BINARY_DIR "/probe x.conf >answers 2>log'" );
		return ReadText ( "answers" );
	}
	/// The server is killed behind the last answer.
	std::string AskAndKill ( const std::string & sRequests ) const
	{
		return AskInSteps ( { sRequests, "kill -9 $( cat pid )" } );
	}

	/// For the next two.
	[[nodiscard]] bool PrepareFaults () const
	{
		return !Shell ( "cc -shared -fPIC -o fail_nth.so " VEX_SOURCE_DIR "/src/indexer/fail_nth.c" );
	}
	/// The same with faults, which variables of fail_nth.c choose. Says what Shell() returned.
	std::string AskWithFaults ( const std::string & sRequests, const std::string & sFaults, int & iStatus ) const
	{
		Write ( "requests", sRequests );
		iStatus = Shell ( "ASAN_OPTIONS=verify_asan_link_order=0 LD_PRELOAD=./fail_nth.so " + sFaults +
						  " " VEX_BINARY_DIR "/probe x.conf <requests >answers 2>log" );
		return ReadText ( "answers" );
	}
	/// How many calls change files, when none fails.
	int CountChanges ( const std::string & sRequests ) const
	{
		int iStatus;
		AskWithFaults ( sRequests, "FAIL_CALLS=changes FAIL_LOG=calls", iStatus );
		return iStatus ? 0 : atoi ( ReadText ( "calls" ).substr ( strlen ( "calls " ) ).c_str () );
	}
	/// The probe ends without a farewell at its n-th call that changes files. Says whether it did.
	std::string AskAndEnd ( const std::string & sRequests, int iStep, bool & bEnded ) const
	{
		int iStatus;
		const std::string sAnswers = AskWithFaults (
			sRequests, "FAIL_CALLS=changes FAIL_MODE=kill FAIL_AT=" + std::to_string ( iStep ), iStatus );
		bEnded = iStatus != 0;
		return sAnswers;
	}
};

inline std::vector<std::string> SplitLines ( const std::string & sText )
{
	std::vector<std::string> dLines;
	std::istringstream tText ( sText );
	for ( std::string sLine; std::getline ( tText, sLine ); )
		dLines.push_back ( sLine );
	return dLines;
}
