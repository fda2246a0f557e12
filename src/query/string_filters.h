// Filters for columns that hold a text. A list of tags looks for them among the words of the text, byte by byte; every
// other comparison follows the collation. No text counts as an empty one, and that as null.

#pragma once

#include "index/filter_settings.h"
#include "index/query_modes.h"
#include "query/filter.h"

/// For settings of the types FILTER_STRING, FILTER_NULL and FILTER_STRINGLIST; null for any other.
IVexFilter * vexCreateStringFilter (
	const CVexFilterSettings & tSettings, EVexAttr eType, const CVexAttrLocator & tLocator, EVexCollation eCollation );
