// Builds one index from its section: settings, sources, then either the index or a list of stopwords.

#pragma once

#include "base/config_value.h"

#include <cstdio>

/// False for live indexes and others that the tool does not build.
bool IsBuilt ( const CVexConfigSection & hIndex );

/// True when the index, or the list, is complete. hSources holds all source sections by their names.
bool DoIndex ( const CVexConfigSection & hIndex, const char * sIndexName, const CVexConfigType & hSources,
	bool bVerbose, FILE * fpDumpRows );
