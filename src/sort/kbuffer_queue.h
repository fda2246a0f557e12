// Keeps the best K matches without a heap: matches gather in a buffer of 4K, which is sorted and cut when it is full.

#pragma once

#include "sort/match_queue.h"

template <typename COMP, bool NOTIFY> class CVexKbufferMatchQueue final : public CVexMatchQueueTraits
{
public:
	CVexKbufferMatchQueue ( int iSize, bool bUsesAttrs ) : CVexMatchQueueTraits ( iSize * 4, bUsesAttrs )
	{
		m_iSize = iSize;
	}

	bool IsGroupby () const override { return false; }
	int GetLength () const override { return std::min ( m_iUsed, m_iSize ); }
	bool PushGrouped ( const CVexMatch &, bool ) override { return false; }

	bool Push ( const CVexMatch & tEntry ) override
	{
		if constexpr ( NOTIFY )
		{
			m_iJustPushed = 0;
			m_dJustPopped.Resize ( 0 );
		}
		m_iTotal++;
		if ( m_bFull && COMP::IsLess ( tEntry, m_dData[m_iSize - 1], m_tState ) )
			return true;

		if ( m_iUsed == m_dData.GetLength () )
			GrowRows ( m_iMatchCapacity );
		m_bFinalized = false;
		m_pSchema->CloneMatch ( m_dData[m_iUsed++], tEntry );
		if constexpr ( NOTIFY )
			m_iJustPushed = tEntry.m_uDocID;
		if ( m_iTotal != m_iSize && m_iUsed != m_iMatchCapacity )
			return true;

		Sort ();
		while ( m_iUsed > m_iSize )
		{
			CVexMatch & tDropped = m_dData[--m_iUsed];
			if constexpr ( NOTIFY )
				m_dJustPopped.Add ( tDropped.m_uDocID );
			m_pSchema->FreeDataPtrs ( tDropped );
		}
		m_bFull = m_bFinalized = true;
		return true;
	}

	/// Always in the order of the result.
	void Finalize ( IVexMatchProcessor & tProcessor, bool ) override
	{
		if ( !m_bFinalized )
		{
			Sort ();
			while ( m_iUsed > m_iSize )
				FreeRow ( m_dData[--m_iUsed] );
			m_bFinalized = true;
		}
		for ( int i = 0; i < m_iUsed; i++ )
			tProcessor.Process ( &m_dData[i] );
	}

	/// Spends the queue: it takes no matches any more.
	int Flatten ( CVexMatch * pTo, int iTag ) override
	{
		Sort ();
		const int iCount = GetLength ();
		for ( int i = 0; i < iCount; i++ )
		{
			m_pSchema->FreeDataPtrs ( pTo[i] );
			pTo[i].Swap ( m_dData[i] );
			if ( iTag >= 0 )
				pTo[i].m_iTag = iTag;
		}
		m_iTotal = 0;
		m_iUsed = m_iSize = 0;
		m_bFinalized = false;
		return iCount;
	}

private:
	bool m_bFull = false;	   ///< the first K are the best so far, the worst of them last; others gather behind them
	bool m_bFinalized = false; ///< exactly the kept matches are there, in order

	void Sort ()
	{
		const MatchSort_fn<COMP> tSort ( m_tState );
		vexSort ( m_dData.Begin (), m_iUsed, tSort, tSort );
	}
};
