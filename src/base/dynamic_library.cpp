/*
 * Opens a shared library and fills the caller's slots with its symbols; a failed load is only
 * logged, and then shows as false from LoadSymbols().
 */
#include "base/dynamic_library.h"

#include "base/log.h"

#include <dlfcn.h>

CVexDynamicLibrary::CVexDynamicLibrary ( const char * sPath ) : m_pLibrary ( dlopen ( sPath, RTLD_NOW | RTLD_GLOBAL ) )
{
	if ( m_pLibrary )
		vexLogDebug ( "dlopen(%s)=%p", sPath, m_pLibrary );
	else
		vexLogDebug ( "dlopen(%s) failed", sPath );
}

CVexDynamicLibrary::~CVexDynamicLibrary ()
{
	if ( m_pLibrary )
		dlclose ( m_pLibrary );
}

bool CVexDynamicLibrary::LoadSymbols ( const char ** ppNames, void *** pppSlots, int iCount )
{
	// After one full success, later calls return true and leave their slots untouched.
	if ( !m_pLibrary || m_bReady )
		return m_bReady;
	for ( int i = 0; i < iCount; i++ )
	{
		*pppSlots[i] = dlsym ( m_pLibrary, ppNames[i] );
		if ( !*pppSlots[i] )
		{
			vexLogDebug ( "Symbol %s not found", ppNames[i] );
			return false;
		}
	}
	return m_bReady = true;
}
