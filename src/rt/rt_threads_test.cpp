#include "base/io_throttle.h"
#include "index/attr_update.h"
#include "rt/live_fixture.h"

#include <atomic>
#include <thread>

TEST ( RtThreads, SearchesNeverMissADocumentThatIsReplaced )
{
	constexpr uint64_t DOCUMENTS = 40;
	LiveFixture_c tLive;
	tLive.Open ();
	for ( uint64_t uID = 1; uID <= DOCUMENTS; uID++ )
		ASSERT_TRUE ( tLive.Add ( { uID, "first" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );

	std::atomic<bool> bDone{ false };
	std::thread tSaves (
		[&]
		{
			CVexString sError;
			while ( !bDone )
				EXPECT_TRUE ( tLive.Index ().ForceDiskChunk ( sError ) && tLive.Index ().Optimize ( sError ) &&
							  tLive.Index ().ForceRamFlush ( false, sError ) )
					<< sError.scstr ();
		} );
	std::thread tSearches (
		[&]
		{
			while ( !bDone )
			{
				const std::vector<uint64_t> dIds = tLive.Ids ();
				ASSERT_EQ ( DOCUMENTS, dIds.size () );
				for ( uint64_t i = 0; i < DOCUMENTS; i++ )
					ASSERT_EQ ( i + 1, dIds[i] );
			}
		} );
	for ( uint32_t i = 0; i < 600; i++ )
	{
		EXPECT_TRUE ( tLive.Add ( { 1 + i % DOCUMENTS, "again " + std::to_string ( i ), i }, true ) );
		EXPECT_EQ ( 1, tLive.Commit () ) << i;
		if ( i % 16 == 0 )
			std::this_thread::sleep_for ( std::chrono::milliseconds ( 10 ) );
	}
	bDone = true;
	tSaves.join ();
	tSearches.join ();
	EXPECT_EQ ( int64_t ( DOCUMENTS ), tLive.Index ().GetStats ().m_iTotalDocuments );
	tLive.Open ();
	EXPECT_EQ ( DOCUMENTS, tLive.Ids ().size () );
}

TEST ( RtThreads, UpdatesStayWhileFilesAreWrittenAnew )
{
	const struct
	{
		const char * m_sFile; ///< when it is there, the values were read
		bool ( *m_fnRebuild ) ( RtIndex_t & tIndex, CVexString & sError );
	} dCases[] = {
		{ "rt.1.vxa", [] ( RtIndex_t & tIndex, CVexString & sError ) { return tIndex.ForceDiskChunk ( sError ); } },
		{ "rt.0.tmp.vxa", [] ( RtIndex_t & tIndex, CVexString & sError ) { return tIndex.Optimize ( sError ); } },
		{ "rt.1.alter.vxa", [] ( RtIndex_t & tIndex, CVexString & sError )
			{ return tIndex.AddRemoveAttribute ( true, "stock", VEX_ATTR_INTEGER, sError ); } },
	};
	LiveFixture_c tLive;
	tLive.Open ();
	ASSERT_TRUE ( tLive.Add ( { 1, "red" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	ASSERT_TRUE ( tLive.Add ( { 2, "red" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );

	CVexAttrUpdate tUpdate;
	tUpdate.m_dAttributes.Add ( "gid" );
	tUpdate.m_dTypes.Add ( VEX_ATTR_INTEGER );
	tUpdate.m_dPool.Add ( 0 );
	for ( uint64_t uID : { 1, 2 } )
	{
		tUpdate.m_dDocids.Add ( uID );
		tUpdate.m_dRows.Add ( nullptr );
		tUpdate.m_dRowOffset.Add ( 0 );
	}
	for ( const auto & tCase : dCases )
	{
		vexSetThrottling ( 100, 0 );
		std::atomic<bool> bDone{ false };
		std::thread tRebuild (
			[&]
			{
				CVexString sError;
				EXPECT_TRUE ( tCase.m_fnRebuild ( tLive.Index (), sError ) ) << sError.scstr ();
				bDone = true;
			} );
		while ( !bDone && !std::filesystem::exists ( tLive.m_tFolder.Folder () + "/" + tCase.m_sFile ) )
			std::this_thread::sleep_for ( std::chrono::milliseconds ( 1 ) );
		std::this_thread::sleep_for ( std::chrono::milliseconds ( 5 ) );
		tUpdate.m_dPool[0]++;
		EXPECT_EQ ( 2, tLive.Index ().UpdateAttributes ( tUpdate, -1, tLive.m_sError, tLive.m_sWarning ) );
		tRebuild.join ();
		vexSetThrottling ( 0, 0 );
		for ( bool bReopen : { false, true } )
		{
			if ( bReopen )
				tLive.Open ();
			CVexQuery tQuery;
			tQuery.m_dFilters.Add ().m_sAttrName = "gid";
			tQuery.m_dFilters.Last ().m_dValues.Add ( tUpdate.m_dPool[0] );
			EXPECT_EQ ( "1 2", tLive.Search ( tQuery ) ) << tCase.m_sFile << " " << bReopen;
		}
	}
}

TEST ( RtThreads, DeletedDocumentsStayDeadWhileTheyAreSaved )
{
	LiveFixture_c tLive;
	tLive.Open ();
	tLive.AddAnimals ();
	vexSetThrottling ( 50, 0 );
	std::atomic<bool> bDone{ false };
	std::thread tSave (
		[&]
		{
			CVexString sError;
			EXPECT_TRUE ( tLive.Index ().ForceDiskChunk ( sError ) ) << sError.scstr ();
			bDone = true;
		} );
	while ( !bDone && !std::filesystem::exists ( tLive.m_tFolder.Folder () + "/rt.0.vxd" ) )
		std::this_thread::yield ();
	EXPECT_EQ ( 1, tLive.Delete ( { 2 } ) );
	EXPECT_EQ ( 0, tLive.Delete ( { 2 } ) );
	EXPECT_TRUE ( tLive.Add ( { 1, "red fox", 11 }, true ) );
	EXPECT_EQ ( 1, tLive.Commit () );
	EXPECT_FALSE ( bDone );
	CVexQuery tQuery;
	tQuery.m_eSort = VEX_SORT_EXTENDED;
	tQuery.m_sSortBy = "@id asc";
	int iWhileSaving = 0;
	for ( bool bLast = false; !bLast; )
	{
		bLast = bDone;
		iWhileSaving += !bLast;
		for ( const char * sText : { "", "red | fox" } )
		{
			tQuery.m_sQuery = sText;
			ASSERT_EQ ( "1 3", tLive.Search ( tQuery ) ) << iWhileSaving;
		}
	}
	EXPECT_GT ( iWhileSaving, 0 );
	tSave.join ();
	vexSetThrottling ( 0, 0 );
	EXPECT_EQ ( 2, tLive.Index ().GetStats ().m_iTotalDocuments );
	tLive.Open ();
	EXPECT_EQ ( "1 3", tLive.Search ( tQuery ) );
}
