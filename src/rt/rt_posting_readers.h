// Walks the documents of a word in one segment of a live index.

#pragma once

#include "match/posting_reader.h"
#include "rt/merge_segments.h"
#include "rt/segment_codecs.h"

class RtQwordSetup_t;
struct RtSubstringPayload_t;

class RtQword_t : public IVexQword
{
public:
	/// Finds the word and adds its counts. With bRead its documents come next; false when the segment lacks it.
	bool Setup ( const RtSegmentView_t & tView, const SegmentFormat_t & tFormat, bool bRead );
	/// For the segment of the set-up, or for all of them.
	virtual bool Setup ( const RtQwordSetup_t & tSetup );

	const CVexMatch & GetNextDoc ( uint32_t * ) override;
	void SeekHitlist ( int64_t iPos ) override;
	uint32_t GetNextHit () override { return m_tHits.UnzipHit (); }

protected:
	void ReadWord ( const RtSegmentView_t & tView, const RtWord_t & tWord );

private:
	const RtSegmentView_t * m_pView = nullptr;
	RtDocReader_t m_tDocs{ EMPTY, {} };
	RtHitReader_t m_tHits;
	CVexMatch m_tMatch;

	static const RtSegment_t EMPTY;
};

/// Walks the documents of many rare words, one after the other.
class RtQwordPayload_t final : public RtQword_t
{
public:
	explicit RtQwordPayload_t ( const RtSubstringPayload_t & tPayload );
	/// Over all segments it reads their documents too: only then can these be counted, as many have several words.
	bool Setup ( const RtQwordSetup_t & tSetup ) override;
	const CVexMatch & GetNextDoc ( uint32_t * pInlineDocinfo ) override;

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
	const SegmentFormat_t m_tFormat;

	RtQwordSetup_t ( const VexChunkGuard_t & tGuard, const SegmentFormat_t & tFormat )
		: m_tGuard ( tGuard ), m_tFormat ( tFormat )
	{
	}
	IVexQword * QwordSpawn ( const XQKeyword_t & tWord ) const override;
	bool QwordSetup ( IVexQword * pQword ) const override
	{
		return static_cast<RtQword_t *> ( pQword )->Setup ( *this );
	}
};
