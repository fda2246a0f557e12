// What the search of one index knows of its query while it walks the matches: the weights of fields, the filters, and
// the columns that are computed on the way.
//
//   SetupCalc (), SetStringPool (), BindWeights ()           before the ranker is made
//   SetupExtraData (), CreateFilters (), SetupOverrides ()   before the first match
//   CalcFilter (), m_pFilter, CalcSort (), m_pWeightFilter   for each match; what they made is freed again
//   CalcFinal ()                                             for those that are left

#pragma once

#include "base/bitvec.h"
#include "base/query_profile.h"
#include "base/refcount.h"
#include "index/expression.h"
#include "index/minmax_blocks.h"
#include "index/query.h"
#include "index/query_result.h"
#include "index/ranker.h"
#include "index/row_cursor.h"
#include "query/filter.h"
#include "query/user_variables.h"

#include <memory>

class IVexMatchSorter;
struct CreateFilterContext_t;

class CVexQueryContext
{
public:
	struct CalcItem_t
	{
		CVexAttrLocator m_tLoc;
		EVexAttr m_eType = VEX_ATTR_NONE;
		CVexRefcountedPtr<IVexExpr> m_pExpr;
		uint64_t m_uHash; ///< columns of one type and hash have the same values; 0 where nobody knows
	};

	const CVexQuery & m_tQuery;
	int m_iWeights = 0;
	int m_dWeights[VEX_MAX_FIELDS] = {}; ///< of each field
	RowCursor_c m_tRows;				 ///< of the part of the index that is searched at the moment
	MinMaxBlocks_c m_tBlocks;			 ///< of the same rows
	bool m_bLookupFilter = false;		 ///< rows are needed before the early filter
	bool m_bLookupSort = false;			 ///< rows are needed before sorting
	uint32_t m_uPackedFactorFlags = 0;
	bool m_bSkipQCache = false;
	const KillListVector * m_pKillList = nullptr;				   ///< documents that other indexes hide; null for none
	vex::Vector_T<CVexRefcountedPtr<UservarIntSet_c>> m_dUserVals; ///< the filters read them
	std::unique_ptr<IVexFilter> m_pFilter;						   ///< for matches that have no weight yet
	std::unique_ptr<IVexFilter> m_pWeightFilter;				   ///< for weighted ones
	bool m_bOnlyKills = false;									   ///< the first filter asks for the kill-lists alone
	vex::Vector_T<CalcItem_t> m_dCalcFilter;					   ///< before filtering
	vex::Vector_T<CalcItem_t> m_dCalcSort;						   ///< before sorting
	vex::Vector_T<CalcItem_t> m_dCalcFinal;						   ///< for the matches that are left
	const vex::Vector_T<CVexAttrOverride> * m_pOverrides = nullptr;
	vex::Vector_T<CVexAttrLocator> m_dOverrideIn;  ///< for each override, in the rows of the index
	vex::Vector_T<CVexAttrLocator> m_dOverrideOut; ///< and in those of the result
	CVexQueryProfile * m_pProfile = nullptr;
	const IVexKeywordsStat * m_pCounts = nullptr;		  ///< counts the documents of words; null for the index itself
	const VexStrHash_T<int64_t> * m_pLocalDocs = nullptr; ///< those that the caller has counted
	int64_t m_iTotalDocs = 0;							  ///< for the rarity of words
	const int64_t * m_pFieldLens = nullptr;				  ///< total words of each field; can be null
	int64_t m_iFieldLenDocs = 0;						  ///< the documents that have them
	int64_t m_iBadRows = 0;								  ///< documents without attributes

	explicit CVexQueryContext ( const CVexQuery & tQuery ) : m_tQuery ( tQuery ) {}
	CVexQueryContext ( const CVexQueryContext & ) = delete;
	CVexQueryContext & operator= ( const CVexQueryContext & ) = delete;

	/// Before the ranker is made. Fields that the index lacks give a warning.
	void BindWeights ( const CVexQuery * pQuery, const CVexSchema & tSchema, CVexString & sWarning );

	/// Sorts the computed columns of the result by when they are needed.
	[[nodiscard]] bool SetupCalc (
		CVexQueryResult * pResult, const IVexSchema & tInSchema, const CVexSchema & tSchema );
	[[nodiscard]] bool CreateFilters ( CreateFilterContext_t & tCtx, CVexString & sError, CVexString & sWarning );
	[[nodiscard]] bool SetupOverrides ( const CVexQuery * pQuery, CVexQueryResult * pResult,
		const CVexSchema & tIndexSchema, const IVexSchema & tOutgoingSchema );
	/// Gives the match the attributes of its row, with the values that the query has in their place.
	void CopyDocinfo ( CVexMatch & tMatch, const uint32_t * pRow ) const
	{
		tMatch.m_pStatic = vexRowAttrs ( pRow );
		ReplaceAttrs ( tMatch );
	}
	/// The latter alone, for a match that came with its attributes.
	void ReplaceAttrs ( CVexMatch & tMatch ) const
	{
		if ( m_pOverrides ) [[unlikely]]
			Override ( tMatch );
	}

	/// True when a document does not pass the filter for matches without a weight. Else the match has what later steps
	/// need: its row, if it was looked up, and the first columns.
	bool EarlyReject ( CVexMatch & tMatch );
	/// False when all matches of a search would pass as they are, but for those that a kill-list has.
	bool NeedsEarlyReject () const
	{
		return m_bLookupFilter || ( m_pFilter && !m_bOnlyKills ) || !m_dCalcFilter.IsEmpty ();
	}

	// For all expressions and filters. Searches of several segments set the pools again for each.
	void SetStringPool ( const uint8_t * pStrings );
	void SetMVAPool ( const uint32_t * pMva, bool bArenaProhibit );
	/// Lets expressions ask the ranker and the sorter that these columns are for.
	void SetupExtraData ( IVexRanker * pRanker, IVexMatchSorter * pSorter );
	void ExprCommand ( EVexExprCommand eCmd, void * pArg );

	void CalcFilter ( CVexMatch & tMatch ) const
	{
		if ( !m_dCalcFilter.IsEmpty () )
			Calc ( tMatch, m_dCalcFilter );
	}
	void CalcSort ( CVexMatch & tMatch ) const
	{
		if ( !m_dCalcSort.IsEmpty () )
			Calc ( tMatch, m_dCalcSort );
	}
	void CalcFinal ( CVexMatch & tMatch ) const
	{
		// sorters of groups make texts too, to sort by them
		FreeData ( tMatch, m_dCalcFinal );
		Calc ( tMatch, m_dCalcFinal );
	}
	// Texts that such columns made for a match; those of the last list go out with the result.
	void FreeDataFilter ( CVexMatch & tMatch ) const
	{
		if ( m_bMakesTexts )
			FreeData ( tMatch, m_dCalcFilter );
	}
	void FreeDataSort ( CVexMatch & tMatch ) const
	{
		if ( m_bMakesTexts )
			FreeData ( tMatch, m_dCalcSort );
	}

private:
	bool m_bMakesTexts = false; ///< before sorting, which are freed behind it

	void Override ( CVexMatch & tMatch ) const;
	static void Calc ( CVexMatch & tMatch, const vex::Vector_T<CalcItem_t> & dItems );
	static void FreeData ( CVexMatch & tMatch, const vex::Vector_T<CalcItem_t> & dItems );
};

/// What expressions ask a search for.
class ContextExtra : public IVexExtra
{
public:
	/// Both may be null.
	ContextExtra ( IVexRanker * pRanker, IVexMatchSorter * pSorter ) : m_pRanker ( pRanker ), m_pSorter ( pSorter ) {}

private:
	IVexRanker * m_pRanker;
	IVexMatchSorter * m_pSorter;

	bool ExtraDataImpl ( ExtraData_e eType, void ** ppResult ) override;
};
