/*
 * Passes calls on to all operands and finds the documents that they share. FindCommonDoc leaves
 * each operand at the shared document, so that its hits can be read there. NextDocs must come
 * between two such calls, or the same document is found again.
 */
#include "match/operand_list.h"

void ExtOperandList_c::Reset ( const IVexQwordSetup & tSetup )
{
	ForgetFound ();
	for ( OperandReader_c & tOperand : m_dOperands )
		tOperand.Reset ( tSetup );
}

void ExtOperandList_c::HintDocid ( uint64_t uMinID )
{
	for ( OperandReader_c & tOperand : m_dOperands )
		tOperand.Node ().HintDocid ( uMinID );
}

bool ExtOperandList_c::FindCommonDoc ()
{
	const ExtDoc_t * pDoc = m_dOperands[0].GetDoc ();
	if ( !pDoc )
		return false;
	uint64_t uDocid = pDoc->m_uDocid;
	// Goes round until all in a row agree. From 3, 7 and 7, the second raises the id to 7 and
	// starts the count at 1 anew, the third makes it 2, and the first, if it has 7, makes it 3.
	for ( size_t i = 0, iSame = 0; iSame < m_dOperands.size (); i = ( i + 1 ) % m_dOperands.size () )
	{
		pDoc = m_dOperands[i].SkipTo ( uDocid );
		if ( !pDoc )
			return false;
		iSame = pDoc->m_uDocid == uDocid ? iSame + 1 : 1;
		uDocid = pDoc->m_uDocid;
	}
	return true;
}

void ExtOperandList_c::NextDocs ()
{
	for ( OperandReader_c & tOperand : m_dOperands )
		tOperand.NextDoc ();
}

void ExtOperandList_c::DebugDumpT ( const char * sName, int iLevel )
{
	DebugDumpName ( sName, iLevel );
	for ( OperandReader_c & tOperand : m_dOperands )
		tOperand.Node ().DebugDump ( iLevel + 1 );
}

int ExtOperandList_c::GetQwords ( ExtQwordsHash_t & hQwords )
{
	int iMax = -1;
	for ( OperandReader_c & tOperand : m_dOperands )
		iMax = std::max ( iMax, tOperand.Node ().GetQwords ( hQwords ) );
	return iMax;
}

void ExtOperandList_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	for ( OperandReader_c & tOperand : m_dOperands )
		tOperand.Node ().SetQwordsIDF ( hQwords );
}

void ExtOperandList_c::GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const
{
	for ( const OperandReader_c & tOperand : m_dOperands )
		tOperand.Node ().GetTerms ( hQwords, dTerms );
}

uint64_t ExtOperandList_c::GetWordID () const
{
	uint64_t uHash = VEX_FNV64_SEED;
	// Each hash seeds the next, so the order of the operands counts, too.
	for ( const OperandReader_c & tOperand : m_dOperands )
	{
		const uint64_t uWord = tOperand.Node ().GetWordID ();
		uHash = vexFNV64 ( &uWord, sizeof ( uWord ), uHash );
	}
	return uHash;
}
