#include "match/subtree_cache.h"

#include "match/posting_reader.h"
#include "query/fulltext/query_tree.h"
#include "query/query_context.h"

#include <algorithm>

/// The documents and hits of one part.
class NodeCacheContainer_t
{
public:
	bool m_bStateOk = true;
	bool m_bFilled = false;
	int m_iAtomPos = 0; ///< of the node that filled it
	vex::Vector_T<ExtDoc_t> m_dDocs;
	vex::Vector_T<ExtHit_t> m_dHits;
	CVexQueryNodeCache * m_pOwner = nullptr;

	ExtNode_i * CreateCachedWrapper ( ExtNode_i * pNode, const XQNode_t & tQueryNode, const TreeArgs_t & tArgs );
	/// Reads the node to its end, unless that is more than may be kept. The node starts anew afterwards.
	void WarmupCache ( ExtNode_i & tNode, float fScale, const IVexQwordSetup & tSetup );
	void Release ()
	{
		if ( --m_iUsers <= 0 )
			Invalidate ();
	}

private:
	int m_iUsers = 0;
	uint32_t m_uFlags = 0; ///< of the queries that may share it
	vex::Vector_T<uint32_t> m_dRows;

	bool Fill ( ExtNode_i & tNode, float fScale, const IVexQwordSetup & tSetup );
	void Invalidate ();
};

/// A part of the tree that reads from its cell. From its own nodes when the cell could not be filled, or when one of
/// its words comes elsewhere in the query, too, and has its weight or boost from there: then the part weighs other than
/// alone.
class ExtNodeCached_t final : public ExtNode_i
{
public:
	ExtNodeCached_t ( ExtNode_i * pNode, NodeCacheContainer_t & tCell, const IVexQwordSetup & tSetup )
		: ExtNode_i ( tSetup ), m_pNode ( pNode ), m_tCell ( tCell ), m_pSetup ( &tSetup )
	{
		m_iAtomPos = pNode->m_iAtomPos;
	}
	~ExtNodeCached_t () override { m_tCell.Release (); }

	void Reset ( const IVexQwordSetup & tSetup ) override
	{
		m_pNode->Reset ( tSetup );
		m_iDoc = m_iHit = 0;
	}
	void HintDocid ( uint64_t uMinID ) override
	{
		if ( !ReadsCell () )
			m_pNode->HintDocid ( uMinID );
	}
	const ExtDoc_t * GetDocsChunk () override;
	const ExtHit_t * GetHitsChunk ( const ExtDoc_t * pDocs ) override;
	int GetQwords ( ExtQwordsHash_t & hQwords ) override;
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	void GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const override
	{
		m_pNode->GetTerms ( hQwords, dTerms );
	}
	bool GotHitless () override { return m_pNode->GotHitless (); }
	/// Decides the order of operands, which must be that of a search without a cache.
	int GetDocsCount () override { return m_pNode->GetDocsCount (); }
	uint64_t GetWordID () const override { return m_pNode->GetWordID (); }

private:
	std::unique_ptr<ExtNode_i> m_pNode;
	NodeCacheContainer_t & m_tCell;
	const IVexQwordSetup * m_pSetup; ///< null when the weights are known
	ExtQwordsHash_t m_hOwnQwords;
	bool m_bOwnKnown = false;
	bool m_bRepeatsWords = false;
	float m_fScale = 1.0f;
	int64_t m_iDoc = 0;
	int64_t m_iHit = 0;

	bool ReadsCell () const { return m_tCell.m_bStateOk && !m_bRepeatsWords; }
};

/// What makes equal parts weigh or look different.
static uint32_t GetFlags ( const TreeArgs_t & tArgs )
{
	const CVexQuery & tQuery = tArgs.m_tSetup.m_pCtx->m_tQuery;
	return uint32_t ( tQuery.m_bGlobalIDF ) | uint32_t ( tQuery.m_bPlainIDF ) << 1 |
		   uint32_t ( tQuery.m_bNormalizedTFIDF ) << 2 | uint32_t ( tArgs.m_bQposMask ) << 3;
}

ExtNode_i * NodeCacheContainer_t::CreateCachedWrapper (
	ExtNode_i * pNode, const XQNode_t & tQueryNode, const TreeArgs_t & tArgs )
{
	const uint32_t uFlags = GetFlags ( tArgs );
	if ( !m_bStateOk || ( m_iUsers && uFlags != m_uFlags ) )
		return pNode;
	m_uFlags = uFlags;
	if ( !m_bFilled )
		m_iUsers = tQueryNode.m_iCounter;
	return new ExtNodeCached_t ( pNode, *this, tArgs.m_tSetup );
}

bool NodeCacheContainer_t::Fill ( ExtNode_i & tNode, float fScale, const IVexQwordSetup & tSetup )
{
	const int iStride = std::max ( tSetup.m_iInlineRowitems, 0 );
	while ( const ExtDoc_t * pDocs = tNode.GetDocsChunk () )
	{
		for ( const ExtDoc_t * pDoc = pDocs; pDoc->m_uDocid != DOCID_MAX; pDoc++ )
		{
			m_dDocs.Add ( *pDoc ).m_fTFIDF *= fScale;
			if ( iStride && pDoc->m_pDocinfo )
				m_dRows.Append ( { pDoc->m_pDocinfo, iStride } );
			m_pOwner->m_iMaxDocs--;
		}
		while ( const ExtHit_t * pHit = tNode.GetHitsChunk ( pDocs ) )
			for ( ; pHit->m_uDocid != DOCID_MAX; pHit++ )
			{
				m_dHits.Add ( *pHit );
				m_pOwner->m_iMaxHits--;
			}
		if ( m_pOwner->m_iMaxDocs < 0 || m_pOwner->m_iMaxHits < 0 )
			return false;
	}
	// cut short, it is no answer for others
	if ( tSetup.m_pLimits->IsStopped () )
		return false;
	int64_t iRow = 0;
	for ( ExtDoc_t & tDoc : m_dDocs )
		if ( tDoc.m_pDocinfo )
		{
			tDoc.m_pDocinfo = m_dRows.Begin () + iRow;
			iRow += iStride;
		}
	return true;
}

void NodeCacheContainer_t::WarmupCache ( ExtNode_i & tNode, float fScale, const IVexQwordSetup & tSetup )
{
	m_iAtomPos = tNode.m_iAtomPos;
	m_bFilled = Fill ( tNode, fScale, tSetup );
	if ( !m_bFilled )
		Invalidate ();
	tNode.Reset ( tSetup );
}

void NodeCacheContainer_t::Invalidate ()
{
	m_pOwner->m_iMaxDocs += int ( m_dDocs.GetLength () );
	m_pOwner->m_iMaxHits += int ( m_dHits.GetLength () );
	m_dDocs.Reset ();
	m_dHits.Reset ();
	m_dRows.Reset ();
	m_bStateOk = false;
}

int ExtNodeCached_t::GetQwords ( ExtQwordsHash_t & hQwords )
{
	// once, for the parts within this one do the same: each level would double the work
	if ( !std::exchange ( m_bOwnKnown, true ) )
		m_pNode->GetQwords ( m_hOwnQwords );
	for ( const auto & tOwn : m_hOwnQwords )
		if ( const ExtQword_t * pEarlier = hQwords ( tOwn.m_tKey ) )
			m_bRepeatsWords |= !pEarlier->m_bExcluded;
	return m_pNode->GetQwords ( hQwords );
}

void ExtNodeCached_t::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	m_pNode->SetQwordsIDF ( hQwords );
	if ( !m_pSetup )
		return;
	for ( const auto & tOwn : m_hOwnQwords )
		m_bRepeatsWords |= hQwords ( tOwn.m_tKey )->m_fBoost != tOwn.m_tValue.m_fBoost;
	// weights are kept as if the part were the whole query
	if ( m_pSetup->m_pCtx->m_tQuery.m_bNormalizedTFIDF )
		m_fScale = float ( hQwords.GetLength () );
	if ( !m_tCell.m_bFilled && ReadsCell () )
		m_tCell.WarmupCache ( *m_pNode, m_fScale, *m_pSetup );
	m_pSetup = nullptr;
}

const ExtDoc_t * ExtNodeCached_t::GetDocsChunk ()
{
	if ( !ReadsCell () )
		return m_pNode->GetDocsChunk ();
	if ( m_tLimits.MustStop ( false ) )
		return nullptr;
	int iDocs = 0;
	while ( iDocs < m_iMaxChunk && m_iDoc < m_tCell.m_dDocs.GetLength () )
	{
		m_dDocs[iDocs] = m_tCell.m_dDocs[m_iDoc++];
		m_dDocs[iDocs++].m_fTFIDF /= m_fScale;
	}
	return ReturnDocsChunk ( iDocs );
}

const ExtHit_t * ExtNodeCached_t::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	if ( !ReadsCell () )
		return m_pNode->GetHitsChunk ( pDocs );
	if ( !pDocs )
		return nullptr;
	const vex::Vector_T<ExtHit_t> & dHits = m_tCell.m_dHits;
	int iHits = 0;
	while ( iHits < m_iMaxChunk && m_iHit < dHits.GetLength () )
	{
		const ExtHit_t & tHit = dHits[m_iHit];
		while ( pDocs->m_uDocid < tHit.m_uDocid )
			pDocs++;
		if ( pDocs->m_uDocid == DOCID_MAX )
			break;
		if ( tHit.m_uDocid < pDocs->m_uDocid )
		{
			m_iHit = std::lower_bound ( dHits.begin () + m_iHit, dHits.end (), pDocs->m_uDocid,
						 [] ( const ExtHit_t & tOther, uint64_t uDocid ) { return tOther.m_uDocid < uDocid; } ) -
					 dHits.begin ();
			continue;
		}
		m_dHits[iHits] = tHit;
		m_dHits[iHits++].m_uQuerypos = uint16_t ( tHit.m_uQuerypos + m_iAtomPos - m_tCell.m_iAtomPos );
		m_iHit++;
	}
	return ReturnHitsChunk ( iHits );
}

CVexQueryNodeCache::CVexQueryNodeCache ( int iCells, int iMaxDocsBytes, int iMaxHitsBytes )
	: m_iCells ( iMaxDocsBytes > 0 && iMaxHitsBytes > 0 ? std::max ( iCells, 0 ) : 0 ),
	  m_iMaxDocs ( iMaxDocsBytes / int ( sizeof ( ExtDoc_t ) ) ),
	  m_iMaxHits ( iMaxHitsBytes / int ( sizeof ( ExtHit_t ) ) )
{
	if ( m_iCells )
		m_dCells.reset ( new NodeCacheContainer_t[m_iCells] );
	for ( int i = 0; i < m_iCells; i++ )
		m_dCells[i].m_pOwner = this;
}

CVexQueryNodeCache::~CVexQueryNodeCache () = default;

ExtNode_i * CVexQueryNodeCache::CreateProxy ( ExtNode_i * pNode, const XQNode_t & tQueryNode, const TreeArgs_t & tArgs )
{
	if ( m_iMaxDocs < 1 || m_iMaxHits < 1 || tQueryNode.m_iOrder < 0 || tQueryNode.m_iOrder >= m_iCells )
		return pNode;
	return m_dCells[tQueryNode.m_iOrder].CreateCachedWrapper ( pNode, tQueryNode, tArgs );
}
