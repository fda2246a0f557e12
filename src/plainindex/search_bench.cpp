// What searches do in an index, each beside the least that it can't do without: reading the rows, the blocks of the
// dictionary, or the documents of the word.

#include "index/filter_fixture.h"
#include "index/query.h"
#include "index/query_result.h"
#include "plainindex/build/build_fixture.h"
#include "query/suggest.h"
#include "sort/sorter_factory.h"

#include <benchmark/benchmark.h>

namespace
{
constexpr int DOCUMENTS = 400000;

/// Each document has "common" and a word of its own; gid counts from 0 to 999 again and again. Ids lie up to uMaxGap
/// apart.
struct Built_t : BuildTest_t
{
	explicit Built_t ( uint64_t uMaxGap )
	{
		m_tDictSettings.m_bKeywordsDict = true;
		m_tSettings.m_iMinInfixLen = 2;
		std::string sLines;
		uint64_t uSeed = 1;
		uint64_t uID = 0;
		for ( int i = 1; i <= DOCUMENTS; i++ )
		{
			uSeed = uSeed * 6364136223846793005ull + 1442695040888963407ull;
			std::string sWord = i % 4000 ? "" : "rare ";
			for ( uint64_t uLetters = uSeed >> 20; sWord.size () < 5 + ( uSeed >> 60 ) / 4; uLetters /= 26 )
				sWord += char ( 'a' + uLetters % 26 );
			uID += 1 + ( uSeed >> 40 ) % uMaxGap;
			sLines += std::to_string ( uID ) + "\tcommon " + sWord + "\t" + std::to_string ( i % 1000 ) + "\n";
		}
		if ( !Build ( "title:field gid:uint", sLines ) )
			vexDie ( "%s", m_sError.c_str () );
	}
};

class Searched_c : public CVexIndex_VLN
{
public:
	template <uint64_t MAX_GAP = 1> static const Searched_c & Get ()
	{
		static const Built_t tBuilt ( MAX_GAP );
		static const Searched_c tIndex ( tBuilt );
		return tIndex;
	}
	const RowTable_c & Rows () const { return m_tRows; }
	const CWordlist & Words () const { return m_tWordlist; }

private:
	explicit Searched_c ( const BuildTest_t & tBuilt ) : CVexIndex_VLN ( "t", tBuilt.m_tFolder.Path ( "t" ).cstr () )
	{
		if ( !Prealloc ( false ) )
			vexDie ( "%s", m_sLastError.scstr () );
		Preread ();
	}
};

/// Without a filter where the range is empty.
void Search ( benchmark::State & tState, const char * sQuery, int iMin, int iMax, bool bGaps = false )
{
	const Searched_c & tIndex = bGaps ? Searched_c::Get<19> () : Searched_c::Get ();
	CVexQuery tQuery;
	tQuery.m_sQuery = sQuery;
	if ( iMin <= iMax )
		tQuery.m_dFilters.Add ( RangeFilter ( "gid", iMin, iMax ) );
	for ( auto _ : tState )
	{
		CVexString sError;
		VexQueueSettings_t tSettings ( tQuery, tIndex.GetMatchSchema (), sError );
		const CVexScopedPtr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		IVexMatchSorter * pOne = pSorter.Ptr ();
		CVexQueryResult tResult;
		const KillListVector dNone;
		if ( !tIndex.MultiQuery ( &tQuery, &tResult, 1, &pOne, CVexMultiQueryArgs ( dNone, 1 ) ) )
			tState.SkipWithError ( tResult.m_sError.scstr () );
	}
}

void BareRows ( benchmark::State & tState )
{
	const RowTable_c & tRows = Searched_c::Get ().Rows ();
	for ( auto _ : tState )
	{
		int iPassed = 0;
		for ( int64_t i = 0; i < tRows.GetRows (); i++ )
			iPassed += tRows.GetRow ( i )[2] < 100;
		benchmark::DoNotOptimize ( iPassed );
	}
}

/// Reads every word from the first checkpoint to the last one that begins with the letter; from all for none.
void BareWords ( benchmark::State & tState, char cLetter )
{
	const CWordlist & tWords = Searched_c::Get ().Words ();
	for ( auto _ : tState )
	{
		int iWords = 0;
		for ( const CVexWordlistCheckpoint & tCheckpoint : tWords.GetCheckpoints () )
		{
			KeywordsBlockReader_c tBlock ( tWords.AcquireDict ( &tCheckpoint ), tWords.HasSkiplists () );
			if ( cLetter && !( tBlock.UnpackWord () && *tBlock.GetWord () == cLetter ) )
				continue;
			while ( tBlock.UnpackWord () )
				iWords++;
		}
		benchmark::DoNotOptimize ( iWords );
	}
}

void ExpandPrefix ( benchmark::State & tState )
{
	for ( auto _ : tState )
	{
		IVexWordlist::Args_t tArgs ( false, 0, false, VEX_HITLESS_NONE, nullptr );
		Searched_c::Get ().Words ().GetPrefixedWords ( "s", 1, "s*", tArgs );
		benchmark::DoNotOptimize ( tArgs.m_dExpanded.Begin () );
	}
}

void Suggest ( benchmark::State & tState, const char * sWord )
{
	const Searched_c & tIndex = Searched_c::Get ();
	SuggestArgs_t tArgs;
	tArgs.m_sText = sWord;
	for ( auto _ : tState )
	{
		SuggestResult_t tResult;
		tIndex.GetSuggest ( tArgs, tResult );
		benchmark::DoNotOptimize ( tResult.m_dMatched.Begin () );
	}
}
} // namespace

BENCHMARK ( BareRows )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, rows, "", 0, 99 )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, word, "common", 1, 0 )->Unit ( benchmark::kMicrosecond );
// threads must not wait for each other: the time of a search is theirs divided by their number
BENCHMARK_CAPTURE ( Search, rare_word, "rare", 1, 0 )->ThreadRange ( 1, 8 )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, word_filtered, "common", 0, 999 )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, word_filtered_gaps, "common", 0, 999, true )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( BareWords, of_a_letter, 's' )->Unit ( benchmark::kMicrosecond );
BENCHMARK ( ExpandPrefix )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Search, wildcard, "s*", 1, 0 )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( BareWords, all, '\0' )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Suggest, short_word, "comon" )->Unit ( benchmark::kMicrosecond );
BENCHMARK_CAPTURE ( Suggest, long_word, "commmonly" )->Unit ( benchmark::kMicrosecond );
