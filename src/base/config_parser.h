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
	class LineSource_c;
	class Syntax_c;

	CVexString m_sFileName;
	int m_iLine = 0;
	CVexString m_sSectionType;
	CVexString m_sSectionName;
	VexStrHash_T<CVexVariant *> m_hLastValues; ///< of the keys that the section itself has
	CVexString m_sError;					   ///< the parse has failed as soon as this is not empty
	int m_iWarnings = 0;

	/// Returns the column at which the parse ended.
	int ParseLines ( LineSource_c & tSource );
	/// For a file that is a program.
	void ParseOutput ( const char * sCommand );
	CVexConfigSection & GetSection ();
	bool AddSection ( const char * sType, const char * sName );
	bool Inherit ( const char * sParent );
	void AddKey ( const char * sKey, std::string_view sValue );
	bool ValidateKey ( const char * sKey );
	/// False once enough warnings were shown.
	bool Warn ();
	bool Fail ( const char * sFmt, ... ) __attribute__ ( ( format ( printf, 2, 3 ) ) );
};

/// Parses the given file, or the default one for null, and dies when it cannot be used. Returns the path.
CVexString vexLoadConfig ( const char * sOptConfig, bool bQuiet, CVexConfigParser & tParser );
