// Where a reader may enter a long doclist. Readers only go forward, so the entries are decoded as they are reached.

#pragma once

#include "base/byte_cursor.h"
#include "match/skiplist.h"

class SkiplistCursor_c
{
public:
	/// Nothing to skip.
	SkiplistCursor_c () = default;
	/// Over the entries of a doclist behind the first one, which is its start.
	SkiplistCursor_c ( std::span<const uint8_t> dData, int64_t iDoclist, int iEntries )
		: m_tData ( dData ), m_iLeft ( iEntries )
	{
		m_tNext.m_iOffset = iDoclist;
		ReadNext ();
	}

	/// Goes to the last entry that is not above the id. False when that is the current one.
	bool SkipTo ( uint64_t uBaseDocid )
	{
		if ( !m_bNext || m_tNext.m_uBaseDocid > uBaseDocid ) [[likely]]
			return false;
		do
		{
			m_tEntry = m_tNext;
			ReadNext ();
		} while ( m_bNext && m_tNext.m_uBaseDocid <= uBaseDocid );
		return true;
	}
	/// Whether more than so many entries follow up to the id.
	bool HasMoreUpTo ( int iEntries, uint64_t uBaseDocid ) const
	{
		SkiplistCursor_c tAhead = *this;
		for ( ; tAhead.m_bNext && tAhead.m_tNext.m_uBaseDocid <= uBaseDocid; tAhead.ReadNext () )
			if ( !iEntries-- )
				return true;
		return false;
	}
	const SkiplistEntry_t & GetEntry () const { return m_tEntry; }

private:
	ByteCursor_c m_tData;
	int m_iLeft = 0;
	bool m_bNext = false;
	SkiplistEntry_t m_tEntry;
	SkiplistEntry_t m_tNext;

	void ReadNext ()
	{
		m_bNext = m_iLeft-- > 0;
		if ( !m_bNext )
			return;
		m_tNext.ReadNext ( m_tData );
		m_bNext = !m_tData.IsEof ();
	}
};
