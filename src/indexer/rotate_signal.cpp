#include "indexer/rotate_signal.h"

#include "base/log.h"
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
		vexWarn ( "failed to open pid_file '%s'.", sPidFile );
		return 0;
	}
	// a number that is cut to fit could name another process
	int64_t iPid = 0;
	if ( fscanf ( fp, "%" SCNd64, &iPid ) != 1 || iPid <= 0 || iPid > INT_MAX )
	{
		vexWarn ( "failed to scanf pid from pid_file '%s'.", sPidFile );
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
		vexWarn ( "'lookupd' section not found in config file." );
		return false;
	}
	if ( !pLookupd->Exists ( "pid_file" ) )
	{
		vexWarn ( "'pid_file' parameter not found in 'lookupd' config section." );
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
	case EPERM: vexWarn ( "access denied to PID %d.", iPid ); break;
	case ESRCH: vexWarn ( "no process found by PID %d.", iPid ); break;
	default: vexWarn ( "kill() error: %s.", strerrorm ( errno ) );
	}
	return false;
}
