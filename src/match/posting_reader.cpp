/*
 * Default ways to read a word's documents and hits, built on the virtual GetNextDoc(),
 * SeekHitlist() and GetNextHit(), so that a reader need only override them where it has a faster
 * path.
 */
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

int IVexQword::KeepDocs ( ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept )
{
	return KeepDocsT ( pDocs, iDocs, uFields, fIDF, pKept,
		[this] ( uint64_t uFrom )
		{
			// The hint may do nothing, so the loop still steps over earlier documents itself.
			HintDocid ( uFrom );
			uint64_t uDocid;
			do
				uDocid = GetNextDoc ( nullptr ).m_uDocID;
			while ( uDocid && uDocid < uFrom );
			return uDocid;
		} );
}

void IVexQword::ReadHits ( int64_t iPos, vex::Vector_T<uint32_t> & dHits )
{
	SeekHitlist ( iPos );
	while ( const uint32_t uHit = GetNextHit () )
		dHits.Add ( uHit );
}

void IVexQword::Reset ()
{
	m_iDocs = 0;
	m_iHits = 0;
	m_dQwordFields.UnsetAll ();
	m_bAllFieldsKnown = false;
	m_uMatchHits = 0;
	m_iHitlistPos = 0;
	// Lets KeepDocs() seek again from the first document.
	m_uKeepDocid = 0;
}
