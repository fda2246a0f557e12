// SUM, AVG, MIN, MAX and GROUP_CONCAT: how the value of a group grows with each match that joins it.
//
// A value has two forms. While matches come it is running: an average is a sum, and sums of floats are doubles where
// the column has room for one. Its final form is what readers of the column expect.

#pragma once

#include "index/schema.h"

class IAggrFunc
{
public:
	virtual ~IAggrFunc () = default;
	/// The first match of a group, as it came.
	virtual void Start ( CVexMatch & ) const {}
	/// With bGrouped the match is a group itself, in its final form.
	virtual void Update ( CVexMatch & tGroup, const CVexMatch & tPushed, bool bGrouped ) const = 0;
	/// From the running form to the final one, and back.
	virtual void Finalize ( CVexMatch & ) const {}
	virtual void Ungroup ( CVexMatch & ) const {}
};

/// The caller owns it. Null for a column whose type has no such function: it keeps the value of the first match.
IAggrFunc * CreateAggregate ( const CVexColumnInfo & tCol, const CVexAttrLocator & tLocCount );
