/*
 * Measures how fast words are cut out of text and HTML is stripped. A text is made once, before
 * the timed loop. The three tokenizer benchmarks differ in text and settings and share Run(),
 * which reads the whole text anew in every iteration. StripHtml wraps slices of the same English
 * text in tags.
 */
#include "text/html_stripper.h"
#include "text/utf8_tokenizer.h"

#include <benchmark/benchmark.h>
#include <random>
#include <string>

/// Words of 1 to 12 letters, short ones more often, some capitals and punctuation, as English has them.
static std::string MakeText ( const std::vector<std::string> & dLetters )
{
	// The fixed seed makes every run measure the same text.
	std::mt19937 tRandom ( 5 );
	std::string sText;
	while ( sText.size () < 1000000 )
	{
		// Two draws of 0 to 5 and the 1 give 1 to 11 letters, with 6 the likeliest.
		for ( size_t i = 1 + tRandom () % 6 + tRandom () % 6; i; i-- )
			sText += dLetters[tRandom () % dLetters.size ()];
		sText += tRandom () % 10 ? " " : tRandom () % 2 ? ", " : ". ";
	}
	return sText;
}

static const std::string & English ()
{
	// A letter listed twice is drawn twice as often, and T is the one capital among 21 entries.
	static const std::string sText = MakeText (
		{ "e", "t", "a", "o", "i", "n", "s", "h", "r", "d", "l", "u", "e", "t", "a", "o", "i", "n", "c", "m", "T" } );
	return sText;
}

static const std::string & Russian ()
{
	static const std::string sText =
		MakeText ( { "о", "е", "а", "и", "н", "т", "с", "р", "в", "л", "к", "м", "д", "п", "у", "я", "Т" } );
	return sText;
}

static void Run ( benchmark::State & tState, const std::string & sText, CVexTokenizerSettings tSettings )
{
	CVexString sError;
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( tSettings, nullptr, sError ) );
	// as hit generation uses it: over the concrete type
	auto * pConcrete = dynamic_cast<CVexTokenizer_UTF8<false> *> ( pTokenizer.Ptr () );
	int64_t iTokens = 0;
	for ( auto _ : tState )
	{
		pConcrete->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
		while ( const uint8_t * sToken = pConcrete->GetToken () )
		{
			benchmark::DoNotOptimize ( sToken );
			iTokens += 1 + pConcrete->GetOvershortCount ();
		}
	}
	tState.SetBytesProcessed ( int64_t ( tState.iterations () * sText.size () ) );
	tState.SetItemsProcessed ( iTokens );
}

static void TokenizeEnglish ( benchmark::State & tState )
{
	Run ( tState, English (), {} );
}
BENCHMARK ( TokenizeEnglish );

static void TokenizeRussian ( benchmark::State & tState )
{
	Run ( tState, Russian (), {} );
}
BENCHMARK ( TokenizeRussian );

static void TokenizeWithBlendChars ( benchmark::State & tState )
{
	CVexTokenizerSettings tSettings;
	// None of these signs occurs in the text, so this shows what blending costs where nothing
	// blends.
	tSettings.m_sBlendChars = "@, &, +";
	Run ( tState, English (), tSettings );
}
BENCHMARK ( TokenizeWithBlendChars );

static void StripHtml ( benchmark::State & tState )
{
	CVexHTMLStripper tStripper ( true );
	std::string sHtml;
	for ( size_t i = 0; i < English ().size (); i += 200 )
		sHtml += "<p class=\"text\">" + English ().substr ( i, 200 ) + "&amp; <b>x</b></p>\n";
	std::string sWork;
	for ( auto _ : tState )
	{
		// Strip() is given the buffer to write in, so each round starts from a fresh copy, whose
		// cost is timed too.
		sWork = sHtml;
		tStripper.Strip ( reinterpret_cast<uint8_t *> ( sWork.data () ) );
		benchmark::DoNotOptimize ( sWork.data () );
	}
	tState.SetBytesProcessed ( int64_t ( tState.iterations () * sHtml.size () ) );
}
BENCHMARK ( StripHtml );
