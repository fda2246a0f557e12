#include "query/fulltext/query_rewrites.h"

#include "base/wildcard.h"
#include "query/fulltext/boolean_optimizer.h"
#include "query/fulltext/query_tree.h"
#include "text/index_settings.h"

namespace
{
/// The index has no pairs of words that are longer together.
constexpr int MAX_PAIR_BYTES = 41;
constexpr char PAIR_MARK = 3;

/// One word out of several is any of them.
void TransformQuorumOne ( XQNode_t & tNode )
{
	for ( XQNode_t * pChild : tNode.m_dChildren )
		TransformQuorumOne ( *pChild );
	if ( tNode.GetOp () != VEX_QUERY_QUORUM || tNode.m_bPercentOp || tNode.m_iOpArg != 1 )
		return;
	for ( XQKeyword_t & tWord : tNode.m_dWords )
	{
		XQNode_t * pWord = new XQNode_t ( tNode.m_dSpec );
		pWord->m_dWords.Add ( std::move ( tWord ) );
		tNode.AddChild ( pWord );
	}
	tNode.m_dWords.Reset ();
	tNode.SetOp ( VEX_QUERY_OR );
}

/// The operands of an AND inside NEAR become its own.
void FlattenNearAndOperands ( XQNode_t & tNode )
{
	if ( tNode.GetOp () == VEX_QUERY_NEAR )
	{
		vex::Vector_T<XQNode_t *> dFlat;
		// a stack, the first operand on top
		vex::Vector_T<XQNode_t *> dLeft;
		for ( int64_t i = tNode.m_dChildren.GetLength () - 1; i >= 0; i-- )
			dLeft.Add ( tNode.m_dChildren[i] );
		while ( !dLeft.IsEmpty () )
		{
			XQNode_t * pOperand = dLeft.Pop ();
			if ( pOperand->GetOp () != VEX_QUERY_AND || pOperand->m_dChildren.IsEmpty () )
			{
				dFlat.Add ( pOperand );
				continue;
			}
			for ( int64_t i = pOperand->m_dChildren.GetLength () - 1; i >= 0; i-- )
				dLeft.Add ( pOperand->m_dChildren[i] );
			pOperand->m_dChildren.Resize ( 0 );
			delete pOperand;
		}
		tNode.SetOp ( VEX_QUERY_NEAR, dFlat );
	}
	for ( XQNode_t * pChild : tNode.m_dChildren )
		FlattenNearAndOperands ( *pChild );
}

bool IsPlainWord ( const CVexString & sWord )
{
	for ( const char * p = sWord.scstr (); *p; p++ )
		if ( vexIsWild ( *p ) )
			return false;
	return !sWord.IsEmpty () && !sWord.Begins ( "=" );
}

bool IsFrequent ( const CVexString & sWord, const CVexIndexSettings & tSettings )
{
	return tSettings.m_dBigramFreqWords.BinarySearch ( sWord ) != nullptr;
}

/// True when the index has the two words as a pair that stands for both of them.
bool IsPair ( const XQKeyword_t & tFirst, const XQKeyword_t & tSecond, const CVexIndexSettings & tSettings )
{
	if ( tSecond.m_iAtomPos != tFirst.m_iAtomPos + 1 || tSecond.m_iSkippedBefore || tFirst.m_bFieldEnd ||
		 tSecond.m_bFieldStart || tSecond.m_bFieldEnd || tSecond.m_bFullStop || tSecond.m_fBoost != 1.0f )
		return false;
	if ( !IsPlainWord ( tFirst.m_sWord ) || !IsPlainWord ( tSecond.m_sWord ) ||
		 tFirst.m_sWord.Length () + tSecond.m_sWord.Length () > MAX_PAIR_BYTES )
		return false;
	switch ( tSettings.m_eBigramIndex )
	{
	case VEX_BIGRAM_ALL: return true;
	case VEX_BIGRAM_FIRSTFREQ: return IsFrequent ( tFirst.m_sWord, tSettings );
	case VEX_BIGRAM_BOTHFREQ:
		return IsFrequent ( tFirst.m_sWord, tSettings ) && IsFrequent ( tSecond.m_sWord, tSettings );
	default: return false;
	}
}

void TransformBigramPhrases ( XQNode_t & tNode, const CVexIndexSettings & tSettings, Pairs_e ePairs )
{
	// a pair has the place of its first word only, but these ask where the phrase ends, and so does a limit of places
	if ( tNode.GetOp () == VEX_QUERY_BEFORE || tNode.GetOp () == VEX_QUERY_NEAR || tNode.GetOp () == VEX_QUERY_NOTNEAR )
		return;
	for ( XQNode_t * pChild : tNode.m_dChildren )
		TransformBigramPhrases ( *pChild, tSettings, ePairs );
	if ( tNode.GetOp () != VEX_QUERY_PHRASE || tNode.m_dWords.IsEmpty () || tNode.m_dSpec.m_iFieldMaxPos )
		return;

	// a word that ends one pair and begins none needs no place of its own, unless it may lie elsewhere
	bool bCovered = false;
	int64_t iLeft = 0;
	const int64_t iWords = tNode.m_dWords.GetLength ();
	for ( int64_t i = 0; i < iWords; i++ )
	{
		XQKeyword_t & tWord = tNode.m_dWords[i];
		const bool bPair = i + 1 < iWords && IsPair ( tWord, tNode.m_dWords[i + 1], tSettings );
		if ( bPair )
			tWord.m_sWord =
				vexFormat ( "%s%c%s", tWord.m_sWord.cstr (), PAIR_MARK, tNode.m_dWords[i + 1].m_sWord.cstr () );
		if ( bPair || !bCovered )
		{
			if ( i != iLeft )
				tNode.m_dWords[iLeft] = std::move ( tWord );
			iLeft++;
		}
		bCovered = bPair && ePairs == Pairs_e::NEIGHBOURS;
	}
	tNode.m_dWords.Resize ( iLeft );
	if ( iLeft == 1 )
		tNode.SetOp ( VEX_QUERY_AND );
}

void MarkExcludedKeywords ( XQNode_t & tNode, bool bExcluded )
{
	for ( XQKeyword_t & tWord : tNode.m_dWords )
		tWord.m_bExcluded = bExcluded;
	for ( int64_t i = 0; i < tNode.m_dChildren.GetLength (); i++ )
		MarkExcludedKeywords ( *tNode.m_dChildren[i], bExcluded != ( tNode.GetOp () == VEX_QUERY_ANDNOT && i > 0 ) );
}

/// A full stop belongs to a word unless it ends a sentence, which no query tells.
void AddFormsWithStop ( XQNode_t & tNode )
{
	const bool bStop = std::any_of ( tNode.m_dWords.begin (), tNode.m_dWords.end (),
		[] ( const XQKeyword_t & tWord ) { return tWord.m_bFullStop; } );
	if ( bStop && vexIsPhraseLike ( tNode.GetOp () ) )
		vexMoveWordsToChildren ( tNode );
	for ( XQNode_t * pChild : tNode.m_dChildren )
		AddFormsWithStop ( *pChild );
	if ( !bStop || tNode.m_dWords.IsEmpty () )
		return;
	XQKeyword_t tWord = std::move ( tNode.m_dWords[0] );
	tWord.m_bFullStop = false;
	tNode.m_dWords.Reset ();
	tNode.SetOp ( VEX_QUERY_OR );
	for ( const CVexString & sForm : { vexFormat ( "%s.", tWord.m_sWord.cstr () ), tWord.m_sWord } )
	{
		tNode.AddChild ( new XQNode_t ( tNode.m_dSpec ) );
		tNode.m_dChildren.Last ()->m_dWords.Add ( tWord ).m_sWord = sForm;
	}
}
} // namespace

bool vexHasGaps ( const CVexIndexSettings & tSettings, const CVexTokenizerSettings & tTokenizer )
{
	const bool bSkipped = tTokenizer.m_iMinWordLen > 1 || !tSettings.m_sIndexTokenFilter.IsEmpty ();
	return ( bSkipped && tSettings.m_iOvershortStep ) ||
		   ( !tTokenizer.m_sPhraseBoundary.IsEmpty () && tSettings.m_iPhraseBoundaryStep );
}

void vexTransformExtendedQuery ( XQNode_t ** ppRoot, const CVexIndexSettings & tSettings, bool bOptimize,
	const IVexKeywordsStat * pStats, Pairs_e ePairs )
{
	TransformQuorumOne ( **ppRoot );
	FlattenNearAndOperands ( **ppRoot );
	// places tell neighbours only while a stopword takes one
	if ( ePairs != Pairs_e::NONE && tSettings.m_eBigramIndex != VEX_BIGRAM_NONE && tSettings.m_iStopwordStep )
		TransformBigramPhrases ( **ppRoot, tSettings, ePairs );
	MarkExcludedKeywords ( **ppRoot, false );
	if ( bOptimize )
		vexOptimizeBoolean ( ppRoot, pStats );
	AddFormsWithStop ( **ppRoot );
}
