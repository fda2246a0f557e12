/*
 * Turns a search into numbers that tell whether an earlier answer fits. QcacheGetKey() chains the
 * index, the words, the ranker and the options into one hash, while CalcFilterHashes() makes a
 * sorted list for the conditions and whatever else the answer depends on. The cache uses both to
 * file entries and to find them. So whatever changes an answer must be hashed here or turned away
 * by CanCacheQuery().
 */
#include "match/query_cache_key.h"

#include "base/checksum.h"
#include "index/schema.h"
#include "match/ranking_expression.h"
#include "query/filter_factory.h"
#include "query/query_context.h"

#include <algorithm>

// Hashes the bytes as they lie in memory, so the type counts as well as the value, and a type with
// padding would not hash reliably.
template <typename T> static uint64_t HashOf ( const T & tValue, uint64_t uPrev )
{
	return vexFNV64 ( &tValue, sizeof ( tValue ), uPrev );
}

bool CanCacheQuery ( const CVexQueryContext & tCtx )
{
	const CVexQuery & tQuery = tCtx.m_tQuery;
	const bool bWords = tQuery.m_eMode != VEX_MATCH_FULLSCAN && !tQuery.m_sQuery.IsEmpty ();
	const bool bWantsMore = tQuery.m_eRanker == VEX_RANK_EXPORT || tQuery.m_bZSlist || tCtx.m_uPackedFactorFlags;
	// None of these goes into the key or the conditions, so searches that differ in them would
	// share an entry.
	const bool bDependsOnMore = tCtx.m_pCounts || tCtx.m_pLocalDocs || !tQuery.m_dOverrides.IsEmpty () ||
								!tQuery.m_sQueryTokenFilterLib.IsEmpty () || !tQuery.m_sQueryTokenFilterName.IsEmpty ();
	// these may pass other documents next time
	const auto fnMayChange = [] ( const CVexFilterSettings & tFilter )
	{ return tFilter.m_eType == FILTER_EXPRESSION || tFilter.m_eType == FILTER_USERVAR; };
	return bWords && !bWantsMore && !bDependsOnMore && !tCtx.m_bSkipQCache &&
		   std::none_of ( tQuery.m_dFilters.begin (), tQuery.m_dFilters.end (), fnMayChange );
}

uint64_t QcacheGetKey ( int64_t iIndexId, const CVexQuery & tQuery, const CVexSchema & tIndexSchema )
{
	uint64_t uKey = vexFNV64cont ( tQuery.m_sQuery.cstr (), HashOf ( iIndexId, VEX_FNV64_SEED ) );
	uKey = HashOf ( uint8_t ( tQuery.m_eRanker ), uKey );
	if ( tQuery.m_eRanker == VEX_RANK_EXPR )
	{
		const uint64_t uFormula = vexHashRankingFormula ( tQuery.m_sRankerExpr, tIndexSchema );
		// Add() refuses a key of 0, so Find() never meets one either.
		if ( !uFormula )
			return 0;
		uKey = HashOf ( uFormula, uKey );
	}
	if ( tQuery.m_eRanker == VEX_RANK_PLUGIN )
		uKey = vexFNV64cont ( tQuery.m_sUDRankerOpts.cstr (), vexFNV64cont ( tQuery.m_sUDRanker.cstr (), uKey ) );

	// options, each with a number that tells it from the others
	const auto fnAdd = [&uKey] ( uint8_t uOption, int iValue ) { uKey = HashOf ( iValue, HashOf ( uOption, uKey ) ); };
	// The order counts: the same weights named in another order make another key, which costs a
	// miss but gives no wrong answer.
	for ( const CVexNamedInt & tWeight : tQuery.m_dFieldWeights )
	{
		uKey = vexFNV64cont ( tWeight.m_sName.cstr (), uKey );
		fnAdd ( 1, tWeight.m_iValue );
	}
	for ( uint32_t uWeight : tQuery.m_dWeights )
		fnAdd ( 2, int ( uWeight ) );
	static const CVexQuery tUsual;
	// Options with their usual value add nothing, so the number is needed: a search with just
	// option 3 at 1 would otherwise hash like one with just option 4 at 1. A new option needs a
	// number of its own.
	const auto fnAddUnusual = [&] ( uint8_t uOption, auto CVexQuery::*pOption )
	{
		if ( tQuery.*pOption != tUsual.*pOption )
			fnAdd ( uOption, int ( tQuery.*pOption ) );
	};
	fnAddUnusual ( 3, &CVexQuery::m_bGlobalIDF );
	fnAddUnusual ( 4, &CVexQuery::m_bPlainIDF );
	fnAddUnusual ( 5, &CVexQuery::m_bNormalizedTFIDF );
	fnAddUnusual ( 6, &CVexQuery::m_iExpandKeywords );
	fnAddUnusual ( 7, &CVexQuery::m_bSimplify );
	fnAddUnusual ( 8, &CVexQuery::m_eCollation );
	fnAddUnusual ( 9, &CVexQuery::m_uDebugFlags );
	return uKey;
}

/// False when the condition may pass other documents next time.
static bool AddFilter (
	vex::Vector_T<uint64_t> & dHashes, const CVexFilterSettings & tFilter, const IVexSchema & tSchema )
{
	const uint64_t uValue = vexHashFilterValue ( tFilter, tSchema );
	// Added even when the value hash is 0, so after a failure the list is incomplete and must not
	// be used.
	dHashes.Add ( HashOf ( uValue, tFilter.GetHash () ) );
	return uValue;
}

bool CalcFilterHashes ( vex::Vector_T<uint64_t> & dHashes, const CVexQueryContext & tCtx, const IVexSchema & tSchema )
{
	dHashes.Resize ( 0 );
	for ( const CVexFilterSettings & tFilter : tCtx.m_tQuery.m_dFilters )
		if ( !AddFilter ( dHashes, tFilter, tSchema ) )
			return false;
	// conditions under an OR mean nothing alone
	if ( !tCtx.m_tQuery.m_dFilterTree.IsEmpty () )
	{
		// Folds all conditions, in their order, and the tree into one hash: three conditions under
		// a tree leave a single number. Such an entry serves only searches with the same
		// conditions, order and tree. This must precede the sort, which would lose the order.
		uint64_t uTree = vexFNV64 ( dHashes.Begin (), dHashes.GetLengthBytes (), VEX_FNV64_SEED );
		for ( const FilterTreeItem_t & tItem : tCtx.m_tQuery.m_dFilterTree )
			uTree = HashOf ( tItem.GetHash (), uTree );
		dHashes.Resize ( 0 );
		dHashes.Add ( uTree );
	}
	// each begins with a byte of its own: a killed id may equal the number of documents that another search had
	const auto fnStart = [] ( uint8_t uKind ) { return HashOf ( uKind, VEX_FNV64_SEED ); };
	// An empty list counts the same as none. An entry noted with hidden documents serves only
	// searches that hide the same ones.
	if ( tCtx.m_pKillList && !tCtx.m_pKillList->IsEmpty () )
	{
		uint64_t uKilled = fnStart ( 1 );
		for ( const KillListTrait_t & dIds : *tCtx.m_pKillList )
			uKilled = vexFNV64 ( dIds.Begin (), dIds.GetLengthBytes (), uKilled );
		dHashes.Add ( uKilled );
	}
	// the rarity of words: a live index grows while its disk chunks stay as they are
	dHashes.Add ( HashOf ( tCtx.m_iTotalDocs, fnStart ( 2 ) ) );
	// One 64-bit length for each of m_iWeights fields.
	if ( tCtx.m_pFieldLens )
		dHashes.Add ( vexFNV64 ( tCtx.m_pFieldLens, tCtx.m_iWeights * int64_t ( sizeof ( int64_t ) ), fnStart ( 3 ) ) );
	// For std::includes() in Find(), which needs both lists ascending. It counts duplicates: an
	// entry with the same hash twice needs it twice in the search.
	dHashes.Sort ();
	return true;
}
