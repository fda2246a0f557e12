// Double Metaphone: words that sound alike get the same code, foreign names in English among them.

#pragma once

#include <cstdint>

/// Replaces a UTF-8 word of iLength bytes and a zero byte by its primary code, in place. True when the word changed.
/// The code can be longer than the word: the buffer needs room for 128 bytes and a zero byte. A word that has no code
/// stays, and so does one with letters that the rules don't know.
bool stem_dmetaphone ( uint8_t * pWord, int iLength );
