// From the text of a full-text query to its tree.

#pragma once

#include "base/owned_string.h"

class CVexDict;
class CVexQuery;
class CVexSchema;
class IVexTokenizer;
struct CVexIndexSettings;
struct XQQuery_t;

/// A query language. Objects have no state of their own, so any number of searches may share one.
class QueryParser_i
{
public:
	virtual ~QueryParser_i () = default;
	/// True when all documents are asked for: there is no text to search.
	virtual bool IsFullscan ( const CVexQuery & tQuery ) const = 0;
	virtual bool IsFullscan ( const XQQuery_t & tQuery ) const = 0;
	/// False with a text in tOut.m_sParseError. tOut must be fresh; the tokenizers are the index's own for queries.
	[[nodiscard]] virtual bool ParseQuery ( XQQuery_t & tOut, const char * sQuery, const CVexQuery * pQuery,
		const IVexTokenizer * pQueryTokenizer, const IVexTokenizer * pJsonTokenizer, const CVexSchema * pSchema,
		CVexDict * pDict, const CVexIndexSettings & tSettings ) const = 0;
};

/// The caller owns it.
QueryParser_i * vexCreatePlainQueryParser ();
/// That of the query, or the plain one.
const QueryParser_i & vexGetQueryParser ( const CVexQuery & tQuery );

/// The plain query language. The request may be null: it only names a plugin that filters the words.
[[nodiscard]] bool vexParseExtendedQuery ( XQQuery_t & tOut, const char * sQuery, const CVexQuery * pQuery,
	const IVexTokenizer * pTokenizer, const CVexSchema * pSchema, CVexDict * pDict,
	const CVexIndexSettings & tSettings );
