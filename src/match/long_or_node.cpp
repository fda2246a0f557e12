#include "match/long_or_node.h"

#include "match/term_nodes.h"

ExtLongOr_c::ExtLongOr_c ( const vex::Vector_T<ExtNode_i *> & dOperands, const IVexQwordSetup & tSetup )
	: ExtOperator_c ( tSetup ), m_dOperands ( size_t ( dOperands.GetLength () ) )
{
	// A third of the memory is saved, and more time than it takes; with 300 operands searches took 6 % longer. What is
	// charged against a predicted time must be read as ever.
	constexpr int64_t VERY_MANY = 512;
	const bool bSmallChunks = dOperands.GetLength () >= VERY_MANY && !tSetup.m_pLimits->IsPredicted ();
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	for ( int64_t i = 0; i < dOperands.GetLength (); i++ )
	{
		m_dOperands[size_t ( i )].m_pNode.reset ( dOperands[i] );
		m_iAtomPos = vexJoinAtomPos ( *this, *dOperands[i] );
		if ( auto * pWord = bSmallChunks ? dynamic_cast<ExtTerm_c *> ( dOperands[i] ) : nullptr )
			pWord->MakeChunksSmall ();
	}
}

void ExtLongOr_c::Reset ( const IVexQwordSetup & tSetup )
{
	for ( Operand_t & tOperand : m_dOperands )
	{
		tOperand.m_pNode->Reset ( tSetup );
		tOperand.m_pDoc = nullptr;
	}
}
