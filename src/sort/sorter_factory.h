// From a query to the sorter that keeps its answers, and from the sorter to the result.
//
//   VexQueueSettings_t tSettings ( tQuery, tIndexSchema, sError );
//   CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );	// null with an error
//   ...																	// the search
//   vexFlattenQueue ( pSorter.Ptr (), &tResult, iTag );

#pragma once

#include "index/attr_update.h"
#include "index/match_sorter.h"
#include "index/query.h"
#include "index/query_result.h"
#include "sort/result_columns.h"

struct VexQueueSettings_t
{
	const CVexQuery & m_tQuery;
	const IVexSchema & m_tSchema; ///< of the index; it outlives the sorter
	CVexString & m_sError;
	CVexQueryProfile * m_pProfiler = nullptr;
	bool m_bComputeItems = true;						///< make columns for the select list
	vex::StringSet * m_pExtra = nullptr;				///< gets the names of columns that the sorter adds or needs
	CVexAttrUpdateEx * m_pUpdate = nullptr;				///< update what is found, in place of keeping it
	vex::Vector_T<uint64_t> * m_pCollection = nullptr;	///< or list its ids
	IVexExprHook * m_pHook = nullptr;					///< for the select list
	const CVexFilterSettings * m_pAggrFilter = nullptr; ///< HAVING

	// What comes out
	bool m_bZonespanlist = false;
	uint32_t m_uPackedFactorFlags = 0; ///< PackedFactorFlags_e

	VexQueueSettings_t ( const CVexQuery & tQuery, const IVexSchema & tSchema, CVexString & sError )
		: m_tQuery ( tQuery ), m_tSchema ( tSchema ), m_sError ( sError )
	{
	}
};

/// The caller owns the sorter; null with an error.
IVexMatchSorter * vexCreateQueue ( VexQueueSettings_t & tSettings );

/// Moves what the sorter keeps to the end of the result's matches and returns their number.
int vexFlattenQueue ( IVexMatchSorter * pSorter, CVexQueryResult * pResult, int iTag );

/// The select list asks for more than columns of the index under their own names.
bool vexHasExpressions ( const CVexQuery & tQuery, const CVexSchema & tSchema );
