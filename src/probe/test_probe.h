// Whole searches for tests: the real probe, asked in a fresh folder about indexes that the real indexer built there.

#pragma once

#include "indexer/test_program.h"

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
};
