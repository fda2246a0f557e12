/*
 * Runs a percolate index from outside: the tests store queries, reopen, reconfigure or damage the
 * index, then compare List(), Match() or the file with what is expected.
 * PercolateFixture_c::Open() closes the old object before it opens the next, so a second Open()
 * checks both the save and the load. LoggedFixture_c adds the write-ahead log, which has to be set
 * up before the index opens and shut down after it closes. Tests that lower limits of the process
 * or raise the number of threads restore them afterwards.
 */
#include "base/threads.h"
#include "base/utf8_text.h"
#include "index/binlog.h"
#include "percolate/percolate_fixture.h"
#include "rt/reconfigure.h"
#include "rt/rt_module.h"

#include <atomic>
#include <csignal>
#include <random>
#include <set>
#include <sys/resource.h>
#include <thread>

namespace
{
std::set<uint64_t> Ids ( const StoredTexts_t & hTexts )
{
	std::set<uint64_t> dIds;
	for ( const auto & tText : hTexts )
		dIds.insert ( tText.first );
	return dIds;
}

PercolateQueryArgs_t RedFox ()
{
	PercolateQueryArgs_t tArgs = StoreArgs ( "red fox", 1, "a b" );
	tArgs.m_dFilters.Add ( RangeFilter ( "gid", 10, 20 ) );
	return tArgs;
}
} // namespace

TEST ( PercolateIndex, KeepsItsQueriesInOneFile )
{
	PercolateFixture_c tTest;
	tTest.Open ();
	EXPECT_EQ ( 0u, tTest.List ().size () );
	ASSERT_EQ ( 1u, tTest.Store ( RedFox () ) ) << tTest.m_sError.scstr ();
	const StoredTexts_t hTexts{ { 1, { "red fox", "a b", "gid BETWEEN 10 AND 20" } } };
	EXPECT_EQ ( hTexts, tTest.List () );
	ASSERT_TRUE ( tTest.Index ().ForceRamFlush ( false, tTest.m_sError ) );

	const std::string sMeta = tTest.m_tFolder.Hex ( "stored.meta" );
	// Hex() gives two digits for each byte, hence the half here and 2 * 53 for the last 53 bytes
	// below. The exact bytes are compared, so a change of the format shows up at once.
	EXPECT_EQ ( 303u, sMeta.size () / 2 );
	EXPECT_EQ ( "51545658070000002b000000", sMeta.substr ( 0, 24 ) );
	EXPECT_EQ ( "01000000"
				"01010700000072656420666f78030000006120620100030000006769640001010000000100"
				"0a1400000100000000000000",
		sMeta.substr ( sMeta.size () - 2 * 53 ) );
	tTest.Open ();
	EXPECT_EQ ( hTexts, tTest.List () );
	EXPECT_EQ ( 1, tTest.Index ().m_iTID ) << "loading is no change";
	EXPECT_EQ ( sMeta, tTest.m_tFolder.Hex ( "stored.meta" ) );
}

TEST ( PercolateIndex, OpensFilesOfAllVersions )
{
	PercolateFixture_c tTest;
	tTest.Open ();
	// behind the settings stand the filter of fields, the number of queries and the last change
	constexpr size_t FILTER = 4, COUNT = 4, CHANGE = 8;
	// PostSetup() writes the file of a new index at once, so there is one to read even without
	// queries. Its settings part is reused: the first 8 bytes are the mark and the version, the
	// last 16 the three numbers named above.
	const std::string sEmpty = tTest.m_tFolder.ReadText ( "stored.meta" );
	const std::string sSettings = sEmpty.substr ( 8, sEmpty.size () - 8 - FILTER - COUNT - CHANGE );
	const auto fnDword = [] ( uint32_t uValue )
	{ return std::string ( reinterpret_cast<const char *> ( &uValue ), sizeof ( uValue ) ); };
	for ( uint32_t uVersion = 1; uVersion <= 8; uVersion++ )
	{
		std::string sMeta =
			"QTVX" + fnDword ( uVersion ) + sSettings + ( uVersion >= 6 ? fnDword ( 0 ) : "" ) + fnDword ( 2 );
		// Versions before 3 hold no ids; ParseAll() then numbers the queries 1 and 2, which is why
		// the same ids are expected of all of them.
		for ( uint32_t uID : { 1, 2 } )
			if ( uVersion < 7 )
				sMeta += ( uVersion >= 3 ? fnDword ( uID ) + fnDword ( 0 ) : "" ) +
						 ( uVersion >= 4 ? fnDword ( 1 ) : "" ) + fnDword ( 3 ) + "fox" +
						 ( uVersion >= 2 ? fnDword ( 1 ) + "a" + fnDword ( 0 ) + fnDword ( 0 ) : "" );
			else
				sMeta += char ( uID ) + std::string ( 1, 1 ) + fnDword ( 3 ) + "fox" + fnDword ( 1 ) + "a" +
						 std::string ( 2, 0 );
		if ( uVersion >= 7 )
			sMeta += fnDword ( 5 ) + fnDword ( 0 );
		// Before the write, as the destructor of the open index could save over the new file.
		tTest.Close ();
		tTest.m_tFolder.Write ( "stored.meta", sMeta );
		if ( uVersion > 7 )
		{
			EXPECT_FALSE ( tTest.TryOpen () );
			EXPECT_TRUE ( strstr ( tTest.m_sError.scstr (), "stored.meta is v.8, binary is v.7" ) );
			break;
		}
		tTest.Open ();
		const StoredText_t tText{ "fox", uVersion > 1 ? "a" : "" };
		EXPECT_EQ ( ( StoredTexts_t{ { 1, tText }, { 2, tText } } ), tTest.List () ) << uVersion;
		EXPECT_EQ ( uVersion == 7 ? 5 : 0, tTest.Index ().m_iTID );
	}
}

TEST ( PercolateIndex, ListsTheLanguageOfEachQuery )
{
	PercolateFixture_c tTest;
	tTest.Open ();
	for ( bool bPlain : { true, false, true, false } )
	{
		PercolateQueryArgs_t tArgs = StoreArgs ( "fox" );
		tArgs.m_bQL = bPlain;
		ASSERT_TRUE ( tTest.Store ( tArgs ) );
	}
	const StoredText_t tPlain{ "fox" }, tJson{ "JSON: fox" };
	EXPECT_EQ ( ( StoredTexts_t{ { 1, tPlain }, { 2, tJson }, { 3, tPlain }, { 4, tJson } } ), tTest.List () );
}

TEST ( PercolateIndex, ChoosesIdsAndFindsTags )
{
	PercolateFixture_c tTest;
	tTest.Open ();
	// An id of 0 asks for the highest id plus 1: after 9 comes 10, and after 5 was stored in
	// between still 11. An expected 0 means a refusal, for the taken id 5 and for a text that
	// doesn't parse.
	const struct
	{
		PercolateQueryArgs_t m_tArgs;
		uint64_t m_uID;
	} dSteps[] = {
		{ StoreArgs ( "fox", 0, "x1,y-2 z_3" ), 1 },
		{ StoreArgs ( "dog", 9, "b" ), 9 },
		{ StoreArgs ( "cat", 0, "a b" ), 10 },
		{ StoreArgs ( "emu", 5 ), 5 },
		{ StoreArgs ( "owl", 0, "y" ), 11 },
		{ StoreArgs ( "bat", 5 ), 0 },
		{ StoreArgs ( "(((" ), 0 },
	};
	for ( const auto & tStep : dSteps )
		EXPECT_EQ ( tStep.m_uID, tTest.Store ( tStep.m_tArgs ) ) << tStep.m_tArgs.m_sQuery.scstr ();
	EXPECT_EQ ( 0u, tTest.Store ( StoreArgs ( "bat", 5 ) ) );
	EXPECT_STREQ ( "duplicate id '5'", tTest.m_sError.scstr () );
	PercolateQueryArgs_t tReplace = StoreArgs ( "bat", 5 );
	tReplace.m_bReplace = true;
	EXPECT_EQ ( 5u, tTest.Store ( tReplace ) );
	EXPECT_EQ ( "bat", tTest.List ()[5].m_sQuery );

	PercolateIndex_c & tIndex = tTest.Index ();
	EXPECT_EQ ( 0, tIndex.DeleteQueries ( "", tTest.m_sError ) );
	// Finds only "owl" with the tag "y"; the tag "y-2" of "fox" is a different one.
	EXPECT_EQ ( 1, tIndex.DeleteQueries ( "y, c", tTest.m_sError ) );
	// One common tag is enough: "z_3" finds "fox", "b" finds "dog" and "cat".
	EXPECT_EQ ( 3, tIndex.DeleteQueries ( "b z_3", tTest.m_sError ) );
	EXPECT_EQ ( std::set<uint64_t> ( { 5 } ), Ids ( tTest.List () ) );
	// 7 isn't stored and 5 is named twice, yet one query is deleted and counted once.
	const uint64_t dIds[] = { 7, 5, 5 };
	EXPECT_EQ ( 1, tIndex.DeleteQueries ( { dIds, 3 }, tTest.m_sError ) );
	EXPECT_TRUE ( tTest.List ().empty () );

	// no tree: a node that leads to itself
	PercolateQueryArgs_t tLoop = RedFox ();
	tLoop.m_dFilterTree.Add ( { 0, 0, -1, false } );
	EXPECT_EQ ( 0u, tTest.Store ( tLoop ) );
}

TEST ( PercolateIndex, NeverLosesItsFileToAFailedOpen )
{
	PercolateFixture_c tTest;
	tTest.Open ();
	ASSERT_TRUE ( tTest.Store ( RedFox () ) );
	ASSERT_TRUE ( tTest.Index ().ForceRamFlush ( false, tTest.m_sError ) );
	const std::string sMeta = tTest.m_tFolder.ReadText ( "stored.meta" );
	// Runs in a child process while the parent's index holds the lock. _exit() skips destructors,
	// so the child's copy of that index can't save. The code is 0 only if the open failed for the
	// lock.
	EXPECT_EXIT (
		{
			const bool bOpened = tTest.TryOpen () != nullptr;
			_exit ( bOpened || !strstr ( tTest.m_sError.scstr (), "failed to lock" ) );
		},
		testing::ExitedWithCode ( 0 ), "" );
	EXPECT_EQ ( sMeta, tTest.m_tFolder.ReadText ( "stored.meta" ) );
	tTest.Close ();

	{
		// Loaded but never set up: the queries are still unparsed and the list is empty when the
		// destructor runs. It must not save that empty list over the file.
		const std::unique_ptr<PercolateIndex_c> pIndex = tTest.Create ();
		ASSERT_TRUE ( pIndex->Prealloc ( false ) );
	}
	EXPECT_EQ ( sMeta, tTest.m_tFolder.ReadText ( "stored.meta" ) ) << "after a start that stopped halfway";

	// Tries every shorter length, from an empty file to one that lacks its last byte. Each must be
	// refused and left as it is.
	for ( size_t uCut = 0; uCut < sMeta.size (); uCut++ )
	{
		tTest.m_tFolder.Write ( "stored.meta", sMeta.substr ( 0, uCut ) );
		ASSERT_FALSE ( tTest.TryOpen () ) << uCut;
		ASSERT_EQ ( uCut, tTest.m_tFolder.ReadText ( "stored.meta" ).size () );
	}
	tTest.m_tFolder.Write ( "stored.meta", sMeta );

	// enough descriptors for the lock alone
	rlimit tOld;
	getrlimit ( RLIMIT_NOFILE, &tOld );
	std::unique_ptr<PercolateIndex_c> pIndex = tTest.Create ();
	// dup() returns the lowest free descriptor and the limit is one above the highest allowed, so
	// exactly one more can be opened.
	const int iNext = ::dup ( 0 );
	::close ( iNext );
	const rlimit tFew{ rlim_t ( iNext ) + 1, tOld.rlim_max };
	setrlimit ( RLIMIT_NOFILE, &tFew );
	EXPECT_FALSE ( pIndex->Prealloc ( false ) );
	// Still under the low limit, so the destructor can't write a new file either and must not harm
	// the old one.
	pIndex.reset ();
	setrlimit ( RLIMIT_NOFILE, &tOld );
	EXPECT_EQ ( sMeta, tTest.m_tFolder.ReadText ( "stored.meta" ) );
	tTest.Open ();
	EXPECT_EQ ( 1u, tTest.List ().size () );

	// the second try of an object, with the file from a backup
	ASSERT_TRUE ( tTest.Store ( "blue fox" ) );
	tTest.Close ();
	const std::string sNewer = tTest.m_tFolder.ReadText ( "stored.meta" );
	tTest.m_tFolder.Write ( "stored.meta", sNewer.substr ( 0, sNewer.size () - 1 ) );
	pIndex = tTest.Create ();
	EXPECT_FALSE ( pIndex->Prealloc ( false ) );
	tTest.m_tFolder.Write ( "stored.meta", sMeta );
	EXPECT_TRUE (
		pIndex->Prealloc ( false ) && vexFixupIndexSettings ( pIndex.get (), tTest.Section (), tTest.m_sError ) );
	// What is on disk after this must equal the older file, so nothing of the failed load may
	// remain in the object.
	pIndex.reset ();
	EXPECT_EQ ( sMeta, tTest.m_tFolder.ReadText ( "stored.meta" ) );

	// and without any file
	tTest.m_tFolder.Write ( "stored.meta", sNewer.substr ( 0, sNewer.size () - 1 ) );
	pIndex = tTest.Create ();
	EXPECT_FALSE ( pIndex->Prealloc ( false ) );
	std::filesystem::remove ( tTest.m_tFolder.Folder () + "/stored.meta" );
	EXPECT_TRUE (
		pIndex->Prealloc ( false ) && vexFixupIndexSettings ( pIndex.get (), tTest.Section (), tTest.m_sError ) );
	pIndex.reset ();
	tTest.Open ();
	EXPECT_EQ ( 0u, tTest.List ().size () );
}

TEST ( PercolateIndex, KeepsEverythingWhenTheDiskIsFull )
{
	PercolateFixture_c tTest;
	tTest.Open ();
	const auto fnStore = [&] ( int iQueries )
	{
		for ( int i = 0; i < iQueries; i++ )
			ASSERT_TRUE ( tTest.Store ( StoreArgs ( "some words of a query" ) ) );
	};
	// Stands for a full disk: no file may grow beyond uBytes while fnSave runs. The old limit is
	// put back before the result is returned, so only this one save is hit.
	const auto fnWithLimit = [] ( rlim_t uBytes, const std::function<bool ()> & fnSave )
	{
		rlimit tOld;
		getrlimit ( RLIMIT_FSIZE, &tOld );
		const rlimit tSmall{ uBytes, tOld.rlim_max };
		setrlimit ( RLIMIT_FSIZE, &tSmall );
		const bool bSaved = fnSave ();
		setrlimit ( RLIMIT_FSIZE, &tOld );
		return bSaved;
	};
	// By default this signal ends the process when a write passes the limit; ignored, the write
	// just fails.
	signal ( SIGXFSZ, SIG_IGN );
	fnStore ( 100 );
	ASSERT_TRUE ( tTest.Index ().ForceRamFlush ( false, tTest.m_sError ) );
	const std::string sMeta = tTest.m_tFolder.ReadText ( "stored.meta" );
	// The texts alone now take 5100 * 21 = 107100 bytes, so the save must pass the limit of 65536.
	fnStore ( 5000 );
	EXPECT_FALSE ( fnWithLimit ( 65536, [&] { return tTest.Index ().ForceRamFlush ( false, tTest.m_sError ); } ) );
	EXPECT_EQ ( sMeta, tTest.m_tFolder.ReadText ( "stored.meta" ) );
	// 100 bytes don't even hold an index without queries, so the new file fails and the list must
	// stay.
	EXPECT_FALSE ( fnWithLimit ( 100, [&] { return tTest.Index ().Truncate ( tTest.m_sError ); } ) );
	EXPECT_EQ ( 5100u, tTest.List ().size () );

	CVexReconfigureSettings tSettings;
	CVexReconfigureSetup tSetup;
	tSettings.m_tSchema = tTest.Index ().GetInternalSchema ();
	tSettings.m_tIndex.m_iMinInfixLen = 2;
	ASSERT_FALSE ( tTest.Index ().IsSameSettings ( tSettings, tSetup, tTest.m_sError ) );
	// The setup is applied before the file is written, so this failure also checks that the old
	// one comes back; IsStarDict() below would show the infixes.
	EXPECT_FALSE ( fnWithLimit ( 100, [&] { return tTest.Index ().Reconfigure ( tSetup, tTest.m_sError ); } ) );
	EXPECT_EQ ( 5100u, tTest.List ().size () );
	EXPECT_FALSE ( tTest.Index ().IsStarDict () );

	ASSERT_TRUE ( tTest.Index ().ForceRamFlush ( false, tTest.m_sError ) );
	tTest.Open ();
	EXPECT_EQ ( 5100u, tTest.List ().size () );
	ASSERT_TRUE ( tTest.Index ().Truncate ( tTest.m_sError ) );
	tTest.Open ();
	EXPECT_EQ ( 0u, tTest.List ().size () );
	signal ( SIGXFSZ, SIG_DFL );
}

TEST ( PercolateIndex, ParsesItsQueriesAnewForNewSettings )
{
	// The rule matches its own output: applied to a stored "c++ cpp" it would give "c++ cpp cpp".
	// So the list must keep the text as given, and several openings would show a repeated change.
	PercolateFixture_c tTest ( "regexp_filter = c\\+\\+ => c++ cpp" );
	tTest.Open ();
	ASSERT_TRUE ( tTest.Store ( StoreArgs ( "learn c++" ) ) );
	// Without prefixes or infixes the star finds nothing, so "fox" matches only after the change
	// below.
	ASSERT_TRUE ( tTest.Store ( StoreArgs ( "fo*" ) ) );
	for ( int i = 0; i < 3; i++ )
	{
		tTest.Open ();
		EXPECT_EQ ( "learn c++", tTest.List ()[1].m_sQuery );
		EXPECT_EQ ( std::vector<uint64_t> ( { 1 } ), tTest.Match ( "learn c++" ) );
		EXPECT_EQ ( std::vector<uint64_t> (), tTest.Match ( "fox" ) );
	}
	// Parsed under the old settings and committed under the new. CommitPercolate() has to parse it
	// again, else "*ox" would not find "fox".
	StoredQuery_i * pEarlier = tTest.Index ().Query ( StoreArgs ( "*ox" ), tTest.m_sError );
	ASSERT_TRUE ( pEarlier );

	CVexReconfigureSettings tSettings;
	CVexReconfigureSetup tSetup;
	tSettings.m_tSchema = tTest.Index ().GetInternalSchema ();
	tSettings.m_tIndex.m_iMinInfixLen = 2;
	ASSERT_FALSE ( tTest.Index ().IsSameSettings ( tSettings, tSetup, tTest.m_sError ) );
	ASSERT_TRUE ( tTest.Index ().Reconfigure ( tSetup, tTest.m_sError ) ) << tTest.m_sError.scstr ();
	EXPECT_TRUE ( tTest.Index ().IsSameSettings ( tSettings, tSetup, tTest.m_sError ) );
	ASSERT_TRUE ( tTest.Index ().CommitPercolate ( pEarlier, tTest.m_sError ) );
	for ( int i = 0; i < 2; i++ )
	{
		// The second pass runs on the reopened index, so the new infix setting must come from the
		// file.
		EXPECT_EQ ( std::vector<uint64_t> ( { 2, 3 } ), tTest.Match ( "fox" ) );
		tTest.Open ();
	}
}

namespace
{
/// The queries that match a document with two fields, and what the answer says of the others.
std::string MatchFields ( PercolateFixture_c & tTest, const char * sTitle, const char * sBody )
{
	PercolateMatchResult_t tResult;
	EXPECT_TRUE (
		tTest.AddFields ( 1, { { sTitle, int64_t ( strlen ( sTitle ) ) }, { sBody, int64_t ( strlen ( sBody ) ) } } ) &&
		tTest.Index ().MatchDocuments ( tResult, tTest.m_sError ) )
		<< tTest.m_sError.scstr ();
	std::string sFound;
	for ( const PercolateQueryDesc & tQuery : tResult.m_dQueryDesc )
		sFound += std::to_string ( tQuery.m_uQueryID ) + " ";
	return sFound + tResult.m_sMessages.sWarning ();
}
} // namespace

TEST ( PercolateIndex, KeepsQueriesThatNoLongerParse )
{
	PercolateFixture_c tTest ( "rt_field = body" );
	tTest.Open ();
	ASSERT_TRUE ( tTest.Store ( "fox" ) );
	// Queries 2, 3 and 4 need the field that goes away; different tags let them be deleted one by
	// one.
	for ( const char * sTags : { "a", "b", "c" } )
		ASSERT_TRUE ( tTest.Store ( StoreArgs ( "@body red", 0, sTags ) ) );
	StoredTexts_t hTexts = tTest.List ();
	const CVexSchema tBoth = tTest.Index ().GetInternalSchema ();
	CVexSchema tTitle;
	tTitle.AddField ( "title" );
	tTitle.AddAttr ( CVexColumnInfo ( "gid", VEX_ATTR_INTEGER ), false );
	const auto fnSetSchema = [&] ( const CVexSchema & tSchema )
	{
		CVexReconfigureSettings tSettings;
		CVexReconfigureSetup tSetup;
		tSettings.m_tSchema = tSchema;
		// False, too, when no difference is found, so a change that isn't noticed fails the test.
		return !tTest.Index ().IsSameSettings ( tSettings, tSetup, tTest.m_sError ) &&
			   tTest.Index ().Reconfigure ( tSetup, tTest.m_sError );
	};

	StoredQuery_i * pEarlier = tTest.Index ().Query ( StoreArgs ( "@body hen" ), tTest.m_sError );
	ASSERT_TRUE ( pEarlier && fnSetSchema ( tTitle ) ) << tTest.m_sError.scstr ();
	// A new query has to parse when it is committed. Only stored ones may stay without parsing.
	EXPECT_FALSE ( tTest.Index ().CommitPercolate ( pEarlier, tTest.m_sError ) );
	EXPECT_FALSE ( tTest.Store ( "@body hen" ) );
	for ( int iStart = 0; iStart < 3; iStart++ )
	{
		EXPECT_EQ ( hTexts, tTest.List () ) << iStart;
		EXPECT_EQ ( "1 3 queries failed, the first (id=2) with: query error: no field 'body' found in schema",
			MatchFields ( tTest, "red fox", "" ) );
		hTexts[tTest.Store ( "owl" )] = { "owl" }; // so that all are saved anew
		tTest.Open ();
	}
	const uint64_t uID = 3;
	// Queries that don't parse can still be deleted, by id and by tag. Of the three only 2 is
	// left, and it matches again once "body" is back.
	EXPECT_EQ ( 1, tTest.Index ().DeleteQueries ( { &uID, 1 }, tTest.m_sError ) );
	EXPECT_EQ ( 1, tTest.Index ().DeleteQueries ( "c", tTest.m_sError ) );
	ASSERT_TRUE ( fnSetSchema ( tBoth ) ) << tTest.m_sError.scstr ();
	EXPECT_EQ ( "1 2 ", MatchFields ( tTest, "fox", "red" ) );
}

TEST ( PercolateIndex, RefusesRowsOfAnotherSchema )
{
	PercolateFixture_c tTest;
	tTest.Open ();
	tTest.Store ( "red" );
	CVexSchema tDocuments, tListing;
	RtValues_t tValues;
	// Taken before the schema grows, so version and row below are both outdated.
	tValues.m_iSchemaVersion = tTest.Index ().CopySchema ( RowsOf_e::DOCUMENTS, tDocuments );
	EXPECT_EQ ( tValues.m_iSchemaVersion, tTest.Index ().CopySchema ( RowsOf_e::MATCHES, tListing ) );
	EXPECT_TRUE ( tDocuments.GetAttr ( "gid" ) && tListing.GetAttr ( "query" ) );

	CVexReconfigureSettings tSettings;
	CVexReconfigureSetup tSetup;
	tSettings.m_tSchema = tDocuments;
	// Four attributes of 64 bits make each row longer, so a row of the old size is too short for
	// the new layout.
	for ( const char * sName : { "a", "b", "c", "d" } )
		tSettings.m_tSchema.AddAttr ( CVexColumnInfo ( sName, VEX_ATTR_BIGINT ), false );
	ASSERT_FALSE ( tTest.Index ().IsSameSettings ( tSettings, tSetup, tTest.m_sError ) ) << tTest.m_sError.scstr ();
	ASSERT_TRUE ( tTest.Index ().Reconfigure ( tSetup, tTest.m_sError ) ) << tTest.m_sError.scstr ();

	std::vector<uint32_t> dRow ( size_t ( tDocuments.GetRowSize () ) );
	CVexMatch tDoc;
	tDoc.m_uDocID = 1;
	tDoc.m_pStatic = dRow.data ();
	const VecTraits_T<const char> dField ( "red", 3 );
	CVexString sWarning;
	EXPECT_FALSE ( tTest.Index ().AddDocument ( { &dField, 1 }, tDoc, true, "", tValues, tTest.m_sError, sWarning ) );
	EXPECT_EQ ( std::vector<uint64_t>{ 1 }, tTest.Match ( "red" ) );
	EXPECT_EQ ( 1u, tTest.List ().size () );
}

TEST ( PercolateIndex, NoticesEverySettingOfWords )
{
	const auto fnExceptions = [] ( CVexReconfigureSettings & tNew, const char * sFile )
	{ tNew.m_tTokenizer.m_sExceptions = sFile; };
	const auto fnSkipFields = [] ( CVexReconfigureSettings & tNew, const char * sFields )
	{ tNew.m_tDict.m_sMorphologySkipFields = sFields; };
	PercolateFixture_c tTest ( "morphology = stem_en\nindex_exact_words = 1" );
	const CVexString sFile = tTest.m_tFolder.Path ( "exceptions" );
	const std::vector<uint64_t> dNone, dFirst{ 1 }, dSecond{ 2 };
	// Each step changes one setting against the one before. Stemming makes "running" match "runs",
	// query 1; an exception turns it into "walk", query 2, or into a word that no query has. The
	// second step keeps the path and changes only the contents of the file, which must count as
	// new settings too. The last takes the field out of stemming, and nothing matches.
	const struct
	{
		void ( *m_fnSet ) ( CVexReconfigureSettings &, const char * );
		const char * m_sValue;
		const char * m_sExceptions;
		const std::vector<uint64_t> & m_dFound;
	} dSteps[] = { { fnExceptions, sFile.cstr (), "running => walk\n", dSecond },
		{ fnExceptions, sFile.cstr (), "running => other\n", dNone }, { fnExceptions, nullptr, "", dFirst },
		{ fnSkipFields, "title", "", dNone } };
	tTest.Open ();
	ASSERT_TRUE ( tTest.Store ( "runs" ) && tTest.Store ( "walk" ) );
	EXPECT_EQ ( dFirst, tTest.Match ( "running" ) );
	for ( const auto & tStep : dSteps )
	{
		tTest.m_tFolder.Write ( "exceptions", tStep.m_sExceptions );
		CVexReconfigureSettings tNew;
		CVexReconfigureSetup tSetup;
		tNew.m_tSchema = tTest.Index ().GetInternalSchema ();
		tNew.m_tIndex.m_bIndexExactWords = true;
		tNew.m_tDict.m_sMorphology = "stem_en";
		tStep.m_fnSet ( tNew, tStep.m_sValue );
		EXPECT_FALSE ( tTest.Index ().IsSameSettings ( tNew, tSetup, tTest.m_sError ) );
		ASSERT_TRUE ( tTest.Index ().Reconfigure ( tSetup, tTest.m_sError ) ) << tTest.m_sError.scstr ();
		EXPECT_EQ ( tStep.m_dFound, tTest.Match ( "running" ) );
		// The config section doesn't know the setting of the step, so after reopening it can only
		// come from the files of the index.
		tTest.Open ();
		EXPECT_TRUE ( tTest.Index ().IsSameSettings ( tNew, tSetup, tTest.m_sError ) );
	}
}

namespace
{
/// With a write-ahead log, as a server starts and ends it.
class LoggedFixture_c
{
public:
	PercolateFixture_c m_tStored;

	explicit LoggedFixture_c ( const std::string & sKeys = "" )
	{
		const std::string sText = "lookupd\n{\nbinlog_path = " + LogFolder () + "\n" + sKeys + "\n}\n";
		EXPECT_TRUE ( m_tParser.Parse ( "test.conf", sText.c_str () ) );
	}
	~LoggedFixture_c () { Stop (); }
	std::string LogFolder () const { return m_tStored.m_tFolder.Folder () + "/log"; }
	void Start ()
	{
		std::filesystem::create_directories ( LogFolder () );
		const CVexConfigSection & hServer = *vexGetSection ( m_tParser.m_tConfig, "lookupd" );
		// The order matters: the log is set up first, and the index is open before the replay,
		// whose callback hands it out under any name.
		vexRTInit ( hServer, true, nullptr );
		vexRTConfigure ( hServer, true );
		m_tStored.Open ();
		vexReplayBinlog ( [this] ( const CVexString & ) { return &m_tStored.Index (); } );
	}
	void Stop ()
	{
		// The index goes first, since its destructor may still turn to the log.
		m_tStored.Close ();
		vexRTDone ();
	}

private:
	CVexConfigParser m_tParser;
};
} // namespace

TEST ( PercolateIndex, BringsBackEveryAnsweredChange )
{
	LoggedFixture_c tTest ( "binlog_max_log_size = 2k" );
	PercolateFixture_c & tStored = tTest.m_tStored;
	const TestFolder_c tCrashes;
	struct State_t
	{
		StoredTexts_t m_hTexts;
		int64_t m_iTID;
	};
	std::vector<State_t> dStates;
	std::mt19937 tRandom ( 7 );
	tTest.Start ();
	for ( int iStep = 0; iStep < 50; iStep++ )
	{
		// Ids from 1 to 30 collide often in 50 steps, so replacing and deleting hit stored
		// queries.
		const uint64_t uID = 1 + tRandom () % 30;
		PercolateQueryArgs_t tArgs = StoreArgs ( ( "some words " + std::to_string ( iStep ) ).c_str (), uID, "a b" );
		// Of 12 numbers, 0 to 4 flush, delete, truncate or reconfigure, 5 to 7 store under uID and
		// may replace, and 8 to 11 let the index choose. Case 5 gives the tag that case 2 deletes.
		switch ( tRandom () % 12 )
		{
		case 0: ASSERT_TRUE ( tStored.Index ().ForceRamFlush ( false, tStored.m_sError ) ); break;
		case 1: ASSERT_GE ( tStored.Index ().DeleteQueries ( { &uID, 1 }, tStored.m_sError ), 0 ); break;
		case 2: ASSERT_GE ( tStored.Index ().DeleteQueries ( "c", tStored.m_sError ), 0 ); break;
		case 3: ASSERT_TRUE ( tStored.Index ().Truncate ( tStored.m_sError ) ); break;
		case 4:
		{
			CVexReconfigureSettings tSettings;
			CVexReconfigureSetup tSetup;
			tSettings.m_tSchema = tStored.Index ().GetInternalSchema ();
			tSettings.m_tIndex.m_iMinInfixLen = iStep % 2 ? 2 : 0;
			if ( !tStored.Index ().IsSameSettings ( tSettings, tSetup, tStored.m_sError ) )
				ASSERT_TRUE ( tStored.Index ().Reconfigure ( tSetup, tStored.m_sError ) );
			break;
		}
		case 5: tArgs.m_sTags = "c"; [[fallthrough]];
		case 6:
		case 7:
			tArgs.m_bReplace = true;
			ASSERT_EQ ( uID, tStored.Store ( tArgs ) );
			break;
		default: tArgs.m_uQueryID = 0; ASSERT_TRUE ( tStored.Store ( tArgs ) );
		}
		// What has been answered by now, and so what a start from the copy below must bring back,
		// the number of the last change included.
		dStates.push_back ( { tStored.List (), tStored.Index ().m_iTID } );
		// what a killed process leaves at this moment
		std::filesystem::copy ( tStored.m_tFolder.Folder (), tCrashes.Folder () + "/" + std::to_string ( iStep ),
			std::filesystem::copy_options::recursive );
	}
	tTest.Stop ();
	for ( size_t uStep = 0; uStep < dStates.size (); uStep++ )
	{
		std::filesystem::remove_all ( tStored.m_tFolder.Folder () );
		std::filesystem::copy ( tCrashes.Folder () + "/" + std::to_string ( uStep ), tStored.m_tFolder.Folder (),
			std::filesystem::copy_options::recursive );
		// The first start reads the log that the crash left, and its Stop() saves. The second
		// starts from that save and must not apply the log a second time.
		for ( const char * sStart : { "after the crash", "after a clean end" } )
		{
			tTest.Start ();
			ASSERT_EQ ( dStates[uStep].m_hTexts, tStored.List () ) << uStep << sStart;
			ASSERT_EQ ( dStates[uStep].m_iTID, tStored.Index ().m_iTID ) << uStep << sStart;
			tTest.Stop ();
		}
	}
}

TEST ( PercolateIndex, GivesEachOfManyThreadsItsOwnIds )
{
	constexpr int THREADS = 8;
	constexpr uint64_t QUERIES = 1000;
	LoggedFixture_c tTest;
	PercolateFixture_c & tStored = tTest.m_tStored;
	tTest.Start ();
	std::atomic<bool> bDone{ false };
	std::thread tOther (
		[&]
		{
			// what a server does beside the clients
			CVexString sError;
			bool bParts = false;
			while ( !bDone )
			{
				EXPECT_TRUE ( tStored.Index ().ForceRamFlush ( true, sError ) );
				CVexReconfigureSettings tSettings;
				CVexReconfigureSetup tSetup;
				tSettings.m_tSchema = tStored.Index ().GetInternalSchema ();
				// Alternates between 2 and 0, so the settings differ in every pass and each pass
				// really parses all queries anew.
				tSettings.m_tIndex.m_iMinInfixLen = ( bParts = !bParts ) ? 2 : 0;
				EXPECT_TRUE ( !tStored.Index ().IsSameSettings ( tSettings, tSetup, sError ) &&
							  tStored.Index ().Reconfigure ( tSetup, sError ) )
					<< sError.scstr ();
				tStored.List ();
				tStored.Match ( "some fox" );
			}
		} );
	std::vector<std::thread> dThreads;
	// One set for each thread, made before they start, so they need no lock.
	std::vector<std::set<uint64_t>> dIds ( THREADS );
	for ( int i = 0; i < THREADS; i++ )
		dThreads.emplace_back (
			[&, i]
			{
				for ( uint64_t uLeft = QUERIES; uLeft; uLeft-- )
				{
					CVexString sError;
					uint64_t uID = 0;
					// Several threads may get the same guess here, and settings may change before
					// the commit; CommitPercolate() has to settle both.
					StoredQuery_i * pQuery = tStored.Index ().Query ( StoreArgs ( "fox" ), sError );
					ASSERT_TRUE ( pQuery && tStored.Index ().CommitPercolate ( pQuery, sError, &uID ) );
					ASSERT_TRUE ( dIds[size_t ( i )].insert ( uID ).second );
				}
			} );
	for ( std::thread & tThread : dThreads )
		tThread.join ();
	bDone = true;
	tOther.join ();
	std::set<uint64_t> dAll;
	for ( const std::set<uint64_t> & dOwn : dIds )
		dAll.insert ( dOwn.begin (), dOwn.end () );
	EXPECT_EQ ( THREADS * QUERIES, dAll.size () );
	// 8000 different ids with 8000 as the highest leave no gap.
	EXPECT_EQ ( THREADS * QUERIES, *dAll.rbegin () );
	const StoredTexts_t hTexts = tStored.List ();
	EXPECT_EQ ( dAll, Ids ( hTexts ) );
	tTest.Stop ();
	tTest.Start ();
	EXPECT_EQ ( hTexts, tStored.List () );
}

namespace
{
/// On a thread that has used so much of its stack.
void RunWithStackUsed ( int iBytes, const std::function<void ()> & fnRun )
{
	struct Task_t
	{
		int m_iBytes;
		const std::function<void ()> & m_fnRun;
	} tTask{ iBytes, fnRun };
	pthread_t tThread;
	ASSERT_TRUE ( vexThreadCreate (
		&tThread,
		[] ( void * pTask )
		{
			// tTask lies on the stack of the starter, which waits in vexThreadJoin(), so the
			// pointer holds.
			const Task_t & tRun = *static_cast<const Task_t *> ( pTask );
			// Taken until this function returns, and so for the whole run of m_fnRun.
			asm volatile( "" : : "r"( alloca ( size_t ( tRun.m_iBytes ) ) ) : "memory" ); // else it takes nothing
			tRun.m_fnRun ();
		},
		&tTask ) );
	ASSERT_TRUE ( vexThreadJoin ( &tThread ) );
}
} // namespace

TEST ( PercolateIndex, ReadsTheLargestQueriesAgainOnAnyThread )
{
#if defined( __SANITIZE_ADDRESS__ ) || defined( __SANITIZE_THREAD__ )
	GTEST_SKIP () << "the sanitizer needs more stack for each level";
#endif
	constexpr int QUERIES = 5; // enough for several threads
	LoggedFixture_c tTest;
	PercolateFixture_c & tStored = tTest.m_tStored;
	const std::string sFolder = tStored.m_tFolder.Folder ();
	const TestFolder_c tCrash;
	const auto fnCopy = [] ( const std::string & sFrom, const std::string & sTo )
	{
		std::filesystem::remove_all ( sTo );
		std::filesystem::copy ( sFrom, sTo, std::filesystem::copy_options::recursive );
	};
	// The text of a query with so many operators if the index accepts it, else an empty string.
	// Nothing is stored. Two operators give "a NEAR/2 b NEAR/1 b".
	const auto fnFits = [&] ( int iOperators )
	{
		std::string sQuery = "a";
		for ( int i = 0; i < iOperators; i++ )
			sQuery += i % 2 ? " NEAR/1 b" : " NEAR/2 b";
		const PercolateQueryArgs_t tArgs = StoreArgs ( sQuery.c_str () );
		const std::unique_ptr<StoredQuery_i> pQuery ( tStored.Index ().Query ( tArgs, tStored.m_sError ) );
		return pQuery ? tArgs.m_sQuery : CVexString ();
	};
	RunWithStackUsed ( 100,
		[&]
		{
			tTest.Start ();
			int iOperators = 0;
			// Halving steps find the largest number that is accepted, up to 4095. With a limit of
			// 1600, 2048 fails, 1024 and 512 are taken, 256 and 128 fail, and 64 makes it full.
			for ( int iStep = 2048; iStep; iStep /= 2 )
				iOperators += fnFits ( iOperators + iStep ).IsEmpty () ? 0 : iStep;
			EXPECT_GT ( iOperators, 1500 );
			iOperators--; // who stores it may stand a little higher on the stack
			for ( int i = 0; i < QUERIES; i++ )
				ASSERT_TRUE ( tStored.Store ( StoreArgs ( fnFits ( iOperators ).cstr () ) ) );
			// Copied while the index is open and before any save of the five queries, so they are
			// still only in the log.
			fnCopy ( sFolder, tCrash.Folder () + "/killed" );
			tTest.Stop ();
		} );

	SetPercolateThreads ( 4 );
	for ( const int iUsed : { 20000, 200000 } )
	{
		fnCopy ( tCrash.Folder () + "/killed", sFolder );
		// The first start replays the log, and its Stop() saves, so the second reads the same
		// queries from the file.
		for ( const char * sSource : { "log", "file" } )
			RunWithStackUsed ( iUsed,
				[&]
				{
					tTest.Start ();
					PercolateMatchResult_t tResult;
					EXPECT_TRUE (
						tStored.Add ( 1, "a b" ) && tStored.Index ().MatchDocuments ( tResult, tStored.m_sError ) );
					// With 200000 bytes gone, too little stack is left to parse the queries. They
					// must count as failed and still be in the list, instead of overrunning the
					// stack.
					EXPECT_EQ ( iUsed < 100000 ? 0 : QUERIES, tResult.m_iQueriesFailed )
						<< sSource << tResult.m_sMessages.sWarning ();
					EXPECT_EQ ( QUERIES, tResult.m_iTotalQueries ) << sSource;
					tTest.Stop ();
				} );
	}
	// The number holds for the whole process, so later tests would get it, too.
	SetPercolateThreads ( 1 );
}
