/*
 * Holds the named alphabets as text in the charset parser's own syntax, and lends them out from
 * static storage.
 */
#include "text/charset_aliases.h"

static const CharsetDefinition_t DEFINITIONS[] = {
	{
		"cjk",
#include "text/charset_cjk.inc"
	},
	{ "english", "A..Z->a..z, a..z" },
	{
		"non_cjk",
#include "text/charset_non_cjk.inc"
	},
	{ "russian", "U+410..U+42F->U+430..U+44F, U+430..U+44F, U+401->U+451, U+451" },
};

std::span<const CharsetDefinition_t> vexGetCharsetDefinitions ()
{
	return DEFINITIONS;
}
