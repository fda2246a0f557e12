// A batch of documents in memory: words, documents and hits as compressed streams, attribute rows and their values.
// Where is what:
//
//   segment_codecs.h  readers and writers of the streams
//   infix_bloom.h     which blocks of words may hold a part of a word
//   segment_wildcards.h  the words that a wildcard stands for
//   accumulator.h     collects the documents of a transaction and makes a segment of them
//   merge_segments.h  makes one segment of two
//   rt_index.h        the live index, which keeps a list of segments
//   snapshot.h        all that it is at one moment: segments, disk chunks and kill-lists
//
// Streams never change once a segment is built. What changes is replaced as a whole, so that a search that began before
// goes on with the old state: the kill-list, and rows when their lists change or a save reads them.

#pragma once

#include "base/locks.h"
#include "base/refcount.h"
#include "base/sort.h"
#include "base/vector.h"
#include "index/row_table.h"

#include <atomic>
#include <cstdint>
#include <span>

class CVexSchema;
struct MvaAttrs_t;

/// Document ids, ascending and unique. Never changes once others can see it.
struct KlistRefcounted_t : public IVexRefcountedMT
{
	CVexFixedVector<uint64_t> m_dIds;

	KlistRefcounted_t () = default;
	explicit KlistRefcounted_t ( VecTraits_T<const uint64_t> dIds ) : m_dIds ( dIds.GetLength () )
	{
		std::copy ( dIds.begin (), dIds.end (), m_dIds.begin () );
	}
	/// With more ids, ascending and new. There may be few of them for a long list, so what lies between is copied as it
	/// is.
	KlistRefcounted_t ( const KlistRefcounted_t & tOld, VecTraits_T<const uint64_t> dNew );
	bool Contains ( uint64_t uID ) const
	{
		const uint64_t * pFound = std::lower_bound ( m_dIds.begin (), m_dIds.end (), uID );
		return pFound != m_dIds.end () && *pFound == uID;
	}
};
using KlistPtr_t = CVexRefcountedPtr<const KlistRefcounted_t>;

/// Tells of ascending ids whether a list has them. Most steps are short.
class KlistCursor_c
{
public:
	KlistCursor_c () = default;
	explicit KlistCursor_c ( const KlistRefcounted_t & tList )
		: m_pNext ( tList.m_dIds.begin () ), m_pEnd ( tList.m_dIds.end () )
	{
	}
	bool IsAtEnd () const { return m_pNext == m_pEnd; }
	bool Contains ( uint64_t uID )
	{
		if ( m_pNext < m_pEnd && *m_pNext < uID )
			SkipTo ( uID );
		return m_pNext < m_pEnd && *m_pNext == uID;
	}

private:
	const uint64_t * m_pNext = nullptr;
	const uint64_t * m_pEnd = nullptr;

	void SkipTo ( uint64_t uID )
	{
		int64_t iStep = 1;
		for ( ; iStep < m_pEnd - m_pNext && m_pNext[iStep] < uID; iStep *= 2 )
			m_pNext += iStep;
		m_pNext = std::lower_bound ( m_pNext + 1, m_pNext + std::min ( iStep, m_pEnd - m_pNext ), uID );
	}
};

/// Texts and JSON values, each behind its length as vexPackStrlen() writes it. Byte 0 stands for empty ones.
struct RtTexts_t : public IVexRefcountedMT
{
	VexTightVector_T<uint8_t> m_dPool;
	bool m_bSaving = false;		   ///< as for rows
	mutable CVexMutex m_tJsonLock; ///< held by updates, and by merges while they copy a document's values

	RtTexts_t () { m_dPool.Add ( 0 ); }
	RtTexts_t ( const RtTexts_t & rhs ) : IVexRefcountedMT ( rhs ), m_dPool ( rhs.m_dPool ) {}
};

/// The rows of a segment in the order of their ids, and the values that don't fit into a row. A row is the id in two
/// words, the low one first, then the attributes.
struct RtRows_t : public IVexRefcountedMT
{
	int m_iRowCount = 0;
	int m_iStride = 0; ///< words of a row
	/// A save reads them, and has to show the index after one transaction: updates change a copy.
	bool m_bSaving = false;
	VexTightVector_T<uint32_t> m_dRowData;
	CVexRefcountedPtr<RtTexts_t> m_pTexts; ///< copies of the rows share them: only JSON values ever change
	/// Lists, each behind the number of its words. Word 0 stands for empty ones.
	VexTightVector_T<uint32_t> m_dMvaPool;
	int64_t m_iUnusedListWords = 0; ///< that updates have left in the pool

	RtRows_t ();
	const uint32_t * GetRow ( int64_t i ) const { return m_dRowData.Begin () + i * m_iStride; }
	RowTable_c GetTable () const { return { m_dRowData.Begin (), m_iRowCount, m_iStride }; }
	/// Null when there is none.
	const uint32_t * FindRow ( uint64_t uID ) const;
	int64_t GetUsedRam () const;
	/// Copies the lists of one of these rows, which came with that pool, into the pool of these.
	void TakeLists (
		VecTraits_T<const uint32_t> dPool, const MvaAttrs_t & tMvaAttrs, const CVexSchema & tSchema, uint32_t * pRow );
	/// Puts a list in the place of another one, or behind all if it is longer; before others see these rows. Returns
	/// its place.
	uint64_t ReplaceList ( uint64_t uOld, VecTraits_T<const uint32_t> dList );
	/// When they are most of the pool; before others see these rows.
	void DropUnusedLists ( const CVexSchema & tSchema );
	/// Whether these can be rows of an index: their texts and lists lie within the pools.
	bool FitsSchema ( const CVexSchema & tSchema ) const;
};

/// Opens a block of words.
struct RtWordCheckpoint_t
{
	uint64_t m_uWordKey = 0; ///< the id, or where the text begins in the texts of the checkpoints
	int m_iWordPos = 0;		 ///< in the word stream
};

/// Words from one checkpoint to the next, and one more: the first checkpoint comes with word number 48, each further
/// one 47 words later.
constexpr int RT_CHECKPOINT_STEP = 48;
/// Bytes or numbers of one stream or pool of a segment: a longer one could not be loaded again.
constexpr int64_t RT_MAX_STREAM = 0x6AAAAA80;

/// How the words of a segment lie in its streams, which does not say it.
struct SegmentFormat_t
{
	bool m_bKeywords = true;
	int m_iCheckpointStep = RT_CHECKPOINT_STEP;
	int m_iMinInfixLen = 0;
	bool m_bExactForms = false; ///< words as written are there, too, behind a mark
	bool m_bUtf8 = true;
};

/// The words of the documents, where they stand, and what finds them. Never changes once others can see it.
struct RtStreams_t : public IVexRefcountedMT
{
	VexTightVector_T<uint8_t> m_dWordStream;
	vex::Vector_T<RtWordCheckpoint_t> m_dCheckpointList;
	vex::Vector_T<uint8_t> m_dCheckpointText; ///< zero-terminated; dict=keywords
	VexTightVector_T<uint64_t> m_dBloomWords;
	VexTightVector_T<uint8_t> m_dDocStream;
	VexTightVector_T<uint8_t> m_dHitStream;

	int64_t GetUsedRam () const;
};

/// A segment at one moment. What changes takes its place as a copy, which shares the rest.
struct RtSegment_t : public IVexRefcountedMT
{
	static std::atomic<int64_t> m_iSegments; ///< numbers them

	int m_iSerial = 0; ///< a newer segment has a greater number
	CVexRefcountedPtr<RtStreams_t> m_pStreams;
	CVexRefcountedPtr<RtRows_t> m_pRows; ///< updates change values that fit into a row in place
	KlistPtr_t m_pKilledIds;
	int m_iLiveRowCount = 0;

	RtSegment_t ();
	/// With a number that was stored.
	explicit RtSegment_t ( int iSerial );

	const uint32_t * FindAliveRow ( uint64_t uID ) const
	{
		return m_pKilledIds->Contains ( uID ) ? nullptr : m_pRows->FindRow ( uID );
	}
	int GetMergeFactor () const { return m_pRows->m_iRowCount; }
	int64_t GetUsedRam () const { return m_pStreams->GetUsedRam () + m_pRows->GetUsedRam (); }
};
using SegmentPtr_t = CVexRefcountedPtr<RtSegment_t>;
