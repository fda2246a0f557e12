// The readers of all runs of a temporary file.

#pragma once

#include "base/vector.h"
#include "text/dictionary/run_reader.h"

#include <algorithm>
#include <memory>
#include <vector>

/// All readers and writers of the file share its descriptor and the descriptor's place in the file.
struct SharedFile_t
{
	int m_iFD = -1;
	int64_t m_iOffset = -1;
};

using RunSet_t = std::vector<std::unique_ptr<CVexBin>>;

/// Adds readers for runs that lie one behind the other from iStart on; in place that is never 0, and the runs may have
/// to go into their buffers as a whole. Returns where the last one ends. The file must stay where it is.
inline int64_t vexOpenRuns ( RunSet_t & dRuns, SharedFile_t & tFile, const vex::Vector_T<int64_t> & dLengths,
	int iBufferSize, int64_t iStart = 0, bool bWordDict = false )
{
	const bool bInplace = iStart > 0;
	for ( int64_t iLength : dLengths )
	{
		const int64_t iUseful = std::min<int64_t> ( iLength, bInplace ? iBufferSize : CVexBin::MAX_READ );
		CVexBin & tRun = *dRuns.emplace_back ( std::make_unique<CVexBin> ( bWordDict ) );
		tRun.m_iFilePos = iStart;
		tRun.m_iFileLeft = iLength;
		tRun.Init ( tFile.m_iFD, &tFile.m_iOffset, int ( std::min<int64_t> ( iBufferSize, iUseful ) ) );
		iStart += iLength;
	}
	return iStart;
}
