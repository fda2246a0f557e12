#include "match/posting_reader.h"

#include "text/word_hit.h"

void IVexQword::CollectHitMask ()
{
	if ( m_bAllFieldsKnown )
		return;
	SeekHitlist ( m_iHitlistPos );
	while ( uint32_t uHit = GetNextHit () )
		m_dQwordFields.Set ( HitPos::GetField ( uHit ) );
	m_bAllFieldsKnown = true;
}

int IVexQword::ReadDocs ( ExtDoc_t * pDocs, int iWanted, uint32_t uFields, float fIDF )
{
	return vexReadDocs (
		*this, pDocs, iWanted, uFields, fIDF, [this] () -> const CVexMatch & { return GetNextDoc ( nullptr ); } );
}

void IVexQword::Reset ()
{
	m_iDocs = 0;
	m_iHits = 0;
	m_dQwordFields.UnsetAll ();
	m_bAllFieldsKnown = false;
	m_uMatchHits = 0;
	m_iHitlistPos = 0;
}
