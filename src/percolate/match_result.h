// What a request to match documents asks for and gets.

#pragma once

#include "base/string_builder.h"

/// A stored query that matches, with as much of it as was asked for.
struct PercolateQueryDesc
{
	uint64_t m_uQueryID = 0;
	CVexString m_sQuery;
	CVexString m_sTags;
	CVexString m_sFilters; ///< in the language of queries
	bool m_bQL = true;

	void Swap ( PercolateQueryDesc & tOther ) { std::swap ( *this, tOther ); }
};

struct PercolateMatchResult_t
{
	// The request
	bool m_bGetDocs = false;
	bool m_bGetQuery = false;
	bool m_bGetFilters = true; ///< only together with the query
	bool m_bVerbose = false;   ///< times

	int m_iQueriesMatched = 0;
	int m_iQueriesFailed = 0;	///< their text can't be parsed any more, or their filters can't be made
	int64_t m_iDocsMatched = 0; ///< over all queries
	int64_t m_tmTotal = 0;		///< microseconds
	int64_t m_tmSetup = 0;		///< of these before the first query
	int m_iTotalQueries = 0;
	int m_iEarlyOutQueries = 0; ///< known not to match from the words of all documents
	int m_iOnlyTerms = 0;		///< queries that need all their words
	Warner_c m_sMessages{ ", " };

	vex::Vector_T<PercolateQueryDesc> m_dQueryDesc; ///< by ids
	/// For each of them the number of its documents, then their ids.
	vex::Vector_T<uint32_t> m_dDocs;
	vex::Vector_T<int> m_dQueryDT; ///< microseconds of each

	void Reset () { *this = PercolateMatchResult_t (); }
};

inline uint64_t GetQueryID ( const PercolateQueryDesc & tQuery )
{
	return tQuery.m_uQueryID;
}

/// Calls fnTake ( list, entry ) for all entries of several lists by GetQueryID (), which ascends in each list. It may
/// change the entry.
template <typename ENTRY, typename TAKE>
void vexMergeByQueryID ( VecTraits_T<const VecTraits_T<ENTRY>> dLists, const TAKE & fnTake )
{
	vex::Vector_T<int64_t> dNext ( dLists.GetLength () );
	dNext.Fill ( 0 );
	while ( true )
	{
		int iFirst = -1;
		uint64_t uFirst = UINT64_MAX;
		uint64_t uSecond = UINT64_MAX;
		for ( int i = 0; i < dLists.GetLength (); i++ )
		{
			if ( dNext[i] == dLists[i].GetLength () )
				continue;
			const uint64_t uID = GetQueryID ( dLists[i][dNext[i]] );
			if ( iFirst >= 0 && uID >= uFirst )
			{
				uSecond = std::min ( uSecond, uID );
				continue;
			}
			uSecond = uFirst;
			uFirst = uID;
			iFirst = i;
		}
		if ( iFirst < 0 )
			return;
		// the next ones often come from the same list
		int64_t & iNext = dNext[iFirst];
		do
			fnTake ( iFirst, iNext++ );
		while ( iNext < dLists[iFirst].GetLength () && GetQueryID ( dLists[iFirst][iNext] ) < uSecond );
	}
}
