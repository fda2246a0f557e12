/*
 * Turns the JSON object of a request into the form an index takes: a row of fixed-width
 * attributes, texts for the fields, and separate lists for strings and multi-values. Fill goes
 * through a copy of the index's schema and calls SetValue for each attribute, which hands lists on
 * to AddList. Strings and lists carry no names, so their order in the schema alone tells whose
 * they are. The results point into the request and into this object, so both must outlive their
 * use. Fill appends without clearing, so one object takes one document.
 */
#include "probe/document.h"

#include "base/json/bson_from_tree.h"
#include "index/index.h"

#include <bit>

bool Document_c::AddList ( const CVexColumnInfo & tAttr, const cJSON * pValue )
{
	vex::Vector_T<int64_t> dNumbers;
	if ( pValue && !cJSON_IsArray ( pValue ) )
		return false;
	for ( const cJSON * pItem = pValue ? pValue->m_pChild : nullptr; pItem; pItem = pItem->m_pNext )
		if ( !IntegerOf ( pItem, dNumbers.Add () ) )
			return false;
	const bool bWide = tAttr.m_eAttrType == VEX_ATTR_INT64SET;
	// The length counts words, so the shift doubles it for 64-bit numbers: [3,5] is stored as 2,
	// 3, 5 in a narrow set and as 4, 3, 0, 5, 0 in a wide one. A missing value is stored as a lone
	// 0.
	m_tValues.m_dMvas.Add ( uint32_t ( dNumbers.GetLength () << bWide ) );
	for ( int64_t iNumber : dNumbers )
	{
		m_tValues.m_dMvas.Add ( uint32_t ( iNumber ) );
		if ( bWide )
			m_tValues.m_dMvas.Add ( uint32_t ( uint64_t ( iNumber ) >> 32 ) );
	}
	return true;
}

bool Document_c::SetValue ( const CVexColumnInfo & tAttr, const cJSON * pValue )
{
	int64_t iValue = 0;
	switch ( tAttr.m_eAttrType )
	{
	case VEX_ATTR_STRING:
		if ( pValue && !cJSON_IsString ( pValue ) )
			return false;
		// An entry is added even without a value, since skipping it would shift the strings of
		// later attributes.
		m_tValues.m_dStrings.Add ();
		if ( pValue )
			m_tValues.m_dStrings.Last () = {
				reinterpret_cast<const uint8_t *> ( pValue->m_sValue ), int64_t ( strlen ( pValue->m_sValue ) ) };
		return true;
	case VEX_ATTR_JSON:
		// Each blob is a separate allocation, because m_dStrings keeps a pointer to its bytes,
		// which must stay put when m_dBlobs grows.
		m_dBlobs.Add ( std::make_unique<vex::Vector_T<uint8_t>> () );
		if ( pValue && !bson::cJsonToBson ( const_cast<cJSON *> ( pValue ), *m_dBlobs.Last () ) )
			return false;
		m_tValues.m_dStrings.Add ( { m_dBlobs.Last ()->Begin (), m_dBlobs.Last ()->GetLength () } );
		return true;
	case VEX_ATTR_UINT32SET:
	case VEX_ATTR_INT64SET: return AddList ( tAttr, pValue );
	// A request can't set this kind of attribute; without a value the row keeps its zero.
	case VEX_ATTR_TOKENCOUNT: return !pValue;
	case VEX_ATTR_FLOAT:
		if ( pValue && !cJSON_IsNumeric ( pValue ) )
			return false;
		if ( pValue )
			iValue = std::bit_cast<uint32_t> (
				float ( cJSON_IsInteger ( pValue ) ? double ( pValue->m_iValue ) : pValue->m_fValue ) );
		break;
	default:
		if ( pValue && !IntegerOf ( pValue, iValue ) )
			return false;
	}
	vexSetRowAttr ( m_dRow.Begin (), tAttr.m_tLocator, uint64_t ( iValue ) );
	return true;
}

bool Document_c::Fill ( const cJSON * pDoc, const CVexIndex & tIndex, CVexString & sError, int64_t iNumber )
{
	CVexSchema tSchema;
	m_tValues.m_iSchemaVersion = tIndex.CopySchema ( RowsOf_e::DOCUMENTS, tSchema );
	auto fnFind = [pDoc] ( const CVexString & sName ) { return cJSON_GetObjectItem ( pDoc, sName.cstr () ); };
	// Looks for unknown names first, since the loops below go by the schema and would pass over a
	// misspelt column in silence.
	for ( const cJSON * pItem = pDoc->m_pChild; pItem; pItem = pItem->m_pNext )
	{
		CVexString sName = pItem->m_sKey;
		sName.ToLower ();
		if ( sName != "id" && tSchema.GetFieldIndex ( sName.cstr () ) < 0 && !tSchema.GetAttr ( sName.cstr () ) )
			return vexFail ( sError, "unknown column '%s'", pItem->m_sKey );
	}
	int64_t iID = iNumber;
	const cJSON * pID = fnFind ( "id" );
	if ( iNumber && pID )
		return vexFail ( sError, "documents to match have no ids" );
	// A zero iNumber means that the document must bring its own id; with any other number, an id
	// is refused above.
	if ( !iNumber && ( !pID || !IntegerOf ( pID, iID ) ) )
		return vexFail ( sError, "a document needs an id" );
	m_tMatch.m_uDocID = uint64_t ( iID );
	for ( const CVexColumnInfo & tField : tSchema.GetFields () )
	{
		const cJSON * pText = fnFind ( tField.m_sName );
		if ( pText && !cJSON_IsString ( pText ) )
			return vexFail ( sError, "'%s' must be a text", tField.m_sName.cstr () );
		m_dFields.Add ();
		if ( pText )
			m_dFields.Last () = { pText->m_sValue, int64_t ( strlen ( pText->m_sValue ) ) };
	}
	m_dRow.Resize ( tSchema.GetRowSize () );
	m_dRow.Fill ( 0 );
	// Taken after Resize, which may move the row.
	m_tMatch.m_pStatic = m_dRow.Begin ();
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = tSchema.GetAttr ( i );
		if ( !SetValue ( tAttr, fnFind ( tAttr.m_sName ) ) )
			return vexFail ( sError, "wrong value of '%s'", tAttr.m_sName.cstr () );
	}
	return true;
}
