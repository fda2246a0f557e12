// JSON text to binary JSON (bson_format.h). The accepted language is relaxed: keys without quotes, single quotes,
// literals in any letter case, comments to the end of the line. The whole text is an object, an array or empty.

#pragma once

#include "base/string_builder.h"

#include <cstdint>

/// Appends the value to an empty dOut. Two zero bytes must follow the text, as in every CVexString; it is written to
/// while it is read, and is whole again afterwards. On failure dOut is empty and the message is in sError.
bool vexJsonParse (
	vex::Vector_T<uint8_t> & dOut, char * sText, bool bConvertNumbers, bool bLowercaseKeys, StringBuilder_c & sError );
bool vexJsonParse (
	vex::Vector_T<uint8_t> & dOut, char * sText, bool bConvertNumbers, bool bLowercaseKeys, CVexString & sError );
