#include "percolate/word_condition.h"

#include "percolate/dict_map.h"
#include "query/fulltext/keyword_expansion.h"
#include "query/fulltext/query_tree.h"

#include <algorithm>

/// Writes the operands of an operator one after the other, and joins each with what came before. Of a subtree that it
/// can't tell anything of it writes nothing. Operands of AND and OR change places where the later one needs more sets,
/// so that nests of them need few, however deep they are.
class WordCondition_c::Builder_c
{
public:
	Builder_c ( const DictMap_t & tTerms, bool bWildcards ) : m_tTerms ( tTerms ), m_bWildcards ( bWildcards ) {}

	const vex::Vector_T<uint64_t> & GetSteps () const { return m_dSteps; }
	/// The most that there are at once.
	int GetSets () const { return m_iSets; }

	/// False when a document may have the words without a match.
	bool Add ( const XQNode_t & tNode )
	{
		const XQLimitSpec_t & tSpec = tNode.m_dSpec;
		const bool bAnywhere =
			tSpec.HasAllFields () && !tSpec.m_iFieldMaxPos && tSpec.m_dZones.IsEmpty () && !tSpec.m_iZoneSpan;
		const bool bSingle = tNode.m_dWords.GetLength () == 1 && tNode.m_dChildren.IsEmpty ();
		switch ( bSingle ? VEX_QUERY_AND : tNode.GetOp () )
		{
		case VEX_QUERY_AND: return AddAll ( tNode ) && bAnywhere;
		case VEX_QUERY_OR: return AddAny ( tNode ) && bAnywhere;
		case VEX_QUERY_ANDNOT: return AddFirstOnly ( tNode ) && bAnywhere;
		case VEX_QUERY_MAYBE: return Add ( *tNode.m_dChildren[0] ) && bAnywhere;
		case VEX_QUERY_NOTNEAR: Add ( *tNode.m_dChildren[0] ); return false;
		case VEX_QUERY_QUORUM: AddAny ( tNode ); return false;
		case VEX_QUERY_NOT:
		case VEX_QUERY_NULL: return false;
		default: AddAll ( tNode ); return false;
		}
	}

private:
	const DictMap_t & m_tTerms;
	const bool m_bWildcards; ///< otherwise they are letters, if an index has them
	vex::Vector_T<uint64_t> m_dSteps;
	int m_iSets = 0; ///< that the last operand needs, if it has steps

	void AddStep ( Step_e eStep, uint64_t uAbove = 0 ) { m_dSteps.Add ( uAbove | uint64_t ( eStep ) ); }

	/// Where the steps from iSecond on are the second operand; either may have none. The first one needs iFirstSets.
	void Join ( int64_t iFirst, int64_t iSecond, int iFirstSets, Step_e eWord, Step_e eSets )
	{
		if ( iFirst == iSecond )
			return;
		int64_t iSteps = m_dSteps.GetLength () - iSecond;
		if ( iSteps > 1 && m_iSets > iFirstSets && eSets != Step_e::NOT )
		{
			std::rotate ( m_dSteps.begin () + iFirst, m_dSteps.begin () + iSecond, m_dSteps.end () );
			iSteps = iSecond - iFirst;
			std::swap ( m_iSets, iFirstSets );
		}
		if ( iSteps > 1 )
		{
			AddStep ( eSets );
			m_iSets = std::max ( iFirstSets, m_iSets + 1 );
			return;
		}
		if ( iSteps == 1 )
			m_dSteps.Last () |= uint64_t ( eWord );
		m_iSets = iFirstSets;
	}

	/// Apart, since each level of a tree would have room for it.
	[[gnu::noinline]] bool AddWord ( const XQKeyword_t & tWord )
	{
		const char * sTerm = m_tTerms.FindTerm ( tWord );
		if ( !sTerm )
			return false;
		if ( m_bWildcards && vexHasExpandableWildcards ( tWord.m_sWord.cstr () ) )
		{
			const size_t uBytes = strlen ( sTerm ) + 1;
			const uint64_t uSteps = ( uBytes + 7 ) / 8;
			AddStep ( Step_e::WILDCARD, uSteps * 8 );
			uint64_t * pText = m_dSteps.AddN ( int64_t ( uSteps ) );
			pText[uSteps - 1] = 0;
			memcpy ( pText, sTerm, uBytes );
		}
		else
			AddStep ( Step_e::WORD, vexHashTerm ( sTerm ) );
		m_iSets = 1;
		return !tWord.m_bFieldStart && !tWord.m_bFieldEnd;
	}

	static int64_t CountOperands ( const XQNode_t & tNode )
	{
		return tNode.m_dWords.GetLength () + tNode.m_dChildren.GetLength ();
	}
	bool AddOperand ( const XQNode_t & tNode, int64_t i )
	{
		const int64_t iWords = tNode.m_dWords.GetLength ();
		return i < iWords ? AddWord ( tNode.m_dWords[i] ) : Add ( *tNode.m_dChildren[i - iWords] );
	}

	bool AddAll ( const XQNode_t & tNode )
	{
		const int64_t iFirst = m_dSteps.GetLength ();
		bool bExact = CountOperands ( tNode ) > 0;
		for ( int64_t i = 0; i < CountOperands ( tNode ); i++ )
		{
			const int64_t iSecond = m_dSteps.GetLength ();
			const int iFirstSets = m_iSets;
			bExact &= AddOperand ( tNode, i );
			Join ( iFirst, iSecond, iFirstSets, Step_e::AND_WORD, Step_e::AND );
		}
		return bExact;
	}

	bool AddAny ( const XQNode_t & tNode )
	{
		const int64_t iFirst = m_dSteps.GetLength ();
		bool bExact = CountOperands ( tNode ) > 0;
		for ( int64_t i = 0; i < CountOperands ( tNode ); i++ )
		{
			const int64_t iSecond = m_dSteps.GetLength ();
			const int iFirstSets = m_iSets;
			bExact &= AddOperand ( tNode, i );
			if ( m_dSteps.GetLength () == iSecond )
			{
				// this operand may match anywhere, and so may all
				m_dSteps.Resize ( iFirst );
				return false;
			}
			Join ( iFirst, iSecond, iFirstSets, Step_e::OR_WORD, Step_e::OR );
		}
		return bExact;
	}

	/// Of what is excluded, only that which the words decide.
	bool AddFirstOnly ( const XQNode_t & tNode )
	{
		const int64_t iFirst = m_dSteps.GetLength ();
		bool bExact = Add ( *tNode.m_dChildren[0] );
		for ( int64_t i = 1; i < tNode.m_dChildren.GetLength (); i++ )
		{
			const XQNode_t * pExcluded = tNode.m_dChildren[i];
			if ( pExcluded->GetOp () == VEX_QUERY_NOT && pExcluded->m_dChildren.GetLength () == 1 )
				pExcluded = pExcluded->m_dChildren[0];
			const int64_t iSecond = m_dSteps.GetLength ();
			const int iFirstSets = m_iSets;
			if ( !Add ( *pExcluded ) || iFirst == iSecond )
			{
				m_dSteps.Resize ( iSecond );
				bExact = false;
			}
			Join ( iFirst, iSecond, iFirstSets, Step_e::NOT_WORD, Step_e::NOT );
		}
		return bExact;
	}
};

bool WordCondition_c::Set ( const XQNode_t & tRoot, const DictMap_t & tTerms, bool bWildcards )
{
	Builder_c tBuilder ( tTerms, bWildcards );
	const bool bExact = tBuilder.Add ( tRoot );
	if ( tBuilder.GetSets () > MAX_DEPTH )
		return false;
	const vex::Vector_T<uint64_t> & dSteps = tBuilder.GetSteps ();
	m_dSteps.Reset ( dSteps.GetLength () );
	std::copy ( dSteps.begin (), dSteps.end (), m_dSteps.begin () );
	return bExact;
}
