/*
 * Times the reading of a query and the rewrites of its tree. The bare tokens and the full parse
 * run over the same nine words, so their difference is the parser's own share. The other two feed
 * a rewrite from a made index and parse anew in every round, because a rewrite changes the tree it
 * is given.
 */
#include "index/index.h"
#include "index/keywords.h"
#include "index/query_result.h"
#include "query/fulltext/keyword_expansion.h"
#include "query/fulltext/query_rewrites.h"
#include "query/fulltext/test_language.h"

#include <benchmark/benchmark.h>

static constexpr char NINE_WORDS[] = "quick red fox jumps over some lazy brown dogs";

/// What a parse can't do without: the words and their ids.
static void BM_BareTokens ( benchmark::State & tState )
{
	const Language_c tLanguage;
	CVexRefcountedPtr<IVexTokenizer> pTokenizer ( tLanguage.GetTokenizer ().Clone ( VEX_CLONE_QUERY_LIGHT ) );
	for ( auto _ : tState )
	{
		// The buffer is set again in each round, as the last one read it to its end. The length
		// leaves out the closing zero that sizeof counts.
		pTokenizer->SetBuffer ( reinterpret_cast<const uint8_t *> ( NINE_WORDS ), sizeof ( NINE_WORDS ) - 1 );
		while ( const uint8_t * sToken = pTokenizer->GetToken () )
			benchmark::DoNotOptimize ( tLanguage.GetDictionary ().GetTokenID ( sToken ) );
	}
}
BENCHMARK ( BM_BareTokens );

static void BM_ParseQuery ( benchmark::State & tState )
{
	const Language_c tLanguage;
	for ( auto _ : tState )
		benchmark::DoNotOptimize ( tLanguage.Parse ( NINE_WORDS ) );
}
BENCHMARK ( BM_ParseQuery );

namespace
{
class MadeWordlist_c final : public IVexWordlist
{
public:
	void GetPrefixedWords ( const char *, int, const char *, Args_t & tArgs ) const override
	{
		char sWord[16];
		// Whatever the prefix, the answers are w0 to w18439, at most six letters and a zero.
		for ( int i = 0; i < 18440; i++ )
			tArgs.AddExpanded (
				reinterpret_cast<uint8_t *> ( sWord ), snprintf ( sWord, sizeof ( sWord ), "w%d", i ), 1, 1 );
	}
	void GetInfixedWords ( const char *, int, const char *, Args_t & ) const override {}
};

// Leaves the counts as they came and reports success.
class MadeCounts_c final : public IVexKeywordsStat
{
public:
	bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & ) const override { return true; }
};
} // namespace

static void BM_ExpandWildcard ( benchmark::State & tState )
{
	const Language_c tLanguage;
	const MadeWordlist_c tWordlist;
	for ( auto _ : tState )
	{
		CVexQueryResultMeta tMeta;
		ExpansionContext_t tContext;
		tContext.m_pWordlist = &tWordlist;
		tContext.m_pResult = &tMeta;
		const auto pQuery = tLanguage.Parse ( "w*" );
		pQuery->m_pRoot = vexExpandXQNode ( pQuery->m_pRoot, tContext );
	}
}
BENCHMARK ( BM_ExpandWildcard )->Unit ( benchmark::kMillisecond );

/// Pairs of branches with a common negation.
static void BM_OptimizeBoolean ( benchmark::State & tState )
{
	const Language_c tLanguage;
	const MadeCounts_c tCounts;
	std::string sQuery;
	for ( int i = 0; i < tState.range ( 0 ); i++ )
	{
		const std::string sPair = std::to_string ( i );
		// For two rounds the text is (a0 -x0) | (b0 -x0) | (a1 -x1) | (b1 -x1).
		sQuery += ( i ? " | (a" : "(a" ) + sPair + " -x" + sPair + ") | (b" + sPair + " -x" + sPair + ")";
	}
	for ( auto _ : tState )
	{
		const auto pQuery = tLanguage.Parse ( sQuery.c_str () );
		vexTransformExtendedQuery ( &pQuery->m_pRoot, tLanguage.m_tSettings, true, &tCounts );
	}
}
// 50 and 800 branches, to show how the time grows with their number.
BENCHMARK ( BM_OptimizeBoolean )->Arg ( 25 )->Arg ( 400 )->Unit ( benchmark::kMicrosecond );
