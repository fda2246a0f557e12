// Where a reader may enter a long doclist.

#pragma once

#include "base/vector.h"

#include <cstdint>

struct SkiplistEntry_t
{
	uint64_t m_uBaseDocid = 0;
	int64_t m_iOffset = 0;
	int64_t m_iBaseHitlistPos = 0;
};

/// The last entry that is not above the id; -1 for none.
inline int SkiplistFindSpan ( const vex::Vector_T<SkiplistEntry_t> & dSkiplist, uint64_t uDocid )
{
	int iFirst = -1;
	int iEnd = int ( dSkiplist.GetLength () );
	while ( iEnd - iFirst > 1 )
	{
		int iMiddle = iFirst + ( iEnd - iFirst ) / 2;
		( dSkiplist[iMiddle].m_uBaseDocid <= uDocid ? iFirst : iEnd ) = iMiddle;
	}
	return iFirst;
}
