// The way of every hit of a build: into the pool, and out of it as a run.

#include "plainindex/build/hit_pool.h"
#include "text/dictionary/dictionary.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <fcntl.h>
#include <random>
#include <unistd.h>
#include <vector>

static constexpr int DOC_HITS = 100;

/// The word of rank r occurs about 1/r times as often as the first. Batches have some documents each.
static std::vector<std::vector<CVexWordHit>> MakeBatches ( int64_t iHits )
{
	std::mt19937 tRandom ( 1 );
	std::uniform_real_distribution<double> tShare;
	std::vector<std::vector<CVexWordHit>> dBatches ( size_t ( iHits / 10000 ) );
	uint64_t uDocID = 0;
	for ( auto & dBatch : dBatches )
		for ( uint32_t i = 0; i < 10000; i++ )
		{
			uint64_t uRank = uint64_t ( std::pow ( 200000.0, tShare ( tRandom ) ) );
			uDocID += i % DOC_HITS == 0;
			dBatch.push_back ( { uDocID, uRank * 2654435761u & 0xFFFFFFFF, HitPos::Create ( 0, i % DOC_HITS + 1 ) } );
		}
	return dBatches;
}

static void SortHitPool ( benchmark::State & tState )
{
	const auto dBatches = MakeBatches ( tState.range ( 0 ) );
	CVexString sError;
	CVexDictSettings tSettings;
	tSettings.m_bKeywordsDict = false;
	CVexRefcountedPtr<CVexDict> pDict (
		vexCreateDictionaryCRC ( tSettings, nullptr, nullptr, "bench", false, sError ) );
	HitPool_c tPool ( pDict.Ptr (), 0, sError );
	const int iFD = open ( "/dev/null", O_WRONLY );
	if ( !tPool.Alloc ( int64_t ( 1 ) << 28 ) )
		tState.SkipWithError ( sError.scstr () );
	for ( auto _ : tState )
	{
		for ( const auto & dBatch : dBatches )
			if ( !tPool.Add ( { dBatch.data (), int64_t ( dBatch.size () ) } ) )
				tState.SkipWithError ( sError.scstr () );
		if ( tPool.WriteRun ( iFD ) < 0 )
			tState.SkipWithError ( sError.scstr () );
	}
	close ( iFD );
	tState.SetItemsProcessed ( tState.iterations () * tState.range ( 0 ) );
}
BENCHMARK ( SortHitPool )->Arg ( 1000000 )->Unit ( benchmark::kMillisecond );
