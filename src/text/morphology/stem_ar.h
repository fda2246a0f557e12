// The Arabic stemmer.

#pragma once

#include <cstdint>

/// Reduces a word of two-byte UTF-8 letters to its root or stem in place; never longer than before. A last odd byte
/// moves along with the end. Returns whether the word changed.
bool stem_ar_utf8 ( uint8_t * pWord, int iLength );
