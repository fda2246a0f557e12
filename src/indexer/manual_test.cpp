// The manual is right: each example in the tables of SEARCHING.md finds what stands beside it, on the sample documents,
// the lines of RUNNING.md that take new files do so, and links lead somewhere.

#include "index/attr_update.h"
#include "index/packed_attrs.h"
#include "indexer/test_program.h"
#include "plainindex/update_arena.h"
#include "query/suggest.h"
#include "search/index_search.h"
#include "search/mark_text.h"
#include "sort/sorter_factory.h"
#include "text/charset_parser.h"

#include <fstream>
#include <gtest/gtest.h>
#include <regex>
#include <set>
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

std::string ReadSource ( const std::string & sName )
{
	std::ifstream tFile ( VEX_SOURCE_DIR "/" + sName );
	return { std::istreambuf_iterator<char> ( tFile ), {} };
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
	const TestProgram_c m_tProgram{};

	void SetUp () override { BuildExample ( m_tProgram, "indexer.conf" ); }

	std::unique_ptr<CVexIndex> OpenIndex ( const std::string & sName = "birds" ) const
	{
		CVexString sError;
		EXPECT_TRUE ( vexInitCharsetAliasTable ( sError ) );
		std::unique_ptr<CVexIndex> pIndex (
			vexCreateIndexPhrase ( sName.c_str (), m_tProgram.Path ( "build/demo/" + sName ).cstr () ) );
		EXPECT_TRUE ( pIndex->Prealloc ( false ) ) << pIndex->GetLastError ().scstr ();
		return pIndex;
	}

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

TEST_F ( Manual, ShowsWhatElseAnIndexTells )
{
	CVexString sError;
	CVexString sWarning;
	const std::unique_ptr<CVexIndex> pIndex = OpenIndex ();
	CVexIndex & tIndex = *pIndex;
	SuggestResult_t tSuggested;
	vex::Vector_T<CVexKeywordInfo> dWords;
	CVexAttrUpdate tUpdate;
	tUpdate.m_dAttributes.Add ( "wingspan" );
	tUpdate.m_dTypes.Add ( VEX_ATTR_INTEGER );
	tUpdate.m_dPool.Add ( 95 );
	tUpdate.m_dDocids.Add ( 9 );
	tUpdate.m_dRows.Add ( nullptr );
	tUpdate.m_dRowOffset.Add ( 0 );
	CVexQuery tQuery;
	tQuery.m_sQuery = "hunts mice";
	std::string sText = "It hunts mice.";
	std::vector<TextMark_t> dMarks;

	// did you mean "swallow"? Needs min_infix_len
	tIndex.GetSuggest ( { "swalow" }, tSuggested );
	// "hea" may become "heard" or "heaviest"
	tIndex.GetKeywords ( dWords, "hea*", {}, &sError );
	// new values, in place
	tIndex.UpdateAttributes ( tUpdate, -1, sError, sWarning );
	// weighs by how often the words occur
	tQuery.m_eRanker = VEX_RANK_WORDCOUNT;
	// where a text has the words that a query finds
	(void)vexMarkText ( tIndex, tQuery, sText, dMarks, sError );

	EXPECT_STREQ ( "swallow", tSuggested.GetText ( tSuggested.m_dMatched[0] ) );
	ASSERT_EQ ( 2, dWords.GetLength () );
	EXPECT_STREQ ( "=heard", dWords[0].m_sNormalized.cstr () );
	EXPECT_STREQ ( "=heaviest", dWords[1].m_sNormalized.cstr () );
	ASSERT_EQ ( 2u, dMarks.size () );
	EXPECT_EQ ( "mice", sText.substr ( dMarks[1].m_uStart, dMarks[1].m_uEnd - dMarks[1].m_uStart ) );

	CVexFilterSettings & tFilter = tQuery.m_dFilters.Add ();
	tFilter.m_sAttrName = "wingspan";
	tFilter.m_dValues.Add ( 95 );
	const std::pair<EVexRankMode, int> dWeights[] = {
		{ tQuery.m_eRanker, 2 }, { VEX_RANK_MATCHANY, 6 }, { VEX_RANK_FIELDMASK, 1 } };
	for ( const auto & [eRanker, iWeight] : dWeights )
	{
		tQuery.m_eRanker = eRanker;
		VexQueueSettings_t tSettings ( tQuery, tIndex.GetMatchSchema (), sError );
		const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		IVexMatchSorter * pBest = pSorter.get ();
		CVexQueryResult tResult;
		const KillListVector dNone;
		ASSERT_TRUE ( tIndex.MultiQuery ( &tQuery, &tResult, 1, &pBest, CVexMultiQueryArgs ( dNone, 1 ) ) );
		tResult.m_tSchema = *pSorter->GetSchema ();
		ASSERT_EQ ( 1, vexFlattenQueue ( pBest, &tResult, 0 ) );
		EXPECT_EQ ( iWeight, tResult.m_dMatches[0].m_iWeight ) << eRanker;
	}
}

TEST_F ( Manual, FillsSeveralSortersAtOnce )
{
	const std::unique_ptr<CVexIndex> pIndex = OpenIndex ();
	const CVexIndex & tIndex = *pIndex;
	CVexQuery tQuery;
	tQuery.m_sQuery = "tit | sparrow";
	tQuery.m_eSort = VEX_SORT_EXTENDED;
	tQuery.m_sSortBy = "name desc";
	CVexString sError;
	VexQueueSettings_t tSettings ( tQuery, tIndex.GetMatchSchema (), sError );
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	CVexQueryResult tResult;
	const KillListVector dNone;

	CVexQuery tFacet;
	tFacet.m_sGroupBy = "wingspan";
	VexQueueSettings_t tFacetSettings ( tFacet, tIndex.GetMatchSchema (), sError );
	const std::unique_ptr<IVexMatchSorter> pFacet ( vexCreateQueue ( tFacetSettings ) );
	IVexMatchSorter * dSorters[] = { pSorter.get (), pFacet.get () };
	tIndex.MultiQuery ( &tQuery, &tResult, 2, dSorters, CVexMultiQueryArgs ( dNone, 1 ) );

	EXPECT_STREQ ( "", tResult.m_sError.scstr () );
	std::string sFound;
	for ( IVexMatchSorter * pEach : dSorters )
	{
		CVexQueryResult tEach;
		tEach.m_tSchema = *pEach->GetSchema (); // the matches own what it says
		vexFlattenQueue ( pEach, &tEach, 0 );
		const CVexColumnInfo * pCount = pEach->GetSchema ()->GetAttr ( "@count" );
		for ( const CVexMatch & tMatch : tEach.m_dMatches )
			sFound += std::to_string ( tMatch.m_uDocID ) +
					  ( pCount ? "x" + std::to_string ( tMatch.GetAttr ( pCount->m_tLocator ) ) : "" ) + ' ';
	}
	EXPECT_EQ ( "13 3 10 4 10x1 13x2 4x1 ", sFound );
}

TEST_F ( Manual, GroupsWhatSeveralIndexesFind )
{
	m_tProgram.Write ( "x.conf", m_tProgram.ReadText ( "examples/indexer.conf" ) +
									 "source changed : birds\n{\ntsvpipe_command = cat changed.tsv\n}\n"
									 "index changed : birds\n{\nsource = changed\npath = build/demo/changed\n}\n" );
	m_tProgram.Write ( "changed.tsv", "9\tBarn owl\tlarger\t99\t1\t{}\n17\tEagle owl\tnew\t99\t1\t{}\n" );
	ASSERT_EQ ( "", m_tProgram.Run ( "--quiet --config x.conf changed" ).m_sOut );
	const std::unique_ptr<CVexIndex> pMain = OpenIndex ();
	const std::unique_ptr<CVexIndex> pDelta = OpenIndex ( "changed" );
	const CVexIndex & tMain = *pMain;
	const CVexIndex & tDelta = *pDelta;
	const uint64_t uReplaced = 9;
	ASSERT_TRUE ( pDelta->ReplaceKillList ( &uReplaced, 1 ) );
	CVexString sError;
	EXPECT_TRUE ( tMain.GetMatchSchema ().CompareTo ( tDelta.GetMatchSchema (), sError ) ) << sError.scstr ();
	CVexQuery tQuery;
	tQuery.m_sQuery = "owl | (blue tit)";
	tQuery.m_sGroupBy = "wingspan";
	tQuery.m_eSort = VEX_SORT_EXTENDED;
	tQuery.m_sSortBy = "name asc";
	CVexQueryResult tResult;
	VexQueueSettings_t tSettings ( tQuery, tMain.GetMatchSchema (), tResult.m_sError );
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	IVexMatchSorter * pBest = pSorter.get ();

	const CVexIndex * dIndexes[] = { &tMain, &tDelta };
	ValuePools_t dPools[2];
	const ArenaReader_c tLists; // a server may update lists meanwhile
	for ( int i = 0; i < 2; i++ )
	{
		KillListVector dHidden;
		if ( dIndexes[i] == &tMain )
			dHidden.Add ( { tDelta.GetKillList (), tDelta.GetKillListSize () } );
		CVexMultiQueryArgs tArgs ( dHidden, 1 );
		tArgs.m_iTag = i;					  // matches go on reading their texts in the index,
		tArgs.m_bModifySorterSchemas = false; // until all of them get their own below
		dIndexes[i]->MultiQuery ( &tQuery, &tResult, 1, &pBest, tArgs );
		dPools[i] = { tResult.m_pMva, tResult.m_pStrings, tResult.m_bArenaProhibit };
	}
	MakeSortersStandalone ( { &pBest, 1 }, { dPools, 2 } );

	EXPECT_STREQ ( "", tResult.m_sError.scstr () );
	tResult.m_tSchema = *pSorter->GetSchema ();
	vexFlattenQueue ( pBest, &tResult, 0 );
	std::string sFound;
	for ( const CVexMatch & tMatch : tResult.m_dMatches )
	{
		const auto fnGet = [&] ( const char * sColumn )
		{ return tMatch.GetAttr ( tResult.m_tSchema.GetAttr ( sColumn )->m_tLocator ); };
		const uint8_t * pName = nullptr;
		const int iName = vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( fnGet ( "name" ) ), &pName );
		sFound += std::to_string ( fnGet ( "wingspan" ) ) + ": " + std::to_string ( fnGet ( "@count" ) ) + ", " +
				  std::string ( reinterpret_cast<const char *> ( pName ), size_t ( iName ) ) + "; ";
	}
	EXPECT_EQ ( "99: 3, Barn owl; 19: 1, Blue tit; ", sFound );
}

/// Whenever the build is killed, the old index or the new one is there, never a mix, and the next run takes the new
/// one.
TEST_F ( Manual, TakesNewFilesWithoutServer )
{
#ifdef VEX_SANITIZED
	GTEST_SKIP () << "sanitizers report nonsense when their own calls end the process";
#endif
	const std::string sManual = ReadSource ( "RUNNING.md" );
	const size_t uBegin = sManual.find ( "cd /var/lib/search\n" );
	ASSERT_NE ( std::string::npos, uBegin );
	const std::string sLines = sManual.substr ( uBegin, sManual.find ( "```", uBegin ) - uBegin );
	ASSERT_TRUE ( m_tProgram.Compile ( "fail.so", ReadSource ( "src/indexer/fail_nth.c" ) ) );
	m_tProgram.Configure ( "tsvpipe_field_string = title", "", "index articles : i {\npath = articles\n}" );
	const auto fnBuild = [&] ( const std::string & sRows, const std::string & sFaults )
	{
		m_tProgram.Write ( "s.tsv", sRows );
		m_tProgram.Write ( "lines", "cd() { :; }\nindexer() { shift 2; " + sFaults +
										" " VEX_BINARY_DIR "/indexer --config x.conf \"$@\"; echo $? >status; }\n" +
										sLines );
		m_tProgram.Shell ( "sh ./lines >log 2>&1; " VEX_BINARY_DIR "/search articles '' >out 2>&1" );
		return m_tProgram.ReadText ( "out" );
	};
	const std::string sOld = "2 found\n     1  old\n     2  older\n";
	const std::string sNew = "2 found\n     1  new\n     3  newer\n";
	const char sNewRows[] = "1\tnew\n3\tnewer\n";
	EXPECT_EQ ( sOld, fnBuild ( "1\told\n2\tolder\n", "" ) );
	EXPECT_EQ ( "2\n", m_tProgram.ReadText ( "status" ) );
	// lists that a server had changed, of documents that the new files may lack
	m_tProgram.Write ( "articles.mvp", std::string ( "\1\0\0\0\2\0\0\0\0\0\0\0", 12 ) );
	m_tProgram.Shell ( "mkdir old && cp articles.* old" );
	int iStep = 0;
	for ( std::string sStatus = "137\n"; sStatus == "137\n"; )
	{
		m_tProgram.Shell ( "rm articles.* && cp old/* ." );
		const std::string sFound = fnBuild (
			sNewRows, "LD_PRELOAD=./fail.so FAIL_MODE=kill FAIL_CALLS=rename FAIL_AT=" + std::to_string ( ++iStep ) );
		EXPECT_TRUE ( sFound == sOld || sFound == sNew ) << iStep << ": " << sFound;
		sStatus = m_tProgram.ReadText ( "status" );
		EXPECT_EQ ( sNew, fnBuild ( sNewRows, "" ) ) << iStep;
	}
	EXPECT_LT ( 10, iStep );
}

/// "## All forms of a word" is #all-forms-of-a-word.
static bool HasHeading ( const std::string & sText, const std::string & sAnchor )
{
	std::istringstream tText ( sText );
	for ( std::string sLine; std::getline ( tText, sLine ); )
	{
		if ( !sLine.starts_with ( '#' ) )
			continue;
		std::string sName;
		for ( char c : sLine.substr ( sLine.find ( ' ' ) + 1 ) )
			if ( isalnum ( uint8_t ( c ) ) || c == ' ' || c == '-' || c == '_' )
				sName += c == ' ' ? '-' : char ( tolower ( c ) );
		if ( sName == sAnchor )
			return true;
	}
	return false;
}

/// Where it is installed, too.
TEST ( ManualLines, LinksLeadSomewhere )
{
	const TestFolder_c tInstalled;
	ASSERT_EQ ( 0, tInstalled.Shell ( "cmake --install " VEX_BINARY_DIR " --component Unspecified --prefix . >log" ) )
		<< tInstalled.ReadText ( "log" );
	const std::regex tLink ( "\\]\\((?!http)([^)#]*)#?([^)]*)\\)" );
	int iLinks = 0;
	for ( const std::string sName :
		{ "README.md", "RUNNING.md", "CONFIGURATION.md", "SEARCHING.md", "ARCHITECTURE.md" } )
	{
		const std::string sText = ReadSource ( sName );
		for ( std::sregex_iterator i ( sText.begin (), sText.end (), tLink ), iEnd; i != iEnd; ++i, iLinks++ )
		{
			const std::string sTarget = ( *i )[1].length () ? ( *i )[1].str () : sName;
			const std::string sAnchor = ( *i )[2];
			EXPECT_TRUE ( std::filesystem::exists ( tInstalled.Folder () + "/share/doc/indexer/" + sTarget ) )
				<< sName << ": " << sTarget;
			EXPECT_TRUE ( sAnchor.empty () || HasHeading ( ReadSource ( sTarget ), sAnchor ) )
				<< sName << ": " << sTarget << '#' << sAnchor;
		}
	}
	EXPECT_LT ( 10, iLinks );
}

TEST ( ManualLines, RunWhatTheDemoBuilds )
{
	const std::string sDemo = ReadSource ( "demo" );
	const size_t uBuild = sDemo.find ( "scripts/build release " );
	ASSERT_NE ( std::string::npos, uBuild );
	const std::string sBuilt = sDemo.substr ( uBuild, sDemo.find ( '\n', uBuild ) - uBuild ) + ' ';
	const std::regex tProgram ( "build/release/(\\w+)" );
	const std::string sManuals = ReadSource ( "README.md" ) + ReadSource ( "SEARCHING.md" );
	std::set<std::string> dPrograms;
	for ( std::sregex_iterator i ( sManuals.begin (), sManuals.end (), tProgram ), iEnd; i != iEnd; ++i )
		dPrograms.insert ( ( *i )[1] );
	EXPECT_LT ( 3u, dPrograms.size () );
	for ( const std::string & sProgram : dPrograms )
		EXPECT_NE ( std::string::npos, sBuilt.find ( ' ' + sProgram + ' ' ) ) << sProgram;
}

/// The lines of C++ are those of an example, which other tests run, or of the tests above.
TEST ( ManualLines, StandInAnExample )
{
	const std::string sManual = ReadSource ( "SEARCHING.md" );
	const std::string sExample = ReadSource ( "examples/server.cpp" ) + ReadSource ( "src/indexer/manual_test.cpp" );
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
