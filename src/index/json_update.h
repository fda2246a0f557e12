// Changes numbers within stored JSON attributes.

#pragma once

#include "base/json/bson_format.h"

#include <shared_mutex>

class IVexExpr;

/// Overwrites a number within a stored blob, which keeps its size and the number its type. The locator finds the number
/// in the string pool from a document's row. A double value comes as its bits. False when there is no number or the new
/// value does not fit. Without bUpdate it only tells.
bool vexJsonInplaceUpdate (
	EVexJsonType eValue, int64_t iValue, IVexExpr * pLocator, uint8_t * pPool, const uint32_t * pRow, bool bUpdate );

/// Updates wait while one lives: who copies a value would else find half of a number overwritten.
[[nodiscard]] std::shared_lock<std::shared_mutex> vexHoldJsonUpdates ();
