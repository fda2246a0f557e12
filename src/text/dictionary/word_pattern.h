// A wildcard of a query against the words of a dictionary.

#pragma once

#include "base/utf8_text.h"
#include "base/wildcard.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

#include <algorithm>
#include <cstring>

class WordPattern_c
{
public:
	/// Borrows the text.
	explicit WordPattern_c ( const char * sWildcard ) : m_sWildcard ( sWildcard )
	{
		const bool bAscii =
			std::all_of ( sWildcard, sWildcard + strlen ( sWildcard ), [] ( char c ) { return uint8_t ( c ) < 0x80; } );
		if ( !bAscii && vexUTF8ToWideChar ( sWildcard, m_dPattern, VEX_MAX_WORD_LEN ) )
			m_pPattern = m_dPattern;
	}
	WordPattern_c ( const WordPattern_c & ) = delete;
	WordPattern_c & operator= ( const WordPattern_c & ) = delete;

	/// The mark of an exact form is no part of the word here. What else the dictionary has beside words never matches:
	/// pairs of words have a mark between them, and those of zones, sentences and paragraphs begin with one.
	bool Matches ( const char * sWord ) const
	{
		return uint8_t ( *sWord ) >= 0x20 && vexWildcardMatch ( sWord, m_sWildcard, m_pPattern ) &&
			   !strchr ( sWord, MAGIC_WORD_BIGRAM );
	}

private:
	const char * const m_sWildcard;
	int m_dPattern[VEX_MAX_WORD_LEN + 1];
	const int * m_pPattern = nullptr;
};
