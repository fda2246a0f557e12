// Live indexes and stored queries as a server has them: through the interfaces alone.

#include "base/test_folder.h"
#include "percolate/test_server.h"
#include "text/tokenizer.h"

#include <thread>

TEST ( LiveInterface, LeadsATransactionToItsEnd )
{
	const TestFolder_c tFolder;
	TestServer_c tServer ( tFolder.Folder () );
	tServer.Open ( "live", false );
	tServer.Open ( "stored", true );
	tServer.Start ();
	for ( const char * sName : { "live", "stored" } )
	{
		IVexRtIndex & tIndex = tServer.Index ( sName );
		EXPECT_EQ ( nullptr, vexGetCurrentIndexRT () );
		ASSERT_TRUE ( tServer.Add ( tIndex, 1 ) ) << tServer.m_sError.scstr ();
		ASSERT_EQ ( &tIndex, vexGetCurrentIndexRT () );
		int iKilled = -1;
		EXPECT_TRUE ( vexGetCurrentIndexRT ()->Commit ( &iKilled, tServer.m_sError ) ) << tServer.m_sError.scstr ();
		EXPECT_EQ ( 0, iKilled );
		EXPECT_EQ ( nullptr, vexGetCurrentIndexRT () );

		// a connection that goes from thread to thread
		const std::unique_ptr<IVexRtAccum> pAccum = tIndex.CreateAccum ();
		std::thread ( [&] { EXPECT_TRUE ( tServer.Add ( tIndex, 2, pAccum.get () ) ); } ).join ();
		EXPECT_EQ ( nullptr, vexGetCurrentIndexRT () );
		EXPECT_TRUE ( tIndex.Commit ( nullptr, tServer.m_sError, pAccum.get () ) ) << tServer.m_sError.scstr ();

		const bool bLive = tIndex.IsRT ();
		EXPECT_EQ ( bLive ? "1 2 " : "", tServer.List ( tIndex ) );
		EXPECT_EQ ( bLive, tIndex.GetFlushAge () > 0 );
		EXPECT_TRUE ( tIndex.ForceDiskChunk ( tServer.m_sError ) ) << tServer.m_sError.scstr ();
		EXPECT_EQ ( 0, tIndex.GetFlushAge () );
		EXPECT_EQ ( bLive, tIndex.GetDiskChunk ( 0 ) != nullptr );
		EXPECT_EQ ( nullptr, tIndex.GetDiskChunk ( 1 ) );
		EXPECT_TRUE ( tIndex.Optimize ( tServer.m_sError ) );
		tIndex.GetStatus ( nullptr );
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( tIndex.CloneIndexingTokenizer () );
		EXPECT_TRUE ( pTokenizer );
	}
}

TEST ( LiveInterface, KeepsAChunkThatSomebodyHas )
{
	const TestFolder_c tFolder;
	TestServer_c tServer ( tFolder.Folder () );
	tServer.Open ( "live", false );
	tServer.Start ();
	IVexRtIndex & tIndex = tServer.Index ( "live" );
	for ( uint64_t uID : { 1, 2 } )
		ASSERT_TRUE ( tServer.Put ( "live", uID ) && tIndex.ForceDiskChunk ( tServer.m_sError ) );
	const std::shared_ptr<const CVexIndex> pChunk = tIndex.GetDiskChunk ( 0 );
	EXPECT_TRUE ( tIndex.Optimize ( tServer.m_sError ) ) << tServer.m_sError.scstr ();
	EXPECT_EQ ( nullptr, tIndex.GetDiskChunk ( 1 ) );
	EXPECT_EQ ( "1 ", tServer.List ( *pChunk ) );
	EXPECT_EQ ( "1 2 ", tServer.List ( *tIndex.GetDiskChunk ( 0 ) ) );
}

TEST ( LiveInterface, LeavesAPlainIndexThatStoredQueriesCannotTake )
{
	const TestFolder_c tFolder;
	TestServer_c tServer ( tFolder.Folder () );
	tServer.Open ( "live", false );
	tServer.Open ( "stored", true );
	tServer.Start ();
	ASSERT_TRUE ( tServer.Put ( "live", 1 ) && tServer.Index ( "live" ).ForceDiskChunk ( tServer.m_sError ) );
	const std::shared_ptr<const CVexIndex> pPlain = tServer.Index ( "live" ).GetDiskChunk ( 0 );
	EXPECT_FALSE ( tServer.Index ( "stored" ).AttachDiskIndex ( *pPlain, tServer.m_sError ) );
	EXPECT_STREQ ( "not implemented", tServer.m_sError.scstr () );
	EXPECT_TRUE ( std::filesystem::exists ( tFolder.Folder () + "/live.0.vex" ) );
	EXPECT_EQ ( "1 ", tServer.List ( *pPlain ) );
}
