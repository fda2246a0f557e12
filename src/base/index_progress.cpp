/*
 * Turns the progress counters into one line of text for the current phase. Each phase reads only
 * its own counters, and the percentages come from a shared helper that also copes with an unknown
 * total of zero.
 */
#include "base/index_progress.h"

#include <cstdio>

static float GetPercent ( int64_t iValue, int64_t iTotal )
{
	// Works in thousandths of a percent, so 1 of 3 gives 33333 and then 33.333. A total of 0
	// counts as finished, which also avoids dividing by it. The product must fit 64 bits.
	const int64_t iThousandths = iTotal ? iValue * 100000 / iTotal : 100000;
	return float ( iThousandths ) / 1000.0f;
}

const char * CVexIndexProgress::BuildMessage () const
{
	static char sBuffer[256];
	const auto fnMillions = [] ( int64_t iValue ) { return float ( iValue ) / 1000000.0f; };
	switch ( m_ePhase )
	{
	case PHASE_COLLECT:
		snprintf (
			sBuffer, sizeof ( sBuffer ), "collected %li docs, %.1f MB", (long)m_iDocuments, fnMillions ( m_iBytes ) );
		break;
	case PHASE_SORT:
		snprintf ( sBuffer, sizeof ( sBuffer ), "sorted %.1f Mhits, %.1f%% done", fnMillions ( m_iHits ),
			GetPercent ( m_iHits, m_iHitsTotal ) );
		break;
	case PHASE_COLLECT_MVA:
		snprintf ( sBuffer, sizeof ( sBuffer ), "collected %li attr values", (long)m_iAttrs );
		break;
	case PHASE_SORT_MVA:
		snprintf ( sBuffer, sizeof ( sBuffer ), "sorted %.1f Mvalues, %.1f%% done", fnMillions ( m_iAttrs ),
			GetPercent ( m_iAttrs, m_iAttrsTotal ) );
		break;
	case PHASE_MERGE:
		snprintf ( sBuffer, sizeof ( sBuffer ), "merged %.1f Kwords", float ( m_iWords ) / 1000.0f );
		break;
	case PHASE_PREREAD:
		snprintf ( sBuffer, sizeof ( sBuffer ), "read %.1f of %.1f MB, %.1f%% done", fnMillions ( m_iBytes ),
			fnMillions ( m_iBytesTotal ), GetPercent ( m_iBytes, m_iBytesTotal ) );
		break;
	case PHASE_PRECOMPUTE:
		snprintf ( sBuffer, sizeof ( sBuffer ), "indexing attributes, %d.%d%% done", m_iDone / 10, m_iDone % 10 );
		break;
	// m_ePhase is a plain int, so a value outside the enum is possible and is shown as its number.
	default: snprintf ( sBuffer, sizeof ( sBuffer ), "(progress-phase-%d)", m_ePhase );
	}
	return sBuffer;
}
