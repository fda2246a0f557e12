// What documents weigh over the next few thousand ids: each word of an OR adds its share, then they are read in order.
// Unlike merging, this takes no branches that nobody can foretell.

#pragma once

#include "match/eval_node.h"

#include <algorithm>
#include <bit>
#include <utility>

/// CELL is what is known of a document so far.
template <typename CELL> class DocWindow_T : public ReusedMemory_c
{
public:
	/// Cells that fit into the nearest cache.
	static constexpr uint64_t SIZE = 4096;

	/// The window must be empty. It may end earlier than its room does.
	void MoveTo ( uint64_t uFirst, uint64_t uEnd = DOCID_MAX )
	{
		m_uFirst = uFirst;
		m_uEnd = std::min ( std::min ( uFirst, DOCID_MAX - SIZE ) + SIZE, uEnd );
	}
	uint64_t GetEnd () const { return m_uEnd; }
	bool IsEmpty () const { return !m_uUsed; }

	/// fnAdd gets the cell of each document. Returns the first one that lies outside of the window: behind it, unless
	/// the index is damaged.
	template <typename ADD> const ExtDoc_t * Add ( const ExtDoc_t * pDoc, const ADD & fnAdd )
	{
		const uint64_t uSize = m_uEnd - m_uFirst;
		uint64_t uPlace = pDoc->m_uDocid - m_uFirst;
		if ( uPlace >= uSize )
			return pDoc;
		const uint64_t uFirst = uPlace;
		uint64_t uLast;
		do
		{
			fnAdd ( m_dCells[uPlace], *pDoc );
			m_dFound[uPlace / 64] |= 1ull << uPlace % 64;
			uLast = uPlace;
			uPlace = ( ++pDoc )->m_uDocid - m_uFirst;
		} while ( uPlace < uSize );
		m_uUsed |= ( 2ull << uLast / 64 ) - ( 1ull << uFirst / 64 );
		return pDoc;
	}
	/// Takes documents out until fnTake, which gets the number of those before, has taken so many, and returns how
	/// many.
	template <typename TAKE> int Take ( int iWanted, const TAKE & fnTake )
	{
		int iDocs = 0;
		for ( ; m_uUsed; m_uUsed &= m_uUsed - 1 )
		{
			const uint64_t uWord = uint64_t ( std::countr_zero ( m_uUsed ) );
			uint64_t uFound = m_dFound[uWord];
			for ( ; uFound && iDocs < iWanted; uFound &= uFound - 1 )
			{
				const uint64_t uPlace = uWord * 64 + uint64_t ( std::countr_zero ( uFound ) );
				iDocs += fnTake ( iDocs, m_uFirst + uPlace, std::exchange ( m_dCells[uPlace], CELL () ) );
			}
			m_dFound[uWord] = uFound;
			if ( uFound )
				break;
		}
		return iDocs;
	}

	void Empty ()
	{
		Take ( 1, [] ( int, uint64_t, const CELL & ) { return false; } );
	}

private:
	CELL m_dCells[SIZE];
	uint64_t m_dFound[SIZE / 64] = {};
	static_assert ( SIZE / 64 == 64 );
	uint64_t m_uUsed = 0; ///< m_dFound[i] is 0 where bit i is
	uint64_t m_uFirst = 0;
	uint64_t m_uEnd = 0;
};
