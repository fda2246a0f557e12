#include "match/before_node.h"

#include <algorithm>
#include <functional>

ExtOrder_c::ExtOrder_c ( const ExtOperands_t & dOperands, const IVexQwordSetup & tSetup )
{
	for ( ExtNode_i * pOperand : dOperands )
		AddOperand ( pOperand );
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	AllocDocinfo ( tSetup );
}

void ExtOrder_c::Chain_t::Add ( const ExtHit_t & tHit )
{
	m_dHits.Add ( tHit );
	m_uEnd = HitPos::GetPos ( tHit.m_uHitpos ) + tHit.m_uSpanlen;
}

void ExtOrder_c::AddNextHit ( size_t uOperand )
{
	const ExtHit_t * pHit = m_dOperands[uOperand].GetHit ();
	if ( !pHit )
		return;
	m_dNextHits.push_back ( uint64_t ( HitWithField ( *pHit ) ) << 32 | uOperand );
	std::push_heap ( m_dNextHits.begin (), m_dNextHits.end (), std::greater () );
}

int ExtOrder_c::GetNextOperand ()
{
	if ( m_dNextHits.empty () )
		return -1;
	std::pop_heap ( m_dNextHits.begin (), m_dNextHits.end (), std::greater () );
	const int iNext = int ( uint32_t ( m_dNextHits.back () ) );
	m_dNextHits.pop_back ();
	return iNext;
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
		AddNextHit ( i );
	int iField = -1;
	for ( int iOperand = GetNextOperand (); iOperand >= 0; iOperand = GetNextOperand () )
	{
		const ExtHit_t tHit = *m_dOperands[iOperand].GetHit ();
		m_dOperands[iOperand].NextHit ();
		AddNextHit ( size_t ( iOperand ) );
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
