// Makes one segment of two, so that searches need not look into hundreds.

#pragma once

#include "index/schema.h"
#include "rt/snapshot.h"

/// Null when no document is left.
SegmentPtr_t vexMergeSegments ( const RtSegmentView_t & tA, const RtSegmentView_t & tB, const CVexSchema & tSchema,
	const SegmentFormat_t & tFormat );
