// Functions of numbers, also random ones.

#pragma once

#include "query/expr/function_table.h"
#include "query/expr/node_bases.h"

/// A function of one to three numbers; null for any other function.
ExprPtr_t vexCreateNumericFunction ( Func_e eFunc, std::vector<ExprPtr_t> & dArgs );
/// A function of one fraction, for constants: the same as its node computes. Null for any other.
using MathFunction_fn = float ( * ) ( float );
MathFunction_fn vexGetMathFunction ( Func_e eFunc );
/// A fraction as a whole number, cut towards zero.
ExprPtr_t vexCreateTruncation ( ExprPtr_t pArg );
/// The whole part of a number within a JSON attribute.
ExprPtr_t vexCreateBigint ( ExprPtr_t pArg );
/// For a 64-bit value that counts as one of 32 bits: asked for one, it would compute with the lower halves of its
/// operands.
ExprPtr_t vexCreateCut ( ExprPtr_t pArg );
/// The generator of one query. A constant seed starts it once, any other sets it for each match.
ExprPtr_t vexCreateRand ( ExprPtr_t pSeed, bool bConstSeed );
