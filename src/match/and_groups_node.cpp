/*
 * Intersects groups of words by asking about documents instead of reading all lists. GetDocsChunk
 * takes documents from the rarest group, passes them through the other groups in the order of
 * rarity, and then adds up fields and weights in the order of the query. What is left of the
 * rarest group's chunk waits in m_dNamed for the next call, so Reset and HintDocid have to treat
 * it too. Hits are gathered afterwards, for documents that are still in m_dDocs.
 */
#include "match/and_groups_node.h"

#include "match/posting_reader.h"
#include "match/term_nodes.h"

#include <algorithm>

ExtAndGroups_c * ExtAndGroups_c::Create ( const ExtOperands_t & dOperands, const TreeArgs_t & tArgs )
{
	if ( !m_bEnabled || dOperands.GetLength () < 2 || dOperands.GetLength () >= VEX_MANY_OPERANDS ||
		 tArgs.m_tSetup.m_pLimits->IsPredicted () )
		return nullptr;
	std::vector<Group_t> dGroups;
	for ( ExtNode_i * pOperand : dOperands )
		if ( !pOperand->AddWords ( dGroups.emplace_back ().m_dWords ) )
			return nullptr;
	if ( !IsFaster ( dGroups ) )
		return nullptr;
	// Ownership passes here, after the last test that can fail. Whenever null is returned, the
	// operands still belong to the caller.
	for ( size_t i = 0; i < dGroups.size (); i++ )
		dGroups[i].m_pNode.reset ( dOperands[int64_t ( i )] );
	return new ExtAndGroups_c ( std::move ( dGroups ), tArgs );
}

// A document counts once for each word that it has, so this is the number of entries to read
// rather than of different documents.
int64_t ExtAndGroups_c::Group_t::CountPostings () const
{
	int64_t iPostings = 0;
	for ( ExtLeaf_c * pWord : m_dWords )
		iPostings += pWord->GetDocsCount ();
	return iPostings;
}

/// Words are asked about each document of the rarest group. Four questions take as long as the chain takes for one
/// document of the others: so it was with 2 to 500 words in a group, rare ones and those of most documents.
bool ExtAndGroups_c::IsFaster ( const std::vector<Group_t> & dGroups )
{
	constexpr int64_t QUESTIONS_FOR_DOC = 4;
	int64_t iWords = 0;
	int64_t iRarest = INT64_MAX;
	int64_t iPostings = 0;
	for ( const Group_t & tGroup : dGroups )
	{
		const int64_t iOwn = tGroup.CountPostings ();
		iWords += int64_t ( tGroup.m_dWords.size () );
		iRarest = std::min ( iRarest, iOwn );
		iPostings += iOwn;
	}
	// With 10 postings for one word and 1000 for five others, 10 * 6 = 60 is at most 1000 * 4, and
	// the groups are used. With 100 and 120 postings of five words each, 100 * 10 is more than 120
	// * 4, and the chain stays.
	return iWords <= UINT16_MAX && iRarest * iWords <= ( iPostings - iRarest ) * QUESTIONS_FOR_DOC;
}

ExtAndGroups_c::ExtAndGroups_c ( std::vector<Group_t> dGroups, const TreeArgs_t & tArgs )
	: ExtOperator_c ( tArgs.m_tSetup ), m_dGroups ( std::move ( dGroups ) )
{
	m_iAtomPos = m_dGroups[0].m_pNode->m_iAtomPos;
	for ( Group_t & tGroup : m_dGroups )
	{
		m_iAtomPos = vexJoinAtomPos ( *this, *tGroup.m_pNode );
		// A group of one word needs no list of its own, because FindDocs then returns what the
		// word itself found.
		if ( tGroup.m_dWords.size () > 1 )
			tGroup.m_dJoined.reset ( new ExtDoc_t[MAX_CHUNK] );
		// Points into m_dGroups, which must not grow or be reordered from now on.
		m_dByRarity.push_back ( &tGroup );
	}
	SortByRarity ();
}

void ExtAndGroups_c::SortByRarity ()
{
	std::ranges::stable_sort ( m_dByRarity, {}, &Group_t::CountPostings );
}

void ExtAndGroups_c::Reset ( const IVexQwordSetup & tSetup )
{
	for ( Group_t & tGroup : m_dGroups )
		tGroup.m_pNode->Reset ( tSetup );
	// The counts belong to the setup, so the order is found again, after all words have moved to
	// the new one.
	SortByRarity ();
	m_dNamed = {};
	m_dDocs[0].m_uDocid = DOCID_MAX;
	m_tHitDoc = {};
}

void ExtAndGroups_c::HintDocid ( uint64_t uMinID )
{
	NoteHint ( uMinID );
	if ( !m_dNamed.IsEmpty () )
	{
		// Documents that are already named come first. While one of them remains, the rarest group
		// is not told, as it need not read on yet.
		const ExtDoc_t * pNext = vexSkipFar ( m_dNamed.begin (), m_dNamed.end (), uMinID );
		m_dNamed = { pNext, m_dNamed.end () - pNext };
	}
	if ( m_dNamed.IsEmpty () )
		m_dByRarity[0]->m_pNode->HintDocid ( uMinID );
}

/// False at the end.
bool ExtAndGroups_c::NameDocs ()
{
	const ExtDoc_t * pDocs = m_dByRarity[0]->m_pNode->GetDocsChunk ();
	int64_t iDocs = 0;
	while ( pDocs && pDocs[iDocs].m_uDocid != DOCID_MAX )
		iDocs++;
	// The list stays in the memory of the rarest group's node, so the next chunk may be asked for
	// only when this one is used up.
	m_dNamed = { pDocs, iDocs };
	return pDocs;
}

/// Adds what was found of documents to them. Either list may have others, too.
static void AddFound ( VecTraits_T<const ExtDoc_t> dFound, VecTraits_T<ExtDoc_t> dDocs )
{
	// Both lists ascend by document, so one pass is enough. With 3, 7 and 9 found and 3 and 9 in
	// the list, 7 is passed over.
	ExtDoc_t * pDoc = dDocs.Begin ();
	for ( const ExtDoc_t & tFound : dFound )
	{
		while ( pDoc < dDocs.end () && pDoc->m_uDocid < tFound.m_uDocid )
			pDoc++;
		if ( pDoc == dDocs.end () )
			break;
		if ( pDoc->m_uDocid != tFound.m_uDocid )
			continue;
		pDoc->m_uDocFields |= tFound.m_uDocFields;
		pDoc->m_fTFIDF += tFound.m_fTFIDF;
	}
}

/// Those that have any of the group's words.
ExtAndGroups_c::Docs_t ExtAndGroups_c::FindDocs ( Group_t & tGroup, Docs_t dDocs )
{
	if ( tGroup.m_dWords.size () == 1 )
		return tGroup.m_dWords[0]->FindDocs ( dDocs );
	const VecTraits_T<ExtDoc_t> dJoined = { tGroup.m_dJoined.get (), vexCopyIds ( dDocs, tGroup.m_dJoined.get () ) };
	// Each word is asked about all the documents, even those that another word has, because it
	// adds its own fields and weight. Documents that no word has keep an empty field mask and are
	// removed below.
	for ( ExtLeaf_c * pWord : tGroup.m_dWords )
		AddFound ( pWord->FindDocs ( dDocs ), dJoined );
	const ExtDoc_t * pEnd = std::remove_if (
		dJoined.begin (), dJoined.end (), [] ( const ExtDoc_t & tDoc ) { return !tDoc.m_uDocFields; } );
	return { dJoined.begin (), pEnd - dJoined.begin () };
}

const ExtDoc_t * ExtAndGroups_c::GetDocsChunk ()
{
	m_tHitDoc = {};
	int iDocs = 0;
	while ( !iDocs && ( !m_dNamed.IsEmpty () || NameDocs () ) )
	{
		const int64_t iLooks = std::min<int64_t> ( TakeLooks (), m_dNamed.GetLength () );
		Docs_t dFound = { m_dNamed.begin (), iLooks };
		// Taken off before the others are asked, so that the next round begins behind these
		// documents even if none of them matches.
		m_dNamed = { m_dNamed.begin () + iLooks, m_dNamed.GetLength () - iLooks };
		m_dByRarity[0]->m_dFound = dFound;
		// Stops as soon as no document is left. The groups behind that keep their older m_dFound,
		// which is not added up then, since iDocs is 0.
		for ( size_t i = 1; i < m_dByRarity.size () && !dFound.IsEmpty (); i++ )
			dFound = m_dByRarity[i]->m_dFound = FindDocs ( *m_dByRarity[i], dFound );
		// An earlier group may have found more than what remains. If the rarest names 3, 7 and 9,
		// the next has 3 and 9 and the last has 9, then 9 alone gets the weights of all three.
		iDocs = vexCopyIds ( dFound, m_dDocs );
		if ( iDocs )
			for ( const Group_t & tGroup : m_dGroups )
				AddFound ( tGroup.m_dFound, { m_dDocs, iDocs } );
	}
	return ReturnDocsChunk ( iDocs );
}

void ExtAndGroups_c::OpenHits ( int iDoc )
{
	m_tHits.Start ();
	for ( const Group_t & tGroup : m_dGroups )
		for ( ExtLeaf_c * pWord : tGroup.m_dWords )
			m_tHits.Add ( pWord->FindPlaces ( m_dDocs[iDoc].m_uDocid ), pWord->m_iAtomPos );
	m_tHits.Merge ();
}

const ExtHit_t * ExtAndGroups_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	return ReadHitsChunk (
		pDocs, m_tHitDoc, [this] ( int iDoc ) { OpenHits ( iDoc ); },
		[this] ( uint64_t uDocid, int & iHits ) { return m_tHits.Read ( uDocid, m_dHits, iHits, m_iMaxChunk ); } );
}
