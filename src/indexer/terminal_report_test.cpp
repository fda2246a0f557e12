/*
 * Checks the exact text of progress lines and I/O totals by capturing standard output. Show() sets
 * the global tool settings for one call and restores them, so the tests don't affect each other.
 */
#include "indexer/terminal_report.h"
#include "indexer/tool_settings.h"

#include <gtest/gtest.h>

namespace
{
std::string Show ( const CVexIndexProgress & tProgress, bool bPhaseEnd, bool bDisplay, bool bQuiet )
{
	const ToolSettings_t tBefore = g_tTool;
	g_tTool.m_bProgress = bDisplay;
	g_tTool.m_bQuiet = bQuiet;
	testing::internal::CaptureStdout ();
	ShowProgress ( &tProgress, bPhaseEnd );
	g_tTool = tBefore;
	return testing::internal::GetCapturedStdout ();
}
} // namespace

TEST ( TerminalReport, RedrawsTheLineOfARunningPhase )
{
	CVexIndexProgress tProgress;
	tProgress.m_iDocuments = 12345;
	tProgress.m_iBytes = 6789000;
	const std::string sText = "collected 12345 docs, 6.8 MB";
	EXPECT_EQ ( sText + "\r", Show ( tProgress, false, true, false ) );
	EXPECT_EQ ( sText + "\n", Show ( tProgress, true, true, false ) );
	EXPECT_EQ ( "", Show ( tProgress, false, false, false ) );
	EXPECT_EQ ( sText + "\n", Show ( tProgress, true, false, false ) );
	// Quiet wins over both the display and the end of a phase.
	EXPECT_EQ ( "", Show ( tProgress, true, true, true ) );
}

TEST ( TerminalReport, NamesThePhase )
{
	CVexIndexProgress tProgress;
	tProgress.m_iBytes = 1;
	tProgress.m_iBytesTotal = 3;
	tProgress.m_iAttrs = 2500000;
	tProgress.m_iAttrsTotal = 5000000;
	tProgress.m_iWords = 1250;
	// Counted in thousandths: 457 is shown as 45.7%.
	tProgress.m_iDone = 457;
	// In the order of the phase values, since the loop only increments the phase. The last value
	// has no name and falls back to its number.
	const char * const dTexts[] = { "collected 0 docs, 0.0 MB", "sorted 0.0 Mhits, 100.0% done",
		"collected 2500000 attr values", "sorted 2.5 Mvalues, 50.0% done", "merged 1.2 Kwords",
		"read 0.0 of 0.0 MB, 33.3% done", "indexing attributes, 45.7% done", "(progress-phase-7)" };
	for ( const char * sText : dTexts )
	{
		EXPECT_STREQ ( sText, tProgress.BuildMessage () );
		tProgress.m_ePhase++;
	}
}

TEST ( TerminalReport, SumsUpReadsAndWrites )
{
	testing::internal::CaptureStdout ();
	// 4500 microseconds over 3 calls are 1.5 msec each, and 3072 bytes are 1 kb each. The next
	// line has no calls and must not divide by zero.
	ReportIOStats ( "reads", 3, 4500, 3072 );
	ReportIOStats ( "writes", 0, 0, 0 );
	ReportIOStats ( "reads", 1000, 12345678, 262144000 );
	EXPECT_EQ ( "total 3 reads, 0.004 sec, 1.0 kb/call avg, 1.5 msec/call avg\n"
				"total 0 writes, 0.000 sec, 0.0 kb/call avg, 0.0 msec/call avg\n"
				"total 1000 reads, 12.345 sec, 256.0 kb/call avg, 12.3 msec/call avg\n",
		testing::internal::GetCapturedStdout () );
}
