// The Russian stemmer.

#pragma once

#include <cstdint>

/// Shortens in place a lower-case word of two-byte UTF-8 letters. A word with an odd number of bytes has others
/// too, and stays as it is. Returns whether the word changed.
bool stem_ru_utf8 ( uint8_t * pWord, int iLength );
