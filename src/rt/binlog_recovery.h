// Gives indexes back what only the write-ahead log has: when the server starts, and when an index comes later.

#pragma once

#include "base/locks.h"
#include "base/ordered_hash.h"
#include "index/binlog.h"
#include "rt/binlog_files.h"

#include <atomic>

class BinlogRecovery_c
{
public:
	explicit BinlogRecovery_c ( BinlogFiles_c & tFiles ) : m_tFiles ( tFiles ) {}

	/// Whether what this thread reports comes from the log. That is so until End().
	bool IsRunning () const;
	/// Before Start(), by each index that is set up: live ones get their changes even if the server's function doesn't
	/// know them.
	void Expect ( CVexIndex & tIndex );
	/// It is closed or dropped.
	void Leave ( CVexIndex & tIndex );
	/// Replays all files. Dies of a damaged log, but a cut one ends where it was cut. Gives the time of the last
	/// change.
	int64_t Start ( const FindIndex_fn & fnFindIndex, uint32_t uFlags, const std::function<void ()> & fnProgress );
	/// From then on indexes make changes of their own.
	void End () { m_bStarting = false; }

	bool IsMissing ( const CVexString & sIndexName ) const { return m_dMissing.Contains ( sIndexName ); }
	/// Of an index that is opened later, or again.
	void SetMissing ( const CVexString & sIndexName );
	/// Makes the changes of a missing index.
	[[nodiscard]] bool CatchUp ( CVexIndex & tIndex, CVexString & sError );

private:
	BinlogFiles_c & m_tFiles;
	bool m_bStarting = true;
	uint32_t m_uFlags = 0;
	vex::Vector_T<CVexString> m_dMissing;
	std::atomic<bool> m_bExpecting{ true };
	CVexMutex m_tExpectedLock;
	VexStrHash_T<vex::Vector_T<CVexIndex *>> m_hExpected; ///< by name, the newest last

	CVexIndex * FindExpected ( const CVexString & sIndexName );
	void TellOfMissing ( const CVexString & sIndexName ) const;
};
