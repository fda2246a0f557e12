// Hits on their way to the posting lists: collected word by word, in the layout of the runs that go to a temporary file
// when memory is full. Documents nearly always come by ascending id, so most lists are ready as they are.
//
// A run has its hits as distances to the previous ones, each a number as in run_numbers.h:
//
//   0 0 word, then for each document: its id, its inline attributes, its positions, 0
//
// A word is the byte length of its text and the text, or with dict=crc the distance of its id. The last 0 of a word is
// the first of the next; three zeros end the run. CVexBin reads it.

#pragma once

#include "base/mapped_memory.h"
#include "text/word_hit.h"

#include <functional>

class CVexDict;

/// The order of hits of one document. Of two hits at one place the one with the end-of-field flag comes first, and is
/// kept.
constexpr uint64_t vexHitPlace ( uint32_t uWordPos )
{
	return uint64_t ( uWordPos & ~HitPos::END_FLAG ) << 1 | !HitPos::IsEnd ( uWordPos );
}

class HitPool_c
{
public:
	/// The error text must outlive the pool. So many attributes are stored with each document.
	HitPool_c ( CVexDict * pDict, int iAttrs, CVexString & sError );

	[[nodiscard]] bool Alloc ( int64_t iMaxBytes );
	/// One batch of a source. It may bring the pool beyond its limit, but the next one must wait until the run is
	/// written. False for more than MAX_SOURCE_HITS, which is all the room there is.
	[[nodiscard]] bool Add ( VecTraits_T<const CVexWordHit> dHits, const uint32_t * pAttrs = nullptr );
	int64_t GetHits () const { return m_iHits; }
	bool IsFull () const { return GetMemUse () >= m_iMaxBytes; }
	/// The hits may wait here for ForEachWord(), with half of the memory to spare.
	bool CanStay () const { return GetMemUse () <= m_iMaxBytes / 2; }
	/// Writes everything as a run at the descriptor's place and empties the pool. Returns the bytes of the run, or -1.
	int64_t WriteRun ( int iFD );

	/// A word and all its documents as a run has them. A 0 follows.
	struct WordList_t
	{
		uint64_t m_uWordID;
		const char * m_sKeyword; ///< dict=keywords
		VecTraits_T<const uint8_t> m_dDocuments;
	};
	/// In the order of runs, while the function returns true.
	bool ForEachWord ( const std::function<bool ( const WordList_t & )> & fnWord );

private:
	/// Bytes of a position, a zero and a document id, at the most.
	static constexpr int MAX_RECORD = 16;

	/// The list of a word: its beginning here, the rest in slices of growing size that end in the place of the next.
	struct alignas ( 64 ) Word_t
	{
		uint64_t m_uWordID;
		uint64_t m_uDocID;
		uint8_t * m_pWrite;
		uint32_t m_uPending; ///< the last position; it may still gain the end-of-field flag
		uint32_t m_uWritten; ///< the position before
		uint32_t m_uFirstSlice;
		uint16_t m_uLeft; ///< bytes in the slice
		uint8_t m_uSlices;
		bool m_bUnsorted;
		uint8_t m_dBegin[24];
	};

	CVexDict * m_pDict;
	const bool m_bWordDict;
	const int m_iAttrs;
	CVexString & m_sError;

	int64_t m_iMaxBytes = 0;
	/// Words from its beginning, slices from its end: each is named by its distance from there.
	CVexLargeBuffer<uint8_t> m_dMemory;
	Word_t * m_pWords = nullptr; ///< word 0 is none
	int64_t m_iWords = 0;
	CVexFixedVector<uint32_t> m_dTable; ///< finds words by their ids, unless those have numbers
	int m_iTableShift = 0;
	int64_t m_iSliceBytes = 0;
	int64_t m_iHits = 0;

	/// A document of the current list.
	struct Document_t
	{
		uint64_t m_uDocID;
		uint32_t m_uStart; ///< of its attributes and positions
		uint32_t m_uBytes : 31;
		uint32_t m_bUnsorted : 1;
	};

	vex::Vector_T<uint8_t> m_dList;
	vex::Vector_T<uint8_t> m_dOrdered; ///< the next m_dList
	vex::Vector_T<Document_t> m_dDocuments;
	vex::Vector_T<uint32_t> m_dPositions; ///< of one document

	int64_t GetMemUse () const
	{
		return m_iSliceBytes + m_iWords * int64_t ( sizeof ( Word_t ) + sizeof ( CVexWordHit ) ) +
			   m_dTable.GetLengthBytes ();
	}
	uint8_t * GetSlice ( uint32_t uSlice ) const { return m_dMemory.GetWritePtr () + m_dMemory.GetLength () - uSlice; }
	void Clear ();
	void GrowTable ( int iBits );
	uint32_t GetSlot ( uint64_t uWordID ) const
	{
		return uint32_t ( uWordID * 0x9E3779B97F4A7C15ULL >> m_iTableShift );
	}
	static void StartWord ( Word_t & tWord );
	Word_t & FindWord ( uint64_t uWordID );
	Word_t & GetNumberedWord ( uint64_t uID );
	void AddHit ( Word_t & tWord, uint64_t uDocID, uint32_t uWordPos, const uint32_t * pAttrs );
	void Append ( Word_t & tWord, const uint8_t * pData, int iBytes );
	void AddSlice ( Word_t & tWord );

	/// In the order of runs. Document ids are places of words here.
	vex::Vector_T<CVexWordHit> SortWords () const;
	/// Calls the function for each piece of a list.
	template <typename FN> void ForEachSlice ( const Word_t & tWord, FN fnSlice ) const;
	void GatherList ( const Word_t & tWord );

	// hit_lists.cpp
	/// Brings the documents of the current list in order, each once.
	void SortDocuments ();
	void FindDocuments ();
	void JoinHits ( VecTraits_T<const Document_t> dSame );
};
