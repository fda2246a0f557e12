// For tests: indexes of one text, with random settings and words that bear on places.

#pragma once

#include "base/config_parser.h"
#include "base/test_folder.h"
#include "source/test_text_source.h"
#include "text/common_settings.h"
#include "text/dictionary/dictionary.h"
#include "text/dictionary/wordforms.h"
#include "text/morphology/test_lexicon.h"
#include "text/text_chain.h"

#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <set>

// Writes the lemma pak and the word files once per test into one folder; File() and
// GetRandomKeys() then name these files in index settings. The folder is a member, so the files
// stay in place for as long as the test body can build indexes from them.
class WordPlaces : public testing::Test
{
protected:
	TestFolder_c m_tFolder;

	WordPlaces ()
	{
		BuildPak ( AOT_EN, ReadLexicon ( AOT_EN ), m_tFolder.Path ( "en.pak" ) );
		g_sLemmatizerBase = m_tFolder.Folder ().c_str ();
		m_tFolder.Write ( "stops", "the leaf" );
		// Here "new york" makes one word of two, "la" two of one, and "red fox cub" one of three,
		// while the shorter "fox" is a form of its own. A query that counted places differently
		// from the index would go wrong on one of them.
		m_tFolder.Write (
			"forms", "new york > bigapple\nla > los angeles\nfox > wolf\nred fox cub > whelp\n~dog > hound" );
		m_tFolder.Write ( "exceptions", "c++ => cplusplus\nms windows => mswindows\nb => beta" );
	}
	// The body of a destructor runs before members are destroyed, so the lemmatizer is shut down
	// while m_tFolder still exists.
	~WordPlaces () override { vexAotShutdown (); }

	// Ends with a newline, so that results can be joined to further settings. Where
	// GetRandomKeys() adds another one, the configuration gets an empty line.
	std::string File ( const char * sKey, const char * sName ) const
	{
		return std::string ( sKey ) + " = " + m_tFolder.Path ( sName ).cstr () + "\n";
	}

	/// Settings of an index; with bAsWritten none that changes words.
	std::string GetRandomKeys ( std::mt19937 & tRandom, bool bAsWritten ) const
	{
		// Takes exactly one number from the generator per call and adds the newline that separates
		// settings. An empty choice leaves the setting out, so its default holds. A further call
		// shifts all draws after it, and with them the settings and texts that a seed stands for.
		const auto fnOneOf = [&] ( std::initializer_list<std::string> dTexts )
		{ return dTexts.begin ()[tRandom () % dTexts.size ()] + "\n"; };
		std::string sKeys =
			fnOneOf ( { "", "min_word_len = 2", "min_word_len = 3" } ) + fnOneOf ( { "", "overshort_step = 0" } ) +
			fnOneOf ( { "", "stopword_step = 0" } ) +
			fnOneOf ( { "", "blend_chars = &, -", "blend_chars = &, -, ." } ) +
			fnOneOf ( { "", "blend_mode = trim_none, trim_tail", "blend_mode = trim_tail, skip_pure",
				"blend_mode = trim_head, trim_tail", "blend_mode = trim_both", "blend_mode = trim_all" } ) +
			fnOneOf ( { "", File ( "stopwords", "stops" ) } ) +
			fnOneOf ( { "", File ( "exceptions", "exceptions" ) } ) + fnOneOf ( { "", "ignore_chars = '" } ) +
			fnOneOf ( { "", "phrase_boundary = U+3B" } ) + fnOneOf ( { "", "bigram_index = all" } );
		// FindLost() looks for pairs under the words just as the query tokenizer gives them, so
		// pairs can be compared only without these settings. There is no empty choice for
		// morphology: without bAsWritten one of the three is in force.
		if ( !bAsWritten )
			sKeys +=
				fnOneOf ( { "", File ( "wordforms", "forms" ) } ) +
				fnOneOf ( { "morphology = stem_en", "morphology = lemmatize_en", "morphology = lemmatize_en_all" } ) +
				fnOneOf ( { "", "index_exact_words = 1" } );
		return sKeys;
	}

	static std::string GetRandomText ( std::mt19937 & tRandom )
	{
		static constexpr const char * WORDS[] = { "cats", "leaves", "dogs", "army", "a", "of", "the", "leaf", "new",
			"york", "new york", "la", "red", "fox", "red fox cub", "at&t", "t-shirt", "ca-ts", "u.s.", "a-b-cd", "b&",
			"the.", "c++", "ms windows", "it's" };
		std::string sText;
		// A remainder of 0 to 5 gives 1 to 6 entries, so the text is not empty. An entry may
		// itself hold up to three words separated by blanks.
		for ( int iWords = int ( 1 + tRandom () % 6 ); iWords; iWords-- )
			sText += ( sText.empty () ? "" : " " ) + std::string ( WORDS[tRandom () % std::size ( WORDS )] );
		return sText;
	}
};

/// An index that holds one text, and the query tokenizer of it.
class OneTextIndex_c
{
public:
	// Builds both sides from the same section: the chain that indexes, and a query tokenizer with
	// the same token settings and multiword forms. Bad settings abort, because the fatal
	// assertions of GoogleTest return from the function and cannot be used in a constructor.
	explicit OneTextIndex_c ( const std::string & sKeys )
	{
		vexShutdownWordforms (); // other settings read them anew
		if ( !m_tParser.Parse ( "test.conf", ( "index i\n{\npath = i\n" + sKeys + "\n}\n" ).c_str () ) )
			abort ();
		const CVexConfigSection & hIndex = *( *m_tParser.m_tConfig ( "index" ) ) ( "i" );
		m_pChain = std::make_unique<TextChain_t> ( hIndex, "i", true );
		// Comes before words are looked up, since Keyword() asks the dictionary's hit block for
		// the text behind an ID.
		m_pChain->m_pDict->HitblockBegin ();
		CVexTokenizerSettings tSettings;
		vexConfTokenizer ( hIndex, tSettings );
		CVexString sError;
		CVexRefcountedPtr<IVexTokenizer> pPlain ( IVexTokenizer::Create ( tSettings, nullptr, sError ) );
		// The filter gets the word forms of the chain's dictionary, so that a query joins "new
		// york" where the index does. What stays is a clone in query mode; the two tokenizers it
		// was made from are local references.
		CVexRefcountedPtr<IVexTokenizer> pForms (
			IVexTokenizer::CreateMultiformFilter ( pPlain.Ptr (), m_pChain->m_pDict->GetMultiWordforms () ) );
		m_pQuery = CVexRefcountedPtr<IVexTokenizer> ( pForms->Clone ( VEX_CLONE_QUERY ) );
		if ( m_pChain->m_tSettings.m_bIndexSp && !m_pQuery->EnableSentenceIndexing ( sError ) )
			abort ();
		vexSetupQueryTokenizer ( m_pQuery.Ptr (), m_pChain->m_tSettings.m_iMinInfixLen > 0,
			m_pChain->m_tSettings.m_bIndexExactWords, false );
	}

	// Replaces the hits of the text before, while chain and dictionary are kept, so one object can
	// serve many texts with the same settings.
	void Index ( const std::string & sText )
	{
		m_dHits.clear ();
		TextSource_c tSource ( { sText } );
		CVexString sError;
		tSource.SetTokenizer ( m_pChain->m_pTokenizer.Ptr () );
		tSource.SetDict ( m_pChain->m_pDict.Ptr () );
		tSource.Setup ( m_pChain->m_tSettings );
		// The order matters: Connect() prepares the schema, IterateStart() counts its fields, and
		// IterateDocument() moves to the single document whose hits are read below.
		ASSERT_TRUE (
			tSource.Connect ( sError ) && tSource.IterateStart ( sError ) && tSource.IterateDocument ( sError ) );
		// Hits come in batches until a null. GetPos() leaves out the field and the mark of a
		// field's end, and the set merges equal hits, as when two lemmas of one word are the same.
		while ( const IVexHits * pHits = tSource.IterateHits ( sError ) )
			for ( const CVexWordHit & tHit : *pHits )
				m_dHits.emplace ( HitPos::GetPos ( tHit.m_uWordPos ), Keyword ( tHit.m_uWordID ) );
	}

	bool HasHit ( uint32_t uPos, const std::string & sKeyword ) const
	{
		return m_dHits.contains ( { uPos, sKeyword } );
	}

	/// Where words lie; pairs may begin with a stopword.
	std::set<uint32_t> GetPlaces () const
	{
		std::set<uint32_t> dPlaces;
		// A '\3' joins the two words of a pair. A position at which nothing but a pair was stored
		// is therefore no place of a word.
		for ( const auto & [uPos, sKeyword] : m_dHits )
			if ( sKeyword.find ( '\3' ) == sKeyword.npos )
				dPlaces.insert ( uPos );
		return dPlaces;
	}

	/// What the dictionary makes of a token.
	std::string GetStored ( const std::string & sToken )
	{
		// The zeros matter, for std::string::copy() writes no terminator. A longer token is cut to
		// VEX_TOKEN_BUFFER - 1 bytes.
		uint8_t dWord[VEX_WORD_BUFFER] = {};
		sToken.copy ( reinterpret_cast<char *> ( dWord ), VEX_TOKEN_BUFFER - 1 );
		return Keyword ( m_pChain->m_pDict->GetWordID ( dWord ) );
	}

	/// All that an index stores at the place of a word; nothing for a stopword.
	std::set<std::string> GetForms ( const std::string & sWord )
	{
		std::set<std::string> dForms;
		// This is the tokenizer that Index() reads with, and its buffer is replaced here, so the
		// two must not be interleaved.
		IVexTokenizer & tTokenizer = *m_pChain->m_pTokenizer.Ptr ();
		CVexDict & tDict = *m_pChain->m_pDict.Ptr ();
		tTokenizer.SetBuffer ( reinterpret_cast<const uint8_t *> ( sWord.data () ), int ( sWord.size () ) );
		bool bFirst = true;
		for ( ; const uint8_t * sToken = tTokenizer.GetToken (); bFirst = false )
		{
			// Tokens that share the first one's place belong to the same word; the next place ends
			// the search. With "blend_chars = &" and a minimum length of 2, "at&t" yields "at&t"
			// and "at" at one place, and both count.
			if ( !bFirst && !tTokenizer.TokenSharesPlace () )
				break;
			const int iMorph = tTokenizer.GetTokenMorph ();
			uint8_t dWord[VEX_WORD_BUFFER];
			strcpy ( reinterpret_cast<char *> ( dWord ), reinterpret_cast<const char *> ( sToken ) );
			// How a token is looked up depends on its kind. One marked as written gets a '\2' in
			// front, a lemma is looked up without stemming it again, a pair adds nothing, and
			// others take the dictionary's usual way. An ID of 0 means that no word is stored.
			if ( iMorph == MORPH_AS_WRITTEN )
			{
				// Stemming changes the copy in dWord, and that copy decides whether the word is a
				// stopword. The form kept is the untouched token: "cats" becomes "\2cats".
				tDict.ApplyStemmers ( dWord );
				if ( !tDict.IsStopWord ( dWord ) )
					dForms.insert ( "\2" + std::string ( reinterpret_cast<const char *> ( sToken ) ) );
			}
			else if ( iMorph != MORPH_PAIR )
				if ( uint64_t uID =
						 iMorph == MORPH_LEMMA ? tDict.GetWordIDNonStemmed ( dWord ) : tDict.GetWordID ( dWord ) )
					dForms.insert ( Keyword ( uID ) );
		}
		if ( bFirst ) // a trimmed word that is too short to be read again
			dForms.insert ( GetStored ( sWord ) );
		return dForms;
	}

	const CVexIndexSettings & GetSettings () const { return m_pChain->m_tSettings; }
	CVexDict & GetDictionary () const { return *m_pChain->m_pDict.Ptr (); }
	IVexTokenizer & GetQueryTokenizer () const { return *m_pQuery.Ptr (); }

private:
	// Declared before the chain and so destroyed after it: the chain is built from a section that
	// the parser owns.
	CVexConfigParser m_tParser;
	std::unique_ptr<TextChain_t> m_pChain;
	CVexRefcountedPtr<IVexTokenizer> m_pQuery;
	std::set<std::pair<uint32_t, std::string>> m_dHits;

	std::string Keyword ( uint64_t uID ) const
	{
		// An ID without a known keyword yields an empty string, so several such IDs at one
		// position become a single entry of m_dHits.
		const char * sWord = m_pChain->m_pDict->HitblockGetKeyword ( uID );
		return sWord ? sWord : "";
	}
};
