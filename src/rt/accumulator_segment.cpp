// Makes a segment of the documents of a transaction.

#include "rt/accumulator.h"
#include "rt/segment_codecs.h"

#include <algorithm>

/// The documents that outlive the transaction, by their ids.
vex::Vector_T<int> RtAccum_t::GetSurvivors () const
{
	vex::Vector_T<Change_t> dChanges; // a copy would have all the room that the largest transaction needed
	dChanges.Append ( m_dChanges );
	// Stable, so the changes of one id stay in the order they were made. The result ascends by id,
	// and SortHits() relies on that: it never compares documents.
	std::stable_sort ( dChanges.begin (), dChanges.end (),
		[] ( const Change_t & a, const Change_t & b ) { return a.m_uID < b.m_uID; } );
	vex::Vector_T<int> dDocs;
	int iAlive = -1;
	for ( int64_t i = 0; i < dChanges.GetLength (); i++ )
	{
		const Change_t & tChange = dChanges[i];
		// An insert counts only while no copy is alive; a replace or a delete always takes over,
		// and a delete brings -1. Insert 0, delete, insert 1, insert 2 go through 0, -1, 1, 1, so
		// document 1 survives.
		if ( tChange.m_eKind != Change_e::INSERT || iAlive < 0 )
			iAlive = tChange.m_iDoc;
		if ( i + 1 < dChanges.GetLength () && dChanges[i + 1].m_uID == tChange.m_uID )
			continue;
		if ( iAlive >= 0 )
			dDocs.Add ( iAlive );
		iAlive = -1;
	}
	return dDocs;
}

/// In the order of words, documents and places. With dict=keywords the order of words is that of their texts.
VexTightVector_T<CVexWordHit> RtAccum_t::SortHits ( const vex::Vector_T<int> & dDocs ) const
{
	VexTightVector_T<CVexWordHit> dHits;
	// Visits the documents in the given order and the hits of each in the order of its text. Those
	// of document n begin where n - 1 ends.
	auto fnForHits = [&] ( auto fnHit )
	{
		for ( int iDoc : dDocs )
			for ( int64_t i = iDoc ? m_dHitEnds[iDoc - 1] : 0; i < m_dHitEnds[iDoc]; i++ )
				fnHit ( m_dHitBuffer[i] );
	};
	if ( !m_tFormat.m_bKeywords )
	{
		fnForHits ( [&] ( const CVexWordHit & tHit ) { dHits.Add ( tHit ); } );
		std::stable_sort ( dHits.begin (), dHits.end (),
			[] ( const CVexWordHit & a, const CVexWordHit & b ) { return a.m_uWordID < b.m_uWordID; } );
		return dHits;
	}

	// Only the distinct texts are compared. Each then gets as much room as it has hits, which already come by document.
	vex::Vector_T<uint32_t> dWords;
	dWords.Append ( m_pKeywordWrapper->GetWords () );
	std::sort ( dWords.begin (), dWords.end (),
		[this] ( uint32_t a, uint32_t b )
		{
			auto fnText = [this] ( uint32_t uID )
			{
				const uint8_t * sWord = m_pKeywordWrapper->GetKeyword ( uID );
				return std::string_view ( reinterpret_cast<const char *> ( sWord + 1 ), *sWord );
			};
			return fnText ( a ) < fnText ( b );
		} );
	// Indexed by word id: first the number of hits, later the place for the next one.
	CVexFixedVector<int64_t> dPlaces ( m_pKeywordWrapper->GetPackedLen () );
	dPlaces.Fill ( 0 );
	int64_t iHits = 0;
	fnForHits (
		[&] ( const CVexWordHit & tHit )
		{
			dPlaces[int64_t ( tHit.m_uWordID )]++;
			iHits++;
		} );
	int64_t iPlace = 0;
	// Turns counts into starts: 2, 3 and 1 hits become 0, 2 and 5. A word that only dropped
	// documents have counts 0 and takes no room.
	for ( uint32_t uID : dWords )
		iPlace += std::exchange ( dPlaces[uID], iPlace );
	dHits.Resize ( iHits );
	fnForHits ( [&] ( const CVexWordHit & tHit ) { dHits[dPlaces[int64_t ( tHit.m_uWordID )]++] = tHit; } );
	return dHits;
}

/// A place that comes again adds nothing, and only the last hit of a field keeps its flag.
static void CleanPlaces ( VecTraits_T<CVexWordHit> dHits, vex::Vector_T<uint32_t> & dPlaces )
{
	dPlaces.Resize ( 0 );
	for ( const CVexWordHit & tHit : dHits )
		dPlaces.Add ( tHit.m_uWordPos );
	if ( !std::is_sorted ( dPlaces.begin (), dPlaces.end () ) )
		std::sort ( dPlaces.begin (), dPlaces.end () );
	int64_t iKept = 0;
	for ( uint32_t uPlace : dPlaces )
	{
		// Place 0 is dropped, and the flag doesn't count when two places are compared.
		const uint32_t uPlain = uPlace & ~HitPos::END_FLAG;
		if ( !uPlain || ( iKept && ( dPlaces[iKept - 1] & ~HitPos::END_FLAG ) == uPlain ) )
			continue;
		if ( iKept && HitPos::GetField ( dPlaces[iKept - 1] ) == HitPos::GetField ( uPlace ) )
			dPlaces[iKept - 1] &= ~HitPos::END_FLAG;
		// Packs the list in place; iKept never gets ahead of the hit being read.
		dPlaces[iKept++] = uPlace;
	}
	dPlaces.Resize ( iKept );
}

// Cuts the hits into runs by word and, within these, by document. It writes from the inside out:
// the hits, then the document that refers to them, then the word with its totals. Hits must come
// as SortHits() leaves them, or a word would be written more than once.
void RtAccum_t::WriteWords ( VecTraits_T<CVexWordHit> dHits, RtStreams_t & tStreams ) const
{
	RtWordWriter_t tWords ( tStreams, m_tFormat.m_bKeywords, m_tFormat.m_iCheckpointStep );
	RtDocWriter_t tDocs ( tStreams );
	RtHitWriter_t tHits ( tStreams );
	vex::Vector_T<uint32_t> dPlaces;
	for ( CVexWordHit * pHit = dHits.begin (); pHit < dHits.end (); )
	{
		RtWord_t tWord;
		tWord.m_uWordKey = pHit->m_uWordID;
		if ( m_tFormat.m_bKeywords )
			tWord.m_sWord = m_pKeywordWrapper->GetKeyword ( pHit->m_uWordID );
		tWord.m_uDoclistPos = tDocs.BeginWord ();
		while ( pHit < dHits.end () && pHit->m_uWordID == tWord.m_uWordKey )
		{
			CVexWordHit * pEnd = pHit + 1;
			while ( pEnd < dHits.end () && pEnd->m_uWordID == pHit->m_uWordID && pEnd->m_uDocID == pHit->m_uDocID )
				pEnd++;
			CleanPlaces ( { pHit, pEnd - pHit }, dPlaces );
			RtDoc_t tDoc;
			tDoc.m_uDocumentId = pHit->m_uDocID;
			tDoc.m_uHitCount = uint32_t ( dPlaces.GetLength () );
			// Moves on before the check below, or a document without places would keep the loop
			// here forever.
			pHit = pEnd;
			if ( dPlaces.IsEmpty () )
				continue;
			// The mask has 32 bits, so hits of later fields are counted but set none.
			for ( uint32_t uPlace : dPlaces )
				if ( HitPos::GetField ( uPlace ) < 32 )
					tDoc.m_uFieldMask |= 1u << HitPos::GetField ( uPlace );
			// A single hit is kept in the entry of the document itself; from two on this is
			// replaced by where they begin in the stream of hits.
			tDoc.m_uHitData = dPlaces[0];
			if ( tDoc.m_uHitCount > 1 )
			{
				tDoc.m_uHitData = tHits.BeginDocument ();
				for ( uint32_t uPlace : dPlaces )
					tHits.ZipHit ( uPlace );
			}
			tDocs.ZipDoc ( tDoc );
			tWord.m_uDocCount++;
			tWord.m_uHitCount += tDoc.m_uHitCount;
		}
		if ( tWord.m_uDocCount )
			tWords.ZipWord ( tWord );
	}
}

SegmentPtr_t RtAccum_t::CreateSegment ()
{
	const vex::Vector_T<int> dDocs = GetSurvivors ();
	if ( dDocs.IsEmpty () )
		return {};
	SegmentPtr_t pSegment ( new RtSegment_t );
	VexTightVector_T<CVexWordHit> dHits = SortHits ( dDocs );
	WriteWords ( dHits, *pSegment->m_pStreams );

	// the values stay where they are, those of dropped documents too
	RtRows_t & tRows = *pSegment->m_pRows;
	const int iStride = m_pRows->m_iStride;
	uint32_t * pRow = tRows.m_dRowData.AddN ( dDocs.GetLength () * iStride );
	for ( int iDoc : dDocs )
	{
		std::copy_n ( m_pRows->GetRow ( iDoc ), iStride, pRow );
		pRow += iStride;
	}
	tRows.m_iStride = iStride;
	// Swapped whole, so what the rows refer to keeps its position. The accumulator gets the pools
	// of the new segment in return, and its own rows can't be used for a second one.
	tRows.m_pTexts->m_dPool.SwapData ( m_pRows->m_pTexts->m_dPool );
	tRows.m_dMvaPool.SwapData ( m_pRows->m_dMvaPool );
	pSegment->m_iLiveRowCount = tRows.m_iRowCount = int ( dDocs.GetLength () );
	return pSegment;
}
