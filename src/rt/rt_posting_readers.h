// Walks the documents of a word in one segment of a live index.

#pragma once

#include "match/posting_reader.h"
#include "rt/merge_segments.h"
#include "rt/segment_codecs.h"

class RtQword_t : public IVexQword
{
public:
	/// Finds the word and adds its counts. With bRead its documents come next; false when the segment lacks it.
	bool Setup ( const RtSegmentView_t & tView, const SegmentFormat_t & tFormat, bool bRead );

	const CVexMatch & GetNextDoc ( uint32_t * ) override;
	void SeekHitlist ( int64_t iPos ) override;
	uint32_t GetNextHit () override { return m_tHits.UnzipHit (); }

private:
	const RtSegmentView_t * m_pView = nullptr;
	RtDocReader_t m_tDocs{ EMPTY, {} };
	RtHitReader_t m_tHits;
	CVexMatch m_tMatch;

	static const RtSegment_t EMPTY;
};

/// Makes them for the segments of a snapshot, one after the other.
class RtQwordSetup_t : public IVexQwordSetup
{
public:
	int m_iSegment = -1; ///< negative: counts over all segments, and no documents

	RtQwordSetup_t ( const VexChunkGuard_t & tGuard, const SegmentFormat_t & tFormat )
		: m_tGuard ( tGuard ), m_tFormat ( tFormat )
	{
	}
	IVexQword * QwordSpawn ( const XQKeyword_t & ) const override { return new RtQword_t; }
	bool QwordSetup ( IVexQword * pQword ) const override;

private:
	const VexChunkGuard_t & m_tGuard;
	const SegmentFormat_t m_tFormat;
};
