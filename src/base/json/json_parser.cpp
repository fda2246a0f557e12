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
	YY_BUFFER_STATE pBuffer = yy2_scan_buffer ( sText, uLength + 2, m_pScanner );
	bool bParsed = pBuffer && !yyparse ( this );
	if ( !pBuffer )
		m_sError += "internal error: yy_scan_buffer() failed";
	yy2_delete_buffer ( pBuffer, m_pScanner );
	yy2lex_destroy ( m_pScanner );
	return bParsed;
}

static int64_t ReadInteger ( const char * sToken, const char * pEnd )
{
	int64_t iValue = 0;
	if ( std::from_chars ( sToken, pEnd, iValue ).ec != std::errc () )
		return *sToken == '-' ? INT64_MIN : INT64_MAX;
	return iValue;
}

static double ReadDouble ( const char * sToken, const char * pEnd )
{
	double fValue = 0.0;
	// what it refuses, the slower strtod() reads as 0 or infinity
	if ( std::from_chars ( sToken, pEnd, fValue ).ec != std::errc () )
		return strtod ( sToken, nullptr );
	return fValue;
}

JsonNode_t JsonParser_c::Token ( EVexJsonType eType, const char * sToken, int iLength )
{
	m_sLastToken = sToken;
	JsonNode_t tValue;
	if ( eType == VEX_JSON_INT64 )
		tValue.m_iValue = ReadInteger ( sToken, sToken + iLength );
	else if ( eType == VEX_JSON_DOUBLE )
		tValue.m_fValue = ReadDouble ( sToken, sToken + iLength );
	else
		tValue.m_tToken = { int ( sToken - m_sText ), iLength };
	tValue.m_eType = eType;
	return tValue;
}

void JsonParser_c::NumericFixup ( JsonNode_t & tValue ) const
{
	if ( tValue.m_eType == VEX_JSON_STRING && m_bConvertNumbers )
	{
		int64_t iValue;
		double fValue;
		if ( vexJsonStringToNumber ( m_sText + tValue.m_tToken.m_iStart + 1, tValue.m_tToken.m_iLength - 2,
				 tValue.m_eType, iValue, fValue ) )
		{
			if ( tValue.m_eType == VEX_JSON_DOUBLE )
				tValue.m_fValue = fValue;
			else
				tValue.m_iValue = iValue;
		}
	}
	if ( tValue.m_eType == VEX_JSON_INT64 && vexJsonFitsInt32 ( tValue.m_iValue ) )
		tValue.m_eType = VEX_JSON_INT32;
}

JsonNode_t JsonParser_c::EmptyList ( EVexJsonType eType )
{
	return { .m_tList = { -1, 0 }, .m_tKey = {}, .m_iNext = -1, .m_eType = eType };
}

void JsonParser_c::AddMember ( JsonNode_t & tList, JsonNode_t tValue )
{
	int iNew = int ( m_dNodes.GetLength () );
	if ( tList.m_tList.m_iLength++ )
		m_dNodes[tList.m_iNext].m_iNext = iNew;
	else
		tList.m_tList.m_iStart = iNew;
	tList.m_iNext = iNew;
	// a list value used the link for its own last member
	tValue.m_iNext = -1;
	m_dNodes.Add ( tValue );
}

bool JsonParser_c::AddNextMember ( JsonNode_t & tList, const JsonNode_t & tValue )
{
	if ( !tList.m_tList.m_iLength )
	{
		yyerror ( this, "unexpected ','" );
		return false;
	}
	AddMember ( tList, tValue );
	return true;
}

/// A binary value must fit into a string pool: this is the longest one there, and one byte more.
static constexpr int VEX_JSON_MAX_BLOB = 0x400000;

template <typename FN> void JsonParser_c::ForMembers ( const JsonNode_t & tList, FN && fnMember )
{
	// a result that got too long is refused in the end
	for ( int i = tList.m_tList.m_iStart; i >= 0 && m_dBson.GetLength () < VEX_JSON_MAX_BLOB; i = m_dNodes[i].m_iNext )
		fnMember ( m_dNodes[i] );
}

/// Arrays whose elements all have one type may have a type of their own.
EVexJsonType JsonParser_c::GetStoredType ( const JsonNode_t & tNode ) const
{
	int iNode = tNode.m_tList.m_iStart;
	if ( tNode.m_eType != VEX_JSON_MIXED_VECTOR || iNode < 0 )
		return tNode.m_eType;
	EVexJsonType eFirst = m_dNodes[iNode].m_eType;
	for ( ; iNode >= 0; iNode = m_dNodes[iNode].m_iNext )
		if ( m_dNodes[iNode].m_eType != eFirst )
			return VEX_JSON_MIXED_VECTOR;
	return vexJsonVectorType ( eFirst );
}

void JsonParser_c::WriteNode ( const JsonNode_t & tNode )
{
	EVexJsonType eType = GetStoredType ( tNode );
	m_dBson.Add ( eType );
	WriteValue ( eType, tNode );
}

void JsonParser_c::WriteValue ( EVexJsonType eType, const JsonNode_t & tNode )
{
	switch ( eType )
	{
	case VEX_JSON_INT32: StoreInt ( int ( tNode.m_iValue ) ); break;
	case VEX_JSON_INT64: StoreBigint ( tNode.m_iValue ); break;
	case VEX_JSON_DOUBLE: StoreBigint ( std::bit_cast<int64_t> ( tNode.m_fValue ) ); break;
	case VEX_JSON_STRING: PackStrUnescaped ( m_sText + tNode.m_tToken.m_iStart, tNode.m_tToken.m_iLength ); break;
	case VEX_JSON_INT32_VECTOR:
	case VEX_JSON_INT64_VECTOR:
	case VEX_JSON_DOUBLE_VECTOR:
		PackInt ( tNode.m_tList.m_iLength );
		ForMembers ( tNode, [this] ( const JsonNode_t & tMember ) { WriteValue ( tMember.m_eType, tMember ); } );
		break;
	case VEX_JSON_STRING_VECTOR:
	case VEX_JSON_MIXED_VECTOR:
	{
		int iSize = ReserveSize ();
		PackInt ( tNode.m_tList.m_iLength );
		if ( eType == VEX_JSON_STRING_VECTOR )
			ForMembers ( tNode, [this] ( const JsonNode_t & tMember ) { WriteValue ( VEX_JSON_STRING, tMember ); } );
		else
			ForMembers ( tNode, [this] ( const JsonNode_t & tMember ) { WriteNode ( tMember ); } );
		PackSize ( iSize );
		break;
	}
	case VEX_JSON_OBJECT:
	{
		int iSize = ReserveSize ();
		StoreInt ( 0 );
		StoreMask ( iSize + 1, WriteEntries ( tNode ) );
		PackSize ( iSize );
		break;
	}
	default: break;
	}
}

/// Returns the mask of the keys.
uint32_t JsonParser_c::WriteEntries ( const JsonNode_t & tObject )
{
	uint32_t uMask = 0;
	ForMembers ( tObject,
		[&] ( const JsonNode_t & tMember )
		{
			EVexJsonType eType = GetStoredType ( tMember );
			m_dBson.Add ( eType );
			char * sKey = PackStrUnescaped ( m_sText + tMember.m_tKey.m_iStart, tMember.m_tKey.m_iLength );
			char * pKeyEnd = reinterpret_cast<char *> ( m_dBson.end () );
			if ( m_bLowercaseKeys )
				std::transform ( sKey, pKeyEnd, sKey, Mytolower );
			uMask |= vexJsonKeyMask ( sKey, int ( pKeyEnd - sKey ) );
			WriteValue ( eType, tMember );
		} );
	m_dBson.Add ( VEX_JSON_END );
	return uMask;
}

void JsonParser_c::WriteRoot ( const JsonNode_t & tObject )
{
	StoreMask ( 0, vexJsonRootMask ( WriteEntries ( tObject ), tObject.m_tList.m_iLength > 0 ) );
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
	if ( dOut.GetLength () >= VEX_JSON_MAX_BLOB )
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
	sError = tError.cstr ();
	return bParsed;
}
