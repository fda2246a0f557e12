/*
 * Joins the ascending documents of two operands by moving one cursor through each operand's
 * current chunk, and merges their hits by place on demand. A null cursor means that this operand's
 * next chunk has to be fetched. Operands give hits for their last chunk only, so a joined chunk
 * ends early rather than let an operand go on while its documents are in it. The cursors carry
 * over to the next call, so hits must be read before more documents are asked for.
 */
#include "match/boolean_nodes.h"

#include "match/operand_reader.h"
#include "match/posting_reader.h"

ExtTwofer_c::ExtTwofer_c ( ExtNode_i * pLeft, ExtNode_i * pRight, const IVexQwordSetup & tSetup )
	: ExtOperator_c ( tSetup ), m_pLeft ( pLeft ), m_pRight ( pRight )
{
	m_iAtomPos = vexJoinAtomPos ( *pLeft, *pRight );
	AllocDocinfo ( tSetup );
}

void ExtTwofer_c::Reset ( const IVexQwordSetup & tSetup )
{
	m_pLeft->Reset ( tSetup );
	m_pRight->Reset ( tSetup );
	m_pLeftDoc = m_pRightDoc = nullptr;
	m_uListDocid = 0;
	m_tLeftHits.Start ();
	m_tRightHits.Start ();
}

void ExtTwofer_c::HintDocid ( uint64_t uMinID )
{
	// What is left of the operand's chunk is used up first. Only when nothing in it reaches uMinID
	// does the operand itself get the hint.
	m_pLeftDoc = vexSkipDocs ( m_pLeftDoc, uMinID );
	if ( !m_pLeftDoc )
		m_pLeft->HintDocid ( uMinID );
	m_pRightDoc = vexSkipDocs ( m_pRightDoc, uMinID );
	if ( !m_pRightDoc )
		m_pRight->HintDocid ( uMinID );
}

bool ExtTwofer_c::IsNewList ( const ExtDoc_t * pDocs )
{
	// A list is told by its first document. Later lists for a chunk begin further on, so the same
	// id again means that the caller goes on reading, and the streams must keep their places.
	if ( pDocs->m_uDocid == m_uListDocid )
		return false;
	m_uListDocid = pDocs->m_uDocid;
	m_tLeftHits.Start ();
	m_tRightHits.Start ();
	return true;
}

static bool IsBefore ( const ExtHit_t & tLeft, const ExtHit_t & tRight )
{
	if ( tLeft.m_uDocid != tRight.m_uDocid )
		return tLeft.m_uDocid < tRight.m_uDocid;
	const uint32_t uLeft = HitWithField ( tLeft );
	const uint32_t uRight = HitWithField ( tRight );
	return uLeft != uRight ? uLeft < uRight : tLeft.m_uQuerypos <= tRight.m_uQuerypos;
}

const ExtHit_t * ExtTwofer_c::MergeHits ( const ExtDoc_t * pLeftDocs, const ExtDoc_t * pRightDocs )
{
	int iHits = 0;
	while ( iHits < m_iMaxChunk )
	{
		const ExtHit_t * pLeft = m_tLeftHits.Get ( *m_pLeft, pLeftDocs );
		const ExtHit_t * pRight = m_tRightHits.Get ( *m_pRight, pRightDocs );
		if ( !pLeft && !pRight )
			break;
		const bool bLeft = !pRight || ( pLeft && IsBefore ( *pLeft, *pRight ) );
		ExtHit_t & tHit = m_dHits[iHits++] = bLeft ? *pLeft : *pRight;
		// 0 leaves the number that the hit brought along.
		if ( const uint16_t uNodepos = bLeft ? m_uLeftNodepos : m_uRightNodepos )
			tHit.m_uNodepos = uNodepos;
		( bLeft ? m_tLeftHits : m_tRightHits ).Next ();
	}
	return ReturnHitsChunk ( iHits );
}

/// The chunk ends where an operand's does: hits of its documents can't be had later.
const ExtDoc_t * ExtAnd_c::GetDocsChunk ()
{
	int iDocs = 0;
	while ( !iDocs )
	{
		if ( !m_pLeftDoc )
		{
			// The operand that already has a document tells the other where to begin, so ids that
			// can't be common are jumped over.
			if ( m_pRightDoc )
				m_pLeft->HintDocid ( m_pRightDoc->m_uDocid );
			m_pLeftDoc = m_pLeft->GetDocsChunk ();
		}
		if ( !m_pRightDoc )
		{
			if ( m_pLeftDoc )
				m_pRight->HintDocid ( m_pLeftDoc->m_uDocid );
			m_pRightDoc = m_pRight->GetDocsChunk ();
		}
		if ( !m_pLeftDoc || !m_pRightDoc )
		{
			m_pLeftDoc = m_pRightDoc = nullptr;
			return nullptr;
		}

		const ExtDoc_t * pLeft = m_pLeftDoc;
		const ExtDoc_t * pRight = m_pRightDoc;
		// Whichever side is behind moves: 3, 5, 9 and 5, 7, 9 give 5 and 9. When one side reaches
		// its mark, the other stays where it is for the next round or call.
		while ( iDocs < m_iMaxChunk && pLeft->m_uDocid != DOCID_MAX && pRight->m_uDocid != DOCID_MAX )
		{
			if ( pLeft->m_uDocid != pRight->m_uDocid )
			{
				( pLeft->m_uDocid < pRight->m_uDocid ? pLeft : pRight )++;
				continue;
			}
			ExtDoc_t & tDoc = CopyDoc ( iDocs++, *pLeft );
			tDoc.m_uHitlistOffset = UINT64_MAX;
			tDoc.m_uDocFields |= pRight->m_uDocFields;
			tDoc.m_fTFIDF += pRight->m_fTFIDF;
			pLeft++;
			pRight++;
		}
		m_pLeftDoc = pLeft->m_uDocid == DOCID_MAX ? nullptr : pLeft;
		m_pRightDoc = pRight->m_uDocid == DOCID_MAX ? nullptr : pRight;
	}
	return ReturnDocsChunk ( iDocs );
}

const ExtHit_t * ExtAnd_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	if ( !pDocs )
		return nullptr;
	IsNewList ( pDocs );
	return MergeHits ( pDocs, pDocs );
}

const ExtDoc_t * ExtOr_c::GetDocsChunk ()
{
	m_iListed = 0;
	int iDocs = 0;
	uint8_t uUsed = 0; // who has documents in this chunk, and must not go on to the next one
	while ( iDocs < m_iMaxChunk )
	{
		if ( !m_pLeftDoc )
		{
			// Left chunk 1, 4 and right chunk 2, 9 give 1, 2, 4. Then the left one is used up but
			// has documents here, so the chunk ends and 9 waits for the next call.
			if ( uUsed & LEFT )
				break;
			m_pLeftDoc = m_pLeft->GetDocsChunk ();
		}
		if ( !m_pRightDoc )
		{
			if ( uUsed & RIGHT )
				break;
			m_pRightDoc = m_pRight->GetDocsChunk ();
		}
		if ( !m_pLeftDoc && !m_pRightDoc )
			break;

		// A side that has ended counts as DOCID_MAX, so the other one goes alone. Equal ids set
		// both bits and become one document.
		const uint64_t uLeft = m_pLeftDoc ? m_pLeftDoc->m_uDocid : DOCID_MAX;
		const uint64_t uRight = m_pRightDoc ? m_pRightDoc->m_uDocid : DOCID_MAX;
		const uint8_t uSides = ( uLeft <= uRight ? LEFT : 0 ) | ( uRight <= uLeft ? RIGHT : 0 );
		uUsed |= uSides;
		m_dSides[iDocs] = uSides;
		if ( m_dTaken )
			m_dTaken[size_t ( iDocs )] = {
				uSides & LEFT ? m_pLeftDoc : nullptr, uSides & RIGHT ? m_pRightDoc : nullptr };
		ExtDoc_t & tDoc = CopyDoc ( iDocs++, uSides & LEFT ? *m_pLeftDoc : *m_pRightDoc );
		if ( uSides == ( LEFT | RIGHT ) )
		{
			tDoc.m_uDocFields |= m_pRightDoc->m_uDocFields;
			// The right operand adds its parts to the running sum itself, since adding their
			// finished total could round differently.
			tDoc.m_fTFIDF =
				m_dTaken ? m_pRight->AddWeight ( tDoc.m_fTFIDF, *m_pRightDoc ) : tDoc.m_fTFIDF + m_pRightDoc->m_fTFIDF;
		}
		if ( uSides & LEFT && ( ++m_pLeftDoc )->m_uDocid == DOCID_MAX )
			m_pLeftDoc = nullptr;
		if ( uSides & RIGHT && ( ++m_pRightDoc )->m_uDocid == DOCID_MAX )
			m_pRightDoc = nullptr;
	}
	return ReturnDocsChunk ( iDocs );
}

/// The documents are still there: a chunk ends where an operand would have to go on.
float ExtOr_c::AddWeight ( float fSum, const ExtDoc_t & tDoc ) const
{
	if ( !m_dTaken )
		return ExtTwofer_c::AddWeight ( fSum, tDoc );
	// The place is worked out from the address, so tDoc has to be the element of m_dDocs itself
	// and not a copy.
	const Taken_t & tTaken = m_dTaken[size_t ( &tDoc - m_dDocs )];
	if ( tTaken.m_pLeft )
		fSum = m_pLeft->AddWeight ( fSum, *tTaken.m_pLeft );
	return tTaken.m_pRight ? m_pRight->AddWeight ( fSum, *tTaken.m_pRight ) : fSum;
}

const ExtHit_t * ExtOr_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	if ( !pDocs )
		return nullptr;
	if ( IsNewList ( pDocs ) )
	{
		// Splits the list by who reported each document: with 2 from the right and 4 from both,
		// the left is asked for 4 and the right for 2, 4. Later calls with this list use the same
		// two.
		int iLeft = 0;
		int iRight = 0;
		for ( ; pDocs->m_uDocid != DOCID_MAX; pDocs++ )
		{
			// Goes on from where the list before ended, so lists for one chunk must ascend. The
			// mark behind the last document stops it.
			while ( m_dDocs[m_iListed].m_uDocid < pDocs->m_uDocid )
				m_iListed++;
			if ( pDocs->m_uDocid != m_dDocs[m_iListed].m_uDocid )
				continue;
			if ( m_dSides[m_iListed] & LEFT )
				m_dLeftWanted[iLeft++].m_uDocid = pDocs->m_uDocid;
			if ( m_dSides[m_iListed] & RIGHT )
				m_dRightWanted[iRight++].m_uDocid = pDocs->m_uDocid;
		}
		m_dLeftWanted[iLeft].m_uDocid = m_dRightWanted[iRight].m_uDocid = DOCID_MAX;
	}
	return MergeHits ( m_dLeftWanted, m_dRightWanted );
}

void ExtMaybe_c::Reset ( const IVexQwordSetup & tSetup )
{
	ExtOr_c::Reset ( tSetup );
	// Else the right operand would not be asked again after the restart.
	m_bRightEnd = false;
}

/// The chunk ends where the right operand would have to go on but has documents in it.
const ExtDoc_t * ExtMaybe_c::GetDocsChunk ()
{
	m_iListed = 0;
	int iDocs = 0;
	bool bRightUsed = false;
	if ( !m_pLeftDoc )
		m_pLeftDoc = m_pLeft->GetDocsChunk ();
	while ( m_pLeftDoc && iDocs < m_iMaxChunk )
	{
		const uint64_t uDocid = m_pLeftDoc->m_uDocid;
		m_pRightDoc = vexSkipDocs ( m_pRightDoc, uDocid );
		if ( !m_pRightDoc && !m_bRightEnd )
		{
			if ( bRightUsed )
				break;
			m_pRight->HintDocid ( uDocid );
			m_pRightDoc = m_pRight->GetDocsChunk ();
			m_bRightEnd = !m_pRightDoc;
			continue;
		}

		// The attributes needn't be copied: all documents of this chunk come from one left chunk,
		// which stays until the next call.
		ExtDoc_t & tDoc = m_dDocs[iDocs] = *m_pLeftDoc;
		const bool bRight = m_pRightDoc && m_pRightDoc->m_uDocid == uDocid;
		m_dSides[iDocs++] = bRight ? LEFT | RIGHT : LEFT;
		if ( bRight )
		{
			bRightUsed = true;
			tDoc.m_uDocFields |= m_pRightDoc->m_uDocFields;
			tDoc.m_fTFIDF += m_pRightDoc->m_fTFIDF;
		}
		if ( ( ++m_pLeftDoc )->m_uDocid == DOCID_MAX )
		{
			m_pLeftDoc = nullptr;
			break;
		}
	}
	return ReturnDocsChunk ( iDocs );
}

void ExtAndNot_c::Reset ( const IVexQwordSetup & tSetup )
{
	m_bPassThrough = false;
	ExtTwofer_c::Reset ( tSetup );
}

const ExtDoc_t * ExtAndNot_c::GetDocsChunk ()
{
	int iDocs = 0;
	while ( iDocs < m_iMaxChunk )
	{
		if ( !m_pLeftDoc )
		{
			if ( iDocs )
				break;
			m_pLeftDoc = m_pLeft->GetDocsChunk ();
			// With nothing left to exclude, whole chunks of the left operand go through uncopied.
			// The cursor is cleared so that the next call fetches a new one.
			if ( !m_pLeftDoc || m_bPassThrough )
				return std::exchange ( m_pLeftDoc, nullptr );
		}
		const uint64_t uDocid = m_pLeftDoc->m_uDocid;
		while ( !m_bPassThrough && ( !m_pRightDoc || m_pRightDoc->m_uDocid < uDocid ) )
		{
			m_pRightDoc = vexSkipDocs ( m_pRightDoc, uDocid );
			if ( m_pRightDoc )
				continue;
			m_pRight->HintDocid ( uDocid );
			m_pRightDoc = m_pRight->GetDocsChunk ();
			// Cut short, it doesn't tell what it would have excluded. Parts of it may still give documents.
			if ( m_tLimits.IsStopped () )
			{
				m_pRightDoc = nullptr;
				return ReturnDocsChunk ( iDocs );
			}
			m_bPassThrough = !m_pRightDoc;
		}
		// Left 3, 5, 8 and right 5 give 3 and 8: for 8 the right operand has nothing more, which
		// sets m_bPassThrough, and its null cursor is not looked at.
		if ( m_bPassThrough || m_pRightDoc->m_uDocid != uDocid )
			CopyDoc ( iDocs++, *m_pLeftDoc );
		if ( ( ++m_pLeftDoc )->m_uDocid == DOCID_MAX )
			m_pLeftDoc = nullptr;
	}
	return ReturnDocsChunk ( iDocs );
}
