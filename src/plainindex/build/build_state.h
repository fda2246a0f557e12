// One build of a plain index, from its sources to its files. Memory does not grow with the number of documents:
//
//   collecting   every hit, row, text and multi-value list goes to a temporary file, in sorted runs
//   merging      the runs become the final files, one kind after the other; the header comes last
//
// Whatever fails leaves its text in the index's last error. Temporary files go with the object.

#pragma once

#include "base/writer.h"
#include "plainindex/build/hit_pool.h"
#include "plainindex/build/inplace.h"
#include "plainindex/build/keep_attrs.h"
#include "plainindex/build/row_runs.h"
#include "plainindex/index_header.h"
#include "plainindex/pool_attrs.h"
#include "plainindex/unfinished_set.h"
#include "source/source.h"

#include <functional>
#include <optional>

/// How the memory limit is divided.
struct BuildBudget_t
{
	int m_iRows = 1;		///< rows in memory
	int m_iMvaEntries = 0;	///< multi-value values in memory
	int m_iDictBytes = 0;	///< texts of the words in the pool, with dict=keywords
	int64_t m_iHits = 0;	///< room for hits, in CVexWordHit
	int m_iMergeMemory = 0; ///< for each merge

	BuildBudget_t () = default;
	BuildBudget_t ( int iMemoryLimit, int iStride, bool bRows, bool bMva, bool bWordDict );
};

class CVexHitBuilder;

class IndexBuild_c
{
public:
	IndexBuild_c (
		CVexIndex_VLN & tIndex, const vex::Vector_T<CVexSource *> & dSources, int iMemoryLimit, int iWriteBuffer );
	~IndexBuild_c ();
	IndexBuild_c ( const IndexBuild_c & ) = delete;
	IndexBuild_c & operator= ( const IndexBuild_c & ) = delete;

	[[nodiscard]] bool Run ();

private:
	CVexIndex_VLN & m_tIndex;
	const vex::Vector_T<CVexSource *> & m_dSources;
	const int m_iMemoryLimit;
	const int m_iWriteBuffer;
	CVexIndexSettings & m_tSettings;
	CVexSchema & m_tSchema;
	CVexDict * m_pDict;
	const bool m_bWordDict;
	CVexString & m_sError;
	CVexIndexProgress & m_tProgress;
	UnfinishedSet_c m_tUnfinished;

	// From the schema
	int m_iStride = 0; ///< words of a row: the document id and the attributes
	MvaAttrs_t m_tMvaAttrs;
	vex::Vector_T<int> m_dStringAttrs;
	BuildBudget_t m_tBudget;
	KeptAttrs_c m_tKept;

	// Temporary files, and what is on its way to them
	CVexAutofile m_tLockFile;
	CVexAutofile m_tHitsFile;	///< in place it becomes the file of hitlists
	CVexAutofile m_tRowsFile;	///< in place it becomes the attribute file
	CVexAutofile m_tRowsOutput; ///< the attribute file, when not in place
	CVexAutofile m_tStringsFile;
	vex::Vector_T<uint64_t> m_dHitlessWords;
	std::optional<HitPool_c> m_tHits;  ///< until all hits are in runs, or in the posting lists
	vex::Vector_T<int64_t> m_dHitRuns; ///< in bytes
	std::optional<RowRuns_c> m_tRows;
	MvaRuns_c m_tMvas{ "temp_mva" };
	CVexString m_sStringsError; ///< sources clear the common one
	CVexWriter m_tStrings;
	/// Texts that are in memory at a time, if they must be moved. Each block has its own place in their file, so the
	/// size must not depend on the memory of a build: all of them have that much.
	static constexpr int64_t MAX_STRING_BLOCK = 24 << 20;
	struct StringBlock_t
	{
		int64_t m_iStart; ///< in the file
		int64_t m_iTexts;
	};
	vex::Vector_T<StringBlock_t> m_dStringBlocks{ { 0, 0 } };
	vex::Vector_T<uint8_t> m_dJson;
	int64_t m_iHitGap = 0; ///< in place: room before the first run
	int64_t m_iRowGap = 0;

	// For the header and the last merges
	vex::Vector_T<uint64_t> m_dKillList;
	bool m_bStringsInOrder = true; ///< each text belongs to a row, and they come in the order of rows
	int64_t m_iRowsWritten = 0;
	int m_iDuplicates = 0;
	DictHeader_t m_tDictHeader;

	bool IsInplace () const { return m_tIndex.m_bInplaceSettings; }
	bool IsInline () const { return m_tSettings.m_eDocinfo == VEX_DOCINFO_INLINE; }
	bool IsExtern () const { return m_tSettings.m_eDocinfo == VEX_DOCINFO_EXTERN; }
	CVexString Path ( const char * sExt ) const { return m_tIndex.GetIndexFileName ( sExt ); }
	[[nodiscard]] bool CheckOldFiles ();
	/// Before the first final file is made. Others may still read the old ones, which a cut would spoil, so these are
	/// deleted; the header first, since without one nobody takes the rest for an index.
	[[nodiscard]] bool RetireOldFiles ();

	bool FailStrings ()
	{
		m_sError = m_sStringsError;
		return false;
	}

	// build.cpp: before the first document
	bool PrepareSchema ();
	bool CheckSchema ();
	bool CheckJoined ( CVexSource & tSource );
	bool StartSource ( CVexSource & tSource );
	bool OpenFiles ();
	bool ReserveGap ( CVexAutofile & tFile, int64_t & iGap, int iSetting, double fDefault );

	// build_collect.cpp
	bool CollectSources ();
	bool CollectSource ( CVexSource & tSource );
	bool CollectKillList ( CVexSource & tSource );
	bool CollectHits ( CVexSource & tSource );
	bool CollectJoinedHits ( CVexSource & tSource );
	bool IsPoolFull () const;
	bool FlushHits ();
	bool AddRow ( CVexSource & tSource, const uint32_t * pKept );
	void LowerMinimum ( CVexSource & tSource );
	void ShowCollected ( CVexSource & tSource, bool bAlways );

	// build_values.cpp: texts, JSON and multi-value lists of a document
	/// Sources may differ in this: each has a schema of its own.
	static bool HasMvaInRows ( CVexSource & tSource, int iAttr )
	{
		return tSource.GetSchema ().GetAttr ( iAttr ).m_eSrc == VEX_ATTRSRC_FIELD;
	}
	bool CollectMvas ( CVexSource & tSource, const uint32_t * pKept );
	/// What a source has in queries of their own, behind its documents.
	bool CollectQueryMvas ( CVexSource & tSource );
	bool CollectMva ( uint64_t uDocID, int iMva, VecTraits_T<const uint32_t> dValues );
	bool CollectStrings ( CVexSource & tSource, const uint32_t * pKept );
	bool ParseJson ( CVexSource & tSource, int iAttr );
	bool StoreString ( VecTraits_T<const uint8_t> dValue, uint32_t & uOffset );

	// The merges, in this order: build_mva.cpp, build_rows.cpp, build_strings.cpp, build_postings.cpp
	bool BuildMVA ();
	bool MergeMvas ( CVexWriter & tWriter );
	bool MergeRows ();
	bool FinishStrings ();
	bool MoveStrings ();
	int GetStringBlock ( uint32_t uOffset ) const;
	/// All texts in the order of rows. Changed offsets go back into the rows with bChange.
	bool ForEachString ( bool bChange, const std::function<bool ( uint32_t & )> & fnOffset );
	bool MergePostings ();
	bool PostHits ( CVexHitBuilder & tBuilder, uint64_t uMinDocid );
	bool MergeHits ( RunSet_t & dRuns, CVexHitBuilder & tBuilder, RunRelocator_c * pRelocator, uint64_t uMinDocid );

	// build.cpp
	bool WriteKillList ();
	bool WriteHeader ();
};
