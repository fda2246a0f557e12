// The named characters of HTML.

#pragma once

#include <string_view>

/// The code point of a name like "eacute", 0 for none.
int vexGetHtmlEntity ( std::string_view sName );
