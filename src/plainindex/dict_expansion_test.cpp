/*
 * Checks how wildcards are expanded, how suggestions are ranked, how words are measured and how
 * the upgrades end. Some cases hand made-up entries to the collector; others build a small index,
 * open it with OpenWords_c and compare printed text, so that order and counts are tested in one
 * comparison.
 */
#include "plainindex/dict_expansion.h"

#include "plainindex/build/build_fixture.h"
#include "plainindex/dict_upgrade.h"
#include "plainindex/disk_posting_reader.h"
#include "query/suggest.h"

namespace
{
// A payload shows just its number of doclists, since it does not keep the words they belong to.
std::string Print ( const IVexWordlist::Args_t & tArgs )
{
	std::string sResult;
	for ( int i = 0; i < tArgs.m_dExpanded.GetLength (); i++ )
	{
		const VexExpanded_t & tWord = tArgs.m_dExpanded[i];
		sResult += vexFormat ( "%s %d %d, ", tArgs.GetWordExpanded ( i ), tWord.m_iDocs, tWord.m_iHits ).scstr ();
	}
	if ( tArgs.m_pPayload )
		sResult += "payload of " +
				   std::to_string (
					   static_cast<const DiskSubstringPayload_t &> ( *tArgs.m_pPayload ).m_dDoclists.GetLength () );
	return sResult;
}

// Loads the index in its constructor, so the fixture must have built it before.
class OpenWords_c : public CVexIndex_VLN
{
public:
	explicit OpenWords_c ( const BuildTest_t & tTest ) : CVexIndex_VLN ( "t", tTest.m_tFolder.Path ( "t" ).cstr () )
	{
		EXPECT_TRUE ( Prealloc ( false ) ) << m_sLastError.scstr ();
	}
	std::string Expand ( const char * sInfix, const char * sPattern, bool bPrefix )
	{
		// Without a payload or a limit the matches are printed in the order in which the
		// dictionary yields them.
		IVexWordlist::Args_t tArgs ( false, 0, false, VEX_HITLESS_NONE, nullptr );
		if ( bPrefix )
			m_tWordlist.GetPrefixedWords ( sInfix, int ( strlen ( sInfix ) ), sPattern, tArgs );
		else
			m_tWordlist.GetInfixedWords ( sInfix, int ( strlen ( sInfix ) ), sPattern, tArgs );
		return Print ( tArgs );
	}
	std::string Suggest ( const char * sWord )
	{
		SuggestResult_t tResult;
		SuggestArgs_t tArgs;
		tArgs.m_sText = sWord;
		GetSuggest ( tArgs, tResult );
		std::string sFound;
		for ( const SuggestWord_t & tWord : tResult.m_dMatched )
			sFound += vexFormat ( "%s %d %d, ", tResult.GetText ( tWord ), tWord.m_iDistance, tWord.m_iDocs ).scstr ();
		return sFound;
	}
};
} // namespace

TEST ( DictExpansion, KeepsFrequentWordsWithinTheLimit )
{
	// The words d, e and f stand at the borders: d is just frequent, e is rare by its 256 hits and
	// f by its 31 documents. In g the top bit marks a missing hitlist.
	const struct
	{
		const char * sWord;
		int iDocs, iHits;
	} dWords[] = { { "a", 10, 1000 }, { "b", 50, 300 }, { "c", 5, 10 }, { "d", 32, 257 }, { "e", 32, 256 },
		{ "f", 31, 257 }, { "g", 200 | INT_MIN, 300 } };
	// In the first case b comes before a in spite of fewer hits, because the weights are 51 and
	// 11, and c falls out with 1. In the second the limit equals the number of words, so nothing
	// is sorted.
	const struct
	{
		bool bPayload;
		int iLimit, iFrom, iTo;
		EVexHitless eHitless;
		const char * sResult;
	} dCases[] = { { false, 2, 0, 3, VEX_HITLESS_NONE, "b 50 300, a 10 1000, " },
		{ false, 3, 0, 3, VEX_HITLESS_NONE, "a 10 1000, b 50 300, c 5 10, " },
		{ true, 0, 3, 6, VEX_HITLESS_NONE, "d 32 257, payload of 2" },
		{ true, 0, 3, 6, VEX_HITLESS_ALL, "d 32 257, e 32 256, f 31 257, " },
		{ false, 1, 0, 7, VEX_HITLESS_SOME, "g 200 300, " }, { true, 0, 6, 7, VEX_HITLESS_SOME, "g 200 300, " } };
	for ( const auto & tCase : dCases )
	{
		DictEntryDiskPayload_t tFound ( tCase.bPayload, tCase.eHitless );
		for ( int i = tCase.iFrom; i < tCase.iTo; i++ )
		{
			CVexDictEntry tEntry;
			tEntry.m_sKeyword = reinterpret_cast<const uint8_t *> ( dWords[i].sWord );
			tEntry.m_iDocs = dWords[i].iDocs;
			tEntry.m_iHits = dWords[i].iHits;
			tFound.Add ( tEntry, 1 );
		}
		IVexWordlist::Args_t tArgs ( tCase.bPayload, tCase.iLimit, false, tCase.eHitless, nullptr );
		tFound.Convert ( tArgs );
		EXPECT_EQ ( tCase.sResult, Print ( tArgs ) );
	}
}

TEST ( DictExpansion, FindsWordsOfAllBlocks )
{
	BuildTest_t tTest;
	tTest.m_tDictSettings.m_bKeywordsDict = true;
	tTest.m_tSettings.m_iMinInfixLen = 2;
	std::string sText, sPrefixed, sInfixed;
	// Yields w100 to w998. The expected matches are gathered in the same ascending order, 10 for
	// the prefix and 19 for the infix.
	for ( int i = 100; i < 999; i++ )
	{
		const std::string sWord = "w" + std::to_string ( i );
		sText += sWord + " ";
		if ( sWord.starts_with ( "w5" ) && sWord.ends_with ( "7" ) )
			sPrefixed += sWord + " 1 1, ";
		if ( sWord.find ( "42" ) != std::string::npos )
			sInfixed += sWord + " 1 1, ";
	}
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "1\t" + sText + "\t1\n" ) );
	OpenWords_c tWords ( tTest );
	EXPECT_EQ ( sPrefixed, tWords.Expand ( "w5", "w5*7", true ) );
	EXPECT_EQ ( sInfixed, tWords.Expand ( "42", "*42*", false ) );
	// "zz" sorts after all the words and "a" before them.
	EXPECT_EQ ( "", tWords.Expand ( "zz", "zz*", true ) );
	EXPECT_EQ ( "", tWords.Expand ( "a", "a*", true ) );
}

TEST ( Suggest, RanksBySpellingAndFrequency )
{
	BuildTest_t tTest;
	tTest.m_tDictSettings.m_bKeywordsDict = true;
	tTest.m_tSettings.m_iMinInfixLen = 2;
	ASSERT_TRUE ( tTest.Build (
		"title:field gid:uint", "1\tapple\t1\n2\tapple maple\t1\n3\tapple maple ample apples apply appl3\t1\n" ) );
	OpenWords_c tWords ( tTest );
	// One edit comes before two, and among equals more documents come first. The words apply and
	// appl3 are two edits away as well, yet absent.
	EXPECT_EQ ( "apple 1 3, maple 1 2, ample 1 1, apples 2 1, ", tWords.Suggest ( "aple" ) );
	EXPECT_EQ ( "", tWords.Suggest ( "ap" ) );
	EXPECT_EQ ( "", tWords.Suggest ( "xyz" ) );
}

TEST ( Suggest, MeasuresWords )
{
	// Swapping neighbours is no single edit: "abcd" to "badc" takes 3, where two swaps would make
	// 2.
	const struct
	{
		const char * sFrom;
		const char * sTo;
		int iDistance;
	} dCases[] = { { "", "abc", 3 }, { "abc", "", 3 }, { "kitten", "sitting", 3 }, { "aple", "apple", 1 },
		{ "abcd", "badc", 3 }, { "same", "same", 0 } };
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.iDistance,
			vexLevenshtein ( tCase.sFrom, int ( strlen ( tCase.sFrom ) ), tCase.sTo, int ( strlen ( tCase.sTo ) ) ) );
}

// EXPECT_EXIT matches the standard error of a child process, so dup2 points descriptor 1 there, in
// that child alone.
TEST ( DictUpgrade, NamesTheVersionsThatCanDoIt )
{
	// messages go to the standard output
	EXPECT_EXIT ( ( dup2 ( 2, 1 ), vexDictBuildInfixes ( "t" ) ), testing::ExitedWithCode ( 1 ),
		"FATAL: infix upgrade: only works in v.27 builds" );
	EXPECT_EXIT ( ( dup2 ( 2, 1 ), vexDictBuildSkiplists ( "" ) ), testing::ExitedWithCode ( 1 ),
		"FATAL: skiplists upgrade: ony works in v.31 to v.35 builds" );
}
