/*
 * Measures how fast dictionaries turn batches of tokens into ids, for both kinds, with and without
 * English stemming. The token list is made once and shared by the four benchmarks, so their
 * figures are comparable.
 */
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

/// Tokens as texts have them: the n-th most frequent word comes about n times less often than the first.
static std::vector<ShortToken_t> MakeTokens ()
{
	static constexpr int TOKENS = 1 << 20;
	static constexpr double WORDS = 500000;
	// A fixed seed gives the same tokens in every run.
	std::mt19937 tRandom ( 5 );
	std::vector<ShortToken_t> dTokens ( TOKENS );
	for ( ShortToken_t & tToken : dTokens )
	{
		// The exponent is even in [0, 1), so ranks run from 1 to 499999 and rank n turns up with a
		// chance of about 1/(13n).
		uint64_t uWord = uint64_t ( std::pow ( WORDS, tRandom () / 4294967296.0 ) );
		uint8_t sWord[VEX_WORD_BUFFER] = {};
		// Spells the rank in base 20, lowest digit first: 21 becomes "tt", 40 becomes "ea". Five
		// letters are the most, so the suffix fits easily.
		for ( int i = 0; uWord; uWord /= 20 )
			sWord[i++] = "etaoinshrdlcumwfgypb"[uWord % 20];
		strcat ( reinterpret_cast<char *> ( sWord ), tRandom () % 2 ? "ing" : "s" );
		tToken.Set ( sWord );
	}
	return dTokens;
}

static void TokensToIDs (
	benchmark::State & tState, decltype ( vexCreateDictionaryCRC ) * fnCreate, const char * sMorphology )
{
	static const std::vector<ShortToken_t> dTokens = MakeTokens ();
	CVexString sError;
	CVexDictSettings tSettings;
	tSettings.m_sMorphology = sMorphology;
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( {}, nullptr, sError ) );
	CVexRefcountedPtr<CVexDict> pDict ( fnCreate ( tSettings, nullptr, pTokenizer.Ptr (), "bench", false, sError ) );
	// Resets the word cache of the CRC dictionary, as a build does before it collects hits.
	pDict->HitblockBegin ();
	uint64_t dIDs[CVexDict::MAX_TOKENS];
	for ( auto _ : tState )
		for ( size_t i = 0; i < dTokens.size (); i += CVexDict::MAX_TOKENS )
		{
			// 2^20 tokens divide evenly by 64, so the last batch is full too.
			pDict->GetTokenIDs ( &dTokens[i], CVexDict::MAX_TOKENS, dIDs );
			benchmark::DoNotOptimize ( dIDs );
		}
	tState.SetItemsProcessed ( int64_t ( tState.iterations () * dTokens.size () ) );
}

BENCHMARK_CAPTURE ( TokensToIDs, Keywords, vexCreateDictionaryKeywords, "" );
BENCHMARK_CAPTURE ( TokensToIDs, KeywordsStemmed, vexCreateDictionaryKeywords, "stem_en" );
BENCHMARK_CAPTURE ( TokensToIDs, Crc, vexCreateDictionaryCRC, "" );
BENCHMARK_CAPTURE ( TokensToIDs, CrcStemmed, vexCreateDictionaryCRC, "stem_en" );
