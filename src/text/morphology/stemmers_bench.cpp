/*
 * Times six stemmers, each on one of four word lists that are generated at startup. Stem is the
 * shared loop: it copies a word into a buffer and calls the stemmer on the copy. The two phonetic
 * codes run on the English list.
 */
#include "text/morphology/double_metaphone.h"
#include "text/morphology/soundex.h"
#include "text/morphology/stem_ar.h"
#include "text/morphology/stem_cz.h"
#include "text/morphology/stem_en.h"
#include "text/morphology/stem_ru.h"

#include <benchmark/benchmark.h>
#include <cstring>
#include <random>
#include <string>
#include <vector>

/// Words of stems with and without an ending.
static std::vector<std::string> MakeWords (
	const std::vector<std::string> & dSyllables, const std::vector<std::string> & dEndings )
{
	// The fixed seed gives the same words in every run, so that times can be compared.
	std::mt19937 tRandom ( 5 );
	std::vector<std::string> dWords;
	for ( int i = 0; i < 10000; i++ )
	{
		std::string sWord;
		for ( size_t iSyllables = 1 + tRandom () % 3; iSyllables; iSyllables-- )
			sWord += dSyllables[tRandom () % dSyllables.size ()];
		dWords.push_back ( sWord + dEndings[tRandom () % dEndings.size ()] );
	}
	return dWords;
}

// Three of the eleven endings are empty, so about 27 words in 100 are bare syllables.
static const std::vector<std::string> ENGLISH =
	MakeWords ( { "con", "er", "ta", "lo", "form", "pre", "y", "mis", "use" },
		{ "", "", "", "s", "ed", "ing", "ly", "ation", "ness", "able", "ment" } );
static const std::vector<std::string> RUSSIAN = MakeWords ( { "под", "ста", "вер", "го", "лом", "при", "ез", "каз" },
	{ "", "а", "ы", "ами", "ого", "ать", "ился", "ение", "ость", "ую" } );
static const std::vector<std::string> CZECH =
	MakeWords ( { "hra", "dom", "pra", "vel", "kni", "most" }, { "", "y", "em", "ech", "ami", "ou", "ovi", "e" } );
static const std::vector<std::string> ARABIC =
	MakeWords ( { "كت", "ب", "در", "س", "عم", "ل" }, { "", "ون", "ات", "ها", "ة", "هم" } );

static void Stem (
	benchmark::State & tState, bool ( *fnStem ) ( uint8_t *, int ), const std::vector<std::string> & dWords )
{
	uint8_t dWord[256];
	for ( auto _ : tState )
		for ( const std::string & sWord : dWords )
		{
			// The stemmers write into the word, so each pass needs a fresh copy; without it, later
			// passes would time words already stemmed. The time of the copy is part of the result.
			memcpy ( dWord, sWord.c_str (), sWord.size () + 1 );
			benchmark::DoNotOptimize ( fnStem ( dWord, int ( sWord.size () ) ) );
		}
	tState.SetItemsProcessed ( int64_t ( tState.iterations () * dWords.size () ) );
}

BENCHMARK_CAPTURE ( Stem, English, stem_en, ENGLISH );
BENCHMARK_CAPTURE ( Stem, Russian, stem_ru_utf8, RUSSIAN );
BENCHMARK_CAPTURE ( Stem, Czech, stem_cz, CZECH );
BENCHMARK_CAPTURE ( Stem, Arabic, stem_ar_utf8, ARABIC );
BENCHMARK_CAPTURE ( Stem, Soundex, stem_soundex, ENGLISH );
BENCHMARK_CAPTURE ( Stem, DoubleMetaphone, stem_dmetaphone, ENGLISH );
