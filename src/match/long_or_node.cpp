#include "match/long_or_node.h"

ExtLongOr_c::ExtLongOr_c ( const vex::Vector_T<ExtNode_i *> & dOperands, const IVexQwordSetup & tSetup )
	: ExtOperator_c ( tSetup ), m_dOperands ( size_t ( dOperands.GetLength () ) )
{
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	for ( int64_t i = 0; i < dOperands.GetLength (); i++ )
	{
		m_dOperands[size_t ( i )].m_pNode.reset ( dOperands[i] );
		m_iAtomPos = vexJoinAtomPos ( *this, *dOperands[i] );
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
