/*
 * Tests the filters from three sides. One test holds the bits of a small segment against fixed
 * values, as files store them. Another takes the words of a larger segment apart and expects each
 * part to name the block that the word reader reports. The last cuts the filters off saved files
 * and expects loading to make the same ones again.
 */
#include "rt/infix_bloom.h"

#include "rt/live_fixture.h"
#include "rt/segment_codecs.h"

#include <map>

TEST ( InfixBloom, KeepsTheBitsThatFilesStore )
{
	LiveFixture_c tLive ( "min_infix_len = 2" );
	tLive.Open ();
	tLive.AddAnimals ();
	const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
	const VexTightVector_T<uint64_t> & dBits = tGuard.m_dRamSegs[0]->m_pStreams->m_dBloomWords;
	ASSERT_EQ ( BLOOM_BLOCK_WORDS, dBits.GetLength () );
	// Words 0 to 7 are the filter of pairs, 8 to 15 that of groups of four. The entry for word 11
	// is thus bit 3 * 64 + 22 = 214 of the second filter.
	const std::map<int, uint64_t> hExpected = {
		{ 0, 0x10020800000 }, { 1, 0x20000000000020 }, { 2, 0x1000 }, { 6, 0x1000080000080000 }, { 11, 0x400000 } };
	for ( int i = 0; i < BLOOM_BLOCK_WORDS; i++ )
		EXPECT_EQ ( hExpected.contains ( i ) ? hExpected.at ( i ) : 0, dBits[i] ) << i;
}

TEST ( InfixBloom, NamesTheBlockOfEachPartOfAWord )
{
	LiveFixture_c tLive ( "min_infix_len = 2" );
	tLive.Open ();
	// 100003 is prime, so the 300 words all differ; document 13, for example, gets "w2944".
	for ( uint64_t uID = 1; uID <= 300; uID++ )
		ASSERT_TRUE ( tLive.Add ( { uID, "w" + std::to_string ( uID * 7919 % 100003 ) } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
	const RtStreams_t & tStreams = *tGuard.m_dRamSegs[0]->m_pStreams;
	const int64_t iCheckpoints = tStreams.m_dCheckpointList.GetLength ();
	ASSERT_EQ ( 6, iCheckpoints );
	auto fnFind = [&] ( std::string_view sPart )
	{
		vex::Vector_T<uint32_t> dBlocks;
		const bool bFound = ExtractInfixCheckpoints (
			sPart.data (), int ( sPart.size () ), 1, iCheckpoints, tStreams.m_dBloomWords, dBlocks );
		EXPECT_EQ ( bFound, !dBlocks.IsEmpty () );
		return dBlocks;
	};
	int64_t iNamed = 0;
	RtWordReader_t tWords ( tStreams, true, RT_CHECKPOINT_STEP );
	while ( const RtWord_t * pWord = tWords.UnzipWord () )
	{
		const std::string_view sWord ( reinterpret_cast<const char *> ( pWord->m_sWord + 1 ), *pWord->m_sWord );
		// Parts begin at two characters, as a single one has no bits.
		for ( size_t uStart = 0; uStart < sWord.size (); uStart++ )
			for ( size_t uLength = 2; uStart + uLength <= sWord.size (); uLength++ )
				ASSERT_TRUE ( fnFind ( sWord.substr ( uStart, uLength ) ).Contains ( uint32_t ( tWords.GetBlock () ) ) )
					<< sWord;
		// A whole word names its own block at least, so the sum is 300 or more. The limit below
		// allows less than one needless block for each word on average, out of the six others.
		iNamed += fnFind ( sWord ).GetLength ();
	}
	EXPECT_LT ( iNamed, 300 * 2 ); // most blocks are passed over
	EXPECT_TRUE ( fnFind ( "w" ).IsEmpty () );
	EXPECT_TRUE ( fnFind ( "zz" ).IsEmpty () );
}

TEST ( InfixBloom, IsMadeForFilesThatLackIt )
{
	constexpr size_t BLOOM_BYTES = 4 + BLOOM_BLOCK_WORDS * 8; ///< of the only segment, which has a single block
	constexpr size_t FIELD_LENGTHS = 4 + 8;
	LiveFixture_c tLive ( "min_infix_len = 2\ncharset_table = a..z, U+F6, U+DF" );
	tLive.Open ();
	ASSERT_TRUE ( tLive.Add ( { 1, "gr\u00f6\u00dfe" } ) );
	ASSERT_EQ ( 0, tLive.Commit () );
	const auto fnBloom = [&]
	{
		const VexChunkGuard_t tGuard = tLive.Index ().GetReaderChunks ();
		const auto & dWords = tGuard.m_dRamSegs[0]->m_pStreams->m_dBloomWords;
		return std::vector<uint64_t> ( dWords.begin (), dWords.end () );
	};
	const std::vector<uint64_t> dBloom = fnBloom ();
	tLive.Close ();
	const std::string sMeta = tLive.m_tFolder.ReadText ( "rt.meta" );
	const std::string sRam = tLive.m_tFolder.ReadText ( "rt.ram" );
	for ( char cVersion : { 5, 6 } )
	{
		tLive.m_tFolder.Write ( "rt.meta", MakeOldMeta ( sMeta, cVersion ) );
		// Takes 132 + 12 = 144 bytes off the end, so the filters have to be made from the words.
		tLive.m_tFolder.Write ( "rt.ram", sRam.substr ( 0, sRam.size () - BLOOM_BYTES - FIELD_LENGTHS ) );
		tLive.Open ();
		EXPECT_EQ ( dBloom, fnBloom () ) << int ( cVersion );
		CVexQuery tQuery;
		// Two characters of two bytes each: filters built by bytes instead of characters would
		// have other pairs.
		tQuery.m_sQuery = "*\u00f6\u00df*";
		EXPECT_EQ ( "1", tLive.Search ( tQuery ) ) << int ( cVersion );
	}
}
