// From a parsed query to what hands out its documents, weighed.

#pragma once

#include "index/ranker.h"

class CVexQuery;
class CVexQueryContext;
class CVexQueryNodeCache;
class CVexQueryResult;
struct XQQuery_t;

/// The caller owns the ranker; everything given here must outlive it. Null with a text in the result's error. The
/// result also gets the counts of the words, and warnings. Queries of one batch share the cache of its subtrees.
IVexRanker * vexCreateRanker ( const XQQuery_t & tXQ, const CVexQuery * pQuery, CVexQueryResult * pResult,
	const IVexQwordSetup & tTermSetup, const CVexQueryContext & tCtx, const IVexSchema & tSorterSchema,
	CVexQueryNodeCache * pNodeCache = nullptr );
