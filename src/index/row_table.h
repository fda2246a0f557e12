// The attribute rows of one part of an index, and the way from a document id to its row. A row is the id as two words
// and the schema's row behind it; ids ascend.

#pragma once

#include "base/attr_types.h"
#include "base/mapped_memory.h"
#include "index/match.h"

class RowTable_c;

/// Spares lookups over many rows most of their steps.
class RowBuckets_c
{
public:
	/// Makes room for the table of so many rows.
	[[nodiscard]] bool Alloc ( int64_t iRows, CVexString & sError );
	/// Fills it, when there is room; that reads all ids.
	void Build ( const RowTable_c & tRows );
	/// The rows are others now; the room stays.
	void Clear () { m_bBuilt = false; }
	void Reset ();
	bool IsBuilt () const { return m_bBuilt; }
	int64_t GetLengthBytes () const { return m_dFirstRows.GetLengthBytes (); }

	/// Narrows a range of rows to those that can have an id which lies so far behind the first one. Returns how far it
	/// lies behind the least id of that range.
	uint64_t Narrow ( uint64_t uAhead, int64_t & iFirst, int64_t & iLast ) const
	{
		const uint32_t * pBucket = m_dFirstRows.Begin () + ( uAhead >> m_iShift );
		iFirst = pBucket[0];
		iLast = int64_t ( pBucket[1] ) - 1;
		return uAhead & ( ( uint64_t ( 1 ) << m_iShift ) - 1 );
	}
	/// The same, and moves iFirst on to where the row is to be expected. False where many ids lie close together: their
	/// bucket doesn't tell.
	bool Guess ( uint64_t uAhead, int64_t & iFirst, int64_t & iLast ) const
	{
		const uint64_t uInBucket = Narrow ( uAhead, iFirst, iLast );
		const uint64_t uRows = uint64_t ( iLast + 1 - iFirst );
		if ( uRows > m_uCrowd )
			return false;
		iFirst += int64_t ( uRows * uInBucket >> m_iShift );
		return true;
	}

private:
	CVexLargeBuffer<uint32_t> m_dFirstRows; ///< of each bucket, and the number of rows behind the last
	uint32_t m_uLastBucket = 0;
	int m_iShift = 0;	   ///< turns an id into its bucket
	uint64_t m_uCrowd = 0; ///< more rows than most buckets have where ids are spread evenly
	bool m_bBuilt = false;
};

/// A view: the rows stay their owner's.
class RowTable_c
{
public:
	/// For documents that bring their attributes along, or have none.
	RowTable_c () = default;
	/// Null rows are only counted. The stride is the schema's. The buckets, if any, may come later.
	RowTable_c ( const uint32_t * pRows, int64_t iRows, int iStride, const RowBuckets_c * pBuckets = nullptr )
		: m_pRows ( pRows ), m_iRows ( iRows ), m_iStride ( iStride ), m_pBuckets ( pBuckets )
	{
	}

	bool HasRows () const { return m_iStride > 0; }
	int64_t GetRows () const { return m_iRows; }
	int GetStride () const { return m_iStride; }
	const uint32_t * GetRow ( int64_t iRow ) const { return m_pRows + iRow * m_iStride; }
	uint64_t GetID ( int64_t iRow ) const { return vexRowDocid ( GetRow ( iRow ) ); }

	/// Negative when no document has this id.
	int64_t FindNumber ( uint64_t uDocid ) const;
	/// Null when no document has this id.
	const uint32_t * Find ( uint64_t uDocid ) const
	{
		const int64_t iRow = FindNumber ( uDocid );
		return iRow < 0 ? nullptr : GetRow ( iRow );
	}

private:
	friend class RowCursor_c;

	const uint32_t * m_pRows = nullptr;
	int64_t m_iRows = 0;
	int m_iStride = 0;
	const RowBuckets_c * m_pBuckets = nullptr;
};
