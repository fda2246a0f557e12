/*
 * Turns a format string and its arguments into text, for a plain character buffer or a string
 * builder. vSprintf_T() walks the format, copies the literal text between conversions to the
 * target and passes arguments to the Put function for their kind. Those functions know the target
 * only through Put() and Fill(), so bounds and growth are settled in the two target structs.
 * NtoA() and IFtoA() reach the number functions directly, without a format.
 */
#include "base/format.h"

#include "base/string_builder.h"

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <type_traits>

namespace vex
{
namespace
{
/// Writes into memory; what passes the end is dropped.
struct BufferTarget_t
{
	char * m_pStart;
	// Null means no limit; otherwise the furthest place m_pNext may reach, where a closing zero
	// byte still fits.
	char * m_pEnd;
	char * m_pNext = m_pStart;

	void Put ( const char * sText, int iLength )
	{
		if ( m_pEnd )
			iLength = int ( std::min<int64_t> ( iLength, m_pEnd - m_pNext ) );
		memcpy ( m_pNext, sText, iLength );
		m_pNext += iLength;
	}
	// Callers pass padding as a plain difference, so a negative length is normal and writes
	// nothing: width 2 for a text of 5 asks for -3.
	void Fill ( char c, int iLength )
	{
		if ( m_pEnd )
			iLength = int ( std::min<int64_t> ( iLength, m_pEnd - m_pNext ) );
		if ( iLength <= 0 )
			return;
		memset ( m_pNext, c, iLength );
		m_pNext += iLength;
	}
};

struct BuilderTarget_t
{
	StringBuilder_c & m_tBuilder;

	void Put ( const char * sText, int iLength )
	{
		m_tBuilder.GrowEnough ( iLength + 1 );
		memcpy ( m_tBuilder.end (), sText, iLength );
		m_tBuilder += iLength;
	}
	void Fill ( char c, int iLength )
	{
		if ( iLength <= 0 )
			return;
		m_tBuilder.GrowEnough ( iLength + 1 );
		memset ( m_tBuilder.end (), c, iLength );
		m_tBuilder += iLength;
	}
};

template <typename TARGET, typename INT>
void PutNumber ( TARGET & tOut, INT iValue, int iBase, int iWidth, int iPrecision, char cFill )
{
	// With both a width and a precision the padding is blank even under the flag '0': %06.3d of 7
	// gives three blanks and 007.
	if ( iPrecision && ( iWidth || !iValue ) )
		cFill = ' ';

	// a signed value keeps its sign while it is divided, so the most negative one needs no case of its own
	char dDigits[64];
	char * pDigit = dDigits + sizeof ( dDigits );
	// The remainder has the sign of the value, so the digit table is mirrored around the '0' at
	// index 15: for -42 the first remainder is -2, and index 13 holds '2'. The base must lie
	// between 2 and 16.
	for ( INT iRest = iValue; iRest; iRest /= INT ( iBase ) )
		*--pDigit = "fedcba9876543210123456789abcdef"[15 + int ( iRest % INT ( iBase ) )];
	int iDigits = int ( dDigits + sizeof ( dDigits ) - pDigit );
	if ( !iValue )
		iPrecision = std::max ( iPrecision, 1 );

	bool bNegative = iValue < INT ( 0 );
	int iFill = iWidth - std::max ( iDigits, iPrecision ) - bNegative;
	// The sign goes before zeros but after blanks: -42 in width 5 becomes -0042, or two blanks and
	// -42.
	if ( bNegative && cFill == '0' )
		tOut.Put ( "-", 1 );
	tOut.Fill ( cFill, iFill );
	if ( bNegative && cFill != '0' )
		tOut.Put ( "-", 1 );
	tOut.Fill ( '0', iPrecision - iDigits );
	tOut.Put ( pDigit, iDigits );
}

template <typename TARGET, typename INT> void PutFixedPoint ( TARGET & tOut, INT iValue, int iDigits )
{
	static constexpr int dPowers[] = { 1, 10, 100, 1000, 10000, 100000, 1000000, 10000000, 100000000, 1000000000 };
	using UINT = std::make_unsigned_t<INT>;
	UINT uValue = UINT ( iValue );
	// The sign is written here because the whole part may be 0 and would lose it: -5 with two
	// digits is -0.05. Negating the unsigned copy also holds for the most negative value.
	if ( iValue < 0 )
	{
		tOut.Put ( "-", 1 );
		uValue = UINT ( 0 ) - uValue;
	}
	UINT uDivisor = UINT ( dPowers[std::clamp ( iDigits, 0, 9 )] );
	PutNumber ( tOut, UINT ( uValue / uDivisor ), 10, 0, 0, ' ' );
	tOut.Put ( ".", 1 );
	// The precision brings back leading zeros: 1205 with two digits leaves 5, printed as 05. With
	// no digits the remainder is 0, which PutNumber() still prints as one digit.
	PutNumber ( tOut, UINT ( uValue % uDivisor ), 10, 0, iDigits, '0' );
}

template <typename TARGET> void PutText ( TARGET & tOut, const char * sText, int iWidth, int iPrecision, bool bLeft )
{
	if ( !sText )
		sText = "(null)";
	int iLength = int ( strlen ( sText ) );
	// A precision of 0 counts as none. The text needs its zero byte even when it is cut, since
	// strlen() has already run over it.
	if ( iPrecision && iPrecision < iLength )
		iLength = iPrecision;
	if ( !bLeft )
		tOut.Fill ( ' ', iWidth - iLength );
	tOut.Put ( sText, iLength );
	if ( bLeft )
		tOut.Fill ( ' ', iWidth - iLength );
}

template <typename TARGET> void PutDouble ( TARGET & tOut, const char * pConversion, const char * pEnd, double fValue )
{
	// the longest double has 309 digits before the point
	char sValue[512];
	// A bare %f is two characters long and goes through PrintVarFloat() as a float; with a width
	// or precision snprintf() gets the conversion as written.
	if ( pEnd - pConversion == 2 )
	{
		tOut.Put ( sValue, PrintVarFloat ( sValue, float ( fValue ) ) );
		return;
	}
	char sConversion[32] = {};
	memcpy ( sConversion, pConversion, std::min<size_t> ( pEnd - pConversion, sizeof ( sConversion ) - 1 ) );
	int iLength = snprintf ( sValue, sizeof ( sValue ), sConversion, fValue );
	tOut.Put ( sValue, std::clamp ( iLength, 0, int ( sizeof ( sValue ) ) - 1 ) );
}

template <typename TARGET> void vSprintf_T ( TARGET & tOut, const char * sFmt, va_list tArgs )
{
	bool bLeft = false;
	while ( true )
	{
		const char * pConversion = strchr ( sFmt, '%' );
		tOut.Put ( sFmt, int ( pConversion ? pConversion - sFmt : strlen ( sFmt ) ) );
		if ( !pConversion )
			return;

		int iWidth = 0;
		int iPrecision = 0;
		bool bPrecision = false;
		char cFill = ' ';
		const char * p = pConversion + 1;
		if ( *p == '-' )
		{
			bLeft = true;
			p++;
		}
		else if ( *p == '0' )
		{
			cFill = '0';
			p++;
		}
		for ( ; ( *p >= '0' && *p <= '9' ) || *p == '.'; p++ )
		{
			if ( *p == '.' )
			{
				bPrecision = true;
				iPrecision = 0;
				continue;
			}
			int & iNumber = bPrecision ? iPrecision : iWidth;
			// The limit before the multiplication keeps a long run of digits from overflowing: the
			// result is at most 10000009.
			iNumber = std::min ( iNumber, 1000000 ) * 10 + *p - '0';
		}

		switch ( *p )
		{
		// The format ends inside a conversion; going on would step over its zero byte.
		case '\0': return;
		case '-': break;
		// Takes its argument without printing it, so later conversions still read their own.
		case 'i': (void)va_arg ( tArgs, int ); break;
		case 'd': PutNumber ( tOut, va_arg ( tArgs, int ), 10, iWidth, iPrecision, cFill ); break;
		case 'u': PutNumber ( tOut, va_arg ( tArgs, unsigned ), 10, iWidth, iPrecision, cFill ); break;
		case 'x': PutNumber ( tOut, va_arg ( tArgs, unsigned ), 16, iWidth, iPrecision, cFill ); break;
		case 'l': PutNumber ( tOut, va_arg ( tArgs, int64_t ), 10, iWidth, iPrecision, cFill ); break;
		case 'U': PutNumber ( tOut, va_arg ( tArgs, uint64_t ), 10, iWidth, iPrecision, cFill ); break;
		case 'p': PutNumber ( tOut, va_arg ( tArgs, uint64_t ), 16, iWidth, iPrecision, cFill ); break;
		case 'F': PutFixedPoint ( tOut, va_arg ( tArgs, int ), iPrecision ); break;
		case 'D': PutFixedPoint ( tOut, va_arg ( tArgs, int64_t ), iPrecision ); break;
		case 's': PutText ( tOut, va_arg ( tArgs, const char * ), iWidth, iPrecision, bLeft ); break;
		case 'f': PutDouble ( tOut, pConversion, p + 1, va_arg ( tArgs, double ) ); break;
		default: tOut.Put ( p, 1 );
		}
		sFmt = p + 1;
	}
}
} // namespace

template <typename INT> int NtoA ( char * sOut, INT iValue, int iBase, int iWidth, int iPrecision, char cFill )
{
	BufferTarget_t tOut{ sOut, nullptr };
	PutNumber ( tOut, iValue, iBase, iWidth, iPrecision, cFill );
	return int ( tOut.m_pNext - sOut );
}

template <typename INT> int IFtoA ( char * sOut, INT iValue, int iDigits )
{
	BufferTarget_t tOut{ sOut, nullptr };
	PutFixedPoint ( tOut, iValue, iDigits );
	return int ( tOut.m_pNext - sOut );
}

// The templates are defined only here, so other files can link just the types listed.
template int NtoA ( char *, int, int, int, int, char );
template int NtoA ( char *, long, int, int, int, char );
template int NtoA ( char *, long long, int, int, int, char );
template int NtoA ( char *, unsigned, int, int, int, char );
template int NtoA ( char *, unsigned long, int, int, int, char );
template int NtoA ( char *, unsigned long long, int, int, int, char );
template int IFtoA ( char *, int, int );
template int IFtoA ( char *, long, int );

int PrintVarFloat ( char * sOut, float fValue )
{
	// 0.1 reads back from 0.100000 and stays; 0.123456789 gives 0.123457, which is another float,
	// so it becomes 0.12345679.
	int iLength = sprintf ( sOut, "%f", fValue );
	if ( strtof ( sOut, nullptr ) != fValue )
		iLength = sprintf ( sOut, "%1.8f", fValue );
	return iLength;
}

int vSnprintf ( char * sOut, int iSize, const char * sFmt, va_list tArgs )
{
	// One byte is kept back for the closing zero. Size 0 means no limit, which vSprintf() relies
	// on, so it must not stand for a buffer without room.
	BufferTarget_t tOut{ sOut, iSize ? sOut + iSize - 1 : nullptr };
	vSprintf_T ( tOut, sFmt, tArgs );
	*tOut.m_pNext = '\0';
	return int ( tOut.m_pNext - sOut );
}

int vSprintf ( char * sOut, const char * sFmt, va_list tArgs )
{
	return vSnprintf ( sOut, 0, sFmt, tArgs );
}

int Sprintf ( char * sOut, const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	int iLength = vSprintf ( sOut, sFmt, tArgs );
	va_end ( tArgs );
	return iLength;
}

void vSprintf ( StringBuilder_c & tOut, const char * sFmt, va_list tArgs )
{
	BuilderTarget_t tTarget{ tOut };
	vSprintf_T ( tTarget, sFmt, tArgs );
	tOut.GrowEnough ( 1 );
	*tOut.end () = '\0';
}

void Sprintf ( StringBuilder_c & tOut, const char * sFmt, ... )
{
	va_list tArgs;
	va_start ( tArgs, sFmt );
	vSprintf ( tOut, sFmt, tArgs );
	va_end ( tArgs );
}
} // namespace vex
