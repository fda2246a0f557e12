// The Russian stemmer.

#pragma once

#include <cstdint>

/// Cuts the ending off a lower-case UTF-8 word of iLength bytes and a zero byte, in place. True when the word changed;
/// nothing may be left of it. Every letter has to take two bytes: an odd number of bytes stays as it is.
bool stem_ru_utf8 ( uint8_t * pWord, int iLength );
