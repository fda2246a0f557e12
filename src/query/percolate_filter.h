// Conditions on a bare number: stored queries are chosen by them.

#pragma once

#include "index/filter_settings.h"

class PercolateFilter_i
{
public:
	virtual ~PercolateFilter_i () = default;
	virtual bool Eval ( int64_t iValue ) const = 0;
};

/// Null for null. The settings must outlive the filter, which the caller owns.
PercolateFilter_i * CreatePercolateFilter ( const CVexFilterSettings * pSettings );
