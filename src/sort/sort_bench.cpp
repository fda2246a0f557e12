// Every match of every search comes through here. Each case stands beside a plain one that it is measured against.

#include "base/random.h"
#include "index/result_schema.h"
#include "sort/distinct_counter.h"
#include "sort/group_sorters.h"
#include "sort/plain_queues.h"

#include <benchmark/benchmark.h>
#include <unordered_map>

namespace
{
constexpr int MATCHES = 2000000;
constexpr int MAX_MATCHES = 1000;

/// Random weights, values and midnights in the rows of documents, and a time that grows with them.
struct Matches_t
{
	CVexSchema m_tSchema;
	vex::Vector_T<uint32_t> m_dRows;
	vex::Vector_T<int> m_dWeights;

	// The order of the attributes is the layout of a row: three words, which Each steps over with
	// i * 3 and CountByDay indexes directly.
	Matches_t ()
	{
		m_tSchema.AddAttr ( { "value", VEX_ATTR_INTEGER }, false );
		m_tSchema.AddAttr ( { "midnight", VEX_ATTR_TIMESTAMP }, false );
		m_tSchema.AddAttr ( { "added", VEX_ATTR_TIMESTAMP }, false );
		// A fixed seed gives the same matches in each run, so that timings can be compared.
		vexSrand ( 1 );
		for ( int i = 0; i < MATCHES; i++ )
		{
			m_dRows.Add ( vexRand () );
			// The division rounds down to a midnight, 18518 * 86400 = 1599955200, and up to 999
			// days are added. That makes at most 1,000 groups.
			m_dRows.Add ( 1600000000 / 86400 * 86400 + vexRand () % 1000 * 86400 );
			m_dRows.Add ( uint32_t ( i ) );
			// The shift clears the top bit, so that the weight doesn't turn negative as an int.
			m_dWeights.Add ( int ( vexRand () >> 1 ) );
		}
	}

	static const Matches_t & Get ()
	{
		static const Matches_t tMatches;
		return tMatches;
	}

	// Passes the same match object each time, with its row borrowed from m_dRows. A callback that
	// lends it anything else has to take that back before it returns.
	template <typename PUSH> void Each ( PUSH && fnPush ) const
	{
		CVexMatch tMatch;
		for ( int i = 0; i < MATCHES; i++ )
		{
			tMatch.m_uDocID = uint64_t ( i ) + 1;
			tMatch.m_iWeight = m_dWeights[i];
			tMatch.m_pStatic = m_dRows.Begin () + i * 3;
			fnPush ( tMatch );
		}
	}
};

void PushAll ( benchmark::State & tState, EVexSortFunc eFunc, bool bKbuffer, const char * sColumn )
{
	// Fetched before the loop, so that building the data on first use isn't timed.
	const Matches_t & tMatches = Matches_t::Get ();
	CVexMatchComparatorState tOrder;
	tOrder.m_eKeypart[0] = VEX_KEYPART_INT;
	tOrder.m_tLocator[0] = tMatches.m_tSchema.GetAttr ( sColumn )->m_tLocator;
	// Bit 0 makes the first key descending.
	tOrder.m_uAttrDesc = 1;
	for ( auto _ : tState )
	{
		// Sorter and schema are made anew in each round, as a queue that is already full would
		// turn away most matches.
		const CVexScopedPtr<IVexMatchSorter> pSorter ( CreatePlainQueue ( eFunc, bKbuffer, MAX_MATCHES, true, false ) );
		CVexRsetSchema * pSchema = new CVexRsetSchema;
		*pSchema = tMatches.m_tSchema;
		pSorter->SetState ( tOrder );
		pSorter->SetSchema ( pSchema, false );
		tMatches.Each ( [&] ( const CVexMatch & tMatch ) { pSorter->Push ( tMatch ); } );
	}
	tState.SetItemsProcessed ( tState.iterations () * MATCHES );
}

void PushPairs ( benchmark::State & tState )
{
	using Pair_t = std::pair<int, uint64_t>;
	for ( auto _ : tState )
	{
		CVexQueue<Pair_t, VexLess_T<Pair_t>> tQueue ( MAX_MATCHES );
		Matches_t::Get ().Each (
			[&] ( const CVexMatch & tMatch ) {
				// Inverting the id makes the smaller one the greater: ~1 is above ~2, so of two
				// equal weights the earlier document ranks higher.
				tQueue.Push ( { tMatch.m_iWeight, ~tMatch.m_uDocID } );
			} );
		benchmark::DoNotOptimize ( tQueue.Root () );
	}
	tState.SetItemsProcessed ( tState.iterations () * MATCHES );
}

void GroupBy ( benchmark::State & tState, const char * sColumn )
{
	const Matches_t & tMatches = Matches_t::Get ();
	for ( auto _ : tState )
	{
		CVexRsetSchema * pSchema = new CVexRsetSchema;
		*pSchema = tMatches.m_tSchema;
		pSchema->AddAttr ( { "@groupby", VEX_ATTR_INTEGER }, true );
		pSchema->AddAttr ( { "@count", VEX_ATTR_BIGINT }, true );
		CVexGroupSorterSettings tSettings;
		// The locators are taken after both columns were added, from the schema that the sorter
		// gets.
		tSettings.m_tLocGroupby = pSchema->GetAttr ( "@groupby" )->m_tLocator;
		tSettings.m_tLocCount = pSchema->GetAttr ( "@count" )->m_tLocator;
		tSettings.m_pGrouper =
			CreateGrouperAttr ( tMatches.m_tSchema.GetAttr ( sColumn )->m_tLocator, VEX_ATTR_INTEGER );
		const CVexScopedPtr<IVexMatchSorter> pSorter (
			CreateGroupSorter ( FUNC_REL_DESC, FUNC_GENERIC2, MAX_MATCHES, 1, tSettings, false ) );
		pSorter->SetSchema ( pSchema, false );
		CVexMatch tRow;
		tRow.Reset ( pSchema->GetDynamicSize () );
		tMatches.Each (
			[&] ( CVexMatch & tMatch )
			{
				// One dynamic row is lent to match after match, which spares an allocation for
				// each.
				tMatch.m_pDynamic = tRow.m_pDynamic;
				pSorter->Push ( tMatch );
				// Taken back, since tRow owns the memory and the match must not free it or carry
				// it on.
				tMatch.m_pDynamic = nullptr;
			} );
	}
	tState.SetItemsProcessed ( tState.iterations () * MATCHES );
}

// The plain counterpart to grouping by day: a hash map with a counter per midnight, without any
// sorter.
void CountByDay ( benchmark::State & tState )
{
	for ( auto _ : tState )
	{
		std::unordered_map<uint32_t, int> hCounts;
		Matches_t::Get ().Each ( [&] ( const CVexMatch & tMatch ) { hCounts[tMatch.m_pStatic[1]]++; } );
		benchmark::DoNotOptimize ( hCounts.size () );
	}
	tState.SetItemsProcessed ( tState.iterations () * MATCHES );
}

constexpr int GROUPS = 100;

/// Each group has 1,000 values.
template <typename ADD> void EachValue ( ADD && fnAdd )
{
	// Seeded anew on each call, so all rounds of both benchmarks see the same pairs. A group gets
	// about 20,000 of them, so a value comes up some 20 times in it.
	vexSrand ( 2 );
	for ( int i = 0; i < MATCHES; i++ )
		fnAdd ( int64_t ( vexRand () % GROUPS ), int64_t ( vexRand () % 1000 ) );
}

void CountDistinct ( benchmark::State & tState )
{
	for ( auto _ : tState )
	{
		CVexUniqounter tCounter;
		EachValue ( [&] ( int64_t iGroup, int64_t iValue ) { tCounter.Add ( int ( iGroup ), iValue, 1 ); } );
		int64_t iSum = 0;
		for ( int i = 0; i < GROUPS; i++ )
			iSum += tCounter.GetCount ( i );
		// The sum gives the counts a use, without which the compiler could drop the work.
		benchmark::DoNotOptimize ( iSum );
	}
	tState.SetItemsProcessed ( tState.iterations () * MATCHES );
}

// The plain counterpart to CountDistinct: sorting puts equal pairs side by side, from where they
// could be counted in one pass.
void SortDistinct ( benchmark::State & tState )
{
	for ( auto _ : tState )
	{
		vex::Vector_T<std::pair<int64_t, int64_t>> dValues;
		EachValue ( [&] ( int64_t iGroup, int64_t iValue ) { dValues.Add ( { iGroup, iValue } ); } );
		dValues.Sort ();
		benchmark::DoNotOptimize ( dValues.Begin () );
	}
	tState.SetItemsProcessed ( tState.iterations () * MATCHES );
}
} // namespace

BENCHMARK_CAPTURE ( PushAll, weight, FUNC_REL_DESC, false, "value" );
BENCHMARK_CAPTURE ( PushAll, weight_kbuffer, FUNC_REL_DESC, true, "value" );
BENCHMARK_CAPTURE ( PushAll, attribute, FUNC_ATTR_DESC, false, "value" );
BENCHMARK_CAPTURE ( PushAll, clause, FUNC_GENERIC2, false, "value" );
// The time grows with each match, so in descending order every newcomer beats all that are kept.
// With random values, few still get in once the queue is full.
BENCHMARK_CAPTURE ( PushAll, newest, FUNC_GENERIC2, false, "added" );
BENCHMARK ( PushPairs );
BENCHMARK_CAPTURE ( GroupBy, day, "midnight" );
// Random values are nearly all different, so there are far more groups than the 1,000 days of the
// case above.
BENCHMARK_CAPTURE ( GroupBy, value, "value" );
BENCHMARK ( CountByDay );
BENCHMARK ( CountDistinct );
BENCHMARK ( SortDistinct );
