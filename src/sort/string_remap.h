// Sorting by a text needs a column of its own, "@int_str2ptr_NAME", which points at the text of the column NAME.

#pragma once

#include "index/schema.h"

struct VexStringSorterRemap_t
{
	CVexAttrLocator m_tSrc; ///< the text
	CVexAttrLocator m_tDst; ///< the column that points at it
};

/// Finds the columns of a sorter's schema that point at texts of the result. False when there are none.
bool vexSortGetStringRemap ( const IVexSchema & tSorterSchema, const IVexSchema & tResultSchema,
	vex::Vector_T<VexStringSorterRemap_t> & dRemap );
