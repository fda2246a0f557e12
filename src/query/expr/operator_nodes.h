// Arithmetic, comparisons and logic.

#pragma once

#include "query/expr/node_bases.h"

/// A unary or binary operator by its token; comparisons and logic compute in eArgType. Null for any other token.
ExprPtr_t vexCreateOperator ( int iToken, EVexAttr eArgType, ExprPtr_t pFirst, ExprPtr_t pSecond );
