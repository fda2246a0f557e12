// New documents against many stored queries, through the interface that servers use. The counters tell how many queries
// match a document, and the bytes that each query takes.

#include "base/config_parser.h"
#include "base/random.h"
#include "base/test_folder.h"
#include "index/filter_settings.h"
#include "percolate/match_result.h"
#include "percolate/percolate_index.h"
#include "rt/rt_module.h"

#include <benchmark/benchmark.h>
#include <cmath>
#include <malloc.h>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace
{
constexpr int WORDS = 100000;
constexpr int DOCUMENTS = 1000;

/// Syllables of two letters, so that wildcards stand for several words.
std::string Word ( int iNumber )
{
	// The vowel follows from the consonant, as 5 divides 20, so there are 20 syllables and 160000
	// distinct words, more than WORDS. The lowest digit makes the last syllable: 21 gives
	// "babacece".
	std::string sWord;
	for ( int i = 0; i < 4; i++, iNumber /= 20 )
		sWord = std::string ( 1, "bcdfghjklmnpqrstvwxz"[iNumber % 20] ) + "aeiou"[iNumber % 5] + sWord;
	return sWord;
}
/// Few words are frequent, as in real texts. fFrom leaves out the most frequent ones.
std::string ZipfWord ( double fFrom )
{
	// With fFrom at 0 the exponent runs from 0 to just under 1, so the numbers go from 1 to 99999,
	// and word 1 makes up about 6% of a text.
	return Word ( int ( std::pow ( double ( WORDS ), fFrom + ( 1 - fFrom ) * double ( vexRand () ) / 4294967296.0 ) ) );
}
std::string TextWord ()
{
	return ZipfWord ( 0 );
}
std::string QueryWord ()
{
	// 100000 to the power of 0.3 is about 31.6, so the words 1 to 30 don't come up here.
	return ZipfWord ( 0.3 );
}
/// So that not all documents match what needs only one word.
std::string RareWord ()
{
	// Numbers from 5000 to 99999, all equally likely. Even word 5000 is in only about one of 580
	// documents of 100 words.
	return Word ( WORDS / 20 + int ( vexRand () % ( WORDS - WORDS / 20 ) ) );
}

enum Kind_e
{
	MIXED,
	PHRASES
};

std::string Query ( Kind_e eKind )
{
	const std::string sFirst = QueryWord ();
	const std::string sSecond = QueryWord ();
	if ( eKind == PHRASES )
		return "\"" + sFirst + " " + sSecond + "\"";
	switch ( vexRand () % 20 )
	{
	case 0: return RareWord ();
	case 1: return RareWord () + " | " + RareWord ();
	case 2:
	case 3: return sFirst + " (" + sSecond + " | " + QueryWord () + ")";
	case 4: return sFirst + " " + sSecond + " -" + QueryWord ();
	case 5:
	case 6: return "\"" + sFirst + " " + sSecond + "\"";
	// Six letters are three syllables, so the wildcard stands for the 20 words that differ in the
	// last one. Five letters do the same below, as the consonant fixes the vowel.
	case 7: return RareWord ().substr ( 0, 6 ) + "*";
	case 8: return sFirst + " " + sSecond.substr ( 0, 5 ) + "*";
	case 9:
	case 10:
	case 11:
	case 12: return sFirst + " " + sSecond + " " + QueryWord ();
	default: return sFirst + " " + sSecond;
	}
}

size_t UsedBytes ()
{
	// glibc counts large blocks, which it gets through mmap, in hblkhd and not in uordblks.
	const struct mallinfo2 tInfo = mallinfo2 ();
	return tInfo.uordblks + tInfo.hblkhd;
}

class Stored_c
{
public:
	double m_fQueryBytes = 0;

	Stored_c ( Kind_e eKind, int iQueries )
	{
		CVexConfigParser tParser;
		const char * sText = "index stored\n{\ntype = percolate\npath = stored\nrt_field = title\nrt_attr_uint = gid\n"
							 "min_prefix_len = 2\n}\n";
		CVexSchema tSchema ( "stored" );
		CVexIndexSettings tSettings;
		bool bOpen = tParser.Parse ( "bench.conf", sText );
		const CVexConfigSection & tSection = *( *tParser.m_tConfig ( "index" ) ) ( "stored" );
		bOpen = bOpen && vexRTSchemaConfigure ( tSection, tSchema, m_sError, true ) &&
				vexConfIndex ( tSection, tSettings, m_sError );
		m_pIndex.reset ( CreateIndexPercolate ( tSchema, "stored", m_tFolder.Path ( "stored" ).cstr () ) );
		m_pIndex->Setup ( tSettings );
		if ( !bOpen || !m_pIndex->Prealloc ( false ) || !vexFixupIndexSettings ( m_pIndex.get (), tSection, m_sError ) )
			vexDie ( "%s", m_sError.scstr () );
		// A fixed seed gives the same documents and stored queries in each run, so that results
		// can be compared.
		vexSrand ( 1 );
		for ( std::string & sDocument : m_dDocuments )
			for ( int i = 0; i < 100; i++ )
				sDocument += TextWord () + " ";
		// Taken after the documents are made, so that only what the queries add is counted.
		const size_t uBefore = UsedBytes ();
		for ( int i = 0; i < iQueries; i++ )
			Store ( Query ( eKind ), 0, vexRand () % 20 == 0 );
		m_fQueryBytes = double ( UsedBytes () - uBefore ) / iQueries;
	}
	~Stored_c () { m_pIndex->ProhibitSave (); }
	// Benchmarks with the same kind and count share one index, which is built at the first call
	// and stays until the program ends. What one of them leaves changed, the next one finds.
	static Stored_c & Get ( Kind_e eKind, int64_t iQueries )
	{
		static std::map<std::pair<Kind_e, int64_t>, std::unique_ptr<Stored_c>> hAll;
		std::unique_ptr<Stored_c> & pStored = hAll[{ eKind, iQueries }];
		if ( !pStored )
			pStored = std::make_unique<Stored_c> ( eKind, int ( iQueries ) );
		return *pStored;
	}

	uint64_t Store ( const std::string & sQuery, uint64_t uID, bool bFilter )
	{
		PercolateQueryArgs_t tArgs;
		tArgs.m_sQuery = sQuery.c_str ();
		tArgs.m_uQueryID = uID;
		tArgs.m_bReplace = true;
		if ( bFilter )
		{
			CVexFilterSettings tFilter;
			tFilter.m_sAttrName = "gid";
			tFilter.m_eType = FILTER_INTRANGE;
			tFilter.m_iMinValue = 10;
			tArgs.m_dFilters.Add ( tFilter );
		}
		StoredQuery_i * pQuery = m_pIndex->Query ( tArgs, m_sError );
		// The commit writes the id of the query to uID. Callers that pass 0 need it to delete the
		// query again.
		if ( !pQuery || !m_pIndex->CommitPercolate ( pQuery, m_sError, &uID ) )
			vexDie ( "%s", m_sError.scstr () );
		return uID;
	}
	void Delete ( VecTraits_T<const uint64_t> dIds )
	{
		if ( m_pIndex->DeleteQueries ( dIds, m_sError ) < 0 )
			vexDie ( "%s", m_sError.scstr () );
	}
	/// The queries that match, over all documents.
	int Match ( int iFirst, int iDocuments )
	{
		// Above the 10 from which the filters of Store start. tMatch keeps a pointer to it, so it
		// must outlive the loop.
		const uint32_t uGid = 20;
		CVexSchema tSchema;
		RtValues_t tValues;
		tValues.m_iSchemaVersion = m_pIndex->CopySchema ( RowsOf_e::DOCUMENTS, tSchema );
		CVexMatch tMatch;
		tMatch.m_pStatic = &uGid;
		CVexString sWarning;
		PercolateMatchResult_t tResult;
		bool bMatched = true;
		for ( int i = 0; i < iDocuments && bMatched; i++ )
		{
			// Match passes a higher iFirst each time, so even calls with one document go through
			// all 1000 before a text comes again.
			const std::string & sText = m_dDocuments[size_t ( iFirst + i ) % DOCUMENTS];
			const VecTraits_T<const char> dField ( sText.data (), int64_t ( sText.size () ) );
			tMatch.m_uDocID = uint64_t ( i ) + 1;
			bMatched = m_pIndex->AddDocument ( { &dField, 1 }, tMatch, true, "", tValues, m_sError, sWarning );
		}
		if ( !bMatched || !m_pIndex->MatchDocuments ( tResult, m_sError ) )
			vexDie ( "%s", m_sError.scstr () );
		return tResult.m_iQueriesMatched;
	}

private:
	// Declared before the index, so it is destroyed after it and the folder outlasts its user.
	TestFolder_c m_tFolder;
	CVexString m_sError;
	std::unique_ptr<PercolateIndex_i> m_pIndex;
	// An int doesn't convert to a string, so the braces give a size: 1000 empty strings, which the
	// constructor fills.
	std::vector<std::string> m_dDocuments{ DOCUMENTS };
};
} // namespace

static void Match ( benchmark::State & tState, Kind_e eKind )
{
	// The index is made before the loop starts, so building it isn't part of the time.
	Stored_c & tStored = Stored_c::Get ( eKind, tState.range ( 0 ) );
	const int iDocuments = int ( tState.range ( 1 ) );
	SetPercolateThreads ( int ( tState.range ( 2 ) ) );
	int iFirst = 0;
	int64_t iMatches = 0;
	for ( auto _ : tState )
		iMatches += tStored.Match ( iFirst++, iDocuments );
	// So that the setting doesn't carry over to the benchmarks that follow.
	SetPercolateThreads ( 1 );
	tState.SetItemsProcessed ( tState.iterations () * iDocuments );
	tState.counters["matches"] = double ( iMatches ) / double ( tState.iterations () );
	tState.counters["bytes"] = tStored.m_fQueryBytes;
}
// The two products add up to 6 + 2 runs. Real time counts, since the CPU time of the main thread
// would leave out what the others do.
BENCHMARK_CAPTURE ( Match, mixed, MIXED )
	->ArgNames ( { "queries", "documents", "threads" } )
	->ArgsProduct ( { { 1000, 100000, 1000000 }, { 1 }, { 1, 8 } } )
	->ArgsProduct ( { { 100000 }, { 1000 }, { 1, 8 } } )
	->Unit ( benchmark::kMillisecond )
	->UseRealTime ();
BENCHMARK_CAPTURE ( Match, phrases, PHRASES )
	->ArgNames ( { "queries", "documents", "threads" } )
	->ArgsProduct ( { { 2000 }, { 1, 1000 }, { 1, 8 } } )
	->Unit ( benchmark::kMillisecond )
	->UseRealTime ();

/// One more query, which goes again.
static void StoreOne ( benchmark::State & tState )
{
	Stored_c & tStored = Stored_c::Get ( MIXED, tState.range ( 0 ) );
	for ( auto _ : tState )
	{
		const uint64_t uID = tStored.Store ( Query ( MIXED ), 0, false );
		// Takes back what was just stored, so the index keeps its number of queries over the
		// iterations.
		tStored.Delete ( { &uID, 1 } );
	}
}
BENCHMARK ( StoreOne )->Arg ( 1000 )->Arg ( 1000000 )->Unit ( benchmark::kMicrosecond );

/// Deletes queries from all over the list, which come back meanwhile.
static void DeleteThousand ( benchmark::State & tState )
{
	Stored_c & tStored = Stored_c::Get ( MIXED, tState.range ( 0 ) );
	for ( auto _ : tState )
	{
		tState.PauseTiming ();
		std::vector<uint64_t> dIds;
		// For a million queries the ids are 1000, 2000 and so on up to 1000000, spread evenly.
		for ( int i = 1; i <= 1000; i++ )
			dIds.push_back ( tStored.Store ( Query ( MIXED ), uint64_t ( tState.range ( 0 ) / 1000 * i ), false ) );
		tState.ResumeTiming ();
		tStored.Delete ( { dIds.data (), int64_t ( dIds.size () ) } );
	}
}
// The count is fixed, since the library would otherwise choose it by the timed part alone and not
// reckon with the storing in between.
BENCHMARK ( DeleteThousand )->Arg ( 1000000 )->Iterations ( 20 )->Unit ( benchmark::kMillisecond );
