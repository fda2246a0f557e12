// Remembers what became of frequent tokens: nine words in ten need no wordforms, stemmer, stopwords and checksum again.
// A token has one place, and the last one takes it.

#pragma once

#include "base/vector.h"
#include "text/dictionary/short_token.h"

class WordCache_c
{
public:
	struct alignas ( 32 ) Entry_t
	{
		ShortToken_t m_tToken;
		uint64_t m_uWordID;
	};

	/// Before it, there are no places.
	void Reset ()
	{
		m_dEntries.Reset ( 1 << ENTRY_BITS );
		memset ( m_dEntries.Begin (), 0, m_dEntries.GetLengthBytes () );
	}
	bool IsEmpty () const { return m_dEntries.IsEmpty (); }
	Entry_t & GetPlace ( const ShortToken_t & tToken )
	{
		return m_dEntries[int64_t ( tToken.GetHash () >> ( 64 - ENTRY_BITS ) )];
	}

private:
	static constexpr int ENTRY_BITS = 14;

	CVexFixedVector<Entry_t> m_dEntries;
};
