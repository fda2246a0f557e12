// Keeps the best K matches without a heap: matches gather in a buffer of 4K, which is sorted and cut when it is full.

#pragma once

#include "sort/match_queue.h"

template <typename COMP, bool NOTIFY> class CVexKbufferMatchQueue final : public CVexMatchQueueTraits
{
public:
	CVexKbufferMatchQueue ( int iSize, bool bUsesAttrs ) : CVexMatchQueueTraits ( iSize * 4, bUsesAttrs )
	{
		m_iSize = iSize;
		if constexpr ( NOTIFY )
			m_dJustPopped.Reserve ( m_dData.GetLength () );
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
		if ( m_pWorst && COMP::IsLess ( tEntry, *m_pWorst, m_tState ) )
			return true;

		m_bFinalized = false;
		m_iUsed++;
		m_pSchema->CloneMatch ( *First (), tEntry );
		if constexpr ( NOTIFY )
			m_iJustPushed = tEntry.m_uDocID;

		if ( m_iTotal == m_iSize )
			Sort ();
		else if ( m_iUsed == m_dData.GetLength () )
		{
			Sort ();
			for ( CVexMatch * pDropped = First (); m_iUsed > m_iSize; m_iUsed--, pDropped++ )
			{
				if constexpr ( NOTIFY )
					m_dJustPopped.Add ( pDropped->m_uDocID );
				m_pSchema->FreeDataPtrs ( *pDropped );
			}
		}
		else
			return true;
		m_pWorst = First ();
		m_bFinalized = true;
		return true;
	}

	/// Always in the order of the result.
	void Finalize ( IVexMatchProcessor & tProcessor, bool ) override
	{
		if ( !m_bFinalized )
		{
			Sort ();
			for ( ; m_iUsed > m_iSize; m_iUsed-- )
				FreeRow ( *First () );
			m_bFinalized = true;
		}
		for ( int i = 1; i <= m_iUsed; i++ )
			tProcessor.Process ( m_dData.end () - i );
	}

	/// Spends the queue: it takes no matches any more.
	int Flatten ( CVexMatch * pTo, int iTag ) override
	{
		Sort ();
		const int iCount = GetLength ();
		for ( int i = 0; i < iCount; i++ )
		{
			m_pSchema->FreeDataPtrs ( pTo[i] );
			pTo[i].Swap ( m_dData.end ()[-1 - i] );
			if ( iTag >= 0 )
				pTo[i].m_iTag = iTag;
		}
		m_iTotal = 0;
		m_iUsed = m_iSize = 0;
		m_bFinalized = false;
		return iCount;
	}

private:
	CVexMatch * m_pWorst = nullptr; ///< of the matches that the last sort kept
	bool m_bFinalized = false;		///< exactly the kept matches are there, in order

	/// The buffer fills from its end; sorted, its last match is the best.
	CVexMatch * First () const { return m_dData.end () - m_iUsed; }
	void FreeUnkeptRows () override
	{
		for ( CVexMatch * pMatch = m_dData.Begin (); pMatch < First (); pMatch++ )
			FreeRow ( *pMatch );
	}
	void Sort ()
	{
		const MatchSort_fn<COMP> tSort ( m_tState );
		vexSort ( First (), m_iUsed, tSort, tSort );
	}
};
