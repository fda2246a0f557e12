/*
 * Merges the operands' documents by ascending id, keeps those with enough words and collects their
 * hits. The constructor folds repeated words into one operand with a count. FindNext() handles one
 * id a call: it judges by the counts, then by the places, and finally moves the operands on. Hits
 * enter m_dFound before their document is added and are taken back when it fails.
 */
#include "match/quorum_node.h"

#include "query/fulltext/query_tree.h"

#include <algorithm>
#include <cmath>

int ExtQuorum_c::GetThreshold ( const XQNode_t & tNode, int iWords )
{
	if ( !tNode.m_bPercentOp )
		return tNode.m_iOpArg;
	// Rounds to the nearest number: 60 percent of 4 words is 2.4 and needs 2, 70 percent is 2.8
	// and needs 3.
	return int ( floorf ( float ( tNode.m_iOpArg ) * 0.01f * float ( iWords ) + 0.5f ) );
}

bool ExtQuorum_c::HaveSameTexts ( const ExtNode_i & tFirst, ExtNode_i & tLater )
{
	ExtQwordsHash_t hTexts;
	tLater.GetQwords ( hTexts );
	vex::Vector_T<TermPos_t> dFirst;
	vex::Vector_T<TermPos_t> dLater;
	tFirst.GetTerms ( hTexts, dFirst );
	tLater.GetTerms ( hTexts, dLater );
	return dFirst.GetLength () == dLater.GetLength ();
}

// The threshold is taken from all operands, repeated ones included, and is at least 1: 10 percent
// of 3 words would round to 0, and FindNext() would not end when the operands run out.
ExtQuorum_c::ExtQuorum_c ( const ExtOperands_t & dOperands, const XQNode_t & tNode, const TreeArgs_t & tArgs )
	: ExtCollecting_c ( tArgs.m_tSetup ),
	  m_iThreshold ( std::max ( GetThreshold ( tNode, int ( dOperands.GetLength () ) ), 1 ) )
{
	struct Distinct_t
	{
		ExtNode_i * m_pNode;
		uint64_t m_uWordID;
		int m_iCount = 1;
		vex::Vector_T<int> m_dRepeats = {};
	};
	vex::Vector_T<Distinct_t> dDistinct;
	for ( ExtNode_i * pOperand : dOperands )
	{
		const uint64_t uWordID = pOperand->GetWordID ();
		Distinct_t * pSame = std::find_if ( dDistinct.begin (), dDistinct.end (),
			[uWordID] ( const Distinct_t & tOther ) { return tOther.m_uWordID == uWordID; } );
		if ( pSame == dDistinct.end () )
		{
			dDistinct.Add ( { pOperand, uWordID } );
			continue;
		}
		// The count grows in any case; a further position is noted only when the spelling is the
		// same.
		pSame->m_iCount++;
		if ( HaveSameTexts ( *pSame->m_pNode, *pOperand ) )
			pSame->m_dRepeats.Add ( pOperand->m_iAtomPos - pSame->m_pNode->m_iAtomPos );
		delete pOperand;
	}
	m_iAtomPos = dDistinct.IsEmpty () ? 0 : dDistinct[0].m_pNode->m_iAtomPos;
	std::stable_sort ( dDistinct.begin (), dDistinct.end (),
		[] ( const Distinct_t & a, const Distinct_t & b ) { return a.m_pNode->m_iAtomPos < b.m_pNode->m_iAtomPos; } );
	for ( const Distinct_t & tOperand : dDistinct )
	{
		AddOperand ( tOperand.m_pNode );
		m_dCounts.Add ( tOperand.m_iCount );
		m_dRepeats.push_back ( tOperand.m_dRepeats );
	}
	AllocDocinfo ( tArgs.m_tSetup );
}

void ExtQuorum_c::HintDocid ( uint64_t uMinID )
{
	NoteHint ( uMinID );
	for ( OperandReader_c & tOperand : m_dOperands )
		tOperand.SkipTo ( uMinID );
}

bool ExtQuorum_c::FindNext ()
{
	uint64_t uDocid = DOCID_MAX;
	int iAvailable = 0;
	for ( size_t i = 0; i < m_dOperands.size (); i++ )
		if ( const ExtDoc_t * pDoc = m_dOperands[i].GetDoc () )
		{
			uDocid = std::min ( uDocid, pDoc->m_uDocid );
			iAvailable += m_dCounts[i];
		}
	// Even a document that has all the operands left would miss the threshold, so the search ends.
	if ( iAvailable < m_iThreshold )
		return false;

	const auto fnHasDoc = [uDocid] ( OperandReader_c & tOperand )
	{ return tOperand.GetDoc () && tOperand.GetDoc ()->m_uDocid == uDocid; };
	// An upper bound that needs no hits, as a repeated word counts in full. For "cat cat dog" with
	// a threshold of 3, one cat and one dog reach 3 here, but just 2 occurrences below, and the
	// document is dropped.
	int iQuorum = 0;
	for ( size_t i = 0; i < m_dOperands.size (); i++ )
		if ( fnHasDoc ( m_dOperands[i] ) )
			iQuorum += m_dCounts[i];

	if ( iQuorum >= m_iThreshold )
	{
		const int64_t iBefore = m_dFound.GetLength ();
		int iOccurrences = 0;
		for ( size_t i = 0; i < m_dOperands.size (); i++ )
		{
			OperandReader_c & tOperand = m_dOperands[i];
			if ( !fnHasDoc ( tOperand ) )
				continue;
			// a word and a wildcard that finds it, too, stand at one place
			int iPlaces = 0;
			uint32_t uPlace = UINT32_MAX;
			for ( const ExtHit_t * pHit = tOperand.GetHit (); pHit; tOperand.NextHit (), pHit = tOperand.GetHit () )
			{
				m_dFound.Add ( *pHit );
				for ( int iDistance : m_dRepeats[i] )
					m_dFound.Add ( *pHit ).m_uQuerypos = uint16_t ( pHit->m_uQuerypos + iDistance );
				iPlaces += std::exchange ( uPlace, HitWithField ( *pHit ) ) != HitWithField ( *pHit );
			}
			iOccurrences += std::min ( iPlaces, m_dCounts[i] );
		}
		if ( iOccurrences < m_iThreshold )
			m_dFound.Resize ( iBefore );
		else
		{
			// The operands were read one after the other, while hits go by place, then by query
			// position. Those of earlier documents, before iBefore, stay as they are.
			std::stable_sort ( m_dFound.begin () + iBefore, m_dFound.end (),
				[] ( const ExtHit_t & a, const ExtHit_t & b )
				{
					return HitWithField ( a ) != HitWithField ( b ) ? HitWithField ( a ) < HitWithField ( b )
																	: a.m_uQuerypos < b.m_uQuerypos;
				} );
			ExtDoc_t * pMerged = nullptr;
			for ( OperandReader_c & tOperand : m_dOperands )
			{
				if ( !fnHasDoc ( tOperand ) )
					continue;
				if ( !pMerged )
				{
					pMerged = &AddDoc ( *tOperand.GetDoc () );
					continue;
				}
				pMerged->m_uDocFields |= tOperand.GetDoc ()->m_uDocFields;
				pMerged->m_fTFIDF += tOperand.GetDoc ()->m_fTFIDF;
			}
		}
	}
	// Comes last, as fnHasDoc() looks at the operands' current documents. The result is true even
	// when nothing was added, since later ids may still qualify.
	for ( OperandReader_c & tOperand : m_dOperands )
		if ( fnHasDoc ( tOperand ) )
			tOperand.NextDoc ();
	return true;
}
