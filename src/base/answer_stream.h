// The engine prints its log on standard output, which a file or a pipe gets only when there is much of it. So a program
// that answers there takes it away first of all, and so does any server: else its warnings come hours late.

#pragma once

#include <cstdio>

/// What the engine prints goes to standard error from then on, each line at once. Gives a stream to what was standard
/// output; null on failure.
FILE * vexTakeStdout ();
