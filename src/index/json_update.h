// Changes numbers within stored JSON attributes.

#pragma once

#include "base/json/bson_format.h"

class IVexExpr;

/// Overwrites a number within a stored blob, which keeps its size and the number its type. The locator finds the number
/// in the string pool from a document's row. A double value comes as its bits. False when there is no number or the new
/// value does not fit. Without bUpdate it only tells. One thread at a time updates the JSON of an index.
bool vexJsonInplaceUpdate (
	EVexJsonType eValue, int64_t iValue, IVexExpr * pLocator, uint8_t * pPool, const uint32_t * pRow, bool bUpdate );

/// Copies a stored value, or any part of it, while others update its numbers: each comes whole, the old one or the new
/// one. Sizes never change, so the caller may look for them before.
void vexCopyJson ( uint8_t * pOut, const uint8_t * pJson, int iSize );
