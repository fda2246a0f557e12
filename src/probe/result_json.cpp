#include "probe/result_json.h"

#include "base/json/bson_to_text.h"
#include "index/packed_attrs.h"
#include "probe/request.h"
#include "sort/sort_key_columns.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

static cJSON * TextNode ( const uint8_t * pText, int iLength )
{
	return cJSON_CreateString ( std::string ( reinterpret_cast<const char *> ( pText ), size_t ( iLength ) ).c_str () );
}

template <typename VALUE> static cJSON * ListNode ( const uint8_t * pValues, int iBytes )
{
	cJSON * pList = cJSON_CreateArray ();
	JsonAppender_c tAppender ( pList );
	for ( int i = 0; i < iBytes; i += int ( sizeof ( VALUE ) ) )
	{
		VALUE tValue;
		memcpy ( &tValue, pValues + i, sizeof ( tValue ) );
		tAppender.Add ( cJSON_CreateInteger ( int64_t ( tValue ) ) );
	}
	return pList;
}

/// What a match owns: a block behind a pointer.
static cJSON * PackedNode ( const uint8_t * pPacked, EVexAttr eType )
{
	const uint8_t * pData;
	const int iLength = vexUnpackPtrAttr ( pPacked, &pData );
	if ( eType == VEX_ATTR_UINT32SET_PTR )
		return ListNode<uint32_t> ( pData, iLength );
	if ( eType == VEX_ATTR_INT64SET_PTR )
		return ListNode<int64_t> ( pData, iLength );
	if ( eType == VEX_ATTR_STRINGPTR )
		return TextNode ( pData, iLength );
	if ( !iLength )
		return cJSON_CreateNull ();
	if ( eType == VEX_ATTR_FACTORS || eType == VEX_ATTR_FACTORS_JSON )
		return cJSON_CreateNull ();
	JsonEscapedBuilder_c tText;
	if ( eType == VEX_ATTR_JSON_PTR )
		vexJsonFormat ( tText, pData );
	else
		vexJsonFieldFormat ( tText, pData + 1, EVexJsonType ( *pData ) );
	return cJSON_CreateRaw ( tText.cstr () );
}

/// With the fewest digits that give the same value back.
static cJSON * FloatNode ( float fValue )
{
	if ( !std::isfinite ( fValue ) )
		return cJSON_CreateNull ();
	char sText[32];
	for ( int iDigits = 6; iDigits <= 9; iDigits++ )
	{
		snprintf ( sText, sizeof ( sText ), "%.*g", iDigits, fValue );
		if ( strtof ( sText, nullptr ) == fValue )
			break;
	}
	return cJSON_CreateRaw ( sText );
}

static cJSON * ValueNode ( const CVexMatch & tMatch, const CVexColumnInfo & tColumn )
{
	const uint64_t uValue = tMatch.GetAttr ( tColumn.m_tLocator );
	if ( vexIsDataPtrAttr ( tColumn.m_eAttrType ) )
		return PackedNode ( reinterpret_cast<const uint8_t *> ( uValue ), tColumn.m_eAttrType );
	switch ( tColumn.m_eAttrType )
	{
	case VEX_ATTR_FLOAT: return FloatNode ( tMatch.GetAttrFloat ( tColumn.m_tLocator ) );
	case VEX_ATTR_BIGINT: return cJSON_CreateInteger ( int64_t ( uValue ) );
	default: return UnsignedNode ( uValue );
	}
}

JsonObj_c MatchToJson ( const CVexMatch & tMatch, const IVexSchema & tSchema )
{
	JsonObj_c tJson;
	cJSON_AddItemToObject ( tJson.GetRoot (), "id", UnsignedNode ( tMatch.m_uDocID ) );
	tJson.AddNum ( "weight", tMatch.m_iWeight );
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		// columns that only serve the order hold addresses
		const CVexColumnInfo & tColumn = tSchema.GetAttr ( i );
		if ( !vexIsSortStringInternal ( tColumn.m_sName.scstr () ) )
			cJSON_AddItemToObject ( tJson.GetRoot (), tColumn.m_sName.cstr (), ValueNode ( tMatch, tColumn ) );
	}
	return tJson;
}
