// Makes the changes again that a file of the write-ahead log has and the files of an index lack.

#pragma once

#include "base/mapped_memory.h"
#include "base/owned_string.h"
#include "base/vector.h"
#include "index/binlog.h"
#include "rt/binlog_bytes.h"
#include "rt/binlog_files.h"
#include "rt/binlog_records.h"

class BinlogReplay_c
{
public:
	/// Fills the list of indexes of the file. Those that are not found are passed over.
	BinlogReplay_c (
		BinlogFileDesc_t & tFile, const CVexString & sPath, const FindIndex_fn & fnFindIndex, uint32_t uFlags )
		: m_tFile ( tFile ), m_sPath ( sPath ), m_fnFindIndex ( fnFindIndex ), m_uFlags ( uFlags )
	{
	}
	/// A file may end in the middle of a record. On false the log can't be trusted, or an index did not take a change.
	[[nodiscard]] bool Run ( CVexString & sError );
	int64_t GetLastTime () const { return m_iLastTime; }

private:
	struct Target_t
	{
		CVexIndex * m_pIndex = nullptr;
		int64_t m_iFirstTID = 0;		   ///< that the index had before
		vex::Vector_T<int64_t> m_dMisfits; ///< changes that the index can't take
		CVexString m_sMisfit;			   ///< why, if the last one knows
	};

	BinlogFileDesc_t & m_tFile;
	const CVexString m_sPath;
	const FindIndex_fn & m_fnFindIndex;
	const uint32_t m_uFlags;
	CVexMappedBuffer<uint8_t> m_tMapping;
	BinlogReader_c m_tReader{ {} };
	vex::Vector_T<Target_t> m_dTargets; ///< one for each index of the file
	int64_t m_iLastTime = 0;
	int64_t m_iRows = 0;
	int m_dRecords[BLOP_TOTAL] = {}; ///< how many of each kind

	// False for a record that is not whole, and with an error for one that must not be passed over.
	[[nodiscard]] bool ReadRecord ( CVexString & sError );
	[[nodiscard]] bool ReadIndex ( int64_t iStart, int64_t iPos, CVexString & sError );
	[[nodiscard]] bool ReadSummary ( int64_t iStart, int64_t iPos );
	[[nodiscard]] bool ReadChange ( uint64_t uKind, int64_t iStart, int64_t iPos, CVexString & sError );
	[[nodiscard]] bool CheckCrc (
		int64_t iStart, int64_t iPos, const char * sOperation, const CVexString & sIndex, int64_t iTID );
	[[nodiscard]] bool Apply ( LogRecord_i & tRecord, const BinlogIndexInfo_t & tInfo, Target_t & tTarget, int64_t iTID,
		int64_t iTime, int64_t iPos, CVexString & sError );
	void Report ( int64_t tmStart ) const;
};
