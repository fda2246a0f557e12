#include "sort/match_queue.h"

#include <ctime>

CVexMatchQueueTraits::CVexMatchQueueTraits ( int iSize, bool bUsesAttrs )
	: m_dData ( iSize ), m_iSize ( iSize ), m_bUsesAttrs ( bUsesAttrs )
{
	m_tState.m_iNow = uint32_t ( time ( nullptr ) );
	m_iMatchCapacity = iSize;
}

CVexMatchQueueTraits::~CVexMatchQueueTraits ()
{
	if ( m_pSchema )
		for ( CVexMatch & tMatch : m_dData )
			if ( tMatch.m_pDynamic )
				m_pSchema->FreeDataPtrs ( tMatch );
}

void CVexMatchQueueTraits::FreeRow ( CVexMatch & tMatch ) const
{
	if ( !tMatch.m_pDynamic )
		return;
	m_pSchema->FreeDataPtrs ( tMatch );
	delete[] tMatch.m_pDynamic;
	tMatch.m_pDynamic = nullptr;
}

void CVexMatchQueueTraits::FreeUnkeptRows ()
{
	for ( int i = m_iUsed; i < m_dData.GetLength (); i++ )
		FreeRow ( m_dData[i] );
}

void CVexMatchQueueTraits::SetState ( const CVexMatchComparatorState & tState )
{
	ForgetWorst ();
	IVexMatchSorter::SetState ( tState );
}

void CVexMatchQueueTraits::SetSchema ( IVexSchema * pSchema, bool bRemapCmp )
{
	ForgetWorst ();
	if ( m_pSchema )
		FreeUnkeptRows ();
	IVexMatchSorter::SetSchema ( pSchema, bRemapCmp );
}
