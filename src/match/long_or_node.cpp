#include "match/long_or_node.h"

#include "base/checksum.h"

#include <algorithm>

ExtLongOr_c::ExtLongOr_c ( const vex::Vector_T<ExtNode_i *> & dOperands )
	: m_dOperands ( size_t ( dOperands.GetLength () ) )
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

void ExtLongOr_c::HintDocid ( uint64_t uMinID )
{
	for ( Operand_t & tOperand : m_dOperands )
		tOperand.m_pNode->HintDocid ( uMinID );
}

int ExtLongOr_c::GetQwords ( ExtQwordsHash_t & hQwords )
{
	int iMax = -1;
	for ( Operand_t & tOperand : m_dOperands )
		iMax = std::max ( iMax, tOperand.m_pNode->GetQwords ( hQwords ) );
	return iMax;
}

void ExtLongOr_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	for ( Operand_t & tOperand : m_dOperands )
		tOperand.m_pNode->SetQwordsIDF ( hQwords );
}

void ExtLongOr_c::GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const
{
	for ( const Operand_t & tOperand : m_dOperands )
		tOperand.m_pNode->GetTerms ( hQwords, dTerms );
}

bool ExtLongOr_c::GotHitless ()
{
	return std::any_of ( m_dOperands.begin (), m_dOperands.end (),
		[] ( const Operand_t & tOperand ) { return tOperand.m_pNode->GotHitless (); } );
}

uint64_t ExtLongOr_c::GetWordID () const
{
	uint64_t uHash = VEX_FNV64_SEED;
	for ( const Operand_t & tOperand : m_dOperands )
	{
		const uint64_t uWord = tOperand.m_pNode->GetWordID ();
		uHash = vexFNV64 ( &uWord, sizeof ( uWord ), uHash );
	}
	return uHash;
}

void ExtLongOr_c::DebugDumpT ( const char * sName, int iLevel )
{
	DebugDumpName ( sName, iLevel );
	for ( Operand_t & tOperand : m_dOperands )
		tOperand.m_pNode->DebugDump ( iLevel + 1 );
}
