// Words that sound alike get the same code: a variant of American Soundex.

#pragma once

#include <cstdint>

/// Rewrites a word of a-z in place; never longer than before. Other words stay. Returns whether the word changed.
bool stem_soundex ( uint8_t * pWord, int iLength );
