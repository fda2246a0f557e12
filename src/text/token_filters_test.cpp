#include "text/dictionary/wordforms.h"
#include "text/tokenizer.h"

#include <gtest/gtest.h>
#include <sstream>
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

namespace
{
/// "a b c > x" as a rule, as the loader of wordforms makes it.
void AddRule ( CVexMultiformContainer & tContainer, const char * sRule )
{
	CVexMultiform tForm;
	CVexString sFirst;
	bool bSource = true;
	std::istringstream tWords ( sRule );
	for ( std::string sWord; tWords >> sWord; )
		if ( sWord == ">" )
			bSource = false;
		else if ( !bSource )
			tForm.m_dNormalForm.Add ( { sWord.c_str (), int ( sWord.size () ) } );
		else if ( sFirst.IsEmpty () )
			sFirst = sWord.c_str ();
		else
			tForm.m_dTokens.Add ( sWord.c_str () );

	const int iTokens = int ( tForm.m_dTokens.GetLength () );
	CVexMultiforms & tForms = tContainer.Acquire ( sFirst );
	tForms.m_iMinTokens = tForms.m_dForms.IsEmpty () ? iTokens : std::min ( tForms.m_iMinTokens, iTokens );
	tForms.m_iMaxTokens = std::max ( tForms.m_iMaxTokens, iTokens );
	tForms.m_dForms.Add ( tForm );
	tContainer.m_iMaxTokens = std::max ( tContainer.m_iMaxTokens, iTokens );
}
} // namespace

TEST ( MultiformFilter, ReplacesWordsByWords )
{
	CVexMultiformContainer tContainer;
	for ( const char * sRule :
		{ "a b c > x", "a b > ab", "new york > nyc", "u s > us of", "one > two words", "c At > cat" } )
		AddRule ( tContainer, sRule );
	CVexTokenizerSettings tSettings;
	tSettings.m_sBlendChars = "@, &";
	CVexString sError;
	Tokenizer_t pInner ( IVexTokenizer::Create ( tSettings, nullptr, sError ) );
	Tokenizer_t pFilter ( IVexTokenizer::CreateMultiformFilter ( pInner.Ptr (), &tContainer ) );
	pFilter->EnableTokenizedMultiformTracking ();
	const struct
	{
		std::string sText;
		std::string sExpected;
	} dCases[] = {
		{ "a b c d", "x d" },
		{ "a b d", "ab d" },
		{ "a a b c", "a x" },
		{ "a b", "ab" },
		{ "a", "a" },
		{ "u s a b", "us of ab" },
		{ "one one a", "two words two words a" },
		{ "c at c aT", "c at c at" },
		{ "new york&york new york", "new york&york* york york nyc" },
		{ "new@york city", "nyc* new york city" },
		{ "new@york@city new", "new@york@city* new york city new" },
	};
	for ( const auto & tCase : dCases )
	{
		EXPECT_EQ ( tCase.sExpected, Tokens ( pFilter, tCase.sText ) ) << tCase.sText;
		EXPECT_EQ ( tCase.sExpected, Tokens ( Tokenizer_t ( pFilter->Clone ( VEX_CLONE_INDEX ) ), tCase.sText ) );
	}

	// whatever was read ahead for a rule comes out in the end
	std::string sMany, sManyExpected;
	for ( int i = 0; i < 500; i++ )
	{
		sMany += "a b a new ";
		sManyExpected += std::string ( i ? " " : "" ) + "ab a new";
	}
	EXPECT_EQ ( sManyExpected, Tokens ( pFilter, sMany ) );

	CVexMultiformContainer tOther;
	EXPECT_NE ( pFilter->GetSettingsFNV (),
		Tokenizer_t ( IVexTokenizer::CreateMultiformFilter ( pInner.Ptr (), &tOther ) )->GetSettingsFNV () );
	EXPECT_EQ ( pInner.Ptr (), Tokenizer_t ( IVexTokenizer::CreateMultiformFilter ( pInner.Ptr (), nullptr ) ).Ptr () );
}

TEST ( MultiformFilter, TellsWhereItsTokensComeFrom )
{
	CVexRefcountedPtr<CVexMultiformContainer> pContainer ( new CVexMultiformContainer );
	AddRule ( *pContainer, "new york city > big apple" );
	CVexString sError;
	Tokenizer_t pInner ( vexCreateUTF8Tokenizer () );
	ASSERT_TRUE ( pInner->EnableZoneIndexing ( sError ) );
	Tokenizer_t pFilter ( IVexTokenizer::CreateMultiformFilter ( pInner.Ptr (), pContainer.Ptr () ) );
	pContainer = nullptr; // the filter keeps the rules that it uses
	pFilter->EnableTokenizedMultiformTracking ();

	const std::string sText = "in New York City new \4h1\4 york";
	pFilter->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	bool bHead = false;
	int iCount = 0;
	const auto fnSource = [&]
	{
		const char * sTokenized = reinterpret_cast<const char *> ( pFilter->GetTokenizedMultiform () );
		return std::string ( sTokenized ? sTokenized : "none" ) + "|" +
			   std::string ( pFilter->GetTokenStart (), pFilter->GetTokenEnd () );
	};

	EXPECT_STREQ ( "in", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_EQ ( "none|in", fnSource () );
	EXPECT_FALSE ( pFilter->WasTokenMultiformDestination ( bHead, iCount ) );
	EXPECT_STREQ ( "big", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_EQ ( "new york city|New York City", fnSource () );
	EXPECT_EQ ( 3, pFilter->GetLastTokenLen () );
	EXPECT_TRUE ( pFilter->WasTokenMultiformDestination ( bHead, iCount ) && bHead && iCount == 2 );
	EXPECT_STREQ ( "apple", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_TRUE ( pFilter->WasTokenMultiformDestination ( bHead, iCount ) && !bHead && iCount == 2 );
	EXPECT_STREQ ( "new", reinterpret_cast<char *> ( pFilter->GetToken () ) );

	// the mark was read ahead; its place still is the one behind it
	EXPECT_STREQ ( "\4", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_STREQ ( "h1\4 york", pFilter->GetBufferPtr () );
	pFilter->SetBufferPtr ( pFilter->GetBufferPtr () + 3 );
	EXPECT_STREQ ( "york", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_EQ ( nullptr, pFilter->GetToken () );
}
