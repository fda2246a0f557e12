// Rewrites boolean queries so that they read fewer posting lists and accept the same documents.

#pragma once

class IVexKeywordsStat;
struct XQNode_t;

/// The root may change.
void vexOptimizeBoolean ( XQNode_t ** ppRoot, const IVexKeywordsStat * pStats );

// The parts that look at words. They work on the alternatives of one OR, and leave at least one of them.

/// Drops alternatives that match only where a shorter one does.
void vexDropImpliedAlternatives ( XQNode_t & tOr );
/// Joins phrases that begin or end alike.
void vexMergeCommonPhrases ( XQNode_t & tOr );
