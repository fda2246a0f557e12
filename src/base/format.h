// The engine's own printf. Into a character buffer it allocates nothing and takes no locks, so the crash report can use
// it inside a signal handler. It is no subset of the C library's: formats are written for the one that reads them.
//
//   %d int  %u %x unsigned  %l %U 64-bit signed and unsigned  %p 64-bit hexadecimal  %s text  %f double
//   %F int and %D 64-bit int as fixed point: %.2F of 1234 is 12.34
//
// There are no length modifiers: in "%ld" the d is text. Width, precision and the flags '0' and '-' (texts only) work;
// a '-' stays in force for the later texts of the same call.

#pragma once

#include <cstdarg>

class StringBuilder_c;

namespace vex
{
/// Return the number of characters before the closing zero byte. The buffer must hold the whole text.
int vSprintf ( char * sOut, const char * sFmt, va_list tArgs );
int Sprintf ( char * sOut, const char * sFmt, ... );
/// Cuts the text to iSize - 1 characters.
int vSnprintf ( char * sOut, int iSize, const char * sFmt, va_list tArgs );

/// Append to the builder, without its separators; StringBuilder_c::Sprintf() writes those first.
void vSprintf ( StringBuilder_c & tOut, const char * sFmt, va_list tArgs );
void Sprintf ( StringBuilder_c & tOut, const char * sFmt, ... );

/// Write a number without a closing zero byte and return the length of its text.
template <typename INT>
int NtoA ( char * sOut, INT iValue, int iBase = 10, int iWidth = 0, int iPrecision = 0, char cFill = ' ' );
template <typename UINT>
int UItoA ( char * sOut, UINT uValue, int iBase = 10, int iWidth = 0, int iPrecision = 0, char cFill = ' ' )
{
	return NtoA ( sOut, uValue, iBase, iWidth, iPrecision, cFill );
}
template <typename INT>
int ItoA ( char * sOut, INT iValue, int iBase = 10, int iWidth = 0, int iPrecision = 0, char cFill = ' ' )
{
	return NtoA ( sOut, iValue, iBase, iWidth, iPrecision, cFill );
}
/// Fixed point with 0 to 9 fraction digits; 0 digits still print ".0".
template <typename INT> int IFtoA ( char * sOut, INT iValue, int iDigits );

/// Six fraction digits, or eight where six do not read back as the same value.
int PrintVarFloat ( char * sOut, float fValue );
} // namespace vex
