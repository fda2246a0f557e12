/*
 * Finds a word in the RAM segments of a snapshot and streams its documents and hits. Setup() first
 * runs with a negative segment, which looks the word up everywhere and remembers the places, and
 * then for one segment at a time, which only searches those places. Documents come in batches of
 * stored postings where possible and one by one otherwise. The place of a document's hits travels
 * as one 64-bit number, which SeekHitlist() takes apart again. The payload reader chains many
 * doclists by opening the next when one ends.
 */
#include "rt/rt_posting_readers.h"

#include "rt/rt_expansion.h"

#include <algorithm>

const RtStreams_t RtQword_t::EMPTY;

// The count of hits goes into the upper half and the hit data into the lower, so one number is
// enough to seek: 3 hits with data 0x10 give 0x300000010.
static uint64_t GetHitlistPos ( const RtDoc_t & tDoc )
{
	return uint64_t ( tDoc.m_uHitCount ) << 32 | tDoc.m_uHitData;
}

void RtQword_t::FindWord ( const RtQwordSetup_t & tSetup )
{
	m_dFound.Resize ( 0 );
	const auto & dSegments = tSetup.m_tGuard.m_dRamSegs;
	for ( int i = 0; i < dSegments.GetLength (); i++ )
	{
		RtWordReader_t tWords (
			*dSegments[i]->m_pStreams, tSetup.GetFormat ().m_bKeywords, tSetup.GetFormat ().m_iCheckpointStep );
		// The word is copied, for its reader lives only for one turn of the loop. Going upwards
		// keeps m_dFound sorted by segment, which the binary search in Setup() relies on.
		if ( const RtWord_t * pWord = tWords.FindWord ( m_sDictWord.View (), m_uWordID ) )
			m_dFound.Add ( { i, *pWord } );
	}
}

bool RtQword_t::Setup ( const RtQwordSetup_t & tSetup )
{
	if ( tSetup.m_iSegment < 0 )
	{
		FindWord ( tSetup );
		m_iDocs = m_iHits = 0;
		for ( const Found_t & tFound : m_dFound )
		{
			m_iDocs += int ( tFound.m_tWord.m_uDocCount );
			m_iHits += int ( tFound.m_tWord.m_uHitCount );
		}
		// A snapshot without segments does not count as one that lacks the word.
		return !m_dFound.IsEmpty () || tSetup.m_tGuard.m_dRamSegs.IsEmpty ();
	}
	// Reset before the lookup, so that nothing of the previous segment is left to read when this
	// one lacks the word.
	m_pSegment = nullptr;
	m_tDocs = RtDocReader_t ( EMPTY, {} );
	m_iNextPosting = m_iPostings = 0;
	m_tMatch.m_uDocID = 0;
	// This finds the first entry that is not below the segment, which may be a later one: with the
	// word in segments 0 and 3, asking for 2 gives the entry of 3, and the result is false.
	const Found_t * pFound = std::lower_bound ( m_dFound.begin (), m_dFound.end (), tSetup.m_iSegment,
		[] ( const Found_t & tFound, int iSegment ) { return tFound.m_iSegment < iSegment; } );
	if ( pFound == m_dFound.end () || pFound->m_iSegment != tSetup.m_iSegment )
		return false;
	m_iDocs += int ( pFound->m_tWord.m_uDocCount );
	m_iHits += int ( pFound->m_tWord.m_uHitCount );
	ReadWord ( *tSetup.m_tGuard.m_dRamSegs[tSetup.m_iSegment], pFound->m_tWord );
	return true;
}

void RtQword_t::ReadWord ( const RtSegment_t & tSegment, const RtWord_t & tWord )
{
	m_pSegment = &tSegment;
	m_tDocs = RtDocReader_t ( *tSegment.m_pStreams, tWord );
	// The cursor starts anew with each doclist, because document IDs start over there too.
	m_tKilled = KlistCursor_c ( *tSegment.m_pKilledIds );
}

void RtQword_t::StandOn ( uint32_t uFields, uint64_t uHitlist )
{
	m_dQwordFields.UnsetAll ();
	// The mask given covers 32 fields only, so those above stay unset and the fields are marked as
	// not all known.
	m_dQwordFields.m_dMask[0] = uFields;
	m_uMatchHits = uint32_t ( uHitlist >> 32 );
	m_iHitlistPos = int64_t ( uHitlist );
	m_bAllFieldsKnown = false;
}

/// Leaves documents that have to be read alone to those who read them.
void RtQword_t::HintDocid ( uint64_t uMinID )
{
	while ( true )
	{
		// ReadPostings() does not move the document ID, so the gaps are summed here. If the target
		// lies within the batch, the reader goes back to this copy and reads again just the
		// postings before it. From ID 0 with gaps 5, 7 and 10 and uMinID 20, two are passed and
		// the ID becomes 12, so that the next document is 22. A batch passed as a whole leads to
		// another turn.
		const RtDocReader_t tBefore = m_tDocs;
		StoredPosting_t dPostings[32];
		const size_t uRead = m_tDocs.ReadPostings ( dPostings ).size ();
		uint64_t uDocid = tBefore.GetDocid ();
		size_t uPassed = 0;
		for ( ; uPassed < uRead && uDocid + dPostings[uPassed].m_uGap < uMinID; uPassed++ )
			uDocid += dPostings[uPassed].m_uGap;
		if ( uPassed < uRead )
			m_tDocs = tBefore;
		if ( uPassed && uPassed < uRead )
			m_tDocs.ReadPostings ( { dPostings, uPassed } );
		m_tDocs.SetDocid ( uDocid );
		if ( !uPassed || uPassed < uRead )
			break;
	}
}

const CVexMatch & RtQword_t::GetNextDoc ( uint32_t * )
{
	const RtDoc_t * pDoc = UnzipAliveDoc ();
	// ID 0 marks the end of the doclist.
	m_tMatch.m_uDocID = pDoc ? pDoc->m_uDocumentId : 0;
	if ( pDoc )
		StandOn ( pDoc->m_uFieldMask, GetHitlistPos ( *pDoc ) );
	return m_tMatch;
}

// Returns fewer documents than wanted only when the doclist has ended, since the loop goes on
// after killed ones are removed.
int RtQword_t::ReadDocs ( ExtDoc_t * pDocs, int iWanted, uint32_t uFields, float fIDF )
{
	ExtDoc_t * pDoc = pDocs;
	ExtDoc_t * const pEnd = pDocs + iWanted;
	while ( pDoc < pEnd )
	{
		StoredPosting_t dPostings[128];
		// No more postings are read than there is room for, because those read can't be given
		// back.
		const std::span dRead =
			m_tDocs.ReadPostings ( { dPostings, std::min ( std::size ( dPostings ), size_t ( pEnd - pDoc ) ) } );
		if ( !dRead.empty () )
		{
			DoclistPlace_t tPlace = { m_tDocs.GetDocid (), 0 };
			ExtDoc_t * pNew = pDoc;
			pDoc += g_tDoclistDecoder.m_dMakeDocs[HITS_IN_SEGMENT]( dRead, tPlace, { true, uFields, fIDF }, pDoc );
			m_tDocs.SetDocid ( tPlace.m_uDocid );
			// Only the documents of this batch are tested; the earlier ones have passed already.
			if ( !m_tKilled.IsAtEnd () )
				pDoc = std::remove_if (
					pNew, pDoc, [this] ( const ExtDoc_t & tDoc ) { return m_tKilled.Contains ( tDoc.m_uDocid ); } );
			continue;
		}
		// An empty batch means the end, or a document that has to be read alone. After it, batches
		// are tried again.
		const RtDoc_t * pRead = UnzipAliveDoc ();
		if ( !pRead )
			break;
		if ( const uint32_t uFound = pRead->m_uFieldMask & uFields )
			*pDoc++ = { pRead->m_uDocumentId, nullptr, GetHitlistPos ( *pRead ), uFound,
				vexTermWeight ( pRead->m_uHitCount, fIDF ) };
	}
	return int ( pDoc - pDocs );
}

int RtQword_t::KeepDocs ( ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept )
{
	// the documents come from this segment too, so none of them is killed
	return KeepDocsT ( pDocs, iDocs, uFields, fIDF, pKept,
		[this] ( uint64_t uFrom ) -> uint64_t
		{
			// Gives the first document from uFrom on, or 0 at the end. Postings left from the last
			// call are passed first, then a new batch is read, and failing that a single document.
			// Standing on 10 with gaps 3, 4 and 6 and uFrom 15, it passes 13, stops on 17 and
			// leaves the third gap for the next call.
			while ( true )
			{
				uint64_t uDocid = m_tDocs.GetDocid ();
				while ( uDocid < uFrom && m_iNextPosting < m_iPostings )
					uDocid += m_dPostings[m_iNextPosting++].m_uGap;
				m_tDocs.SetDocid ( uDocid );
				if ( uDocid >= uFrom )
				{
					// The index was moved on when the gap was added, so the posting stood on is
					// the one before it.
					const StoredPosting_t & tPosting = m_dPostings[m_iNextPosting - 1];
					StandOn ( tPosting.m_dRest[1], vexGetSegmentHits ( tPosting ) );
					return uDocid;
				}
				m_iNextPosting = 0;
				m_iPostings = int ( m_tDocs.ReadPostings ( m_dPostings ).size () );
				if ( m_iPostings )
					continue;
				const RtDoc_t * pDoc = m_tDocs.UnzipDoc ();
				if ( !pDoc )
					return 0;
				if ( pDoc->m_uDocumentId < uFrom )
					continue;
				StandOn ( pDoc->m_uFieldMask, GetHitlistPos ( *pDoc ) );
				return pDoc->m_uDocumentId;
			}
		} );
}

void RtQword_t::SeekHitlist ( int64_t iPos )
{
	RtDoc_t tDoc;
	tDoc.m_uHitCount = uint32_t ( uint64_t ( iPos ) >> 32 );
	tDoc.m_uHitData = uint32_t ( iPos );
	m_tHits.Seek ( m_pSegment ? *m_pSegment->m_pStreams : EMPTY, tDoc );
}

void RtQword_t::ReadHits ( int64_t iPos, vex::Vector_T<uint32_t> & dHits )
{
	RtQword_t::SeekHitlist ( iPos );
	// Reading from a copy leaves m_tHits at the start of the list. A hit of 0 ends it.
	RtHitReader_t tHits = m_tHits;
	while ( const uint32_t uHit = tHits.UnzipHit () )
		dHits.Add ( uHit );
}

RtQwordPayload_t::RtQwordPayload_t ( const RtSubstringPayload_t & tPayload ) : m_tPayload ( tPayload )
{
	// The totals come with the payload, as Setup() does not count here. The payload is held by
	// reference and must outlive this reader.
	m_iDocs = tPayload.m_iTotalDocs;
	m_iHits = tPayload.m_iTotalHits;
}

bool RtQwordPayload_t::Setup ( const RtQwordSetup_t & tSetup )
{
	// The set-up is used again whenever a doclist is opened, so it must live as long as documents
	// are read. Without segments the last one is -1, and OpenNext() gives false at once.
	m_pSetup = &tSetup;
	const bool bAll = tSetup.m_iSegment < 0;
	m_iSegment = bAll ? 0 : tSetup.m_iSegment;
	m_iLastSegment = bAll ? m_tPayload.m_dSegments.GetLength () - 1 : m_iSegment;
	m_iNext = 0;
	return OpenNext ();
}

bool RtQwordPayload_t::OpenNext ()
{
	// Moving to another segment also resets the doclist. With 2, 0 and 1 doclists in three
	// segments, it opens both of the first, skips the second and ends with the one of the third.
	for ( ; m_iSegment <= m_iLastSegment; m_iSegment++, m_iNext = 0 )
	{
		const auto & dDoclists = m_tPayload.m_dSegments[m_iSegment];
		if ( m_iNext == dDoclists.GetLength () )
			continue;
		RtWord_t tWord;
		tWord.m_uDoclistPos = dDoclists[m_iNext].m_uPos;
		tWord.m_uDocCount = dDoclists[m_iNext++].m_uDocs;
		ReadWord ( *m_pSetup->m_tGuard.m_dRamSegs[m_iSegment], tWord );
		return true;
	}
	return false;
}

const CVexMatch & RtQwordPayload_t::GetNextDoc ( uint32_t * pInlineDocinfo )
{
	while ( true )
	{
		// The end of one doclist is not the end of all. IDs start over with each, so they do not
		// ascend overall, and a document that has several of the words comes several times.
		const CVexMatch & tMatch = RtQword_t::GetNextDoc ( pInlineDocinfo );
		if ( tMatch.m_uDocID || !OpenNext () )
			return tMatch;
	}
}

IVexQword * RtQwordSetup_t::QwordSpawn ( const XQKeyword_t & tWord ) const
{
	IVexQword * pQword = tWord.m_pPayload
							 ? new RtQwordPayload_t ( static_cast<const RtSubstringPayload_t &> ( *tWord.m_pPayload ) )
							 : new RtQword_t;
	pQword->m_bExcluded = tWord.m_bExcluded;
	return pQword;
}
