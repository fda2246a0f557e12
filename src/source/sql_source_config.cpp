/*
 * Turns one source section of the configuration into the parameters of an SQL source.
 * SqlParamsConfigure checks the required keys before it copies anything, then takes the plain
 * settings, then the attributes and joined fields, and compares the attribute names once their
 * list is complete. A failure prints its reason and returns false. The parameters may be partly
 * filled by then, so a caller must not go on with them.
 */
#include "source/sql_source_config.h"

#include "base/log.h"
#include "source/attr_declaration.h"
#include "source/source_limits.h"

#include <cstdio>

static bool CheckKey ( const CVexConfigSection & hSource, const char * sKey, const char * sSourceName )
{
	if ( hSource.Exists ( sKey ) )
		return true;
	printf ( "ERROR: key '%s' not found in source '%s'\n", sKey, sSourceName );
	return false;
}

// The values of a repeated key form a chain through m_pNext, which is followed in its order. For
// an absent key the loop starts with null and the callback is never called.
template <typename FN> static void ForEachValue ( const CVexConfigSection & hSource, const char * sKey, FN && fnApply )
{
	for ( const CVexVariant * pValue = hSource ( sKey ); pValue; pValue = pValue->m_pNext.get () )
		fnApply ( pValue->m_sValue );
}

static vex::Vector_T<CVexString> GetValues ( const CVexConfigSection & hSource, const char * sKey )
{
	vex::Vector_T<CVexString> dValues;
	ForEachValue ( hSource, sKey, [&] ( const CVexString & sValue ) { dValues.Add ( sValue ); } );
	return dValues;
}

static bool ConfigureAttrs (
	CVexSourceParams_SQL & tParams, const CVexConfigSection & hSource, const char * sSourceName )
{
	// Attributes are collected key by key, so their order follows this table first and the section
	// second: an sql_attr_uint precedes an sql_attr_bool even if the section has them the other
	// way round.
	static constexpr struct
	{
		const char * m_sKey;
		EVexAttr m_eType;
		bool m_bIndexed;
	} dKeys[] = {
		{ "sql_attr_uint", VEX_ATTR_INTEGER, false },
		{ "sql_attr_timestamp", VEX_ATTR_TIMESTAMP, false },
		{ "sql_attr_bool", VEX_ATTR_BOOL, false },
		{ "sql_attr_float", VEX_ATTR_FLOAT, false },
		{ "sql_attr_bigint", VEX_ATTR_BIGINT, false },
		{ "sql_attr_string", VEX_ATTR_STRING, false },
		{ "sql_attr_json", VEX_ATTR_JSON, false },
		{ "sql_field_string", VEX_ATTR_STRING, true },
	};
	const CVexString sWarnPrefix = vexFormat ( "source '%s': ", sSourceName );
	for ( const auto & tKey : dKeys )
		ForEachValue ( hSource, tKey.m_sKey,
			[&] ( const CVexString & sValue )
			{
				tParams.m_dAttrs.Add ( vexParseAttr ( sValue, tKey.m_eType, sWarnPrefix.cstr () ) );
				tParams.m_dAttrs.Last ().m_bIndexed = tKey.m_bIndexed;
			} );

	bool bOk = true;
	// The new entry is added within the arguments behind the &&, so after the first failure
	// nothing more is added or parsed.
	ForEachValue ( hSource, "sql_attr_multi",
		[&] ( const CVexString & sValue )
		{ bOk = bOk && ParseMultiAttr ( sValue.cstr (), tParams.m_dAttrs.Add ( CVexColumnInfo () ), sSourceName ); } );
	ForEachValue ( hSource, "sql_joined_field",
		[&] ( const CVexString & sValue )
		{
			bOk = bOk &&
				  ParseJoinedField ( sValue.cstr (), tParams.m_dJoinedFields.Add ( CVexJoinedField () ), sSourceName );
		} );
	return bOk;
}

// Multi-value attributes are in the same list, so a clash between one of them and a plain
// attribute is found too. Names of joined fields are not compared.
static bool CheckDuplicates ( const vex::Vector_T<CVexColumnInfo> & dAttrs )
{
	for ( int64_t i = 0; i < dAttrs.GetLength (); i++ )
		for ( int64_t j = i + 1; j < dAttrs.GetLength (); j++ )
			if ( dAttrs[i].m_sName == dAttrs[j].m_sName )
			{
				printf ( "ERROR: duplicate attribute name: %s\n", dAttrs[i].m_sName.cstr () );
				return false;
			}
	return true;
}

bool SqlParamsConfigure ( CVexSourceParams_SQL & tParams, const CVexConfigSection & hSource, const char * sSourceName )
{
	// With odbc_dsn the login keys are optional, since the DSN can describe the connection. The
	// main query is required either way.
	if ( !hSource.Exists ( "odbc_dsn" ) )
		for ( const char * sKey : { "sql_host", "sql_user", "sql_pass", "sql_db" } )
			if ( !CheckKey ( hSource, sKey, sSourceName ) )
				return false;
	if ( !CheckKey ( hSource, "sql_query", sSourceName ) )
		return false;

	tParams.m_sHost = hSource.GetStr ( "sql_host" );
	tParams.m_sUser = hSource.GetStr ( "sql_user" );
	tParams.m_sPass = hSource.GetStr ( "sql_pass" );
	tParams.m_sDB = hSource.GetStr ( "sql_db" );
	// A port of 0 counts as absent and keeps the value that tParams came with.
	if ( int iPort = hSource.GetInt ( "sql_port" ) )
		tParams.m_iPort = iPort;

	tParams.m_sQuery = hSource.GetStr ( "sql_query" );
	tParams.m_dQueryPre = GetValues ( hSource, "sql_query_pre" );
	tParams.m_dQueryPost = GetValues ( hSource, "sql_query_post" );
	tParams.m_sQueryRange = hSource.GetStr ( "sql_query_range" );
	tParams.m_dQueryPostIndex = GetValues ( hSource, "sql_query_post_index" );
	// The 64-bit value is taken because a step may exceed 32 bits. Without the key the default of
	// 1024 stays.
	if ( const CVexVariant * pStep = hSource ( "sql_range_step" ) )
		tParams.m_iRangeStep = pStep->m_i64Value;
	tParams.m_sQueryKilllist = hSource.GetStr ( "sql_query_killlist" );
	tParams.m_sHookConnect = hSource.GetStr ( "hook_connect" );
	tParams.m_sHookQueryRange = hSource.GetStr ( "hook_query_range" );
	tParams.m_sHookPostIndex = hSource.GetStr ( "hook_post_index" );
	tParams.m_iRangedThrottle = hSource.GetInt ( "sql_ranged_throttle" );
	tParams.m_dFileFields = GetValues ( hSource, "sql_file_field" );
	// These come from the global limits, not from the section, and are copied, so a later change
	// there does not reach this source.
	tParams.m_iMaxFileBufferSize = g_tSourceLimits.m_iMaxFileFieldBuffer;
	tParams.m_eOnFileFieldError = g_tSourceLimits.m_eOnFileFieldError;
	tParams.m_bPrintQueries = g_tSourceLimits.m_bPrintQueries;

	if ( hSource.Exists ( "unpack_zlib" ) || hSource.Exists ( "unpack_mysqlcompress" ) )
	{
		printf ( "ERROR: source '%s': unpack is not supported, rebuild with zlib\n", sSourceName );
		return false;
	}
	if ( !ConfigureAttrs ( tParams, hSource, sSourceName ) || !CheckDuplicates ( tParams.m_dAttrs ) )
		return false;
	if ( tParams.m_iRangedThrottle < 0 )
	{
		vexWarn ( "sql_ranged_throttle must not be negative; throttling disabled" );
		tParams.m_iRangedThrottle = 0;
	}
	return true;
}
