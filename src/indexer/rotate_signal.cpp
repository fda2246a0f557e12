#include "indexer/rotate_signal.h"

#include "base/file.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "indexer/tool_settings.h"

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <climits>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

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

/// Whether that process is one like this, or this one.
static bool IsBuild ( int iPid )
{
	std::error_code tCode;
	return std::filesystem::equivalent ( "/proc/self/exe", vexFormat ( "/proc/%d/exe", iPid ).cstr (), tCode );
}

/// The number that a process has in its own container.
static int GetInnerPid ( int iPid )
{
	std::ifstream tStatus ( vexFormat ( "/proc/%d/status", iPid ).cstr () );
	for ( std::string sLine; std::getline ( tStatus, sLine ); )
		if ( sLine.starts_with ( "NSpid:" ) )
			return atoi ( sLine.c_str () + sLine.find_last_of ( '\t' ) + 1 );
	return iPid;
}

/// Who serves the index at that path, or builds it in place, by the number that he has here: 0 for a process in another
/// container or on another machine, -1 for nobody.
static int GetLockOwner ( const char * sPath )
{
	int iFD = open ( vexFormat ( "%s.vxl", sPath ).cstr (), O_RDONLY | O_CLOEXEC );
	struct flock tLock = {};
	tLock.l_type = F_WRLCK;
	tLock.l_whence = SEEK_SET;
	const bool bTaken = iFD >= 0 && !fcntl ( iFD, F_GETLK, &tLock ) && tLock.l_type != F_UNLCK;
	SafeClose ( iFD );
	return bTaken ? std::max ( tLock.l_pid, 0 ) : -1;
}

/// Whether that is the server's number in another container, and here nobody's or a stranger's, whom the signal would
/// end. The locks tell. We may even see the server's number here, but it gets no signal by that: a build in place has
/// such a lock as well, and most servers and builds are process 1 where they run.
static bool IsServerElsewhere ( const CVexConfig & hConf, int iPid )
{
	if ( IsBuild ( iPid ) )
		return true;
	bool bElsewhere = false;
	for ( const auto & tIndex : *hConf ( "index" ) )
	{
		const int iOwner = GetLockOwner ( tIndex.m_tValue.GetStr ( "path" ) );
		if ( iOwner == iPid )
			return false;
		bElsewhere |= !iOwner || ( iOwner > 0 && GetInnerPid ( iOwner ) == iPid );
	}
	return bElsewhere;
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
	if ( IsServerElsewhere ( hConf, iPid ) )
	{
		vexWarn ( "no server has PID %d here; it may run in another container.", iPid );
		return false;
	}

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
