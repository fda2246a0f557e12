/*
 * Merges the answers of several percolate indexes into one, in which queries ascend by id and
 * documents share one table of ids. A first pass adds up the counts and finds out whether there
 * are times and documents at all; the merge by query id then relies on these flags while it moves
 * the queries out and renumbers their documents. The merge appends, so tMerged must come without
 * queries.
 */
#include "percolate/merge_answers.h"

#include "base/open_hash.h"

static void AddCounts ( PercolateMatchResult_t & tMerged, const PercolateMatchResult_t & tAnswer, bool bSharded )
{
	tMerged.m_sMessages.AddStringsFrom ( tAnswer.m_sMessages );
	// Each shard reports the total of them all, so the last one counts: 10 and 12 give 12 when
	// sharded and 22 when not.
	tMerged.m_iTotalQueries = tAnswer.m_iTotalQueries + ( bSharded ? 0 : tMerged.m_iTotalQueries );
	tMerged.m_iEarlyOutQueries += tAnswer.m_iEarlyOutQueries;
	tMerged.m_iQueriesFailed += tAnswer.m_iQueriesFailed;
	tMerged.m_iDocsMatched += tAnswer.m_iDocsMatched;
	tMerged.m_tmTotal += tAnswer.m_tmTotal;
	tMerged.m_tmSetup += tAnswer.m_tmSetup;
	tMerged.m_bVerbose |= !tAnswer.m_dQueryDT.IsEmpty ();
	tMerged.m_bGetDocs |= !tAnswer.m_dDocs.IsEmpty ();
	tMerged.m_bGetQuery = tAnswer.m_bGetQuery;
}

void MergePqResults ( VecTraits_T<CPqResult *> dAnswers, CPqResult & tMerged, bool bSharded )
{
	if ( dAnswers.IsEmpty () )
		return;
	PercolateMatchResult_t & tResult = tMerged.m_dResult;
	// A lone answer keeps its own numbers and table, so there is nothing to renumber.
	if ( dAnswers.GetLength () == 1 )
	{
		Warner_c sMessages = std::move ( tResult.m_sMessages );
		tMerged = std::move ( *dAnswers[0] );
		tResult.m_sMessages = std::move ( sMessages );
		return;
	}

	vex::Vector_T<VecTraits_T<PercolateQueryDesc>> dLists;
	int64_t iNumbers = 0;
	for ( CPqResult * pAnswer : dAnswers )
	{
		PercolateMatchResult_t & tAnswer = pAnswer->m_dResult;
		AddCounts ( tResult, tAnswer, bSharded );
		dLists.Add ( tAnswer.m_dQueryDesc );
		if ( !tAnswer.m_dQueryDesc.IsEmpty () )
			iNumbers += pAnswer->m_dDocids.GetLength ();
	}

	// ids in the order in which they come first
	CVexHash<uint32_t> hNumbers;
	vex::Vector_T<uint64_t> dIds;
	// Entry 0 is no document, so new numbers start at 1 and a 0 in hNumbers means an id not seen
	// yet.
	dIds.Add ( uint64_t ( iNumbers ) );
	const auto fnRenumber = [&] ( int iAnswer, uint32_t uDoc )
	{
		if ( !iNumbers )
			return uDoc;
		const CVexFixedVector<uint64_t> & dDocids = dAnswers[iAnswer]->m_dDocids;
		// A number outside the table is taken as the id itself: with the table { 0, 9 }, 1 stands
		// for 9 and 7 for 7.
		const uint64_t uID = uDoc && uDoc < dDocids.GetLength () ? dDocids[uDoc] : uDoc;
		uint32_t & uNumber = hNumbers.Acquire ( int64_t ( uID ) );
		if ( !uNumber )
		{
			uNumber = uint32_t ( dIds.GetLength () );
			dIds.Add ( uID );
		}
		return uNumber;
	};
	vex::Vector_T<int64_t> dNextDoc ( dAnswers.GetLength () );
	dNextDoc.Fill ( 0 );
	vexMergeByQueryID<PercolateQueryDesc> ( dLists,
		[&] ( int iAnswer, int64_t iQuery )
		{
			const PercolateMatchResult_t & tAnswer = dAnswers[iAnswer]->m_dResult;
			tResult.m_dQueryDesc.Add ().Swap ( dLists[iAnswer][iQuery] );
			if ( tResult.m_bVerbose )
				tResult.m_dQueryDT.Add ( iQuery < tAnswer.m_dQueryDT.GetLength () ? tAnswer.m_dQueryDT[iQuery] : 0 );
			if ( !tResult.m_bGetDocs )
				return;
			// answers of peers may lack documents, or say more than they hold
			int64_t & iNext = dNextDoc[iAnswer];
			const int64_t iLeft = tAnswer.m_dDocs.GetLength () - iNext;
			const int64_t iDocs = iLeft > 0 ? std::min<int64_t> ( tAnswer.m_dDocs[iNext++], iLeft - 1 ) : 0;
			tResult.m_dDocs.Add ( uint32_t ( iDocs ) );
			for ( int64_t iEnd = iNext + iDocs; iNext < iEnd; iNext++ )
				tResult.m_dDocs.Add ( fnRenumber ( iAnswer, tAnswer.m_dDocs[iNext] ) );
		} );
	tResult.m_iQueriesMatched = int ( tResult.m_dQueryDesc.GetLength () );
	// Without any table the documents keep their numbers and the merged table stays empty.
	tMerged.m_dDocids.Reset ( iNumbers ? dIds.GetLength () : 0 );
	std::copy_n ( dIds.Begin (), tMerged.m_dDocids.GetLength (), tMerged.m_dDocids.Begin () );
}
