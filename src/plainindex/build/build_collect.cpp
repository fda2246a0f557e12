// The first half of a build: from the sources to sorted runs in temporary files.

#include "plainindex/build/build_state.h"
#include "source/build_position.h"

// Reads the sources one after another into the shared buffers for hits, rows, multi-values and
// strings, then writes out what is left in them. Afterwards the merging steps find sorted runs in
// files, or all hits still in the pool.
bool IndexBuild_c::CollectSources ()
{
	// Minima start at the largest value, so the first document lowers them. If no document comes,
	// they stay there.
	m_tIndex.m_dMinRow.Resize ( m_iStride - ROW_ID_WORDS );
	m_tIndex.m_dMinRow.Fill ( UINT32_MAX );
	m_tIndex.m_uMinDocid = UINT64_MAX;
	m_tIndex.m_tStats = CVexSourceStats ();
	m_tProgress.m_ePhase = CVexIndexProgress::PHASE_COLLECT;
	m_tProgress.m_iAttrs = 0;

	for ( CVexSource * pSource : m_dSources )
	{
		// Run has already started the first source; starting it again would repeat its query.
		bool bStarted = pSource == m_dSources[0]; // for its schema
		if ( ( !bStarted && !StartSource ( *pSource ) ) || !CheckJoined ( *pSource ) || !CollectSource ( *pSource ) )
			return false;
		pSource->Disconnect ();
		m_tIndex.m_tStats.m_iTotalDocuments += pSource->GetStats ().m_iTotalDocuments;
		m_tIndex.m_tStats.m_iTotalBytes += pSource->GetStats ().m_iTotalBytes;
	}

	int64_t iDocuments = m_tIndex.m_tStats.m_iTotalDocuments;
	if ( iDocuments >= INT_MAX )
		return vexFail (
			m_sError, "index over %d documents not supported (got documents count=%li)", INT_MAX, long ( iDocuments ) );
	// If no run was ever written and the pool agrees, the hits stay in memory and are spared the
	// way through the file. In the other cases the last branch frees the pool, also after a
	// successful flush.
	if ( m_dHitRuns.IsEmpty () && m_tHits->GetHits () && m_tHits->CanStay () )
		m_tBudget.m_iMergeMemory /= 2; // the pool has the other half until its hits are posted
	else if ( m_tHits->GetHits () && !FlushHits () )
		return false;
	else
		m_tHits.reset ();
	if ( ( m_tRows && !m_tRows->Flush ( m_tRowsFile.GetFD (), m_sError ) ) || !m_tMvas.Flush ( m_sError ) )
		return false;
	// Only after the flush above, which empties this buffer into the file.
	m_tMvas.FreeBuffer ();
	if ( !m_tStrings.CloseFile () )
		return FailStrings ();

	m_tProgress.m_iDocuments = iDocuments;
	m_tProgress.m_iBytes = m_tIndex.m_tStats.m_iTotalBytes;
	m_tProgress.Show ( true );
	return true;
}

void IndexBuild_c::ShowCollected ( CVexSource & tSource, bool bAlways )
{
	static constexpr int SHOW_EVERY = 1000;
	const CVexSourceStats & tStats = tSource.GetStats ();
	if ( !bAlways && tStats.m_iTotalDocuments % SHOW_EVERY )
		return;
	// The index's totals cover finished sources only, so the current one's are added: 5000
	// documents before and 2000 now show as 7000.
	m_tProgress.m_iDocuments = m_tIndex.m_tStats.m_iTotalDocuments + tStats.m_iTotalDocuments;
	m_tProgress.m_iBytes = m_tIndex.m_tStats.m_iTotalBytes + tStats.m_iTotalBytes;
	m_tProgress.Show ( false );
}

bool IndexBuild_c::CollectSource ( CVexSource & tSource )
{
	while ( true )
	{
		if ( !tSource.IterateDocument ( m_sError ) )
			return false;
		uint64_t uDocID = tSource.m_tCurrentDoc.m_uDocID;
		if ( uDocID == DOCID_MAX )
			return vexFail ( m_sError, "docid==DOCID_MAX (source broken?)" );
		// Id 0 is the source's sign that it has no more documents, not an error.
		if ( !uDocID )
			break;
		ShowCollected ( tSource, false );
		g_iIndexerCurrentDocID = int64_t ( uDocID );
		g_iIndexerCurrentHits = m_tHits->GetHits ();

		// The older index's row for this document, or null. Where there is one, it supplies the
		// attributes that are to be kept.
		const uint32_t * pKept = IsExtern () ? m_tKept.FindAttrs ( uDocID ) : nullptr;
		if ( !CollectMvas ( tSource, pKept ) || !CollectStrings ( tSource, pKept ) )
			return false;
		LowerMinimum ( tSource );
		if ( !CollectHits ( tSource ) )
			return false;

		// Negative if the schema has no field lengths; the loop then does nothing. Otherwise they
		// lie in successive attributes, one for each field.
		int iFieldLens = m_tSchema.GetAttrId_FirstFieldLen ();
		for ( int i = 0; iFieldLens >= 0 && i < m_tSchema.GetFieldsCount (); i++ )
			m_tIndex.m_dFieldLens[i] +=
				int64_t ( tSource.m_tCurrentDoc.GetAttr ( m_tSchema.GetAttr ( iFieldLens + i ).m_tLocator ) );

		if ( IsExtern () && !AddRow ( tSource, pKept ) )
			return false;
	}
	// These come from queries of their own, so they have to wait until the source's documents are
	// read to the end. Joined fields are left out for inline docinfo, which CheckJoined has
	// already refused.
	return CollectQueryMvas ( tSource ) && CollectKillList ( tSource ) &&
		   ( IsInline () || !tSource.HasJoinedFields () || CollectJoinedHits ( tSource ) );
}

void IndexBuild_c::LowerMinimum ( CVexSource & tSource )
{
	m_tIndex.m_uMinDocid = std::min ( m_tIndex.m_uMinDocid, tSource.m_tCurrentDoc.m_uDocID );
	if ( IsInline () )
		for ( int i = 0; i < m_iStride - ROW_ID_WORDS; i++ )
			m_tIndex.m_dMinRow[i] = std::min ( m_tIndex.m_dMinRow[i], tSource.m_tCurrentDoc.m_pDynamic[i] );
}

bool IndexBuild_c::AddRow ( CVexSource & tSource, const uint32_t * pKept )
{
	uint32_t * pAttrs = m_tRows->AddRow ( tSource.m_tCurrentDoc.m_uDocID );
	// The id is not copied, as AddRow on the buffer has taken it; hence the stride without
	// ROW_ID_WORDS.
	std::copy_n ( tSource.m_tCurrentDoc.m_pDynamic, m_iStride - ROW_ID_WORDS, pAttrs );
	if ( pKept )
		for ( int iAttr : m_tKept.GetPlainAttrs () )
		{
			const CVexAttrLocator & tLocator = m_tSchema.GetAttr ( iAttr ).m_tLocator;
			// Overwrites what the source has just delivered, so this must follow the copying.
			vexSetRowAttr ( pAttrs, tLocator, GetRowAttr ( pKept, tLocator ) );
		}
	// Flushing as soon as the buffer is full leaves room for the next row, which is added without
	// a check.
	return !m_tRows->IsFull () || m_tRows->Flush ( m_tRowsFile.GetFD (), m_sError );
}

bool IndexBuild_c::CollectKillList ( CVexSource & tSource )
{
	// A text of its own, because an empty one is the answer here: the source has no kill-list, and
	// the build goes on.
	CVexString sError;
	if ( !tSource.IterateKillListStart ( sError ) )
	{
		// without a text there is no kill-list
		m_sError = sError;
		return sError.IsEmpty ();
	}
	uint64_t uDocID;
	while ( tSource.IterateKillListNext ( uDocID ) )
		if ( uDocID ) // NULL reads as 0, which is no document's id
			m_dKillList.Add ( uDocID );
	return true;
}

bool IndexBuild_c::IsPoolFull () const
{
	// A keywords dictionary holds the words of the current run in memory too, so many different
	// words can end a run before the hits fill the pool.
	return m_tHits->IsFull () || ( m_bWordDict && m_pDict->HitblockGetMemUse () > m_tBudget.m_iDictBytes );
}

bool IndexBuild_c::FlushHits ()
{
	m_tProgress.m_iHitsTotal += m_tHits->GetHits ();
	int64_t iWritten = m_tHits->WriteRun ( m_tHitsFile.GetFD () );
	m_pDict->HitblockReset ();
	// The run's length in bytes, which the merge needs to find it. A negative one means that
	// writing failed, and the caller then gives up the build.
	m_dHitRuns.Add ( iWritten );
	return iWritten >= 0;
}

bool IndexBuild_c::CollectHits ( CVexSource & tSource )
{
	// Null ends the document. The pool may fill up between two batches, so the hits of one
	// document can be spread over several runs.
	while ( const IVexHits * pHits = tSource.IterateHits ( m_tIndex.m_sLastWarning ) )
	{
		if ( !m_tHits->Add ( *pHits, IsInline () ? tSource.m_tCurrentDoc.m_pDynamic : nullptr ) )
			return false;
		if ( !IsPoolFull () )
			continue;
		g_iIndexerPoolStartDocID = int64_t ( tSource.m_tCurrentDoc.m_uDocID );
		g_iIndexerPoolStartHit = m_tHits->GetHits ();
		if ( !FlushHits () )
			return false;
		ShowCollected ( tSource, true );
	}
	return true;
}

bool IndexBuild_c::CollectJoinedHits ( CVexSource & tSource )
{
	m_tSettings.ForgetPairs (); // a row goes on behind the one before it, but their words make no pair
	// Starts the joined hits with an empty dictionary block and a new run.
	if ( m_bWordDict && m_pDict->HitblockGetMemUse () && m_tHits->GetHits () && !FlushHits () )
		return false;
	while ( true )
	{
		const IVexHits * pHits = tSource.IterateJoinedHits ( m_sError );
		// Unlike in CollectHits, null is a failure here; the end is told by id 0.
		if ( !pHits )
			return false;
		uint64_t uDocID = tSource.m_tCurrentDoc.m_uDocID;
		if ( uDocID == DOCID_MAX )
			return vexFail ( m_sError, "joined_docid==DOCID_MAX (source broken?)" );
		if ( !uDocID )
			return true;
		// the batch may have several documents, even such as the source did not deliver
		for ( const CVexWordHit & tHit : *pHits )
			m_tIndex.m_uMinDocid = std::min ( m_tIndex.m_uMinDocid, tHit.m_uDocID );
		if ( !m_tHits->Add ( *pHits ) || ( IsPoolFull () && !FlushHits () ) )
			return false;
	}
}
