// The functions that expressions know.

#pragma once

#include "base/attr_types.h"

/// What POLY2D() gives. CONTAINS() takes it; no attribute has this type.
constexpr EVexAttr VEX_ATTR_POLY2D = EVexAttr ( 9 );

/// In the order of the table.
enum Func_e : int
{
	FUNC_NOW,
	FUNC_ABS,
	FUNC_CEIL,
	FUNC_FLOOR,
	FUNC_SIN,
	FUNC_COS,
	FUNC_LN,
	FUNC_LOG2,
	FUNC_LOG10,
	FUNC_EXP,
	FUNC_SQRT,
	FUNC_BIGINT,
	FUNC_SINT,
	FUNC_CRC32,
	FUNC_FIBONACCI,
	FUNC_DAY,
	FUNC_MONTH,
	FUNC_YEAR,
	FUNC_YEARMONTH,
	FUNC_YEARMONTHDAY,
	FUNC_HOUR,
	FUNC_MINUTE,
	FUNC_SECOND,
	FUNC_MIN,
	FUNC_MAX,
	FUNC_POW,
	FUNC_IDIV,
	FUNC_IF,
	FUNC_MADD,
	FUNC_MUL3,
	FUNC_INTERVAL,
	FUNC_IN,
	FUNC_BITDOT,
	FUNC_REMAP,
	FUNC_GEODIST,
	FUNC_EXIST,
	FUNC_POLY2D,
	FUNC_GEOPOLY2D,
	FUNC_CONTAINS,
	FUNC_ZONESPANLIST,
	FUNC_TO_STRING,
	FUNC_RANKFACTORS,
	FUNC_PACKEDFACTORS,
	FUNC_FACTORS,
	FUNC_BM25F,
	FUNC_INTEGER,
	FUNC_DOUBLE,
	FUNC_LENGTH,
	FUNC_LEAST,
	FUNC_GREATEST,
	FUNC_UINT,
	FUNC_CURTIME,
	FUNC_UTC_TIME,
	FUNC_UTC_TIMESTAMP,
	FUNC_TIMEDIFF,
	FUNC_CURRENT_USER,
	FUNC_CONNECTION_ID,
	FUNC_ALL,
	FUNC_ANY,
	FUNC_INDEXOF,
	FUNC_MIN_TOP_WEIGHT,
	FUNC_MIN_TOP_SORTVAL,
	FUNC_ATAN2,
	FUNC_RAND,
	FUNC_REGEX,
	FUNC_SUBSTRING_INDEX,
	FUNC_TOTAL
};

struct FuncDesc_t
{
	const char * m_sName;
	int m_iArgs; ///< -N: at least N
	Func_e m_eFunc;
	EVexAttr m_eRet; ///< none: the arguments decide
};

extern const FuncDesc_t g_dFuncs[FUNC_TOTAL];

/// In any case; -1 for an unknown name.
int LookupFunctionByName ( const char * sName );
