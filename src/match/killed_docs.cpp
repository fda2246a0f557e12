#include "match/killed_docs.h"

#include <algorithm>

KilledDocs_c::KilledDocs_c ( const KillListVector & dLists )
{
	m_dLists.reserve ( size_t ( dLists.GetLength () ) );
	for ( const KillListTrait_t & dIds : dLists )
		if ( !dIds.IsEmpty () )
			m_dLists.push_back ( { dIds, { dIds.begin (), 0 } } );
}

void KilledDocs_c::Restart ()
{
	for ( List_t & tList : m_dLists )
		tList.m_dNear = { tList.m_dIds.begin (), 0 };
}

static uint64_t GetID ( uint64_t uID )
{
	return uID;
}

static uint64_t GetID ( const ExtDoc_t & tDoc )
{
	return tDoc.m_uDocid;
}

/// To the first one that is not below an id. A list may have a thousand ids for each document: these steps take about
/// as long as the best way for each distance.
template <typename T> static const T * SkipTo ( const T * pNext, const T * pEnd, uint64_t uMinID )
{
	for ( const int64_t iStep : { 256, 16, 1 } )
		while ( pEnd - pNext >= iStep && GetID ( pNext[iStep - 1] ) < uMinID )
			pNext += iStep;
	return pNext;
}

/// The same where a million may lie before it.
static const uint64_t * SkipFar ( const uint64_t * pNext, const uint64_t * pEnd, uint64_t uMinID )
{
	return pNext + vexSeekNear ( 0, pEnd - pNext, [=] ( int64_t i ) { return pNext[i] < uMinID; } );
}

/// Both lie behind the documents of earlier chunks.
void KilledDocs_c::List_t::Seek ( uint64_t uFirst, uint64_t uLast )
{
	const uint64_t * const pFirst = SkipFar ( m_dNear.end (), m_dIds.end (), uFirst );
	m_dNear = { pFirst, SkipFar ( pFirst, m_dIds.end (), uLast + 1 ) - pFirst };
}

template <typename KILLED>
static VecTraits_T<const ExtDoc_t> CopyOthers (
	VecTraits_T<const ExtDoc_t> dDocs, ExtDoc_t * pOthers, const KILLED & fnKilled )
{
	int64_t iOthers = 0;
	for ( int64_t i = 0; i < dDocs.GetLength (); i++ )
	{
		pOthers[iOthers] = dDocs[i];
		iOthers += !fnKilled ( i ); // a branch would often be guessed wrong
	}
	pOthers[iOthers].m_uDocid = DOCID_MAX;
	return { pOthers, iOthers };
}

/// Where documents lie close together, a bit for each id spares the steps from one to the next.
VecTraits_T<const ExtDoc_t> KilledDocs_c::DropClose ( VecTraits_T<const ExtDoc_t> dDocs, ExtDoc_t * pOthers )
{
	const uint64_t uFirst = dDocs[0].m_uDocid;
	const uint64_t uRange = dDocs.Last ().m_uDocid - uFirst;
	std::fill_n ( m_dBits, uRange / 64 + 1, 0 );
	// ids of damaged files may lie anywhere
	for ( const List_t & tList : m_dLists )
		for ( const uint64_t uID : tList.m_dNear )
			if ( const uint64_t uBit = uID - uFirst; uBit <= uRange )
				m_dBits[uBit / 64] |= 1ull << uBit % 64;
	return CopyOthers ( dDocs, pOthers,
		[&] ( int64_t i )
		{
			const uint64_t uBit = std::min ( dDocs[i].m_uDocid - uFirst, uRange );
			return m_dBits[uBit / 64] >> uBit % 64 & 1;
		} );
}

bool KilledDocs_c::Mark ( VecTraits_T<const uint64_t> dIds, VecTraits_T<const ExtDoc_t> dDocs )
{
	constexpr int64_t FAR = 100; // for each document
	const bool bFar = dIds.GetLength () > dDocs.GetLength () * FAR;
	const ExtDoc_t * pDoc = dDocs.begin ();
	bool bAny = false;
	for ( const uint64_t * pID = dIds.begin (); pID < dIds.end (); )
	{
		pDoc = SkipTo ( pDoc, dDocs.end (), *pID );
		if ( pDoc == dDocs.end () )
			break;
		pID = bFar ? SkipFar ( pID, dIds.end (), pDoc->m_uDocid ) : SkipTo ( pID, dIds.end (), pDoc->m_uDocid );
		if ( pID == dIds.end () || *pID != pDoc->m_uDocid )
			continue;
		bAny = m_dKilled[pDoc++ - dDocs.begin ()] = true;
		pID++;
	}
	return bAny;
}

VecTraits_T<const ExtDoc_t> KilledDocs_c::Drop ( VecTraits_T<const ExtDoc_t> dDocs, ExtDoc_t * pOthers )
{
	// measured with frequent words in a live index after many edits
	constexpr int64_t FEW = 32; // ids: to empty the row of bits takes longer
	constexpr int64_t MANY = 8; // for each document: to mark them takes longer than the steps
	const uint64_t uFirst = dDocs[0].m_uDocid;
	const uint64_t uLast = dDocs.Last ().m_uDocid;
	int64_t iIds = 0;
	for ( List_t & tList : m_dLists )
	{
		tList.Seek ( uFirst, uLast );
		iIds += tList.m_dNear.GetLength ();
	}
	if ( !iIds )
		return dDocs;
	if ( iIds > FEW && iIds <= dDocs.GetLength () * MANY && uLast - uFirst < std::size ( m_dBits ) * 64 )
		return DropClose ( dDocs, pOthers );
	std::fill_n ( m_dKilled, dDocs.GetLength (), false );
	bool bAny = false;
	for ( const List_t & tList : m_dLists )
		bAny |= Mark ( tList.m_dNear, dDocs );
	return bAny ? CopyOthers ( dDocs, pOthers, [this] ( int64_t i ) { return m_dKilled[i]; } ) : dDocs;
}
