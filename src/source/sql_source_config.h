// The settings of an SQL source from its section.

#pragma once

#include "base/config_value.h"
#include "source/sql_source.h"

/// False after printing why.
[[nodiscard]] bool SqlParamsConfigure (
	CVexSourceParams_SQL & tParams, const CVexConfigSection & hSource, const char * sSourceName );

// "uint tags from query; SELECT ..." and "comments from ranged-query; SELECT ...; SELECT ...". False after printing
// why.
[[nodiscard]] bool ParseMultiAttr ( const char * sText, CVexColumnInfo & tAttr, const char * sSourceName );
[[nodiscard]] bool ParseJoinedField ( const char * sText, CVexJoinedField & tField, const char * sSourceName );
