// Searches and the lists of what chunks hide in older ones; LiveFixture_c::Ids() holds these against the kill-lists.

#include "rt/logged_fixture.h"

#include <atomic>
#include <functional>
#include <random>
#include <sstream>
#include <thread>

namespace
{
/// The ids that a search finds, ascending; only of some documents, if any are given.
std::vector<uint64_t> Find ( LiveFixture_c & tLive, const char * sText, const std::vector<uint64_t> & dWanted = {} )
{
	CVexQuery tQuery;
	// An empty dWanted leaves the query without a filter, so all documents may match; otherwise
	// one filter on the id takes all values.
	if ( !dWanted.empty () )
		tQuery.m_dFilters.Add ().m_sAttrName = "@id";
	for ( uint64_t uID : dWanted )
		tQuery.m_dFilters[0].m_dValues.Add ( int64_t ( uID ) );
	tQuery.m_sQuery = sText;
	tQuery.m_iMaxMatches = 10000;
	std::istringstream tFound ( tLive.Search ( tQuery ) );
	std::vector<uint64_t> dIds;
	for ( uint64_t uID; tFound >> uID; )
		dIds.push_back ( uID );
	// Sorted but not made unique: a document found in both an older and a newer chunk stays in
	// twice, and the comparison with the expected ids fails.
	std::sort ( dIds.begin (), dIds.end () );
	return dIds;
}
} // namespace

/// Ids far apart are looked for in lists, others by bits.
static void ChangeAndCompare ( uint64_t uGap )
{
	constexpr uint64_t DOCUMENTS = 300;
	LoggedFixture_c tTest;
	tTest.Start ();
	LiveFixture_c & tLive = tTest.m_tLive;
	CVexString & sError = tLive.m_sError;
	// The fixed seed repeats the same changes and steps in each run, so a failure can be
	// reproduced by its step number.
	std::mt19937 tRandom ( 5 );
	Model_t hModel;
	uint32_t uValue = 0;
	// Makes up to 59 random changes and commits them, keeping the model in step. Three of four add
	// or replace a document with a new value; the others delete one, but only if the model has it.
	const auto fnChange = [&] ( LiveFixture_c & tIndex, Model_t & hDocs )
	{
		for ( uint64_t uCount = tRandom () % 60; uCount; uCount-- )
		{
			const uint64_t uID = ( 1 + tRandom () % DOCUMENTS ) * uGap;
			if ( tRandom () % 4 )
				ASSERT_TRUE ( tIndex.Add ( { uID, "red fox", hDocs[uID] = ++uValue }, true ) );
			else if ( hDocs.erase ( uID ) )
				ASSERT_TRUE ( tIndex.Index ().DeleteDocument ( { &uID, 1 }, sError ) );
		}
		ASSERT_LE ( 0, tIndex.Commit () );
	};
	// the newer one of two chunks, with what it hides in the older one
	const auto fnAttach = [&]
	{
		LiveFixture_c tOther;
		tOther.Open ();
		Model_t hOld, hNew;
		fnChange ( tOther, hOld );
		if ( !tOther.Index ().ForceDiskChunk ( sError ) )
			return false;
		fnChange ( tOther, hNew );
		// Without new documents there is nothing to attach, and the step counts as done. If saving
		// them fails instead, hNew isn't empty and the same expression gives false.
		if ( hNew.empty () || !tOther.Index ().ForceDiskChunk ( sError ) )
			return hNew.empty ();
		// If the first round left no documents, its save made no chunk, and the wanted one is at
		// 0.
		const std::shared_ptr<const CVexIndex> pChunk = tOther.Index ().GetDiskChunk ( hOld.empty () ? 0 : 1 );
		// The kill-list goes first and the new documents after it, because it acts on older chunks
		// only. An id that the new chunk replaces can be in both and has to stay in the model.
		for ( int i = 0; i < pChunk->GetKillListSize (); i++ )
			hModel.erase ( pChunk->GetKillList ()[i] );
		for ( const auto & [uID, uGid] : hNew )
			hModel[uID] = uGid;
		return tLive.Index ().AttachDiskIndex ( *pChunk, sError );
	};
	const auto fnChunk = [&] { return tLive.Index ().ForceDiskChunk ( sError ); };
	const auto fnOptimize = [&]
	{
		vexSetProgressiveMerge ( tRandom () % 2 );
		return tLive.Index ().Optimize ( sError );
	};
	const auto fnAlter = [&] ( bool bAdd )
	{ return tLive.Index ().AddRemoveAttribute ( bAdd, "stock", VEX_ATTR_INTEGER, sError ); };
	// The model isn't touched here: what was committed has to outlast a kill as well as a proper
	// stop.
	const auto fnRestart = [&] ( bool bKill )
	{
		bKill ? tTest.Kill () : tTest.Stop ();
		tTest.Start ();
		return true;
	};
	// Repeats serve as weights: of 15 entries six save a chunk and three attach one, so that there
	// are often several chunks to hide documents in.
	const std::function<bool ()> dSteps[] = { fnChunk, fnChunk, fnChunk, fnChunk, fnChunk, fnChunk, fnAttach, fnAttach,
		fnAttach, fnOptimize, [&] { return tLive.Index ().ForceRamFlush ( false, sError ); },
		[&] { return fnAlter ( true ) && fnAlter ( false ); }, [&] { return fnRestart ( false ); },
		[&] { return fnRestart ( true ); },
		[&]
		{
			// Really truncates in one of four draws, so in about one of 60 steps; more would keep
			// the index too small to hide much.
			if ( tRandom () % 4 )
				return true;
			hModel.clear ();
			return tLive.Index ().Truncate ( sError );
		} };
	int64_t iHidden = 0;
	for ( int iStep = 0; iStep < 40; iStep++ )
	{
		fnChange ( tLive, hModel );
		const size_t uKind = tRandom () % std::size ( dSteps );
		ASSERT_TRUE ( dSteps[uKind]() ) << uKind << " " << sError.scstr ();
		std::vector<uint64_t> dExpected;
		for ( const auto & tDocument : hModel )
			dExpected.push_back ( tDocument.first );
		ASSERT_EQ ( dExpected, tLive.Ids () ) << iStep << " " << uKind;
		ASSERT_EQ ( dExpected, Find ( tLive, "" ) ) << iStep << " " << uKind;
		ASSERT_EQ ( dExpected, Find ( tLive, "fox" ) ) << iStep << " " << uKind;
		// The last id is one above the highest possible, 301 for a gap of 1, so the filter also
		// has a value that no document has. The first two may be equal, and the document must
		// still come once.
		const std::vector<uint64_t> dWanted{
			( 1 + tRandom () % DOCUMENTS ) * uGap, ( 1 + tRandom () % DOCUMENTS ) * uGap, DOCUMENTS * uGap + 1 };
		std::erase_if ( dExpected, [&] ( uint64_t uID ) { return !std::ranges::count ( dWanted, uID ); } );
		ASSERT_EQ ( dExpected, Find ( tLive, "", dWanted ) ) << iStep << " " << uKind;
		const RtContentsPtr_t pContents = tLive.Index ().GetContents ();
		// After each step there has to be a list for each chunk, even if it is empty.
		ASSERT_EQ ( pContents->m_dChunks.GetLength (), pContents->m_dHidden.GetLength () ) << uKind;
		for ( const KlistPtr_t & pList : pContents->m_dHidden )
			iHidden += pList->m_dIds.GetLength ();
	}
	// The setting outlives this index and the steps changed it at random.
	vexSetProgressiveMerge ( true );
	// Guards the test itself: with few hidden documents the comparisons above would prove little.
	EXPECT_LT ( 500, iHidden );
}

TEST ( HiddenDocs, AreListedWhateverBecomesOfTheChunks )
{
	ChangeAndCompare ( 1 );
	// Here two neighbouring ids are already 2^40 apart, and 2^40 / 256 is far more than the number
	// of killed ids, so AllocBits() makes no bits. The highest id, 300 * 2^40, still fits the
	// signed filter values.
	ChangeAndCompare ( uint64_t ( 1 ) << 40 );
}

TEST ( HiddenDocs, AreNeverFoundWhileChunksComeAndGo )
{
	constexpr uint64_t DOCUMENTS = 400;
	LiveFixture_c tLive;
	tLive.Open ();
	std::vector<uint64_t> dAll;
	for ( uint64_t uID = 1; uID <= DOCUMENTS; uID++ )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "red fox" } ) );
		dAll.push_back ( uID );
	}
	ASSERT_EQ ( 0, tLive.Commit () );
	std::atomic<bool> bDone{ false };
	std::thread tWriter (
		[&]
		{
			// Replaces documents 1 to 400 in turn, one for each commit; i = 400 begins again with
			// 1. A failed change is rolled back and leaves the former document, so the set of ids
			// stays the same.
			for ( uint32_t i = 0; !bDone; i++ )
				if ( !tLive.Add ( { 1 + i % DOCUMENTS, "red fox", i }, true ) || tLive.Commit () < 0 )
					tLive.Index ().RollBack (); // the columns are others now
		} );
	std::thread tSearches (
		[&]
		{
			while ( !bDone )
			{
				const std::vector<uint64_t> dFound = Find ( tLive, "fox" );
				EXPECT_TRUE ( dFound == dAll || dFound.empty () ) << dFound.size (); // or the columns are others now
			}
		} );
	// what comes while an attribute does waits for the next save to be listed
	const auto fnAllListed = [&]
	{
		const RtContentsPtr_t pContents = tLive.Index ().GetContents ();
		return pContents->m_dHidden.GetLength () == pContents->m_dChunks.GetLength ();
	};
	// Runs six rounds at least, then goes on until one leaves a chunk without a list, but for 99
	// rounds at most. Odd rounds add the attribute, even ones remove it, and each fourth merges
	// the chunks first.
	for ( int i = 1; i <= 6 || ( i < 100 && fnAllListed () ); i++ )
	{
		// Not an ASSERT: that would leave the function while both threads run, and destroying a
		// joinable std::thread ends the process.
		EXPECT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) &&
					  ( i % 4 || tLive.Index ().Optimize ( tLive.m_sError ) ) &&
					  tLive.Index ().AddRemoveAttribute ( i % 2, "stock", VEX_ATTR_INTEGER, tLive.m_sError ) )
			<< tLive.m_sError.scstr ();
	}
	bDone = true;
	tWriter.join ();
	tSearches.join ();
	// Fails if the rounds ran out before a chunk was left without its list. The searches below
	// need that state, as they have to be right with fewer lists than chunks.
	EXPECT_FALSE ( fnAllListed () );
	EXPECT_EQ ( dAll, Find ( tLive, "fox" ) );
	EXPECT_EQ ( dAll, tLive.Ids () );
}

TEST ( HiddenDocs, StayHiddenBehindARowWithADamagedId )
{
	constexpr uint64_t DOCUMENTS = 100;
	LiveFixture_c tLive;
	tLive.Open ();
	for ( int iChunk = 0; iChunk < 2; iChunk++ )
	{
		// Both chunks get the same 100 documents, so the second one hides the whole first.
		for ( uint64_t uID = 1; uID <= DOCUMENTS; uID++ )
			ASSERT_TRUE ( tLive.Add ( { uID, "red fox" }, true ) );
		ASSERT_LE ( 0, tLive.Commit () );
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	}
	tLive.Close ();
	std::string sRows = tLive.m_tFolder.ReadText ( "rt.0.vxa" );
	const size_t uStride = sRows.find ( '\2' ); // behind the row of document 1
	const size_t uRow = 10 * uStride;
	ASSERT_EQ ( 11, sRows[uRow] );
	// Ids are stored with the lowest byte first, so this makes 11 into 2^48 + 11, more than the
	// ids of all rows behind it.
	sRows[uRow + 6] = 1;
	tLive.m_tFolder.Write ( "rt.0.vxa", sRows );
	tLive.Open ();
	// The 100 documents of the newer chunk and at most the damaged row, whose id is in no
	// kill-list. If the rows behind it came back too, there would be 89 more.
	EXPECT_GE ( DOCUMENTS + 1, Find ( tLive, "fox" ).size () );
}
