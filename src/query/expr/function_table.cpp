/*
 * Keeps the functions that expressions can call in one constant table and finds a row by name, in
 * upper or lower case. The first lookup hashes the names of the table into a slot array. A lookup
 * hashes the given name the same way and walks on from that slot until a row matches or a free
 * slot shows that the name is unknown. The row number it returns equals the function's Func_e
 * value, because the rows stand in the order of the enum.
 */
#include "query/expr/function_table.h"

#include <strings.h>

// A new function needs its enumerator and its row at the same position. A missing row would leave
// a null name at the end of the array, which the hash would then read.
const FuncDesc_t g_dFuncs[FUNC_TOTAL] = {
	{ "now", 0, FUNC_NOW, VEX_ATTR_INTEGER },
	{ "abs", 1, FUNC_ABS, VEX_ATTR_NONE },
	{ "ceil", 1, FUNC_CEIL, VEX_ATTR_BIGINT },
	{ "floor", 1, FUNC_FLOOR, VEX_ATTR_BIGINT },
	{ "sin", 1, FUNC_SIN, VEX_ATTR_FLOAT },
	{ "cos", 1, FUNC_COS, VEX_ATTR_FLOAT },
	{ "ln", 1, FUNC_LN, VEX_ATTR_FLOAT },
	{ "log2", 1, FUNC_LOG2, VEX_ATTR_FLOAT },
	{ "log10", 1, FUNC_LOG10, VEX_ATTR_FLOAT },
	{ "exp", 1, FUNC_EXP, VEX_ATTR_FLOAT },
	{ "sqrt", 1, FUNC_SQRT, VEX_ATTR_FLOAT },
	{ "bigint", 1, FUNC_BIGINT, VEX_ATTR_BIGINT },
	{ "sint", 1, FUNC_SINT, VEX_ATTR_BIGINT },
	{ "crc32", 1, FUNC_CRC32, VEX_ATTR_INTEGER },
	{ "fibonacci", 1, FUNC_FIBONACCI, VEX_ATTR_INTEGER },
	{ "day", 1, FUNC_DAY, VEX_ATTR_INTEGER },
	{ "month", 1, FUNC_MONTH, VEX_ATTR_INTEGER },
	{ "year", 1, FUNC_YEAR, VEX_ATTR_INTEGER },
	{ "yearmonth", 1, FUNC_YEARMONTH, VEX_ATTR_INTEGER },
	{ "yearmonthday", 1, FUNC_YEARMONTHDAY, VEX_ATTR_INTEGER },
	{ "hour", 1, FUNC_HOUR, VEX_ATTR_INTEGER },
	{ "minute", 1, FUNC_MINUTE, VEX_ATTR_INTEGER },
	{ "second", 1, FUNC_SECOND, VEX_ATTR_INTEGER },
	{ "min", 2, FUNC_MIN, VEX_ATTR_NONE },
	{ "max", 2, FUNC_MAX, VEX_ATTR_NONE },
	{ "pow", 2, FUNC_POW, VEX_ATTR_FLOAT },
	{ "idiv", 2, FUNC_IDIV, VEX_ATTR_NONE },
	{ "if", 3, FUNC_IF, VEX_ATTR_NONE },
	{ "madd", 3, FUNC_MADD, VEX_ATTR_NONE },
	{ "mul3", 3, FUNC_MUL3, VEX_ATTR_NONE },
	{ "interval", -2, FUNC_INTERVAL, VEX_ATTR_INTEGER },
	{ "in", -1, FUNC_IN, VEX_ATTR_INTEGER },
	{ "bitdot", -1, FUNC_BITDOT, VEX_ATTR_NONE },
	{ "remap", 4, FUNC_REMAP, VEX_ATTR_INTEGER },
	{ "geodist", -4, FUNC_GEODIST, VEX_ATTR_FLOAT },
	{ "exist", 2, FUNC_EXIST, VEX_ATTR_NONE },
	{ "poly2d", -1, FUNC_POLY2D, VEX_ATTR_POLY2D },
	{ "geopoly2d", -1, FUNC_GEOPOLY2D, VEX_ATTR_POLY2D },
	{ "contains", 3, FUNC_CONTAINS, VEX_ATTR_INTEGER },
	{ "zonespanlist", 0, FUNC_ZONESPANLIST, VEX_ATTR_STRINGPTR },
	{ "to_string", 1, FUNC_TO_STRING, VEX_ATTR_STRINGPTR },
	{ "rankfactors", 0, FUNC_RANKFACTORS, VEX_ATTR_STRINGPTR },
	{ "packedfactors", 0, FUNC_PACKEDFACTORS, VEX_ATTR_FACTORS },
	{ "factors", 0, FUNC_FACTORS, VEX_ATTR_FACTORS },
	{ "bm25f", -2, FUNC_BM25F, VEX_ATTR_FLOAT },
	{ "integer", 1, FUNC_INTEGER, VEX_ATTR_BIGINT },
	{ "double", 1, FUNC_DOUBLE, VEX_ATTR_FLOAT },
	{ "length", 1, FUNC_LENGTH, VEX_ATTR_INTEGER },
	{ "least", 1, FUNC_LEAST, VEX_ATTR_STRINGPTR },
	{ "greatest", 1, FUNC_GREATEST, VEX_ATTR_STRINGPTR },
	{ "uint", 1, FUNC_UINT, VEX_ATTR_INTEGER },
	{ "curtime", 0, FUNC_CURTIME, VEX_ATTR_STRINGPTR },
	{ "utc_time", 0, FUNC_UTC_TIME, VEX_ATTR_STRINGPTR },
	{ "utc_timestamp", 0, FUNC_UTC_TIMESTAMP, VEX_ATTR_STRINGPTR },
	{ "timediff", 2, FUNC_TIMEDIFF, VEX_ATTR_STRINGPTR },
	{ "current_user", 0, FUNC_CURRENT_USER, VEX_ATTR_INTEGER },
	{ "connection_id", 0, FUNC_CONNECTION_ID, VEX_ATTR_INTEGER },
	{ "all", -1, FUNC_ALL, VEX_ATTR_INTEGER },
	{ "any", -1, FUNC_ANY, VEX_ATTR_INTEGER },
	{ "indexof", -1, FUNC_INDEXOF, VEX_ATTR_BIGINT },
	{ "min_top_weight", 0, FUNC_MIN_TOP_WEIGHT, VEX_ATTR_INTEGER },
	{ "min_top_sortval", 0, FUNC_MIN_TOP_SORTVAL, VEX_ATTR_FLOAT },
	{ "atan2", 2, FUNC_ATAN2, VEX_ATTR_FLOAT },
	{ "rand", -1, FUNC_RAND, VEX_ATTR_FLOAT },
	{ "regex", 2, FUNC_REGEX, VEX_ATTR_INTEGER },
	{ "substring_index", 3, FUNC_SUBSTRING_INDEX, VEX_ATTR_STRINGPTR },
};

namespace
{
// Must stay above FUNC_TOTAL, since both probing loops end at a free slot. The 66 names take about
// a quarter of the slots.
constexpr int SLOTS = 256;

constexpr uint32_t NameHash ( const char * sName )
{
	uint32_t uHash = 2166136261u;
	// Setting 0x20 turns 'A' (0x41) into 'a' (0x61), so names that differ in case start at the
	// same slot. It also merges '_' with 0x7F, which costs a comparison at worst, as strcasecmp()
	// decides.
	for ( ; *sName; sName++ )
		uHash = ( uHash ^ uint8_t ( *sName | 0x20 ) ) * 16777619u;
	// The slot is taken from the low 8 bits, so higher bits are mixed into them first.
	return uHash ^ uHash >> 15;
}

/// Open addressing: a name lies in the first free slot from its hash on.
struct NameSlots_t
{
	// Signed 8 bits hold rows up to 127; a higher number would turn negative and look like a free
	// slot.
	int8_t m_dSlots[SLOTS];
	NameSlots_t ()
	{
		// Zero cannot mark a free slot, being the row of "now".
		for ( int8_t & iSlot : m_dSlots )
			iSlot = -1;
		for ( int i = 0; i < FUNC_TOTAL; i++ )
		{
			uint32_t uSlot = NameHash ( g_dFuncs[i].m_sName ) % SLOTS;
			while ( m_dSlots[uSlot] >= 0 )
				uSlot = ( uSlot + 1 ) % SLOTS;
			m_dSlots[uSlot] = int8_t ( i );
		}
	}
};
} // namespace

int LookupFunctionByName ( const char * sName )
{
	// Built once, on the first call.
	static const NameSlots_t tNames;
	for ( uint32_t uSlot = NameHash ( sName ) % SLOTS; tNames.m_dSlots[uSlot] >= 0; uSlot = ( uSlot + 1 ) % SLOTS )
		if ( !strcasecmp ( g_dFuncs[tNames.m_dSlots[uSlot]].m_sName, sName ) )
			return tNames.m_dSlots[uSlot];
	return -1;
}
