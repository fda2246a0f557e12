// Appends records to the newest file of the write-ahead log. All but SyncBehind() are called under the log's lock.

#pragma once

#include "base/locks.h"
#include "base/owned_string.h"
#include "base/vector.h"

#include <atomic>

class BinlogWriter_c
{
public:
	/// Whether each record goes to the disk before its change is made.
	bool m_bSyncAll = false;

	BinlogWriter_c () = default;
	~BinlogWriter_c ();
	BinlogWriter_c ( const BinlogWriter_c & ) = delete;
	BinlogWriter_c & operator= ( const BinlogWriter_c & ) = delete;

	/// Goes on in a new file, which has only its header, and closes it at the end.
	void SetFile ( int iFile );
	bool HasFile () const { return m_iFile >= 0; }
	int64_t GetSize () const { return m_iSize; }
	/// All or nothing.
	[[nodiscard]] bool Append ( const vex::Vector_T<uint8_t> & dBytes );
	/// Takes back what was appended behind that size, when the next record comes.
	void CutBack ( int64_t iSize );
	[[nodiscard]] bool Sync ( CVexString & sError );
	/// Gives the disk what was appended until now, while others append more.
	void SyncBehind ( CVexMutex & tLock );

private:
	int m_iFile = -1;
	int64_t m_iSize = 0;
	bool m_bUncut = false;				  ///< the file goes on behind its size, with what was refused
	std::atomic<int64_t> m_iWritten{ 0 }; ///< counts all bytes of all files
	std::atomic<int64_t> m_iSynced{ 0 };

	[[nodiscard]] bool CutOff ( int iTries );
};
