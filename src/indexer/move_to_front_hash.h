// A counting hash for words, which come with very uneven frequencies: a word that was found moves to the front of its
// chain, so frequent words are found at the first look.

#pragma once

#include "base/checksum.h"
#include "text/dictionary/hitblock_keywords.h"

#include <cstring>

template <typename T, int SIZE> class CVexMTFHash
{
	static_assert ( ( SIZE & ( SIZE - 1 ) ) == 0, "the number of chains must be a power of two" );

public:
	CVexMTFHash () : m_dHeads ( SIZE ) { m_dHeads.Fill ( nullptr ); }

	/// The value of the key, made new when there is none.
	T & Add ( const uint8_t * pKey, int iLength, const T & tDefault )
	{
		Entry_t ** ppHead = &m_dHeads[vexCRC32 ( pKey, iLength ) & ( SIZE - 1 )];
		Entry_t ** ppLink = ppHead;
		for ( ; *ppLink; ppLink = &( *ppLink )->m_pNext )
		{
			Entry_t * pEntry = *ppLink;
			if ( pEntry->m_iLength != iLength || memcmp ( pEntry->m_pKey, pKey, iLength ) )
				continue;
			if ( ppLink != ppHead )
			{
				*ppLink = pEntry->m_pNext;
				pEntry->m_pNext = *ppHead;
				*ppHead = pEntry;
			}
			return pEntry->m_tValue;
		}
		*ppLink = m_tEntries.New ();
		**ppLink = { m_tKeys.Add ( pKey, iLength ), nullptr, iLength, tDefault };
		return ( *ppLink )->m_tValue;
	}

	/// Chain by chain, each from its front.
	template <typename FN> void ForEach ( FN && fnApply ) const
	{
		for ( const Entry_t * pEntry : m_dHeads )
			for ( ; pEntry; pEntry = pEntry->m_pNext )
				fnApply ( reinterpret_cast<const char *> ( pEntry->m_pKey ), pEntry->m_tValue );
	}

private:
	struct Entry_t
	{
		const uint8_t * m_pKey;
		Entry_t * m_pNext;
		int m_iLength;
		T m_tValue;
	};
	/// Entries never move.
	class EntryPool_c
	{
	public:
		Entry_t * New ()
		{
			if ( m_iUsed == CHUNK )
			{
				m_dChunks.Add ( std::make_unique<Entry_t[]> ( CHUNK ) );
				m_iUsed = 0;
			}
			return &m_dChunks.Last ()[m_iUsed++];
		}

	private:
		static constexpr int CHUNK = 4096;
		vex::Vector_T<std::unique_ptr<Entry_t[]>> m_dChunks;
		int m_iUsed = CHUNK;
	};

	CVexFixedVector<Entry_t *> m_dHeads;
	EntryPool_c m_tEntries;
	CVexTextPool m_tKeys;
};
