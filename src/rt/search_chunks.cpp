// The disk chunks of a live index within its searches.

#include "index/keywords.h"
#include "query/fulltext/keyword_expansion.h"
#include "rt/live_search.h"
#include "rt/rt_index.h"

/// How many documents of all parts together have each word, so that all weigh it alike.
void LiveSearch_c::CollectLocalDocs ()
{
	SwitchState ( VEX_QSTATE_LOCAL_DF );
	vex::Vector_T<CVexKeywordInfo> dKeywords;
	GetKeywordsSettings_t tSettings;
	tSettings.m_bStats = true;
	m_tIndex.DoGetKeywords ( dKeywords, m_tQuery.m_sQuery.cstr (), tSettings, m_tGuard, nullptr );
	// rankers ask for words as the query has them, and for those that a wildcard stands for
	for ( const CVexKeywordInfo & tWord : dKeywords )
		if ( !vexHasExpandableWildcards ( tWord.m_sTokenized.scstr () ) )
			m_hOwnLocalDocs.Add ( tWord.m_iDocs, tWord.m_sTokenized );
	for ( const CVexKeywordInfo & tWord : dKeywords )
		m_hOwnLocalDocs.Add ( tWord.m_iDocs, tWord.m_sNormalized );
	m_pLocalDocs = &m_hOwnLocalDocs;
	m_iTotalDocs = m_tGuard.GetTotalDocs ();
}

// A chunk's kill-list joins dKilled only after its own search, so it hides documents of the chunks
// with lower numbers but none of its own. With three chunks, chunk 2 sees just the lists of the
// guard, chunk 1 also that of chunk 2, and chunk 0 those of both.
bool LiveSearch_c::SearchChunks ()
{
	m_tOldWords.Set ( m_tResult.m_hWordStats );
	KillListVector dKilled;
	for ( const KlistRefcounted_t * pList : m_tGuard.GetChunkKills ().GetLists () )
		if ( !pList->m_dIds.IsEmpty () )
			dKilled.Add ( pList->m_dIds );
	for ( int i = int ( m_tGuard.m_dDiskChunks.GetLength () ) - 1; i >= 0; i-- )
	{
		if ( !SearchChunk ( i, dKilled ) )
			return false;
		const CVexIndex & tChunk = *m_tGuard.m_dDiskChunks[i];
		if ( tChunk.GetKillListSize () )
			dKilled.Add ( { tChunk.GetKillList (), tChunk.GetKillListSize () } );
		// Stopping early is no failure: what was found so far stays the result. After chunk 0
		// nothing is left to skip, so MustStop() isn't asked.
		if ( m_tLimits.IsFull () || ( i && m_tLimits.MustStop () ) )
			break;
	}
	return true;
}

bool LiveSearch_c::SearchChunk ( int iChunk, const KillListVector & dKilled )
{
	SwitchState ( VEX_QSTATE_INIT );
	CVexQueryResult tResult;
	tResult.m_pProfile = m_tResult.m_pProfile;
	CVexMultiQueryArgs tArgs ( dKilled, m_tArgs.m_iIndexWeight );
	// Segments have the tags from 1 up, chunks those behind them: with 3 segments, chunk 0 gets 4
	// and chunk 1 gets 5. The same number picks the entry of m_dPools below.
	tArgs.m_iTag = int ( m_tGuard.m_dRamSegs.GetLength () ) + 1 + iChunk;
	tArgs.m_uPackedFactorFlags = m_tArgs.m_uPackedFactorFlags;
	tArgs.m_bLocalDF = m_tArgs.m_bLocalDF;
	tArgs.m_pLocalDocs = m_pLocalDocs;
	tArgs.m_iTotalDocs = m_iTotalDocs;
	tArgs.m_pLimits = &m_tLimits;
	tArgs.m_bModifySorterSchemas = false; // the next chunk needs them as they are
	if ( !m_tGuard.m_dDiskChunks[iChunk]->MultiQuery (
			 &m_tQuery, &tResult, int ( m_dSorters.GetLength () ), m_dSorters.Begin (), tArgs ) )
		return vexFail ( m_tResult.m_sError, "%s", tResult.m_sError.scstr () );

	if ( !tResult.m_sWarning.IsEmpty () )
		m_tResult.m_sWarning = tResult.m_sWarning;
	m_tOldWords.DumpDiffer ( tResult.m_hWordStats, m_tIndex.GetName (), m_tResult.m_sWarning );
	// Taken before the loop, which itself adds words. Once the result has words, a chunk only adds
	// to their counts: if "cat" stands there with 3 documents and this chunk has "cat" in 2 and
	// "dog" in 1, the result says 5 for "cat" and nothing of "dog".
	const bool bFirst = !m_tResult.m_hWordStats.GetLength ();
	for ( const auto & tWord : tResult.m_hWordStats )
		if ( bFirst || m_tResult.m_hWordStats.Exists ( tWord.m_tKey ) )
		{
			CVexQueryResultMeta::WordStat_t & tStat = m_tResult.m_hWordStats.AddUnique ( tWord.m_tKey );
			tStat.m_iDocs += tWord.m_tValue.m_iDocs;
			tStat.m_iHits += tWord.m_tValue.m_iHits;
		}
	if ( iChunk == m_tGuard.m_dDiskChunks.GetLength () - 1 )
		m_tNewWords.Set ( tResult.m_hWordStats );
	// Has to follow DumpDiffer(), which still compares with the words set before the first chunk.
	if ( !iChunk )
		m_tOldWords.Set ( tResult.m_hWordStats );

	m_dPools[tArgs.m_iTag] = { tResult.m_pMva, tResult.m_pStrings, tResult.m_bArenaProhibit };
	m_tResult.m_iTotalMatches += tResult.m_iTotalMatches;
	m_tResult.m_iBadRows += tResult.m_iBadRows;
	return true;
}
