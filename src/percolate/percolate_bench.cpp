// One document against a million stored queries, of which few match. Each case stands beside a plain one that it is
// measured against, and the counter "bytes" tells what a query takes.

#include "base/random.h"
#include "index/index.h"
#include "percolate/add_query.h"
#include "percolate/early_reject.h"
#include "percolate/match_documents.h"
#include "rt/accumulator.h"
#include "rt/reconfigure.h"
#include "rt/string_vector_source.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <malloc.h>
#include <set>
#include <string>
#include <vector>

namespace
{
constexpr int BLOCK = 1000;
constexpr int QUERIES = 1000 * BLOCK;
constexpr int WORDS = 100000;
constexpr int DOCUMENT_WORDS = 85;
constexpr int MATCHING = 20000;

/// Few words are frequent, as in real texts.
std::string RandomWord ()
{
	const double fPlace = double ( vexRand () ) / 4294967296.0;
	return "w" + std::to_string ( int ( std::pow ( double ( WORDS ), fPlace ) ) );
}

/// So that few of those match that need only one of their words.
std::string RareWord ()
{
	return "w" + std::to_string ( WORDS / 2 + vexRand () % ( WORDS / 2 ) );
}

struct Stored_t
{
	std::unique_ptr<PercolateIndex_i> m_pIndex{ CreateIndexPercolate ( CVexSchema (), "bench", "" ) };
	CVexSchema m_tSchema;
	vex::Vector_T<StoredQueryKey_t> m_dQueries;
	vex::Vector_T<StoredQueryKey_t> m_dMatching; ///< pairs of words of the document
	vex::Vector_T<StoredQueryKey_t> m_dPhrases;
	vex::Vector_T<StoredQueryKey_t> m_dChoices; ///< "a | b"
	SegmentPtr_t m_pSegment;
	double m_fQueryBytes = 0;

	Stored_t ()
	{
		CVexString sError;
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( {}, nullptr, sError ) );
		CVexRefcountedPtr<CVexDict> pDict (
			vexCreateDictionaryKeywords ( {}, nullptr, pTokenizer.Ptr (), "bench", false, sError ) );
		m_pIndex->SetTokenizer ( pTokenizer.Ptr () );
		m_pIndex->SetDictionary ( pDict.Ptr () );
		m_tSchema.AddField ( "title" );
		vexSrand ( 1 );
		MakeDocument ( *pTokenizer );

		const size_t uBefore = mallinfo2 ().uordblks + mallinfo2 ().hblkhd;
		m_dQueries.Reserve ( QUERIES );
		for ( int i = 0; i < QUERIES; i++ )
			Store ( RandomWord () + " " + RandomWord () + ( i % 2 ? "" : " " + RandomWord () ), m_dQueries );
		m_fQueryBytes = double ( mallinfo2 ().uordblks + mallinfo2 ().hblkhd - uBefore ) / QUERIES;
		for ( int i = 0; i < QUERIES / 10; i++ )
		{
			Store ( "\"" + RandomWord () + " " + RandomWord () + "\"", m_dPhrases );
			Store ( RareWord () + " | " + RareWord (), m_dChoices );
		}
	}

	static const Stored_t & Get ()
	{
		static const Stored_t tStored;
		return tStored;
	}
	void Match ( const vex::Vector_T<StoredQueryKey_t> & dQueries, int iThreads ) const
	{
		PercolateMatchResult_t tResult;
		vexMatchDocuments ( { *m_pIndex, m_tSchema, dQueries, 4 }, *m_pSegment, iThreads, tResult );
		benchmark::DoNotOptimize ( tResult.m_iQueriesMatched );
	}

private:
	void MakeDocument ( IVexTokenizer & tTokenizer )
	{
		CVexString sError;
		CVexString sWarning;
		RtAccum_t tAccum;
		std::set<std::string> dWords;
		while ( dWords.size () < DOCUMENT_WORDS )
			dWords.insert ( RandomWord () );
		std::string sText;
		for ( const std::string & sWord : dWords )
			sText += sWord + " ";
		const std::vector<std::string> dAll ( dWords.begin (), dWords.end () );
		for ( int i = 0; i < MATCHING; i++ )
			Store ( dAll[vexRand () % DOCUMENT_WORDS] + " " + dAll[vexRand () % DOCUMENT_WORDS], m_dMatching );
		const bool bBound =
			tAccum.Bind ( m_pIndex.get (), sError ) && tAccum.SetupTexts ( { true, PERCOLATE_CHECKPOINT_STEP }, 0 );
		const CVexReconfigureSetup tSetup{ m_tSchema, m_pIndex->GetSettings (),
			CVexRefcountedPtr<IVexTokenizer>::Share ( &tTokenizer ),
			CVexRefcountedPtr<CVexDict>::Share ( tAccum.GetDict () ), {} };
		const auto pSource = vexCreateTextSource ( tSetup, "", sError );
		const VecTraits_T<const char> dField ( sText.data (), int64_t ( sText.size () ) );
		const IVexHits * pHits = bBound && pSource ? pSource->GetHits ( 1, { &dField, 1 }, sError ) : nullptr;
		CVexMatch tDoc;
		tDoc.m_uDocID = 1;
		if ( !pHits || !tAccum.AddDocument ( *pHits, tDoc, true, m_tSchema, RtValues_t (), sError, sWarning ) )
			vexDie ( "%s", sError.scstr () );
		m_pSegment = tAccum.CreateSegment ();
		tAccum.Cleanup ();
	}
	void Store ( const std::string & sQuery, vex::Vector_T<StoredQueryKey_t> & dQueries )
	{
		static QueryChain_t tChain ( *m_pIndex, m_tSchema );
		CVexString sError;
		PercolateQueryArgs_t tArgs;
		tArgs.m_uQueryID = uint64_t ( dQueries.GetLength () ) + 1;
		tArgs.m_sQuery = sQuery.c_str ();
		StoredQuery_t * pQuery = AddQuery ( tArgs, tChain, sError );
		if ( !pQuery )
			vexDie ( "%s", sError.scstr () );
		dQueries.Add ( StoredQueryKey_t ( pQuery ) );
	}
};
} // namespace

/// Looks at every query.
static void FollowEveryPointer ( benchmark::State & tState )
{
	const Stored_t & tStored = Stored_t::Get ();
	for ( auto _ : tState )
	{
		const SegmentReject_t tReject ( *tStored.m_pSegment, PERCOLATE_CHECKPOINT_STEP, false, true );
		SegmentReject_t::Common_t tCommon;
		int iLeft = 0;
		for ( const StoredQueryKey_t & tKey : tStored.m_dQueries )
			iLeft += !tReject.Filter ( *tKey.m_pQuery, tCommon );
		benchmark::DoNotOptimize ( iLeft );
	}
	tState.SetItemsProcessed ( tState.iterations () * QUERIES );
}
BENCHMARK ( FollowEveryPointer )->Unit ( benchmark::kMillisecond )->UseRealTime ();

/// The same by what the list itself has of the queries.
static void RejectByKeys ( benchmark::State & tState )
{
	const Stored_t & tStored = Stored_t::Get ();
	for ( auto _ : tState )
	{
		const SegmentReject_t tReject ( *tStored.m_pSegment, PERCOLATE_CHECKPOINT_STEP, false, true );
		SegmentReject_t::Common_t tCommon;
		vex::Vector_T<const StoredQueryKey_t *> dCandidates;
		int iLeft = 0;
		for ( int i = 0; i < QUERIES; i += BLOCK )
		{
			tReject.FindCandidates ( { tStored.m_dQueries.Begin () + i, BLOCK }, dCandidates );
			for ( const StoredQueryKey_t * pKey : dCandidates )
				iLeft += !tReject.Filter ( *pKey->m_pQuery, tCommon );
		}
		benchmark::DoNotOptimize ( iLeft );
	}
	tState.SetItemsProcessed ( tState.iterations () * QUERIES );
	tState.counters["bytes"] = tStored.m_fQueryBytes;
}
BENCHMARK ( RejectByKeys )->Unit ( benchmark::kMillisecond )->UseRealTime ();

static void MatchMillion ( benchmark::State & tState )
{
	const Stored_t & tStored = Stored_t::Get ();
	for ( auto _ : tState )
		tStored.Match ( tStored.m_dQueries, int ( tState.range ( 0 ) ) );
	tState.SetItemsProcessed ( tState.iterations () * QUERIES );
}
BENCHMARK ( MatchMillion )
	->Arg ( 1 )
	->Arg ( 8 )
	->ArgName ( "threads" )
	->Unit ( benchmark::kMillisecond )
	->UseRealTime ();

/// Only the words of queries that all match, and whatever it takes to get at them.
static void TestWords ( benchmark::State & tState )
{
	const Stored_t & tStored = Stored_t::Get ();
	const SegmentReject_t tReject ( *tStored.m_pSegment, PERCOLATE_CHECKPOINT_STEP, false, true );
	SegmentReject_t::Common_t tCommon;
	for ( auto _ : tState )
		for ( const StoredQueryKey_t & tKey : tStored.m_dMatching )
			benchmark::DoNotOptimize ( tReject.Filter ( *tKey.m_pQuery, tCommon ) );
	tState.SetItemsProcessed ( tState.iterations () * tStored.m_dMatching.GetLength () );
}
BENCHMARK ( TestWords );

static void MatchPlainAnds ( benchmark::State & tState )
{
	const Stored_t & tStored = Stored_t::Get ();
	for ( auto _ : tState )
		tStored.Match ( tStored.m_dMatching, 1 );
	tState.SetItemsProcessed ( tState.iterations () * tStored.m_dMatching.GetLength () );
}
BENCHMARK ( MatchPlainAnds );

/// A tenth of the queries that MatchMillion has, none of which is a plain list of words.
static void MatchOperators ( benchmark::State & tState )
{
	const Stored_t & tStored = Stored_t::Get ();
	const vex::Vector_T<StoredQueryKey_t> & dQueries = tState.range ( 0 ) ? tStored.m_dChoices : tStored.m_dPhrases;
	for ( auto _ : tState )
		tStored.Match ( dQueries, 1 );
	tState.SetItemsProcessed ( tState.iterations () * dQueries.GetLength () );
}
BENCHMARK ( MatchOperators )->Arg ( 0 )->Arg ( 1 )->ArgName ( "or" )->Unit ( benchmark::kMillisecond );
