/*
 * Feeds arbitrary bytes to the charset parser and the misfold finder, with the alias table built
 * once per process; a failed table aborts.
 */
#include "text/charset_parser.h"

#include <cstdlib>
#include <string>

extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	static const bool bAliases = []
	{
		CVexString sError;
		return vexInitCharsetAliasTable ( sError );
	}();
	// The copy adds the closing zero that raw input lacks; a zero inside the input ends the text
	// early.
	const std::string sText ( reinterpret_cast<const char *> ( pData ), uSize );
	vex::Vector_T<CVexRemapRange> dRanges;
	CVexCharsetDefinitionParser tParser;
	if ( !bAliases || tParser.Parse ( sText.c_str (), dRanges ) == ( tParser.GetLastError () != nullptr ) )
		abort ();
	vexFindMisfolded ( sText.c_str () );
	return 0;
}
