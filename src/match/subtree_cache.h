// Parts that several queries of a batch have in common are evaluated once, and their documents and hits kept for all.

#pragma once

#include "match/eval_node.h"

class NodeCacheContainer_t;

class CVexQueryNodeCache
{
public:
	/// The limits are bytes; a limit of 0 caches nothing.
	CVexQueryNodeCache ( int iCells, int iMaxDocsBytes, int iMaxHitsBytes );
	~CVexQueryNodeCache ();
	CVexQueryNodeCache ( const CVexQueryNodeCache & ) = delete;
	CVexQueryNodeCache & operator= ( const CVexQueryNodeCache & ) = delete;

	/// Takes over the node and returns what goes into the tree in its place. That must be gone before the cache.
	ExtNode_i * CreateProxy ( ExtNode_i * pNode, const XQNode_t & tQueryNode, const TreeArgs_t & tArgs );

private:
	friend class NodeCacheContainer_t;

	std::unique_ptr<NodeCacheContainer_t[]> m_dCells;
	int m_iCells;
	// how many more may be kept
	int m_iMaxDocs;
	int m_iMaxHits;
};
