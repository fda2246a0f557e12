// Collects the words of a dictionary that a wildcard stands for. Rare ones can go into one payload, which a single
// posting reader walks; the others stay words.

#pragma once

#include "query/expansion_source.h"
#include "text/dictionary/dict_records.h"

struct DiskExpandedEntry_t
{
	int m_iNameOff; ///< of the length byte in the collector's texts
	int m_iDocs;
	int m_iHits;
};

struct DiskExpandedPayload_t
{
	int m_iDocs;
	int m_iHits;
	int64_t m_iDoclistOffset;
	int m_iDoclistHint;
};

/// What a search will need for the words of a wildcard, in nanoseconds. Some of them are read on their own, the others
/// are merged.
int64_t vexGuessReading ( int64_t iWords, int64_t iOwn, int iExpansionLimit );

class DictEntryDiskPayload_t
{
public:
	DictEntryDiskPayload_t ( bool bPayload, EVexHitless eHitless );
	void Add ( const CVexDictEntry & tWord, int iWordLen );
	int64_t GuessReading ( int iExpansionLimit ) const
	{
		const int64_t iOwn = m_dWordExpand.GetLength ();
		return vexGuessReading ( iOwn + m_dWordPayload.GetLength (), iOwn, iExpansionLimit );
	}
	/// Leaves the arguments alone when nothing was found.
	void Convert ( IVexWordlist::Args_t & tArgs );

private:
	const bool m_bPayload;
	const EVexHitless m_eHitless;
	vex::Vector_T<DiskExpandedEntry_t> m_dWordExpand;
	vex::Vector_T<DiskExpandedPayload_t> m_dWordPayload;
	vex::Vector_T<uint8_t> m_dWordBuf;
};
