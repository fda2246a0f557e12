// Binary JSON as the tests write it: made of a text, shown in hexadecimal.

#pragma once

#include "base/json/json_parser.h"

#include <gtest/gtest.h>
#include <string>

inline std::string HexText ( VecTraits_T<const uint8_t> dBytes )
{
	std::string sHex;
	for ( uint8_t uByte : dBytes )
	{
		char sByte[4];
		snprintf ( sByte, sizeof ( sByte ), "%s%02X", sHex.empty () ? "" : " ", uByte );
		sHex += sByte;
	}
	return sHex;
}

/// With bConvert, texts become numbers and keys lower-case.
inline vex::Vector_T<uint8_t> ParseJson ( const char * sText, bool bConvert = false )
{
	vex::Vector_T<uint8_t> dBlob;
	CVexString sCopy ( sText ), sError;
	EXPECT_TRUE ( vexJsonParse ( dBlob, const_cast<char *> ( sCopy.cstr () ), bConvert, bConvert, sError ) )
		<< sText << ": " << sError.scstr ();
	return dBlob;
}

inline std::string HexOfJson ( const char * sText, bool bConvert = false )
{
	return HexText ( ParseJson ( sText, bConvert ) );
}
