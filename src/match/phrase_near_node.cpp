#include "match/phrase_near_node.h"

#include "match/boolean_nodes.h"

#include <algorithm>

static ExtNode_i * MakeChain ( const ExtOperands_t & dOperands, const IVexQwordSetup & tSetup )
{
	struct Operand_t
	{
		int m_iDocs;
		uint16_t m_uIndex;
	};
	vex::Vector_T<Operand_t> dOrder;
	for ( int64_t i = 0; i < dOperands.GetLength (); i++ )
		dOrder.Add ( { dOperands[i]->GetDocsCount (), uint16_t ( i ) } );
	dOrder.Sort ( VexMemberFunctor_T ( &Operand_t::m_iDocs ) );

	ExtNode_i * pChain = dOperands[dOrder[0].m_uIndex];
	for ( int64_t i = 1; i < dOrder.GetLength (); i++ )
	{
		auto * pAnd = new ExtAnd_c ( pChain, dOperands[dOrder[i].m_uIndex], tSetup );
		pAnd->SetNodePos ( i == 1 ? uint16_t ( dOrder[0].m_uIndex + 1 ) : 0, uint16_t ( dOrder[i].m_uIndex + 1 ) );
		pChain = pAnd;
	}
	return pChain;
}

ExtNWayT::ExtNWayT ( const ExtOperands_t & dOperands, const IVexQwordSetup & tSetup )
	: m_tChain ( MakeChain ( dOperands, tSetup ) )
{
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	AllocDocinfo ( tSetup );
}

void ExtNWayT::Reset ( const IVexQwordSetup & tSetup )
{
	m_tChain.Reset ( tSetup );
	ForgetFound ();
}

const vex::Vector_T<ExtHit_t> & ExtNWayT::ReadHits ()
{
	const auto fnIsLess = [] ( const ExtHit_t & a, const ExtHit_t & b )
	{ return a.m_uHitpos != b.m_uHitpos ? a.m_uHitpos < b.m_uHitpos : a.m_uQuerypos > b.m_uQuerypos; };

	m_dDocHits.Resize ( 0 );
	bool bSorted = true;
	for ( const ExtHit_t * pHit = m_tChain.GetHit (); pHit; m_tChain.NextHit (), pHit = m_tChain.GetHit () )
	{
		bSorted = bSorted && ( m_dDocHits.IsEmpty () || !fnIsLess ( *pHit, m_dDocHits.Last () ) );
		m_dDocHits.Add ( *pHit );
	}
	if ( !bSorted )
		std::stable_sort ( m_dDocHits.begin (), m_dDocHits.end (), fnIsLess );
	return m_dDocHits;
}
