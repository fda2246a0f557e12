#include "plainindex/row_lookup.h"

void RowLookup_c::SetRows ( const uint32_t * pRows, int64_t iRows, int iStride )
{
	m_pRows = pRows;
	m_iRows = iRows;
	m_iStride = iStride;
	m_bHashed = false;
}

bool RowLookup_c::AllocHash ( CVexString & sError )
{
	return m_dHash.Alloc ( MAX_BUCKET + 5, sError );
}

void RowLookup_c::BuildHash ()
{
	if ( m_dHash.IsEmpty () || !m_iRows )
		return;

	uint64_t uFirst = GetID ( 0 );
	uint32_t uShift = 0;
	while ( ( GetID ( m_iRows - 1 ) - uFirst ) >> uShift > MAX_BUCKET )
		uShift++;

	uint32_t * pBuckets = m_dHash.GetWritePtr () + 1;
	uint32_t uBucket = 0;
	pBuckets[-1] = uShift;
	pBuckets[0] = 0;
	for ( int64_t i = 1; i < m_iRows; i++ )
	{
		// ids of a damaged file may lie behind the last one
		uint64_t uNext = std::min<uint64_t> ( ( GetID ( i ) - uFirst ) >> uShift, MAX_BUCKET );
		while ( uBucket < uNext )
			pBuckets[++uBucket] = uint32_t ( i );
	}
	pBuckets[++uBucket] = uint32_t ( m_iRows );
	m_bHashed = true;
}

void RowLookup_c::Reset ()
{
	m_dHash.Reset ();
	SetRows ( nullptr, 0, 0 );
}

const uint32_t * RowLookup_c::Find ( uint64_t uDocid ) const
{
	if ( !m_pRows || m_iRows < 1 )
		return nullptr;
	int64_t iFirst = 0;
	int64_t iLast = m_iRows - 1;
	uint64_t uFirst = GetID ( 0 );
	if ( uDocid < uFirst || uDocid > GetID ( iLast ) )
		return nullptr;
	uint64_t uAhead = uDocid - uFirst; // ids that can lie between the first row and the one that is sought
	if ( m_bHashed )
	{
		const uint32_t * pBucket = m_dHash.Begin () + 1 + ( uAhead >> m_dHash[0] );
		iFirst = pBucket[0];
		iLast = int64_t ( pBucket[1] ) - 1;
		uAhead &= ( 1ull << m_dHash[0] ) - 1;
	}
	if ( iLast < iFirst )
		return nullptr;
	// where all ids are in use, as in most tables, this is the row
	if ( uAhead < uint64_t ( iLast - iFirst ) )
		iLast = iFirst + int64_t ( uAhead );
	if ( GetID ( iLast ) == uDocid )
		return GetRow ( iLast );
	while ( iFirst <= iLast )
	{
		int64_t iMiddle = iFirst + ( iLast - iFirst ) / 2;
		uint64_t uID = GetID ( iMiddle );
		if ( uID == uDocid )
			return GetRow ( iMiddle );
		if ( uID < uDocid )
			iFirst = iMiddle + 1;
		else
			iLast = iMiddle - 1;
	}
	return nullptr;
}
