// Makes one segment of two, so that searches need not look into hundreds.

#pragma once

#include "index/schema.h"
#include "rt/segment.h"

/// Null when no document is left.
SegmentPtr_t vexMergeSegments (
	const RtSegment_t & tA, const RtSegment_t & tB, const CVexSchema & tSchema, const SegmentFormat_t & tFormat );
