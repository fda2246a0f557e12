#include "rt/rt_posting_readers.h"

#include "rt/rt_expansion.h"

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
		ReadWord ( tView, *pWord );
	return true;
}

bool RtQword_t::Setup ( const RtQwordSetup_t & tSetup )
{
	const auto & dSegments = tSetup.m_tGuard.m_dRamSegs;
	if ( tSetup.m_iSegment >= 0 )
		return Setup ( dSegments[tSetup.m_iSegment], tSetup.m_tFormat, true );
	m_iDocs = m_iHits = 0;
	bool bFound = dSegments.IsEmpty ();
	for ( const RtSegmentView_t & tView : dSegments )
		bFound |= Setup ( tView, tSetup.m_tFormat, false );
	return bFound;
}

void RtQword_t::ReadWord ( const RtSegmentView_t & tView, const RtWord_t & tWord )
{
	m_pView = &tView;
	m_tDocs = RtDocReader_t ( *tView.m_pSegment, tWord );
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

RtQwordPayload_t::RtQwordPayload_t ( const RtSubstringPayload_t & tPayload ) : m_tPayload ( tPayload )
{
	m_iDocs = tPayload.m_iTotalDocs;
	m_iHits = tPayload.m_iTotalHits;
}

bool RtQwordPayload_t::Setup ( const RtQwordSetup_t & tSetup )
{
	m_pSetup = &tSetup;
	const bool bAll = tSetup.m_iSegment < 0;
	m_iSegment = bAll ? 0 : tSetup.m_iSegment;
	m_iLastSegment = bAll ? m_tPayload.m_dSegments.GetLength () - 1 : m_iSegment;
	m_iNext = 0;
	return OpenNext ();
}

bool RtQwordPayload_t::OpenNext ()
{
	for ( ; m_iSegment <= m_iLastSegment; m_iSegment++, m_iNext = 0 )
	{
		const auto & dDoclists = m_tPayload.m_dSegments[m_iSegment];
		if ( m_iNext == dDoclists.GetLength () )
			continue;
		RtWord_t tWord;
		tWord.m_uDoclistPos = dDoclists[m_iNext].m_uPos;
		tWord.m_uDocCount = dDoclists[m_iNext++].m_uDocs;
		ReadWord ( m_pSetup->m_tGuard.m_dRamSegs[m_iSegment], tWord );
		return true;
	}
	return false;
}

const CVexMatch & RtQwordPayload_t::GetNextDoc ( uint32_t * pInlineDocinfo )
{
	while ( true )
	{
		const CVexMatch & tMatch = RtQword_t::GetNextDoc ( pInlineDocinfo );
		if ( tMatch.m_uDocID || !OpenNext () )
			return tMatch;
	}
}

IVexQword * RtQwordSetup_t::QwordSpawn ( const XQKeyword_t & tWord ) const
{
	IVexQword * pQword = tWord.m_pPayload
							 ? new RtQwordPayload_t ( static_cast<const RtSubstringPayload_t &> ( *tWord.m_pPayload ) )
							 : new RtQword_t;
	pQword->m_bExcluded = tWord.m_bExcluded;
	return pQword;
}
