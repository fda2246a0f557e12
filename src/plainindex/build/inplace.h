// Writing the merged result over the runs it comes from: the output grows from the beginning of the file, and runs that
// stand in its way move to the end.

#pragma once

#include "plainindex/build/run_set.h"

class RunRelocator_c
{
public:
	/// The file ends at iFileEnd. The buffer is for moving data.
	RunRelocator_c ( SharedFile_t & tFile, RunSet_t & dRuns, int64_t iFileEnd, int iBufferSize );

	/// Before anything is written up to that place.
	[[nodiscard]] bool MakeRoom ( int64_t iOutputEnd, CVexString & sError )
	{
		return iOutputEnd <= m_iFree || Relocate ( iOutputEnd, sError );
	}

private:
	SharedFile_t & m_tFile;
	RunSet_t & m_dRuns;
	int64_t m_iFileEnd;
	int64_t m_iFree = 0; ///< no unread data lies before this place
	CVexFixedVector<uint8_t> m_dBuffer;

	bool Relocate ( int64_t iOutputEnd, CVexString & sError );
	bool RelocateBlock ( CVexBin & tRun, CVexString & sError );
};
