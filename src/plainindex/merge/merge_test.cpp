/*
 * Builds small indexes from lines of text, merges them, and compares the resulting files with
 * bytes given in the test or with an index of all documents that was built at once. MergeTest_t
 * holds the folder, the settings and the last messages, so a setting changed between two builds
 * applies only to the later one. Further tests replace files while they are in use, stop a merge,
 * or damage single bytes. Random data comes from generators with fixed seeds, so a failure can be
 * repeated.
 */
#include "index/filter_fixture.h"
#include "plainindex/build/build_fixture.h"
#include "plainindex/merge/merge_index.h"

#include "index/keywords.h"

#include <atomic>
#include <random>
#include <set>
#include <thread>

namespace
{
// A line has the id, the fields and the attributes in this order, separated by tabs. Document 2 is
// in both indexes, 1 and 3 only in the older one, and 5 only in the newer one.
const char COLUMNS[] = "title:field gid:uint cats:mva tag:string";
const char MAIN[] = "1\tred fox\t10\t5,3,5\talpha\n2\tred dog\t20\t\t\n3\tblue fox\t30\t9\tgamma\n";
const char DELTA[] = "2\tgreen dog dog\t25\t7\tbeta\n5\tred\t50\t\t\n";

// Keeps what the last merge reported, along with the options for the next one. Tests whose result
// may not be a consistent index turn m_bSound off, and then Check() is not asked.
struct MergeTest_t : BuildTest_t
{
	std::string m_sWarning;
	bool m_bMergeKillLists = false;
	vex::Vector_T<CVexFilterSettings> m_dFilters;

	/// The result has the name of the first and ".tmp".
	bool Merge ( const char * sDst = "main", const char * sSrc = "delta" )
	{
		// Neither index is loaded here. Merge() does that itself, so a failure to load also ends
		// up in m_sError.
		CVexIndex_VLN tDst ( sDst, m_tFolder.Path ( sDst ).cstr () );
		CVexIndex_VLN tSrc ( sSrc, m_tFolder.Path ( sSrc ).cstr () );
		bool bMerged = tDst.Merge ( &tSrc, m_dFilters, m_bMergeKillLists );
		m_sError = tDst.GetLastError ().scstr ();
		m_sWarning = tDst.GetLastWarning ().scstr ();
		// Each successful merge is checked as a whole index, beyond the files that a test
		// compares.
		if ( bMerged && m_bSound )
			EXPECT_EQ ( "", Check ( ( std::string ( sDst ) + ".tmp" ).c_str () ) );
		return bMerged;
	}
	// A failed ASSERT leaves only this function; the test that called it goes on.
	void BuildBoth ( const std::string & sColumns, const std::string & sMain, const std::string & sDelta )
	{
		ASSERT_TRUE ( Build ( sColumns, sMain, "main" ) ) << m_sError;
		ASSERT_TRUE ( Build ( sColumns, sDelta, "delta" ) ) << m_sError;
	}
	// Blanks in the expected text only set rows and lists apart. The result must be that of a
	// merge into main.
	void Expect ( const std::vector<std::pair<const char *, const char *>> & dFiles, const char * sCase )
	{
		for ( const auto & [sExt, sHex] : dFiles )
			EXPECT_EQ ( WithoutBlanks ( sHex ), m_tFolder.Hex ( std::string ( "main.tmp." ) + sExt ) )
				<< sCase << ", " << sExt;
	}
};
} // namespace

TEST ( PlainIndexMerge, TakesTheNewerDocuments )
{
	MergeTest_t tTest;
	tTest.BuildBoth ( COLUMNS, MAIN, DELTA );
	ASSERT_TRUE ( tTest.Merge () ) << tTest.m_sError;
	// In .vxd the lists are those of blue, dog, fox, green and red. The first number of each
	// document is the distance from the one before: fox has 1 and then 2, so documents 1 and 3;
	// red has 1 and then 4, so 1 and 5. The older document 2 also had red, but its newer text does
	// not, so it is gone from that list.
	tTest.Expect (
		{ { "vxa", "01000000000000000a0000000200000001000000 0200000000000000190000000700000007000000"
				   "03000000000000001e0000000b0000000c000000 0500000000000000320000000000000000000000"
				   "01000000000000000a0000000300000000000000 0500000000000000320000000900000000000000"
				   "01000000000000000a0000000300000000000000 0500000000000000320000000900000000000000" },
			{ "vxm", "010000000000000002000000030000000500000002000000000000000100000007000000"
					 "03000000000000000100000009000000" },
			{ "vxs", "0005616c7068610462657461 0567616d6d61" },
			{ "vxd", "01 0301010000 0202010100 010102010201020100 0201010000 010101000401010100" },
			{ "vxp", "01 028480800100" }, { "vxe", "01" }, { "vxk", "" },
			{ "vxi", "01 b0626c7565010101 a0646f67060102 a0666f780b0202 c0677265656e140101 a0726564190202 0000"
					 "04000000 626c7565 0100000000000000 646963742d686561646572 01290000" } },
		"both" );

	// The range applies to the older index only. Document 3 with gid 30 goes, and with it the word
	// blue and the text gamma. Documents 2 and 5 of the newer index stay, although 25 and 50 lie
	// outside the range.
	tTest.m_dFilters.Add ( RangeFilter ( "gid", 10, 20 ) );
	ASSERT_TRUE ( tTest.Merge () ) << tTest.m_sError;
	tTest.Expect ( { { "vxd", "01 0202010100 0101020100 0201010000 010101000401010100" }, { "vxp", "01 028480800100" },
					   { "vxs", "0005616c7068610462657461" } },
		"with a range" );

	tTest.m_dFilters.Reset ();
	// A filter on an unknown attribute gives a warning, and the merge still succeeds.
	tTest.m_dFilters.Add ( RangeFilter ( "nope", 10, 20 ) );
	ASSERT_TRUE ( tTest.Merge () );
	EXPECT_EQ ( "no such filter attribute 'nope'", tTest.m_sWarning );
}

// The kill-list of the newer index takes documents from the older one in both rounds. The option
// decides only whether the ids are also written to the new .vxk.
TEST ( PlainIndexMerge, AppliesTheNewerKillList )
{
	MergeTest_t tTest;
	TestSource_c tMain ( "title:field gid:uint", "1\tred fox\t10\n2\tred dog\t20\n3\tblue fox\t30\n" );
	tMain.m_dKillList = { 7 };
	TestSource_c tDelta ( "title:field gid:uint", "5\tred\t50\n" );
	// Out of order and with 3 twice. Documents 1 and 3 must go all the same, and the joined list
	// must have 1, 3 and 7 once each, ascending.
	tDelta.m_dKillList = { 3, 1, 3 };
	ASSERT_TRUE ( tTest.Build ( tMain, "main" ) && tTest.Build ( tDelta, "delta" ) );
	for ( bool bMergeKillLists : { false, true } )
	{
		tTest.m_bMergeKillLists = bMergeKillLists;
		ASSERT_TRUE ( tTest.Merge () ) << tTest.m_sError;
		// Documents 2 and 5 are left, and ids in .vxd count from 1, one below the lowest row. So
		// red has 1 and then 3: 1 + 1 = 2, and 2 + 3 = 5.
		tTest.Expect ( { { "vxk", bMergeKillLists ? "0100000000000000 0300000000000000 0700000000000000" : "" },
						   { "vxd", "01 0101020100 010101000301010100" },
						   { "vxa", "020000000000000014000000 050000000000000032000000 020000000000000014000000"
									"050000000000000032000000 020000000000000014000000 050000000000000032000000" } },
			"kill-lists" );
	}

	// nothing is left
	for ( bool bKeywords : { true, false } )
	{
		tTest.m_tDictSettings.m_bKeywordsDict = bKeywords;
		TestSource_c tKilled ( "title:field gid:uint", "1\tred fox\t10\n2\tred dog\t20\n" );
		TestSource_c tEmpty ( "title:field gid:uint", "" );
		// Kills both documents of the older index, and also id 3, which neither index has.
		tEmpty.m_dKillList = { 1, 2, 3 };
		ASSERT_TRUE ( tTest.Build ( tKilled, "main" ) && tTest.Build ( tEmpty, "delta" ) );
		ASSERT_TRUE ( tTest.Merge () ) << tTest.m_sError;
		tTest.Expect ( { { "vxa", "" }, { "vxd", "01" }, { "vxi", "01" } }, "everything killed" );
		// An index without documents must still load, with either type of dictionary.
		CVexIndex_VLN tIndex ( "test", tTest.m_tFolder.Path ( "main.tmp" ).cstr () );
		ASSERT_TRUE ( tIndex.Prealloc ( false ) ) << tIndex.GetLastError ().scstr ();
		EXPECT_EQ ( 0, tIndex.GetStats ().m_iTotalDocuments );
	}
}

// Without attributes there are no rows by which a newer document could replace an older one, so
// the hits of both texts are joined. The word bb is at position 2 in one text and at 1, 2 and 3 in
// the other. The common position counts once, which gives 3 hits and not 4.
TEST ( PlainIndexMerge, JoinsTheHitsOfADocumentWithoutAttributes )
{
	MergeTest_t tTest;
	tTest.BuildBoth ( "title:field", "1\taa bb\n", "1\tbb bb bb cc\n" );
	ASSERT_TRUE ( tTest.Merge () ) << tTest.m_sError;
	tTest.Expect ( { { "vxp", "01 01010100" }, { "vxd", "01 0101010000 0103010100 0101040100" } }, "twice" );
	// the end of the shorter text stays an end, as in a build of both
	tTest.BuildBoth ( "title:field", "1\taa bb cc\n", "1\taa bb\n" );
	ASSERT_TRUE ( tTest.Merge () ) << tTest.m_sError;
	const std::string sMerged = tTest.m_tFolder.ReadText ( "main.tmp.vxd" );
	// The build gets the same id twice, and its list is what the merge has to equal.
	ASSERT_TRUE ( tTest.Build ( "title:field", "1\taa bb cc\n1\taa bb\n", "both" ) );
	EXPECT_EQ ( tTest.m_tFolder.ReadText ( "both.vxd" ), sMerged );
}

// A query may join texts to documents that no source delivers.
TEST ( PlainIndexMerge, KeepsTextsWithoutARow )
{
	MergeTest_t tTest;
	// Documents 4 and 9 have texts but no rows, so the result is not given to Check().
	tTest.m_bSound = false;
	TestSource_c tMain ( "title:field gid:uint", "5\tx\t1\n7\tx\t1\n" );
	tMain.m_dJoined = { { 4, "x" }, { 9, "y" } };
	ASSERT_TRUE ( tTest.Build ( tMain, "main" ) && tTest.Build ( "title:field gid:uint", "6\tx\t1\n", "delta" ) );
	ASSERT_TRUE ( tTest.Merge () ) << tTest.m_sError;
	// Ids count from 3 here, one below the joined document 4, not from the lowest row. So x is in
	// 4, 5, 6 and 7, each 1 further, and y is in 3 + 6 = 9.
	tTest.Expect ( { { "vxd", "01 01010101 01010101 01010101 01010101 00 06010101 00" } }, "joined" );
	ASSERT_TRUE ( tTest.Merge ( "delta", "main" ) ) << tTest.m_sError;

	// a condition on attributes cannot hold for them
	tTest.m_dFilters.Add ( RangeFilter ( "gid", 0, 5 ) );
	ASSERT_TRUE ( tTest.Merge () ) << tTest.m_sError;
	// The joined documents 4 and 9 are gone, and y with them. Ids still count from 3, so x begins
	// with 2 for document 5, followed by 6 and 7.
	tTest.Expect ( { { "vxd", "01 02010101 01010101 01010101 00" } }, "joined, with a range" );

	// ids that lie far apart are looked up in another way
	TestSource_c tFar ( "title:field gid:uint", "5\tx\t1\n1000\tx\t1\n" );
	tFar.m_dJoined = tMain.m_dJoined;
	ASSERT_TRUE ( tTest.Build ( tFar, "main" ) && tTest.Merge () ) << tTest.m_sError;
	// Document 1000 follows 6 at a distance of 994, which is 7 * 128 + 98 and takes the two bytes
	// 87 62. Rows 5 and 1000 are too far apart for bits, so MergeSide_c asks the rows of the
	// index.
	tTest.Expect ( { { "vxd", "01 02010101 01010101 8762010101 00" } }, "joined, far apart" );
}

// An index that was built whole goes through a merge with nothing: then it must equal the merge of its parts.
TEST ( PlainIndexMerge, EqualsABuildOfAllDocuments )
{
	// Each case sets up another way through the merge: the type of dictionary, the hit format,
	// words with or without hitlists, and attributes in rows or inline.
	const struct
	{
		const char * sName;
		const char * sColumns;
		void ( *fnSetup ) ( BuildTest_t & );
	} dCases[] = {
		{ "keywords", "title:field body:field gid:uint cats:mva wide:mva64 tag:string", [] ( BuildTest_t & ) {} },
		{ "crc", "title:field body:field gid:uint cats:mva wide:mva64 tag:string",
			[] ( BuildTest_t & t ) { t.m_tDictSettings.m_bKeywordsDict = false; } },
		{ "plain hits", "title:field body:field gid:uint",
			[] ( BuildTest_t & t ) { t.m_tSettings.m_eHitFormat = VEX_HIT_FORMAT_PLAIN; } },
		{ "hitless", "title:field body:field gid:uint",
			[] ( BuildTest_t & t ) { t.m_tSettings.m_eHitless = VEX_HITLESS_ALL; } },
		{ "listed hitless words", "title:field body:field gid:uint",
			[] ( BuildTest_t & t )
			{
				t.m_tFolder.Write ( "words", "w1 w2 w3 w300" );
				t.m_tSettings.m_eHitless = VEX_HITLESS_SOME;
				t.m_tSettings.m_sHitlessFiles = t.m_tFolder.Path ( "words" );
			} },
		{ "infixes", "title:field body:field gid:uint", [] ( BuildTest_t & t ) { t.m_tSettings.m_iMinInfixLen = 2; } },
		{ "inline", "title:field body:field gid:uint big:bigint",
			[] ( BuildTest_t & t ) { t.m_tSettings.m_eDocinfo = VEX_DOCINFO_INLINE; } },
		{ "inline, crc, plain hits", "title:field body:field gid:uint big:bigint",
			[] ( BuildTest_t & t )
			{
				t.m_tSettings.m_eDocinfo = VEX_DOCINFO_INLINE;
				t.m_tSettings.m_eHitFormat = VEX_HIT_FORMAT_PLAIN;
				t.m_tDictSettings.m_bKeywordsDict = false;
			} },
	};
	vexSetLogger ( nullptr );
	std::mt19937 tRandom ( 17 );
	for ( const auto & tCase : dCases )
	{
		MergeTest_t tTest;
		tCase.fnSetup ( tTest );
		bool bInline = tTest.m_tSettings.m_eDocinfo == VEX_DOCINFO_INLINE;
		std::string sMain, sDelta, sAll;
		for ( int i = 1; i <= 600; i++ )
		{
			auto fnLine = [&]
			{
				std::string sLine = std::to_string ( i * 2 ) + "\t";
				// The limit is drawn again for each word, so short texts are common. The range of
				// words varies as well: low numbers are in many documents, high ones in few.
				for ( uint32_t j = 0; j <= tRandom () % 12; j++ )
					sLine += "w" + std::to_string ( tRandom () % ( 1 + tRandom () % 400 ) ) + ( j == 5 ? "\t" : " " );
				// The tab after the sixth word begins the second field. A shorter text has not got
				// there, so its second field is left empty.
				if ( std::count ( sLine.begin (), sLine.end (), '\t' ) == 1 )
					sLine += "\t";
				sLine +=
					"\t" + std::to_string ( 1000 + tRandom () % 99 ) + "\t" + std::to_string ( 1000 + tRandom () % 9 );
				return sLine + ",7\t" + ( tRandom () % 3 ? "5" : "" ) + "\t" + std::string ( tRandom () % 200, 'x' ) +
					   "\n";
			};
			std::string sOld = fnLine ();
			std::string sNew = fnLine ();
			// with inline attributes, both versions of a document would stay
			bool bInMain = tRandom () % 3 != 0;
			// Each id is in at least one of the two. With rows, a quarter of the documents in main
			// get a newer version as well, about one in six of all.
			bool bInDelta = bInline ? !bInMain : !bInMain || tRandom () % 4 == 0;
			sMain += bInMain ? sOld : "";
			sDelta += bInDelta ? sNew : "";
			sAll += bInDelta ? sNew : sOld;
		}
		ASSERT_TRUE ( tTest.Build ( tCase.sColumns, sMain, "main" ) ) << tTest.m_sError;
		ASSERT_TRUE ( tTest.Build ( tCase.sColumns, sAll, "all" ) && tTest.Build ( tCase.sColumns, "", "none" ) );
		ASSERT_TRUE ( tTest.Merge ( "all", "none" ) ) << tTest.m_sError;
		// whatever format the newer index has, the result has that of the older one
		for ( EVexHitFormat eFormat : { VEX_HIT_FORMAT_PLAIN, VEX_HIT_FORMAT_INLINE } )
		{
			// The indexes main and all are built by now, so this changes the format of delta
			// alone.
			tTest.m_tSettings.m_eHitFormat = eFormat;
			ASSERT_TRUE ( tTest.Build ( tCase.sColumns, sDelta, "delta" ) ) << tTest.m_sError;
			ASSERT_TRUE ( tTest.Merge ( "main", "delta" ) ) << tTest.m_sError;
			for ( const char * sExt : { "vxa", "vxd", "vxe", "vxi", "vxk", "vxm", "vxp", "vxs" } )
				if ( !bInline || strcmp ( sExt, "vxd" ) ) // relative to the older index's least values
					EXPECT_TRUE ( tTest.m_tFolder.ReadText ( std::string ( "main.tmp." ) + sExt ) ==
								  tTest.m_tFolder.ReadText ( std::string ( "all.tmp." ) + sExt ) )
						<< tCase.sName << ", " << sExt << ", " << eFormat;
		}
	}
	vexSetLogger ( vexLogToStdout );
}

// Long lists go over in whole blocks of documents, up to a change and from where they fit again. Changes are most
// likely at the ends of blocks.
TEST ( PlainIndexMerge, CopiesBlocksAroundEveryChange )
{
	vexSetLogger ( nullptr );
	const char * sColumns = "title:field body:field gid:uint";
	std::mt19937 tRandom ( 29 );
	// The settings repeat after 12 rounds, so each combination meets three different sets of
	// documents. They choose the dictionary, the hit format, up to 5 changes, and a far id in each
	// third round.
	for ( int iRound = 0; iRound < 36; iRound++ )
	{
		MergeTest_t tTest;
		tTest.m_tDictSettings.m_bKeywordsDict = iRound % 2;
		tTest.m_tSettings.m_eHitFormat = iRound % 4 < 2 ? VEX_HIT_FORMAT_INLINE : VEX_HIT_FORMAT_PLAIN;
		const int iDocs = 120 + int ( tRandom () % 600 );
		std::set<int> dChanged;
		for ( int i = iRound % 6; i > 0; i-- )
		{
			// The first document, the last, the end of a block of 128, or any other, each moved by
			// one at most. Places can coincide or lie outside of 1 to iDocs, and then the round
			// has fewer changes.
			const int dPlaces[] = { 1, iDocs, 128 * int ( 1 + tRandom () % 5 ), int ( 1 + tRandom () % iDocs ) };
			dChanged.insert ( dPlaces[tRandom () % 4] + int ( tRandom () % 3 ) - 1 );
		}

		std::string sMain, sDelta, sAll;
		std::vector<uint64_t> dKilled;
		const auto fnLine = [&] ( int iID )
		{
			// The words once and all are in each document, so their lists are long enough for
			// whole blocks. The word all has one hit or two, so with inline hits some of its
			// documents need a hitlist and others do not.
			std::string sLine = std::to_string ( iID ) + "\tonce all" + ( tRandom () % 2 ? " all" : "" ) + "\t";
			for ( int i = int ( tRandom () % 5 ); i > 0; i-- )
				sLine += "w" + std::to_string ( tRandom () % ( 1 + tRandom () % 9 ) ) + " ";
			return sLine + "\t" + std::to_string ( tRandom () % 100 ) + "\n";
		};
		for ( int i = 1; i <= iDocs; i++ )
		{
			// Ids are multiples of 10, which leaves room for a new document between two others.
			const std::string sOld = fnLine ( i * 10 );
			sMain += sOld;
			// Change 1 replaces the document, 2 adds another with an id 5 higher, and 3 kills it.
			// The full text sAll therefore loses the old line for 1 and 3, and keeps it for 2.
			const int iChange = dChanged.count ( i ) ? int ( 1 + tRandom () % 3 ) : 0;
			const std::string sNew = iChange == 1 ? fnLine ( i * 10 ) : iChange == 2 ? fnLine ( i * 10 + 5 ) : "";
			if ( iChange == 3 )
				dKilled.push_back ( uint64_t ( i ) * 10 );
			sDelta += sNew;
			sAll += ( iChange == 1 || iChange == 3 ? "" : sOld ) + sNew;
		}
		if ( iRound % 3 == 0 )
			dKilled.push_back ( 1000000000000 ); // too far from the others for a bit for each id
		TestSource_c tDelta ( sColumns, sDelta );
		tDelta.m_dKillList = dKilled;
		ASSERT_TRUE ( tTest.Build ( sColumns, sMain, "main" ) && tTest.Build ( tDelta, "delta" ) &&
					  tTest.Build ( sColumns, sAll, "all" ) && tTest.Build ( sColumns, "", "none" ) );
		ASSERT_TRUE ( tTest.Merge ( "main", "delta" ) && tTest.Merge ( "all", "none" ) ) << tTest.m_sError;
		for ( const char * sExt : { "vxd", "vxe", "vxi", "vxp" } )
		{
			const std::string sMerged = tTest.m_tFolder.ReadText ( std::string ( "main.tmp." ) + sExt );
			EXPECT_TRUE ( sMerged == tTest.m_tFolder.ReadText ( std::string ( "all.tmp." ) + sExt ) ) << iRound << sExt;
			// a build writes the lists of a keywords dictionary in another order
			if ( iRound % 2 == 0 )
				EXPECT_TRUE ( sMerged == tTest.m_tFolder.ReadText ( std::string ( "all." ) + sExt ) ) << iRound << sExt;
		}
	}
	vexSetLogger ( vexLogToStdout );
}

// A merge writes texts in the order of rows, so it shows whether a build that had to move them in parts gave each row
// its own.
TEST ( PlainIndexMerge, FindsTheTextsOfEveryRowWhateverOrderTheyCameIn )
{
	// Each text begins with its id, so a text given to the wrong row shows. The lengths i * 7919 %
	// 1500 take each value from 0 to 1499 forty times, which makes about 45 MB of text.
	std::vector<std::string> dLines;
	for ( int i = 1; i <= 60000; i++ )
		dLines.push_back ( std::to_string ( i ) + "\tx\t1\t1\t" + std::to_string ( i ) +
						   std::string ( size_t ( i * 7919LL % 1500 ), 'x' ) + "\n" );
	MergeTest_t tTest;
	ASSERT_TRUE ( tTest.Build ( COLUMNS, "", "none" ) );
	for ( const char * sName : { "sorted", "shuffled" } )
	{
		std::string sLines;
		for ( const std::string & sLine : dLines )
			sLines += sLine;
		ASSERT_TRUE ( tTest.Build ( COLUMNS, sLines, sName ) && tTest.Merge ( sName, "none" ) ) << tTest.m_sError;
		// Puts the same lines in another order for the second build. The merged rows ascend by id
		// in both cases, so the files must be equal.
		std::shuffle ( dLines.begin (), dLines.end (), std::mt19937 ( 5 ) );
	}
	for ( const char * sExt : { ".tmp.vxa", ".tmp.vxs" } )
		EXPECT_TRUE ( tTest.m_tFolder.ReadText ( std::string ( "sorted" ) + sExt ) ==
					  tTest.m_tFolder.ReadText ( std::string ( "shuffled" ) + sExt ) )
			<< sExt;
}

// Each of the two words has hitlists in one index and only counts and fields in the other, so the
// result can keep no hitlists for either.
TEST ( PlainIndexMerge, DropsHitlistsThatOnlyOneSideHas )
{
	MergeTest_t tTest;
	tTest.m_tSettings.m_eHitless = VEX_HITLESS_SOME;
	tTest.m_tSettings.m_sHitlessFiles = tTest.m_tFolder.Path ( "words" );
	tTest.m_tFolder.Write ( "words", "red" );
	ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint", "1\tred fox\tred red\t1\n", "main" ) );
	// The build of main has already read the list, so it can change now. In main red is without
	// hitlists, in delta fox is.
	tTest.m_tFolder.Write ( "words", "fox" );
	ASSERT_TRUE ( tTest.Build ( "title:field body:field gid:uint", "2\tfox\tred fox fox\t1\n", "delta" ) );
	ASSERT_TRUE ( tTest.Merge () ) << tTest.m_sError;
	// hits and fields stay: fox 1 in field 0, then 3 in both; red 3 in both, then 1 in field 1
	tTest.Expect ( { { "vxd", "01 01010101 01030300 00 01030301 01010200 00" }, { "vxp", "01" } }, "words" );
}

TEST ( PlainIndexMerge, ServesIndexesThatAreLoaded )
{
	MergeTest_t tTest;
	tTest.m_tSettings.m_eHitFormat = VEX_HIT_FORMAT_PLAIN;
	ASSERT_TRUE ( tTest.Build ( COLUMNS, MAIN, "main" ) );
	tTest.m_tSettings.m_eHitFormat = VEX_HIT_FORMAT_INLINE;
	ASSERT_TRUE ( tTest.Build ( COLUMNS, DELTA, "delta" ) );
	CVexIndex_VLN tDst ( "main", tTest.m_tFolder.Path ( "main" ).cstr () );
	CVexIndex_VLN tSrc ( "delta", tTest.m_tFolder.Path ( "delta" ).cstr () );
	// vexMerge() does not load anything, and it needs both indexes loaded with this setting.
	tDst.SetPreopen ( true );
	tSrc.SetPreopen ( true );
	ASSERT_TRUE ( tDst.Prealloc ( false ) && tSrc.Prealloc ( false ) );

	CVexString sError;
	CVexIndexProgress tProgress;
	for ( bool bStop : { true, false } )
	{
		// The first round asks to stop before the merge begins: it must return false with an empty
		// error and leave no files. The second one runs to its end.
		const std::atomic<int> iStops{ bStop };
		// Ids 0 and UINT64_MAX are in neither index and must have no effect. The second is also
		// what a side without rows left reports as its id in MergeRows().
		EXPECT_EQ ( !bStop, vexMerge ( &tDst, &tSrc, { 0, 1, UINT64_MAX }, sError, tProgress, &iStops, true ) );
		EXPECT_TRUE ( sError.IsEmpty () ) << sError.cstr ();
		EXPECT_EQ ( bStop, tTest.Leftovers ().empty () ) << tTest.Leftovers ();
	}
	// in the format of the newer index, and without document 1
	tTest.Expect ( { { "vxd", "01 0201010000 0102010100 0201020100 0101010000 0401010100" } }, "loaded" );
	EXPECT_EQ ( "", tTest.Check ( "main.tmp" ) );
}

// A server takes over new files, and a build replaces others, while the merge is at work.
TEST ( PlainIndexMerge, ReadsWhatItLoaded )
{
	MergeTest_t tTest;
	tTest.BuildBoth ( COLUMNS, MAIN, DELTA );
	ASSERT_TRUE ( tTest.Build ( COLUMNS, "7\tother words\t70\t7\tdelta\n", "next" ) );
	auto fnFiles = [&]
	{
		std::string sFiles;
		for ( const char * sExt : { "vxa", "vxd", "vxe", "vxi", "vxk", "vxm", "vxp", "vxs" } )
			sFiles += tTest.m_tFolder.Hex ( std::string ( "main.tmp." ) + sExt ) + " ";
		return sFiles;
	};
	// The second round adds its range to the first, so gid must lie in both. The range 0 to 90
	// lets all documents pass, while 20 to 90 rejects document 1.
	for ( int64_t iFrom : { 0, 20 } ) // a filter reads the rows once more
	{
		// Each round needs the first contents again, as the round before has replaced both
		// indexes.
		tTest.BuildBoth ( COLUMNS, MAIN, DELTA );
		tTest.m_dFilters.Add ( RangeFilter ( "gid", iFrom, 90 ) );
		ASSERT_TRUE ( tTest.Merge () );
		// The result of the same merge when nothing is replaced meanwhile.
		const std::string sUndisturbed = fnFiles ();

		CVexIndex_VLN tDst ( "main", tTest.m_tFolder.Path ( "main" ).cstr () );
		CVexIndex_VLN tSrc ( "delta", tTest.m_tFolder.Path ( "delta" ).cstr () );
		// Loading must come before the files change, since the merge is to work with what was
		// opened here.
		for ( CVexIndex_VLN * pIndex : { &tDst, &tSrc } )
		{
			pIndex->SetPreopen ( true );
			ASSERT_TRUE ( pIndex->Prealloc ( false ) );
		}
		// Copies are moved, as the next round needs the files of next again. copy_file() fails
		// where the target exists, but Rename() has taken the copies of the round before away.
		for ( const char * sExt : { "vex", "vxa", "vxd", "vxe", "vxi", "vxk", "vxm", "vxp", "vxs" } )
			std::filesystem::copy_file ( tTest.m_tFolder.Path ( std::string ( "next." ) + sExt ).cstr (),
				tTest.m_tFolder.Path ( std::string ( "moved." ) + sExt ).cstr () );
		CVexIndex_VLN tMoved ( "moved", tTest.m_tFolder.Path ( "moved" ).cstr () );
		ASSERT_TRUE ( tMoved.Rename ( tTest.m_tFolder.Path ( "delta" ).cstr () ) ) << tMoved.GetLastError ().cstr ();
		ASSERT_TRUE ( tTest.Build ( COLUMNS, "8\tyet other words\t80\t8\tzeta\n", "main" ) );
		// Both names lead to other documents by now. The merge must still give the bytes that it
		// gave undisturbed.
		EXPECT_TRUE ( tDst.Merge ( &tSrc, tTest.m_dFilters, false ) ) << tDst.GetLastError ().cstr ();
		EXPECT_EQ ( sUndisturbed, fnFiles () );
	}
}

// Whoever loads an index while a server puts another set in place gets one of both, never a mix or nothing.
TEST ( LoadedFiles, AreOfOneSet )
{
	BuildTest_t tTest;
	for ( int iSet : { 1, 2 } )
	{
		// Set 1 has 5 documents with word1, set 2 has 10 with word2. So the number of documents
		// tells which ids and words a loaded index must have.
		std::string sLines;
		for ( int i = 1; i <= iSet * 5; i++ )
			sLines += std::to_string ( i ) + "\tword" + std::to_string ( iSet ) + "\t" + std::to_string ( iSet ) + "\n";
		ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", sLines, std::to_string ( iSet ).c_str () ) );
	}
	const std::vector<std::string> dExts = { "vex", "vxa", "vxd", "vxe", "vxi", "vxk", "vxm", "vxp", "vxs" };
	auto fnPath = [&] ( const std::string & sSet, const std::string & sExt )
	{ return std::filesystem::path ( tTest.m_tFolder.Path ( sSet + "." + sExt ).cstr () ); };
	auto fnReplace = [&] ( const std::string & sSet )
	{
		// Copying comes first, so that the change itself consists of quick removals and renames.
		// Between these, files of t are missing, and a loader that began before may already have
		// some of the other set.
		for ( const std::string & sExt : dExts )
			std::filesystem::copy_file ( fnPath ( sSet, sExt ), fnPath ( "t.new", sExt ) );
		for ( const std::string & sExt : dExts )
			std::filesystem::remove ( fnPath ( "t", sExt ) );
		for ( const std::string & sExt : dExts )
			std::filesystem::rename ( fnPath ( "t.new", sExt ), fnPath ( "t", sExt ) );
	};
	fnReplace ( "1" );
	std::atomic<bool> bStop = false;
	std::thread tServer (
		[&]
		{
			for ( int i = 0; !bStop; i++ )
			{
				// Set 1 is in place at the start, so the first change brings set 2.
				fnReplace ( i % 2 ? "1" : "2" );
				vexSleepMsec ( 1 );
			}
		} );
	int iLoaded = 0;
	for ( int i = 0; i < 500; i++ )
	{
		CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
		if ( !tIndex.Prealloc ( false ) )
			continue; // changed as often as it was tried
		iLoaded++;
		const int64_t iDocs = tIndex.GetStats ().m_iTotalDocuments;
		// The id 5 or 10 must be there and the next one not, so the rows belong to the same set as
		// the count.
		EXPECT_TRUE ( tIndex.HasDocid ( uint64_t ( iDocs ) ) && !tIndex.HasDocid ( uint64_t ( iDocs ) + 1 ) );
		vex::Vector_T<CVexKeywordInfo> dWords;
		GetKeywordsSettings_t tSettings;
		tSettings.m_bStats = true;
		CVexString sError;
		// The dictionary must have the word of the same set, in as many documents as the index
		// counts.
		EXPECT_TRUE ( tIndex.GetKeywords ( dWords, iDocs == 5 ? "word1" : "word2", tSettings, &sError ) );
		EXPECT_TRUE ( dWords.GetLength () == 1 && dWords[0].m_iDocs == iDocs );
	}
	// The thread uses locals of this test by reference, so it has to end before they do.
	bStop = true;
	tServer.join ();
	// Loads that fail are passed over above, so without this a loader that gave up each time would
	// pass the test.
	EXPECT_GT ( iLoaded, 400 );
}

// A merge may fail or copy what is wrong, but never read or write outside of what it has.
TEST ( PlainIndexMerge, SurvivesAnyDamagedByte )
{
	vexSetLogger ( nullptr );
	MergeTest_t tTest;
	tTest.BuildBoth ( COLUMNS, MAIN, DELTA );
	// The result may have wrong contents that Check() would report. What counts here is that the
	// merge ends, and that a failure comes with an error text.
	tTest.m_bSound = false;
	std::mt19937 tRandom ( 23 );
	for ( const char * sExt : { "vxa", "vxd", "vxi", "vxk", "vxm", "vxp", "vxs" } )
	{
		std::string sFile = std::string ( "main." ) + sExt;
		std::string sSound = tTest.m_tFolder.ReadText ( sFile );
		// Each byte becomes 0, 7F, FF and a random value in turn. In packed numbers a set top bit
		// means that more bytes follow, so 7F ends such a number and FF runs it on into the next
		// byte.
		for ( size_t i = 0; i < sSound.size (); i++ )
			for ( char cByte : { char ( 0 ), char ( 0x7F ), char ( 0xFF ), char ( tRandom () ) } )
			{
				tTest.Poke ( sFile, i, { cByte } );
				bool bMerged = tTest.Merge ();
				EXPECT_TRUE ( bMerged || !tTest.m_sError.empty () ) << sFile << " " << i;
				// Puts the whole contents back, so that one byte at a time is wrong.
				tTest.m_tFolder.Write ( sFile, sSound );
			}
	}
	vexSetLogger ( vexLogToStdout );
}

TEST ( PlainIndexMerge, SurvivesAnyDamagedSkiplist )
{
	vexSetLogger ( nullptr );
	MergeTest_t tTest;
	std::string sMain;
	// With 600 documents the list of x is long enough for a skiplist. The delta only adds document
	// 601 behind them, so whole blocks can be copied by their damaged places.
	for ( int i = 1; i <= 600; i++ )
		sMain += std::to_string ( i ) + "\tx x\t1\n";
	tTest.BuildBoth ( "title:field gid:uint", sMain, "601\tx\t1\n" );
	tTest.m_bSound = false;
	const std::string sSound = tTest.m_tFolder.ReadText ( "main.vxe" );
	// Begins at 1, because the first byte belongs to no skiplist: it is there even when no word
	// has one.
	for ( size_t i = 1; i < sSound.size (); i++ )
		for ( char cByte : { char ( 0x70 ), char ( 0x7F ), char ( 0xFF ) } )
		{
			tTest.Poke ( "main.vxe", i, { cByte } );
			EXPECT_TRUE ( tTest.Merge () || !tTest.m_sError.empty () ) << i;
			tTest.m_tFolder.Write ( "main.vxe", sSound );
		}
	// At least one damage must be noticed as what it is, by the checks in CopyBlocks() or
	// EndWord(), and not just end in some error.
	tTest.Poke ( "main.vxe", 2, "\x70" );
	EXPECT_FALSE ( tTest.Merge () );
	EXPECT_NE ( std::string::npos, tTest.m_sError.find ( "wrong skiplist in " ) ) << tTest.m_sError;
	vexSetLogger ( vexLogToStdout );
}

TEST ( PlainIndexMerge, RefusesDamagedAndForeignIndexes )
{
	// A row of COLUMNS has two words for the id, then one each for gid, cats and tag. So in the
	// row of document 1 the list offset is at byte 12 and the text offset at byte 16. Both become
	// far larger than the pools.
	const struct
	{
		const char * sFile;
		size_t uPos;
		// A string with its own length, as the bytes to write may end with a 0.
		std::string sBytes;
		const char * sError;
	} dCases[] = { { "main.vxa", 12, { "\xff\xff\xff\0", 4 }, "broken index: mva offset out of bounds, id=1" },
		{ "main.vxa", 16, { "\xff\xff\xff\0", 4 }, "broken index: string offset out of bounds, id=1" },
		{ "main.vxi", 9, "\x7f", "broken dictionary" } };
	for ( const auto & tCase : dCases )
	{
		MergeTest_t tTest;
		tTest.BuildBoth ( COLUMNS, MAIN, DELTA );
		tTest.Poke ( tCase.sFile, tCase.uPos, tCase.sBytes );
		EXPECT_FALSE ( tTest.Merge () );
		EXPECT_NE ( std::string::npos, tTest.m_sError.find ( tCase.sError ) ) << tTest.m_sError;
	}

	for ( const auto & [sFile, sError] :
		{ std::pair ( "delta.vxd", "unexpected eof" ), std::pair ( "delta.vxp", "the end of the file is missing" ) } )
	{
		MergeTest_t tTest;
		tTest.BuildBoth ( COLUMNS, MAIN, DELTA );
		std::string sText = tTest.m_tFolder.ReadText ( sFile );
		// Leaves out the last byte. In .vxd that is the end of the last list, so the reader meets
		// the end of the file there, and NextWord() reports it before it goes on.
		tTest.m_tFolder.Write ( sFile, sText.substr ( 0, sText.size () - 1 ) );
		EXPECT_FALSE ( tTest.Merge () ) << sFile;
		EXPECT_NE ( std::string::npos, tTest.m_sError.find ( sError ) ) << tTest.m_sError;
	}

	MergeTest_t tTest;
	tTest.BuildBoth ( COLUMNS, MAIN, DELTA );
	// This one has a field but none of the three attributes of COLUMNS.
	ASSERT_TRUE ( tTest.Build ( "title:field", "1\tx\n", "other" ) );
	// Holds for all builds that follow, so extern and inline have the same type of dictionary and
	// differ in how they store attributes.
	tTest.m_tDictSettings.m_bKeywordsDict = false;
	ASSERT_TRUE ( tTest.Build ( COLUMNS, DELTA, "crc" ) );
	EXPECT_FALSE ( tTest.Merge ( "main", "other" ) );
	EXPECT_NE ( std::string::npos, tTest.m_sError.find ( "attribute count mismatch" ) ) << tTest.m_sError;
	EXPECT_FALSE ( tTest.Merge ( "main", "crc" ) );
	// Compared as a whole, so any change of the wording or the blanks in the message has to be
	// made here too.
	EXPECT_EQ ( "dictionary types must be the same (dst dict=keywords, src dict=crc )", tTest.m_sError );
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "1\tx\t5\n", "extern" ) );
	tTest.m_tSettings.m_eDocinfo = VEX_DOCINFO_INLINE;
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "2\tx\t5\n", "inline" ) );
	EXPECT_FALSE ( tTest.Merge ( "extern", "inline" ) );
	EXPECT_EQ ( "docinfo storage on non-empty indexes must be the same (dst docinfo 2, empty 0, src docinfo 1, empty 0",
		tTest.m_sError );
	// Nothing was built under this name. The error has to begin by saying that the source could
	// not be loaded.
	EXPECT_FALSE ( tTest.Merge ( "main", "missing" ) );
	EXPECT_EQ ( 0u, tTest.m_sError.find ( "source index preload failed: failed to open " ) ) << tTest.m_sError;
}
