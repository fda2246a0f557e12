// Searches for words: the query is parsed and widened by the dictionary, a ranker walks the posting lists, and its
// matches go to the sorters.

#include "plainindex/plain_index.h"

#include "base/random.h"
#include "base/threads.h"
#include "index/query.h"
#include "match/ranker_factory.h"
#include "match/search_limits.h"
#include "match/subtree_cache.h"
#include "plainindex/disk_posting_reader.h"
#include "plainindex/finish_matches.h"
#include "query/fulltext/common_subtrees.h"
#include "query/fulltext/query_parser.h"
#include "query/fulltext/query_tree.h"
#include "query/query_context.h"
#include "query/word_stat_checker.h"
#include "search/index_query.h"
#include "text/dictionary/dictionary.h"

#include <memory>

// Profiles are optional; without one this does nothing.
static void SwitchState ( const CVexQueryResult & tResult, int eState )
{
	if ( tResult.m_pProfile )
		tResult.m_pProfile->Switch ( eState );
}

// The context points to the word list of the index and does not copy it, so it must not outlive
// the index.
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

// Parses with the given dictionary and leaves tree and payloads with the caller. tExpansion is
// local and tWords points to it, so neither may be kept beyond this call.
bool CVexIndex_VLN::ParseText ( const CVexQuery & tQuery, CVexDict & tDict, CVexQueryResult & tResult,
	CVexScopedPayload & dPayloads, XQQuery_t & tParsed ) const
{
	const ExpansionContext_t tExpansion = MakeExpansionContext ();
	IndexWords_t tWords{ *this, m_tSchema, tDict };
	tWords.m_pCounts = this;
	// Widening by prefixes or infixes needs a dictionary that holds the keywords and an index with
	// a minimum length for either. Otherwise no context is passed on.
	if ( m_pDict->GetSettings ().m_bKeywordsDict &&
		 ( m_tSettings.m_iMinPrefixLen > 0 || m_tSettings.m_iMinInfixLen > 0 ) )
		tWords.m_pExpansion = &tExpansion;
	return vexParseIndexQuery ( tQuery, tWords, tResult, dPayloads, tParsed );
}

// Searches are const and leave the index's own dictionary alone; each gets one derived from it
// here. The two setups take the result of the step before, so their order counts.
CVexRefcountedPtr<CVexDict> CVexIndex_VLN::GetQueryDict () const
{
	CVexRefcountedPtr<CVexDict> pDict ( GetStatelessDict ( m_pDict.Ptr () ) );
	SetupStarDict ( pDict );
	SetupExactDict ( pDict );
	return pDict;
}

// Runs one query for a group of sorters. The query may turn out to be a scan at two points, before
// and after parsing; otherwise the parsed tree goes to ParsedMultiQuery.
bool CVexIndex_VLN::MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	vex::Vector_T<IVexMatchSorter *> dSorters;
	// Callers may pass null for sorters they do not need. If none is left the search fails without
	// a message.
	for ( int i = 0; i < iSorters; i++ )
		if ( ppSorters[i] )
			dSorters.Add ( ppSorters[i] );
	if ( dSorters.IsEmpty () )
		return false;
	// The order matters to MatchExtended: it replaces the weight at the first sorter that
	// randomizes, and those behind it see the drawn one.
	dSorters.Sort ( CmpPSortersByRandom_fn () );
	const int iCount = int ( dSorters.GetLength () );
	auto fnScan = [&] { return MultiScan ( *pQuery, *pResult, iCount, dSorters.Begin (), tArgs ); };
	if ( vexGetQueryParser ( *pQuery ).IsFullscan ( *pQuery ) )
		return fnScan ();
	// MultiScan makes this check itself, so the scan above needs none.
	if ( !m_bPassedAlloc )
		return vexFail ( pResult->m_sError, "index not preread" );

	SwitchState ( *pResult, VEX_QSTATE_DICT_SETUP );
	CVexRefcountedPtr<CVexDict> pDict = GetQueryDict ();
	// Declared before the tree and therefore destroyed after it, so that nodes do not outlive
	// payloads they may refer to.
	CVexScopedPayload dPayloads;
	XQQuery_t tParsed;
	VexWordStatChecker_t tChecker;
	// Has to see the word statistics before parsing and ranker setup get hold of the result.
	// ParsedMultiQuery compares the two states later.
	tChecker.Set ( pResult->m_hWordStats );
	if ( !ParseText ( *pQuery, *pDict, *pResult, dPayloads, tParsed ) )
		return false;
	// Asked again of the tree, since parsing may leave nothing to search for in a text that was
	// not empty.
	if ( vexGetQueryParser ( *pQuery ).IsFullscan ( tParsed ) )
		return fnScan ();

	// A limit of 0 for either documents or hits switches the cache off.
	const bool bCached = m_iMaxCachedDocs && m_iMaxCachedHits;
	// Leaves its marks in the tree, so it has to run before the ranker is made from it.
	const int iCommon = bCached ? vexMarkCommonSubtrees ( 1, &tParsed ) : 0;
	CVexQueryNodeCache tNodeCache ( iCommon, m_iMaxCachedDocs, m_iMaxCachedHits );
	const bool bFound = ParsedMultiQuery ( *pQuery, *pResult, dSorters, tParsed, pDict, tArgs, tNodeCache, tChecker );
	// Also done after a failed search, as bFound is not asked. The scans above have returned by
	// now, and MultiScan converts its own sorters.
	if ( tArgs.m_bModifySorterSchemas )
	{
		CVexScopedProfile tProfile ( pResult->m_pProfile, VEX_QSTATE_STANDALONE );
		MakeSortersStandalone ( dSorters.Begin (), iCount, m_tMva.Begin (), m_tString.Begin (), m_bArenaProhibit );
	}
	return bFound;
}

namespace
{
// Stops the counting on every way out of a scope, which the loops of MultiQueryEx need as they use
// continue. It is not copyable because a copy would stop the same statistics twice.
class ScopedIOStats_c
{
public:
	explicit ScopedIOStats_c ( CVexIOStats & tStats ) : m_tStats ( tStats ) { m_tStats.Start (); }
	~ScopedIOStats_c () { m_tStats.Stop (); }
	ScopedIOStats_c ( const ScopedIOStats_c & ) = delete;
	ScopedIOStats_c & operator= ( const ScopedIOStats_c & ) = delete;

private:
	CVexIOStats & m_tStats;
};
} // namespace

// Runs several queries, with ppSorters[i] belonging to query i. All texts are parsed before the
// first is searched, so that subtrees common to them can be found and cached. One failure does not
// stop the others: it is marked by a multiplier of -1, and the return value tells whether anything
// ran.
bool CVexIndex_VLN::MultiQueryEx ( int iQueries, const CVexQuery * pQueries, CVexQueryResult ** ppResults,
	IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const
{
	if ( iQueries == 1 )
		return MultiQuery ( pQueries, ppResults[0], 1, ppSorters, tArgs );
	if ( !m_bPassedAlloc )
	{
		// Nothing can run without the index, so the message goes into every result.
		for ( int i = 0; i < iQueries; i++ )
		{
			ppResults[i]->m_sError = "index not preread";
			ppResults[i]->m_iMultiplier = -1;
		}
		return false;
	}

	CVexRefcountedPtr<CVexDict> pDict = GetQueryDict ();
	CVexScopedPayload dPayloads;
	// Kept for all queries at once, because vexMarkCommonSubtrees needs the trees side by side.
	CVexFixedVector<XQQuery_t> dParsed ( iQueries );
	CVexFixedVector<VexWordStatChecker_t> dCheckers ( iQueries );
	bool bAnyRan = false;
	bool bAnyParsed = false;
	vex::Vector_T<IVexMatchSorter *> dUnfinished; // scans convert their sorters themselves
	for ( int i = 0; i < iQueries; i++ )
	{
		CVexQueryResult & tResult = *ppResults[i];
		auto fnScan = [&]
		{
			if ( MultiScan ( pQueries[i], tResult, 1, ppSorters + i, tArgs ) )
				bAnyRan = true;
			else
				tResult.m_iMultiplier = -1;
		};
		// The result is marked as failed and the tree stays without a root, which makes the second
		// loop pass over it.
		if ( !ppSorters[i] )
		{
			tResult.m_iMultiplier = -1;
			continue;
		}
		if ( pQueries[i].m_sQuery.IsEmpty () )
		{
			fnScan ();
			continue;
		}
		ScopedIOStats_c tStats ( tResult.m_tIOStats );
		dCheckers[i].Set ( tResult.m_hWordStats );
		const bool bParsed = ParseText ( pQueries[i], *pDict, tResult, dPayloads, dParsed[i] );
		if ( bParsed && vexGetQueryParser ( pQueries[i] ).IsFullscan ( dParsed[i] ) )
		{
			// Without its root the second loop does not take the query for a text search and run
			// it again.
			delete std::exchange ( dParsed[i].m_pRoot, nullptr );
			fnScan ();
		}
		else if ( bParsed )
		{
			bAnyParsed = true;
			dUnfinished.Add ( ppSorters[i] );
		}
		else
		{
			tResult.m_iMultiplier = -1;
			delete std::exchange ( dParsed[i].m_pRoot, nullptr );
			// A query that could not be parsed has a sorter nevertheless, which must be converted
			// like those of its neighbours at the end.
			dUnfinished.Add ( ppSorters[i] );
		}
	}

	if ( bAnyParsed )
	{
		const bool bCached = m_iMaxCachedDocs && m_iMaxCachedHits;
		// Looks across all the trees, so it cannot be moved into the loop below.
		const int iCommon = bCached ? vexMarkCommonSubtrees ( iQueries, dParsed.Begin () ) : 0;
		CVexQueryNodeCache tNodeCache ( iCommon, m_iMaxCachedDocs, m_iMaxCachedHits );
		for ( int i = 0; i < iQueries; i++ )
		{
			if ( !dParsed[i].m_pRoot || !ppSorters[i] )
				continue;
			ScopedIOStats_c tStats ( ppResults[i]->m_tIOStats );
			const bool bFound = ParsedMultiQuery (
				pQueries[i], *ppResults[i], { ppSorters + i, 1 }, dParsed[i], pDict, tArgs, tNodeCache, dCheckers[i] );
			// Tells how many queries shared the work: with three queries and a common subtree it
			// is 3 for each that succeeded, without one it is 1.
			ppResults[i]->m_iMultiplier = !bFound ? -1 : iCommon ? iQueries : 1;
			bAnyRan |= bFound;
		}
	}
	if ( tArgs.m_bModifySorterSchemas )
	{
		// The conversion is done for all queries together, and its time goes to the profile of the
		// first.
		CVexScopedProfile tProfile ( ppResults[0]->m_pProfile, VEX_QSTATE_STANDALONE );
		MakeSortersStandalone ( dUnfinished.Begin (), int ( dUnfinished.GetLength () ), m_tMva.Begin (),
			m_tString.Begin (), m_bArenaProhibit );
	}
	return bAnyRan;
}

// The search proper: sets up the context, posting lists, ranker and filters in this order, decides
// when rows are attached, lets MatchExtended fill the sorters and then completes the matches they
// kept. The marks for the cache must already be in the tree.
bool CVexIndex_VLN::ParsedMultiQuery ( const CVexQuery & tQuery, CVexQueryResult & tResult,
	VecTraits_T<IVexMatchSorter *> dSorters, const XQQuery_t & tParsed, const CVexRefcountedPtr<CVexDict> & pDict,
	const CVexMultiQueryArgs & tArgs, CVexQueryNodeCache & tNodeCache, const VexWordStatChecker_t & tChecker ) const
{
	const int64_t iStart = vexMicroTimer ();
	SearchLimits_c tOwnLimits ( tQuery );
	SearchLimits_c & tLimits = tArgs.m_pLimits ? *tArgs.m_pLimits : tOwnLimits;
	CVexScopedProfile tProfile ( tResult.m_pProfile, VEX_QSTATE_INIT );
	ScopedThreadPriority_c tPriority ( tQuery.m_bLowPriority );
	if ( tQuery.m_eMode < VEX_MATCH_ALL || tQuery.m_eMode > VEX_MATCH_EXTENDED2 ||
		 tQuery.m_eMode == VEX_MATCH_FULLSCAN )
		return vexFail ( tResult.m_sError, "INTERNAL ERROR: unknown matching mode (mode=%d)", int ( tQuery.m_eMode ) );

	// The largest schema is chosen by row size here, whereas MultiScan goes by the number of
	// attributes.
	int iLargest = 0;
	for ( int i = 1; i < dSorters.GetLength (); i++ )
		if ( dSorters[i]->GetSchema ()->GetRowSize () > dSorters[iLargest]->GetSchema ()->GetRowSize () )
			iLargest = i;
	const IVexSchema & tSchema = *dSorters[iLargest]->GetSchema ();
	vex::Vector_T<const IVexSchema *> dOtherSchemas;
	SorterSchemas ( dSorters.Begin (), int ( dSorters.GetLength () ), iLargest, dOtherSchemas );

	CVexQueryContext tCtx ( tQuery );
	tCtx.m_pProfile = tResult.m_pProfile;
	tCtx.m_pLocalDocs = tArgs.m_pLocalDocs;
	tCtx.m_pKillList = &tArgs.m_dKillList;
	// A caller that searches several indexes as one can pass their common total; 0 means that of
	// this index.
	tCtx.m_iTotalDocs = tArgs.m_iTotalDocs ? tArgs.m_iTotalDocs : m_tStats.m_iTotalDocuments;
	if ( !tCtx.SetupCalc ( &tResult, tSchema, m_tSchema, m_tMva.Begin (), m_bArenaProhibit, dOtherSchemas ) )
		return false;
	tCtx.SetStringPool ( m_tString.Begin () );
	tCtx.m_uPackedFactorFlags = tArgs.m_uPackedFactorFlags;
	// The search gets a cursor of its own, so that its position is not shared with other searches
	// of the index.
	tCtx.m_tRows = RowCursor_c ( m_tRows );

	// Declared before the ranker and so closed after it is gone. They stay unopened if the lists
	// are mapped or the index keeps its files open.
	CVexAutofile tDoclist, tHitlist;
	const bool bMapped = !vexGetIOStats (); // whoever counts reads wants to see them
	if ( !bMapped && !m_bKeepFilesOpen )
	{
		CVexScopedProfile tOpening ( tResult.m_pProfile, VEX_QSTATE_OPEN );
		// Before version 3 the hits are read from the same file as the documents.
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
	tSetup.m_pIndex = this;
	tSetup.m_eDocinfo = m_tSettings.m_eDocinfo;
	tSetup.m_uMinDocid = m_uMinDocid;
	tSetup.m_pLimits = &tLimits;
	if ( m_tSettings.m_eDocinfo == VEX_DOCINFO_INLINE )
	{
		tSetup.m_iInlineRowitems = m_tSchema.GetRowSize ();
		tSetup.m_pMinRow = m_dMinRow.Begin ();
	}
	for ( const IVexMatchSorter * pSorter : dSorters )
		tSetup.m_iDynamicRowitems = std::max ( tSetup.m_iDynamicRowitems, pSorter->GetSchema ()->GetDynamicSize () );
	tSetup.m_pCtx = &tCtx;
	tSetup.m_pProfile = tResult.m_pProfile;

	// Comes before the ranker is created, which is given this context.
	tCtx.BindWeights ( &tQuery, m_tSchema, tResult.m_sWarning );
	std::unique_ptr<IVexRanker> pRanker (
		vexCreateRanker ( tParsed, &tQuery, &tResult, tSetup, tCtx, tSchema, &tNodeCache ) );
	if ( !pRanker )
		return false;
	tChecker.DumpDiffer ( tResult.m_hWordStats, m_sIndexName.cstr (), tResult.m_sWarning );
	if ( ( tArgs.m_uPackedFactorFlags & 1 ) && tQuery.m_eRanker != VEX_RANK_EXPR )
		tResult.m_sWarning = "packedfactors() and bm25f() requires using an expression ranker";
	if ( !SetupRanker ( *pRanker, tCtx, dSorters, tResult ) )
		return false;
	// Comes after the ranker has been made, so that a query it cannot handle fails on an empty
	// index as well.
	if ( m_bIsEmpty )
		return true;
	if ( !CreateFilters ( tQuery, tArgs, tSchema, tQuery.m_sQuery.IsEmpty (), tCtx, tResult ) )
		return false;
	// The pair for the whole index can rule out every document before a posting list is walked.
	if ( tCtx.m_pFilter && m_iMinMaxBlocks > 0 && !CanMatchBlock ( *tCtx.m_pFilter, m_iMinMaxBlocks ) )
		return true;

	// rows are attached as late as possible: most candidates never need theirs
	const bool bExtern = m_tSettings.m_eDocinfo == VEX_DOCINFO_EXTERN;
	// Rows are needed before filtering if a condition, an expression or the ranker reads them. The
	// test for extern docinfo is there because inline attributes come with the posting lists.
	tCtx.m_bLookupFilter =
		( bExtern && !tQuery.m_dFilters.IsEmpty () ) || !tCtx.m_dCalcFilter.IsEmpty () || pRanker->ReadsAttributes ();
	tCtx.m_bLookupSort = !tCtx.m_dCalcSort.IsEmpty ();
	// A sorter that uses attributes needs the rows before a push, unless they were attached for
	// the filter already.
	if ( bExtern && !tCtx.m_bLookupFilter )
		for ( const IVexMatchSorter * pSorter : dSorters )
			tCtx.m_bLookupSort |= pSorter->UsesAttrs ();
	for ( IVexMatchSorter * pSorter : dSorters )
	{
		pSorter->SetMVAPool ( m_tMva.Begin (), m_bArenaProhibit );
		pSorter->SetStringPool ( m_tString.Begin () );
	}
	if ( !tCtx.SetupOverrides ( &tQuery, &tResult, m_tSchema, tSchema ) )
		return false;

	// With neither lookup done, say for a search sorted by weight alone, the rows are fetched at
	// the end and just for the matches that the sorters kept.
	const bool bFinalLookup = !tCtx.m_bLookupFilter && !tCtx.m_bLookupSort;
	const bool bFinalPass = bFinalLookup || !tCtx.m_dCalcFinal.IsEmpty ();
	// The tag -1 marks matches that still have to go through the final pass, which sets the real
	// one.
	MatchExtended ( tCtx, tLimits, dSorters, *pRanker, bFinalPass ? -1 : tArgs.m_iTag, tArgs.m_iIndexWeight );

	SwitchState ( tResult, VEX_QSTATE_FINALIZE );
	if ( bFinalPass )
	{
		bool bUserFunction = false;
		// One user function is enough to set the flag, so the others are not asked once it is
		// found.
		for ( const auto & tItem : tCtx.m_dCalcFinal )
			if ( !bUserFunction )
				tItem.m_pExpr->Command ( VEX_EXPR_GET_UDF, &bUserFunction );
		// Passing the index makes the final pass look up rows; null means that the matches have
		// theirs.
		VexFinalMatchCalc_t tFinal ( bFinalLookup ? this : nullptr, tCtx, tArgs.m_iTag );
		for ( IVexMatchSorter * pSorter : dSorters )
			pSorter->Finalize ( tFinal, bUserFunction );
		tResult.m_iBadRows += tFinal.m_iBadRows;
	}
	pRanker->FinalizeCache ( tSchema );
	KeepPools ( tResult );
	tResult.m_iBadRows += tCtx.m_iBadRows;
	tResult.m_iQueryTime += int ( ( vexMicroTimer () - iStart ) / 1000 );
	// Limits that came from the caller cover more than this search and are left for it to report.
	if ( !tArgs.m_pLimits )
		tLimits.Report ( tResult );
	return true;
}

/// Tells the ranker what expressions of its own read, and how many matches their data may have to serve.
bool CVexIndex_VLN::SetupRanker ( IVexRanker & tRanker, CVexQueryContext & tCtx,
	VecTraits_T<IVexMatchSorter *> dSorters, CVexQueryResult & tResult ) const
{
	// A sorter is named only if it is the sole one, as with several there is no single one to
	// refer to.
	tCtx.SetupExtraData ( &tRanker, dSorters.GetLength () == 1 ? dSorters[0] : nullptr );
	ExprMvaPool_t tMvaPool = { m_tMva.Begin (), 0, m_bArenaProhibit };
	tRanker.ExtraData ( EXTRA_SET_MVAPOOL, reinterpret_cast<void **> ( &tMvaPool ) );
	// The pool itself is passed as the argument here, whereas the other calls pass the address of
	// a local variable that has to be read before this method returns.
	tRanker.ExtraData (
		EXTRA_SET_STRINGPOOL, reinterpret_cast<void **> ( const_cast<uint8_t *> ( m_tString.Begin () ) ) );
	// Each sorter may hold matches up to its own capacity, so the data has to last for the sum:
	// two sorters of 1000 need 2000.
	int iMatches = 0;
	for ( const IVexMatchSorter * pSorter : dSorters )
		iMatches += pSorter->m_iMatchCapacity;
	tRanker.ExtraData ( EXTRA_SET_MAXMATCHES, reinterpret_cast<void **> ( &iMatches ) );
	int64_t iPoolSize = 0;
	// Asked after the number of matches has been passed on, as the size depends on it. Shifting by
	// 20 turns bytes into megabytes, so 3 GB is reported as 3072.
	if ( tRanker.ExtraData ( EXTRA_GET_POOL_SIZE, reinterpret_cast<void **> ( &iPoolSize ) ) && iPoolSize > INT_MAX )
		return vexFail (
			tResult.m_sError, "ranking factors pool too big (%d Mb), reduce max_matches", int ( iPoolSize >> 20 ) );
	return true;
}

/// Moves matches without attributes behind the others, whose number it returns.
int CVexIndex_VLN::AttachRows ( CVexQueryContext & tCtx, VecTraits_T<CVexMatch> dMatches ) const
{
	const int iMatches = int ( dMatches.GetLength () );
	// Rows were attached earlier or will be at the end, so the batch stays whole.
	if ( !tCtx.m_bLookupSort )
		return iMatches;
	// AttachNext does the leading matches in one go and the loop takes up where it stopped. With
	// overrides nothing is done in bulk and the loop begins at 0.
	int iFound = tCtx.m_pOverrides ? 0 : tCtx.m_tRows.AttachNext ( dMatches );
	for ( int i = iFound; i < iMatches; i++ )
	{
		CVexMatch & tMatch = dMatches[i];
		const uint32_t * pRow = tCtx.m_tRows.Find ( tMatch.m_uDocID );
		if ( pRow )
			tCtx.AttachRow ( tMatch, pRow );
		else if ( m_tSettings.m_eDocinfo == VEX_DOCINFO_EXTERN )
		{
			// Matches must have a row in an index with extern docinfo. One without is counted as
			// bad and stays where it is until a later match takes its place.
			tCtx.m_iBadRows++;
			continue;
		}
		// If of A, B and C the second has no row, C changes places with B and the result is 2.
		// They are swapped, not copied, so that each slot keeps a dynamic part of its own.
		if ( iFound != i )
			tMatch.Swap ( dMatches[iFound] );
		iFound++;
	}
	return iFound;
}

// Empties the ranker batch by batch into the sorters. The short way pushes whole batches; the
// other treats matches singly, as expressions, weight filters, random weights, factors, cutoffs or
// several sorters require.
void CVexIndex_VLN::MatchExtended ( CVexQueryContext & tCtx, SearchLimits_c & tLimits,
	VecTraits_T<IVexMatchSorter *> dSorters, IVexRanker & tRanker, int iTag, int iIndexWeight ) const
{
	CVexScopedProfile tProfile ( tCtx.m_pProfile, tCtx.m_pProfile ? tCtx.m_pProfile->m_eState : 0 );
	const bool bFactors = tCtx.m_uPackedFactorFlags & 1;
	// Fetched once, because the ranker fills the same buffer with every batch. Matches must be
	// pushed and their data freed before the next call.
	CVexMatch * pMatches = tRanker.GetMatchesBuffer ();
	// most searches only hand matches from the ranker to the sorter
	const bool bPlain = dSorters.GetLength () == 1 && !dSorters[0]->m_bRandomize && !bFactors &&
						!tLimits.HasCutoff () && !tCtx.m_pWeightFilter && tCtx.m_dCalcFilter.IsEmpty () &&
						tCtx.m_dCalcSort.IsEmpty ();
	// and only those that have a chance
	const bool bLeaveOut = bPlain && !tCtx.m_bLookupSort && iIndexWeight == 1;
	// Carried from one call of vexGetBestMatches to the next, hence declared outside the loop.
	uint64_t uLastDocid = 0;
	auto fnGetMatches = [&]
	{ return bLeaveOut ? vexGetBestMatches ( tRanker, *dSorters[0], uLastDocid ) : tRanker.GetMatches (); };
	// A negative count ends the loop like 0 does.
	while ( int iMatches = std::max ( fnGetMatches (), 0 ) )
	{
		if ( tCtx.m_pProfile )
			tCtx.m_pProfile->Switch ( VEX_QSTATE_SORT );
		if ( bPlain )
		{
			// From here on the count covers just the matches with rows; the bad ones lie behind it
			// and are not pushed.
			iMatches = AttachRows ( tCtx, { pMatches, iMatches } );
			for ( CVexMatch & tMatch : VecTraits_T<CVexMatch> ( pMatches, iMatches ) )
				tMatch.m_iTag = iTag;
			if ( iIndexWeight != 1 )
				for ( CVexMatch & tMatch : VecTraits_T<CVexMatch> ( pMatches, iMatches ) )
					tMatch.m_iWeight = int ( uint32_t ( tMatch.m_iWeight ) * uint32_t ( iIndexWeight ) );
			dSorters[0]->PushAll ( { pMatches, iMatches } );
			continue;
		}
		for ( CVexMatch & tMatch : VecTraits_T<CVexMatch> ( pMatches, iMatches ) )
		{
			if ( tCtx.m_bLookupSort )
			{
				const uint32_t * pRow = tCtx.m_tRows.Find ( tMatch.m_uDocID );
				// With inline docinfo a missing row is no error, and the match goes on without
				// one.
				if ( !pRow && m_tSettings.m_eDocinfo == VEX_DOCINFO_EXTERN )
				{
					tCtx.m_iBadRows++;
					// This way out skips the frees at the end of the loop, so the filter data has
					// to go here.
					tCtx.FreeDataFilter ( tMatch );
					continue;
				}
				CopyDocinfo ( tCtx, tMatch, pRow );
			}
			// Scaled before CalcSort and the weight filter, both of which are to see the weight as
			// it counts in the result.
			tMatch.m_iWeight = int ( uint32_t ( tMatch.m_iWeight ) * uint32_t ( iIndexWeight ) );
			tCtx.CalcSort ( tMatch );
			tMatch.m_iTag = iTag;

			bool bNew = false;
			bool bPasses = !tCtx.m_pWeightFilter || tCtx.m_pWeightFilter->Eval ( tMatch );
			bool bRandomized = false;
			for ( int i = 0; bPasses && i < dSorters.GetLength (); i++ )
			{
				IVexMatchSorter & tSorter = *dSorters[i];
				// The weight is drawn once per match, so that all sorters that randomize rank it
				// alike.
				if ( tSorter.m_bRandomize && !bRandomized )
				{
					bRandomized = true;
					tMatch.m_iWeight = int ( ( vexRand () & 0xFFFF ) * uint32_t ( iIndexWeight ) );
					// The first test was on the computed weight, so the drawn one has to pass
					// again. If it fails, the sorters further on do not get the match either.
					if ( tCtx.m_pWeightFilter && !tCtx.m_pWeightFilter->Eval ( tMatch ) )
						break;
				}
				bNew |= tSorter.Push ( tMatch );
				// Reported after each push, since a sorter tells just what its latest push took in
				// and threw out, and the ranker keeps the factors by that.
				if ( bFactors )
				{
					tRanker.ExtraData ( EXTRA_SET_MATCHPUSHED, reinterpret_cast<void **> ( &tSorter.m_iJustPushed ) );
					tRanker.ExtraData ( EXTRA_SET_MATCHPOPPED, reinterpret_cast<void **> ( &tSorter.m_dJustPopped ) );
				}
			}
			// Reached whether or not the match was pushed, so a rejected one leaves nothing
			// behind.
			tCtx.FreeDataFilter ( tMatch );
			tCtx.FreeDataSort ( tMatch );
			// Counted once per match, however many sorters took it as new.
			if ( bNew && !tLimits.CountMatch () )
			{
				// the rest of the batch has what its filters needed
				for ( CVexMatch * pRest = &tMatch + 1; pRest < pMatches + iMatches; pRest++ )
					tCtx.FreeDataFilter ( *pRest );
				return;
			}
		}
	}
}
