// Cuts a select list into its items. Only the shape is looked at: the expressions are parsed when they are computed.

#pragma once

#include "base/owned_string.h"

class CVexQuery;

/// Replaces the items of the query by those of its select list, and follows the option in a comment at the list's end.
[[nodiscard]] bool ParseSelectList ( CVexString & sError, CVexQuery & tQuery );
