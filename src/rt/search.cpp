// How a live index answers: first its disk chunks, the newest first, each as the plain index that it is, or all at once
// when few documents are sought by their ids; then the segments in memory. A match carries the number of the part that
// it came from: 0 for a plain index that was searched into the same result before, segments from 1 on, then chunks.

#include "index/keywords.h"
#include "index/query.h"
#include "plainindex/plain_index.h"
#include "plainindex/update_arena.h"
#include "query/fulltext/keyword_expansion.h"
#include "query/fulltext/query_parser.h"
#include "query/fulltext/query_tree.h"
#include "query/killed_ids.h"
#include "query/word_stat_checker.h"
#include "rt/rt_index.h"
#include "rt/rt_posting_readers.h"
#include "search/index_query.h"
#include "search/index_search.h"
#include "search/wanted_ids.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace
{
constexpr int FIRST_SEGMENT = 1; ///< the tag of its matches

/// Counts words in the parts that the search has: it must not ask the index for others.
class SnapshotWords_c final : public IVexKeywordsStat
{
public:
	SnapshotWords_c ( const RtIndex_t & tIndex, const VexChunkGuard_t & tGuard )
		: m_tIndex ( tIndex ), m_tGuard ( tGuard )
	{
	}
	bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords ) const override
	{
		m_tIndex.FillKeywords ( dKeywords, m_tGuard );
		return true;
	}

private:
	const RtIndex_t & m_tIndex;
	const VexChunkGuard_t & m_tGuard;
};

/// Counts the documents of each word once: all parts of a search ask for the same words.
class KnownWords_c final : public IVexKeywordsStat
{
public:
	KnownWords_c ( const IVexKeywordsStat & tCounts, CVexQueryProfile * pProfile )
		: m_tCounts ( tCounts ), m_pProfile ( pProfile )
	{
	}
	bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords ) const override
	{
		const CVexScopedProfile tProfile ( m_pProfile, VEX_QSTATE_LOCAL_DF );
		vex::Vector_T<CVexKeywordInfo> dNew;
		for ( const CVexKeywordInfo & tWord : dKeywords )
			if ( !m_hDocs.Exists ( tWord.m_sTokenized ) )
				dNew.Add ( tWord );
		if ( !dNew.IsEmpty () && !m_tCounts.FillKeywords ( dNew ) )
			return false;
		for ( const CVexKeywordInfo & tWord : dNew )
			m_hDocs.Add ( tWord.m_iDocs, tWord.m_sTokenized );
		for ( CVexKeywordInfo & tWord : dKeywords )
			tWord.m_iDocs += *m_hDocs ( tWord.m_sTokenized );
		return true;
	}

private:
	const IVexKeywordsStat & m_tCounts;
	CVexQueryProfile * const m_pProfile;
	mutable VexStrHash_T<int> m_hDocs;
};

/// The search of one query over one snapshot of a live index.
class LiveSearch_c
{
public:
	LiveSearch_c ( const RtIndex_t & tIndex, const CVexQuery & tQuery, CVexQueryResult & tResult,
		VecTraits_T<IVexMatchSorter *> dSorters, const CVexMultiQueryArgs & tArgs );
	[[nodiscard]] bool Run ();

private:
	const RtIndex_t & m_tIndex;
	const CVexQuery & m_tQuery;
	CVexQueryResult & m_tResult;
	const VecTraits_T<IVexMatchSorter *> m_dSorters;
	const CVexMultiQueryArgs & m_tArgs;
	const VexChunkGuard_t m_tGuard;
	const LiveSetup_c & m_tSetup;
	const ArenaReader_c m_tLists; ///< of all chunks
	SearchLimits_c m_tLimits;	  ///< all parts draw on them
	int64_t m_iTotalDocs;
	const SnapshotWords_c m_tOwnCounts;
	std::optional<KnownWords_c> m_tCounts;	///< of the words in all parts, or in all indexes of the caller
	CVexFixedVector<ValuePools_t> m_dPools; ///< by the tags of matches
	CVexFixedVector<uint32_t> m_dNoRow;		///< attributes of zeros

	// the words of the oldest chunk, and of indexes before this one; those of the newest chunk
	VexWordStatChecker_t m_tOldWords;
	VexWordStatChecker_t m_tNewWords;

	void SwitchState ( int eState ) const
	{
		if ( m_tResult.m_pProfile )
			m_tResult.m_pProfile->Switch ( eState );
	}
	int GetFirstChunkTag () const { return FIRST_SEGMENT + int ( m_tGuard.m_dRamSegs.GetLength () ); }
	/// What a part gets.
	CVexMultiQueryArgs MakeArgs ( const KillListVector & dKilled ) const;
	void ShareCounts ();
	void WarnOfOtherWords ();
	bool IsSoundScan () const;
	[[nodiscard]] bool SearchChunks ();
	[[nodiscard]] bool SearchChunk ( int iChunk, const KillListVector & dKilled, KillListTrait_t dDeadRows );
	[[nodiscard]] bool SearchByIds ( VecTraits_T<const uint64_t> dIds, const CVexMultiQueryArgs & tArgs );
	void AddWords ( const CVexQueryResult & tChunk );
	[[nodiscard]] bool SearchSegments ();
	[[nodiscard]] bool ParseText ( CVexDict & tDict, CVexScopedPayload & dPayloads, XQQuery_t & tParsed );
};
} // namespace

LiveSearch_c::LiveSearch_c ( const RtIndex_t & tIndex, const CVexQuery & tQuery, CVexQueryResult & tResult,
	VecTraits_T<IVexMatchSorter *> dSorters, const CVexMultiQueryArgs & tArgs )
	: m_tIndex ( tIndex ), m_tQuery ( tQuery ), m_tResult ( tResult ), m_dSorters ( dSorters ), m_tArgs ( tArgs ),
	  m_tGuard ( tIndex.GetReaderChunks () ), m_tSetup ( m_tGuard.GetSetup () ), m_tLimits ( tQuery ),
	  m_iTotalDocs ( tArgs.m_iTotalDocs ? tArgs.m_iTotalDocs : m_tGuard.GetTotalDocs () ),
	  m_tOwnCounts ( tIndex, m_tGuard ), m_dPools ( GetFirstChunkTag () + m_tGuard.m_dDiskChunks.GetLength () ),
	  m_dNoRow ( m_tSetup.GetMatchSchema ().GetRowSize () )
{
	m_dNoRow.Fill ( 0 );
}

CVexMultiQueryArgs LiveSearch_c::MakeArgs ( const KillListVector & dKilled ) const
{
	CVexMultiQueryArgs tArgs ( dKilled, m_tArgs.m_iIndexWeight );
	tArgs.m_uPackedFactorFlags = m_tArgs.m_uPackedFactorFlags;
	tArgs.m_bLocalDF = m_tArgs.m_bLocalDF;
	tArgs.m_pCounts = m_tCounts ? &*m_tCounts : nullptr;
	tArgs.m_pLocalDocs = m_tArgs.m_pLocalDocs;
	tArgs.m_iTotalDocs = m_iTotalDocs;
	tArgs.m_pFieldLens = m_tArgs.m_pFieldLens ? m_tArgs.m_pFieldLens : m_tGuard.GetFieldLens ();
	tArgs.m_iFieldLenDocs = m_tArgs.m_pFieldLens ? m_tArgs.m_iFieldLenDocs : m_tGuard.GetTotalDocs ();
	tArgs.m_bModifySorterSchemas = false; // the next part needs them as they are
	return tArgs;
}

/// All parts weigh a word alike when they count it in all of them.
void LiveSearch_c::ShareCounts ()
{
	if ( m_tArgs.m_pCounts )
		m_tCounts.emplace ( *m_tArgs.m_pCounts, m_tResult.m_pProfile );
	if ( m_tCounts || m_tArgs.m_pLocalDocs || !m_tArgs.m_bLocalDF || m_tGuard.m_dDiskChunks.IsEmpty () )
		return;
	m_tCounts.emplace ( m_tOwnCounts, m_tResult.m_pProfile );
	m_iTotalDocs = 0; // with the dead ones, which the words count too
	for ( const SegmentPtr_t & pSegment : m_tGuard.m_dRamSegs )
		m_iTotalDocs += pSegment->m_pRows->m_iRowCount;
	for ( const ChunkPtr_t & pChunk : m_tGuard.m_dDiskChunks )
		m_iTotalDocs += pChunk->GetStats ().m_iTotalDocuments;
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

/// Without words, nor what makes a search of the chunks fail before it looks at conditions.
bool LiveSearch_c::IsSoundScan () const
{
	CVexString sFault; // filters tell it
	return vexGetQueryParser ( m_tQuery ).IsFullscan ( m_tQuery ) && m_tSetup.GetMatchSchema ().GetAttrsCount () &&
		   ( m_tQuery.m_dFilterTree.IsEmpty () ||
			   vexIsFilterTreeSound ( m_tQuery.m_dFilterTree, m_tQuery.m_dFilters.GetLength (), sFault ) );
}

bool LiveSearch_c::SearchChunks ()
{
	m_tOldWords.Set ( m_tResult.m_hWordStats );
	KillListVector dKilled = m_tArgs.m_dKillList;
	for ( const KlistRefcounted_t * pList : m_tGuard.GetChunkKills ().GetLists () )
		if ( !pList->m_dIds.IsEmpty () )
			dKilled.Add ( pList->m_dIds );
	if ( !m_tGuard.m_dDiskChunks.IsEmpty () && IsSoundScan () )
	{
		const CVexMultiQueryArgs tArgs = MakeArgs ( dKilled );
		WantedIds_c tIds ( m_tQuery, tArgs );
		if ( tIds.AreFew () )
			return SearchByIds ( tIds.Get (), tArgs );
	}
	const bool bScan = vexGetQueryParser ( m_tQuery ).IsFullscan ( m_tQuery );
	const HiddenDocs_t & dHidden = m_tGuard.m_pContents->m_dHidden;
	for ( int i = int ( m_tGuard.m_dDiskChunks.GetLength () ) - 1; i >= 0; i-- )
	{
		const bool bListed = i < dHidden.GetLength ();
		const int64_t iLists = dKilled.GetLength ();
		// scans count how many rows are hidden, for which each id needs one here; words are as fast with any lists
		KillListTrait_t dDeadRows;
		if ( bListed )
			dDeadRows = dHidden[i]->m_dIds;
		if ( !bScan && !dDeadRows.IsEmpty () )
			dKilled.Add ( std::exchange ( dDeadRows, {} ) );
		if ( !SearchChunk ( i, dKilled, dDeadRows ) )
			return false;
		dKilled.Resize ( iLists );
		const CVexIndex & tChunk = *m_tGuard.m_dDiskChunks[i];
		if ( !bListed && tChunk.GetKillListSize () ) // nobody has sought its ids in the others yet
			dKilled.Add ( { tChunk.GetKillList (), tChunk.GetKillListSize () } );
		if ( m_tLimits.IsFull () || ( i && m_tLimits.MustStop () ) )
			break;
	}
	return true;
}

bool LiveSearch_c::SearchChunk ( int iChunk, const KillListVector & dKilled, KillListTrait_t dDeadRows )
{
	const auto & tChunk = static_cast<const CVexIndex_VLN &> ( *m_tGuard.m_dDiskChunks[iChunk] );
	SwitchState ( VEX_QSTATE_INIT );
	CVexQueryResult tResult;
	tResult.m_pProfile = m_tResult.m_pProfile;
	CVexMultiQueryArgs tArgs = MakeArgs ( dKilled );
	tArgs.m_dDeadRows = dDeadRows;
	tArgs.m_iTag = GetFirstChunkTag () + iChunk;
	tArgs.m_pLimits = &m_tLimits;
	if ( !tChunk.MultiQuery ( &m_tQuery, &tResult, int ( m_dSorters.GetLength () ), m_dSorters.Begin (), tArgs ) )
		return vexFail ( m_tResult.m_sError, "%s", tResult.m_sError.scstr () );

	if ( !tResult.m_sWarning.IsEmpty () )
		m_tResult.m_sWarning = tResult.m_sWarning;
	AddWords ( tResult );
	if ( iChunk == m_tGuard.m_dDiskChunks.GetLength () - 1 )
		m_tNewWords.Set ( tResult.m_hWordStats );
	if ( !iChunk )
		m_tOldWords.Set ( tResult.m_hWordStats );
	m_dPools[tArgs.m_iTag] = tChunk.GetPools ();
	m_tResult.m_iBadRows += tResult.m_iBadRows;
	return true;
}

/// One search for all chunks: to set up one for each that has such a document takes longer than to find all of them.
bool LiveSearch_c::SearchByIds ( VecTraits_T<const uint64_t> dIds, const CVexMultiQueryArgs & tArgs )
{
	const RtContents_t & tContents = *m_tGuard.m_pContents;
	CVexFixedVector<SearchPart_t> dParts ( m_tGuard.m_dDiskChunks.GetLength () );
	vex::Vector_T<FoundRow_t> dRows;
	dRows.Reserve ( dIds.GetLength () );
	KilledIds_c tKilled ( m_tArgs.m_dKillList );
	for ( const uint64_t uID : dIds )
	{
		int64_t iChunk;
		const uint32_t * pRow = tKilled.Has ( uID ) ? nullptr : tContents.FindInChunks ( uID, iChunk );
		if ( !pRow )
			continue;
		const auto & tChunk = static_cast<const CVexIndex_VLN &> ( *m_tGuard.m_dDiskChunks[iChunk] );
		dParts[iChunk].m_tRows = tChunk.GetRows ();
		dParts[iChunk].m_tPools = m_dPools[GetFirstChunkTag () + iChunk] = tChunk.GetPools ();
		dRows.Add ( { int ( iChunk ), pRow } );
	}
	if ( dRows.IsEmpty () && !m_tGuard.m_dRamSegs.IsEmpty () )
		return true; // the search of these finds the faults of the query
	// as searches of the chunks would come to them: those that have hidden documents don't take ids as they are listed
	const auto fnOrder = [&] ( const FoundRow_t & tRow )
	{
		const HiddenDocs_t & dHidden = tContents.m_dHidden;
		const bool bAsListed = tRow.m_iPart >= dHidden.GetLength () || dHidden[tRow.m_iPart]->m_dIds.IsEmpty ();
		const uint64_t uID = vexRowDocid ( tRow.m_pRow );
		return std::pair ( -tRow.m_iPart, bAsListed ? 0 : m_tQuery.m_bReverseScan ? ~uID : uID );
	};
	std::ranges::stable_sort ( dRows, {}, fnOrder );
	IndexSearch_c tSearch ( m_tSetup, m_tQuery, m_tResult, m_dSorters, tArgs, m_tLimits );
	if ( !tSearch.Setup ( m_tSetup.GetMatchSchema (), dParts, GetFirstChunkTag () ) || !tSearch.ScanFound ( dRows ) )
		return false;
	tSearch.Finish ();
	return true;
}

void LiveSearch_c::AddWords ( const CVexQueryResult & tChunk )
{
	m_tOldWords.DumpDiffer ( tChunk.m_hWordStats, m_tIndex.GetName (), m_tResult.m_sWarning );
	const bool bFirst = !m_tResult.m_hWordStats.GetLength ();
	for ( const auto & tWord : tChunk.m_hWordStats )
		if ( bFirst || m_tResult.m_hWordStats.Exists ( tWord.m_tKey ) )
		{
			CVexQueryResultMeta::WordStat_t & tStat = m_tResult.m_hWordStats.AddUnique ( tWord.m_tKey );
			tStat.m_iDocs += tWord.m_tValue.m_iDocs;
			tStat.m_iHits += tWord.m_tValue.m_iHits;
		}
}

bool LiveSearch_c::ParseText ( CVexDict & tDict, CVexScopedPayload & dPayloads, XQQuery_t & tParsed )
{
	ExpansionContext_t tExpansion = m_tIndex.MakeExpansionContext ( m_tGuard );
	tExpansion.m_pLimits = &m_tLimits;
	IndexWords_t tWords{ m_tSetup, m_tSetup.GetMatchSchema (), tDict };
	tWords.m_pCounts = &m_tOwnCounts;
	if ( m_tSetup.m_tFormat.m_bKeywords && m_tSetup.IsStarDict () )
		tWords.m_pExpansion = &tExpansion;
	return vexParseIndexQuery ( m_tQuery, tWords, m_tResult, dPayloads, tParsed );
}

/// Also for an index without any documents, which finds the faults of a query.
bool LiveSearch_c::SearchSegments ()
{
	const int iSegments = int ( m_tGuard.m_dRamSegs.GetLength () );
	CVexFixedVector<SearchPart_t> dParts ( iSegments );
	for ( int i = 0; i < iSegments; i++ )
	{
		const RtSegment_t & tSegment = *m_tGuard.m_dRamSegs[i];
		dParts[i].m_tRows = tSegment.m_pRows->GetTable ();
		dParts[i].m_tPools = m_dPools[FIRST_SEGMENT + i];
		dParts[i].m_pNoRow = m_dNoRow.Begin ();
		dParts[i].m_dKilled = tSegment.m_pKilledIds->m_dIds;
	}
	const CVexMultiQueryArgs tArgs = MakeArgs ( m_tArgs.m_dKillList );

	// in this order, as the ranker reads all of them until it goes
	CVexScopedPayload dPayloads;
	XQQuery_t tParsed;
	RtQwordSetup_t tSetup ( m_tGuard );
	IndexSearch_c tSearch ( m_tSetup, m_tQuery, m_tResult, m_dSorters, tArgs, m_tLimits );
	tSearch.GetContext ().m_bSkipQCache = true; // the segments change all the time
	if ( !tSearch.Setup ( m_tSetup.GetMatchSchema (), dParts, FIRST_SEGMENT ) )
		return false;
	const QueryParser_i & tParser = vexGetQueryParser ( m_tQuery );
	bool bScan = tParser.IsFullscan ( m_tQuery );
	if ( !bScan )
	{
		const CVexScopedProfile tProfile ( m_tResult.m_pProfile, VEX_QSTATE_DICT_SETUP );
		tSetup.m_pDict = m_tSetup.GetQueryDict ();
		if ( !ParseText ( *tSetup.m_pDict, dPayloads, tParsed ) )
			return false;
		bScan = tParser.IsFullscan ( tParsed );
	}
	if ( bScan )
	{
		if ( !tSearch.MultiScan () )
			return false;
	}
	else
	{
		if ( !tSearch.CreateRanker ( tParsed, tSetup ) )
			return false;
		WarnOfOtherWords ();
		if ( !tSearch.MatchExtended () )
			return false;
	}
	tSearch.Finish ();
	return true;
}

bool LiveSearch_c::Run ()
{
	if ( !m_tIndex.CheckSchemaVersion ( m_tArgs.m_iSchemaVersion, m_tSetup.m_iSchemaVersion, m_tResult.m_sError ) ||
		 !vexTakeSorters ( m_dSorters, true, m_tResult.m_sError ) )
		return false;
	const CVexScopedProfile tProfile ( m_tResult.m_pProfile, VEX_QSTATE_INIT );
	const int iSegments = int ( m_tGuard.m_dRamSegs.GetLength () );
	const bool bChunks = !m_tGuard.m_dDiskChunks.IsEmpty ();
	m_dPools[0] = { m_tResult.m_pMva, m_tResult.m_pStrings, m_tResult.m_bArenaProhibit }; // of an index before this one
	for ( int i = 0; i < iSegments; i++ )
	{
		const RtRows_t & tRows = *m_tGuard.m_dRamSegs[i]->m_pRows;
		const auto & dTexts = tRows.m_pTexts->m_dPool;
		m_dPools[FIRST_SEGMENT + i] = {
			tRows.m_dMvaPool.Begin (), dTexts.Begin (), false, tRows.m_dMvaPool.GetLength (), dTexts.GetLength () };
	}
	ShareCounts ();
	if ( !SearchChunks () )
		return false;
	if ( bChunks && ( !iSegments || m_tLimits.IsFull () ) )
		WarnOfOtherWords (); // the chunks have told the rest
	else if ( !SearchSegments () )
		return false;
	SwitchState ( VEX_QSTATE_STANDALONE );
	if ( m_tArgs.m_bModifySorterSchemas )
		MakeSortersStandalone ( m_dSorters, m_dPools );
	m_tLimits.Report ( m_tResult );
	return true;
}

bool RtIndex_t::MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	if ( !CheckLoaded ( pResult->m_sError ) )
		return false;
	const int64_t tmStart = vexMicroTimer ();
	const vex::Vector_T<IVexMatchSorter *> dSorters = vexCollectSorters ( ppSorters, iSorters );
	const bool bDone = !dSorters.IsEmpty () && LiveSearch_c ( *this, *pQuery, *pResult, dSorters, tArgs ).Run ();
	pResult->m_iQueryTime = int ( ( vexMicroTimer () - tmStart ) / 1000 );
	return bDone;
}
