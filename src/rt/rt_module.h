// What all live indexes of the process share.

#pragma once

#include "base/config_parser.h"

class CVexSchema;

/// Seconds between two saves of memory.
int64_t GetRtFlushPeriod ();
void vexSetRtFlushPeriod ( int64_t iSeconds );
/// Whether optimizing merges the smallest disk chunks first, and not the oldest.
bool vexGetProgressiveMerge ();
void vexSetProgressiveMerge ( bool bProgressive );
/// Accepts schemas without attributes.
void vexRTSetTestMode ();

/// The fields and attributes that the section of a live index declares. A lenient call accepts a schema without fields
/// or attributes, and attributes named like fields. The error may hold a warning when the result is true.
[[nodiscard]] bool vexRTSchemaConfigure (
	const CVexConfigSection & hIndex, CVexSchema & tSchema, CVexString & sError, bool bLenient );
