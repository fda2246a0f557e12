// A percolate index turns search around: it keeps queries, and tells for new documents which of them match.
//
//   CreateIndexPercolate (), Setup (), Prealloc (), vexFixupIndexSettings ()   opens it
//   Query (), CommitPercolate ()                                              store a query
//   AddDocument () for each document, then MatchDocuments ()                  match them
//   MultiQuery ()                                                             lists the stored queries
//
// Where is what:
//
//   add_query.h          makes of a text what can be matched (parsed_query.h)
//   query_list.h         the list of queries
//   percolate_index.cpp  its changes
//   percolate_meta.cpp   the file of the index
//   match_documents.h    documents against all queries
//   list_queries.cpp     the queries as rows of a search
//   merge_answers.h      the answers of several indexes as one
//
// Files, behind the base path: ".meta" with schema, settings and all queries, and ".lock". What came after the last
// save is in the write-ahead log.

#pragma once

#include "base/locks.h"
#include "percolate/query_list.h"
#include "rt/accumulator.h"
#include "text/tokenizer.h"

class CVexReader;
struct CVexReconfigureSettings;
struct CVexReconfigureSetup;
struct PercolateMatchResult_t;

/// Threads that match the documents of one call.
void SetPercolateThreads ( int iThreads );
int GetPercolateThreads ();

class PercolateIndex_c : public PercolateIndex_i
{
public:
	/// The schema is that of the documents. It holds until Prealloc() finds an index under the path.
	PercolateIndex_c ( const CVexSchema & tSchema, const char * sIndexName, const char * sPath );
	/// Saves.
	~PercolateIndex_c () override;

	// Stored queries; from any thread
	StoredQuery_i * Query ( const PercolateQueryArgs_t & tArgs, CVexString & sError ) const override;
	[[nodiscard]] bool CommitPercolate (
		StoredQuery_i * pQuery, CVexString & sError, uint64_t * pID = nullptr ) override;
	int DeleteQueries ( VecTraits_T<const uint64_t> dIds, CVexString & sError ) override;
	int DeleteQueries ( const CVexString & sTags, CVexString & sError ) override;
	[[nodiscard]] bool MatchDocuments (
		PercolateMatchResult_t & tResult, CVexString & sError, IVexRtAccum * pAccum = nullptr ) override;

	// IVexRtIndex. The ids of documents are those of the results, and they are cut as the index says.
	[[nodiscard]] bool AddDocument ( VecTraits_T<const VecTraits_T<const char>> dFields, const CVexMatch & tDoc,
		bool bReplace, const CVexString & sTokenFilterOptions, const RtValues_t & tValues, CVexString & sError,
		CVexString & sWarning, IVexRtAccum * pAccum = nullptr ) override;
	/// Nothing is kept of documents, so these forget the transaction.
	[[nodiscard]] bool DeleteDocument (
		VecTraits_T<const uint64_t> dIds, CVexString & sError, IVexRtAccum * pAccum = nullptr ) override;
	[[nodiscard]] bool Commit ( int * pKilled, CVexString & sError, IVexRtAccum * pAccum = nullptr ) override;
	void RollBack ( IVexRtAccum * pAccum = nullptr ) override;
	void CheckRamFlush () override;
	/// Only when something has changed.
	[[nodiscard]] bool ForceRamFlush ( bool bPeriodic, CVexString & sError ) override;
	int64_t GetFlushAge () const override { return 0; }
	[[nodiscard]] bool ForceDiskChunk ( CVexString & sError ) override { return ForceRamFlush ( false, sError ); }
	void ProhibitSave () override;
	[[nodiscard]] bool Optimize ( CVexString & ) override { return true; }
	[[nodiscard]] bool AttachDiskIndex ( const CVexIndex & tPlain, CVexString & sError ) override;
	[[nodiscard]] bool Truncate ( CVexString & sError ) override;
	bool IsSameSettings (
		const CVexReconfigureSettings & tSettings, CVexReconfigureSetup & tSetup, CVexString & sError ) const override;
	/// Parses all queries anew. On false nothing has changed.
	[[nodiscard]] bool Reconfigure ( const CVexReconfigureSetup & tSetup, CVexString & sError ) override;
	std::shared_ptr<const CVexIndex> GetDiskChunk ( int ) const override { return nullptr; }
	IVexTokenizer * CloneIndexingTokenizer () const override;

	// CVexIndex
	const CVexSchema & GetMatchSchema () const override { return m_tMatchSchema; }
	int64_t CopySchema ( RowsOf_e eRows, CVexSchema & tCopy ) const override;
	void CopySetup ( CVexIndex & tCopy ) const override;
	void PostSetup () override;
	void GetStatus ( CVexIndexStatus * pRes ) const override;
	const CVexSourceStats & GetStats () const override { return m_tStats; }
	bool MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters, IVexMatchSorter ** ppSorters,
		const CVexMultiQueryArgs & tArgs ) const override;

	// What has no meaning without documents
	void SetMemorySettings ( bool, bool, bool ) override {}
	bool Rename ( const char * ) override { return false; }
	bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & ) const override { return false; }
	bool GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sQuery,
		const GetKeywordsSettings_t & tSettings, CVexString * pError ) const override;
	int UpdateAttributes (
		const CVexAttrUpdate & tUpd, int iIndex, CVexString & sError, CVexString & sWarning ) override;
	bool SaveAttributes ( CVexString & ) const override { return true; }
	uint32_t GetAttributeStatus () const override { return 0; }
	bool AddRemoveAttribute (
		bool bAddAttr, const CVexString & sAttrName, EVexAttr eAttrType, CVexString & sError ) override;
	int DebugCheck ( FILE * ) override { return 0; }

private:
	// Locks, in the order in which they are taken. Whoever writes the file holds the save lock to the end. The list
	// lock guards the queries and the settings that they were parsed with; matching holds it for reading. Either keeps
	// the index from being dropped.
	CVexMutex m_tSaveLock;
	mutable CVexRwlock m_tListLock;

	QueryList_c m_tQueries VEX_GUARDED_BY ( m_tListLock );
	CVexSchema m_tMatchSchema;
	CVexSourceStats m_tStats;					///< all zeros
	vex::Vector_T<StoredQueryDesc_t> m_dLoaded; ///< between Prealloc() and PostSetup()
	bool m_bMetaExists VEX_GUARDED_BY ( m_tSaveLock ) = false;
	int64_t m_iSavedTID VEX_GUARDED_BY ( m_tSaveLock ) = 0;
	int64_t m_tmSaved VEX_GUARDED_BY ( m_tSaveLock ) = 0; ///< or tried to

	// add_documents.cpp; under the list lock. Null with the reason.
	RtAccum_t * AcquireAccum ( IVexRtAccum * pGiven, CVexString & sError );

	void SettleTexts ();
	vex::Vector_T<StoredQueryDesc_t> GetDescs () const VEX_UNDER ( m_tListLock );
	/// Queries that can't be parsed any more stay, with a warning.
	QueryList_c ParseAll ( VecTraits_T<const StoredQueryDesc_t> dDescs ) const;
	/// At ascending places. The rest goes to the log.
	int DeleteAt ( const vex::Vector_T<int64_t> & dPlaces, VecTraits_T<const uint64_t> dIds, const char * sTags,
		CVexString & sError ) VEX_UNDER ( m_tListLock );

	// percolate_meta.cpp
	[[nodiscard]] bool LoadFiles ( bool bStripPath ) override VEX_UNPROVEN; // nobody else uses the index yet
	[[nodiscard]] bool LoadMeta ( CVexReader & tReader, bool bStripPath ) VEX_UNPROVEN;
	/// Under the list lock, too.
	[[nodiscard]] bool WriteMeta ( VecTraits_T<const StoredQueryKey_t> dQueries, CVexString & sError ) const
		VEX_UNDER ( m_tSaveLock );
	/// Puts the new file in place.
	[[nodiscard]] bool SwitchMeta ( int64_t iTID, CVexString & sError ) VEX_UNDER ( m_tSaveLock );
	[[nodiscard]] bool SaveMeta ( CVexString & sError ) VEX_UNDER ( m_tSaveLock );
};
