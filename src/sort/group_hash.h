// From group keys to slots: made for a known number of groups, filled, and emptied as a whole.

#pragma once

#include "base/vector.h"

#include <bit>

/// Spreads keys of all kinds (small numbers, midnights, bit patterns of floats) over all bits.
inline uint64_t vexMixKey ( uint64_t uKey )
{
	__extension__ using Wide_t = unsigned __int128;
	const Wide_t uProduct = Wide_t ( uKey ) * 0x9E3779B97F4A7C15ull;
	return uint64_t ( uProduct ) ^ uint64_t ( uProduct >> 64 );
}

template <typename VALUE> class CVexFixedHash
{
public:
	explicit CVexFixedHash ( int iCapacity )
		: m_dEntries ( iCapacity ), m_dLinks ( int64_t ( std::bit_ceil ( uint32_t ( iCapacity ) ) ) )
	{
		Reset ();
	}

	void Reset ()
	{
		m_iUsed = 0;
		m_dLinks.Fill ( Link_t () );
	}

	/// The value that the key has already, or null after adding it. The caller keeps count of the capacity.
	VALUE * Add ( const VALUE & tValue, uint64_t uKey )
	{
		int * pLink = &m_dLinks[Bucket ( uKey )].m_iFirst;
		for ( ; *pLink >= 0; pLink = &m_dLinks[*pLink].m_iNext )
			if ( m_dEntries[*pLink].m_uKey == uKey )
				return &m_dEntries[*pLink].m_tValue;
		*pLink = m_iUsed;
		m_dEntries[m_iUsed++] = { uKey, tValue };
		return nullptr;
	}

	VALUE * Find ( uint64_t uKey ) const
	{
		for ( int i = m_dLinks[Bucket ( uKey )].m_iFirst; i >= 0; i = m_dLinks[i].m_iNext )
			if ( m_dEntries[i].m_uKey == uKey )
				return &m_dEntries[i].m_tValue;
		return nullptr;
	}

private:
	struct Entry_t
	{
		uint64_t m_uKey;
		VALUE m_tValue;
	};
	/// Of the bucket and of the entry with the same number.
	struct Link_t
	{
		int m_iFirst = -1;
		int m_iNext = -1;
	};

	CVexFixedVector<Entry_t> m_dEntries;
	CVexFixedVector<Link_t> m_dLinks;
	int m_iUsed = 0;

	int64_t Bucket ( uint64_t uKey ) const
	{
		return int64_t ( vexMixKey ( uKey ) & uint64_t ( m_dLinks.GetLength () - 1 ) );
	}
};
