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

	/// For AskAndEnd().
	[[nodiscard]] bool PrepareEnds () const
	{
		return Compile ( "end.so", R"(
#define _GNU_SOURCE
#include <dlfcn.h>
#include <stdlib.h>
#include <unistd.h>
static void Step () { static long n; const char * s = getenv ( "END_AT" ); if ( s && ++n == atol ( s ) ) _exit ( 9 ); }
#define CALL(type, name, args, pass) type name args { Step (); return ( (type (*) args) dlsym ( RTLD_NEXT, #name ) ) pass; }
CALL ( ssize_t, write, ( int f, const void * p, size_t n ), ( f, p, n ) )
CALL ( ssize_t, pwrite, ( int f, const void * p, size_t n, off_t o ), ( f, p, n, o ) )
CALL ( ssize_t, pwrite64, ( int f, const void * p, size_t n, off_t o ), ( f, p, n, o ) )
CALL ( int, rename, ( const char * a, const char * b ), ( a, b ) )
CALL ( int, unlink, ( const char * a ), ( a ) )
CALL ( int, fsync, ( int f ), ( f ) )
)" );
	}
	/// The same, but the probe ends without a farewell before its n-th call that changes files. Says whether it did.
	std::string AskAndEnd ( const std::string & sRequests, int iStep, bool & bEnded ) const
	{
		Write ( "requests", sRequests );
		bEnded =
			Shell ( "ASAN_OPTIONS=verify_asan_link_order=0 LD_PRELOAD=./end.so END_AT=" + std::to_string ( iStep ) +
					" " VEX_BINARY_DIR "/probe x.conf <requests >answers 2>log" ) != 0;
		return ReadText ( "answers" );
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
