#include "index/row_table.h"

#include <algorithm>
#include <bit>
#include <utility>

bool RowBuckets_c::Alloc ( int64_t iRows, CVexString & sError )
{
	constexpr uint64_t ROWS = 16;		// of each bucket
	constexpr uint64_t MIN_BUCKETS = 2; // a shift must leave a bit of any id
	constexpr uint64_t MAX_BUCKETS = 1 << 18;
	m_uLastBucket =
		uint32_t ( std::clamp ( std::bit_ceil ( uint64_t ( iRows ) / ROWS + 1 ), MIN_BUCKETS, MAX_BUCKETS ) ) - 1;
	return m_dFirstRows.Alloc ( int64_t ( m_uLastBucket ) + 4, sError );
}

void RowBuckets_c::Build ( const RowTable_c & tRows )
{
	const int64_t iRows = tRows.GetRows ();
	if ( m_dFirstRows.IsEmpty () || !iRows )
		return;

	const uint64_t uFirst = tRows.GetID ( 0 );
	m_iShift = 0;
	while ( ( tRows.GetID ( iRows - 1 ) - uFirst ) >> m_iShift > m_uLastBucket )
		m_iShift++;

	uint32_t * pBuckets = m_dFirstRows.GetWritePtr ();
	uint32_t uBucket = 0;
	pBuckets[0] = 0;
	uint64_t uAhead = 0;
	for ( int64_t i = 1; i < iRows; i++ )
	{
		const uint64_t uLast = std::exchange ( uAhead, tRows.GetID ( i ) - uFirst );
		const uint64_t uBehind = tRows.GetID ( std::min ( i + 1, iRows - 1 ) ) - uFirst;
		// a wrong id of a damaged file would take all rows behind it out of their buckets
		if ( uAhead > uBehind && uLast <= uBehind ) [[unlikely]]
			continue;
		const uint64_t uNext = std::min<uint64_t> ( uAhead >> m_iShift, m_uLastBucket );
		while ( uBucket < uNext )
			pBuckets[++uBucket] = uint32_t ( i );
	}
	pBuckets[++uBucket] = uint32_t ( iRows );
	m_uCrowd = uint64_t ( iRows ) / uBucket * 4 + 16;
	m_bBuilt = true;
}

void RowBuckets_c::Reset ()
{
	m_dFirstRows.Reset ();
	m_bBuilt = false;
}

int64_t RowTable_c::FindNumber ( uint64_t uDocid ) const
{
	if ( !m_pRows || m_iRows < 1 )
		return -1;
	int64_t iFirst = 0;
	int64_t iLast = m_iRows - 1;
	const uint64_t uFirst = GetID ( 0 );
	if ( uDocid < uFirst || uDocid > GetID ( iLast ) )
		return -1;
	uint64_t uAhead = uDocid - uFirst; // ids that can lie between the first row and the one that is sought
	if ( m_pBuckets && m_pBuckets->IsBuilt () )
		uAhead = m_pBuckets->Narrow ( uAhead, iFirst, iLast );
	if ( iLast < iFirst )
		return -1;
	// where all ids are in use, as in most tables, this is the row
	if ( uAhead < uint64_t ( iLast - iFirst ) )
		iLast = iFirst + int64_t ( uAhead );
	if ( GetID ( iLast ) == uDocid )
		return iLast;
	while ( iFirst <= iLast )
	{
		const int64_t iMiddle = iFirst + ( iLast - iFirst ) / 2;
		const uint64_t uID = GetID ( iMiddle );
		if ( uID == uDocid )
			return iMiddle;
		if ( uID < uDocid )
			iFirst = iMiddle + 1;
		else
			iLast = iMiddle - 1;
	}
	return -1;
}
