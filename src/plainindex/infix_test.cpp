/*
 * Builds infix files with the real builder, then looks parts of words up in them. InfixTest_t
 * writes the file in its constructor, loads it whole and parses its table of blocks, so that Find
 * can take the two steps of a lookup: cut the infix, then search for it. One test compares the
 * answers with sets worked out from the words themselves, the other damages the data and keeps
 * looking.
 */
#include "base/test_folder.h"
#include "base/utf8_text.h"
#include "base/writer.h"
#include "text/dictionary/infix_builder.h"

#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>

namespace
{
/// The infixes of a dictionary as a file has them.
struct InfixTest_t
{
	int m_iCodepointBytes;
	std::vector<uint8_t> m_dData;
	std::vector<std::string> m_dTexts;
	vex::Vector_T<InfixBlock_t> m_dBlocks;

	InfixTest_t ( int iCodepointBytes, const std::vector<std::string> & dWords, int64_t iMemory = 1 << 20 )
		: m_iCodepointBytes ( iCodepointBytes )
	{
		TestFolder_c tFolder;
		CVexString sError;
		CVexWriter tWriter;
		EXPECT_TRUE ( tWriter.OpenFile ( tFolder.Path ( "infixes" ), sError ) );
		CVexAutofile tFile ( tFolder.Path ( "temp" ), O_RDWR | O_CREAT, sError );
		int64_t iOffset = 0;
		CVexWriter tTemp;
		tTemp.SetFile ( tFile, &iOffset, sError );
		std::unique_ptr<IVexInfixBuilder> pBuilder (
			vexCreateInfixBuilder ( iCodepointBytes, { tTemp, tFile.GetFD (), &iOffset, iMemory }, sError ) );
		// Words 0 to 63 belong to checkpoint 1, words 64 to 127 to checkpoint 2. The random test
		// works out its expected numbers by the same rule.
		for ( size_t i = 0; i < dWords.size (); i++ )
			pBuilder->AddWord (
				(const uint8_t *)dWords[i].c_str (), int ( dWords[i].size () ), int ( i / 64 + 1 ), false );
		EXPECT_TRUE ( pBuilder->SaveEntries ( tWriter, sError ) ) << sError.scstr ();
		const int64_t iTable = pBuilder->SaveEntryBlocks ( tWriter );
		EXPECT_TRUE ( tWriter.CloseFile () );

		m_dData = tFolder.Read ( "infixes" );
		const uint8_t * p = m_dData.data () + iTable;
		// Seven bits a byte, the highest first, and a set top bit says that more follow: 0x81 0x05
		// gives 1 * 128 + 5 = 133.
		const auto fnUnzip = [&p]
		{
			uint32_t uValue = 0;
			do
				uValue = uValue << 7 | ( *p & 0x7F );
			while ( *p++ & 0x80 );
			return uValue;
		};
		std::vector<uint32_t> dOffsets;
		for ( uint32_t i = fnUnzip (); i; i-- )
		{
			const int iLength = *p++;
			m_dTexts.emplace_back ( (const char *)p, iLength );
			p += iLength;
			dOffsets.push_back ( fnUnzip () );
		}
		// A second pass, because pointers from c_str () could go stale while m_dTexts still grows.
		for ( size_t i = 0; i < dOffsets.size (); i++ )
			m_dBlocks.Add ( { m_dTexts[i].c_str (), dOffsets[i] } );
	}
	std::set<uint32_t> Find ( const std::string & sInfix ) const
	{
		vex::Vector_T<uint32_t> dFound;
		const int iLength = vexGetInfixLength ( sInfix.c_str (), int ( sInfix.size () ), m_iCodepointBytes );
		const bool bFound = vexLookupInfixCheckpoints ( sInfix.c_str (), iLength, m_dData.data (),
			int64_t ( m_dData.size () ), m_dBlocks, m_iCodepointBytes, dFound );
		// A lookup that fails must not leave checkpoints behind.
		EXPECT_TRUE ( bFound || dFound.IsEmpty () );
		return { dFound.begin (), dFound.end () };
	}
};
} // namespace

TEST ( Infixes, FindTheBlocksOfEveryPartOfAWord )
{
	const std::vector<std::string> dAlphabets[] = {
		{ "a", "b", "c", "d", "e" }, { "a", "b", "ж", "ы", "я" }, { "a", "ж", "中", "文", "字" } };
	for ( int iBytes = 1; iBytes <= 3; iBytes++ )
	{
		const std::vector<std::string> & dAlphabet = dAlphabets[iBytes - 1];
		std::mt19937 tRandom ( 1 );
		std::set<std::vector<std::string>> dWords;
		while ( dWords.size () < 1000 )
		{
			std::vector<std::string> dWord ( 1 + tRandom () % 9 );
			for ( std::string & sChar : dWord )
				sChar = dAlphabet[tRandom () % dAlphabet.size ()];
			dWords.insert ( dWord );
		}

		std::vector<std::string> dTexts;
		std::map<std::string, std::set<uint32_t>> hExpected;
		for ( const auto & dWord : dWords )
		{
			const uint32_t uCheckpoint = uint32_t ( dTexts.size () / 64 + 1 );
			std::string sText;
			for ( size_t i = 0; i < dWord.size (); i++ )
			{
				sText += dWord[i];
				std::string sInfix = dWord[i];
				// Gives the parts of two to six characters that start at this position: "abc" adds
				// "ab" and "abc" from the first and "bc" from the second.
				for ( size_t j = i + 1; j < std::min ( i + 6, dWord.size () ); j++ )
					hExpected[sInfix += dWord[j]].insert ( uCheckpoint );
			}
			// as of a word that is too long for the dictionary
			if ( iBytes > 1 && dTexts.size () % 9 == 0 )
				sText += "\xD0";
			dTexts.push_back ( sText );
		}
		const InfixTest_t tInfixes ( iBytes, dTexts );
		for ( const auto & [sInfix, dCheckpoints] : hExpected )
			ASSERT_EQ ( dCheckpoints, tInfixes.Find ( sInfix ) ) << sInfix;
		for ( const char * sInfix : { "A", "ab0", "zz", "\xFF\xFF" } )
			EXPECT_TRUE ( tInfixes.Find ( sInfix ).empty () ) << sInfix;
		// nearly every word goes to the temporary file on its own
		EXPECT_TRUE ( tInfixes.m_dData == InfixTest_t ( iBytes, dTexts, 0 ).m_dData ) << iBytes;
	}
	// a part that no key has room for is found by its beginning
	const std::string sLong = "😀😁😂😃😄😅";
	// Six characters of four bytes make 24 bytes, more than the 20 of a key, so Find asks for no
	// more than the first five.
	EXPECT_EQ ( std::set<uint32_t> ( { 1 } ), InfixTest_t ( 3, { sLong } ).Find ( sLong ) );
}

TEST ( Infixes, SurviveDamagedFiles )
{
	std::vector<std::string> dWords;
	for ( int i = 0; i < 300; i++ )
		dWords.push_back ( "слово" + std::to_string ( i * 37 ) );
	InfixTest_t tInfixes ( 2, dWords );
	const std::vector<uint8_t> dWhole = tInfixes.m_dData;
	std::mt19937 tRandom ( 1 );
	for ( int i = 0; i < 20000; i++ )
	{
		tInfixes.m_dData = dWhole;
		tInfixes.m_dData.resize ( 1 + tRandom () % dWhole.size () );
		// Asks for the spare capacity to be given back, so that a read past the cut end leaves the
		// allocation and a memory checker can notice it.
		tInfixes.m_dData.shrink_to_fit ();
		for ( int j = 0; j < 3; j++ )
			tInfixes.m_dData[tRandom () % tInfixes.m_dData.size ()] = uint8_t ( tRandom () );
		// The answer itself is not compared, since damaged bytes may change it. The table of
		// blocks stays whole, so its offsets can also point past the data that is left.
		tInfixes.Find ( i % 2 ? "во1" : "ово29" );
	}
}
