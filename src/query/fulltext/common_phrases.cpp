// Alternatives that share words.

#include "base/checksum.h"
#include "base/open_hash.h"
#include "query/fulltext/boolean_optimizer.h"
#include "query/fulltext/query_tree.h"

namespace
{
uint64_t HashWords ( const XQKeyword_t * pWords, int64_t iWords )
{
	uint64_t uHash = VEX_FNV64_SEED;
	// The byte 1 is hashed between words, so that "ab", "c" and "a", "bc" give different input.
	// Hashes can still collide, so a match has to be confirmed by comparing the words.
	for ( int64_t i = 0; i < iWords; i++ )
		uHash = vexFNV64cont ( pWords[i].m_sWord.cstr (), i ? vexFNV64 ( "\1", 1, uHash ) : uHash );
	return uHash;
}

// Places from the first word to the last, 0 for a single word. The node must have words.
int GetSpan ( const XQNode_t & tNode )
{
	return tNode.m_dWords.Last ().m_iAtomPos - tNode.m_dWords[0].m_iAtomPos;
}

/// True when a document with tLong always has tShort, whose words are those of tLong from iFirst on.
bool Implies ( const XQNode_t & tShort, const XQNode_t & tLong, int64_t iFirst )
{
	switch ( tShort.GetOp () )
	{
	case VEX_QUERY_AND:
	case VEX_QUERY_PHRASE:
		// A phrase fixes the places of its words, so any run of them can be relied on. From a
		// proximity node only a single word is taken.
		if ( tLong.GetOp () != VEX_QUERY_PHRASE &&
			 ( tLong.GetOp () != VEX_QUERY_PROXIMITY || tShort.m_dWords.GetLength () != 1 ) )
			return false;
		break;
	case VEX_QUERY_PROXIMITY:
		// Between two proximity nodes the sum of argument and span must not be larger in the long
		// one. If the short one has 3 + 2, a long one with 2 + 3 passes and one with 3 + 3 does
		// not.
		if ( tLong.GetOp () != VEX_QUERY_PHRASE &&
			 ( tLong.GetOp () != VEX_QUERY_PROXIMITY ||
				 tLong.m_iOpArg + GetSpan ( tLong ) > tShort.m_iOpArg + GetSpan ( tShort ) ) )
			return false;
		break;
	default: return false;
	}
	if ( !( tShort.m_dSpec == tLong.m_dSpec ) )
		return false;
	// The shift is taken once, from the first pair, and given to every comparison, which holds all
	// words to the same relative places. The caller makes sure that tLong has enough words after
	// iFirst.
	const int iDistance = tLong.m_dWords[iFirst].m_iAtomPos - tShort.m_dWords[0].m_iAtomPos;
	for ( int64_t i = 0; i < tShort.m_dWords.GetLength (); i++ )
		if ( !vexIsSameWord ( tShort.m_dWords[i], tLong.m_dWords[iFirst + i], iDistance ) )
			return false;
	return true;
}

/// Phrases that begin or end with the same words.
struct PhraseSet_t
{
	bool m_bHead = true;
	int64_t m_iLength = 2; ///< common words
	vex::Vector_T<XQNode_t *> m_dPhrases;
	// Not to be merged: the set has one phrase only, or it lost a phrase to another set.
	bool m_bSkipped = false;

	// Counts from the common side, so for common ends 0 is the last word. There is no range check
	// here.
	const XQKeyword_t & GetWord ( const XQNode_t & tPhrase, int64_t i ) const
	{
		return tPhrase.m_dWords[m_bHead ? i : tPhrase.m_dWords.GetLength () - 1 - i];
	}
	bool IsCommon ( int64_t i ) const
	{
		const XQNode_t & tFirst = *m_dPhrases[0];
		// The first phrase meets itself first, which checks that i lies within it before the
		// others are compared with it. The distance is that of the two words at hand, so the
		// phrases may stand at different places.
		for ( const XQNode_t * pPhrase : m_dPhrases )
			if ( pPhrase->m_dWords.GetLength () <= i ||
				 !vexIsSameWord ( GetWord ( tFirst, i ), GetWord ( *pPhrase, i ),
					 GetWord ( *pPhrase, i ).m_iAtomPos - GetWord ( tFirst, i ).m_iAtomPos ) )
				return false;
		return true;
	}
};

// Phrases with gaps are left out, because KeepRest numbers the remaining words one after another
// and would close a gap.
bool IsPlainPhrase ( const XQNode_t & tNode )
{
	if ( tNode.GetOp () != VEX_QUERY_PHRASE || tNode.m_dWords.GetLength () < 2 )
		return false;
	for ( int64_t i = 1; i < tNode.m_dWords.GetLength (); i++ )
		if ( tNode.m_dWords[i].m_iAtomPos != tNode.m_dWords[i - 1].m_iAtomPos + 1 )
			return false;
	return true;
}

/// The words of the phrase that are not common to the set, at their places before or behind the common ones.
void KeepRest ( XQNode_t & tPhrase, const PhraseSet_t & tSet, int iCommonFirst )
{
	// At least 1, since MergeSet calls this only when no phrase consists of the common words
	// alone.
	const int64_t iRest = tPhrase.m_dWords.GetLength () - tSet.m_iLength;
	if ( tSet.m_bHead )
		std::move ( tPhrase.m_dWords.begin () + tSet.m_iLength, tPhrase.m_dWords.end (), tPhrase.m_dWords.begin () );
	tPhrase.m_dWords.Resize ( iRest );
	// With two common words at 5 and 6, a rest of two words goes to 7 and 8 behind them, or to 3
	// and 4 before them.
	const int iFirst = tSet.m_bHead ? iCommonFirst + int ( tSet.m_iLength ) : iCommonFirst - int ( iRest );
	for ( int64_t i = 0; i < iRest; i++ )
		tPhrase.m_dWords[i].m_iAtomPos = iFirst + int ( i );
	tPhrase.m_iAtomPos = iFirst;
	if ( iRest == 1 )
		tPhrase.SetOp ( VEX_QUERY_AND );
}

/// Takes the place of the phrases of a set.
XQNode_t * MergeSet ( const PhraseSet_t & tSet )
{
	// For "x c d" at 1 to 3 and "v w c d" at 1 to 4 the second is the model: "c d" stays at 3 and
	// 4, and "v w" fits at 1 and 2. With the first as model, "v" would get place 0.
	const XQNode_t * pModel = tSet.m_dPhrases[0];
	bool bWhole = false;
	for ( const XQNode_t * pPhrase : tSet.m_dPhrases )
	{
		bWhole |= pPhrase->m_dWords.GetLength () == tSet.m_iLength;
		// what stands before a common end needs places of its own
		if ( !tSet.m_bHead && pPhrase->m_dWords.Last ().m_iAtomPos > pModel->m_dWords.Last ().m_iAtomPos )
			pModel = pPhrase;
	}
	// The common words are copied before anything else happens, as the model is itself one of the
	// phrases that are deleted or cut below.
	XQNode_t * pCommon = new XQNode_t ( pModel->m_dSpec );
	pCommon->SetOp ( VEX_QUERY_PHRASE );
	const int64_t iFirst = tSet.m_bHead ? 0 : pModel->m_dWords.GetLength () - tSet.m_iLength;
	for ( int64_t i = 0; i < tSet.m_iLength; i++ )
		pCommon->m_dWords.Add ( pModel->m_dWords[iFirst + i] );
	pCommon->m_iAtomPos = pCommon->m_dWords[0].m_iAtomPos;
	// One phrase is just the common words, and the others all contain them, so the common part
	// alone accepts what the set did: "a b" and "a b c" become "a b".
	if ( bWhole )
	{
		for ( XQNode_t * pPhrase : tSet.m_dPhrases )
			delete pPhrase;
		return pCommon;
	}

	// The phrases live on as alternatives, cut to their rests: "a b c" and "a b d" become "a b"
	// followed by c or d.
	XQNode_t * pRest = new XQNode_t ( pCommon->m_dSpec );
	pRest->SetOp ( VEX_QUERY_OR );
	for ( XQNode_t * pPhrase : tSet.m_dPhrases )
	{
		KeepRest ( *pPhrase, tSet, pCommon->m_iAtomPos );
		pRest->AddChild ( pPhrase );
	}
	pRest->m_iAtomPos = pRest->m_dChildren[0]->m_dWords[0].m_iAtomPos;
	XQNode_t * pMerged = new XQNode_t ( pCommon->m_dSpec );
	pMerged->SetOp ( VEX_QUERY_PHRASE, tSet.m_bHead ? pCommon : pRest, tSet.m_bHead ? pRest : pCommon );
	return pMerged;
}

/// Finds the sets by their first or last two words.
void FindSets ( const vex::Vector_T<XQNode_t *> & dPhrases, bool bHead, vex::Vector_T<PhraseSet_t> & dSets )
{
	// Numbers are kept instead of pointers, because dSets grows in the loop and may move its
	// elements.
	CVexHash<int> hSets; // number of the set plus 1
	const int64_t iOldSets = dSets.GetLength ();
	for ( XQNode_t * pPhrase : dPhrases )
	{
		// Relies on at least two words, which IsPlainPhrase has checked.
		const XQKeyword_t * pWords = bHead ? pPhrase->m_dWords.begin () : pPhrase->m_dWords.end () - 2;
		int & iSet = hSets.Acquire ( int64_t ( HashWords ( pWords, 2 ) ) );
		if ( !iSet )
		{
			dSets.Add ( PhraseSet_t () ).m_bHead = bHead;
			iSet = int ( dSets.GetLength () );
		}
		PhraseSet_t & tSet = dSets[iSet - 1];
		// Added before the test, since IsCommon looks at the whole set, and taken out again on a
		// mismatch. That covers colliding hashes too. A phrase turned away gets no other set on
		// this side.
		tSet.m_dPhrases.Add ( pPhrase );
		// phrases that differ in limits or marks are left as they are
		if ( !( pPhrase->m_dSpec == tSet.m_dPhrases[0]->m_dSpec ) || !tSet.IsCommon ( 0 ) || !tSet.IsCommon ( 1 ) )
			tSet.m_dPhrases.Pop ();
	}
	// "a b c d" and "a b c e" start with length 2, grow to 3 by "c", and stop at the fourth word.
	// The end of the shortest phrase stops the loop at the latest.
	for ( int64_t i = iOldSets; i < dSets.GetLength (); i++ )
		if ( dSets[i].m_dPhrases.GetLength () > 1 )
			while ( dSets[i].IsCommon ( dSets[i].m_iLength ) )
				dSets[i].m_iLength++;
		else
			dSets[i].m_bSkipped = true;
}
} // namespace

void vexDropImpliedAlternatives ( XQNode_t & tOr )
{
	// only runs of words as long as some alternative are looked up
	vex::Vector_T<int64_t> dLengths;
	// Links alternatives with the same hash, the latest first; 0 ends a chain. Each alternative
	// gets an entry, even one without words, so that the indexes agree with those of the children.
	vex::Vector_T<int> dNext;
	CVexHash<int> hFirst; // by its words; number of the alternative plus 1
	const int64_t iAlternatives = tOr.m_dChildren.GetLength ();
	for ( int64_t i = 0; i < iAlternatives; i++ )
	{
		const XQWords_t & dWords = tOr.m_dChildren[i]->m_dWords;
		dNext.Add ( 0 );
		if ( dWords.IsEmpty () )
			continue;
		dLengths.Add ( dWords.GetLength () );
		int & iFirst = hFirst.Acquire ( int64_t ( HashWords ( dWords.Begin (), dWords.GetLength () ) ) );
		dNext[i] = std::exchange ( iFirst, int ( i ) + 1 );
	}
	dLengths.Uniq ();

	const auto fnIsImplied = [&] ( const XQNode_t & tLong )
	{
		const int64_t iWords = tLong.m_dWords.GetLength ();
		// Only strictly shorter alternatives count, so equal ones never remove each other and the
		// shortest one stays.
		for ( int64_t iLength : dLengths )
			for ( int64_t iFirst = 0; iLength < iWords && iFirst + iLength <= iWords; iFirst++ )
			{
				const uint64_t uHash = HashWords ( tLong.m_dWords.Begin () + iFirst, iLength );
				const int * pShort = hFirst.Find ( int64_t ( uHash ) );
				for ( int i = pShort ? *pShort : 0; i; i = dNext[i - 1] )
					if ( tOr.m_dChildren[i - 1]->m_dWords.GetLength () == iLength &&
						 Implies ( *tOr.m_dChildren[i - 1], tLong, iFirst ) )
						return true;
			}
		return false;
	};
	// Sorted out first and deleted afterwards, because fnIsImplied still reads all the
	// alternatives, including those already found to be implied.
	vex::Vector_T<XQNode_t *> dLeft;
	vex::Vector_T<XQNode_t *> dImplied;
	for ( XQNode_t * pAlternative : tOr.m_dChildren )
		( fnIsImplied ( *pAlternative ) ? dImplied : dLeft ).Add ( pAlternative );
	for ( XQNode_t * pImplied : dImplied )
		delete pImplied;
	tOr.SetOp ( VEX_QUERY_OR, dLeft );
}

void vexMergeCommonPhrases ( XQNode_t & tOr )
{
	vex::Vector_T<XQNode_t *> dPhrases;
	for ( XQNode_t * pChild : tOr.m_dChildren )
		if ( IsPlainPhrase ( *pChild ) )
			dPhrases.Add ( pChild );
	if ( dPhrases.GetLength () < 2 )
		return;
	vex::Vector_T<PhraseSet_t> dSets;
	FindSets ( dPhrases, true, dSets );
	const int64_t iHeads = dSets.GetLength ();
	FindSets ( dPhrases, false, dSets );

	// a phrase of two sets stays with the longer common part
	CVexHash<int> hHeads; // set of each phrase
	for ( int64_t i = 0; i < iHeads; i++ )
		for ( XQNode_t * pPhrase : dSets[i].m_dPhrases )
			if ( !dSets[i].m_bSkipped )
				hHeads.Add ( int64_t ( reinterpret_cast<intptr_t> ( pPhrase ) ), int ( i ) );
	// Sets skipped earlier in this loop no longer compete. Afterwards no phrase is in two sets
	// that are merged, which matters because MergeSet deletes its phrases or moves them into a new
	// node.
	for ( int64_t i = iHeads; i < dSets.GetLength (); i++ )
		for ( XQNode_t * pPhrase : dSets[i].m_dPhrases )
		{
			const int * pHead = hHeads.Find ( int64_t ( reinterpret_cast<intptr_t> ( pPhrase ) ) );
			if ( !pHead || dSets[*pHead].m_bSkipped || dSets[i].m_bSkipped )
				continue;
			// Lengths 3 and 2 skip the set of common ends; on a tie the set of common beginnings
			// is skipped. The other phrases of a skipped set may then stay unmerged.
			PhraseSet_t & tHead = dSets[*pHead];
			( tHead.m_iLength > dSets[i].m_iLength ? dSets[i] : tHead ).m_bSkipped = true;
		}

	vex::Vector_T<XQNode_t *> dMerged;
	CVexHash<bool> hGone;
	for ( const PhraseSet_t & tSet : dSets )
		if ( !tSet.m_bSkipped )
		{
			// Noted before MergeSet, which may delete the phrases. From here on the old pointers
			// are only compared, not followed.
			for ( XQNode_t * pPhrase : tSet.m_dPhrases )
				hGone.Add ( int64_t ( reinterpret_cast<intptr_t> ( pPhrase ) ), true );
			dMerged.Add ( MergeSet ( tSet ) );
		}
	vex::Vector_T<XQNode_t *> dLeft;
	for ( XQNode_t * pChild : tOr.m_dChildren )
		if ( !hGone.Find ( int64_t ( reinterpret_cast<intptr_t> ( pChild ) ) ) )
			dLeft.Add ( pChild );
	dLeft.Append ( dMerged );
	tOr.SetOp ( VEX_QUERY_OR, dLeft );
}
