// Reads doclists by the batch, as far as they lie in memory and hold no attributes; posting_writer.h shows how they are
// laid out. First the numbers of many postings are found, then documents are made of them.

#pragma once

#include <cstdint>
#include <span>

struct ExtDoc_t;

/// The numbers of a posting as they are stored.
struct alignas ( 16 ) StoredPosting_t
{
	uint32_t m_uGap; ///< to the previous document
	uint32_t m_dRest[3];
};

/// What the next posting counts from.
struct DoclistPlace_t
{
	uint64_t m_uDocid;
	int64_t m_iHitlist;
};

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
	/// Returns the number of documents, for which pDocs has room as if all were wanted. Without and with inline hits.
	int ( *m_dMakeDocs[2] ) ( std::span<const StoredPosting_t> dPostings, DoclistPlace_t & tPlace,
		const DocsWanted_t & tWanted, ExtDoc_t * pDocs );
};

extern const DoclistDecoder_t g_tPlainDoclistDecoder;
/// The fastest one that this processor can run.
extern const DoclistDecoder_t & g_tDoclistDecoder;
