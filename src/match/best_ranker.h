// The default ranker, for queries of plain words. Of documents that are too light to be among the best, whatever order
// their words stand in, it reads no hits.

#pragma once

#include "match/ranker_match_loop.h"
#include "match/ranking_states.h"

class ExtRankerOfBest_c final : public ExtRanker_T<RankerState_Proximity_fn<true, false>>
{
public:
	/// Only for queries without repeated words, whose documents have a hit for each word that makes them heavier.
	using ExtRanker_T::ExtRanker_T;

	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	[[nodiscard]] bool InitState ( const CVexQueryContext & tCtx, CVexString & sError ) override;

private:
	/// After so many matches the caller may know a greater least weight. Asked more often it takes longer than it
	/// saves.
	static constexpr int ENOUGH = 32;

	bool m_bChooses = false;
	FieldSums_c m_tFieldSums;
	/// The least that so many words and more, beginning with one, add to the weight of a document. Ascending.
	vex::Vector_T<float> m_dLeastOfWords;
	ExtDoc_t m_dChosen[MAX_MATCHES];

	const ExtDoc_t * ChooseDocs ( const ExtDoc_t * pDocs ) override;
	bool IsHeavyEnough ( const ExtDoc_t & tDoc ) const;
};
