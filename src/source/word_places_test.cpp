// A text is found by itself: documents and queries give its words the same places, whatever the settings.

#include "base/plugin_host.h"
#include "base/test_folder.h"
#include "source/read_source.h"
#include "source/test_text_source.h"
#include "text/common_settings.h"
#include "text/dictionary/dictionary.h"
#include "text/morphology/test_lexicon.h"
#include "text/word_positions.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

namespace
{
class WordPlaces : public testing::Test
{
protected:
	TestFolder_c m_tFolder;

	WordPlaces ()
	{
		BuildPak ( AOT_EN, ReadLexicon ( AOT_EN ), m_tFolder.Path ( "en.pak" ) );
		g_sLemmatizerBase = m_tFolder.Folder ().c_str ();
		m_tFolder.Write ( "leaf", "leaf" );
		m_tFolder.Write ( "the", "the" );
		m_tFolder.Write ( "plus", "c++ => cplusplus" );
		m_tFolder.Write ( "one", "nyc > new york" );
		m_tFolder.Write ( "two", "new york > nyc" );
	}
	~WordPlaces () override { vexAotShutdown (); }

	std::string File ( const char * sKey, const char * sName ) const
	{
		return std::string ( sKey ) + " = " + m_tFolder.Path ( sName ).cstr () + "\n";
	}
};
} // namespace

TEST_F ( WordPlaces, EachWordHasOne )
{
	vexPluginInit ( m_tFolder.Folder ().c_str () );
	ASSERT_TRUE ( m_tFolder.Compile ( "same.so", R"(
		int same_ver ( void ) { return 9; }
		char * same_push_token ( void * user, char * token, int * extra, int * delta ) { return token; }
	)" ) );
	const std::string sLemmas = "morphology = lemmatize_en_all\n" + File ( "stopwords", "leaf" );
	const std::string sBlended = "blend_chars = &\nmin_word_len = 2\n";
	const std::string sBoundary = File ( "wordforms", "two" ) + "phrase_boundary = !\nphrase_boundary_step = 100\n";
	const struct
	{
		std::string m_sKeys;
		const char * m_sText;
		const char * m_sHits;
	} dCases[] = {
		{ sLemmas, "cats leaves dogs", "cat@0.1 leave@0.2 leave@0.2 dog@0.3$" },
		{ sLemmas + "index_exact_words = 1", "cats leaf dogs", "cat@0.1 \\2cats@0.1 dog@0.3$ \\2dogs@0.3$" },
		{ "blend_chars = .\nmin_word_len = 2\novershort_step = 0", "the u.s. army", "the@0.1 u.s.@0.2 army@0.3$" },
		{ File ( "stopwords", "the" ) + "blend_chars = .\nstopword_step = 0", "see the. army",
			"see@0.1 the.@0.2 army@0.3$" },
		{ File ( "wordforms", "one" ) + "min_word_len = 3", "go to nyc now", "new@0.3 york@0.4 now@0.5$" },
		{ File ( "wordforms", "two" ) + "min_word_len = 3", "city of new york", "city@0.1 nyc@0.3$" },
		{ sBoundary, "one! new york", "one@0.1 nyc@0.102$" },
		{ sBoundary, "new! york", "new@0.1 york@0.102$" },
		{ sBlended, "buy at&t of a fox", "buy@0.1 at&t@0.2 at@0.2 of@0.4 fox@0.6$" },
		{ sBlended + "bigram_index = all", "buy at&t of a fox",
			"buy\\3at&t@0.1 buy\\3at@0.1 buy@0.1 at&t@0.2 at\\3of@0.2 at@0.2 of\\3fox@0.4 of@0.4 fox@0.6$" },
		{ sBlended + "index_token_filter = same.so:same", "buy at&t of a fox",
			"buy@0.1 at&t@0.2 at@0.2 of@0.4 fox@0.6$" },
		// an exception lies behind a blended word whose parts are short, as any word does
		{ sBlended + File ( "exceptions", "plus" ), "buy b& c++", "buy@0.1 b&@0.2 cplusplus@0.3$" },
		// short parts before a longer one take no place, those behind the last one do
		{ sBlended + "bigram_index = all", "buy b&cd now",
			"buy\\3b&cd@0.1 buy\\3cd@0.1 buy@0.1 b&cd@0.2 cd\\3now@0.2 "
			"cd@0.2 now@0.3$" },
	};
	for ( const auto & tCase : dCases )
	{
		vexShutdownWordforms (); // other settings read them anew
		SourceReader_c tReader;
		tReader.m_sIndexKeys = tCase.m_sKeys;
		TextSource_c tSource ( { tCase.m_sText } );
		EXPECT_EQ ( "1 " + std::string ( tCase.m_sHits ) + "\n", tReader.Read ( tSource ) ) << tCase.m_sText << "\n"
																							<< tCase.m_sKeys;
	}
}

namespace
{
/// An index that holds one text, and the query tokenizer of it.
class OneTextIndex_c
{
public:
	explicit OneTextIndex_c ( const std::string & sKeys )
	{
		if ( !m_tParser.Parse ( "test.conf", ( "index i\n{\npath = i\n" + sKeys + "\n}\n" ).c_str () ) )
			abort ();
		const CVexConfigSection & hIndex = *( *m_tParser.m_tConfig ( "index" ) ) ( "i" );
		m_pChain = std::make_unique<TextChain_t> ( hIndex, "i", true );
		m_pChain->m_pDict->HitblockBegin ();
		CVexTokenizerSettings tSettings;
		vexConfTokenizer ( hIndex, tSettings );
		CVexString sError;
		CVexRefcountedPtr<IVexTokenizer> pPlain ( IVexTokenizer::Create ( tSettings, nullptr, sError ) );
		CVexRefcountedPtr<IVexTokenizer> pForms (
			IVexTokenizer::CreateMultiformFilter ( pPlain.Ptr (), m_pChain->m_pDict->GetMultiWordforms () ) );
		m_pQuery = CVexRefcountedPtr<IVexTokenizer> ( pForms->Clone ( VEX_CLONE_QUERY ) );
		vexSetupQueryTokenizer ( m_pQuery.Ptr (), false, m_pChain->m_tSettings.m_bIndexExactWords, false );
		m_pQuery->SetPhrase ( true );
	}

	void Index ( const std::string & sText )
	{
		m_dHits.clear ();
		TextSource_c tSource ( { sText } );
		CVexString sError;
		tSource.SetTokenizer ( m_pChain->m_pTokenizer.Ptr () );
		tSource.SetDict ( m_pChain->m_pDict.Ptr () );
		tSource.Setup ( m_pChain->m_tSettings );
		ASSERT_TRUE (
			tSource.Connect ( sError ) && tSource.IterateStart ( sError ) && tSource.IterateDocument ( sError ) );
		while ( const IVexHits * pHits = tSource.IterateHits ( sError ) )
			for ( const CVexWordHit & tHit : *pHits )
				m_dHits.emplace ( HitPos::GetPos ( tHit.m_uWordPos ), Keyword ( tHit.m_uWordID ) );
	}

	/// The first word of the text, taken as a phrase, that does not lie where the phrase has it; "" when all do. With
	/// bPairs, neighbours must lie there as pairs, too.
	std::string FindLost ( const std::string & sText, bool bPairs )
	{
		const CVexSourceSettings & tSettings = m_pChain->m_tSettings;
		WordPositions_c tPositions ( 0, tSettings.m_iStopwordStep, tSettings.m_iOvershortStep, 0 );
		struct Word_t
		{
			std::string m_sText;
			uint32_t m_uPos;
			bool m_bBlended;
			int m_iPlace;
		};
		std::vector<Word_t> dWords;
		int iPlace = 0;
		m_pQuery->SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
		while ( const uint8_t * sToken = m_pQuery->GetToken () )
		{
			tPositions.Take ( *m_pQuery.Ptr () );
			iPlace += !m_pQuery->TokenSharesPlace ();
			dWords.push_back ( { reinterpret_cast<const char *> ( sToken ), tPositions.GetPos (),
				m_pQuery->TokenIsBlended (), iPlace } );
			const std::set<std::string> dForms = GetForms ( dWords.back ().m_sText );
			if ( dForms.empty () )
				continue;
			tPositions.SetStored ();
			if ( std::none_of ( dForms.begin (), dForms.end (),
					 [&] ( const std::string & sForm ) {
						 return m_dHits.contains ( { tPositions.GetPos (), sForm } );
					 } ) )
				return dWords.back ().m_sText + "@" + std::to_string ( tPositions.GetPos () );
		}
		for ( const Word_t & tFirst : dWords )
			for ( const Word_t & tSecond : dWords )
				if ( bPairs && !tFirst.m_bBlended && tSecond.m_iPlace == tFirst.m_iPlace + 1 &&
					 !m_dHits.contains ( { tFirst.m_uPos, tFirst.m_sText + "\3" + tSecond.m_sText } ) )
					return tFirst.m_sText + "+" + tSecond.m_sText + "@" + std::to_string ( tFirst.m_uPos );
		return "";
	}

private:
	CVexConfigParser m_tParser;
	std::unique_ptr<TextChain_t> m_pChain;
	CVexRefcountedPtr<IVexTokenizer> m_pQuery;
	std::set<std::pair<uint32_t, std::string>> m_dHits;

	std::string Keyword ( uint64_t uID ) const
	{
		const char * sWord = m_pChain->m_pDict->HitblockGetKeyword ( uID );
		return sWord ? sWord : "";
	}
	/// All that an index stores at the place of a word; nothing for a stopword.
	std::set<std::string> GetForms ( const std::string & sWord )
	{
		std::set<std::string> dForms;
		IVexTokenizer & tTokenizer = *m_pChain->m_pTokenizer.Ptr ();
		CVexDict & tDict = *m_pChain->m_pDict.Ptr ();
		tTokenizer.SetBuffer ( reinterpret_cast<const uint8_t *> ( sWord.data () ), int ( sWord.size () ) );
		for ( bool bFirst = true; const uint8_t * sToken = tTokenizer.GetToken (); bFirst = false )
		{
			if ( !bFirst && !tTokenizer.TokenSharesPlace () )
				break;
			const int iMorph = tTokenizer.GetTokenMorph ();
			uint8_t dWord[VEX_WORD_BUFFER];
			strcpy ( reinterpret_cast<char *> ( dWord ), reinterpret_cast<const char *> ( sToken ) );
			if ( iMorph == MORPH_AS_WRITTEN )
			{
				tDict.ApplyStemmers ( dWord );
				if ( !tDict.IsStopWord ( dWord ) )
					dForms.insert ( "\2" + std::string ( reinterpret_cast<const char *> ( sToken ) ) );
			}
			else if ( iMorph != MORPH_PAIR )
				if ( uint64_t uID =
						 iMorph == MORPH_LEMMA ? tDict.GetWordIDNonStemmed ( dWord ) : tDict.GetWordID ( dWord ) )
					dForms.insert ( Keyword ( uID ) );
		}
		return dForms;
	}
};
} // namespace

TEST_F ( WordPlaces, ATextIsFoundByItself )
{
	m_tFolder.Write ( "stops", "the leaf" );
	m_tFolder.Write ( "forms", "new york > bigapple\nla > los angeles\nfox > wolf\nred fox cub > whelp\n~dog > hound" );
	m_tFolder.Write ( "exceptions", "c++ => cplusplus\nms windows => mswindows" );
	std::mt19937 tRandom ( 13 );
	const auto fnOneOf = [&] ( std::initializer_list<std::string> dTexts )
	{ return dTexts.begin ()[tRandom () % dTexts.size ()] + "\n"; };
	static const char * const WORDS[] = { "cats", "leaves", "dogs", "army", "a", "of", "the", "leaf", "new", "york",
		"new york", "la", "red", "fox", "red fox cub", "at&t", "t-shirt", "u.s.", "a-b-cd", "b&", "the.", "c++",
		"ms windows", "it's" };
	for ( int iSettings = 0; iSettings < 400; iSettings++ )
	{
		const bool bWords = tRandom () % 2; // as written
		std::string sKeys =
			fnOneOf ( { "", "min_word_len = 2", "min_word_len = 3" } ) + fnOneOf ( { "", "overshort_step = 0" } ) +
			fnOneOf ( { "", "stopword_step = 0" } ) +
			fnOneOf ( { "", "blend_chars = &, -", "blend_chars = &, -, ." } ) +
			fnOneOf ( { "", "blend_mode = trim_none, trim_tail", "blend_mode = trim_none, trim_all" } ) +
			fnOneOf ( { "", File ( "stopwords", "stops" ) } ) +
			fnOneOf ( { "", File ( "exceptions", "exceptions" ) } ) + fnOneOf ( { "", "ignore_chars = '" } ) +
			fnOneOf ( { "", "phrase_boundary = U+3B" } ) + fnOneOf ( { "", "bigram_index = all" } );
		if ( !bWords )
			sKeys +=
				fnOneOf ( { "", File ( "wordforms", "forms" ) } ) +
				fnOneOf ( { "morphology = stem_en", "morphology = lemmatize_en", "morphology = lemmatize_en_all" } ) +
				fnOneOf ( { "", "index_exact_words = 1" } );
		vexShutdownWordforms ();
		OneTextIndex_c tIndex ( sKeys );
		for ( int i = 0; i < 20; i++ )
		{
			std::string sText;
			for ( int iWords = int ( 1 + tRandom () % 6 ); iWords; iWords-- )
				sText += ( sText.empty () ? "" : " " ) + std::string ( WORDS[tRandom () % std::size ( WORDS )] );
			tIndex.Index ( sText );
			ASSERT_EQ ( "", tIndex.FindLost ( sText, bWords && sKeys.find ( "bigram" ) != sKeys.npos ) )
				<< sText << "\n"
				<< sKeys;
		}
	}
}
