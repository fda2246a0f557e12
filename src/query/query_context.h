// What the search of one index knows of its query while it walks the matches: the weights of fields, and the columns
// that are computed on the way.

#pragma once

#include "base/bitvec.h"
#include "base/query_profile.h"
#include "base/refcount.h"
#include "index/expression.h"
#include "index/query.h"

class CVexSchema;

class CVexQueryContext
{
public:
	struct CalcItem_t
	{
		CVexAttrLocator m_tLoc;
		EVexAttr m_eType = VEX_ATTR_NONE;
		CVexRefcountedPtr<IVexExpr> m_pExpr;
	};

	const CVexQuery & m_tQuery;
	int m_iWeights = 0;
	int m_dWeights[VEX_MAX_FIELDS] = {}; ///< of each field
	bool m_bLookupFilter = false;		 ///< rows are needed before the early filter
	bool m_bLookupSort = false;			 ///< rows are needed before sorting
	uint32_t m_uPackedFactorFlags = 0;
	bool m_bSkipQCache = false;
	vex::Vector_T<CalcItem_t> m_dCalcFilter; ///< before filtering
	vex::Vector_T<CalcItem_t> m_dCalcSort;	 ///< before sorting
	vex::Vector_T<CalcItem_t> m_dCalcFinal;	 ///< for the matches that are left
	CVexQueryProfile * m_pProfile = nullptr;
	const VexStrHash_T<int64_t> * m_pLocalDocs = nullptr; ///< documents of each word, in place of the index's own
	int64_t m_iTotalDocs = 0;							  ///< for the rarity of words

	explicit CVexQueryContext ( const CVexQuery & tQuery ) : m_tQuery ( tQuery ) {}
	CVexQueryContext ( const CVexQueryContext & ) = delete;
	CVexQueryContext & operator= ( const CVexQueryContext & ) = delete;

	/// Before the ranker is made. Fields that the index lacks give a warning.
	void BindWeights ( const CVexQuery * pQuery, const CVexSchema & tSchema, CVexString & sWarning );

	void CalcFilter ( CVexMatch & tMatch ) const { Calc ( tMatch, m_dCalcFilter ); }
	void CalcSort ( CVexMatch & tMatch ) const { Calc ( tMatch, m_dCalcSort ); }
	void CalcFinal ( CVexMatch & tMatch ) const { Calc ( tMatch, m_dCalcFinal ); }
	// Texts that such columns made for a match; those of the last list go out with the result.
	void FreeDataFilter ( CVexMatch & tMatch ) const { FreeData ( tMatch, m_dCalcFilter ); }
	void FreeDataSort ( CVexMatch & tMatch ) const { FreeData ( tMatch, m_dCalcSort ); }

private:
	static void Calc ( CVexMatch & tMatch, const vex::Vector_T<CalcItem_t> & dItems );
	static void FreeData ( CVexMatch & tMatch, const vex::Vector_T<CalcItem_t> & dItems );
};
