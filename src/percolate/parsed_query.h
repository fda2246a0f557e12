// A stored query as matching reads it: what it asks of the words of a document, and its tree where that is not enough.
// Nothing of it changes once the query is in the list of its index, so that any number of threads read it.

#pragma once

#include "percolate/dict_map.h"
#include "percolate/word_condition.h"
#include "query/fulltext/query_tree.h"
#include "rt/stored_query.h"

#include <memory>

/// What the matcher needs besides the documents.
struct QueryTree_t
{
	XQQuery_t m_tParsed;
	DictMap_t m_tTerms;
};

/// An index keeps millions of them.
struct StoredQuery_t
{
	WordCondition_c m_tWords;
	/// The tree has nothing to add to the words, unless a condition asks for the weight.
	bool m_bWordsDecide = false;
	bool m_bInSeveralLists = false; ///< see QueriesByWord_c
	bool m_bNoText = false;			///< only conditions on attributes count
	/// Its text can't be parsed any more, for the reason in the tree. It stays until somebody deletes it or the
	/// settings of the index suit it again.
	bool m_bFailed = false;
	bool m_bTermsOnly = true; ///< no operator but AND and NOT; told to whoever asks for matches
	/// Null when nobody needs it as a rule: vexParseStoredQuery() makes it again.
	std::unique_ptr<QueryTree_t> m_pTree;
	CVexFixedVector<uint64_t> m_dTagHashes; ///< ascending and unique
	StoredQueryDesc_t m_tDesc;
};
