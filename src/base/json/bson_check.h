// Proves binary JSON (bson_format.h) sound before the readers, which trust the stored sizes, see it.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

/// Walks a whole blob, and never leaves it. False with what is wrong.
[[nodiscard]] bool vexCheckBson ( VecTraits_T<const uint8_t> dBlob, CVexString & sError );
