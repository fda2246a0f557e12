// From the text of an order, "price desc, @weight desc", to the keys that a comparator reads.

#pragma once

#include "index/query.h"
#include "sort/match_order.h"

enum ESortClauseParseResult
{
	SORT_CLAUSE_OK = 0,
	SORT_CLAUSE_ERROR = 1,
	SORT_CLAUSE_RANDOM = 2
};

/// The state must be a fresh one. The query's select list gives its aliases.
ESortClauseParseResult vexParseSortClause ( const CVexQuery & tQuery, const char * sClause, const IVexSchema & tSchema,
	EVexSortFunc & eFunc, CVexMatchComparatorState & tState, CVexString & sError );

/// Makes a column key iKey of the order; sName is what the query calls it.
[[nodiscard]] bool vexSetSortColumn ( const IVexSchema & tSchema, int iAttr, const char * sName, int iKey,
	CVexMatchComparatorState & tState, CVexString & sError );

/// How values of a type compare.
EVexSortKeyPart Attr2Keypart ( EVexAttr eType );
