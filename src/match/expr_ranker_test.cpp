/*
 * Runs the formula rankers over small texts held in memory and compares weights, error messages
 * and factors with fixed values. The fixture supplies an index with two fields, a query and a
 * context that claims 20 documents. Create turns a query and a formula into a ranker, and Weigh
 * drains its batches into one string or returns the error instead. Documents are added before the
 * ranker that shall find them is created. The tests of packed factors talk to the ranker through
 * ExtraData and take the pointer to the hash before the first batch fills it.
 */
#include "index/query_result.h"
#include "index/ranking_data.h"
#include "index/vexlorudf.h"
#include "match/ranker_factory.h"
#include "match/test_memory_postings.h"
#include "query/expr/build_expr.h"
#include "query/query_context.h"

#include <cmath>

namespace
{
/// Searches a few documents of the fields title and body, which weigh 10 and 3.
class ExprRanker : public ::testing::Test
{
protected:
	MemoryPostings_c m_tPostings;
	std::unique_ptr<CVexIndex> m_pIndex{ vexCreateIndexTemplate () };
	CVexQuery m_tQuery;
	// Built from the query, so it must stay declared behind it.
	CVexQueryContext m_tCtx{ m_tQuery };

	void SetUp () override
	{
		// The cast lets the test fill the schema in place, before a ranker is created with it.
		CVexSchema & tSchema = const_cast<CVexSchema &> ( m_pIndex->GetMatchSchema () );
		tSchema.AddField ( "title" );
		tSchema.AddField ( "body" );
		m_tPostings.m_pIndex = m_pIndex.get ();
		m_tPostings.m_pCtx = &m_tCtx;
		m_tQuery.m_eRanker = VEX_RANK_EXPR;
		m_tQuery.m_bNormalizedTFIDF = false;
		// Word statistics rest on this total, not on the number of documents added: a word in 5
		// documents gets the idf ln(16/5) / (2 * ln 21) = 0.191, one in 4 gets ln(17/4) / (2 * ln
		// 21) = 0.238.
		m_tCtx.m_iTotalDocs = 20;
		SetWeights ( 10, 3 );
	}
	// The index of a weight is that of its field, in the order in which SetUp adds them: 0 is
	// title, 1 is body.
	void SetWeights ( int iTitle, int iBody )
	{
		m_tCtx.m_iWeights = 2;
		m_tCtx.m_dWeights[0] = iTitle;
		m_tCtx.m_dWeights[1] = iBody;
	}
	// The bar separates title from body. Both cat and dog occur in the documents 1, 2, 3 and 5, so
	// most expectations list four weights; 4 lacks dog, and 6 lacks both.
	void AddAnimals ()
	{
		const char * const dDocs[] = { "cat dog bird | cat cat fish", "dog cat | bird",
			"fish | ant cat dog bird cat dog", "cat | fish", "cat dog | cat dog", "bird | fish" };
		// Ids start at 1, because the factor pool takes 0 for no document.
		for ( uint64_t i = 0; i < std::size ( dDocs ); i++ )
			m_tPostings.AddDoc ( i + 1, dDocs[i] );
	}

	// Returns null and fills sError when the ranker can't be created. The tree goes to tXQ, which
	// callers declare before the ranker so that it is destroyed after it.
	std::unique_ptr<IVexRanker> Create ( XQQuery_t & tXQ, const char * sQuery, const char * sExpr, CVexString & sError )
	{
		tXQ.m_pRoot = TreeBuilder_c::Build ( sQuery ).release ();
		m_tQuery.m_sRankerExpr = sExpr;
		CVexQueryResult tResult;
		std::unique_ptr<IVexRanker> pRanker (
			vexCreateRanker ( tXQ, &m_tQuery, &tResult, m_tPostings, m_tCtx, m_pIndex->GetMatchSchema () ) );
		// Taken over here because the result ends with this method.
		sError = tResult.m_sError;
		return pRanker;
	}
	/// The weights of all matches, or the error.
	std::string Weigh ( const char * sQuery, const char * sExpr )
	{
		XQQuery_t tXQ;
		CVexString sError;
		const std::unique_ptr<IVexRanker> pRanker = Create ( tXQ, sQuery, sExpr, sError );
		if ( !pRanker )
			return sError.scstr ();
		std::string sWeights;
		// A batch without matches ends the search. If nothing matches at all, the string stays
		// empty.
		while ( const int iMatches = pRanker->GetMatches () )
			for ( int i = 0; i < iMatches; i++ )
				sWeights +=
					( sWeights.empty () ? "" : " " ) + std::to_string ( pRanker->GetMatchesBuffer ()[i].m_iWeight );
		return sWeights;
	}
};
} // namespace

TEST_F ( ExprRanker, KnowsAllFactors )
{
	AddAnimals ();
	// The first case traced: document 1 has "cat dog" in the title (lcs 2, weight 10) and a lone
	// cat in the body (lcs 1, weight 3), so 2*10 + 1*3 = 23, times 1000, plus a bm25 of 744 gives
	// 23744. Weights are whole numbers, hence the factors of 10 to 10000 that bring fractions into
	// view. A result too large for an int, as 1e30, is expected as the smallest one.
	const struct
	{
		const char * m_sQuery;
		const char * m_sExpr;
		const char * m_sWeights; ///< for "cat dog" of the documents 1, 2, 3 and 5
	} dCases[] = {
		{ "(and cat dog)", "sum(lcs*user_weight)*1000+bm25", "23744 10694 6767 26767" },
		{ "(and cat dog)", "SUM(Hit_Count)", "4 2 4 4" },
		{ "(and cat dog)", "sum(word_count)*10+doc_word_count", "32 22 22 42" },
		{ "(and cat dog)", "field_mask", "3 1 2 3" },
		{ "(and cat dog)", "sum(exact_hit)*10+sum(exact_order)", "1 0 1 22" },
		{ "(and cat dog)", "sum(min_hit_pos)*10+top(min_best_span_pos)", "21 11 22 21" },
		{ "(and cat dog)", "top(max_window_hits(5))", "2 2 4 2" },
		{ "(and cat dog)", "top(max_window_hits(3))", "2 2 2 2" },
		{ "(and cat dog)", "sum(lccs)", "3 1 2 4" },
		{ "(and cat dog)", "sum(wlccs)*1000", "619 191 428 857" },
		{ "(and cat dog)", "sum(tf_idf)*1000", "810 428 857 857" },
		{ "(and cat dog)", "sum(min_idf+max_idf+sum_idf)*1000", "1430 857 857 1714" },
		{ "(and cat dog)", "sum(atc)*10000", "1049 868 1950 1737" },
		{ "(and cat dog)", "bm25a(1.2,0.75)*1000", "856 829 872 872" },
		{ "(and cat dog)", "bm25f(1.2,0.75)*1000", "856 829 872 872" },
		{ "(and cat dog)", "bm25f(1.2,0.75,{title=2,nothing=5})*1000", "884 872 872 889" },
		{ "(and cat dog)", "max_lcs*10+query_word_count", "262 262 262 262" },
		{ "(and cat dog)", "1e30", "-2147483648 -2147483648 -2147483648 -2147483648" },
		{ "(and cat bird)", "sum(min_gaps)", "1 0 0" },
		// a word counts although it is excluded elsewhere
		{ "(or (andnot bird !dog) dog)", "sum(tf_idf)*1000", "237 237 475 475 237" },
		{ "(or (andnot bird !dog*) dog*)", "sum(tf_idf)*1000", "237 237 475 475 237" },
		{ "(near/2 (andnot cat (phrase !dog !ant)) dog)", "bm25a(1.2,0.75)*1000", "829 829 889 872" },
		// outside of a sum it is the field behind the last one
		{ "(and cat dog)", "sum(hit_count)*0+exact_order+min_gaps", "0 0 0 0" },
		// the documents 1 to 5, where one word has neither gaps nor neighbours
		{ "cat", "sum(exact_hit)*100+sum(min_gaps)+sum(atc)", "0 0 0 100 0" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.m_sWeights, Weigh ( tCase.m_sQuery, tCase.m_sExpr ) )
			<< tCase.m_sQuery << ": " << tCase.m_sExpr;
}

/// Whichever documents were weighed before.
TEST_F ( ExprRanker, WeighsEqualDocumentsAlike )
{
	// Ids divisible by 3 get the second text, so equal documents come both next to each other and
	// after different ones.
	for ( uint64_t uDocid = 1; uDocid < 7; uDocid++ )
		m_tPostings.AddDoc ( uDocid, uDocid % 3 ? "cat x dog" : "x | x dog cat cat" );
	// A field factor in front of every aggregate reads the title: "cat x dog" has the right order
	// there and an lcs of 1, which makes 101, while the other text has no hit in the title and
	// keeps only the 1 of its body. Behind an aggregate, as in the last case, the factor adds 0.
	// Evaluating one document must therefore not leave its field position to the next.
	const struct
	{
		const char * m_sExpr;
		const char * m_sWeights;
	} dCases[] = {
		{ "exact_order*100+sum(lcs)", "101 101 1 101 101 1" },
		{ "min_gaps*100+sum(lcs)", "101 101 1 101 101 1" },
		{ "atc*100000+sum(lcs)", "1338 1338 1 1338 1338 1" },
		{ "if(top(lcs)=0,1,2)*10+exact_order", "20 20 20 20 20 20" },
	};
	// Both modes must agree, although export also collects the factors as text.
	for ( const EVexRankMode eRanker : { VEX_RANK_EXPR, VEX_RANK_EXPORT } )
		for ( const auto & tCase : dCases )
		{
			m_tQuery.m_eRanker = eRanker;
			EXPECT_EQ ( tCase.m_sWeights, Weigh ( "(and cat dog)", tCase.m_sExpr ) ) << tCase.m_sExpr;
		}
}

TEST_F ( ExprRanker, FoldsRepeatedWords )
{
	AddAnimals ();
	// With equal weights the sums show the lcs alone. Document 2 has "dog cat", which are words
	// two and three of this query, so its lcs rises from 1 to 2 and the weight is 2694.
	SetWeights ( 1, 1 );
	EXPECT_EQ ( "3744 2694 2767 4767", Weigh ( "(and cat dog cat)", "sum(lcs*user_weight)*1000+bm25" ) );
	// The second cat in the query must not count its hits again: these are the numbers of the
	// query without it.
	EXPECT_EQ ( "4 2 4 4", Weigh ( "(and cat dog cat)", "sum(hit_count)" ) );
	EXPECT_EQ ( "3 2 2 4", Weigh ( "(and cat dog cat)", "sum(word_count)" ) );
}

TEST_F ( ExprRanker, FindsNoNeighboursInDifferentFields )
{
	// Here red is word 1 of the title and fox word 2 of the body. The positions follow each other,
	// but the fields differ, so each run has length 1: 1*10 + 1*3 = 13. Document 2 has a true
	// pair: 2*10 + 1*3 = 23.
	m_tPostings.AddDoc ( 1, "red | big fox" );
	m_tPostings.AddDoc ( 2, "red fox | red" );
	for ( const char * sQuery : { "(and red fox)", "(and red fox red)" } )
		EXPECT_EQ ( "13 23", Weigh ( sQuery, "sum(lccs*user_weight)" ) ) << sQuery;
}

TEST_F ( ExprRanker, CountsTheWordsOfMatchesThatSpanSeveral )
{
	// The near operator yields matches that cover several words. Each of its three words counts,
	// which with x and y makes 5, and repeating x in the query adds nothing.
	m_tPostings.AddDoc ( 1, "x y a b c" );
	EXPECT_EQ ( "5", Weigh ( "(and x y (near/3 a b c))", "sum(hit_count)" ) );
	EXPECT_EQ ( "5", Weigh ( "(and x y (near/3 a b c) x)", "sum(hit_count)" ) );
}

TEST_F ( ExprRanker, FindsFieldsThatEqualTheQuery )
{
	// Only a field with the same words in the same places, and no others, is an exact hit.
	// Document 3 has big and fox where the query has them, but red lies in the other field.
	m_tPostings.AddDoc ( 1, "big red fox | x" );
	m_tPostings.AddDoc ( 2, "the red fox | big" );
	m_tPostings.AddDoc ( 3, "big x fox | red" );
	m_tPostings.AddDoc ( 4, "x | big red fox" );
	EXPECT_EQ ( "1 0 0 1", Weigh ( "(and big red fox)", "sum(exact_hit)" ) );
	// A repeated word must fill both places: "big new" has new only at the second one and gets 0,
	// while document 6 equals the query in both fields and gets 2.
	m_tPostings.AddDoc ( 5, "big new" );
	m_tPostings.AddDoc ( 6, "new new | new new" );
	EXPECT_EQ ( "0 2", Weigh ( "(and new new)", "sum(exact_hit)" ) );
	m_tQuery.m_eRanker = VEX_RANK_EXPORT;
	EXPECT_EQ ( "0 2", Weigh ( "(and new new)", "sum(exact_hit)" ) );
}

/// Exactly for single words that follow each other. Ranking formulas are tuned on the other values as well.
TEST_F ( ExprRanker, EstimatesWhereTheLongestRunBegins )
{
	// The run "red big fox" begins at word 3. With big fox as a phrase the expected estimate is 2.
	m_tPostings.AddDoc ( 1, "red x red big fox" );
	EXPECT_EQ ( "3", Weigh ( "(and red big fox)", "sum(min_best_span_pos)" ) );
	EXPECT_EQ ( "2", Weigh ( "(and red (phrase big fox))", "sum(min_best_span_pos)" ) );
	// Now red ends the query as well: document 1 keeps a run of 3 from word 3, which gives 33, and
	// document 2 has all four words from word 4, which gives 44.
	m_tPostings.AddDoc ( 2, "red big x red big fox red" );
	EXPECT_EQ ( "33 44", Weigh ( "(and red big fox red)", "sum(lcs*10+min_best_span_pos)" ) );
}

/// More hits than the ring holds: what each is worth does not depend on where the ring ends.
TEST_F ( ExprRanker, WeighsTheClosenessOfManyHitsOnce )
{
	std::string sText;
	for ( int i = 0; i < 100; i++ )
		sText += "a b ";
	m_tPostings.AddDoc ( 1, sText );
	m_tPostings.AddDoc ( 2, "a b" );
	m_tCtx.m_iTotalDocs = 1000;
	// Both words occur in 2 of 1000 documents, so they share one idf: ln((1000 - 2 + 1) / 2) / (2
	// * ln 1001).
	const float fIDF = logf ( 999 / 2.0f ) / ( 2 * logf ( 1001 ) );
	// a word has the other one on both sides, and itself two places away
	const float fInner = 2 * ( 1 + 0.25f * powf ( 2, -1.75f ) );
	// Of the 200 hits, 196 have all four neighbours. The first and the last have one side only,
	// thus half. The second and the last but one have one full side and, on the other, just the
	// word next to them, which is worth 1.
	const float fSum = fIDF * fIDF * ( 196 * fInner + 2 * fInner / 2 + 2 * ( fInner / 2 + 1 ) );
	// Reading the number stops at the blank, so this checks document 1 alone. The tolerance covers
	// the cut to a whole number and the rounding of float sums.
	EXPECT_NEAR ( 1000 * logf ( fSum + 1 ), atof ( Weigh ( "(and a b)", "sum(atc)*1000" ).c_str () ), 2 );
}

TEST_F ( ExprRanker, RefusesFormulasWithoutSense )
{
	AddAnimals ();
	// Messages count arguments from 0: the third one of bm25f is argument 2. The number 3000000000
	// exceeds the largest 32-bit int, 2147483647, and is refused.
	const struct
	{
		const char * m_sExpr;
		const char * m_sError;
	} dCases[] = {
		{ "lcs", "field factors must only occur within field aggregation functions in ranking expression" },
		{ "sum(sum(lcs))", "field aggregates can not be nested in ranking expression" },
		{ "weight()*1.5", "ranking expression must not refer to WEIGHT()" },
		{ "to_string(1)", "ranking expression must evaluate to integer or float" },
		{ "sum(max_window_hits(bm25))", "MAX_WINDOW_HITS() requires constant arguments" },
		{ "bm25a(1)", "BM25A() requires 2 argument(s), not 1" },
		{ "bm25a(1,3000000000)", "argument 1 to BM25A() must be scalar (integer or float)" },
		{ "bm25f(1,2,3)", "argument 2 to BM25F() must be a map of constants" },
	};
	// The message may stand anywhere in the answer. An accepted formula returns weights, in which
	// it is not found, so the case fails.
	for ( const auto & tCase : dCases )
		EXPECT_NE ( std::string::npos, Weigh ( "cat", tCase.m_sExpr ).find ( tCase.m_sError ) )
			<< tCase.m_sExpr << ": " << Weigh ( "cat", tCase.m_sExpr );
}

/// The factors of documents that somebody refers to stay, however many there are; the others make room.
TEST_F ( ExprRanker, PacksTheFactorsOfDocumentsInUse )
{
	AddAnimals ();
	// Odd ids have cat as word 2 of the title, even ids as word 1. This tells later whether a slot
	// still holds the factors of its own document.
	for ( uint64_t uDocid = 7; uDocid < 3000; uDocid++ )
		m_tPostings.AddDoc ( uDocid, uDocid % 2 ? "x cat | dog" : "cat | x dog" );
	m_tCtx.m_uPackedFactorFlags = VEX_FACTOR_ENABLE | VEX_FACTOR_CALC_ATC;
	XQQuery_t tXQ;
	CVexString sError;
	const std::unique_ptr<IVexRanker> pRanker = Create ( tXQ, "(and cat dog)", "1", sError );
	ASSERT_TRUE ( pRanker ) << sError.scstr ();
	// Far below the number of documents that get a reference, which is about two thousand.
	int iMaxMatches = 20;
	ASSERT_TRUE ( pRanker->ExtraData ( EXTRA_SET_MAXMATCHES, reinterpret_cast<void **> ( &iMaxMatches ) ) );
	void * pHash = nullptr;
	ASSERT_TRUE ( pRanker->ExtraData ( EXTRA_GET_DATA_PACKEDFACTORS, &pHash ) );
	// Walks the chain of one bucket as the pool does. The number of buckets is read on each call,
	// since the table is empty until the first document and the remainder can't be taken before.
	const auto fnFind = [pHash] ( uint64_t uDocid ) -> const uint32_t *
	{
		const auto & dBuckets = *static_cast<const VexFactorHash_t *> ( pHash );
		const VexFactorHashEntry_t * pEntry = dBuckets[int64_t ( uDocid % uint64_t ( dBuckets.GetLength () ) )];
		while ( pEntry && pEntry->m_uDocID != uDocid )
			pEntry = pEntry->m_pNext;
		return pEntry ? reinterpret_cast<const uint32_t *> ( pEntry->m_pPackedFactors ) : nullptr;
	};
	while ( const int iMatches = pRanker->GetMatches () )
		for ( int i = 0; i < iMatches; i++ )
		{
			// Not const, as its address is handed over as the argument.
			uint64_t uDocid = pRanker->GetMatchesBuffer ()[i].m_uDocID;
			ASSERT_TRUE ( fnFind ( uDocid ) );
			// A third of the documents never gets a reference.
			if ( uDocid % 3 )
				pRanker->ExtraData ( EXTRA_SET_MATCHPUSHED, reinterpret_cast<void **> ( &uDocid ) );
		}
	// Both were pushed once above, so this takes away their last reference.
	vex::Vector_T<uint64_t> dDropped = { 7, 8 };
	pRanker->ExtraData ( EXTRA_SET_MATCHPOPPED, reinterpret_cast<void **> ( &dDropped ) );
	// One more call after the end, so that documents without a reference are dropped before the
	// check.
	pRanker->GetMatches ();
	for ( uint64_t uDocid = 7; uDocid < 3000; uDocid++ )
	{
		const uint32_t * pFactors = fnFind ( uDocid );
		ASSERT_EQ ( uDocid % 3 && uDocid > 8, pFactors != nullptr ) << uDocid;
		// The factors of the first field begin at word 8, behind the length, five values and two
		// masks of flags. Eight words further lies its min_hit_pos.
		if ( pFactors )
			ASSERT_EQ ( uDocid % 2 ? 2u : 1u, pFactors[8 + 8] ) << uDocid;
	}
}

TEST_F ( ExprRanker, PacksAllFactors )
{
	// The others only set the statistics: cat is in 5 documents and dog in 4, as among the
	// animals, and just this one has both.
	m_tPostings.AddDoc ( 2, "dog cat | bird" );
	for ( uint64_t uDocid = 3; uDocid < 7; uDocid++ )
		m_tPostings.AddDoc ( uDocid, uDocid < 6 ? "dog" : "x" );
	for ( uint64_t uDocid = 7; uDocid < 11; uDocid++ )
		m_tPostings.AddDoc ( uDocid, "cat" );
	m_tCtx.m_uPackedFactorFlags = VEX_FACTOR_ENABLE | VEX_FACTOR_CALC_ATC;
	XQQuery_t tXQ;
	CVexString sError;
	const std::unique_ptr<IVexRanker> pRanker = Create ( tXQ, "(and cat dog)", "bm25", sError );
	ASSERT_TRUE ( pRanker ) << sError.scstr ();
	void * pHash = nullptr;
	ASSERT_TRUE ( pRanker->ExtraData ( EXTRA_GET_DATA_PACKEDFACTORS, &pHash ) );
	ASSERT_EQ ( 1, pRanker->GetMatches () );
	const VexFactorHashEntry_t * pEntry = ( *static_cast<const VexFactorHash_t *> ( pHash ) )[2];
	ASSERT_TRUE ( pEntry );
	// The first word is the length in bytes: 40 words make 160. The body has no hit and shrinks to
	// a single 0, the one before the 2 that counts the query words. The last six are the hits by
	// field and word, with an unused place 0 in front of the words of each field.
	const double dExpected[] = { 160, 694, 0.829731, 1, 2, 2, 0, 0, 2, 0, 1, 2, 0.428650, 0.191024, 0.237627, 0.428650,
		1, 1, 1, 0, 0.086897, 1, 0.191024, 0, 2, 1, 1, 1, 0.191024, 1, 2, 1, 0.237627, 6, 0, 1, 1, 0, 0, 0 };
	const auto * pWords = reinterpret_cast<const uint32_t *> ( pEntry->m_pPackedFactors );
	for ( size_t i = 0; i < std::size ( dExpected ); i++ )
	{
		// Fractions are stored as the bits of a float, whole numbers as integers. This works
		// because none of the floats expected here is whole.
		const bool bFloat = dExpected[i] != int ( dExpected[i] );
		EXPECT_NEAR ( dExpected[i], bFloat ? double ( std::bit_cast<float> ( pWords[i] ) ) : pWords[i], 2e-6 ) << i;
	}

	const unsigned int * pTitle = vexlor_get_field_factors ( pWords, 0 );
	const unsigned int * pDog = vexlor_get_term_factors ( pWords, 2 );
	ASSERT_TRUE ( pTitle && pDog );
	EXPECT_EQ ( 2, vexlor_get_field_factor_int ( pTitle, 1 ) );
	EXPECT_NEAR ( 0.191024, vexlor_get_field_factor_float ( pTitle, 14 ), 1e-6 );
	EXPECT_EQ ( 0, vexlor_get_field_factor_int ( pTitle, 15 ) );
	EXPECT_EQ ( 1, vexlor_get_term_factor_int ( pDog, 2 ) );
	EXPECT_NEAR ( 0.237627, vexlor_get_term_factor_float ( pDog, 3 ), 1e-6 );
	EXPECT_EQ ( 694, vexlor_get_doc_factor_int ( pWords, 1 ) );
	EXPECT_EQ ( 2, vexlor_get_doc_factor_int ( pWords, 6 ) );
	EXPECT_EQ ( pWords + 7, vexlor_get_doc_factor_ptr ( pWords, 8 ) );
	// Null is the answer for a field without hits, a field that does not exist, word 0, as words
	// count from 1, and a word behind the last.
	for ( const unsigned int * pNone : { vexlor_get_field_factors ( pWords, 1 ), vexlor_get_field_factors ( pWords, 2 ),
			  vexlor_get_term_factors ( pWords, 0 ), vexlor_get_term_factors ( pWords, 3 ) } )
		EXPECT_FALSE ( pNone );
}

/// Who copies them takes their length from the place of the entry behind them. A document that has every word in every
/// field fills that room to its last byte.
TEST_F ( ExprRanker, PacksNothingBehindTheFactors )
{
	m_tCtx.m_uPackedFactorFlags = VEX_FACTOR_ENABLE;
	// The flags take one bit for each field, so 33 is the first number that needs a second word
	// for each mask.
	for ( const int iFields : { 1, 14, 32, 33, VEX_MAX_FIELDS } )
	{
		std::string sText;
		for ( int i = 0; i < iFields; i++ )
			sText += "cat dog bird|";
		// The document of the round before would otherwise stay in the postings.
		m_tPostings.m_hWords.clear ();
		m_tPostings.AddDoc ( 1, sText );
		m_tCtx.m_iWeights = iFields;
		for ( const char * sQuery : { "(and cat dog)", "(and cat dog bird)" } )
		{
			XQQuery_t tXQ;
			CVexString sError;
			const std::unique_ptr<IVexRanker> pRanker = Create ( tXQ, sQuery, "1", sError );
			ASSERT_TRUE ( pRanker ) << sError.scstr ();
			int64_t iPool = 0;
			ASSERT_TRUE ( pRanker->ExtraData ( EXTRA_GET_POOL_SIZE, reinterpret_cast<void **> ( &iPool ) ) );
			void * pHash = nullptr;
			ASSERT_TRUE ( pRanker->ExtraData ( EXTRA_GET_DATA_PACKEDFACTORS, &pHash ) );
			ASSERT_EQ ( 1, pRanker->GetMatches () );
			const VexFactorHashEntry_t * pEntry = ( *static_cast<const VexFactorHash_t *> ( pHash ) )[1];
			ASSERT_TRUE ( pEntry );
			// The hash entry begins where the factors end, so the distance in bytes is the room
			// they have.
			const int64_t iRoom = reinterpret_cast<const uint8_t *> ( pEntry ) - pEntry->m_pPackedFactors;
			EXPECT_EQ ( iPool / IVexRanker::MAX_MATCHES, iRoom );
			// The length that the factors state themselves must equal that room, as this document
			// leaves nothing out.
			EXPECT_EQ ( iRoom, *reinterpret_cast<const uint32_t *> ( pEntry->m_pPackedFactors ) ) << iFields;
		}
	}
}

TEST_F ( ExprRanker, ExportsFactorsAsText )
{
	AddAnimals ();
	m_tQuery.m_eRanker = VEX_RANK_EXPORT;
	XQQuery_t tXQ;
	CVexString sError;
	const std::unique_ptr<IVexRanker> pRanker = Create ( tXQ, "(and cat dog)", "sum(lcs)", sError );
	ASSERT_TRUE ( pRanker ) << sError.scstr ();
	ASSERT_EQ ( 4, pRanker->GetMatches () );
	// Document 1 has an lcs of 2 in the title and 1 in the body.
	EXPECT_EQ ( 3, pRanker->GetMatchesBuffer ()[0].m_iWeight );
	void * pTexts = nullptr;
	// This ranker has no state of that kind to give, and says so by false.
	EXPECT_FALSE ( pRanker->ExtraData ( EXTRA_GET_DATA_RANKER_STATE, &pTexts ) );
	ASSERT_TRUE ( pRanker->ExtraData ( EXTRA_GET_DATA_RANKFACTORS, &pTexts ) );
	const CVexString * pText = ( *static_cast<VexRankFactorsHash_t *> ( pTexts ) ) ( 2 );
	ASSERT_TRUE ( pText );
	// A field without hits is left out, here the body as field1. The values agree with the packed
	// ones for the same text above.
	EXPECT_STREQ ( "bm25=694, bm25a=0.829731, field_mask=1, doc_word_count=2, field0=(lcs=1, hit_count=2, "
				   "word_count=2, tf_idf=0.428650, min_idf=0.191024, max_idf=0.237627, sum_idf=0.428650, "
				   "min_hit_pos=1, min_best_span_pos=1, exact_hit=0, max_window_hits=1), word1=(tf=1, idf=0.191024), "
				   "word2=(tf=1, idf=0.237627)",
		pText->scstr () );
}
