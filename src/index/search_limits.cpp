/*
 * Ends a search early by a deadline in microseconds, a cost budget in nanoseconds or a server
 * shutdown. MustStop() notes which it was, and Report() turns that into a warning. For wildcards,
 * BeginWords(), LookAtWords() and BeginDocs() follow each other and divide the time left between
 * finding words and reading documents.
 */
#include "index/search_limits.h"

#include "base/utf8_text.h"
#include "base/utilities.h"
#include "index/query.h"

#include <algorithm>
#include <utility>

static const char * const TIME_EXCEEDED = "query time exceeded max_query_time";

// With a deadline the pace starts at 1, as the speed of the conditions isn't known yet.
SearchLimits_c::SearchLimits_c ( const CVexQuery & tQuery )
	: m_iDeadline ( tQuery.m_uMaxQueryMsec ? vexMicroTimer () + int64_t ( tQuery.m_uMaxQueryMsec ) * 1000 : 0 ),
	  m_iPace ( m_iDeadline ? 1 : MAX_PACE ), m_iNanoBudget ( int64_t ( tQuery.m_iMaxPredictedMsec ) * 1000000 ),
	  m_iWanted ( tQuery.m_iCutoff > 0 ? tQuery.m_iCutoff : -1 ), m_bPredicted ( tQuery.m_iMaxPredictedMsec > 0 )
{
}

void SearchLimits_c::Pause ()
{
	m_iPaused = m_iDeadline ? vexMicroTimer () : 0;
}

void SearchLimits_c::Resume ()
{
	// Without a deadline nothing was noted, and it stays 0, which means none.
	if ( m_iPaused )
		m_iDeadline += vexMicroTimer () - std::exchange ( m_iPaused, 0 );
}

bool SearchLimits_c::IsTimeUp ()
{
	const int64_t iTested = std::exchange ( m_iTested, 0 );
	if ( !m_iDeadline )
		return false;
	const int64_t iNow = vexMicroTimer ();
	const int64_t iTime = std::max<int64_t> ( iNow - std::exchange ( m_iLastLook, iNow ), 1 );
	// Aims at 20 microseconds between looks, but at most quadruples: 4 documents in 10
	// microseconds turn a pace of 4 into 8.
	if ( iTested )
		m_iPace = std::clamp<int64_t> ( iTested * LOOK_EVERY / iTime, 1, std::min ( m_iPace * 4, MAX_PACE ) );
	return iNow >= m_iDeadline;
}

bool SearchLimits_c::MustStop ( bool bBudget )
{
	if ( IsTimeUp () )
		m_sReason = TIME_EXCEEDED;
	else if ( bBudget && m_bPredicted && m_iNanoBudget < 0 )
		m_sReason = "predicted query time exceeded max_predicted_time";
	else if ( vexInterrupted () )
		m_sReason = "Server shutdown in progress";
	else
		return false;
	return true;
}

bool SearchLimits_c::LookIfOverdue ()
{
	m_iSteps = 0;
	m_bOverdue = vexInterrupted () || ( m_iDeadline && vexMicroTimer () >= m_iDeadline + RESPITE );
	return m_bOverdue && MustStop ( false ); // which notes the reason
}

void SearchLimits_c::BeginWords ( bool bRead )
{
	constexpr int64_t MOST_FOR_DOCS = 10000;
	m_iNanosBefore = bRead ? 0 : m_iNanosBefore + m_iNanos;
	m_iNanos = 0;
	const int64_t iNow = m_iDeadline ? vexMicroTimer () : 0;
	const int64_t iLeft = std::max<int64_t> ( m_iDeadline - iNow, 0 );
	// With 40 ms left, this wildcard may go on for at least 2.5 ms, and 5 ms are kept for
	// documents.
	m_iLeastWords = iNow + iLeft / 16;
	if ( !m_iForDocs )
		m_iForDocs = std::min ( iLeft / 8, MOST_FOR_DOCS );
}

bool SearchLimits_c::LookAtWords ( int64_t iNanos )
{
	m_iNanos = iNanos;
	const int64_t iReady = vexMicroTimer () + iNanos / 1000;
	if ( iReady < m_iLeastWords || iReady + m_iNanosBefore / 1000 < m_iDeadline - m_iForDocs )
		return false;
	m_bWordsMissing = true;
	return true;
}

void SearchLimits_c::BeginDocs ()
{
	m_iNanos = m_iNanosBefore = 0;
	const int64_t iForDocs = std::exchange ( m_iForDocs, 0 );
	// Even when the words took too long, the documents get the time kept for them.
	if ( m_bWordsMissing && !m_sReason )
		m_iDeadline = std::max ( m_iDeadline, vexMicroTimer () + iForDocs );
}

void SearchLimits_c::Report ( CVexQueryResultMeta & tResult ) const
{
	tResult.m_tStats.Add ( m_tStats );
	tResult.m_bHasPrediction |= m_bPredicted;
	// Missing words leave no reason, but it was time that ran short.
	if ( !IsWhole () )
		tResult.m_sWarning = m_sReason ? m_sReason : TIME_EXCEEDED;
}
