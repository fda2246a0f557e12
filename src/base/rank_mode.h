// The ways to weigh documents, and their names in queries.

#pragma once

enum EVexRankMode : int
{
	VEX_RANK_PROXIMITY_BM25 = 0,
	VEX_RANK_BM25 = 1,
	VEX_RANK_NONE = 2,
	VEX_RANK_WORDCOUNT = 3,
	VEX_RANK_PROXIMITY = 4,
	VEX_RANK_MATCHANY = 5,
	VEX_RANK_FIELDMASK = 6,
	VEX_RANK_VEX04 = 7,
	VEX_RANK_EXPR = 8,
	VEX_RANK_EXPORT = 9,
	VEX_RANK_PLUGIN = 10,
	VEX_RANK_TOTAL
};
/// Null for plugins, which have names of their own, and for an unknown mode.
const char * vexGetRankerName ( EVexRankMode eRanker );
