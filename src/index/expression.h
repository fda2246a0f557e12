// A computed value of a query, evaluated for one match at a time. A column of a schema keeps the expression that fills
// it.

#pragma once

#include "base/refcount.h"

#include <cstdint>

class CVexMatch;
class IVexSchema;

/// What an expression is told while it lives. Each command goes on to the arguments; most expressions ignore it.
enum EVexExprCommand
{
	VEX_EXPR_SET_MVA_POOL = 0,
	VEX_EXPR_SET_STRING_POOL = 1 ///< the first byte of the index's string pool
};

class IVexExpr : public IVexRefcounted
{
public:
	/// Reads the attributes of the same names in the new schema from now on.
	virtual void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) = 0;
	virtual void Command ( EVexExprCommand, void * ) {}

	/// Of a value within a JSON attribute: its offset in the string pool and, from bit 32 on, its type; 0 for none.
	virtual int64_t Int64Eval ( const CVexMatch & tMatch ) const = 0;
};
