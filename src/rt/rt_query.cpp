/*
 * Runs a query over a snapshot of a live index. Run() searches the disk chunks first, then sets up
 * one context for the RAM segments and scans or ranks them, and Finish() completes the matches and
 * frees them from the index. All parts fill the same sorters, so the tag of a match tells where it
 * came from: segment i has tag i + 1, higher tags are those of chunks, and m_dPools is indexed by
 * tag. MultiQuery() wraps this and takes the time.
 */
#include "base/utf8_text.h"
#include "query/filter_factory.h"
#include "query/fulltext/keyword_expansion.h"
#include "query/fulltext/query_parser.h"
#include "rt/live_search.h"
#include "rt/rt_index.h"
#include "sort/match_conversion.h"

#include <optional>

namespace
{
/// The values of the matches of all parts.
class LiveMatchesToNewSchema_c final : public MatchesToNewSchema_c
{
public:
	LiveMatchesToNewSchema_c (
		const IVexSchema * pOldSchema, const IVexSchema * pNewSchema, const vex::Vector_T<LivePools_t> & dPools )
		: MatchesToNewSchema_c ( pOldSchema, pNewSchema ), m_dPools ( dPools )
	{
	}

protected:
	const uint32_t * GetMVAPool ( const CVexMatch * pMatch ) override { return m_dPools[pMatch->m_iTag].m_pMva; }
	const uint8_t * GetStringPool ( const CVexMatch * pMatch ) override { return m_dPools[pMatch->m_iTag].m_pStrings; }
	bool GetArenaProhibitFlag ( const CVexMatch * pMatch ) override
	{
		return m_dPools[pMatch->m_iTag].m_bArenaProhibit;
	}

private:
	const vex::Vector_T<LivePools_t> & m_dPools; ///< by the tags of matches
};

/// Gives the matches of segments their rows.
class LateRows_c final : public IVexMatchProcessor
{
public:
	LateRows_c ( CVexQueryContext & tCtx, const VexChunkGuard_t & tGuard, int iRowSize )
		: m_tCtx ( tCtx ), m_tGuard ( tGuard ), m_dEmptyRow ( iRowSize + 2 )
	{
		m_dEmptyRow.Fill ( 0 );
	}
	void Process ( CVexMatch * pMatch ) override
	{
		const int iSegment = pMatch->m_iTag - 1;
		// Matches of disk chunks are left as they are.
		if ( iSegment >= m_tGuard.m_dRamSegs.GetLength () )
			return;
		const uint32_t * pRow = m_tGuard.m_dRamSegs[iSegment].m_pRows->FindRow ( pMatch->m_uDocID );
		// A document without a row is counted, and gets a row of zeros so that later steps have
		// something to read. Finish() adds the count to the result.
		m_tCtx.m_iBadRows += !pRow;
		m_tCtx.AttachRow ( *pMatch, pRow ? pRow : m_dEmptyRow.Begin () );
	}

private:
	CVexQueryContext & m_tCtx;
	const VexChunkGuard_t & m_tGuard;
	CVexFixedVector<uint32_t> m_dEmptyRow;
};

/// Computes what only results need, for the matches of one segment. Those of chunks have it.
class VexRtFinalMatchCalc_t final : public IVexMatchProcessor
{
public:
	VexRtFinalMatchCalc_t ( const CVexQueryContext & tCtx, int iSegments )
		: m_tCtx ( tCtx ), m_iSegments ( iSegments ), m_dUsed ( iSegments )
	{
	}
	/// False when no match came from this segment. The first one is asked about first, and tells of the others.
	bool NextSegment ( int iSegment )
	{
		// The pass for segment 0 also marks the segments of all other matches, so that later
		// passes can be left out. With three segments and matches tagged 1, 3 and 3, the first
		// pass computes one match and marks segment 2; segment 1 is then skipped.
		m_iSegment = iSegment;
		return !iSegment || m_dUsed.TestBit ( iSegment );
	}
	void Process ( CVexMatch * pMatch ) override
	{
		const int iSegment = pMatch->m_iTag - 1;
		if ( iSegment == m_iSegment )
			m_tCtx.CalcFinal ( *pMatch );
		else if ( !m_iSegment && iSegment < m_iSegments )
			m_dUsed.SetBit ( iSegment );
	}

private:
	const CVexQueryContext & m_tCtx;
	const int m_iSegments;
	int m_iSegment = 0;
	CVexBitvec m_dUsed;
};
} // namespace

// A total of 0 from the caller counts as not given, and the documents of the snapshot are used.
// The snapshot is taken here, once, so all steps see the same segments and chunks.
LiveSearch_c::LiveSearch_c ( const RtIndex_t & tIndex, const CVexQuery & tQuery, CVexQueryResult & tResult,
	VecTraits_T<IVexMatchSorter *> dSorters, const CVexMultiQueryArgs & tArgs )
	: m_tIndex ( tIndex ), m_tQuery ( tQuery ), m_tResult ( tResult ), m_dSorters ( dSorters ), m_tArgs ( tArgs ),
	  m_tGuard ( tIndex.GetReaderChunks () ), m_bScan ( vexGetQueryParser ( tQuery ).IsFullscan ( tQuery ) ),
	  m_tLimits ( tQuery ),
	  m_iTotalDocs ( tArgs.m_iTotalDocs ? tArgs.m_iTotalDocs : m_tGuard.GetTotalDocs () ),
	  m_pLocalDocs ( tArgs.m_pLocalDocs ), m_tCtx ( tQuery )
{
}

/// Parts that cut the query into other words have settings of another time.
void LiveSearch_c::WarnOfOtherWords ()
{
	// a word is not listed where a wildcard stands for it too, which only some parts may know
	for ( const auto & tWord : m_tResult.m_hWordStats )
		if ( vexHasExpandableWildcards ( tWord.m_tKey.cstr () ) )
			return;
	for ( const VexWordStatChecker_t * pWords : { &m_tNewWords, &m_tOldWords } )
		pWords->DumpDiffer ( m_tResult.m_hWordStats, m_tIndex.GetName (), m_tResult.m_sWarning );
}

bool LiveSearch_c::SetupContext ()
{
	// The schema with the most attributes leads, the first one on a tie, and the others are handed
	// to SetupCalc() beside it. There must be at least one sorter, which MultiQuery() ensures.
	const IVexMatchSorter * pLargest = m_dSorters[0];
	for ( const IVexMatchSorter * pSorter : m_dSorters )
		if ( pSorter->GetSchema ()->GetAttrsCount () > pLargest->GetSchema ()->GetAttrsCount () )
			pLargest = pSorter;
	m_pSchema = pLargest->GetSchema ();
	vex::Vector_T<const IVexSchema *> dOthers;
	for ( const IVexMatchSorter * pSorter : m_dSorters )
		if ( pSorter != pLargest )
			dOthers.Add ( pSorter->GetSchema () );
	const CVexSchema & tIndexSchema = m_tIndex.GetInternalSchema ();
	m_tCtx.m_pProfile = m_tResult.m_pProfile;
	if ( !m_tCtx.SetupCalc ( &m_tResult, *m_pSchema, tIndexSchema, nullptr, false, dOthers ) )
		return false;
	m_tCtx.m_uPackedFactorFlags = m_tArgs.m_uPackedFactorFlags;
	m_tCtx.m_pLocalDocs = m_pLocalDocs;
	m_tCtx.m_iTotalDocs = m_iTotalDocs;
	m_tCtx.m_bSkipQCache = true; // the segments change all the time
	return m_tCtx.SetupOverrides ( &m_tQuery, &m_tResult, tIndexSchema, *m_pSchema );
}

bool LiveSearch_c::CreateFilters ( bool bScan )
{
	CreateFilterContext_t tFilters;
	tFilters.m_pFilters = &m_tQuery.m_dFilters;
	tFilters.m_pFilterTree = &m_tQuery.m_dFilterTree;
	// Set by SetupContext(), which therefore has to come first.
	tFilters.m_pSchema = m_pSchema;
	tFilters.m_eCollation = m_tQuery.m_eCollation;
	tFilters.m_bScan = bScan;
	return m_tCtx.CreateFilters ( tFilters, m_tResult.m_sError, m_tResult.m_sWarning );
}

void LiveSearch_c::SetPools ( int iSegment )
{
	// The context and the sorters change pools together, since both may read strings and
	// multi-values of the matches. This has to happen before matches of the segment are computed.
	const LivePools_t & tPools = m_dPools[iSegment + 1];
	m_tCtx.m_tRows = RowCursor_c ( m_tGuard.m_dRamSegs[iSegment].m_pRows->GetTable () );
	m_tCtx.SetStringPool ( tPools.m_pStrings );
	m_tCtx.SetMVAPool ( tPools.m_pMva, false );
	for ( IVexMatchSorter * pSorter : m_dSorters )
	{
		pSorter->SetStringPool ( tPools.m_pStrings );
		pSorter->SetMVAPool ( tPools.m_pMva, false );
	}
}

/// Computes the last columns, which may need the ranker, and makes the matches stand without the index.
void LiveSearch_c::Finish ()
{
	const int iSegments = int ( m_tGuard.m_dRamSegs.GetLength () );
	// Rows come before all else here: both the final columns and the conversion read attributes
	// from them.
	LateRows_c tRows ( m_tCtx, m_tGuard, m_tIndex.GetInternalSchema ().GetRowSize () );
	for ( IVexMatchSorter * pSorter : m_dSorters )
		if ( m_bLateRows )
			pSorter->Finalize ( tRows, false );
	if ( !m_tCtx.m_dCalcFinal.IsEmpty () )
	{
		VexRtFinalMatchCalc_t tCalc ( m_tCtx, iSegments );
		// The context holds the pools of one segment at a time, so each segment with matches takes
		// a pass of its own over all sorters.
		for ( int iSegment = 0; iSegment < iSegments; iSegment++ )
			if ( tCalc.NextSegment ( iSegment ) )
			{
				SetPools ( iSegment );
				for ( IVexMatchSorter * pSorter : m_dSorters )
					pSorter->Finalize ( tCalc, false );
			}
	}
	SwitchState ( VEX_QSTATE_FINALIZE );
	// This must come before the conversion, which deletes the old schemas, and m_pSchema is one of
	// them.
	if ( m_pRanker )
		m_pRanker->FinalizeCache ( *m_pSchema );
	SwitchState ( VEX_QSTATE_STANDALONE );
	for ( IVexMatchSorter * pSorter : m_dSorters )
	{
		const IVexSchema * pOldSchema = pSorter->GetSchema ();
		CVexSchema * pNewSchema = vexCreateStandaloneSchema ( *pOldSchema );
		// Values are read from the pools through the old schema, so it is deleted only after the
		// matches are converted and the sorter has its new one. Each sorter needs a schema of its
		// own, or one would be deleted twice.
		LiveMatchesToNewSchema_c tConversion ( pOldSchema, pNewSchema, m_dPools );
		pSorter->Finalize ( tConversion, false );
		pSorter->SetSchema ( pNewSchema, true );
		delete pOldSchema;
	}
	m_tResult.m_iBadRows += m_tCtx.m_iBadRows;
	m_tLimits.Report ( m_tResult );
}

bool LiveSearch_c::Run ()
{
	if ( !m_tIndex.CheckSchemaVersion ( m_tArgs.m_iSchemaVersion, m_tResult.m_sError ) )
		return false;
	const CVexScopedProfile tProfile ( m_tResult.m_pProfile, VEX_QSTATE_DICT_SETUP );
	// Tags start at 1, so entry 0 belongs to no part. Two segments and three chunks make 6
	// entries: 1 and 2 for the segments, which are filled here, and 3 to 5 for the chunks.
	m_dPools.Resize ( 1 + m_tGuard.m_dRamSegs.GetLength () + m_tGuard.m_dDiskChunks.GetLength () );
	for ( int i = 0; i < m_tGuard.m_dRamSegs.GetLength (); i++ )
	{
		const RtRows_t & tRows = *m_tGuard.m_dRamSegs[i].m_pRows;
		m_dPools[i + 1] = { tRows.m_dMvaPool.Begin (), tRows.m_dStringPool.Begin (), false };
	}
	// Counts from the caller are preferred, and a scan needs none, as it does not rank.
	if ( m_tArgs.m_bLocalDF && !m_pLocalDocs && !m_bScan && !m_tGuard.m_dDiskChunks.IsEmpty () )
		CollectLocalDocs ();
	if ( !SearchChunks () )
		return false;
	SwitchState ( VEX_QSTATE_INIT );
	if ( !SetupContext () )
		return false;

	// The chunks may have used up the limits, and then the segments are left out. The context is
	// set up in any case, because Finish() works with it.
	const bool bSegments = !m_tGuard.m_dRamSegs.IsEmpty () && !m_tLimits.IsFull ();
	// A copy, since ParseText() may still turn the query into a scan, and then no ranker is made.
	bool bScan = m_bScan;
	// With chunks but no segments to search, the text is not parsed here again. An index with
	// neither still has it parsed, so that a bad query fails there too.
	if ( !bSegments && !m_tGuard.m_dDiskChunks.IsEmpty () )
		WarnOfOtherWords (); // the chunks have told the rest
	else if ( !bScan && ( !ParseText ( bScan ) || ( !bScan && !CreateRanker () ) ) )
		return false;
	if ( bSegments )
	{
		if ( !CreateFilters ( bScan ) )
			return false;
		if ( bScan )
			ScanSegments ();
		else
			SearchSegments ();
	}
	Finish ();
	return true;
}

bool RtIndex_t::MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	// Null sorters are dropped here, since the search uses each one without a test. If none is
	// left, the result is false without an error text.
	vex::Vector_T<IVexMatchSorter *> dSorters;
	for ( int i = 0; i < iSorters; i++ )
		if ( ppSorters[i] )
			dSorters.Add ( ppSorters[i] );
	pResult->m_iQueryTime = 0;
	if ( dSorters.IsEmpty () )
		return false;
	const int64_t tmStart = vexMicroTimer ();
	// The changed copy lives out here because pQuery points to it until the search ends; other
	// queries are not copied.
	std::optional<CVexQuery> tWithMode;
	if ( pQuery->m_eMode == VEX_MATCH_FULLSCAN )
	{
		// only the text decides; chunks would refuse one with this mode
		tWithMode = *pQuery;
		tWithMode->m_eMode = VEX_MATCH_EXTENDED2;
		pQuery = &*tWithMode;
	}
	// The search object ends with this statement, so the time taken below includes its clean-up.
	// Microseconds are cut to whole milliseconds: 2500 become 2.
	const bool bDone = LiveSearch_c ( *this, *pQuery, *pResult, dSorters, tArgs ).Run ();
	pResult->m_iQueryTime = int ( ( vexMicroTimer () - tmStart ) / 1000 );
	return bDone;
}
