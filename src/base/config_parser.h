// Reads a configuration file, or the output of the program that its first line names.

#pragma once

#include "base/config_value.h"
#include "base/vector.h"

class CVexConfigParser
{
public:
	CVexConfig m_tConfig;

	/// Parses the text, or the named file when there is none. Problems are printed with their file, line and column.
	[[nodiscard]] bool Parse ( const char * sFileName, const char * sText = nullptr );
	/// The same, and a failure leaves the configuration as it was.
	[[nodiscard]] bool ReParse ( const char * sFileName, const char * sText = nullptr );

private:
	CVexString m_sFileName;
	int m_iLine = 0;
	CVexString m_sSectionType;
	CVexString m_sSectionName;
	char m_sError[1024] = "";
	int m_iWarnings = 0;

	bool IsPlainSection ( const char * sType ) const;
	bool IsNamedSection ( const char * sType ) const;
	bool AddSection ( const char * sType, const char * sName );
	void AddKey ( const char * sKey, char * sValue );
	bool ValidateKey ( const char * sKey );
	char * GetBufferString ( char * sBuffer, int iMax, const char *& sSource );
};

/// Parses the given file, or the default one for null, and dies when it cannot be used. Returns the path.
CVexString vexLoadConfig ( const char * sOptConfig, bool bQuiet, CVexConfigParser & tParser );
