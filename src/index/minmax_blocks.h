// What is known of the rows of an index without a look at them: for each block, and for all, a pair of rows with the
// least and the greatest value of each number. The ids of a pair are those of the first and the last row.

#pragma once

#include "base/attr_types.h"
#include "base/seek_near.h"

/// Rows of each block but the last.
constexpr int VEX_MINMAX_BLOCK = 128;

/// A view: the pairs stay their owner's.
class MinMaxBlocks_c
{
public:
	/// Nothing is known.
	MinMaxBlocks_c () = default;
	/// The pair of all rows stands behind those of the blocks. The stride is the schema's.
	MinMaxBlocks_c ( const uint32_t * pPairs, int64_t iBlocks, int iStride )
		: m_pPairs ( pPairs ), m_iBlocks ( pPairs ? iBlocks : 0 ), m_iStride ( iStride )
	{
	}
	int64_t GetLength () const { return m_iBlocks; }

	// The number of blocks asks for all rows.
	const uint32_t * GetLeast ( int64_t iBlock ) const { return m_pPairs + iBlock * 2 * m_iStride; }
	const uint32_t * GetGreatest ( int64_t iBlock ) const { return GetLeast ( iBlock ) + m_iStride; }

	/// The first block from this one on whose last row has the id or a greater one; the number of blocks for none.
	int64_t Find ( uint64_t uDocid, int64_t iFrom ) const
	{
		return vexSeekNear (
			iFrom, m_iBlocks, [&] ( int64_t iBlock ) { return vexRowDocid ( GetGreatest ( iBlock ) ) < uDocid; } );
	}

private:
	const uint32_t * m_pPairs = nullptr;
	int64_t m_iBlocks = 0;
	int m_iStride = 0;
};
