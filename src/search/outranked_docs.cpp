/*
 * Refuses documents that a sorter would not keep, in runs of rows that go from the end of the
 * table to its start. Begin() prepares the first run and NextRun() each further one; GetNextIds()
 * then holds a walk within the ids of the run, and Eval() tests its documents. Within a run the
 * ids must ascend, since the block found last is kept and looked for only forwards.
 */
#include "search/outranked_docs.h"

#include <algorithm>

void OutrankedDocs_c::Begin (
	const RowTable_c & tRows, const MinMaxBlocks_c & tBlocks, int64_t iFirst, uint64_t uFirst, int64_t iRows )
{
	m_tRows = tRows;
	m_tBlocks = tBlocks;
	m_iFirst = iFirst;
	m_uFirst = uFirst;
	m_iEnd = tRows.GetRows ();
	m_iRunRows = iRows;
	NextRun ();
}

// With 1000 rows from 0 on and a first run of 100, the runs are the rows 900 to 999, 500 to 899
// and 0 to 499.
bool OutrankedDocs_c::NextRun ()
{
	m_bRefuses = m_iFirst < m_iEnd;
	m_tRun = { 0, DOCID_MAX };
	// The next run lies before this one, so the search for blocks starts over; an end of 0 makes
	// the first document look for its block.
	m_iBlock = 0;
	m_uBlockEnd = 0;
	if ( !m_bRefuses )
		return false;
	// Ends right before the first id of the run before, so ids without a row between the two
	// belong to exactly one run.
	if ( m_iEnd < m_tRows.GetRows () )
		m_tRun.m_uLast = m_tRows.GetID ( m_iEnd ) - 1;
	// The last row left stands for both bounds, with any weight. If even that is refused, the run
	// takes all the rest.
	const uint32_t * pLast = m_tRows.GetRow ( m_iEnd - 1 );
	m_iEnd = Refuses ( m_tSorter, pLast, pLast ) ? m_iFirst : std::max ( m_iEnd - m_iRunRows, m_iFirst );
	m_tRun.m_uFirst = m_iEnd == m_iFirst ? m_uFirst : m_tRows.GetID ( m_iEnd );
	m_iRunRows *= 4;
	return true;
}

bool OutrankedDocs_c::Refuses ( IVexMatchSorter & tSorter, const uint32_t * pLeast, const uint32_t * pGreatest,
	int iLeastWeight, int iGreatestWeight )
{
	CVexMatch tLeast;
	CVexMatch tGreatest;
	tLeast.m_uDocID = vexRowDocid ( pLeast );
	tLeast.m_pStatic = vexRowAttrs ( pLeast );
	tLeast.m_iWeight = iLeastWeight;
	tGreatest.m_uDocID = vexRowDocid ( pGreatest );
	tGreatest.m_pStatic = vexRowAttrs ( pGreatest );
	tGreatest.m_iWeight = iGreatestWeight;
	return tSorter.RefusesBetween ( tLeast, tGreatest );
}

bool OutrankedDocs_c::Refuses ( const CVexMatch & tMatch ) const
{
	CVexMatch tLeast;
	CVexMatch tGreatest;
	tLeast.m_uDocID = tGreatest.m_uDocID = tMatch.m_uDocID;
	tLeast.m_pStatic = tGreatest.m_pStatic = tMatch.m_pStatic;
	tLeast.m_iWeight = INT_MIN;
	tGreatest.m_iWeight = INT_MAX;
	return m_tSorter.RefusesBetween ( tLeast, tGreatest );
}

int OutrankedDocs_c::GetLeastWeight () const
{
	// The entry behind the last block spans all rows, hence the length as its index.
	const int64_t iAll = m_tBlocks.GetLength ();
	if ( !m_bRefuses || !iAll )
		return INT_MIN;
	const auto fnRefuses = [&] ( int64_t iWeight )
	{
		return Refuses (
			m_tSorter, m_tBlocks.GetLeast ( iAll ), m_tBlocks.GetGreatest ( iAll ), int ( iWeight ), int ( iWeight ) );
	};
	return int ( vexSeekNear ( INT_MIN, INT_MAX, fnRefuses ) );
}

void OutrankedDocs_c::FindBlock ( uint64_t uDocid ) const
{
	m_iBlock = m_tBlocks.Find ( uDocid, m_iBlock );
	const bool bKnown = m_iBlock < m_tBlocks.GetLength ();
	// Behind the last block nothing is known in common: each document is tested by itself, and no
	// further search is made.
	m_uBlockEnd = bKnown ? vexRowDocid ( m_tBlocks.GetGreatest ( m_iBlock ) ) : DOCID_MAX;
	m_bBlockRefused =
		bKnown && Refuses ( m_tSorter, m_tBlocks.GetLeast ( m_iBlock ), m_tBlocks.GetGreatest ( m_iBlock ) );
}

bool OutrankedDocs_c::Eval ( const CVexMatch & tMatch ) const
{
	if ( !m_bRefuses )
		return true;
	if ( tMatch.m_uDocID > m_uBlockEnd )
		FindBlock ( tMatch.m_uDocID );
	const bool bRefused = m_bBlockRefused || Refuses ( tMatch );
	m_iRefused += bRefused;
	return !bRefused;
}

IdRun_t OutrankedDocs_c::GetNextIds ( uint64_t uFrom ) const
{
	// Past the run, the start becomes DOCID_MAX; before it, the first id of the run.
	return { uFrom > m_tRun.m_uLast ? DOCID_MAX : std::max ( uFrom, m_tRun.m_uFirst ), m_tRun.m_uLast };
}
