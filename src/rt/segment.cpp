#include "rt/segment.h"

#include "base/attr_types.h"

std::atomic<int64_t> RtSegment_t::m_iSegments;

RtRows_t::RtRows_t ()
{
	m_dStringPool.Add ( 0 );
	m_dMvaPool.Add ( 0 );
}

const uint32_t * RtRows_t::FindRow ( uint64_t uID ) const
{
	int64_t iLow = 0;
	int64_t iHigh = m_iRowCount;
	while ( iLow < iHigh )
	{
		int64_t iMiddle = iLow + ( iHigh - iLow ) / 2;
		uint64_t uMiddle = vexRowDocid ( GetRow ( iMiddle ) );
		if ( uMiddle == uID )
			return GetRow ( iMiddle );
		if ( uMiddle < uID )
			iLow = iMiddle + 1;
		else
			iHigh = iMiddle;
	}
	return nullptr;
}

int64_t RtRows_t::GetUsedRam () const
{
	return m_dStringPool.GetLimit () +
		   ( m_dMvaPool.GetLimit () + m_dRowData.GetLimit () ) * int64_t ( sizeof ( uint32_t ) );
}

RtSegment_t::RtSegment_t () : RtSegment_t ( int ( m_iSegments++ ) ) {}

RtSegment_t::RtSegment_t ( int iSerial )
	: m_iSerial ( iSerial ), m_pRows ( new RtRows_t ), m_pKilledIds ( new KlistRefcounted_t )
{
}

int64_t RtSegment_t::GetUsedRam () const
{
	return m_dWordStream.GetLimit () + m_dDocStream.GetLimit () + m_dHitStream.GetLimit () +
		   m_dCheckpointText.GetLimit () + m_dBloomWords.GetLimit () * int64_t ( sizeof ( uint64_t ) ) +
		   m_pRows->GetUsedRam ();
}
