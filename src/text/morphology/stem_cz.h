// The Czech stemmer.

#pragma once

#include <cstdint>

/// Removes a case ending and a possessive ending in place; never longer than before. Returns whether the word changed.
bool stem_cz ( uint8_t * pWord, int iLength );
