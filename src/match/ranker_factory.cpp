/*
 * Turns a query into a ranker that is ready to hand out matches. vexCreateRanker() first looks for
 * a cached answer; without one it bundles the arguments, lets MakeRanker() choose a class by
 * ranking mode, and then feeds that ranker the words of the query. The ranker collects its words
 * from the tree into a hash, SetIDFs() writes a weight into each entry, and the same hash goes
 * back to the ranker. Statistics come after that, because they move texts out of the hash, and
 * InitState() comes last and may still refuse the query.
 */
#include "match/ranker_factory.h"

#include "index/keywords.h"
#include "index/query_result.h"
#include "index/search_limits.h"
#include "match/best_ranker.h"
#include "match/expr_ranker.h"
#include "match/plugin_ranking.h"
#include "match/position_filter_nodes.h"
#include "match/query_cache.h"
#include "match/query_cache_entry.h"
#include "match/query_cache_key.h"
#include "match/ranker_match_loop.h"
#include "match/ranking_states.h"
#include "query/fulltext/query_tree.h"

#include <algorithm>
#include <cmath>
#include <string_view>
#include <unordered_set>

static uint32_t GetPayloadMask ( const CVexSchema & tSchema )
{
	// Fields from 32 on get no bit, since a shift by 32 or more is undefined for this type. With
	// payloads in fields 0 and 3 the mask is 9.
	uint32_t uMask = 0;
	for ( int i = 0; i < std::min ( tSchema.GetFieldsCount (), 32 ); i++ )
		if ( tSchema.GetField ( i ).m_bPayload )
			uMask |= 1u << i;
	return uMask;
}

// One set is shared by the whole recursion, so a word counts as repeated wherever in the tree it
// turns up again. The set holds views, not copies: the tree has to outlive it. The walk ends at
// the first repetition.
static bool HasDupes ( const XQNode_t * pNode, std::unordered_set<std::string_view> & hWords )
{
	return pNode &&
		   ( std::any_of ( pNode->m_dChildren.begin (), pNode->m_dChildren.end (),
				 [&] ( const XQNode_t * pChild ) { return HasDupes ( pChild, hWords ); } ) ||
			   std::any_of ( pNode->m_dWords.begin (), pNode->m_dWords.end (),
				   [&] ( const XQKeyword_t & tWord ) { return !hWords.insert ( tWord.m_sWord.View () ).second; } ) );
}

/// Only who looks at the places of words needs to know whether the query repeats any.
static bool HasDupes ( const XQNode_t * pRoot, EVexRankMode eRanker )
{
	// A single word can't repeat, which spares the set for the simplest queries. A null root gets
	// past this test and is answered by the recursive overload.
	const bool bOneWord = pRoot && pRoot->m_dChildren.IsEmpty () && pRoot->m_dWords.GetLength () == 1;
	if ( bOneWord || eRanker == VEX_RANK_BM25 || eRanker == VEX_RANK_NONE )
		return false;
	std::unordered_set<std::string_view> hWords;
	return HasDupes ( pRoot, hWords );
}

/// True for nothing but words, joined by operators that need no places of them. What ANDNOT excludes may be anything.
static bool IsOfPlainWords ( const XQNode_t & tNode )
{
	const XQWords_t & dWords = tNode.m_dWords;
	if ( dWords.GetLength () == 1 || ( !dWords.IsEmpty () && tNode.GetOp () == VEX_QUERY_QUORUM ) )
		return !tNode.m_bNotWeighted &&
			   std::all_of ( dWords.begin (), dWords.end (),
				   [&] ( const XQKeyword_t & tWord ) { return !PlaceLimits_c::IsLimited ( tNode.m_dSpec, tWord ); } );
	// Several words in one node without a quorum, such as a phrase, have no children and end here
	// with false. The comparison relies on the order of the enum: an operator placed before
	// VEX_QUERY_ANDNOT would be accepted as needing no places.
	const vex::Vector_T<XQNode_t *> & dChildren = tNode.m_dChildren;
	if ( dChildren.IsEmpty () || ( tNode.GetOp () > VEX_QUERY_ANDNOT && tNode.GetOp () != VEX_QUERY_QUORUM ) )
		return false;
	return std::all_of ( dChildren.begin (),
		tNode.GetOp () == VEX_QUERY_ANDNOT ? dChildren.begin () + 1 : dChildren.end (),
		[] ( const XQNode_t * pChild ) { return IsOfPlainWords ( *pChild ); } );
}

namespace
{
/// What every ranker is made from.
struct RankerArgs_t
{
	// References to what the caller of vexCreateRanker() owns, so this struct must not outlive
	// that call.
	const XQQuery_t & m_tXQ;
	const CVexQuery & m_tQuery;
	CVexQueryResult & m_tResult;
	const TreeArgs_t m_tTree;
	bool m_bSkipQCache;
	bool m_bDupes;

	template <typename RANKER> ExtRanker_c * Make () const
	{
		// a predicted time must run out at the same document, so nothing may be left out
		TreeArgs_t tTree = m_tTree;
		// READS_HITS is inherited: true from ExtRanker_c, false from ExtRankerOfDocs_c on. A new
		// ranker that reads hits but derives from the latter has to set it again.
		tTree.m_bReadsHits = RANKER::READS_HITS || m_tTree.m_tSetup.m_pLimits->IsPredicted ();
		return new RANKER ( m_tXQ, tTree, m_bSkipQCache );
	}
	template <bool USE_BM25> ExtRanker_c * MakeProximity () const
	{
		// Tested before the repeated words, so ExtRankerOfBest_c has to cope with these as well;
		// it is told of them by SetTermDupes().
		if ( USE_BM25 && CanChoose () )
			return Make<ExtRankerOfBest_c> ();
		if ( m_bDupes )
			return Make<ExtRanker_T<RankerState_Proximity_fn<USE_BM25, true>>> ();
		return Make<ExtRanker_T<RankerState_Proximity_fn<USE_BM25, false>>> ();
	}
	ExtRanker_c * MakePlugin () const;

private:
	bool CanChoose () const
	{
		// The root is tested first because the last condition dereferences it. Fields from 32 on
		// can't be told apart in a document's mask, hence the limit.
		return m_tXQ.m_pRoot && !m_tXQ.m_bKeepZoneSpans && !m_tTree.m_tSetup.m_pLimits->IsPredicted () &&
			   m_tTree.m_tSetup.m_pIndex->GetMatchSchema ().GetFieldsCount () <= 32 &&
			   IsOfPlainWords ( *m_tXQ.m_pRoot );
	}
};
} // namespace

ExtRanker_c * RankerArgs_t::MakePlugin () const
{
	PluginDesc_c * pPlugin = vexPluginGet ( PLUGIN_RANKER, m_tQuery.m_sUDRanker.cstr () );
	if ( !pPlugin )
	{
		m_tResult.m_sWarning = vexFormat ( "unknown ranker plugin '%s'; using default", m_tQuery.m_sUDRanker.scstr () );
		return MakeProximity<true> ();
	}
	ExtRanker_c * pRanker = Make<ExtRanker_T<RankerState_Plugin_fn>> ();
	// Both values travel as bare addresses, so the compiler can't check the type at the other end.
	// The cast to PluginRanker_c has to come first, as it may adjust the address.
	pRanker->ExtraData (
		EXTRA_SET_RANKER_PLUGIN, reinterpret_cast<void **> ( static_cast<PluginRanker_c *> ( pPlugin ) ) );
	pRanker->ExtraData ( EXTRA_SET_RANKER_PLUGIN_OPTS,
		reinterpret_cast<void **> ( const_cast<char *> ( m_tQuery.m_sUDRankerOpts.cstr () ) ) );
	return pRanker;
}

static ExtRanker_c * MakeRanker ( const RankerArgs_t & tArgs, uint32_t uPayloadMask )
{
	switch ( tArgs.m_tQuery.m_eRanker )
	{
	case VEX_RANK_PROXIMITY_BM25:
		// Asked before the shortcut for single words, since values of payload fields are found in
		// the hits, which that shortcut doesn't read.
		if ( uPayloadMask )
			return tArgs.Make<ExtRanker_T<RankerState_ProximityPayload_fn>> ();
		// the same weights without a look at the hits, which zone spans need
		if ( tArgs.m_tXQ.m_bSingleWord && !tArgs.m_tXQ.m_bKeepZoneSpans )
			return tArgs.Make<ExtRanker_WeightSum_c<true>> ();
		return tArgs.MakeProximity<true> ();
	case VEX_RANK_BM25: return tArgs.Make<ExtRanker_WeightSum_c<true>> ();
	case VEX_RANK_NONE: return tArgs.Make<ExtRanker_None_c> ();
	case VEX_RANK_WORDCOUNT: return tArgs.Make<ExtRanker_T<RankerState_Wordcount_fn>> ();
	case VEX_RANK_PROXIMITY:
		if ( tArgs.m_tXQ.m_bSingleWord && !tArgs.m_tXQ.m_bKeepZoneSpans )
			return tArgs.Make<ExtRanker_WeightSum_c<false>> ();
		return tArgs.MakeProximity<false> ();
	case VEX_RANK_MATCHANY: return tArgs.Make<ExtRanker_T<RankerState_MatchAny_fn>> ();
	case VEX_RANK_FIELDMASK: return tArgs.Make<ExtRanker_T<RankerState_Fieldmask_fn>> ();
	case VEX_RANK_VEX04: return tArgs.Make<ExtRanker_T<RankerState_ProximityBM25Exact_fn>> ();
	case VEX_RANK_EXPR:
	case VEX_RANK_EXPORT:
		return vexCreateExprRanker ( tArgs.m_tXQ, tArgs.m_tQuery, tArgs.m_tTree, tArgs.m_bSkipQCache, tArgs.m_bDupes );
	case VEX_RANK_PLUGIN: return tArgs.MakePlugin ();
	default:
		// The warning also keeps the answer out of the query cache, as vexCreateRanker() compares
		// the warnings before and after.
		tArgs.m_tResult.m_sWarning =
			vexFormat ( "unknown ranking mode %d; using default", int ( tArgs.m_tQuery.m_eRanker ) );
		return tArgs.MakeProximity<true> ();
	}
}

/// The rarer a word, the more it weighs. Negative for words of more than half of all documents.
static float GetIDF ( int64_t iDocs, int64_t iTotalDocs, bool bPlain )
{
	if ( !iDocs )
		return 0.0f;
	const float fDocs = float ( iDocs );
	// Shared or listed counts can exceed the total. Raising it keeps the ratio above 0, so the
	// logarithm stays finite.
	const float fTotal = float ( std::max ( iTotalDocs, iDocs ) );
	const float fRatio = bPlain ? fTotal / fDocs : ( fTotal - fDocs + 1.0f ) / fDocs;
	// The divisor keeps the result between -0.5 and 0.5. Of 1000 documents, a word in 10 gives
	// ln(99.1) / (2 ln(1001)), about 0.33; a word in all of them gives about -0.5, or 0 when
	// plain.
	return logf ( fRatio ) / ( 2.0f * logf ( fTotal + 1.0f ) );
}

static void SetIDFs (
	ExtQwordsHash_t & hQwords, const CVexQuery & tQuery, const CVexQueryContext & tCtx, const CVexIndex & tIndex )
{
	vex::Vector_T<CVexKeywordInfo> dCounts;
	if ( tCtx.m_pCounts )
	{
		// Filled in the order of the hash. The loop below pairs the counts with the words by
		// position alone, so the hash must not change in between.
		for ( const auto & tEntry : hQwords )
			dCounts.Add ( { tEntry.m_tKey, {}, 0, 0, 0, tEntry.m_tValue.m_bMorphed } );
		tCtx.m_pCounts->FillKeywords ( dCounts );
	}
	int64_t iWord = 0;
	for ( auto & tEntry : hQwords )
	{
		ExtQword_t & tQword = tEntry.m_tValue;
		// A copy: counts from elsewhere change the weight only, while AddStats() still reports the
		// word's own documents.
		int64_t iDocs = tQword.m_iDocs;
		if ( tCtx.m_pCounts )
			if ( const int iShared = dCounts[iWord++].m_iDocs ) // no dictionary has the merged words of a wildcard
				iDocs = iShared;
		// A listed count wins over the others, even when it is 0, which makes GetIDF() return 0.
		if ( tCtx.m_pLocalDocs )
			if ( const int64_t * pListed = ( *tCtx.m_pLocalDocs ) ( tEntry.m_tKey ) )
				iDocs = *pListed;
		float fIDF;
		if ( tQuery.m_bGlobalIDF )
		{
			// the file may have only the form that dictionaries store
			const bool bKnown = tIndex.GetGlobalIDF ( tEntry.m_tKey, 0, tQuery.m_bPlainIDF ) != 0.0f;
			fIDF = tIndex.GetGlobalIDF ( bKnown ? tEntry.m_tKey : tQword.m_sDictWord, iDocs, tQuery.m_bPlainIDF );
		}
		else
			fIDF = GetIDF ( iDocs, tCtx.m_iTotalDocs, tQuery.m_bPlainIDF );
		// Keeps the sum over many words in the range of a single one. The loop runs only when
		// there are words, so the divisor is at least 1.
		if ( tQuery.m_bNormalizedTFIDF )
			fIDF /= float ( hQwords.GetLength () );
		tQword.m_fIDF = fIDF * tQword.m_fBoost;
	}
}

/// In the order of the query. Words that a wildcard stands for are not listed. The cache entry can be null; it takes
/// the texts over, since few are ever read.
static void AddStats ( ExtQwordsHash_t & hQwords, CVexQueryResult & tResult, QcacheEntry_c * pEntry )
{
	vex::Vector_T<ExtQword_t *> dQwords;
	for ( auto & tEntry : hQwords )
		if ( !tEntry.m_tValue.m_bExpanded )
			dQwords.Add ( &tEntry.m_tValue );
	// Usually cheaper than sorting pointers that are in order already. Words with the same
	// position keep the order of the hash.
	if ( !std::ranges::is_sorted ( dQwords, {}, &ExtQword_t::m_iQueryPos ) )
		std::ranges::stable_sort ( dQwords, {}, &ExtQword_t::m_iQueryPos );
	for ( ExtQword_t * pQword : dQwords )
	{
		// Must come before the move below, which may leave the text empty. For the same reason
		// SetIDFs(), which looks words up by this text, has to run before this function.
		tResult.AddStat ( pQword->m_sDictWord, pQword->m_iDocs, pQword->m_iHits );
		if ( pEntry )
			pEntry->m_dWords.Add ( { std::move ( pQword->m_sDictWord ), pQword->m_iDocs, pQword->m_iHits } );
	}
}

IVexRanker * vexCreateRanker ( const XQQuery_t & tXQ, const CVexQuery * pQuery, CVexQueryResult * pResult,
	const IVexQwordSetup & tTermSetup, const CVexQueryContext & tCtx, const IVexSchema & tSorterSchema,
	CVexQueryNodeCache * pNodeCache )
{
	const CVexIndex & tIndex = *tTermSetup.m_pIndex;
	// attributes that lie in the posting lists would be missed in a cached answer
	const bool bSkipQCache = tTermSetup.m_iInlineRowitems || !CanCacheQuery ( tCtx );
	if ( !bSkipQCache )
		if ( QcacheEntry_c * pEntry =
				 QcacheFind ( tIndex.GetIndexId (), tCtx, tSorterSchema, tIndex.GetMatchSchema () ) )
		{
			// No tree is built on this path, so the statistics are replayed from what AddStats()
			// stored in the entry.
			for ( const QcacheEntry_c::Word_t & tWord : pEntry->m_dWords )
				pResult->AddStat ( tWord.m_sWord, tWord.m_iDocs, tWord.m_iHits );
			return QcacheRanker ( pEntry, tTermSetup );
		}

	const RankerArgs_t tArgs = { tXQ, *pQuery, *pResult, { tTermSetup, &pResult->m_sWarning, nullptr, pNodeCache },
		bSkipQCache, HasDupes ( tXQ.m_pRoot, pQuery->m_eRanker ) };
	const uint32_t uPayloadMask = GetPayloadMask ( tIndex.GetMatchSchema () );

	// Taken before the tree is built, so that a warning from earlier on doesn't cost the query its
	// place in the cache.
	const CVexString sWarning = pResult->m_sWarning;
	std::unique_ptr<ExtRanker_c> pRanker ( MakeRanker ( tArgs, uPayloadMask ) );
	// who finds the answer in the cache would miss what the words gave rise to
	if ( !( pResult->m_sWarning == sWarning ) )
		pRanker->ForgetAnswer ();
	pRanker->m_uPayloadMask = uPayloadMask;
	ExtQwordsHash_t hQwords;
	pRanker->m_iMaxQpos = pRanker->GetQwords ( hQwords );
	SetIDFs ( hQwords, *pQuery, tCtx, tIndex );
	pRanker->SetQwordsIDF ( hQwords );
	if ( tArgs.m_bDupes )
		pRanker->SetTermDupes ( hQwords, pRanker->m_iMaxQpos );
	AddStats ( hQwords, *pResult, pRanker->GetCacheEntry () );
	// On failure the ranker is destroyed here and the caller gets null, with the reason in
	// m_sError. Otherwise the caller owns it.
	return pRanker->InitState ( tCtx, pResult->m_sError ) ? pRanker.release () : nullptr;
}
