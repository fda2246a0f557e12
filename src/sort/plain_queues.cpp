/*
 * Turns a sort function known at run time into a queue whose comparator is a template argument, so
 * that comparing two matches needs no further choice by sort function. CreatePlainQueue picks the
 * comparator type, then Create picks the queue template and its notify flag from the two booleans.
 * The size limit and bUsesAttrs pass through to the constructor untouched.
 */
#include "sort/plain_queues.h"

#include "sort/kbuffer_queue.h"

template <typename COMP>
static IVexMatchSorter * Create ( bool bKbuffer, int iMaxMatches, bool bUsesAttrs, bool bNotify )
{
	if ( bKbuffer && bNotify )
		return new CVexKbufferMatchQueue<COMP, true> ( iMaxMatches, bUsesAttrs );
	if ( bKbuffer )
		return new CVexKbufferMatchQueue<COMP, false> ( iMaxMatches, bUsesAttrs );
	if ( bNotify )
		return new CVexMatchQueue<COMP, true> ( iMaxMatches, bUsesAttrs );
	return new CVexMatchQueue<COMP, false> ( iMaxMatches, bUsesAttrs );
}

IVexMatchSorter * CreatePlainQueue ( EVexSortFunc eFunc, bool bKbuffer, int iMaxMatches, bool bUsesAttrs, bool bNotify )
{
	switch ( eFunc )
	{
	case FUNC_REL_DESC: return Create<MatchRelevanceLt_fn> ( bKbuffer, iMaxMatches, bUsesAttrs, bNotify );
	case FUNC_ATTR_DESC: return Create<MatchAttrLt_fn> ( bKbuffer, iMaxMatches, bUsesAttrs, bNotify );
	case FUNC_ATTR_ASC: return Create<MatchAttrGt_fn> ( bKbuffer, iMaxMatches, bUsesAttrs, bNotify );
	case FUNC_TIMESEGS: return Create<MatchTimeSegments_fn> ( bKbuffer, iMaxMatches, bUsesAttrs, bNotify );
	case FUNC_GENERIC2: return Create<MatchGeneric2_fn> ( bKbuffer, iMaxMatches, bUsesAttrs, bNotify );
	case FUNC_GENERIC3: return Create<MatchGeneric3_fn> ( bKbuffer, iMaxMatches, bUsesAttrs, bNotify );
	case FUNC_GENERIC4: return Create<MatchGeneric4_fn> ( bKbuffer, iMaxMatches, bUsesAttrs, bNotify );
	case FUNC_GENERIC5: return Create<MatchGeneric5_fn> ( bKbuffer, iMaxMatches, bUsesAttrs, bNotify );
	case FUNC_EXPR: return Create<MatchExpr_fn> ( bKbuffer, iMaxMatches, bUsesAttrs, bNotify );
	}
	// Reached by a value without a case above. The result goes to the caller as null, so it has to
	// be tested before use.
	return nullptr;
}
