// Makes one segment of two, so that searches need not look into hundreds.

#pragma once

#include "index/schema.h"
#include "rt/segment.h"

/// Null when no document is left. Values may be updated meanwhile: whoever allows it notes the documents, and repeats
/// the updates in the merged segment.
SegmentPtr_t vexMergeSegments (
	const RtSegment_t & tA, const RtSegment_t & tB, const CVexSchema & tSchema, const SegmentFormat_t & tFormat );

struct UpdatedRow_t
{
	int64_t m_iSegment; ///< its number in the index
	uint64_t m_uID;
};
/// Takes the values that these documents have now from the segments of the index.
void vexRepeatUpdates ( VecTraits_T<const UpdatedRow_t> dUpdated, VecTraits_T<const SegmentPtr_t> dSegments,
	VecTraits_T<const SegmentPtr_t> dMerged, const CVexSchema & tSchema );
