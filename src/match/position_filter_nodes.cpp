#include "match/position_filter_nodes.h"

ExtAndZonespan_c::ExtAndZonespan_c (
	ExtNode_i * pLeft, ExtNode_i * pRight, const TreeArgs_t & tArgs, const vex::Vector_T<int> & dZones )
	: m_pZoneChecker ( tArgs.m_pZoneChecker ), m_dZones ( dZones )
{
	m_iAtomPos = vexJoinAtomPos ( *pLeft, *pRight );
	AddOperand ( pLeft );
	AddOperand ( pRight );
	AllocDocinfo ( tArgs.m_tSetup );
}

bool ExtAndZonespan_c::IsSameZonespan ( const ExtHit_t & tLeft, const ExtHit_t & tRight ) const
{
	for ( int iZone : m_dZones )
	{
		int iLeftSpan = 0;
		int iRightSpan = 0;
		if ( m_pZoneChecker->IsInZone ( iZone, tLeft, &iLeftSpan ) == ZoneChecker_i::INSIDE &&
			 m_pZoneChecker->IsInZone ( iZone, tRight, &iRightSpan ) == ZoneChecker_i::INSIDE &&
			 iLeftSpan == iRightSpan )
			return true;
	}
	return false;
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
		const bool bLeft = uLeft != uRight ? uLeft < uRight : pLeft->m_uQuerypos <= pRight->m_uQuerypos;
		if ( IsSameZonespan ( *pLeft, *pRight ) )
			m_dFound.Add ( bLeft ? *pLeft : *pRight );
		( bLeft ? tLeft : tRight ).NextHit ();
	}
	if ( m_dFound.GetLength () > iBefore )
	{
		ExtDoc_t & tDoc = AddDoc ( *tLeft.GetDoc () );
		tDoc.m_uHitlistOffset = UINT64_MAX;
		tDoc.m_uDocFields |= tRight.GetDoc ()->m_uDocFields;
		tDoc.m_fTFIDF += tRight.GetDoc ()->m_fTFIDF;
	}
	NextDocs ();
	return true;
}
