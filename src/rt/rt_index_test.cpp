/*
 * Drives a live index through its public calls, with real files in the folder of a fixture, and
 * compares what comes back: ids, hits, messages, and in places exact bytes. A typical test adds
 * documents, commits them, and then moves them on by ForceDiskChunk(), Optimize() or another
 * Open(), after which the expected ids must be found. Commit() and Delete() of the fixture give
 * the number of committed documents that were killed, so 0 is success for new ids and -1 a
 * failure. Snapshots from GetReaderChunks() let tests look into segments, and also keep replaced
 * ones in memory.
 */
#include "base/log.h"
#include "base/plugin_host.h"
#include "base/utilities.h"
#include "rt/logged_fixture.h"
#include "rt/reconfigure.h"
#include "rt/segment_codecs.h"

#include <functional>
#include <map>
#include <random>
#include <set>
#include <sys/resource.h>
#include <thread>
#include <unistd.h>

using Ids_t = std::vector<uint64_t>;

static std::string Hex ( VecTraits_T<const uint8_t> dBytes )
{
	return BinToHex ( dBytes ).scstr ();
}

TEST ( RtSegment, HasTheStreamsThatFilesAndLogsStore )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	{
		const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
		ASSERT_EQ ( 1, tGuard.m_dRamSegs.GetLength () );
		const RtStreams_t & tStreams = *tGuard.m_dRamSegs[0]->m_pStreams;
		// These bytes are what files and logs store; a change that makes them differ would leave
		// existing data unreadable unless loading knows both forms.
		EXPECT_EQ ( "b0626c7565010100a0646f67010105a0666f78020208a0726564020210", Hex ( tStreams.m_dWordStream ) );
		EXPECT_EQ ( "03010101000201018280800400010101828080040002010182808004000101010100"
					"0101010100",
			Hex ( tStreams.m_dDocStream ) );
		EXPECT_EQ ( "", Hex ( tStreams.m_dHitStream ) );
	}

	LiveFixture_c tTwo ( "rt_field = body" );
	tTwo.Open ();
	const CVexSchema & tSchema = tTwo.Index ().GetInternalSchema ();
	std::vector<uint32_t> dRow ( size_t ( tSchema.GetRowSize () ) );
	CVexMatch tDoc;
	tDoc.m_uDocID = 7;
	tDoc.m_pStatic = dRow.data ();
	const VecTraits_T<const char> dFields[] = { { "aa bb aa", 8 }, { "aa", 2 } };
	ASSERT_TRUE ( tTwo.Index ().AddDocument ( { dFields, 2 }, tDoc, false, "", {}, tTwo.m_sError, tTwo.m_sWarning ) );
	ASSERT_EQ ( 0, tTwo.Commit () );
	const VexChunkGuard_t tGuard = tTwo.Index ().GetReaderChunks ();
	const RtStreams_t & tStreams = *tGuard.m_dRamSegs[0]->m_pStreams;
	EXPECT_EQ ( "906161010300906262010104", Hex ( tStreams.m_dWordStream ) );
	EXPECT_EQ ( "070303000701010200", Hex ( tStreams.m_dDocStream ) );
	EXPECT_EQ ( "0182808004feffff07", Hex ( tStreams.m_dHitStream ) );
}

TEST ( RtIndex, KeepsTheOrderOfATransaction )
{
	LiveFixture_c tLive;
	tLive.Open ();
	ASSERT_TRUE ( tLive.Add ( { 1, "old" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	ASSERT_TRUE ( tLive.Add ( { 2, "old" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	EXPECT_EQ ( ( Ids_t{ 1, 2 } ), tLive.Ids () );
	EXPECT_FALSE ( tLive.Add ( { 2, "again" } ) );
	EXPECT_STREQ ( "duplicate id '2'", tLive.m_sError.scstr () );
	// 9 was never there, so three ids kill two documents, and the same call again kills none.
	EXPECT_EQ ( 2, tLive.Delete ( { 1, 2, 9 } ) );
	EXPECT_EQ ( 0, tLive.Delete ( { 1, 2, 9 } ) );
	EXPECT_EQ ( Ids_t (), tLive.Ids () );

	ASSERT_TRUE ( tLive.Add ( { 1, "aa", 1 } ) && tLive.Add ( { 1, "bb", 2 }, true ) && tLive.Add ( { 2, "cc", 3 } ) );
	// A second addition of 2 without replacing is accepted but loses: "cc" with 3 stays. For 1 the
	// flag is set, so "bb" with 2 wins over "aa".
	ASSERT_TRUE ( tLive.Add ( { 2, "dd", 4 } ) && tLive.Add ( { 3, "ee", 5 } ) );
	// Nothing is killed, since 3 had not been committed yet; it vanishes within the transaction.
	EXPECT_EQ ( 0, tLive.Delete ( { 3 } ) );
	EXPECT_EQ ( ( Ids_t{ 1, 2 } ), tLive.Ids () );
	const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
	EXPECT_EQ ( 2u, tGuard.m_dRamSegs[0]->FindAliveRow ( 1 )[2] );
	EXPECT_EQ ( 3u, tGuard.m_dRamSegs[0]->FindAliveRow ( 2 )[2] );
	// Words of versions that lost must not reach the segment: of the five texts only "bb" and "cc"
	// are in the dictionary. The + 1 skips the length byte.
	RtWordReader_t tWords ( *tGuard.m_dRamSegs[0]->m_pStreams, true, RT_CHECKPOINT_STEP );
	EXPECT_STREQ ( "bb", reinterpret_cast<const char *> ( tWords.UnzipWord ()->m_sWord + 1 ) );
	EXPECT_STREQ ( "cc", reinterpret_cast<const char *> ( tWords.UnzipWord ()->m_sWord + 1 ) );
	EXPECT_FALSE ( tWords.UnzipWord () );
}

// Random changes to the ids 1 to 9 are checked against a rule: an addition without replacing is
// refused if the id was committed before, unless the transaction has deleted it and not added it
// again. The fixed seed makes a failure repeatable.
TEST ( RtIndex, TakesADocumentAgainAfterItsTransactionHasDeletedIt )
{
	LiveFixture_c tLive;
	tLive.Open ();
	std::mt19937 tRandom ( 5 );
	for ( int iTransaction = 0; iTransaction < 50; iTransaction++ )
	{
		const Ids_t dInMemory = tLive.Ids ();
		std::set<uint64_t> dFree; // the last change was to delete them
		for ( uint32_t i = tRandom () % 60; i--; )
		{
			const uint64_t uID = 1 + tRandom () % 9;
			const bool bKnown = std::find ( dInMemory.begin (), dInMemory.end (), uID ) != dInMemory.end ();
			if ( tRandom () % 2 )
			{
				ASSERT_TRUE ( tLive.Index ().DeleteDocument ( { &uID, 1 }, tLive.m_sError ) );
				dFree.insert ( uID );
				continue;
			}
			const bool bReplace = tRandom () % 4 == 0;
			ASSERT_EQ ( bReplace || !bKnown || dFree.contains ( uID ), tLive.Add ( { uID, "red" }, bReplace ) )
				<< iTransaction << " " << uID;
			// If 5 is committed, then after a delete it can be added once; that takes it out of
			// dFree, and the next plain addition must fail.
			if ( bReplace || !bKnown || dFree.contains ( uID ) )
				dFree.erase ( uID );
		}
		// About one transaction in four is rolled back. The ids read at the start of the next
		// round then have to be the old ones, or its expectations fail.
		if ( tRandom () % 4 )
			ASSERT_LE ( 0, tLive.Commit () );
		else
			tLive.Index ().RollBack ();
	}
}

TEST ( RtIndex, BeginsNoTransactionWithADocumentThatItRefuses )
{
	LiveFixture_c tLive, tOther;
	tLive.Open ();
	tOther.Open ();
	ASSERT_TRUE ( tLive.Add ( { 1, "old" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	EXPECT_FALSE ( tLive.Add ( { 1, "again" } ) );
	// A refused document must not tie the open transaction to tLive, or this addition to another
	// index could be turned away.
	EXPECT_TRUE ( tOther.Add ( { 1, "new" } ) ) << tOther.m_sError.scstr ();
	EXPECT_EQ ( 0, tOther.Commit () );
	EXPECT_FALSE ( tLive.Add ( { 1, "again" } ) );
	// The same with a schema change: a transaction left open by the refusal would be older than
	// the change, and the commit below would fail.
	ASSERT_TRUE ( tLive.Index ().AddRemoveAttribute ( true, "stock", VEX_ATTR_INTEGER, tLive.m_sError ) );
	EXPECT_TRUE ( tLive.Add ( { 2, "new" } ) );
	EXPECT_EQ ( 0, tLive.Commit () ) << tLive.m_sError.scstr ();
}

TEST ( RtIndex, TellsOfTextInAnotherEncoding )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.m_sWarning = "";
	ASSERT_TRUE ( tLive.Add ( { 1, "Müller" } ) );
	EXPECT_STREQ ( "", tLive.m_sWarning.scstr () );
	// The byte FC is u with diaeresis in Latin-1 but can't occur in UTF-8. The escape ends before
	// "l", which is no hex digit. The document is taken all the same.
	ASSERT_TRUE ( tLive.Add ( { 2, "M\xFCller" } ) );
	EXPECT_STREQ ( "document 2 has text in another encoding, but texts are read as UTF-8", tLive.m_sWarning.scstr () );
	tLive.m_sWarning = "";
}

// The compiled filter stores the first character of the options when a document begins and writes
// it over the first letter of each token, so option "b" turns "fox" into "box".
TEST ( RtIndex, GivesTheOptionsOfATokenFilterToOneDocument )
{
	LiveFixture_c tLive ( "rt_attr_json = data\nindex_token_filter = mark.so:mark" );
	vexPluginInit ( tLive.m_tFolder.Folder ().c_str () );
	// puts the option in place of the first letter of each word
	ASSERT_TRUE ( tLive.m_tFolder.Compile ( "mark.so", R"(
		#include <stdlib.h>
		int mark_ver ( void ) { return 9; }
		int mark_init ( void ** user, int fields, const char ** names, const char * options, char * error )
		{
			*user = calloc ( 1, 1 );
			return 0;
		}
		void mark_deinit ( void * user ) { free ( user ); }
		int mark_begin_document ( void * user, const char * options, char * error ) { *(char *)user = *options; return 0; }
		char * mark_push_token ( void * user, char * token, int * extra, int * delta )
		{
			if ( *(char *)user ) *token = *(char *)user;
			return token;
		}
	)" ) );
	tLive.Open ();
	std::vector<uint32_t> dRow ( size_t ( tLive.Index ().GetInternalSchema ().GetRowSize () ) );
	// 5 MB, which the index refuses as a JSON value. fnAdd() passes the first iJson bytes of it.
	const std::vector<uint8_t> dTooLong ( 5 << 20 );
	const VecTraits_T<const char> dTitle ( "fox", 3 );
	auto fnAdd = [&] ( uint64_t uID, const char * sOptions, int64_t iJson )
	{
		CVexMatch tDoc;
		tDoc.m_uDocID = uID;
		tDoc.m_pStatic = dRow.data ();
		RtValues_t tValues;
		tValues.m_dStrings.Add ();
		tValues.m_dStrings.Add ( { dTooLong.data (), iJson } );
		return tLive.Index ().AddDocument (
			{ &dTitle, 1 }, tDoc, false, sOptions, tValues, tLive.m_sError, tLive.m_sWarning );
	};
	EXPECT_TRUE ( fnAdd ( 1, "b", 0 ) ) << tLive.m_sError.scstr ();
	// Refused although its option was given; what that document set must not reach the next one.
	// Document 3 comes without "b" and has to stay "fox".
	EXPECT_FALSE ( fnAdd ( 2, "b", int64_t ( dTooLong.size () ) ) );
	EXPECT_TRUE ( fnAdd ( 3, "", 0 ) ) << tLive.m_sError.scstr ();
	EXPECT_EQ ( 0, tLive.Commit () );
	CVexQuery tQuery;
	tQuery.m_sQuery = "fox";
	EXPECT_EQ ( "3", tLive.Search ( tQuery ) );
	tQuery.m_sQuery = "box";
	EXPECT_EQ ( "1", tLive.Search ( tQuery ) );
}

// The filter puts one fixed word in place of each token, so searching for "old" or "new" tells
// which build of the library a document went through.
TEST ( RtIndex, TakesAReloadedTokenFilterFromTheNextTransactionOn )
{
	LiveFixture_c tLive ( "index_token_filter = live.so:put" );
	vexPluginInit ( tLive.m_tFolder.Folder ().c_str () );
	const auto fnCompile = [&] ( const std::string & sWord )
	{
		return tLive.m_tFolder.Compile ( "live.so",
			"int live_ver ( void ) { return 9; } char * put_push_token ( void * user, char * token, int * extra, int * "
			"delta ) { return \"" +
				sWord + "\"; }" );
	};
	const auto fnFind = [&] ( const char * sWord )
	{
		CVexQuery tQuery;
		tQuery.m_sQuery = sWord;
		return tLive.Search ( tQuery );
	};
	ASSERT_TRUE ( fnCompile ( "old" ) );
	tLive.Open ();
	ASSERT_TRUE ( tLive.Add ( { 1, "x" } ) && !tLive.Commit () && tLive.Add ( { 2, "x" } ) );
	ASSERT_TRUE ( fnCompile ( "new" ) && vexPluginReload ( "live.so", tLive.m_sError ) ) << tLive.m_sError.scstr ();
	// Document 3 joins the transaction that document 2 began before the reload, so it still gets
	// "old": one transaction goes through one build of the filter.
	ASSERT_TRUE ( tLive.Add ( { 3, "x" } ) && !tLive.Commit () );
	// also when it begins without a document
	const uint64_t uFirst = 1;
	ASSERT_TRUE ( tLive.Index ().DeleteDocument ( { &uFirst, 1 }, tLive.m_sError ) && tLive.Add ( { 4, "x" } ) );
	EXPECT_EQ ( 1, tLive.Commit () );
	EXPECT_EQ ( "2 3", fnFind ( "old" ) );
	EXPECT_EQ ( "4", fnFind ( "new" ) );
}

// A schema version that a caller copied earlier guards documents and sorters: rows laid out for
// the old schema don't fit the new one.
TEST ( RtIndex, RefusesWhatWasMadeForAnotherSchema )
{
	LiveFixture_c tLive;
	tLive.Open ();
	RtIndex_t & tIndex = tLive.Index ();
	CVexSchema tOld;
	RtValues_t tValues;
	tValues.m_iSchemaVersion = tIndex.CopySchema ( RowsOf_e::DOCUMENTS, tOld );
	std::vector<uint32_t> dRow ( size_t ( tOld.GetRowSize () ) );
	CVexMatch tDoc;
	tDoc.m_uDocID = 7;
	tDoc.m_pStatic = dRow.data ();
	const VecTraits_T<const char> dField ( "red", 3 );
	const auto fnAdd = [&] {
		return tIndex.AddDocument ( { &dField, 1 }, tDoc, false, "", tValues, tLive.m_sError, tLive.m_sWarning );
	};

	ASSERT_TRUE ( fnAdd () ) << tLive.m_sError.scstr ();
	// This lands between a document and its commit. The transaction is lost as a whole, so 7
	// doesn't show up at the end.
	ASSERT_TRUE ( tIndex.AddRemoveAttribute ( true, "stock", VEX_ATTR_BIGINT, tLive.m_sError ) );
	EXPECT_EQ ( -1, tLive.Commit () );
	EXPECT_STREQ ( "index 'rt' was changed since the transaction began", tLive.m_sError.scstr () );
	EXPECT_FALSE ( fnAdd () );
	EXPECT_STREQ ( "index 'rt': the schema was changed meanwhile", tLive.m_sError.scstr () );
	EXPECT_TRUE ( tLive.Add ( { 8, "red" } ) ) << tLive.m_sError.scstr ();
	EXPECT_EQ ( 0, tLive.Commit () ) << tLive.m_sError.scstr ();
	EXPECT_EQ ( Ids_t{ 8 }, tLive.Ids () );

	CVexQuery tQuery;
	VexQueueSettings_t tSettings ( tQuery, tOld, tLive.m_sError );
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	IVexMatchSorter * pOne = pSorter.get ();
	CVexQueryResult tResult;
	const KillListVector dNone;
	EXPECT_FALSE ( tIndex.MultiQuery ( &tQuery, &tResult, 1, &pOne, CVexMultiQueryArgs ( dNone, 1 ) ) );
	EXPECT_STREQ ( "index 'rt': the schema was changed meanwhile", tResult.m_sError.scstr () );
}

// Pins the exact bytes of files. If a change makes one of these comparisons fail, indexes written
// before may no longer open.
TEST ( RtIndex, KeepsItsFilesReadable )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	ASSERT_TRUE ( tLive.Index ().ForceRamFlush ( false, tLive.m_sError ) ) << tLive.m_sError.scstr ();
	EXPECT_EQ ( "00000000", tLive.m_tFolder.Hex ( "rt.kill" ) );
	const std::string sRam = tLive.m_tFolder.Hex ( "rt.ram" );
	// 482 hex digits are 241 bytes. The whole length is compared, but of the content just the end.
	ASSERT_EQ ( 482u, sRam.size () );
	EXPECT_TRUE ( sRam.ends_with (
		"0000000003000000030000000f00000001000000000000000a0000000100000001000000"
		"020000000000000014000000000000000000000003000000000000001e0000000700000004000000"
		"000000000d0000000005616c7068610567616d6d6106000000000000000200000003000000050000000100000009000000"
		"00000000010000000000000000000000" ) )
		<< sRam;

	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	const struct
	{
		const char * m_sFile;
		const char * m_sHex;
	} dFiles[] = { { "rt.0.vxd", "010301010000020102010001010201020102010001010100010101000"
								 "0" },
		{ "rt.0.vxp", "01" }, { "rt.0.vxe", "01" }, { "rt.0.vxk", "" },
		{ "rt.0.vxi", "01b0626c7565010101a0646f67060101a0666f780b0202a07265641402020000"
					  "04000000626c75650100000000000000646963742d68656164657201200000" },
		{ "rt.0.vxa",
			"01000000000000000a0000000100000003000000020000000000000014000000000000000000000003000000000000001e"
			"0000000700000008000000"
			"01000000000000000a000000000000000300000003000000000000001e0000000000000009000000"
			"01000000000000000a000000000000000300000003000000000000001e0000000000000009000000" },
		{ "rt.0.vxm", "0000000001000000000000000200000003000000050000000300000000000000"
					  "0100000009000000" },
		{ "rt.0.vxs", "0005616c7068610567616d6d61" } };
	for ( const auto & tFile : dFiles )
		EXPECT_EQ ( tFile.m_sHex, tLive.m_tFolder.Hex ( tFile.m_sFile ) ) << tFile.m_sFile;
	EXPECT_FALSE ( std::filesystem::exists ( tLive.m_tFolder.Folder () + "/rt.ram" ) );

	LiveFixture_c tMany;
	tMany.Open ();
	for ( uint64_t uID = 1; uID <= 300; uID++ )
		ASSERT_TRUE ( tMany.Add ( { uID, "red" } ) );
	ASSERT_EQ ( 0, tMany.Commit () );
	ASSERT_TRUE ( tMany.Index ().ForceDiskChunk ( tMany.m_sError ) );
	EXPECT_EQ ( "01000000000000", tMany.m_tFolder.Hex ( "rt.0.vxe" ) );
	EXPECT_EQ ( "01a072656401822c822c01010000", tMany.m_tFolder.Hex ( "rt.0.vxi" ).substr ( 0, 28 ) );
	EXPECT_EQ ( 0x7f001b00b4b98d90u, vexGetSettingsFNV ( CVexIndexSettings () ) );
}

// Each commit adds a segment of one row, and merges must keep the number of segments low. The
// budget of 1 GB keeps the disk out of it.
TEST ( RtIndex, MergesSmallSegments )
{
	LiveFixture_c tLive ( "", 1 << 30 );
	tLive.Open ();
	auto fnRows = [&]
	{
		std::map<int, int> hRows;
		const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
		for ( const SegmentPtr_t & pSegment : tGuard.m_dRamSegs )
			hRows[pSegment->m_pRows->m_iRowCount]++;
		return hRows;
	};
	for ( uint64_t uID = 1; uID <= 1000; uID++ )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "word" + std::to_string ( uID ) + " common" } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
		// One segment of 2 rows and 22 of 1 are 24 documents in 23 segments, so a single merge of
		// two has happened.
		if ( uID == 24 )
			EXPECT_EQ ( ( std::map<int, int>{ { 2, 1 }, { 1, 22 } } ), fnRows () );
		// 15 * 5 + 8 * 3 + 1 = 100 documents, in 24 segments.
		if ( uID == 100 )
			EXPECT_EQ ( ( std::map<int, int>{ { 5, 15 }, { 3, 8 }, { 1, 1 } } ), fnRows () );
	}
	// 10 * 55 + 13 * 34 + 8 = 1000, again in 24 segments: their number stays while their sizes
	// grow.
	EXPECT_EQ ( ( std::map<int, int>{ { 55, 10 }, { 34, 13 }, { 8, 1 } } ), fnRows () );
}

// Updates the lists of 20 documents in 40 rounds, long ones in odd rounds and at most two values
// in even ones. Old lists must be freed on the way: 20 lists of 200 values at 4 bytes are 16000
// bytes in each odd round, or 320000 over the test.
TEST ( RtIndex, KeepsNoMemoryForListsThatWereReplaced )
{
	constexpr uint64_t DOCUMENTS = 20;
	LiveFixture_c tLive;
	tLive.Open ();
	for ( uint64_t uID = 1; uID <= DOCUMENTS; uID++ )
		ASSERT_TRUE ( tLive.Add ( { uID, "red", 0, "tag" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	const auto fnUsed = [&] { return tLive.Index ().GetReaderChunks ().m_dRamSegs[0]->GetUsedRam (); };
	const int64_t iBefore = fnUsed ();

	CVexAttrUpdate tUpdate;
	tUpdate.m_dAttributes.Add ( "cats" );
	tUpdate.m_dTypes.Add ( VEX_ATTR_UINT32SET );
	tUpdate.m_dDocids.Add ( 0 );
	tUpdate.m_dRows.Add ( nullptr );
	tUpdate.m_dRowOffset.Add ( 0 );
	for ( uint32_t uRound = 1; uRound <= 40; uRound++ )
		for ( uint64_t uID = 1; uID <= DOCUMENTS; uID++ )
		{
			const uint32_t uValues = uRound % 2 ? 200 : uint32_t ( uID % 3 );
			tUpdate.m_dDocids[0] = uID;
			tUpdate.m_dPool.Resize ( 0 );
			// The pool has two 32-bit words for each value, the lower half first, and before them
			// the count of these words; 200 values give 400.
			tUpdate.m_dPool.Add ( uValues * 2 );
			for ( uint32_t i = 0; i < uValues; i++ )
			{
				tUpdate.m_dPool.Add ( uint32_t ( uID ) * 1000 + uRound + i );
				tUpdate.m_dPool.Add ( 0 );
			}
			ASSERT_EQ ( 1, tLive.Index ().UpdateAttributes ( tUpdate, -1, tLive.m_sError, tLive.m_sWarning ) );
		}
	// Round 40 leaves at most 2 values for a document, so 2000 bytes more than at first is ample,
	// while a single round of long lists would exceed it.
	EXPECT_LT ( fnUsed (), iBefore + 2000 );
	const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
	const RtRows_t & tRows = *tGuard.m_dRamSegs[0]->m_pRows;
	const CVexAttrLocator & tCats = tLive.Index ().GetInternalSchema ().GetAttr ( "cats" )->m_tLocator;
	for ( uint32_t uID = 1; uID <= DOCUMENTS; uID++ )
	{
		const uint64_t uPlace = GetRowAttr ( vexRowAttrs ( tRows.FindRow ( uID ) ), tCats );
		std::vector<uint32_t> dList, dExpected;
		// What round 40 has written: document 5 has 5 % 3 = 2 values, 5040 and 5041, and document
		// 3 has none.
		for ( uint32_t i = 0; i < uID % 3; i++ )
			dExpected.push_back ( uID * 1000 + 40 + i );
		// Offset 0 means no list. Otherwise the pool has the count at that offset and the values
		// behind it.
		if ( uPlace )
			dList.assign ( &tRows.m_dMvaPool[uPlace] + 1, &tRows.m_dMvaPool[uPlace] + 1 + tRows.m_dMvaPool[uPlace] );
		EXPECT_EQ ( dExpected, dList ) << uID;
	}
}

// Each round takes a snapshot and keeps it, so segments that merges replace stay in memory. Those
// must not count as a full budget: writing chunks wouldn't free them, and the commits would
// produce many small chunks.
TEST ( RtIndex, WritesNoChunksForMemoryThatSearchesHold )
{
	LiveFixture_c tLive ( "", 1 << 20 );
	tLive.Open ();
	// 300 texts of 20000 bytes are 6000000 bytes, nearly six times the budget of 1048576, so some
	// chunks are due. Twelve are about twice as many as that needs.
	const std::string sText ( 20000, 'a' );
	std::vector<std::unique_ptr<VexChunkGuard_t>> dSearches;
	for ( uint64_t uID = 1; uID <= 300; uID++ )
	{
		dSearches.emplace_back ( new VexChunkGuard_t ( tLive.Index ().GetReaderChunks () ) );
		ASSERT_TRUE ( tLive.Add ( { uID, "red", 0, sText } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
	}
	// 6 MB in parts of 1 MB, however much is not free yet
	EXPECT_LE ( tLive.Index ().GetReaderChunks ().m_dDiskChunks.GetLength (), 12 );
}

TEST ( RtIndex, TellsWhatMemorySearchesHold )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	const auto fnRetired = [&]
	{
		CVexIndexStatus tStatus;
		tLive.Index ().GetStatus ( &tStatus );
		return tStatus.m_iRamRetired;
	};
	auto pSearch = std::make_unique<VexChunkGuard_t> ( tLive.Index ().GetReaderChunks () );
	const int64_t iHeld = pSearch->m_dRamSegs[0]->GetUsedRam ();
	EXPECT_EQ ( 0, fnRetired () );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	ASSERT_TRUE ( tLive.Add ( { 4, "red" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	EXPECT_EQ ( iHeld, fnRetired () );
	pSearch.reset ();
	// GetStatus() frees retired segments first, so the memory is gone from the report as soon as
	// the last snapshot is.
	EXPECT_EQ ( 0, fnRetired () );
}

TEST ( RtIndex, RefusesDocumentsWhenMemoryIsFullAndNoDiskTakesThem )
{
	constexpr int64_t LIMIT = 1 << 20;
	LiveFixture_c tLive ( "", LIMIT );
	tLive.Open ();
	// A directory with the name of the new ".meta" can't be opened as a file for writing, so saves
	// fail at a late step.
	const std::string sObstacle = tLive.m_tFolder.Folder () + "/rt.meta.new";
	std::filesystem::create_directory ( sObstacle );
	uint64_t uID = 0;
	const auto fnAdd = [&]
	{
		EXPECT_TRUE ( tLive.Add ( { ++uID, "red fox", 1, std::string ( 50000, 'x' ) } ) );
		return tLive.Commit () == 0;
	};
	// The limit is 3 * 1048576 / 50000 = 62 documents. Without it, an index that takes documents
	// beyond its budget would keep the loop going.
	while ( fnAdd () )
		ASSERT_LT ( uID, 3 * LIMIT / 50000 );
	EXPECT_STREQ ( "index 'rt': memory is full, and the last save failed", tLive.m_sError.scstr () );
	EXPECT_EQ ( 1, tLive.Delete ( { 1 } ) );
	EXPECT_FALSE ( tLive.Index ().ForceRamFlush ( false, tLive.m_sError ) );
	// A failed save has to remove the new files that it had written already.
	for ( const char * sFile : { "rt.ram.new", "rt.kill.new" } )
		EXPECT_FALSE ( std::filesystem::exists ( tLive.m_tFolder.Folder () + "/" + sFile ) ) << sFile;
	std::filesystem::remove ( sObstacle );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	EXPECT_TRUE ( fnAdd () ) << tLive.m_sError.scstr ();
	// Two are missing: document 1, which was deleted, and the one that was refused. If that was
	// 20, then uID is 21 now, and 2 to 19 and 21 are 19 documents.
	EXPECT_EQ ( uID - 2, tLive.Ids ().size () );
}

// The period is 10 seconds. A failed save must not be repeated at the very next check, but has to
// be tried again later even if nothing else happens.
TEST ( RtIndex, TriesASaveThatFailedAgainAfterAWhile )
{
	LoggedFixture_c tLogged ( "rt_flush_period = 10" );
	tLogged.Start ();
	LiveFixture_c & tLive = tLogged.m_tLive;
	tLive.AddAnimals ();
	const std::string sObstacle = tLive.m_tFolder.Folder () + "/rt.ram.new";
	std::filesystem::create_directory ( sObstacle );
	const auto fnSavedNow = [&]
	{
		tLive.Index ().CheckRamFlush ();
		return !tLive.Index ().GetFlushAge ();
	};
	const auto fnWait = [] { std::this_thread::sleep_for ( std::chrono::milliseconds ( 10100 ) ); };
	fnWait ();
	EXPECT_FALSE ( fnSavedNow () );
	std::filesystem::remove ( sObstacle );
	// The obstacle is gone, but the wait after the failure isn't over, so this check doesn't save
	// yet.
	EXPECT_FALSE ( fnSavedNow () );
	fnWait ();
	EXPECT_TRUE ( fnSavedNow () );
}

// Plays 400 random steps on the index and on a map, and compares them every 20 steps. Chunks and
// restarts each come in about one step of 40.
TEST ( RtIndex, EqualsAMapThroughSavesAndRestarts )
{
	for ( const char * sDict : { "dict = keywords\nmin_infix_len = 2", "dict = crc" } )
	{
		LiveFixture_c tLive ( sDict );
		tLive.Open ();
		std::map<uint64_t, uint32_t> hModel;
		std::mt19937 tRandom ( 19 );
		for ( uint32_t uStep = 1; uStep <= 400; uStep++ )
		{
			Ids_t dDeleted;
			int iExpected = 0;
			std::set<uint64_t> dTouched;
			// The limit is drawn anew for each pass: the first one runs in any case, and there are
			// at most 4, as i = 4 exceeds what % 4 can give.
			for ( unsigned i = 0; i <= tRandom () % 4; i++ )
			{
				const uint64_t uID = 1 + tRandom () % 200;
				// Counts an id once even if the transaction has it twice, and only if the map had
				// it before; hModel gets the new values after the loop for that reason.
				iExpected += dTouched.insert ( uID ).second && hModel.contains ( uID );
				ASSERT_TRUE ( tLive.Add ( { uID, "text " + std::to_string ( uID % 17 ), uStep, "t", { 1 } }, true ) );
			}
			for ( uint64_t uID : dTouched )
				hModel[uID] = uStep;
			ASSERT_EQ ( iExpected, tLive.Commit () );
			const uint64_t uDeleted = 1 + tRandom () % 200;
			ASSERT_EQ ( int ( hModel.erase ( uDeleted ) ), tLive.Delete ( { uDeleted } ) );
			if ( tRandom () % 40 == 0 )
				ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
			if ( tRandom () % 40 == 0 )
				tLive.Open ();
			if ( uStep % 20 )
				continue;
			Ids_t dIds;
			for ( const auto & [uID, uGid] : hModel )
				dIds.push_back ( uID );
			ASSERT_EQ ( dIds, tLive.Ids () ) << uStep;
			ASSERT_EQ ( int64_t ( hModel.size () ), tLive.Index ().GetStats ().m_iTotalDocuments );
		}
		// Makes sure that the random steps did leave several chunks, without which the comparison
		// would say little.
		const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
		EXPECT_GT ( tGuard.m_dDiskChunks.GetLength (), 1 );
	}
}

// A second process that opens the same path must fail at the lock and change no file, not even
// when its index object is destroyed.
TEST ( RtIndex, LeavesTheFilesOfAnotherProcessAlone )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) && tLive.Add ( { 4, "green bird" }, true ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	ASSERT_TRUE ( tLive.Index ().ForceRamFlush ( false, tLive.m_sError ) );
	const auto fnFiles = [&]
	{
		std::map<std::string, std::string> hFiles;
		for ( const auto & tFile : std::filesystem::directory_iterator ( tLive.m_tFolder.Folder () ) )
			if ( tFile.path ().extension () != ".lock" ) // on some systems, who closes it loses the lock
				hFiles[tFile.path ().filename ()] = tLive.m_tFolder.Hex ( tFile.path ().filename ().c_str () );
		return hFiles;
	};
	const auto hBefore = fnFiles ();
	ASSERT_GT ( hBefore.size (), 10u );
	// The statement runs in a child process, which holds none of the locks. It ends by _exit()
	// with 0 if the opening failed for the expected reason, and so runs no destructors of the
	// parent's objects.
	EXPECT_EXIT (
		{
			std::unique_ptr<IVexRtIndex> pIndex ( vexCreateIndexRT (
				tLive.Index ().GetInternalSchema (), "rt", 1 << 20, tLive.m_tFolder.Path ( "rt" ).cstr (), true ) );
			pIndex->SetTokenizer ( tLive.Index ().GetTokenizer () );
			pIndex->SetDictionary ( tLive.Index ().GetDictionary () );
			const bool bOpened = pIndex->Prealloc ( false );
			const bool bSaysWhy = strstr ( pIndex->GetLastError ().scstr (), "failed to lock" );
			pIndex.reset ();
			_exit ( bOpened || !bSaysWhy );
		},
		testing::ExitedWithCode ( 0 ), "" );
	EXPECT_EQ ( hBefore, fnFiles () );
}

/// Root builds at night, and the server has a user of its own.
TEST ( RtIndex, TakesOverTheFilesOfAnotherUser )
{
	if ( geteuid () )
		GTEST_SKIP () << "needs files of another user";
	constexpr uid_t NOBODY = 65534;
	LiveFixture_c tBuilt, tLive;
	tBuilt.Open ();
	tBuilt.AddAnimals ();
	ASSERT_TRUE ( tBuilt.Index ().ForceDiskChunk ( tBuilt.m_sError ) ) << tBuilt.m_sError.scstr ();
	tBuilt.Close ();
	// Just the folders change hands. The files of the built index still belong to root, which is
	// the case to be tested.
	for ( const LiveFixture_c * pFixture : { &tBuilt, &tLive } )
		ASSERT_EQ ( 0, chown ( pFixture->m_tFolder.Folder ().c_str (), NOBODY, NOBODY ) );
	// Giving up root can't be undone here, so this runs in the child of EXPECT_EXIT below, and its
	// result comes back as the exit code.
	const auto fnServe = [&]
	{
		CVexString sError;
		const std::unique_ptr<CVexIndex> pPlain (
			vexCreateIndexPhrase ( "", tBuilt.m_tFolder.Path ( "rt.0" ).cstr () ) );
		if ( setuid ( NOBODY ) || !pPlain->Prealloc ( false ) )
			return false;
		tLive.Open ();
		const bool bDone = tLive.Index ().AttachDiskIndex ( *pPlain, sError ) &&
						   tLive.Index ().AddRemoveAttribute ( true, "stock", VEX_ATTR_INTEGER, sError );
		tLive.Close ();
		fprintf ( stderr, "%s", sError.scstr () );
		return bDone;
	};
	EXPECT_EXIT ( _exit ( !fnServe () ), testing::ExitedWithCode ( 0 ), "" );
	tLive.Open ();
	EXPECT_EQ ( ( Ids_t{ 1, 2, 3 } ), tLive.Ids () );
	EXPECT_TRUE ( tLive.Index ().GetInternalSchema ().GetAttr ( "stock" ) );
	// The live index must have files of its own: a link would still lead to the files of the built
	// one.
	for ( const auto & tEntry : std::filesystem::directory_iterator ( tLive.m_tFolder.Folder () ) )
		EXPECT_FALSE ( tEntry.is_symlink () ) << tEntry.path ();
}

// Of what a delta hides the live index keeps only the documents that it has. Whoever opens the chunk alone, to save
// what is left, takes a list for cut off that is shorter than its header tells.
TEST ( RtIndex, KeepsAnAttachedChunkReadableByItself )
{
	LiveFixture_c tBuilt, tLive;
	tBuilt.Open ();
	tBuilt.AddAnimals ();
	ASSERT_TRUE ( tBuilt.Index ().ForceDiskChunk ( tBuilt.m_sError ) ) << tBuilt.m_sError.scstr ();
	tBuilt.Close ();
	const std::unique_ptr<CVexIndex> pDelta ( vexCreateIndexPhrase ( "", tBuilt.m_tFolder.Path ( "rt.0" ).cstr () ) );
	// The live index has neither 7 nor 8, so nothing of this list is left after the attach, and
	// its count in the header must become 0 with it.
	const uint64_t dHidden[] = { 7, 8 };
	ASSERT_TRUE ( pDelta->Prealloc ( false ) && pDelta->ReplaceKillList ( dHidden, 2 ) );
	tLive.Open ();
	ASSERT_TRUE ( tLive.Index ().AttachDiskIndex ( *pDelta, tLive.m_sError ) ) << tLive.m_sError.scstr ();
	tLive.Open ();
	EXPECT_EQ ( 0, tLive.Index ().GetDiskChunk ( 0 )->GetKillListSize () );
	EXPECT_EQ ( ( Ids_t{ 1, 2, 3 } ), tLive.Ids () );
	tLive.Close ();

	const std::string sPath = tLive.m_tFolder.Path ( "rt.0" ).cstr ();
	const std::unique_ptr<CVexIndex> pChunk ( vexCreateIndexPhrase ( "", sPath.c_str () ) );
	EXPECT_TRUE ( pChunk->Prealloc ( false ) ) << pChunk->GetLastError ().scstr ();

	// as the header was left before
	ASSERT_TRUE ( pChunk->ReplaceKillList ( dHidden, 2 ) );
	// The header tells of 2 killed documents while the emptied list has none. Opening the chunk
	// alone must fail; opening it as part of the live index must mend the header.
	const std::string sHeader = tLive.m_tFolder.ReadText ( "rt.0.vex" );
	tLive.m_tFolder.Write ( "rt.0.vxk", "" );
	EXPECT_FALSE ( pChunk->Prealloc ( false ) );
	vexSetLogger ( vexLogToStdout );
	testing::internal::CaptureStdout ();
	tLive.Open ();
	EXPECT_NE ( std::string::npos, testing::internal::GetCapturedStdout ().find ( "told of more killed documents" ) );
	EXPECT_EQ ( ( Ids_t{ 1, 2, 3 } ), tLive.Ids () );
	tLive.Close ();
	EXPECT_TRUE ( pChunk->Prealloc ( false ) ) << pChunk->GetLastError ().scstr ();
	std::string sMended = tLive.m_tFolder.ReadText ( "rt.0.vex" );
	ASSERT_EQ ( sHeader.size (), sMended.size () );
	// The headers must differ in a single byte, the count that went from 2 to 0. Setting it back
	// has to give the old header again.
	const auto [pTold, pCounted] = std::ranges::mismatch ( sHeader, sMended );
	ASSERT_TRUE ( pTold != sHeader.end () && *pTold == 2 && !*pCounted );
	*pCounted = 2;
	EXPECT_EQ ( sHeader, sMended );
}

TEST ( RtIndex, SearchesNoChunkThatItOpenedOnlyToCheck )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	tLive.Close ();
	tLive.m_bOnlyCheck = true;
	tLive.Open ();
	CVexQuery tQuery;
	EXPECT_EQ ( "1 2 3", tLive.Search ( tQuery ) ); // memory is read as ever
	tLive.Close ();
	// An index opened for a check is never saved, so it takes a normal one to write the chunk.
	tLive.m_bOnlyCheck = false;
	tLive.Open ();
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	tLive.Close ();
	tLive.m_bOnlyCheck = true;
	tLive.Open ();
	for ( const char * sText : { "", "fox" } )
	{
		tQuery.m_sQuery = sText;
		EXPECT_EQ (
			"index '" + std::string ( tLive.m_tFolder.Path ( "rt.0" ).cstr () ) + "' was opened only to be checked",
			tLive.Search ( tQuery ) );
	}
}

TEST ( RtIndex, DeletesWhatAKilledServerLeftAndNothingElse )
{
	// with how many chunks they are no longer there after the next start; 9 for those that are not ours to delete
	const struct
	{
		const char * m_sFile;
		int m_iChunks;
	} dFiles[] = { { "rt.0.attach.vxk", 0 }, { "rt.1.attach.vxk", 1 }, { "rt.0.copy.vxa", 0 }, { "rt.2.copy.vxk", 2 },
		{ "rt.0.tmp.vxa.tmpnew", 1 }, { "rt.1.tmp.mvp", 2 }, { "rt.2.tmp.vex", 9 }, { "rt.2024.tmp.vex", 9 },
		{ "rt.01.tmp.vex", 9 }, { "rt.-1.tmp.vex", 9 }, { "rt.attach.vex", 9 }, { "rt.attach.ram", 9 },
		{ "rt.3.attach.vex", 9 }, { "rt.3.copy.vex", 9 }, { "rt.0.tmpl.vex", 9 }, { "rt.copy.vex", 9 },
		{ "rt.tmp.vex", 9 }, { "rt0.0.tmp.vex", 9 }, { "other.0.copy.vex", 9 }, { "art.0.tmp.vex", 9 } };
	LiveFixture_c tLive;
	// Each round writes the files again while the index is closed and adds a document and a chunk
	// at its end, so the index opens with 0, 1 and 2 chunks.
	for ( int iChunks = 0; iChunks <= 2; iChunks++ )
	{
		tLive.Close ();
		for ( const auto & tFile : dFiles )
			tLive.m_tFolder.Write ( tFile.m_sFile, "text" );
		tLive.Open ();
		// "rt.1.attach.vxk" has 1: it is still there with no chunk (1 > 0) and gone with one (1 >
		// 1 is false). The 9 exceeds the numbers of chunks used here, so those files must stay.
		for ( const auto & tFile : dFiles )
			EXPECT_EQ ( tFile.m_iChunks > iChunks, !tLive.m_tFolder.ReadText ( tFile.m_sFile ).empty () )
				<< tFile.m_sFile << " with " << iChunks << " chunks";
		EXPECT_EQ ( size_t ( iChunks ), tLive.Ids ().size () );
		ASSERT_TRUE ( tLive.Add ( { uint64_t ( iChunks + 1 ), "red fox" } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	}
}

TEST ( RtIndex, TakesNoChunkOfItsOwnForAnotherIndex )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	tLive.Close ();
	const auto fnFind = [&] ( const char * sFile )
	{ return std::filesystem::exists ( tLive.m_tFolder.Folder () + "/" + sFile ); };
	// a start that was killed had locked the chunk
	for ( const char * sFile : { "rt.0.vxl", "rt.0.copy.vxa", "rt.0.tmp.vxl", "rt.0.tmp.vxa" } )
		tLive.m_tFolder.Write ( sFile, "" );
	// The leftover locks have no owner any more. They must go with the copies, and not make the
	// index think that its chunk is in use.
	tLive.Open ();
	for ( const char * sFile : { "rt.0.vxl", "rt.0.copy.vxa", "rt.0.tmp.vxl", "rt.0.tmp.vxa" } )
		EXPECT_FALSE ( fnFind ( sFile ) ) << sFile;
	tLive.Close ();
	// a change of its files is completed without that lock
	const std::string sList = "-rt.0.mvp\n";
	// The list of a change that was cut short: a minus before a file to delete, then a line with
	// the checksum of what precedes.
	tLive.m_tFolder.Write ( "rt.0.switch", sList + vexFormat ( ".%08x\n", vexCRC32 ( sList.c_str () ) ).scstr () );
	tLive.m_tFolder.Write ( "rt.0.mvp", "text" );
	std::filesystem::create_directory ( tLive.m_tFolder.Folder () + "/rt.0.vxl" );
	tLive.Open ();
	EXPECT_FALSE ( fnFind ( "rt.0.mvp" ) );
	EXPECT_EQ ( ( Ids_t{ 1, 2, 3 } ), tLive.Ids () );
}

TEST ( RtIndex, LeavesThePathsOfOtherIndexesAlone )
{
	// an index of its own at "rt.1" may be a live one, a plain one in use, or one that is being built; "rt.0.5" is free
	for ( const char * sOther : { "rt.1.meta", "rt.1.lock", "rt.1.vxl", "rt.1.tmp.vxl" } )
	{
		LiveFixture_c tLive;
		tLive.Open ();
		// The first one marks number 1 as taken. The others must survive, but "rt.0.5.meta" and
		// "rt.2.old.vex" don't make 0 or 2 a foreign path.
		const std::vector<std::string> dOthers{ sOther, "rt.1.0.vex", "rt.1.tmp.vxa", "rt.0.5.meta", "rt.2.old.vex" };
		for ( const std::string & sFile : dOthers )
			tLive.m_tFolder.Write ( sFile, "text" );
		for ( uint64_t uID = 1; uID <= 3; uID++ )
		{
			ASSERT_TRUE ( tLive.Add ( { uID, "red fox" } ) );
			ASSERT_EQ ( 0, tLive.Commit () );
			ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
			tLive.Open ();
		}
		EXPECT_EQ ( size_t ( 3 ), tLive.Ids ().size () );
		// Number 1 is skipped, so the three chunks are 0, 2 and 3.
		EXPECT_FALSE ( tLive.m_tFolder.ReadText ( "rt.3.vex" ).empty () );
		for ( const std::string & sFile : dOthers )
			EXPECT_EQ ( "text", tLive.m_tFolder.ReadText ( sFile ) ) << sFile << " beside " << sOther;
	}
}

TEST ( RtIndex, KeepsTheFilesOfAnIndexThatHasLostItsList )
{
	// Static, as the lambda of the logger captures nothing and can still reach it.
	static std::string sWarnings;
	sWarnings.clear ();
	const auto fnLog = [] ( EVexLogLevel, const char * sFormat, va_list dArgs )
	{
		char dText[500];
		vsnprintf ( dText, sizeof ( dText ), sFormat, dArgs );
		for ( const char * sPart : { "rt.meta is missing", "rt.ram.lost", "rt.kill.lost", "put the lost" } )
			sWarnings += strstr ( dText, sPart ) ? std::string ( sPart ) + ", " : "";
	};
	LiveFixture_c tLive;
	tLive.m_tFolder.Write ( "rt.2024.vex", "another index" );
	tLive.Open ();
	// Leaves one document in a new chunk and the next in memory. After both calls 1 is in the
	// first chunk, 2 and 3 in the second, and 4 in memory.
	const auto fnFill = [&] ( uint64_t uID )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "red fox" } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
		ASSERT_TRUE ( tLive.Add ( { uID + 1, "blue fox" } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
	};
	fnFill ( 1 );
	fnFill ( 3 );
	ASSERT_EQ ( 1, tLive.Delete ( { 1 } ) );
	tLive.Close ();
	const std::string sMeta = tLive.m_tFolder.ReadText ( "rt.meta" );
	const std::string sFolder = tLive.m_tFolder.Folder () + "/";
	std::filesystem::remove ( sFolder + "rt.meta" );

	vexSetLogger ( fnLog );
	// The first start finds no list, sets the old files aside and begins empty. By the second
	// round there is a new ".meta", so the warnings come once. Truncate() must not touch the old
	// chunks.
	for ( uint64_t uID : { 11, 21 } )
	{
		tLive.Open ();
		EXPECT_EQ ( Ids_t (), tLive.Ids () );
		fnFill ( uID );
		tLive.Open ();
		EXPECT_EQ ( ( Ids_t{ uID, uID + 1 } ), tLive.Ids () );
		ASSERT_TRUE ( tLive.Index ().Truncate ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	}
	tLive.Close ();
	vexSetLogger ( vexLogToStdout );
	EXPECT_EQ ( "rt.meta is missing, rt.ram.lost, rt.kill.lost, put the lost, ", sWarnings );

	tLive.m_tFolder.Write ( "rt.meta", sMeta );
	for ( const char * sFile : { "rt.ram", "rt.kill" } )
		std::filesystem::rename ( sFolder + sFile + ".lost", sFolder + sFile );
	tLive.Open ();
	EXPECT_EQ ( ( Ids_t{ 2, 3, 4 } ), tLive.Ids () );

	// one that has disk chunks only
	const auto fnDeleteMemory = [&]
	{
		for ( const char * sFile : { "rt.ram", "rt.kill" } )
			std::filesystem::remove ( sFolder + sFile );
	};
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	tLive.Close ();
	fnDeleteMemory ();
	std::filesystem::rename ( sFolder + "rt.meta", sFolder + "found" );
	sWarnings.clear ();
	vexSetLogger ( fnLog );
	tLive.Open ();
	ASSERT_TRUE ( tLive.Add ( { 4, "red fox" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	tLive.Close ();
	vexSetLogger ( vexLogToStdout );
	EXPECT_EQ ( "rt.meta is missing, put the lost, ", sWarnings );
	// Removes the memory files of the new index, so that the old list isn't combined with them.
	fnDeleteMemory ();
	std::filesystem::rename ( sFolder + "found", sFolder + "rt.meta" );
	tLive.Open ();
	EXPECT_EQ ( ( Ids_t{ 2, 3, 4 } ), tLive.Ids () );
}

TEST ( RtIndex, RefusesDamagedFiles )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	tLive.Close ();
	for ( const char * sFile : { "rt.ram", "rt.meta" } )
	{
		const std::string sWhole = tLive.m_tFolder.ReadText ( sFile );
		// Cuts a file after 0, 7, 14 and more bytes. Whatever part is left, opening must fail, and
		// must leave the file as long as it was rather than write a new one over it.
		for ( size_t uCut = 0; uCut < sWhole.size (); uCut += 7 )
		{
			tLive.m_tFolder.Write ( sFile, sWhole.substr ( 0, uCut ) );
			EXPECT_FALSE ( tLive.TryOpen () ) << sFile << " of " << uCut;
			EXPECT_EQ ( uCut, tLive.m_tFolder.ReadText ( sFile ).size () );
		}
		tLive.m_tFolder.Write ( sFile, sWhole );
	}
	tLive.Open ();
	EXPECT_EQ ( ( Ids_t{ 1, 2, 3 } ), tLive.Ids () );
	ASSERT_TRUE ( tLive.Index ().Truncate ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	tLive.Open ();
	EXPECT_EQ ( Ids_t (), tLive.Ids () );
}

TEST ( RtIndex, KnowsThatOldFilesHaveNumbersInPlaceOfWords )
{
	constexpr size_t LATER_PARTS = 4 + 4 + 8; ///< wildcards and the lengths of one field
	LiveFixture_c tNumbers ( "dict = crc" );
	tNumbers.Open ();
	tNumbers.AddAnimals ();
	tNumbers.Close ();
	const std::string sMeta = tNumbers.m_tFolder.ReadText ( "rt.meta" );
	const std::string sRam = tNumbers.m_tFolder.ReadText ( "rt.ram" );
	// Version 3 opens under "dict = crc" alone. Version 4 opens under both sections, and must go
	// on finding words by their numbers even where the section says "keywords".
	for ( char cVersion : { 3, 4 } )
		for ( const char * sDict : { "crc", "keywords" } )
		{
			LiveFixture_c tLive ( std::string ( "dict = " ) + sDict );
			tLive.m_tFolder.Write ( "rt.meta", MakeOldMeta ( sMeta, cVersion ) );
			tLive.m_tFolder.Write ( "rt.ram", sRam.substr ( 0, sRam.size () - LATER_PARTS ) );
			if ( cVersion == 3 && *sDict == 'k' ) // it has the dictionary of its section
			{
				EXPECT_FALSE ( tLive.TryOpen () );
				EXPECT_EQ (
					tLive.m_tFolder.Folder () + "/rt.meta is v.3, which needs dict=crc", tLive.m_sError.scstr () );
				continue;
			}
			// The same search in three states: as loaded, after the numbers were written to a
			// chunk, and after another start from those files. The first letter tells the chunk
			// step from the two that open.
			for ( const char * sPlace : { "memory", "chunk", "new start" } )
			{
				if ( *sPlace != 'c' )
					tLive.Open ();
				else
					ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
				CVexQuery tQuery;
				tQuery.m_sQuery = "fox";
				EXPECT_EQ ( "1 3", tLive.Search ( tQuery ) ) << int ( cVersion ) << " " << sDict << " " << sPlace;
			}
		}
}

// Deletes one document before the last chunk is written and one after it, then merges in both
// modes; neither may come back.
TEST ( RtIndex, MergesChunksWithoutBringingDocumentsBack )
{
	for ( bool bProgressive : { false, true } )
	{
		vexSetProgressiveMerge ( bProgressive );
		LiveFixture_c tLive;
		tLive.Open ();
		auto fnChunk = [&] { return tLive.Index ().ForceDiskChunk ( tLive.m_sError ); };
		ASSERT_TRUE ( tLive.Add ( { 1, "one" } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
		ASSERT_TRUE ( fnChunk () );
		for ( uint64_t uID = 10; uID <= 200; uID++ )
			ASSERT_TRUE ( tLive.Add ( { uID, "many words of " + std::to_string ( uID ) } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
		ASSERT_TRUE ( fnChunk () );
		ASSERT_EQ ( 1, tLive.Delete ( { 10 } ) );
		ASSERT_TRUE ( tLive.Add ( { 300, "three hundred" } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
		ASSERT_TRUE ( fnChunk () );
		ASSERT_EQ ( 1, tLive.Delete ( { 11 } ) );
		const Ids_t dBefore = tLive.Ids ();
		// 1, then 191 documents from 10 to 200, and 300 make 193; without 10 and 11 there are 191.
		ASSERT_EQ ( 191u, dBefore.size () );
		ASSERT_TRUE ( tLive.Index ().Optimize ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
		EXPECT_EQ ( dBefore, tLive.Ids () );
		tLive.Open ();
		EXPECT_EQ ( dBefore, tLive.Ids () );
		EXPECT_EQ ( 191, tLive.Index ().GetStats ().m_iTotalDocuments );
		EXPECT_EQ ( 1, tLive.Index ().GetReaderChunks ().m_dDiskChunks.GetLength () );
	}
}

TEST ( RtIndex, TellsHowFarMergesCame )
{
	static std::string sLog;
	static std::function<void ()> fnMeanwhile;
	sLog = "";
	vexSetLogger (
		[] ( EVexLogLevel eLevel, const char * sFormat, va_list tArgs )
		{
			char sLine[1000];
			vsnprintf ( sLine, sizeof ( sLine ), sFormat, tArgs );
			if ( strstr ( sLine, "optimiz" ) || strstr ( sLine, "progressive merge" ) )
				sLog += std::to_string ( eLevel ) + " " + sLine + "\n";
			// std::exchange() takes the function out before it is called, so the messages that it
			// causes can't start it again.
			if ( const auto fnNow = strstr ( sLine, "merging" ) ? std::exchange ( fnMeanwhile, nullptr ) : nullptr )
				fnNow ();
		} );
	LiveFixture_c tLive;
	tLive.Open ();
	const auto fnAddChunk = [&] ( uint64_t uID )
	{
		EXPECT_TRUE ( tLive.Add ( { uID, "text" } ) );
		EXPECT_EQ ( 0, tLive.Commit () );
		EXPECT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	};
	fnAddChunk ( 1 );
	fnAddChunk ( 2 );
	vexSetProgressiveMerge ( true );
	// With the shutdown flag set, Optimize() still gives true but merges nothing: 0 of 2.
	vexGetShutdown () = true;
	EXPECT_TRUE ( tLive.Index ().Optimize ( tLive.m_sError ) );
	vexGetShutdown () = false;
	EXPECT_EQ ( 0u, sLog.find ( "1 rt: index rt: optimization terminated chunk(s) 0 ( of 2 ) in " ) ) << sLog;
	sLog = "";
	// Adds a third chunk from within the merge of 0 and 1, in the same thread, so that merge must
	// not hold a lock that saving needs. Two merges are done in the end, of 3 chunks.
	fnMeanwhile = [&] { fnAddChunk ( 3 ); };
	EXPECT_TRUE ( tLive.Index ().Optimize ( tLive.m_sError ) );
	vexSetLogger ( vexLogToStdout );
	const std::string sPath = tLive.m_tFolder.Folder () + "/rt.";
	for ( const std::string & sLine : { std::string ( "3 progressive merge - merging 0 (" ),
			  "3 optimized (progressive) a=" + sPath + "0, b=" + sPath + "1, new=" + sPath + "1\n",
			  std::string ( "2 rt: index rt: optimized (progressive) chunk(s) 2 ( of 3 ) in " ) } )
		EXPECT_NE ( std::string::npos, sLog.find ( sLine ) ) << sLog << "lacks " << sLine;
}

TEST ( RtIndex, SaysWhenItsFolderIsGone )
{
	LiveFixture_c tLive;
	tLive.Open ();
	ASSERT_TRUE ( tLive.Add ( { 1, "red fox" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	const std::string sFolder = tLive.m_tFolder.Folder ();
	std::filesystem::rename ( sFolder, sFolder + ".away" );
	std::ofstream ( sFolder ) << "no folder";
	EXPECT_FALSE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	EXPECT_EQ ( "no place for a chunk behind " + sFolder + "/rt.0", std::string ( tLive.m_sError.scstr () ) );
	std::filesystem::remove ( sFolder );
	std::filesystem::rename ( sFolder + ".away", sFolder );
	// The document must have stayed in memory after the failure: once the folder is back, the same
	// save succeeds.
	EXPECT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	tLive.Open ();
	EXPECT_EQ ( Ids_t{ 1 }, tLive.Ids () );
}

/// Merging them would take long and fail, each time anew.
TEST ( RtIndex, LeavesChunksAloneWhoseTextsNeedTwo )
{
	LiveFixture_c tLive;
	tLive.Open ();
	for ( uint64_t uID = 1; uID <= 3; uID++ )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "red fox", 1, "text" } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	}
	// holes, which take neither room nor time
	tLive.m_bPoolsOnDisk = true;
	// 2 GiB, half of the 4 GiB that the texts of two chunks may have together.
	constexpr uintmax_t HALF = uintmax_t ( 1 ) << 31;
	const auto fnStretch = [&] ( int iChunk, uintmax_t uSize ) {
		std::filesystem::resize_file ( tLive.m_tFolder.Folder () + "/rt." + std::to_string ( iChunk ) + ".vxs", uSize );
	};
	const auto fnCountChunks = [&]
	{
		EXPECT_TRUE ( tLive.Index ().Optimize ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
		return tLive.Index ().GetReaderChunks ().m_dDiskChunks.GetLength ();
	};
	// Whichever two are paired, they have more than 4294967296 bytes: even 0 and 2 have one too
	// many. So the three chunks stay.
	fnStretch ( 0, HALF + 1 );
	fnStretch ( 1, HALF + 1 );
	fnStretch ( 2, HALF );
	tLive.Open ();
	EXPECT_EQ ( 3, fnCountChunks () );
	// One byte less: 1 and 2 have exactly 4 GiB now, which is still allowed.
	fnStretch ( 1, HALF );
	tLive.Open ();
	EXPECT_EQ ( 1, fnCountChunks () ); // two have few texts once they are merged, so the third goes with them
	EXPECT_EQ ( ( Ids_t{ 1, 2, 3 } ), tLive.Ids () );
}

TEST ( RtIndex, MayHaveManyChunks )
{
	rlimit tFiles;
	ASSERT_EQ ( 0, getrlimit ( RLIMIT_NOFILE, &tFiles ) );
	// Lowers the soft limit to 80 open files. If 15 chunks kept eight files open each, that would
	// take 120, so saves, searches and the merge have to do with fewer.
	tFiles.rlim_cur = 80;
	ASSERT_EQ ( 0, setrlimit ( RLIMIT_NOFILE, &tFiles ) );
	LoggedFixture_c tTest;
	LiveFixture_c & tLive = tTest.m_tLive;
	tTest.Start ();
	for ( uint64_t uID = 1; uID <= 15; uID++ )
	{
		ASSERT_TRUE ( tLive.Add ( { uID, "red fox" } ) );
		ASSERT_EQ ( 0, tLive.Commit () );
		ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	}
	EXPECT_TRUE ( tLive.Index ().Optimize ( tLive.m_sError ) ) << tLive.m_sError.scstr ();
	EXPECT_EQ ( 15u, tLive.Ids ().size () );
}

TEST ( RtIndex, CheckFindsDamagedBytes )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	for ( uint64_t uID = 10; uID < 200; uID++ )
		ASSERT_TRUE ( tLive.Add ( { uID, "word" + std::to_string ( uID ) + " common word", 1, "t", { 1, 2 } } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	ASSERT_EQ ( 2, tLive.Delete ( { 1, 10 } ) );
	auto fnCheck = [&]
	{
		char * sText = nullptr;
		size_t uSize = 0;
		FILE * fp = open_memstream ( &sText, &uSize );
		const int iFails = tLive.Index ().DebugCheck ( fp );
		// open_memstream() settles pointer and size when the stream is closed, so the text is read
		// after that; the caller has to free it.
		fclose ( fp );
		const std::string sReport ( sText, uSize );
		free ( sText );
		EXPECT_EQ ( iFails == 0, sReport.find ( "check passed" ) != std::string::npos ) << sReport;
		return iFails;
	};
	EXPECT_EQ ( 0, fnCheck () );
	const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
	// The second segment, with 190 documents; the animals are in the first. The snapshot shares
	// its streams with the index, so what is changed here is what DebugCheck() reads.
	RtStreams_t & tStreams = *tGuard.m_dRamSegs[1]->m_pStreams;
	auto fnDamage = [&] ( VexTightVector_T<uint8_t> & dStream, int64_t i )
	{
		// Flips the highest bit of a byte, and after the check flips it back, so each damage is
		// tested by itself.
		dStream[i] ^= 0x80;
		EXPECT_GT ( fnCheck (), 0 ) << i;
		dStream[i] ^= 0x80;
	};
	fnDamage ( tStreams.m_dWordStream, 0 );
	fnDamage ( tStreams.m_dWordStream, tStreams.m_dWordStream.GetLength () - 1 );
	// Samples about eight places of each stream. A stream must have at least 7 bytes, or the step
	// would be 0 and the loop endless.
	for ( VexTightVector_T<uint8_t> * pStream : { &tStreams.m_dDocStream, &tStreams.m_dHitStream } )
		for ( int64_t i = 0; i < pStream->GetLength (); i += pStream->GetLength () / 7 )
			fnDamage ( *pStream, i );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	EXPECT_EQ ( 0, fnCheck () );
}
