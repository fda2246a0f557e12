/*
 * Runs the stemmers on word lists from testdata, on chosen words and on random bytes. All go
 * through Stem, which also checks the returned flag against the text, so a change reported wrongly
 * fails in any test. The lists are read until a line is missing, so the number of words is checked
 * as well: a short file would otherwise pass. One test compares with a live PostgreSQL server and
 * is skipped without one.
 */
#include "base/test_folder.h"
#include "text/morphology/double_metaphone.h"
#include "text/morphology/soundex.h"
#include "text/morphology/stem_ar.h"
#include "text/morphology/stem_cz.h"
#include "text/morphology/stem_en.h"
#include "text/morphology/stem_ru.h"

#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <sstream>
#include <string>

namespace
{
using Stemmer_fn = bool ( * ) ( uint8_t *, int );

/// In a buffer of just the size that each promises to need, so that the sanitizers see every byte beyond it.
std::string Stem ( Stemmer_fn fnStem, const std::string & sWord )
{
	// Double Metaphone may write a code of 128 bytes however short the word is: "smith" gets 129
	// bytes for it, and 6 for any other stemmer.
	const size_t uBuffer = std::max<size_t> ( sWord.size (), fnStem == stem_dmetaphone ? 128 : 0 ) + 1;
	std::unique_ptr<uint8_t[]> pWord ( new uint8_t[uBuffer] );
	memcpy ( pWord.get (), sWord.c_str (), sWord.size () + 1 );
	const bool bChanged = fnStem ( pWord.get (), int ( sWord.size () ) );
	const std::string sStem = reinterpret_cast<const char *> ( pWord.get () );
	EXPECT_EQ ( sWord != sStem, bChanged ) << sWord;
	return sStem;
}

std::ifstream OpenTestData ( const char * sName )
{
	// EXPECT lets the test run on after a missing file; its loop then reads nothing and the count
	// fails too.
	std::ifstream tFile ( std::string ( VEX_SOURCE_DIR "/src/text/morphology/testdata/" ) + sName );
	EXPECT_TRUE ( tFile.is_open () ) << sName;
	return tFile;
}

struct Case_t
{
	const char * m_sWord;
	const char * m_sStem;
};

template <size_t N> void ExpectStems ( Stemmer_fn fnStem, const Case_t ( &dCases )[N] )
{
	for ( const Case_t & tCase : dCases )
		EXPECT_EQ ( tCase.m_sStem, Stem ( fnStem, tCase.m_sWord ) ) << tCase.m_sWord;
}
} // namespace

TEST ( StemEn, GivesThePublishedStemsButForTheKnownDepartures )
{
	std::map<std::string, std::string> hDepartures;
	std::ifstream tDepartures = OpenTestData ( "english-departures.tsv" );
	std::string sWord, sPublished, sOurs;
	// Tabs end the first two fields, the line end the third. The published stem is read only to
	// get past it.
	while ( std::getline ( tDepartures, sWord, '\t' ) && std::getline ( tDepartures, sPublished, '\t' ) &&
			std::getline ( tDepartures, sOurs ) )
		hDepartures[sWord] = sOurs;
	EXPECT_EQ ( 106u, hDepartures.size () );

	std::ifstream tWords = OpenTestData ( "english-words.txt" );
	std::ifstream tStems = OpenTestData ( "english-published-stems.txt" );
	int iWords = 0;
	for ( ; std::getline ( tWords, sWord ) && std::getline ( tStems, sPublished ); iWords++ )
	{
		auto pDeparture = hDepartures.find ( sWord );
		EXPECT_EQ ( pDeparture == hDepartures.end () ? sPublished : pDeparture->second, Stem ( stem_en, sWord ) );
	}
	EXPECT_EQ ( 29417, iWords );
}

TEST ( StemEn, StemsWordsOutsideTheList )
{
	// "Yays" comes out in lower case because its y was marked, and RestoreY then lowers every Y;
	// "Yeds" has no marked y, so its capital stays. In "yyyed" the mark on the third y keeps a
	// final e from being added.
	ExpectStems ( stem_en, { { "a", "a" }, { "ab", "ab" }, { "ied", "i" }, { "skis", "ski" }, { "demagogi", "demagog" },
							   { "cannings", "canning" }, { "yyyed", "yyy" }, { "müllers", "müller" },
							   { "Yays", "yay" }, { "Yeds", "Yed" } } );
}

TEST ( StemRu, GivesTheStoredStems )
{
	std::ifstream tStems = OpenTestData ( "russian-stems.tsv" );
	std::string sWord, sStem;
	int iWords = 0;
	for ( ; std::getline ( tStems, sWord, '\t' ) && std::getline ( tStems, sStem ); iWords++ )
		EXPECT_EQ ( sStem, Stem ( stem_ru_utf8, sWord ) ) << sWord;
	EXPECT_EQ ( 2257, iWords );
}

TEST ( StemRu, StaysInsideWordsOfOtherLetters )
{
	// One ideograph has 3 bytes and is turned away as odd. Two have 6, pass for three letters and
	// hold no Cyrillic vowel, so nothing is cut; the empty word ends the same way.
	ExpectStems ( stem_ru_utf8, { { "\u6F22", "\u6F22" }, { "\u6F22\u5B57", "\u6F22\u5B57" }, { "", "" } } );
}

TEST ( StemCz, CutsCaseAndPossessiveEndings )
{
	// Both UTF-8 and one-byte letters occur: "matčin" keeps its č, while the byte E8 becomes k.
	// The literal with 9E is split since the e behind it would be read as another hex digit.
	ExpectStems ( stem_cz,
		{ { "hradem", "hrad" }, { "hradech", "hrad" }, { "mostech", "most" }, { "ruce", "ruk" }, { "knize", "knih" },
			{ "hrady", "hrad" }, { "hradami", "hrad" }, { "rukou", "ruk" }, { "kniha", "knih" }, { "bratrov", "bratr" },
			{ "atech", "atech" }, { "ženě", "ženě" }, { "mužové", "mužové" }, { "matčin", "matč" }, { "přes", "p\xC5" },
			{ "\x9E"
			  "en\xEC",
				"\x9E"
				"en" },
			{ "mat\xE8in", "matk" } } );
}

TEST ( StemAr, FindsRoots )
{
	ExpectStems ( stem_ar_utf8,
		{ { "كتاب", "كتب" }, { "الكتاب", "كتب" }, { "مكتبة", "كتب" }, { "كاتب", "كتب" }, { "المدرسة", "درس" },
			{ "استخدام", "خدم" }, { "فاعل", "فعل" }, { "مستخدم", "خدم" }, { "تَعلّمَ", "علم" }, { "مؤمن", "ممن" },
			{ "قرأ", "قرا" }, { "وكتابهم", "كتابهم" }, { "يكتبون", "كبو" }, { "abc", "abc" },
			// each ending of two letters, behind a root that no pattern fits
			{ "بحرون", "بحر" }, { "بحرات", "بحر" }, { "بحران", "بحر" }, { "بحرين", "بحر" }, { "بحرتن", "بحر" },
			{ "بحركم", "بحر" }, { "بحرهن", "بحر" }, { "بحرنا", "بحر" }, { "بحريا", "بحر" }, { "بحرها", "بحر" },
			{ "بحرتم", "بحر" }, { "بحركن", "بحر" }, { "بحرني", "بحر" }, { "بحروا", "بحر" }, { "بحرما", "بحر" },
			{ "بحرهم", "بحر" }, { "بحروه", "بحر" },
			// an odd byte keeps its place behind the letters
			{ "كتابx", "كتبx" } } );
}

TEST ( Soundex, KeepsAllDigits )
{
	// Codes are neither cut nor filled up to four characters: "pfister" gives five, "ab" two.
	ExpectStems ( stem_soundex, { { "robert", "r163" }, { "rupert", "r163" }, { "tymczak", "t520" },
									{ "pfister", "p1236" }, { "ashcraft", "a2613" }, { "a", "a" }, { "ab", "a1" },
									{ "abc", "a12" }, { "Bob", "Bob" }, { "café", "café" } } );
}

TEST ( DoubleMetaphone, GivesThePrimaryCode )
{
	ExpectStems ( stem_dmetaphone,
		{ { "smith", "SM0" }, { "schmidt", "XMT" }, { "thomas", "TMS" }, { "jose", "HS" }, { "gallegos", "KLKS" },
			{ "xavier", "SF" }, { "caesar", "SSR" }, { "chianti", "KNT" }, { "michael", "MKL" }, { "wright", "RT" },
			{ "edge", "AJ" }, { "laugh", "LF" }, { "sugar", "XKR" }, { "ax", "AKS" }, { "façade", "FST" },
			{ "niño", "NN" }, { "o'neil", "ANL" }, { "a-b", "AP" }, { "allerton", "ALRTN" }, { "thompson", "TMPSN" },
			{ "müller", "müller" }, { "café", "café" }, { "hh", "hh" }, { "1234", "1234" }, { "analogy", "ANLJ" },
			{ "dampier", "TMP" }, { "psychology", "SXLJ" }, { "hugh", "H" }, { "tagliaro", "TKLR" },
			{ "bellocchio", "PLX" }, { "school", "SKL" }, { "schooner", "SKNR" }, { "mclaughlin", "MKLFLN" } } );
	EXPECT_EQ ( "SKTS", Stem ( stem_dmetaphone, "scñds" ) ) << "rules take whole letters";
	// a letter can give two
	std::string sWord = "a", sCode = "A";
	// The word grows to 129 letters and its full code to 1 + 64 * 2 = 129, so the limit of 128
	// drops the last S. Doubled, the word has 258 letters and comes back as it was.
	for ( int i = 0; i < 64; i++ )
	{
		sWord += "xa";
		sCode += "KS";
	}
	EXPECT_EQ ( sCode.substr ( 0, 128 ), Stem ( stem_dmetaphone, sWord ) );
	EXPECT_EQ ( sWord + sWord, Stem ( stem_dmetaphone, sWord + sWord ) ) << "longer than any keyword";
}

// PostgreSQL cuts its codes to four letters.
TEST ( DoubleMetaphone, AgreesWithPostgres )
{
	if ( !getenv ( "PGPORT" ) )
		GTEST_SKIP () << "no PostgreSQL server; ./check starts one";
	std::string sScript = "CREATE EXTENSION IF NOT EXISTS fuzzystrmatch;\n"
						  "CREATE TEMP TABLE words ( id serial, word text );\nCOPY words ( word ) FROM STDIN;\n";
	std::ifstream tWords = OpenTestData ( "english-words.txt" );
	for ( std::string sWord; std::getline ( tWords, sWord ); )
		sScript += sWord + "\n";
	TestFolder_c tFolder;
	// The line of backslash and dot ends the COPY data. Ordering by id returns the words as they
	// were sent.
	tFolder.Write ( "script", sScript + "\\.\nSELECT word, dmetaphone ( word ) FROM words ORDER BY id;\n" );
	// ON_ERROR_STOP turns a failed statement into a non-zero exit. The other options leave plain
	// lines of word, bar and code, which the loop below splits.
	ASSERT_EQ ( 0, tFolder.Shell ( "psql -XAtq -v ON_ERROR_STOP=1 -f script >codes" ) );

	std::istringstream tCodes ( tFolder.ReadText ( "codes" ) );
	int iWords = 0;
	for ( std::string sWord, sCode; std::getline ( tCodes, sWord, '|' ) && std::getline ( tCodes, sCode ); iWords++ )
		if ( sCode.empty () )
			EXPECT_EQ ( sWord, Stem ( stem_dmetaphone, sWord ) );
		else
			EXPECT_EQ ( sCode, Stem ( stem_dmetaphone, sWord ).substr ( 0, 4 ) ) << sWord;
	EXPECT_EQ ( 29417, iWords );
}

// Charsets and plugins let words of any bytes in.
TEST ( Stemmers, TakeAnyBytes )
{
	// Some pieces are only part of a letter, so a word can break off or go on inside a character.
	// A word has 0 to 11 pieces, so the empty one is tried too.
	static const char * const PIECES[] = {
		"s", "y", "ing", "x", "c", "h", "ов", "ться", "語", "\xC5", "\xD9\x8B", "و", "ال", "\x80", "ñ" };
	std::mt19937 tRandom ( 3 );
	for ( int i = 0; i < 20000; i++ )
	{
		std::string sWord;
		for ( size_t iPieces = tRandom () % 12; iPieces; iPieces-- )
			sWord += PIECES[tRandom () % std::size ( PIECES )];
		for ( Stemmer_fn fnStem : { stem_en, stem_ru_utf8, stem_cz, stem_ar_utf8, stem_soundex } )
			EXPECT_LE ( Stem ( fnStem, sWord ).size (), sWord.size () );
		EXPECT_LE ( Stem ( stem_dmetaphone, sWord ).size (), std::max<size_t> ( sWord.size (), 128 ) );
	}
}
