// What every index does with a parsed query before it widens the keywords.

#pragma once

class IVexKeywordsStat;
struct CVexIndexSettings;
struct XQNode_t;

/// The root may change. The statistics are asked only when bOptimize is set. Keywords that will stand for parts of
/// words must not be joined to pairs, since a pair stands for its two words alone.
void vexTransformExtendedQuery ( XQNode_t ** ppRoot, const CVexIndexSettings & tSettings, bool bOptimize,
	const IVexKeywordsStat * pStats, bool bPairs = true );
