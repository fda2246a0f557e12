/*
 * Reads a word's whole list into memory, sorts it by document and hands it out in chunks.
 * MergedList_c holds the result, which several ExtPayload_c nodes may share, while each node keeps
 * its own positions in the documents and hits. Reset only marks the list as unread: the next
 * GetDocs reads it again, but GetEntries does not, so documents must be asked for before hits.
 * Both positions only move forward, so callers must ask in ascending order of ids until the next
 * Reset.
 */
#include "match/payload_node.h"

#include "base/radix_sort.h"
#include "index/index.h"
#include "query/fulltext/query_tree.h"

#include <algorithm>

// The initializers use members set before them, so the order of declaration in the class matters.
// Whole documents are taken only up to 32 fields, as a record has one bit for each field in 32
// bits.
MergedList_c::MergedList_c ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
	: m_tWord ( tNode.m_dWords[0] ), m_tDictWord ( GetDictWord ( m_tWord, *tArgs.m_tSetup.m_pDict ) ),
	  m_dFields ( tNode.m_dSpec.m_dFieldMask ), m_bReadsHits ( tArgs.m_bReadsHits ),
	  m_bWholeDocs ( !m_bReadsHits && tArgs.m_tSetup.m_pIndex &&
					 tArgs.m_tSetup.m_pIndex->GetMatchSchema ().GetFieldsCount () <= 32 )
{
	Read ( tArgs.m_tSetup, true );
}

// A list with hits also serves a node that needs none, but not the other way round. The fields
// must be equal, since hits of other fields were dropped while reading.
bool MergedList_c::Serves ( const XQNode_t & tNode, bool bReadsHits ) const
{
	const XQKeyword_t & tWord = tNode.m_dWords[0];
	return tWord.m_sWord == m_tWord.m_sWord && tWord.m_bMorphed == m_tWord.m_bMorphed &&
		   tWord.m_pPayload->m_bMayBeCut == m_tWord.m_pPayload->m_bMayBeCut && ( m_bReadsHits || !bReadsHits ) &&
		   std::ranges::equal ( tNode.m_dSpec.m_dFieldMask.m_dMask, m_dFields.m_dMask );
}

void MergedList_c::ReadDoc ( IVexQword & tQword, uint64_t uDocid )
{
	ExtPayloadDoc_t tDoc = { uDocid, tQword.m_dQwordFields.m_dMask[0], tQword.m_uMatchHits };
	// If all fields of the document are wanted, its mask and count are taken without touching the
	// hits. With wanted fields 0b011 and a document in 0b101, bit 2 is foreign, so the hits are
	// read and counted one by one.
	if ( !m_bWholeDocs || ( tDoc.m_uFields & ~m_dFields.m_dMask[0] ) )
	{
		tDoc.m_uFields = tDoc.m_uHits = 0;
		tQword.SeekHitlist ( tQword.m_iHitlistPos );
		while ( const uint32_t uHitpos = tQword.GetNextHit () )
		{
			if ( !m_dFields.Test ( HitPos::GetField ( uHitpos ) ) )
				continue;
			// Fields from 32 on share the bits of the lower ones: field 33 sets bit 1.
			tDoc.m_uFields |= 1u << ( HitPos::GetField ( uHitpos ) & 31 );
			tDoc.m_uHits++;
			if ( m_bReadsHits )
				m_dEntries.Add ( { uDocid, uHitpos } );
		}
	}
	if ( tDoc.m_uHits && !m_bReadsHits ) // else the record comes from the sorted hits
		m_dFound.Add ( tDoc );
}

/// Puts all that was found of a document into one record.
void MergedList_c::JoinDocs ()
{
	vexRadixSort<ExtPayloadDoc_t> ( m_dFound, [] ( const ExtPayloadDoc_t & tDoc ) { return tDoc.m_uDocid; } );
	// Packs the records in place. The write position never passes the one being read, so nothing
	// unread is overwritten. Ids 4, 7, 7, 9 become three records, with the fields of both 7s
	// united and their hits added.
	int64_t iDocs = 0;
	for ( const ExtPayloadDoc_t & tDoc : m_dFound )
		if ( iDocs && m_dFound[iDocs - 1].m_uDocid == tDoc.m_uDocid )
		{
			m_dFound[iDocs - 1].m_uFields |= tDoc.m_uFields;
			m_dFound[iDocs - 1].m_uHits += tDoc.m_uHits;
		}
		else
			m_dFound[iDocs++] = tDoc;
	m_dFound.Resize ( iDocs );
}

/// The same from the hits, which it puts in order.
void MergedList_c::JoinEntries ()
{
	vexRadixSort<ExtPayloadEntry_t> ( m_dEntries, [] ( const ExtPayloadEntry_t & tHit ) { return tHit.m_uDocid; } );
	for ( int64_t i = 0; i < m_dEntries.GetLength (); )
	{
		// m_dFound is empty before this loop, because ReadDoc adds no records when hits are read.
		ExtPayloadDoc_t & tDoc = m_dFound.Add ( { m_dEntries[i].m_uDocid, 0, 0 } );
		const int64_t iFirst = i;
		for ( ; i < m_dEntries.GetLength () && m_dEntries[i].m_uDocid == tDoc.m_uDocid; i++ )
			tDoc.m_uFields |= 1u << ( HitPos::GetField ( m_dEntries[i].m_uHitpos ) & 31 );
		tDoc.m_uHits = uint32_t ( i - iFirst );
		// The radix sort looked at ids only. Of two hits at the same place the one with END_FLAG
		// comes first; equal hits both stay.
		VecTraits_T ( &m_dEntries[iFirst], i - iFirst ).Sort ();
	}
}

void MergedList_c::Read ( const IVexQwordSetup & tSetup, bool bFirst )
{
	// Emptied before the set-up is tried, so that a word which is not found leaves no documents of
	// an earlier read.
	m_dFound.Resize ( 0 );
	m_dEntries.Resize ( 0 );
	const std::unique_ptr<IVexQword> pQword ( tSetup.QwordSpawn ( m_tWord ) );
	pQword->m_sWord = m_tWord.m_sWord;
	pQword->m_sDictWord = m_tDictWord.m_sText;
	pQword->m_uWordID = m_tDictWord.m_uID;
	pQword->m_bExpanded = true;
	const bool bFound = tSetup.QwordSetup ( pQword.get () );
	if ( bFirst )
	{
		m_iDocs = pQword->m_iDocs;
		m_iHits = pQword->m_iHits;
	}
	if ( !bFound )
		return;
	// as many as the dictionary says, unless it is damaged
	constexpr int MOST = 1 << 20;
	// Only a first guess: a count of 5000000 reserves 1048576 records, a negative one none.
	m_dFound.Reserve ( std::clamp ( pQword->m_iDocs, 0, MOST ) );
	if ( m_bReadsHits )
		m_dEntries.Reserve ( std::clamp ( pQword->m_iHits, 0, MOST ) );
	constexpr int64_t JOINING = 100; // nanoseconds for each document
	const bool bMayBeCut = m_tWord.m_pPayload->m_bMayBeCut;
	if ( bMayBeCut )
		tSetup.m_pLimits->BeginWords ( true );
	for ( int64_t i = 1; const uint64_t uDocid = pQword->GetNextDoc ( nullptr ).m_uDocID; i++ )
	{
		ReadDoc ( *pQword, uDocid );
		// A document costs one more than its hits. For lists that may be cut, every 512 documents
		// the time to join them is estimated too, at first 512 * 100 = 51200 nanoseconds. After a
		// break, what was read so far is still joined and used.
		if ( tSetup.m_pLimits->IsOverdue ( 1 + pQword->m_uMatchHits ) ||
			 ( bMayBeCut && i % 512 == 0 && tSetup.m_pLimits->MustEndWords ( i * JOINING ) ) )
			break;
	}
	m_bReadsHits ? JoinEntries () : JoinDocs ();
	// The dictionary's number gives way to that of distinct documents, unless none was found.
	// Later reads leave both counts alone.
	if ( bFirst && !m_dFound.IsEmpty () )
		m_iDocs = int ( m_dFound.GetLength () );
}

static std::shared_ptr<MergedList_c> FindList ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
{
	// Without a shared collection the list goes into this local one; the returned pointer keeps it
	// alive.
	MergedLists_t dOwn;
	MergedLists_t & dKnown = tArgs.m_pMerged ? *tArgs.m_pMerged : dOwn;
	for ( const std::shared_ptr<MergedList_c> & pList : dKnown )
		if ( pList->Serves ( tNode, tArgs.m_bReadsHits ) )
			return pList;
	return dKnown.emplace_back ( std::make_shared<MergedList_c> ( tNode, tArgs ) );
}

ExtPayload_c::ExtPayload_c ( const XQNode_t & tNode, const TreeArgs_t & tArgs )
	: ExtLeaf_c ( tArgs.m_tSetup ), m_pList ( FindList ( tNode, tArgs ) ), m_tWord ( tNode.m_dWords[0] )
{
	m_iAtomPos = m_tWord.m_iAtomPos;
	// Negative means not yet set, which SetQwordsIDF checks.
	m_fIDF = -1.0f;
}

void ExtPayload_c::Reset ( const IVexQwordSetup & tSetup )
{
	// Keeps the address of the set-up, which must live until the next GetDocs. Nodes sharing the
	// list must all be reset before one of them reads, or it is read again under that one.
	m_pList->Reset ( tSetup );
	m_iNext = m_iNextHit = 0;
}

void ExtPayload_c::HintDocid ( uint64_t uMinID )
{
	const vex::Vector_T<ExtPayloadDoc_t> & dFound = m_pList->GetDocs ();
	// Starts at m_iNext, so a smaller id never leads back. With documents 3, 8, 12 and a hint of
	// 9, the next one is 12.
	const ExtPayloadDoc_t * pNext = std::lower_bound ( dFound.begin () + m_iNext, dFound.end (), uMinID,
		[] ( const ExtPayloadDoc_t & tDoc, uint64_t uDocid ) { return tDoc.m_uDocid < uDocid; } );
	m_iNext = pNext - dFound.begin ();
}

VecTraits_T<const ExtDoc_t> ExtPayload_c::ReadChunk ( int iWanted )
{
	const vex::Vector_T<ExtPayloadDoc_t> & dFound = m_pList->GetDocs ();
	const vex::Vector_T<ExtPayloadEntry_t> & dEntries = m_pList->GetEntries ();
	if ( m_iNext >= dFound.GetLength () || m_tLimits.MustStop () )
		return ReturnChunk ( 0 );
	// hits of the last chunk that nobody wanted
	while ( m_iNextHit < dEntries.GetLength () && dEntries[m_iNextHit].m_uDocid < dFound[m_iNext].m_uDocid )
		m_iNextHit++;
	int iDocs = 0;
	for ( ; iDocs < iWanted && m_iNext < dFound.GetLength (); m_iNext++ )
		m_dDocs[iDocs++] = MakeDoc ( dFound[m_iNext] );
	return ReturnChunk ( iDocs );
}

VecTraits_T<const ExtDoc_t> ExtPayload_c::FindDocs ( VecTraits_T<const ExtDoc_t> dDocs )
{
	const vex::Vector_T<ExtPayloadDoc_t> & dFound = m_pList->GetDocs ();
	int iDocs = 0;
	for ( const ExtDoc_t & tDoc : dDocs )
	{
		// m_iNext stays on a match instead of passing it. With 3, 8, 12 in the list and 5, 8, 9
		// asked for, 5 leads to 8, 8 matches, and 9 leads to 12, which is not returned.
		if ( m_iNext < dFound.GetLength () && dFound[m_iNext].m_uDocid < tDoc.m_uDocid )
			HintDocid ( tDoc.m_uDocid );
		if ( m_iNext == dFound.GetLength () )
			break;
		if ( dFound[m_iNext].m_uDocid == tDoc.m_uDocid )
			m_dDocs[iDocs++] = MakeDoc ( dFound[m_iNext] );
	}
	return ReturnChunk ( iDocs );
}

void ExtPayload_c::ReadPlaces ( const ExtDoc_t & tDoc, vex::Vector_T<uint32_t> & dPlaces )
{
	const vex::Vector_T<ExtPayloadEntry_t> & dEntries = m_pList->GetEntries ();
	// Hits are handed out once: a second call for the same document adds nothing.
	while ( m_iNextHit < dEntries.GetLength () && dEntries[m_iNextHit].m_uDocid < tDoc.m_uDocid )
		m_iNextHit++;
	for ( ; m_iNextHit < dEntries.GetLength () && dEntries[m_iNextHit].m_uDocid == tDoc.m_uDocid; m_iNextHit++ )
		dPlaces.Add ( dEntries[m_iNextHit].m_uHitpos );
}

const ExtHit_t * ExtPayload_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	if ( !pDocs )
		return nullptr;
	const vex::Vector_T<ExtPayloadEntry_t> & dEntries = m_pList->GetEntries ();
	int iHits = 0;
	for ( ; iHits < m_iMaxChunk && m_iNextHit < dEntries.GetLength (); m_iNextHit++ )
	{
		const ExtPayloadEntry_t & tEntry = dEntries[m_iNextHit];
		// Walks both lists in step; hits of documents not asked for are skipped. At DOCID_MAX the
		// hit is not consumed and stays for the next chunk of documents. When the chunk of hits is
		// full, the next call goes on from m_iNextHit.
		while ( pDocs->m_uDocid < tEntry.m_uDocid )
			pDocs++;
		if ( pDocs->m_uDocid == DOCID_MAX )
			break;
		if ( pDocs->m_uDocid == tEntry.m_uDocid )
			m_dHits[iHits++] = { tEntry.m_uDocid, tEntry.m_uHitpos, uint16_t ( m_iAtomPos ), 0, 1, 1, 1, 0 };
	}
	return ReturnHitsChunk ( iHits );
}

int ExtPayload_c::GetQwords ( ExtQwordsHash_t & hQwords )
{
	ExtQword_t tQword;
	tQword.m_sWord = m_tWord.m_sWord;
	tQword.m_sDictWord = m_pList->GetWord ().m_sText;
	tQword.m_iDocs = m_pList->GetDocsCount ();
	tQword.m_iHits = m_pList->GetHitsCount ();
	tQword.m_fBoost = m_tWord.m_fBoost;
	tQword.m_iQueryPos = m_iAtomPos;
	tQword.m_bExpanded = true;
	tQword.m_bExcluded = m_tWord.m_bExcluded;
	// as for single words, the first one that counts takes the place of an excluded one
	ExtQword_t * pKnown = hQwords ( m_tWord.m_sWord );
	if ( !pKnown )
		hQwords.Add ( tQword, m_tWord.m_sWord );
	else if ( pKnown->m_bExcluded && !m_tWord.m_bExcluded )
		*pKnown = tQword;
	else if ( !m_tWord.m_bExcluded )
		pKnown->AddPlace ( m_iAtomPos, m_tWord.m_fBoost );
	// An excluded word reports -1, like one without a place.
	return m_tWord.m_bExcluded || m_iAtomPos < 0 ? -1 : m_iAtomPos;
}

void ExtPayload_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	if ( m_fIDF < 0.0f )
		if ( const ExtQword_t * pQword = hQwords ( m_tWord.m_sWord ) )
			m_fIDF = pQword->m_fIDF;
}

void ExtPayload_c::GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const
{
	if ( m_tWord.m_bExcluded )
		return;
	// Pairs the place under which the hash knows the word with that of this node: known at 2 and
	// repeated here at 5, it adds 2 and 5.
	if ( const ExtQword_t * pQword = hQwords ( m_tWord.m_sWord ) )
		dTerms.Add ( { uint16_t ( pQword->m_iQueryPos ), uint16_t ( m_iAtomPos ) } );
}
