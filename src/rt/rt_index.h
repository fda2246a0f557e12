// The live index: documents are found as soon as their transaction is committed. New ones lie in memory segments
// (segment.h). When memory is full they become a disk chunk, which is a plain index. The write-ahead log
// (rt_binlog.h) has what no file of the index has yet.
//
//   live_index_base.h    what it has in common with stored queries
//   live_setup.h         schema, settings, and how it cuts texts
//   add_document.cpp     documents into the accumulator of the transaction
//   commit.cpp           publishes a transaction, merges small segments
//   snapshot.h           all that an index holds at one moment
//   saved_state.cpp      the files beside the chunks, and how all of them change as one
//   rt_load.cpp          opens an index
//   save_disk_chunk.cpp  memory to disk
//   disk_chunk_writer.h  makes the files of a chunk, chunk_files.h moves them
//   optimize.cpp         merges chunks
//   hidden_docs.h        what chunks hide in older ones
//   attach.cpp           takes over a plain index, truncate.cpp removes everything
//   search.cpp           searches, over rt_posting_readers.h
//   rt_expansion.h       words for wildcards, rt_keywords.cpp what the dictionary tells of words
//   schema_change.cpp    attributes come and go, new settings of texts
//   update_attributes.cpp, check_rt.h
//
// Files, behind the base path: ".meta" (schema, settings, the list of chunks, and the last change that all files
// together hold), ".ram" (segments), ".kill" (ids that are dead in all chunks), ".lock", and the files of the chunks
// under ".0", ".1" and so on.

#pragma once

#include "base/locks.h"
#include "index/index.h"
#include "query/fulltext/keyword_expansion.h"
#include "query/suggest.h"
#include "rt/accumulator.h"
#include "rt/snapshot.h"
#include "text/tokenizer.h"

#include <atomic>
#include <memory>

class CVexReader;
class FieldLengths_c;
class FileSwitch_c;
class UpdateNotes_c;
struct ChunkCopy_t;
struct UpdatedRow_t;
struct CVexReconfigureSettings;
struct CVexReconfigureSetup;

/// Asks a running optimize to stop, and keeps others from starting.
class VEX_LOCKS ( scoped_lockable ) OptimizeStop_c
{
public:
	OptimizeStop_c ( std::atomic<int> & iStops, CVexMutex & tMaintenanceLock )
		VEX_LOCKS ( acquire_capability ( tMaintenanceLock ) )
		: m_tLock ( tMaintenanceLock )
	{
		iStops++;
		m_tLock.Lock ();
		iStops--;
	}
	~OptimizeStop_c () VEX_LOCKS ( release_capability () ) { m_tLock.Unlock (); }
	OptimizeStop_c ( const OptimizeStop_c & ) = delete;
	OptimizeStop_c & operator= ( const OptimizeStop_c & ) = delete;

private:
	CVexMutex & m_tLock;
};

// What ".meta" begins with.
constexpr uint32_t RT_META_MAGIC = 0x54525856; ///< "VXRT"
constexpr uint32_t RT_META_VERSION = 13;

/// What files show: the index after one transaction.
struct RtSavedState_t
{
	vex::Vector_T<SegmentPtr_t> m_dSegments;
	vex::Vector_T<uint64_t> m_dChunkKills; ///< dead in all chunks, whatever their own lists say
	CVexSourceStats m_tTotals;
	int64_t m_iTID = 0;
	int64_t m_iChanges = 0;
};

/// A new version of a file, which goes with this object unless it was put in place.
struct NewFile_t
{
	const CVexString m_sPath;
	~NewFile_t ();
};

class RtIndex_t : public IVexRtIndex, public IVexWordlist, public IVexWordlistSuggest
{
public:
	/// The schema and the rest of the set-up hold until Prealloc() finds an index under the path.
	RtIndex_t (
		const CVexSchema & tSchema, const char * sIndexName, int64_t iRamBudget, const char * sPath, bool bKeywords );
	/// Saves what is in memory.
	~RtIndex_t () override;

	/// For the replay of the log: the ids are ascending and unique, and the segment has no other owner.
	[[nodiscard]] bool CommitReplayable (
		const SegmentPtr_t & pSegment, const vex::Vector_T<uint64_t> & dKilled, int * pKilled, CVexString & sError );
	bool IsOnlyChecked () const { return m_bCheckMode; }

	// For searches
	VexChunkGuard_t GetReaderChunks () const;
	/// Holds the list lock for a moment: m_pContents never changes without it.
	RtContentsPtr_t GetContents () const VEX_UNPROVEN;
	ExpansionContext_t MakeExpansionContext ( const VexChunkGuard_t & tGuard ) const;
	/// The same as GetKeywords(), over a snapshot.
	void DoGetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sQuery,
		const GetKeywordsSettings_t & tSettings, const VexChunkGuard_t & tGuard, CVexString * pError ) const;

	/// While nobody changes it.
	SegmentFormat_t GetSegmentFormat () const;

	// IVexRtIndex
	[[nodiscard]] bool AddDocument ( VecTraits_T<const VecTraits_T<const char>> dFields, const CVexMatch & tDoc,
		bool bReplace, const CVexString & sTokenFilterOptions, const RtValues_t & tValues, CVexString & sError,
		CVexString & sWarning, IVexRtAccum * pAccum = nullptr ) override;
	[[nodiscard]] bool DeleteDocument (
		VecTraits_T<const uint64_t> dIds, CVexString & sError, IVexRtAccum * pAccum = nullptr ) override;
	[[nodiscard]] bool Commit ( int * pKilled, CVexString & sError, IVexRtAccum * pAccum = nullptr ) override;
	void RollBack ( IVexRtAccum * pAccum = nullptr ) override;
	void CheckRamFlush () override;
	[[nodiscard]] bool ForceRamFlush ( bool bPeriodic, CVexString & sError ) override;
	int64_t GetFlushAge () const override;
	[[nodiscard]] bool ForceDiskChunk ( CVexString & sError ) override;
	void ProhibitSave () override;
	[[nodiscard]] bool Optimize ( CVexString & sError ) override;
	[[nodiscard]] bool AttachDiskIndex ( const CVexIndex & tPlain, CVexString & sError ) override;
	[[nodiscard]] bool Truncate ( CVexString & sError ) override;
	bool IsSameSettings (
		const CVexReconfigureSettings & tSettings, CVexReconfigureSetup & tSetup, CVexString & sError ) const override;
	/// Documents that are there already keep their words.
	[[nodiscard]] bool Reconfigure ( const CVexReconfigureSetup & tSetup, CVexString & sError ) override;
	std::shared_ptr<const CVexIndex> GetDiskChunk ( int iChunk ) const override;
	IVexTokenizer * CloneIndexingTokenizer () const override;

	// CVexIndex
	bool IsRT () const override { return true; }
	void SetMemorySettings ( bool bMlock, bool bOndiskAttrs, bool bOndiskPool ) override;
	/// Before Prealloc(). Such an index is never saved: the log keeps what it has for the next one.
	void SetDebugCheck () override { m_bCheckMode = true; }
	void PostSetup () override;
	bool Rename ( const char * ) override { return true; }
	const int64_t * GetFieldLens () const override;
	const CVexSourceStats & GetStats () const override;
	int64_t CopySchema ( RowsOf_e eRows, CVexSchema & tCopy ) const override;
	void CopySetup ( CVexIndex & tCopy ) const override { tCopy.ShareSetup ( *GetContents ()->m_pSetup ); }
	void GetStatus ( CVexIndexStatus * pRes ) const override;
	uint32_t GetAttributeStatus () const override { return m_uDirtyAttrs; }

	bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords ) const override;
	void FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const VexChunkGuard_t & tGuard ) const;
	bool MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters, IVexMatchSorter ** ppSorters,
		const CVexMultiQueryArgs & tArgs ) const override;
	bool GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sQuery,
		const GetKeywordsSettings_t & tSettings, CVexString * pError ) const override;

	void GetSuggest ( const SuggestArgs_t & tArgs, SuggestResult_t & tRes ) const override;

	// Words in memory, for wildcards (rt_expansion.cpp): the arguments have the VexChunkGuard_t as data of the index
	void GetPrefixedWords ( const char * sPrefix, int iLength, const char * sWildcard, Args_t & tArgs ) const override;
	void GetInfixedWords ( const char * sInfix, int iLength, const char * sWildcard, Args_t & tArgs ) const override;
	// and for suggestions (rt_keywords.cpp)
	void SuffixGetChekpoints ( const SuggestResult_t & tRes, const char * sSuffix, int iLen,
		vex::Vector_T<uint32_t> & dCheckpoints ) const override;
	void SetCheckpoint ( SuggestResult_t & tRes, uint32_t uCheckpoint ) const override;
	bool ReadNextWord ( SuggestResult_t & tRes, DictWord_t & tWord ) const override;

	int UpdateAttributes (
		const CVexAttrUpdate & tUpd, int iIndex, CVexString & sError, CVexString & sWarning ) override;
	bool SaveAttributes ( CVexString & sError ) const override;
	bool AddRemoveAttribute (
		bool bAddAttr, const CVexString & sAttrName, EVexAttr eAttrType, CVexString & sError ) override;

	int DebugCheck ( FILE * fp ) override;

private:
	/// A change of what the index holds: of a copy, which takes the place of the old state with Publish().
	class ContentsChange_c
	{
	public:
		explicit ContentsChange_c ( RtIndex_t & tIndex ) VEX_UNDER ( tIndex.m_tUpdateLock )
			: m_tIndex ( tIndex ), m_pNew ( new RtContents_t ( *tIndex.m_pContents ) )
		{
		}
		RtContents_t & operator* () const { return *m_pNew; }
		RtContents_t * operator->() const { return m_pNew.Ptr (); }
		void Publish () VEX_UNPROVEN; ///< under the lock that the constructor asks for

	private:
		RtIndex_t & m_tIndex;
		CVexRefcountedPtr<RtContents_t> m_pNew;
	};

	const int64_t m_iRamBudget;
	bool m_bKeywords;

	// Locks, in the order in which they are taken. The maintenance lock is held by whatever rebuilds the index or needs
	// its files as they are, the save lock by saves to their end, and by whoever else changes or checks files. The
	// commit lock is held by each transaction, and for a moment by whoever takes the state or shows a new one. The
	// update lock keeps m_pContents and the values of attributes from changing. Without it, take a reference by
	// GetContents(), which holds the list lock for this: searches need no other. New documents hold the query lock for
	// reading, as they need schema and settings. It prefers writers, so nobody may take it twice. Schema and settings
	// change with all but the last one held, and the list of chunks with the commit and the update lock: any of these
	// locks is enough to read them. Any but the query and the list lock keeps the index from being dropped. What
	// VEX_GUARDED_BY and VEX_UNDER tell of them is proved by builds with clang.
	CVexMutex m_tMaintenanceLock;
	mutable CVexMutex m_tRamSaveLock;
	mutable CVexMutex m_tCommitLock;
	mutable CVexMutex m_tUpdateLock;
	mutable CVexRwlock m_tQueryLock;
	mutable CVexRwlock m_tListLock;

	RtContentsPtr_t m_pContents VEX_GUARDED_BY ( m_tUpdateLock ){ new RtContents_t };
	/// Replaced, but searches may still read them.
	mutable vex::Vector_T<SegmentPtr_t> m_dRetiredSegments VEX_GUARDED_BY ( m_tUpdateLock );
	/// The first ones are being written to a disk chunk.
	int m_iSavingSegments VEX_GUARDED_BY ( m_tUpdateLock ) = 0;
	/// What the new chunk will lack.
	vex::Vector_T<uint64_t> m_dKilledDuringSave VEX_GUARDED_BY ( m_tUpdateLock );
	/// Documents in memory that are updated while segments are being merged.
	vex::Vector_T<UpdatedRow_t> * m_pUpdatedRows VEX_GUARDED_BY ( m_tUpdateLock ) = nullptr;
	UpdateNotes_c * m_pSegmentNotes = nullptr; ///< for segments that are being saved
	UpdateNotes_c * m_pChunkNotes = nullptr;   ///< for chunks that are being written anew
	std::atomic<int> m_iOptimizeStops{ 0 };
	/// A save that failed is tried again then: the disk may have room again.
	int64_t m_tmNextSave VEX_GUARDED_BY ( m_tRamSaveLock ) = 0;

	RtSavedState_t m_tSaved VEX_GUARDED_BY ( m_tCommitLock ); ///< without its segments
	std::atomic<int64_t> m_tmLastSave{ 0 };
	mutable std::atomic<uint32_t> m_uDirtyAttrs{ 0 };
	int64_t m_iChanges VEX_GUARDED_BY ( m_tUpdateLock ) = 0; ///< counts them without a log, too
	std::atomic<bool> m_bNew{ false };						 ///< there is no ".meta" yet
	bool m_bStripPath = false;
	/// What loading has set right; checks tell it until the next save.
	CVexString m_sLoadFault VEX_GUARDED_BY ( m_tCommitLock );
	bool m_bLockMemory = false;
	bool m_bAttrsOnDisk = false;
	bool m_bPoolsOnDisk = false;
	int m_iCheckpointStep = RT_CHECKPOINT_STEP;
	int m_iFirstChunk = 0; ///< the first number for chunks: those of an index that has lost its ".meta" stay

	RtAccum_t * AcquireAccum ( IVexRtAccum * pAccum, CVexString & sError );

	// commit.cpp
	struct Transaction_t;
	[[nodiscard]] bool Publish ( const Transaction_t & tChange, int * pKilled, CVexString & sError );
	int KillDocuments ( const vex::Vector_T<uint64_t> & dKilled, RtContents_t & tNew, FieldLengths_c & tLengths )
		VEX_UNDER ( m_tUpdateLock );
	struct MemoryMerge_t;
	int AddTransaction ( const Transaction_t & tChange, MemoryMerge_t & tMerge, CVexString & sError )
		VEX_UNDER ( m_tCommitLock );
	void MergeSmall ( MemoryMerge_t & tMerge, int64_t iMaxBytes ) const;
	void MergeLarge ( MemoryMerge_t & tMerge ) VEX_UNDER ( m_tCommitLock );
	void FreeRetired () const;
	int64_t GetRamLeft ( const vex::Vector_T<SegmentPtr_t> & dWorking ) const;
	[[nodiscard]] bool MakeRoom ( CVexString & sError );
	void CountFieldLens ( RtContents_t & tNew ) const;

	// saved_state.cpp
	RtSavedState_t TakeState ( const RtContents_t & tContents ) const VEX_UNDER ( m_tCommitLock, m_tUpdateLock );
	[[nodiscard]] bool WriteRamChunk ( const RtSavedState_t & tState, CVexString & sError ) const;
	[[nodiscard]] bool WriteKillList ( const RtSavedState_t & tState, CVexString & sError ) const;
	[[nodiscard]] bool WriteMeta ( const RtSavedState_t & tState, const ChunkList_t & dChunks,
		const CVexReconfigureSetup & tSetup, CVexString & sError ) const;
	/// Changes files as one, the last of them ".meta" to that state, these chunks and this set-up. On false nothing has
	/// changed.
	[[nodiscard]] bool CommitFiles ( FileSwitch_c & tSwitch, const RtSavedState_t & tState, const ChunkList_t & dChunks,
		const CVexReconfigureSetup & tSetup, CVexString & sError ) const VEX_UNDER ( m_tRamSaveLock );
	[[nodiscard]] bool KeepLostFiles ( CVexString & sError ) const;
	/// A new index has none.
	[[nodiscard]] bool WriteFirstMeta ( CVexString & sError ) VEX_UNDER ( m_tRamSaveLock );
	[[nodiscard]] bool PrepareForLog ( CVexString & sError );
	[[nodiscard]] bool SaveRam ( bool bPeriodic, CVexString & sError ) VEX_UNDER ( m_tRamSaveLock );
	void NoteFailedSave () VEX_UNDER ( m_tRamSaveLock );
	/// It changes with the save lock held, too, so that either is enough to read it.
	const RtSavedState_t & GetSaved () const VEX_UNDER ( m_tRamSaveLock ) VEX_UNPROVEN { return m_tSaved; }
	/// The files show that state now.
	void Saved ( RtSavedState_t tState ) VEX_UNDER ( m_tRamSaveLock, m_tCommitLock );
	// Updated values of disk chunks: the files of a state must have all that came before it, and may have more. Updates
	// go on meanwhile, if there are no updated lists.
	[[nodiscard]] bool SaveChunkAttrs ( CVexString & sError ) const VEX_UNDER ( m_tRamSaveLock );
	[[nodiscard]] bool SaveAttrs ( const CVexIndex & tIndex, CVexString & sError ) const VEX_UNDER ( m_tRamSaveLock );
	/// The same while no updates go on.
	[[nodiscard]] bool SaveLastAttrs ( CVexString & sError ) const VEX_UNDER ( m_tRamSaveLock, m_tUpdateLock );
	static int GetChunkNumber ( const CVexIndex & tChunk );
	/// For a new one behind these. Empty with the reason.
	CVexString GetNextChunkPath ( const ChunkList_t & dChunks, CVexString & sError ) const;

	// rt_load.cpp. What is unproven there runs before anybody else uses the index.
	[[nodiscard]] bool LoadFiles ( bool bStripPath ) override VEX_UNPROVEN;
	[[nodiscard]] bool LoadMeta ( CVexReader & tReader, RtContents_t & tNew, uint32_t & uVersion,
		bool & bRebuildInfixes, vex::Vector_T<int> & dChunks );
	[[nodiscard]] bool LoadKillList ( CVexKilllist & tKills );
	[[nodiscard]] bool LoadRamChunk ( RtContents_t & tNew, uint32_t uVersion, bool bRebuildInfixes ) VEX_UNPROVEN;
	/// Null with the reason.
	ChunkPtr_t LoadDiskChunk ( const CVexString & sPath, CVexString & sError ) const;
	/// Earlier versions left the words of a chunk to files that may change, and plain indexes do so with large ones.
	/// Gives it copies. What has changed already may be known to another index.
	[[nodiscard]] bool KeepWords ( CVexIndex & tChunk, const CVexIndex & tKnown, CVexString & sError ) const;
	/// The same for ".meta".
	[[nodiscard]] bool KeepWords ( CVexString & sError ) const VEX_UNPROVEN;
	/// Attached indexes once kept the number of all documents that they had killed. Who opens such files alone, as to
	/// save what is left, takes their list for cut off.
	void CountKills ( CVexIndex & tChunk ) const;

	// save_disk_chunk.cpp
	[[nodiscard]] bool SaveDiskChunk ( CVexString & sError ) VEX_UNDER ( m_tRamSaveLock );
	/// The same while no transactions go on: what has come since the last save.
	[[nodiscard]] bool SaveRest ( CVexString & sError ) VEX_UNDER ( m_tRamSaveLock, m_tCommitLock );
	// Their steps
	[[nodiscard]] bool BeginDiskChunk ( RtSavedState_t & tState ) VEX_UNDER ( m_tRamSaveLock, m_tCommitLock );
	ChunkPtr_t WriteDiskChunk ( const RtSavedState_t & tState, CVexString & sError ) VEX_UNDER ( m_tRamSaveLock );
	ChunkPtr_t ListNewChunk ( const RtSavedState_t & tState, const ChunkPtr_t & pChunk, CVexString & sError )
		VEX_UNDER ( m_tRamSaveLock );
	void AddDiskChunk ( RtSavedState_t & tState, const ChunkPtr_t & pChunk )
		VEX_UNDER ( m_tRamSaveLock, m_tCommitLock );
	/// Tells searches which documents new chunks hide in each of the others, those of SaveRest() with the next save.
	/// Under the save lock alone: it takes a while.
	void ListHidden () VEX_UNDER ( m_tRamSaveLock );

	// optimize.cpp
	ChunkList_t GetChunks () const { return GetContents ()->m_dChunks; }
	/// Such chunks can't be merged.
	bool HasUpdatedLists ( const ChunkList_t & dChunks ) const;
	bool IsOptimizeStopped () const;
	struct ChunkMerge_t;
	/// Counts the merge, if nobody has stopped it.
	[[nodiscard]] bool MergeTwoChunks ( int iOlder, int iNewer, int & iMerged, CVexString & sError )
		VEX_UNDER ( m_tMaintenanceLock );
	[[nodiscard]] bool ReplaceTwoChunks ( ChunkMerge_t & tMerge, CVexString & sError )
		VEX_UNDER ( m_tMaintenanceLock, m_tRamSaveLock );

	// schema_change.cpp
	/// With a new kill-list, if there is one. Null with the reason.
	std::unique_ptr<ChunkCopy_t> CopyChunk ( const CVexIndex & tChunk, const vex::Vector_T<uint64_t> * pKills,
		CVexString & sError ) const VEX_UNDER ( m_tRamSaveLock );
	/// With nothing in memory.
	[[nodiscard]] bool SwitchMeta ( FileSwitch_c & tSwitch, const CVexReconfigureSetup & tSetup, CVexString & sError )
		VEX_UNDER ( m_tRamSaveLock, m_tCommitLock, m_tUpdateLock );
	/// The set-up of the index, once the files have it. Searches get it with the new state.
	void TakeOver ( const CVexReconfigureSetup & tSetup, RtContents_t & tNew )
		VEX_UNDER ( m_tMaintenanceLock, m_tRamSaveLock, m_tCommitLock, m_tUpdateLock );
	std::shared_ptr<const LiveSetup_c> MakeSetup () const;

	// update_attributes.cpp: the steps of an update
	struct Update_t;
	[[nodiscard]] bool CheckUpdate ( Update_t & tUpdate, CVexString & sError ) VEX_UNDER ( m_tUpdateLock );
	void UpdateMemory ( Update_t & tUpdate ) VEX_UNDER ( m_tUpdateLock );
	void UpdateChunks ( Update_t & tUpdate ) VEX_UNDER ( m_tUpdateLock );

	// attach.cpp
	/// All that may refuse an index, before anything changes.
	[[nodiscard]] bool CheckAttach ( const CVexIndex & tPlain, bool bEmpty, CVexString & sError ) const;
	/// What an empty index takes over.
	[[nodiscard]] bool GetAttachedSetup (
		const CVexIndex & tPlain, CVexReconfigureSetup & tSetup, CVexString & sError ) const;
};
