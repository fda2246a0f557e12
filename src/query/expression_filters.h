// Filters over computed values, and over values within JSON attributes.

#pragma once

#include "index/filter_settings.h"
#include "index/query_modes.h"
#include "query/filter.h"

class IVexExpr;

/// Holds references of its own to the expression, whose result has the given type. Null sets the error.
IVexFilter * CreateExprFilter ( IVexExpr * pExpr, const CVexFilterSettings & tSettings, CVexString & sError,
	EVexCollation eCollation, EVexAttr eType );
/// Like that for a value within a JSON attribute. Documents without the key pass no condition on it, not even an
/// excluded one.
IVexFilter * CreateJsonFilter ( IVexExpr * pExpr, const CVexFilterSettings & tSettings, CVexString & sError,
	EVexCollation eCollation, EVexAttr eType );
/// For a whole JSON attribute, of which nothing else can be tested.
IVexFilter * vexCreateJsonNullFilter ( const CVexAttrLocator & tLocator, bool bIsNull );
