/*
 * Finds documents with enough words of a query by counting, without reading places. Create() makes
 * a group for each distinct word and folds repeated words into it; GetDocsChunk() merges the
 * groups' documents by ascending id and keeps what reaches the threshold. OpenHits() looks up
 * places afterwards in the chunks that the groups read last, so these must not be replaced while
 * documents found in them are still to be returned.
 */
#include "match/quorum_groups_node.h"

#include "match/quorum_node.h"
#include "match/ranker.h"

#include <algorithm>
#include <typeinfo>

// An empty chunk that all groups share. While m_bEnd is unset, it means that the next chunk is
// still to be read.
static constexpr ExtDoc_t NO_DOCS = { DOCID_MAX, nullptr, 0, 0, 0.0f };

ExtQuorumGroups_c * ExtQuorumGroups_c::Create (
	const ExtOperands_t & dOperands, const TreeArgs_t & tArgs, int iThreshold )
{
	if ( !m_bEnabled || tArgs.m_tSetup.m_pLimits->IsPredicted () )
		return nullptr;
	std::vector<Group_t> dGroups;
	std::vector<ExtNode_i *> dNodes; // of the groups
	std::vector<ExtNode_i *> dRepeated;
	for ( ExtNode_i * pOperand : dOperands )
	{
		const auto tSame = std::ranges::find ( dNodes, pOperand->GetWordID (), &ExtNode_i::GetWordID );
		if ( tSame == dNodes.end () )
		{
			dNodes.push_back ( pOperand );
			std::vector<ExtLeaf_c *> & dWords = dGroups.emplace_back ().m_dWords;
			if ( !pOperand->AddWords ( dWords ) || std::ranges::any_of ( dWords, [pOperand] ( const ExtLeaf_c * pWord )
													   { return pWord->m_iAtomPos != pOperand->m_iAtomPos; } ) )
				return nullptr;
			continue;
		}
		const ExtNode_i & tFirst = **tSame;
		// How often a document has a repeated word is told from its weight, which takes a plain
		// term that counts in all fields.
		if ( typeid ( tFirst ) != typeid ( ExtTerm_c ) || !static_cast<const ExtTerm_c &> ( tFirst ).IsInAllFields () ||
			 !ExtQuorum_c::HaveSameTexts ( tFirst, *pOperand ) )
			return nullptr;
		// For "cat dog cat" at positions 1, 2 and 3, the group of the first cat gets the distance
		// 2.
		dGroups[size_t ( tSame - dNodes.begin () )].m_dRepeats.Add ( pOperand->m_iAtomPos - ( *tSame )->m_iAtomPos );
		dRepeated.push_back ( pOperand );
	}
	// Ownership moves here, after the last check, so a null returned above leaves the operands
	// with the caller.
	for ( size_t i = 0; i < dNodes.size (); i++ )
		dGroups[i].m_pNode.reset ( dNodes[i] );
	for ( ExtNode_i * pNode : dRepeated )
		delete pNode;
	return new ExtQuorumGroups_c ( std::move ( dGroups ), tArgs, iThreshold );
}

ExtQuorumGroups_c::ExtQuorumGroups_c ( std::vector<Group_t> dGroups, const TreeArgs_t & tArgs, int iThreshold )
	: ExtOperator_c ( tArgs.m_tSetup ), m_dGroups ( std::move ( dGroups ) ), m_iThreshold ( iThreshold )
{
	m_iAtomPos = m_dGroups[0].m_pNode->m_iAtomPos;
	std::ranges::stable_sort ( m_dGroups, {}, [] ( const Group_t & tGroup ) { return tGroup.m_pNode->m_iAtomPos; } );
	for ( Group_t & tGroup : m_dGroups )
		tGroup.m_pDoc = &NO_DOCS;
	TellPlaces ();
}

void ExtQuorumGroups_c::Reset ( const IVexQwordSetup & tSetup )
{
	for ( Group_t & tGroup : m_dGroups )
	{
		tGroup.m_pNode->Reset ( tSetup );
		tGroup.m_pDoc = &NO_DOCS;
		tGroup.m_bEnd = false;
	}
	m_dDocs[0].m_uDocid = DOCID_MAX;
	m_tHitDoc = {};
}

void ExtQuorumGroups_c::HintDocid ( uint64_t uMinID )
{
	NoteHint ( uMinID );
	for ( Group_t & tGroup : m_dGroups )
	{
		while ( tGroup.m_pDoc->m_uDocid < uMinID )
			tGroup.m_pDoc++;
		// A node hears of the hint once its chunk has nothing left at or above uMinID; until then
		// the chunk is still being read.
		if ( tGroup.m_pDoc->m_uDocid == DOCID_MAX && !tGroup.m_bEnd )
			tGroup.m_pNode->HintDocid ( uMinID );
	}
}

void ExtQuorumGroups_c::TellPlaces ()
{
	for ( Group_t & tGroup : m_dGroups )
		if ( !tGroup.m_dRepeats.IsEmpty () )
			tGroup.m_fWeight = static_cast<ExtTerm_c &> ( *tGroup.m_pNode ).TellPlaces ();
}

void ExtQuorumGroups_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	ExtOperator_c::SetQwordsIDF ( hQwords );
	// Must follow the call above, which gives the words their real weights and so would hide the
	// number of places.
	TellPlaces ();
}

inline int ExtQuorumGroups_c::Group_t::Count () const
{
	// At an IDF of 1 the weight grows with the number of places. With one repeat, a weight above
	// that of one place gives 2, and counting ends there, however many more places there are.
	int iPlaces = 1;
	while ( iPlaces <= m_dRepeats.GetLength () && m_pDoc->m_fTFIDF > vexTermWeight ( iPlaces, 1.0f ) )
		iPlaces++;
	return iPlaces;
}

const ExtDoc_t * ExtQuorumGroups_c::GetDocsChunk ()
{
	m_tHitDoc = {};
	const int iWanted = std::min ( TakeLooks (), m_iMaxChunk );
	int iDocs = 0;
	while ( iDocs < iWanted )
	{
		uint64_t uDocid = DOCID_MAX;
		for ( Group_t & tGroup : m_dGroups )
		{
			if ( tGroup.m_pDoc->m_uDocid == DOCID_MAX && !tGroup.m_bEnd )
			{
				if ( iDocs )
					return ReturnDocsChunk ( iDocs ); // somebody may ask for places in its last chunk
				const ExtDoc_t * pDocs = tGroup.m_pNode->GetDocsChunk ();
				tGroup.m_bEnd = !pDocs;
				tGroup.m_pDoc = pDocs ? pDocs : &NO_DOCS;
			}
			uDocid = std::min ( uDocid, tGroup.m_pDoc->m_uDocid );
		}
		if ( uDocid == DOCID_MAX )
			break;

		// Adding to -0.0f keeps the first weight to the last bit, even -0.0f, which 0.0f would
		// turn into 0.0f. If the document misses the threshold, the next one overwrites this slot.
		ExtDoc_t & tDoc = m_dDocs[iDocs] = { uDocid, nullptr, 0, 0, -0.0f };
		int iFound = 0;
		for ( Group_t & tGroup : m_dGroups )
			if ( tGroup.m_pDoc->m_uDocid == uDocid )
			{
				tDoc.m_uDocFields |= tGroup.m_pDoc->m_uDocFields;
				tDoc.m_fTFIDF += tGroup.m_pDoc->m_fTFIDF * tGroup.m_fWeight;
				const int iPlaces = tGroup.Count ();
				iFound += iPlaces;
				if ( m_pFieldSums )
					tDoc.m_uHitlistOffset += m_pFieldSums->Get ( tGroup.m_pDoc->m_uDocFields ) * uint64_t ( iPlaces );
				tGroup.m_pDoc++;
			}
		iDocs += iFound >= m_iThreshold;
	}
	return ReturnDocsChunk ( iDocs );
}

void ExtQuorumGroups_c::OpenHits ( int iDoc )
{
	m_tHits.Start ();
	for ( const Group_t & tGroup : m_dGroups )
		for ( ExtLeaf_c * pWord : tGroup.m_dWords )
		{
			const VecTraits_T<const uint32_t> dPlaces = pWord->FindPlaces ( m_dDocs[iDoc].m_uDocid );
			m_tHits.Add ( dPlaces, pWord->m_iAtomPos );
			// The same places are entered again for each further position that the word has in the
			// query.
			for ( int iDistance : tGroup.m_dRepeats )
				m_tHits.Add ( dPlaces, pWord->m_iAtomPos + iDistance );
		}
	m_tHits.Merge ();
}

const ExtHit_t * ExtQuorumGroups_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	return ReadHitsChunk (
		pDocs, m_tHitDoc, [this] ( int iDoc ) { OpenHits ( iDoc ); },
		[this] ( uint64_t uDocid, int & iHits ) { return m_tHits.Read ( uDocid, m_dHits, iHits, m_iMaxChunk ); } );
}
