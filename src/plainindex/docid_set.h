// A set of document ids that is made once and then only asked: an array, or a bit for each id where that is smaller.

#pragma once

#include "base/mapped_memory.h"

class CVexReader;

/// A bit for each id from the first one to the last.
class IdBits_c
{
public:
	[[nodiscard]] bool Alloc ( uint64_t uFirst, uint64_t uLast, CVexString & sError )
	{
		m_uFirst = uFirst;
		return m_dBits.Alloc ( int64_t ( ( uLast - uFirst ) / 32 + 1 ), sError );
	}
	bool IsEmpty () const { return m_dBits.IsEmpty (); }
	/// Ids outside are left out, as those of damaged files may be.
	void Add ( uint64_t uID )
	{
		if ( const uint64_t uBit = uID - m_uFirst; uBit / 32 < uint64_t ( m_dBits.GetLength () ) )
			m_dBits[int64_t ( uBit / 32 )] |= 1u << uBit % 32;
	}
	bool Has ( uint64_t uID ) const
	{
		const uint64_t uBit = uID - m_uFirst;
		return uBit / 32 < uint64_t ( m_dBits.GetLength () ) && m_dBits[int64_t ( uBit / 32 )] >> uBit % 32 & 1;
	}

private:
	CVexLargeBuffer<uint32_t> m_dBits;
	uint64_t m_uFirst = 0;
};

class CVexDocidList
{
public:
	/// Reads the ids of an attribute file, whose rows ascend.
	[[nodiscard]] bool Init ( int iRowSize, int64_t iRows, CVexReader & tAttrs, CVexString & sError );
	bool Contains ( uint64_t uDocid ) const;

private:
	CVexLargeBuffer<uint64_t> m_dDocid;
	IdBits_c m_tBits;
	bool m_bArray = true;
	uint64_t m_uMinID = UINT64_MAX;
	uint64_t m_uMaxID = 0;

	bool Alloc ( int64_t iRows, CVexString & sError );
	void Add ( int64_t iRow, uint64_t uDocid );
};
