#include "query/fulltext/query_height.h"

#include "base/threads.h"
#include "query/fulltext/query_tree.h"

/// Children are joined pair by pair, the first one lowest; words of a leaf likewise.
static int QueryTreeHeight ( const XQNode_t & tNode )
{
	const int iChildren = int ( tNode.m_dChildren.GetLength () );
	if ( !iChildren )
		return tNode.GetOp () == VEX_QUERY_OR ? 1 : int ( tNode.m_dWords.GetLength () );
	if ( tNode.GetOp () == VEX_QUERY_BEFORE )
		return 1;
	int iHeight = 0;
	for ( int i = 0; i < iChildren; i++ )
		iHeight = std::max ( iHeight, QueryTreeHeight ( *tNode.m_dChildren[i] ) + iChildren - 1 - i );
	return iHeight;
}

bool vexCheckQueryHeight ( const XQNode_t * pRoot, CVexString & sError )
{
	const int64_t iNeeded = vexGetStackUsed () + int64_t ( pRoot ? QueryTreeHeight ( *pRoot ) : 0 ) * XQ_LEVEL_STACK;
	return iNeeded <= g_iThreadStackSize ||
		   vexFail ( sError, "query too complex, not enough stack (thread_stack=%dK or higher required)",
			   int ( iNeeded / 1024 + 1 ) );
}
