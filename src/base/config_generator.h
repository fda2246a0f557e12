// A configuration that a program prints.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

/// Runs the program of the command, with the rest of the command as one word and the file's name as its arguments, and
/// takes over what it prints, closed by a zero byte. With sArgs the program is the first word of that text, looked up
/// in PATH, and the others are its arguments.
[[nodiscard]] bool TryToExec ( const char * sCommand, const char * sFileName, vex::Vector_T<char> & dResult,
	CVexString & sError, const char * sArgs = nullptr );
