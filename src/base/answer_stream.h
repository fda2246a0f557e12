// For programs that answer on standard output, where the engine prints its log.

#pragma once

#include <cstdio>

/// What the engine prints goes to standard error from then on. Gives a stream to what was standard output; null on
/// failure.
FILE * vexTakeStdout ();
