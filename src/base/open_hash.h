// An open-addressing hash from 64-bit keys to small values, for group keys, documents and words.

#pragma once

#include "base/sort.h"

#include <cstdint>
#include <memory>

template <typename T> class CVexHash
{
public:
	struct Entry_t
	{
		int64_t m_iKey = FREE;
		T m_tValue{};
	};

	explicit CVexHash ( int iSlots = 256 ) { Allocate ( iSlots > 0 ? 1 << vexLog2 ( uint64_t ( iSlots ) - 1 ) : 0 ); }

	/// False, and the old value stays, when the key exists.
	bool Add ( int64_t iKey, const T & tValue )
	{
		int iLengthBefore = GetLength ();
		T & tSlot = Acquire ( iKey );
		if ( GetLength () == iLengthBefore )
			return false;
		tSlot = tValue;
		return true;
	}

	/// The value of the key, a fresh one when there is none.
	T & Acquire ( int64_t iKey )
	{
		if ( iKey >= DELETED ) [[unlikely]]
		{
			Entry_t & tSide = m_dSide[iKey - DELETED];
			if ( tSide.m_iKey == FREE )
			{
				tSide = { 0, T{} };
				m_iSideCount++;
			}
			return tSide.m_tValue;
		}
		while ( true )
		{
			Entry_t * pReused = nullptr;
			for ( int i = Home ( iKey ); m_iSize; i = ( i + 1 ) & ( m_iSize - 1 ) )
			{
				Entry_t & tEntry = m_dEntries[i];
				if ( tEntry.m_iKey == iKey )
					return tEntry.m_tValue;
				if ( tEntry.m_iKey == DELETED )
					pReused = &tEntry;
				if ( tEntry.m_iKey != FREE )
					continue;
				if ( !pReused )
				{
					if ( m_iOccupied >= m_iFillLimit )
						break;
					pReused = &tEntry;
					m_iOccupied++;
				}
				Entry_t & tNew = *pReused;
				tNew = { iKey, T{} };
				m_iCount++;
				return tNew.m_tValue;
			}
			Grow ();
		}
	}

	T * Find ( int64_t iKey ) const
	{
		Entry_t * pEntry = FindEntry ( iKey );
		return pEntry ? &pEntry->m_tValue : nullptr;
	}
	Entry_t * FindEntry ( int64_t iKey ) const
	{
		if ( iKey >= DELETED ) [[unlikely]]
		{
			Entry_t & tSide = m_dSide[iKey - DELETED];
			return tSide.m_iKey == FREE ? nullptr : &tSide;
		}
		for ( int i = Home ( iKey ); m_iSize; i = ( i + 1 ) & ( m_iSize - 1 ) )
		{
			Entry_t & tEntry = m_dEntries[i];
			if ( tEntry.m_iKey == iKey )
				return &tEntry;
			if ( tEntry.m_iKey == FREE )
				break;
		}
		return nullptr;
	}
	bool Delete ( int64_t iKey )
	{
		Entry_t * pEntry = FindEntry ( iKey );
		if ( !pEntry )
			return false;
		bool bSide = iKey >= DELETED;
		*pEntry = { bSide ? FREE : DELETED, T{} };
		( bSide ? m_iSideCount : m_iCount )--;
		return true;
	}
	void Clear ()
	{
		for ( int i = 0; i < m_iSize; i++ )
			m_dEntries[i] = Entry_t ();
		for ( Entry_t & tSide : m_dSide )
			tSide = Entry_t ();
		m_iCount = m_iOccupied = m_iSideCount = 0;
	}

	int GetLength () const { return m_iCount + m_iSideCount; }

	/// Calls fnVisit ( key, value ) for every entry, in no useful order.
	template <typename VISIT> void ForEach ( VISIT && fnVisit ) const
	{
		for ( int i = 0; i < m_iSize; i++ )
			if ( m_dEntries[i].m_iKey < DELETED )
				fnVisit ( m_dEntries[i].m_iKey, m_dEntries[i].m_tValue );
		for ( int i = 0; i < 2; i++ )
			if ( m_dSide[i].m_iKey != FREE )
				fnVisit ( DELETED + i, m_dSide[i].m_tValue );
	}

private:
	// These two keys mark slots. Entries with them as real keys live beside the table, where any other key means
	// "used".
	static constexpr int64_t FREE = INT64_MAX;
	static constexpr int64_t DELETED = INT64_MAX - 1;

	std::unique_ptr<Entry_t[]> m_dEntries;
	int m_iSize = 0;
	int m_iCount = 0;
	int m_iOccupied = 0; ///< slots that are not free: deleted ones lengthen the probing as used ones do
	int m_iFillLimit = 0;
	mutable Entry_t m_dSide[2];
	int m_iSideCount = 0;

	int Home ( int64_t iKey ) const
	{
		return int (
			( uint32_t ( uint64_t ( iKey ) * 0x607CBB77u ) ^ uint32_t ( iKey >> 32 ) ) & uint32_t ( m_iSize - 1 ) );
	}
	void Allocate ( int iSize )
	{
		m_dEntries.reset ( iSize ? new Entry_t[iSize] : nullptr );
		m_iSize = iSize;
		m_iFillLimit = int ( float ( iSize ) * 0.95f );
	}
	void Grow ()
	{
		std::unique_ptr<Entry_t[]> dOld = std::move ( m_dEntries );
		int iOldSize = m_iSize;
		// a table full of deleted slots only needs them back
		bool bDeleted = m_iCount * 2 < m_iFillLimit;
		Allocate ( !iOldSize ? 8 : bDeleted ? iOldSize : iOldSize * 2 );
		for ( int iOld = 0; iOld < iOldSize; iOld++ )
		{
			if ( dOld[iOld].m_iKey >= DELETED )
				continue;
			int i = Home ( dOld[iOld].m_iKey );
			while ( m_dEntries[i].m_iKey != FREE )
				i = ( i + 1 ) & ( m_iSize - 1 );
			m_dEntries[i] = std::move ( dOld[iOld] );
		}
		m_iOccupied = m_iCount;
	}
};
