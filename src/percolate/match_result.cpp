/*
 * Merges the matched queries of several lists into one result sorted by query id, and writes their
 * document blocks in the same order with renumbered documents. A sort of pairs of id and list
 * fixes the order first; a cursor for each list then walks its queries, times and documents in
 * step. This works only if the ids ascend within each list.
 */
#include "percolate/match_result.h"

#include <algorithm>

void vexMergeMatched (
	VecTraits_T<const MatchedQueries_t> dLists, const RenumberDoc_fn & fnRenumber, PercolateMatchResult_t & tResult )
{
	struct Entry_t
	{
		uint64_t m_uQueryID;
		int m_iList;
		bool operator<( const Entry_t & tOther ) const
		{
			// Equal ids go by list, so the order of the result doesn't depend on the sort.
			return m_uQueryID != tOther.m_uQueryID ? m_uQueryID < tOther.m_uQueryID : m_iList < tOther.m_iList;
		}
	};
	vex::Vector_T<Entry_t> dEntries;
	int64_t iDocs = 0;
	for ( int iList = 0; iList < dLists.GetLength (); iList++ )
	{
		const MatchedQueries_t & tList = dLists[iList];
		for ( const PercolateQueryDesc & tQuery : tList.m_dQueryDesc )
			dEntries.Add ( { tQuery.m_uQueryID, iList } );
		iDocs += tList.m_dDocs.GetLength ();
	}
	std::sort ( dEntries.begin (), dEntries.end () );

	const int64_t iQueries = dEntries.GetLength ();
	tResult.m_dQueryDesc.Resize ( iQueries );
	tResult.m_dQueryDT.Resize ( tResult.m_bVerbose ? iQueries : 0 );
	vex::Vector_T<uint32_t> & dDocs = tResult.m_dDocs;
	dDocs.Resize ( 0 );
	if ( tResult.m_bGetDocs )
		dDocs.Reserve ( iDocs );

	struct Next_t
	{
		int64_t m_iQuery = 0;
		int64_t m_iDoc = 0;
	};
	CVexFixedVector<Next_t> dNext ( dLists.GetLength () );
	for ( int64_t i = 0; i < iQueries; i++ )
	{
		const int iList = dEntries[i].m_iList;
		const MatchedQueries_t & tList = dLists[iList];
		Next_t & tNext = dNext[iList];
		if ( tResult.m_bVerbose )
			tResult.m_dQueryDT[i] =
				tNext.m_iQuery < tList.m_dQueryDT.GetLength () ? tList.m_dQueryDT[tNext.m_iQuery] : 0;
		// This moves the cursor on, so the time above must be read first.
		tResult.m_dQueryDesc[i].Swap ( tList.m_dQueryDesc[tNext.m_iQuery++] );
		if ( !tResult.m_bGetDocs )
			continue;
		// answers of peers may say more than they hold
		const int64_t iLeft = tList.m_dDocs.GetLength () - tNext.m_iDoc;
		// With { 5, 8, 9 } left, iLeft is 3 and the count 5 is cut to 2, as one entry is the count
		// itself.
		const int64_t iBlock = iLeft > 0 ? std::min<int64_t> ( tList.m_dDocs[tNext.m_iDoc++], iLeft - 1 ) : 0;
		dDocs.Add ( uint32_t ( iBlock ) );
		for ( int64_t iDoc = 0; iDoc < iBlock; iDoc++ )
			dDocs.Add ( fnRenumber ( iList, tList.m_dDocs[tNext.m_iDoc++] ) );
	}
}
