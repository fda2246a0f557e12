/*
 * Nodes that read what a running search knows beyond the attributes: zone spans, factors of the
 * ranker and the worst match in the queue. They start without data. The command
 * VEX_EXPR_SET_EXTRA_DATA reaches Ask of each node through Expr_Uncached_T, and Ask stores
 * pointers that the node borrows and does not free. Evaluation has to follow that command; without
 * data it gives no text, null, 0 or a very low number. FindPackedFactors serves both the node that
 * returns packed factors and the one that computes a score from them.
 */
#include "query/expr/ranking_data_nodes.h"

#include "index/packed_attrs.h"
#include "index/ranker.h"
#include "index/ranking_data.h"
#include "index/vexlorudf.h"

#include <algorithm>
#include <cfloat>
#include <string>

/// Null when the search has no such data.
template <typename T> static T * AskFor ( IVexExtra & tExtra, ExtraData_e eKind )
{
	void * pResult = nullptr;
	return tExtra.ExtraData ( eKind, &pResult ) ? static_cast<T *> ( pResult ) : nullptr;
}

static const VexFactorHashEntry_t * FindPackedFactors ( const VexFactorHash_t * pHash, const CVexMatch & tMatch )
{
	// Has to come before the modulo, which needs a length above 0.
	if ( !pHash || pHash->IsEmpty () )
		return nullptr;
	// Documents that share a slot are chained: with a length of 8, documents 3 and 11 both belong
	// to slot 3, and the walk ends at the right one or at null.
	const VexFactorHashEntry_t * pEntry = ( *pHash )[int64_t ( tMatch.m_uDocID % uint64_t ( pHash->GetLength () ) )];
	while ( pEntry && pEntry->m_uDocID != tMatch.m_uDocID )
		pEntry = pEntry->m_pNext;
	return pEntry;
}

namespace
{
/// No query can be answered from the cache with values of another search.
template <typename BASE> class Expr_Uncached_T : public BASE
{
public:
	// Other commands and a null argument are ignored. Ask runs again for each such command and
	// replaces what the node held.
	void Command ( EVexExprCommand eCmd, void * pArg ) override
	{
		if ( eCmd == VEX_EXPR_SET_EXTRA_DATA && pArg )
			Ask ( *static_cast<IVexExtra *> ( pArg ) );
	}
	uint64_t GetHash ( const IVexSchema &, uint64_t, bool & bDisable ) override
	{
		bDisable = true;
		return 0;
	}

protected:
	virtual void Ask ( IVexExtra & tExtra ) = 0;
};

class Expr_GetZonespanlist_c final : public Expr_Uncached_T<Expr_StrNoLocator_c>
{
public:
	int StringEval ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const override
	{
		*ppStr = nullptr;
		if ( !m_pSpans || tMatch.m_iTag < 0 || tMatch.m_iTag >= m_pSpans->GetLength () )
			return 0;
		std::string sText;
		// At the tag stands a count, followed by that many numbers in pairs that start from 0.
		// With tag 0, the numbers 4, 0, 2, 4, 5 become " 1:3 5:6", including the leading space.
		const int * pSpan = m_pSpans->Begin () + tMatch.m_iTag + 1;
		for ( const int * pEnd = pSpan + pSpan[-1]; pSpan + 1 < pEnd; pSpan += 2 )
			sText.append ( " " )
				.append ( std::to_string ( pSpan[0] + 1 ) )
				.append ( ":" )
				.append ( std::to_string ( pSpan[1] + 1 ) );
		return vexGiveText ( sText, ppStr );
	}
	bool IsDataPtrAttr () const override { return true; }

private:
	const vex::Vector_T<int> * m_pSpans = nullptr;

	void Ask ( IVexExtra & tExtra ) override
	{
		m_pSpans = AskFor<vex::Vector_T<int>> ( tExtra, EXTRA_GET_DATA_ZONESPANS );
	}
};

class Expr_GetRankFactors_c final : public Expr_Uncached_T<Expr_StrNoLocator_c>
{
public:
	/// Each text can be read once: the ranker needs the room.
	int StringEval ( const CVexMatch & tMatch, const uint8_t ** ppStr ) const override
	{
		*ppStr = nullptr;
		CVexString * pText = m_pFactors ? ( *m_pFactors ) ( tMatch.m_uDocID ) : nullptr;
		if ( !pText )
			return 0;
		// Must come before Delete, which removes the text that is read here.
		const int iLength = vexGiveText ( pText->View (), ppStr );
		m_pFactors->Delete ( tMatch.m_uDocID );
		return iLength;
	}
	bool IsDataPtrAttr () const override { return true; }

private:
	VexRankFactorsHash_t * m_pFactors = nullptr;

	void Ask ( IVexExtra & tExtra ) override
	{
		m_pFactors = AskFor<VexRankFactorsHash_t> ( tExtra, EXTRA_GET_DATA_RANKFACTORS );
	}
};

class Expr_GetPackedFactors_c final : public Expr_Uncached_T<Expr_StrNoLocator_c>
{
public:
	// The copy is made with new[] and the node keeps no pointer to it, so releasing it is up to
	// the caller.
	const uint32_t * FactorEval ( const CVexMatch & tMatch ) const override
	{
		const VexFactorHashEntry_t * pEntry = FindPackedFactors ( m_pHash, tMatch );
		if ( !pEntry )
			return nullptr;
		const int iLength = GetDataLength ( *pEntry );
		// Rounded up to whole words: 10 bytes take 3.
		uint32_t * pCopy = new uint32_t[( size_t ( iLength ) + 3 ) / 4];
		memcpy ( pCopy, pEntry->m_pPackedFactors, size_t ( iLength ) );
		return pCopy;
	}
	const uint8_t * FactorEvalPacked ( const CVexMatch & tMatch ) const override
	{
		const VexFactorHashEntry_t * pEntry = FindPackedFactors ( m_pHash, tMatch );
		return pEntry ? vexPackPtrAttr ( pEntry->m_pPackedFactors, GetDataLength ( *pEntry ) ) : nullptr;
	}
	bool IsDataPtrAttr () const override { return true; }

private:
	const VexFactorHash_t * m_pHash = nullptr;

	// The data lie directly in front of their entry, so the distance between the two is the
	// length: data at 1000 and an entry at 1040 make 40 bytes. This holds only while both stay in
	// one block in that order.
	static int GetDataLength ( const VexFactorHashEntry_t & tEntry )
	{
		return int ( reinterpret_cast<const uint8_t *> ( &tEntry ) - tEntry.m_pPackedFactors );
	}
	void Ask ( IVexExtra & tExtra ) override
	{
		m_pHash = AskFor<VexFactorHash_t> ( tExtra, EXTRA_GET_DATA_PACKEDFACTORS );
	}
};

class Expr_BM25F_c final : public Expr_Uncached_T<Expr_NoLocator_c>
{
public:
	// With k1 = 0 a term without hits would be 0 / 0, hence the lower limit. b runs from 0, where
	// the length of a document does not matter, to 1, where it counts in full.
	Expr_BM25F_c ( float k1, float b, MapArg_t dWeights )
		: m_k1 ( std::max ( k1, 0.001f ) ), m_b ( std::clamp ( b, 0.0f, 1.0f ) ), m_dNamed ( std::move ( dWeights ) )
	{
	}
	float Eval ( const CVexMatch & tMatch ) const override
	{
		const VexFactorHashEntry_t * pEntry = FindPackedFactors ( m_pHash, tMatch );
		if ( !pEntry )
			return 0;
		vexlor_factors_t tFactors;
		vexlor_factors_init ( &tFactors );
		// The call returns 0 on success.
		const bool bUnpacked =
			!vexlor_factors_unpack ( reinterpret_cast<const uint32_t *> ( pEntry->m_pPackedFactors ), &tFactors );
		// One term with a weighted tf of 2 and an idf of 0.4, k1 = 1.2, b = 0.75 and a document of
		// average length scores 2 / ( 1.2 + 2 ) * 0.4 = 0.25, so 0.75 is returned. If unpacking
		// fails, the result is 0 without the added 0.5.
		const float fResult = bUnpacked ? GetScore ( tFactors, GetDocLength ( tMatch ) ) + 0.5f : 0.0f;
		vexlor_factors_deinit ( &tFactors );
		return fResult;
	}

private:
	float m_k1;
	float m_b;
	MapArg_t m_dNamed;
	// Also tells that Ask succeeded: it is set back to null when the state of the ranker is
	// missing, and Eval then returns 0 before it uses that state.
	const VexFactorHash_t * m_pHash = nullptr;
	ExtraRankerState_t m_tState;
	std::vector<int> m_dWeights; ///< by field
	float m_fAverage = 1;

	void Ask ( IVexExtra & tExtra ) override
	{
		m_pHash = AskFor<VexFactorHash_t> ( tExtra, EXTRA_GET_DATA_PACKEDFACTORS );
		// Passes in the address of a struct to be filled, whereas AskFor receives a pointer to
		// data held elsewhere.
		void * pState = &m_tState;
		if ( !m_pHash )
			return;
		if ( !tExtra.ExtraData ( EXTRA_GET_DATA_RANKER_STATE, &pState ) || !m_tState.m_pSchema )
		{
			m_pHash = nullptr;
			return;
		}
		// Fields weigh 1 unless they are named. Names that match no field are skipped, and of
		// equal names the last one wins. The average below needs the finished weights.
		m_dWeights.assign ( size_t ( m_tState.m_iFields ), 1 );
		for ( const CVexNamedVariant & tNamed : m_dNamed )
		{
			const int iField = m_tState.m_pSchema->GetFieldIndex ( tNamed.m_sKey.cstr () );
			if ( iField >= 0 && iField < m_tState.m_iFields )
				m_dWeights[size_t ( iField )] = tNamed.m_iValue;
		}
		m_fAverage = m_tState.m_pFieldLens ? 0.0f : 1.0f;
		// Uses the same weights as GetDocLength, so that the two can be compared. Field totals of
		// 300 and 700 with weights 2 and 1 make 1300, and over 10 documents the average is 130.
		for ( int i = 0; m_tState.m_pFieldLens && i < m_tState.m_iFields; i++ )
			m_fAverage += float ( m_tState.m_pFieldLens[i] * m_dWeights[size_t ( i )] );
		m_fAverage /= float ( m_tState.m_iTotalDocuments );
	}

	float GetDocLength ( const CVexMatch & tMatch ) const
	{
		// A copy, as the loop moves it on from field to field: the lengths lie side by side with
		// 32 bits each. A negative offset skips the loop and leaves a length of 0.
		CVexAttrLocator tLoc = m_tState.m_tFieldLensLoc;
		float fLength = 0;
		for ( int i = 0; tLoc.m_iBitOffset >= 0 && i < m_tState.m_iFields; i++, tLoc.m_iBitOffset += 32 )
			fLength += float ( int64_t ( tMatch.GetAttr ( tLoc ) ) * m_dWeights[size_t ( i )] );
		return fLength;
	}

	float GetScore ( const vexlor_factors_t & tFactors, float fLength ) const
	{
		float fScore = 0;
		// The smaller number keeps the loop within both m_dWeights and per_field_tf.
		const int iFields = std::min ( tFactors.field_count, m_tState.m_iFields );
		for ( int iTerm = 0; iTerm < tFactors.max_query_pos; iTerm++ )
		{
			if ( !tFactors.terms[iTerm].counted )
				continue;
			float tf = 0;
			// Each field has a row of max_query_pos + 1 numbers, and terms start at the second
			// one. For 3 query positions, field 2 and term 0 the index is 2 * 4 + 0 + 1 = 9.
			for ( int i = 0; i < iFields; i++ )
				tf += float (
					tFactors.per_field_tf[i * ( tFactors.max_query_pos + 1 ) + iTerm + 1] * m_dWeights[size_t ( i )] );
			// The fields are summed before this step, so a term levels off once for the whole
			// document: with positive weights the quotient stays below 1, however many hits there
			// are.
			fScore += tf / ( m_k1 * ( 1 - m_b + m_b * fLength / m_fAverage ) + tf ) * tFactors.terms[iTerm].idf;
		}
		return fScore;
	}
};

// The match passed in is ignored, so at a given moment all matches get the same answer. Without a
// queue the value is so low that practically every weight exceeds it.
class Expr_MinTopWeight final : public Expr_Uncached_T<Expr_NoLocator_c>
{
public:
	float Eval ( const CVexMatch & ) const override
	{
		return m_ppWorst ? float ( ( *m_ppWorst )->m_iWeight ) : -FLT_MAX;
	}
	int IntEval ( const CVexMatch & ) const override { return m_ppWorst ? ( *m_ppWorst )->m_iWeight : -INT32_MAX; }
	int64_t Int64Eval ( const CVexMatch & ) const override
	{
		return m_ppWorst ? ( *m_ppWorst )->m_iWeight : -INT64_MAX;
	}

private:
	// Points to the pointer of the queue, so when that is set to another match, the next
	// evaluation sees it without a new Ask.
	const CVexMatch * const * m_ppWorst = nullptr;

	void Ask ( IVexExtra & tExtra ) override
	{
		m_ppWorst = AskFor<const CVexMatch *> ( tExtra, EXTRA_GET_QUEUE_WORST );
	}
};

class Expr_MinTopSortval final : public Expr_Uncached_T<Expr_NoLocator_c>
{
public:
	float Eval ( const CVexMatch & ) const override
	{
		// The worst match may have no dynamic part, and a negative index means that none was
		// given.
		if ( !m_ppWorst || !( *m_ppWorst )->m_pDynamic || m_iSortval < 0 )
			return -FLT_MAX;
		// The slot holds the bits of a float, so they are reinterpreted; a conversion would give
		// another number.
		return std::bit_cast<float> ( ( *m_ppWorst )->m_pDynamic[m_iSortval] );
	}

private:
	const CVexMatch * const * m_ppWorst = nullptr;
	int m_iSortval = -1;

	void Ask ( IVexExtra & tExtra ) override
	{
		m_ppWorst = AskFor<const CVexMatch *> ( tExtra, EXTRA_GET_QUEUE_WORST );
		// an index takes the place of the pointer
		void * pSortval = nullptr;
		// The worst match is of use only together with the index, so without one the pointer is
		// dropped too.
		if ( tExtra.ExtraData ( EXTRA_GET_QUEUE_SORTVAL, &pSortval ) )
			m_iSortval = int ( reinterpret_cast<intptr_t> ( pSortval ) );
		else
			m_ppWorst = nullptr;
	}
};
} // namespace

ExprPtr_t vexCreateZonespanlist ()
{
	return ExprPtr_t ( new Expr_GetZonespanlist_c );
}

ExprPtr_t vexCreateRankFactors ()
{
	return ExprPtr_t ( new Expr_GetRankFactors_c );
}

ExprPtr_t vexCreatePackedFactors ()
{
	return ExprPtr_t ( new Expr_GetPackedFactors_c );
}

// The names in dWeights are matched to fields later, in Ask, which gets the schema.
ExprPtr_t vexCreateBm25f ( float k1, float b, MapArg_t dWeights )
{
	return ExprPtr_t ( new Expr_BM25F_c ( k1, b, std::move ( dWeights ) ) );
}

ExprPtr_t vexCreateMinTopWeight ()
{
	return ExprPtr_t ( new Expr_MinTopWeight );
}

ExprPtr_t vexCreateMinTopSortval ()
{
	return ExprPtr_t ( new Expr_MinTopSortval );
}
