// A text is found by itself: documents and queries give its words the same places, whatever the settings.

#include "base/plugin_host.h"
#include "source/test_one_text_index.h"
#include "source/test_read_source.h"
#include "text/word_positions.h"

// Each case gives settings, a text and the exact hits expected, to fix the places themselves. The
// random test below only shows that index and query agree, which they could also do on wrong
// places.
TEST_F ( WordPlaces, EachWordHasOne )
{
	m_tFolder.Write ( "leaf", "leaf" );
	m_tFolder.Write ( "the", "the" );
	m_tFolder.Write ( "plus", "c++ => cplusplus" );
	m_tFolder.Write ( "one", "nyc > new york" );
	m_tFolder.Write ( "two", "new york > nyc" );
	vexPluginInit ( m_tFolder.Folder ().c_str () );
	// The plugin returns each token as it came. The case that uses it must thus give the same hits
	// as the one without, which shows that a filter in between does not disturb places.
	ASSERT_TRUE ( m_tFolder.Compile ( "same.so", R"(
		int same_ver ( void ) { return 9; }
		char * same_push_token ( void * user, char * token, int * extra, int * delta ) { return token; }
	)" ) );
	// A stopword stores nothing but takes its place: in "cats leaf dogs" the last word lies at 3.
	const std::string sLemmas = "morphology = lemmatize_en_all\n" + File ( "stopwords", "leaf" );
	// Parts and words that are too short count as well. In "buy at&t of a fox" the 't' takes place
	// 3 and the 'a' place 5, so "of" lies at 4 and "fox" at 6.
	const std::string sBlended = "blend_chars = &\nmin_word_len = 2\n";
	// The boundary adds its step to the usual one: after "one!" at 1 comes 1 + 1 + 100 = 102. It
	// also keeps "new! york" from being joined to "nyc".
	const std::string sBoundary = File ( "wordforms", "two" ) + "phrase_boundary = !\nphrase_boundary_step = 100\n";
	const struct
	{
		std::string m_sKeys;
		const char * m_sText;
		const char * m_sHits;
	} dCases[] = {
		{ sLemmas, "cats leaves dogs", "cat@0.1 leave@0.2 leave@0.2 dog@0.3$" },
		{ sLemmas + "index_exact_words = 1", "cats leaf dogs", "cat@0.1 \\2cats@0.1 dog@0.3$ \\2dogs@0.3$" },
		{ "morphology = lemmatize_en_all\nblend_chars = U+2D\nblend_mode = trim_all", "red ca-ts",
			"red@0.1 cat@0.2$ ca@0.2$ ts@0.3$" },
		{ "blend_chars = .\nmin_word_len = 2\novershort_step = 0", "the u.s. army", "the@0.1 u.s.@0.2 army@0.3$" },
		{ File ( "stopwords", "the" ) + "blend_chars = .\nstopword_step = 0", "see the. army",
			"see@0.1 the.@0.2 army@0.3$" },
		{ File ( "wordforms", "one" ) + "min_word_len = 3", "go to nyc now", "new@0.3 york@0.4 now@0.5$" },
		{ File ( "wordforms", "two" ) + "min_word_len = 3", "city of new york", "city@0.1 nyc@0.3$" },
		{ sBoundary, "one! new york", "one@0.1 nyc@0.102$" },
		{ sBoundary, "new! york", "new@0.1 york@0.102$" },
		{ sBlended, "buy at&t of a fox", "buy@0.1 at&t@0.2 at@0.2 of@0.4 fox@0.6$" },
		{ sBlended + "bigram_index = all", "buy at&t of a fox",
			"buy\\3at&t@0.1 buy\\3at@0.1 buy@0.1 at&t@0.2 at@0.2 of@0.4 fox@0.6$" },
		{ sBoundary + "bigram_index = all", "one two! cat dog",
			"one\\3two@0.1 one@0.1 two@0.2 cat\\3dog@0.103 cat@0.103 dog@0.104$" },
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
		// The source has one document with ID 1, hence the "1 " in front of the hits.
		EXPECT_EQ ( "1 " + std::string ( tCase.m_sHits ) + "\n", tReader.Read ( tSource ) ) << tCase.m_sText << "\n"
																							<< tCase.m_sKeys;
	}
}

namespace
{
/// The first word of the text, taken as a phrase, that does not lie where the phrase has it; "" when all do. With
/// bPairs, neighbours must lie there as pairs, too, and no others.
std::string FindLost ( OneTextIndex_c & tIndex, const std::string & sText, bool bPairs )
{
	// Walks the text with the query tokenizer, computes places with the steps of the index, and
	// asks GetForms() what should be stored there. That call uses the other tokenizer, so it does
	// not disturb this walk.
	const CVexSourceSettings & tSettings = tIndex.GetSettings ();
	IVexTokenizer & tTokenizer = tIndex.GetQueryTokenizer ();
	tTokenizer.SetPhrase ( true );
	WordPositions_c tPositions ( 0, tSettings.m_iStopwordStep, tSettings.m_iOvershortStep, 0 );
	struct Word_t
	{
		std::string m_sText;
		uint32_t m_uPos;
		bool m_bBlended;
		// Counts places one by one, including those of stopwords, while m_uPos also has the gaps
		// left by dropped words. Tokens that share a place have the same number.
		int m_iPlace;
	};
	std::vector<Word_t> dWords;
	int iPlace = 0;
	tTokenizer.SetBuffer ( reinterpret_cast<const uint8_t *> ( sText.data () ), int ( sText.size () ) );
	while ( const uint8_t * sToken = tTokenizer.GetToken () )
	{
		tPositions.Take ( tTokenizer );
		iPlace += !tTokenizer.TokenSharesPlace ();
		const Word_t tWord{
			reinterpret_cast<const char *> ( sToken ), tPositions.GetPos (), tTokenizer.TokenIsBlended (), iPlace };
		const std::set<std::string> dForms = tIndex.GetForms ( tWord.m_sText );
		// A stopword has no hit to look for, but Take() has seen it, so it still bears on the
		// places behind it.
		if ( dForms.empty () )
			continue;
		dWords.push_back ( tWord );
		tPositions.SetStored ();
		// One stored form at the place is enough, since a query would find the word by it.
		if ( std::none_of ( dForms.begin (), dForms.end (),
				 [&] ( const std::string & sForm ) { return tIndex.HasHit ( tPositions.GetPos (), sForm ); } ) )
			return dWords.back ().m_sText + "@" + std::to_string ( tPositions.GetPos () );
	}
	// Words in neighbouring places must form a pair just when their positions differ by one. In
	// "buy at&t of a fox" the words "at" and "of" are neighbours at 2 and 4, because a short part
	// was dropped between them, and so there must be no pair. Blended words are left out as the
	// first of a pair: the index pairs their parts with what follows.
	for ( const Word_t & tFirst : dWords )
		for ( const Word_t & tSecond : dWords )
			if ( bPairs && !tFirst.m_bBlended && tSecond.m_iPlace == tFirst.m_iPlace + 1 &&
				 tIndex.HasHit ( tFirst.m_uPos, tFirst.m_sText + "\3" + tSecond.m_sText ) !=
					 ( tSecond.m_uPos == tFirst.m_uPos + 1 ) )
				return tFirst.m_sText + "+" + tSecond.m_sText + "@" + std::to_string ( tFirst.m_uPos );
	return "";
}
} // namespace

TEST_F ( WordPlaces, ATextIsFoundByItself )
{
	// The fixed seed lets a failure be repeated. Each of the 400 settings gets an index of its own
	// and 20 texts.
	std::mt19937 tRandom ( 13 );
	for ( int iSettings = 0; iSettings < 400; iSettings++ )
	{
		const bool bWords = tRandom () % 2;
		const std::string sKeys = GetRandomKeys ( tRandom, bWords );
		OneTextIndex_c tIndex ( sKeys );
		for ( int i = 0; i < 20; i++ )
		{
			const std::string sText = GetRandomText ( tRandom );
			tIndex.Index ( sText );
			// Pairs are checked only if the settings leave words as written and a bigram setting
			// was drawn. A failure prints text and settings, which are enough to build the case
			// again.
			ASSERT_EQ ( "", FindLost ( tIndex, sText, bWords && sKeys.find ( "bigram" ) != sKeys.npos ) )
				<< sText << "\n"
				<< sKeys;
		}
	}
}
