// The query language of a small made-up index, for tests, benchmarks and fuzz targets.

#pragma once

#include "index/schema.h"
#include "query/fulltext/query_parser.h"
#include "query/fulltext/query_to_text.h"
#include "query/fulltext/query_tree.h"
#include "text/dictionary/dictionary.h"
#include "text/dictionary/wordforms.h"
#include "text/tokenizer.h"

#include <memory>
#include <string>

/// Every word with its place and marks.
inline std::string Words ( const XQNode_t * pNode )
{
	std::string sWords;
	for ( const XQKeyword_t & tWord : pNode->m_dWords )
	{
		// A word at the start of a field, at place 1 and with a boost of 2, gives ^hello:1^2. The
		// boost is cut to a whole number, so 1.5 shows as 1.
		sWords += std::string ( sWords.empty () ? "" : " " ) + ( tWord.m_bFieldStart ? "^" : "" ) +
				  tWord.m_sWord.scstr () + ( tWord.m_bFieldEnd ? "$" : "" ) + ":" + std::to_string ( tWord.m_iAtomPos );
		if ( tWord.m_fBoost != 1.0f )
			sWords += "^" + std::to_string ( int ( tWord.m_fBoost ) );
	}
	// Children follow from left to right without any sign of their operators, so trees of
	// different shape can give the same text.
	for ( const XQNode_t * pChild : pNode->m_dChildren )
		sWords += ( sWords.empty () ? "" : " " ) + Words ( pChild );
	return sWords;
}

/// An index with the fields title, body and tags, and the stopword "the".
class Language_c
{
public:
	// Handed to the parser anew with each Parse(), so a test may change them between two queries.
	CVexIndexSettings m_tSettings;
	CVexSchema m_tSchema;

	explicit Language_c ( const char * sBlendChars = "", int iMinWordLen = 1, bool bMultiform = false )
	{
		m_tSettings.m_bIndexExactWords = true;
		// The order gives the fields their numbers: title is 0, body 1 and tags 2.
		for ( const char * sField : { "title", "body", "tags" } )
			m_tSchema.AddField ( sField );

		CVexTokenizerSettings tTokenizer;
		tTokenizer.m_sBlendChars = sBlendChars;
		tTokenizer.m_iMinWordLen = iMinWordLen;
		CVexString sError;
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( tTokenizer, nullptr, sError ) );
		m_pDict =
			vexCreateDictionaryKeywords ( CVexDictSettings (), nullptr, pTokenizer.Ptr (), "test", false, sError );
		// GetWordID() takes a writable buffer of full size, since it may change the word in place.
		// The stopword is stored by its ID, which therefore has to come from this same dictionary.
		uint8_t sStopword[VEX_WORD_BUFFER] = "the";
		m_pDict->LoadStopwords ( vex::Vector_T<uint64_t>{ m_pDict->GetWordID ( sStopword ) } );

		// The query syntax is set up on a clone, so the tokenizer that the dictionary was made
		// with keeps reading plain text.
		m_pQuery = pTokenizer->Clone ( VEX_CLONE_QUERY );
		vexSetupQueryTokenizer ( m_pQuery.Ptr (), true, true, false );
		if ( !bMultiform )
			return;
		// One rule, filed under its first word: "new york" is read as the two words "nyc big".
		// This covers a form that is itself longer than one word.
		CVexRefcountedPtr<CVexMultiformContainer> pRules ( new CVexMultiformContainer );
		CVexMultiform tRule;
		tRule.m_dTokens.Add ( "york" );
		tRule.m_dNormalForm.Add ( { "nyc", 3 } );
		tRule.m_dNormalForm.Add ( { "big", 3 } );
		pRules->Add ( pRules->Acquire ( "new" ), std::move ( tRule ) );
		pRules->Sort ();
		// The filter goes around the tokenizer set up above and takes its place, so Parse() and
		// GetTokenizer() both use the rule.
		m_pQuery = IVexTokenizer::CreateMultiformFilter ( m_pQuery.Ptr (), pRules.Ptr () );
	}

	std::unique_ptr<XQQuery_t> Parse ( const char * sQuery, const CVexQuery * pQuery = nullptr ) const
	{
		auto pParsed = std::make_unique<XQQuery_t> ();
		const bool bOk = vexParseExtendedQuery (
			*pParsed, sQuery, pQuery, m_pQuery.Ptr (), &m_tSchema, m_pDict.Ptr (), m_tSettings );
		// Holds the parser to its contract: success means a tree and no error, failure an error
		// and no tree. Callers such as Read() can thus take a null root as a sign that there is a
		// message.
		if ( bOk != ( pParsed->m_pRoot != nullptr ) || bOk != pParsed->m_sParseError.IsEmpty () )
			vexDie ( "a query has neither a tree nor an error, or both: %s", sQuery );
		return pParsed;
	}
	std::string Print ( const XQNode_t * pNode ) const { return vexReconstructNode ( pNode, &m_tSchema ).scstr (); }
	/// The tree, or the error.
	std::string Read ( const char * sQuery ) const
	{
		const auto pQuery = Parse ( sQuery );
		return pQuery->m_pRoot ? Print ( pQuery->m_pRoot ) : pQuery->m_sParseError.scstr ();
	}

	const IVexTokenizer & GetTokenizer () const { return *m_pQuery; }
	CVexDict & GetDictionary () const { return *m_pDict; }

private:
	CVexRefcountedPtr<IVexTokenizer> m_pQuery;
	CVexRefcountedPtr<CVexDict> m_pDict;
};
