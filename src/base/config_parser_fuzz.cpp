/*
 * Feeds arbitrary bytes to the parser as configuration text. When they parse, it aborts if a value
 * in a chain has no text or has an ordinal that is not below its section's key count.
 */
#include "base/config_parser.h"

#include <cstdio>
#include <cstdlib>
#include <string>

extern "C" int LLVMFuzzerTestOneInput ( const uint8_t * pData, size_t uSize )
{
	// the messages of wrong texts are of no interest
	static FILE * const pNothing = freopen ( "/dev/null", "w", stdout );
	// The copy ends with a zero, which the input need not do.
	const std::string sText ( reinterpret_cast<const char *> ( pData ), uSize );
	CVexConfigParser tParser;
	if ( !pNothing || !tParser.Parse ( "fuzz", sText.c_str () ) )
		return 0;
	for ( const auto & tType : tParser.m_tConfig )
		for ( const auto & tSection : tType.m_tValue )
			for ( const auto & tKey : tSection.m_tValue )
				for ( const CVexVariant * pValue = &tKey.m_tValue; pValue; pValue = pValue->m_pNext.get () )
					if ( !pValue->m_sValue.cstr () || pValue->m_iOrdinal >= tSection.m_tValue.m_iKeyCount )
						abort ();
	return 0;
}
