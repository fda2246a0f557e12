// The attribute rows of a loaded index, and the way from a document id to its row. A row is the id as two words and the
// schema's row behind it; ids ascend.

#pragma once

#include "base/attr_types.h"
#include "base/mapped_memory.h"
#include "index/match.h"

class RowLookup_c
{
public:
	/// The rows stay the caller's; null when they are only counted. The stride is the schema's row size and 2.
	void SetRows ( const uint32_t * pRows, int64_t iRows, int iStride );
	/// Makes room for a table of buckets, which spares a search over many rows most of its steps.
	[[nodiscard]] bool AllocHash ( CVexString & sError );
	/// Fills the table, when there is one; it reads all ids.
	void BuildHash ();
	void Reset ();

	/// Null when no document has this id.
	const uint32_t * Find ( uint64_t uDocid ) const;
	/// For ascending ids, which mostly lie as many rows apart as they differ. uOffset is how much the last found id and
	/// its row did; it may start with anything.
	const uint32_t * FindNext ( uint64_t uDocid, uint64_t & uOffset ) const
	{
		const uint64_t uRow = uDocid - uOffset;
		if ( uRow < uint64_t ( m_iRows ) && m_pRows && GetID ( int64_t ( uRow ) ) == uDocid ) [[likely]]
			return GetRow ( int64_t ( uRow ) );
		const uint32_t * pRow = Find ( uDocid );
		if ( pRow )
			uOffset = uDocid - uint64_t ( ( pRow - m_pRows ) / m_iStride );
		return pRow;
	}
	/// The same for many matches at once, up to the first one without a row. Returns its place.
	int AttachNext ( VecTraits_T<CVexMatch> dMatches, uint64_t & uOffset ) const;
	const uint32_t * GetRow ( int64_t iRow ) const { return m_pRows + iRow * m_iStride; }
	int64_t GetRows () const { return m_iRows; }
	int64_t GetHashBytes () const { return m_dHash.GetLengthBytes (); }

private:
	static constexpr uint32_t MAX_BUCKET = 0x3FFFF;

	const uint32_t * m_pRows = nullptr;
	int64_t m_iRows = 0;
	int m_iStride = 0;
	/// How far an id is shifted to give its bucket; then for each bucket its first row, and the row count behind the
	/// last.
	CVexLargeBuffer<uint32_t> m_dHash;
	bool m_bHashed = false;

	uint64_t GetID ( int64_t iRow ) const { return vexRowDocid ( GetRow ( iRow ) ); }
};
