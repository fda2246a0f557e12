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

/// An array whose memory the thread keeps for the next one of the type. The heap would give it back to the system, and
/// to get new pages takes longer than to fill them.
template <typename T> class KeptVector_T : public vex::Vector_T<T>
{
public:
	KeptVector_T ()
	{
		this->SwapData ( m_dKept );
		this->Resize ( 0 );
	}
	KeptVector_T ( KeptVector_T && ) noexcept = default;
	~KeptVector_T ()
	{
		if ( this->GetLimit () > m_dKept.GetLimit () && this->GetLimit () <= MAX_KEPT )
			this->SwapData ( m_dKept );
	}

private:
	static constexpr int64_t MAX_KEPT = 1 << 16; ///< elements: 4 MB for all types together
	inline static thread_local vex::Vector_T<T> m_dKept;
};

/// By ids, each query with its rows in their order. The segment has the blooms that wildcards need.
KeptVector_T<Candidate_t> vexFindCandidates ( const QueryList_c & tQueries, const RtSegment_t & tSegment,
	const SegmentFormat_t & tFormat, bool bWildcards, int iThreads );
