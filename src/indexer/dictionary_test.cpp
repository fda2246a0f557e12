// The dictionary file as searches find it, and the rules that the header keeps for them.

#include "base/writer.h"
#include "indexer/test_program.h"
#include "plainindex/plain_index.h"
#include "text/dictionary/dictionary.h"

#include <gtest/gtest.h>

namespace
{
// Rows of s.tsv therefore hold a document number, the title and the number gid, parted by tabs.
const char FIELD[] = "tsvpipe_field = title\ntsvpipe_attr_uint = gid";

// Takes hex digits in pairs and skips spaces between pairs. The index moves twice per pair, once
// in substr and once in the loop: at "01 c0" it goes from 0 to 2, where the space is. A space
// inside a pair would shift all that follows.
std::string FromHex ( const std::string & sHex )
{
	std::string sBytes;
	for ( size_t i = 0; i < sHex.size (); i++ )
		if ( sHex[i] != ' ' )
			sBytes += char ( std::stoi ( sHex.substr ( i++, 2 ), nullptr, 16 ) );
	return sBytes;
}

// Looks at the raw bytes of the whole header, so it tells that they are there, not at which place.
bool HeaderHas ( const TestProgram_c & tProgram, const std::string & sBytes )
{
	return tProgram.ReadText ( "i.vex" ).find ( sBytes ) != std::string::npos;
}
} // namespace

TEST ( Dictionary, WritesWordsToTheByte )
{
	TestProgram_c tProgram;
	// One rule of each kind: a plain word, one marked with ~ whose left side is stored as the
	// stemmer leaves it, and one with two words on its left.
	tProgram.Write ( "forms.txt", "walks > walk\n~purchases > buy\nnew york > nyc\n" );
	const struct
	{
		const char * m_sText;
		const char * m_sSettings;
		// The whole of i.vxi in hex, so one byte more or less fails the case.
		const char * m_sDictionary;
	} dCases[] = {
		{ "apple apply banana", "",
			"01 c0 61 70 70 6c 65 06 01 01 84 79 0b 01 01 d0 62 61 6e 61 6e 61 01 01 01 00 00 05 00 00 00 61 70 70 6c "
			"65 "
			"01 00 00 00 00 00 00 00 64 69 63 74 2d 68 65 61 64 65 72 01 1b 00 00" },
		// the last two have the same checksum, and the first has the next number
		{ "eanxaren plumless buckeroo", "",
			"01 f0 62 75 63 6b 65 72 6f 6f 01 01 01 f0 65 61 6e 78 61 72 65 6e 0b 01 01 f0 70 6c 75 6d 6c 65 73 73 06 "
			"01 "
			"01 00 00 08 00 00 00 62 75 63 6b 65 72 6f 6f 01 00 00 00 00 00 00 00 64 69 63 74 2d 68 65 61 64 65 72 01 "
			"27 "
			"00 00" },
		{ "apple apply banana", "dict = crc",
			"01 81 b4 e9 ed d6 9c 9b cb 91 10 01 01 01 c2 bb aa fe a9 aa b0 ea 2f 05 01 01 85 80 80 80 80 c3 7c 05 01 "
			"01 "
			"00 05 90 c8 72 c3 b1 b6 d3 b4 01 00 00 00 00 00 00 00" },
		{ "walks walking purchased new york new yorker", "morphology = stem_en\nwordforms = forms.txt",
			"01 a0 62 75 79 15 01 01 a0 6e 65 77 01 01 01 91 79 63 0b 01 01 b0 77 61 6c 6b 06 01 02 d0 79 6f 72 6b 65 "
			"72 "
			"10 01 01 00 00 03 00 00 00 62 75 79 01 00 00 00 00 00 00 00 64 69 63 74 2d 68 65 61 64 65 72 01 29 00 "
			"00" },
	};
	// The order matters: each case overwrites index i, and the checks after the loop need the one
	// with wordforms, so that case has to stay last.
	for ( const auto & tCase : dCases )
	{
		tProgram.Write ( "s.tsv", std::string ( "1\t" ) + tCase.m_sText + "\t1\n" );
		tProgram.Configure ( FIELD, tCase.m_sSettings );
		// Only the start of the answer is compared, so a message behind it does not fail a case
		// here. Other tests compare the whole answer, and thereby expect silence.
		EXPECT_EQ ( "[0] ", tProgram.Index ().substr ( 0, 4 ) );
		EXPECT_EQ ( FromHex ( tCase.m_sDictionary ), tProgram.ReadText ( "i.vxi" ) ) << tCase.m_sText;
	}

	// loaded from the header, the rules are written back as they were
	const std::string sRules = FromHex ( "04000000 0c000000" ) + "walks > walk" + FromHex ( "0e000000" ) +
							   "~purchas > buy" + FromHex ( "09000000" ) + "nyc > nyc" + FromHex ( "0e000000" ) +
							   "new york > nyc";
	// Each rule follows its length, low byte first: "walks > walk" has 5 + 3 + 4 = 12 characters,
	// hence 0c000000. The first number counts the rules, which are four although forms.txt has
	// three, because "nyc > nyc" is added.
	EXPECT_TRUE ( HeaderHas ( tProgram, sRules ) );
	CVexIndex_VLN tIndex ( "i", tProgram.Path ( "i" ).cstr () );
	// The dictionary asked for below is the one that this call loads from the header.
	ASSERT_TRUE ( tIndex.Prealloc ( false ) ) << tIndex.GetLastError ().cstr ();
	CVexWriter tWriter;
	CVexString sError;
	ASSERT_TRUE ( tWriter.OpenFile ( tProgram.Path ( "rules" ), sError ) );
	tIndex.GetDictionary ()->WriteWordforms ( tWriter );
	// Closed before the file is read back, so that nothing of it is still waiting in the writer.
	ASSERT_TRUE ( tWriter.CloseFile () );
	EXPECT_EQ ( sRules, tProgram.ReadText ( "rules" ) );
}

TEST ( Dictionary, KeepsStopwordsInTheHeader )
{
	TestProgram_c tProgram;
	tProgram.Write ( "stop.txt", "the and this" );
	tProgram.Write ( "s.tsv", "1\tthis word\t1\n" );
	tProgram.Configure ( FIELD, "morphology = stem_en\nstopwords = stop.txt" );
	EXPECT_EQ ( "[0] ", tProgram.Index () );
	// Both settings matter to these bytes: the index is built with the stemmer on, and the list
	// comes from stop.txt, not from the row.
	EXPECT_TRUE ( HeaderHas ( tProgram, FromHex ( "03 00 00 00 bf d6 b6 6d 83 af cc c3 4d 83 e2 95 db 66" ) ) );
}

// Indexes of one run share what they read alike, and only that.
TEST ( Dictionary, DoesNotDependOnOtherIndexesOfTheRun )
{
	TestProgram_c tProgram;
	tProgram.Write ( "forms.txt", "~running > jog\nC++ > language\n" );
	tProgram.Write ( "exceptions.txt", "C++ => cplusplus\n" );
	tProgram.Write ( "s.tsv", "1\trunning C++\t1\n" );
	// This filter turns each token into "x". If it leaked from index i into b, the word "jog"
	// would be gone from b.
	ASSERT_TRUE ( tProgram.Compile ( "all.so", R"(
		int all_ver ( void ) { return 9; }
		char * x_push_token ( void * user, char * token, int * extra, int * delta ) { return "x"; }
	)" ) );
	const struct
	{
		const char * m_sOther;
		const char * m_sSettings;
		// Has to be in the dictionary of b when built alone. Without this, two builds that both
		// ignored the wordforms would compare as equal.
		const char * m_sWord;
	} dCases[] = { { "morphology = stem_en", "", "jog" },
		{ "morphology = stem_en", "exceptions = exceptions.txt\nmorphology = stem_en", "language" },
		{ "index_token_filter = all.so:x", "", "jog" } };
	for ( const auto & tCase : dCases )
	{
		// Both indexes read the same source and the same forms.txt and differ in the other
		// settings alone, which is where wrong sharing would show.
		tProgram.Configure ( FIELD, std::string ( "wordforms = forms.txt\n" ) + tCase.m_sOther,
			std::string ( "index b {\nsource = s\npath = b\nwordforms = forms.txt\n" ) + tCase.m_sSettings +
				"\n}\ncommon {\nplugin_dir = " + tProgram.Folder () + "\n}" );
		tProgram.Index ( "b" );
		// Kept in memory because the next run writes b.vxi again.
		const std::string sAlone = tProgram.ReadText ( "b.vxi" );
		EXPECT_NE ( std::string::npos, sAlone.find ( tCase.m_sWord ) );
		// Index i is named first, so that b comes after something it could wrongly take over.
		tProgram.Index ( "i b" );
		EXPECT_EQ ( sAlone, tProgram.ReadText ( "b.vxi" ) ) << tCase.m_sOther << tCase.m_sSettings;
	}
}

TEST ( Dictionary, HoldsAMillionWordsWithinAnyMemory )
{
	TestProgram_c tProgram;
	tProgram.Configure ( FIELD, "" );
	// Makes 20000 rows of 50 words, a million in all, plus "common" in each row and "rare" in
	// every hundredth. The numbers start from 1 and follow a fixed rule, so each run gives the
	// same text. Each becomes seven letters in base 26, lowest digit first: 16807 gives 11, 22, 24
	// and then zeros, which is "lwyaaaa". As 26 to the 7th exceeds the modulus, different numbers
	// give different words.
	const std::string sWords =
		"awk 'BEGIN{x=1;for(d=1;d<=20000;d++){s=\"common\";if(d%100==0)s=s\" "
		"rare\";for(i=0;i<50;i++){x=(x*16807)%2147483647;n=x;w=\"\";for(k=0;k<7;k++){w=w "
		"substr(\"abcdefghijklmnopqrstuvwxyz\",n%26+1,1);n=int(n/26)}s=s\" \"w}print d\"\\t\"s\"\\t1\"}}' >s.tsv";
	ASSERT_EQ ( 0, tProgram.Shell ( sWords ) );
	// Both limits are held to the same checksums: memory may change how the work is split, but not
	// one byte of the files.
	for ( const char * sMemory : { "32M", "1024M" } )
	{
		tProgram.Configure ( FIELD, "", std::string ( "indexer {\nmem_limit = " ) + sMemory + "\n}" );
		EXPECT_EQ ( "[0] ", tProgram.Index () );
		ASSERT_EQ ( 0, tProgram.Shell ( "sha256sum i.vxi i.vxd i.vxe >sums" ) );
		EXPECT_EQ ( "7f3ef74755971da9f95777c094e1664ffe8efb81fff9c7029c90c2a71e0fb6d9  i.vxi\n"
					"b02cfb69876d481151fec3860f32558755d5d3d8e11804db1725ea6835de9105  i.vxd\n"
					"2b2d9cdaecdbc6dc2ee6e02c575ab40e7badfa1a721eb06635860317984e3947  i.vxe\n",
			tProgram.ReadText ( "sums" ) )
			<< sMemory;
	}
}
