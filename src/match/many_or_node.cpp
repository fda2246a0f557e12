/*
 * Merges the documents of all operands through a heap that holds the next id of each. GetDocsChunk
 * notes which operands have each document, and FindHits later asks just those for its hits and
 * sorts them. An operand whose chunk is used up waits in m_dEnded until the next GetDocsChunk, as
 * its hits can still be asked for. So the hits of a chunk must be read before the next one is
 * fetched.
 */
#include "match/many_or_node.h"

#include "match/operand_reader.h"

#include <algorithm>
#include <numeric>

ExtManyOr_c::ExtManyOr_c ( const vex::Vector_T<ExtNode_i *> & dOperands, const IVexQwordSetup & tSetup )
	: ExtLongOr_c ( dOperands, tSetup ), m_dEnded ( m_dOperands.size () )
{
	// All count as ended at first, so the first GetDocsChunk fetches from each.
	std::iota ( m_dEnded.begin (), m_dEnded.end (), 0 );
	AllocDocinfo ( tSetup );
}

void ExtManyOr_c::Reset ( const IVexQwordSetup & tSetup )
{
	ExtLongOr_c::Reset ( tSetup );
	m_tNextDocs.Reset ();
	m_dEnded.resize ( m_dOperands.size () );
	std::iota ( m_dEnded.begin (), m_dEnded.end (), 0 );
}

void ExtManyOr_c::HintDocid ( uint64_t uMinID )
{
	NoteHint ( uMinID );
	while ( !m_tNextDocs.IsEmpty () && m_tNextDocs.Top ().first < uMinID )
	{
		const uint32_t uOperand = m_tNextDocs.Top ().second;
		const ExtDoc_t *& pDoc = m_dOperands[uOperand].m_pDoc;
		pDoc = vexSkipDocs ( pDoc, uMinID );
		if ( pDoc )
			m_tNextDocs.ReplaceTop ( { pDoc->m_uDocid, uOperand } );
		else
		{
			m_tNextDocs.RemoveTop ();
			m_dEnded.push_back ( uOperand );
		}
	}
	for ( uint32_t uOperand : m_dEnded )
		m_dOperands[uOperand].m_pNode->HintDocid ( uMinID );
}

const ExtDoc_t * ExtManyOr_c::GetDocsChunk ()
{
	for ( uint32_t uOperand : m_dEnded )
		if ( const ExtDoc_t * pDoc = m_dOperands[uOperand].m_pNode->GetDocsChunk () )
		{
			m_dOperands[uOperand].m_pDoc = pDoc;
			m_tNextDocs.Add ( { pDoc->m_uDocid, uOperand } );
		}
	// Operands that had no further chunk are forgotten here, too, and not asked again before a
	// Reset.
	m_dEnded.clear ();
	m_dOwners.clear ();
	m_tHitDoc = {};

	int iDocs = 0;
	const int iWanted = std::min ( TakeLooks (), m_iMaxChunk );
	// Stops once an operand runs out, as its next chunk may begin before what the others have.
	// With 3 and 8 in one and 5 and 20 in another, 3, 5 and 8 are returned; 20 waits, since 9 may
	// follow 8.
	for ( ; iDocs < iWanted && m_dEnded.empty () && !m_tNextDocs.IsEmpty (); iDocs++ )
	{
		// With owners 0 and 2 for the first document and 2 for the second, m_dOwners is 0, 2, 2
		// and m_dFirstOwner is 0, 2, 3.
		m_dFirstOwner[iDocs] = m_dOwners.size ();
		const uint64_t uDocid = m_tNextDocs.Top ().first;
		// in the order of the query, which decides how weights are rounded
		while ( !m_tNextDocs.IsEmpty () && m_tNextDocs.Top ().first == uDocid )
		{
			const uint32_t uOperand = m_tNextDocs.Top ().second;
			const ExtDoc_t *& pDoc = m_dOperands[uOperand].m_pDoc;
			if ( m_dOwners.size () == m_dFirstOwner[iDocs] )
				CopyDoc ( iDocs, *pDoc );
			else
			{
				m_dDocs[iDocs].m_uDocFields |= pDoc->m_uDocFields;
				m_dDocs[iDocs].m_fTFIDF += pDoc->m_fTFIDF;
			}
			m_dOwners.push_back ( uOperand );
			if ( ( ++pDoc )->m_uDocid == DOCID_MAX )
			{
				m_dEnded.push_back ( uOperand );
				m_tNextDocs.RemoveTop ();
			}
			else
				m_tNextDocs.ReplaceTop ( { pDoc->m_uDocid, uOperand } );
		}
	}
	m_dFirstOwner[iDocs] = m_dOwners.size ();
	return ReturnDocsChunk ( iDocs );
}

void ExtManyOr_c::FindHits ( int iDoc )
{
	m_dFound.clear ();
	m_uRead = 0;
	ExtDoc_t dWanted[2];
	dWanted[0].m_uDocid = m_dDocs[iDoc].m_uDocid;
	dWanted[1].m_uDocid = DOCID_MAX;
	for ( size_t i = m_dFirstOwner[iDoc]; i < m_dFirstOwner[iDoc + 1]; i++ )
		while ( const ExtHit_t * pHit = m_dOperands[m_dOwners[i]].m_pNode->GetHitsChunk ( dWanted ) )
			for ( ; pHit->m_uDocid != DOCID_MAX; pHit++ )
				m_dFound.push_back ( *pHit );
	// Equal hits stay in the order of the operands, since m_dOwners has them so.
	std::stable_sort ( m_dFound.begin (), m_dFound.end (),
		[] ( const ExtHit_t & a, const ExtHit_t & b )
		{
			return HitWithField ( a ) != HitWithField ( b ) ? HitWithField ( a ) < HitWithField ( b )
															: a.m_uQuerypos < b.m_uQuerypos;
		} );
}

const ExtHit_t * ExtManyOr_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	return ReadHitsChunk (
		pDocs, m_tHitDoc, [this] ( int iDoc ) { FindHits ( iDoc ); },
		[this] ( uint64_t, int & iHits )
		{
			while ( iHits < m_iMaxChunk && m_uRead < m_dFound.size () )
				m_dHits[iHits++] = m_dFound[m_uRead++];
			return m_uRead == m_dFound.size ();
		} );
}
