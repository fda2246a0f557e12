// Hits on their way to the posting lists: collected in a pool, sorted, written to a temporary file as runs that CVexBin
// reads back.
//
// A run has its hits as distances to the previous ones, each a number with its lowest 7 bits first:
//
//   0 0 word, then for each document: its id, its inline attributes, its positions, 0
//
// A word is the byte length of its text and the text, or with dict=crc the distance of its id. Three zeros end the run.
// For a word without hitlists the number of hits and the mask of fields stand for the positions and their 0; where only
// listed words are without, positions are doubled, and the number of hits is the odd one.

#pragma once

#include "base/index_settings.h"
#include "base/mapped_memory.h"
#include "base/word_hit.h"
#include "plainindex/row_lookup.h"

class CVexDict;

/// By word, document and position. Of two hits at one place the one with the end-of-field flag comes first, and is
/// kept.
struct CmpHit_fn
{
	static uint64_t Place ( uint32_t uWordPos )
	{
		return uint64_t ( uWordPos & ~HitPos::END_FLAG ) << 1 | !HitPos::IsEnd ( uWordPos );
	}
	bool operator() ( const CVexWordHit & a, const CVexWordHit & b ) const
	{
		if ( a.m_uWordID != b.m_uWordID )
			return a.m_uWordID < b.m_uWordID;
		if ( a.m_uDocID != b.m_uDocID )
			return a.m_uDocID < b.m_uDocID;
		return Place ( a.m_uWordPos ) < Place ( b.m_uWordPos );
	}
};

/// Collects hits up to a limit and sorts them. Half of its memory serves the sort.
class HitPool_c
{
public:
	/// The pool may be filled beyond the limit by one batch of a source.
	[[nodiscard]] bool Alloc ( int64_t iMaxHits, CVexString & sError );
	void Add ( VecTraits_T<const CVexWordHit> dHits );
	int64_t GetLength () const { return m_iHits; }
	bool IsFull () const { return m_iHits >= m_iMaxHits; }

	/// The hits in order; valid until the next Add().
	VecTraits_T<CVexWordHit> Sort ();
	void Clear ();
	void Free () { m_dMemory.Reset (); }

private:
	CVexLargeBuffer<uint8_t> m_dMemory;
	CVexWordHit * m_pHits = nullptr;
	CVexWordHit * m_pSpare = nullptr;
	int64_t m_iHits = 0;
	int64_t m_iMaxHits = 0;
	bool m_bAscending = true; ///< hits came by document and position, as they nearly always do
	uint64_t m_uWordBits = 0; ///< all that occur in word ids

	void SortByWord ();
};

class HitRunWriter_c
{
public:
	/// Everything must outlive the writer; the words without hitlists ascend.
	HitRunWriter_c ( EVexHitless eHitless, const vex::Vector_T<uint64_t> & dHitlessWords, CVexDict * pDict,
		int iBufferSize, CVexString & sError );

	/// Writes sorted hits at the descriptor's place. With inline attributes, the rows have every document of the hits
	/// and ascend. Returns the bytes written, or -1.
	int64_t cidxWriteRawVLB ( int iFD, VecTraits_T<const CVexWordHit> dHits, const uint32_t * pRows = nullptr,
		int iRows = 0, int iStride = 0 );

private:
	const EVexHitless m_eHitless;
	const vex::Vector_T<uint64_t> & m_dHitlessWords;
	CVexDict * m_pDict;
	const bool m_bWordDict;
	CVexFixedVector<uint8_t> m_dBuffer;
	CVexString & m_sError;
	RowLookup_c m_tRows;

	uint8_t * PutWord ( uint8_t * pOut, uint64_t uWordID, uint64_t uPrevID );
	uint8_t * PutAttrs ( uint8_t * pOut, uint64_t uDocID, int iAttrs );
};
