#include "match/many_or_node.h"

#include "base/checksum.h"
#include "match/operand_reader.h"

#include <algorithm>

ExtManyOr_c::ExtManyOr_c ( const ExtOperands_t & dOperands, const IVexQwordSetup & tSetup )
{
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	for ( ExtNode_i * pOperand : dOperands )
	{
		m_iAtomPos = vexJoinAtomPos ( *this, *pOperand );
		m_dEnded.push_back ( uint32_t ( m_dOperands.size () ) );
		m_dOperands.emplace_back ().m_pNode.reset ( pOperand );
	}
	AllocDocinfo ( tSetup );
}

void ExtManyOr_c::Reset ( const IVexQwordSetup & tSetup )
{
	m_tNextDocs.Reset ();
	m_dEnded.clear ();
	for ( Operand_t & tOperand : m_dOperands )
	{
		tOperand.m_pNode->Reset ( tSetup );
		m_dEnded.push_back ( uint32_t ( m_dEnded.size () ) );
	}
}

void ExtManyOr_c::HintDocid ( uint64_t uMinID )
{
	for ( Operand_t & tOperand : m_dOperands )
		tOperand.m_pNode->HintDocid ( uMinID );
}

const ExtDoc_t * ExtManyOr_c::GetDocsChunk ()
{
	for ( uint32_t uOperand : m_dEnded )
		if ( const ExtDoc_t * pDoc = m_dOperands[uOperand].m_pNode->GetDocsChunk () )
		{
			m_dOperands[uOperand].m_pDoc = pDoc;
			m_tNextDocs.Add ( { pDoc->m_uDocid, uOperand } );
		}
	m_dEnded.clear ();
	m_dOwners.clear ();
	m_tHitDoc = {};

	int iDocs = 0;
	for ( ; iDocs < m_iMaxChunk && m_dEnded.empty () && !m_tNextDocs.IsEmpty (); iDocs++ )
	{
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

int ExtManyOr_c::GetQwords ( ExtQwordsHash_t & hQwords )
{
	int iMax = -1;
	for ( Operand_t & tOperand : m_dOperands )
		iMax = std::max ( iMax, tOperand.m_pNode->GetQwords ( hQwords ) );
	return iMax;
}

void ExtManyOr_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	for ( Operand_t & tOperand : m_dOperands )
		tOperand.m_pNode->SetQwordsIDF ( hQwords );
}

void ExtManyOr_c::GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const
{
	for ( const Operand_t & tOperand : m_dOperands )
		tOperand.m_pNode->GetTerms ( hQwords, dTerms );
}

bool ExtManyOr_c::GotHitless ()
{
	return std::any_of ( m_dOperands.begin (), m_dOperands.end (),
		[] ( const Operand_t & tOperand ) { return tOperand.m_pNode->GotHitless (); } );
}

uint64_t ExtManyOr_c::GetWordID () const
{
	uint64_t uHash = VEX_FNV64_SEED;
	for ( const Operand_t & tOperand : m_dOperands )
	{
		const uint64_t uWord = tOperand.m_pNode->GetWordID ();
		uHash = vexFNV64 ( &uWord, sizeof ( uWord ), uHash );
	}
	return uHash;
}

void ExtManyOr_c::DebugDump ( int iLevel )
{
	DebugDumpName ( "ExtManyOr", iLevel );
	for ( Operand_t & tOperand : m_dOperands )
		tOperand.m_pNode->DebugDump ( iLevel + 1 );
}
