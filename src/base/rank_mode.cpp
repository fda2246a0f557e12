/*
 * Finds a mode's name by its number, so dNames must keep the order of the enum.
 */
#include "base/rank_mode.h"

const char * vexGetRankerName ( EVexRankMode eRanker )
{
	static const char * const dNames[] = { "proximity_bm25", "bm25", "none", "wordcount", "proximity", "matchany",
		"fieldmask", "vex04", "expr", "export" };
	return eRanker >= 0 && eRanker < VEX_RANK_PLUGIN ? dNames[eRanker] : nullptr;
}
