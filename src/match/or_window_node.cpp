#include "match/or_window_node.h"

#include "base/log.h"
#include "match/term_nodes.h"

ExtOrWindow_c::ExtOrWindow_c ( const vex::Vector_T<ExtNode_i *> & dOperands, const IVexQwordSetup & tSetup )
	: ExtOperator_c ( tSetup ), m_dOperands ( size_t ( dOperands.GetLength () ) ), m_dNext ( m_dOperands.size () )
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

void ExtOrWindow_c::Reset ( const IVexQwordSetup & tSetup )
{
	for ( Operand_t & tOperand : m_dOperands )
	{
		tOperand.m_pNode->Reset ( tSetup );
		tOperand.m_pDoc = nullptr;
	}
	std::fill ( m_dNext.begin (), m_dNext.end (), 0 );
	m_uNext = 0;
	if ( m_pWindow )
		m_pWindow->Empty ();
}

/// Moves up to so many documents into the chunk and returns their number.
int ExtOrWindow_c::TakeDocs ( int iFirst, int iWanted )
{
	return m_pWindow->Take ( iWanted,
		[pDocs = m_dDocs + iFirst] ( int iDoc, uint64_t uDocid, const Cell_t & tCell )
		{
			pDocs[iDoc] = { uDocid, nullptr, 0, tCell.m_uFields, tCell.m_fWeight };
			return true;
		} );
}

void ExtOrWindow_c::HintDocid ( uint64_t uMinID )
{
	if ( m_pWindow )
	{
		if ( uMinID < m_pWindow->GetEnd () )
			return; // what it has is passed over faster than taken out
		m_pWindow->Empty ();
	}
	m_uNext = DOCID_MAX;
	for ( size_t i = 0; i < m_dNext.size (); i++ )
	{
		Operand_t & tOperand = m_dOperands[i];
		while ( m_dNext[i] < uMinID )
		{
			tOperand.m_pDoc = vexSkipDocs ( tOperand.m_pDoc, uMinID );
			if ( !tOperand.m_pDoc )
			{
				tOperand.m_pNode->HintDocid ( uMinID );
				tOperand.m_pDoc = tOperand.m_pNode->GetDocsChunk ();
			}
			m_dNext[i] = tOperand.m_pDoc ? tOperand.m_pDoc->m_uDocid : DOCID_MAX;
		}
		m_uNext = std::min ( m_uNext, m_dNext[i] );
	}
}

/// Returns the operand's next document behind the window.
uint64_t ExtOrWindow_c::AddDocs ( Operand_t & tOperand )
{
	while ( true )
	{
		if ( tOperand.m_pDoc )
			tOperand.m_pDoc = m_pWindow->Add ( tOperand.m_pDoc,
				[] ( Cell_t & tCell, const ExtDoc_t & tDoc ) {
					tCell = { tCell.m_fWeight + tDoc.m_fTFIDF, tCell.m_uFields | tDoc.m_uDocFields };
				} );
		if ( tOperand.m_pDoc && tOperand.m_pDoc->m_uDocid != DOCID_MAX )
			return tOperand.m_pDoc->m_uDocid;
		tOperand.m_pDoc = tOperand.m_pNode->GetDocsChunk ();
		if ( !tOperand.m_pDoc )
			return DOCID_MAX;
	}
}

void ExtOrWindow_c::FillWindow ()
{
	m_pWindow->MoveTo ( m_uNext );
	const uint64_t uEnd = m_pWindow->GetEnd ();
	m_uNext = DOCID_MAX;
	for ( size_t i = 0; i < m_dNext.size (); i++ )
	{
		// in the order of the query, which decides how weights are rounded
		if ( m_dNext[i] < uEnd )
			m_dNext[i] = AddDocs ( m_dOperands[i] );
		m_uNext = std::min ( m_uNext, m_dNext[i] );
	}
}

const ExtDoc_t * ExtOrWindow_c::GetDocsChunk ()
{
	if ( !m_pWindow )
		m_pWindow = std::make_unique<DocWindow_T<Cell_t>> ();
	int iDocs = 0;
	while ( true )
	{
		iDocs += TakeDocs ( iDocs, m_iMaxChunk - iDocs );
		if ( iDocs == m_iMaxChunk || m_uNext == DOCID_MAX )
			return ReturnDocsChunk ( iDocs );
		FillWindow ();
	}
}

const ExtHit_t * ExtOrWindow_c::GetHitsChunk ( const ExtDoc_t * )
{
	vexDie ( "INTERNAL ERROR: hits wanted of an OR that has none" );
}
