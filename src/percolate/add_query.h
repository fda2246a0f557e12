// From the text of a query to what can be matched.

#pragma once

#include "percolate/parsed_query.h"
#include "text/dictionary/dictionary.h"

class CVexIndex;
class QueryParser_i;

/// Makes the parser of queries, for their JSON form when asked; the caller owns it. Without a factory all queries are
/// in the plain language. Set before indexes are used.
using PercolateQueryParserFactory_fn = QueryParser_i * (*)( bool bJson );
void SetPercolateQueryParserFactory ( PercolateQueryParserFactory_fn fnFactory );

/// What queries of an index go through; for one thread, and as long as the settings of the index stay.
struct QueryChain_t
{
	const CVexIndex & m_tIndex;
	const CVexSchema & m_tSchema; ///< of the documents
	const bool m_bUtf8;
	CVexRefcountedPtr<CVexDict> m_pDict;

	QueryChain_t ( const CVexIndex & tIndex, const CVexSchema & tSchema );
};

/// False with the reason in the tree, which must be fresh.
[[nodiscard]] bool vexParseStoredQuery ( const StoredQueryDesc_t & tDesc, QueryChain_t & tChain, QueryTree_t & tTree );

/// Null with the reason. The caller owns the query. One that was accepted before always comes back, with the reason if
/// it can't be parsed any more.
StoredQuery_t * AddQuery ( const PercolateQueryArgs_t & tArgs, QueryChain_t & tChain, CVexString & sError );
