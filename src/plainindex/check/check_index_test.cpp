/*
 * Damages the files of small built indexes byte by byte and looks at what the check prints. Most
 * cases save the sound file, write over a few bytes, run the check and put the file back, so that
 * one build serves many cases. A check of the sound index comes first, to prove that the failure
 * comes from the damage. Other tests cover text files that are gone, bytes damaged without regard
 * to their meaning, and the counting of failures past the print threshold.
 */
#include "plainindex/build/build_fixture.h"

namespace
{
/// 300 documents with a common word, and lists and texts in the first of them.
struct CheckTest_t : BuildTest_t
{
	explicit CheckTest_t ( bool bKeywords )
	{
		vexSetLogger ( nullptr );
		m_tDictSettings.m_bKeywordsDict = bKeywords;
		std::string sLines;
		// Ids are even, from 2 to 600, so a damaged id such as 5 matches no row. The word "rare"
		// is in documents 100, 200 and 300 by count. The byte 1 inside the text reads as a
		// plausible length, which lets an offset into the middle of a string stay within bounds
		// and still be wrong.
		for ( int i = 1; i <= 300; i++ )
			sLines += std::to_string ( i * 2 ) + "\tall all" + ( i % 100 ? "\t" : " rare\t" ) + std::to_string ( i ) +
					  ( i < 4 ? "\t3,5\ta\1c" : "\t\t" ) + "\t1.5\n";
		EXPECT_TRUE ( Build ( "title:field gid:uint cats:mva tag:string price:float", sLines ) ) << m_sError;
	}
	~CheckTest_t () { vexSetLogger ( vexLogToStdout ); }
};
} // namespace

TEST ( PlainIndexCheck, NamesWhatIsDamaged )
{
	using namespace std::string_literals;
	// A row of t.vxa takes 24 bytes: the id at 0, gid at 8, cats at 12, tag at 16 and price at 20.
	// The 300 rows end at byte 7200, where the least values of block 0 begin, so 7208 is its least
	// gid.
	const struct
	{
		bool bKeywords;
		const char * sFile;
		size_t uPos;
		// Bytes that hold a zero need the s suffix, as a plain literal would end at the zero when
		// made into a string.
		std::string sBytes;
		const char * sLine; ///< one of those that the check prints
	} dCases[] = {
		// words
		{ true, "t.vxi", 12, "\xb4", "wrong word-delta (pos=12, word=all, len=3, begin=4, delta=4)" },
		{ true, "t.vxi", 13, "a", "word order decreased (pos=12, word=aare, prev=all)" },
		{ true, "t.vxi", 19, "\0"s, "invalid docs/hits (pos=12, word=rare, docs=0, hits=3)" },
		{ true, "t.vxi", 19, "\2", "doc count mismatch (wordid=0(rare), dict=2, doclist=3, hitless=false)" },
		{ true, "t.vxi", 20, "\4", "hit count mismatch (wordid=0(rare), dict=4, doclist=3, hitlist=3)" },
		{ true, "t.vxi", 11, "\x0b", "invalid skiplist offset (wordid=0(all), off=11, max=10)" },
		{ true, "t.vxi", 17, "\xff",
			"unexpected doclist offset, off the file (wordid=0(rare)(2), dictpos=16306, doclistsize=1218)" },
		{ true, "t.vxi", 12, "\0"s, "unexpected checkpoint (pos=12, word=1, words=1, expected=64)" },
		{ true, "t.vxi", 27, "b", "checkpoint 0 differs (read_word=bll, readpos=1, calc_word=all, calcpos=1)" },
		{ false, "t.vxi", 1, "\xec",
			"checkpoint 0 differs (readid=7901009330003018173, readpos=1, calcid=7828951735965090237, calcpos=1)" },
		{ false, "t.vxi", 13, "\x81\xff\xff\xff\xff\xff\xff\xff\xff\x7f",
			"wordid decreased (pos=13, wordid=7901009330003018172, previd=7901009330003018173)" },
		{ false, "t.vxi", 22, "\0"s, "doclist offset decreased (pos=13, wordid=16640971154896050852)" },
		{ false, "t.vxi", 22, "\x11",
			"unexpected doclist offset (wordid=16640971154896050852()(2), dictpos=18, doclistpos=17)" },

		// documents and hits
		{ true, "t.vxd", 2, "\3", "doc hit count mismatch (wordid=0(all), docid=2, doclist=3, hitlist=2)" },
		{ true, "t.vxd", 3, "\3", "field mask mismatch (wordid=0(all), docid=2)" },
		{ true, "t.vxd", 5, "\3", "row not found (wordid=0(all), docid=5)" },
		{ true, "t.vxp", 1, "\x88", "hit field out of schema (wordid=0(all), docid=2, field=128)" },
		{ true, "t.vxp", 1, "\x84\x80\x80\x01\x01",
			"multiple tail hits (wordid=0(all), docid=2, hit=0x800002, last=0x800001)" },
		{ true, "t.vxp", 1, "\x05\x83\xff\xff\x7d", "hit decreased (wordid=0(all), docid=2, hit=2, last=5)" },
		{ true, "t.vxp", 1, "\x02\x8f\xff\xff\xff\x7f",
			"hit entries sorting order decreased (wordid=0(all), docid=2, hit=1, last=2)" },
		{ false, "t.vxd", 20, "\5",
			"unexpected hitlist offset (wordid=16640971154896050852(), docid=2, expected=5, actual=1)" },
		{ true, "t.vxe", 1, "\x7e",
			"skiplist entry 1 mismatch (wordid=0(all), exp={256, 513, 760}, got={255, 513, 760})" },

		// lists and texts
		{ true, "t.vxm", 0, "\3", "missed or damaged MVA (row=0, docid expected=2)" },
		{ true, "t.vxm", 8, "\x7f", "MVA count out of bounds (row=0, mvaattr=0, docid expected=2, got=2, count=127)" },
		{ true, "t.vxm", 8, "\4", "MVA count out of bounds (row=0, mvaattr=0, docid expected=2, got=2, count=4)" },
		{ true, "t.vxm", 12, "\5",
			"unsorted MVA values (row=0, mvaattr=0, docid expected=2, got=2, val[0]=5, val[1]=5)" },
		{ true, "t.vxm", 16, "\6",
			"unexpected MVA value (row=0, attr=1, docid=2, block=0, index=1, value=0x6, min=0x3, max=0x5)" },
		{ true, "t.vxs", 9, "\4", "string length out of bounds (offset=9, len=4)" },

		// rows
		{ true, "t.vxa", 8, "\xff",
			"unexpected attribute value (row=0, attr=0, docid=2, block=0, value=0x255, min=0x1, max=0x128)" },
		{ true, "t.vxa", 12, "\xff", "MVA index out of bounds (row=0, mvaattr=0, docid=2, index=255)" },
		{ true, "t.vxa", 16, "\2", "string length out of bounds (row=0, stringattr=0, docid=2, index=2)" },
		{ true, "t.vxa", 16, "\3", "string offset is not a string start (row=0, stringattr=0, docid=2, offset=3)" },
		{ true, "t.vxa", 16, "\xff", "string offset out of bounds (row=0, stringattr=0, docid=2, index=255)" },
		{ true, "t.vxa", 20, "\0\0\x80\x7f"s,
			"float attribute is infinity (row=0, attr=0, id=2, raw=0x7f800000, value=inf)" },
		{ true, "t.vxa", 24, "\2", "docid decreased (row=1, id=2, lastid=2)" },
		{ true, "t.vxa", 7200, "\3", "unexpected docid range (row=0, docid=2, block=0, min=3, max=256)" },
		{ true, "t.vxa", 7208, "\xff", "invalid attribute range (row=0, block=0, min=255, max=128)" },
		{ true, "t.vxk", 0, "\5\0\0\0\0\0\0\0\3\0\0\0\0\0\0\0"s, "unsorted kill-list values (val[0]=5, val[1]=3)" },
	};
	// One index for each kind of dictionary, built once and shared by the cases.
	CheckTest_t tKeywords ( true );
	CheckTest_t tCrc ( false );
	EXPECT_EQ ( "", tKeywords.Check () );
	EXPECT_EQ ( "", tCrc.Check () );
	for ( const auto & tCase : dCases )
	{
		CheckTest_t & tTest = tCase.bKeywords ? tKeywords : tCrc;
		const std::string sSound = tTest.m_tFolder.ReadText ( tCase.sFile );
		tTest.Poke ( tCase.sFile, tCase.uPos, tCase.sBytes );
		const std::string sPrinted = tTest.Check ();
		// The newlines on both sides demand the whole line. Other failures may stand around it, as
		// one damaged byte can upset several phases.
		EXPECT_NE ( std::string::npos, sPrinted.find ( std::string ( "\nFAILED, " ) + tCase.sLine + "\n" ) )
			<< tCase.sFile << " " << tCase.uPos << ", " << tCase.sLine << "\n"
			<< sPrinted.substr ( 0, 2000 );
		// Without this the damage would pile up and later cases would see failures of earlier
		// ones.
		tTest.m_tFolder.Write ( tCase.sFile, sSound );
	}
	// sound, though its block has no range
	EXPECT_TRUE ( BuildTest_t ().Build ( "title:field price:float", "1\tx\tnan\n" ) );
	EXPECT_TRUE ( BuildTest_t ().Build ( "title:field price:float", "1\tx\t1e-40\n" ) );
}

TEST ( PlainIndexCheck, EndsWhereAListLeadsBack )
{
	using namespace std::string_literals;
	CheckTest_t tTest ( true );
	// Replaces the index of the fixture with one that has a 32-bit and a 64-bit list. A row then
	// takes 16 bytes: the id, then one offset for each list.
	ASSERT_TRUE (
		tTest.Build ( "title:field mv:mva mw:mva64", "10\tx\t\t10\n12\tx\t\t12\n14\tx\t\t14\n16\tx\t\t16\n" ) );
	// Byte 40 is 2 * 16 + 8, the list offsets of row 2. The first becomes 0, no list, and the
	// second 3, which leads back to words written for an earlier row.
	tTest.Poke ( "t.vxa", 40, "\0\0\0\0\3\0\0\0"s );
	EXPECT_NE ( std::string::npos, tTest.Check ().find ( "missed or damaged MVA (row=2, docid expected=14)" ) );
}

TEST ( PlainIndexCheck, NamesTextFilesThatAreGone )
{
	BuildTest_t tTest;
	const std::string sFolder = tTest.m_tFolder.Folder ();
	tTest.m_tFolder.Write ( "a", "the" );
	tTest.m_tFolder.Write ( "b", "of" );
	// Two files with a comma and a space between them, so that the splitting of the setting is
	// tested too.
	tTest.m_tDictSettings.m_sStopwords = ( sFolder + "/a, " + sFolder + "/b" ).c_str ();
	ASSERT_TRUE ( tTest.Build ( "title:field gid:uint", "1\tx\t1\n" ) ) << tTest.m_sError;
	// Proves that both names are found while the files exist, so the failure below can only come
	// from the removal.
	EXPECT_EQ ( "", tTest.Check () );
	std::filesystem::remove ( sFolder + "/b" );
	// Only b may be named here, and the text of the system error is compared just as far as "No
	// such file".
	EXPECT_NE ( std::string::npos,
		tTest.Check ().find ( "FAILED, unable to open stopwords '" + sFolder + "/b': No such file " ) )
		<< tTest.Check ();
}

// Whatever the files hold, the check reads only what is there.
TEST ( PlainIndexCheck, SurvivesAnyDamagedByte )
{
	// Thousands of damaged indexes are loaded below, and their messages would flood the log.
	vexSetLogger ( nullptr );
	for ( bool bKeywords : { true, false } )
	{
		BuildTest_t tTest;
		tTest.m_tDictSettings.m_bKeywordsDict = bKeywords;
		// The rows differ in which lists they have: both, none, only the narrow one, or only the
		// wide one. Damage thus meets each of these layouts.
		ASSERT_TRUE ( tTest.Build ( "title:field cats:mva wide:mva64 tag:string",
			"1\tred fox red\t5,3\t7\talpha\n2\tred dog\t\t\t\n3\tblue fox\t9\t\tgamma\n"
			"4\tred\t\t4\t\n5\tred\t\t5\t\n6\tred\t\t6\t\n" ) );
		// The header, vex, is among them, so counts and offsets taken from it are damaged as well.
		for ( const char * sExt : { "vex", "vxa", "vxd", "vxe", "vxi", "vxm", "vxp", "vxs" } )
		{
			const std::string sFile = std::string ( "t." ) + sExt;
			const std::string sSound = tTest.m_tFolder.ReadText ( sFile );
			// The size of the file stays the same; only one byte differs from the sound file at a
			// time.
			for ( size_t i = 0; i < sSound.size (); i++ )
				for ( char cByte : { '\0', '\3', '\x7F', '\xFF' } )
				{
					std::string sDamaged = sSound;
					sDamaged[i] = cByte;
					tTest.m_tFolder.Write ( sFile, sDamaged );
					// What is printed does not matter here. The case passes if the call returns at
					// all.
					tTest.Check ();
				}
			tTest.m_tFolder.Write ( sFile, sSound );
		}
		// Shows that every file has been put back and that the checks themselves changed nothing.
		EXPECT_EQ ( "", tTest.Check () );
	}
	vexSetLogger ( vexLogToStdout );
}

TEST ( PlainIndexCheck, CountsWhatItDoesNotPrint )
{
	CheckTest_t tTest ( true );
	// Loaded once and checked three times. The check reads the files from the disk again, so it
	// sees damage done after loading.
	CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
	tIndex.SetDebugCheck ();
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );
	std::string sPrinted = BuildTest_t::PrintedBy ( [&] ( FILE * fp ) { EXPECT_EQ ( 0, tIndex.DebugCheck ( fp ) ); } );
	const std::string sPhases = "checking rows...\nchecking dictionary...\nchecking data...\nchecking rows...\n"
								"checking attribute blocks index...\nchecking kill-list...\n";
	// The 14 characters are "check passed, "; the elapsed time after them varies and is cut off.
	EXPECT_EQ ( sPhases + "check passed, ", sPrinted.substr ( 0, sPhases.size () + 14 ) );

	// every document has a value above the greatest of its block
	for ( size_t uRow = 0; uRow < 300; uRow++ )
		tTest.Poke ( "t.vxa", uRow * 24 + 11, "\1" );
	// Byte 11 of a row is the top byte of gid, so a 1 there adds 16777216, far above the greatest
	// value of 128 or so in a block. That makes one failure a row, 300 in all, and the result is
	// capped at 255.
	sPrinted = BuildTest_t::PrintedBy ( [&] ( FILE * fp ) { EXPECT_EQ ( 255, tIndex.DebugCheck ( fp ) ); } );
	// Titles of later phases are still printed after the threshold, as they do not pass through
	// the failure count.
	EXPECT_NE (
		std::string::npos, sPrinted.find ( "\n(threshold reached; suppressing further output)\nchecking kill-list...\n"
										   "check FAILED, 100 of 300 failures reported, " ) )
		<< sPrinted;

	// a file that went away ends the check, not the program
	std::filesystem::remove ( tTest.m_tFolder.Path ( "t.vxi" ).cstr () );
	// The damaged rows are still there, so the exact count is left open.
	sPrinted = BuildTest_t::PrintedBy ( [&] ( FILE * fp ) { EXPECT_LT ( 0, tIndex.DebugCheck ( fp ) ); } );
	EXPECT_NE ( std::string::npos, sPrinted.find ( "FAILED, unable to open dictionary: failed to open " ) );
	// The dictionary phase finds nothing to read, reports a cut at once, and the next phase still
	// begins.
	EXPECT_NE ( std::string::npos,
		sPrinted.find ( "checking dictionary...\nFAILED, unexpected end of dictionary (pos=1)\nchecking data...\n" ) )
		<< sPrinted;
}
