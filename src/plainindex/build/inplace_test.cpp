/*
 * Merges five runs by hand while garbage is written over the file from its beginning, and checks
 * that each value still reads as it was written. A round takes 4 bytes from each run and writes
 * 20, so the output soon passes the unread part of the first run and in the end covers all 400000
 * bytes of the original runs.
 */
#include "plainindex/build/inplace.h"

#include "base/file.h"
#include "base/test_folder.h"

#include <gtest/gtest.h>
#include <unistd.h>

TEST ( RunRelocator, KeepsEveryRunWhileItsPlaceIsWrittenOver )
{
	// runs far larger than their read buffers, so that moving them is the only way
	constexpr int WORDS = 20000;
	constexpr int RUNS = 5;
	TestFolder_c tFolder;
	CVexString sError;
	CVexAutofile tFile ( tFolder.Path ( "runs" ), O_RDWR | O_CREAT | O_TRUNC, sError );
	std::vector<uint32_t> dRun ( WORDS );
	vex::Vector_T<int64_t> dLengths;
	for ( uint32_t i = 0; i < RUNS; i++ )
	{
		// The value names its run and its place there, so data taken from a wrong spot cannot
		// pass.
		for ( uint32_t j = 0; j < WORDS; j++ )
			dRun[j] = i << 24 | j;
		ASSERT_TRUE ( vexWrite ( tFile.GetFD (), dRun.data (), WORDS * 4 ) );
		dLengths.Add ( WORDS * 4 );
	}

	SharedFile_t tShared{ tFile.GetFD () };
	RunSet_t dRuns;
	int64_t iEnd = vexOpenRuns ( dRuns, tShared, dLengths, 8192 );
	RunRelocator_c tRelocator ( tShared, dRuns, iEnd, 10000 );
	int64_t iOutput = 0;
	std::vector<uint8_t> dGarbage ( RUNS * 4, 0xEE );
	for ( uint32_t j = 0; j < WORDS; j++ )
	{
		for ( uint32_t i = 0; i < RUNS; i++ )
		{
			uint32_t uValue = 0;
			ASSERT_EQ ( CVexBin::BIN_READ_OK, dRuns[i]->ReadBytes ( &uValue, 4 ) );
			ASSERT_EQ ( i << 24 | j, uValue );
		}
		// Room comes first: the garbage would otherwise destroy values not yet read.
		ASSERT_TRUE ( tRelocator.MakeRoom ( iOutput + int64_t ( dGarbage.size () ), sError ) ) << sError.scstr ();
		// pwrite() leaves the descriptor's offset alone, on which the runs rely.
		ASSERT_EQ (
			ssize_t ( dGarbage.size () ), pwrite ( tFile.GetFD (), dGarbage.data (), dGarbage.size (), iOutput ) );
		iOutput += int64_t ( dGarbage.size () );
	}
}
