// Texts as ODBC wants and gives them.

#pragma once

#include "base/ordered_hash.h"

/// Buffer sizes by column, whose name is in lower case.
using ColumnBuffers_t = VexStrHash_T<int>;

/// "text=1M, title=100K"
[[nodiscard]] bool vexParseColumnBuffers ( const char * sText, ColumnBuffers_t & hColBuffers, CVexString & sError );

/// A value of a connection string in braces, so that nothing in it ends the value.
CVexString vexQuoteOdbc ( const CVexString & sValue );

/// Reads at most iBytes bytes of UTF-16, up to a zero character, and returns the number of bytes written: at most 3 for
/// each 2.
int vexWideToUTF8 ( const uint8_t * pWide, int iBytes, uint8_t * pOut );
