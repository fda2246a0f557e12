// The numbers by which queries choose how to match, sort and group. Stored queries and the log keep some of them.

#pragma once

#include "base/rank_mode.h"

enum EVexMatchMode : int
{
	VEX_MATCH_ALL = 0,
	VEX_MATCH_ANY = 1,
	VEX_MATCH_PHRASE = 2,
	VEX_MATCH_BOOLEAN = 3,
	VEX_MATCH_EXTENDED = 4,
	VEX_MATCH_FULLSCAN = 5,
	VEX_MATCH_EXTENDED2 = 6
};

enum EVexSortMode : int
{
	VEX_SORT_RELEVANCE = 0,
	VEX_SORT_ATTR_DESC = 1,
	VEX_SORT_ATTR_ASC = 2,
	VEX_SORT_TIME_SEGMENTS = 3,
	VEX_SORT_EXTENDED = 4, ///< a sort clause
	VEX_SORT_EXPR = 5
};

enum EVexGroupFunc : int
{
	VEX_GROUPBY_DAY = 0,
	VEX_GROUPBY_WEEK = 1,
	VEX_GROUPBY_MONTH = 2,
	VEX_GROUPBY_YEAR = 3,
	VEX_GROUPBY_ATTR = 4,
	VEX_GROUPBY_ATTRPAIR = 5,
	VEX_GROUPBY_MULTIPLE = 6
};

enum EVexCollation : int
{
	VEX_COLLATION_LIBC_CI = 0,
	VEX_COLLATION_LIBC_CS = 1,
	VEX_COLLATION_UTF8_GENERAL_CI = 2,
	VEX_COLLATION_BINARY = 3
};

enum EVexAggrFunc : int
{
	VEX_AGGR_NONE = 0,
	VEX_AGGR_AVG = 1,
	VEX_AGGR_MIN = 2,
	VEX_AGGR_MAX = 3,
	VEX_AGGR_SUM = 4,
	VEX_AGGR_CAT = 5 ///< GROUP_CONCAT
};

/// When the value of a column is computed.
enum EVexEvalStage : int
{
	VEX_EVAL_STATIC = 0, ///< stored, nothing to compute
	VEX_EVAL_OVERRIDE = 1,
	VEX_EVAL_PREFILTER = 2,
	VEX_EVAL_PRESORT = 3,
	VEX_EVAL_SORTER = 4, ///< the sorter itself fills it
	VEX_EVAL_FINAL = 5,
	VEX_EVAL_POSTLIMIT = 6
};
