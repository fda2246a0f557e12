// The last merge: the runs of hits, word by word, become posting lists and dictionary entries.

#include "plainindex/build/build_state.h"

#include "base/io_throttle.h"
#include "plainindex/posting_writer.h"

namespace
{
/// The current hits of all runs, the smallest one first. Hits are compared by word, text of the word, document and
/// position, so that every division into runs gives the same result.
class CVexHitQueue
{
public:
	struct Run_t
	{
		CVexBin * m_pBin;
		const CVexAggregateHit * m_pHit;
		uint32_t * m_pRow; ///< inline attributes
	};

	CVexHitQueue ( RunSet_t & dRuns, int iAttrs )
		: m_iAttrs ( iAttrs ), m_dRows ( int64_t ( dRuns.size () ) * iAttrs ), m_dRuns ( dRuns.size () )
	{
		for ( size_t i = 0; i < dRuns.size (); i++ )
		{
			m_dRuns[i].m_pBin = dRuns[i].get ();
			m_dRuns[i].m_pRow = iAttrs ? m_dRows.Begin () + int64_t ( i ) * iAttrs : nullptr;
		}
	}

	/// False on a read error; so are the other two.
	bool Warmup ()
	{
		for ( Run_t & tRun : m_dRuns )
		{
			if ( !Read ( tRun ) )
				return false;
			if ( tRun.m_pHit->m_uWordID )
				m_dHeap.push_back ( &tRun );
		}
		std::make_heap ( m_dHeap.begin (), m_dHeap.end (), IsGreater );
		return true;
	}

	/// The run with the smallest hit leaves the heap until Return(). The runner-up is at the root then.
	Run_t * Take ()
	{
		std::pop_heap ( m_dHeap.begin (), m_dHeap.end (), IsGreater );
		Run_t * pRun = m_dHeap.back ();
		m_dHeap.pop_back ();
		return pRun;
	}
	void Return ( Run_t * pRun )
	{
		m_dHeap.push_back ( pRun );
		std::push_heap ( m_dHeap.begin (), m_dHeap.end (), IsGreater );
	}
	bool IsEmpty () const { return m_dHeap.empty (); }
	const Run_t * GetRunnerUp () const { return m_dHeap.empty () ? nullptr : m_dHeap.front (); }
	/// The inline attributes of the hit of the run that was taken. A document may come again with others: the first
	/// ones are stored.
	const uint32_t * GetRow ( const Run_t & tTaken ) const
	{
		if ( !m_iAttrs || m_dHeap.empty () || m_dHeap.front ()->m_pHit->m_uDocID != tTaken.m_pHit->m_uDocID )
			return tTaken.m_pRow;
		const auto fnHasDocument = [&] ( const Run_t & tRun )
		{ return tRun.m_pHit->m_uDocID == tTaken.m_pHit->m_uDocID && !CompareWords ( *tRun.m_pHit, *tTaken.m_pHit ); };
		return std::find_if ( m_dRuns.begin (), m_dRuns.end (), fnHasDocument )->m_pRow;
	}
	/// Word id 0 at the end.
	bool Read ( Run_t & tRun )
	{
		tRun.m_pHit = &tRun.m_pBin->ReadHit ( m_iAttrs, tRun.m_pRow );
		return tRun.m_pHit->m_uWordID || !tRun.m_pBin->IsError ();
	}

	static int CompareWords ( const CVexAggregateHit & a, const CVexAggregateHit & b )
	{
		if ( a.m_uWordID != b.m_uWordID )
			return a.m_uWordID < b.m_uWordID ? -1 : 1;
		return a.m_sKeyword ? strcmp ( reinterpret_cast<const char *> ( a.m_sKeyword ),
								  reinterpret_cast<const char *> ( b.m_sKeyword ) )
							: 0;
	}
	/// Of the same word.
	static bool IsBefore ( const CVexAggregateHit & a, const CVexAggregateHit & b )
	{
		if ( a.m_uDocID != b.m_uDocID )
			return a.m_uDocID < b.m_uDocID;
		return vexHitPlace ( a.m_uWordPos ) < vexHitPlace ( b.m_uWordPos );
	}

private:
	const int m_iAttrs;
	CVexFixedVector<uint32_t> m_dRows;
	std::vector<Run_t> m_dRuns;
	std::vector<Run_t *> m_dHeap;

	static bool IsGreater ( const Run_t * a, const Run_t * b )
	{
		int iWords = CompareWords ( *a->m_pHit, *b->m_pHit );
		return iWords ? iWords > 0 : IsBefore ( *b->m_pHit, *a->m_pHit );
	}
};
} // namespace

/// Hits between two looks at the progress.
static constexpr int SHOW_EVERY = 1000000;

bool IndexBuild_c::MergePostings ()
{
	bool bInplace = IsInplace ();
	float fMoving = bInplace ? m_tIndex.m_fRelocFactor : 0.0f;
	float fWriting = bInplace ? m_tIndex.m_fWriteFactor : 0.0f;
	auto fnShare = [this] ( float fFactor ) { return int ( float ( m_tBudget.m_iMergeMemory ) * fFactor ); };
	int iRuns = int ( m_dHitRuns.GetLength () );
	int iBinSize =
		CVexBin::CalcBinSize ( fnShare ( 1.0f - fMoving - fWriting ), iRuns + ( m_bWordDict ? 1 : 0 ), "sort_hits" );
	SharedFile_t tFile{ m_tHitsFile.GetFD () };
	RunSet_t dRuns;
	int64_t iFileEnd = vexOpenRuns ( dRuns, tFile, m_dHitRuns, iBinSize, m_iHitGap, m_bWordDict );
	std::optional<RunRelocator_c> tRelocator;
	if ( bInplace )
		tRelocator.emplace ( tFile, dRuns, iFileEnd, fnShare ( fMoving ) );

	CVexAutofile tTempDict ( Path ( "tmp8" ), O_RDWR | O_CREAT | O_TRUNC, m_sError, true );
	CVexAutofile tDict;
	if ( tTempDict.GetFD () < 0 || tDict.Open ( Path ( "vxi" ), O_RDWR | O_CREAT | O_TRUNC, m_sError ) < 0 )
		return false;
	// a copy, for what a failed build leaves unwritten must not outlive its files
	CVexRefcountedPtr<CVexDict> pDict ( m_pDict->Clone () );
	CVexHitBuilder tBuilder ( m_tSettings, m_iWriteBuffer, pDict.Ptr (), m_sError );
	tBuilder.SetHitlessWords ( m_dHitlessWords );
	if ( !( bInplace ? tBuilder.CreateIndexFiles (
						   Path ( "vxd" ), m_tHitsFile, Path ( "vxe" ), &tFile.m_iOffset, fnShare ( fWriting ) )
					 : tBuilder.CreateIndexFiles ( Path ( "vxd" ), Path ( "vxp" ), Path ( "vxe" ) ) ) )
		return false;
	pDict->DictBegin ( tTempDict, tDict, iBinSize );

	// ids and inline attributes are stored as distances from here, so the smallest of them is 1
	uint64_t uMinDocid = --m_tIndex.m_uMinDocid;
	if ( IsInline () )
	{
		for ( uint32_t & uMin : m_tIndex.m_dMinRow )
			uMin--;
		tBuilder.SetMin ( m_tIndex.m_dMinRow.Begin (), int ( m_tIndex.m_dMinRow.GetLength () ) );
	}

	if ( m_tHits ? !PostHits ( tBuilder, uMinDocid )
				 : !MergeHits ( dRuns, tBuilder, tRelocator ? &*tRelocator : nullptr, uMinDocid ) )
		return false;
	dRuns.clear ();

	if ( m_iDuplicates )
		vexWarn ( "%d duplicate document id pairs found", m_iDuplicates );
	return tBuilder.cidxDone ( m_tBudget.m_iMergeMemory, m_tSettings.m_iMinInfixLen,
		m_tIndex.GetTokenizer ()->GetMaxCodepointLength (), m_tDictHeader );
}

/// Everything fitted into memory, and there is nothing to merge.
bool IndexBuild_c::PostHits ( CVexHitBuilder & tBuilder, uint64_t uMinDocid )
{
	m_tProgress.m_ePhase = CVexIndexProgress::PHASE_SORT;
	m_tProgress.m_iHits = 0;
	m_tProgress.m_iHitsTotal = m_tHits->GetHits ();
	int64_t iShown = 0;
	const auto fnPost = [&] ( const HitPool_c::WordList_t & tList )
	{
		CVexAggregateHit tWord;
		tWord.m_uWordID = tList.m_uWordID;
		tWord.m_sKeyword = reinterpret_cast<const uint8_t *> ( tList.m_sKeyword );
		m_tProgress.m_iHits += tBuilder.AddWord ( tWord, tList.m_dDocuments, uMinDocid );
		if ( m_tProgress.m_iHits - iShown >= SHOW_EVERY )
		{
			iShown = m_tProgress.m_iHits;
			m_tProgress.Show ( false );
		}
		return !tBuilder.IsError ();
	};
	if ( !m_tHits->ForEachWord ( fnPost ) )
		return false;
	m_tHits.reset ();
	m_pDict->HitblockReset ();
	tBuilder.EndWords ();
	m_tProgress.m_iHits = m_tProgress.m_iHitsTotal;
	m_tProgress.Show ( true );
	return true;
}

bool IndexBuild_c::MergeHits (
	RunSet_t & dRuns, CVexHitBuilder & tBuilder, RunRelocator_c * pRelocator, uint64_t uMinDocid )
{
	if ( dRuns.empty () )
		return true;
	// what one hit can add to the hitlists
	static constexpr int MAX_HIT_BYTES = 12;

	m_tProgress.m_ePhase = CVexIndexProgress::PHASE_SORT;
	m_tProgress.m_iHits = 0;
	const int iAttrs = IsInline () ? m_iStride - ROW_ID_WORDS : 0;
	CVexHitQueue tQueue ( dRuns, iAttrs );
	if ( !tQueue.Warmup () )
		return vexFail ( m_sError, "sort_hits: warmup failed (io error?)" );

	int64_t iShow = SHOW_EVERY;
	while ( !tQueue.IsEmpty () )
	{
		CVexHitQueue::Run_t & tRun = *tQueue.Take ();
		const CVexAggregateHit & tHit = *tRun.m_pHit; // changes with each read
		tBuilder.SetWord ( tHit );
		if ( tBuilder.IsError () )
			return false;

		// The run goes on as long as it stays ahead of the runner-up; mostly that is the end of the word.
		const CVexHitQueue::Run_t * pRival = tQueue.GetRunnerUp ();
		if ( pRival && CVexHitQueue::CompareWords ( tHit, *pRival->m_pHit ) )
			pRival = nullptr;
		int iWord = tRun.m_pBin->GetWordNo ();
		do
		{
			if ( pRelocator && !pRelocator->MakeRoom ( tBuilder.GetHitlistPos () + MAX_HIT_BYTES, m_sError ) )
				return false;
			tBuilder.AddHit ( tHit.m_uDocID - uMinDocid, tHit.m_uWordPos, tQueue.GetRow ( tRun ) );
			iShow--;
			if ( !pRelocator ) // nothing needs a look between hits
				tRun.m_pBin->ReadHits ( pRival ? pRival->m_pHit->m_uDocID : UINT64_MAX, iAttrs, tRun.m_pRow,
					[&] ( uint64_t uDocID, uint32_t uWordPos )
					{
						tBuilder.AddHit ( uDocID - uMinDocid, uWordPos, tRun.m_pRow );
						iShow--;
					} );
			if ( iShow <= 0 )
			{
				m_tProgress.m_iHits += SHOW_EVERY - iShow;
				iShow = SHOW_EVERY;
				m_tProgress.Show ( false );
			}
			if ( !tQueue.Read ( tRun ) )
				return vexFail ( m_sError, "sort_hits: read error" );
		} while ( tRun.m_pBin->GetWordNo () == iWord && tHit.m_uWordID &&
				  ( !pRival || CVexHitQueue::IsBefore ( tHit, *pRival->m_pHit ) ) );
		if ( tHit.m_uWordID )
			tQueue.Return ( &tRun );
	}
	tBuilder.EndWords ();
	m_tProgress.m_iHits = m_tProgress.m_iHitsTotal;
	m_tProgress.Show ( true );
	return true;
}
