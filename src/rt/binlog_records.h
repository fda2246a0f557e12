// The changes that the write-ahead log has. binlog_records.cpp has their kinds: each writes its payload, reads it again
// and makes the change in an index that lost it.

#pragma once

#include "base/owned_string.h"

#include <memory>

class BinlogReader_c;
class CVexIndex;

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

/// Null for what is no change.
std::unique_ptr<LogRecord_i> CreateLogRecord ( uint64_t uKind );
