/*
 * Turns a source section of the configuration into a source object that reads the output of a
 * command. SpawnSource() looks up the type in a table and calls its function, which starts the
 * command through OpenPipe() and hands the open pipe to the matching creator. Each failure found
 * here prints an error and returns null, so the caller must check the result.
 */
#include "indexer/spawn_source.h"

#include "base/format.h"
#include "indexer/svpipe_source.h"

/// Starts the command of a stream source.
static FILE * OpenPipe ( const CVexConfigSection & hSource, const char * sSourceName, const char * sType )
{
	// The type is also the prefix of the key: "tsvpipe" gives "tsvpipe_command".
	CVexString sKey = vexFormat ( "%s_command", sType );
	if ( !hSource.Exists ( sKey.cstr () ) )
	{
		printf ( "ERROR: key '%s' not found in source '%s'\n", sKey.cstr (), sSourceName );
		return nullptr;
	}
	const char * sCommand = hSource.GetStr ( sKey.cstr () );
	// The shell starts even for a command that doesn't exist, so such a mistake shows only when
	// the pipe is read or closed.
	FILE * pPipe = popen ( sCommand, "r" );
	if ( !pPipe )
		printf ( "ERROR: %s: failed to popen '%s'", sType, sCommand );
	return pPipe;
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
	// A new type needs a row here; the name must match the setting exactly.
	static constexpr struct
	{
		const char * m_sType;
		CVexSource * ( *m_fnSpawn ) ( const CVexConfigSection & hSource, const char * sSourceName );
	} dTypes[] = {
		{ "tsvpipe", SpawnSourceTSVPipe },
		{ "csvpipe", SpawnSourceCSVPipe },
	};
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
