// The changes that the write-ahead log has. binlog_records.cpp has their kinds side by side: what is written of each,
// and how it is read again and made in an index that lost it.

#pragma once

#include "base/owned_string.h"
#include "base/vector.h"

#include <memory>

class BinlogReader_c;
class BinlogRecord_c;
class CVexIndex;
struct CVexAttrUpdate;
struct CVexReconfigureSetup;
struct RtSegment_t;
struct StoredQueryDesc_t;

enum Blop_e : int
{
	BLOP_COMMIT = 1,
	BLOP_UPDATE_ATTRS = 2,
	BLOP_ADD_INDEX = 3, ///< gives an index its number in this file
	BLOP_ADD_CACHE = 4, ///< a summary of the file
	BLOP_RECONFIGURE = 5,
	BLOP_PQ_ADD = 6,
	BLOP_PQ_DELETE = 7,
	BLOP_TOTAL
};

enum class Replayed_e
{
	MADE,
	UNFIT, ///< the index is another one by now, with other columns, or settings leave no room for the change
	FAILED ///< nothing behind it can be made either
};

class LogRecord_i
{
public:
	virtual ~LogRecord_i () = default;
	/// In messages.
	virtual const char * GetName () const = 0;
	/// False when it is not whole.
	[[nodiscard]] virtual bool Read ( BinlogReader_c & tIn ) = 0;
	/// The index counts the change already. MADE with a text: something is wrong all the same.
	[[nodiscard]] virtual Replayed_e Apply ( CVexIndex & tIndex, CVexString & sError ) = 0;
	/// Documents that a commit adds.
	virtual int GetRows () const { return 0; }
};

// What follows the head of each
BinlogRecord_c MakeCommitRecord ( const RtSegment_t * pSegment, const vex::Vector_T<uint64_t> & dKilled );
BinlogRecord_c MakeUpdateRecord ( const CVexAttrUpdate & tUpd );
BinlogRecord_c MakeReconfigureRecord ( const CVexReconfigureSetup & tSetup );
BinlogRecord_c MakePqAddRecord ( const StoredQueryDesc_t & tStored );
BinlogRecord_c MakePqDeleteRecord ( VecTraits_T<const uint64_t> dIds, const char * sTags );

/// Null for what is no change.
std::unique_ptr<LogRecord_i> CreateLogRecord ( uint64_t uKind );
