// Readers of the posting files of a plain index; posting_writer.h shows how these are laid out.

#pragma once

#include "base/reader.h"
#include "match/posting_reader.h"
#include "plainindex/doclist_decoder.h"
#include "plainindex/skiplist_cursor.h"
#include "text/index_settings.h"

class CVexQueryProfile;
class CWordlist;
class DiskIndexQwordSetup_c;

class DiskIndexQwordTraits_c : public IVexQword, public ReusedMemory_c
{
public:
	int64_t m_iHitPos = 0; ///< inline hits: the hitlist that the next one's distance counts from
	CVexMatch m_tDoc;
	CVexReader m_rdDoclist;
	CVexReader m_rdHitlist;
	uint64_t m_uMinDocid = 0;
	int m_iInlineAttrs = 0;
	const uint32_t * m_pInlineFixup = nullptr; ///< the row that inline attributes are relative to
	SkiplistCursor_c m_tSkiplist;

	/// Many small readers, as those of expanded words, do better with the buffers inside the object.
	DiskIndexQwordTraits_c ( bool bUseMiniBuffer, bool bExcluded );

	void SeekHitlist ( int64_t iPos ) override { SeekHitlist ( iPos, true ); }
	uint32_t GetNextHit () override;
	void ReadHits ( int64_t iPos, vex::Vector_T<uint32_t> & dHits ) override;
	void Reset () override;
	virtual bool Setup ( const DiskIndexQwordSetup_c & tSetup );

	void ResetDecoderState ();

protected:
	/// To the last entry of the skiplist that is not above the id. True when that lies ahead.
	bool SkipAhead ( uint64_t uFrom );
	/// Passes the documents below the id, as far as they can be read by the batch.
	template <bool INLINE_HITS> void PassDocs ( uint64_t uMinID );
	/// Adds documents whose ids lie far apart. False when the next posting has to be read alone.
	template <bool INLINE_HITS>
	bool ReadFarDocs ( ExtDoc_t * pDocs, int & iDocs, int iWanted, const DocsWanted_t & tWanted );
	/// Without bMove the hitlists are visited in the order of the file.
	void SeekHitlist ( int64_t iPos, bool bMove );
	/// The way of KeepDocs() when no attributes lie in the doclists.
	template <bool INLINE_HITS>
	int KeepStoredDocs ( ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept );

private:
	static constexpr int MINIBUFFER_LEN = 1024;

	enum HitState_e : uint32_t
	{
		HIT_LIST,
		HIT_INLINE,
		HIT_END
	};

	uint32_t m_uInlineHit = 0;
	HitState_e m_eHitState = HIT_LIST;
	uint32_t m_uHitPosition = 0;
	/// Postings that KeepDocs() has decoded, but not passed yet.
	struct Batch_t
	{
		static constexpr int SIZE = 32;
		int m_iNext = 0;
		int m_iEnd = 0;
		bool m_bFar = false; ///< the ids lie too far apart for their gaps to fit
		StoredPosting_t m_dPostings[SIZE];
		uint64_t m_dFarDocids[SIZE];

		template <bool FAR> uint64_t GetDocid ( const StoredPosting_t * pPosting, uint64_t uPrevious ) const
		{
			return FAR ? m_dFarDocids[pPosting - m_dPostings] : uPrevious + pPosting->m_uGap;
		}
	};
	Batch_t m_tBatch;
	uint8_t m_dDoclistBuf[MINIBUFFER_LEN];
	uint8_t m_dHitlistBuf[MINIBUFFER_LEN];

	template <bool INLINE_HITS, bool READS_HITS> class Sieve_T;

	/// False when the next posting has to be read alone.
	bool FillBatch ();
	/// For ids that lie far apart. What is done for these has functions of its own, which leave the others all
	/// registers.
	bool FillFarBatch ();
	template <bool INLINE_HITS> void StandOn ( const StoredPosting_t & tPosting, uint64_t uHitlist );
	/// In the batch, to the first document from this one on. False when it has none.
	template <bool INLINE_HITS, bool READS_HITS, bool FAR> bool SeekInBatch ( uint64_t uFrom );
	template <bool INLINE_HITS, bool READS_HITS> bool SeekInFarBatch ( uint64_t uFrom );
	/// To the first document from this one on; 0 at the end.
	template <bool INLINE_HITS, bool READS_HITS> uint64_t SeekDoc ( uint64_t uFrom );
	template <bool INLINE_HITS, bool READS_HITS>
	int KeepStoredDocs ( ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept );
};

template <bool INLINE_HITS, bool INLINE_DOCINFO, bool SEQUENTIAL_HITLIST>
class DiskIndexQword_c : public DiskIndexQwordTraits_c
{
public:
	using DiskIndexQwordTraits_c::DiskIndexQwordTraits_c;

	void HintDocid ( uint64_t uMinID ) override
	{
		if ( !m_iDocs ) // there may be no list at all
			return;
		SkipAhead ( uMinID );
		if constexpr ( !INLINE_DOCINFO )
			PassDocs<INLINE_HITS> ( uMinID );
	}
	const CVexMatch & GetNextDoc ( uint32_t * pInlineDocinfo ) override;
	int ReadDocs ( ExtDoc_t * pDocs, int iWanted, uint32_t uFields, float fIDF ) override;
	int KeepDocs ( ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept ) override
	{
		if constexpr ( INLINE_DOCINFO )
			return IVexQword::KeepDocs ( pDocs, iDocs, uFields, fIDF, pKept );
		return KeepStoredDocs<INLINE_HITS> ( pDocs, iDocs, uFields, fIDF, pKept );
	}
	void SeekHitlist ( int64_t iPos ) override { DiskIndexQwordTraits_c::SeekHitlist ( iPos, !SEQUENTIAL_HITLIST ); }
};

/// The reader for an index's formats. The caller owns it.
DiskIndexQwordTraits_c * vexCreateDiskQword (
	bool bInlineHits, bool bInlineDocinfo, bool bSequentialHitlist, bool bUseMiniBuffer, bool bExcluded );

/// Many rare words that are read as one.
struct DiskSubstringPayload_t : IVexExpansionPayload
{
	struct Doclist_t
	{
		int64_t m_iOffset;
		int m_iHint;
	};
	int m_iTotalDocs = 0;
	int m_iTotalHits = 0;
	CVexFixedVector<Doclist_t> m_dDoclists; ///< by offset
};

class DiskIndexQwordSetup_c : public IVexQwordSetup
{
public:
	const CVexAutofile & m_tDoclist;
	const CVexAutofile & m_tHitlist;
	EVexDocinfo m_eDocinfo = VEX_DOCINFO_NONE;
	const uint32_t * m_pMinRow = nullptr; ///< what attributes in the lists are relative to
	uint64_t m_uMinDocid = 0;			  ///< what the ids in them are relative to
	bool m_bSetupReaders = true;		  ///< false for the counts only
	CVexQueryProfile * m_pProfile = nullptr;
	// what the files hold, when they are mapped; they need not be open then
	bool m_bMapped = false;
	VecTraits_T<const uint8_t> m_dDoclists;
	VecTraits_T<const uint8_t> m_dHitlists;

	/// The skiplist data is empty for an index without skiplists.
	DiskIndexQwordSetup_c ( const CVexAutofile & tDoclist, const CVexAutofile & tHitlist, const CWordlist & tWordlist,
		VecTraits_T<const uint8_t> dSkiplists )
		: m_tDoclist ( tDoclist ), m_tHitlist ( tHitlist ), m_tWordlist ( tWordlist ), m_dSkiplists ( dSkiplists )
	{
	}

	IVexQword * QwordSpawn ( const XQKeyword_t & tWord ) const override;
	bool QwordSetup ( IVexQword * pQword ) const override;
	/// Finds the word and moves the reader to its postings.
	bool Setup ( DiskIndexQwordTraits_c & tQword ) const;
	void BindReaders ( DiskIndexQwordTraits_c & tQword ) const;

private:
	const CWordlist & m_tWordlist;
	VecTraits_T<const uint8_t> m_dSkiplists;

	bool FindWord ( const DiskIndexQwordTraits_c & tQword, CVexDictEntry & tEntry ) const;
	void ReadSkiplist ( DiskIndexQwordTraits_c & tQword, const CVexDictEntry & tEntry ) const;
};
