/*
 * Walks the operands from 0 up to the first null of GetOperand() and hands each request on to
 * them, so a derived operator need only name its operands and their repeats. Answers are joined
 * here: the greatest position, a hash in order, or the first answer that settles it. An operand
 * that is evaluated once may stand for several places of the query, which GetQwords() and
 * GetTerms() both have to add.
 */
#include "match/operator_node.h"

#include "base/checksum.h"

int ExtOperator_c::GetQwords ( ExtQwordsHash_t & hQwords )
{
	int iMax = -1;
	for ( size_t i = 0; ExtNode_i * pOperand = GetOperand ( i ); i++ )
	{
		const VecTraits_T<const int> dRepeats = GetRepeats ( i );
		iMax = std::max ( iMax, dRepeats.IsEmpty () ? pOperand->GetQwords ( hQwords )
													: GetRepeatedQwords ( *pOperand, dRepeats, hQwords ) );
	}
	return iMax;
}

int ExtOperator_c::GetRepeatedQwords (
	ExtNode_i & tOperand, VecTraits_T<const int> dRepeats, ExtQwordsHash_t & hQwords )
{
	// The shared hash may hold words of other operands, which must get no places here; this one
	// tells which are the operand's own.
	ExtQwordsHash_t hOwn;
	tOperand.GetQwords ( hOwn );
	const int iLast = tOperand.GetQwords ( hQwords );
	for ( const auto & tEntry : hOwn )
		if ( ExtQword_t * pQword = hQwords ( tEntry.m_tKey );
			 pQword && !pQword->m_bExcluded && !tEntry.m_tValue.m_bExcluded )
			for ( int iDistance : dRepeats )
				pQword->AddPlace ( tEntry.m_tValue.m_iQueryPos + iDistance, pQword->m_fBoost );
	// Repeats ascend, so the last is the farthest: position 4 with repeats 2 and 5 gives 9. A
	// negative position stays as it is.
	return iLast < 0 ? iLast : iLast + dRepeats.Last ();
}

void ExtOperator_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	for ( size_t i = 0; ExtNode_i * pOperand = GetOperand ( i ); i++ )
		pOperand->SetQwordsIDF ( hQwords );
}

void ExtOperator_c::GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const
{
	for ( size_t i = 0; const ExtNode_i * pOperand = GetOperand ( i ); i++ )
	{
		const int64_t iFirst = dTerms.GetLength ();
		pOperand->GetTerms ( hQwords, dTerms );
		// Fixed before copies are added, or they would be copied again for the next distance.
		const int64_t iEnd = dTerms.GetLength ();
		for ( int iDistance : GetRepeats ( i ) )
			for ( int64_t iTerm = iFirst; iTerm < iEnd; iTerm++ )
				dTerms.Add ( { dTerms[iTerm].m_uQueryPos, uint16_t ( dTerms[iTerm].m_uAtomPos + iDistance ) } );
	}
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
		// Each hash seeds the next one, so the order of the operands counts.
		uHash = vexFNV64 ( &uWord, sizeof ( uWord ), uHash );
	}
	return uHash;
}

bool ExtOperator_c::AddAllWords ( std::vector<ExtLeaf_c *> & dWords ) const
{
	// On false, dWords keeps what the operands before have added.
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
