// Conditions for tests.

#pragma once

#include "index/filter_settings.h"

// Makes an integer range with both bounds included; without iMax it reaches up to INT64_MAX.
inline CVexFilterSettings RangeFilter ( const char * sAttr, int64_t iMin, int64_t iMax = INT64_MAX )
{
	CVexFilterSettings tFilter;
	tFilter.m_sAttrName = sAttr;
	tFilter.m_eType = FILTER_INTRANGE;
	tFilter.m_iMinValue = iMin;
	tFilter.m_iMaxValue = iMax;
	return tFilter;
}
