#include "match/operator_node.h"

#include "base/checksum.h"

int ExtOperator_c::GetQwords ( ExtQwordsHash_t & hQwords )
{
	int iMax = -1;
	for ( size_t i = 0; ExtNode_i * pOperand = GetOperand ( i ); i++ )
		iMax = std::max ( iMax, pOperand->GetQwords ( hQwords ) );
	return iMax;
}

void ExtOperator_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	for ( size_t i = 0; ExtNode_i * pOperand = GetOperand ( i ); i++ )
		pOperand->SetQwordsIDF ( hQwords );
}

void ExtOperator_c::GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const
{
	for ( size_t i = 0; const ExtNode_i * pOperand = GetOperand ( i ); i++ )
		pOperand->GetTerms ( hQwords, dTerms );
}

bool ExtOperator_c::GotHitless ()
{
	for ( size_t i = 0; ExtNode_i * pOperand = GetOperand ( i ); i++ )
		if ( pOperand->GotHitless () )
			return true;
	return false;
}

uint64_t ExtOperator_c::GetWordID () const
{
	uint64_t uHash = VEX_FNV64_SEED;
	for ( size_t i = 0; const ExtNode_i * pOperand = GetOperand ( i ); i++ )
	{
		const uint64_t uWord = pOperand->GetWordID ();
		uHash = vexFNV64 ( &uWord, sizeof ( uWord ), uHash );
	}
	return uHash;
}

bool ExtOperator_c::AddAllWords ( std::vector<ExtLeaf_c *> & dWords ) const
{
	for ( size_t i = 0; ExtNode_i * pOperand = GetOperand ( i ); i++ )
		if ( !pOperand->AddWords ( dWords ) )
			return false;
	return true;
}

void ExtOperator_c::DebugDumpT ( const char * sName, int iLevel )
{
	DebugDumpName ( sName, iLevel );
	for ( size_t i = 0; ExtNode_i * pOperand = GetOperand ( i ); i++ )
		pOperand->DebugDump ( iLevel + 1 );
}
