// The search of one query over one snapshot of a live index:
//
//   rt_query.cpp        the way through the parts, and the columns that only results need
//   search_chunks.cpp   the disk chunks, the newest first, each as the plain index that it is
//   search_segments.cpp the segments in memory, with one ranker that walks them one after the other
//
// A match carries the number of the part that it came from: segments from 1 on, then chunks.

#pragma once

#include "index/index.h"
#include "index/match_sorter.h"
#include "match/search_limits.h"
#include "query/expansion_source.h"
#include "query/fulltext/query_tree.h"
#include "query/query_context.h"
#include "query/word_stat_checker.h"
#include "rt/rt_posting_readers.h"

#include <memory>

class RtIndex_t;

/// Where a part keeps the values of its matches.
struct LivePools_t
{
	const uint32_t * m_pMva = nullptr;
	const uint8_t * m_pStrings = nullptr;
	bool m_bArenaProhibit = false;
};

class LiveSearch_c
{
public:
	LiveSearch_c ( const RtIndex_t & tIndex, const CVexQuery & tQuery, CVexQueryResult & tResult,
		VecTraits_T<IVexMatchSorter *> dSorters, const CVexMultiQueryArgs & tArgs );
	[[nodiscard]] bool Run ();

private:
	const RtIndex_t & m_tIndex;
	const CVexQuery & m_tQuery;
	CVexQueryResult & m_tResult;
	const VecTraits_T<IVexMatchSorter *> m_dSorters;
	const CVexMultiQueryArgs & m_tArgs;
	const VexChunkGuard_t m_tGuard;
	const bool m_bScan;
	SearchLimits_c m_tLimits; ///< all parts draw on them
	int64_t m_iTotalDocs;
	VexStrHash_T<int64_t> m_hOwnLocalDocs;
	const VexStrHash_T<int64_t> * m_pLocalDocs;
	vex::Vector_T<LivePools_t> m_dPools; ///< by the tags of matches

	// the words of the oldest chunk, and of indexes before this one; those of the newest chunk
	VexWordStatChecker_t m_tOldWords;
	VexWordStatChecker_t m_tNewWords;

	// for the segments
	CVexQueryContext m_tCtx;
	const IVexSchema * m_pSchema = nullptr; ///< that of the sorter with the most columns
	CVexRefcountedPtr<CVexDict> m_pDict;
	CVexScopedPayload m_dPayloads;
	XQQuery_t m_tParsed;
	std::unique_ptr<RtQwordSetup_t> m_pSetup;
	std::unique_ptr<IVexRanker> m_pRanker;
	bool m_bLateRows = false; ///< only results need the rows of their documents

	void SwitchState ( int eState ) const
	{
		if ( m_tResult.m_pProfile )
			m_tResult.m_pProfile->Switch ( eState );
	}
	void WarnOfOtherWords ();
	bool SetupContext ();
	bool CreateFilters ( bool bScan );
	void SetPools ( int iSegment );
	void Finish ();

	// search_chunks.cpp
	void CollectLocalDocs ();
	bool SearchChunks ();
	bool SearchChunk ( int iChunk, const KillListVector & dKilled );

	// search_segments.cpp
	bool ParseText ( bool & bScan );
	bool CreateRanker ();
	bool PushMatch ( CVexMatch & tMatch, IVexRanker * pRanker );
	void ScanSegments ();
	void SearchSegments ();
	int AttachRows ( VecTraits_T<CVexMatch> dMatches );
	bool SearchSegment ( int iSegment );
};
