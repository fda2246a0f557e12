// Where a reader may enter a long doclist.

#pragma once

#include <cstdint>

struct SkiplistEntry_t
{
	uint64_t m_uBaseDocid = 0;
	int64_t m_iOffset = 0;
	int64_t m_iBaseHitlistPos = 0;
};
