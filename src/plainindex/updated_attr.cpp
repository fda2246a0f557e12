/*
 * Matches the attributes named by an update to the columns of a schema, and tries or writes new
 * values within stored JSON. vexFindUpdatedAttr fills an UpdatedAttr_t; one that is passed over
 * keeps no column type, and the later steps skip it. FindPlaces tries the values document by
 * document without writing, and gathers the refusals that Finish turns into a warning or an error.
 */
#include "plainindex/updated_attr.h"

#include "base/json/bson_reader.h"
#include "index/json_update.h"
#include "query/expr/build_expr.h"

bool vexFindUpdatedAttr ( const CVexSchema & tSchema, const CVexString & sName, EVexAttr eValue,
	bool bIgnoreNonexistent, UpdatedAttr_t & tAttr, CVexString & sError )
{
	tAttr.m_eValue = eValue;
	const CVexColumnInfo * pColumn = tSchema.GetAttr ( sName.scstr () );
	if ( !pColumn )
	{
		CVexString sColumn;
		if ( vexJsonNameSplit ( sName.scstr (), &sColumn, nullptr ) )
			pColumn = tSchema.GetAttr ( sColumn.scstr () );
		// With bIgnoreNonexistent this returns true before m_eColumn is set, so tAttr must come in
		// with VEX_ATTR_NONE there to count as passed over.
		if ( !pColumn || pColumn->m_eAttrType != VEX_ATTR_JSON )
			return bIgnoreNonexistent || vexFail ( sError, "attribute '%s' not found", sName.scstr () );
		tAttr.m_pJsonPath = vexParseJsonPath ( sName.scstr (), tSchema, sError );
		if ( !tAttr.m_pJsonPath )
			return false;
	}
	tAttr.m_tLocator = pColumn->m_tLocator;
	tAttr.m_eColumn = pColumn->m_eAttrType;
	switch ( tAttr.m_eColumn )
	{
	case VEX_ATTR_INTEGER:
	case VEX_ATTR_TIMESTAMP:
	case VEX_ATTR_BOOL:
	case VEX_ATTR_FLOAT:
	case VEX_ATTR_BIGINT:
	case VEX_ATTR_JSON:
	case VEX_ATTR_UINT32SET:
	case VEX_ATTR_INT64SET: return true;
	default:
		return vexFail ( sError,
			"attribute '%s' can not be updated (must be boolean, integer, bigint, float, timestamp, MVA or JSON)",
			pColumn->m_sName.scstr () );
	}
}

bool vexCheckUpdatedType ( const UpdatedAttr_t & tAttr, const CVexString & sName, CVexString & sError )
{
	if ( tAttr.m_eColumn == VEX_ATTR_NONE )
		return true;
	if ( vexIsMvaAttr ( tAttr.m_eColumn ) != vexIsMvaAttr ( tAttr.m_eValue ) )
		return vexFail ( sError, "attribute '%s' MVA flag mismatch", sName.scstr () );
	// A list of 32-bit values may go into a 64-bit column; only wide values for a narrow column
	// are refused.
	return tAttr.m_eColumn != VEX_ATTR_UINT32SET || tAttr.m_eValue != VEX_ATTR_INT64SET ||
		   vexFail ( sError, "attribute '%s' MVA bits (dst=%d, src=%d) mismatch", sName.scstr (),
			   int ( tAttr.m_eColumn ), int ( tAttr.m_eValue ) );
}

bool vexUpdateJsonValue (
	const UpdatedAttr_t & tAttr, const uint32_t * pValue, uint8_t * pPool, const uint32_t * pRow, bool bUpdate )
{
	EVexJsonType eType = VEX_JSON_INT32;
	int64_t iValue = int64_t ( *pValue );
	if ( tAttr.m_eValue == VEX_ATTR_FLOAT )
	{
		eType = VEX_JSON_DOUBLE;
		// The bits of the float are widened to a double, whose bits then travel as an integer: 1.5
		// comes as 0x3FC00000 and leaves as 0x3FF8000000000000.
		iValue = std::bit_cast<int64_t> ( double ( std::bit_cast<float> ( *pValue ) ) );
	}
	else if ( tAttr.m_eValue == VEX_ATTR_BIGINT )
	{
		eType = VEX_JSON_INT64;
		iValue = vexGetWideValue ( pValue );
	}
	return vexJsonInplaceUpdate ( eType, iValue, tAttr.m_pJsonPath.Ptr (), pPool, vexRowAttrs ( pRow ), bUpdate );
}

bool UpdateCheck_c::FindPlaces ( const vex::Vector_T<UpdatedAttr_t> & dAttrs, int iDoc, uint8_t * pPool,
	const uint32_t * pRow, bool & bAny, CVexString & sError )
{
	bAny = false;
	const UpdatedAttr_t * pRefused = nullptr;
	ForEachUpdatedValue ( dAttrs, m_tUpd.m_dPool.Begin () + m_tUpd.m_dRowOffset[iDoc],
		[&] ( const UpdatedAttr_t & tAttr, const uint32_t * pValue )
		{
			if ( tAttr.m_eColumn != VEX_ATTR_JSON || vexUpdateJsonValue ( tAttr, pValue, pPool, pRow, false ) )
			{
				bAny = true;
				return;
			}
			// The callback gets the element of dAttrs itself, so its address yields the
			// attribute's number.
			m_hRefused.emplace ( iDoc, int ( &tAttr - dAttrs.Begin () ) );
			pRefused = pRefused ? pRefused : &tAttr;
		} );
	m_iDocs += bAny;
	return !pRefused || !m_tUpd.m_bStrict ||
		   vexFail ( sError, "attribute '%s' can not be updated (not found or incompatible types)",
			   m_tUpd.m_dAttributes[pRefused - dAttrs.Begin ()].scstr () );
}

bool UpdateCheck_c::Finish ( CVexString & sError, CVexString & sWarning ) const
{
	if ( m_hRefused.empty () )
		return true;
	vexFail (
		sWarning, "%d attribute(s) can not be updated (not found or incompatible types)", int ( m_hRefused.size () ) );
	// Refusals beside at least one document with a value are only a warning; with no such document
	// the same text becomes the error.
	return m_iDocs || vexFail ( sError, "%s", sWarning.scstr () );
}
