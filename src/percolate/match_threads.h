// Work that one call shares out among threads, which end with it.

#pragma once

#include <cstdint>
#include <functional>

/// Microseconds of work that are worth a thread. To start one takes a tenth of that, and more on a busy machine. Tests
/// make it less.
inline int64_t g_iThreadWorth = 500;

/// How many threads pay, of iMost, for work that takes one of them about so long.
int vexCountThreads ( int iMost, int64_t iMicroseconds );
/// Calls fnWork ( 0 ) to fnWork ( iThreads - 1 ), each on a thread of its own, and waits for them. The first one runs
/// on the caller's, and must do all of the work if the others come too late.
void vexRunThreads ( int iThreads, const std::function<void ( int )> & fnWork );
