// Lists of a pool of hits that can't go into a run as they are: out of order.

#include "plainindex/build/hit_pool.h"

#include "text/dictionary/run_numbers.h"

/// Mostly only whole documents are out of order: their positions are distances within the document and move as they
/// are.
bool HitPool_c::SortDocuments ()
{
	m_dDocuments.Resize ( 0 );
	uint64_t uDocID = 0;
	for ( const uint8_t * pData = m_dList.begin (); pData < m_dList.end (); )
	{
		uDocID += vexGetVLB ( pData );
		const uint8_t * pStart = pData;
		const uint8_t * pEnd = pData;
		for ( int i = 0; i < m_iAttrs; i++ )
			vexGetVLB ( pData );
		uint32_t uWordPos = 0;
		int64_t iLastPlain = -1;
		while ( pData < m_dList.end () )
		{
			const uint32_t uNumber = uint32_t ( vexGetVLB ( pData ) );
			if ( !uNumber )
				break;
			uWordPos = vexUnpackPosition ( uNumber, uWordPos );
			const int64_t iPlain = uWordPos & ~HitPos::END_FLAG;
			if ( iPlain <= iLastPlain )
				return false;
			iLastPlain = iPlain;
			pEnd = pData;
		}
		m_dDocuments.Add ( { uDocID, uint32_t ( pStart - m_dList.begin () ), uint32_t ( pEnd - pStart ) } );
	}
	std::sort ( m_dDocuments.begin (), m_dDocuments.end (),
		[] ( const Document_t & a, const Document_t & b ) { return a.m_uDocID < b.m_uDocID; } );

	m_dOrdered.Resize ( 0 );
	// ids in order are never further apart on the whole, so the list gets no longer
	m_dOrdered.Reserve ( m_dList.GetLength () + MAX_RECORD );
	uint8_t * pOut = m_dOrdered.Begin ();
	uDocID = 0;
	for ( const Document_t & tDocument : m_dDocuments )
	{
		if ( tDocument.m_uDocID == uDocID )
			return false;
		if ( uDocID )
			*pOut++ = 0;
		pOut = vexPutVLB ( pOut, tDocument.m_uDocID - uDocID );
		pOut = std::copy_n ( m_dList.begin () + tDocument.m_uStart, tDocument.m_uBytes, pOut );
		uDocID = tDocument.m_uDocID;
	}
	m_dOrdered.Resize ( pOut - m_dOrdered.Begin () );
	m_dList.SwapData ( m_dOrdered );
	return true;
}

void HitPool_c::SortList ()
{
	m_dSorted.Resize ( 0 );
	m_dSortedAttrs.Resize ( 0 );
	uint64_t uDocID = 0;
	const uint8_t * pData = m_dList.begin ();
	while ( pData < m_dList.end () )
	{
		uDocID += vexGetVLB ( pData );
		uint32_t uAttrs = uint32_t ( m_dSortedAttrs.GetLength () );
		for ( int i = 0; i < m_iAttrs; i++ )
			m_dSortedAttrs.Add ( uint32_t ( vexGetVLB ( pData ) ) );
		uint32_t uWordPos = 0;
		while ( pData < m_dList.end () )
		{
			const uint32_t uNumber = uint32_t ( vexGetVLB ( pData ) );
			if ( !uNumber )
				break;
			uWordPos = vexUnpackPosition ( uNumber, uWordPos );
			m_dSorted.Add ( { uDocID, uWordPos, uAttrs } );
		}
	}
	std::stable_sort ( m_dSorted.begin (), m_dSorted.end (),
		[] ( const SortedHit_t & a, const SortedHit_t & b )
		{
			if ( a.m_uDocID != b.m_uDocID )
				return a.m_uDocID < b.m_uDocID;
			return vexHitPlace ( a.m_uWordPos ) < vexHitPlace ( b.m_uWordPos );
		} );
}

void HitPool_c::EncodeList ()
{
	m_dList.Resize ( 0 );
	auto fnPut = [this] ( uint64_t uValue )
	{
		uint8_t dValue[MAX_RECORD];
		m_dList.Append ( { dValue, vexPutVLB ( dValue, uValue ) - dValue } );
	};
	uint64_t uDocID = 0;
	for ( const SortedHit_t * pHit = m_dSorted.begin (); pHit < m_dSorted.end (); )
	{
		if ( uDocID )
			m_dList.Add ( 0 );
		fnPut ( pHit->m_uDocID - uDocID );
		uDocID = pHit->m_uDocID;
		// when the document comes again, the first attributes are stored
		uint32_t uAttrs = pHit->m_uAttrs;
		for ( const SortedHit_t * p = pHit; m_iAttrs && p < m_dSorted.end () && p->m_uDocID == uDocID; p++ )
			uAttrs = std::min ( uAttrs, p->m_uAttrs );
		for ( int i = 0; i < m_iAttrs; i++ )
			fnPut ( m_dSortedAttrs[uAttrs + i] );

		uint32_t uWordPos = 0;
		for ( ; pHit < m_dSorted.end () && pHit->m_uDocID == uDocID; pHit++ )
		{
			if ( uWordPos && !( ( pHit->m_uWordPos ^ uWordPos ) & ~HitPos::END_FLAG ) )
				continue; // the same place again
			fnPut ( vexPackPosition ( pHit->m_uWordPos, uWordPos ) );
			uWordPos = pHit->m_uWordPos;
		}
	}
}
