// The Arabic stemmer.

#pragma once

#include <cstdint>

/// Reduces a UTF-8 word of iLength bytes and a zero byte to its root, in place. True when the word changed; it never
/// grows. Text is taken as letters of two bytes; a last odd byte stays behind them.
bool stem_ar_utf8 ( uint8_t * pWord, int iLength );
