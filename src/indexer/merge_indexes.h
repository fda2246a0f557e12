// Merges one plain index into another.

#pragma once

#include "base/config_value.h"
#include "index/filter_settings.h"

struct MergedIndex_t
{
	const char * m_sName;
	const CVexConfigSection & m_hSection;
};

/// True when the merged index is in its place.
bool DoMerge ( const MergedIndex_t & tDst, const MergedIndex_t & tSrc,
	const vex::Vector_T<CVexFilterSettings> & dFilters, bool bMergeKillLists );
