// Attributes as the keys of a source declare them.

#pragma once

#include "index/schema.h"

/// Reads "name", or "name:bits" for an integer.
CVexColumnInfo vexParseAttr ( const CVexString & sValue, EVexAttr eType, const char * sWarnPrefix );

/// Gives an integer attribute its width. One that no integer has is ignored with a warning.
void vexSetBitCount ( CVexColumnInfo & tAttr, int64_t iBits, const char * sWarnPrefix );
