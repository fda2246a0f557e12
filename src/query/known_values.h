// Sorters of one search often need the same columns, as facets beside a list do: each is computed once for a document.

#pragma once

#include "index/expression.h"
#include "index/match.h"
#include "query/query_context.h"

#include <map>
#include <utility>

class KnownValues_c
{
public:
	/// The columns that this context computes before sorting read the values that earlier ones have. The first context
	/// only gives. The pointer lives as long as all of them, and leads to the match that the context has computed last.
	void Share ( CVexQueryContext & tCtx, const CVexMatch * const & pMatch );

private:
	std::map<std::pair<uint64_t, EVexAttr>, CVexRefcountedPtr<IVexExpr>> m_hKnown;
	bool m_bFirst = true;
};
