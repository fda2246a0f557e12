// Reads and writes under the process-wide limits of operations a second and of bytes an operation, and the counters
// that the tool prints at the end of a run.

#pragma once

#include "base/owned_string.h"

#include <cstdint>

/// 0 for no limit.
void vexSetThrottling ( int iMaxIOps, int iMaxIOSize );
/// The buffer size of posting readers and the length of their unhinted reads; 0 for the defaults.
void vexSetReadBuffers ( int iReadBuffer, int iReadUnhinted );
int vexGetReadBuffer ();
int vexGetReadUnhinted ();
/// For files of any size: small writes are the quickest, but with a limit on their number they should be few.
int vexGetWriteBuffer ();

/// Writes all bytes, or fails with a text that begins with the name.
bool vexWriteThrottled ( int iFD, const void * pData, int64_t iSize, const char * sName, CVexString & sError );
/// Returns the bytes read: fewer than asked at the end of the file or on an error.
int64_t vexReadThrottled ( int iFD, void * pBuffer, int64_t iSize );
/// One read(2), counted.
int64_t vexReadOnce ( int iFD, void * pBuffer, size_t uSize );
/// pread(2), counted.
int64_t vexPread ( int iFD, void * pBuffer, size_t uSize, int64_t iOffset );

/// Counters of one thread. Collecting needs vexInitIOStats() and a Start() on that thread.
class CVexIOStats
{
public:
	int64_t m_iReadTime = 0; ///< microseconds
	uint32_t m_iReadOps = 0;
	int64_t m_iReadBytes = 0;
	int64_t m_iWriteTime = 0; ///< microseconds
	uint32_t m_iWriteOps = 0;
	int64_t m_iWriteBytes = 0;

	~CVexIOStats () { Stop (); }
	void Start ();
	void Stop ();
	void Add ( const CVexIOStats & rhs );
	bool IsCollecting () const { return m_bCollecting; }

private:
	bool m_bCollecting = false;
	CVexIOStats * m_pPrev = nullptr;
};

bool vexInitIOStats ();
void vexDoneIOStats ();
/// The counters that collect on this thread, or null.
CVexIOStats * vexGetIOStats ();
