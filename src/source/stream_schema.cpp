/*
 * Fills a schema from the section of a stream source. Attributes come first: each value of the
 * keys in ATTR_KEYS is parsed and appended, then the names are checked for repeats, and only then
 * are the fields added. A bad or repeated attribute fails the whole section, while a repeated
 * field is merely warned of.
 */
#include "source/stream_schema.h"

#include "base/log.h"
#include "base/ordered_hash.h"
#include "source/attr_declaration.h"

bool vexAddStreamAttr ( CVexSchema & tSchema, CVexColumnInfo tAttr, CVexString & sError )
{
	if ( tAttr.m_sName.IsEmpty () || CVexSchema::IsReserved ( tAttr.m_sName.cstr () ) )
		return vexFail ( sError, "%s is not a valid attribute name", tAttr.m_sName.scstr () );
	// Taken before AddAttr() appends, the count is the position that the attribute will have: 0
	// for the first.
	tAttr.m_iIndex = tSchema.GetAttrsCount ();
	if ( vexIsMvaAttr ( tAttr.m_eAttrType ) )
		tAttr.m_eSrc = VEX_ATTRSRC_FIELD;
	tSchema.AddAttr ( tAttr, false );
	return true;
}

bool CheckDuplicateAttrs ( const CVexSchema & tSchema, CVexString & sError )
{
	VexStrHash_T<bool> hNames;
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
		if ( !hNames.Add ( true, tSchema.GetAttr ( i ).m_sName ) )
			return vexFail ( sError, "attribute %s declared multiple times", tSchema.GetAttr ( i ).m_sName.cstr () );
	return true;
}

static bool ConfigureAttr (
	const CVexString & sValue, EVexAttr eType, const char * sWarnPrefix, CVexSchema & tSchema, CVexString & sError )
{
	// A value such as ":4" has no name before its colon. The number in the message is the count of
	// attributes already in the schema, so it starts at 0.
	if ( sValue.IsEmpty () || sValue.Begins ( ":" ) )
		return vexFail ( sError, "column number %d has no name", tSchema.GetAttrsCount () );
	return vexAddStreamAttr ( tSchema, vexParseAttr ( sValue, eType, sWarnPrefix ), sError );
}

bool vexConfigureStreamSchema ( const CVexConfigSection & hSource, const char * sPrefix, const char * sWarnPrefix,
	CVexSchema & tSchema, CVexString & sError )
{
	static constexpr struct
	{
		const char * m_sKey;
		EVexAttr m_eType;
	} ATTR_KEYS[] = { { "attr_uint", VEX_ATTR_INTEGER }, { "attr_timestamp", VEX_ATTR_TIMESTAMP },
		{ "attr_bool", VEX_ATTR_BOOL }, { "attr_float", VEX_ATTR_FLOAT }, { "attr_bigint", VEX_ATTR_BIGINT },
		{ "attr_multi", VEX_ATTR_UINT32SET }, { "attr_multi_64", VEX_ATTR_INT64SET },
		{ "attr_string", VEX_ATTR_STRING }, { "attr_json", VEX_ATTR_JSON }, { "field_string", VEX_ATTR_STRING } };

	const auto fnValues = [&] ( const char * sKey ) -> const CVexVariant *
	{ return hSource ( vexFormat ( "%s_%s", sPrefix, sKey ) ); };

	bool bOk = true; // the warnings of all attributes are worth seeing
	// The &= does not short-circuit, so the values behind a failed one are still parsed.
	for ( const auto & tKey : ATTR_KEYS )
		for ( const CVexVariant * pValue = fnValues ( tKey.m_sKey ); pValue; pValue = pValue->m_pNext.get () )
			bOk &= ConfigureAttr ( pValue->m_sValue, tKey.m_eType, sWarnPrefix, tSchema, sError );
	if ( !bOk || !CheckDuplicateAttrs ( tSchema, sError ) )
		return false;

	// The names under field_string became attributes above and now become fields as well. Plain
	// fields get the lower indexes, wherever they stand in the section.
	for ( const char * sKey : { "field", "field_string" } )
		for ( const CVexVariant * pValue = fnValues ( sKey ); pValue; pValue = pValue->m_pNext.get () )
			if ( tSchema.GetFieldIndex ( pValue->m_sValue.scstr () ) >= 0 )
				vexWarn ( "%sduplicate field '%s'", sWarnPrefix, pValue->m_sValue.scstr () );
			else
				tSchema.AddField ( CVexColumnInfo ( pValue->m_sValue.scstr () ) );
	return true;
}
