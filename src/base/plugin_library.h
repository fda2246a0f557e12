// A shared library with plugins. Only the registry in plugin_registry.cpp uses it.

#pragma once

#include "base/plugin_host.h"

class PluginLib_c : public IVexRefcountedMT
{
public:
	int m_iPlugins = 0; ///< registered ones

	PluginLib_c ( void * pHandle, const char * sName );
	~PluginLib_c () override;

	/// Lower-cased: the key of the library.
	const CVexString & GetName () const { return m_sName; }
	const CVexString & GetFileName () const { return m_sFileName; }
	void * GetHandle () const { return m_pHandle; }

private:
	void * m_pHandle;
	CVexString m_sFileName;
	CVexString m_sName;
};

/// With bReload the file is opened under another name, since the loader gives an open library back by its name.
PluginLib_c * LoadPluginLibrary ( const CVexString & sDir, const char * sLib, CVexString & sError, bool bReload );
bool PluginLoadSymbols ( PluginDesc_c & tDesc, const char * sName, CVexString & sError );
