/*
 * Owns the array of matches behind the sorters: it grows the array and frees the rows. Freeing
 * what a row owns takes the schema it was laid out by, so that schema must still be set.
 */
#include "sort/match_queue.h"

#include <ctime>

static constexpr int FIRST_ROWS = 4000;

CVexMatchQueueTraits::CVexMatchQueueTraits ( int iSize, bool bUsesAttrs )
	: m_dData ( std::min ( iSize, FIRST_ROWS ) ), m_iSize ( iSize ), m_bUsesAttrs ( bUsesAttrs )
{
	m_tState.m_iNow = uint32_t ( time ( nullptr ) );
	m_iMatchCapacity = iSize;
}

void CVexMatchQueueTraits::GrowRows ( int64_t iMost )
{
	// With 4000 slots and iMost at 10000 this makes 10000, not 16000.
	CVexFixedVector<CVexMatch> dRows ( std::min ( iMost, m_dData.GetLength () * 4 ) );
	for ( int64_t i = 0; i < m_dData.GetLength (); i++ )
		dRows[i].Swap ( m_dData[i] );
	m_dData.SwapData ( dRows );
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

void CVexMatchQueueTraits::SetSchema ( IVexSchema * pSchema, bool bRemapCmp )
{
	// The base class would replace the schema these rows have to be freed with.
	if ( m_pSchema )
		FreeUnkeptRows ();
	IVexMatchSorter::SetSchema ( pSchema, bRemapCmp );
}
