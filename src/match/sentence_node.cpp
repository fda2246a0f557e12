/*
 * Finds the documents in which two operands share a unit, and keeps only the hits that lie in such
 * units. FindNext() goes to a document that both operands have, moves the reader of borders up to
 * it and lets FilterHits() merge hits between borders; the document joins the chunk only when a
 * hit was added. Without borders in a document, each field counts as one unit. The readers only
 * move forward, so positions must be asked for in ascending order.
 */
#include "match/sentence_node.h"

#include "match/posting_reader.h"

ExtUnit_c::ExtUnit_c ( ExtNode_i * pFirst, ExtNode_i * pSecond, ExtNode_i * pBorders, const IVexQwordSetup & tSetup )
	: ExtCollecting_c ( tSetup ), m_tBorders ( pBorders )
{
	m_iAtomPos = vexJoinAtomPos ( *pFirst, *pSecond );
	AddOperand ( pFirst );
	AddOperand ( pSecond );
	AllocDocinfo ( tSetup );
}

void ExtUnit_c::Reset ( const IVexQwordSetup & tSetup )
{
	m_tBorders.Reset ( tSetup );
	ExtCollecting_c::Reset ( tSetup );
}

static void SkipHitsTo ( OperandReader_c & tOperand, uint32_t uLast )
{
	while ( tOperand.GetHit () && HitWithField ( *tOperand.GetHit () ) <= uLast )
		tOperand.NextHit ();
}

void ExtUnit_c::FilterHits ( bool bBorders )
{
	OperandReader_c & tFirst = m_dOperands[0];
	OperandReader_c & tSecond = m_dOperands[1];
	// Gives the first border behind a position. Borders passed on the way are gone for later
	// calls. The sum has 64 bits so that adding 1 can't wrap around to 0.
	const auto fnNextBorder = [&] ( uint32_t uBehind )
	{
		// the end of the field, at the latest
		uint64_t uBorder = uint64_t ( uBehind | HitPos::Create ( 0, HitPos::MAX_POS ) | HitPos::END_FLAG ) + 1;
		if ( bBorders )
			SkipHitsTo ( m_tBorders, uBehind );
		if ( bBorders && m_tBorders.GetHit () )
			uBorder = std::min<uint64_t> ( uBorder, HitWithField ( *m_tBorders.GetHit () ) );
		return uBorder;
	};

	while ( tFirst.GetHit () && tSecond.GetHit () )
	{
		// both must stand before the next border
		const uint32_t uFirst = HitWithField ( *tFirst.GetHit () );
		const uint32_t uSecond = HitWithField ( *tSecond.GetHit () );
		uint64_t uEnd = fnNextBorder ( std::min ( uFirst, uSecond ) );
		// With hits at 3 and 7 and a border at 5, no unit holds both, so hits up to 5 are dropped.
		// If 12 follows 3 and the next border is at 20, then 7 and 12 are kept together.
		if ( uEnd < std::max ( uFirst, uSecond ) )
		{
			SkipHitsTo ( tFirst, uint32_t ( uEnd ) );
			SkipHitsTo ( tSecond, uint32_t ( uEnd ) );
			continue;
		}
		uEnd = fnNextBorder ( std::max ( uFirst, uSecond ) );

		while ( true )
		{
			const ExtHit_t * pFirst = tFirst.GetHit ();
			const ExtHit_t * pSecond = tSecond.GetHit ();
			const bool bFirst = pFirst && HitWithField ( *pFirst ) < uEnd;
			const bool bSecond = pSecond && HitWithField ( *pSecond ) < uEnd;
			if ( !bFirst && !bSecond )
				break;
			// Merging keeps the hits in ascending order; at equal positions the second operand's
			// goes first.
			const bool bTakeSecond = !bFirst || ( bSecond && HitWithField ( *pSecond ) <= HitWithField ( *pFirst ) );
			m_dFound.Add ( bTakeSecond ? *pSecond : *pFirst );
			( bTakeSecond ? tSecond : tFirst ).NextHit ();
		}
	}
}

bool ExtUnit_c::FindNext ()
{
	if ( !FindCommonDoc () )
		return false;
	const ExtDoc_t & tFirst = *m_dOperands[0].GetDoc ();
	const ExtDoc_t & tSecond = *m_dOperands[1].GetDoc ();
	const ExtDoc_t * pBorders = m_tBorders.SkipTo ( tFirst.m_uDocid );
	// cut short, it doesn't tell where the units end
	if ( !pBorders && m_tLimits.IsStopped () )
		return false;
	const int64_t iBefore = m_dFound.GetLength ();
	FilterHits ( pBorders && pBorders->m_uDocid == tFirst.m_uDocid );
	if ( m_dFound.GetLength () > iBefore )
	{
		ExtDoc_t & tDoc = AddDoc ( tFirst );
		tDoc.m_uHitlistOffset = UINT64_MAX;
		tDoc.m_uDocFields |= tSecond.m_uDocFields;
		tDoc.m_fTFIDF += tSecond.m_fTFIDF;
	}
	NextDocs ();
	// True even when this document had no shared unit, since later ones may.
	return true;
}
