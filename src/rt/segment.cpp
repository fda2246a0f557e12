#include "rt/segment.h"

#include "plainindex/pool_attrs.h"

std::atomic<int64_t> RtSegment_t::m_iSegments;

RtRows_t::RtRows_t ()
{
	m_dStringPool.Add ( 0 );
	m_dMvaPool.Add ( 0 );
}

int RtRows_t::FindRowNumber ( uint64_t uID ) const
{
	// often the ids are 1, 2, 3 and so on
	if ( uID - 1 < uint64_t ( m_iRowCount ) && vexRowDocid ( GetRow ( int64_t ( uID ) - 1 ) ) == uID )
		return int ( uID ) - 1;
	int iLow = 0;
	int iHigh = m_iRowCount;
	while ( iLow < iHigh )
	{
		const int iMiddle = iLow + ( iHigh - iLow ) / 2;
		const uint64_t uMiddle = vexRowDocid ( GetRow ( iMiddle ) );
		if ( uMiddle == uID )
			return iMiddle;
		if ( uMiddle < uID )
			iLow = iMiddle + 1;
		else
			iHigh = iMiddle;
	}
	return -1;
}

int64_t RtRows_t::GetUsedRam () const
{
	return m_dStringPool.GetLimit () +
		   ( m_dMvaPool.GetLimit () + m_dRowData.GetLimit () ) * int64_t ( sizeof ( uint32_t ) );
}

bool RtRows_t::FitsSchema ( const CVexSchema & tSchema ) const
{
	if ( m_iStride != tSchema.GetRowSize () + 2 )
		return false;
	const vex::Vector_T<int> dTexts = vexStringAttrs ( tSchema );
	const MvaAttrs_t tLists ( tSchema );
	for ( int i = 0; i < m_iRowCount; i++ )
	{
		auto fnPlace = [&] ( int iAttr )
		{ return uint64_t ( GetRowAttr ( GetRow ( i ) + 2, tSchema.GetAttr ( iAttr ).m_tLocator ) ); };
		VecTraits_T<const uint8_t> dText;
		for ( int iAttr : dTexts )
			if ( !vexGetPoolValue ( m_dStringPool, fnPlace ( iAttr ), dText ) )
				return false;
		VecTraits_T<const uint32_t> dList;
		for ( int iAttr : tLists.m_dAttrs )
			if ( !vexGetPoolList ( m_dMvaPool, fnPlace ( iAttr ), dList ) )
				return false;
	}
	return true;
}

RtSegment_t::RtSegment_t () : RtSegment_t ( int ( m_iSegments++ ) ) {}

RtSegment_t::RtSegment_t ( int iSerial )
	: m_iSerial ( iSerial ), m_pRows ( new RtRows_t ), m_pKilledIds ( new KlistRefcounted_t )
{
}

int64_t RtSegment_t::GetUsedRam ( const RtRows_t & tRows ) const
{
	return m_dWordStream.GetLimit () + m_dDocStream.GetLimit () + m_dHitStream.GetLimit () +
		   m_dCheckpointText.GetLimit () + m_dBloomWords.GetLimit () * int64_t ( sizeof ( uint64_t ) ) +
		   tRows.GetUsedRam ();
}
