// From the text of a request to the tree that one index evaluates: the index's field filter, the parser, rewrites, and
// more keywords where the index or the request asks for them.

#pragma once

#include "index/index.h"
#include "query/fulltext/keyword_expansion.h"

struct XQQuery_t;

/// What an index tells of words.
struct IndexWords_t
{
	const CVexIndex & m_tIndex;
	const CVexSchema & m_tSchema; ///< has the fields
	CVexDict & m_tDict;			  ///< for the words of queries, and of one request
	const IVexTokenizer * m_pTokenizer = m_tIndex.GetQueryTokenizer ();
	const IVexKeywordsStat * m_pCounts = nullptr; ///< for requests that want their tree simplified
	/// Knows the words that a wildcard stands for. Without it wildcards stay in the tree.
	const ExpansionContext_t * m_pExpansion = nullptr;
};

/// The tree must be fresh. False with the reason in the result, which also gets warnings. A text for which the parser
/// reports a full scan is only parsed. The payloads must live as long as the tree.
[[nodiscard]] bool vexParseIndexQuery ( const CVexQuery & tQuery, const IndexWords_t & tWords,
	CVexQueryResult & tResult, CVexScopedPayload & dPayloads, XQQuery_t & tParsed );
