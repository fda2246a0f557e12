#include "text/morphology/double_metaphone.h"
#include "text/morphology/soundex.h"
#include "text/morphology/stem_ar.h"
#include "text/morphology/stem_cz.h"
#include "text/morphology/stem_en.h"
#include "text/morphology/stem_ru.h"

#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <string>

namespace
{
using Stemmer_fn = bool ( * ) ( uint8_t *, int );

/// In a buffer with the room that the dictionary's words have.
std::string Stem ( Stemmer_fn fnStem, const std::string & sWord )
{
	char sBuffer[256] = {};
	memcpy ( sBuffer, sWord.c_str (), sWord.size () );
	bool bChanged = fnStem ( reinterpret_cast<uint8_t *> ( sBuffer ), int ( sWord.size () ) );
	EXPECT_EQ ( sWord != sBuffer, bChanged ) << sWord;
	return sBuffer;
}

std::ifstream OpenTestData ( const char * sName )
{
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
	ExpectStems ( stem_ru_utf8, { { "\u6F22", "\u6F22" }, { "\u6F22\u5B57", "\u6F22\u5B57" }, { "", "" } } );
}

TEST ( StemCz, CutsCaseAndPossessiveEndings )
{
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
			{ "قرأ", "قرا" }, { "وكتابهم", "كتابهم" }, { "يكتبون", "كبو" }, { "abc", "abc" } } );
}

TEST ( Soundex, KeepsAllDigits )
{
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
	EXPECT_EQ ( 128u, Stem ( stem_dmetaphone, std::string ( 128, 'x' ) ).size () );
}
