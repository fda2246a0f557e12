#include "index/row_cursor.h"

#include <algorithm>
#include <array>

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

static constexpr int64_t WINDOW = 8;

/// The first of some rows that have this id where ids are spread evenly. Negative where buckets don't tell.
inline int64_t RowCursor_c::GuessWindow ( uint64_t uDocid ) const
{
	const RowBuckets_c * pBuckets = m_tTable.m_pBuckets;
	const uint64_t uAhead = uDocid - m_uFirstID;
	int64_t iRow = 0;
	int64_t iLast = 0;
	if ( !pBuckets || !pBuckets->IsBuilt () || uAhead > m_uRange || m_tTable.m_iRows < WINDOW ||
		 !pBuckets->Guess ( uAhead, iRow, iLast ) )
		return -1;
	return std::clamp<int64_t> ( iRow - WINDOW / 2, 0, m_tTable.m_iRows - WINDOW );
}

/// Negative when the id lies elsewhere. Nothing waits for a branch here, so the processor looks for many rows at once.
inline int64_t RowCursor_c::FindInWindow ( int64_t iRow, uint64_t uDocid ) const
{
	if ( iRow < 0 )
		return -1;
	for ( int64_t iHalf = WINDOW / 2; iHalf; iHalf /= 2 )
		iRow += iHalf * int64_t ( m_tTable.GetID ( iRow + iHalf ) <= uDocid );
	return m_tTable.GetID ( iRow ) == uDocid ? iRow : -1;
}

/// Negative when no document has this id.
int64_t RowCursor_c::FindFar ( uint64_t uDocid )
{
	static constexpr int64_t FAR_OFF = 16;
	const int64_t iRows = m_tTable.m_iRows;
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
		return -1;
	if ( std::abs ( iFirst - iGuess ) > FAR_OFF && uDocid != m_uLastID )
		m_fRowsPerID = double ( iFirst - m_iLastRow ) / GetDistance ( uDocid );
	return iFirst;
}

const uint32_t * RowCursor_c::FindAmongGaps ( uint64_t uDocid )
{
	const int64_t iRows = m_tTable.m_iRows;
	if ( !m_tTable.m_pRows || iRows < 1 )
		return nullptr;
	if ( m_fRowsPerID == 0.0 && iRows > 1 )
	{
		m_uLastID = m_uFirstID = m_tTable.GetID ( 0 );
		m_uRange = m_tTable.GetID ( iRows - 1 ) - m_uFirstID;
		m_fRowsPerID = double ( iRows - 1 ) / std::max ( GetDistance ( m_tTable.GetID ( iRows - 1 ) ), 1.0 );
	}
	int64_t iRow = FindInWindow ( GuessWindow ( uDocid ), uDocid );
	if ( iRow < 0 )
		iRow = FindFar ( uDocid );
	if ( iRow < 0 )
		return nullptr;
	const uint64_t uOffset = uDocid - uint64_t ( iRow );
	m_uDenseRows = uOffset == m_uOffset ? uint64_t ( iRows ) : 0;
	m_uOffset = uOffset;
	m_uLastID = uDocid;
	m_iLastRow = iRow;
	return m_tTable.GetRow ( iRow );
}

int RowCursor_c::AttachNext ( VecTraits_T<CVexMatch> dMatches )
{
	static constexpr int AHEAD = 64; // measured with counts by a number in several threads: the outer caches need more
	const int iMatches = int ( dMatches.GetLength () );
	int i = 0;
	// there may have been a single gap
	for ( ; i < 2 && i < iMatches && !m_uDenseRows; i++ )
	{
		const uint32_t * pRow = Find ( dMatches[i].m_uDocID );
		if ( !pRow )
			return i;
		dMatches[i].m_pStatic = vexRowAttrs ( pRow );
	}
	if ( !m_uDenseRows )
		return i + AttachAmongGaps ( { dMatches.Begin () + i, iMatches - i } );
	// in copies, since members would be read again after each match that is written
	uint64_t uOffset = m_uOffset;
	const auto fnGuess = [&uOffset, pRows = m_tTable.m_pRows, uRows = uint64_t ( m_tTable.m_iRows ),
							 iStride = int64_t ( m_tTable.m_iStride )] ( const CVexMatch & tMatch ) -> const uint32_t *
	{
		const uint64_t uRow = tMatch.m_uDocID - uOffset;
		return uRow < uRows ? pRows + int64_t ( uRow ) * iStride : nullptr;
	};
	int iWrong = -2;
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

namespace
{
/// A match and the row that may be its own.
struct Place_t
{
	static constexpr int64_t AHEAD = 32; ///< the processor alone would ask for rows too late

	CVexMatch * m_pMatch = nullptr;
	const uint32_t * m_pRow = nullptr;

	/// Never behind the last match, though a damaged table may have its id more than once.
	void Step ( int64_t iStride, const CVexMatch * pLast )
	{
		m_pMatch->m_pStatic = vexRowAttrs ( m_pRow );
		// a branch would often be guessed wrong
		m_pMatch += int ( vexRowDocid ( m_pRow ) == m_pMatch->m_uDocID ) & int ( m_pMatch < pLast );
		__builtin_prefetch ( m_pRow + AHEAD * iStride );
		m_pRow += iStride;
	}
};

constexpr int PARTS = 4;
using Places_t = std::array<Place_t, PARTS + 1>;
} // namespace

/// Each step waits for the one before it, but not for those of the other parts.
static Places_t StepAll ( Places_t dPlaces, int64_t iSteps, int64_t iStride )
{
	auto [tFirst, tSecond, tThird, tFourth, tEnd] = dPlaces; // a loop over them would leave them in the memory
	for ( ; iSteps > 0; iSteps-- )
	{
		tFirst.Step ( iStride, tEnd.m_pMatch );
		tSecond.Step ( iStride, tEnd.m_pMatch );
		tThird.Step ( iStride, tEnd.m_pMatch );
		tFourth.Step ( iStride, tEnd.m_pMatch );
	}
	return { tFirst, tSecond, tThird, tFourth, tEnd };
}

/// Where matches lie close together, all rows between them are looked at. Attaches nothing where these take longer than
/// a search for each match, or once a document had no row: each such one would end this early.
int RowCursor_c::AttachClose ( VecTraits_T<CVexMatch> dMatches )
{
	static constexpr int64_t CLOSE = 4;			 ///< rows for each match
	static constexpr int64_t SEARCH_WORDS = 128; ///< of rows that pass by while one is found without buckets
	const int64_t iStride = m_tTable.m_iStride;
	const bool bBuckets = m_tTable.m_pBuckets && m_tTable.m_pBuckets->IsBuilt ();
	const int64_t iClose = std::max ( CLOSE, bBuckets ? 0 : SEARCH_WORDS / iStride );
	const int64_t iMatches = dMatches.GetLength ();
	if ( m_bRowMissing )
		return 0;
	// most tables have as many here as on average, and to find the rows below in vain takes longer than they would save
	if ( double ( dMatches.Last ().m_uDocID - dMatches[0].m_uDocID ) * double ( m_tTable.m_iRows ) >
		 double ( m_uRange ) * double ( iClose * iMatches ) )
		return 0;
	Places_t dStarts; // of the parts, and the last match
	for ( int i = 0; i <= PARTS; i++ )
	{
		dStarts[i].m_pMatch = &dMatches[( iMatches - 1 ) * i / PARTS];
		Prefetch ( dStarts[i].m_pMatch->m_uDocID );
	}
	int64_t iSteps = iClose * iMatches;
	for ( int i = 0; i <= PARTS; i++ )
	{
		dStarts[i].m_pRow = Find ( dStarts[i].m_pMatch->m_uDocID );
		m_bRowMissing = !dStarts[i].m_pRow;
		if ( m_bRowMissing || dStarts[i].m_pRow - dStarts[0].m_pRow > iClose * iMatches * iStride )
			return 0;
		if ( i )
			iSteps = std::min ( iSteps, ( dStarts[i].m_pRow - dStarts[i - 1].m_pRow ) / iStride );
	}
	Places_t dPlaces = StepAll ( dStarts, iSteps, iStride );
	for ( int i = 0; i < PARTS; i++ )
	{
		Place_t & tPlace = dPlaces[i];
		const Place_t & tEnd = dStarts[i + 1];
		while ( tPlace.m_pRow < tEnd.m_pRow && tPlace.m_pMatch < tEnd.m_pMatch )
			tPlace.Step ( iStride, tEnd.m_pMatch );
		m_bRowMissing = tPlace.m_pMatch < tEnd.m_pMatch;
		if ( m_bRowMissing )
			return int ( tPlace.m_pMatch - dMatches.Begin () );
		tEnd.m_pMatch->m_pStatic = vexRowAttrs ( tEnd.m_pRow ); // it got the rows behind the last match before it
	}
	return int ( iMatches );
}

/// Of many rows at once, so that none waits for the memory.
int RowCursor_c::AttachByBuckets ( VecTraits_T<CVexMatch> dMatches )
{
	static constexpr int AHEAD = 32; // measured with ids that are hashes
	int64_t dWindows[AHEAD];		 // of the next matches
	const int iMatches = int ( dMatches.GetLength () );
	const auto fnAskFor = [&] ( int i )
	{
		const int64_t iWindow = GuessWindow ( dMatches[i].m_uDocID );
		// where the search may look in its first two steps; the last one stays close
		for ( const int64_t iRow : { WINDOW / 4, WINDOW / 2, WINDOW * 3 / 4 } )
			__builtin_prefetch ( m_tTable.GetRow ( std::max<int64_t> ( iWindow, 0 ) + iRow ) );
		dWindows[i % AHEAD] = iWindow;
	};
	for ( int i = 0; i < std::min ( iMatches, AHEAD ); i++ )
		fnAskFor ( i );
	for ( int i = 0; i < iMatches; i++ )
	{
		const int64_t iRow = FindInWindow ( dWindows[i % AHEAD], dMatches[i].m_uDocID );
		const uint32_t * pRow = iRow < 0 ? Find ( dMatches[i].m_uDocID ) : m_tTable.GetRow ( iRow );
		if ( !pRow )
			return i;
		dMatches[i].m_pStatic = vexRowAttrs ( pRow );
		if ( i + AHEAD < iMatches )
			fnAskFor ( i + AHEAD );
	}
	return iMatches;
}

/// Not a part of the other loop, which takes a tenth longer with this in it.
[[gnu::noinline]] int RowCursor_c::AttachAmongGaps ( VecTraits_T<CVexMatch> dMatches )
{
	static constexpr int AHEAD = 12;
	static constexpr int64_t FEW = 32; // are sought sooner than the ends of all parts are found
	if ( !m_tTable.m_pRows || m_tTable.m_iRows < 1 )
		return 0;
	const int iMatches = int ( dMatches.GetLength () );
	int i = iMatches > FEW ? AttachClose ( dMatches ) : 0;
	if ( i < iMatches && GuessWindow ( dMatches[i].m_uDocID ) >= 0 )
		return i + AttachByBuckets ( { &dMatches[i], iMatches - i } );
	for ( ; i < iMatches; i++ )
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
			break;
		dMatches[i].m_pStatic = vexRowAttrs ( pRow );
	}
	return i;
}
