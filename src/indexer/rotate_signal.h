// Tells the running search server that new index files wait for it.

#pragma once

#include "base/config_value.h"

/// True when the server got the signal. Without bForce nothing is sent unless each index is to be announced.
bool SendRotate ( const CVexConfig & hConf, bool bForce );
