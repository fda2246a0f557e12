// Conditions on the attributes of one document, ready to be asked.

#pragma once

#include "base/match.h"
#include "base/schema.h"
#include "query/filter_settings.h"

class IVexFilter
{
public:
	virtual ~IVexFilter () = default;
	virtual bool Eval ( const CVexMatch & tMatch ) const = 0;
	/// False for a filter that needs no more than the document id.
	virtual bool UsesAttrs () const { return true; }
};

/// A filter for a range of an attribute that holds a number, or of "@id". Null with an error for anything else. The
/// caller owns it.
IVexFilter * vexCreateFilter ( const CVexFilterSettings & tSettings, const IVexSchema & tSchema, CVexString & sError );
/// Passes what both pass, and owns both. Either may be null.
IVexFilter * vexJoinFilters ( IVexFilter * pFirst, IVexFilter * pSecond );
