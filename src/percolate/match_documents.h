// Which stored queries match some documents, and which of the documents each one matches. Nearly all queries are done
// with after a look at the words of the documents (early_reject.h), most others by their words alone. What is left goes
// through its tree, over percolate_readers.h.

#pragma once

#include "percolate/match_result.h"
#include "percolate/parsed_query.h"

struct RtSegment_t;

/// Of the segments that are matched; other segments have more checkpoints.
constexpr int PERCOLATE_CHECKPOINT_STEP = 128;

/// Tests turn it off: every query then goes through its tree, which is slow and the judge of all else.
inline bool g_bPercolateShortWays = true;

/// Adds to a fresh result what the request in it asks for.
void vexMatchDocuments (
	const MatchedIndex_t & tIndex, RtSegment_t & tSegment, int iThreads, PercolateMatchResult_t & tResult );
