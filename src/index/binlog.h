// The write-ahead log: every change of an index is written here before it is made, so that a crash loses none. Plain
// indexes report only updates of attributes.

#pragma once

#include "base/vector.h"

#include <cstdint>
#include <functional>

class CVexIndex;
class CVexString;
struct CVexAttrUpdate;
struct CVexReconfigureSetup;
struct RtSegment_t;
struct StoredQueryDesc_t;

class IVexBinlog
{
public:
	virtual ~IVexBinlog () = default;

	// Each counts the index's last change on and writes it with the record. False when the record can't be written:
	// then nothing has changed, and the caller drops its change. A log that is off returns true, and counts only
	// changes of stored queries.
	/// A transaction: its documents as a segment, null for none, and the ids that lose their older documents.
	virtual bool BinlogCommit ( int64_t * pTID, const char * sIndexName, const RtSegment_t * pSegment,
		const vex::Vector_T<uint64_t> & dKilled, bool bKeywords ) = 0;
	virtual bool BinlogUpdateAttributes ( int64_t * pTID, const char * sIndexName, const CVexAttrUpdate & tUpd ) = 0;
	/// The index has saved all its changes up to that one, and its files say so.
	virtual void NotifyIndexFlush ( const char * sIndexName, int64_t iTID ) = 0;
	/// The same for a plain index, whose files don't tell. INT64_MAX is for new files that take the place of its own:
	/// they get none of all changes that there are. False when a kill would bring them back; then the old files still
	/// get them.
	virtual bool ForgetChanges ( const char * sIndexName, int64_t iTID ) = 0;
	/// Another index of its name will not get the changes of this one. But an object that could not be opened takes
	/// nothing from a sound one of its name. Without the locks of the index: CatchUp() takes them under that of the
	/// log.
	virtual void DropIndex ( const CVexIndex & tIndex, bool bHadFiles ) = 0;
	/// An index is closed, but could not be saved: the next one of its name gets the changes from CatchUp().
	virtual void KeepChanges ( const char * sIndexName ) = 0;
	virtual bool BinlogReconfigure ( int64_t * pTID, const char * sIndexName, const CVexReconfigureSetup & tSetup ) = 0;
	virtual bool IsActive () = 0;
	/// Makes the logged changes of an index that could not be opened when the server started, or not be saved when it
	/// was closed. Before others see it. A live index that comes before the replay gets its changes there.
	[[nodiscard]] virtual bool CatchUp ( CVexIndex & tIndex, CVexString & sError ) = 0;
	/// A live index is closed or dropped.
	virtual void Leave ( CVexIndex & tIndex ) = 0;
	virtual bool BinlogPqAdd ( int64_t * pTID, const char * sIndexName, const StoredQueryDesc_t & tStored ) = 0;
	/// The tags count when there are no ids.
	virtual bool BinlogPqDelete (
		int64_t * pTID, const char * sIndexName, const uint64_t * pQueries, int iCount, const char * sTags ) = 0;
};

/// Null for an index that the server does not have. Live ones that are set up are found without it, so it may be empty.
using FindIndex_fn = std::function<CVexIndex *( const CVexString & )>;

enum ReplayFlags_e : uint32_t
{
	REPLAY_BACK_IN_TIME = 1, ///< takes changes that are older than those before them, from a clock that was set back
	REPLAY_UNOPENED = 2		 ///< passes over files that can't be opened
};

/// Null in a process without a log.
extern IVexBinlog * g_pBinlog;
/// Whether live indexes may be changed: not before the changes of the log have been made again.
volatile bool & RTChangesAllowed ();
