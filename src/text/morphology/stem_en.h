// The English stemmer.

#pragma once

#include <cstdint>

/// Cuts a lower-case word of iLength bytes and a zero byte down to its stem, in place. True when the word changed; it
/// never grows. Other bytes than a-z count as consonants.
bool stem_en ( uint8_t * pWord, int iLength );
