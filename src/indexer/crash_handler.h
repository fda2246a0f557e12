// Reports a crash of the tool: where it was in the data, and in the code.

#pragma once

void SetSignalHandlers ();
