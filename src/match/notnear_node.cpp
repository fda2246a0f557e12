/*
 * Gives documents of the left operand with those of its hits that have no right hit at their place
 * or close behind. FindNext handles one left document at a time and walks the hits of both
 * operands side by side. Its result tells whether to go on, not whether something was found.
 */
#include "match/notnear_node.h"

#include "match/posting_reader.h"

ExtNotNear_c::ExtNotNear_c ( ExtNode_i * pLeft, ExtNode_i * pRight, const IVexQwordSetup & tSetup, int iDistance )
	: ExtCollecting_c ( tSetup ), m_iDistance ( iDistance )
{
	m_iAtomPos = vexJoinAtomPos ( *pLeft, *pRight );
	AddOperand ( pLeft );
	AddOperand ( pRight );
	AllocDocinfo ( tSetup );
}

bool ExtNotNear_c::FindNext ()
{
	OperandReader_c & tLeft = m_dOperands[0];
	OperandReader_c & tRight = m_dOperands[1];
	const ExtDoc_t * pDoc = tLeft.GetDoc ();
	if ( !pDoc )
		return false;
	const ExtDoc_t * pRightDoc = tRight.SkipTo ( pDoc->m_uDocid );
	// cut short, it doesn't tell what it would have excluded, even while parts of it still give documents
	if ( m_tLimits.IsStopped () )
		return false;

	const bool bBoth = pRightDoc && pRightDoc->m_uDocid == pDoc->m_uDocid;
	const int64_t iBefore = m_dFound.GetLength ();
	for ( const ExtHit_t * pLeft = tLeft.GetHit (); pLeft; tLeft.NextHit (), pLeft = tLeft.GetHit () )
	{
		const ExtHit_t * pRight = bBoth ? tRight.GetHit () : nullptr;
		// Later left hits come no earlier, so what is passed here is not needed again.
		while ( pRight && HitWithField ( *pRight ) < HitWithField ( *pLeft ) )
		{
			tRight.NextHit ();
			pRight = tRight.GetHit ();
		}
		// For a left hit at 10 of length 1 and a distance of 3 this is 13: a right hit at 13 still
		// excludes it, one at 14 does not.
		const int64_t iNear = int64_t ( HitWithField ( *pLeft ) ) + m_iDistance + pLeft->m_uMatchlen - 1;
		if ( !pRight || int64_t ( HitWithField ( *pRight ) ) > iNear )
			m_dFound.Add ( *pLeft );
	}
	if ( m_dFound.GetLength () > iBefore )
		AddDoc ( *pDoc );
	tLeft.NextDoc ();
	return true;
}
