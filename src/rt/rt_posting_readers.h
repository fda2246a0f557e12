// Walks the documents of a word in one segment of a live index.

#pragma once

#include "match/posting_reader.h"
#include "rt/segment_codecs.h"
#include "rt/snapshot.h"

class RtQwordSetup_t;
struct RtSubstringPayload_t;

class RtQword_t : public IVexQword
{
public:
	/// For the segment of the set-up, or for the counts of all of them. False when the word is in none.
	virtual bool Setup ( const RtQwordSetup_t & tSetup );

	void HintDocid ( uint64_t uMinID ) override;
	const CVexMatch & GetNextDoc ( uint32_t * ) override;
	int ReadDocs ( ExtDoc_t * pDocs, int iWanted, uint32_t uFields, float fIDF ) override;
	int KeepDocs ( ExtDoc_t * pDocs, int iDocs, uint32_t uFields, float fIDF, KeptDoc_t * pKept ) override;
	void SeekHitlist ( int64_t iPos ) override;
	uint32_t GetNextHit () override { return m_tHits.UnzipHit (); }
	void ReadHits ( int64_t iPos, vex::Vector_T<uint32_t> & dHits ) override;

protected:
	void ReadWord ( const RtSegment_t & tSegment, const RtWord_t & tWord );

private:
	/// The segments that have the word, and where it is there: the first look at them serves for all.
	struct Found_t
	{
		int m_iSegment;
		RtWord_t m_tWord;
	};
	vex::Vector_T<Found_t> m_dFound;
	const RtSegment_t * m_pSegment = nullptr;
	RtDocReader_t m_tDocs{ EMPTY, {} };
	KlistCursor_c m_tKilled;
	RtHitReader_t m_tHits;
	CVexMatch m_tMatch;
	// read by KeepDocs(), but not passed yet
	int m_iNextPosting = 0;
	int m_iPostings = 0;
	StoredPosting_t m_dPostings[32];

	static const RtStreams_t EMPTY;

	void FindWord ( const RtQwordSetup_t & tSetup );
	/// Null at the end.
	const RtDoc_t * UnzipAliveDoc ()
	{
		const RtDoc_t * pDoc;
		do
			pDoc = m_tDocs.UnzipDoc ();
		while ( pDoc && m_tKilled.Contains ( pDoc->m_uDocumentId ) );
		return pDoc;
	}
	/// What a document has of the word.
	void StandOn ( uint32_t uFields, uint64_t uHitlist );
};

/// Walks the documents of many rare words, one after the other.
class RtQwordPayload_t final : public RtQword_t
{
public:
	explicit RtQwordPayload_t ( const RtSubstringPayload_t & tPayload );
	/// Over all segments it reads their documents too: only then can these be counted, as many have several words.
	bool Setup ( const RtQwordSetup_t & tSetup ) override;
	const CVexMatch & GetNextDoc ( uint32_t * pInlineDocinfo ) override;
	int ReadDocs ( ExtDoc_t * pDocs, int iWanted, uint32_t uFields, float fIDF ) override
	{
		return IVexQword::ReadDocs ( pDocs, iWanted, uFields, fIDF );
	}

private:
	const RtSubstringPayload_t & m_tPayload;
	const RtQwordSetup_t * m_pSetup = nullptr;
	int64_t m_iSegment = 0;
	int64_t m_iLastSegment = -1;
	int64_t m_iNext = 0; ///< doclist of the segment

	bool OpenNext ();
};

/// Makes them for the segments of a snapshot, one after the other.
class RtQwordSetup_t : public IVexQwordSetup
{
public:
	int m_iSegment = -1; ///< negative: counts over all segments, and no documents

	const VexChunkGuard_t & m_tGuard;

	explicit RtQwordSetup_t ( const VexChunkGuard_t & tGuard ) : m_tGuard ( tGuard ) {}
	const SegmentFormat_t & GetFormat () const { return m_tGuard.GetSetup ().m_tFormat; }
	IVexQword * QwordSpawn ( const XQKeyword_t & tWord ) const override;
	bool QwordSetup ( IVexQword * pQword ) const override
	{
		return static_cast<RtQword_t *> ( pQword )->Setup ( *this );
	}
	bool SelectPart ( int iSegment ) override
	{
		m_iSegment = iSegment;
		return true;
	}
};
