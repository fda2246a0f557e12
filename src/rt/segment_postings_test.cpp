/*
 * Compares the fast paths of doclists and kill-lists with plain ones on random data. Doclists are
 * written by RtDocWriter_t and read by ReadPostings() and UnzipDoc() in turns; each document has
 * to come back as it was stored. Kill-lists are held against a std::set or a plain Contains(). The
 * seeds are fixed, so each run has the same cases.
 */
#include "match/eval_node.h"
#include "rt/segment_codecs.h"
#include "rt/snapshot.h"

#include <gtest/gtest.h>
#include <random>
#include <set>

/// Mixes batches and single documents.
TEST ( SegmentPostings, AreTheSameByTheBatchAndAlone )
{
	std::mt19937_64 tRandom ( 7 );
	// The width is random too, so short numbers are as frequent as long ones: for 9 bits the shift
	// is 55 to 63, which leaves up to 511 at one end and 0 or 1 at the other.
	const auto fnNumber = [&] ( int iMostBits ) { return tRandom () >> ( 64 - 1 - tRandom () % iMostBits ); };
	size_t uRead = 0;
	for ( int iCase = 0; iCase < 2000; iCase++ )
	{
		// large numbers are rare in most lists
		const int iRare = std::array{ 3, 50, 5000 }[tRandom () % 3];
		const auto fnSize = [&] ( int iUsual, int iMost ) { return tRandom () % iRare ? iUsual : iMost; };
		RtStreams_t tStreams;
		RtDocWriter_t tWriter ( tStreams );
		std::vector<RtDoc_t> dStored ( tRandom () % 300 );
		RtWord_t tWord;
		tWord.m_uDoclistPos = tWriter.BeginWord ();
		tWord.m_uDocCount = uint32_t ( dStored.size () );
		uint64_t uDocid = 0;
		for ( RtDoc_t & tDoc : dStored )
		{
			uDocid += 1 + fnNumber ( fnSize ( 9, 40 ) );
			const uint32_t uHits = tRandom () % 2 ? 1 : uint32_t ( 1 + fnNumber ( fnSize ( 4, 20 ) ) );
			const int iField = int ( tRandom () ) & ( tRandom () % iRare ? 3 : 31 );
			// Hit data of 21 bits fills three bytes, of 32 bits five: the batch reader leaves
			// numbers of five bytes to UnzipDoc().
			tDoc = { uDocid, uint32_t ( 1 ) << iField, uHits, uint32_t ( fnNumber ( fnSize ( 21, 32 ) ) ) };
			// ZipDoc() stores a single hit as 24 bits and a field, here the one of the mask: field
			// 3 and hit 5 make 0x03000005.
			if ( uHits == 1 )
				tDoc.m_uHitData = ( tDoc.m_uHitData & 0xFFFFFF ) | uint32_t ( iField ) << 24;
			else
				tDoc.m_uFieldMask |= uint32_t ( tRandom () % 4 );
			tWriter.ZipDoc ( tDoc );
		}

		for ( const DoclistDecoder_t * pDecoder : { &g_tPlainDoclistDecoder, &g_tDoclistDecoder } )
		{
			RtDocReader_t tReader ( tStreams, tWord );
			std::vector<ExtDoc_t> dDocs ( dStored.size () );
			size_t uDocs = 0;
			while ( true )
			{
				StoredPosting_t dPostings[100];
				// Batches of 1 to 100 also end in the middle of the 64 bytes that are looked at
				// together.
				const auto dBatch = tReader.ReadPostings ( { dPostings, 1 + tRandom () % std::size ( dPostings ) } );
				uRead += dBatch.size ();
				ASSERT_LE ( uDocs + dBatch.size (), dStored.size () );
				DoclistPlace_t tPlace = { tReader.GetDocid (), 0 };
				uDocs += size_t ( pDecoder->m_dMakeDocs[HITS_IN_SEGMENT](
					dBatch, tPlace, { true, UINT32_MAX, 0.3f }, dDocs.data () + uDocs ) );
				// ReadPostings() doesn't move the reader's id, to which UnzipDoc() adds its
				// distance: without this the next single document would get a wrong one.
				tReader.SetDocid ( tPlace.m_uDocid );
				// Follows each batch, even an empty one, so the loop gets on; null ends it.
				const RtDoc_t * pDoc = tReader.UnzipDoc ();
				if ( !pDoc )
					break;
				dDocs[uDocs++] = { pDoc->m_uDocumentId, nullptr,
					uint64_t ( pDoc->m_uHitCount ) << 32 | pDoc->m_uHitData, pDoc->m_uFieldMask,
					vexTermWeight ( pDoc->m_uHitCount, 0.3f ) };
			}
			ASSERT_EQ ( dStored.size (), uDocs );
			for ( size_t i = 0; i < uDocs; i++ )
			{
				const RtDoc_t & tDoc = dStored[i];
				ASSERT_EQ ( tDoc.m_uDocumentId, dDocs[i].m_uDocid ) << iCase;
				ASSERT_EQ ( tDoc.m_uFieldMask, dDocs[i].m_uDocFields );
				ASSERT_EQ ( uint64_t ( tDoc.m_uHitCount ) << 32 | tDoc.m_uHitData, dDocs[i].m_uHitlistOffset );
				ASSERT_EQ ( vexTermWeight ( tDoc.m_uHitCount, 0.3f ), dDocs[i].m_fTFIDF );
			}
		}
	}
#ifdef __x86_64__
	// Without this the test would pass even if each batch came back empty.
	EXPECT_TRUE ( uRead > 100000 || !__builtin_cpu_supports ( "avx2" ) ) << uRead;
#endif
}

TEST ( KlistCursor, FindsWhatTheListHas )
{
	std::mt19937 tRandom ( 11 );
	for ( int iCase = 0; iCase < 500; iCase++ )
	{
		const auto fnMakeIds = [&]
		{
			vex::Vector_T<uint64_t> dIds;
			for ( uint32_t i = tRandom () % 400; i--; )
				dIds.Add ( 1 + tRandom () % 3000 );
			dIds.Uniq ();
			return dIds;
		};
		const KlistRefcounted_t tList ( fnMakeIds () );
		KlistCursor_c tCursor ( tList );
		for ( uint64_t uID : fnMakeIds () )
			ASSERT_EQ ( tList.Contains ( uID ), tCursor.Contains ( uID ) ) << iCase << ": " << uID;
	}
}

TEST ( Klist, TakesMoreIdsInOrder )
{
	std::mt19937 tRandom ( 12 );
	for ( int iCase = 0; iCase < 500; iCase++ )
	{
		std::set<uint64_t> dAll;
		const auto fnMakeNew = [&] ( uint32_t uMost )
		{
			vex::Vector_T<uint64_t> dIds;
			// Only ids that neither list has yet get in, so the two lists share none.
			for ( uint32_t i = tRandom () % uMost; i--; )
				if ( const uint64_t uID = 1 + tRandom () % 300; dAll.insert ( uID ).second )
					dIds.Add ( uID );
			dIds.Sort ();
			return dIds;
		};
		const KlistRefcounted_t tOld ( fnMakeNew ( 200 ) );
		const KlistRefcounted_t tAll ( tOld, fnMakeNew ( iCase % 2 ? 200 : 4 ) );
		ASSERT_TRUE ( std::equal ( dAll.begin (), dAll.end (), tAll.m_dIds.begin (), tAll.m_dIds.end () ) ) << iCase;
	}
}

TEST ( KillList, HasEachIdOnce )
{
	std::mt19937 tRandom ( 13 );
	CVexKilllist tKills;
	std::set<uint64_t> dAll;
	for ( int iStep = 0; iStep < 300; iStep++ )
	{
		vex::Vector_T<uint64_t> dIds;
		// Each tenth step brings up to 999 ids, enough to push the recent list over its 511 and
		// into the sorted one.
		for ( uint32_t i = tRandom () % ( iStep % 10 ? 30 : 1000 ); i--; )
			dIds.Add ( 1 + tRandom () % 9000 );
		tKills.Add ( dIds );
		dAll.insert ( dIds.begin (), dIds.end () );
		const vex::Vector_T<uint64_t> dKilled = tKills.GetAll ();
		ASSERT_TRUE ( std::equal ( dAll.begin (), dAll.end (), dKilled.begin (), dKilled.end () ) ) << iStep;
		int64_t iInLists = 0;
		// GetAll() would hide an id that is in both lists, as a union has it once; the sum of the
		// lengths shows it.
		for ( const KlistRefcounted_t * pList : tKills.GetLists () )
			iInLists += pList->m_dIds.GetLength ();
		ASSERT_EQ ( int64_t ( dAll.size () ), iInLists ) << iStep;
	}
}
