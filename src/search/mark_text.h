// Where the words of a query stand in a text, for a page that shows what was found.

#pragma once

#include "base/owned_string.h"

#include <cstddef>
#include <string>
#include <vector>

class CVexIndex;
class CVexQuery;

/// The first byte, and the one behind the last.
struct TextMark_t
{
	size_t m_uStart;
	size_t m_uEnd;
};

/// Marks each word of the text that the query asks for, and those of a phrase or NEAR only where all of it matches. The
/// text is a part of a document, such as one field: what else the query wants may stand in the others, and names of
/// fields don't count. It is read as the index reads it, but without regexp_filter and index_token_filter. Where markup
/// is stripped, a word with tags inside has a mark for each piece, and the values that html_index_attrs keeps are
/// marked within their tags. The marks are ascending and apart. When the time of the query is up, there are those that
/// were found until then. False with the reason when the query can't be read.
[[nodiscard]] bool vexMarkText ( const CVexIndex & tIndex, const CVexQuery & tQuery, const std::string & sText,
	std::vector<TextMark_t> & dMarks, CVexString & sError );
