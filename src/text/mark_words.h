// The words that indexes have where sentences, paragraphs and zones end. Each takes a place like any word.

#pragma once

#include "text/tokenizer.h"

#include <cstring>
#include <string_view>

constexpr const char * MAGIC_WORD_SENTENCE = "\3sentence";
constexpr const char * MAGIC_WORD_PARAGRAPH = "\3paragraph";

/// The last token was the mark of a zone: takes the name that follows it up to another mark, and returns the word of
/// the zone, which is the first mark with the name. Empty when the name has no end.
inline std::string_view vexTakeZone ( IVexTokenizer & tTokenizer )
{
	const char * sName = tTokenizer.GetBufferPtr ();
	const size_t uLeft = size_t ( tTokenizer.GetBufferEnd () - sName );
	const void * pEnd = uLeft ? memchr ( sName, MAGIC_CODE_ZONE, uLeft ) : nullptr;
	if ( !pEnd )
		return {};
	const char * sEnd = static_cast<const char *> ( pEnd );
	tTokenizer.SetBufferPtr ( sEnd + 1 );
	return { sName - 1, size_t ( sEnd - sName ) + 1 };
}
