// What a ranking formula can ask of a document: numbers about the document, each of its fields and each word of the
// query. They grow hit by hit.
//
//   tFactors.SetQwords ( hQwords, iMaxQpos );	// then SetTermDupes() for a query that repeats words
//   tFactors.Start ( ... );
//   tFactors.Update<false> ( tHit );			// each hit of a document
//   tFactors.FinishDoc ( tMatch );				// now they are complete
//   tFactors.ForgetDoc ();

#pragma once

#include "base/bitvec.h"
#include "match/eval_node.h"
#include "match/word_runs.h"
#include "text/word_hit.h"

#include <bit>
#include <cfloat>

class CVexIndex;
class CVexQueryContext;

/// A new one is counted in ranking_factors.cpp, gets a line in the table of ranking_expression.cpp and is printed by
/// expr_ranker.cpp. For user functions it is packed by factor_pool.cpp and unpacked by index/packed_factors.cpp, into
/// what index/vexlorudf.h tells of it, and probe/result_json.cpp shows that.
struct FieldFactors_t
{
	int m_iUserWeight = 0;
	int m_iLcs = 0; ///< the most words in a row that stand there as in the query; less than 256
	int m_iHitCount = 0;
	uint32_t m_uWordMask = 0; ///< words by their position in the query, modulo 32
	int m_iWordCount = 0;
	float m_fTFIDF = 0;
	float m_fMinIDF = FLT_MAX;
	float m_fMaxIDF = -FLT_MAX;
	float m_fSumIDF = 0;
	int m_iMinHitPos = 0;
	int m_iMinBestSpanPos = 0;
	int m_bExactHit = 0;
	int m_bExactOrder = 0;
	int m_iMaxWindowHits = 0;
	int m_iMinGaps = 0;
	int m_iLccs = 0;
	float m_fWlccs = 0;
	float m_fAtc = 0;
};

class RankingFactors_c
{
public:
	/// What a formula reads decides what is worth counting.
	enum Need_e : uint32_t
	{
		NEED_LCS = 1,
		NEED_COUNTS = 2, ///< all that has to do with the number and the rarity of words
		NEED_EXACT_HIT = 4,
		NEED_EXACT_ORDER = 8,
		NEED_WINDOW = 16,
		NEED_GAPS = 32,
		NEED_LCCS = 64,
		NEED_ATC = 128,
		NEED_ALL_BUT_ATC = 127
	};

	// of the query
	uint32_t m_uNeeds = 0;
	int m_iFields = 0;
	int m_iMaxQpos = 0;
	int m_iMaxLcs = 0;
	int m_iQueryWordCount = 0;
	int m_iWindowSize = 1;
	float m_k1 = 1.2f; ///< for BM25A
	float m_b = 0.75f;
	vex::Vector_T<float> m_dIDF;   ///< by position in the query, as all that follow
	vex::Vector_T<int> m_dCounted; ///< ascending positions whose word counts; a repeated one does at its first place
	const int64_t * m_pFieldLens = nullptr; ///< total words of each field; can be null
	CVexAttrLocator m_tFieldLensLoc;		///< of the first of the fields' lengths in a document
	int64_t m_iTotalDocs = 0;

	// of the document
	int m_iBM25 = 0;
	float m_fBM25A = 0;
	int m_iDocWordCount = 0;
	FieldMask_t m_tMatched;
	/// The last one stays empty: a formula may look behind the last field.
	FieldFactors_t m_dFields[VEX_MAX_FIELDS + 1];
	vex::Vector_T<int> m_dTf;
	vex::Vector_T<int> m_dFieldTf; ///< see GetFieldTf()

	/// The field that a sum over fields is at; what a formula reads of a field is that of this one. Each document
	/// begins with the first field: else its weight would depend on the document before.
	int m_iCurrentField = 0;

	RankingFactors_c () { m_tFieldLensLoc.m_iBitOffset = -1; }

	void SetQwords ( const ExtQwordsHash_t & hQwords, int iMaxQpos );
	void SetTermDupes ( const vex::Vector_T<TermPos_t> & dTerms );
	/// iQwords is the number of distinct words.
	void Start ( const CVexQueryContext & tCtx, const CVexIndex & tIndex, int iQwords );
	/// When the needs are known.
	void StartDocs ();

	/// They stand among the attributes.
	bool ReadsFieldLengths () const { return Needs ( NEED_COUNTS ) && m_tFieldLensLoc.m_iBitOffset >= 0; }

	template <bool DUPES> void Update ( const ExtHit_t & tHit );
	void FinishDoc ( const CVexMatch & tMatch );
	void ForgetDoc ();

	bool IsCounted ( int iQpos ) const { return m_tPresent.TestBit ( iQpos ) && Fold ( iQpos ) == iQpos; }
	int & GetFieldTf ( int iField, int iQpos ) { return m_dFieldTf[int64_t ( iField ) * ( m_iMaxQpos + 1 ) + iQpos]; }
	/// The words of a document, each as much as its field weighs.
	template <typename WEIGHT> float GetDocLength ( const CVexMatch & tMatch, WEIGHT && fnWeight ) const
	{
		float fLength = 0;
		CVexAttrLocator tLoc = m_tFieldLensLoc;
		if ( tLoc.m_iBitOffset < 0 || !( tLoc.m_bDynamic ? tMatch.m_pDynamic : tMatch.m_pStatic ) )
			return 0;
		for ( int i = 0; i < m_iFields; i++, tLoc.m_iBitOffset += 32 )
			fLength += float ( int64_t ( tMatch.GetAttr ( tLoc ) ) * fnWeight ( i ) );
		return fLength;
	}
	template <typename WEIGHT> float GetAverageLength ( WEIGHT && fnWeight ) const
	{
		float fLength = m_pFieldLens ? 0.0f : 1.0f;
		for ( int i = 0; m_pFieldLens && i < m_iFields; i++ )
			fLength += float ( m_pFieldLens[i] * fnWeight ( i ) );
		return fLength / float ( m_iTotalDocs );
	}
	/// Calls back with the number of each matched field, in ascending order.
	template <typename FN> void ForEachField ( FN && fnField ) const
	{
		for ( int iWord = 0; iWord * 32 < m_iFields; iWord++ )
			for ( uint32_t uMask = m_tMatched.m_dMask[iWord]; uMask; uMask &= uMask - 1 )
				fnField ( iWord * 32 + std::countr_zero ( uMask ) );
	}

private:
	static constexpr uint16_t NO_QPOS = 0xFFFF;
	static constexpr int ATC_RING = 30;
	static constexpr int ATC_REACH = 10; ///< hits on each side that a hit is weighed against

	struct QposHit_t
	{
		int m_iQpos;
		uint32_t m_uHitpos;
	};

	CVexBitvec m_tPresent;
	CVexBitvec m_tHasDupe;
	int m_iPresent = 0;
	vex::Vector_T<uint16_t> m_dNextQpos;
	vex::Vector_T<uint16_t> m_dFirstQpos; ///< of the same word; empty unless repeated words are folded
	float m_fAverageLength = 1;
	uint32_t m_uDocWordMask = 0;

	// the current run of words in query order
	uint8_t m_uCurLcs = 0;
	bool m_bAnyPos = false;
	uint32_t m_uExpDelta = 0;
	uint32_t m_uLastPos = 0;
	WordRuns_c m_tRuns;						///< for folded words
	vex::Vector_T<uint32_t> m_dLastCounted; ///< the last hit that counted; at 0 that of any word

	int m_iAlignedField = -1; ///< words of this field that stand at the place that they have in the query
	int m_iAligned = 0;
	uint32_t m_uLastAligned = 0;

	int m_iOrderField = -1;
	int m_iOrderPos = 0;
	int m_iOrderCount = 0;

	vex::Vector_T<uint32_t> m_dWindow;

	vex::Vector_T<QposHit_t> m_dGapWindow;
	vex::Vector_T<int> m_dGapCounts;
	int m_iGapTerms = 0;
	int m_iGapBestWords = 0;

	// where the current run of neighbours goes on
	uint16_t m_uExpQpos = 0;
	uint32_t m_uExpPos = 0; ///< with the field: no run leaves it
	int m_iCurLccs = 0;
	float m_fCurWlccs = 0;

	struct AtcHit_t
	{
		int m_iPos = 0;
		uint16_t m_uQpos = NO_QPOS;
	} m_dAtcRing[ATC_RING];
	int m_iAtcStart = 0;
	int m_iAtcCount = 0;
	int m_iAtcField = 0;
	bool m_bAtcPartly = false; ///< the first hits of the ring are weighed already
	vex::Vector_T<float> m_dCloseness;
	CVexBitvec m_tAtcSeen;

	/// The position that a word counts at, or -1.
	int Fold ( int iQpos ) const
	{
		if ( iQpos > m_iMaxQpos )
			return -1;
		if ( m_dFirstQpos.IsEmpty () )
			return iQpos;
		return m_dFirstQpos[iQpos] == NO_QPOS ? -1 : m_dFirstQpos[iQpos];
	}
	bool Needs ( uint32_t uNeeds ) const { return ( m_uNeeds & uNeeds ) != 0; }

	void UpdateLcs ( const ExtHit_t & tHit, FieldFactors_t & tField );
	void UpdateLcsDupes ( const ExtHit_t & tHit, FieldFactors_t & tField );
	void UpdateExactHit ( const ExtHit_t & tHit, FieldFactors_t & tField );
	void UpdateExactOrder ( const ExtHit_t & tHit, FieldFactors_t & tField );
	template <bool DUPES> void UpdateLccs ( const ExtHit_t & tHit, FieldFactors_t & tField );
	template <bool DUPES> void UpdateCounts ( const ExtHit_t & tHit, int iField );
	void UpdateFreq ( int iQpos, int iField );
	void UpdateWindow ( uint32_t uPos, FieldFactors_t & tField );
	void UpdateGaps ( int iQpos, uint32_t uHitpos, FieldFactors_t & tField );
	void UpdateManyGaps ( int iQpos, uint32_t uHitpos, FieldFactors_t & tField );
	void UpdateGap ( FieldFactors_t & tField, int iWords, int iGap );
	void AddAtcHit ( const ExtHit_t & tHit );
	void UpdateAtc ( bool bFlush );
	float GetCloseness ( int iHit, int iStep );
};

inline void RankingFactors_c::UpdateLcs ( const ExtHit_t & tHit, FieldFactors_t & tField )
{
	const uint32_t uPos = tHit.m_uHitpos & ~HitPos::END_FLAG;
	const uint32_t uDelta = uPos - tHit.m_uQuerypos;
	if ( !m_bAnyPos || m_uLastPos < uPos )
		m_uCurLcs = uint8_t ( ( m_bAnyPos && uDelta == m_uExpDelta ? m_uCurLcs : 0 ) + tHit.m_uWeight );
	if ( m_uCurLcs > tField.m_iLcs )
	{
		const int iPos = int ( HitPos::GetPos ( tHit.m_uHitpos ) );
		tField.m_iLcs = m_uCurLcs;
		// an estimate when phrases or gaps are in the run, but ranking formulas are tuned on it
		tField.m_iMinBestSpanPos = tField.m_iMinBestSpanPos ? iPos - m_uCurLcs + 1 : iPos;
	}
	m_bAnyPos = true;
	m_uLastPos = uPos;
	m_uExpDelta = uDelta + tHit.m_uSpanlen - 1;
}

template <bool DUPES> void RankingFactors_c::Update ( const ExtHit_t & tHit )
{
	const int iField = HitPos::GetField ( tHit.m_uHitpos );
	if ( iField >= m_iFields ) [[unlikely]]
		return; // only a damaged index has such fields
	FieldFactors_t & tField = m_dFields[iField];
	m_tMatched.Set ( iField );
	if ( !tField.m_iMinHitPos )
		tField.m_iMinHitPos = int ( HitPos::GetPos ( tHit.m_uHitpos ) );
	if ( Needs ( NEED_LCS ) )
		DUPES ? UpdateLcsDupes ( tHit, tField ) : UpdateLcs ( tHit, tField );
	if ( !Needs ( ~uint32_t ( NEED_LCS ) ) )
		return;
	if ( Needs ( NEED_EXACT_HIT ) )
		UpdateExactHit ( tHit, tField );
	if ( Needs ( NEED_LCCS ) )
		UpdateLccs<DUPES> ( tHit, tField );
	if ( Needs ( NEED_ATC ) )
		AddAtcHit ( tHit );
	if ( Needs ( NEED_WINDOW ) )
		UpdateWindow ( tHit.m_uHitpos & ~HitPos::END_FLAG, tField );
	if ( Needs ( NEED_EXACT_ORDER ) )
		UpdateExactOrder ( tHit, tField );
	if ( Needs ( NEED_COUNTS | NEED_GAPS ) )
		UpdateCounts<DUPES> ( tHit, iField );
}

template <bool DUPES> void RankingFactors_c::UpdateLccs ( const ExtHit_t & tHit, FieldFactors_t & tField )
{
	const int iQpos = tHit.m_uQuerypos;
	const uint32_t uPos = tHit.m_uHitpos & ~HitPos::END_FLAG;
	const bool bGoesOn = m_uExpQpos == iQpos && m_uExpPos == uPos;
	// another place of a repeated word may still be the one that goes on
	if ( bGoesOn || !DUPES || !m_uExpPos || m_uExpPos < uPos || !m_tHasDupe.TestBit ( iQpos ) )
	{
		m_iCurLccs = bGoesOn ? uint8_t ( m_iCurLccs + 1 ) : 1;
		m_fCurWlccs = ( bGoesOn ? m_fCurWlccs : 0 ) + m_dIDF[iQpos];
		m_uExpQpos = m_dNextQpos[iQpos];
		m_uExpPos = uPos + uint32_t ( tHit.m_uSpanlen + m_uExpQpos - iQpos - 1 );
	}
	if ( m_iCurLccs >= tField.m_iLccs )
	{
		tField.m_iLccs = m_iCurLccs;
		tField.m_fWlccs = m_fCurWlccs;
	}
}

template <bool DUPES> void RankingFactors_c::UpdateCounts ( const ExtHit_t & tHit, int iField )
{
	const int iQpos = Fold ( tHit.m_uQuerypos );
	bool bCounts = iQpos >= 0 && m_tPresent.TestBit ( tHit.m_uQuerypos );
	if ( DUPES && bCounts )
	{
		// several words may stand for the same place: it counts once
		bCounts = m_dLastCounted[iQpos] != tHit.m_uHitpos && m_dLastCounted[0] != tHit.m_uHitpos;
		m_dLastCounted[iQpos] = m_dLastCounted[0] = tHit.m_uHitpos;
	}
	if ( bCounts )
		UpdateFreq ( iQpos, iField );
	if ( tHit.m_uSpanlen > 1 )
		for ( uint32_t uMask = tHit.m_uQposMask & ~1u; uMask; uMask &= uMask - 1 )
		{
			const int iOther = Fold ( tHit.m_uQuerypos + std::countr_zero ( uMask ) );
			if ( iOther < 0 )
				continue;
			if ( DUPES && std::exchange ( m_dLastCounted[iOther], tHit.m_uHitpos ) == tHit.m_uHitpos )
				continue;
			UpdateFreq ( iOther, iField );
		}
	if ( bCounts && Needs ( NEED_GAPS ) )
		UpdateGaps ( iQpos, tHit.m_uHitpos, m_dFields[iField] );
}
