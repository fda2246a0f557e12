#include "match/expr_ranker.h"

#include "match/factor_pool.h"
#include "match/ranker_match_loop.h"
#include "match/ranking_expression.h"
#include "match/ranking_factors.h"
#include "query/expr/build_expr.h"

namespace
{
template <bool DUPES> struct RankerState_Expr_fn : IVexExtra
{
	RankingFactors_c m_tFactors;
	CVexRefcountedPtr<IVexExpr> m_pExpr;
	EVexAttr m_eExprType = VEX_ATTR_NONE;
	CVexString m_sExpr;
	const CVexQueryContext * m_pCtx = nullptr;
	const CVexIndex * m_pIndex = nullptr;
	FactorPool_c m_tPool;
	int m_iPoolCapacity = IVexRanker::MAX_MATCHES;
	bool m_bPack = false; ///< somebody wants to see the factors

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
		if ( m_pCtx->m_uPackedFactorFlags & VEX_FACTOR_CALC_ATC )
			m_tFactors.m_uNeeds |= RankingFactors_c::NEED_ATC;
		m_tFactors.StartDocs ();
		return true;
	}
	void Update ( const ExtHit_t & tHit ) { m_tFactors.Update<DUPES> ( tHit ); }
	int Finalize ( const CVexMatch & tMatch )
	{
		m_tFactors.FinishDoc ( tMatch );
		if ( m_bPack )
			m_tPool.Add ( m_tFactors, tMatch.m_uDocID, m_iPoolCapacity );
		const int iWeight =
			m_eExprType == VEX_ATTR_INTEGER ? m_pExpr->IntEval ( tMatch ) : vexWeightToInt ( m_pExpr->Eval ( tMatch ) );
		m_tFactors.ForgetDoc ();
		return iWeight;
	}

private:
	bool ExtraDataImpl ( ExtraData_e eType, void ** ppResult ) override
	{
		switch ( eType )
		{
		case EXTRA_SET_MVAPOOL: m_pExpr->Command ( VEX_EXPR_SET_MVA_POOL, ppResult ); return true;
		case EXTRA_SET_STRINGPOOL: m_pExpr->Command ( VEX_EXPR_SET_STRING_POOL, ppResult ); return true;
		default: return m_bPack && PoolData ( eType, ppResult );
		}
	}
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
			m_iPoolCapacity = *reinterpret_cast<const int *> ( ppResult ) + IVexRanker::MAX_MATCHES;
			return true;
		case EXTRA_SET_MATCHPUSHED: m_tPool.AddRef ( *reinterpret_cast<const uint64_t *> ( ppResult ) ); return true;
		case EXTRA_SET_MATCHPOPPED:
			for ( uint64_t uDocid : *reinterpret_cast<const vex::Vector_T<uint64_t> *> ( ppResult ) )
				m_tPool.Release ( uDocid );
			return true;
		case EXTRA_GET_POOL_SIZE:
			*reinterpret_cast<int64_t *> ( ppResult ) =
				FactorPool_c::GetMaxPackedLength ( m_tFactors ) * m_iPoolCapacity;
			return true;
		default: return false;
		}
	}
};

template <typename STATE> class ExtRanker_Expr_T final : public ExtRanker_T<STATE>
{
public:
	ExtRanker_Expr_T ( const XQQuery_t & tXQ, const CVexQuery & tQuery, const IVexQwordSetup & tSetup )
		: ExtRanker_T<STATE> ( tXQ, tSetup )
	{
		this->m_tState.m_sExpr = tQuery.m_sRankerExpr;
		this->m_tState.m_pCtx = tSetup.m_pCtx;
		this->m_tState.m_pIndex = tSetup.m_pIndex;
	}
	void SetQwordsIDF ( const ExtQwordsHash_t & hQwords ) override
	{
		ExtRanker_c::SetQwordsIDF ( hQwords );
		this->m_tState.m_tFactors.SetQwords ( hQwords, this->m_iMaxQpos );
	}
	void SetTermDupes ( const ExtQwordsHash_t & hQwords, int ) override
	{
		if ( !this->m_pRoot )
			return;
		vex::Vector_T<TermPos_t> dTerms;
		this->m_pRoot->GetTerms ( hQwords, dTerms );
		this->m_tState.m_tFactors.SetTermDupes ( dTerms );
	}

private:
	int RankDocs () override
	{
		this->m_tState.m_tPool.Flush ();
		return ExtRanker_T<STATE>::RankDocs ();
	}
};
} // namespace

ExtRanker_c * vexCreateExprRanker (
	const XQQuery_t & tXQ, const CVexQuery & tQuery, const IVexQwordSetup & tSetup, bool bDupes )
{
	tSetup.m_bSetQposMask = true;
	if ( bDupes )
		return new ExtRanker_Expr_T<RankerState_Expr_fn<true>> ( tXQ, tQuery, tSetup );
	return new ExtRanker_Expr_T<RankerState_Expr_fn<false>> ( tXQ, tQuery, tSetup );
}
