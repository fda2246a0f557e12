/*
 * Picks a function by the "type" of a configuration section and lets it make the data source. The
 * SQL types fill a parameter struct from the section and pass it to the factory of their driver.
 * The pipe types first start the shell command of the section and pass its open output on. A step
 * that fails returns null up to the caller of SpawnSource, and the messages of this code go to
 * standard output.
 */
#include "source/spawn_source.h"

#include "source/odbc_source.h"
#include "source/pgsql_source.h"
#include "source/source_limits.h"
#include "source/sql_source_config.h"
#include "source/svpipe_source.h"
#include "source/xmlpipe2_source.h"

static CVexSource * SpawnSourcePgSQL ( const CVexConfigSection & hSource, const char * sSourceName )
{
	CVexSourceParams_PgSQL tParams;
	if ( !SqlParamsConfigure ( tParams, hSource, sSourceName ) )
		return nullptr;
	tParams.m_sClientEncoding = hSource.GetStr ( "sql_client_encoding" );
	return vexCreateSourcePgSQL ( tParams, sSourceName );
}

// Serves both types, since they share their keys and the parameter struct. Only the factory and
// the Windows login differ.
static CVexSource * SpawnOdbc ( const CVexConfigSection & hSource, const char * sSourceName, bool bMSSQL )
{
	CVexSourceParams_ODBC tParams;
	if ( !SqlParamsConfigure ( tParams, hSource, sSourceName ) )
		return nullptr;
	tParams.m_sOdbcDSN = hSource.GetStr ( "odbc_dsn" );
	tParams.m_sColBuffers = hSource.GetStr ( "sql_column_buffers" );
	// The left side decides first, so a plain odbc section never has mssql_winauth looked up and
	// keeps false here.
	tParams.m_bWinAuth = bMSSQL && hSource.GetInt ( "mssql_winauth" ) != 0;

	CVexString sError;
	CVexSource * pSource = bMSSQL ? vexCreateSourceMSSQL ( tParams, sSourceName, sError )
								  : vexCreateSourceODBC ( tParams, sSourceName, sError );
	if ( !pSource )
		printf ( "ERROR: source '%s': %s\n", sSourceName, sError.cstr () );
	return pSource;
}

static CVexSource * SpawnSourceODBC ( const CVexConfigSection & hSource, const char * sSourceName )
{
	return SpawnOdbc ( hSource, sSourceName, false );
}

static CVexSource * SpawnSourceMSSQL ( const CVexConfigSection & hSource, const char * sSourceName )
{
	return SpawnOdbc ( hSource, sSourceName, true );
}

/// Starts the command of a stream source.
static FILE * OpenPipe ( const CVexConfigSection & hSource, const char * sSourceName, const char * sType )
{
	// The type "csvpipe" gives the key "csvpipe_command".
	CVexString sKey = vexFormat ( "%s_command", sType );
	if ( !hSource.Exists ( sKey.cstr () ) )
	{
		printf ( "ERROR: key '%s' not found in source '%s'\n", sKey.cstr (), sSourceName );
		return nullptr;
	}
	const char * sCommand = hSource.GetStr ( sKey.cstr () );
	// popen starts a shell, so a misspelled command still gives a pipe, one that ends without
	// data. Null means that the pipe or the process could not be made.
	FILE * pPipe = popen ( sCommand, "r" );
	if ( !pPipe )
		printf ( "ERROR: %s: failed to popen '%s'\n", sType, sCommand );
	return pPipe;
}

static CVexSource * SpawnSourceXMLPipe ( const CVexConfigSection & hSource, const char * sSourceName )
{
	// The type is called xmlpipe2, but its command stands under xmlpipe_command, without the 2.
	FILE * pPipe = OpenPipe ( hSource, sSourceName, "xmlpipe" );
	if ( !pPipe )
		return nullptr;
	CVexString sError;
	CVexSource * pSource =
		vexCreateSourceXmlpipe2 ( hSource, pPipe, sSourceName, g_tSourceLimits.m_iMaxXmlpipe2Field, sError );
	if ( !pSource )
		printf ( "ERROR: xmlpipe: %s\n", sError.cstr () );
	return pSource;
}

static CVexSource * SpawnSourceTSVPipe ( const CVexConfigSection & hSource, const char * sSourceName )
{
	FILE * pPipe = OpenPipe ( hSource, sSourceName, "tsvpipe" );
	return pPipe ? vexCreateSourceTSVpipe ( hSource, pPipe, sSourceName ) : nullptr;
}

static CVexSource * SpawnSourceCSVPipe ( const CVexConfigSection & hSource, const char * sSourceName )
{
	FILE * pPipe = OpenPipe ( hSource, sSourceName, "csvpipe" );
	return pPipe ? vexCreateSourceCSVpipe ( hSource, pPipe, sSourceName ) : nullptr;
}

CVexSource * SpawnSource ( const CVexConfigSection & hSource, const char * sSourceName )
{
	// A new type needs a row here and a function of the same signature. The names are the values
	// that "type" may have.
	static constexpr struct
	{
		const char * m_sType;
		CVexSource * ( *m_fnSpawn ) ( const CVexConfigSection & hSource, const char * sSourceName );
	} dTypes[] = {
		{ "pgsql", SpawnSourcePgSQL },
		{ "odbc", SpawnSourceODBC },
		{ "mssql", SpawnSourceMSSQL },
		{ "xmlpipe2", SpawnSourceXMLPipe },
		{ "tsvpipe", SpawnSourceTSVPipe },
		{ "csvpipe", SpawnSourceCSVPipe },
	};
	// Asked first, so that a section without a type gets a message of its own instead of "unknown
	// type".
	if ( !hSource.Exists ( "type" ) )
	{
		printf ( "ERROR: source '%s': type not found; skipping.\n", sSourceName );
		return nullptr;
	}
	CVexString sSourceType ( hSource.GetStr ( "type" ) );
	for ( const auto & tType : dTypes )
		if ( sSourceType == tType.m_sType )
			return tType.m_fnSpawn ( hSource, sSourceName );
	printf ( "ERROR: source '%s': unknown type '%s'; skipping.\n", sSourceName, sSourceType.scstr () );
	return nullptr;
}
