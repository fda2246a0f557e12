// Where the running build is, for the crash report.

#pragma once

#include <cstdint>

inline int64_t g_iIndexerCurrentDocID = 0;
inline int64_t g_iIndexerCurrentHits = 0; ///< in the pool
inline int64_t g_iIndexerPoolStartDocID = 0;
inline int64_t g_iIndexerPoolStartHit = 0;
/// The documents that the running step of an SQL query asks for.
inline int64_t g_iIndexerCurrentRangeMin = 0;
inline int64_t g_iIndexerCurrentRangeMax = 0;
