// Which stored queries match some documents, and which of the documents each one matches. The words of the documents
// lead to the queries of which a document has all words (find_candidates.h), and most of these match. The others go
// through their trees, over percolate_readers.h.

#pragma once

#include "percolate/match_result.h"
#include "percolate/query_list.h"

struct RtSegment_t;

/// Of the segments that are matched; other segments have more checkpoints.
constexpr int PERCOLATE_CHECKPOINT_STEP = 128;

/// Tests turn it off: every query then goes through its tree, which is slow and the judge of all else.
inline bool g_bPercolateShortWays = true;

/// What matching needs of an index, which keeps all of it as it is until matching has ended.
struct MatchedIndex_t
{
	const CVexIndex & m_tIndex;	  ///< for rankers
	const CVexSchema & m_tSchema; ///< of the documents
	const QueryList_c & m_tQueries;
	int m_iMaxCharBytes; ///< more than 1: UTF-8
};

/// Adds to a fresh result what the request in it asks for.
void vexMatchDocuments (
	const MatchedIndex_t & tIndex, RtSegment_t & tSegment, int iThreads, PercolateMatchResult_t & tResult );
