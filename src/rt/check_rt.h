// Proves a segment in memory sound: decodes every byte of it anew and compares what belongs together.

#pragma once

#include "plainindex/check/check_index.h"
#include "rt/snapshot.h"

class SegmentCheck_c
{
public:
	SegmentCheck_c ( const RtSegment_t & tSegment, int iSegment, const CVexSchema & tSchema,
		const SegmentFormat_t & tFormat, CheckReport_c & tReport )
		: m_tStreams ( *tSegment.m_pStreams ), m_tRows ( *tSegment.m_pRows ), m_tKilled ( *tSegment.m_pKilledIds ),
		  m_iLiveRows ( tSegment.m_iLiveRowCount ), m_iSegment ( iSegment ), m_tSchema ( tSchema ),
		  m_tFormat ( tFormat ), m_tReport ( tReport )
	{
	}
	void Check ();

private:
	struct Stream_t;
	struct Word_t;
	/// A value of a row in one of the pools, in its bytes or words.
	struct PoolValue_t
	{
		uint64_t m_uBegin;
		uint64_t m_uEnd;
		int m_iRow;
		int m_iNumber; ///< among the attributes of its kind
		bool m_bJson;
		bool operator<( const PoolValue_t & tOther ) const { return m_uBegin < tOther.m_uBegin; }
	};

	const RtStreams_t & m_tStreams;
	const RtRows_t & m_tRows;
	const KlistRefcounted_t & m_tKilled;
	const int m_iLiveRows;
	const int m_iSegment;
	const CVexSchema & m_tSchema;
	const SegmentFormat_t & m_tFormat;
	CheckReport_c & m_tReport;
	vex::Vector_T<int64_t> m_dWordStarts; ///< of the words at checkpoints
	vex::Vector_T<CVexString> m_dWordTexts;
	vex::Vector_T<uint64_t> m_dWordIds;
	vex::Vector_T<uint64_t> m_dTextStarts; ///< in the pool, ascending
	vex::Vector_T<PoolValue_t> m_dTexts;
	vex::Vector_T<PoolValue_t> m_dLists;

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
	void FindTextStarts ();
	void CheckStrings ( int iRow, const uint32_t * pRow );
	void CheckSharedPlaces ();
};
