#include "query/fulltext/boolean_optimizer.h"

#include "base/open_hash.h"
#include "base/ordered_hash.h"
#include "index/index.h"
#include "index/keywords.h"
#include "query/fulltext/query_tree.h"

namespace
{
/// Each round may open the way for another one, and copies terms. Few queries need more than three.
constexpr int MAX_ROUNDS = 16;
constexpr int MAX_GROWTH = 8;

/// A term below one branch of an OR.
struct Candidate_t
{
	XQNode_t * m_pTerm;
	XQNode_t * m_pOwner; ///< the node that has it as a child
	int m_iBranch;
};
using Candidates_t = vex::Vector_T<Candidate_t>;
/// Equal terms of different branches.
using Groups_t = vex::Vector_T<Candidates_t, vex::SwapCopy_T<Candidates_t>>;

bool IsOperator ( const XQNode_t * pNode, XQOperator_e eOp )
{
	return pNode->GetOp () == eOp && pNode->m_dWords.IsEmpty ();
}

/// The NOT of "a, and not b"; null for any other node.
XQNode_t * GetPlainNot ( const XQNode_t * pNode )
{
	if ( !IsOperator ( pNode, VEX_QUERY_ANDNOT ) || pNode->m_dChildren.GetLength () != 2 )
		return nullptr;
	XQNode_t * pNot = pNode->m_dChildren[1];
	return IsOperator ( pNot, VEX_QUERY_NOT ) && pNot->m_dChildren.GetLength () == 1 ? pNot : nullptr;
}

/// The caller gets the child.
XQNode_t * Detach ( XQNode_t * pOwner, XQNode_t * pChild )
{
	pOwner->m_dChildren.RemoveValue ( pChild );
	pChild->m_pParent = nullptr;
	return pChild;
}

void SetChild ( XQNode_t * pOwner, int64_t i, XQNode_t * pChild )
{
	pOwner->m_dChildren[i] = pChild;
	pChild->m_pParent = pOwner;
}

XQNode_t * NewNode ( const XQNode_t * pLike, XQOperator_e eOp, XQNode_t * pLeft = nullptr, XQNode_t * pRight = nullptr )
{
	XQNode_t * pNode = new XQNode_t ( pLike->m_dSpec );
	pNode->SetOp ( eOp, pLeft, pRight );
	return pNode;
}

bool HasZoneSpan ( const XQNode_t & tNode )
{
	if ( tNode.m_dSpec.m_iZoneSpan )
		return true;
	for ( const XQNode_t * pChild : tNode.m_dChildren )
		if ( HasZoneSpan ( *pChild ) )
			return true;
	return false;
}

int64_t CountNodes ( const XQNode_t & tNode )
{
	int64_t iNodes = 1;
	for ( const XQNode_t * pChild : tNode.m_dChildren )
		iNodes += CountNodes ( *pChild );
	return iNodes;
}

Groups_t FindGroups ( const Candidates_t & dCandidates )
{
	Groups_t dGroups;
	vex::Vector_T<int> dNext; // groups of one hash
	CVexHash<int> hFirst;	  // number of the first one plus 1
	for ( const Candidate_t & tCandidate : dCandidates )
	{
		int & iFirst = hFirst.Acquire ( int64_t ( tCandidate.m_pTerm->GetHash () ) );
		int iGroup = iFirst;
		while ( iGroup && !vexIsSameSubtree ( *dGroups[iGroup - 1][0].m_pTerm, *tCandidate.m_pTerm ) )
			iGroup = dNext[iGroup - 1];
		if ( !iGroup )
		{
			dGroups.Add ( Candidates_t () );
			dNext.Add ( iFirst );
			iGroup = iFirst = int ( dGroups.GetLength () );
		}
		Candidates_t & dGroup = dGroups[iGroup - 1];
		if ( dGroup.IsEmpty () || dGroup.Last ().m_iBranch != tCandidate.m_iBranch )
			dGroup.Add ( tCandidate );
	}
	return dGroups;
}

/// Document counts of the words of a query; the index is asked once, and only when they matter.
class WordCosts_c
{
public:
	explicit WordCosts_c ( const IVexKeywordsStat * pStats ) : m_pStats ( pStats ) {}

	int64_t GetCost ( const XQNode_t & tNode, const XQNode_t & tRoot )
	{
		if ( std::exchange ( m_bFirst, false ) )
			Ask ( tRoot );
		int64_t iCost = 0;
		for ( const XQKeyword_t & tWord : tNode.m_dWords )
			if ( const int * pDocs = m_hDocs ( tWord.m_sWord ) )
				iCost += *pDocs;
		for ( const XQNode_t * pChild : tNode.m_dChildren )
			iCost += GetCost ( *pChild, tRoot );
		return iCost;
	}

private:
	const IVexKeywordsStat * m_pStats;
	bool m_bFirst = true;
	VexStrHash_T<int> m_hDocs;

	void Collect ( const XQNode_t & tNode )
	{
		for ( const XQKeyword_t & tWord : tNode.m_dWords )
			m_hDocs.Add ( 0, tWord.m_sWord );
		for ( const XQNode_t * pChild : tNode.m_dChildren )
			Collect ( *pChild );
	}
	void Ask ( const XQNode_t & tRoot )
	{
		Collect ( tRoot );
		vex::Vector_T<CVexKeywordInfo> dKeywords;
		for ( const auto & tEntry : m_hDocs )
		{
			CVexKeywordInfo tInfo;
			tInfo.m_sTokenized = tEntry.m_tKey;
			tInfo.m_sNormalized = tEntry.m_tKey;
			dKeywords.Add ( std::move ( tInfo ) );
		}
		if ( !m_pStats || !m_pStats->FillKeywords ( dKeywords ) )
			return;
		int i = 0;
		for ( auto & tEntry : m_hDocs )
			tEntry.m_tValue = dKeywords[i++].m_iDocs;
	}
};

class CVexTransformation
{
public:
	CVexTransformation ( XQNode_t ** ppRoot, const IVexKeywordsStat * pStats )
		: m_ppRoot ( ppRoot ), m_tCosts ( pStats )
	{
	}

	void Transform ()
	{
		// words that must lie in one span can't change places
		if ( HasZoneSpan ( **m_ppRoot ) )
			return;
		ForEachOr ( &CVexTransformation::SimplifyWords );

		const int64_t iMaxNodes = CountNodes ( **m_ppRoot ) * MAX_GROWTH;
		for ( int i = 0; i < MAX_ROUNDS && CountNodes ( **m_ppRoot ) <= iMaxNodes; i++ )
		{
			m_bChanged = false;
			for ( auto fnRule : { &CVexTransformation::CommonNot, &CVexTransformation::CommonCompoundNot,
					  &CVexTransformation::CommonSubTerm, &CVexTransformation::CommonAndNotFactor,
					  &CVexTransformation::CommonOrNot } )
				ForEachOr ( fnRule );
			Tidy ( *m_ppRoot );
			if ( !m_bChanged )
				break;
		}
		( *m_ppRoot )->ForgetHashes ();
	}

private:
	using Rule_fn = void ( CVexTransformation::* ) ( XQNode_t * pOr );

	XQNode_t ** m_ppRoot;
	WordCosts_c m_tCosts;
	bool m_bChanged = false;

	/// Below NEAR and its like, terms that find the same documents still differ: the places of their words count.
	static bool NeedsPlaces ( XQOperator_e eOp ) { return eOp == VEX_QUERY_BEFORE || eOp >= VEX_QUERY_PHRASE; }
	void CollectOrs ( XQNode_t * pNode, vex::Vector_T<XQNode_t *> & dOrs )
	{
		if ( NeedsPlaces ( pNode->GetOp () ) )
			return;
		for ( XQNode_t * pChild : pNode->m_dChildren )
			CollectOrs ( pChild, dOrs );
		if ( IsOperator ( pNode, VEX_QUERY_OR ) && pNode->m_dChildren.GetLength () > 1 )
			dOrs.Add ( pNode );
	}
	/// Inner nodes come first: a rule deletes nothing but what lies below its OR, and the OR itself.
	void ForEachOr ( Rule_fn fnRule )
	{
		( *m_ppRoot )->ForgetHashes ();
		vex::Vector_T<XQNode_t *> dOrs;
		CollectOrs ( *m_ppRoot, dOrs );
		for ( XQNode_t * pOr : dOrs )
			( this->*fnRule ) ( pOr );
	}

	/// Puts a node where another one was. The old one is the caller's then.
	void Replace ( XQNode_t * pOld, XQNode_t * pNew )
	{
		XQNode_t * pParent = std::exchange ( pOld->m_pParent, nullptr );
		pNew->m_pParent = pParent;
		if ( !pParent )
		{
			*m_ppRoot = pNew;
			return;
		}
		for ( XQNode_t *& pChild : pParent->m_dChildren )
			if ( pChild == pOld )
				pChild = pNew;
	}

	/// Finds equal terms of an OR and rewrites each group whose branches are still as they were. The rewrite returns
	/// false when it changed nothing; it sets the branches that are no more to null.
	template <typename REWRITE>
	void RewriteGroups ( XQNode_t * pOr, const Candidates_t & dCandidates, const REWRITE & fnRewrite )
	{
		vex::Vector_T<bool> dTouched;
		dTouched.Resize ( pOr->m_dChildren.GetLength () );
		dTouched.Fill ( false );
		bool bChanged = false;
		for ( const Candidates_t & dGroup : FindGroups ( dCandidates ) )
		{
			Candidates_t dUntouched;
			for ( const Candidate_t & tCandidate : dGroup )
				if ( !dTouched[tCandidate.m_iBranch] )
					dUntouched.Add ( tCandidate );
			if ( dUntouched.GetLength () < 2 || !fnRewrite ( dUntouched ) )
				continue;
			for ( const Candidate_t & tCandidate : dUntouched )
				dTouched[tCandidate.m_iBranch] = true;
			bChanged = true;
		}
		if ( !bChanged )
			return;
		m_bChanged = true;
		int64_t iLeft = 0;
		for ( XQNode_t * pBranch : pOr->m_dChildren )
			if ( pBranch )
				pOr->m_dChildren[iLeft++] = pBranch;
		pOr->m_dChildren.Resize ( iLeft );
	}

	void SimplifyWords ( XQNode_t * pOr )
	{
		vexDropImpliedAlternatives ( *pOr );
		vexMergeCommonPhrases ( *pOr );
	}

	/// (a -x) | (b -x) is (a | b) -x.
	void CommonNot ( XQNode_t * pOr )
	{
		Candidates_t dCandidates;
		for ( int i = 0; i < pOr->m_dChildren.GetLength (); i++ )
			if ( XQNode_t * pNot = GetPlainNot ( pOr->m_dChildren[i] ) )
				dCandidates.Add ( { pNot->m_dChildren[0], pNot, i } );
		RewriteGroups ( pOr, dCandidates,
			[pOr] ( const Candidates_t & dGroup )
			{
				XQNode_t * pPositive = NewNode ( pOr, VEX_QUERY_OR );
				for ( const Candidate_t & tCandidate : dGroup )
				{
					XQNode_t *& pBranch = pOr->m_dChildren[tCandidate.m_iBranch];
					pPositive->AddChild ( pBranch->m_dChildren[0] );
					if ( &tCandidate == dGroup.begin () )
						continue;
					pBranch->m_dChildren.Remove ( 0 );
					delete std::exchange ( pBranch, nullptr );
				}
				SetChild ( pOr->m_dChildren[dGroup[0].m_iBranch], 0, NewNode ( pOr, VEX_QUERY_AND, pPositive ) );
				return true;
			} );
	}

	/// Takes the terms from their owners and keeps one of them.
	static XQNode_t * TakeTerm ( const Candidates_t & dGroup )
	{
		for ( const Candidate_t & tCandidate : dGroup )
		{
			XQNode_t * pTerm = Detach ( tCandidate.m_pOwner, tCandidate.m_pTerm );
			if ( &tCandidate != dGroup.begin () )
				delete pTerm;
		}
		return dGroup[0].m_pTerm;
	}

	/// The terms of an operator below the plain NOT of each branch. One that is alone there can't be taken out.
	static Candidates_t FindNegatedTerms ( const XQNode_t * pOr, XQOperator_e eOp )
	{
		Candidates_t dCandidates;
		for ( int i = 0; i < pOr->m_dChildren.GetLength (); i++ )
		{
			const XQNode_t * pNot = GetPlainNot ( pOr->m_dChildren[i] );
			XQNode_t * pOwner = pNot ? pNot->m_dChildren[0] : nullptr;
			if ( pOwner && IsOperator ( pOwner, eOp ) && pOwner->m_dChildren.GetLength () > 1 )
				for ( XQNode_t * pTerm : pOwner->m_dChildren )
					dCandidates.Add ( { pTerm, pOwner, i } );
		}
		return dCandidates;
	}

	/// (a -(x y)) | (b -(x z)) is (a -y) | (b -z) | ((a | b) -x).
	void CommonCompoundNot ( XQNode_t * pOr )
	{
		RewriteGroups ( pOr, FindNegatedTerms ( pOr, VEX_QUERY_AND ),
			[this, pOr] ( const Candidates_t & dGroup )
			{
				int64_t iCost = 0;
				for ( const Candidate_t & tCandidate : dGroup )
				{
					if ( tCandidate.m_pOwner->m_dChildren.GetLength () < 2 )
						return false;
					iCost += m_tCosts.GetCost ( *pOr->m_dChildren[tCandidate.m_iBranch]->m_dChildren[0], **m_ppRoot );
				}
				if ( iCost >= m_tCosts.GetCost ( *dGroup[0].m_pTerm, **m_ppRoot ) )
					return false;
				XQNode_t * pPositive = NewNode ( pOr, VEX_QUERY_OR );
				for ( const Candidate_t & tCandidate : dGroup )
					pPositive->AddChild ( pOr->m_dChildren[tCandidate.m_iBranch]->m_dChildren[0]->Clone () );
				pOr->AddChild ( NewNode ( pOr, VEX_QUERY_ANDNOT, NewNode ( pOr, VEX_QUERY_AND, pPositive ),
					NewNode ( pOr, VEX_QUERY_NOT, TakeTerm ( dGroup ) ) ) );
				return true;
			} );
	}

	/// ((x | y) a) | ((x | z) b) is (a y) | (b z) | ((a | b) x).
	void CommonSubTerm ( XQNode_t * pOr )
	{
		Candidates_t dCandidates;
		for ( int i = 0; i < pOr->m_dChildren.GetLength (); i++ )
		{
			const XQNode_t * pBranch = pOr->m_dChildren[i];
			if ( !IsOperator ( pBranch, VEX_QUERY_AND ) || pBranch->m_dChildren.GetLength () < 2 )
				continue;
			for ( XQNode_t * pOwner : pBranch->m_dChildren )
				if ( IsOperator ( pOwner, VEX_QUERY_OR ) && pOwner->m_dChildren.GetLength () > 1 )
					for ( XQNode_t * pTerm : pOwner->m_dChildren )
						dCandidates.Add ( { pTerm, pOwner, i } );
		}
		RewriteGroups ( pOr, dCandidates,
			[this, pOr] ( const Candidates_t & dGroup )
			{
				int64_t iCost = 0;
				for ( const Candidate_t & tCandidate : dGroup )
					for ( const XQNode_t * pOther : pOr->m_dChildren[tCandidate.m_iBranch]->m_dChildren )
						if ( pOther != tCandidate.m_pOwner )
							iCost += m_tCosts.GetCost ( *pOther, **m_ppRoot );
				if ( iCost >= m_tCosts.GetCost ( *dGroup[0].m_pTerm, **m_ppRoot ) )
					return false;

				XQNode_t * pOthers = NewNode ( pOr, VEX_QUERY_OR );
				for ( const Candidate_t & tCandidate : dGroup )
				{
					XQNode_t * pBranch = pOr->m_dChildren[tCandidate.m_iBranch];
					XQNode_t * pRest = NewNode ( pBranch, VEX_QUERY_AND );
					for ( const XQNode_t * pOther : pBranch->m_dChildren )
						if ( pOther != tCandidate.m_pOwner )
							pRest->AddChild ( pOther->Clone () );
					if ( pRest->m_dChildren.GetLength () == 1 )
					{
						XQNode_t * pOnly = pRest->m_dChildren.Pop ();
						delete pRest;
						pRest = pOnly;
					}
					pOthers->AddChild ( pRest );
				}
				XQNode_t * pTerm = TakeTerm ( dGroup );
				for ( const Candidate_t & tCandidate : dGroup )
				{
					XQNode_t * pBranch = pOr->m_dChildren[tCandidate.m_iBranch];
					XQNode_t * pOwner = Detach ( pBranch, tCandidate.m_pOwner );
					if ( pOwner->m_dChildren.GetLength () == 1 )
					{
						XQNode_t * pOnly = pOwner->m_dChildren.Pop ();
						delete pOwner;
						pOwner = pOnly;
					}
					pBranch->AddChild ( pOwner );
				}
				pOr->AddChild ( NewNode ( pOr, VEX_QUERY_AND, pOthers, pTerm ) );
				return true;
			} );
	}

	/// (x -a) | (x -b) is x -(a b).
	void CommonAndNotFactor ( XQNode_t * pOr )
	{
		Candidates_t dCandidates;
		for ( int i = 0; i < pOr->m_dChildren.GetLength (); i++ )
		{
			XQNode_t * pBranch = pOr->m_dChildren[i];
			XQNode_t * pPositive = GetPlainNot ( pBranch ) ? pBranch->m_dChildren[0] : nullptr;
			if ( pPositive && IsOperator ( pPositive, VEX_QUERY_AND ) && pPositive->m_dChildren.GetLength () == 1 )
				dCandidates.Add ( { pPositive->m_dChildren[0], pPositive, i } );
		}
		RewriteGroups ( pOr, dCandidates,
			[pOr] ( const Candidates_t & dGroup )
			{
				XQNode_t * pNegated = NewNode ( pOr, VEX_QUERY_AND );
				for ( const Candidate_t & tCandidate : dGroup )
				{
					XQNode_t *& pBranch = pOr->m_dChildren[tCandidate.m_iBranch];
					pNegated->AddChild ( GetPlainNot ( pBranch )->m_dChildren.Pop () );
					if ( &tCandidate != dGroup.begin () )
						delete std::exchange ( pBranch, nullptr );
				}
				pOr->m_dChildren[dGroup[0].m_iBranch]->m_dChildren[1]->AddChild ( pNegated );
				return true;
			} );
	}

	/// (a -(x | y)) | (b -(x | z)) is ((a -y) | (b -z)) -x.
	void CommonOrNot ( XQNode_t * pOr )
	{
		const int64_t iBranches = pOr->m_dChildren.GetLength ();
		XQNode_t * pTerm = nullptr;
		RewriteGroups ( pOr, FindNegatedTerms ( pOr, VEX_QUERY_OR ),
			[&] ( const Candidates_t & dGroup )
			{
				if ( dGroup.GetLength () < iBranches )
					return false;
				pTerm = TakeTerm ( dGroup );
				return true;
			} );
		if ( !pTerm )
			return;
		XQNode_t * pAndNot = NewNode ( pOr, VEX_QUERY_ANDNOT );
		Replace ( pOr, pAndNot );
		pAndNot->AddChild ( NewNode ( pOr, VEX_QUERY_AND, pOr ) );
		pAndNot->AddChild ( NewNode ( pOr, VEX_QUERY_NOT, pTerm ) );
	}

	/// Removes needless levels.
	void Tidy ( XQNode_t * pNode )
	{
		for ( int64_t i = 0; i < pNode->m_dChildren.GetLength (); i++ )
			Tidy ( pNode->m_dChildren[i] );
		MergeNots ( pNode );
		if ( !IsOperator ( pNode, VEX_QUERY_AND ) && !IsOperator ( pNode, VEX_QUERY_OR ) )
			return;
		Flatten ( pNode );

		// the positive part of an ANDNOT stays an AND
		const bool bNeeded =
			pNode->GetOp () == VEX_QUERY_AND && pNode->m_pParent && pNode->m_pParent->GetOp () == VEX_QUERY_ANDNOT;
		if ( bNeeded || pNode->m_dChildren.GetLength () != 1 || !pNode->m_dChildren[0]->m_dWords.IsEmpty () )
			return;
		Replace ( pNode, pNode->m_dChildren.Pop () );
		delete pNode;
		m_bChanged = true;
	}

	/// a (b c) is a b c, and the same for OR.
	void Flatten ( XQNode_t * pNode )
	{
		const XQOperator_e eOp = pNode->GetOp ();
		bool bNested = false;
		for ( const XQNode_t * pChild : pNode->m_dChildren )
			bNested |= IsOperator ( pChild, eOp );
		if ( !bNested )
			return;
		vex::Vector_T<XQNode_t *> dFlat;
		for ( XQNode_t * pChild : pNode->m_dChildren )
			if ( IsOperator ( pChild, eOp ) )
			{
				dFlat.Append ( pChild->m_dChildren );
				pChild->m_dChildren.Resize ( 0 );
				delete pChild;
			}
			else
				dFlat.Add ( pChild );
		pNode->SetOp ( eOp, dFlat );
		m_bChanged = true;
	}

	/// ((a -b) c) -d is (a c) -(b | d).
	void MergeNots ( XQNode_t * pNode )
	{
		XQNode_t * pNot = GetPlainNot ( pNode );
		if ( !pNot || !IsOperator ( pNode->m_dChildren[0], VEX_QUERY_AND ) )
			return;
		XQNode_t * pPositive = pNode->m_dChildren[0];
		XQNode_t * pNegated = nullptr;
		for ( int64_t i = 0; i < pPositive->m_dChildren.GetLength (); i++ )
		{
			XQNode_t * pInner = pPositive->m_dChildren[i];
			XQNode_t * pInnerNot = GetPlainNot ( pInner );
			if ( !pInnerNot )
				continue;
			if ( !pNegated )
				pNegated = NewNode ( pNot, VEX_QUERY_OR );
			pNegated->AddChild ( pInnerNot->m_dChildren.Pop () );
			SetChild ( pPositive, i, pInner->m_dChildren[0] );
			pInner->m_dChildren.Remove ( 0 );
			delete pInner;
		}
		if ( !pNegated )
			return;
		pNegated->AddChild ( pNot->m_dChildren.Pop () );
		pNot->AddChild ( pNegated );
		Flatten ( pPositive );
		Flatten ( pNegated );
		m_bChanged = true;
	}
};
} // namespace

void vexOptimizeBoolean ( XQNode_t ** ppRoot, const IVexKeywordsStat * pStats )
{
	CVexTransformation ( ppRoot, pStats ).Transform ();
}
