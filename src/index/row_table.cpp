#include "index/row_table.h"

#include <algorithm>

void RowBuckets_c::Build ( const RowTable_c & tRows )
{
	const int64_t iRows = tRows.GetRows ();
	if ( m_dFirstRows.IsEmpty () || !iRows )
		return;

	const uint64_t uFirst = tRows.GetID ( 0 );
	m_iShift = 0;
	while ( ( tRows.GetID ( iRows - 1 ) - uFirst ) >> m_iShift > MAX_BUCKET )
		m_iShift++;

	uint32_t * pBuckets = m_dFirstRows.GetWritePtr ();
	uint32_t uBucket = 0;
	pBuckets[0] = 0;
	for ( int64_t i = 1; i < iRows; i++ )
	{
		// ids of a damaged file may lie behind the last one
		const uint64_t uNext = std::min<uint64_t> ( ( tRows.GetID ( i ) - uFirst ) >> m_iShift, MAX_BUCKET );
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

/// Most guesses are only a few rows off.
static constexpr int64_t NEAR = 2;

/// Some row, whatever the id.
int64_t RowCursor_c::Guess ( uint64_t uDocid ) const
{
	int64_t iFirst = 0;
	int64_t iLast = m_tTable.m_iRows - 1;
	const uint64_t uAhead = uDocid - m_uFirstID;
	const RowBuckets_c * pBuckets = m_tTable.m_pBuckets;
	if ( pBuckets && pBuckets->IsBuilt () && uAhead <= m_uRange && pBuckets->Guess ( uAhead, iFirst, iLast ) )
		return std::min ( iFirst, m_tTable.m_iRows - 1 );
	const double fRow = double ( m_iLastRow ) + GetDistance ( uDocid ) * m_fRowsPerID + 0.5;
	return int64_t ( std::clamp ( fRow, double ( iFirst ), double ( iLast ) ) );
}

const uint32_t * RowCursor_c::FindAmongGaps ( uint64_t uDocid )
{
	static constexpr int64_t FAR_OFF = 16;
	const int64_t iRows = m_tTable.m_iRows;
	if ( !m_tTable.m_pRows || iRows < 1 )
		return nullptr;
	if ( m_fRowsPerID == 0.0 && iRows > 1 )
	{
		m_uLastID = m_uFirstID = m_tTable.GetID ( 0 );
		m_uRange = m_tTable.GetID ( iRows - 1 ) - m_uFirstID;
		m_fRowsPerID = double ( iRows - 1 ) / std::max ( GetDistance ( m_tTable.GetID ( iRows - 1 ) ), 1.0 );
	}

	// the row is among these, or there is none
	const int64_t iGuess = Guess ( uDocid );
	int64_t iFirst = std::max<int64_t> ( iGuess - NEAR, 0 );
	int64_t iEnd = std::min ( iGuess + NEAR, iRows );
	for ( int64_t iStep = NEAR; iFirst > 0 && m_tTable.GetID ( iFirst ) > uDocid; iStep *= 2 )
	{
		iEnd = iFirst;
		iFirst = std::max<int64_t> ( iFirst - iStep, 0 );
	}
	for ( int64_t iStep = NEAR; iEnd < iRows && m_tTable.GetID ( iEnd ) <= uDocid; iStep *= 2 )
	{
		iFirst = iEnd;
		iEnd = std::min ( iEnd + iStep, iRows );
	}
	for ( int64_t iLeft = iEnd - iFirst; iLeft > 1; )
	{
		// no branch: whether the row lies in the upper half is anybody's guess
		const int64_t iHalf = iLeft / 2;
		const bool bUpper = m_tTable.GetID ( iFirst + iHalf ) <= uDocid;
		iFirst += bUpper ? iHalf : 0;
		iLeft -= iHalf;
	}
	if ( m_tTable.GetID ( iFirst ) != uDocid )
		return nullptr;

	const uint64_t uOffset = uDocid - uint64_t ( iFirst );
	m_uDenseRows = uOffset == m_uOffset ? uint64_t ( iRows ) : 0;
	m_uOffset = uOffset;
	if ( std::abs ( iFirst - iGuess ) > FAR_OFF && uDocid != m_uLastID )
		m_fRowsPerID = double ( iFirst - m_iLastRow ) / GetDistance ( uDocid );
	m_uLastID = uDocid;
	m_iLastRow = iFirst;
	return m_tTable.GetRow ( iFirst );
}

int RowCursor_c::AttachNext ( VecTraits_T<CVexMatch> dMatches )
{
	static constexpr int AHEAD = 64;
	if ( !m_uDenseRows )
		return AttachAmongGaps ( dMatches );
	// in copies, since members would be read again after each match that is written
	uint64_t uOffset = m_uOffset;
	const auto fnGuess = [&uOffset, pRows = m_tTable.m_pRows, uRows = uint64_t ( m_tTable.m_iRows ),
							 iStride = int64_t ( m_tTable.m_iStride )] ( const CVexMatch & tMatch ) -> const uint32_t *
	{
		const uint64_t uRow = tMatch.m_uDocID - uOffset;
		return uRow < uRows ? pRows + int64_t ( uRow ) * iStride : nullptr;
	};
	const int iMatches = int ( dMatches.GetLength () );
	int iWrong = -2;
	int i = 0;
	for ( ; i < iMatches; i++ )
	{
		CVexMatch & tMatch = dMatches[i];
		if ( i + AHEAD < iMatches )
			__builtin_prefetch ( fnGuess ( dMatches[i + AHEAD] ) );
		const uint32_t * pRow = fnGuess ( tMatch );
		if ( !pRow || vexRowDocid ( pRow ) != tMatch.m_uDocID ) [[unlikely]]
		{
			if ( iWrong == i - 1 )
				return i + AttachAmongGaps ( { &tMatch, iMatches - i } );
			iWrong = i;
			pRow = FindAmongGaps ( tMatch.m_uDocID );
			if ( !pRow )
				break;
			uOffset = m_uOffset;
		}
		tMatch.m_pStatic = vexRowAttrs ( pRow );
	}
	return i;
}

/// Not a part of the other loop, which takes a tenth longer with this in it.
[[gnu::noinline]] int RowCursor_c::AttachAmongGaps ( VecTraits_T<CVexMatch> dMatches )
{
	static constexpr int AHEAD = 12;
	if ( !m_tTable.m_pRows || m_tTable.m_iRows < 1 )
		return 0;
	const int iMatches = int ( dMatches.GetLength () );
	for ( int i = 0; i < iMatches; i++ )
	{
		if ( i + AHEAD < iMatches )
		{
			// where the search will look first
			const int64_t iGuess = Guess ( dMatches[i + AHEAD].m_uDocID );
			__builtin_prefetch ( m_tTable.GetRow ( std::max<int64_t> ( iGuess - NEAR, 0 ) ) );
			__builtin_prefetch ( m_tTable.GetRow ( std::min ( iGuess + NEAR, m_tTable.m_iRows - 1 ) ) );
		}
		const uint32_t * pRow = Find ( dMatches[i].m_uDocID );
		if ( !pRow )
			return i;
		dMatches[i].m_pStatic = vexRowAttrs ( pRow );
	}
	return iMatches;
}
