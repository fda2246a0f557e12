// The words in the memory of a live index that a wildcard stands for. Words that all segments together have only in few
// documents are merged into one payload; segments don't matter otherwise, so that a search finds and weighs the same as
// over a disk chunk.

#pragma once

#include "query/expansion_source.h"
#include "rt/segment_codecs.h"

struct RtSubstringPayload_t : IVexExpansionPayload
{
	struct Doclist_t
	{
		uint32_t m_uPos;
		uint32_t m_uDocs;
	};
	int m_iTotalDocs = 0;
	int m_iTotalHits = 0;
	vex::Vector_T<vex::Vector_T<Doclist_t>> m_dSegments; ///< of each segment, in the order of the stream
};

class DictEntryRtPayload_t
{
public:
	void Add ( const RtWord_t & tWord, int iSegment );
	/// Whether the search has no time for more words.
	bool MustEnd ( IVexWordlist::Args_t & tArgs ) const;
	/// Leaves the arguments alone when nothing was found.
	void Convert ( IVexWordlist::Args_t & tArgs, int iSegments );

private:
	struct Entry_t
	{
		int64_t m_iName; ///< of the length byte
		int m_iSegment;
		uint32_t m_uDocs;
		uint32_t m_uHits;
		uint32_t m_uDoclistPos;
	};
	vex::Vector_T<Entry_t> m_dFound;
	vex::Vector_T<uint8_t> m_dNames;

	std::string_view GetName ( const Entry_t & tEntry ) const
	{
		const uint8_t * pName = m_dNames.Begin () + tEntry.m_iName;
		return { reinterpret_cast<const char *> ( pName ) + 1, *pName };
	}
};
