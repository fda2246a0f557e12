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
			m_pSchema->FreeDataPtrs ( tMatch );
}

void CVexMatchQueueTraits::FreeRow ( CVexMatch & tMatch ) const
{
	m_pSchema->FreeDataPtrs ( tMatch );
	delete[] tMatch.m_pDynamic;
	tMatch.m_pDynamic = nullptr;
}

void CVexMatchQueueTraits::SetSchema ( IVexSchema * pSchema, bool bRemapCmp )
{
	if ( m_pSchema )
		for ( int i = 0; i < m_dData.GetLength (); i++ )
			if ( !IsKept ( i ) )
				FreeRow ( m_dData[i] );
	IVexMatchSorter::SetSchema ( pSchema, bRemapCmp );
}
