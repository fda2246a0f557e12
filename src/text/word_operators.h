// The operators of queries that are written like words: "NEAR/5", "MAYBE", "ZONE:h1".

#pragma once

#include <string_view>

enum class WordOperator_e
{
	NEAR,
	NOTNEAR,
	SENTENCE,
	PARAGRAPH,
	MAYBE,
	ZONE,
	ZONESPAN
};

struct WordOperator_t
{
	WordOperator_e m_eType;
	std::string_view m_sName; ///< with the sign that a number or the names of zones follow
};

/// Null when the word is one like others. The text begins with the word.
const WordOperator_t * vexFindWordOperator ( std::string_view sText, size_t uWordLength );
