/*
 * Weighs documents by an expression that comes with the query and is computed from ranking
 * factors. The ranker's constructor hands the text of the expression, the context and the index to
 * its state, and Init parses the expression and finds out which factors are needed. After that
 * Update gathers the factors hit by hit, and Finalize completes them, stores them if somebody
 * wants to see them, evaluates the expression and clears them for the next document. A second
 * state writes the factors down as text instead of packing them, and vexCreateExprRanker chooses
 * between the variants.
 */
#include "match/expr_ranker.h"

#include "match/factor_pool.h"
#include "match/ranker_match_loop.h"
#include "match/ranking_expression.h"
#include "match/ranking_factors.h"
#include "query/expr/build_expr.h"

#include <string>

namespace
{
template <bool DUPES> struct RankerState_Expr_fn : IVexExtra
{
	// SetTermDupes of the ranker reads this and does nothing for a state that doesn't fold
	// duplicates.
	static constexpr bool FOLDS = DUPES;

	RankingFactors_c m_tFactors;
	CVexRefcountedPtr<IVexExpr> m_pExpr;
	EVexAttr m_eExprType = VEX_ATTR_NONE;
	CVexString m_sExpr;
	const CVexQueryContext * m_pCtx = nullptr;
	const CVexIndex * m_pIndex = nullptr;
	FactorPool_c m_tPool;
	int m_iPoolCapacity = IVexRanker::MAX_MATCHES;
	bool m_bPack = false; ///< somebody wants to see the factors
	bool m_bReadsAttributes = false;

	// Needs m_sExpr, m_pCtx and m_pIndex to be set. On failure it returns false with the reason in
	// sError.
	bool Init ( int, const int *, ExtRanker_c & tRanker, CVexString & sError )
	{
		m_tFactors.Start ( *m_pCtx, *m_pIndex, tRanker.m_iQwords );
		const CVexSchema & tSchema = m_pIndex->GetMatchSchema ();
		ExprRankerHook_c tHook ( m_tFactors, tSchema );
		bool bUsesWeight = false;
		m_pExpr = CVexRefcountedPtr<IVexExpr> ( vexExprParse (
			m_sExpr.scstr (), tSchema, &m_eExprType, &bUsesWeight, sError, nullptr, VEX_COLLATION_LIBC_CI, &tHook ) );
		if ( !m_pExpr )
			return false;
		// A later fault replaces an earlier one: a wrong type hides what the hook found, and the
		// use of WEIGHT() is reported only if the type is right.
		const char * sFault = tHook.m_sCheckError;
		if ( m_eExprType != VEX_ATTR_INTEGER && m_eExprType != VEX_ATTR_FLOAT )
			sFault = "ranking expression must evaluate to integer or float";
		else if ( bUsesWeight )
			sFault = "ranking expression must not refer to WEIGHT()";
		if ( sFault )
		{
			sError = sFault;
			return false;
		}
		m_bPack = ( m_pCtx->m_uPackedFactorFlags & VEX_FACTOR_ENABLE ) != 0;
		if ( m_bPack )
			m_tFactors.m_uNeeds |= RankingFactors_c::NEED_ALL_BUT_ATC;
		// Has a flag of its own, as NEED_ALL_BUT_ATC leaves it out, and is honoured even if no
		// factors are packed.
		if ( m_pCtx->m_uPackedFactorFlags & VEX_FACTOR_CALC_ATC )
			m_tFactors.m_uNeeds |= RankingFactors_c::NEED_ATC;
		// Stands behind the lines that add to m_uNeeds, so that the needs are complete when
		// documents start.
		m_tFactors.StartDocs ();
		vex::Vector_T<int> dColumns;
		m_pExpr->Command ( VEX_EXPR_GET_DEPENDENT_COLS, &dColumns );
		m_bReadsAttributes = !dColumns.IsEmpty () || m_tFactors.ReadsFieldLengths ();
		return true;
	}
	void Update ( const ExtHit_t & tHit ) { m_tFactors.Update<DUPES> ( tHit ); }
	int Finalize ( const CVexMatch & tMatch )
	{
		// The order matters: the factors must be complete before they are packed, and packed
		// before Weigh, which forgets them.
		m_tFactors.FinishDoc ( tMatch );
		if ( m_bPack )
			m_tPool.Add ( m_tFactors, tMatch.m_uDocID, m_iPoolCapacity );
		return Weigh ( tMatch );
	}

protected:
	/// Ends the document.
	int Weigh ( const CVexMatch & tMatch )
	{
		// Init has let no types through but integer and float, so whatever isn't an integer is
		// evaluated as a float. The result is held in a variable because the factors it comes from
		// are dropped before the return.
		const int iWeight =
			m_eExprType == VEX_ATTR_INTEGER ? m_pExpr->IntEval ( tMatch ) : vexWeightToInt ( m_pExpr->Eval ( tMatch ) );
		m_tFactors.ForgetDoc ();
		return iWeight;
	}

	bool ExtraDataImpl ( ExtraData_e eType, void ** ppResult ) override
	{
		switch ( eType )
		{
		case EXTRA_SET_MVAPOOL: m_pExpr->Command ( VEX_EXPR_SET_MVA_POOL, ppResult ); return true;
		case EXTRA_SET_STRINGPOOL: m_pExpr->Command ( VEX_EXPR_SET_STRING_POOL, ppResult ); return true;
		// Unless factors are packed, requests about the pool are answered with false, as if
		// unknown.
		default: return m_bPack && PoolData ( eType, ppResult );
		}
	}

private:
	// What ppResult means depends on the request: the place for a pointer, the address of a
	// pointer to the caller's struct, or itself a pointer to a number or a list.
	bool PoolData ( ExtraData_e eType, void ** ppResult )
	{
		switch ( eType )
		{
		case EXTRA_GET_DATA_PACKEDFACTORS: *ppResult = &m_tPool.m_dBuckets; return true;
		case EXTRA_GET_DATA_RANKER_STATE:
			*static_cast<ExtraRankerState_t *> ( *ppResult ) = { &m_pIndex->GetMatchSchema (), m_tFactors.m_pFieldLens,
				m_tFactors.m_tFieldLensLoc, m_tFactors.m_iTotalDocs, m_tFactors.m_iFields, m_tFactors.m_iMaxQpos };
			return true;
		case EXTRA_SET_MAXMATCHES:
			// Room for the matches that are kept, on top of the MAX_MATCHES that the pool starts
			// with. With 1000 kept it is 1000 + MAX_MATCHES.
			m_iPoolCapacity = *reinterpret_cast<const int *> ( ppResult ) + IVexRanker::MAX_MATCHES;
			return true;
		case EXTRA_SET_MATCHPUSHED: m_tPool.AddRef ( *reinterpret_cast<const uint64_t *> ( ppResult ) ); return true;
		case EXTRA_SET_MATCHPOPPED:
			for ( uint64_t uDocid : *reinterpret_cast<const vex::Vector_T<uint64_t> *> ( ppResult ) )
				m_tPool.Release ( uDocid );
			return true;
		// An upper bound: the greatest packed length of one document times the capacity, not what
		// is in use.
		case EXTRA_GET_POOL_SIZE:
			*reinterpret_cast<int64_t *> ( ppResult ) =
				FactorPool_c::GetMaxPackedLength ( m_tFactors ) * m_iPoolCapacity;
			return true;
		default: return false;
		}
	}
};

/// Also writes the factors down, for people.
struct RankerState_Export_fn : RankerState_Expr_fn<false>
{
	bool Init ( int iFields, const int * pWeights, ExtRanker_c & tRanker, CVexString & sError )
	{
		// Set before the inherited Init, which starts the documents. The text shows these factors
		// whether the expression uses them or not.
		m_tFactors.m_uNeeds = RankingFactors_c::NEED_ALL_BUT_ATC;
		const bool bOk = RankerState_Expr_fn::Init ( iFields, pWeights, tRanker, sError );
		// Finalize below doesn't fill the pool, so requests about it must be refused even if the
		// query asks for packed factors.
		m_bPack = false;
		return bOk;
	}
	int Finalize ( const CVexMatch & tMatch )
	{
		m_tFactors.FinishDoc ( tMatch );
		// Must come before Weigh, which clears the factors that Print reads.
		m_hTexts.Add ( Print ().c_str (), tMatch.m_uDocID );
		return Weigh ( tMatch );
	}

private:
	VexRankFactorsHash_t m_hTexts;

	bool ExtraDataImpl ( ExtraData_e eType, void ** ppResult ) override
	{
		if ( eType != EXTRA_GET_DATA_RANKFACTORS )
			return RankerState_Expr_fn::ExtraDataImpl ( eType, ppResult );
		*ppResult = &m_hTexts;
		return true;
	}
	std::string Print () const
	{
		// The mask shows just its first element, so fields beyond that don't appear in it. They
		// still get a section of their own below if they have hits.
		std::string sText = vexFormat ( "bm25=%d, bm25a=%f, field_mask=%d, doc_word_count=%d", m_tFactors.m_iBM25,
			m_tFactors.m_fBM25A, int ( m_tFactors.m_tMatched.m_dMask[0] ), m_tFactors.m_iDocWordCount )
								.scstr ();
		for ( int i = 0; i < m_tFactors.m_iFields; i++ )
		{
			const FieldFactors_t & tField = m_tFactors.m_dFields[i];
			if ( tField.m_iHitCount )
				sText += vexFormat ( ", field%d=(lcs=%d, hit_count=%d, word_count=%d, tf_idf=%f, min_idf=%f, "
									 "max_idf=%f, sum_idf=%f, min_hit_pos=%d, min_best_span_pos=%d, exact_hit=%d, "
									 "max_window_hits=%d)",
					i, tField.m_iLcs, tField.m_iHitCount, tField.m_iWordCount, tField.m_fTFIDF, tField.m_fMinIDF,
					tField.m_fMaxIDF, tField.m_fSumIDF, tField.m_iMinHitPos, tField.m_iMinBestSpanPos,
					tField.m_bExactHit, tField.m_iMaxWindowHits )
							 .scstr ();
		}
		for ( int iQpos : m_tFactors.m_dCounted )
			sText += vexFormat ( ", word%d=(tf=%d, idf=%f)", iQpos, m_tFactors.m_dTf[iQpos], m_tFactors.m_dIDF[iQpos] )
						 .scstr ();
		return sText;
	}
};

template <typename STATE> class ExtRanker_Expr_T final : public ExtRanker_T<STATE>
{
public:
	ExtRanker_Expr_T ( const XQQuery_t & tXQ, const CVexQuery & tQuery, const TreeArgs_t & tArgs, bool bSkipQCache )
		: ExtRanker_T<STATE> ( tXQ, tArgs, bSkipQCache )
	{
		this->m_tState.m_sExpr = tQuery.m_sRankerExpr;
		this->m_tState.m_pCtx = tArgs.m_tSetup.m_pCtx;
		this->m_tState.m_pIndex = tArgs.m_tSetup.m_pIndex;
	}
	bool ReadsAttributes () const override { return this->m_tState.m_bReadsAttributes; }
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override
	{
		ExtRanker_c::SetQwordsIDF ( hQwords );
		this->m_tState.m_tFactors.SetQwords ( hQwords, this->m_iMaxQpos );
	}
	void SetTermDupes ( const ExtQwordsHash_t & hQwords, int ) override
	{
		// Collecting the terms is spared where duplicates aren't folded. There may also be no tree
		// to ask.
		if ( !STATE::FOLDS || !this->m_pRoot )
			return;
		vex::Vector_T<TermPos_t> dTerms;
		this->m_pRoot->GetTerms ( hQwords, dTerms );
		this->m_tState.m_tFactors.SetTermDupes ( dTerms );
	}

private:
	int RankDocs () override
	{
		// The factors of the last documents stay until the next call, so that matches pushed in
		// the meantime can still take a reference to them.
		this->m_tState.m_tPool.Flush ();
		return ExtRanker_T<STATE>::RankDocs ();
	}
};
} // namespace

ExtRanker_c * vexCreateExprRanker (
	const XQQuery_t & tXQ, const CVexQuery & tQuery, const TreeArgs_t & tArgs, bool bSkipQCache, bool bDupes )
{
	TreeArgs_t tTree = tArgs;
	tTree.m_bQposMask = true;
	// Comes before the test of bDupes, so an export doesn't fold duplicates even where the query
	// has some.
	if ( tQuery.m_eRanker == VEX_RANK_EXPORT )
		return new ExtRanker_Expr_T<RankerState_Export_fn> ( tXQ, tQuery, tTree, bSkipQCache );
	if ( bDupes )
		return new ExtRanker_Expr_T<RankerState_Expr_fn<true>> ( tXQ, tQuery, tTree, bSkipQCache );
	return new ExtRanker_Expr_T<RankerState_Expr_fn<false>> ( tXQ, tQuery, tTree, bSkipQCache );
}
