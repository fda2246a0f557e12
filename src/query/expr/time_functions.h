// Functions of dates and of the clock.

#pragma once

#include "query/expr/function_table.h"
#include "query/expr/node_bases.h"

/// A part of a timestamp, DAY to SECOND; null for any other function.
ExprPtr_t vexCreateDatePart ( Func_e eFunc, ExprPtr_t pArg );
/// The time at which the query came.
ExprPtr_t vexCreateNow ( int iNow );
/// What the clock shows at each match.
ExprPtr_t vexCreateClock ( bool bUtc, bool bDate );
ExprPtr_t vexCreateTimeDiff ( ExprPtr_t pFirst, ExprPtr_t pSecond );
