#include "indexer/rotate_signal.h"

#include "base/utf8_text.h"
#include "indexer/tool_settings.h"

#include <cerrno>
#include <cinttypes>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstring>

/// The process id in the file, or 0 with a warning.
static int ReadPid ( const char * sPidFile )
{
	FILE * fp = fopen ( sPidFile, "r" );
	if ( !fp )
	{
		printf ( "WARNING: failed to open pid_file '%s'.\n", sPidFile );
		return 0;
	}
	// a number that is cut to fit could name another process
	int64_t iPid = 0;
	if ( fscanf ( fp, "%" SCNd64, &iPid ) != 1 || iPid <= 0 || iPid > INT_MAX )
	{
		printf ( "WARNING: failed to scanf pid from pid_file '%s'.\n", sPidFile );
		iPid = 0;
	}
	fclose ( fp );
	return int ( iPid );
}

bool SendRotate ( const CVexConfig & hConf, bool bForce )
{
	if ( !g_tTool.m_bRotate || ( !bForce && !g_tTool.m_bRotateEach ) )
		return false;

	const CVexConfigSection * pLookupd = vexGetSection ( hConf, "lookupd" );
	if ( !pLookupd )
	{
		printf ( "WARNING: 'lookupd' section not found in config file.\n" );
		return false;
	}
	if ( !pLookupd->Exists ( "pid_file" ) )
	{
		printf ( "WARNING: 'pid_file' parameter not found in 'lookupd' config section.\n" );
		return false;
	}
	int iPid = ReadPid ( pLookupd->GetStr ( "pid_file" ) );
	if ( !iPid )
		return false;

	if ( !kill ( iPid, SIGHUP ) )
	{
		if ( !g_tTool.m_bQuiet )
			printf ( "rotating indices: successfully sent SIGHUP to lookupd (pid=%d).\n", iPid );
		return true;
	}
	switch ( errno )
	{
	case EPERM: printf ( "WARNING: access denied to PID %d.\n", iPid ); break;
	case ESRCH: printf ( "WARNING: no process found by PID %d.\n", iPid ); break;
	default: printf ( "WARNING: kill() error: %s.\n", strerrorm ( errno ) );
	}
	return false;
}
