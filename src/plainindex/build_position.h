// Where the running build is, for the crash report.

#pragma once

#include <cstdint>

extern int64_t g_iIndexerCurrentDocID;
extern int64_t g_iIndexerCurrentHits; ///< in the pool
extern int64_t g_iIndexerPoolStartDocID;
extern int64_t g_iIndexerPoolStartHit;
/// The documents that the running step of an SQL query asks for.
extern int64_t g_iIndexerCurrentRangeMin;
extern int64_t g_iIndexerCurrentRangeMax;
