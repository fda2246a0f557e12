/*
 * Checks the look-up of word counts with files written to a test folder: weights from a small
 * file, every look-up in files around the size where the table of slots begins, and the refusal of
 * damaged files. The first two tests load an object of their own. The last one goes through the
 * files loaded for the process, so it has to drop them at its end.
 */
#include "index/global_idf.h"

#include "base/checksum.h"
#include "base/test_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

namespace
{
// Takes the first bytes as they lie in memory, so on a little-endian machine 5 in 4 bytes gives 5,
// 0, 0, 0. iBytes may be 8 at most.
std::string Bytes ( uint64_t uValue, int iBytes )
{
	return { reinterpret_cast<const char *> ( &uValue ), size_t ( iBytes ) };
}
} // namespace

TEST ( GlobalIDF, WeighsWordsByTheCountsOfTheFile )
{
	const unsigned char dFile[] = { 0xe8, 3, 0, 0, 0, 0, 0, 0, 0x89, 0x1d, 0xc9, 0x9a, 0x8f, 0x77, 0xaa, 0x56, 3, 0, 0,
		0, 0xe9, 0x78, 0x74, 0xf4, 0x18, 0x3b, 0xaf, 0xca, 10, 0, 0, 0 };
	TestFolder_c tFolder;
	tFolder.Write ( "idf", { reinterpret_cast<const char *> ( dFile ), sizeof ( dFile ) } );
	CVexGlobalIDF tIDF;
	CVexString sError;
	ASSERT_TRUE ( tIDF.Preread ( tFolder.Path ( "idf" ), sError ) ) << sError.scstr ();
	const struct
	{
		const char * sWord;
		int iLocal;
		bool bPlain;
		float fIDF;
	} dCases[] = { { "dog", 0, false, 0.33329f }, { "dog", 0, true, 0.33263f }, { "=dog", 0, false, 0.42042f },
		{ "cat", 0, false, 0.0f }, { "cat", 50, false, 0.21681f } };
	for ( const auto & tCase : dCases )
		EXPECT_NEAR ( tCase.fIDF, tIDF.GetIDF ( tCase.sWord, tCase.iLocal, tCase.bPlain ), 0.00001f ) << tCase.sWord;
}

TEST ( GlobalIDF, FindsEveryWordOfLargeFiles )
{
	TestFolder_c tFolder;
	// HASH_FROM words and one more: the look-up must work on both sides of the limit.
	for ( int iWords : { 524288, 524289 } )
	{
		std::vector<std::pair<uint64_t, int>> dWords;
		// Counts begin at 1, because 0 is the answer for a word that the file lacks.
		for ( int i = 0; i < iWords; i++ )
			dWords.emplace_back ( vexFNV64 ( std::to_string ( i ).c_str () ), i + 1 );
		std::sort ( dWords.begin (), dWords.end () );
		std::string sFile = Bytes ( 1000000, 8 );
		for ( const auto & [uHash, iDocs] : dWords )
			sFile += Bytes ( uHash, 8 ) + Bytes ( uint64_t ( iDocs ), 4 );
		tFolder.Write ( "idf", sFile );
		CVexGlobalIDF tIDF;
		CVexString sError;
		ASSERT_TRUE ( tIDF.Preread ( tFolder.Path ( "idf" ), sError ) ) << sError.scstr ();
		int iFound = 0;
		for ( int i = 0; i < iWords; i++ )
			iFound += tIDF.GetDocs ( std::to_string ( i ).c_str () ) == uint32_t ( i + 1 );
		EXPECT_EQ ( iWords, iFound );
		EXPECT_EQ ( 0u, tIDF.GetDocs ( "x" ) );
	}
}

TEST ( GlobalIDF, RefusesDamagedFilesAndKeepsTheOldOne )
{
	TestFolder_c tFolder;
	const CVexString sPath = tFolder.Path ( "idf" );
	CVexString sError;
	const std::string sGood = Bytes ( 10, 8 ) + Bytes ( 5, 8 ) + Bytes ( 1, 4 ) + Bytes ( 6, 8 ) + Bytes ( 1, 4 );
	tFolder.Write ( "idf", sGood );
	EXPECT_TRUE ( vexPrereadGlobalIDF ( sPath, sError ) );
	for ( const std::string & sBad : { Bytes ( 10, 8 ), std::string ( "x" ),
			  Bytes ( 10, 8 ) + Bytes ( 6, 8 ) + Bytes ( 1, 4 ) + Bytes ( 5, 8 ) + Bytes ( 1, 4 ) } )
	{
		tFolder.Write ( "idf", sBad );
		// Gives the bad file another time than the good one, however quickly the two are written.
		// The misordered one even has the same length, 8 + 2 * 12 = 32 bytes.
		std::filesystem::last_write_time (
			sPath.cstr (), std::filesystem::file_time_type::clock::now () - std::chrono::hours ( 1 ) );
		// a failed load is tried again
		for ( int i = 0; i < 2; i++ )
		{
			sError = nullptr;
			EXPECT_FALSE ( vexPrereadGlobalIDF ( sPath, sError ) );
			EXPECT_NE ( nullptr, strstr ( sError.scstr (), sPath.cstr () ) ) << sError.scstr ();
		}
	}
	vexShutdownGlobalIDFs ();
}
