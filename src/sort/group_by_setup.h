// From the GROUP BY text of a query to what finds the group of a match.

#pragma once

#include "index/query.h"
#include "sort/group_sorter_base.h"

/// Sets the grouper and the flags. dColumns gets the columns that grouping reads. Without GROUP BY nothing is set,
/// unless bImplicit makes one group of all.
[[nodiscard]] bool SetupGroupBy ( const CVexQuery & tQuery, const IVexSchema & tSchema, bool bImplicit,
	CVexGroupSorterSettings & tSettings, vex::Vector_T<int> & dColumns, CVexString & sError );
