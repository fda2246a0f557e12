// The classic ways to weigh a document by its hits (see ranker_match_loop.h).

#pragma once

#include "match/ranker.h"
#include "match/word_runs.h"
#include "text/word_hit.h"

#include <bit>
#include <cstring>

/// What all of them know of the query's fields.
struct FieldWeights_t
{
	int m_iFields = 0;
	const int * m_pWeights = nullptr;

	// Only the pointer is kept, so the weights have to live as long as the state that uses them.
	void Set ( int iFields, const int * pWeights )
	{
		m_iFields = iFields;
		m_pWeights = pWeights;
	}
	// A field past the last one weighs 0, so its hits add nothing to a sum. The cast keeps later
	// sums in unsigned arithmetic, which wraps where int would overflow.
	uint32_t Get ( int iField ) const { return iField < m_iFields ? uint32_t ( m_pWeights[iField] ) : 0; }
};

/// Fields 32 to 63 have no bit; that of field 64 is the one of field 0 again.
inline uint32_t vexFieldBit ( int iField )
{
	// The shift is done in 64 bits, since one by 32 or more on a 32-bit value is undefined; the
	// cast then drops the high half. Field 3 gives 8, field 33 gives 0.
	return uint32_t ( uint64_t ( 1 ) << ( iField & 63 ) );
}

inline int vexJoinBM25 ( uint32_t uWeight, const CVexMatch & tMatch )
{
	// The sum over fields takes the thousands and the weight that the match already has goes
	// below: 3 and 512 give 3512. A match weight of 1000 or more carries into the thousands.
	return int ( uWeight * 1000 + uint32_t ( tMatch.m_iWeight ) );
}

/// In each field, the most words in a row that stand there as in the query.
template <bool USE_BM25, bool HANDLE_DUPES> struct RankerState_Proximity_fn : IVexExtra
{
	uint8_t m_uLCS[VEX_MAX_FIELDS] = {};
	// Words in the run that the last hit belongs to; m_uLCS keeps the longest of each field.
	uint8_t m_uCurLCS = 0;
	bool m_bAnyPos = false; ///< the document had a hit already
	// What the place of the next hit less its query position must be for the run to go on.
	uint32_t m_uExpDelta = 0;
	uint32_t m_uLastPos = 0;
	FieldWeights_t m_tWeights;

	WordRuns_c m_tRuns; ///< for a query that repeats words

	bool Init ( int iFields, const int * pWeights, ExtRanker_c & tRanker, CVexString & )
	{
		m_tWeights.Set ( iFields, pWeights );
		if constexpr ( HANDLE_DUPES )
			m_tRuns.Init ( tRanker.m_iMaxQpos );
		return true;
	}

	void Update ( const ExtHit_t & tHit ) { HANDLE_DUPES ? UpdateRepeated ( tHit ) : UpdatePlain ( tHit ); }
	void UpdateRepeated ( const ExtHit_t & tHit )
	{
		// m_tRuns follows the runs, since a repeated word may continue more than one of them. Here
		// only the longest is kept for the field.
		uint8_t & uFieldLCS = m_uLCS[HitPos::GetField ( tHit.m_uHitpos )];
		uFieldLCS = std::max ( uFieldLCS, uint8_t ( m_tRuns.Add ( tHit ).m_uWords ) );
	}
	void UpdatePlain ( const ExtHit_t & tHit )
	{
		uint8_t & uFieldLCS = m_uLCS[HitPos::GetField ( tHit.m_uHitpos )];
		const uint32_t uPos = tHit.m_uHitpos & ~HitPos::END_FLAG;
		// Neighbours that stand as in the query share this difference. Places 5 and 6 for query
		// positions 1 and 2 both give 4, a run of two; place 8 for position 3 gives 5 and begins a
		// new run. The field is part of the place.
		const uint32_t uDelta = uPos - tHit.m_uQuerypos;
		// A hit at the same place as the one before neither lengthens nor ends the run.
		if ( !m_bAnyPos || m_uLastPos < uPos )
			m_uCurLCS = uint8_t ( ( m_bAnyPos && uDelta == m_uExpDelta ? m_uCurLCS : 0 ) + tHit.m_uWeight );
		uFieldLCS = std::max ( uFieldLCS, m_uCurLCS );
		m_bAnyPos = true;
		m_uLastPos = uPos;
		// A hit that covers several places moves the expected difference on. One of length 3 at
		// place 5 for query position 1 sets 6, which place 8 for position 2 then meets.
		m_uExpDelta = uDelta + tHit.m_uSpanlen - 1;
	}

	int Finalize ( const CVexMatch & tMatch )
	{
		const uint32_t uRank = SumFields ();
		return USE_BM25 ? vexJoinBM25 ( uRank, tMatch ) : int ( uRank );
	}

	void ForgetDoc ()
	{
		// m_uExpDelta and m_uLastPos may keep old values: neither is looked at until m_bAnyPos is
		// set again.
		m_uCurLCS = 0;
		m_bAnyPos = false;
		if constexpr ( HANDLE_DUPES )
			m_tRuns.ForgetDoc ();
	}
	uint32_t SumFields ()
	{
		// Summing also ends the document: the run is dropped here and the fields are zeroed below,
		// so a second call would return 0. Runs of 2 and 1 in fields of weight 10 and 3 give 23.
		ForgetDoc ();
		uint32_t uRank = 0;
		for ( int i = 0; i < m_tWeights.m_iFields; i++ )
			uRank += m_uLCS[i] * m_tWeights.Get ( i );
		memset ( m_uLCS, 0, size_t ( m_tWeights.m_iFields ) );
		return uRank;
	}
};

/// The same, yet payload fields add the values that they hold in place of positions.
struct RankerState_ProximityPayload_fn : RankerState_Proximity_fn<true, false>
{
	uint32_t m_uPayloadRank = 0;
	uint32_t m_uPayloadMask = 0;

	bool Init ( int iFields, const int * pWeights, ExtRanker_c & tRanker, CVexString & sError )
	{
		m_uPayloadMask = tRanker.m_uPayloadMask;
		return RankerState_Proximity_fn::Init ( iFields, pWeights, tRanker, sError );
	}
	void Update ( const ExtHit_t & tHit )
	{
		const int iField = HitPos::GetField ( tHit.m_uHitpos );
		// A payload hit does not reach the base class, so its value can neither begin nor break a
		// run of words. A value of 7 in a field of weight 2 adds 14.
		if ( m_uPayloadMask >> ( iField & 31 ) & 1 )
			m_uPayloadRank += HitPos::GetPos ( tHit.m_uHitpos ) * m_tWeights.Get ( iField );
		else
			RankerState_Proximity_fn::Update ( tHit );
	}
	int Finalize ( const CVexMatch & tMatch )
	{
		// The payload sum is taken and zeroed in one step, so that the next document starts from
		// 0.
		return vexJoinBM25 ( std::exchange ( m_uPayloadRank, 0 ) + SumFields (), tMatch );
	}
};

// Each hit adds the weight of its field: three hits in a field of weight 5 give 15.
struct RankerState_Wordcount_fn : IVexExtra
{
	uint32_t m_uRank = 0;
	FieldWeights_t m_tWeights;

	bool Init ( int iFields, const int * pWeights, ExtRanker_c & tRanker, CVexString & )
	{
		m_tWeights.Set ( iFields, pWeights );
		// A sum is the same in whatever order the hits come.
		tRanker.TakeAnyOrder ();
		return true;
	}
	void Update ( const ExtHit_t & tHit ) { m_uRank += m_tWeights.Get ( HitPos::GetField ( tHit.m_uHitpos ) ); }
	int Finalize ( const CVexMatch & ) { return int ( std::exchange ( m_uRank, 0 ) ); }
};

// The weight is the set of matched fields itself: hits in fields 0 and 2 give 5, however many
// there are.
struct RankerState_Fieldmask_fn : IVexExtra
{
	uint32_t m_uRank = 0;

	bool Init ( int, const int *, ExtRanker_c & tRanker, CVexString & )
	{
		tRanker.TakeAnyOrder ();
		return true;
	}
	void Update ( const ExtHit_t & tHit ) { m_uRank |= vexFieldBit ( HitPos::GetField ( tHit.m_uHitpos ) ); }
	int Finalize ( const CVexMatch & ) { return int ( std::exchange ( m_uRank, 0 ) ); }
};

/// Any longer run of words is worth more than all fields could add by single ones.
struct RankerState_MatchAny_fn : RankerState_Proximity_fn<false, false>
{
	// The sum of the field weights times the number of query words: weights 1 and 2 with three
	// words give 9. Init() adds to it, so it must run once on a new state.
	uint32_t m_uPhraseK = 0;
	uint8_t m_uMatchMask[VEX_MAX_FIELDS] = {}; ///< of the first eight places of the query

	bool Init ( int iFields, const int * pWeights, ExtRanker_c & tRanker, CVexString & sError )
	{
		for ( int i = 0; i < iFields; i++ )
			m_uPhraseK += uint32_t ( pWeights[i] ) * uint32_t ( tRanker.m_iQwords );
		return RankerState_Proximity_fn::Init ( iFields, pWeights, tRanker, sError );
	}
	void Update ( const ExtHit_t & tHit )
	{
		RankerState_Proximity_fn::Update ( tHit );
		// Query positions start at 1, which sets bit 0. Position 9 would set bit 8, which the cast
		// drops.
		m_uMatchMask[HitPos::GetField ( tHit.m_uHitpos )] |= uint8_t ( 1u << ( ( tHit.m_uQuerypos - 1 ) & 31 ) );
	}
	int Finalize ( const CVexMatch & )
	{
		// SumFields() would weigh and zero the runs in its own way, so only the run state is
		// dropped here and the loop clears the fields.
		ForgetDoc ();
		uint32_t uRank = 0;
		for ( int i = 0; i < m_tWeights.m_iFields; i++ )
		{
			// The test also guards the subtraction, which would wrap for a field with no run. Two
			// different words in a run of 2, with m_uPhraseK 9 and field weight 2, give ( 2 + 1 *
			// 9 ) * 2 = 22; apart they give 4.
			if ( m_uMatchMask[i] )
				uRank += ( uint32_t ( std::popcount ( m_uMatchMask[i] ) ) + ( m_uLCS[i] - 1u ) * m_uPhraseK ) *
						 m_tWeights.Get ( i );
			m_uMatchMask[i] = 0;
			m_uLCS[i] = 0;
		}
		return int ( uRank );
	}
};

/// Proximity, and more for a field that begins with the query, or is the query.
struct RankerState_ProximityBM25Exact_fn : IVexExtra
{
	uint8_t m_uLCS[VEX_MAX_FIELDS] = {};
	uint8_t m_uCurLCS = 0;
	bool m_bAnyPos = false;
	uint32_t m_uExpDelta = 0x80000001; ///< -1 at the start of every later document
	uint32_t m_uLastPos = 0;
	uint32_t m_uMinExpPos = 0; ///< survives the document
	FieldWeights_t m_tWeights;
	uint32_t m_uHeadHit = 0;
	uint32_t m_uExactHit = 0;
	uint32_t m_uMaxQpos = 0;

	bool Init ( int iFields, const int * pWeights, ExtRanker_c & tRanker, CVexString & )
	{
		m_tWeights.Set ( iFields, pWeights );
		m_uMaxQpos = uint32_t ( tRanker.m_iMaxQpos );
		return true;
	}
	void Update ( const ExtHit_t & tHit )
	{
		const int iField = HitPos::GetField ( tHit.m_uHitpos );
		const uint32_t uPos = tHit.m_uHitpos & ~HitPos::END_FLAG;
		const uint32_t uInField = HitPos::GetPos ( tHit.m_uHitpos );
		const uint32_t uDelta = uPos - tHit.m_uQuerypos;
		const bool bIsNext = !m_bAnyPos || uPos > m_uLastPos;
		const bool bEnd = HitPos::IsEnd ( tHit.m_uHitpos );

		if ( uDelta == m_uExpDelta && uPos >= m_uMinExpPos )
		{
			if ( bIsNext )
				m_uCurLCS = uint8_t ( m_uCurLCS + tHit.m_uWeight );
			// The run has reached the last query word, which also ends the field and stands at the
			// same number there as in the query. For three words that is place 3 of a field of
			// three.
			if ( bEnd && tHit.m_uQuerypos == m_uMaxQpos && uInField == tHit.m_uQuerypos )
				m_uExactHit |= vexFieldBit ( iField );
		}
		else
		{
			if ( bIsNext )
				m_uCurLCS = uint8_t ( tHit.m_uWeight );
			// A new run at the first place of the field. A query of one word has no later hit to
			// continue the run, so its exact match has to be seen here.
			if ( uInField == 1 )
			{
				m_uHeadHit |= vexFieldBit ( iField );
				if ( bEnd && m_uMaxQpos == 1 )
					m_uExactHit |= vexFieldBit ( iField );
			}
		}
		m_uLCS[iField] = std::max ( m_uLCS[iField], m_uCurLCS );
		m_bAnyPos = true;
		m_uLastPos = uPos;
		m_uExpDelta = uDelta + tHit.m_uSpanlen - 1;
		m_uMinExpPos = uPos + 1;
	}
	int Finalize ( const CVexMatch & tMatch )
	{
		m_uCurLCS = 0;
		m_bAnyPos = false;
		m_uExpDelta = UINT32_MAX;
		uint32_t uRank = 0;
		for ( int i = 0; i < m_tWeights.m_iFields; i++ )
		{
			// A word in the run counts 4, while head and exact together add 3, so within a field
			// they never outweigh a longer run. A field that is exactly a query of three plain
			// words gives 12 + 2 + 1 = 15 times its weight.
			uRank += ( 4u * m_uLCS[i] + 2u * ( m_uHeadHit >> ( i & 31 ) & 1 ) + ( m_uExactHit >> ( i & 31 ) & 1 ) ) *
					 m_tWeights.Get ( i );
			m_uLCS[i] = 0;
		}
		m_uHeadHit = m_uExactHit = 0;
		return vexJoinBM25 ( uRank, tMatch );
	}
};
