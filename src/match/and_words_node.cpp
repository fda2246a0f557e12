/*
 * Intersects plain words in one list of documents: FindDocs has the first word write them into
 * m_dDocs, and the others shrink the list in place. Each word notes in m_dKept, at the document's
 * place in the chunk, where its hits are, and these notes have to move whenever a later word drops
 * documents. OpenHits and FindPhrases read hits by the notes, so both work for the last chunk
 * alone. An operand that repeats a word uses the hits read for the earlier one.
 */
#include "match/and_words_node.h"

#include <algorithm>
#include <typeinfo>
#include <unordered_map>

ExtAndWords_c * ExtAndWords_c::Create (
	const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, const uint16_t * pNodepos )
{
	if ( !m_bEnabled || dOperands.GetLength () < 2 || dOperands.GetLength () > UINT16_MAX ||
		 tArgs.m_tSetup.m_pLimits->IsPredicted () )
		return nullptr;
	// The class has to be exactly ExtTerm_c, so a class derived from it is refused. Nothing is
	// taken over before all operands have passed.
	for ( const ExtNode_i * pOperand : dOperands )
		if ( typeid ( *pOperand ) != typeid ( ExtTerm_c ) || !static_cast<const ExtTerm_c *> ( pOperand )->CanJoin () )
			return nullptr;
	return new ExtAndWords_c ( dOperands, tArgs, pNodepos );
}

// m_iWords has to be declared before m_dWords, whose size is made from it.
ExtAndWords_c::ExtAndWords_c ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, const uint16_t * pNodepos )
	: ExtOperator_c ( tArgs.m_tSetup ), m_iWords ( int ( dOperands.GetLength () ) ),
	  m_dWords ( new Word_t[size_t ( m_iWords )] ), m_bReadsHits ( tArgs.m_bReadsHits )
{
	m_iAtomPos = dOperands[0]->m_iAtomPos;
	for ( int i = 0; i < m_iWords; i++ )
	{
		m_dWords[i].m_pTerm.reset ( static_cast<ExtTerm_c *> ( dOperands[i] ) );
		m_dWords[i].m_uNodepos = pNodepos ? pNodepos[i] : uint16_t ( 0 );
		m_dWords[i].m_pHits = &m_dWords[i].m_dHits;
		if ( i )
			m_iAtomPos = vexJoinAtomPos ( *this, *dOperands[i] );
	}
	ShareHits ();
}

void ExtAndWords_c::ShareHits ()
{
	constexpr int FEW_WORDS = 8;
	const auto fnMayBeSame = [] ( const Word_t & tLeft, const Word_t & tRight )
	{ return tLeft.m_pTerm->GetDocsCount () == tRight.m_pTerm->GetDocsCount (); };
	Word_t * const pEnd = &m_dWords[0] + m_iWords;
	// The same word has the same count, and in operands sorted by rarity equal counts are
	// neighbours. For a few words this spares the map: counts 5, 9 and 20 end here, while 5, 9 and
	// 9 are looked into.
	if ( m_iWords <= FEW_WORDS && std::adjacent_find ( &m_dWords[0], pEnd, fnMayBeSame ) == pEnd )
		return;
	std::unordered_map<uint64_t, int> hFirst;
	for ( int i = 0; i < m_iWords; i++ )
	{
		// Gives the first operand with this word. For words 7, 4 and 7 the third one gets 0 and
		// shares the list of the first, if their hits are the same too. A first one finds itself
		// and keeps its own list.
		const int iFirst = hFirst.try_emplace ( m_dWords[i].m_pTerm->GetWordID (), i ).first->second;
		if ( m_dWords[i].m_pTerm->HasSameHits ( *m_dWords[iFirst].m_pTerm ) )
			m_dWords[i].m_pHits = &m_dWords[iFirst].m_dHits;
	}
}

void ExtAndWords_c::Reset ( const IVexQwordSetup & tSetup )
{
	for ( int i = 0; i < m_iWords; i++ )
		m_dWords[i].m_pTerm->Reset ( tSetup );
	m_dDocs[0].m_uDocid = DOCID_MAX;
	m_tHitDoc = {};
}

void ExtAndWords_c::FollowDocs ( int iWord, int iFirst, const KeptDoc_t * pKept, int iKept )
{
	// the first word's hits are named by the documents themselves
	for ( int i = 1; i <= iWord; i++ )
	{
		if ( m_dWords[i].IsRepeated () )
			continue;
		// Works in place because a document never moves back in the chunk. If 1 and 3 remain of
		// the places 0 to 3, place 0 takes the note of 1, and then place 1 that of 3.
		KeptDoc_t * pDocs = m_dWords[i].m_dKept + iFirst;
		for ( int iDoc = 0; iDoc < iKept; iDoc++ )
			pDocs[iDoc] = pDocs[pKept[iDoc].m_iFrom];
	}
}

void ExtAndWords_c::HintDocid ( uint64_t uMinID )
{
	NoteHint ( uMinID );
	m_dWords[0].m_pTerm->HintDocid ( uMinID );
}

int ExtAndWords_c::FindDocs ( int iFirst, int iLooks )
{
	// One word without further documents ends the whole AND. That is -1, while 0 means that the
	// documents looked at did not match and the search may go on.
	for ( int i = 1; i < m_iWords; i++ )
		if ( m_dWords[i].m_pTerm->IsAtEnd () )
			return -1;
	int iDocs = m_dWords[0].m_pTerm->ReadDocs ( m_dDocs + iFirst, iLooks );
	if ( !iDocs )
		return -1;
	for ( int i = 1; i < m_iWords && iDocs; i++ )
	{
		// The same word cannot cross out anything more. It is asked nevertheless if it has a
		// weight to add.
		if ( m_dWords[i].IsRepeated () && !m_dWords[i].m_pTerm->HasWeight () )
			continue;
		KeptDoc_t * pKept = m_bReadsHits ? m_dWords[i].m_dKept + iFirst : nullptr;
		const int iKept = m_dWords[i].m_pTerm->KeepDocs ( m_dDocs + iFirst, iDocs, pKept );
		// KeepDocs has put this word's own notes in their new places, so the words before it are
		// the ones to move.
		if ( pKept && iKept < iDocs )
			FollowDocs ( i - 1, iFirst, pKept, iKept );
		iDocs = iKept;
	}
	return iDocs;
}

const ExtDoc_t * ExtAndWords_c::GetDocsChunk ()
{
	m_tHitDoc = {};
	int iDocs = 0;
	int iEnough = 0;
	while ( iDocs <= iEnough )
	{
		const int iLooks = TakeLooks ();
		// The limit keeps the new documents inside the chunk, behind those found in earlier
		// rounds.
		const int iFound = FindDocs ( iDocs, std::min ( iLooks, m_iMaxChunk - iDocs ) );
		if ( iFound < 0 )
			break;
		iDocs += iFound;
		// a whole chunk that is half full is not worth another look at a few documents
		iEnough = iLooks == ALL ? m_iMaxChunk / 2 : 0;
	}
	return ReturnDocsChunk ( iDocs );
}

inline void ExtAndWords_c::ReadHits ( Word_t & tWord, uint64_t uHitlist )
{
	// The operand that owns the list comes earlier and has been read for this document already, so
	// words must be read in their order.
	if ( tWord.IsRepeated () )
		return;
	tWord.m_dHits.Resize ( 0 );
	tWord.m_pTerm->ReadHits ( uHitlist, tWord.m_dHits );
}

void ExtAndWords_c::OpenHits ( int iDoc )
{
	m_tHits.Start ();
	for ( int i = 0; i < m_iWords; i++ )
	{
		Word_t & tWord = m_dWords[i];
		ReadHits ( tWord, i ? tWord.m_dKept[iDoc].m_uHitlist : m_dDocs[iDoc].m_uHitlistOffset );
		m_tHits.Add ( *tWord.m_pHits, tWord.m_pTerm->m_iAtomPos, tWord.m_uNodepos );
	}
	m_tHits.Merge ();
}

/// Of two words, where both stand at their distances from the last one.
static void KeepCommon ( VecTraits_T<const uint32_t> dFirst, uint32_t uFirstDistance,
	VecTraits_T<const uint32_t> dSecond, uint32_t uSecondDistance, vex::Vector_T<uint32_t> & dEnds )
{
	dEnds.Reserve ( dFirst.GetLength () ); // may be the first ones
	// Writing over the first list while reading it works, since a place is written only after one
	// of that list has been passed.
	uint32_t * pEnd = dEnds.Begin ();
	const uint32_t * pFirst = dFirst.begin ();
	const uint32_t * pSecond = dSecond.begin ();
	while ( pFirst < dFirst.end () && pSecond < dSecond.end () )
	{
		// For two neighbouring words the distances are 1 and 0. With the first at 4 and 9 and the
		// second at 5 and 12, the sums 5 and 10 meet 5 and 12, and 5 is kept. The end flag is cut
		// off, as it would make equal places differ.
		const uint32_t uFirst = ( *pFirst & ~HitPos::END_FLAG ) + uFirstDistance;
		const uint32_t uSecond = ( *pSecond & ~HitPos::END_FLAG ) + uSecondDistance;
		pFirst += uFirst <= uSecond;
		pSecond += uSecond <= uFirst;
		if ( uFirst == uSecond )
			*pEnd++ = uFirst;
	}
	dEnds.Resize ( pEnd - dEnds.Begin () );
}

VecTraits_T<const uint32_t> ExtAndWords_c::FindPhrases ( const ExtDoc_t & tDoc, int iLastPlace )
{
	// The document must be an element of m_dDocs itself, not a copy, because its place is found
	// from its address. The notes exist only if the node was made for reading hits.
	const int64_t iDoc = &tDoc - m_dDocs;
	const auto fnDistance = [iLastPlace] ( const Word_t & tWord )
	{ return uint32_t ( iLastPlace - tWord.m_pTerm->m_iAtomPos ); };
	Word_t & tFirst = m_dWords[0];
	ReadHits ( tFirst, tDoc.m_uHitlistOffset );
	for ( int i = 1; i < m_iWords; i++ )
	{
		Word_t & tWord = m_dWords[i];
		ReadHits ( tWord, tWord.m_dKept[iDoc].m_uHitlist );
		if ( i == 1 )
			KeepCommon ( tFirst.m_dHits, fnDistance ( tFirst ), *tWord.m_pHits, fnDistance ( tWord ), m_dPhrases );
		else
			KeepCommon ( m_dPhrases, 0, *tWord.m_pHits, fnDistance ( tWord ), m_dPhrases );
		// Words not reached keep the hits of an older document, which is no matter, as the next
		// call reads them again in order.
		if ( m_dPhrases.IsEmpty () || m_tLimits.IsOverdue () )
			break;
	}
	return m_dPhrases;
}

const ExtHit_t * ExtAndWords_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	return ReadHitsChunk (
		pDocs, m_tHitDoc, [this] ( int iDoc ) { OpenHits ( iDoc ); },
		[this] ( uint64_t uDocid, int & iHits ) { return m_tHits.Read ( uDocid, m_dHits, iHits, m_iMaxChunk ); } );
}
