// The program "indexer": builds the indexes of its configuration, merges two of them, or lists frequent words.

#include "base/config_parser.h"
#include "base/crash_report.h"
#include "base/io_throttle.h"
#include "base/leftovers.h"
#include "base/log.h"
#include "base/utf8_text.h"
#include "base/wildcard.h"
#include "indexer/build_index.h"
#include "indexer/command_line.h"
#include "indexer/crash_handler.h"
#include "indexer/merge_indexes.h"
#include "indexer/rotate_signal.h"
#include "indexer/terminal_report.h"
#include "indexer/tool_settings.h"
#include "text/charset_parser.h"
#include "text/common_settings.h"
#include "text/dictionary/dictionary.h"

#include <cerrno>
#include <clocale>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

enum ExitStatus_e
{
	EXIT_OK = 0,
	EXIT_ERROR = 1,
	EXIT_NOT_ROTATED = 2
};

/// Between two signals to the server that there are new indexes, in microseconds.
static constexpr int64_t MIN_ROTATE_INTERVAL = 100000;

/// Set once an index waits for the server.
static const CVexConfig * g_pWaiting = nullptr;

/// Also an error that ends the run must neither leave files behind nor keep the indexes that are done from the server.
static bool CleanUpOnDeath ( const char * )
{
	vexDeleteLeftovers ();
	if ( const CVexConfig * pConfig = std::exchange ( g_pWaiting, nullptr ) )
		SendRotate ( *pConfig, true );
	return true;
}

namespace
{
struct Result_t
{
	int m_iDone = 0;
	int m_iFailed = 0;
};
} // namespace

/// A file that is opened while a standard stream is closed takes its number, and then all that is printed.
static void OpenStandardStreams ()
{
	int iFD;
	do
		iFD = open ( "/dev/null", O_RDWR );
	while ( iFD >= 0 && iFD <= STDERR_FILENO );
	if ( iFD >= 0 )
		close ( iFD );
}

static FILE * OpenDumpRows ( const CommandLine_t & tArgs )
{
	if ( !tArgs.m_sDumpRows || tArgs.m_bMerge )
		return nullptr;
	FILE * fp = fopen ( tArgs.m_sDumpRows, "wb+" );
	if ( !fp )
		vexDie ( "failed to open %s: %s", tArgs.m_sDumpRows, strerrorm ( errno ) );
	return fp;
}

/// A pattern that fits no index stays, and is reported as any name without one.
static void ExpandPatterns ( CommandLine_t & tArgs, const CVexConfigType & hIndexes )
{
	vex::Vector_T<bool> dFits ( tArgs.m_dPatterns.GetLength () );
	dFits.Fill ( false );
	for ( const auto & tIndex : hIndexes )
	{
		bool bMeant = false;
		for ( int i = 0; i < dFits.GetLength (); i++ )
			if ( vexWildcardMatch ( tIndex.m_tKey.cstr (), tArgs.m_dPatterns[i] ) )
				bMeant = dFits[i] = true;
		if ( bMeant )
			tArgs.m_dIndexes.Add ( tIndex.m_tKey.cstr () );
	}
	for ( int i = 0; i < dFits.GetLength (); i++ )
		if ( !dFits[i] )
			tArgs.m_dIndexes.Add ( tArgs.m_dPatterns[i] );
}

static Result_t MergeTwo ( const CommandLine_t & tArgs, const CVexConfigType & hIndexes )
{
	if ( tArgs.m_dIndexes.GetLength () != 2 )
		vexDie ( "there must be 2 indexes to merge specified" );
	const CVexConfigSection * pDst = hIndexes ( tArgs.m_dIndexes[0] );
	const CVexConfigSection * pSrc = hIndexes ( tArgs.m_dIndexes[1] );
	if ( !pDst )
		vexDie ( "no merge destination index '%s'", tArgs.m_dIndexes[0] );
	if ( !pSrc )
		vexDie ( "no merge source index '%s'", tArgs.m_dIndexes[1] );
	bool bMerged = DoMerge ( { tArgs.m_dIndexes[0], *pDst }, { tArgs.m_dIndexes[1], *pSrc }, tArgs.m_dMergeDstFilters,
		tArgs.m_bMergeKillLists );
	return { bMerged, !bMerged };
}

static Result_t BuildIndexes ( const CommandLine_t & tArgs, const CVexConfig & hConf )
{
	const CVexConfigType & hIndexes = *hConf ( "index" );
	const CVexConfigType & hSources = *hConf ( "source" );
	FILE * fpDumpRows = OpenDumpRows ( tArgs );
	int64_t iLastRotate = vexMicroTimer ();
	Result_t tResult;
	// with --all these are no fault, unless there is nothing else
	bool bReportSkipped = true;
	if ( g_tTool.m_bQuiet && tArgs.m_bAll )
		for ( const auto & tIndex : hIndexes )
			bReportSkipped &= !IsBuilt ( tIndex.m_tValue );
	const auto fnBuild = [&] ( const CVexConfigSection & hIndex, const char * sName )
	{
		if ( !IsBuilt ( hIndex ) )
		{
			if ( bReportSkipped )
				printf ( "skipping non-plain index '%s'...\n", sName );
			return false;
		}
		if ( !DoIndex ( hIndex, sName, hSources, tArgs.m_bVerbose, fpDumpRows ) )
			return false;
		tResult.m_iDone++;
		if ( g_tTool.m_bRotate && g_tTool.m_bSendHUP )
			g_pWaiting = &hConf;
		if ( g_tTool.m_bSendHUP && vexMicroTimer () - iLastRotate > MIN_ROTATE_INTERVAL && SendRotate ( hConf, false ) )
			iLastRotate = vexMicroTimer ();
		return true;
	};

	// with --all, scripts expect success when any index was built
	if ( tArgs.m_bAll )
		for ( const auto & tIndex : hIndexes )
			fnBuild ( tIndex.m_tValue, tIndex.m_tKey.cstr () );
	else
		for ( const char * sName : tArgs.m_dIndexes )
			if ( const CVexConfigSection * pIndex = hIndexes ( sName ) )
				tResult.m_iFailed += !fnBuild ( *pIndex, sName );
			else
				vexWarn ( "no such index '%s', skipping.", sName );
	if ( fpDumpRows && fclose ( fpDumpRows ) )
		vexWarn ( "failed to write %s: %s", tArgs.m_sDumpRows, strerrorm ( errno ) );
	return tResult;
}

/// The configuration stays for the whole run: much points into it.
static Result_t Run ( CommandLine_t & tArgs, CVexConfigParser & tParser )
{
	CVexString sError;
	if ( !vexInitCharsetAliasTable ( sError ) )
		vexDie ( "failed to init charset alias table: %s", sError.cstr () );

	CVexString sConfig = vexLoadConfig ( tArgs.m_sConfig, g_tTool.m_bQuiet, tParser );
	const CVexConfig & hConf = tParser.m_tConfig;
	if ( !hConf.Exists ( "source" ) )
		vexDie ( "no indexes found in config file '%s'", sConfig.cstr () );
	vexCheckDuplicatePaths ( hConf );
	if ( const CVexConfigSection * pIndexer = vexGetSection ( hConf, "indexer" ) )
		ConfigureTool ( *pIndexer );
	vexConfigureCommon ( hConf );
	ExpandPatterns ( tArgs, *hConf ( "index" ) );

	vexInitIOStats ();
	CVexIOStats tIOStats;
	tIOStats.Start ();
	Result_t tResult = tArgs.m_bMerge ? MergeTwo ( tArgs, *hConf ( "index" ) ) : BuildIndexes ( tArgs, hConf );
	vexShutdownWordforms ();
	if ( !g_tTool.m_bQuiet )
	{
		ReportIOStats ( "reads", tIOStats.m_iReadOps, tIOStats.m_iReadTime, tIOStats.m_iReadBytes );
		ReportIOStats ( "writes", tIOStats.m_iWriteOps, tIOStats.m_iWriteTime, tIOStats.m_iWriteBytes );
	}
	tIOStats.Stop ();
	vexDoneIOStats ();
	return tResult;
}

int main ( int iArgs, char ** ppArgs )
{
	OpenStandardStreams ();
	vexBacktraceSetBinaryName ( ppArgs[0] );
	SetSignalHandlers (); // the first line may find that nobody reads it
	// in a file or a pipe, too, errors must be there when a later index crashes or the run is killed
	setvbuf ( stdout, nullptr, _IOLBF, 0 );
	// a caller that ignores it passes that on, and then commands end without a status
	signal ( SIGCHLD, SIG_DFL );
	// database drivers may set the locale of the process, by which letters and numbers would be read differently
	uselocale ( newlocale ( LC_ALL_MASK, "C", nullptr ) );
	CommandLine_t tArgs;
	const char * sUnknown = tArgs.Parse ( iArgs, ppArgs );
	if ( !g_tTool.m_bQuiet || tArgs.m_bHelp || tArgs.m_bVersion )
		PrintBanner ();
	if ( tArgs.m_bHelp || ( iArgs < 2 && !sUnknown ) )
		PrintHelp ();
	if ( tArgs.m_bHelp || tArgs.m_bVersion )
		return EXIT_OK;
	if ( iArgs < 2 )
		return EXIT_ERROR;
	if ( sUnknown )
	{
		printf ( "ERROR: malformed or unknown option near '%s'.\n", sUnknown );
		return EXIT_ERROR;
	}
	if ( !tArgs.m_bMerge && !tArgs.m_bAll && tArgs.m_dIndexes.IsEmpty () && tArgs.m_dPatterns.IsEmpty () )
	{
		printf ( "ERROR: nothing to do.\n" );
		return EXIT_ERROR;
	}
	if ( !isatty ( fileno ( stdout ) ) )
		g_tTool.m_bProgress = false;
	vexSetDieCallback ( CleanUpOnDeath );

	CVexConfigParser tParser;
	Result_t tResult = Run ( tArgs, tParser );

	// also when another index failed: a finished one must not wait unseen
	bool bRotated = true;
	g_pWaiting = nullptr;
	if ( tResult.m_iDone && g_tTool.m_bRotate && g_tTool.m_bSendHUP && !SendRotate ( tParser.m_tConfig, true ) )
	{
		vexWarn ( "indices NOT rotated." );
		bRotated = false;
	}
	if ( !tResult.m_iDone || tResult.m_iFailed )
		return EXIT_ERROR;
	return bRotated ? EXIT_OK : EXIT_NOT_ROTATED;
}
