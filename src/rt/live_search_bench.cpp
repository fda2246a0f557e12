// Searches in the memory of a live index. Some of its documents were replaced, so its segments have dead rows.

#include "index/filter_fixture.h"
#include "rt/live_fixture.h"

#include <benchmark/benchmark.h>
#include <random>

namespace
{
// The replacements need DOCUMENTS / 8 * 7 to stay below DOCUMENTS: the last one, i = 67499, takes
// document 7499 * 7 = 52493.
constexpr int DOCUMENTS = 60000;

/// Each document has "common", most have "often", few "rare"; gid counts from 0 to 999 again and again.
struct Memory_t : LiveFixture_c
{
	uint64_t m_uMiddle = 0; ///< an id

	/// Ids lie up to so far apart.
	explicit Memory_t ( unsigned uMaxGap )
	{
		Open ();
		// The seed is fixed, so each run gets the same ids.
		std::mt19937 tRandom ( 1 );
		std::vector<uint64_t> dIds;
		// With a gap of 1 the remainder is 0, and the ids are 1 to 60000 without holes. With 19
		// the steps are 1 to 19.
		for ( uint64_t uID = 1; dIds.size () < DOCUMENTS; uID += 1 + tRandom () % uMaxGap )
			dIds.push_back ( uID );
		m_uMiddle = dIds[DOCUMENTS / 2];
		for ( uint32_t i = 0; i < DOCUMENTS + DOCUMENTS / 8; i++ )
		{
			const bool bReplace = i >= DOCUMENTS;
			// The remainder is taken before the product: i = 60002 replaces document 14. It gets
			// the same id, text and gid again, so the replacements add dead rows but change no
			// document.
			const uint32_t uDoc = bReplace ? i % DOCUMENTS * 7 : i;
			const char * sText = uDoc % 1000 == 0 ? "common often rare" : uDoc % 3 ? "common often" : "common";
			// Commits after each 5000 documents, which leaves 2500 of the 67500 for the commit
			// behind the loop.
			if ( !Add ( { dIds[uDoc], sText, uDoc % 1000 }, bReplace ) || ( i % 5000 == 4999 && Commit () < 0 ) )
				vexDie ( "%s", m_sError.scstr () );
		}
		if ( Commit () < 0 )
			vexDie ( "%s", m_sError.scstr () );
	}
};

struct Case_t
{
	const char * m_sQuery;
	const char * m_sSort = nullptr;
	int m_iMaxGid = -1; ///< a range that begins with 0
	bool m_bIds = false;
};

void Search ( benchmark::State & tState, unsigned uMaxGap, const Case_t & tCase )
{
	// Both indexes are built at the first call, whichever case comes first, and stay until the
	// program ends. This is before the timed loop, so no case measures it.
	static Memory_t tDense ( 1 );
	static Memory_t tGaps ( 19 );
	Memory_t & tMemory = uMaxGap == 1 ? tDense : tGaps;
	CVexQuery tQuery;
	tQuery.m_sQuery = tCase.m_sQuery;
	if ( tCase.m_sSort )
	{
		tQuery.m_eSort = VEX_SORT_EXTENDED;
		tQuery.m_sSortBy = tCase.m_sSort;
	}
	if ( tCase.m_iMaxGid >= 0 )
		tQuery.m_dFilters.Add ( RangeFilter ( "gid", 0, tCase.m_iMaxGid ) );
	if ( tCase.m_bIds )
	{
		CVexFilterSettings & tIds = tQuery.m_dFilters.Add ();
		tIds.m_sAttrName = "@id";
		// The first two ids exist. The third lies beyond all others, as 60000 steps of at most 19
		// stay below 1200000.
		for ( int64_t iID : { int64_t ( 1 ), int64_t ( tMemory.m_uMiddle ), INT64_MAX } )
			tIds.m_dValues.Add ( iID );
	}
	for ( auto _ : tState )
	{
		CVexString sError;
		VexQueueSettings_t tSettings ( tQuery, tMemory.Index ().GetInternalSchema (), sError );
		// Each round needs a sorter without the matches of the round before, so making it is part
		// of the measured time.
		const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		IVexMatchSorter * pOne = pSorter.Ptr ();
		CVexQueryResult tResult;
		const KillListVector dNone;
		if ( !tMemory.Index ().MultiQuery ( &tQuery, &tResult, 1, &pOne, CVexMultiQueryArgs ( dNone, 1 ) ) )
			tState.SkipWithError ( tResult.m_sError.scstr () );
	}
}
} // namespace

BENCHMARK_CAPTURE ( Search, word, 1, Case_t{ "common" } )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, rare_word, 1, Case_t{ "rare" } )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, and_of_2, 1, Case_t{ "common often" } )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, word_filtered, 1, Case_t{ "common", nullptr, 499 } )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, word_filtered_gaps, 19, Case_t{ "common", nullptr, 499 } )
	->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, word_sorted, 1, Case_t{ "common", "gid desc" } )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, word_sorted_gaps, 19, Case_t{ "common", "gid desc" } )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, rows, 1, Case_t{ "" } )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, rows_filtered, 1, Case_t{ "", nullptr, 99 } )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, three_ids, 1, Case_t{ "", nullptr, -1, true } )->Unit ( benchmark::kMicrosecond );
