/*
 * Parses a text into an array of nodes, then has the base class write them out as binary JSON.
 * vexJsonParse checks the terminators, runs the parse and enforces the size limits. In between,
 * the generated scanner and grammar build the nodes through the Add methods. Strings and keys stay
 * spans of the input until they are written, so the input must remain in place until then.
 */
#include "base/json/json_parser.h"

#include "base/json/json_grammar.h"
#include "base/json/json_parse_state.h"
#include "base/json/json_scanner.h"

#include <charconv>
#include <cstdlib>

bool JsonParser_c::Parse ( char * sText, size_t uLength )
{
	if ( yy2lex_init_extra ( this, &m_pScanner ) )
		vexDieRestart ( "out of memory for a JSON scanner" );
	m_dNodes.Reserve ( 64 ); // most texts need no more
	// The scanner works directly in the caller's buffer, and the size it is given includes the two
	// zero bytes at the end.
	YY_BUFFER_STATE pBuffer = yy2_scan_buffer ( sText, uLength + 2, m_pScanner );
	bool bParsed = pBuffer && !yyparse ( this );
	if ( !pBuffer )
		m_sError += "internal error: yy_scan_buffer() failed";
	// The buffer is released through the scanner, so it has to go first.
	yy2_delete_buffer ( pBuffer, m_pScanner );
	yy2lex_destroy ( m_pScanner );
	return bParsed;
}

static int64_t ReadInteger ( const char * sToken, const char * pEnd )
{
	int64_t iValue = 0;
	// A number out of range is held at the nearest limit: -9999999999999999999 becomes INT64_MIN.
	if ( std::from_chars ( sToken, pEnd, iValue ).ec != std::errc () )
		return *sToken == '-' ? INT64_MIN : INT64_MAX;
	return iValue;
}

static void SetInteger ( JsonNode_t & tNode, int64_t iValue )
{
	tNode.m_iValue = iValue;
	// The scanner's INT64 is narrowed where possible: 17 becomes an INT32, while 10000000077 stays
	// an INT64.
	tNode.m_eType = vexJsonFitsInt32 ( iValue ) ? VEX_JSON_INT32 : VEX_JSON_INT64;
}

static double ReadDouble ( const char * sToken, const char * pEnd )
{
	double fValue = 0.0;
	// what it refuses, the slower strtod() reads as 0 or infinity
	if ( std::from_chars ( sToken, pEnd, fValue ).ec != std::errc () )
		return strtod ( sToken, nullptr );
	return fValue;
}

int JsonParser_c::AddToken ( EVexJsonType eType, const char * sToken, int iLength )
{
	m_sLastToken = sToken;
	JsonNode_t & tNode = m_dNodes.Add ();
	tNode.m_eType = eType;
	tNode.m_iNext = -1;
	if ( eType == VEX_JSON_INT64 )
		SetInteger ( tNode, ReadInteger ( sToken, sToken + iLength ) );
	else if ( eType == VEX_JSON_DOUBLE )
		tNode.m_fValue = ReadDouble ( sToken, sToken + iLength );
	else
		tNode.m_tToken = { int ( sToken - m_sText ), iLength };
	return int ( m_dNodes.GetLength () ) - 1;
}

int JsonParser_c::AddList ( EVexJsonType eType )
{
	JsonNode_t & tNode = m_dNodes.Add ();
	// No first member and a count of zero: this is how AddNext recognizes an empty list.
	tNode.m_tList = { -1, 0 };
	tNode.m_iNext = -1;
	tNode.m_eType = eType;
	return int ( m_dNodes.GetLength () ) - 1;
}

int JsonParser_c::NumericFixup ( int iValue )
{
	JsonNode_t & tNode = m_dNodes[iValue];
	const char * sToken = m_sText + tNode.m_tToken.m_iStart;
	int64_t iRead;
	double fRead;
	// The node must hold a quoted token, as one character is cut from each side. If the text is no
	// number, the type is left alone and the node remains a string.
	if ( m_bConvertNumbers &&
		 vexJsonStringToNumber ( sToken + 1, tNode.m_tToken.m_iLength - 2, tNode.m_eType, iRead, fRead ) )
	{
		if ( tNode.m_eType == VEX_JSON_DOUBLE )
			tNode.m_fValue = fRead;
		else
			SetInteger ( tNode, iRead );
	}
	return iValue;
}

void JsonParser_c::Link ( JsonNode_t & tList, int iValue, int iKey )
{
	JsonNode_t & tValue = m_dNodes[iValue];
	// The span is copied, so the key's own node is not needed any more.
	if ( iKey >= 0 )
		tValue.m_tKey = m_dNodes[iKey].m_tToken;
	// a list that is complete needs no last member any more
	tValue.m_iNext = -1;
	tList.m_iNext = iValue;
	tList.m_tList.m_iLength++;
}

int JsonParser_c::AddFirst ( EVexJsonType eList, int iValue, int iKey )
{
	int iList = AddList ( eList );
	// The list is looked up by index after AddList, since adding a node may move the array.
	m_dNodes[iList].m_tList.m_iStart = iValue;
	Link ( m_dNodes[iList], iValue, iKey );
	return iList;
}

int JsonParser_c::AddNext ( int iList, int iValue, int iKey )
{
	JsonNode_t & tList = m_dNodes[iList];
	if ( !tList.m_tList.m_iLength )
	{
		yyerror ( this, "unexpected ','" );
		return -1;
	}
	// Must come before Link, which replaces the list's last member. In [23,31,40] the node of 31
	// gets 40 as its successor, then 40 becomes the last and the count 3.
	m_dNodes[tList.m_iNext].m_iNext = iValue;
	Link ( tList, iValue, iKey );
	return iList;
}

uint32_t JsonParser_c::WriteKey ( const JsonNode_t * pNode )
{
	char * sKey = PackToken ( pNode->m_tKey );
	char * pEnd = reinterpret_cast<char *> ( m_dBson.end () );
	// Changes the written copy and not the input. The mask is computed afterwards so that it fits
	// the key as stored.
	if ( m_bLowercaseKeys )
		std::transform ( sKey, pEnd, sKey, Mytolower );
	return vexJsonKeyMask ( sKey, int ( pEnd - sKey ) );
}

bool vexJsonParse (
	vex::Vector_T<uint8_t> & dOut, char * sText, bool bConvertNumbers, bool bLowercaseKeys, StringBuilder_c & sError )
{
	size_t uLength = strlen ( sText );
	if ( sText[uLength + 1] )
	{
		sError += "internal error: input data passed to vexJsonParse() must be terminated with a double zero";
		return false;
	}

	JsonParser_c tParser ( dOut, sText, bConvertNumbers, bLowercaseKeys, sError );
	tParser.StoreInt ( 0 );
	bool bParsed = tParser.Parse ( sText, uLength );
	dOut.Add ( 0 );
	// GetNode ends the writing early once the result reaches the limit, so a cut-off result can
	// look like a successful parse until this check.
	if ( dOut.GetLength () >= VEX_JSON_MAX_BLOB || tParser.IsTooLong () )
	{
		sError += "data exceeds 0x400000 bytes";
		bParsed = false;
	}
	if ( !bParsed )
		dOut.Reset ();
	return bParsed;
}

bool vexJsonParse (
	vex::Vector_T<uint8_t> & dOut, char * sText, bool bConvertNumbers, bool bLowercaseKeys, CVexString & sError )
{
	StringBuilder_c tError;
	bool bParsed = vexJsonParse ( dOut, sText, bConvertNumbers, bLowercaseKeys, tError );
	// Assigned on success too, which clears an older message.
	sError = tError.cstr ();
	return bParsed;
}
