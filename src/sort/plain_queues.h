// The 36 queues for matches that are not grouped.

#pragma once

#include "sort/match_order.h"

/// The caller owns it; null for an order that does not exist.
IVexMatchSorter * CreatePlainQueue (
	EVexSortFunc eFunc, bool bKbuffer, int iMaxMatches, bool bUsesAttrs, bool bNotify );
