// The locks of an index that a run changes. They go with this object, and don't move along with the files.

#pragma once

#include "base/owned_string.h"

class IndexLocks_c
{
public:
	explicit IndexLocks_c ( const CVexString & sPath ) : m_sPath ( sPath ) {}
	~IndexLocks_c ();
	IndexLocks_c ( const IndexLocks_c & ) = delete;
	IndexLocks_c & operator= ( const IndexLocks_c & ) = delete;

	// Both complete changes that an earlier run left halfway.
	/// For changes in place. A server keeps the lock of each index that it serves, so there is no point in waiting.
	[[nodiscard]] bool LockIndex ( CVexString & sError );
	/// For the files that are written beside the index, as ".tmp". While a server takes a set that waited it has this
	/// lock: that is waited for.
	[[nodiscard]] bool LockBeside ( CVexString & sError );
	/// Whether one of these has failed because another process has the lock.
	bool IsTaken () const { return m_bTaken; }

	/// Behind a change in place: deletes an older set that still waits for the server, which would undo the change.
	/// False after printing that it stays.
	[[nodiscard]] bool DropWaiting ( const char * sIndexName );

private:
	const CVexString m_sPath;
	int m_iIndexLock = -1;
	int m_iBesideLock = -1;
	bool m_bTaken = false;

	CVexString Beside () const;
	[[nodiscard]] bool FinishOlderChanges ( CVexString & sError );
};
