/*
 * Sets up a template index with settings, a tokenizer and a dictionary, then asks it for the
 * keywords of a short query. The rows are joined into one string, so that a single comparison
 * covers their number, order and contents.
 */
#include "index/index.h"
#include "index/keywords.h"
#include "query/fulltext/test_language.h"

#include <gtest/gtest.h>

/// An index without documents still cuts texts into words.
TEST ( TemplateIndex, ListsKeywords )
{
	const Language_c tLanguage;
	const std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexTemplate () );
	CVexIndexSettings tSettings;
	tSettings.m_iMinPrefixLen = 2;
	pIndex->Setup ( tSettings );
	CVexString sError;
	const CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( {}, nullptr, sError ) );
	pIndex->SetTokenizer ( pTokenizer.Ptr () );
	pIndex->SetDictionary ( &tLanguage.GetDictionary () );

	vex::Vector_T<CVexKeywordInfo> dKeywords;
	ASSERT_TRUE ( pIndex->GetKeywords ( dKeywords, "Red app*", {}, &sError ) );
	std::string sFound;
	for ( const CVexKeywordInfo & tRow : dKeywords )
		sFound += vexFormat (
			"%s %s %d %d, ", tRow.m_sTokenized.scstr (), tRow.m_sNormalized.scstr (), tRow.m_iDocs, tRow.m_iQpos )
					  .scstr ();
	// Each row gives the tokenized form, the normalized form, the documents and the position.
	// Positions start at 1, and the star stays on the word.
	EXPECT_EQ ( "red red 0 1, app* app* 0 2, ", sFound );
}
