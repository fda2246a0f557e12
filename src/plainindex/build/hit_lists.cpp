// Lists of a pool of hits that can't go into a run as they are: out of order.

#include "plainindex/build/hit_pool.h"

#include "text/dictionary/run_numbers.h"

/// Positions are distances within their document, so most documents move as they are.
void HitPool_c::SortDocuments ()
{
	// Rebuilds m_dList with ascending ids and each id once. A document is copied whole if it comes
	// once with its positions in order; the others go through JoinHits.
	FindDocuments ();
	// Among equal ids, the one that came first stays first, and JoinHits takes the attributes from
	// it.
	std::sort ( m_dDocuments.begin (), m_dDocuments.end (),
		[] ( const Document_t & a, const Document_t & b )
		{ return a.m_uDocID != b.m_uDocID ? a.m_uDocID < b.m_uDocID : a.m_uStart < b.m_uStart; } );

	m_dOrdered.Resize ( 0 );
	m_dOrdered.Reserve ( m_dList.GetLength () + MAX_RECORD );
	uint64_t uDocID = 0;
	for ( const Document_t * pDocument = m_dDocuments.begin (); pDocument < m_dDocuments.end (); )
	{
		const Document_t * pNext = pDocument + 1;
		while ( pNext < m_dDocuments.end () && pNext->m_uDocID == pDocument->m_uDocID )
			pNext++;
		// Room for the zero, the id and the whole document, more than may be used; the Resize
		// below cuts it to what was written.
		uint8_t * pOut = m_dOrdered.AddN ( MAX_RECORD + pDocument->m_uBytes );
		// Ends the document before. The last one gets no zero here, as in the lists that come from
		// GatherList.
		if ( uDocID )
			*pOut++ = 0;
		// Ids are stored as differences: 5 and 7 become 5 and 2.
		pOut = vexPutVLB ( pOut, pDocument->m_uDocID - uDocID );
		uDocID = pDocument->m_uDocID;
		const bool bMoves = pNext == pDocument + 1 && !pDocument->m_bUnsorted;
		if ( bMoves ) [[likely]]
			pOut = std::copy_n ( m_dList.begin () + pDocument->m_uStart, pDocument->m_uBytes, pOut );
		// Must come before JoinHits, which appends at the end of m_dOrdered.
		m_dOrdered.Resize ( pOut - m_dOrdered.Begin () );
		if ( !bMoves )
			JoinHits ( { pDocument, pNext - pDocument } );
		pDocument = pNext;
	}
	m_dList.SwapData ( m_dOrdered );
}

void HitPool_c::FindDocuments ()
{
	m_dDocuments.Resize ( 0 );
	uint64_t uDocID = 0;
	for ( const uint8_t * pData = m_dList.begin (); pData < m_dList.end (); )
	{
		// A difference to a smaller id has wrapped around, and the sum wraps back: after 9, the id
		// 4 is stored as 2^64 - 5, and adding 9 gives 4.
		uDocID += vexGetVLB ( pData );
		const uint8_t * pStart = pData;
		const uint8_t * pEnd = pData;
		// Attributes must be read by number, as a zero among them would look like the end of the
		// document.
		for ( int i = 0; i < m_iAttrs; i++ )
			vexGetVLB ( pData );
		uint32_t uWordPos = 0;
		int64_t iLastPlain = -1;
		bool bUnsorted = false;
		while ( pData < m_dList.end () )
		{
			const uint32_t uNumber = uint32_t ( vexGetVLB ( pData ) );
			if ( !uNumber )
				break;
			uWordPos = vexUnpackPosition ( uNumber, uWordPos );
			const int64_t iPlain = uWordPos & ~HitPos::END_FLAG;
			// An equal place counts too, so that JoinHits can drop the second one.
			bUnsorted |= iPlain <= iLastPlain;
			iLastPlain = iPlain;
			pEnd = pData;
		}
		m_dDocuments.Add ( { uDocID, uint32_t ( pStart - m_dList.begin () ), uint32_t ( pEnd - pStart ), bUnsorted } );
	}
}

/// For a document that comes several times, or has its own positions out of order.
void HitPool_c::JoinHits ( VecTraits_T<const Document_t> dSame )
{
	m_dPositions.Resize ( 0 );
	for ( const Document_t & tDocument : dSame )
	{
		const uint8_t * pData = m_dList.begin () + tDocument.m_uStart;
		const uint8_t * const pEnd = pData + tDocument.m_uBytes;
		const uint8_t * const pAttrs = pData;
		for ( int i = 0; i < m_iAttrs; i++ )
			vexGetVLB ( pData );
		if ( &tDocument == dSame.begin () ) // the first attributes are stored
			m_dOrdered.Append ( { pAttrs, pData - pAttrs } );
		// Positions start anew from 0 in each document, and are kept here as full values that can
		// be sorted together.
		for ( uint32_t uWordPos = 0; pData < pEnd; )
			m_dPositions.Add ( uWordPos = vexUnpackPosition ( uint32_t ( vexGetVLB ( pData ) ), uWordPos ) );
	}
	std::sort ( m_dPositions.begin (), m_dPositions.end (),
		[] ( uint32_t a, uint32_t b ) { return vexHitPlace ( a ) < vexHitPlace ( b ); } );

	uint32_t uPrevious = 0;
	for ( const uint32_t uWordPos : m_dPositions )
	{
		// Two positions that differ in END_FLAG alone are one place.
		if ( uPrevious && !( ( uWordPos ^ uPrevious ) & ~HitPos::END_FLAG ) )
			continue; // the same place again
		uint8_t dNumber[MAX_RECORD];
		m_dOrdered.Append ( { dNumber, vexPutVLB ( dNumber, vexPackPosition ( uWordPos, uPrevious ) ) - dNumber } );
		// Set just for hits that are written, since the next distance is counted from the last one
		// in the list.
		uPrevious = uWordPos;
	}
}
