#include "match/before_node.h"

ExtOrder_c::ExtOrder_c ( const ExtOperands_t & dOperands, const IVexQwordSetup & tSetup ) : ExtCollecting_c ( tSetup )
{
	for ( ExtNode_i * pOperand : dOperands )
		AddOperand ( pOperand );
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	AllocDocinfo ( tSetup );
}

void ExtOrder_c::Chain_t::Add ( const ExtHit_t & tHit )
{
	m_dHits.Add ( tHit );
	m_uEnd = HitPos::GetPos ( tHit.m_uHitpos ) + tHit.m_uMatchlen;
}

bool ExtOrder_c::FindMatches ()
{
	const int64_t iBefore = m_dFound.GetLength ();
	const auto fnForget = [this]
	{
		m_tChain.m_dHits.Resize ( 0 );
		m_tLater.m_dHits.Resize ( 0 );
	};
	fnForget ();
	for ( size_t i = 0; i < m_dOperands.size (); i++ )
		if ( const ExtHit_t * pHit = m_dOperands[i].GetHit () )
			m_tNextHits.Add ( GetKey ( *pHit, i ) );
	int iField = -1;
	while ( !m_tNextHits.IsEmpty () )
	{
		const int iOperand = int ( uint32_t ( m_tNextHits.Top () ) );
		OperandReader_c & tOperand = m_dOperands[size_t ( iOperand )];
		const ExtHit_t tHit = *tOperand.GetHit ();
		tOperand.NextHit ();
		if ( const ExtHit_t * pNext = tOperand.GetHit () )
			m_tNextHits.ReplaceTop ( GetKey ( *pNext, size_t ( iOperand ) ) );
		else
			m_tNextHits.RemoveTop ();
		const uint32_t uPos = HitPos::GetPos ( tHit.m_uHitpos );
		// not before: a hit that a repeated word has in the same place may fit only the other chain
		if ( !m_tLater.m_dHits.IsEmpty () && m_tLater.m_dHits.GetLength () == m_tChain.m_dHits.GetLength () &&
			 uPos >= m_tLater.m_uEnd )
		{
			std::swap ( m_tChain, m_tLater );
			m_tLater.m_dHits.Resize ( 0 );
		}

		if ( HitPos::GetField ( tHit.m_uHitpos ) != iField )
		{
			fnForget ();
			iField = HitPos::GetField ( tHit.m_uHitpos );
			if ( !iOperand )
				m_tChain.Add ( tHit );
			else
				m_tChain.m_uEnd = 0;
		}
		else if ( iOperand == m_tChain.m_dHits.GetLength () && uPos >= m_tChain.m_uEnd )
		{
			m_tChain.Add ( tHit );
			if ( m_tChain.m_dHits.GetLength () == int64_t ( m_dOperands.size () ) )
			{
				m_dFound.Append ( m_tChain.m_dHits );
				fnForget ();
			}
		}
		else if ( !iOperand )
		{
			m_tLater.m_dHits.Resize ( 0 );
			m_tLater.Add ( tHit );
			if ( m_tChain.m_dHits.IsEmpty () )
				m_tChain.Add ( tHit );
		}
		else if ( iOperand == m_tLater.m_dHits.GetLength () && uPos >= m_tLater.m_uEnd )
			m_tLater.Add ( tHit );
	}
	return m_dFound.GetLength () > iBefore;
}

bool ExtOrder_c::FindNext ()
{
	if ( !FindCommonDoc () )
		return false;
	if ( FindMatches () )
		AddDoc ( *m_dOperands[0].GetDoc () );
	NextDocs ();
	return true;
}
