#include "rt/segment.h"

#include "plainindex/pool_attrs.h"

std::atomic<int64_t> RtSegment_t::m_iSegments;

RtRows_t::RtRows_t ()
{
	m_dStringPool.Add ( 0 );
	m_dMvaPool.Add ( 0 );
}

const uint32_t * RtRows_t::FindRow ( uint64_t uID ) const
{
	return GetTable ().Find ( uID );
}

int64_t RtRows_t::GetUsedRam () const
{
	return m_dStringPool.GetLimit () +
		   ( m_dMvaPool.GetLimit () + m_dRowData.GetLimit () ) * int64_t ( sizeof ( uint32_t ) );
}

bool RtRows_t::FitsSchema ( const CVexSchema & tSchema ) const
{
	if ( m_iStride != tSchema.GetStride () )
		return false;
	const vex::Vector_T<int> dTexts = vexStringAttrs ( tSchema );
	const MvaAttrs_t tLists ( tSchema );
	for ( int i = 0; i < m_iRowCount; i++ )
	{
		auto fnPlace = [&] ( int iAttr )
		{ return uint64_t ( GetRowAttr ( vexRowAttrs ( GetRow ( i ) ), tSchema.GetAttr ( iAttr ).m_tLocator ) ); };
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
