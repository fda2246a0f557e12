// Where a reader may enter a long doclist.

#pragma once

#include "text/dictionary/dict_records.h"

#include <cstdint>

struct SkiplistEntry_t
{
	uint64_t m_uBaseDocid = 0;
	int64_t m_iOffset = 0;
	int64_t m_iBaseHitlistPos = 0;

	/// Goes on to the next entry, which is stored as distances. A damaged file may hold any: their sums wrap around.
	template <typename READER> void ReadNext ( READER & tReader )
	{
		m_uBaseDocid += VEX_SKIPLIST_BLOCK + tReader.UnzipOffset ();
		m_iOffset += 4 * VEX_SKIPLIST_BLOCK + tReader.UnzipOffset ();
		m_iBaseHitlistPos += tReader.UnzipOffset ();
	}
};
