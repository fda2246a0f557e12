// Conditions on one match, ready to be asked. The factory makes them from settings (filter_factory.h), whose lists of
// values must outlive them, and chains them. A new condition needs no more than Eval(): all else makes searches faster.

#pragma once

#include "base/vector.h"
#include "index/match.h"
#include "index/query.h"

class RowTable_c;

/// From the first one to the last.
struct IdRun_t
{
	uint64_t m_uFirst;
	uint64_t m_uLast;
};

class IVexFilter
{
public:
	/// False for a filter that reads no more than the document id or the weight.
	bool m_bUsesAttrs = true;

	// The pools of the index whose matches come next.
	virtual void SetMVAStorage ( const uint32_t *, bool /* bArenaProhibit */ ) {}
	virtual void SetStringStorage ( const uint8_t * ) {}

	virtual ~IVexFilter () = default;
	/// Returns what takes the place of this filter, which may be gone then.
	virtual IVexFilter * Optimize () { return this; }
	/// For scans: these rows are asked for next. What a filter reads outside of them can be on its way by then.
	virtual void Prefetch ( const RowTable_c & ) const {}
	// The same for rows that lie apart, as those of documents that have a word. In this order for each batch:
	/// Tells that so many are asked for next, and counts how many of the last ones were. False when it is not worth
	/// while to call what lies outside of them.
	virtual bool ExpectRows ( int64_t /* iRows */ ) const { return false; }
	/// Calls it for some of them, if they were many.
	virtual void PrefetchTexts ( RowList_t ) const {}
	virtual bool Eval ( const CVexMatch & tMatch ) const = 0;
	/// False when no row of a block can pass. The rows have the least and the greatest values of the block; the id
	/// comes first.
	virtual bool EvalBlock ( const uint32_t *, const uint32_t * ) const { return true; }
	/// The next ids that may pass, from one on: none before them does. What lies behind them is not known yet. Without
	/// any the first one is DOCID_MAX.
	virtual IdRun_t GetNextIds ( uint64_t uFrom ) const { return { uFrom, DOCID_MAX }; }
	/// Returns what passes if both do; it owns the other filter, and replaces this one.
	virtual IVexFilter * Join ( IVexFilter * pFilter );
};

/// Either may be null.
IVexFilter * vexJoinFilters ( IVexFilter * pFirst, IVexFilter * pSecond );
// These own their operands.
IVexFilter * vexCreateFilterAnd ( IVexFilter * pLeft, IVexFilter * pRight );
IVexFilter * vexCreateFilterOr ( IVexFilter * pLeft, IVexFilter * pRight );
IVexFilter * vexCreateFilterNot ( IVexFilter * pFilter );
/// Passes documents that no list has. The lists stay the caller's, and so does what names them.
IVexFilter * vexCreateFilter ( const vex::Vector_T<KillListTrait_t> & dKillLists );
