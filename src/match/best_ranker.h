// The default ranker, for queries of plain words. It reads no hits of documents that are too light to be among the
// best, whatever order their words stand in. When others than the heaviest are wanted, as the newest, it finds
// documents without weighing them, and walks the tree again for those that are left.

#pragma once

#include "match/ranker_match_loop.h"
#include "match/ranking_states.h"

class ExtRankerOfBest_c final : public ExtRanker_T<RankerState_Proximity_fn<true, false>>
{
public:
	bool m_bOnlyWords = false; ///< set by the factory: excluded are plain words, too, which are soon found again

	/// Only for queries without repeated words, whose documents have a hit for each word that makes them heavier.
	using ExtRanker_T::ExtRanker_T;

	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override;
	[[nodiscard]] bool InitState ( const CVexQueryContext & tCtx, CVexString & sError ) override;
	void Reset ( const IVexQwordSetup & tSetup ) override;
	bool StopWeighing ( int64_t iKept, int64_t iWeighed ) override;
	void Weigh ( VecTraits_T<CVexMatch *> dMatches, const IVexQwordSetup & tSetup ) override;

private:
	/// Are weighed sooner than found again: measured with any word of a question, the newest first.
	static constexpr int64_t FEW = 1000;
	/// After so many matches the caller may know a greater least weight. Asked more often it takes longer than it
	/// saves.
	static constexpr int ENOUGH = 32;

	bool m_bChooses = false;
	bool m_bWeighs = true;
	const ExtDoc_t * m_pUnweighed = nullptr; ///< the next one of a chunk that is not weighed
	bool m_bKnowsWords = false;				 ///< documents tell how many words their fields have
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

	int RankDocs () override;
	const ExtDoc_t * ChooseDocs ( const ExtDoc_t * pDocs ) override;
	template <typename CHOOSE> int ChooseDocs ( const ExtDoc_t * pDocs, const CHOOSE & fnChoose );
	bool IsHeavyEnough ( uint32_t uFields, float fWords ) const;
	bool IsAboveLimit ( const ExtDoc_t & tDoc );
	float FindLimit ( uint32_t uFields ) const;
};
