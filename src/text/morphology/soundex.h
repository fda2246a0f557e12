// Soundex: words that sound alike in English get the same code.

#pragma once

#include <cstdint>

/// Replaces a word of iLength bytes and a zero byte by its code, in place. True when the word changed; it never grows.
/// A word with other bytes than a-z stays.
bool stem_soundex ( uint8_t * pWord, int iLength );
