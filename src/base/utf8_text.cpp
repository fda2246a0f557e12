/*
 * Small helpers for text, error messages, numbers and time.
 */
#include "base/utf8_text.h"

#include <cerrno>
#include <chrono>

// pOut needs room for iMax + 1 numbers: with iMax 3, "abcd" gives three codes and the closing 0,
// and 3 is returned.
int vexUTF8ToWideChar ( const char * sText, int * pOut, int iMax )
{
	const uint8_t * pText = reinterpret_cast<const uint8_t *> ( sText );
	int iCount = 0;
	while ( iCount < iMax )
	{
		int iCode = vexUTF8Decode ( pText );
		if ( !iCode )
			break;
		pOut[iCount++] = iCode;
	}
	pOut[iCount] = 0;
	return iCount;
}

std::string_view vexTrimSpaces ( std::string_view sText )
{
	while ( !sText.empty () && vexIsSpace ( sText.front () ) )
		sText.remove_prefix ( 1 );
	while ( !sText.empty () && vexIsSpace ( sText.back () ) )
		sText.remove_suffix ( 1 );
	return sText;
}

void StripPath ( CVexString & sPath )
{
	// A relative path stays as it is. The leading slash also ensures that strrchr() finds one:
	// "/a/b" becomes "b".
	if ( !sPath.IsEmpty () && *sPath.cstr () == '/' )
		sPath = CVexString ( strrchr ( sPath.cstr (), '/' ) + 1 );
}

const char * strerrorm ( int iErrno )
{
	if ( iErrno == EMFILE )
		return "Too many open files (on linux see /etc/security/limits.conf, also 'ulimit -n')";
	return strerror ( iErrno );
}

const char * FormatInt32 ( char ( &sBuffer )[32], int32_t iValue )
{
	// Its positive counterpart doesn't fit int32_t, so it can't be negated below.
	if ( iValue == INT32_MIN )
	{
		memset ( sBuffer, 0, sizeof ( sBuffer ) );
		memcpy ( sBuffer, "-2147483648", 11 );
		return sBuffer;
	}
	// Digits are written from the end backwards, so the result seldom starts at sBuffer: for -42
	// it is &sBuffer[28].
	char * p = &sBuffer[31];
	*p = '\0';
	int32_t iRest = iValue < 0 ? -iValue : iValue;
	do
		*--p = char ( '0' + iRest % 10 );
	while ( iRest /= 10 );
	if ( iValue < 0 )
		*--p = '-';
	return p;
}

int64_t vexMicroTimer ()
{
	using namespace std::chrono;
	// Taken once, at the first call, so later changes of the system clock can't make the time
	// jump.
	static const auto tStart = system_clock::now ().time_since_epoch () - steady_clock::now ().time_since_epoch ();
	return duration_cast<microseconds> ( tStart + steady_clock::now ().time_since_epoch () ).count ();
}
