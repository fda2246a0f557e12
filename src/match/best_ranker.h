// The default ranker, for queries of plain words. It reads no hits of documents that are too light to be among the
// best, whatever order their words stand in.

#pragma once

#include "match/ranker_match_loop.h"
#include "match/ranking_states.h"

/// Whether the query repeats words is told when all of them are known.
struct RankerState_Best_fn : RankerState_Proximity_fn<true, true>
{
	bool m_bRepeats = false;

	void Update ( const ExtHit_t & tHit ) { m_bRepeats ? UpdateRepeated ( tHit ) : UpdatePlain ( tHit ); }
};

class ExtRankerOfBest_c final : public ExtRanker_T<RankerState_Best_fn>
{
public:
	/// Only for queries whose documents have a hit for each word that makes them heavier.
	using ExtRanker_T::ExtRanker_T;

	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	void SetTermDupes ( const ExtQwordsHash_t &, int ) override { m_tState.m_bRepeats = true; }
	[[nodiscard]] bool InitState ( const CVexQueryContext & tCtx, CVexString & sError ) override;

private:
	bool m_bChooses = false;
	bool m_bKnowsWords = false; ///< documents tell how many words their fields have
	FieldSums_c m_tFieldSums;
	/// The least that all words add to the weight of a document that has those of so many places of the query,
	/// beginning with one. Forms of a word stand at one place, so they never follow one another.
	vex::Vector_T<float> m_dLeastOfPlaces;
	/// What the words of a document in these fields must weigh. Looking for the limit takes as long as some thirty
	/// documents, so it has to be worth it: where there are many fields, hardly two documents may match in the same.
	struct Limit_t
	{
		static constexpr int ENOUGH = 32;
		uint32_t m_uFields = 0;
		int m_iAsked = 0; ///< documents in a row that had these fields; from ENOUGH on the limit is known
		float m_fLeast = 0.0f;
	};
	Limit_t m_dLimits[32];
	int m_iLimited = INT_MIN; ///< the least weight that these are for
	ExtDoc_t m_dChosen[MAX_MATCHES];

	const ExtDoc_t * ChooseDocs ( const ExtDoc_t * pDocs ) override;
	template <typename CHOOSE> int ChooseDocs ( const ExtDoc_t * pDocs, const CHOOSE & fnChoose );
	bool IsHeavyEnough ( uint32_t uFields, float fWords ) const;
	bool IsAboveLimit ( const ExtDoc_t & tDoc );
	float FindLimit ( uint32_t uFields ) const;
};
