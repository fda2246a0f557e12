// SEARCHING.md is right: each example in its tables finds what stands beside it, on the sample documents.

#include "indexer/test_program.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

namespace
{
/// The cells of a row of a table. A bar behind a backslash belongs to its cell.
std::vector<std::string> SplitRow ( const std::string & sLine )
{
	std::vector<std::string> dCells;
	for ( size_t i = 0; i < sLine.size (); i++ )
		if ( sLine[i] == '|' )
			dCells.emplace_back ();
		else if ( !dCells.empty () )
			dCells.back () += sLine[i] == '\\' && sLine[i + 1] == '|' ? sLine[++i] : sLine[i];
	for ( std::string & sCell : dCells )
	{
		const size_t iBegin = sCell.find_first_not_of ( ' ' );
		sCell = iBegin == std::string::npos ? "" : sCell.substr ( iBegin, sCell.find_last_not_of ( ' ' ) + 1 - iBegin );
	}
	return dCells;
}

/// What stands between backquotes.
std::vector<std::string> Examples ( const std::string & sCell )
{
	std::vector<std::string> dExamples;
	for ( size_t iBegin = sCell.find ( '`' ); iBegin != std::string::npos; iBegin = sCell.find ( '`', iBegin ) )
	{
		const size_t iEnd = sCell.find ( '`', iBegin + 1 );
		dExamples.push_back ( sCell.substr ( iBegin + 1, iEnd - iBegin - 1 ) );
		iBegin = iEnd + 1;
	}
	return dExamples;
}

class Manual : public testing::Test
{
protected:
	const TestProgram_c m_tProgram;

	void SetUp () override { BuildExample ( m_tProgram, "indexer.conf" ); }

	/// The lines behind the first one, which has their number.
	std::vector<std::string> Search ( const std::string & sArguments ) const
	{
		const int iStatus =
			m_tProgram.Shell ( VEX_BINARY_DIR "/search build/demo/birds " + sArguments + " >out 2>err" );
		EXPECT_EQ ( 0, iStatus ) << sArguments << ": " << m_tProgram.ReadText ( "err" );
		std::istringstream tOut ( m_tProgram.ReadText ( "out" ) );
		std::vector<std::string> dLines;
		for ( std::string sLine; std::getline ( tOut, sLine ); )
			dLines.push_back ( sLine );
		if ( !dLines.empty () )
			dLines.erase ( dLines.begin () );
		return dLines;
	}
	std::string FoundIds ( const std::string & sArguments ) const
	{
		std::string sIds;
		for ( const std::string & sLine : Search ( sArguments ) )
			sIds += ( sIds.empty () ? "" : " " ) + std::to_string ( atoi ( sLine.c_str () ) );
		return sIds;
	}
	static std::string Quote ( std::string sText )
	{
		for ( size_t i = 0; ( i = sText.find ( '\'', i ) ) != std::string::npos; i += 4 )
			sText.replace ( i, 1, "'\\''" );
		return "'" + sText + "'";
	}
};
} // namespace

TEST_F ( Manual, FindsWhatItSays )
{
	std::ifstream tManual ( VEX_SOURCE_DIR "/SEARCHING.md" );
	std::string sTable; // the head of its first column
	int iChecked = 0;
	for ( std::string sLine; std::getline ( tManual, sLine ); )
	{
		const std::vector<std::string> dCells = SplitRow ( sLine );
		if ( dCells.size () < 3 )
		{
			sTable.clear ();
			continue;
		}
		if ( sTable.empty () )
			sTable = dCells[0];
		for ( const std::string & sExample : Examples ( dCells[0] ) )
		{
			std::string sFound;
			if ( sTable == "Query" )
				sFound = FoundIds ( Quote ( sExample ) );
			else if ( sTable == "Option" )
				sFound = FoundIds ( "'' " + sExample );
			else if ( sTable == "Expression" )
			{
				const std::vector<std::string> dLines = Search ( "'barn owl' " + Quote ( "select=" + sExample ) );
				ASSERT_EQ ( 1u, dLines.size () ) << sExample;
				sFound = "`" + dLines[0].substr ( std::min<size_t> ( 8, dLines[0].size () ) ) + "`";
			}
			else
				continue;
			// times and the like have no result that stays
			if ( dCells[1].empty () )
				continue;
			EXPECT_EQ ( dCells[1], sFound ) << sExample;
			iChecked++;
		}
	}
	EXPECT_LT ( 70, iChecked );
}

/// The lines of C++ are those of an example, which other tests run.
TEST ( ManualLines, StandInAnExample )
{
	const auto fnRead = [] ( const char * sPath )
	{
		std::stringstream tText;
		tText << std::ifstream ( sPath ).rdbuf ();
		return tText.str ();
	};
	const std::string sManual = fnRead ( VEX_SOURCE_DIR "/SEARCHING.md" );
	const std::string sExample = fnRead ( VEX_SOURCE_DIR "/examples/server.cpp" );
	static constexpr std::string_view BEGIN = "```cpp\n";
	size_t iBegin = sManual.find ( BEGIN );
	ASSERT_NE ( std::string::npos, iBegin );
	for ( ; iBegin != std::string::npos; iBegin = sManual.find ( BEGIN, iBegin ) )
	{
		iBegin += BEGIN.size ();
		const std::string sLines = sManual.substr ( iBegin, sManual.find ( "```", iBegin ) - iBegin );
		EXPECT_NE ( std::string::npos, sExample.find ( sLines ) ) << sLines;
	}
}
