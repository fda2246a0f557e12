/*
 * Measures how many words per second are lemmatized, for known and for unknown words in English
 * and Russian. A dictionary is built from the lexicon and loaded before the timed loop, which then
 * sends every word of the lexicon, with the given beginning in front, through the call that
 * replaces it by one lemma.
 */
#include "base/test_folder.h"
#include "text/morphology/test_lexicon.h"

#include <benchmark/benchmark.h>
#include <cstring>

/// Every form of the lexicon; with an unknown beginning, the endings decide.
static void Lemmatize ( benchmark::State & tState, int iLang, const char * sBeginning )
{
	TestFolder_c tFolder;
	CVexString sError;
	const std::string sLexicon = ReadLexicon ( iLang );
	BuildPak ( iLang, sLexicon, tFolder.Path ( "pak" ) );
	if ( !vexAotInit ( tFolder.Path ( "pak" ), sError, iLang ) )
		return tState.SkipWithError ( sError.cstr () );

	std::vector<std::string> dWords;
	std::istringstream tLexicon ( sLexicon );
	for ( std::string sWord; tLexicon >> sWord; )
		dWords.push_back ( sBeginning + sWord );
	uint8_t dWord[256];
	for ( auto _ : tState )
		for ( const std::string & sWord : dWords )
		{
			// The call overwrites the buffer with the lemma, so each round needs a fresh copy,
			// zero included.
			memcpy ( dWord, sWord.c_str (), sWord.size () + 1 );
			if ( iLang == AOT_RU )
				vexAotLemmatizeRuUTF8 ( dWord );
			else
				vexAotLemmatize ( dWord, iLang );
			benchmark::DoNotOptimize ( dWord );
		}
	tState.SetItemsProcessed ( int64_t ( tState.iterations () * dWords.size () ) );
	vexAotShutdown ();
}

BENCHMARK_CAPTURE ( Lemmatize, KnownEnglish, AOT_EN, "" );
BENCHMARK_CAPTURE ( Lemmatize, UnknownEnglish, AOT_EN, "zz" );
BENCHMARK_CAPTURE ( Lemmatize, KnownRussian, AOT_RU, "" );
BENCHMARK_CAPTURE ( Lemmatize, UnknownRussian, AOT_RU, "щщ" );
