/*
 * Finds operands of a query node that differ only in where they stand in the query, and reads such
 * an operand once for all its places. vexFindEqualOperands() puts the children into groups, each
 * with the distances of its members from the first. ExtRepeated_c leaves the choice of documents
 * to ExtAnd_c but takes hits from its left child alone: FindHits() gathers those of one document
 * and RepeatHits() hands them out once per distance, with the query position moved. Hits are asked
 * for after the chunk of documents that they belong to.
 */
#include "match/repeated_node.h"

#include "base/checksum.h"
#include "match/operand_reader.h"
#include "query/fulltext/query_tree.h"

#include <algorithm>
#include <climits>
#include <string_view>
#include <unordered_map>

namespace
{
/// Where in a query the words of an operand stand.
struct Places_t
{
	// Start values that the first word replaces, whatever its place.
	int m_iFirst = INT_MAX;
	int m_iLast = INT_MIN;

	/// False for what may hand out hits in another order than by their places in the document, then in the query.
	bool Add ( const XQNode_t & tNode )
	{
		// what a batch keeps for other queries is read once anyway
		if ( tNode.m_iCounter || tNode.m_dSpec.m_iZoneSpan )
			return false;
		if ( tNode.m_dWords.GetLength () == 1 )
		{
			m_iFirst = std::min ( m_iFirst, tNode.m_dWords[0].m_iAtomPos );
			m_iLast = std::max ( m_iLast, tNode.m_dWords[0].m_iAtomPos );
			return true;
		}
		// A leaf of several words has no children and is refused here too. After a refusal the
		// places may be half filled and must not be used.
		return !tNode.m_dChildren.IsEmpty () && ( tNode.GetOp () == VEX_QUERY_AND || tNode.GetOp () == VEX_QUERY_OR ) &&
			   std::all_of ( tNode.m_dChildren.begin (), tNode.m_dChildren.end (),
				   [this] ( const XQNode_t * pChild ) { return Add ( *pChild ); } );
	}
};
} // namespace

static bool IsSame ( const XQKeyword_t & a, const XQKeyword_t & b, int iDistance )
{
	if ( !a.m_pPayload || !b.m_pPayload )
		return vexIsSameWord ( a, b, iDistance );
	// each place of a wildcard has merged the same words for itself
	XQKeyword_t tWord = b;
	// With the same payload on both sides only the rest of the words can differ. The change is
	// made to a copy, so the query tree stays as it is.
	tWord.m_pPayload = a.m_pPayload;
	return vexIsSameWord ( a, tWord, iDistance );
}

static bool IsSame ( const XQNode_t & a, const XQNode_t & b, int iDistance )
{
	// The distance goes down unchanged, so all words must have moved by the same amount. Lists are
	// compared in order and by length: a|b is not the same as b|a.
	return a.GetOp () == b.GetOp () && a.m_bNotWeighted == b.m_bNotWeighted && a.m_dSpec == b.m_dSpec &&
		   std::equal ( a.m_dWords.begin (), a.m_dWords.end (), b.m_dWords.begin (), b.m_dWords.end (),
			   [=] ( const XQKeyword_t & tLeft, const XQKeyword_t & tRight )
			   { return IsSame ( tLeft, tRight, iDistance ); } ) &&
		   std::equal ( a.m_dChildren.begin (), a.m_dChildren.end (), b.m_dChildren.begin (), b.m_dChildren.end (),
			   [=] ( const XQNode_t * pLeft, const XQNode_t * pRight )
			   { return IsSame ( *pLeft, *pRight, iDistance ); } );
}

/// A wildcard itself, where it merged words.
static std::string_view GetLastWord ( const XQNode_t & tNode )
{
	// Only for a tree that Places_t::Add() accepted: there each leaf has exactly one word. The
	// view points into the tree, which has to outlive it.
	const XQNode_t * pNode = &tNode;
	while ( !pNode->m_dChildren.IsEmpty () )
		pNode = pNode->m_dChildren.Last ();
	return pNode->m_dWords[0].m_sWord.View ();
}

std::vector<EqualOperands_t> vexFindEqualOperands ( const XQNode_t & tNode )
{
	struct Known_t
	{
		// An index, as dFound may move its elements when it grows.
		size_t m_uFound;
		Places_t m_tPlaces;
	};
	std::unordered_multimap<std::string_view, Known_t> hKnown; // the first of each kind, by its last word
	std::vector<EqualOperands_t> dFound;
	for ( int i = 0; i < int ( tNode.m_dChildren.GetLength () ); i++ )
	{
		const XQNode_t & tOperand = *tNode.m_dChildren[i];
		Places_t tPlaces;
		// plain words have faster nodes
		const bool bPlain = !tOperand.m_dWords.IsEmpty () && !tOperand.m_dWords[0].m_pPayload;
		if ( !bPlain && tPlaces.Add ( tOperand ) )
		{
			// The last word only narrows the search; IsSame() decides.
			const std::string_view sLast = GetLastWord ( tOperand );
			const auto [tFirst, tEnd] = hKnown.equal_range ( sLast );
			const auto tSame = std::find_if ( tFirst, tEnd,
				[&] ( const auto & tEntry )
				{
					const Known_t & tKnown = tEntry.second;
					const EqualOperands_t & tEqual = dFound[tKnown.m_uFound];
					const int iDistance = tPlaces.m_iFirst - tKnown.m_tPlaces.m_iFirst;
					// The new operand must begin behind the latest member of the group. If the
					// first covers places 1 to 2 and a copy stands at distance 3, that is at 4 to
					// 5, the next may begin at 6. Thus the copies of RepeatHits() come in
					// ascending query positions.
					return tKnown.m_tPlaces.m_iLast + tEqual.m_dDistances.back () < tPlaces.m_iFirst &&
						   IsSame ( *tNode.m_dChildren[tEqual.m_dOperands[0]], tOperand, iDistance );
				} );
			if ( tSame != tEnd )
			{
				EqualOperands_t & tEqual = dFound[tSame->second.m_uFound];
				tEqual.m_dOperands.push_back ( i );
				tEqual.m_dDistances.push_back ( tPlaces.m_iFirst - tSame->second.m_tPlaces.m_iFirst );
				continue;
			}
			// dFound.size() is the index of the group that is added just below.
			hKnown.insert ( { sLast, { dFound.size (), tPlaces } } );
		}
		// An operand that equals no earlier one, or cannot be compared, begins its own group at
		// distance 0. So each child is in exactly one group.
		dFound.push_back ( { { i }, { 0 } } );
	}
	return dFound;
}

void ExtRepeated_c::Reset ( const IVexQwordSetup & tSetup )
{
	ExtAnd_c::Reset ( tSetup );
	m_tHitDoc = {};
}

const ExtDoc_t * ExtRepeated_c::GetDocsChunk ()
{
	// The place reached in the hits belongs to the old chunk of documents, which is about to be
	// replaced.
	m_tHitDoc = {};
	return ExtAnd_c::GetDocsChunk ();
}

void ExtRepeated_c::FindHits ( int iDoc )
{
	m_dFound.clear ();
	m_uPlace = m_uHit = m_uOperand = 0;
	// A list of one document, closed by DOCID_MAX as the end mark.
	ExtDoc_t dWanted[2];
	dWanted[0].m_uDocid = m_dDocs[iDoc].m_uDocid;
	dWanted[1].m_uDocid = DOCID_MAX;
	// All hits of the document are kept, since RepeatHits() goes over those of each place several
	// times.
	while ( const ExtHit_t * pHit = m_pLeft->GetHitsChunk ( dWanted ) )
		for ( ; pHit->m_uDocid != DOCID_MAX; pHit++ )
			m_dFound.push_back ( *pHit );
}

bool ExtRepeated_c::RepeatHits ( int & iHits )
{
	while ( m_uPlace < m_dFound.size () )
	{
		// Hits at the same place are repeated as a group before the next place, which keeps places
		// ascending. Places 5 and 9 for query position 1, with distances 0 and 3, come out as 5/1,
		// 5/4, 9/1, 9/4.
		size_t uEnd = m_uPlace + 1;
		while ( uEnd < m_dFound.size () && HitWithField ( m_dFound[uEnd] ) == HitWithField ( m_dFound[m_uPlace] ) )
			uEnd++;
		// The loops set no start values, so that a call after a full chunk goes on at the very hit
		// where the last one stopped.
		for ( ; m_uOperand < m_dDistances.size (); m_uOperand++, m_uHit = m_uPlace )
			for ( ; m_uHit < uEnd; m_uHit++ )
			{
				// False means that the chunk is full and hits are left; the members keep the
				// place.
				if ( iHits == m_iMaxChunk )
					return false;
				ExtHit_t & tHit = m_dHits[iHits++] = m_dFound[m_uHit];
				tHit.m_uQuerypos = uint16_t ( tHit.m_uQuerypos + m_dDistances[m_uOperand] );
			}
		m_uPlace = m_uHit = uEnd;
		m_uOperand = 0;
	}
	return true;
}

const ExtHit_t * ExtRepeated_c::GetHitsChunk ( const ExtDoc_t * pDocs )
{
	return ReadHitsChunk (
		pDocs, m_tHitDoc, [this] ( int iDoc ) { FindHits ( iDoc ); },
		[this] ( uint64_t, int & iHits ) { return RepeatHits ( iHits ); } );
}

void ExtRepeated_c::SetQwordsIDF ( const ExtQwordsHash_t & hQwords )
{
	m_pLeft->SetQwordsIDF ( hQwords );
	ExtQwordsHash_t hRepeated = hQwords;
	// The left child counts for one place and the right one for the others: with three distances
	// the right gets twice the IDF. There must be at least one distance, or the subtraction wraps.
	// The caller's table is not changed.
	for ( auto & tEntry : hRepeated )
		tEntry.m_tValue.m_fIDF *= float ( m_dDistances.size () - 1 );
	m_pRight->SetQwordsIDF ( hRepeated );
}

void ExtRepeated_c::GetTerms ( const ExtQwordsHash_t & hQwords, vex::Vector_T<TermPos_t> & dTerms ) const
{
	vex::Vector_T<TermPos_t> dFirst;
	m_pLeft->GetTerms ( hQwords, dFirst );
	// Going by distance first keeps each copy together: atom positions 1 and 2 with distances 0
	// and 3 give 1, 2, 4, 5.
	for ( int iDistance : m_dDistances )
		for ( const TermPos_t & tTerm : dFirst )
			dTerms.Add ( { tTerm.m_uQueryPos, uint16_t ( tTerm.m_uAtomPos + iDistance ) } );
}

uint64_t ExtRepeated_c::GetWordID () const
{
	// The distances are part of the number, so that the same operand repeated at other places is
	// told apart.
	return vexFNV64 ( m_dDistances.data (), int ( m_dDistances.size () * sizeof ( int ) ), m_pLeft->GetWordID () );
}
