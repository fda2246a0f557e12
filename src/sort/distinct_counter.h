// COUNT(DISTINCT): which values each group has seen. A match that stands for a whole group already brings a count of
// its own, and the greatest count of a value holds.

#pragma once

#include "sort/group_hash.h"

class CVexUniqounter
{
public:
	void Add ( int64_t iGroup, int64_t iValue, int iCount )
	{
		if ( ( m_iUsed + 1 ) * 3 > m_dEntries.GetLength () * 2 )
			Grow ( m_dEntries.GetLength () ? m_dEntries.GetLength () * 2 : 1024 );
		Entry_t & tEntry = Place ( iGroup, iValue );
		if ( !tEntry.m_bUsed )
		{
			tEntry = { iGroup, iValue, iCount, true };
			m_iUsed++;
		}
		else
			tEntry.m_iCount = std::max ( tEntry.m_iCount, iCount );
	}

	/// Calls fnCount ( group, count ) for every value of every group; a group's sum is its number of values.
	template <typename COUNT> void ForEach ( COUNT && fnCount ) const
	{
		for ( const Entry_t & tEntry : m_dEntries )
			if ( tEntry.m_bUsed )
				fnCount ( tEntry.m_iGroup, tEntry.m_iCount );
	}

	/// Forgets the groups for which fnIsKept ( group ) is false.
	template <typename KEPT> void Compact ( KEPT && fnIsKept )
	{
		int64_t iKept = 0;
		for ( Entry_t & tEntry : m_dEntries )
		{
			tEntry.m_bUsed = tEntry.m_bUsed && fnIsKept ( tEntry.m_iGroup );
			iKept += tEntry.m_bUsed;
		}
		if ( iKept != m_iUsed )
			Grow ( std::max ( int64_t ( 1024 ), int64_t ( std::bit_ceil ( uint64_t ( iKept * 2 ) ) ) ) );
	}

	void Reset ()
	{
		m_dEntries.Reset ( 0 );
		m_iUsed = 0;
	}

private:
	struct Entry_t
	{
		int64_t m_iGroup = 0;
		int64_t m_iValue = 0;
		int m_iCount = 0;
		bool m_bUsed = false;
	};

	CVexFixedVector<Entry_t> m_dEntries; ///< a power of two; an entry stands at its place or behind it
	int64_t m_iUsed = 0;

	Entry_t & Place ( int64_t iGroup, int64_t iValue )
	{
		const uint64_t uMask = uint64_t ( m_dEntries.GetLength () - 1 );
		uint64_t uPlace = vexMixKey ( vexMixKey ( uint64_t ( iGroup ) ) + uint64_t ( iValue ) );
		for ( ;; uPlace++ )
		{
			Entry_t & tEntry = m_dEntries[int64_t ( uPlace & uMask )];
			if ( !tEntry.m_bUsed || ( tEntry.m_iGroup == iGroup && tEntry.m_iValue == iValue ) )
				return tEntry;
		}
	}
	void Grow ( int64_t iSize )
	{
		CVexFixedVector<Entry_t> dOld ( iSize );
		dOld.SwapData ( m_dEntries );
		m_iUsed = 0;
		for ( const Entry_t & tEntry : dOld )
			if ( tEntry.m_bUsed )
			{
				Place ( tEntry.m_iGroup, tEntry.m_iValue ) = tEntry;
				m_iUsed++;
			}
	}
};
