// Finds text that is no UTF-8, and makes it acceptable to an XML parser by turning what does not belong into blanks.
// Ends text that is cut.

#pragma once

#include "base/vector.h"

#include <cstdint>
#include <string_view>

/// By the shape of its characters: those that cannot exist pass.
bool vexIsUTF8 ( std::string_view sText );
/// By the declaration at the start of a stream, if there is one.
bool vexIsXmlUTF8 ( std::string_view sStart );

/// Blanks control characters and broken sequences. The text is one piece of a stream: returns how much of it is
/// complete, for a sequence may go on in the next piece. In the last piece all of it is.
int64_t vexRepairUTF8 ( uint8_t * pText, int64_t iLength, bool bLast );
/// For encodings of single bytes, where all others are letters.
void vexBlankControls ( uint8_t * pText, int64_t iLength );

/// How much to keep of a text whose rest is missing: whole characters, and no number at its end, since a part of one is
/// another one.
int64_t vexGetWholeLength ( VecTraits_T<const uint8_t> dText );
