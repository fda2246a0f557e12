// What the tool prints while it works and at its end.

#pragma once

#include "base/index_progress.h"

/// For CVexIndex::SetProgressCallback(). On a terminal the running phase redraws one line.
void ShowProgress ( const CVexIndexProgress * pProgress, bool bPhaseEnd );
/// The time is in microseconds.
void ReportIOStats ( const char * sName, int64_t iOps, int64_t iTime, int64_t iBytes );
