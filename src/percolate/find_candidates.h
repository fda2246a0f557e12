// The stored queries whose words some documents have. Most of them match.

#pragma once

#include "percolate/query_list.h"
#include "rt/segment.h"

struct Candidate_t
{
	uint64_t m_uQueryID;
	const StoredQuery_t * m_pQuery;
	int m_iFirstRow;
	uint64_t m_uDocuments; ///< a bit for each row from there on
};

/// By ids, each query with its rows in their order. The segment has the blooms that wildcards need.
vex::Vector_T<Candidate_t> vexFindCandidates ( const QueryList_c & tQueries, const RtSegment_t & tSegment,
	const SegmentFormat_t & tFormat, bool bWildcards, int iThreads );
