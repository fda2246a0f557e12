#include "text/tokenizer.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
using Tokenizer_t = CVexRefcountedPtr<IVexTokenizer>;

/// The tokens of a text, a "*" behind each that shares its position with the next.
std::string Tokens ( const Tokenizer_t & pTokenizer, const std::string & sText )
{
	std::string sResult;
	pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	while ( const uint8_t * sToken = pTokenizer->GetToken () )
	{
		std::string sPrinted = reinterpret_cast<const char *> ( sToken );
		for ( char & c : sPrinted )
			c = c == 3 ? '+' : c;
		sResult += ( sResult.empty () ? "" : " " ) + sPrinted + ( pTokenizer->TokenIsBlended () ? "*" : "" );
	}
	return sResult;
}

Tokenizer_t Bigrams ( EVexBigram eMode, const char * sWords )
{
	CVexString sError;
	Tokenizer_t pInner ( vexCreateUTF8Tokenizer () );
	EXPECT_TRUE ( pInner->EnableZoneIndexing ( sError ) && pInner->EnableSentenceIndexing ( sError ) );
	return Tokenizer_t ( IVexTokenizer::CreateBigramFilter ( pInner.Ptr (), eMode, sWords, sError ) );
}
} // namespace

TEST ( BigramFilter, PairsNeighbours )
{
	const std::string sLong ( 40, 'x' );
	const struct
	{
		EVexBigram eMode;
		std::string sText;
		std::string sExpected;
	} dCases[] = {
		{ VEX_BIGRAM_NONE, "a b", "a b" },
		{ VEX_BIGRAM_ALL, "a b c", "a+b* a b+c* b c" },
		{ VEX_BIGRAM_ALL, sLong + " a bc", sLong + "+a* " + sLong + " a+bc* a bc" },
		{ VEX_BIGRAM_ALL, sLong + " ab", sLong + " ab" },
		{ VEX_BIGRAM_FIRSTFREQ, "the cat of the hat", "the+cat* the cat of+the* of the+hat* the hat" },
		{ VEX_BIGRAM_BOTHFREQ, "the cat of the hat", "the cat of+the* of the hat" },
		{ VEX_BIGRAM_ALL, "a b. C d", "a+b* a b \x02 c+d* c d" },
	};
	for ( const auto & tCase : dCases )
	{
		Tokenizer_t pFilter = Bigrams ( tCase.eMode, "The of, then to" );
		EXPECT_EQ ( tCase.sExpected, Tokens ( pFilter, tCase.sText ) );
		EXPECT_EQ ( tCase.sExpected, Tokens ( Tokenizer_t ( pFilter->Clone ( VEX_CLONE_INDEX ) ), tCase.sText ) );
	}
	EXPECT_NE ( Bigrams ( VEX_BIGRAM_BOTHFREQ, "a" )->GetSettingsFNV (),
		Bigrams ( VEX_BIGRAM_BOTHFREQ, "b" )->GetSettingsFNV () );

	CVexString sError;
	Tokenizer_t pInner ( vexCreateUTF8Tokenizer () );
	EXPECT_FALSE ( IVexTokenizer::CreateBigramFilter ( pInner.Ptr (), VEX_BIGRAM_FIRSTFREQ, " , ", sError ) );
	EXPECT_STREQ ( "bigram_freq_words does not contain any valid words", sError.cstr () );
	EXPECT_EQ ( 1, pInner->GetRefcount () );
}

TEST ( BigramFilter, LeavesTheNameBehindTheMarkOfAZone )
{
	Tokenizer_t pFilter = Bigrams ( VEX_BIGRAM_ALL, "" );
	const std::string sText = "a \4h1\4 b";
	pFilter->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	EXPECT_STREQ ( "a", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_STREQ ( "\4", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_STREQ ( "h1\4 b", pFilter->GetBufferPtr () );
	pFilter->SetBufferPtr ( sText.data () + 6 );
	EXPECT_STREQ ( "b", reinterpret_cast<char *> ( pFilter->GetToken () ) );
}
