/*
 * Checks the formatter against literal expected texts. Each format runs through both a character
 * buffer and a string builder, so the two targets must agree; a separate test covers the bounded
 * buffer.
 */
#include "base/format.h"
#include "base/string_builder.h"

#include <cstdint>
#include <gtest/gtest.h>

template <typename... ARGS> static void ExpectFormat ( const char * sExpected, const char * sFmt, ARGS... tArgs )
{
	char sBuffer[1024];
	EXPECT_EQ ( int ( strlen ( sExpected ) ), vex::Sprintf ( sBuffer, sFmt, tArgs... ) );
	EXPECT_STREQ ( sExpected, sBuffer );
	StringBuilder_c tBuilder;
	tBuilder.Sprintf ( sFmt, tArgs... );
	EXPECT_STREQ ( sExpected, tBuilder.cstr () );
}

TEST ( Sprintf, PrintsIntoBuffersAndBuilders )
{
	// %i takes the 7 and prints nothing, while the unknown %q prints its letter and takes no
	// argument.
	ExpectFormat ( "-0042|ab   |cd   |ff|-9223372036854775808|0.05||q|%", "%05d|%-5s|%5s|%x|%l|%.2F|%i|%q|%%", -42,
		"ab", "cd", 255, INT64_MIN, 5, 7 );
	ExpectFormat ( "  -42|   007|  000|00000|0", "%5d|%06.3d|%5.3d|%05d|%d", -42, 7, 0, 0, 0 );
	ExpectFormat ( "-12.34|1234.0|(null)|abc", "%.2F|%F|%s|%.3s", -1234, 1234, (const char *)nullptr, "abcdef" );
	ExpectFormat ( "0.100000|0.12345679|12.50", "%f|%f|%.2f", 0.1, 0.123456789, 12.5 );
	ExpectFormat ( "5d", "%ld", int64_t ( 5 ) );
	ExpectFormat ( "-9223372036854775.808", "%.3D", INT64_MIN );
}

static void Bounded ( char * sOut, int iSize, const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	vex::vSnprintf ( sOut, iSize, sFmt, tArgs );
	va_end ( tArgs );
}

TEST ( Sprintf, StaysInsideABoundedBuffer )
{
	char sBuffer[8] = ".......";
	// Size 6 leaves five characters, so the padding is cut after two blanks. The dot at index 6
	// shows that nothing was written past the zero byte.
	Bounded ( sBuffer, 6, "%s%9d", "abc", 1 );
	EXPECT_STREQ ( "abc  ", sBuffer );
	EXPECT_EQ ( '.', sBuffer[6] );
}
