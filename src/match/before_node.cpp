/*
 * Finds documents in which hits of all operands follow each other in the order of the query within
 * one field. FindNext stops at a document that all operands have, and FindMatches merges their
 * hits through a heap and offers each to two chains. The second chain begins at a later hit of the
 * first operand and replaces the first when it has come as far, which gives closer matches. A
 * complete chain goes to m_dFound and both begin anew, so no hit serves two matches.
 */
#include "match/before_node.h"

ExtOrder_c::ExtOrder_c ( const ExtOperands_t & dOperands, const IVexQwordSetup & tSetup ) : ExtCollecting_c ( tSetup )
{
	for ( ExtNode_i * pOperand : dOperands )
		AddOperand ( pOperand );
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	AllocDocinfo ( tSetup );
}

void ExtOrder_c::Chain_t::Forget ()
{
	m_dHits.Resize ( 0 );
	m_uEnd = 0;
}

void ExtOrder_c::Chain_t::Take ( const ExtHit_t & tHit, int iOperand )
{
	const uint32_t uPos = HitPos::GetPos ( tHit.m_uHitpos );
	const uint32_t uEnd = uPos + tHit.m_uMatchlen;
	// A hit behind the end makes the chain longer. Another hit of the last operand replaces the
	// present one if it ends earlier, which leaves more room for the next: after an end at 4, a
	// hit from 5 to 9 gives way to one from 6 to 7.
	if ( iOperand == m_dHits.GetLength () && uPos >= m_uEnd )
	{
		m_dHits.Add ( tHit );
		m_uFrom = std::exchange ( m_uEnd, uEnd );
	}
	else if ( iOperand + 1 == m_dHits.GetLength () && uPos >= m_uFrom && uEnd < m_uEnd )
	{
		m_dHits.Last () = tHit;
		m_uEnd = uEnd;
	}
}

void ExtOrder_c::ForgetChains ()
{
	m_tChain.Forget ();
	m_tLater.Forget ();
}

bool ExtOrder_c::FindMatches ()
{
	const int64_t iBefore = m_dFound.GetLength ();
	ForgetChains ();
	for ( size_t i = 0; i < m_dOperands.size (); i++ )
		if ( const ExtHit_t * pHit = m_dOperands[i].GetHit () )
			m_tNextHits.Add ( GetKey ( *pHit, i ) );
	int iField = -1;
	while ( !m_tNextHits.IsEmpty () )
	{
		const int iOperand = int ( uint32_t ( m_tNextHits.Top () ) );
		OperandReader_c & tOperand = m_dOperands[size_t ( iOperand )];
		// Copied, because the reader moves on before the hit is used.
		const ExtHit_t tHit = *tOperand.GetHit ();
		tOperand.NextHit ();
		if ( const ExtHit_t * pNext = tOperand.GetHit () )
			m_tNextHits.ReplaceTop ( GetKey ( *pNext, size_t ( iOperand ) ) );
		else
			m_tNextHits.RemoveTop ();

		const int iHitField = HitPos::GetField ( tHit.m_uHitpos );
		if ( std::exchange ( iField, iHitField ) != iHitField )
			ForgetChains ();
		// not before: a hit that a repeated word has in the same place may fit only the other chain
		if ( !m_tLater.m_dHits.IsEmpty () && m_tLater.m_dHits.GetLength () == m_tChain.m_dHits.GetLength () &&
			 HitPos::GetPos ( tHit.m_uHitpos ) >= m_tLater.m_uEnd )
		{
			// With hits of length 1, A at 1 and 5 and B at 3 and 7, the chains are 1, 3 and 5, 7
			// when C comes at 9. The match is then 5, 7, 9.
			std::swap ( m_tChain, m_tLater );
			m_tLater.Forget ();
		}
		if ( !iOperand )
			m_tLater.Forget ();
		m_tChain.Take ( tHit, iOperand );
		m_tLater.Take ( tHit, iOperand );
		if ( m_tChain.m_dHits.GetLength () == int64_t ( m_dOperands.size () ) )
		{
			m_dFound.Append ( m_tChain.m_dHits );
			ForgetChains ();
		}
	}
	return m_dFound.GetLength () > iBefore;
}

bool ExtOrder_c::FindNext ()
{
	if ( !FindCommonDoc () )
		return false;
	if ( FindMatches () )
		AddDoc ( *m_dOperands[0].GetDoc () );
	// Comes after AddDoc, which still needs the document of the first operand. The result is true
	// even without a match, since false means the end.
	NextDocs ();
	return true;
}
