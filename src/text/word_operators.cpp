/*
 * Matches the start of a text against a fixed table of upper-case names, then lets what follows
 * the name decide.
 */
#include "text/word_operators.h"

#include "base/utf8_text.h"

// A name with a new first letter must also have it in the filter string below, or it is never
// found.
static constexpr WordOperator_t OPERATORS[] = { { WordOperator_e::NEAR, "NEAR/" },
	{ WordOperator_e::NOTNEAR, "NOTNEAR/" }, { WordOperator_e::SENTENCE, "SENTENCE" },
	{ WordOperator_e::PARAGRAPH, "PARAGRAPH" }, { WordOperator_e::MAYBE, "MAYBE" }, { WordOperator_e::ZONE, "ZONE:" },
	{ WordOperator_e::ZONESPAN, "ZONESPAN:" } };

const WordOperator_t * vexFindWordOperator ( std::string_view sText, size_t uWordLength )
{
	// few words begin like one
	if ( sText.empty () || std::string_view ( "MNPSZ" ).find ( sText[0] ) == std::string_view::npos )
		return nullptr;
	for ( const WordOperator_t & tOperator : OPERATORS )
	{
		const size_t uLength = tOperator.m_sName.size ();
		if ( !sText.starts_with ( tOperator.m_sName ) )
			continue;
		const char cNext = uLength < sText.size () ? sText[uLength] : '\0';
		// The name's last character picks the check: "NEAR/5" passes by its digit, "NEAR/x"
		// doesn't.
		switch ( tOperator.m_sName.back () )
		{
		case '/':
			if ( cNext >= '0' && cNext <= '9' )
				return &tOperator;
			break;
		case ':':
			if ( vexIsAlpha ( cNext ) || cNext == '(' )
				return &tOperator;
			break;
		default:
			// "MAYBES" starts with "MAYBE", but 5 is not its length of 6.
			if ( uLength == uWordLength )
				return &tOperator;
		}
	}
	return nullptr;
}
