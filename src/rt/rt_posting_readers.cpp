#include "rt/rt_posting_readers.h"

const RtSegment_t RtQword_t::EMPTY ( -1 );

bool RtQword_t::Setup ( const RtSegmentView_t & tView, const SegmentFormat_t & tFormat, bool bRead )
{
	const RtSegment_t & tSegment = *tView.m_pSegment;
	if ( bRead )
	{
		m_pView = &tView;
		m_tDocs = RtDocReader_t ( EMPTY, {} );
		m_tMatch.m_uDocID = 0;
	}
	RtWordReader_t tWords ( tSegment, tFormat.m_bKeywords, tFormat.m_iCheckpointStep );
	const RtWord_t * pWord = tWords.FindWord ( m_sDictWord.View (), m_uWordID );
	if ( !pWord )
		return false;
	m_iDocs += int ( pWord->m_uDocCount );
	m_iHits += int ( pWord->m_uHitCount );
	if ( bRead )
		m_tDocs = RtDocReader_t ( tSegment, *pWord );
	return true;
}

const CVexMatch & RtQword_t::GetNextDoc ( uint32_t * )
{
	const RtDoc_t * pDoc = m_tDocs.UnzipDoc ();
	while (
		pDoc && !m_pView->m_pKilledIds->m_dIds.IsEmpty () && m_pView->m_pKilledIds->Contains ( pDoc->m_uDocumentId ) )
		pDoc = m_tDocs.UnzipDoc ();
	m_tMatch.m_uDocID = pDoc ? pDoc->m_uDocumentId : 0;
	if ( !pDoc )
		return m_tMatch;
	m_dQwordFields.UnsetAll ();
	m_dQwordFields.m_dMask[0] = pDoc->m_uFieldMask;
	m_uMatchHits = pDoc->m_uHitCount;
	m_iHitlistPos = int64_t ( uint64_t ( pDoc->m_uHitCount ) << 32 | pDoc->m_uHitData );
	m_bAllFieldsKnown = false;
	return m_tMatch;
}

void RtQword_t::SeekHitlist ( int64_t iPos )
{
	RtDoc_t tDoc;
	tDoc.m_uHitCount = uint32_t ( uint64_t ( iPos ) >> 32 );
	tDoc.m_uHitData = uint32_t ( iPos );
	m_tHits.Seek ( m_pView ? *m_pView->m_pSegment : EMPTY, tDoc );
}

bool RtQwordSetup_t::QwordSetup ( IVexQword * pQword ) const
{
	RtQword_t & tQword = *static_cast<RtQword_t *> ( pQword );
	if ( m_iSegment >= 0 )
		return tQword.Setup ( m_tGuard.m_dRamSegs[m_iSegment], m_tFormat, true );
	tQword.m_iDocs = tQword.m_iHits = 0;
	bool bFound = m_tGuard.m_dRamSegs.IsEmpty ();
	for ( const RtSegmentView_t & tView : m_tGuard.m_dRamSegs )
		bFound |= tQword.Setup ( tView, m_tFormat, false );
	return bFound;
}
