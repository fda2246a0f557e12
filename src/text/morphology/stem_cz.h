// The Czech stemmer.

#pragma once

#include <cstdint>

/// Cuts the endings off a lower-case word of iLength bytes and a zero byte, in place. True when the word changed; it
/// never grows. A letter may lose the second of its two bytes, so the stem need not be valid UTF-8.
bool stem_cz ( uint8_t * pWord, int iLength );
