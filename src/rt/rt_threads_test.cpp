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
