// The engine's sort beside the library's, over hits as a build collects them: few words that occur often, many that
// hardly do.

#include "base/sort.h"
#include "text/word_hit.h"

#include <algorithm>
#include <benchmark/benchmark.h>
#include <cmath>
#include <random>
#include <vector>

namespace
{
// Orders by word, then document, then position. Both benchmarks use it, so they do the same work.
struct HitLess_t
{
	bool IsLess ( const CVexWordHit & a, const CVexWordHit & b ) const
	{
		if ( a.m_uWordID != b.m_uWordID )
			return a.m_uWordID < b.m_uWordID;
		return a.m_uDocID != b.m_uDocID ? a.m_uDocID < b.m_uDocID : a.m_uWordPos < b.m_uWordPos;
	}
};

std::vector<CVexWordHit> MakeHits ( int64_t iCount )
{
	// A fixed seed gives both sorts the same hits in every run.
	std::mt19937 tRandom ( 1 );
	std::uniform_real_distribution<double> tShare;
	std::vector<CVexWordHit> dHits ( ( size_t ( iCount ) ) );
	for ( size_t i = 0; i < dHits.size (); i++ )
	{
		// the word of rank r occurs about 1/r times as often as the first
		uint64_t uRank = uint64_t ( std::pow ( 200000.0, tShare ( tRandom ) ) );
		// A document has 100 hits: indexes 0 to 99 are positions 1 to 100 of document 1, and index
		// 100 opens document 2. Only the words are out of order.
		dHits[i].m_uDocID = i / 100 + 1;
		// Scatters the ranks: rank 1 gives 2654435761, but rank 2 wraps round to 1013904226. The
		// factor is odd, so different ranks keep different numbers in 32 bits.
		dHits[i].m_uWordID = uRank * 2654435761u & 0xFFFFFFFF;
		dHits[i].m_uWordPos = uint32_t ( i % 100 + 1 );
	}
	return dHits;
}

template <typename SORT> void SortHits ( benchmark::State & tState, const SORT & fnSort )
{
	const std::vector<CVexWordHit> dHits = MakeHits ( tState.range ( 0 ) );
	for ( auto _ : tState )
	{
		// Sorting happens in place, so each round needs an unsorted copy, and making it must not
		// count.
		tState.PauseTiming ();
		std::vector<CVexWordHit> dCopy = dHits;
		tState.ResumeTiming ();
		fnSort ( dCopy );
		benchmark::DoNotOptimize ( dCopy.data () );
	}
	tState.SetItemsProcessed ( tState.iterations () * tState.range ( 0 ) );
}
} // namespace

static void VexSortHits ( benchmark::State & tState )
{
	SortHits ( tState, [] ( std::vector<CVexWordHit> & dHits )
		{ vexSort ( dHits.data (), int64_t ( dHits.size () ), HitLess_t () ); } );
}
BENCHMARK ( VexSortHits )->Arg ( 1000 )->Arg ( 1000000 )->Unit ( benchmark::kMillisecond );

static void StdSortHits ( benchmark::State & tState )
{
	SortHits ( tState,
		[] ( std::vector<CVexWordHit> & dHits )
		{
			std::sort ( dHits.begin (), dHits.end (),
				[] ( const CVexWordHit & a, const CVexWordHit & b ) { return HitLess_t ().IsLess ( a, b ); } );
		} );
}
BENCHMARK ( StdSortHits )->Arg ( 1000 )->Arg ( 1000000 )->Unit ( benchmark::kMillisecond );
