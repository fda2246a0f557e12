/*
 * Collects rows and multi-value entries in buffers of fixed size, sorts each buffer where it lies
 * and writes it to a temporary file as a run. Nothing in the file marks where a run ends, so the
 * merges find the runs by the lengths in bytes noted here, in the order of writing.
 */
#include "plainindex/build/row_runs.h"

#include "base/io_throttle.h"

#include <algorithm>
#include <utility>

void vexSortDocinfos ( uint32_t * pRows, int iCount, int iStride )
{
	const auto fnRow = [&] ( int iRow ) { return pRows + int64_t ( iRow ) * iStride; };
	int iInOrder = 1;
	while ( iInOrder < iCount && vexRowDocid ( fnRow ( iInOrder - 1 ) ) <= vexRowDocid ( fnRow ( iInOrder ) ) )
		iInOrder++;
	if ( iInOrder >= iCount )
		return;

	struct Key_t
	{
		// std::sort may swap equal ids; the row number as second key prevents that.
		uint64_t m_uDocID;
		int m_iRow;
		auto operator<=> ( const Key_t & ) const = default;
	};
	CVexFixedVector<Key_t> dOrder ( iCount );
	for ( int i = 0; i < iCount; i++ )
		dOrder[i] = { vexRowDocid ( fnRow ( i ) ), i };
	std::sort ( dOrder.begin (), dOrder.end () );

	// rows change places in circles
	CVexFixedVector<uint32_t> dFirst ( iStride );
	// A place that is done points to itself. Ids 30, 10, 20 give the source rows 1, 2, 0: row 0 is
	// put aside, 10 moves to place 0, 20 to place 1, and 30 goes from dFirst to place 2.
	for ( int i = 0; i < iCount; i++ )
	{
		std::copy_n ( fnRow ( i ), iStride, dFirst.begin () );
		int iTo = i;
		for ( int iFrom; ( iFrom = std::exchange ( dOrder[iTo].m_iRow, iTo ) ) != i; iTo = iFrom )
			std::copy_n ( fnRow ( iFrom ), iStride, fnRow ( iTo ) );
		std::copy_n ( dFirst.begin (), iStride, fnRow ( iTo ) );
	}
}

RowRuns_c::RowRuns_c ( int iMaxRows, int iStride )
	: m_iStride ( iStride ), m_iMaxRows ( iMaxRows ), m_dBuffer ( int64_t ( iMaxRows ) * iStride )
{
}

uint32_t * RowRuns_c::AddRow ( uint64_t uDocid )
{
	// There is no check for room here: the caller has to flush once IsFull() is true.
	uint32_t * pRow = m_dBuffer.Begin () + int64_t ( m_iRows++ ) * m_iStride;
	memcpy ( pRow, &uDocid, sizeof ( uDocid ) );
	return vexRowAttrs ( pRow );
}

bool RowRuns_c::Flush ( int iFD, CVexString & sError )
{
	if ( !m_iRows )
		return true;
	int64_t iBytes = int64_t ( m_iRows ) * m_iStride * int64_t ( sizeof ( uint32_t ) );
	m_dRuns.Add ( iBytes );
	vexSortDocinfos ( m_dBuffer.Begin (), m_iRows, m_iStride );
	m_iRows = 0;
	return vexWriteThrottled ( iFD, m_dBuffer.Begin (), iBytes, "raw_docinfos", sError );
}

bool MvaRuns_c::Open ( const CVexString & sPath, int iMaxEntries, CVexString & sError )
{
	m_dEntries.Reset ( iMaxEntries );
	return m_tFile.Open ( sPath, O_RDWR | O_CREAT | O_TRUNC, sError, true ) >= 0;
}

bool MvaRuns_c::Flush ( CVexString & sError )
{
	if ( !m_iEntries )
		return true;
	std::sort ( m_dEntries.begin (), m_dEntries.begin () + m_iEntries );
	int64_t iBytes = m_iEntries * int64_t ( sizeof ( MvaEntry_t ) );
	m_dRuns.Add ( iBytes );
	// Counts only what went into runs; CollectQueryMvas() sees by a changed total that Add() has
	// flushed.
	m_iTotal += m_iEntries;
	m_iEntries = 0;
	return vexWriteThrottled ( m_tFile.GetFD (), m_dEntries.Begin (), iBytes, m_sName, sError );
}
