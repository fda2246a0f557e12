/*
 * Gives a builder three documents of one word whose hits together exceed an int, then looks in the
 * dictionary file for the greatest count instead of a wrapped one.
 */
#include "plainindex/posting_writer.h"

#include "base/test_folder.h"
#include "text/dictionary/dictionary.h"
#include "text/tokenizer.h"

#include <gtest/gtest.h>

TEST ( PostingWriter, CountsHitsUpToTheGreatestNumber )
{
	TestFolder_c tFolder;
	CVexString sError;
	const CVexRefcountedPtr<IVexTokenizer> pTokenizer ( IVexTokenizer::Create ( {}, nullptr, sError ) );
	CVexDictSettings tDictSettings;
	tDictSettings.m_bKeywordsDict = false;
	const CVexRefcountedPtr<CVexDict> pDict (
		vexCreateDictionaryCRC ( tDictSettings, nullptr, pTokenizer.Ptr (), "i", false, sError ) );
	CVexAutofile tTemp ( tFolder.Path ( "temp" ), O_RDWR | O_CREAT, sError );
	CVexAutofile tFile ( tFolder.Path ( "dict" ), O_RDWR | O_CREAT, sError );
	pDict->DictBegin ( tTemp, tFile, 0 );

	CVexIndexSettings tSettings;
	tSettings.m_eHitless = VEX_HITLESS_ALL;
	CVexHitBuilder tBuilder ( tSettings, 4096, pDict.Ptr (), sError );
	ASSERT_TRUE ( tBuilder.CreateIndexFiles ( tFolder.Path ( "d" ), tFolder.Path ( "p" ), tFolder.Path ( "e" ) ) );
	CVexAggregateHit tHit;
	tHit.m_uWordID = 1;
	tHit.m_uWordPos = 1500000000;
	tHit.m_bAggregate = true;
	tBuilder.SetWord ( tHit );
	// Each document brings 1500000000 hits, which fit its own 32-bit count. The second raises the
	// word's sum to 3000000000, which is cut to 2147483647, and the third leaves it there.
	for ( uint64_t uDocID : { 1, 2, 3 } )
		tBuilder.AddAggregate ( tHit, uDocID, nullptr );
	DictHeader_t tHeader;
	int iMinInfixLen = 0;
	// Closes the third document and the word as well, so no EndWords() is needed before.
	ASSERT_TRUE ( tBuilder.cidxDone ( 1 << 20, iMinInfixLen, 1, tHeader ) ) << sError.scstr ();
	// three documents, and 2^31 - 1 hits
	EXPECT_NE ( std::string::npos, tFolder.ReadText ( "dict" ).find ( "\3\x87\xff\xff\xff\x7f" ) );
}
