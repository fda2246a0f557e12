// The operators of queries that are written like words: "NEAR/5", "MAYBE", "ZONE:h1", and the blanks around words.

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

/// The blanks of all scripts, and control characters.
constexpr bool vexIsBlank ( int iCode )
{
	return ( iCode >= 0 && iCode <= ' ' ) || iCode == 0x85 || iCode == 0xA0 || iCode == 0x1680 ||
		   ( iCode >= 0x2000 && iCode <= 0x200A ) || iCode == 0x2028 || iCode == 0x2029 || iCode == 0x202F ||
		   iCode == 0x205F || iCode == 0x3000;
}
