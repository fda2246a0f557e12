/*
 * Narrows the hits of query nodes to those at allowed places and drops documents that are left
 * with none. PlaceLimits_c judges one hit at a time by position, field edge and zone. ExtTermPos_c
 * sends the hits of its single operand through it, while ExtAndZonespan_c merges the hits of two
 * operands and asks whether they share a zone span. The edge tests also look at sentence marks,
 * which are cached for one document at a time.
 */
#include "match/position_filter_nodes.h"

#include "match/term_nodes.h"
#include "match/word_readers.h"
#include "query/fulltext/query_tree.h"
#include "text/mark_words.h"

#include <algorithm>

bool vexIsInSpan ( ZoneChecker_i & tZones, int iZone, const ExtHit_t & tHit, int * pSpan )
{
	if ( tZones.IsInZone ( iZone, tHit, pSpan ) != ZoneChecker_i::INSIDE )
		return false;
	if ( tHit.m_uMatchlen <= 1 )
		return true;
	ExtHit_t tEnd = tHit;
	// The last place of the match is tested too, so one that starts in a span and ends in another
	// is refused. A match at place 10 with length 3 has its second test at place 12.
	tEnd.m_uHitpos = HitWithField ( tHit ) + tHit.m_uMatchlen - 1;
	int iSpan = -1;
	return tZones.IsInZone ( iZone, tEnd, &iSpan ) == ZoneChecker_i::INSIDE && iSpan == *pSpan;
}

PlaceLimits_c::PlaceLimits_c ( const XQLimitSpec_t & tSpec, const XQKeyword_t & tWord, const TreeArgs_t & tArgs )
	: m_iMaxPos ( tSpec.m_iFieldMaxPos ), m_bFieldStart ( tWord.m_bFieldStart ), m_bFieldEnd ( tWord.m_bFieldEnd ),
	  m_dZones ( tSpec.m_dZones ), m_pZones ( tArgs.m_pZoneChecker )
{
	// ReadMarks() uses this reader without a check of its own. That holds because Accepts() gets
	// to it only with m_bMarks set, which needs a reader that has documents.
	if ( m_bFieldStart || m_bFieldEnd )
		m_bMarks =
			m_tMarks.emplace ( CreateMarkTerm ( MAGIC_WORD_SENTENCE, tArgs.m_tSetup ) ).Node ().GetDocsCount () > 0;
}

PlaceLimits_c::PlaceLimits_c ( const vex::Vector_T<int> & dZones, const TreeArgs_t & tArgs )
	: m_dZones ( dZones ), m_pZones ( tArgs.m_pZoneChecker )
{
}

bool PlaceLimits_c::IsLimited ( const XQLimitSpec_t & tSpec, const XQKeyword_t & tWord )
{
	return tSpec.m_iFieldMaxPos || !tSpec.m_dZones.IsEmpty () || tWord.m_bFieldStart || tWord.m_bFieldEnd;
}

void PlaceLimits_c::Reset ( const IVexQwordSetup & tSetup )
{
	if ( m_tMarks )
	{
		m_tMarks->Reset ( tSetup );
		m_bMarks = m_tMarks->Node ().GetDocsCount () > 0;
	}
	// Marks cached before the reset must not answer for a document with the same id afterwards.
	m_uMarkedDoc = 0;
	m_dMarks.Resize ( 0 );
}

inline bool PlaceLimits_c::Accepts ( const ExtHit_t & tHit )
{
	const int iPos = int ( HitPos::GetPos ( tHit.m_uHitpos ) );
	int iSpan = 0;
	// A limit that is not set passes at once. The edge tests try the hit's own position or end
	// flag first and read marks only when that fails. One fitting zone is enough, and without a
	// zone checker the zones do not limit anything.
	return ( !m_iMaxPos || iPos <= m_iMaxPos ) && ( !m_bFieldStart || iPos == 1 || ( m_bMarks && IsFirst ( tHit ) ) ) &&
		   ( !m_bFieldEnd || HitPos::IsEnd ( tHit.m_uHitpos ) || ( m_bMarks && IsLast ( tHit ) ) ) &&
		   ( m_dZones.IsEmpty () || !m_pZones ||
			   std::any_of ( m_dZones.begin (), m_dZones.end (),
				   [&] ( int iZone ) { return vexIsInSpan ( *m_pZones, iZone, tHit, &iSpan ); } ) );
}

static uint32_t GetPlace ( uint32_t uHit )
{
	// A mark with the flag would otherwise differ from its plain place, both in the binary search
	// and in the walk of IsLast().
	return uHit & ~HitPos::END_FLAG;
}

void PlaceLimits_c::ReadMarks ( uint64_t uDocid )
{
	if ( m_uMarkedDoc == uDocid )
		return;
	m_uMarkedDoc = uDocid;
	m_dMarks.Resize ( 0 );
	// The reader may stop at a later document when this one has no marks. The list then stays
	// empty and both edge tests fail.
	const ExtDoc_t * pDoc = m_tMarks->SkipTo ( uDocid );
	if ( pDoc && pDoc->m_uDocid == uDocid )
		for ( const ExtHit_t * pHit = m_tMarks->GetHit (); pHit; m_tMarks->NextHit (), pHit = m_tMarks->GetHit () )
			m_dMarks.Add ( pHit->m_uHitpos );
}

/// The first one from a place on. A document may have as many marks as words, and each word asks.
const uint32_t * PlaceLimits_c::FindMark ( uint32_t uPlace ) const
{
	return std::lower_bound ( m_dMarks.begin (), m_dMarks.end (), uPlace,
		[] ( uint32_t uMark, uint32_t uOther ) { return GetPlace ( uMark ) < uOther; } );
}

/// There is nothing but marks before it.
bool PlaceLimits_c::IsFirst ( const ExtHit_t & tHit )
{
	ReadMarks ( tHit.m_uDocid );
	const uint32_t uPlace = HitWithField ( tHit );
	const uint32_t uFirst = HitPos::Create ( HitPos::GetField ( uPlace ), 1 );
	// Compares the number of marks before the word with the number of places there. For a word at
	// position 4, marks at 1, 2 and 3 give 3 == 4 - 1; if a word stood at 2, there would be only 2
	// marks and the test fails.
	return FindMark ( uPlace ) - FindMark ( uFirst ) == int64_t ( uPlace ) - uFirst;
}

/// There is nothing but marks behind it. The last one has the flag of the field's end in place of the word.
bool PlaceLimits_c::IsLast ( const ExtHit_t & tHit )
{
	ReadMarks ( tHit.m_uDocid );
	uint32_t uNext = HitWithField ( tHit ) + 1;
	const uint32_t * pMark = FindMark ( uNext );
	// Follows marks as long as they stand without a gap. For a word at 7, marks at 8 and 9 with
	// the flag on 9 give true; if 8 is another word, the loop ends at once.
	for ( ; pMark < m_dMarks.end () && GetPlace ( *pMark ) == uNext; pMark++, uNext++ )
		if ( HitPos::IsEnd ( *pMark ) )
			return true;
	return false;
}

ExtTermPos_c::ExtTermPos_c ( ExtNode_i * pNode, PlaceLimits_c && tLimits, const IVexQwordSetup & tSetup )
	: ExtCollecting_c ( tSetup ), m_tPlaces ( std::move ( tLimits ) )
{
	AddOperand ( pNode );
	m_iAtomPos = pNode->m_iAtomPos;
	AllocDocinfo ( tSetup );
}

void ExtTermPos_c::Reset ( const IVexQwordSetup & tSetup )
{
	m_tPlaces.Reset ( tSetup );
	ExtCollecting_c::Reset ( tSetup );
}

/// The document's weight stays that of all its occurrences.
bool ExtTermPos_c::FindNext ()
{
	OperandReader_c & tNode = m_dOperands[0];
	const ExtDoc_t * pDoc = tNode.GetDoc ();
	if ( !pDoc )
		return false;
	// m_dFound may already hold hits of earlier documents, so only growth from here on shows that
	// this one matched.
	const int64_t iBefore = m_dFound.GetLength ();
	for ( const ExtHit_t * pHit = tNode.GetHit (); pHit; tNode.NextHit (), pHit = tNode.GetHit () )
		if ( m_tPlaces.Accepts ( *pHit ) )
			m_dFound.Add ( *pHit );
	if ( m_dFound.GetLength () > iBefore )
		AddDoc ( *pDoc );
	tNode.NextDoc ();
	// True says that a document was used up, even if none of its hits counted. False is kept for
	// the end of the operand.
	return true;
}

ExtAndZonespan_c::ExtAndZonespan_c (
	ExtNode_i * pLeft, ExtNode_i * pRight, const TreeArgs_t & tArgs, const vex::Vector_T<int> & dZones )
	: ExtCollecting_c ( tArgs.m_tSetup ), m_pZoneChecker ( tArgs.m_pZoneChecker ), m_dZones ( dZones )
{
	m_iAtomPos = vexJoinAtomPos ( *pLeft, *pRight );
	AddOperand ( pLeft );
	AddOperand ( pRight );
	AllocDocinfo ( tArgs.m_tSetup );
}

bool ExtAndZonespan_c::IsSameZonespan ( const ExtHit_t & tLeft, const ExtHit_t & tRight ) const
{
	// Span numbers are compared within one zone at a time, since two zones may each have a span of
	// the same number.
	return std::any_of ( m_dZones.begin (), m_dZones.end (),
		[&] ( int iZone )
		{
			int iLeftSpan = 0;
			int iRightSpan = 0;
			return vexIsInSpan ( *m_pZoneChecker, iZone, tLeft, &iLeftSpan ) &&
				   vexIsInSpan ( *m_pZoneChecker, iZone, tRight, &iRightSpan ) && iLeftSpan == iRightSpan;
		} );
}

bool ExtAndZonespan_c::FindNext ()
{
	if ( !FindCommonDoc () )
		return false;
	OperandReader_c & tLeft = m_dOperands[0];
	OperandReader_c & tRight = m_dOperands[1];
	const int64_t iBefore = m_dFound.GetLength ();
	while ( true )
	{
		const ExtHit_t * pLeft = tLeft.GetHit ();
		const ExtHit_t * pRight = tRight.GetHit ();
		if ( !pLeft || !pRight )
			break;
		const uint32_t uLeft = HitWithField ( *pLeft );
		const uint32_t uRight = HitWithField ( *pRight );
		// The side with the earlier hit moves on, and at one place the lower query position goes
		// first, which keeps the found hits in order. With the left hit at 5 and the right one at
		// 8 in one span, 5 is added and the left side advances.
		const bool bLeft = uLeft != uRight ? uLeft < uRight : pLeft->m_uQuerypos <= pRight->m_uQuerypos;
		if ( IsSameZonespan ( *pLeft, *pRight ) )
			m_dFound.Add ( bLeft ? *pLeft : *pRight );
		( bLeft ? tLeft : tRight ).NextHit ();
	}
	if ( m_dFound.GetLength () > iBefore )
	{
		ExtDoc_t & tDoc = AddDoc ( *tLeft.GetDoc () );
		// The hits now come from two operands, so the offset taken over from the left document no
		// longer describes them.
		tDoc.m_uHitlistOffset = UINT64_MAX;
		tDoc.m_uDocFields |= tRight.GetDoc ()->m_uDocFields;
		tDoc.m_fTFIDF += tRight.GetDoc ()->m_fTFIDF;
	}
	// Must come last, because the documents of both operands are still read above.
	NextDocs ();
	return true;
}
