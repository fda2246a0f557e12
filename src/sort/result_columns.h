// The columns of a result: those of the index, and what the query's overrides, distances and select list compute.

#pragma once

#include "base/ordered_hash.h"
#include "index/query.h"
#include "index/result_schema.h"

class CVexQueryProfile;
class IVexExprHook;

namespace vex
{
/// A set of names.
class StringSet : public VexStrHash_T<bool>
{
public:
	void Add ( const CVexString & sName ) { VexStrHash_T<bool>::Add ( true, sName ); }
};
} // namespace vex

struct ResultColumnsContext_t
{
	const CVexQuery & m_tQuery;
	const IVexSchema & m_tIndexSchema;
	CVexRsetSchema & m_tSchema; ///< starts as the index's
	CVexString & m_sError;
	CVexQueryProfile * m_pProfiler = nullptr;
	IVexExprHook * m_pHook = nullptr;
	vex::StringSet * m_pExtra = nullptr; ///< gets the names of columns that were added
	bool m_bComputeItems = true;

	// What comes out
	bool m_bZonespanlist = false;
	uint32_t m_uPackedFactorFlags = 0;
	bool m_bHasCount = false;		///< the select list asks for the size of groups
	bool m_bHasGroupByExpr = false; ///< or for their keys
};

[[nodiscard]] bool vexAddResultColumns ( ResultColumnsContext_t & tCtx );

/// One of the columns that only groups have.
bool vexIsGroupbyMagic ( const CVexString & sExpr );

/// Has columns computed before matches are sorted, with all that they read. An order of groups leaves those to the
/// sorter that are computed from whole groups.
void PullDependenciesToPresort ( CVexRsetSchema & tSchema, const vex::Vector_T<int> & dColumns, bool bOfGroups );
