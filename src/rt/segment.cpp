/*
 * Builds kill-lists, keeps the rows of a segment in step with their pools, and adds up the memory
 * of both rows and streams. Rows hold offsets into the pools, so a list that moves needs a new
 * offset in its row. TakeLists() copies lists from another pool and rewrites the offsets;
 * ReplaceList() returns the place for its caller to store. The gaps that the latter leaves are
 * counted, and DropUnusedLists() closes them by running TakeLists() over all rows.
 */
#include "rt/segment.h"

#include "plainindex/pool_attrs.h"

#include <algorithm>
#include <utility>

std::atomic<int64_t> RtSegment_t::m_iSegments;

KlistRefcounted_t::KlistRefcounted_t ( const KlistRefcounted_t & tOld, VecTraits_T<const uint64_t> dNew )
	: m_dIds ( tOld.m_dIds.GetLength () + dNew.GetLength () )
{
	const VecTraits_T<const uint64_t> dOld = tOld.m_dIds;
	const uint64_t * pOld = dOld.begin ();
	uint64_t * pTo = m_dIds.begin ();
	for ( uint64_t uID : dNew )
	{
		// pFrom is where the last copy ended, pOld the first old id not below uID. With 2, 5, 9
		// and the new 6 this copies 2 and 5, then 6 follows, and 9 is left for the copy behind the
		// loop.
		const uint64_t * pFrom = std::exchange ( pOld, std::lower_bound ( pOld, dOld.end (), uID ) );
		pTo = std::copy ( pFrom, pOld, pTo );
		*pTo++ = uID;
	}
	std::copy ( pOld, dOld.end (), pTo );
}

RtRows_t::RtRows_t () : m_pTexts ( new RtTexts_t )
{
	m_dMvaPool.Add ( 0 );
}

const uint32_t * RtRows_t::FindRow ( uint64_t uID ) const
{
	return GetTable ().Find ( uID );
}

int64_t RtRows_t::GetUsedRam () const
{
	return m_pTexts->m_dPool.GetLimit () +
		   ( m_dMvaPool.GetLimit () + m_dRowData.GetLimit () ) * int64_t ( sizeof ( uint32_t ) );
}

void RtRows_t::TakeLists (
	VecTraits_T<const uint32_t> dPool, const MvaAttrs_t & tMvaAttrs, const CVexSchema & tSchema, uint32_t * pRow )
{
	for ( int iAttr : tMvaAttrs.m_dAttrs )
	{
		const CVexAttrLocator & tLocator = tSchema.GetAttr ( iAttr ).m_tLocator;
		const uint64_t uOffset = GetRowAttr ( vexRowAttrs ( pRow ), tLocator );
		VecTraits_T<const uint32_t> dList;
		if ( !uOffset )
			continue;
		const bool bList = vexGetPoolList ( dPool, uOffset, dList ) && !dList.IsEmpty ();
		// An offset without a readable list becomes 0, as for an empty one. The length of the pool
		// is the new place, so it is taken before the list is appended.
		vexSetRowAttr ( vexRowAttrs ( pRow ), tLocator, bList ? uint64_t ( m_dMvaPool.GetLength () ) : 0 );
		if ( bList )
			m_dMvaPool.Append ( { dList.Begin () - 1, dList.GetLength () + 1 } );
	}
}

uint64_t RtRows_t::ReplaceList ( uint64_t uOld, VecTraits_T<const uint32_t> dList )
{
	const int64_t iOldWords = uOld ? int64_t ( m_dMvaPool[int64_t ( uOld )] ) + 1 : 0;
	m_iUnusedListWords += iOldWords;
	if ( dList.IsEmpty () )
		return 0;
	const int64_t iWords = dList.GetLength () + 1;
	uint64_t uPlace = uOld;
	// A list of 3 values has 4 words with its count. If 2 values replace it, they use 3 of these
	// and leave 1 unused; 5 values go to the end and leave all 4.
	if ( iWords <= iOldWords )
		m_iUnusedListWords -= iWords;
	else
		uPlace = uint64_t ( m_dMvaPool.AddN ( iWords ) - m_dMvaPool.Begin () );
	m_dMvaPool[int64_t ( uPlace )] = uint32_t ( dList.GetLength () );
	std::copy ( dList.begin (), dList.end (), m_dMvaPool.begin () + int64_t ( uPlace ) + 1 );
	return uPlace;
}

void RtRows_t::DropUnusedLists ( const CVexSchema & tSchema )
{
	if ( m_iUnusedListWords * 2 <= m_dMvaPool.GetLength () )
		return;
	const MvaAttrs_t tMvaAttrs ( tSchema );
	VexTightVector_T<uint32_t> dOld;
	// The old lists move to dOld, where the offsets in the rows still lead until TakeLists() has
	// rewritten them; the pool starts again with just its word 0.
	dOld.Add ( 0 );
	m_dMvaPool.SwapData ( dOld );
	for ( int i = 0; i < m_iRowCount; i++ )
		TakeLists ( dOld, tMvaAttrs, tSchema, m_dRowData.Begin () + int64_t ( i ) * m_iStride );
	m_iUnusedListWords = 0;
}

bool RtRows_t::FitsSchema ( const CVexSchema & tSchema ) const
{
	// Comes first, as the locators of the schema only suit rows of its own width.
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
			if ( !vexGetPoolValue ( m_pTexts->m_dPool, fnPlace ( iAttr ), dText ) )
				return false;
		VecTraits_T<const uint32_t> dList;
		for ( int iAttr : tLists.m_dAttrs )
			if ( !vexGetPoolList ( m_dMvaPool, fnPlace ( iAttr ), dList ) )
				return false;
	}
	return true;
}

int64_t RtStreams_t::GetUsedRam () const
{
	return m_dWordStream.GetLimit () + m_dDocStream.GetLimit () + m_dHitStream.GetLimit () +
		   m_dCheckpointText.GetLimit () + m_dBloomWords.GetLimit () * int64_t ( sizeof ( uint64_t ) );
}

RtSegment_t::RtSegment_t () : RtSegment_t ( int ( m_iSegments++ ) ) {}

RtSegment_t::RtSegment_t ( int iSerial )
	: m_iSerial ( iSerial ), m_pStreams ( new RtStreams_t ), m_pRows ( new RtRows_t ),
	  m_pKilledIds ( new KlistRefcounted_t )
{
}
