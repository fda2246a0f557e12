// Indexes that change through transactions, as a server holds them: live indexes, and stored queries (stored_query.h
// has what only these can do). For stored queries the documents of a transaction are those that wait to be matched.
//
//   vexCreateIndexRT (), Setup (), Prealloc (), vexFixupIndexSettings ()   open an index
//   AddDocument (), DeleteDocument (), Commit ()                           a transaction
//   CheckRamFlush ()                                                       from time to time
//   ProhibitSave ()                                                        before the files are deleted
//
// PostSetup(), which vexFixupIndexSettings() calls, belongs before vexReplayBinlog(). An index that comes later gets
// the changes of the log as well, but reads all of it for itself, which takes minutes with hundreds of them. One that
// another thread opens while vexReplayBinlog() runs loses its logged changes, and none may be closed then. The
// function that it takes may be empty in a server without plain indexes: the log finds live ones by itself.
//
// A server that goes into the background by fork() does so before it opens an index: a child process lacks the disk
// chunks, and crashes at the first change.
//
// Only one object can have the files: Prealloc() of a second one fails until the first is deleted or dropped. So an
// index that serves is not opened anew. New settings get to it by Reconfigure(), where a second vexFixupIndexSettings()
// can crash.

#pragma once

#include "rt/live_index_base.h"

#include <memory>

struct CVexReconfigureSettings;
struct CVexReconfigureSetup;

/// What a row can't hold, in the order of the attributes: the texts of a document and its JSON values, as
/// vexJsonParse() makes them, and its lists, in any order and each behind the number of its words.
struct RtValues_t
{
	vex::Vector_T<VecTraits_T<const uint8_t>> m_dStrings;
	vex::Vector_T<uint32_t> m_dMvas;
	int64_t m_iSchemaVersion = 0; ///< of the copy that row and values were made by
};

/// The changes of one transaction. Each thread has its own, so only connections that change threads need one.
class IVexRtAccum
{
public:
	virtual ~IVexRtAccum () = default;
};

class IVexRtIndex : public LiveIndexBase_c
{
public:
	using LiveIndexBase_c::LiveIndexBase_c;

	// One transaction. It is the calling thread's without an accumulator.
	/// One text a field, and the row of the attributes in m_pStatic of the document. Id 0 is accepted and dropped.
	/// A document that makes the transaction too long is refused; those before it stay.
	[[nodiscard]] virtual bool AddDocument ( VecTraits_T<const VecTraits_T<const char>> dFields, const CVexMatch & tDoc,
		bool bReplace, const CVexString & sTokenFilterOptions, const RtValues_t & tValues, CVexString & sError,
		CVexString & sWarning, IVexRtAccum * pAccum = nullptr ) = 0;
	[[nodiscard]] virtual bool DeleteDocument (
		VecTraits_T<const uint64_t> dIds, CVexString & sError, IVexRtAccum * pAccum = nullptr ) = 0;
	/// Tells how many documents were deleted or replaced. On false the transaction is gone and nothing has changed.
	[[nodiscard]] virtual bool Commit ( int * pKilled, CVexString & sError, IVexRtAccum * pAccum = nullptr ) = 0;
	virtual void RollBack ( IVexRtAccum * pAccum = nullptr ) = 0;
	[[nodiscard]] std::unique_ptr<IVexRtAccum> CreateAccum () const;

	// Saves. On false the old files, the memory and the log hold all there was.
	/// Saves memory when the last save is long ago; call it from time to time.
	virtual void CheckRamFlush () = 0;
	[[nodiscard]] virtual bool ForceRamFlush ( bool bPeriodic, CVexString & sError ) = 0;
	/// The time of the last save, in microseconds; 0 when all is saved.
	virtual int64_t GetFlushAge () const = 0;
	/// Makes a disk chunk of what is in memory.
	[[nodiscard]] virtual bool ForceDiskChunk ( CVexString & sError ) = 0;
	/// For an index that is dropped, before its files are deleted: waits for whoever writes them, and from then on this
	/// object writes none and takes no changes. Nor does the log keep any for a later index of the name. That one can
	/// be opened while searches still have this object. A second call does nothing. Not before vexReplayBinlog(): it
	/// would give a later index of the name what was dropped.
	virtual void ProhibitSave () = 0;

	// Maintenance
	/// Merges disk chunks until one is left. What was merged before a failure stays.
	[[nodiscard]] virtual bool Optimize ( CVexString & sError ) = 0;
	/// Takes the files of a plain index that the caller has open and locked. On true delete its object.
	[[nodiscard]] virtual bool AttachDiskIndex ( const CVexIndex & tPlain, CVexString & sError ) = 0;
	/// Removes all documents, or stored queries.
	[[nodiscard]] virtual bool Truncate ( CVexString & sError ) = 0;
	/// True when nothing would change, and also, with the reason, when the new settings can't be used.
	virtual bool IsSameSettings (
		const CVexReconfigureSettings & tSettings, CVexReconfigureSetup & tSetup, CVexString & sError ) const = 0;
	[[nodiscard]] virtual bool Reconfigure ( const CVexReconfigureSetup & tSetup, CVexString & sError ) = 0;

	// What it holds
	/// Of the documents, while nobody changes it; else see CopySchema().
	const CVexSchema & GetInternalSchema () const { return m_tSchema; }
	/// The oldest is number 0; null behind the last one. It stays as it is while somebody has it.
	virtual std::shared_ptr<const CVexIndex> GetDiskChunk ( int iChunk ) const = 0;
	/// Cuts documents as the index does. The caller owns it. Null for an index that is not loaded.
	virtual IVexTokenizer * CloneIndexingTokenizer () const = 0;
};

/// That the calling thread's transaction is for, or null.
IVexRtIndex * vexGetCurrentIndexRT ();

/// The caller owns the index.
IVexRtIndex * vexCreateIndexRT (
	const CVexSchema & tSchema, const char * sIndexName, int64_t iRamBudget, const char * sPath, bool bKeywords );
