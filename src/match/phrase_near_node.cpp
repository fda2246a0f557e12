#include "match/phrase_near_node.h"

#include "match/and_words_node.h"
#include "match/boolean_nodes.h"

#include <algorithm>

static ExtNode_i * MakeChain ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, bool bPhrase )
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

	ExtOperands_t dSorted;
	vex::Vector_T<uint16_t> dNodepos;
	for ( const Operand_t & tOperand : dOrder )
	{
		dSorted.Add ( dOperands[tOperand.m_uIndex] );
		dNodepos.Add ( uint16_t ( tOperand.m_uIndex + 1 ) );
	}
	if ( ExtAndWords_c * pWords = ExtAndWords_c::Create ( dSorted, tArgs, dNodepos.Begin () ) )
	{
		if ( bPhrase )
			pWords->DemandPhrase ();
		return pWords;
	}

	ExtNode_i * pChain = dSorted[0];
	for ( int64_t i = 1; i < dSorted.GetLength (); i++ )
	{
		auto * pAnd = new ExtAnd_c ( pChain, dSorted[i], tArgs.m_tSetup );
		pAnd->SetNodePos ( i == 1 ? dNodepos[0] : 0, dNodepos[i] );
		pChain = pAnd;
	}
	return pChain;
}

ExtNWayT::ExtNWayT ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, bool bPhrase )
	: ExtCollecting_c ( tArgs.m_tSetup )
{
	AddOperand ( MakeChain ( dOperands, tArgs, bPhrase ) );
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	AllocDocinfo ( tArgs.m_tSetup );
}

const vex::Vector_T<ExtHit_t> & ExtNWayT::ReadHits ()
{
	const auto fnIsLess = [] ( const ExtHit_t & a, const ExtHit_t & b )
	{
		return HitWithField ( a ) != HitWithField ( b ) ? HitWithField ( a ) < HitWithField ( b )
														: a.m_uQuerypos > b.m_uQuerypos;
	};

	m_dDocHits.Resize ( 0 );
	bool bSorted = true;
	OperandReader_c & tChain = Chain ();
	for ( const ExtHit_t * pHit = tChain.GetHit (); pHit; tChain.NextHit (), pHit = tChain.GetHit () )
	{
		bSorted = bSorted && ( m_dDocHits.IsEmpty () || !fnIsLess ( *pHit, m_dDocHits.Last () ) );
		m_dDocHits.Add ( *pHit );
	}
	if ( !bSorted )
		std::stable_sort ( m_dDocHits.begin (), m_dDocHits.end (), fnIsLess );
	return m_dDocHits;
}
