// Proves a segment in memory sound: decodes every byte of it anew and compares what belongs together.

#pragma once

#include "plainindex/check_index.h"
#include "rt/merge_segments.h"

class SegmentCheck_c
{
public:
	SegmentCheck_c ( const RtSegmentView_t & tView, int iSegment, const CVexSchema & tSchema,
		const SegmentFormat_t & tFormat, CheckReport_c & tReport )
		: m_tSegment ( *tView.m_pSegment ), m_tRows ( *tView.m_pRows ), m_tKilled ( *tView.m_pKilledIds ),
		  m_iSegment ( iSegment ), m_tSchema ( tSchema ), m_tFormat ( tFormat ), m_tReport ( tReport )
	{
	}
	void Check ();

private:
	struct Stream_t;
	struct Word_t;

	const RtSegment_t & m_tSegment;
	const RtRows_t & m_tRows;
	const KlistRefcounted_t & m_tKilled;
	const int m_iSegment;
	const CVexSchema & m_tSchema;
	const SegmentFormat_t & m_tFormat;
	CheckReport_c & m_tReport;
	vex::Vector_T<int64_t> m_dWordStarts; ///< of the words at checkpoints
	vex::Vector_T<CVexString> m_dWordTexts;
	vex::Vector_T<uint64_t> m_dWordIds;

	// Each returns false when the stream can't be read further
	bool CheckText ( Stream_t & tWords, Word_t & tWord );
	bool CheckWord ( Stream_t & tWords, Stream_t & tDocs, Stream_t & tHits, Word_t & tWord );
	bool CheckDocs ( const Word_t & tWord, uint32_t uDocs, uint32_t uHits, Stream_t & tDocs, Stream_t & tHits );
	void CheckHits ( const Word_t & tWord, uint64_t uDocID, uint32_t uMask, uint32_t uHits, Stream_t & tHits );
	void CheckPlace ( const Word_t & tWord, uint64_t uDocID, uint32_t uMask, uint32_t uHit, const char * sWhere );
	void CheckWords ();
	void CheckCheckpoints ();
	void CheckRows ();
	void CheckLists ( int iRow, const uint32_t * pRow );
	void CheckStrings ( int iRow, const uint32_t * pRow );
};
