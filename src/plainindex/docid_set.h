// A set of document ids that is made once and then only asked: an array, or a bit for each id where that is smaller.

#pragma once

#include "base/mapped_memory.h"

class CVexReader;

class CVexDocidList
{
public:
	/// Reads the ids of an attribute file, whose rows ascend.
	[[nodiscard]] bool Init ( int iRowSize, int64_t iRows, CVexReader & tAttrs, CVexString & sError );
	bool Contains ( uint64_t uDocid ) const;

private:
	CVexLargeBuffer<uint64_t> m_dDocid;
	CVexLargeBuffer<uint32_t> m_dBits;
	bool m_bArray = true;
	uint64_t m_uMinID = UINT64_MAX;
	uint64_t m_uMaxID = 0;

	bool Alloc ( int64_t iRows, CVexString & sError );
	void Add ( int64_t iRow, uint64_t uDocid );
};
