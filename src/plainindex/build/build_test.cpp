/*
 * Runs whole builds of small plain indexes and compares the files that come out, byte for byte,
 * with expected hex or with the files of another build of the same data. A test makes a
 * BuildTest_t, sets its fields and calls Build with columns and lines, or with a TestSource_c when
 * it needs joined texts, query lists, a kill list or a failure. It then reads the results from the
 * fixture's folder, under the name t unless Build was given another. Settings and files stay in
 * the fixture between builds, so tests that replace an index or compare roads share one, and cases
 * that must not affect one another get a new one.
 */
#include "plainindex/build/build_fixture.h"
#include "plainindex/index_header.h"

#include <csignal>
#include <random>
#include <sys/wait.h>
#include <unistd.h>

namespace
{
// Columns are name:type pairs. A line of the source starts with the document id, which has no
// column here, and the values follow in the order of the columns, parted by tabs.
const char BASE_COLUMNS[] = "title:field gid:uint mv:mva tag:string";
// Document 10 gives its list out of order and with 5 twice, so expected lists show sorting and
// removal of duplicates. Document 12 has an empty list: two tabs in a row.
const char BASE_LINES[] = "10\thello world\t7\t5,3,5\tabc\n12\tworld hello world\t9\t\txy\n";

// Extensions without the dot. One test keeps earlier contents in a vector by position in this
// array, so both loops there must go through it in the same order.
const char * const INDEX_FILES[] = { "vex", "vxa", "vxi", "vxd", "vxp", "vxm", "vxk", "vxs", "vxe" };
} // namespace

// Searches read these files, also those that earlier versions wrote: every byte counts.
TEST ( PlainIndexBuild, WritesTheFilesToTheByte )
{
	// 300 documents, with ids 10 to 3000 in steps of 10, and 600 hits of the word a. Lists this
	// long are what the skiplist case needs; the base lines have two documents.
	std::string sMany;
	for ( int i = 10; i <= 3000; i += 10 )
		sMany += std::to_string ( i ) + "\ta b a\n";
	// A case compares just the files that it lists, so a new case may name those that its setting
	// changes and leave out the rest.
	const struct
	{
		const char * sName;
		// A plain function pointer: the lambdas below can't capture anything, and reach the
		// settings through the fixture that they are given.
		void ( *fnSetup ) ( BuildTest_t & );
		std::string sColumns;
		std::string sLines;
		// Extension and expected content in hex. Blanks are there for the reader and are dropped
		// before the comparison.
		std::vector<std::pair<const char *, const char *>> dFiles;
	} dCases[] = {
		{ "all files", [] ( BuildTest_t & ) {}, BASE_COLUMNS, BASE_LINES,
			{ { "vxd", "01 01010100 02010200 00 01010201 02020101 00" }, { "vxp", "01 01 84808002 00" },
				{ "vxe", "01" },
				{ "vxi", "01 c0 68656c6c6f 01 02 02 c0 776f726c64 0a 02 03 0000 05000000 68656c6c6f 0100000000000000"
						 "646963742d686561646572 01 15 00 00" },
				{ "vxm", "0a00000000000000 02000000 03000000 05000000" }, { "vxs", "00 03 616263 02 7879" },
				{ "vxk", "" },
				{ "vxa", "0a00000000000000 07000000 02000000 01000000 0c00000000000000 09000000 00000000 05000000"
						 "0a00000000000000 07000000 03000000 00000000 0c00000000000000 09000000 05000000 00000000"
						 "0a00000000000000 07000000 03000000 00000000 0c00000000000000 09000000 05000000 00000000" },
				{ "vex", "564558582b0000000100000002000000"
						 "01000000050000007469746c6500000000ffffffffffffffffffffffff00"
						 "03000000030000006769640100000000000000000000002000000000"
						 "020000006d760100004001000000200000002000000000"
						 "030000007461670700000002000000400000002000000000"
						 "0900000000000000 1500000000000000 01000000 00 00000000 00000000"
						 "020000001c0000000000000000000000"
						 "000000000000000000000000000000000000000000000000000001000000000000"
						 "000000000000010000000100000000400000000000000000000000000000000000"
						 "0200000000010000000100000000000000000000000000000000000000000000000000"
						 "0000000000000000000000000000000000000000000000000000000000000000000000"
						 "00000000000000000100000000000000000000000001000000000000000001000000010000000000"
						 "000000000a0000000000000000000000" } } },
		{ "documents that come twice", [] ( BuildTest_t & ) {}, BASE_COLUMNS,
			"10\thello world\t7\t5,3,5\tabc\n10\thello world\t7\t5,3,5\tabc\n12\tworld hello world\t9\t\txy\n",
			{ { "vxd", "01 01010100 02010200 00 01010201 02020101 00" }, { "vxs", "00 03 616263 02 7879" },
				{ "vxm", "0a00000000000000 02000000 03000000 05000000" } } },
		{ "infixes", [] ( BuildTest_t & t ) { t.m_tSettings.m_iMinInfixLen = 2; }, BASE_COLUMNS, BASE_LINES,
			{ { "vxi",
				"01c068656c6c6f010202c0776f726c640a02030000696e6669782d656e747269657302656c0101216c0101316f010102686501"
				"01216c0101316c0101416f0101026c640101116c0101216f0101116f0101026f720101216c01013164010102726c01012164"
				"010102776f010121720101316c010141640101000500000068656c6c6f0100000000000000696e6669782d626c6f636b7301"
				"02656c22646963742d6865616465720179028116" } } },
		{ "skiplists", [] ( BuildTest_t & ) {}, "title:field", sMany,
			{ { "vxe", "01 8877 00 00 8900 00 00 8877 00 857b 8900 00 8600" },
				{ "vxi", "01 8061 8932 822c 8458 01 09 8062 01 822c 822c 01 01 0000 01000000 61 0100000000000000"
						 "646963742d686561646572 01 16 00 00" } } },
		{ "plain hits", [] ( BuildTest_t & t ) { t.m_tSettings.m_eHitFormat = VEX_HIT_FORMAT_PLAIN; }, BASE_COLUMNS,
			BASE_LINES,
			{ { "vxd", "01 01010101 02020101 00 01050101 02050102 00" },
				{ "vxp", "01 0100 0200 84808002 00 01 84808002 00" } } },
		{ "dict=crc", [] ( BuildTest_t & t ) { t.m_tDictSettings.m_bKeywordsDict = false; }, BASE_COLUMNS, BASE_LINES,
			{ { "vxd", "01 01010201 02020101 00 01010100 02010200 00" },
				{ "vxi", "01 cfacffebe798b29573 01 02 03 d4ebb69d80ecf8e418 09 02 02 00 09 f38a0c735eff594f"
						 "0100000000000000" } } },
		{ "hitless words", [] ( BuildTest_t & t ) { t.m_tSettings.m_eHitless = VEX_HITLESS_ALL; }, BASE_COLUMNS,
			BASE_LINES, { { "vxd", "01 01010101 02010100 00 01010101 02020100 00" }, { "vxp", "01" } } },
		{ "inline attributes", [] ( BuildTest_t & t ) { t.m_tSettings.m_eDocinfo = VEX_DOCINFO_INLINE; },
			"title:field gid:uint", BASE_LINES,
			{ { "vxd", "01 0101010100 0203010200 00 0101010201 0203020101 00" }, { "vxa", "" }, { "vxm", "" } } },
		{ "two fields", [] ( BuildTest_t & ) {}, "title:field body:field", "1\tx\ty x\n2\tx y x\t\n",
			{ { "vxd", "01 01020301 01020109 00 01010102 01010200 00" },
				{ "vxp", "01 84808001 88808001 00 01 84808002 00" } } },
		{ "one id, two texts", [] ( BuildTest_t & ) {}, "title:field", "42\tgood\n42\tgood and good\n",
			{ { "vxd", "01 01010200 00 01020101 00" }, { "vxp", "01 01 84808002 00" } } },
		{ "least and greatest values", [] ( BuildTest_t & ) {},
			"title:field gid:uint3 ts:timestamp flag:bool price:float big:bigint",
			"1\tx\t5\t1000\t1\t1.5\t-5\n2\tx\t2\t2000\t0\t-2.5\t-3\n",
			{ { "vxa", "0100000000000000 0d000000 e8030000 0000c03f fbffffffffffffff"
					   "0200000000000000 02000000 d0070000 000020c0 fdffffffffffffff"
					   "0100000000000000 02000000 e8030000 000020c0 fbffffffffffffff"
					   "0200000000000000 0d000000 d0070000 0000c03f 0000000000000000"
					   "0100000000000000 02000000 e8030000 000020c0 fbffffffffffffff"
					   "0200000000000000 0d000000 d0070000 0000c03f 0000000000000000" } } },
		{ "both kinds of lists", [] ( BuildTest_t & ) {}, "title:field wide:mva64 narrow:mva",
			"3\tx\t7,-1\t5,3,5\n4\tx\t9\t\n",
			{ { "vxm", "0300000000000000 02000000 03000000 05000000 04000000 ffffffffffffffff 0700000000000000"
					   "0400000000000000 00000000 02000000 0900000000000000" } } },
	};
	// A failed build ends the whole test, as there would be no files to compare; a file that
	// differs is reported, and the other files and cases still run.
	for ( const auto & tCase : dCases )
	{
		// A new fixture for each case, or the settings that one case changes would go on into the
		// next.
		BuildTest_t tTest;
		tCase.fnSetup ( tTest );
		ASSERT_TRUE ( tTest.Build ( tCase.sColumns, tCase.sLines ) ) << tCase.sName << ": " << tTest.m_sError;
		for ( const auto & [sExt, sHex] : tCase.dFiles )
			EXPECT_EQ ( WithoutBlanks ( sHex ), tTest.m_tFolder.Hex ( std::string ( "t." ) + sExt ) )
				<< tCase.sName << ", " << sExt;
		EXPECT_EQ ( "", tTest.Leftovers () ) << tCase.sName;
	}
}

// Builds one source four times, as t0 to t3, and takes t0, which had 512 MB, as the model for the
// others. How hits are split into runs, or where temporary data lies, must not show in the result.
TEST ( PlainIndexBuild, GivesTheSameFilesWithAnyMemoryAndInPlace )
{
	// rows that fill their buffers exactly, hits for several runs, and texts that do not fit into memory at once
	constexpr int DOCS = 196608;
	// A fixed seed gives the same numbers in each run of the test, so a failure can be repeated.
	std::mt19937 tRandom ( 1 );
	std::string sLines;
	// The tag texts alone take 196608 * 150 bytes, about 28 MB, far more than the 1 MB of the
	// later roads.
	for ( int i = 1; i <= DOCS; i++ )
	{
		sLines += std::to_string ( i ) + "\t";
		// Dividing by a random number makes few words frequent and many rare: half of the divisors
		// are above 10000 and give 1. A divisor of 10000 gives 2, and a factor of 3 then makes it
		// w6.
		for ( int j = 0; j < 12; j++ )
			sLines +=
				"w" + std::to_string ( int ( 20000 / ( 1 + tRandom () % 20000 ) ) * ( 1 + tRandom () % 3 ) ) + " ";
		// The value 7 is in the list of every document, and comes twice in those whose random
		// value is 7 too.
		sLines += "\t" + std::to_string ( i % 1000 ) + "\t" + std::to_string ( tRandom () % 50 ) + ",7\t";
		sLines += std::string ( 150, char ( 'a' + i % 26 ) ) + "\n";
	}
	const struct
	{
		// In megabytes; the loop shifts it by 20 bits to get bytes. From 2048 on, that no longer
		// fits into an int.
		int iMemory;
		bool bInplace;
		// Differs between the two roads in place, which are otherwise the same.
		int iGap;
	} dRoads[] = { { 512, false, 0 }, { 1, false, 0 }, { 1, true, 0 }, { 1, true, 1 } };
	// Shared by all four roads, because the files of t0 must still be in the folder when the later
	// ones are compared with them.
	BuildTest_t tTest;
	for ( int i = 0; i < 4; i++ )
	{
		tTest.m_iMemory = dRoads[i].iMemory << 20;
		tTest.m_bInplace = dRoads[i].bInplace;
		tTest.m_iGap = dRoads[i].iGap;
		// Names of their own keep a build from replacing the files of the one before.
		std::string sName = "t" + std::to_string ( i );
		ASSERT_TRUE ( tTest.Build ( BASE_COLUMNS, sLines, sName.c_str () ) ) << tTest.m_sError;
		// EXPECT_TRUE with == instead of EXPECT_EQ: on a mismatch, EXPECT_EQ would print both
		// files, which are megabytes long. For t0 the comparison is with itself and says nothing.
		for ( const char * sExt : INDEX_FILES )
			EXPECT_TRUE ( tTest.m_tFolder.ReadText ( std::string ( "t0." ) + sExt ) ==
						  tTest.m_tFolder.ReadText ( sName + "." + sExt ) )
				<< sName << "." << sExt;
		EXPECT_EQ ( "", tTest.Leftovers () );
	}
}

// Like the test before, but with ids that repeat, lines out of order, lists and texts of any
// length, infixes, words without hitlists, and inline attributes. What counts is that builds
// agree; no expected bytes are given.
TEST ( PlainIndexBuild, GivesTheSameFilesWithAnyMemoryForEveryKindOfValue )
{
	std::mt19937 tRandom ( 3 );
	std::vector<std::string> dLines;
	// When i is 40, the id is 39 * 3 = 117, the same as for 39. This makes 2000 pairs, and the two
	// lines of a pair differ in gid, so builds that chose different ones would differ in their
	// files.
	for ( int i = 1; i <= 80000; i++ )
	{
		// some ids come twice
		std::string sLine = std::to_string ( ( i % 40 ? i : i - 1 ) * 3 ) + "\t";
		// Every eighth word, four in a line, is one of w0 to w7 and so is in very many documents.
		// The others have a random upper bound, which favours low numbers but reaches w29999.
		for ( int j = 0; j < 30; j++ )
			sLine += "w" + std::to_string ( tRandom () % ( j % 8 ? 1 + tRandom () % 30000 : 8 ) ) + " ";
		sLine += "\t" + std::to_string ( i ) + "\t";
		// From 0 to 8 values, with a comma after the last one too. With 0 the list is empty.
		for ( uint32_t j = tRandom () % 9; j; j-- )
			sLine += std::to_string ( tRandom () % 50 ) + ",";
		// The text has 0 to 699 bytes, so some documents have no tag at all.
		dLines.push_back ( sLine + "\t" + std::string ( tRandom () % 700, char ( 'a' + i % 26 ) ) + "\n" );
	}
	const struct
	{
		EVexDocinfo eDocinfo;
		const char * sColumns;
		// Shuffling tears apart the pairs with the same id, which are neighbours in the first
		// round, and puts ids out of order.
		bool bShuffled;
	} dRounds[] = { { VEX_DOCINFO_EXTERN, BASE_COLUMNS, false }, { VEX_DOCINFO_EXTERN, BASE_COLUMNS, true },
		{ VEX_DOCINFO_INLINE, "title:field gid:uint", true } };
	for ( const auto & tRound : dRounds )
	{
		// Changes dLines itself, so the third round shuffles the order that the second one left.
		// The three builds of a round still get the same lines.
		if ( tRound.bShuffled )
			std::shuffle ( dLines.begin (), dLines.end (), tRandom );
		std::string sLines;
		for ( const std::string & sLine : dLines )
			sLines += sLine;
		// New for each round, so that t512 can't be a file from the round before, which had other
		// settings.
		BuildTest_t tTest;
		tTest.m_tSettings.m_eDocinfo = tRound.eDocinfo;
		tTest.m_tSettings.m_iMinInfixLen = 2;
		// Words that lose their hitlists. The first three are among the frequent ones, w300 is
		// rarer.
		tTest.m_tFolder.Write ( "words", "w1 w2 w3 w300" );
		tTest.m_tSettings.m_eHitless = VEX_HITLESS_SOME;
		tTest.m_tSettings.m_sHitlessFiles = tTest.m_tFolder.Path ( "words" );
		// 512 must come first: its files are the model that the builds with less memory are
		// compared with.
		for ( int iMemory : { 512, 48, 1 } )
		{
			tTest.m_iMemory = iMemory << 20;
			const std::string sName = "t" + std::to_string ( iMemory );
			ASSERT_TRUE ( tTest.Build ( tRound.sColumns, sLines, sName.c_str () ) ) << tTest.m_sError;
			for ( const char * sExt : INDEX_FILES )
				EXPECT_TRUE ( tTest.m_tFolder.ReadText ( std::string ( "t512." ) + sExt ) ==
							  tTest.m_tFolder.ReadText ( sName + "." + sExt ) )
					<< sName << "." << sExt << tRound.eDocinfo << tRound.bShuffled;
		}
	}
}

// Builds the base index and then another one over it with the attributes kept. Documents 10 and 12
// are in both, and must have their old values where these are kept; document 13 is new and has
// just its own.
TEST ( PlainIndexBuild, KeepsAttributesOfTheIndexThatItReplaces )
{
	// Each attribute value differs from the one in the base lines, so the files tell which of the
	// two was taken.
	const std::string sNewLines = "10\thello moon\t1\t9\tqq\n12\tworld\t2\t4\trr\n13\tnew\t3\t6\tss\n";
	const struct
	{
		const char * sColumns;
		std::string sLines;
		// Empty keeps all attributes that match. In the second case, with just "tag" named, gid of
		// document 10 becomes the new 1 instead of staying 7.
		vex::Vector_T<CVexString> dNames;
		const char * sRows; ///< without the block index
		const char * sLists;
		const char * sTexts;
	} dCases[] = {
		{ BASE_COLUMNS, sNewLines, {},
			"0a00000000000000 07000000 02000000 01000000 0c00000000000000 09000000 00000000 05000000"
			"0d00000000000000 03000000 07000000 08000000",
			"0a00000000000000 02000000 03000000 05000000 0d00000000000000 01000000 06000000",
			"00 03616263 027879 027373" },
		// kinds without a name are kept whole, but plain attributes only by name
		{ BASE_COLUMNS, sNewLines, { "tag" },
			"0a00000000000000 01000000 02000000 01000000 0c00000000000000 02000000 00000000 05000000"
			"0d00000000000000 03000000 07000000 08000000",
			"0a00000000000000 02000000 03000000 05000000 0d00000000000000 01000000 06000000",
			"00 03616263 027879 027373" },
		// each finds its column, wherever that lies by now; one of another type is not the same
		{ "title:field new:uint tag:string gid:uint mv:mva64", "10\tx\t1\tq\t2\t3\n12\tx\t4\tr\t5\t6\n", {},
			"0a00000000000000 01000000 01000000 07000000 02000000 0c00000000000000 04000000 05000000 09000000 07000000",
			"0a00000000000000 02000000 0300000000000000 0c00000000000000 02000000 0600000000000000",
			"00 03616263 027879" },
	};
	// Turns off the log for these builds; the last line of the test sets it back for the tests
	// that follow.
	vexSetLogger ( nullptr );
	for ( const auto & tCase : dCases )
	{
		BuildTest_t tTest;
		ASSERT_TRUE ( tTest.Build ( BASE_COLUMNS, BASE_LINES ) );
		// Set after the first build, which makes the index that the second one takes values from.
		tTest.m_bKeepAttrs = true;
		tTest.m_dKeepAttrs = tCase.dNames;
		ASSERT_TRUE ( tTest.Build ( tCase.sColumns, tCase.sLines ) ) << tTest.m_sError;
		const std::string sRows = WithoutBlanks ( tCase.sRows );
		// Compares as much of the file as the rows take up, since the block index comes after
		// them.
		EXPECT_EQ ( sRows, tTest.m_tFolder.Hex ( "t.vxa" ).substr ( 0, sRows.size () ) );
		EXPECT_EQ ( WithoutBlanks ( tCase.sLists ), tTest.m_tFolder.Hex ( "t.vxm" ) );
		EXPECT_EQ ( WithoutBlanks ( tCase.sTexts ), tTest.m_tFolder.Hex ( "t.vxs" ) );
	}
	vexSetLogger ( vexLogToStdout );
}

// Lists that come as pairs of id and value, in any order, must end up grouped by document and
// sorted. A second build then must prefer the kept lists to the new pairs.
TEST ( PlainIndexBuild, JoinsListsFromQueriesAndKeepsThemToo )
{
	BuildTest_t tTest;
	TestSource_c tSource ( "title:field mv:mvaquery", "3\tx\n5\ty\n" );
	// Document 5 has its values apart and in falling order, and no row has the id 7. The expected
	// files have a list for 7 all the same, but nothing for the id 0.
	tSource.m_dQueryMvas = { { 5, 9 }, { 3, 4 }, { 7, 1 }, { 5, 2 }, { 0, 8 } };
	// Expected as 3 and 5: sorted, without the zero and the second 5.
	tSource.m_dKillList = { 5, 0, 3, 5 };
	ASSERT_TRUE ( tTest.Build ( tSource ) ) << tTest.m_sError;
	// The lists of 3 and 5, which both builds must give. The list of 7 is added for the first
	// build alone.
	const std::string sLists = "0300000000000000 01000000 04000000 0500000000000000 02000000 02000000 09000000";
	EXPECT_EQ ( WithoutBlanks ( sLists + "0700000000000000 01000000 01000000" ), tTest.m_tFolder.Hex ( "t.vxm" ) );
	// 48 hex digits are 24 bytes: two rows, each with an id of 8 bytes and an offset of 4.
	EXPECT_EQ ( WithoutBlanks ( "0300000000000000 02000000 0500000000000000 06000000" ),
		tTest.m_tFolder.Hex ( "t.vxa" ).substr ( 0, 48 ) );
	EXPECT_EQ ( WithoutBlanks ( "0300000000000000 0500000000000000" ), tTest.m_tFolder.Hex ( "t.vxk" ) );

	tTest.m_bKeepAttrs = true;
	// The value 1 must not show up in the file, because both documents have kept lists.
	tSource.m_dQueryMvas = { { 3, 1 }, { 5, 1 } };
	ASSERT_TRUE ( tTest.Build ( tSource ) ) << tTest.m_sError;
	EXPECT_EQ ( WithoutBlanks ( sLists ), tTest.m_tFolder.Hex ( "t.vxm" ) );
}

// Documents 4 and 9 have joined text but no line in the source, and their words must be found
// nevertheless.
TEST ( PlainIndexBuild, AddsJoinedTextsOfAnyDocument )
{
	BuildTest_t tTest;
	TestSource_c tSource ( "title:field notes:field", "5\tx\n7\tx\n" );
	tSource.m_dJoined = { { 4, "x" }, { 7, "y x" }, { 9, "y" } };
	ASSERT_TRUE ( tTest.Build ( tSource ) ) << tTest.m_sError;
	// x in 4, in field 0 of 5, and in both fields of 7; y in 7 and 9
	EXPECT_EQ (
		WithoutBlanks ( "01 01010103 01010101 02020301 00 04010102 02010103 00" ), tTest.m_tFolder.Hex ( "t.vxd" ) );
}

// Payload 0 in the first field is no position: the document has the word, but no hit. Hits that go through runs and
// those that stay in memory must agree.
TEST ( PlainIndexBuild, AddsJoinedTextsWithoutPosition )
{
	// With no word in the source, the joined hits are the only ones; with "w" there are hits of
	// both kinds, which takes them through runs.
	for ( const char * sWord : { "", "w" } )
	{
		BuildTest_t tTest;
		TestSource_c tSource ( "tags:field", std::string ( "5\t" ) + sWord + "\n7\t\n" );
		tSource.m_dJoined = { { 5, "x" }, { 7, "x x" } };
		// Gives joined words the position 0, which the hit pool must replace, as a zero ends a
		// document in its lists.
		tSource.m_uJoinedPos = 0;
		ASSERT_TRUE ( tTest.Build ( tSource ) ) << tTest.m_sError;
		const std::string sLists = tTest.m_tFolder.Hex ( "t.vxd" );
		// Looks for the list of x inside the file, because in the second round the list of w is
		// there too.
		EXPECT_NE ( std::string::npos, sLists.find ( WithoutBlanks ( "01000001 02010101 00" ) ) ) << sLists;
		EXPECT_EQ ( "0100", tTest.m_tFolder.Hex ( "t.vxp" ) );
	}
}

// The documents of a source and those of its joined field are in different runs when there are hits of both.
TEST ( PlainIndexBuild, CountsAPlaceOnceInAnyNumberOfRuns )
{
	for ( EVexHitless eHitless : { VEX_HITLESS_NONE, VEX_HITLESS_ALL } )
	{
		BuildTest_t tTest;
		tTest.m_tSettings.m_eHitless = eHitless;
		TestSource_c tSource ( "tags:field", "5\tx y x\n" );
		// The same text joined twice to one document: both give x the same place, which must count
		// once.
		tSource.m_dJoined = { { 5, "x" }, { 5, "x" } };
		ASSERT_TRUE ( tTest.Build ( tSource ) ) << tTest.m_sError;
		// Relies on VEX_HITLESS_NONE being zero. The list of x is the same in both modes; the one
		// of y differs.
		const char * sDoclists = eHitless ? "01 01020101 00 01010101 00" : "01 01020101 00 01010200 00";
		EXPECT_EQ ( WithoutBlanks ( sDoclists ), tTest.m_tFolder.Hex ( "t.vxd" ) );
	}
}

// These two have the same checksum. Whichever comes first in a run, both lose their hitlists: runs must agree.
TEST ( PlainIndexBuild, TakesHitlistsFromTheSameWordsInEveryRun )
{
	// The two orders must give the same bytes, although just one of the words is in the file of
	// listed words.
	for ( const char * sText : { "1\tplumless buckeroo\n", "1\tbuckeroo plumless\n" } )
	{
		BuildTest_t tTest;
		tTest.m_tFolder.Write ( "listed", "plumless" );
		tTest.m_tSettings.m_eHitless = VEX_HITLESS_SOME;
		tTest.m_tSettings.m_sHitlessFiles = tTest.m_tFolder.Path ( "listed" );
		ASSERT_TRUE ( tTest.Build ( "title:field", sText ) ) << tTest.m_sError;
		EXPECT_EQ ( WithoutBlanks ( "01 01010101 00 01010101 00" ), tTest.m_tFolder.Hex ( "t.vxd" ) ) << sText;
		EXPECT_EQ ( "01", tTest.m_tFolder.Hex ( "t.vxp" ) ) << sText;
	}
}

// Two builds fail over an existing index, one by a source that breaks and one by a batch that is
// too large. All files of the old index must still have their old bytes.
TEST ( PlainIndexBuild, ABrokenSourceLeavesTheOldIndexWhole )
{
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( BASE_COLUMNS, BASE_LINES ) );
	std::vector<std::string> dBefore;
	for ( const char * sExt : INDEX_FILES )
		dBefore.push_back ( tTest.m_tFolder.Hex ( std::string ( "t." ) + sExt ) );
	// Other data than the base lines, so that a file replaced by mistake would be noticed.
	TestSource_c tSource ( BASE_COLUMNS, "1\tother\t1\t1\tone\n" );
	tSource.m_bBreak = true;
	EXPECT_FALSE ( tTest.Build ( tSource ) );
	EXPECT_EQ ( "source broke", tTest.m_sError );
	// there is room for full batches only
	std::string sLong ( "1\t" );
	// The <= gives MAX_SOURCE_HITS + 1 words, 32769, which is the smallest batch that must be
	// refused.
	for ( int i = 0; i <= MAX_SOURCE_HITS; i++ )
		sLong += "w ";
	EXPECT_FALSE ( tTest.Build ( BASE_COLUMNS, sLong ) );
	EXPECT_EQ ( "source gave too many hits at once (hits=32769, max=32768)", tTest.m_sError );
	for ( size_t i = 0; i < dBefore.size (); i++ )
		EXPECT_EQ ( dBefore[i], tTest.m_tFolder.Hex ( std::string ( "t." ) + INDEX_FILES[i] ) );
	EXPECT_EQ ( "", tTest.Leftovers () );
}

// The temporary files of two builds have the same names.
TEST ( PlainIndexBuild, LeavesTheFilesOfAnotherBuildAlone )
{
	BuildTest_t tTest;
	// Covers temporary and final files, so the build must stop before it writes to any of them.
	const std::vector<std::string> dFiles = { "t.tmp0", "t.tmp1", "t.tmp2", "t.tmp7", "t.tmps", "t.vex", "t.vxs" };
	for ( const std::string & sFile : dFiles )
		tTest.m_tFolder.Write ( sFile, "theirs" );
	int dPipe[2];
	ASSERT_EQ ( 0, pipe ( dPipe ) );
	// The lock is held by a second process, as it would be with two indexers at work.
	const pid_t iOther = fork ();
	if ( !iOther )
	{
		const bool bLocked = vexLockEx ( open ( tTest.m_tFolder.Path ( "t.tmp0" ).cstr (), O_RDWR ), false );
		// Tells the parent that the lock was tried, then sleeps with the lock held until the
		// parent kills it.
		if ( write ( dPipe[1], &bLocked, 1 ) == 1 )
			pause ();
		// Not exit(): the child must not run the exit handlers of the test program that it was
		// forked from.
		_exit ( 0 );
	}
	bool bLocked = false;
	// Waits for the child's byte, so that the builds below can't start before the lock is taken.
	ASSERT_EQ ( 1, read ( dPipe[0], &bLocked, 1 ) );
	EXPECT_TRUE ( bLocked );
	for ( bool bInplace : { false, true } )
	{
		tTest.m_bInplace = bInplace;
		EXPECT_FALSE ( tTest.Build ( BASE_COLUMNS, BASE_LINES ) );
		EXPECT_NE ( std::string::npos, tTest.m_sError.find ( "t.tmp0': another indexer running?" ) ) << tTest.m_sError;
		for ( const std::string & sFile : dFiles )
			EXPECT_EQ ( "theirs", tTest.m_tFolder.ReadText ( sFile ) ) << sFile;
	}
	// The child has no end of its own after pause(), and waitpid keeps it from staying behind as a
	// zombie.
	kill ( iOther, SIGKILL );
	waitpid ( iOther, nullptr, 0 );
	close ( dPipe[0] );
	close ( dPipe[1] );
}

// Each file in turn is a link to /dev/full, where a write fails for want of space. Whichever it
// is, the build must report a write error and leave neither a header nor temporary files.
TEST ( PlainIndexBuild, ReportsAFullDiskAtEveryFile )
{
	for ( const char * sExt :
		{ "vxa", "vxi", "vxd", "vxp", "vxm", "vxs", "vxe", "tmp1", "tmp2", "tmp7", "tmp8", "tmps" } )
		for ( bool bInplace : { false, true } )
		{
			BuildTest_t tTest;
			tTest.m_bInplace = bInplace;
			// in place two of them are others, and need a file that can be sought in
			std::string sTwice = "tmp1 tmp2 vxa vxp";
			// Searches the extension as a part of the string. Just the runs in place are skipped;
			// without in-place, all four are tested.
			if ( bInplace && sTwice.find ( sExt ) != std::string::npos )
				continue;
			ASSERT_EQ ( 0, symlink ( "/dev/full", tTest.m_tFolder.Path ( std::string ( "t." ) + sExt ).cstr () ) );
			// texts in the order of rows need no second file
			const std::string sFirst = sExt == std::string_view ( "vxs" ) ? "13\tworld\t9\t\txy\n" : "";
			// For vxs, document 13 comes ahead of 10 and 12, so that the texts are not in the
			// order of rows and have to be written a second time.
			TestSource_c tSource ( BASE_COLUMNS, sFirst + BASE_LINES );
			if ( sExt == std::string_view ( "tmp1" ) )
				tSource.m_dJoined = { { 10, "x" } }; // makes the other hits leave the memory
			EXPECT_FALSE ( tTest.Build ( tSource ) ) << sExt << bInplace;
			EXPECT_NE ( std::string::npos, tTest.m_sError.find ( "write error" ) )
				<< sExt << bInplace << tTest.m_sError;
			EXPECT_FALSE ( vexIsReadable ( tTest.m_tFolder.Path ( "t.vex" ) ) ) << sExt;
			EXPECT_EQ ( "", tTest.Leftovers () );
		}

	// The header is tried on its own by calling its writer with the device as the path. It needs
	// the statistics, settings and schema of a real index, hence the build before it.
	BuildTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( BASE_COLUMNS, BASE_LINES ) );
	CVexIndex_VLN tIndex ( "test", tTest.m_tFolder.Path ( "t" ).cstr () );
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );
	CVexString sError;
	EXPECT_FALSE ( IndexWriteHeaderFile ( BuildHeader_t ( tIndex.GetStats () ),
		{ &tIndex.GetSettings (), &tIndex.GetMatchSchema (), tIndex.GetTokenizer (), tIndex.GetDictionary () },
		"/dev/full", sError ) );
	EXPECT_NE ( nullptr, strstr ( sError.scstr (), "write error" ) ) << sError.scstr ();
}

// Each case breaks one rule on fields or attributes, and the build must fail with exactly this
// message. The single line of data is the same for all.
TEST ( PlainIndexBuild, SaysWhatTheConfigurationGotWrong )
{
	const struct
	{
		EVexDocinfo eDocinfo;
		const char * sColumns;
		const char * sError;
	} dCases[] = { { VEX_DOCINFO_EXTERN, "gid:uint", "No fields in schema - will not index" },
		{ VEX_DOCINFO_NONE, "title:field gid:uint", "got attributes, but docinfo is 'none' (fix your config file)" },
		{ VEX_DOCINFO_INLINE, "title:field mv:mva",
			"multi-valued attributes require docinfo=extern (fix your config file)" },
		{ VEX_DOCINFO_INLINE, "title:field tag:string",
			"string attributes require docinfo=extern (fix your config file)" } };
	for ( const auto & tCase : dCases )
	{
		BuildTest_t tTest;
		tTest.m_tSettings.m_eDocinfo = tCase.eDocinfo;
		EXPECT_FALSE ( tTest.Build ( tCase.sColumns, "1\tx\t1\n" ) );
		EXPECT_EQ ( tCase.sError, tTest.m_sError );
	}
}
