#include "source/odbc_text.h"

#include "base/utf8_text.h"

#include <algorithm>
#include <string>

bool vexParseColumnBuffers ( const char * sText, ColumnBuffers_t & hColBuffers, CVexString & sError )
{
	static constexpr int64_t MAX_SIZE = 1024 * 1024 * 1024;

	const auto fnSkipSpace = [&]
	{
		while ( vexIsSpace ( *sText ) )
			sText++;
	};
	const auto fnExpected = [&] ( const char * sWhat )
	{ return vexFail ( sError, "%s expected in sql_column_buffers near '%s'", sWhat, sText ); };

	fnSkipSpace ();
	while ( *sText )
	{
		const char * sName = sText;
		while ( vexIsAlpha ( *sText ) )
			sText++;
		if ( sText == sName )
			return fnExpected ( "identifier" );
		CVexString sColumn ( std::string_view ( sName, size_t ( sText - sName ) ) );
		sColumn.ToLower ();

		fnSkipSpace ();
		if ( *sText != '=' )
			return fnExpected ( "'='" );
		sText++;
		fnSkipSpace ();
		if ( *sText < '0' || *sText > '9' )
			return fnExpected ( "number" );
		int64_t iSize = 0;
		for ( ; *sText >= '0' && *sText <= '9'; sText++ )
			iSize = std::min ( iSize * 10 + *sText - '0', MAX_SIZE );
		if ( *sText == 'K' || *sText == 'M' )
			iSize *= *sText++ == 'K' ? 1024 : 1024 * 1024;
		hColBuffers.Add ( int ( std::min ( iSize, MAX_SIZE ) ), sColumn );

		fnSkipSpace ();
		if ( !*sText )
			return true;
		if ( *sText != ',' )
			return fnExpected ( "comma" );
		sText++;
		fnSkipSpace ();
		if ( !*sText )
			return fnExpected ( "identifier" );
	}
	return true;
}

CVexString vexQuoteOdbc ( const CVexString & sValue )
{
	std::string sOut = "{";
	for ( char cByte : sValue.View () )
		sOut += cByte == '}' ? std::string ( "}}" ) : std::string ( 1, cByte );
	return ( sOut + "}" ).c_str ();
}

int vexWideToUTF8 ( const uint8_t * pWide, int iBytes, uint8_t * pOut )
{
	static constexpr int UNKNOWN = 0xFFFD;

	const auto fnUnit = [=] ( int i ) { return i + 1 < iBytes ? pWide[i] | pWide[i + 1] << 8 : 0; };
	uint8_t * pEnd = pOut;
	for ( int i = 0; int iCode = fnUnit ( i ); i += 2 )
	{
		const int iNext = fnUnit ( i + 2 );
		if ( iCode >= 0xD800 && iCode < 0xDC00 && iNext >= 0xDC00 && iNext < 0xE000 )
		{
			iCode = 0x10000 + ( ( iCode - 0xD800 ) << 10 ) + ( iNext - 0xDC00 );
			i += 2;
		}
		else if ( iCode >= 0xD800 && iCode < 0xE000 )
			iCode = UNKNOWN;
		pEnd += vexUTF8Encode ( pEnd, iCode );
	}
	return int ( pEnd - pOut );
}
