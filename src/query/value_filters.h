// Filters for columns that hold a number, for the document id and for the weight.

#pragma once

#include "index/filter_settings.h"
#include "query/filter.h"

// For settings of the types FILTER_INTVALUES and FILTER_INTRANGE; null for any other.
IVexFilter * vexCreateIdFilter ( const CVexFilterSettings & tSettings );
IVexFilter * vexCreateWeightFilter ( const CVexFilterSettings & tSettings );
/// bSingle: the settings have one value, and the column's type takes it as it is.
IVexFilter * vexCreateIntFilter (
	const CVexFilterSettings & tSettings, const CVexAttrLocator & tLocator, bool bSingle );
/// A range.
IVexFilter * vexCreateFloatFilter ( const CVexFilterSettings & tSettings, const CVexAttrLocator & tLocator );
