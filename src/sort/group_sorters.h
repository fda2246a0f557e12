// The sorters for grouped queries: one class for each way to group.

#pragma once

#include "sort/group_sorter_base.h"
#include "sort/match_order.h"

/// The caller owns it; null for a combination that does not exist. The group's own order is one of the generic ones.
IVexMatchSorter * CreateGroupSorter ( EVexSortFunc eMatchFunc, EVexSortFunc eGroupFunc, int iMaxMatches, int iPerGroup,
	const CVexGroupSorterSettings & tSettings, bool bNotify );
