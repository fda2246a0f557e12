/*
 * Holds the stored queries in an array that ascends by id and owns them, while the lists by words
 * point to the same objects. Put and RemoveAt change both sides and the count of queries with
 * m_bTermsOnly together, so the three agree after each call. A query leaves the lists by words
 * before it is deleted.
 */
#include "percolate/query_list.h"

#include <algorithm>
#include <utility>

QueryList_c::~QueryList_c ()
{
	for ( const StoredQueryKey_t & tKey : m_dQueries )
		delete tKey.m_pQuery;
}

void QueryList_c::Swap ( QueryList_c & rhs ) noexcept
{
	m_dQueries.SwapData ( rhs.m_dQueries );
	std::swap ( m_tByWord, rhs.m_tByWord );
	std::swap ( m_iTermsOnly, rhs.m_iTermsOnly );
}

int64_t QueryList_c::FindPlace ( uint64_t uID ) const
{
	return std::lower_bound ( m_dQueries.begin (), m_dQueries.end (), uID,
			   [] ( const StoredQueryKey_t & tKey, uint64_t uSought ) { return tKey.m_uQueryID < uSought; } ) -
		   m_dQueries.begin ();
}

bool QueryList_c::Contains ( uint64_t uID ) const
{
	const int64_t iPlace = FindPlace ( uID );
	return iPlace < m_dQueries.GetLength () && m_dQueries[iPlace].m_uQueryID == uID;
}

void QueryList_c::Put ( std::unique_ptr<StoredQuery_t> pQuery )
{
	const uint64_t uID = pQuery->m_tDesc.m_uQueryID;
	// An id above the last one is appended without a search.
	const int64_t iPlace = uID > GetLastID () ? m_dQueries.GetLength () : FindPlace ( uID );
	m_iTermsOnly += pQuery->m_bTermsOnly;
	if ( iPlace < m_dQueries.GetLength () && m_dQueries[iPlace].m_uQueryID == uID )
	{
		StoredQuery_t *& pPlace = m_dQueries[iPlace].m_pQuery;
		m_iTermsOnly -= pPlace->m_bTermsOnly;
		// The old query must still be alive here; the next line replaces and deletes it.
		m_tByWord.Remove ( { &pPlace, 1 } );
		delete std::exchange ( pPlace, pQuery.release () );
	}
	else
		m_dQueries.Insert ( iPlace, { uID, pQuery.release () } );
	m_tByWord.Add ( *m_dQueries[iPlace].m_pQuery );
}

void QueryList_c::RemoveAt ( VecTraits_T<const int64_t> dPlaces )
{
	if ( dPlaces.IsEmpty () )
		return;
	vex::Vector_T<StoredQuery_t *> dGone;
	int64_t iLeft = dPlaces[0];
	// The number of queries gone is also the index of the next place to drop, so places must not
	// repeat. With places 1 and 3 of five queries, those at 2 and 4 move to 1 and 2, and three are
	// left.
	for ( int64_t i = iLeft; i < m_dQueries.GetLength (); i++ )
		if ( dGone.GetLength () < dPlaces.GetLength () && dPlaces[dGone.GetLength ()] == i )
			dGone.Add ( m_dQueries[i].m_pQuery );
		else
			m_dQueries[iLeft++] = m_dQueries[i];
	m_dQueries.Resize ( iLeft );
	m_tByWord.Remove ( { dGone.Begin (), dGone.GetLength () } );
	for ( const StoredQuery_t * pQuery : dGone )
	{
		m_iTermsOnly -= pQuery->m_bTermsOnly;
		delete pQuery;
	}
}
