/*
 * Runs both decoders over random doclists and holds the result against readings that take one
 * number at a time. Zip encodes the numbers, and each list is then cut at a random place, so that
 * batches end before a whole posting, at the closing 0 or within what follows it. The first test
 * takes postings through both steps, to documents, and works out each document again from the same
 * bytes. The second reads ids that lie far apart, call after call, until a call returns nothing.
 * Both compare the data pointer as well, since the next reader goes on from there, and count what
 * was read at the end.
 */
#include "plainindex/doclist_decoder.h"

#include "base/reader.h"
#include "match/eval_node.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
// Seven bits to a byte, the highest first, and 0x80 on each but the last. 300 becomes 0x82 0x2C:
// 300 >> 7 is 2, and 44 remains.
void Zip ( std::vector<uint8_t> & dBytes, uint64_t uValue )
{
	// Once a shift leaves something, all smaller ones do too, so zeros inside a number are written
	// and only leading ones are dropped.
	for ( int iShift = 63; iShift; iShift -= 7 )
		if ( uValue >> iShift )
			dBytes.push_back ( uint8_t ( uValue >> iShift | 0x80 ) );
	dBytes.push_back ( uValue & 0x7F );
}

/// Ends with a 0, and with what may come behind it.
std::vector<uint8_t> MakeDoclist ( std::mt19937 & tRandom, int iPostings )
{
	std::vector<uint8_t> dBytes;
	// One number in so many gets a width of up to 40 bits, the others 3 or 14. So some lists have
	// nearly none that a batch must leave to others, and some are full of them.
	const uint32_t uLarge = std::array{ 1000000u, 100u, 4u }[tRandom () % 3];
	for ( int i = 0; i < iPostings; i++ )
		for ( int iNumber = 0; iNumber < 4; iNumber++ )
		{
			const int iBits = tRandom () % uLarge ? ( tRandom () % 4 ? 3 : 14 ) : 1 + tRandom () % 40;
			// iBits is at least 1, which keeps the shift below 64.
			const uint64_t uNumber = ( uint64_t ( tRandom () ) << 32 | tRandom () ) >> ( 64 - iBits );
			// The first number is the gap, and a 0 there would end the list early.
			Zip ( dBytes, iNumber ? uNumber : std::max<uint64_t> ( uNumber, 1 ) );
		}
	dBytes.push_back ( 0 );
	for ( int i = 0; i < 100; i++ )
		dBytes.push_back ( uint8_t ( tRandom () ) );
	return dBytes;
}

std::string Print ( const ExtDoc_t & tDoc )
{
	// The weight is printed by its bits, so the decoders must agree to the last one, not just
	// nearly.
	return std::to_string ( tDoc.m_uDocid ) + " " + std::to_string ( tDoc.m_uHitlistOffset ) + " " +
		   std::to_string ( tDoc.m_uDocFields ) + " " + std::to_string ( std::bit_cast<uint32_t> ( tDoc.m_fTFIDF ) );
}
} // namespace

TEST ( DoclistDecoder, ReadsWhatOnePostingAfterTheOtherGives )
{
	std::mt19937 tRandom ( 3 );
	int iRead = 0;
	for ( int iCase = 0; iCase < 3000; iCase++ )
		for ( const DoclistDecoder_t * pDecoder : { &g_tPlainDoclistDecoder, &g_tDoclistDecoder } )
		{
			const int iStored = int ( tRandom () % 200 );
			const std::vector<uint8_t> dList = MakeDoclist ( tRandom, iStored );
			// a copy, so that a read behind its end shows
			const std::vector<uint8_t> dBytes ( dList.begin (), dList.end () - tRandom () % dList.size () );
			// As an index into m_dMakeDocs it picks HITS_APART or HITS_INLINE.
			const bool bInlineHits = tRandom () % 2;
			const DocsWanted_t tWanted = { tRandom () % 4 != 0, tRandom () % 2 ? UINT32_MAX : 3, 0.3f };
			// uDocid and uHitlist below must start from the same numbers.
			DoclistPlace_t tPlace = { 5, 1ll << 40 };

			StoredPosting_t dPostings[150];
			const uint8_t * pData = dBytes.data ();
			const int iPostings = pDecoder->m_fnReadPostings (
				pData, pData + dBytes.size (), { dPostings, 1 + tRandom () % std::size ( dPostings ) } );
			ASSERT_LE ( iPostings, iStored );
			iRead += iPostings;
			std::vector<ExtDoc_t> dDocs;
			// Makes room for every posting first, then shrinks to the documents that were really
			// made.
			dDocs.resize ( size_t ( iPostings ) );
			dDocs.resize ( size_t ( pDecoder->m_dMakeDocs[bInlineHits](
				{ dPostings, size_t ( iPostings ) }, tPlace, tWanted, dDocs.data () ) ) );

			const uint8_t * pExpected = dBytes.data ();
			uint64_t uDocid = 5;
			uint64_t uHitlist = 1ull << 40;
			auto tDoc = dDocs.begin ();
			for ( int i = 0; i < iPostings; i++ )
			{
				uDocid += vexUnzipOffset ( pExpected );
				const uint64_t uSecond = vexUnzipOffset ( pExpected );
				const uint64_t uThird = vexUnzipOffset ( pExpected );
				const uint64_t uFourth = vexUnzipOffset ( pExpected );
				ExtDoc_t tExpected = { uDocid, nullptr, 0, uint32_t ( uThird ), 0 };
				if ( bInlineHits && tWanted.m_bHasHitlist && uSecond == 1 )
				{
					// With 5 and 6 as the last two numbers the hit is 5 | 6 << 23, its field is 6
					// / 2 = 3 and the mask 8. uHitlist stays, as such a posting holds no distance.
					// From 64 on the field would be above 31, so the mask is 0 and the document
					// drops out.
					tExpected.m_uHitlistOffset = 1ull << 63 | uint32_t ( uThird | uFourth << 23 );
					tExpected.m_uDocFields = uFourth < 64 ? 1u << uFourth / 2 : 0;
				}
				else
					tExpected.m_uHitlistOffset = uHitlist += bInlineHits ? uFourth : uSecond;
				tExpected.m_fTFIDF = vexTermWeight ( int64_t ( bInlineHits ? uSecond : uFourth ), tWanted.m_fIDF );
				// Comes after both sums have moved on: a document that isn't wanted still counts
				// for the gaps of the next one.
				if ( !( tExpected.m_uDocFields &= tWanted.m_uFields ) )
					continue;
				ASSERT_NE ( dDocs.end (), tDoc );
				ASSERT_EQ ( Print ( tExpected ), Print ( *tDoc++ ) ) << iCase;
			}
			ASSERT_EQ ( dDocs.end (), tDoc );
			ASSERT_EQ ( pExpected, pData );
			ASSERT_EQ ( uDocid, tPlace.m_uDocid );
			ASSERT_EQ ( uHitlist, uint64_t ( tPlace.m_iHitlist ) );
		}
	// A decoder that returns 0 each time would pass all checks above, so the sum has to show that
	// batches were read.
	EXPECT_LT ( 100000, iRead );
}

/// With all that can stand where ids lie far apart: distances of any length, numbers of three bytes, ids up to the last
/// one, and what a damaged list has behind it.
TEST ( DoclistDecoder, ReadsIdsThatLieFarApart )
{
	std::mt19937_64 tRandom ( 4 );
	int iRead = 0;
	int iLast = 0;
	for ( int iCase = 0; iCase < 3000; iCase++ )
		for ( const DoclistDecoder_t * pDecoder : { &g_tPlainDoclistDecoder, &g_tDoclistDecoder } )
		{
			const int iGapBits = 20 + int ( tRandom () % 45 );
			const uint64_t uFirst = tRandom () % 2 ? DOCID_MAX - ( 1ull << 62 ) : 5;
			std::vector<uint8_t> dBytes;
			std::vector<std::array<uint64_t, 4>> dStored;
			uint64_t uDocid = uFirst;
			for ( int i = 0; i < 60; i++ )
			{
				// The 1 is added because a gap of 0 means the end. Wide gaps soon carry the sum
				// past 64 bits, where the decoder has to stop.
				uint64_t uGap = ( tRandom () >> ( 64 - iGapBits ) ) + 1;
				if ( iCase % 4 == 0 && i == 40 )
					uGap = DOCID_MAX - 1 - uDocid + tRandom () % 3; // the last document, none, and one beyond
				dStored.push_back ( { uGap, tRandom () % 3, 1 + tRandom () % 3, tRandom () % 300 } );
				if ( tRandom () % 20 == 0 )
					dStored.back ()[1 + tRandom () % 3] = tRandom () >> ( 64 - 29 );
				for ( uint64_t uNumber : dStored.back () )
					Zip ( dBytes, uNumber );
				uDocid += uGap;
			}
			dBytes.push_back ( 0 );
			// Each of these bytes says that another follows, so a number begun here never ends.
			dBytes.resize ( dBytes.size () + 100, 0x81 );
			// a copy, so that a read behind its end shows
			const std::vector<uint8_t> dCut ( dBytes.begin (), dBytes.end () - int ( tRandom () % dBytes.size () ) );

			uDocid = uFirst;
			const uint8_t * pData = dCut.data ();
			const uint8_t * pExpected = pData;
			size_t uNext = 0;
			while ( true )
			{
				StoredPosting_t dPostings[50];
				uint64_t dDocids[std::size ( dPostings )];
				const int iPostings = pDecoder->m_fnReadFarPostings ( pData, dCut.data () + dCut.size (), uDocid,
					{ dPostings, 1 + tRandom () % std::size ( dPostings ) }, dDocids );
				if ( !iPostings )
					break;
				for ( int i = 0; i < iPostings; i++ )
				{
					ASSERT_LT ( uNext, dStored.size () );
					const auto & [uGap, uSecond, uThird, uFourth] = dStored[uNext++];
					// Fails when the sum wraps around, that is, when a posting was returned whose
					// id doesn't ascend.
					ASSERT_LT ( uDocid, uDocid + uGap );
					uDocid += uGap;
					ASSERT_EQ ( uDocid, dDocids[i] );
					ASSERT_NE ( DOCID_MAX, uDocid );
					iLast += uDocid == DOCID_MAX - 1;
					const auto & [uFirstRest, uSecondRest, uThirdRest] = dPostings[i].m_dRest;
					// The stored gap is seen only in dDocids; the posting itself has 1 in its
					// place.
					ASSERT_EQ ( ( std::array<uint64_t, 4>{ 1, uSecond, uThird, uFourth } ),
						( std::array<uint64_t, 4>{ dPostings[i].m_uGap, uFirstRest, uSecondRest, uThirdRest } ) );
					// Steps over the four numbers of the posting, to find where pData must stand.
					for ( int iNumber = 0; iNumber < 4; iNumber++ )
						vexUnzipOffset ( pExpected );
				}
				ASSERT_EQ ( pExpected, pData );
				iRead += iPostings;
			}
			// the last ones before the end are left to others
			if ( dCut.size () == dBytes.size () && iCase % 4 && uDocid < DOCID_MAX - ( 1ull << 62 ) && iGapBits < 56 )
				EXPECT_EQ ( dStored.size (), uNext );
		}
	EXPECT_LT ( 100000, iRead );
	// Makes sure that the highest id allowed, DOCID_MAX - 1, was really met.
	EXPECT_LT ( 50, iLast );
}
