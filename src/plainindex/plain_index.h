// The plain disk index: a set of files under one base path, built or merged as a whole and then read only, but for the
// values of its attributes. See index_files.h for the files.
//
// An index object is either filled by Build(), or opened by Prealloc() and Preread() and released by Dealloc().

#pragma once

#include "base/file.h"
#include "base/file_hashes.h"
#include "base/locks.h"
#include "base/mapped_memory.h"
#include "index/index.h"
#include "index/row_table.h"
#include "plainindex/wordlist.h"

#include <atomic>
#include <memory>

class CVexAutoreader;
class CVexReader;
class FileSwitch_c;
class UpdateCheck_c;
class CVexQueryNodeCache;
struct ExpansionContext_t;
struct ValuePools_t;
struct XQQuery_t;
struct CVexEmbeddedFiles;

enum AttrsStatus_e : uint32_t
{
	ATTRS_UPDATED = 1,		  ///< rows
	ATTRS_MVA_UPDATED = 2,	  ///< lists in the update arena
	ATTRS_STRINGS_UPDATED = 4 ///< numbers in JSON values
};

class CVexIndex_VLN : public CVexIndex
{
	friend class IndexBuild_c;
	friend class IndexCheck_c;
	friend class IndexMerge_c;
	friend class MergeSide_c;

public:
	CVexIndex_VLN ( const char * sIndexName, const char * sFilename );
	~CVexIndex_VLN () override;

	// Set-up
	void SetProgressCallback ( CVexIndexProgress::Callback_fn fnProgress ) override;
	void SetKeepAttrs ( const CVexString & sPath, const vex::Vector_T<CVexString> & dAttrs ) override;
	void SetMemorySettings ( bool bMlock, bool bOndiskAttrs, bool bOndiskPool ) override;
	void SetDebugCheck () override { m_bDebugCheck = true; }

	// The file set
	int Build ( const vex::Vector_T<CVexSource *> & dSources, int iMemoryLimit, int iWriteBuffer ) override;
	/// What is loaded already with SetPreopen() is merged as it is.
	bool Merge (
		CVexIndex * pSource, const vex::Vector_T<CVexFilterSettings> & dFilters, bool bMergeKillLists ) override;
	bool Prealloc ( bool bStripPath ) override;
	void Dealloc () override;
	void Preread () override;
	void SetBase ( const char * sNewBase ) override { m_sFilename = sNewBase; }
	bool Rename ( const char * sNewBase ) override;
	bool Lock () override;
	void Unlock () override;

	// What it holds
	const uint64_t * GetKillList () const override { return m_tKillList.Begin (); }
	int GetKillListSize () const override { return int ( m_tKillList.GetLength () ); }
	bool HasDocid ( uint64_t uDocid ) const override { return FindDocinfo ( uDocid ) != nullptr; }
	const int64_t * GetFieldLens () const override;
	bool IsStarDict () const override;
	const CVexSourceStats & GetStats () const override { return m_tStats; }
	void GetStatus ( CVexIndexStatus * pRes ) const override;
	bool BuildDocList ( uint64_t ** ppDocList, int64_t * pCount, CVexString * pError ) const override;
	uint32_t GetAttributeStatus () const override { return m_uAttrsStatus; }

	// Searches
	bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords ) const override;
	bool MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters, IVexMatchSorter ** ppSorters,
		const CVexMultiQueryArgs & tArgs ) const override;
	bool MultiQueryEx ( int iQueries, const CVexQuery * pQueries, CVexQueryResult ** ppResults,
		IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const override;
	bool GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sQuery,
		const GetKeywordsSettings_t & tSettings, CVexString * pError ) const override;
	void GetSuggest ( const SuggestArgs_t & tArgs, SuggestResult_t & tRes ) const override;

	// Updates
	int UpdateAttributes (
		const CVexAttrUpdate & tUpd, int iIndex, CVexString & sError, CVexString & sWarning ) override;
	/// The two halves of an update, for whoever updates several indexes as one: with all of them checked it logs the
	/// update and writes, which can't fail. The caller keeps other updates and saves away meanwhile.
	struct CheckedUpdate_t;
	/// Finds room for new lists, too. Takes documents by their numbers in the update, and leaves those that get a
	/// value. Null with the reason.
	std::shared_ptr<CheckedUpdate_t> CheckUpdate (
		UpdateCheck_c & tCheck, vex::Vector_T<int> & dDocs, CVexString & sError );
	void WriteUpdate ( CheckedUpdate_t & tChecked );
	/// A merge takes the places of updated lists for damage.
	bool HasUpdatedLists () const;
	bool SaveAttributes ( CVexString & sError ) const override;
	/// What changed when a save began.
	struct SaveState_t
	{
		uint32_t m_uStatus = 0;
		int64_t m_iTID = 0;
	};
	/// The first half of a save: writes new versions of the files beside them and lists their moves. Whoever saves
	/// several indexes as one commits these together, and then calls FinishSave(). The caller keeps updates away by a
	/// lock of his own. If he gives it, it is released now and then, and the files may have some of what comes
	/// meanwhile.
	[[nodiscard]] bool PrepareSave (
		FileSwitch_c & tSwitch, SaveState_t & tState, CVexString & sError, CVexMutex * pUpdateLock ) const;
	void FinishSave ( const SaveState_t & tState, bool bSaved ) const;
	bool AddRemoveAttribute (
		bool bAddAttr, const CVexString & sAttrName, EVexAttr eAttrType, CVexString & sError ) override;
	bool ReplaceKillList ( const uint64_t * pKillist, int iCount ) override;
	/// Whether the header tells of more killed documents than there are.
	bool LacksKills () const { return m_tKillList.GetLength () < m_uKillListSize; }
	/// Lets the header of a freshly loaded index tell their number. All else stays as it is there.
	[[nodiscard]] bool CountKillList ( CVexString & sError );
	/// Whether the header only names some files of words.
	bool LacksCopies () const { return m_bLacksCopies; }
	/// Puts copies of any size into it, as disk chunks of live indexes need them.
	[[nodiscard]] bool EmbedFiles ( CVexString & sError );

	// For people
	void DebugDumpHeader ( FILE * fp, const char * sHeaderName, bool bConfig ) override;
	void DebugDumpDocids ( FILE * fp ) override;
	void DebugDumpHitlist ( FILE * fp, const char * sKeyword, bool bID ) override;
	void DebugDumpDict ( FILE * fp ) override;
	int DebugCheck ( FILE * fp ) override;

	/// The path of one file; the extension has no dot.
	CVexString GetIndexFileName ( const char * sExt ) const;
	/// For servers that write a file of the index themselves: puts its new version, which lies under its name and
	/// ".tmpnew", in its place. With bNeedSwap there must be an old one. The index's own changes go through
	/// FileSwitch_c.
	[[nodiscard]] bool JuggleFile ( const char * sExt, CVexString & sError, bool bNeedSwap ) const;
	const RowTable_c & GetRows () const { return m_tRows; }
	/// The attribute row of a document, its id first; null when there is none.
	const uint32_t * FindDocinfo ( uint64_t uDocid ) const { return m_tRows.Find ( uDocid ); }
	/// The ids of the words that the hitless_words files list, ascending.
	[[nodiscard]] bool LoadHitlessWords ( vex::Vector_T<uint64_t> & dHitlessWords );
	/// Wrap the dictionary of one query, where the settings ask for it.
	void SetupStarDict ( CVexRefcountedPtr<CVexDict> & pDict ) const;
	void SetupExactDict ( CVexRefcountedPtr<CVexDict> & pDict ) const;

	// The pools that the rows of a loaded index point into
	VecTraits_T<const uint32_t> GetMvaPool () const { return m_tMva; }
	/// Offsets of lists never lead into the memory of updated ones.
	bool IsArenaProhibited () const { return m_bArenaProhibit; }
	VecTraits_T<const uint8_t> GetStringPool () const { return m_tString; }
	/// What the matches of a result still refer to.
	ValuePools_t GetPools () const;

protected:
	bool IsLoaded () const override { return m_bPassedAlloc; }

	// From the header, or for it
	uint32_t m_uVersion;
	CVexSourceStats m_tStats;
	int m_iTotalDups = 0;
	uint32_t m_uKillListSize = 0;
	int64_t m_iKillListSizeAt = 0;		   ///< in the header's file
	bool m_bKillListCounted = true;		   ///< that is its size; not where it changes without the header
	bool m_bOnlyRows = false;			   ///< for who reads no more: the other files may have lost their ends
	vex::Vector_T<uint32_t> m_dMinRow;	   ///< docinfo=inline: what the attributes in the doclists are relative to
	uint64_t m_uMinDocid = 0;			   ///< what the ids in the doclists are relative to
	CVexFixedVector<int64_t> m_dFieldLens; ///< with index_field_lengths: the words of each field

	// Of the next Build()
	CVexString m_sKeepAttrs;
	vex::Vector_T<CVexString> m_dKeepAttrs;
	CVexIndexProgress m_tProgress;

	// The loaded files
	RowTable_c m_tRows;
	RowBuckets_c m_tRowBuckets; ///< for many rows
	CVexMappedBuffer<uint32_t> m_tAttr;
	CVexMappedBuffer<uint32_t> m_tMva;
	CVexMappedBuffer<uint8_t> m_tString;
	CVexMappedBuffer<uint64_t> m_tKillList;
	CVexMappedBuffer<uint8_t> m_tSkiplists;
	CVexMappedBuffer<uint8_t> m_tDoclists;
	CVexMappedBuffer<uint8_t> m_tHitlists;
	CWordlist m_tWordlist;
	CVexAutofile m_tDoclistFile; ///< open only with SetPreopen()
	CVexAutofile m_tHitlistFile;
	TaggedHash20_t m_tRowsHash; ///< of the attribute file that the last change of the schema wrote

	// The least and greatest values of each block of rows, behind the rows or, for old formats, in memory of their own
	int64_t m_iMinMaxIndex = 0; ///< in the attribute file, in words
	int64_t m_iMinMaxBlocks = 0;
	const uint32_t * m_pMinMax = nullptr;
	CVexLargeBuffer<uint32_t> m_tMinMaxComputed;

	bool m_bMlock = false;
	bool m_bOndiskAttrs = false;
	bool m_bOndiskPool = false;
	bool m_bArenaProhibit = false; ///< so many lists that an offset needs the bit that marks updated ones
	bool m_bPassedRead = false;
	bool m_bPassedAlloc = false;
	bool m_bIsEmpty = true;
	bool m_bHaveSkips = false;
	bool m_bLacksCopies = false;
	bool m_bDebugCheck = false;
	mutable std::atomic<uint32_t> m_uAttrsStatus = 0; ///< what updates changed since the last save: AttrsStatus_e
	int m_iIndexTag = -1;							  ///< owns the updated lists of this index

private:
	static std::atomic<int> m_iIndexTagSeq; ///< indexes may be loaded at the same time

	// save_attributes.cpp
	[[nodiscard]] bool WriteRows ( const CVexString & sPath, CVexMutex * pUpdateLock, CVexString & sError ) const;
	[[nodiscard]] bool WriteTexts ( const CVexString & sPath, CVexMutex * pUpdateLock, CVexString & sError ) const;

	// search.cpp
	struct BatchedQuery_t;
	bool RunBatch ( VecTraits_T<BatchedQuery_t> dBatch, XQQuery_t * pParsed, const CVexMultiQueryArgs & tArgs ) const;
	[[nodiscard]] bool ParseText (
		const BatchedQuery_t & tBatched, CVexDict & tDict, CVexScopedPayload & dPayloads, XQQuery_t & tParsed ) const;
	[[nodiscard]] bool ParsedMultiQuery ( const BatchedQuery_t & tBatched, const XQQuery_t & tParsed,
		const CVexRefcountedPtr<CVexDict> & pDict, const CVexMultiQueryArgs & tArgs,
		CVexQueryNodeCache & tNodeCache ) const;
	/// The dictionary for the words of one request.
	CVexRefcountedPtr<CVexDict> GetQueryDict () const;
	ExpansionContext_t MakeExpansionContext () const;

	int m_iLockFD = -1;
	mutable CVexMutex m_tUpdateLock; ///< one update or save at a time; searches take none

	[[nodiscard]] bool LoadHeader (
		CVexReader & tReader, bool bStripPath, CVexEmbeddedFiles & tEmbeddedFiles, CVexString & sWarning );
	/// Completes a change of the files that a process has left halfway, or waits for the one that is at work.
	[[nodiscard]] bool FinishSwitch ();
	[[nodiscard]] bool LoadForMerge ();
	/// One try of Prealloc(). The header stays open, so that IsOneSet() can tell whether it is still the index's.
	[[nodiscard]] bool LoadFiles ( bool bStripPath, CVexAutofile & tHeader );
	/// False when others have moved or made a file of the set since we opened it.
	bool IsOneSet ( const CVexAutofile & tHeader ) const;
	[[nodiscard]] bool LoadRows ();
	[[nodiscard]] bool LoadRowCounts ( int64_t iWords );
	[[nodiscard]] bool LoadKillList ();
	// file_ends.cpp
	[[nodiscard]] bool CheckRowsEnd ( int64_t iBytes );
	[[nodiscard]] bool CheckPoolEnds ();
	[[nodiscard]] bool CheckPostingEnds ();
	[[nodiscard]] bool CheckHitlistEnd ( const CVexDictEntry & tWord );
	bool FailCut ( const char * sExt );
	/// The block index of a format that has none in its files.
	[[nodiscard]] bool PrecomputeMinMax ();
	/// The lists that updates saved, from their open file.
	[[nodiscard]] bool LoadPersistentMVA ( CVexAutoreader & tReader, CVexString & sError );
	/// Writes the updated lists that the rows refer to, but for those of one attribute. Without any there is no file.
	[[nodiscard]] bool WritePersistentMVA (
		const CVexString & sPath, bool & bAny, CVexString & sError, int iWithoutAttr = -1 ) const;
	void FreeUpdatedLists ();
	/// By the offset that a row had; nothing for one that leads elsewhere.
	void FreeUpdatedList ( uint64_t uOffset );
	void ReleaseFiles ();
	/// False when another build has taken the place of the open files: theirs must not be mixed.
	[[nodiscard]] bool HasItsFiles ( CVexString & sError ) const;
	/// After a change of values: remembered matches that were chosen by the old ones must not answer any more.
	void ForgetCachedResults ();
	bool CanUpdateLists ( const CVexString & sName, bool bAccepted, CVexString & sError ) const;
	/// Puts a list of the arena into a row, -1 for an empty one, and frees the one that it replaces.
	void SetUpdatedList ( uint32_t * pRow, const CVexAttrLocator & tLocator, EVexAttr eColumn, int iIndex );
	/// Makes the least and greatest values of a row's block, and of all rows, cover these.
	void WidenMinMax (
		const uint32_t * pRow, const CVexAttrLocator & tLocator, EVexAttr eType, uint64_t uMin, uint64_t uMax );
	/// The header as it is, but for what a change of the schema or the kill-list gives it.
	[[nodiscard]] bool WriteChangedHeader ( const CVexSchema & tSchema, int iKillList, int64_t iMinMaxIndex,
		const CVexString & sPath, CVexString & sError ) const;
};
