/*
 * Collects matches in batches and gives all their documents the same new values. Push() clones
 * matches into rows and sends a full batch to the index before storing the next match. Flatten()
 * sends the rest, so the update is complete only after it.
 */
#include "sort/update_queue.h"

#include "index/index.h"

CVexUpdateQueue::CVexUpdateQueue ( int iBatch, CVexAttrUpdateEx * pUpdate, bool bIgnoreNonexistent, bool bStrict )
	: CVexMatchQueueTraits ( iBatch, true ), m_pUpdate ( pUpdate )
{
	const CVexAttrUpdate & tUpdate = *pUpdate->m_pUpdate;
	m_tWork.m_dAttributes = tUpdate.m_dAttributes;
	m_tWork.m_dTypes = tUpdate.m_dTypes;
	m_tWork.m_dPool = tUpdate.m_dPool;
	m_tWork.m_bIgnoreNonexistent = bIgnoreNonexistent;
	m_tWork.m_bStrict = bStrict;
}

bool CVexUpdateQueue::Push ( const CVexMatch & tEntry )
{
	m_iTotal++;
	// With m_iSize 2, the third match first updates the two stored ones, then takes row 0.
	if ( m_iUsed == m_iSize )
		DoUpdate ();
	else if ( m_iUsed == m_dData.GetLength () )
		GrowRows ( m_iMatchCapacity );
	m_pSchema->CloneMatch ( m_dData[m_iUsed++], tEntry );
	return true;
}

void CVexUpdateQueue::Finalize ( IVexMatchProcessor & tProcessor, bool )
{
	for ( int i = 0; i < m_iUsed; i++ )
		tProcessor.Process ( &m_dData[i] );
}

int CVexUpdateQueue::Flatten ( CVexMatch *, int )
{
	DoUpdate ();
	m_iTotal = 0;
	return 0;
}

void CVexUpdateQueue::DoUpdate ()
{
	if ( !m_iUsed )
		return;
	m_tWork.m_dDocids.Resize ( m_iUsed );
	m_tWork.m_dRows.Resize ( m_iUsed );
	m_tWork.m_dRowOffset.Resize ( m_iUsed );
	for ( int i = 0; i < m_iUsed; i++ )
	{
		m_tWork.m_dDocids[i] = m_dData[i].m_uDocID;
		m_tWork.m_dRows[i] = nullptr; // the index finds it by the id
		m_tWork.m_dRowOffset[i] = 0;  // all get the same values
	}
	// Empties the batch whether or not the update succeeds, so its rows are not sent again.
	m_iUsed = 0;
	const int iUpdated =
		m_pUpdate->m_pIndex->UpdateAttributes ( m_tWork, -1, *m_pUpdate->m_pError, *m_pUpdate->m_pWarning );
	// Zero or a negative result leaves the count as it was.
	if ( iUpdated > 0 )
		m_pUpdate->m_iAffected += iUpdated;
}
