/*
 * Checks that query words become the lemmas that the index really stores. Lemmatize builds the
 * tree for both tests. The first compares trees and word positions with fixed expectations for
 * chosen settings; the second draws settings and texts at random, searches each text as a phrase
 * and asks the index through IsFound whether the words lie where the tree has them.
 */
#include "index/schema.h"
#include "query/fulltext/keyword_expansion.h"
#include "query/fulltext/query_rewrites.h"
#include "query/fulltext/test_language.h"
#include "source/test_one_text_index.h"

namespace
{
// The steps must run in this order, as lemmas are made from the transformed tree. A query that
// doesn't parse ends the run with its message, so callers check nothing. The tree belongs to the
// returned query.
std::unique_ptr<XQQuery_t> Lemmatize ( const OneTextIndex_c & tIndex, const char * sQuery )
{
	CVexSchema tSchema;
	tSchema.AddField ( "f0" );
	auto pQuery = std::make_unique<XQQuery_t> ();
	if ( !vexParseExtendedQuery ( *pQuery, sQuery, nullptr, &tIndex.GetQueryTokenizer (), &tSchema,
			 &tIndex.GetDictionary (), tIndex.GetSettings () ) )
		vexDie ( "%s: %s", sQuery, pQuery->m_sParseError.scstr () );
	vexTransformExtendedQuery ( &pQuery->m_pRoot, tIndex.GetSettings (), false, nullptr );
	TransformAotFilter ( pQuery->m_pRoot, tIndex.GetDictionary (), tIndex.GetSettings () );
	return pQuery;
}

/// True when a word below the node lies where the node has it.
bool IsFound ( OneTextIndex_c & tIndex, const XQNode_t & tNode )
{
	// One child is enough, since the children are alternative forms of one word.
	for ( const XQNode_t * pChild : tNode.m_dChildren )
		if ( IsFound ( tIndex, *pChild ) )
			return true;
	if ( tNode.m_dWords.IsEmpty () )
		return false;
	const XQKeyword_t & tWord = tNode.m_dWords[0];
	const std::string sWord = tWord.m_sWord.scstr ();
	// Exact words are stored with the byte 2 in place of '=', so "=cats" is looked up as "\2cats".
	// Lemmas are final already; other words still have to be turned into their stored form.
	return tIndex.HasHit ( uint32_t ( tWord.m_iAtomPos ), sWord[0] == '='	 ? "\2" + sWord.substr ( 1 )
														  : tWord.m_bMorphed ? sWord
																			 : tIndex.GetStored ( sWord ) );
}
} // namespace

using LemmaRewrite = WordPlaces;

TEST_F ( LemmaRewrite, WordsBecomeTheirLemmas )
{
	// Stopword files of one word each, named after that word.
	m_tFolder.Write ( "leaf", "leaf" );
	m_tFolder.Write ( "leaves", "leaves" );
	m_tFolder.Write ( "wolf", "wolf" );
	m_tFolder.Write ( "hound", "hound" );
	const std::string sLemmas = "morphology = lemmatize_en_all\n";
	// m_sWords gives each word with its position, so a dropped word shows as a gap: in "dog cats"
	// the first word vanishes and cats stays at 2. The case with "=" shows a stopword falling back
	// to its lemmas while its neighbour remains exact.
	const struct
	{
		std::string m_sKeys;
		const char * m_sQuery;
		const char * m_sTree;
		const char * m_sWords;
	} dCases[] = {
		{ sLemmas, "cats", "cat", "cat:1" },
		{ sLemmas, "qwxz", "qwxz", "qwxz:1" },
		{ sLemmas, "^leaves^5", "( leaf | leave )", "^leaf:1^5 ^leave:1^5" },
		{ sLemmas, "\"cats leaves\"", "( \"cat ( leaf | leave )\" )", "cat:1 leaf:2 leave:2" },
		{ sLemmas + File ( "stopwords", "leaf" ), "leaves", "leave", "leave:1" },
		{ sLemmas + File ( "stopwords", "leaves" ) + "index_exact_words = 1", "=\"cats leaves\"",
			"( \"=cats ( leaf | leave )\" )", "=cats:1 leaf:2 leave:2" },
		{ sLemmas + File ( "wordforms", "forms" ) + File ( "stopwords", "hound" ) + "index_exact_words = 1", "dog cats",
			"( cat | =cats )", "cat:2 =cats:2" },
		{ sLemmas + "index_exact_words = 1", "cats", "( cat | =cats )", "cat:1 =cats:1" },
		{ sLemmas + File ( "wordforms", "forms" ), "fox dogs", "( wolf   hound )", "wolf:1 hound:2" },
		{ sLemmas + File ( "wordforms", "forms" ) + File ( "stopwords", "wolf" ) + "stopwords_unstemmed = 1",
			"fox dogs", "hound", "hound:2" },
	};
	for ( const auto & tCase : dCases )
	{
		const OneTextIndex_c tIndex ( tCase.m_sKeys );
		const auto pQuery = Lemmatize ( tIndex, tCase.m_sQuery );
		EXPECT_STREQ ( tCase.m_sTree, vexReconstructNode ( pQuery->m_pRoot, nullptr ).scstr () ) << tCase.m_sQuery;
		EXPECT_EQ ( tCase.m_sWords, Words ( pQuery->m_pRoot ) ) << tCase.m_sQuery;
	}

	// Lemmas must inherit the exclusion of the word they replace, or "-leaves" would begin to ask
	// for leaf and leave.
	const auto pQuery = Lemmatize ( OneTextIndex_c ( sLemmas ), "cats -leaves" );
	for ( const XQNode_t * pLemma : pQuery->m_pRoot->m_dChildren[1]->m_dChildren )
		EXPECT_TRUE ( pLemma->m_dWords.IsEmpty () || pLemma->m_dWords[0].m_bExcluded );
}

TEST_F ( LemmaRewrite, LemmasLieWhereTheTextHasThem )
{
	// The fixed seed draws the same settings and texts in each run, so a failure can be repeated.
	std::mt19937 tRandom ( 15 );
	for ( int iSettings = 0; iSettings < 100; iSettings++ )
	{
		// the last value counts
		const std::string sKeys = GetRandomKeys ( tRandom, false ) + "morphology = lemmatize_en_all\n";
		OneTextIndex_c tIndex ( sKeys );
		for ( int i = 0; i < 20; i++ )
		{
			const std::string sText = GetRandomText ( tRandom );
			tIndex.Index ( sText );
			// With the text itself as the phrase, positions in the query equal those in the text.
			const auto pQuery = Lemmatize ( tIndex, ( "\"" + sText + "\"" ).c_str () );
			const XQNode_t & tRoot = *pQuery->m_pRoot;
			// Too few words were left for a phrase. Then something must be found exactly when the
			// index has stored anything.
			if ( tRoot.GetOp () != VEX_QUERY_PHRASE )
			{
				ASSERT_EQ ( tIndex.GetPlaces ().empty (), !IsFound ( tIndex, tRoot ) ) << sText << "\n" << sKeys;
				continue;
			}
			// In a phrase each child has to be found at its own position, through at least one of
			// its forms.
			for ( const XQNode_t * pWord : tRoot.m_dChildren )
				ASSERT_TRUE ( IsFound ( tIndex, *pWord ) ) << Words ( pWord ) << "\n" << sText << "\n" << sKeys;
		}
	}
}
