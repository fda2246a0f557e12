// Makes text acceptable to an XML parser by turning what does not belong into blanks.

#pragma once

#include <cstdint>

/// Blanks control characters and broken sequences. The text is one piece of a stream: returns how much of it is
/// complete, for a sequence may go on in the next piece. In the last piece all of it is.
int64_t vexRepairUTF8 ( uint8_t * pText, int64_t iLength, bool bLast );
