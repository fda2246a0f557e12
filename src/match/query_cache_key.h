// When two searches have the same answer. A key stands for the words and for all that weighs their documents; on top of
// it come the conditions, each a hash of its own, because an answer also serves searches with more conditions.

#pragma once

#include "base/vector.h"

#include <cstdint>

class CVexQuery;
class CVexQueryContext;
class CVexSchema;
class IVexSchema;

/// False for searches that want more than ids and weights, or whose answers depend on more than is hashed here.
bool CanCacheQuery ( const CVexQueryContext & tCtx );

/// 0 when documents may weigh differently next time. The schema is that of the index, which ranking formulas read.
uint64_t QcacheGetKey ( int64_t iIndexId, const CVexQuery & tQuery, const CVexSchema & tIndexSchema );

/// Ascending. False when a condition may change its mind.
[[nodiscard]] bool CalcFilterHashes (
	vex::Vector_T<uint64_t> & dHashes, const CVexQueryContext & tCtx, const IVexSchema & tSchema );
