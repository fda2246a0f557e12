// Reads doclists by the batch, as far as they lie in memory and hold no attributes; posting_writer.h shows how they are
// laid out. First the numbers of many postings are found, then documents are made of them. The memory of live indexes
// has doclists of its own, and shares only the second step.

#pragma once

#include <bit>
#include <cstdint>
#include <span>

struct ExtDoc_t;

/// In a hitlist position: its low half is the only hit itself.
constexpr uint64_t INLINE_HIT = 1ull << 63;

/// The numbers of a posting as they are stored.
struct alignas ( 16 ) StoredPosting_t
{
	uint32_t m_uGap; ///< to the previous document
	uint32_t m_dRest[3];

	// What they say in plain indexes, with hits inline or apart
	template <bool INLINE_HITS> uint32_t GetHits () const { return m_dRest[INLINE_HITS ? 0 : 2]; }
	template <bool INLINE_HITS> uint32_t GetHitlistGap () const { return m_dRest[INLINE_HITS ? 2 : 0]; }
	uint32_t GetFields () const { return m_dRest[1]; }
	/// The only hit, when it is inline.
	uint32_t GetHit () const { return m_dRest[1] | m_dRest[2] << 23; }
	int GetHitField () const { return int ( m_dRest[2] >> 1 ); }
};

/// What the numbers behind the gap say.
enum StoredHits_e : int
{
	HITS_APART,		///< distance of the hitlist, fields, number of hits
	HITS_INLINE,	///< number of hits, fields, distance of the hitlist; a single hit has their places
	HITS_IN_SEGMENT ///< number of hits, fields, place of the hits; a single hit has its lower 24 bits there
};

/// What the next posting counts from.
struct DoclistPlace_t
{
	uint64_t m_uDocid;
	int64_t m_iHitlist;
};

/// HITS_IN_SEGMENT: the number of hits, and below it their place or the single hit, whose field is the only one.
inline uint64_t vexGetSegmentHits ( const StoredPosting_t & tPosting )
{
	const auto & [uHits, uFields, uPlace] = tPosting.m_dRest;
	return uint64_t ( uHits ) << 32 | uPlace | ( uHits == 1 ? uint32_t ( std::countr_zero ( uFields ) ) << 24 : 0 );
}

struct DocsWanted_t
{
	bool m_bHasHitlist; ///< a single hit lies in the posting; only for inline hits
	uint32_t m_uFields; ///< a document needs the word in one of them
	float m_fIDF;
};

/// There is one for each kind of processor, and all give the same.
struct DoclistDecoder_t
{
	/// Returns the number of postings, and moves pData behind them. Some are left to readers that take one at a time:
	/// the last ones before pEnd, and those with large numbers; so is the end of the list.
	int ( *m_fnReadPostings ) ( const uint8_t *& pData, const uint8_t * pEnd, std::span<StoredPosting_t> dPostings );
	/// The same for ids that lie far apart: those of the documents, which count from uDocid, go to pDocids, and each
	/// gap is 1. Ends where ids would not ascend.
	int ( *m_fnReadFarPostings ) ( const uint8_t *& pData, const uint8_t * pEnd, uint64_t uDocid,
		std::span<StoredPosting_t> dPostings, uint64_t * pDocids );
	/// Returns the number of documents, for which pDocs has room as if all were wanted. By StoredHits_e.
	int ( *m_dMakeDocs[3] ) ( std::span<const StoredPosting_t> dPostings, DoclistPlace_t & tPlace,
		const DocsWanted_t & tWanted, ExtDoc_t * pDocs );
};

extern const DoclistDecoder_t g_tPlainDoclistDecoder;
/// The fastest one that this processor can run.
extern const DoclistDecoder_t & g_tDoclistDecoder;
