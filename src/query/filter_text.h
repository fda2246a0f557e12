// Conditions in the language of queries, for people who list stored queries.

#pragma once

#include "base/string_builder.h"
#include "index/filter_settings.h"

/// As one item. A list of values much longer than the limit loses its middle; 0 for no limit.
void FormatFilterQL ( const CVexFilterSettings & tFilter, StringBuilder_c & tBuf, int iCompactLimit );
/// The condition of one node of the tree.
CVexString FormatFilterTreeQL ( int iNode, const vex::Vector_T<FilterTreeItem_t> & dTree,
	const vex::Vector_T<CVexFilterSettings> & dFilters, int iCompactLimit );
/// Without a tree, which may be null, all conditions have to hold.
void FormatFiltersQL ( const vex::Vector_T<CVexFilterSettings> & dFilters,
	const vex::Vector_T<FilterTreeItem_t> * pTree, StringBuilder_c & tBuf, int iCompactLimit );
