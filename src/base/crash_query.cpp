/*
 * Passes calls on to the handlers given to CrashQuerySetupHandlers. Until they are installed,
 * setting a record does nothing and reading one gives an empty record, so callers need not check
 * whether records are kept.
 */
#include "base/crash_query.h"

static void ( *g_fnSetTop ) ( CrashQuery_t * ) = nullptr;
static CrashQuery_t ( *g_fnGet ) () = nullptr;
static void ( *g_fnSet ) ( const CrashQuery_t & ) = nullptr;

void CrashQuerySetupHandlers (
	void ( *fnSetTop ) ( CrashQuery_t * ), CrashQuery_t ( *fnGet ) (), void ( *fnSet ) ( const CrashQuery_t & ) )
{
	g_fnSetTop = fnSetTop;
	g_fnGet = fnGet;
	g_fnSet = fnSet;
}

void CrashQuerySetTop ( CrashQuery_t * pQuery )
{
	if ( g_fnSetTop )
		g_fnSetTop ( pQuery );
}

CrashQuery_t CrashQueryGet ()
{
	return g_fnGet ? g_fnGet () : CrashQuery_t ();
}

void CrashQuerySet ( const CrashQuery_t & tQuery )
{
	if ( g_fnSet )
		g_fnSet ( tQuery );
}
