// Values that the ranker and the sorter of the current search hand over. Without a search they are empty.

#pragma once

#include "query/expr/const_list.h"
#include "query/expr/node_bases.h"

ExprPtr_t vexCreateZonespanlist ();
ExprPtr_t vexCreateRankFactors ();
ExprPtr_t vexCreatePackedFactors ();
/// dWeights: names of fields and their weights.
ExprPtr_t vexCreateBm25f ( float k1, float b, MapArg_t dWeights );
ExprPtr_t vexCreateMinTopWeight ();
ExprPtr_t vexCreateMinTopSortval ();
