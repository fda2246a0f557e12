/*
 * Finds rows by document id in an array sorted by id, which it borrows and doesn't copy. Find()
 * narrows the range by a table of buckets, if there is one, then by the distance of ids, and
 * bisects the rest. AttachNext() guesses the row of each match from an offset and searches only
 * when the guess fails. SetRows() makes the table invalid, so BuildHash() has to follow it, and
 * AllocHash() must come before that.
 */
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

	// The shift comes first, then each bucket's first row, then the row count as the end. With a
	// shift of 4, ids 100, 105 and 130 give the starts 0 and 2 and the end 3.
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
	// Also keeps the bucket number below within the table.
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

int RowLookup_c::AttachNext ( VecTraits_T<CVexMatch> dMatches, uint64_t & uOffset ) const
{
	// in copies, since members would be read again after each match that is written
	uint64_t uGuess = uOffset;
	const auto fnGuess = [&uGuess, pRows = m_pRows, uRows = uint64_t ( m_iRows ), iStride = int64_t ( m_iStride )] (
							 const CVexMatch & tMatch ) -> const uint32_t *
	{
		// An id below the guess wraps to a huge number and fails the range test too.
		const uint64_t uRow = tMatch.m_uDocID - uGuess;
		return uRow < uRows ? pRows + int64_t ( uRow ) * iStride : nullptr;
	};
	if ( !m_pRows )
		return 0;
	static constexpr int AHEAD = 64;
	const int iMatches = int ( dMatches.GetLength () );
	int i = 0;
	for ( ; i < iMatches; i++ )
	{
		CVexMatch & tMatch = dMatches[i];
		if ( i + AHEAD < iMatches )
			__builtin_prefetch ( fnGuess ( dMatches[i + AHEAD] ) );
		const uint32_t * pRow = fnGuess ( tMatch );
		if ( !pRow || vexRowDocid ( pRow ) != tMatch.m_uDocID ) [[unlikely]]
		{
			pRow = FindNext ( tMatch.m_uDocID, uOffset );
			if ( !pRow )
				break;
			uGuess = uOffset;
		}
		tMatch.m_pStatic = pRow + 2;
	}
	return i;
}
