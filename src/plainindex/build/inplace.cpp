/*
 * Keeps unread run data out of the way of an output that grows in the same file. Relocate() takes
 * the run with the lowest unread place again and again until the output fits below it;
 * RelocateBlock() either gets the rest of that run into its own read buffer or copies it to the
 * end of the file. The place found is kept in m_iFree, so that MakeRoom() need not search on each
 * call.
 */
#include "plainindex/build/inplace.h"

#include "base/file.h"
#include "base/io_throttle.h"
#include "base/utf8_text.h"

#include <cerrno>

RunRelocator_c::RunRelocator_c ( SharedFile_t & tFile, RunSet_t & dRuns, int64_t iFileEnd, int iBufferSize )
	: m_tFile ( tFile ), m_dRuns ( dRuns ), m_iFileEnd ( iFileEnd ), m_dBuffer ( iBufferSize )
{
}

bool RunRelocator_c::Relocate ( int64_t iOutputEnd, CVexString & sError )
{
	while ( true )
	{
		CVexBin * pLowest = nullptr;
		for ( const auto & pRun : m_dRuns )
			if ( !pRun->IsEOF () && ( !pLowest || pRun->m_iFilePos < pLowest->m_iFilePos ) )
				pLowest = pRun.get ();
		// Reading and moving only raise the places of runs, so this bound stays valid between
		// calls. With no unread run left there is no bound.
		m_iFree = pLowest ? pLowest->m_iFilePos : INT64_MAX;
		if ( iOutputEnd <= m_iFree )
			return true;
		if ( !RelocateBlock ( *pLowest, sError ) )
			return false;
	}
}

bool RunRelocator_c::RelocateBlock ( CVexBin & tRun, CVexString & sError )
{
	static const char LABEL[] = "block relocation";
	switch ( tRun.Precache () )
	{
	case CVexBin::BIN_PRECACHE_OK: return true;
	case CVexBin::BIN_READ_ERROR: return vexFail ( sError, "block relocation: preread error" );
	default: break; // it does not fit into the run's buffer
	}

	int64_t iFrom = tRun.m_iFilePos;
	int64_t iTo = m_iFileEnd;
	// A rest of 25000 bytes with a buffer of 10000 goes in chunks of 10000, 10000 and 5000.
	for ( int64_t iLeft = tRun.m_iFileLeft; iLeft > 0; )
	{
		int64_t iChunk = std::min ( iLeft, m_dBuffer.GetLength () );
		if ( !SeekOrWarn ( m_tFile.m_iFD, iFrom, LABEL ) )
			return vexFail ( sError, "block relocation: seek error" );
		int64_t iRead = vexReadThrottled ( m_tFile.m_iFD, m_dBuffer.Begin (), iChunk );
		if ( iRead != iChunk )
			return vexFail ( sError, "block relocation: read error (%d of %d bytes read): %s", int ( iRead ),
				int ( iChunk ), strerrorm ( errno ) );
		if ( !SeekOrWarn ( m_tFile.m_iFD, iTo, LABEL ) )
			return vexFail ( sError, "block relocation: seek error" );
		if ( !vexWriteThrottled ( m_tFile.m_iFD, m_dBuffer.Begin (), iChunk, LABEL, sError ) )
			return false;
		iFrom += iChunk;
		iTo += iChunk;
		iLeft -= iChunk;
	}
	// The run is pointed at its copy only once the copy is complete; a failure before leaves its
	// place as it was.
	tRun.m_iFilePos = m_iFileEnd;
	m_iFileEnd = iTo;
	// The last write left the descriptor here, and the runs share it.
	m_tFile.m_iOffset = iTo;
	return true;
}
