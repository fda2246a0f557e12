// Headers of every format, made by hand: the engine writes only the newest one.

#include "plainindex/build/build_fixture.h"

#include "base/mapped_memory.h"
#include "index/filter_settings.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

#include <linux/capability.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

using namespace std::string_literals;

namespace
{
// Collects the bytes of a file in memory. The methods append and return the object, so that a
// chain of calls reads like the layout of the file.
class Bytes_c
{
public:
	std::string m_sBytes;

	Bytes_c & Byte ( int iValue )
	{
		m_sBytes += char ( iValue );
		return *this;
	}
	// Takes the width from the type of the argument, in the byte order of this machine. A plain
	// number would have the 4 bytes of an int, so fields of 64 bits name their type.
	template <typename INT> Bytes_c & Raw ( INT tValue )
	{
		m_sBytes.append ( reinterpret_cast<const char *> ( &tValue ), sizeof ( tValue ) );
		return *this;
	}
	Bytes_c & Dword ( uint32_t uValue ) { return Raw ( uValue ); }
	// The length stands in front, and no zero follows the text.
	Bytes_c & String ( const std::string & sText )
	{
		Dword ( uint32_t ( sText.size () ) );
		m_sBytes += sText;
		return *this;
	}
	// A field or an attribute of the schema. Before version 5 it is only a name and a type. The -1
	// that the field has for its bits is stored as 0xFFFFFFFF.
	Bytes_c & Column ( uint32_t uVersion, const std::string & sName, uint32_t uType, int iBits )
	{
		String ( sName ).Dword ( uType );
		if ( uVersion >= 5 )
			Dword ( 0 ).Dword ( 0 ).Dword ( iBits );
		if ( uVersion >= 16 )
			Byte ( 0 );
		return *this;
	}
	// 28 bytes of zeros: three numbers of 64 bits and one of 32.
	Bytes_c & FileRecord () { return Raw<int64_t> ( 0 ).Raw<int64_t> ( 0 ).Raw<int64_t> ( 0 ).Dword ( 0 ); }
};

// Where the words of the dictionary end and its checkpoint begins. The header names this offset
// and WriteFiles() cuts the words to it, so both must use the same number.
constexpr int64_t DICT_END = 7;

// Follows CVexIndex_VLN::LoadHeader() field by field, with a condition wherever that asks for the
// version. A field that is missing or too wide here shifts all that come after it.
std::string MakeHeader ( uint32_t v )
{
	Bytes_c t;
	t.m_sBytes = "VEXX";
	// The document ids have 64 bits in each version made here. The docinfo is at byte 12, where
	// RefusesUnknownKindsOfAttributes changes it.
	t.Dword ( v ).Dword ( 1 ).Dword ( VEX_DOCINFO_EXTERN );
	t.Dword ( 1 ).Column ( v, "Title", 0, -1 ).Dword ( 1 ).Column ( v, "gid", VEX_ATTR_INTEGER, 32 );
	// The smallest document id is 10, and the header has it minus one. One checkpoint follows the
	// words.
	t.Raw<int64_t> ( 9 ).Raw ( DICT_END ).Dword ( 1 );
	if ( v >= 27 )
		t.Byte ( 0 ).Dword ( 0 );
	if ( v >= 34 )
		t.Dword ( 0 );
	t.Dword ( 2 ).Raw<int64_t> ( 123 );
	if ( v >= 40 )
		t.Dword ( 0 );

	// index settings
	if ( v == 6 || v == 7 )
		t.Byte ( 1 ).Dword ( 3 );
	// Versions 6 and 7 have a byte and one length, later ones two lengths. Either way the prefix
	// length must come out as 3.
	if ( v >= 8 )
		t.Dword ( 3 ).Dword ( 0 );
	if ( v >= 38 )
		t.Dword ( 4 );
	if ( v >= 9 )
		t.Byte ( 1 ).String ( "img=alt" ).String ( "style" );
	if ( v >= 12 )
		t.Byte ( 1 );
	if ( v >= 18 )
		t.Dword ( VEX_HITLESS_NONE );
	if ( v >= 19 )
		t.Dword ( VEX_HIT_FORMAT_INLINE );
	if ( v >= 21 )
		t.Byte ( 1 );
	if ( v >= 22 )
		t.String ( "h*,p" );
	// The steps and limits from here on have different numbers, 5 to 8, so that two fields in the
	// wrong order would be noticed.
	if ( v >= 23 )
		t.Dword ( 5 ).Dword ( 6 );
	if ( v >= 28 )
		t.Dword ( 7 );
	if ( v >= 30 )
		t.Dword ( 8 );
	if ( v >= 32 )
		t.Byte ( VEX_BIGRAM_FIRSTFREQ ).String ( "the a of" );
	if ( v >= 35 )
		t.Byte ( 1 );
	if ( v >= 39 )
		t.Byte ( 0 ).String ( "context" );
	if ( v >= 41 )
		t.String ( "filter" );

	// tokenizer, dictionary
	if ( v >= 9 )
	{
		t.Byte ( VEX_TOKENIZER_UTF8 ).String ( "0..9, a..z" ).Dword ( 1 );
		// From version 30 on, the header carries the text itself. The file that it names doesn't
		// exist, so the load has to do with this copy, while DebugCheck() counts the lost file as
		// one failure.
		if ( v >= 30 )
			t.Byte ( 1 ).Dword ( 1 ).String ( "at & t => att\n" );
		t.String ( v >= 30 ? "gone.txt" : "" ).FileRecord ().String ( "" ).String ( "" ).Dword ( 0 ).String ( "" );
		if ( v >= 15 )
			t.String ( "" );
		if ( v >= 24 )
			t.String ( "" );

		t.String ( "" );
		if ( v >= 43 )
			t.String ( "" );
		if ( v >= 30 )
			t.Byte ( 1 ).Dword ( 0 );
		t.String ( "" ).Dword ( 0 );
		if ( v >= 30 )
			t.Byte ( 1 ).Dword ( 0 );
		// Later formats have a count of wordform files, here zero. Earlier ones have one name and
		// its record even if the name is empty.
		if ( v >= 29 )
			t.Dword ( 0 );
		else
			t.String ( "" ).FileRecord ();
		if ( v >= 13 )
			t.Dword ( 2 );
		if ( v >= 21 )
			t.Byte ( 0 );
		if ( v >= 36 )
			t.Byte ( 0 );
		if ( v >= 37 )
			t.String ( "" );
	}
	if ( v >= 10 )
		t.Dword ( 0 );
	// The rows take 6 words, 2 rows of 3, and the block index starts behind them.
	if ( v >= 33 )
		t.Raw<int64_t> ( 6 );
	else if ( v >= 20 )
		t.Dword ( 6 );
	if ( v >= 28 )
		t.Dword ( 1 ).String ( "a => b" ).Byte ( 1 );
	// The length of the only field, which ReadsEveryFormat looks for.
	if ( v >= 35 )
		t.Raw<int64_t> ( 77 );
	return t.m_sBytes;
}

/// Two documents, and a dictionary with one word of id 5.
void WriteFiles ( const TestFolder_c & tFolder, uint32_t v )
{
	tFolder.Write ( "t.vex", MakeHeader ( v ) );
	Bytes_c tRows;
	// Two rows of low id word, high id word and value: document 10 with 7 and document 12 with 3.
	for ( uint32_t uValue : { 10, 0, 7, 12, 0, 3 } )
		tRows.Dword ( uValue );
	// The smallest and the largest value of each column, as two rows: 3 is the least value though
	// it belongs to the last document. They are there twice, for the only block and for the whole
	// file. Before version 20 the load must compute the same.
	if ( v >= 20 )
		for ( int i = 0; i < 2; i++ )
			for ( uint32_t uValue : { 10, 0, 3, 12, 0, 7 } )
				tRows.Dword ( uValue );
	tFolder.Write ( "t.vxa", tRows.m_sBytes );

	Bytes_c tDict;
	// The bytes include a zero, which would end a plain C string, so the length is given.
	tDict.m_sBytes = std::string ( "\1\5\1\2\3\0\x9", DICT_END );
	// The checkpoint: the id of the word and the offset at which it starts. This offset has 32
	// bits up to version 10 and 64 bits after it.
	tDict.Raw<uint64_t> ( 5 );
	if ( v > 10 )
		tDict.Raw<int64_t> ( 1 );
	else
		tDict.Dword ( 1 );
	tFolder.Write ( "t.vxi", tDict.m_sBytes );

	// the word is once in the first document, twice in the second
	const auto fnWrite = [&] ( const char * sName, uint32_t uSince, const std::string & sBytes )
	{
		// A file that its format doesn't know is not written, so a load that asked for it would
		// fail.
		if ( v >= uSince )
			tFolder.Write ( sName, sBytes );
	};
	// Must agree with the hit format in MakeHeader(), which is there from version 19 on. In the
	// inline format a single hit needs no hitlist, so the hitlist file is shorter.
	const bool bInline = v >= 19;
	fnWrite ( "t.vxd", 2, std::string ( bInline ? "\1\1\1\1\0\2\2\1\1\0" : "\1\1\1\1\1\2\2\1\2\0", 10 ) );
	fnWrite ( "t.vxp", 3, std::string ( bInline ? "\1\1\1\0" : "\1\1\0\1\1\0", bInline ? 4 : 6 ) );
	fnWrite ( "t.vxm", 4, "" );
	fnWrite ( "t.vxk", 10, "" );
	fnWrite ( "t.vxs", 17, std::string ( 1, '\0' ) );
	fnWrite ( "t.vxe", 31, "\1" );
}

/// dict=crc is deprecated, and says so at every load.
class PlainIndexLoad : public testing::Test
{
	void SetUp () override { vexSetLogger ( nullptr ); }
	void TearDown () override { vexSetLogger ( vexLogToStdout ); }
};

// Opens the index "t" of a test folder and makes members public that the tests look into.
struct LoadedIndex_t : CVexIndex_VLN
{
	explicit LoadedIndex_t ( const TestFolder_c & tFolder ) : CVexIndex_VLN ( "test", tFolder.Path ( "t" ).cstr () ) {}
	using CVexIndex_VLN::m_iMinMaxBlocks;
	using CVexIndex_VLN::m_pMinMax;
	using CVexIndex_VLN::m_tWordlist;
};
} // namespace

TEST_F ( PlainIndexLoad, ReadsEveryFormat )
{
	using Settings_t = CVexIndexSettings;
	// Each setting with the first version that stores it. Its check must hold from that version on
	// and fail before it, so the values in MakeHeader() have to differ from the defaults.
	const struct
	{
		uint32_t uSince;
		bool ( *fnHas ) ( const Settings_t & );
	} dGates[] = {
		{ 6, [] ( const Settings_t & t ) { return t.m_iMinPrefixLen == 3; } },
		{ 9, [] ( const Settings_t & t ) { return t.m_bHtmlStrip && t.m_sHtmlRemoveElements == "style"; } },
		{ 12, [] ( const Settings_t & t ) { return t.m_bIndexExactWords; } },
		{ 19, [] ( const Settings_t & t ) { return t.m_eHitFormat == VEX_HIT_FORMAT_INLINE; } },
		{ 21, [] ( const Settings_t & t ) { return t.m_bIndexSp; } },
		{ 22, [] ( const Settings_t & t ) { return !t.m_sIndexZones.IsEmpty (); } },
		{ 23, [] ( const Settings_t & t ) { return t.m_iPhraseBoundaryStep == 5 && t.m_iStopwordStep == 6; } },
		{ 28, [] ( const Settings_t & t ) { return t.m_iOvershortStep == 7; } },
		{ 30, [] ( const Settings_t & t ) { return t.m_iEmbeddedLimit == 8; } },
		{ 32, [] ( const Settings_t & t )
			{ return t.m_dBigramFreqWords.GetLength () == 3 && t.m_dBigramFreqWords[2] == "the"; } },
		{ 35, [] ( const Settings_t & t ) { return t.m_bIndexFieldLengths; } },
		{ 38, [] ( const Settings_t & t ) { return t.m_iMaxSubstringLen == 4; } },
		{ 39, [] ( const Settings_t & t ) { return t.m_sRlpContext == "context"; } },
		{ 41, [] ( const Settings_t & t ) { return t.m_sIndexTokenFilter == "filter"; } },
	};
	// Goes from INDEX_MIN_VERSION to INDEX_FORMAT_VERSION; a new format needs a higher limit here
	// and its fields in MakeHeader().
	for ( uint32_t v = 2; v <= 43; v++ )
	{
		TestFolder_c tFolder;
		WriteFiles ( tFolder, v );
		LoadedIndex_t tIndex ( tFolder );
		ASSERT_TRUE ( tIndex.Prealloc ( false ) ) << v << ": " << tIndex.GetLastError ().scstr ();
		tIndex.Preread ();
		EXPECT_STREQ ( "", tIndex.GetLastError ().scstr () ) << v;
		for ( const auto & tGate : dGates )
			EXPECT_EQ ( v >= tGate.uSince, tGate.fnHas ( tIndex.GetSettings () ) ) << v << " " << tGate.uSince;
		// The header has "h*,p" in each case. For versions 22 to 24 the load makes a prefix of
		// every zone, so "p" becomes "p*".
		if ( v >= 22 )
			EXPECT_STREQ ( v < 25 ? "h*,p*" : "h*,p", tIndex.GetSettings ().m_sIndexZones.cstr () );
		EXPECT_EQ ( v >= 9, tIndex.IsStripperInited () );
		EXPECT_EQ ( v >= 28, tIndex.GetFieldFilter () != nullptr );
		EXPECT_EQ ( v >= 35, tIndex.GetFieldLens () && *tIndex.GetFieldLens () == 77 );
		EXPECT_EQ ( 123, tIndex.GetStats ().m_iTotalBytes );
		// Written as "Title": names of fields come out in lower case.
		EXPECT_STREQ ( "title", tIndex.GetMatchSchema ().GetField ( 0 ).m_sName.cstr () );

		// the block index is the same whether the file has it or not
		EXPECT_TRUE ( tIndex.HasDocid ( 12 ) && !tIndex.HasDocid ( 11 ) );
		// The 12 words are four rows of 3: the least and the greatest of the block, then those of
		// the file. Word 2 is the smallest value in the block, and word 11 the largest in the
		// file.
		ASSERT_EQ ( 1, tIndex.m_iMinMaxBlocks );
		EXPECT_EQ ( 3u, tIndex.m_pMinMax[2] );
		EXPECT_EQ ( 7u, tIndex.m_pMinMax[11] );

		const CVexWordlistCheckpoint * pCheckpoint = tIndex.m_tWordlist.FindCheckpoint ( "", 0, 5, false );
		CVexDictEntry tEntry;
		ASSERT_TRUE ( pCheckpoint );
		ASSERT_TRUE ( tIndex.m_tWordlist.GetWord ( tIndex.m_tWordlist.AcquireDict ( pCheckpoint ), 5, tEntry ) );
		// One hit in the first document and two in the second.
		EXPECT_EQ ( 3, tEntry.m_iHits );
		EXPECT_EQ ( 9, tEntry.m_iDoclistHint );
	}
}

// Older formats lack files and the block index.
TEST_F ( PlainIndexLoad, FindsSoundIndexesOfEveryFormatSound )
{
	// Starts with 3, because version 2 expects the hitlists in the doclist file and WriteFiles()
	// makes none for it.
	for ( uint32_t v = 3; v <= 43; v++ )
	{
		TestFolder_c tFolder;
		WriteFiles ( tFolder, v );
		LoadedIndex_t tIndex ( tFolder );
		// Must be set before Prealloc(), which opens files in another way for a check.
		tIndex.SetDebugCheck ();
		ASSERT_TRUE ( tIndex.Prealloc ( false ) ) << v << ": " << tIndex.GetLastError ().scstr ();
		int iFails = 0;
		const std::string sPrinted =
			BuildTest_t::PrintedBy ( [&] ( FILE * fp ) { iFails = tIndex.DebugCheck ( fp ); } );
		EXPECT_EQ ( v < 30 ? 0 : 1, iFails ) << v << ": " << sPrinted; // one for the text file that is gone
	}
}

// Formats before 29 name one file of wordforms, even where there is none.
TEST_F ( PlainIndexLoad, TakesNoNameForNoWordforms )
{
	TestFolder_c dFolders[2];
	// Version 28 says "no wordforms" with an empty name and version 29 with a count of zero.
	// Merge() must take the two for the same.
	WriteFiles ( dFolders[0], 28 );
	WriteFiles ( dFolders[1], 29 );
	LoadedIndex_t tMain ( dFolders[0] );
	LoadedIndex_t tDelta ( dFolders[1] );
	// The fixture turned the log off, and a warning that isn't printed couldn't be found below.
	vexSetLogger ( vexLogToStdout );
	testing::internal::CaptureStdout ();
	EXPECT_TRUE ( tMain.Merge ( &tDelta, {}, false ) ) << tMain.GetLastError ().scstr ();
	EXPECT_EQ ( std::string::npos, testing::internal::GetCapturedStdout ().find ( "was built with another" ) );
}

TEST_F ( PlainIndexLoad, RefusesAHeaderCutAnywhere )
{
	TestFolder_c tFolder;
	WriteFiles ( tFolder, 43 );
	std::string sHeader = tFolder.ReadText ( "t.vex" );
	// Tries every length short of the whole, from the empty file on. A refusal must also come with
	// a message.
	for ( size_t uLength = 0; uLength < sHeader.size (); uLength++ )
	{
		tFolder.Write ( "t.vex", sHeader.substr ( 0, uLength ) );
		LoadedIndex_t tIndex ( tFolder );
		EXPECT_FALSE ( tIndex.Prealloc ( false ) ) << uLength;
		EXPECT_FALSE ( tIndex.GetLastError ().IsEmpty () ) << uLength;
	}
}

TEST_F ( PlainIndexLoad, RefusesFilesCutAnywhere )
{
	BuildTest_t tTest;
	// Replaces one file of the index and loads it. Returns the error, or an empty string if the
	// load succeeds.
	const auto fnLoad = [&] ( const char * sName, const std::string & sFile )
	{
		tTest.m_tFolder.Write ( sName, sFile );
		CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
		return tIndex.Prealloc ( false ) ? "" : std::string ( tIndex.GetLastError ().scstr () );
	};
	// Each bit of the number is one choice: 1 for a dictionary of keywords, 2 for inline hits, 4
	// for inline attributes. Format 5, for example, has keywords, plain hits and inline
	// attributes.
	for ( int iFormat = 0; iFormat < 8; iFormat++ )
	{
		const bool bInline = iFormat & 4;
		tTest.m_tSettings.m_eDocinfo = bInline ? VEX_DOCINFO_INLINE : VEX_DOCINFO_EXTERN;
		tTest.m_tSettings.m_eHitFormat = iFormat & 2 ? VEX_HIT_FORMAT_INLINE : VEX_HIT_FORMAT_PLAIN;
		tTest.m_tDictSettings.m_bKeywordsDict = iFormat & 1;
		TestSource_c tSource ( bInline ? "title:field a:uint b:uint" : "title:field cats:mva tag:string",
			"1\tred red\t5,3\talpha\n2\tfox dog fox\t7\tbeta\n3\tdog\t\t\n" );
		// Gives the kill-list file some bytes that can be cut off.
		tSource.m_dKillList = { 7, 8, 9 };
		ASSERT_TRUE ( tTest.Build ( tSource ) ) << tTest.m_sError;
		for ( const char * sName : { "t.vxp", "t.vxk", "t.vxa", "t.vxm", "t.vxs" } )
		{
			// Leaves the loop and not just this name, so the two files of lists and texts are
			// passed over as well.
			if ( bInline && !strcmp ( sName, "t.vxa" ) )
				break; // it is all in the doclists
			const std::string sFile = tTest.m_tFolder.ReadText ( sName );
			const std::string sCut = tTest.m_tFolder.Path ( sName ).cstr () + ": the end of the file is missing"s;
			// Three rows of 16 bytes: 8 for the id and 4 for each of the two attributes. A cut
			// within them leaves fewer row words than the header tells, which LoadRowCounts()
			// reports; a cut behind them hits the block index, which CheckRowsEnd() is there for.
			constexpr size_t ROWS = 3 * 16;
			for ( size_t uLength = 0; uLength < sFile.size (); uLength++ )
				EXPECT_EQ (
					!strcmp ( sName, "t.vxa" ) && uLength < ROWS ? "precomputed chunk size check mismatch" : sCut,
					fnLoad ( sName, sFile.substr ( 0, uLength ) ) )
					<< iFormat << " " << uLength;
			// Too many bytes are refused like too few.
			if ( !strcmp ( sName, "t.vxa" ) )
				EXPECT_EQ ( sCut, fnLoad ( sName, sFile + sFile ) );
			// Shows that the whole file loads, and puts it back before the next one is cut.
			EXPECT_EQ ( "", fnLoad ( sName, sFile ) ) << iFormat;
		}
	}
}

// Part numbers stand once in a text, so they have no hitlists that could tell.
TEST_F ( PlainIndexLoad, RefusesCutHitlistsWhateverTheLastWordsAre )
{
	// Makes 300 * 60 = 18000 words that occur once each, "z0" to "z17999". In alphabetical order
	// they all come after "twice", the word with two hits in each text.
	std::string sLines;
	for ( int i = 0; i < 300; i++ )
	{
		sLines += std::to_string ( i + 1 ) + "\ttwice twice";
		for ( int iPart = 0; iPart < 60; iPart++ )
			sLines += " z" + std::to_string ( i * 60 + iPart );
		sLines += "\n";
	}
	for ( int iFormat = 0; iFormat < 4; iFormat++ )
	{
		BuildTest_t tTest;
		tTest.m_tSettings.m_eHitFormat = iFormat & 1 ? VEX_HIT_FORMAT_PLAIN : VEX_HIT_FORMAT_INLINE;
		tTest.m_tDictSettings.m_bKeywordsDict = iFormat & 2;
		ASSERT_TRUE ( tTest.Build ( "title:field", sLines ) ) << tTest.m_sError;
		const std::string sFile = tTest.m_tFolder.ReadText ( "t.vxp" );
		// From a single byte up to the whole file.
		for ( size_t uLost : { size_t ( 1 ), size_t ( 100 ), sFile.size () / 2, sFile.size () } )
		{
			tTest.m_tFolder.Write ( "t.vxp", sFile.substr ( 0, sFile.size () - uLost ) );
			CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
			EXPECT_FALSE ( tIndex.Prealloc ( false ) ) << iFormat << " " << uLost;
			EXPECT_TRUE ( tIndex.GetLastError ().Ends ( "t.vxp: the end of the file is missing" ) );
		}
	}
}

// There is nothing to expect here but that the process survives: a damaged file may be refused, or
// load with wrong values.
TEST_F ( PlainIndexLoad, SurvivesAnyDamagedByte )
{
	TestFolder_c tFolder;
	for ( const char * sName : { "t.vex", "t.vxa", "t.vxi" } )
	{
		// Makes all files anew, so that only one of them is damaged at a time.
		WriteFiles ( tFolder, 43 );
		const std::string sFile = tFolder.ReadText ( sName );
		for ( size_t i = 0; i < sFile.size (); i++ )
			for ( int iByte : { 0, 0x7F, 0xFF } )
			{
				std::string sDamaged = sFile;
				sDamaged[i] = char ( iByte );
				tFolder.Write ( sName, sDamaged );
				LoadedIndex_t tIndex ( tFolder );
				if ( !tIndex.Prealloc ( false ) )
					continue;
				tIndex.Preread ();
				// Looks for a row among ids that may be out of order by now; the answer doesn't
				// matter.
				tIndex.HasDocid ( 12 );
			}
	}
}

TEST_F ( PlainIndexLoad, RefusesUnknownKindsOfAttributes )
{
	for ( int iDocinfo : { 0, 3, 128 } )
	{
		TestFolder_c tFolder;
		WriteFiles ( tFolder, 43 );
		std::string sHeader = tFolder.ReadText ( "t.vex" );
		// Byte 12 is the lowest one of the docinfo, behind the magic, the version and the word for
		// the width of ids.
		sHeader[12] = char ( iDocinfo );
		tFolder.Write ( "t.vex", sHeader );
		LoadedIndex_t tIndex ( tFolder );
		EXPECT_FALSE ( tIndex.Prealloc ( false ) );
		EXPECT_TRUE ( strstr ( tIndex.GetLastError ().scstr (), "t.vex: invalid header (docinfo=" ) )
			<< tIndex.GetLastError ().scstr ();
	}
}

// Each case removes or replaces one file of a sound index and looks for a part of the message.
TEST_F ( PlainIndexLoad, SaysWhatIsWrong )
{
	const struct
	{
		const char * sFile;
		const char * sContents; ///< null for no file
		const char * sError;
	} dCases[] = { { "t.vxp", nullptr, "t.vxp unreadable: No such file or directory" },
		{ "t.vxe", nullptr, "t.vxe unreadable: No such file or directory" },
		{ "t.vxi", "1", "failed to read dictionary (unexpected eof)" },
		{ "t.vxa", "12345678", "precomputed chunk size check mismatch" },
		{ "t.vxa", "", "precomputed chunk size check mismatch" },
		{ "t.vxd", "1", "t.vxd: the end of the file is missing" },
		{ "t.vex", "VEXX\x2b", "indexes with 32-bit docids are no longer supported" } };
	for ( const auto & tCase : dCases )
	{
		TestFolder_c tFolder;
		WriteFiles ( tFolder, 43 );
		std::filesystem::remove ( tFolder.Path ( tCase.sFile ).cstr () );
		// Only the header case is 5 characters long. Three zeros complete its version, 0x2b or 43,
		// to 4 bytes, and the file ends there, so the next word is read as zero. For the attribute
		// file, 8 bytes are 2 words where the header tells of 6.
		if ( tCase.sContents )
			tFolder.Write ( tCase.sFile,
				std::string ( tCase.sContents ) + std::string ( strlen ( tCase.sContents ) == 5 ? 3 : 0, '\0' ) );
		LoadedIndex_t tIndex ( tFolder );
		EXPECT_FALSE ( tIndex.Prealloc ( false ) );
		EXPECT_TRUE ( strstr ( tIndex.GetLastError ().scstr (), tCase.sError ) ) << tIndex.GetLastError ().scstr ();
	}
}

// Searches read attributes of every document that they find, and texts of those that they show.
TEST_F ( PlainIndexLoad, LocksTextsLastWhereMemoryToLockIsLimited )
{
#ifdef VEX_SANITIZED
	GTEST_SKIP () << "sanitizers lock nothing";
#endif
	BuildTest_t tTest;
	std::string sLines;
	// A text is a tenth of a page, so the 100 of them take about ten pages, more than the one page
	// to spare below.
	for ( int i = 1; i <= 100; i++ )
		sLines += std::to_string ( i ) + "\tfox\t5,3\t" + std::string ( vexPageSize () / 10, 'a' ) + "\n";
	ASSERT_TRUE ( tTest.Build ( "title:field cats:mva tag:string", sLines ) );
	CVexIndex_VLN tIndex ( "t", tTest.m_tFolder.Path ( "t" ).cstr () );
	tIndex.SetMemorySettings ( true, false, false );
	ASSERT_TRUE ( tIndex.Prealloc ( false ) );

	rlimit tOld;
	ASSERT_EQ ( 0, getrlimit ( RLIMIT_MEMLOCK, &tOld ) );
	// Enough for the texts and one page more. The attributes and lists are locked before them and
	// use up what the texts would need. Only the soft limit changes, so it can be raised again at
	// the end.
	const rlimit tTextsAlone{
		rlim_t ( std::filesystem::file_size ( tTest.m_tFolder.Path ( "t.vxs" ).cstr () ) + vexPageSize () ),
		tOld.rlim_max };
	ASSERT_EQ ( 0, setrlimit ( RLIMIT_MEMLOCK, &tTextsAlone ) );
	vexSetLogger ( vexLogToStdout );
	testing::internal::CaptureStdout ();
	std::thread (
		[&tIndex]
		{
			// what root may do is taken from this thread alone
			__user_cap_header_struct tHeader{ _LINUX_CAPABILITY_VERSION_3, 0 };
			__user_cap_data_struct dRights[_LINUX_CAPABILITY_U32S_3];
			EXPECT_EQ ( 0, syscall ( SYS_capget, &tHeader, dRights ) );
			// With CAP_IPC_LOCK the limit wouldn't apply. The first element has the capabilities 0
			// to 31, and this is one of them.
			dRights[0].effective &= ~( 1u << CAP_IPC_LOCK );
			EXPECT_EQ ( 0, syscall ( SYS_capset, &tHeader, dRights ) );
			// Has to run in this thread, as the others keep their rights.
			tIndex.Preread ();
		} )
		.join ();
	// This must be the whole output: the texts alone fail, and what is locked before and after
	// them finds room.
	EXPECT_EQ ( "WARNING: index 't': mlock() failed: Cannot allocate memory for strings\n",
		testing::internal::GetCapturedStdout () );
	// The limit is for the whole process, so later tests would run into it.
	EXPECT_EQ ( 0, setrlimit ( RLIMIT_MEMLOCK, &tOld ) );
}
