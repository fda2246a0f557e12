// The write-ahead log: every change of an index is written here before it is made, so that a crash loses none. Plain
// indexes report only updates of attributes.

#pragma once

#include <cstdint>

struct CVexAttrUpdate;
struct CVexReconfigureSetup;
struct StoredQueryDesc_t;

class IVexBinlog
{
public:
	virtual ~IVexBinlog () = default;

	// Each counts the index's last change on and writes it with the record.
	virtual void BinlogUpdateAttributes ( int64_t * pTID, const char * sIndexName, const CVexAttrUpdate & tUpd ) = 0;
	/// The index has saved all its changes up to that one; bShutdown when it did so to end.
	virtual void NotifyIndexFlush ( const char * sIndexName, int64_t iTID, bool bShutdown ) = 0;
	virtual void BinlogReconfigure ( int64_t * pTID, const char * sIndexName, const CVexReconfigureSetup & tSetup ) = 0;
	virtual bool IsActive () = 0;
	virtual void BinlogPqAdd ( int64_t * pTID, const char * sIndexName, const StoredQueryDesc_t & tStored ) = 0;
	/// The tags count when there are no ids.
	virtual void BinlogPqDelete (
		int64_t * pTID, const char * sIndexName, const uint64_t * pQueries, int iCount, const char * sTags ) = 0;
};

/// Null in a process without a log.
extern IVexBinlog * g_pBinlog;
/// Whether live indexes may be changed: not before the changes of the log have been made again.
volatile bool & RTChangesAllowed ();
