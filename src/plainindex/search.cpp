// How a plain index answers: all queries of a batch are parsed before the first one runs, so that they can share what
// they have in common. A single query is a batch of one.

#include "plainindex/plain_index.h"

#include "index/query.h"
#include "match/subtree_cache.h"
#include "plainindex/disk_posting_reader.h"
#include "plainindex/update_arena.h"
#include "query/fulltext/common_subtrees.h"
#include "query/fulltext/query_parser.h"
#include "query/fulltext/query_tree.h"
#include "query/word_stat_checker.h"
#include "search/index_query.h"
#include "search/index_search.h"
#include "text/dictionary/dictionary.h"

#include <deque>

// One query on its way through RunBatch: a first loop parses it, a second one runs it, and what is
// known of it waits here in between.
struct CVexIndex_VLN::BatchedQuery_t
{
	const CVexQuery * m_pQuery = nullptr;
	CVexQueryResult * m_pResult = nullptr;
	// Emptied when they can't be taken; such a query is passed over and m_bFound stays false.
	vex::Vector_T<IVexMatchSorter *> m_dSorters;
	bool m_bScan = false;
	bool m_bFound = false;					///< false for a query that failed
	VexWordStatChecker_t m_tEarlierWords{}; ///< of indexes that were searched before
	// The caller's, or one of RunBatch's own, which is gone when the batch ends.
	SearchLimits_c * m_pLimits = nullptr;

	bool IsParsed () const { return m_bFound && !m_bScan; }
};

namespace
{
/// Tells the queries of a batch apart. Who asks a single one counts its reads.
class ScopedIOStats_c
{
public:
	ScopedIOStats_c ( CVexIOStats & tStats, bool bBatch ) : m_pStats ( bBatch ? &tStats : nullptr )
	{
		if ( m_pStats )
			m_pStats->Start ();
	}
	~ScopedIOStats_c ()
	{
		if ( m_pStats )
			m_pStats->Stop ();
	}
	ScopedIOStats_c ( const ScopedIOStats_c & ) = delete;
	ScopedIOStats_c & operator= ( const ScopedIOStats_c & ) = delete;

private:
	CVexIOStats * const m_pStats;
};
} // namespace

ExpansionContext_t CVexIndex_VLN::MakeExpansionContext () const
{
	ExpansionContext_t tContext;
	tContext.m_pWordlist = &m_tWordlist;
	tContext.m_iMinPrefixLen = m_tSettings.m_iMinPrefixLen;
	tContext.m_iMinInfixLen = m_tSettings.m_iMinInfixLen;
	tContext.m_iExpansionLimit = m_iExpansionLimit;
	tContext.m_bHasExactForms = m_pDict->HasMorphology () || m_tSettings.m_bIndexExactWords;
	tContext.m_eHitless = m_tSettings.m_eHitless;
	return tContext;
}

CVexRefcountedPtr<CVexDict> CVexIndex_VLN::GetQueryDict () const
{
	// RunBatch asks for it at most once, and parsing works with this wrapped dictionary rather
	// than with m_pDict itself.
	CVexRefcountedPtr<CVexDict> pDict ( GetStatelessDict ( m_pDict.Ptr () ) );
	SetupStarDict ( pDict );
	SetupExactDict ( pDict );
	return pDict;
}

bool CVexIndex_VLN::MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	// One query with all of the sorters, while MultiQueryEx has one sorter for each query.
	BatchedQuery_t tBatched{ pQuery, pResult, vexCollectSorters ( ppSorters, iSorters ) };
	XQQuery_t tParsed;
	RunBatch ( { &tBatched, 1 }, &tParsed, tArgs );
	return tBatched.m_bFound;
}

bool CVexIndex_VLN::MultiQueryEx ( int iQueries, const CVexQuery * pQueries, CVexQueryResult ** ppResults,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	vex::Vector_T<BatchedQuery_t> dBatch;
	for ( int i = 0; i < iQueries; i++ )
		dBatch.Add ( { pQueries + i, ppResults[i], vexCollectSorters ( ppSorters + i, 1 ) } );
	CVexFixedVector<XQQuery_t> dParsed ( iQueries );
	const bool bShared = RunBatch ( dBatch, dParsed.Begin (), tArgs );
	bool bAny = false;
	for ( const BatchedQuery_t & tBatched : dBatch )
	{
		bAny |= tBatched.m_bFound;
		// -1 marks a failed query, and a scan keeps the value it had. In a batch of 3 with shared
		// subtrees a text query gets 3, without them 1.
		if ( !tBatched.m_bFound )
			tBatched.m_pResult->m_iMultiplier = -1;
		else if ( !tBatched.m_bScan )
			tBatched.m_pResult->m_iMultiplier = bShared ? iQueries : 1;
	}
	return bAny;
}

/// The trees are fresh, one for each query. True when some of them share subtrees.
bool CVexIndex_VLN::RunBatch (
	VecTraits_T<BatchedQuery_t> dBatch, XQQuery_t * pParsed, const CVexMultiQueryArgs & tArgs ) const
{
	// No query has m_bFound set yet, so returning here fails them all. One without sorters gets no
	// message, as it would have been passed over anyway.
	if ( !m_bPassedAlloc || m_bDebugCheck )
	{
		const CVexString sReason =
			m_bPassedAlloc ? vexFormat ( "index '%s' was opened only to be checked", GetName () ) : "index not preread";
		for ( BatchedQuery_t & tBatched : dBatch )
			if ( !tBatched.m_dSorters.IsEmpty () )
				tBatched.m_pResult->m_sError = sReason;
		return false;
	}
	// Lives until the function returns, so it also spans MakeSortersStandalone, which is still
	// given the pools.
	const ArenaReader_c tReader;
	const bool bBatch = dBatch.GetLength () > 1;
	CVexRefcountedPtr<CVexDict> pDict;
	CVexScopedPayload dPayloads;
	// A deque keeps its elements in place as it grows at the end, and m_pLimits points to them.
	std::deque<SearchLimits_c> dLimits;
	for ( int64_t i = 0; i < dBatch.GetLength (); i++ )
	{
		BatchedQuery_t & tBatched = dBatch[i];
		const QueryParser_i & tParser = vexGetQueryParser ( *tBatched.m_pQuery );
		const bool bTold = tArgs.m_iTag && !tArgs.m_bModifySorterSchemas; // the caller knows whose matches these are
		if ( !bTold && !vexTakeSorters ( tBatched.m_dSorters, false, tBatched.m_pResult->m_sError ) )
			tBatched.m_dSorters.Reset (); // what they have stays as it is
		if ( tBatched.m_dSorters.IsEmpty () )
			continue;
		tBatched.m_bScan = tParser.IsFullscan ( *tBatched.m_pQuery );
		tBatched.m_bFound = true;
		tBatched.m_pLimits = tArgs.m_pLimits ? tArgs.m_pLimits : &dLimits.emplace_back ( *tBatched.m_pQuery );
		// Paused here and after parsing, resumed in ParsedMultiQuery, so that a query's own limits
		// do not run while others have their turn. Limits from the caller are one object for the
		// whole batch.
		tBatched.m_pLimits->Pause ();
		if ( tBatched.m_bScan )
			continue;
		tBatched.m_pLimits->Resume ();
		const ScopedIOStats_c tStats ( tBatched.m_pResult->m_tIOStats, bBatch );
		const CVexScopedProfile tProfile ( tBatched.m_pResult->m_pProfile, VEX_QSTATE_DICT_SETUP );
		// Made for the first query with text; a batch of scans goes without, and pDict stays null.
		if ( !pDict )
			pDict = GetQueryDict ();
		// Before parsing, which gets the same result to work on; DumpDiffer later needs the words
		// as they were.
		tBatched.m_tEarlierWords.Set ( tBatched.m_pResult->m_hWordStats );
		tBatched.m_bFound = ParseText ( tBatched, *pDict, dPayloads, pParsed[i] );
		// Text that leaves no words to look for makes a scan too.
		tBatched.m_bScan = tBatched.m_bFound && tParser.IsFullscan ( pParsed[i] );
		// A failed query or a scan has no use for its tree. It goes before the trees are compared,
		// and the null keeps later steps from reaching it.
		if ( !tBatched.IsParsed () )
			delete std::exchange ( pParsed[i].m_pRoot, nullptr ); // nobody shares what it has
		tBatched.m_pLimits->Pause ();
	}

	// Waits until all queries are parsed, since it compares their trees. Without any text, or with
	// either cache limit at 0, nothing is marked and the cache is made for 0 nodes.
	const int iCommon = pDict && m_iMaxCachedDocs && m_iMaxCachedHits
							? vexMarkCommonSubtrees ( int ( dBatch.GetLength () ), pParsed )
							: 0;
	CVexQueryNodeCache tNodeCache ( iCommon, m_iMaxCachedDocs, m_iMaxCachedHits );
	for ( int64_t i = 0; i < dBatch.GetLength (); i++ )
		if ( BatchedQuery_t & tBatched = dBatch[i]; tBatched.m_bFound )
		{
			const ScopedIOStats_c tStats ( tBatched.m_pResult->m_tIOStats, bBatch );
			// A query that parsed may still fail while it runs; the others go on.
			tBatched.m_bFound = ParsedMultiQuery ( tBatched, pParsed[i], pDict, tArgs, tNodeCache );
		}
	if ( tArgs.m_bModifySorterSchemas )
		for ( BatchedQuery_t & tBatched : dBatch )
		{
			const CVexScopedProfile tProfile ( tBatched.m_pResult->m_pProfile, VEX_QSTATE_STANDALONE );
			const ValuePools_t tPools = GetPools ();
			MakeSortersStandalone ( tBatched.m_dSorters, { &tPools, 1 } );
		}
	return iCommon > 0;
}

bool CVexIndex_VLN::ParseText (
	const BatchedQuery_t & tBatched, CVexDict & tDict, CVexScopedPayload & dPayloads, XQQuery_t & tParsed ) const
{
	ExpansionContext_t tExpansion = MakeExpansionContext ();
	tExpansion.m_pLimits = tBatched.m_pLimits;
	IndexWords_t tWords{ *this, m_tSchema, tDict };
	tWords.m_pCounts = this;
	// Expansion is on only if the dictionary keeps keywords and prefixes or infixes are indexed.
	// The pointer is to a local, so tWords must not be used after this call.
	if ( m_pDict->GetSettings ().m_bKeywordsDict &&
		 ( m_tSettings.m_iMinPrefixLen > 0 || m_tSettings.m_iMinInfixLen > 0 ) )
		tWords.m_pExpansion = &tExpansion;
	return vexParseIndexQuery ( *tBatched.m_pQuery, tWords, *tBatched.m_pResult, dPayloads, tParsed );
}

ValuePools_t CVexIndex_VLN::GetPools () const
{
	// Pointers into the mappings, not copies, so they hold only as long as the index keeps these
	// mapped.
	return { m_tMva.Begin (), m_tString.Begin (), m_bArenaProhibit, m_tMva.GetLength (), m_tString.GetLength () };
}

/// Runs one query, whose tree is empty when it has no words.
bool CVexIndex_VLN::ParsedMultiQuery ( const BatchedQuery_t & tBatched, const XQQuery_t & tParsed,
	const CVexRefcountedPtr<CVexDict> & pDict, const CVexMultiQueryArgs & tArgs, CVexQueryNodeCache & tNodeCache ) const
{
	const CVexQuery & tQuery = *tBatched.m_pQuery;
	CVexQueryResult & tResult = *tBatched.m_pResult;
	const int64_t iStart = vexMicroTimer ();
	const CVexScopedProfile tProfile ( tResult.m_pProfile, VEX_QSTATE_INIT );
	const bool bExtern = m_tSettings.m_eDocinfo == VEX_DOCINFO_EXTERN;
	// A scan walks the rows, so it needs them stored apart and with attributes; a text query does
	// not.
	if ( tBatched.m_bScan && ( !bExtern || !m_tSchema.GetAttrsCount () ) )
		return vexFail ( tResult.m_sError, "fullscan requires extern docinfo" );

	SearchLimits_c & tLimits = *tBatched.m_pLimits;
	tLimits.Resume ();
	SearchPart_t tPart;
	if ( bExtern )
		tPart.m_tRows = m_tRows;
	tPart.m_tPools = GetPools ();
	tPart.m_pNoRow = m_dMinRow.Begin ();
	tPart.m_tBlocks = MinMaxBlocks_c ( m_pMinMax, m_iMinMaxBlocks, m_tRows.GetStride () );
	tPart.m_dKilled = tArgs.m_dDeadRows;

	CVexAutofile tDoclist, tHitlist;
	const bool bMapped = !vexGetIOStats (); // whoever counts reads wants to see them
	// Needed when reads are counted and the index keeps no files open itself. Before version 3 the
	// hits are read from vxd as well.
	if ( !tBatched.m_bScan && !bMapped && !m_bKeepFilesOpen )
	{
		const CVexScopedProfile tOpening ( tResult.m_pProfile, VEX_QSTATE_OPEN );
		if ( tDoclist.Open ( GetIndexFileName ( "vxd" ), O_RDONLY, tResult.m_sError ) < 0 ||
			 tHitlist.Open ( GetIndexFileName ( m_uVersion >= 3 ? "vxp" : "vxd" ), O_RDONLY, tResult.m_sError ) < 0 )
			return false;
	}
	DiskIndexQwordSetup_c tSetup ( m_bKeepFilesOpen ? m_tDoclistFile : tDoclist,
		m_bKeepFilesOpen ? m_tHitlistFile : tHitlist, m_tWordlist, m_tSkiplists );
	tSetup.m_bMapped = bMapped;
	tSetup.m_dDoclists = m_tDoclists;
	tSetup.m_dHitlists = m_tHitlists;
	tSetup.m_pDict = pDict;
	tSetup.m_eDocinfo = m_tSettings.m_eDocinfo;
	tSetup.m_uMinDocid = m_uMinDocid;
	if ( m_tSettings.m_eDocinfo == VEX_DOCINFO_INLINE )
	{
		tSetup.m_iInlineRowitems = m_tSchema.GetRowSize ();
		tSetup.m_pMinRow = m_dMinRow.Begin ();
	}
	tSetup.m_pProfile = tResult.m_pProfile;

	IndexSearch_c tSearch ( *this, tQuery, tResult, tBatched.m_dSorters, tArgs, tLimits );
	// An empty index goes in as 0 parts, so the search is still set up and finished, with nothing
	// to look at.
	if ( !tSearch.Setup ( m_tSchema, { &tPart, m_bIsEmpty ? 0 : 1 }, tArgs.m_iTag ) )
		return false;
	if ( tBatched.m_bScan )
	{
		if ( !tSearch.MultiScan () )
			return false;
	}
	else
	{
		if ( !tSearch.CreateRanker ( tParsed, tSetup, &tNodeCache ) )
			return false;
		// Compares the word stats with those kept before parsing; the warning takes what differs.
		tBatched.m_tEarlierWords.DumpDiffer ( tResult.m_hWordStats, m_sIndexName.cstr (), tResult.m_sWarning );
		if ( !tSearch.MatchExtended () )
			return false;
	}
	tSearch.Finish ();
	// Rows hold offsets into the pools, so whoever reads the matches later needs these too.
	tResult.m_pMva = tPart.m_tPools.m_pMva;
	tResult.m_pStrings = tPart.m_tPools.m_pStrings;
	tResult.m_bArenaProhibit = tPart.m_tPools.m_bArenaProhibit;
	// Added to what the result already has, in whole milliseconds: 2900 microseconds add 2.
	// Parsing is not in it, as it was over before iStart.
	tResult.m_iQueryTime += int ( ( vexMicroTimer () - iStart ) / 1000 );
	// Limits from the caller may go on past this query, so reporting them is left to the caller.
	if ( !tArgs.m_pLimits )
		tLimits.Report ( tResult );
	return true;
}
