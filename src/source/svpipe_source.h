// Reads documents from tab- and comma-separated rows, the output of a command.

#pragma once

#include "base/config_value.h"

#include <cstdio>

class CVexSource;

/// Take over the pipe, also on failure. Null after printing why. The caller owns the source.
CVexSource * vexCreateSourceTSVpipe ( const CVexConfigSection & hSource, FILE * pPipe, const char * sName );
CVexSource * vexCreateSourceCSVpipe ( const CVexConfigSection & hSource, FILE * pPipe, const char * sName );
