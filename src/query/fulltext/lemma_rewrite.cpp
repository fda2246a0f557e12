/*
 * Replaces keywords by the forms under which the index keeps them: the target of a wordform, or
 * the lemmas of each enabled language, together with the exact form where that is stored.
 * GetLemmas makes the decision and asks the dictionary whether it keeps each candidate.
 * TransformAotFilter applies the answer to a query tree and vexIsWordStored to a single word, so
 * both treat stopwords alike.
 */
#include "query/fulltext/lemma_rewrite.h"

#include "query/fulltext/keyword_expansion.h"
#include "query/fulltext/query_tree.h"
#include "text/dictionary/dictionary.h"
#include "text/dictionary/wordforms.h"
#include "text/morphology/lemmatize_word.h"
#include "text/token_filter.h"

namespace
{
// Both flags false means that no language knows the word, which is then searched as it is.
// m_bKnown with an empty list means that the index keeps no lemma of it.
struct Lemmas_t
{
	bool m_bReplaced = false; ///< a wordform gives the word in m_dLemmas, which is final
	bool m_bKnown = false;	  ///< there are lemmas, though all may be stopwords
	vex::Vector_T<CVexString> m_dLemmas;
};

/// Applies the wordforms of one stage.
bool Replace ( const CVexWordforms * pWordforms, CVexString & sWord, bool bBefore )
{
	// ToNormalForm writes its result over the token, so the token needs a full buffer. sWord
	// changes only when true is returned.
	uint8_t sBuffer[VEX_TOKEN_BUFFER];
	vexCopyToken ( sBuffer, sWord.scstr () );
	if ( !pWordforms || !pWordforms->ToNormalForm ( sBuffer, bBefore, false ) )
		return false;
	sWord = reinterpret_cast<const char *> ( sBuffer );
	return true;
}

// An ID of 0 means that the dictionary drops the word. The lemma goes to the front of a zeroed
// buffer, so the bytes behind it are defined.
bool IsLemmaStored ( const CVexString & sLemma, CVexDict & tDict )
{
	uint8_t sToken[VEX_TOKEN_BUFFER];
	uint8_t sWord[VEX_WORD_BUFFER] = {};
	vexCopyToken ( sToken, sLemma.scstr () );
	memcpy ( sWord, sToken, sizeof ( sToken ) );
	return tDict.GetWordIDNonStemmed ( sWord ) != 0;
}

// A wordform of the first stage ends the search at once. Otherwise the lemmas of all enabled
// languages are gathered, passed through the wordforms of the second stage and filtered by the
// dictionary.
Lemmas_t GetLemmas ( const char * sText, CVexDict & tDict, const CVexIndexSettings & tSettings )
{
	Lemmas_t tResult;
	const CVexWordforms * pWordforms = tDict.GetWordforms ();
	CVexString sWord = sText;
	if ( Replace ( pWordforms, sWord, true ) )
	{
		// the index leaves out a replacement that is a stopword, even when it asks only for the listed forms
		if ( tDict.GetSettings ().m_bStopwordsUnstemmed && !IsLemmaStored ( sWord, tDict ) )
		{
			// Marked as known but not as replaced, so callers take the word for a stopword and not
			// for an unknown one.
			tResult.m_bKnown = true;
			return tResult;
		}
		tResult.m_bReplaced = true;
		tResult.m_dLemmas.Add ( std::move ( sWord ) );
		return tResult;
	}

	uint8_t sToken[VEX_TOKEN_BUFFER];
	vexCopyToken ( sToken, sText );
	vex::Vector_T<CVexString> dLemmas;
	if ( tSettings.m_uLemmatizeAllMask & 1 << AOT_RU )
		vexAotLemmatizeRu ( dLemmas, sToken );
	if ( tSettings.m_uLemmatizeAllMask & 1 << AOT_EN )
		vexAotLemmatize ( dLemmas, sToken, AOT_EN );
	if ( tSettings.m_uLemmatizeAllMask & 1 << AOT_DE )
		vexAotLemmatizeDe ( dLemmas, sToken );
	// Noted before the filter below, which may leave none of the lemmas.
	tResult.m_bKnown = !dLemmas.IsEmpty ();
	for ( CVexString & sLemma : dLemmas )
	{
		// The stopword check must follow, as the replacement may be a stopword where the lemma was
		// not.
		if ( pWordforms && pWordforms->m_bHavePostMorphNF )
			Replace ( pWordforms, sLemma, false );
		if ( IsLemmaStored ( sLemma, tDict ) )
			tResult.m_dLemmas.Add ( std::move ( sLemma ) );
	}
	return tResult;
}

bool IsTokenStored ( const char * sWord, CVexDict & tDict )
{
	uint8_t sToken[VEX_TOKEN_BUFFER]; // read beyond the end of short tokens
	vexCopyToken ( sToken, sWord );
	return tDict.GetTokenID ( sToken ) != 0;
}

/// The word as it was written, for exact search. The index leaves it out when its normal form is a stopword.
bool IsExactStored ( const char * sWord, CVexDict & tDict, const CVexIndexSettings & tSettings )
{
	return tSettings.m_bIndexExactWords && IsTokenStored ( sWord, tDict );
}

// tWord is a copy because the node's words are cleared and each lemma starts from it. With one
// lemma "cats" is replaced in place by "cat"; "leaves" with two becomes an OR of leaf and leave,
// and a stored exact form adds "=leaves" as the last alternative.
void LemmatizeKeywordNode ( XQNode_t & tNode, XQKeyword_t tWord, CVexDict & tDict, const CVexIndexSettings & tSettings )
{
	// a stopword has no exact form; the lemmas that the index keeps of it are the nearest to it
	if ( tWord.m_sWord.Begins ( "=" ) && !IsExactStored ( tWord.m_sWord.cstr () + 1, tDict, tSettings ) )
		tWord.m_sWord = CVexString ( tWord.m_sWord.cstr () + 1 );
	Lemmas_t tLemmas = GetLemmas ( tWord.m_sWord.scstr (), tDict, tSettings );
	vex::Vector_T<CVexString> & dLemmas = tLemmas.m_dLemmas;
	XQNode_t * pExact = nullptr;
	if ( tLemmas.m_bKnown && IsExactStored ( tWord.m_sWord.scstr (), tDict, tSettings ) )
	{
		pExact = new XQNode_t ( tNode.m_dSpec );
		// Copied before m_bMorphed is set below: an exact form is not a lemma.
		pExact->m_dWords.Add ( tWord ).m_sWord = vexFormat ( "=%s", tWord.m_sWord.scstr () );
	}

	tNode.m_dWords.Resize ( 0 );
	// A single form needs no OR. Without any lemma the word goes back unchanged.
	if ( !pExact && dLemmas.GetLength () < 2 )
	{
		if ( !dLemmas.IsEmpty () )
		{
			tWord.m_sWord = std::move ( dLemmas[0] );
			tWord.m_bMorphed = true;
		}
		tNode.m_dWords.Add ( std::move ( tWord ) );
		return;
	}
	tNode.m_dWords.Reset ();
	tNode.SetOp ( VEX_QUERY_OR );
	tWord.m_bMorphed = true;
	for ( CVexString & sLemma : dLemmas )
	{
		XQNode_t * pLemma = new XQNode_t ( tNode.m_dSpec );
		tWord.m_sWord = std::move ( sLemma );
		pLemma->m_dWords.Add ( tWord );
		tNode.AddChild ( pLemma );
	}
	if ( pExact )
		tNode.AddChild ( pExact );
}
} // namespace

// Replaced and unknown words are judged by their token alone. For the others one stored lemma or a
// stored exact form is enough.
bool vexIsWordStored ( const char * sWord, CVexDict & tDict, const CVexIndexSettings & tSettings )
{
	if ( !tSettings.m_uLemmatizeAllMask )
		return IsTokenStored ( sWord, tDict );
	const Lemmas_t tLemmas = GetLemmas ( sWord, tDict, tSettings );
	if ( tLemmas.m_bReplaced || !tLemmas.m_bKnown )
		return IsTokenStored ( sWord, tDict );
	return !tLemmas.m_dLemmas.IsEmpty () || IsExactStored ( sWord, tDict, tSettings );
}

void TransformAotFilter ( XQNode_t * pNode, CVexDict & tDict, const CVexIndexSettings & tSettings )
{
	// Goes down before words are moved into children, so the nodes made below are lemmatized once.
	for ( XQNode_t * pChild : pNode->m_dChildren )
		TransformAotFilter ( pChild, tDict, tSettings );
	if ( pNode->m_dWords.IsEmpty () )
		return;
	if ( !vexIsPhraseLike ( pNode->GetOp () ) )
	{
		LemmatizeKeywordNode ( *pNode, pNode->m_dWords[0], tDict, tSettings );
		return;
	}
	vexMoveWordsToChildren ( *pNode );
	for ( XQNode_t * pChild : pNode->m_dChildren )
		LemmatizeKeywordNode ( *pChild, pChild->m_dWords[0], tDict, tSettings );
}
