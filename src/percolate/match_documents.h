// Which stored queries match some documents, and which of the documents each one matches. Nearly all queries are done
// with after a look at the words of the documents (early_reject.h), most others by their words alone. What is left goes
// through its tree, over percolate_readers.h.

#pragma once

#include "percolate/match_result.h"
#include "percolate/parsed_query.h"

struct RtSegment_t;

/// Of the segments that are matched; other segments have more checkpoints.
constexpr int PERCOLATE_CHECKPOINT_STEP = 128;

/// Adds to a fresh result what the request in it asks for. Without short ways every query goes through its tree: slow,
/// and the judge of the rest.
void vexMatchDocuments ( const MatchedIndex_t & tIndex, RtSegment_t & tSegment, int iThreads,
	PercolateMatchResult_t & tResult, bool bShortWays = true );
