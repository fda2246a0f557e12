/*
 * Evaluates a query over one document and reports each hit as a word position and a span.
 */
#include "match/hit_marker.h"

#include "match/eval_node.h"
#include "text/word_hit.h"

CVexHitMarker::CVexHitMarker ( ExtNode_i * pRoot ) : m_pRoot ( pRoot ) {}

CVexHitMarker::~CVexHitMarker () = default;

CVexHitMarker * CVexHitMarker::Create ( const XQNode_t * pRoot, const IVexQwordSetup & tSetup )
{
	ExtNode_i * pNode = pRoot ? ExtNode_i::Create ( pRoot, TreeArgs_t{ tSetup } ) : nullptr;
	return pRoot && !pNode ? nullptr : new CVexHitMarker ( pNode );
}

void CVexHitMarker::Mark ( vex::Vector_T<VexHitMark_t> & dMarks )
{
	const ExtDoc_t * pDocs = m_pRoot ? m_pRoot->GetDocsChunk () : nullptr;
	// One chunk of documents is enough for a single document, but its hits may fill several, each
	// ended by DOCID_MAX.
	while ( const ExtHit_t * pHit = pDocs ? m_pRoot->GetHitsChunk ( pDocs ) : nullptr )
		for ( ; pHit->m_uDocid != DOCID_MAX; pHit++ )
			dMarks.Add ( { HitPos::GetPos ( pHit->m_uHitpos ), pHit->m_uMatchlen } );
}
