// What every index does with a parsed query before it widens the keywords.

#pragma once

class IVexKeywordsStat;
struct CVexIndexSettings;
struct CVexTokenizerSettings;
struct XQNode_t;

/// Whether something that is no word may take a place between two words. Earlier versions stored pairs across it.
bool vexHasGaps ( const CVexIndexSettings & tSettings, const CVexTokenizerSettings & tTokenizer );

/// What the index has of two neighbours in a phrase.
enum class Pairs_e
{
	NONE,		 ///< or the keywords will stand for more than these two words
	MAYBE_APART, ///< pairs, but of some words that are no neighbours, too
	NEIGHBOURS
};

/// The root may change. The statistics are asked only when bOptimize is set.
void vexTransformExtendedQuery ( XQNode_t ** ppRoot, const CVexIndexSettings & tSettings, bool bOptimize,
	const IVexKeywordsStat * pStats, Pairs_e ePairs = Pairs_e::NEIGHBOURS );
