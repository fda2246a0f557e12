// The way from ascending document ids to their rows, one after the other or many at once.

#pragma once

#include "index/row_table.h"

/// Finds the rows of ascending ids. Each search begins where buckets or the last one let expect the row, and widens
/// from there in doubling steps; so no order of ids costs much more than a search from the top.
class RowCursor_c
{
public:
	RowCursor_c () = default;
	explicit RowCursor_c ( const RowTable_c & tTable )
		: m_tTable ( tTable ), m_uDenseRows ( tTable.m_pRows ? uint64_t ( tTable.m_iRows ) : 0 )
	{
	}
	const RowTable_c & GetTable () const { return m_tTable; }

	/// As far as is known, ids lie as many rows apart as they differ: Find() reads nothing but the row.
	bool IsDense () const { return m_uDenseRows; }
	/// Null when no document has this id.
	const uint32_t * Find ( uint64_t uDocid )
	{
		const uint64_t uRow = uDocid - m_uOffset;
		if ( uRow < m_uDenseRows && m_tTable.GetID ( int64_t ( uRow ) ) == uDocid ) [[likely]]
			return m_tTable.GetRow ( int64_t ( uRow ) );
		return FindAmongGaps ( uDocid );
	}
	/// Its row will be asked for soon.
	void Prefetch ( uint64_t uDocid ) const
	{
		const uint64_t uRow = uDocid - m_uOffset;
		if ( uRow < m_uDenseRows ) [[likely]]
			__builtin_prefetch ( m_tTable.GetRow ( int64_t ( uRow ) ) );
		else if ( m_fRowsPerID != 0.0 )
			__builtin_prefetch ( m_tTable.GetRow ( Guess ( uDocid ) ) );
	}
	/// Gives many matches their rows, up to the first one without. Returns its place.
	int AttachNext ( VecTraits_T<CVexMatch> dMatches );

private:
	RowTable_c m_tTable;
	uint64_t m_uOffset = 1;	   ///< between the last found id and its row; the first row mostly has id 1
	uint64_t m_uDenseRows = 0; ///< all rows while ids lie as many rows apart as they differ, else none
	uint64_t m_uFirstID = 0;   ///< of the table; known once there was a search among gaps
	uint64_t m_uRange = 0;	   ///< from there to the last one
	// where the last search among gaps ended, and what the last one that began far off says of the rows behind it
	uint64_t m_uLastID = 0;
	int64_t m_iLastRow = 0;
	double m_fRowsPerID = 0.0;
	bool m_bRowMissing = false; ///< of a document among others whose rows lie close together

	double GetDistance ( uint64_t uDocid ) const
	{
		return uDocid >= m_uLastID ? double ( uDocid - m_uLastID ) : -double ( m_uLastID - uDocid );
	}
	int64_t Guess ( uint64_t uDocid ) const;
	int64_t GuessWindow ( uint64_t uDocid ) const;
	int64_t FindInWindow ( int64_t iRow, uint64_t uDocid ) const;
	int64_t FindFar ( uint64_t uDocid );
	const uint32_t * FindAmongGaps ( uint64_t uDocid );
	int AttachClose ( VecTraits_T<CVexMatch> dMatches );
	int AttachByBuckets ( VecTraits_T<CVexMatch> dMatches );
	int AttachAmongGaps ( VecTraits_T<CVexMatch> dMatches );
};
