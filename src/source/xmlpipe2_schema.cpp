// The schema that an XML stream brings along.

#include "base/log.h"
#include "source/attr_declaration.h"
#include "source/stream_schema.h"
#include "source/xmlpipe2_parser.h"

// Builds the schema out of the declarations in the stream, called from StartElement while expat
// runs. A configured schema is dropped first, together with its spellings. Each declaration then
// notes its spelling and adds a field, an attribute or both; attributes go through AddColumn,
// which also keeps their defaults. A fault goes to Error, after which further elements are
// ignored.
void Xmlpipe2Parser_c::StartSchema ()
{
	if ( m_tSchema.GetFieldsCount () || m_tSchema.GetAttrsCount () )
	{
		vexWarn ( "%s", DecorateMessage ( "both embedded and configured schemas found; using embedded" ).cstr () );
		m_tSchema.Reset ();
		m_dFieldSpellings.Resize ( 0 );
		m_dAttrSpellings.Resize ( 0 );
	}
	m_bInSchema = true;
}

/// Calls back for each XML attribute. The first with an empty name or value ends the list.
template <typename CALLBACK> static void ForEachAttr ( const char ** dAttrs, CALLBACK && fnAttr )
{
	// Expat gives names and values by turns and a null behind the last pair, so there is a value
	// wherever there is a name.
	for ( ; dAttrs[0] && *dAttrs[0] && *dAttrs[1]; dAttrs += 2 )
		fnAttr ( std::string_view ( dAttrs[0] ), dAttrs[1] );
}

void Xmlpipe2Parser_c::AddSchemaField ( const char ** dAttrs )
{
	const char * sSpelling = "";
	const char * sType = nullptr;
	const char * sDefault = nullptr;
	ForEachAttr ( dAttrs,
		[&] ( std::string_view sName, const char * sValue )
		{
			if ( sName == "name" )
				sSpelling = sValue;
			else if ( sName == "attr" )
				sType = sValue;
			else if ( sName == "default" )
				sDefault = sValue;
		} );
	// Noted as written, so that LookupElement can tell elements apart that differ in case alone.
	AddSpelling ( sSpelling, true, sType != nullptr );
	CVexColumnInfo tColumn ( sSpelling );
	const bool bString = sType && !strcmp ( sType, "string" );
	const bool bJson = sType && !strcmp ( sType, "json" );
	if ( sType && !bString && !bJson )
		return Error ( "unknown column type '%s'", sType );

	// A repeated field is kept once, but an attribute asked for along with it still goes to
	// AddColumn.
	if ( m_tSchema.GetFieldIndex ( tColumn.m_sName.cstr () ) >= 0 )
		vexWarn ( "%s", DecorateMessage ( "duplicate field '%s'", tColumn.m_sName.cstr () ).cstr () );
	else if ( !tColumn.m_sName.IsEmpty () )
		m_tSchema.AddField ( tColumn );
	if ( !sType )
		return;
	// Other types have been refused above, so what is not a string is JSON here.
	tColumn.m_eAttrType = bString ? VEX_ATTR_STRING : VEX_ATTR_JSON;
	AddColumn ( std::move ( tColumn ), sDefault );
}

void Xmlpipe2Parser_c::AddSchemaAttr ( const char ** dAttrs )
{
	static constexpr struct
	{
		std::string_view m_sName;
		EVexAttr m_eType;
	} TYPES[] = { { "int", VEX_ATTR_INTEGER }, { "timestamp", VEX_ATTR_TIMESTAMP }, { "bool", VEX_ATTR_BOOL },
		{ "float", VEX_ATTR_FLOAT }, { "bigint", VEX_ATTR_BIGINT }, { "string", VEX_ATTR_STRING },
		{ "json", VEX_ATTR_JSON }, { "multi", VEX_ATTR_UINT32SET }, { "multi_64", VEX_ATTR_INT64SET } };

	const char * sSpelling = "";
	// Holds for a declaration that names no type.
	const char * sType = "int";
	const char * sBits = nullptr;
	const char * sDefault = nullptr;
	ForEachAttr ( dAttrs,
		[&] ( std::string_view sName, const char * sValue )
		{
			if ( sName == "name" )
				sSpelling = sValue;
			else if ( sName == "type" )
				sType = sValue;
			else if ( sName == "bits" )
				sBits = sValue;
			else if ( sName == "default" )
				sDefault = sValue;
		} );
	const auto * pType = std::find_if (
		std::begin ( TYPES ), std::end ( TYPES ), [&] ( const auto & tType ) { return tType.m_sName == sType; } );
	if ( pType == std::end ( TYPES ) )
		return Error ( "unknown column type '%s'", sType );
	AddSpelling ( sSpelling, false, true );
	CVexColumnInfo tAttr ( sSpelling, pType->m_eType );
	if ( sBits )
		vexSetBitCount (
			tAttr, strtol ( sBits, nullptr, 10 ), vexFormat ( "source '%s': ", m_tSchema.GetName () ).cstr () );
	AddColumn ( std::move ( tAttr ), sDefault );
}

void Xmlpipe2Parser_c::AddColumn ( CVexColumnInfo tAttr, const char * sDefault )
{
	CVexString sError;
	// Adds an entry even when sDefault is null, because GetDefault looks defaults up by the number
	// of the attribute.
	if ( vexAddStreamAttr ( m_tSchema, std::move ( tAttr ), sError ) )
		m_dDefaultAttrs.Add ( sDefault );
	else
		Error ( "%s", sError.cstr () );
}
