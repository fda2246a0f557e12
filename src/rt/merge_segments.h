// Makes one segment of two, so that searches need not look into hundreds.

#pragma once

#include "index/schema.h"
#include "rt/snapshot.h"

struct SegmentFormat_t
{
	bool m_bKeywords = true;
	int m_iCheckpointStep = RT_CHECKPOINT_STEP;
	int m_iMinInfixLen = 0;
	bool m_bMorphology = false;
	bool m_bUtf8 = true;
};

/// Null when no document is left.
SegmentPtr_t vexMergeSegments ( const RtSegmentView_t & tA, const RtSegmentView_t & tB, const CVexSchema & tSchema,
	const SegmentFormat_t & tFormat );
