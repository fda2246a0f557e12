// The English stemmer: the published Porter2 algorithm with the departures that stored indexes rely on.

#pragma once

#include <cstdint>

/// Shortens a lower-case word in place; never longer than before. Returns whether it changed.
bool stem_en ( uint8_t * pWord, int iLength );
