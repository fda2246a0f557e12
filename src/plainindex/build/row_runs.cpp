#include "plainindex/build/row_runs.h"

#include "base/io_throttle.h"
#include "base/sort.h"

namespace
{
/// Rows of a width that is known only at run time, as elements for vexSort(): by document id.
struct DocinfoSort_fn
{
	using Key_t = uint64_t;
	int m_iStride;

	Key_t Key ( const uint32_t * pRow ) const { return vexRowDocid ( pRow ); }
	void CopyKey ( Key_t & tKey, const uint32_t * pRow ) const { tKey = Key ( pRow ); }
	void Swap ( uint32_t * a, uint32_t * b ) const { std::swap_ranges ( a, a + m_iStride, b ); }
	uint32_t * Add ( uint32_t * pRow, int64_t iOffset ) const { return pRow + iOffset * m_iStride; }
	int64_t Sub ( const uint32_t * b, const uint32_t * a ) const { return ( b - a ) / m_iStride; }
	bool IsLess ( Key_t a, Key_t b ) const { return a < b; }
};
} // namespace

void vexSortDocinfos ( uint32_t * pRows, int iCount, int iStride )
{
	DocinfoSort_fn fnSort{ iStride };
	for ( int i = 1; i < iCount; i++ )
		if ( fnSort.Key ( fnSort.Add ( pRows, i ) ) < fnSort.Key ( fnSort.Add ( pRows, i - 1 ) ) )
			return vexSort ( pRows, iCount, fnSort, fnSort );
}

RowRuns_c::RowRuns_c ( int iMaxRows, int iStride )
	: m_iStride ( iStride ), m_iMaxRows ( iMaxRows ), m_dBuffer ( int64_t ( iMaxRows ) * iStride )
{
}

uint32_t * RowRuns_c::AddRow ( uint64_t uDocid )
{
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
	m_iTotal += m_iEntries;
	m_iEntries = 0;
	return vexWriteThrottled ( m_tFile.GetFD (), m_dEntries.Begin (), iBytes, m_sName, sError );
}
