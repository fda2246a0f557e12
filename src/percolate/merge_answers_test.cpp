/*
 * Checks MergePqResults with small answers built by hand. Answer makes a CPqResult from a table of
 * ids and the queries with their document numbers, Merge runs the merge and prints the result as
 * one string, and the tests compare that string or look at the counts in tMerged.
 */
#include "percolate/merge_answers.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

/// Each query with the numbers of its documents.
using Matched_t = std::vector<std::pair<uint64_t, std::vector<uint32_t>>>;

struct Answer_t
{
	// Entry 0 is a filler, as document numbers count from 1; an empty table stands for an answer
	// without documents.
	std::vector<uint64_t> m_dTable;
	Matched_t m_dMatched;
};

static CPqResult Answer ( const std::vector<uint64_t> & dTable, const Matched_t & dMatched )
{
	CPqResult tAnswer;
	tAnswer.m_dDocids.Reset ( int64_t ( dTable.size () ) );
	std::copy ( dTable.begin (), dTable.end (), tAnswer.m_dDocids.Begin () );
	PercolateMatchResult_t & tResult = tAnswer.m_dResult;
	tResult.m_iTotalQueries = 10;
	tResult.m_iQueriesMatched = int ( dMatched.size () );
	for ( const auto & [uQueryID, dDocs] : dMatched )
	{
		tResult.m_dQueryDesc.Add ().m_uQueryID = uQueryID;
		// The time follows from the id, so the expected strings show whether times stay with their
		// queries: 100 for query 1.
		tResult.m_dQueryDT.Add ( int ( uQueryID ) * 100 );
		tResult.m_iDocsMatched += int64_t ( dDocs.size () );
		if ( dTable.empty () )
			continue;
		tResult.m_dDocs.Add ( uint32_t ( dDocs.size () ) );
		for ( uint32_t uDoc : dDocs )
			tResult.m_dDocs.Add ( uDoc );
	}
	return tAnswer;
}

template <typename T> static std::string Print ( const VecTraits_T<T> & dValues )
{
	std::string sOut;
	for ( const auto & tValue : dValues )
		sOut += ( sOut.empty () ? "" : " " ) + std::to_string ( tValue );
	return sOut;
}

// Prints queries, document blocks, table and times, parted by bars. The merge moves the queries
// out of the answers, so each set of answers serves for one call.
static std::string Merge ( std::vector<CPqResult> & dAnswers, CPqResult & tMerged, bool bSharded = false )
{
	vex::Vector_T<CPqResult *> dPointers;
	for ( CPqResult & tAnswer : dAnswers )
		dPointers.Add ( &tAnswer );
	MergePqResults ( dPointers, tMerged, bSharded );
	const PercolateMatchResult_t & tResult = tMerged.m_dResult;
	std::string sQueries;
	for ( const PercolateQueryDesc & tQuery : tResult.m_dQueryDesc )
		sQueries += std::to_string ( tQuery.m_uQueryID ) + " ";
	EXPECT_EQ ( int64_t ( tResult.m_iQueriesMatched ), tResult.m_dQueryDesc.GetLength () );
	return sQueries + "| " + Print<uint32_t> ( tResult.m_dDocs ) + " | " + Print<uint64_t> ( tMerged.m_dDocids ) +
		   " | " + Print<int> ( tResult.m_dQueryDT );
}

TEST ( MergeAnswers, ListsQueriesByIdAndDocumentsOnce )
{
	// In the first case query 1 has the ids 6 and 7, and query 2 has 7 and 8. Numbers are given as
	// ids first appear, so 6, 7 and 8 become 1, 2 and 3, and the shared 7 is 2 in both blocks. The
	// leading 6 of the merged table is 3 + 3, the lengths of both tables; a single answer keeps
	// its 0 there.
	const struct
	{
		std::vector<Answer_t> m_dAnswers;
		const char * m_sMerged;
	} dCases[] = {
		{ { { { 0, 6, 7 }, { { 1, { 1, 2 } } } }, { { 0, 7, 8 }, { { 2, { 1, 2 } } } } },
			"1 2 | 2 1 2 2 2 3 | 6 6 7 8 | 100 200" },
		{ { { { 0, 9 }, { { 1, { 1 } }, { 4, { 1 } } } }, { { 0, 9 }, { { 2, { 1 } }, { 3, {} } } } },
			"1 2 3 4 | 1 1 1 1 0 1 1 | 4 9 | 100 200 300 400" },
		// a number that the table lacks is an id; without documents a block is empty
		{ { { { 0, 9 }, { { 5, { 7, 1 } } } }, { {}, { { 3, { 1 } } } } }, "3 5 | 0 2 1 2 | 2 7 9 | 300 500" },
		{ { { { 0, 9 }, {} }, { { 0, 9 }, {} } }, "|  |  | " },
		{ { { { 0, 9 }, { { 5, { 1 } } } } }, "5 | 1 1 | 0 9 | 500" },
	};
	for ( const auto & tCase : dCases )
	{
		std::vector<CPqResult> dAnswers;
		for ( const Answer_t & tAnswer : tCase.m_dAnswers )
			dAnswers.push_back ( Answer ( tAnswer.m_dTable, tAnswer.m_dMatched ) );
		CPqResult tMerged;
		EXPECT_EQ ( tCase.m_sMerged, Merge ( dAnswers, tMerged ) );
	}
}

TEST ( MergeAnswers, AddsCountsAndMessages )
{
	for ( bool bSharded : { false, true } )
	{
		std::vector<CPqResult> dAnswers;
		dAnswers.push_back ( Answer ( { 0, 9 }, { { 1, { 1 } } } ) );
		// A second answer is needed, even without queries, because a single one doesn't pass
		// through AddCounts.
		dAnswers.push_back ( Answer ( { 0, 9 }, {} ) );
		dAnswers[0].m_dResult.m_iEarlyOutQueries = 3;
		dAnswers[1].m_dResult.m_iEarlyOutQueries = 4;
		dAnswers[1].m_dResult.m_iTotalQueries = 12;
		dAnswers[1].m_dResult.m_sMessages.Warn ( "late" );
		CPqResult tMerged;
		// What tMerged holds before the call stays in front of the messages of the answers.
		tMerged.m_dResult.m_sMessages.Warn ( "early" );
		Merge ( dAnswers, tMerged, bSharded );
		EXPECT_EQ ( bSharded ? 12 : 22, tMerged.m_dResult.m_iTotalQueries );
		EXPECT_EQ ( 7, tMerged.m_dResult.m_iEarlyOutQueries );
		EXPECT_EQ ( 1, tMerged.m_dResult.m_iDocsMatched );
		EXPECT_STREQ ( "early, late", tMerged.m_dResult.m_sMessages.sWarning () );
	}
}
