/*
 * Checks what an index template keeps of its set-up, with either kind of dictionary, and how the
 * statistics of a query result name and add up its words. Templates come from one helper, which
 * gives them a tokenizer and a dictionary and drops its own references on return.
 */
#include "index/index.h"
#include "index/query_result.h"
#include "text/dictionary/dictionary.h"
#include "text/field_filter.h"
#include "text/tokenizer.h"

#include <gtest/gtest.h>
#include <string>

namespace
{
using Index_t = CVexScopedPtr<CVexIndex>;

Index_t MakeTemplate ( bool bKeywords )
{
	Index_t pIndex ( vexCreateIndexTemplate () );
	CVexString sError;
	CVexTokenizerSettings tTokenizer;
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( tTokenizer, nullptr, sError ) );
	pIndex->SetTokenizer ( pTokenizer.Ptr () );
	// Sets the tokenizer that is already held: it must survive this, and the count of references
	// must not grow.
	pIndex->SetTokenizer ( pIndex->GetTokenizer () );
	CVexDictSettings tDict;
	tDict.m_bKeywordsDict = bKeywords;
	auto fnCreate = bKeywords ? vexCreateDictionaryKeywords : vexCreateDictionaryCRC;
	CVexRefcountedPtr<CVexDict> pDict ( fnCreate ( tDict, nullptr, pTokenizer.Ptr (), "t", false, sError ) );
	pIndex->SetDictionary ( pDict.Ptr () );
	EXPECT_TRUE ( sError.IsEmpty () ) << sError.scstr ();
	return pIndex;
}
} // namespace

TEST ( CVexIndex, KeepsWhatItIsGiven )
{
	for ( bool bKeywords : { false, true } )
	{
		Index_t pIndex = MakeTemplate ( bKeywords );
		EXPECT_EQ ( 1, pIndex->GetTokenizer ()->GetRefcount () );
		// Ids are handed out in sequence, so this holds only while no other index is created in
		// between.
		EXPECT_EQ ( pIndex->GetIndexId () + 1, Index_t ( vexCreateIndexTemplate () )->GetIndexId () );

		CVexIndexSettings tSettings;
		tSettings.m_iMinInfixLen = 3;
		pIndex->Setup ( tSettings );
		pIndex->PostSetup ();
		EXPECT_EQ ( bKeywords ? 1 : 0, pIndex->GetSettings ().m_iMinPrefixLen );

		pIndex->SetupQueryTokenizer ();
		EXPECT_NE ( nullptr, pIndex->GetQueryTokenizer () );
		CVexFieldFilterSettings tFilter;
		// The index has no field filter, so the settings passed in must come back untouched.
		tFilter.m_dRegexps.Add ( "kept" );
		pIndex->GetFieldFilterSettings ( tFilter );
		EXPECT_EQ ( 1, tFilter.m_dRegexps.GetLength () );

		// The leaked reference now belongs to this pointer, which releases it at the end of the
		// round.
		CVexRefcountedPtr<IVexTokenizer> pLeaked ( pIndex->LeakTokenizer () );
		EXPECT_EQ ( nullptr, pIndex->GetTokenizer () );
	}
}

TEST ( CVexQueryResultMeta, CountsKeywordsAsTheyAreWrittenInQueries )
{
	CVexQueryResult tResult;
	// A repeated word keeps its first place and adds up: "b" gets 2 + 2 documents and 3 + 3 hits.
	// The control characters 1, 2 and 3 come out as '*', '=' and a space inside quotes.
	for ( const char * sWord : { "b", "\1part", "a", "\2exact", "two\3words", "b" } )
		tResult.AddStat ( sWord, 2, 3 );
	std::string sStats;
	for ( const auto & tWord : tResult.m_hWordStats )
		sStats += std::string ( tWord.m_tKey.cstr () ) + " " + std::to_string ( tWord.m_tValue.m_iDocs ) + " " +
				  std::to_string ( tWord.m_tValue.m_iHits ) + ", ";
	EXPECT_EQ ( "b 4 6, *part 2 3, a 2 3, =exact 2 3, \"two words\" 2 3, ", sStats );
}
