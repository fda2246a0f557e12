// A computed value of a query, evaluated for one match at a time. A column of a schema keeps the expression that fills
// it.

#pragma once

#include "base/refcount.h"

class IVexSchema;

class IVexExpr : public IVexRefcounted
{
public:
	/// Reads the attributes of the same names in the new schema from now on.
	virtual void FixupLocator ( const IVexSchema * pOldSchema, const IVexSchema * pNewSchema ) = 0;
};
