// For tests: all that a tree finds.

#pragma once

#include "match/test_memory_postings.h"

#include <bit>

/// All documents with their weights and hits; nobody asks for those of every third one. Takes over the node.
inline std::string vexFindAll ( ExtNode_i * pNode, bool bOneByOne )
{
	const std::unique_ptr<ExtNode_i> pRoot ( pNode );
	ExtQwordsHash_t hQwords;
	pRoot->GetQwords ( hQwords );
	for ( auto & tEntry : hQwords )
		tEntry.m_tValue.m_fIDF = 0.37f / float ( tEntry.m_tValue.m_iDocs + 1 );
	pRoot->SetQwordsIDF ( hQwords );
	std::map<uint64_t, std::string> hFound;
	while ( const ExtDoc_t * pDoc = pRoot->GetDocsChunk () )
	{
		std::vector<ExtDoc_t> dWanted;
		for ( ; pDoc->m_uDocid != DOCID_MAX; pDoc++ )
		{
			hFound[pDoc->m_uDocid] = "\n" + std::to_string ( pDoc->m_uDocid ) + " " +
									 std::to_string ( pDoc->m_uDocFields ) + " " +
									 std::to_string ( std::bit_cast<uint32_t> ( pDoc->m_fTFIDF ) ) + ":";
			if ( pDoc->m_uDocid % 3 )
				dWanted.push_back ( *pDoc );
		}
		const auto fnRead = [&] ( const ExtDoc_t * pWanted )
		{
			const ExtHit_t * pHit = pRoot->GetHitsChunk ( pWanted );
			for ( const ExtHit_t * p = pHit; p && p->m_uDocid != DOCID_MAX; p++ )
				hFound.at ( p->m_uDocid ) +=
					" " + std::to_string ( p->m_uHitpos ) + "q" + std::to_string ( p->m_uQuerypos );
			return pHit != nullptr;
		};
		if ( bOneByOne )
			for ( const ExtDoc_t & tWanted : dWanted )
			{
				// of some only the first hits
				const ExtDoc_t dOne[] = { tWanted, *pDoc };
				while ( fnRead ( dOne ) && tWanted.m_uDocid % 4 )
					;
			}
		else
		{
			dWanted.push_back ( *pDoc );
			while ( fnRead ( dWanted.data () ) )
				;
		}
	}
	std::string sFound;
	for ( const auto & tDoc : hFound )
		sFound += tDoc.second;
	return sFound;
}
