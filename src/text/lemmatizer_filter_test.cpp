#include "text/lemmatizer_filter.h"

#include "base/test_folder.h"
#include "text/common_settings.h"
#include "text/dictionary/dictionary.h"
#include "text/morphology/test_lexicon.h"
#include "text/word_positions.h"

#include <gtest/gtest.h>

namespace
{
using Tokenizer_t = CVexRefcountedPtr<IVexTokenizer>;

class LemmatizerFilter : public testing::Test
{
protected:
	TestFolder_c m_tFolder;
	CVexString m_sError;
	CVexTokenizerSettings m_tSettings;
	CVexRefcountedPtr<CVexDict> m_pDict;

	LemmatizerFilter ()
	{
		for ( int iLang = 0; iLang < AOT_LENGTH; iLang++ )
		{
			const CVexString sPak = m_tFolder.Path ( std::string ( AOT_LANGUAGES[iLang] ) + ".pak" );
			BuildPak ( iLang, ReadLexicon ( iLang ), sPak );
			EXPECT_TRUE ( vexAotInit ( sPak, m_sError, iLang ) );
		}
	}
	~LemmatizerFilter () override { vexAotShutdown (); }

	Tokenizer_t Filter ( uint32_t uLangMask, bool bExactWords )
	{
		Tokenizer_t pInner ( IVexTokenizer::Create ( m_tSettings, nullptr, m_sError ) );
		return Tokenizer_t ( vexAotCreateFilter ( pInner.Ptr (), m_pDict.Ptr (), bExactWords, uLangMask ) );
	}

	/// Each token with its position, as hit generation counts it; a "=" marks words as written, a "~" lemmas.
	static std::string Tokens ( const Tokenizer_t & pTokenizer, const std::string & sText )
	{
		std::string sResult;
		WordPositions_c tPositions ( 0, 1, 1, 100 );
		pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
		while ( const uint8_t * sToken = pTokenizer->GetToken () )
		{
			tPositions.Take ( *pTokenizer.Ptr () );
			static constexpr const char * MARKS[] = { "", "=", "~" };
			sResult += ( sResult.empty () ? "" : " " ) + std::string ( MARKS[pTokenizer->GetTokenMorph ()] ) +
					   reinterpret_cast<const char *> ( sToken ) + "@" + std::to_string ( tPositions.GetPos () );
		}
		return sResult;
	}
};

constexpr uint32_t RU = 1, EN = 2, DE = 4;
} // namespace

TEST_F ( LemmatizerFilter, GivesAllLemmasAtOnePosition )
{
	m_tSettings.m_iMinWordLen = 3;
	m_tSettings.m_sPhraseBoundary = "U+2E";
	m_tSettings.m_sBlendChars = "&";
	const struct
	{
		uint32_t uLangMask;
		bool bExactWords;
		const char * sText;
		const char * sTokens;
	} dCases[] = {
		{ RU, false, "стали мыла", "~стать@1 ~сталь@1 ~мыло@2 ~мыть@2" },
		{ RU, true, "стали мыла стали",
			"~стать@1 ~сталь@1 =стали@1 ~мыло@2 ~мыть@2 =мыла@2 ~стать@3 ~сталь@3 =стали@3" },
		// words that are too short, and ends of phrases, count once
		{ EN, false, "cats of dogs", "~cat@1 ~dog@3" },
		{ EN, false, "of leaves", "~leaf@2 ~leave@2 ~leave@2" },
		{ EN, true, "dogs. leaves cats",
			"~dog@1 =dogs@1 ~leaf@102 ~leave@102 ~leave@102 =leaves@102 ~cat@103 =cats@103" },
		// words of another language
		{ RU, true, "cats для стол5", "cats@1 для@2 стол5@3" },
		{ EN, true, "книги", "книги@1" },
		{ RU | EN, false, "книги cats", "~книга@1 ~cat@2" },
		// a word that two languages know gets the lemmas of both
		{ EN | DE, false, "stand", "~stand@1 ~stehen@1" },
		// a blended word stays whole, its parts do not
		{ EN, false, "cats&dogs cats", "cats&dogs@1 ~cat@1 ~dog@2 ~cat@3" },
	};
	for ( const auto & tCase : dCases )
	{
		Tokenizer_t pFilter = Filter ( tCase.uLangMask, tCase.bExactWords );
		EXPECT_EQ ( tCase.sTokens, Tokens ( pFilter, tCase.sText ) );
		EXPECT_EQ ( tCase.sTokens, Tokens ( Tokenizer_t ( pFilter->Clone ( VEX_CLONE_INDEX ) ), tCase.sText ) );
	}
	EXPECT_FALSE ( Filter ( 0, false ) );
	EXPECT_NE ( Filter ( EN, false )->GetSettingsFNV (), Filter ( EN, true )->GetSettingsFNV () );
}

TEST_F ( LemmatizerFilter, ForgetsTheRestOfAWordWithItsText )
{
	Tokenizer_t pFilter = Filter ( RU, false );
	const std::string sText = "стали";
	pFilter->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	EXPECT_STREQ ( "стать", reinterpret_cast<char *> ( pFilter->GetToken () ) );
	EXPECT_EQ ( "~книга@1", Tokens ( pFilter, "книги" ) );
}

TEST_F ( LemmatizerFilter, AppliesWordforms )
{
	m_tFolder.Write ( "forms", "cats > kittens\n~dog > hound\n" );
	CVexDictSettings tDict;
	tDict.m_sMorphology = "lemmatize_en_all";
	tDict.m_dWordforms.Add ( m_tFolder.Path ( "forms" ) );
	g_sLemmatizerBase = m_tFolder.Folder ().c_str ();
	Tokenizer_t pInner ( IVexTokenizer::Create ( m_tSettings, nullptr, m_sError ) );
	m_pDict = CVexRefcountedPtr<CVexDict> (
		vexCreateDictionaryKeywords ( tDict, nullptr, pInner.Ptr (), "i", false, m_sError ) );
	ASSERT_TRUE ( m_pDict ) << m_sError.scstr ();

	Tokenizer_t pFilter = Filter ( EN | DE, true );
	m_pDict = nullptr; // the filter keeps the rules
	EXPECT_EQ (
		"~kittens@1 =cats@1 ~hound@2 ~dogs@2 =dogs@2 ~hound@3 ~dogs@3 =dogs@3", Tokens ( pFilter, "cats dogs dogs" ) )
		<< "a replaced word is final";
}
