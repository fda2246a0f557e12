// From the conditions of a query to filters over the columns of a schema. A name that is no column is an expression.
// For what a column cannot be tested for, the error text says so: no condition is dropped silently.

#pragma once

#include "index/filter_settings.h"
#include "index/schema.h"
#include "query/filter.h"
#include "query/user_variables.h"

#include <memory>

struct CreateFilterContext_t
{
	const vex::Vector_T<CVexFilterSettings> * m_pFilters = nullptr;
	const vex::Vector_T<FilterTreeItem_t> * m_pFilterTree = nullptr;
	const vex::Vector_T<KillListTrait_t> * m_pKillList = nullptr;
	const IVexSchema * m_pSchema = nullptr;
	const uint32_t * m_pMvaPool = nullptr;
	const uint8_t * m_pStrings = nullptr;
	EVexCollation m_eCollation = VEX_COLLATION_LIBC_CI;
	bool m_bScan = false; ///< the query has no words, so there are no weights
	bool m_bArenaProhibit = false;

	// What comes out
	std::unique_ptr<IVexFilter> m_pFilter;						   ///< for matches that have no weight yet
	std::unique_ptr<IVexFilter> m_pWeightFilter;				   ///< for weighted ones
	vex::Vector_T<CVexRefcountedPtr<UservarIntSet_c>> m_dUserVals; ///< they must outlive the filters
	bool m_bUsesWeight = false;
	CVexString m_sWarning;
};

/// Null when the name is none of a column. Names come as people write them, columns have lower-case ones.
const CVexColumnInfo * vexFindFilterColumn ( const IVexSchema & tSchema, const CVexString & sName );
/// One filter. The caller owns it; null with an error.
IVexFilter * vexCreateFilter (
	const CVexFilterSettings & tSettings, const CreateFilterContext_t & tCtx, CVexString & sError );
/// For a condition on the groups of a result.
IVexFilter * vexCreateAggrFilter ( const CVexFilterSettings & tSettings, const CVexString & sAttrName,
	const IVexSchema & tSchema, CVexString & sError );
/// All filters of a query.
[[nodiscard]] bool vexCreateFilters ( CreateFilterContext_t & tCtx, CVexString & sError );

/// The columns that a condition reads, by its name or within its expression.
vex::Vector_T<int> vexGetFilterColumns ( const CVexFilterSettings & tSettings, const IVexSchema & tSchema );
/// Of what the condition tests, a column or an expression; 0 when that can be another value next time, as with rand().
uint64_t vexHashFilterValue ( const CVexFilterSettings & tSettings, const IVexSchema & tSchema );
