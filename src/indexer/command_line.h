// The arguments of the program.

#pragma once

#include "index/filter_settings.h"

struct CommandLine_t
{
	const char * m_sConfig = nullptr; ///< null for the default file
	const char * m_sDumpRows = nullptr;
	bool m_bVerbose = false;
	bool m_bAll = false;
	bool m_bMerge = false;
	bool m_bMergeKillLists = false;
	vex::Vector_T<const char *> m_dIndexes;
	vex::Vector_T<const char *> m_dPatterns; ///< names with wildcards
	vex::Vector_T<CVexFilterSettings> m_dMergeDstFilters;

	bool m_bHelp = false;
	bool m_bVersion = false;

	/// Fills itself and the tool's settings. Returns the argument that it does not understand, or null.
	const char * Parse ( int iArgs, char ** ppArgs );

private:
	/// Returns the number of arguments that the option takes, itself included; 0 for none that it knows.
	int ParseOption ( int iLeft, char ** ppArgs );
	int ParseFlag ( const char * sArg );
	bool AddMergeRange ( char ** ppArgs );
	int ParseVerbose ( int iLeft, char ** ppArgs );
	void ParseKeepAttrs ( const char * sArg );
};

/// One line: product, version and build.
const char * GetProductLine ();
void PrintBanner ();
void PrintHelp ();
