// A search as the probe is asked for it: the engine's query, and what a server keeps beside it.

#pragma once

#include "index/query.h"
#include "probe/request.h"

#include <memory>

struct SearchQuery_t
{
	CVexString m_sIndex;
	CVexQuery m_tQuery;
	std::unique_ptr<CVexFilterSettings> m_pHaving; ///< null without a condition on groups
	vex::Vector_T<uint64_t> m_dKilled;			   ///< hidden by an index that would be searched later, ascending
	int m_iIndexWeight = 1;
	bool m_bLocalDF = false; ///< words weigh the same in all parts of a live index
	bool m_bExplain = false;
	bool m_bStats = false;

	/// Takes all fields of a search; what is wrong with them is the error of the request.
	explicit SearchQuery_t ( Request_c & tRequest );
};

/// One condition, as searches and stored queries have them.
CVexFilterSettings ReadFilter ( Request_c & tRequest );
/// A list of conditions and, in the field "tree", how they combine.
void ReadFilters (
	Request_c & tRequest, vex::Vector_T<CVexFilterSettings> & dFilters, vex::Vector_T<FilterTreeItem_t> & dTree );
