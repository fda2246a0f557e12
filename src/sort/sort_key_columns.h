// Texts and values within JSON attributes are no numbers that a comparator can read from a row. An order by them gets
// columns of its own, "@int_str2ptr_NAME", which point at the text.

#pragma once

#include "index/match_sorter.h"
#include "index/result_schema.h"

bool vexIsSortStringInternal ( const char * sColumn );

/// Gives each key of the order that needs it a column that is computed before sorting, or by the sorter when groups are
/// ordered by what is computed from them.
void SetupSortRemap ( CVexRsetSchema & tSchema, CVexMatchComparatorState & tState, bool bOfGroups );

struct VexStringSorterRemap_t
{
	CVexAttrLocator m_tSrc; ///< the text
	CVexAttrLocator m_tDst; ///< the column that points at it
};

/// Finds the columns of a sorter's schema that point at texts of the result. False when there are none.
bool vexSortGetStringRemap ( const IVexSchema & tSorterSchema, const IVexSchema & tResultSchema,
	vex::Vector_T<VexStringSorterRemap_t> & dRemap );
