// The words of ranking formulas: the names of all factors, and the functions that sum them up over fields.

#pragma once

#include "query/expr/build_expr.h"

class RankingFactors_c;

/// For vexExprParse(). The factors learn what the formula needs, and must outlive what is built.
class ExprRankerHook_c final : public IVexExprHook
{
public:
	const char * m_sCheckError = nullptr; ///< the first name that stands where it must not

	ExprRankerHook_c ( RankingFactors_c & tFactors, const IVexSchema & tSchema )
		: m_tFactors ( tFactors ), m_tSchema ( tSchema )
	{
	}

	int IsKnownIdent ( const char * sIdent ) override;
	int IsKnownFunc ( const char * sFunc ) override;
	IVexExpr * CreateNode ( int iId, IVexExpr * pLeft, EVexEvalStage * pEvalStage, CVexString & sError ) override;
	EVexAttr GetIdentType ( int iId ) override;
	EVexAttr GetReturnType (
		int iId, const vex::Vector_T<EVexAttr> & dArgs, bool bAllConst, CVexString & sError ) override;
	void CheckEnter ( int iId ) override;
	void CheckExit ( int iId ) override;

private:
	RankingFactors_c & m_tFactors;
	const IVexSchema & m_tSchema;
	bool m_bInAggregate = false;
};

/// Of what the formula computes, whatever the query; 0 when that can be another weight next time, or for a wrong
/// formula.
uint64_t vexHashRankingFormula ( const CVexString & sFormula, const IVexSchema & tSchema );
