/*
 * Checks that counts and suggestions do not depend on whether documents lie in memory segments or
 * in disk chunks. Two helpers turn the answers of a live index into text with one row per line, so
 * that a comparison covers order as well as numbers. Each test adds documents, moves some or all
 * of them to disk with ForceDiskChunk, and expects the same text as before.
 */
#include "index/keywords.h"
#include "query/suggest.h"
#include "rt/live_fixture.h"

static std::string Keywords ( const RtIndex_t & tIndex, const char * sText )
{
	vex::Vector_T<CVexKeywordInfo> dKeywords;
	CVexString sError;
	EXPECT_TRUE ( tIndex.GetKeywords ( dKeywords, sText, {}, &sError ) ) << sError.scstr ();
	std::string sRows;
	for ( const CVexKeywordInfo & tRow : dKeywords )
		sRows += vexFormat ( "%s %s %d %d %d\n", tRow.m_sTokenized.scstr (), tRow.m_sNormalized.scstr (), tRow.m_iDocs,
			tRow.m_iHits, tRow.m_iQpos )
					 .scstr ();
	return sRows;
}

static std::string Suggestions ( const RtIndex_t & tIndex, const char * sWord )
{
	SuggestResult_t tResult;
	SuggestArgs_t tArgs;
	tArgs.m_sText = sWord;
	tIndex.GetSuggest ( tArgs, tResult );
	std::string sRows;
	for ( const SuggestWord_t & tWord : tResult.m_dMatched )
		sRows += vexFormat ( "%s %d %d\n", tResult.GetText ( tWord ), tWord.m_iDistance, tWord.m_iDocs ).scstr ();
	return sRows;
}

TEST ( RtKeywords, AreTheSameWhereverTheDocumentsLie )
{
	const char * const dTexts[] = { "apple", "apple maple", "apple maple ample apples apply" };
	// the first ones lie in a chunk, the others in one segment each
	for ( int iInChunk : { 0, 1, 2, 3 } )
	{
		LiveFixture_c tLive ( "min_infix_len = 2" );
		tLive.Open ();
		for ( int i = 0; i < 3; i++ )
		{
			// With iInChunk = 1, the first document goes to disk just before the second is added.
			// Nothing can be moved at i = 0, and 3 is never reached here, so that case follows the
			// loop.
			if ( i && i == iInChunk )
				ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
			ASSERT_TRUE ( tLive.Add ( { uint64_t ( i + 1 ), dTexts[i] } ) );
			ASSERT_EQ ( 0, tLive.Commit () );
		}
		if ( iInChunk == 3 )
			ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
		// With one document on disk, apple is counted once there and twice in memory, which makes
		// 3.
		EXPECT_EQ ( "app* apple 3 3 1\napp* apples 1 1 1\napp* apply 1 1 1\nzzz zzz 0 0 2\nmaple maple 2 2 3\n",
			Keywords ( tLive.Index (), "app* zzz maple" ) )
			<< iInChunk;
		EXPECT_EQ ( "maple maple 2 2 1\nmaple maple 2 2 2\n", Keywords ( tLive.Index (), "maple maple" ) ) << iInChunk;
		EXPECT_EQ ( "apple 1 3\nmaple 1 2\nample 1 1\napples 2 1\n", Suggestions ( tLive.Index (), "aple" ) )
			<< iInChunk;
	}
}

TEST ( RtKeywords, KeepTheOrderOfBlendedParts )
{
	LiveFixture_c tLive ( "min_infix_len = 2\nblend_chars = &\nblend_mode = trim_head, trim_both" );
	tLive.Open ();
	ASSERT_TRUE ( tLive.Add ( { 1, "at&t" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	const char * const dTexts[] = { "at&t", "at&t*", "x&y*" };
	std::string dInMemory[3];
	for ( int i = 0; i < 3; i++ )
		dInMemory[i] = Keywords ( tLive.Index (), dTexts[i] );
	// Both blend modes leave "at&t" whole, so it comes twice, and the merged list has to keep both
	// rows.
	EXPECT_EQ ( "at&t at&t 1 1 1\nat&t at&t 1 1 1\nat at 1 1 1\nt t 1 1 2\n", dInMemory[0] );
	ASSERT_TRUE ( tLive.Index ().ForceDiskChunk ( tLive.m_sError ) );
	for ( int i = 0; i < 3; i++ )
		EXPECT_EQ ( dInMemory[i], Keywords ( tLive.Index (), dTexts[i] ) );
}
