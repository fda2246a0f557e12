// Writes segments as a plain index. Their streams are merged word by word; no text is indexed again.

#pragma once

#include "rt/snapshot.h"

struct CVexReconfigureSetup;
struct RtSavedState_t;

/// Bytes that a chunk can have of them: they are found by 32-bit offsets.
constexpr int64_t MAX_CHUNK_TEXTS = int64_t ( 1 ) << 32;

/// True once every byte is in the files under the base path. On false some of them may be there.
[[nodiscard]] bool vexWriteDiskChunk ( const CVexString & sBase, const RtSavedState_t & tState,
	const CVexReconfigureSetup & tSetup, const SegmentFormat_t & tFormat, CVexString & sError );
