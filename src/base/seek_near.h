// Search for a place in something ascending that is mostly near.

#pragma once

#include <cstdint>

/// The first place from iFrom on that fnIsBefore() says no to, or iEnd: first in ever longer steps, then in ever
/// shorter ones.
template <typename FN>
[[gnu::always_inline]] inline int64_t vexSeekNear ( int64_t iFrom, int64_t iEnd, const FN & fnIsBefore )
{
	int64_t iStep = 1;
	for ( ; iStep <= iEnd - iFrom && fnIsBefore ( iFrom + iStep - 1 ); iStep *= 2 )
		iFrom += iStep;
	while ( iStep /= 2 )
		if ( iStep <= iEnd - iFrom && fnIsBefore ( iFrom + iStep - 1 ) )
			iFrom += iStep;
	return iFrom;
}
