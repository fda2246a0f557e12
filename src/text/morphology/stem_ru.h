// The Russian stemmer.

#pragma once

#include <cstdint>

/// Shortens in place a lower-case word of two-byte UTF-8 letters. A tail that is no whole letter stays as it is.
/// Returns whether the word changed.
bool stem_ru_utf8 ( uint8_t * pWord, int iLength );
