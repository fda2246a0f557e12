/*
 * Joins the document lists of up to 64 words in step, each read by chunks, and keeps documents
 * whose tally reaches a threshold. ReadChunks() refills words that have run out and sets m_uEnd,
 * up to which every list is known; one of three ways of merging then moves documents below it into
 * m_dDocs. The tally says which words a document has, or holds the sum of its fields, and travels
 * in m_uHitlistOffset, from which OpenHits() later picks the words to ask for places.
 * SetQwordsIDF() must come before TellFieldSums(), which reads the weights, and both before
 * documents are read.
 */
#include "match/or_words_node.h"

#include "match/ranker.h"

#include <bit>

static constexpr uint64_t ONE_WORD = 1ull << 40; ///< in tallies that count them
// Even 64 sums of 32 bits stay below 2^38, so they can't carry into the count above bit 40.
static_assert ( uint64_t ( ExtOrWords_c::MAX_WORDS ) * UINT32_MAX < ONE_WORD );

// Stands for an empty chunk: its id is above all real ones, so merging needs no test for null.
static constexpr ExtDoc_t NO_DOCS = { DOCID_MAX, nullptr, 0, 0, 0.0f };

ExtOrWords_c * ExtOrWords_c::Create ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, int iThreshold )
{
	// An OR has threshold 1 and so needs two words at least. On null the operands still belong to
	// the caller.
	if ( !m_bEnabled || dOperands.GetLength () <= iThreshold || dOperands.GetLength () > MAX_WORDS ||
		 tArgs.m_tSetup.m_pLimits->IsPredicted () )
		return nullptr;
	std::vector<ExtLeaf_c *> dWords;
	// The list is thrown away; only the answer counts. The constructor relies on this check when
	// it casts each operand to a leaf.
	for ( ExtNode_i * pOperand : dOperands )
		if ( !dynamic_cast<ExtLeaf_c *> ( pOperand ) || !pOperand->AddWords ( dWords ) )
			return nullptr;
	return new ExtOrWords_c ( dOperands, tArgs, iThreshold );
}

// A threshold of 3 becomes 3 * 2^40, which three counted words reach whatever the sum below. For
// an OR it is 1, which a single bit or group number reaches.
ExtOrWords_c::ExtOrWords_c ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, int iThreshold )
	: ExtOperator_c ( tArgs.m_tSetup ), m_iWords ( int ( dOperands.GetLength () ) ),
	  m_dWords ( new Word_t[size_t ( m_iWords )] ),
	  m_uThreshold ( iThreshold > 1 ? uint64_t ( iThreshold ) * ONE_WORD : 1 )
{
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	for ( int i = 0; i < m_iWords; i++ )
	{
		m_dWords[i].m_pLeaf.reset ( static_cast<ExtLeaf_c *> ( dOperands[i] ) );
		m_dWords[i].m_tTally = { 1ull << i };
		m_iAtomPos = vexJoinAtomPos ( *this, *dOperands[i] );
	}
	FindFirsts ();
	for ( int i = 0; i < m_iWords; i++ )
		m_dWords[i].Start ();
	if ( iThreshold > 1 )
		CountWords ();
}

// Links each word to the earliest one with equal hits, at worst to itself: for "a b a" the links
// are 0, 1, 0. Comparing the numbers of documents first spares most calls of HasSameHits().
void ExtOrWords_c::FindFirsts ()
{
	int dDocs[MAX_WORDS]; // few words have the same number
	for ( int i = 0; i < m_iWords; i++ )
	{
		const ExtLeaf_c & tLeaf = *m_dWords[i].m_pLeaf;
		dDocs[i] = m_dWords[i].m_pLeaf->GetDocsCount ();
		int iFirst = 0;
		while ( iFirst < i && ( dDocs[iFirst] != dDocs[i] || !m_dWords[iFirst].m_pLeaf->HasSameHits ( tLeaf ) ) )
			iFirst++;
		m_dWords[i].m_pFirst = &m_dWords[iFirst];
	}
}

void ExtOrWords_c::CountWords ()
{
	for ( int i = 0; i < m_iWords; i++ )
		m_dWords[i].m_tTally.m_uWord = ONE_WORD;
	m_uTallyMask = ONE_WORD - 1;
	// A count doesn't tell which words were counted, so OpenHits() has to ask each of them.
	m_uMaybeWords = UINT64_MAX;
}

void ExtOrWords_c::Word_t::Start ()
{
	// An empty chunk makes ReadChunks() fetch the first one. A word that names no documents counts
	// as finished at once, so it is not read and doesn't hold back m_uEnd.
	m_pDoc = m_pEnd = &NO_DOCS;
	m_bLastChunk = !m_bNamesDocs;
	m_pLeaf->ShareHits ( m_bShares ? m_pFirst->m_pLeaf.get () : nullptr );
}

bool ExtOrWords_c::AddWords ( std::vector<ExtLeaf_c *> & dWords )
{
	// Words of a quorum can't be handed to an OR above, since one of them alone is no match.
	return m_uThreshold == 1 && AddAllWords ( dWords );
}

/// What the query has several times is read once.
void ExtOrWords_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	// The weights must be set before they are compared below.
	ExtOperator_c::SetQwordsIDF ( hQwords );
	for ( int i = 0; i < m_iWords; i++ )
	{
		Word_t & tWord = m_dWords[i];
		const ExtLeaf_c & tLeaf = *tWord.m_pLeaf;
		const ExtLeaf_c & tFirst = *tWord.m_pFirst->m_pLeaf;
		// With another weight the documents of the first word would carry the wrong one, so such a
		// word reads for itself.
		if ( &tLeaf == &tFirst || ( tLeaf.HasWeight () && tLeaf.GetIDF () != tFirst.GetIDF () ) )
			continue;
		tWord.m_bShares = true;
		tWord.m_bNamesDocs = tLeaf.HasWeight ();
		// Without a weight it has nothing to add to a document, so its bit goes to the first word:
		// in "a b a" that one then has 1 | 4 = 5, and hits are still found for both.
		if ( !tWord.m_bNamesDocs )
			m_dWords[tWord.m_pFirst - &m_dWords[0]].m_tTally.m_uWord |= tWord.m_tTally.m_uWord;
		tWord.Start ();
	}
}

/// All words at the same places of the query count once for each of these: they can't follow one another there. Nor can
/// places of one word, unless the query repeats words: then a run may go on from each of them.
void ExtOrWords_c::TellFieldSums ( const FieldSums_c & tSums, bool bRepeats )
{
	// Replaces the bits by counts; for an OR the loop then puts group numbers in their place.
	CountWords ();
	std::vector<int> dPlaces;
	std::vector<int> dLastPlaces;
	Tally_t * pLast = nullptr;
	uint64_t uGroup = 0;
	for ( int i = 0; i < m_iWords; i++ )
	{
		const Word_t & tWord = m_dWords[i];
		if ( tWord.m_pFirst != &tWord )
			continue;
		dPlaces.clear ();
		for ( int j = i; j < m_iWords; j++ )
			if ( m_dWords[j].m_pFirst == &tWord )
				dPlaces.push_back ( m_dWords[j].m_pLeaf->m_iAtomPos );
		std::ranges::sort ( dPlaces );
		// Sorted, so that equal places are neighbours for unique(). Without repeats only the
		// lowest place is left.
		dPlaces.erase (
			bRepeats ? std::unique ( dPlaces.begin (), dPlaces.end () ) : dPlaces.begin () + 1, dPlaces.end () );

		Tally_t & tTally = m_dWords[i].m_tTally;
		tTally.m_pFieldSums = &tSums;
		tTally.m_uPlaces = uint32_t ( dPlaces.size () );
		const float fIDF = tWord.m_pLeaf->GetIDF ();
		// Where one hit and two weigh the same, for instance with an IDF of 0, the weight can't
		// tell them apart and NAN stays. Nothing equals NAN, so AddToGroup() then counts every
		// place.
		if ( vexTermWeight ( 1, fIDF ) != vexTermWeight ( 2, fIDF ) )
			tTally.m_fOnce = vexTermWeight ( 1, fIDF );
		// Only compared with the word before, so a group is a run of neighbours. The list starts
		// empty and no word is without places, so pLast is set whenever this holds.
		if ( dPlaces == dLastPlaces )
			tTally.m_fOnce = pLast->m_fOnce = NAN; // together they may fill more places
		else
			uGroup++;
		m_bGroups |= m_uThreshold == 1 && ( dPlaces == dLastPlaces || dPlaces.size () > 1 );
		// A quorum keeps ONE_WORD here, since it must go on counting words.
		if ( m_uThreshold == 1 )
			tTally.m_uWord = uGroup * ONE_WORD;
		dLastPlaces.swap ( dPlaces );
		pLast = &tTally;
	}
}

void ExtOrWords_c::Reset ( const IVexQwordSetup & tSetup )
{
	for ( int i = 0; i < m_iWords; i++ )
	{
		m_dWords[i].m_pLeaf->Reset ( tSetup );
		m_dWords[i].Start ();
	}
	// With both at 0 nothing lies below m_uEnd, so the next GetDocsChunk() starts by reading.
	// Tallies and sharing outlast a reset.
	m_uNext = m_uEnd = m_uReadFrom = 0;
	m_iRead = FEW;
	if ( m_pWindow )
		m_pWindow->Empty ();
	m_dDocs[0].m_uDocid = DOCID_MAX;
	m_tHitDoc = {};
}

void ExtOrWords_c::HintDocid ( uint64_t uMinID )
{
	if ( m_pWindow && !m_pWindow->IsEmpty () )
	{
		if ( uMinID < m_pWindow->GetEnd () )
			return; // what it has is passed over faster than taken out
		m_pWindow->Empty ();
	}
	NoteHint ( uMinID, 8.0f ); // who skips fewer gets the next ones sooner by the chunk
	// Nothing that is ready lies below the id, so there is nothing to skip.
	if ( uMinID <= m_uNext && m_uNext < m_uEnd )
		return;
	// that is more than what was read last
	if ( uMinID > m_uEnd && uMinID - m_uEnd > m_uEnd - m_uReadFrom )
		m_iRead = FEW;
	// Found anew, as the skipping below moves the words. It may end up at or behind m_uEnd, and
	// then chunks are read next.
	m_uNext = DOCID_MAX;
	for ( int i = 0; i < m_iWords; i++ )
	{
		Word_t & tWord = m_dWords[i];
		tWord.m_pDoc = vexSkipFar ( tWord.m_pDoc, tWord.m_pEnd, uMinID );
		m_uNext = std::min ( m_uNext, tWord.m_pDoc->m_uDocid );
		// Only a word whose chunk is used up reads next, so only its leaf is told. Who shares
		// leaves that to the first word.
		if ( tWord.m_pDoc == tWord.m_pEnd && !tWord.m_bLastChunk && !tWord.m_bShares )
			tWord.m_pLeaf->HintDocid ( uMinID );
	}
}

// Called only when merging gave no document, so whatever lies below m_uEnd has been used up and
// the window is empty. That is why the way of merging may change here.
bool ExtOrWords_c::ReadChunks ()
{
	const int iWanted = std::min ( m_iRead, m_iMaxChunk );
	uint64_t uWithDocs = 0;
	bool bRead = false;
	m_uNext = m_uEnd = DOCID_MAX;
	for ( int i = 0; i < m_iWords; i++ )
	{
		Word_t & tWord = m_dWords[i];
		if ( tWord.m_pDoc == tWord.m_pEnd && !tWord.m_bLastChunk )
		{
			// who shares documents is always as far as the first one
			const VecTraits_T<const ExtDoc_t> dDocs =
				tWord.m_bShares ? tWord.m_pFirst->m_pLeaf->GetChunk () : tWord.m_pLeaf->ReadChunk ( iWanted );
			tWord.m_pDoc = dDocs.begin ();
			tWord.m_pEnd = dDocs.end ();
			// A full chunk may be the last one too; then the next read gives none and ends the
			// word.
			tWord.m_bLastChunk = dDocs.GetLength () < iWanted;
			bRead = true;
		}
		// If a quorum needs 3 words and only 2 have documents left, the sum is 2 * 2^40 and the
		// search ends early.
		if ( tWord.m_pDoc != tWord.m_pEnd )
			uWithDocs += tWord.m_tTally.m_uWord;
		m_uNext = std::min ( m_uNext, tWord.m_pDoc->m_uDocid );
		// With unfinished chunks that end at 900 and 700 this gives 701: from there on the second
		// word may have documents not read yet. Such a chunk is full, so it has a last document.
		// The inner minimum keeps the addition from wrapping to 0.
		if ( !tWord.m_bLastChunk )
			m_uEnd = std::min ( m_uEnd, std::min ( tWord.m_pEnd[-1].m_uDocid, DOCID_MAX - 1 ) + 1 );
	}
	m_uReadFrom = m_uNext;
	m_iRead = std::min ( m_iRead * 2, MAX_CHUNK );
	m_bUsesWindow = m_iWords > 2 && IsDense ();
	// documents of a damaged list may not ascend, and then some are never taken
	return bRead && uWithDocs >= m_uThreshold;
}

/// Merged one by one, documents take longer, unless a window would have few.
bool ExtOrWords_c::IsDense () const
{
	constexpr float MANY = 80; // measured with any word of a question
	constexpr float SIZE = DocWindow_T<Cell_t>::SIZE;
	float fDocs = 0.0f;
	// Estimates how many postings fall into one window: 100 documents spread over just SIZE ids
	// count as 50. Adding SIZE to the span keeps a short chunk from counting for more than it has.
	for ( int i = 0; i < m_iWords; i++ )
		if ( const Word_t & tWord = m_dWords[i]; tWord.m_pDoc != tWord.m_pEnd )
			fDocs +=
				float ( tWord.m_pEnd - tWord.m_pDoc ) * SIZE / ( float ( tWord.m_pEnd[-1].m_uDocid - m_uNext ) + SIZE );
	return fDocs >= MANY;
}

inline uint64_t ExtOrWords_c::Tally_t::Get ( const ExtDoc_t & tDoc ) const
{
	if ( !m_pFieldSums ) [[unlikely]] // who reads all hits takes longer anyway
		return m_uWord;
	return m_uWord + m_pFieldSums->Get ( tDoc.m_uDocFields );
}

// Sums the fields anew for each word, which is right only as long as no two words share a place;
// otherwise AddToGroup() is taken.
inline void ExtOrWords_c::Cell_t::Add ( const Tally_t & tTally, const ExtDoc_t & tDoc )
{
	*this = { m_fWeight + tDoc.m_fTFIDF, m_uFields | tDoc.m_uDocFields, m_uTally + tTally.Get ( tDoc ) };
}

/// Of all words at the same places of the query, each field counts once for each place.
inline void ExtOrWords_c::Cell_t::AddToGroup ( const Tally_t & tTally, const ExtDoc_t & tDoc )
{
	m_fWeight += tDoc.m_fTFIDF;
	if ( !tTally.m_pFieldSums )
		return;
	// The difference is below ONE_WORD only if the upper parts agree, that is, if the last word
	// added was of the same group. If fields 3 are known and the document has 6, only 4 is new.
	const uint32_t uKnown = ( m_uTally ^ tTally.m_uWord ) < ONE_WORD ? m_uFields : 0;
	const uint32_t uNew = tDoc.m_uDocFields & ~uKnown;
	uint64_t uSum = uNew ? tTally.m_pFieldSums->Get ( uNew ) : 0;
	// A word that is there once can fill just one of its places. Otherwise a sum of 7 with 3
	// places counts as 21.
	if ( tTally.m_uPlaces > 1 && tDoc.m_fTFIDF != tTally.m_fOnce )
		uSum *= tTally.m_uPlaces;
	// The sum so far is kept, while the group number replaces the former one.
	m_uTally = tTally.m_uWord + m_uTally % ONE_WORD + uSum;
	m_uFields = uKnown | tDoc.m_uDocFields;
}

// Needs no threshold: Create() takes two words only for an OR, where any document will do. With 5
// and 9 on the left and 5 and 7 on the right, plain bits give 5 with tally 3, 7 with 2 and 9 with
// 1. The mark behind each chunk is not below uEnd, so no pointer passes it.
int ExtOrWords_c::MergeTwo ()
{
	Word_t & tLeft = m_dWords[0];
	Word_t & tRight = m_dWords[1];
	const ExtDoc_t * pLeft = tLeft.m_pDoc;
	const ExtDoc_t * pRight = tRight.m_pDoc;
	uint64_t uLeft = pLeft->m_uDocid;
	uint64_t uRight = pRight->m_uDocid;
	const uint64_t uEnd = m_uEnd;
	// documents are written in between, so members would be read again for each
	const Tally_t tLeftTally = { tLeft.m_tTally.m_uWord & m_uTallyMask, tLeft.m_tTally.m_pFieldSums };
	const Tally_t tRightTally = { tRight.m_tTally.m_uWord & m_uTallyMask, tRight.m_tTally.m_pFieldSums };
	int iDocs = 0;
	while ( iDocs < m_iMaxChunk )
	{
		ExtDoc_t & tDoc = m_dDocs[iDocs];
		if ( uLeft < uRight )
		{
			if ( uLeft >= uEnd )
				break;
			tDoc = *pLeft;
			tDoc.m_uHitlistOffset = tLeftTally.Get ( *pLeft );
			uLeft = ( ++pLeft )->m_uDocid;
		}
		else
		{
			if ( uRight >= uEnd )
				break;
			tDoc = *pRight;
			tDoc.m_uHitlistOffset = tRightTally.Get ( *pRight );
			if ( uLeft == uRight )
			{
				tDoc.m_uHitlistOffset += tLeftTally.Get ( *pLeft );
				tDoc.m_uDocFields |= pLeft->m_uDocFields;
				// Left before right, the order of the query, as in the other ways of merging.
				tDoc.m_fTFIDF = pLeft->m_fTFIDF + pRight->m_fTFIDF;
				uLeft = ( ++pLeft )->m_uDocid;
			}
			uRight = ( ++pRight )->m_uDocid;
		}
		iDocs++;
	}
	tLeft.m_pDoc = pLeft;
	tRight.m_pDoc = pRight;
	m_uNext = std::min ( uLeft, uRight );
	return iDocs;
}

// Takes the least id, adds up each word that stands on it, and finds the next least id in the same
// pass.
int ExtOrWords_c::MergeDocs ()
{
	int iDocs = 0;
	uint64_t uNext = m_uNext;
	const int iWanted = std::min ( TakeLooks (), m_iMaxChunk );
	while ( iDocs < iWanted && uNext < m_uEnd )
	{
		Cell_t tSum;
		uint64_t uBehind = DOCID_MAX;
		for ( int i = 0; i < m_iWords; i++ )
		{
			const Word_t & tWord = m_dWords[i];
			const ExtDoc_t *& pDoc = m_dWords[i].m_pDoc;
			if ( pDoc->m_uDocid == uNext )
			{
				if ( m_bGroups )
					tSum.AddToGroup ( tWord.m_tTally, *pDoc );
				else
					tSum.Add ( tWord.m_tTally, *pDoc );
				pDoc++;
			}
			// Read after the step forward, so it sees the document behind the one just added.
			uBehind = std::min ( uBehind, pDoc->m_uDocid );
		}
		m_dDocs[iDocs] = { uNext, nullptr, tSum.m_uTally & m_uTallyMask, tSum.m_uFields, tSum.m_fWeight };
		// A document below the threshold is not counted, so the next one overwrites it.
		iDocs += tSum.m_uTally >= m_uThreshold;
		uNext = uBehind;
	}
	m_uNext = uNext;
	return iDocs;
}

int ExtOrWords_c::TakeDocs ( int iFirst )
{
	return m_pWindow->Take ( m_iMaxChunk - iFirst,
		[uThreshold = m_uThreshold, uTallyMask = m_uTallyMask, pDocs = m_dDocs + iFirst] (
			int iDoc, uint64_t uDocid, const Cell_t & tCell )
		{
			// The upper part is needed for the comparison below, so only the copy in the document
			// is masked.
			pDocs[iDoc] = { uDocid, nullptr, tCell.m_uTally & uTallyMask, tCell.m_uFields, tCell.m_fWeight };
			return tCell.m_uTally >= uThreshold;
		} );
}

int ExtOrWords_c::AddUpDocs ()
{
	if ( !m_pWindow )
		m_pWindow = std::make_unique<DocWindow_T<Cell_t>> ();
	// What didn't fit into the last chunk is still in the window and comes before anything new.
	int iDocs = TakeDocs ( 0 );
	while ( iDocs < m_iMaxChunk && m_uNext < m_uEnd )
	{
		// Bounded by m_uEnd, since behind it a document might lack words whose chunks don't reach
		// that far.
		m_pWindow->MoveTo ( m_uNext, m_uEnd );
		m_uNext = DOCID_MAX;
		// in the order of the query, which decides how weights are rounded
		for ( int i = 0; i < m_iWords; i++ )
		{
			Word_t & tWord = m_dWords[i];
			const Tally_t tTally = tWord.m_tTally;
			tWord.m_pDoc = m_bGroups ? m_pWindow->Add ( tWord.m_pDoc, [tTally] ( Cell_t & tCell, const ExtDoc_t & tDoc )
										   { tCell.AddToGroup ( tTally, tDoc ); } )
									 : m_pWindow->Add ( tWord.m_pDoc, [tTally] ( Cell_t & tCell, const ExtDoc_t & tDoc )
										   { tCell.Add ( tTally, tDoc ); } );
			m_uNext = std::min ( m_uNext, tWord.m_pDoc->m_uDocid );
		}
		iDocs += TakeDocs ( iDocs );
	}
	return iDocs;
}

const ExtDoc_t * ExtOrWords_c::GetDocsChunk ()
{
	// The hits opened so far belong to an index in m_dDocs, which is about to be overwritten.
	m_tHitDoc = {};
	int iDocs;
	// A round may give nothing though chunks were read, when no document in them reaches the
	// quorum; then the next chunks are tried.
	do
		iDocs = m_bUsesWindow ? AddUpDocs () : m_iWords == 2 && !m_bGroups ? MergeTwo () : MergeDocs ();
	while ( !iDocs && ReadChunks () );
	return ReturnDocsChunk ( iDocs );
}

void ExtOrWords_c::OpenHits ( int iDoc )
{
	m_tHits.Start ();
	const uint64_t uDocid = m_dDocs[iDoc].m_uDocid;
	// a damaged list that names a document twice sets the bit behind its own, and that may be no word's
	const uint64_t uAll = UINT64_MAX >> ( MAX_WORDS - m_iWords );
	// Each step clears the lowest bit: 5 opens word 0, then word 2.
	for ( uint64_t uWords = ( m_dDocs[iDoc].m_uHitlistOffset | m_uMaybeWords ) & uAll; uWords; uWords &= uWords - 1 )
	{
		ExtLeaf_c & tWord = *m_dWords[std::countr_zero ( uWords )].m_pLeaf;
		m_tHits.Add ( tWord.FindPlaces ( uDocid ), tWord.m_iAtomPos );
	}
	m_tHits.Merge ();
}

const ExtHit_t * ExtOrWords_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	// OpenHits() looks the tally up in m_dDocs, so hits can be had only for documents of the
	// latest chunk.
	return ReadHitsChunk (
		pDocs, m_tHitDoc, [this] ( int iDoc ) { OpenHits ( iDoc ); },
		[this] ( uint64_t uDocid, int & iHits ) { return m_tHits.Read ( uDocid, m_dHits, iHits, m_iMaxChunk ); } );
}
