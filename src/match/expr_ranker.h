// Rankers that weigh each document by a formula of the query's own.

#pragma once

#include "match/ranker.h"

class CVexQuery;

/// For the modes "expr" and "export". The caller sets the ranker up like any other.
ExtRanker_c * vexCreateExprRanker (
	const XQQuery_t & tXQ, const CVexQuery & tQuery, const TreeArgs_t & tArgs, bool bSkipQCache, bool bDupes );
