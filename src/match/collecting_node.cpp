/*
 * Finds documents together with their hits: GetDocsChunk() lets FindNext() fill m_dFound, and
 * GetHitsChunk() later copies from there what the caller lists. m_iRead carries over between
 * calls, so lists must ascend.
 */
#include "match/collecting_node.h"

void ExtCollecting_c::Reset ( const IVexQwordSetup & tSetup )
{
	m_dFound.Resize ( 0 );
	m_iRead = 0;
	for ( OperandReader_c & tOperand : m_dOperands )
		tOperand.Reset ( tSetup );
}

void ExtCollecting_c::HintDocid ( uint64_t uMinID )
{
	NoteHint ( uMinID );
	m_dOperands[0].SkipTo ( uMinID ); // the others follow it
}

const ExtDoc_t * ExtCollecting_c::GetDocsChunk ()
{
	m_dFound.Resize ( 0 );
	m_iRead = 0;
	m_iDocs = 0;
	int iLeft = TakeLooks ();
	// Once the looks are spent, the search still goes on until one document matches; an empty
	// chunk would mean the end.
	while ( ( iLeft-- > 0 || !m_iDocs ) && m_iDocs < m_iMaxChunk && m_dFound.GetLength () < m_iMaxChunk && FindNext () )
		;
	return ReturnDocsChunk ( m_iDocs );
}

const ExtHit_t * ExtCollecting_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	if ( !pDocs )
		return nullptr;
	int iHits = 0;
	for ( ; iHits < m_iMaxChunk && m_iRead < m_dFound.GetLength (); m_iRead++ )
	{
		const ExtHit_t & tHit = m_dFound[m_iRead];
		while ( pDocs->m_uDocid < tHit.m_uDocid )
			pDocs++;
		if ( pDocs->m_uDocid == DOCID_MAX )
			break;
		if ( pDocs->m_uDocid == tHit.m_uDocid )
			m_dHits[iHits++] = tHit;
	}
	return ReturnHitsChunk ( iHits );
}

bool ExtCollecting_c::FindCommonDoc ()
{
	const ExtDoc_t * pDoc = m_dOperands[0].GetDoc ();
	if ( !pDoc )
		return false;
	uint64_t uDocid = pDoc->m_uDocid;
	// Goes round the operands and counts how many in a row stand at uDocid. With 3, 5, 5 the
	// second raises the id to 5 and the count restarts at 1; it is complete when the first has
	// reached 5 too.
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

void ExtCollecting_c::NextDocs ()
{
	for ( OperandReader_c & tOperand : m_dOperands )
		tOperand.NextDoc ();
}
