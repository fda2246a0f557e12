// One of the two indexes of a merge: its postings in step with its dictionary, and copied as they are where nothing
// changes.

#pragma once

#include "base/bitvec.h"
#include "base/open_hash.h"
#include "plainindex/dict_scanner.h"
#include "plainindex/disk_posting_reader.h"
#include "plainindex/docid_set.h"
#include "plainindex/merge/lists_ahead.h"
#include "plainindex/plain_index.h"
#include "plainindex/posting_writer.h"

#include <memory>
#include <optional>

class IVexFilter;

class MergeSide_c
{
public:
	/// Documents in the ascending list are passed over, and those that the filter rejects.
	MergeSide_c ( const CVexIndex_VLN & tIndex, VecTraits_T<const uint64_t> dDropped, const IVexFilter * pFilter );
	[[nodiscard]] bool Open ( CVexString & sError );

	// Words. False only for a damaged index.
	[[nodiscard]] bool NextWord ( CVexString & sError );
	bool HasWord () const { return m_bWord; }
	int CompareWord ( const MergeSide_c & tOther ) const;
	const ScannedWord_t & GetWord () const { return m_tScanner->m_tWord; }
	bool IsHitless () const { return !m_pQword->m_bHasHitlist; }
	void BeginWord ();

	// Documents of the word, and their hits
	bool NextDoc ();
	uint64_t GetDocID () const { return m_uDocID; }
	uint32_t NextHit () { return m_pQword->GetNextHit (); }
	const uint32_t * GetRow () const { return m_dRow.Begin (); }
	/// The document without its hits.
	CVexAggregateHit GetAggregate ();

	// Documents whose hits go over as they are, when the new index has the same formats. Their hitlists wait for
	// EndRun(), so that neighbours go over as one; nothing else may be written to the hitlists before.
	bool CanCopy ( EVexHitFormat eFormat ) const
	{
		const CVexIndexSettings & tSettings = m_tIndex.GetSettings ();
		return tSettings.m_eHitFormat == eFormat && tSettings.m_eDocinfo != VEX_DOCINFO_INLINE;
	}
	/// The current document, and whole blocks that follow it before the given id. The other index's ids count from
	/// uMinDocid.
	[[nodiscard]] bool CopyDocuments (
		CVexHitBuilder & tBuilder, uint64_t uMinDocid, uint64_t uBefore, CVexString & sError );
	void EndRun ( CVexHitBuilder & tBuilder );
	[[nodiscard]] bool EndWord ( CVexHitBuilder & tBuilder, CVexString & sError );

	/// Documents that had words and were passed over. Without attribute rows nothing else tells how many are left.
	int64_t GetPassedOver () const { return m_tMetDropped.BitCount () + m_hMetRejected.GetLength (); }

private:
	const CVexIndex_VLN & m_tIndex;
	const VecTraits_T<const uint64_t> m_dDropped;
	const IVexFilter * m_pFilter;
	std::optional<CVexDocidList> m_tRowIDs; ///< for a filter, unless ids lie far apart
	CVexReader m_tDictReader;
	std::unique_ptr<DictScanner_c> m_tScanner;
	std::unique_ptr<ListsAhead_c> m_pAhead; ///< not with inline attributes
	CVexMappedBuffer<uint8_t> m_tDoclists;
	CVexMappedBuffer<uint8_t> m_tHitlists;
	std::unique_ptr<DiskIndexQwordTraits_c> m_pQword;
	CVexFixedVector<uint32_t> m_dRow; ///< inline attributes
	bool m_bWord = false;
	uint64_t m_uDocID = 0;
	const uint64_t * m_pDropped = nullptr; ///< not behind the first entry that is not below the document
	IdBits_c m_tDroppedIDs;				   ///< the same list; empty for few in many
	CVexBitvec m_tMetDropped;			   ///< by their places in the list; no bits for an index with rows
	CVexHash<bool> m_hMetRejected;

	// the word so far
	int m_iDocs = 0;
	int64_t m_iHits = 0;   ///< of the documents that were decoded
	bool m_bSkips = false; ///< blocks were copied

	// the hitlists that wait: from the first one's place to the end of the last one; 0 for none
	int64_t m_iRunStart = 0;
	int64_t m_iRunLast = 0;
	uint64_t m_uRunShift = 0; ///< to their place in the new file; places of a damaged one wrap around
	bool m_bGap = false;	  ///< a hitlist was left out since

	// where the next block begins
	ByteCursor_c m_tSkiplist;
	SkiplistEntry_t m_tBlock;
	int m_iBlock = 0; ///< 0 when no block follows
	vex::Vector_T<SkiplistEntry_t> m_dBlocks;

	std::unique_ptr<DiskIndexQwordTraits_c> OpenPostings ();
	void NextBlock ();
	int64_t & GetHitlistBase ()
	{
		return m_tIndex.GetSettings ().m_eHitFormat == VEX_HIT_FORMAT_INLINE ? m_pQword->m_iHitPos
																			 : m_pQword->m_iHitlistPos;
	}
	[[nodiscard]] bool CopyBlocks (
		CVexHitBuilder & tBuilder, uint64_t uMinDocid, uint64_t uBefore, CVexString & sError );
	/// Takes little memory for what it saves: most ids are asked for once for each of their words.
	[[nodiscard]] bool MarkDropped ( CVexString & sError );
	bool IsDropped ();
	void SeekDropped ();
	bool IsRejected ();
};
