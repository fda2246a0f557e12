// Writes segments as a plain index. Their streams are merged word by word; no text is indexed again.

#pragma once

#include "rt/snapshot.h"

struct CVexReconfigureSetup;
struct RtSavedState_t;

/// True once every byte is in the files under the base path. On false some of them may be there.
[[nodiscard]] bool vexWriteDiskChunk ( const CVexString & sBase, const RtSavedState_t & tState,
	const CVexReconfigureSetup & tSetup, const SegmentFormat_t & tFormat, CVexString & sError );
