#include "rt/rt_posting_readers.h"

#include <algorithm>

const RtSegment_t RtQword_t::EMPTY ( -1 );

/// The last block whose first word does not come behind the one sought.
static int FindBlock ( const RtSegment_t & tSegment, const CVexString & sWord, uint64_t uWordID, bool bKeywords )
{
	const vex::Vector_T<RtWordCheckpoint_t> & dBlocks = tSegment.m_dCheckpointList;
	auto fnBehind = [&] ( uint64_t uID, const RtWordCheckpoint_t & tBlock )
	{
		if ( !bKeywords )
			return uID < tBlock.m_uWordKey;
		const uint8_t * sFirst = tSegment.m_dCheckpointText.Begin () + tBlock.m_uWordKey;
		return strcmp ( sWord.cstr (), reinterpret_cast<const char *> ( sFirst ) ) < 0;
	};
	return int ( std::upper_bound ( dBlocks.begin (), dBlocks.end (), uWordID, fnBehind ) - dBlocks.begin () );
}

bool RtQword_t::Setup ( const RtSegmentView_t & tView, const SegmentFormat_t & tFormat, bool bRead )
{
	const RtSegment_t & tSegment = *tView.m_pSegment;
	if ( bRead )
	{
		m_pView = &tView;
		m_tDocs = RtDocReader_t ( EMPTY, {} );
		m_tMatch.m_uDocID = 0;
	}
	if ( tFormat.m_bKeywords ? m_sDictWord.IsEmpty () || m_sDictWord.Length () > 255 : !m_uWordID )
		return false;
	uint8_t sSought[257];
	RtWord_t tSought;
	tSought.m_uWordKey = m_uWordID;
	if ( tFormat.m_bKeywords )
	{
		sSought[0] = uint8_t ( m_sDictWord.Length () );
		memcpy ( sSought + 1, m_sDictWord.cstr (), sSought[0] );
		tSought.m_sWord = sSought;
	}
	RtWordReader_t tWords ( tSegment, tFormat.m_bKeywords, tFormat.m_iCheckpointStep );
	tWords.SetBlock ( FindBlock ( tSegment, m_sDictWord, m_uWordID, tFormat.m_bKeywords ) );
	while ( const RtWord_t * pWord = tWords.UnzipWord () )
	{
		const int iOrder = vexCompareRtWords ( *pWord, tSought, tFormat.m_bKeywords );
		if ( iOrder < 0 )
			continue;
		if ( iOrder > 0 )
			return false;
		m_iDocs += int ( pWord->m_uDocCount );
		m_iHits += int ( pWord->m_uHitCount );
		if ( bRead )
			m_tDocs = RtDocReader_t ( tSegment, *pWord );
		return true;
	}
	return false;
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
