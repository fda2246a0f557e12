// From a source section to a data source.

#pragma once

#include "base/config_value.h"

class CVexSource;

/// Null after printing why. The caller owns the source.
CVexSource * SpawnSource ( const CVexConfigSection & hSource, const char * sSourceName );
