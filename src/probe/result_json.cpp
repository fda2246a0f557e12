/*
 * Turns one match into a JSON object, column by column. MatchToJson asks ValueNode for each value;
 * plain numbers become nodes at once, while columns that hold a pointer go on to PackedNode, which
 * unpacks the block and picks the form by the type of the column. Values that a cJSON number or
 * string would round or escape are written as raw text.
 */
#include "probe/result_json.h"

#include "base/json/bson_to_text.h"
#include "index/packed_attrs.h"
#include "index/vexlorudf.h"
#include "probe/request.h"
#include "sort/sort_key_columns.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

// The bytes come with a length, while cJSON wants a terminated string, hence the copy.
static cJSON * TextNode ( const uint8_t * pText, int iLength )
{
	return cJSON_CreateString ( std::string ( reinterpret_cast<const char *> ( pText ), size_t ( iLength ) ).c_str () );
}

template <typename VALUE> static cJSON * ListNode ( const uint8_t * pValues, int iBytes )
{
	cJSON * pList = cJSON_CreateArray ();
	JsonAppender_c tAppender ( pList );
	// The length counts bytes, not values: 12 bytes of uint32_t give three numbers. They are
	// copied out one by one because the block need not be aligned for VALUE.
	for ( int i = 0; i < iBytes; i += int ( sizeof ( VALUE ) ) )
	{
		VALUE tValue;
		memcpy ( &tValue, pValues + i, sizeof ( tValue ) );
		tAppender.Add ( cJSON_CreateInteger ( int64_t ( tValue ) ) );
	}
	return pList;
}

/// With the fewest digits that give the same value back.
static cJSON * FloatNode ( float fValue )
{
	// JSON has no infinity and no NaN.
	if ( !std::isfinite ( fValue ) )
		return cJSON_CreateNull ();
	char sText[32];
	// Nine digits bring back every float, so the loop ends with a text that fits. 0.1f stops at 6
	// digits with "0.1"; 16777216 needs 8, as 6 and 7 digits read back as 16777200 and 16777220.
	for ( int iDigits = 6; iDigits <= 9; iDigits++ )
	{
		snprintf ( sText, sizeof ( sText ), "%.*g", iDigits, fValue );
		if ( strtof ( sText, nullptr ) == fValue )
			break;
	}
	return cJSON_CreateRaw ( sText );
}

static void AddFactor ( JsonObj_c & tFactors, const char * sName, float fValue )
{
	cJSON_AddItemToObject ( tFactors.GetRoot (), sName, FloatNode ( fValue ) );
}

static JsonObj_c FieldFactors ( const vexlor_field_factors_t & tField )
{
	JsonObj_c tFactors;
	tFactors.AddNum ( "lcs", tField.lcs );
	tFactors.AddNum ( "hit_count", tField.hit_count );
	tFactors.AddNum ( "word_count", tField.word_count );
	AddFactor ( tFactors, "tf_idf", tField.tf_idf );
	AddFactor ( tFactors, "min_idf", tField.min_idf );
	AddFactor ( tFactors, "max_idf", tField.max_idf );
	AddFactor ( tFactors, "sum_idf", tField.sum_idf );
	tFactors.AddNum ( "min_hit_pos", tField.min_hit_pos );
	tFactors.AddNum ( "min_best_span_pos", tField.min_best_span_pos );
	tFactors.AddNum ( "exact_hit", tField.exact_hit );
	tFactors.AddNum ( "max_window_hits", tField.max_window_hits );
	tFactors.AddNum ( "min_gaps", tField.min_gaps );
	tFactors.AddNum ( "exact_order", tField.exact_order );
	tFactors.AddNum ( "lccs", tField.lccs );
	AddFactor ( tFactors, "wlccs", tField.wlccs );
	AddFactor ( tFactors, "atc", tField.atc );
	return tFactors;
}

/// Only fields with hits and words that count are listed. Without JSON a text of the same names and values.
static cJSON * FactorsNode ( const uint8_t * pData, int iLength, bool bJson )
{
	// Copied into a vector of words, as pData is a plain byte pointer and need not be aligned for
	// the uint32_t that the unpacking reads.
	std::vector<uint32_t> dPacked ( size_t ( iLength ) / sizeof ( uint32_t ) );
	memcpy ( dPacked.data (), pData, dPacked.size () * sizeof ( uint32_t ) );
	vexlor_factors_t tUnpacked;
	vexlor_factors_init ( &tUnpacked );
	JsonObj_c tFactors;
	// Zero means success. After a failure tFactors stays empty, and the answer is {} or an empty
	// text.
	if ( !vexlor_factors_unpack ( dPacked.data (), &tUnpacked ) )
	{
		tFactors.AddNum ( "bm25", tUnpacked.bm25 );
		AddFactor ( tFactors, "bm25a", tUnpacked.bm25a );
		tFactors.AddNum ( "field_mask", tUnpacked.field_mask );
		tFactors.AddNum ( "doc_word_count", tUnpacked.doc_word_count );
		for ( int i = 0; i < tUnpacked.field_count; i++ )
			if ( tUnpacked.fields[i].hit_count )
			{
				JsonObj_c tField = FieldFactors ( tUnpacked.fields[i] );
				tFactors.AddItem ( ( "field" + std::to_string ( i ) ).c_str (), tField );
			}
		for ( int i = 0; i < tUnpacked.max_query_pos; i++ )
			if ( tUnpacked.terms[i].counted )
			{
				JsonObj_c tWord;
				tWord.AddNum ( "tf", tUnpacked.terms[i].tf );
				AddFactor ( tWord, "idf", tUnpacked.terms[i].idf );
				tFactors.AddItem ( ( "word" + std::to_string ( i + 1 ) ).c_str (), tWord );
			}
	}
	// Runs after a failed unpacking too, to match the init above.
	vexlor_factors_deinit ( &tUnpacked );
	if ( bJson )
		return tFactors.Leak ();

	// Rewrites the JSON sign by sign: {"bm25":5,"field0":{"lcs":1}} becomes bm25=5,
	// field0=(lcs=1). This works only while no name or value has one of these signs in it; here
	// the names are fixed and the values are numbers or null.
	const CVexString sJson = tFactors.AsString ();
	std::string sText;
	for ( char c : sJson.View () )
		switch ( c )
		{
		case '"': break;
		case ':': sText += '='; break;
		case ',': sText += ", "; break;
		case '{': sText += '('; break;
		case '}': sText += ')'; break;
		default: sText += c;
		}
	// Cuts off the outer brackets. An empty object has become "()", so there are always two signs
	// to cut.
	return cJSON_CreateString ( sText.substr ( 1, sText.size () - 2 ).c_str () );
}

/// What a match owns: a block behind a pointer.
static cJSON * PackedNode ( const uint8_t * pPacked, EVexAttr eType )
{
	const uint8_t * pData;
	// Lists and strings are handled before the check for an empty block, so that they give [] and
	// "", while empty factors and JSON give null.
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
		return FactorsNode ( pData, iLength, eType == VEX_ATTR_FACTORS_JSON );
	// A JSON column holds a whole document. For the types left over the first byte tells the type
	// of a single value, which follows it; the block is not empty here, so that byte exists.
	JsonEscapedBuilder_c tText;
	if ( eType == VEX_ATTR_JSON_PTR )
		vexJsonFormat ( tText, pData );
	else
		vexJsonFieldFormat ( tText, pData + 1, EVexJsonType ( *pData ) );
	// The text is JSON already; a string node would put it in quotes and escape it.
	return cJSON_CreateRaw ( tText.cstr () );
}

static cJSON * ValueNode ( const CVexMatch & tMatch, const CVexColumnInfo & tColumn )
{
	const uint64_t uValue = tMatch.GetAttr ( tColumn.m_tLocator );
	if ( vexIsDataPtrAttr ( tColumn.m_eAttrType ) )
		return PackedNode ( reinterpret_cast<const uint8_t *> ( uValue ), tColumn.m_eAttrType );
	// GetAttr gives unsigned bits, so a signed column needs its own case: a bigint of -5 would
	// come out as 18446744073709551611 by the default.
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
	// Document ids are unsigned, and those above INT64_MAX keep their digits this way.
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
