// Filters for columns that hold a list of numbers. ANY asks for one fitting value, ALL for nothing but fitting ones; a
// document without values never passes.

#pragma once

#include "index/filter_settings.h"
#include "query/filter.h"

/// For settings of the types FILTER_INTVALUES and FILTER_INTRANGE; null for any other. Anything but ALL means ANY.
IVexFilter * vexCreateMvaFilter (
	const CVexFilterSettings & tSettings, EVexAttr eType, const CVexAttrLocator & tLocator );
