// Words that sound alike get the same code: the primary code of Double Metaphone, at any length.

#pragma once

#include <cstdint>

/// Replaces a word in place; the code can be longer, up to 128 bytes. Words with letters outside the Latin alphabet,
/// and words without a code, stay. Returns whether the word changed.
bool stem_dmetaphone ( uint8_t * pWord, int iLength );
