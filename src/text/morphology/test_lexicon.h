// The words that tests lemmatize.

#pragma once

#include "text/morphology/pak_builder.h"

#include <fstream>
#include <iterator>

/// Some 200 words of a language.
inline std::string ReadLexicon ( int iLang )
{
	std::ifstream tFile (
		std::string ( VEX_SOURCE_DIR "/src/text/morphology/testdata/lexicon-" ) + AOT_LANGUAGES[iLang] + ".txt" );
	return { std::istreambuf_iterator<char> ( tFile ), {} };
}
