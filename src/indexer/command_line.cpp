/*
 * Turns the arguments into a CommandLine_t and, for settings used elsewhere in the tool, into
 * globals such as g_tTool and g_eLogLevel. Parse walks the list and ParseOption answers how many
 * arguments each option takes, where 0 stops the walk. Options with values are tried first, then
 * names of indexes, and simple switches go to the table in ParseFlag. Names are kept as pointers
 * into the argument array, which must outlive the object.
 */
#include "indexer/command_line.h"

#include "base/file.h"
#include "base/log.h"
#include "base/utilities.h"
#include "indexer/tool_settings.h"
#include "source/source_limits.h"

#include <cstdlib>
#include <cstring>
#include <strings.h>

static bool Is ( const char * sArg, const char * sName )
{
	return !strcasecmp ( sArg, sName );
}

static bool Begins ( const char * sArg, const char * sPrefix )
{
	return !strncmp ( sArg, sPrefix, strlen ( sPrefix ) );
}

/// Document ids use all 64 bits, other values have a sign.
static bool ParseBound ( const CVexString & sAttr, const char * sText, int64_t & iValue )
{
	char * pEnd;
	// An id above the signed range keeps its bits: 18446744073709551615 is stored as -1.
	iValue = sAttr == "@id" ? int64_t ( strtoull ( sText, &pEnd, 10 ) ) : strtoll ( sText, &pEnd, 10 );
	// Refuses an empty text and trailing characters, as in "2x".
	return *sText && !*pEnd;
}

bool CommandLine_t::AddMergeRange ( char ** ppArgs )
{
	CVexFilterSettings tFilter;
	tFilter.m_eType = FILTER_INTRANGE;
	tFilter.m_sAttrName = ppArgs[0];
	// a bound misread as 0 could drop every document
	if ( !ParseBound ( tFilter.m_sAttrName, ppArgs[1], tFilter.m_iMinValue ) ||
		 !ParseBound ( tFilter.m_sAttrName, ppArgs[2], tFilter.m_iMaxValue ) )
		return false;
	m_dMergeDstFilters.Add ( tFilter );
	return true;
}

int CommandLine_t::ParseVerbose ( int iLeft, char ** ppArgs )
{
	static constexpr struct
	{
		const char * m_sName;
		EVexLogLevel m_eLevel;
	} dLevels[] = { { "debug", VEX_LOG_DEBUG }, { "debugv", VEX_LOG_DEBUGV }, { "debugvv", VEX_LOG_DEBUGVV } };

	m_bVerbose = true;
	// as the last argument the word is the name of an index
	if ( iLeft > 1 )
		for ( const auto & tLevel : dLevels )
			if ( !strcmp ( ppArgs[1], tLevel.m_sName ) )
			{
				g_eLogLevel = tLevel.m_eLevel;
				return 2;
			}
	return 1;
}

void CommandLine_t::ParseKeepAttrs ( const char * sArg )
{
	static constexpr char PATH[] = "--keep-attrs=";
	static constexpr char NAMES[] = "--keep-attrs-names=";
	g_tTool.m_bKeepAttrs = true;
	if ( Begins ( sArg, PATH ) )
		g_tTool.m_sKeepAttrsPath = sArg + strlen ( PATH );
	else if ( Begins ( sArg, NAMES ) )
		vexSplit ( g_tTool.m_dKeepAttrs, sArg + strlen ( NAMES ), "," );
}

int CommandLine_t::ParseFlag ( const char * sArg )
{
	const struct
	{
		const char * m_sName;
		bool & m_bFlag;
		bool m_bValue;
	} dFlags[] = {
		{ "--rotate", g_tTool.m_bRotate, true },
		{ "--sighup-each", g_tTool.m_bRotateEach, true },
		{ "--nohup", g_tTool.m_bSendHUP, false },
		{ "--buildfreqs", g_tTool.m_bBuildFreqs, true },
		{ "--quiet", g_tTool.m_bQuiet, true },
		{ "--noprogress", g_tTool.m_bProgress, false },
		{ "--all", m_bAll, true },
		{ "--merge-killlists", m_bMergeKillLists, true },
		{ "--merge-klists", m_bMergeKillLists, true },
		{ "--print-queries", g_tSourceLimits.m_bPrintQueries, true },
		{ "-h", m_bHelp, true },
		{ "--help", m_bHelp, true },
		{ "-v", m_bVersion, true },
	};
	for ( const auto & tFlag : dFlags )
		if ( Is ( sArg, tFlag.m_sName ) )
		{
			// The table is const, but m_bFlag is a reference, so this writes to the real setting.
			tFlag.m_bFlag = tFlag.m_bValue;
			return 1;
		}
	return 0;
}

int CommandLine_t::ParseOption ( int iLeft, char ** ppArgs )
{
	const char * sArg = *ppArgs;
	// iLeft counts the arguments after this one. An option that lacks its values falls through to
	// ParseFlag, which does not know it and returns 0.
	if ( ( !strcmp ( sArg, "--config" ) || !strcmp ( sArg, "-c" ) ) && iLeft >= 1 )
	{
		m_sConfig = ppArgs[1];
		if ( !vexIsReadable ( m_sConfig ) )
			vexDie ( "config file '%s' does not exist or is not readable", m_sConfig );
		return 2;
	}
	if ( Is ( sArg, "--merge" ) && iLeft >= 2 )
	{
		m_dIndexes.Add ( ppArgs[1] );
		m_dIndexes.Add ( ppArgs[2] );
		m_bMerge = true;
		return 3;
	}
	// Accepted only after --merge. It takes itself and three values, hence 4.
	if ( Is ( sArg, "--merge-dst-range" ) && m_bMerge && iLeft >= 3 )
		return AddMergeRange ( ppArgs + 1 ) ? 4 : 0;
	if ( Is ( sArg, "--buildstops" ) && iLeft >= 2 )
	{
		g_tTool.m_sBuildStops = ppArgs[1];
		g_tTool.m_iTopStops = atoi ( ppArgs[2] );
		// atoi gives 0 for text that is no number, so that is refused too.
		return g_tTool.m_iTopStops > 0 ? 3 : 0;
	}
	if ( Is ( sArg, "--verbose" ) )
		return ParseVerbose ( iLeft, ppArgs );
	if ( Is ( sArg, "--dump-rows" ) && iLeft >= 1 )
	{
		m_sDumpRows = ppArgs[1];
		return 2;
	}
	if ( Begins ( sArg, "--keep-attrs" ) )
	{
		ParseKeepAttrs ( sArg );
		return 1;
	}
	// The test of *sArg matters: strchr also finds the terminating zero, so an empty argument
	// would pass as a name.
	if ( isalnum ( uint8_t ( *sArg ) ) || ( *sArg && strchr ( "%*?_", *sArg ) ) )
	{
		( strpbrk ( sArg, "%*?" ) ? m_dPatterns : m_dIndexes ).Add ( sArg );
		return 1;
	}
	return ParseFlag ( sArg );
}

const char * CommandLine_t::Parse ( int iArgs, char ** ppArgs )
{
	// Help and version end the walk, so later arguments are not even checked.
	for ( int i = 1; i < iArgs && !m_bHelp && !m_bVersion; )
	{
		int iTaken = ParseOption ( iArgs - i - 1, ppArgs + i );
		if ( !iTaken )
			return ppArgs[i];
		i += iTaken;
	}
	return nullptr;
}
