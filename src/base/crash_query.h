// The request that a thread serves, for the crash report. Workers take it over with their jobs. Whoever serves requests
// keeps the records of its threads and installs the handlers; without them there are no records.

#pragma once

#include <cstdint>

/// Borrows the request, which outlives its record.
struct CrashQuery_t
{
	const uint8_t * m_pRequest = nullptr;
	int m_iLength = 0;
	int m_iCommand = 0;
};

void CrashQuerySetupHandlers (
	void ( *fnSetTop ) ( CrashQuery_t * ), CrashQuery_t ( *fnGet ) (), void ( *fnSet ) ( const CrashQuery_t & ) );

/// Makes the record the calling thread's own.
void CrashQuerySetTop ( CrashQuery_t * pQuery );
/// A copy of the calling thread's record.
CrashQuery_t CrashQueryGet ();
/// Copies into the calling thread's record.
void CrashQuerySet ( const CrashQuery_t & tQuery );
