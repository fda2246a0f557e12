// One document of an operand after the other, and the hits of each.

#pragma once

#include "match/eval_node.h"
#include "text/word_hit.h"

/// Where words stand, whether or not they end their field.
inline uint32_t HitWithField ( const ExtHit_t & tHit )
{
	return tHit.m_uHitpos & ~HitPos::END_FLAG;
}

/// Walks the documents of an operand one by one. Only hits that are asked for are read.
class OperandReader_c
{
public:
	explicit OperandReader_c ( ExtNode_i * pNode ) : m_pNode ( pNode ) {}

	/// Owned.
	ExtNode_i & Node () const { return *m_pNode; }
	void Reset ( const IVexQwordSetup & tSetup )
	{
		m_pNode->Reset ( tSetup );
		m_pDoc = nullptr;
		m_bEnd = false;
	}

	/// The current document; null at the end.
	const ExtDoc_t * GetDoc ()
	{
		if ( !m_pDoc && !m_bEnd )
			NextChunk ();
		return m_pDoc;
	}
	void NextDoc ()
	{
		if ( GetDoc () && ( ++m_pDoc )->m_uDocid == DOCID_MAX )
			m_pDoc = nullptr;
		m_bHits = false;
	}
	/// Null behind the last one of the current chunk.
	const ExtDoc_t * NextDocOfChunk ()
	{
		m_bHits = false;
		if ( ( ++m_pDoc )->m_uDocid == DOCID_MAX )
			m_pDoc = nullptr;
		return m_pDoc;
	}
	/// To the first document that is not below the id.
	const ExtDoc_t * SkipTo ( uint64_t uDocid )
	{
		while ( !m_bEnd )
		{
			if ( !m_pDoc )
			{
				m_pNode->HintDocid ( uDocid );
				NextChunk ();
				continue;
			}
			if ( m_pDoc->m_uDocid >= uDocid )
				return m_pDoc;
			NextDoc ();
		}
		return nullptr;
	}

	/// The current hit of the current document; null behind the last one.
	const ExtHit_t * GetHit ()
	{
		if ( !m_bHits )
		{
			m_bHits = true;
			m_dWanted[0] = *m_pDoc;
			m_dWanted[1].m_uDocid = DOCID_MAX;
			m_pHit = m_pNode->GetHitsChunk ( m_dWanted );
		}
		else if ( m_pHit && m_pHit->m_uDocid == DOCID_MAX )
			m_pHit = m_pNode->GetHitsChunk ( m_dWanted );
		return m_pHit;
	}
	/// Only after GetHit() gave one.
	void NextHit () { m_pHit++; }

private:
	std::unique_ptr<ExtNode_i> m_pNode;
	const ExtDoc_t * m_pDoc = nullptr;
	const ExtHit_t * m_pHit = nullptr;
	bool m_bEnd = false;
	bool m_bHits = false; ///< the hits of the current document are being read
	ExtDoc_t m_dWanted[2];

	void NextChunk ()
	{
		m_pDoc = m_pNode->GetDocsChunk ();
		m_bEnd = !m_pDoc;
		m_bHits = false;
	}
};
