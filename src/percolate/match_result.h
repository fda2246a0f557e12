// What a request to match documents asks for and gets.

#pragma once

#include "base/string_builder.h"

#include <functional>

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
	int m_iQueriesFailed = 0;	///< their filters can't be made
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

/// One of several lists of matched queries, laid out as in the result. The last two may be empty.
struct MatchedQueries_t
{
	VecTraits_T<PercolateQueryDesc> m_dQueryDesc;
	VecTraits_T<const uint32_t> m_dDocs;
	VecTraits_T<const int> m_dQueryDT;
};
/// What stands in the result for a document of a list.
using RenumberDoc_fn = std::function<uint32_t ( int iList, uint32_t uDoc )>;

/// Moves the queries of all lists into the result, by ids, with documents and times if the result wants them. A list
/// that lacks them gives queries without documents, and zeros.
void vexMergeMatched (
	VecTraits_T<const MatchedQueries_t> dLists, const RenumberDoc_fn & fnRenumber, PercolateMatchResult_t & tResult );
