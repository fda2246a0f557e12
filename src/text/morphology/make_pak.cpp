// Makes a lemmatizer dictionary: make_pak en|ru|de LEXICON PAK

#include "text/morphology/pak_builder.h"

#include <fstream>
#include <iterator>

int main ( int argc, char ** argv )
{
	// With another number of arguments an empty text is searched, which is no language code, so
	// both mistakes end in the usage.
	const auto pLang =
		std::find ( AOT_LANGUAGES, AOT_LANGUAGES + AOT_LENGTH, std::string_view ( argc == 4 ? argv[1] : "" ) );
	if ( pLang == AOT_LANGUAGES + AOT_LENGTH )
		vexDie ( "usage: make_pak en|ru|de LEXICON PAK" );
	std::ifstream tLexicon ( argv[2] );
	const std::string sLexicon{ std::istreambuf_iterator<char> ( tLexicon ), {} };
	// A file that cannot be opened reads as empty too.
	if ( sLexicon.empty () )
		vexDie ( "no words in '%s'", argv[2] );
	BuildPak ( int ( pLang - AOT_LANGUAGES ), sLexicon, argv[3] );
}
