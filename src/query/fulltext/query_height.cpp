#include "query/fulltext/query_height.h"

#include "base/threads.h"
#include "query/fulltext/query_tree.h"

/// Children are joined pair by pair, the first one lowest, or by BEFORE all at once; words of a leaf likewise.
static int QueryTreeHeight ( const XQNode_t & tNode )
{
	const int iChildren = int ( tNode.m_dChildren.GetLength () );
	if ( !iChildren )
		return tNode.GetOp () == VEX_QUERY_OR ? 1 : int ( tNode.m_dWords.GetLength () );
	const bool bPairs = tNode.GetOp () != VEX_QUERY_BEFORE;
	int iHeight = 0;
	for ( int i = 0; i < iChildren; i++ )
		iHeight = std::max ( iHeight, QueryTreeHeight ( *tNode.m_dChildren[i] ) + ( bPairs ? iChildren - 1 - i : 1 ) );
	return iHeight;
}

bool vexCheckQueryHeight ( const XQNode_t * pRoot, CVexString & sError )
{
	const int64_t iNeeded = vexGetStackUsed () + int64_t ( pRoot ? QueryTreeHeight ( *pRoot ) : 0 ) * XQ_LEVEL_STACK;
	return iNeeded <= g_iThreadStackSize ||
		   vexFail ( sError, "query too complex, not enough stack (thread_stack=%dK or higher required)",
			   int ( iNeeded / 1024 + 1 ) );
}
