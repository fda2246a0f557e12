// The matches of a search as JSON: values as themselves, by the names of their columns.

#pragma once

#include "base/json/json_object.h"
#include "index/schema.h"

/// Id, weight and every column of a match that stands without its index.
JsonObj_c MatchToJson ( const CVexMatch & tMatch, const IVexSchema & tSchema );
