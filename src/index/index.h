// The one interface of every kind of index. The tool builds, merges and moves indexes through it; searches, updates and
// checks go the same way.
//
// An index is created by a factory and then either built (set-up calls, Lock, Build) or loaded (Prealloc, Preread).

#pragma once

#include "base/index_progress.h"
#include "base/refcount.h"
#include "index/schema.h"
#include "text/index_settings.h"

#include <atomic>
#include <cstdio>

class CVexDict;
class CVexQuery;
class CVexQueryContext;
class CVexQueryResult;
class CVexSource;
class IVexFieldFilter;
class IVexMatchSorter;
class IVexTokenizer;
struct CVexAttrUpdate;
struct CVexFilterSettings;
struct CVexKeywordInfo;
struct CVexMultiQueryArgs;
struct GetKeywordsSettings_t;
struct SuggestArgs_t;
struct SuggestResult_t;

struct CVexSourceStats
{
	int64_t m_iTotalDocuments = 0;
	int64_t m_iTotalBytes = 0;
};

struct CVexIndexStatus
{
	int64_t m_iRamUse = 0;
	int64_t m_iRamRetired = 0;
	int64_t m_iDiskUse = 0;
	int64_t m_iRamChunkSize = 0;
	int64_t m_iNumChunks = 0;
	int64_t m_iMemLimit = 0;
};

/// What the rows of a schema are: documents, as they are added, or what a search finds. Stored queries have two.
enum class RowsOf_e
{
	DOCUMENTS,
	MATCHES
};

/// Adds the documents and hits that words have to their counts. The words are those of parsed queries, in m_sTokenized.
class IVexKeywordsStat
{
public:
	virtual ~IVexKeywordsStat () = default;
	virtual bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords ) const = 0;
};

/// Drops all that the query cache holds of an index, by the id of its loaded state. The cache (src/match) defines it.
void QcacheDeleteIndex ( int64_t iIndexId );

class CVexIndex : public IVexKeywordsStat
{
public:
	int64_t m_iTID = 0; ///< last change written to the write-ahead log
	int m_iExpandKeywords = 0;
	int m_iExpansionLimit = 0;

	/// Null names give an index without files.
	CVexIndex ( const char * sIndexName, const char * sFilename );
	~CVexIndex () override;
	CVexIndex ( const CVexIndex & ) = delete;
	CVexIndex & operator= ( const CVexIndex & ) = delete;

	// Set-up. Each keeps a reference of its own.
	void SetTokenizer ( IVexTokenizer * pTokenizer );
	void SetDictionary ( CVexDict * pDict );
	void SetFieldFilter ( IVexFieldFilter * pFilter );
	/// All of another index but its documents: name, schema, settings, and how it cuts texts.
	void ShareSetup ( const CVexIndex & tIndex );
	/// The same for the other one. The set-up of a live index may change at any time: this gives it as it is now.
	virtual void CopySetup ( CVexIndex & tCopy ) const { tCopy.ShareSetup ( *this ); }
	/// Makes the tokenizers of plain and of JSON queries from the indexing tokenizer.
	void SetupQueryTokenizer ();
	void SetCacheSize ( int iMaxCachedDocs, int iMaxCachedHits );
	/// One of the files that vexUpdateGlobalIDFs() loads.
	void SetGlobalIDFPath ( const CVexString & sPath ) { m_sGlobalIDFPath = sPath; }
	virtual void Setup ( const CVexIndexSettings & tSettings );
	virtual void PostSetup ();
	virtual void SetProgressCallback ( CVexIndexProgress::Callback_fn fnProgress ) = 0;
	virtual void SetInplaceSettings ( int iHitGap, int iDocinfoGap, float fRelocFactor, float fWriteFactor );
	virtual void SetPreopen ( bool bValue ) { m_bKeepFilesOpen = bValue; }
	/// The next Build() takes the values of these attributes, or of all for an empty list, from the index at that path.
	virtual void SetKeepAttrs ( const CVexString & /* sPath */, const vex::Vector_T<CVexString> & /* dAttrs */ ) {}
	virtual void SetMemorySettings ( bool bMlock, bool bOndiskAttrs, bool bOndiskPool ) = 0;

	IVexTokenizer * GetTokenizer () const { return m_pTokenizer.Ptr (); }
	IVexTokenizer * GetQueryTokenizer () const { return m_pQueryTokenizer.Ptr (); }
	IVexTokenizer * GetJsonQueryTokenizer () const { return m_pQueryTokenizerJson.Ptr (); }
	CVexDict * GetDictionary () const { return m_pDict.Ptr (); }
	IVexFieldFilter * GetFieldFilter () const { return m_pFieldFilter.Ptr (); }
	/// The caller takes over the reference.
	IVexTokenizer * LeakTokenizer () { return m_pTokenizer.Leak (); }
	CVexDict * LeakDictionary () { return m_pDict.Leak (); }
	const CVexIndexSettings & GetSettings () const { return m_tSettings; }
	/// False for an old format whose header lacks the markup settings.
	bool IsStripperInited () const { return m_bStripperInited; }
	int64_t GetIndexId () const { return m_iIndexId; }
	const char * GetName () const { return m_sIndexName.cstr (); }
	const char * GetFilename () const { return m_sFilename.cstr (); }

	// The file set
	/// 0 on failure.
	virtual int Build ( const vex::Vector_T<CVexSource *> & dSources, int iMemoryLimit, int iWriteBuffer ) = 0;
	/// Writes the merged index under the base path followed by ".tmp".
	virtual bool Merge (
		CVexIndex * pSource, const vex::Vector_T<CVexFilterSettings> & dFilters, bool bMergeKillLists ) = 0;
	virtual bool Prealloc ( bool bStripPath ) = 0;
	/// False with the reason for one that could not be opened. Servers keep it, and clients go on asking.
	[[nodiscard]] bool CheckLoaded ( CVexString & sError ) const;
	virtual void Dealloc () = 0;
	virtual void Preread () = 0;
	virtual void SetBase ( const char * sNewBase ) = 0;
	virtual bool Rename ( const char * sNewBase ) = 0;
	/// Against other processes; fails at once when another holds the lock.
	virtual bool Lock () = 0;
	virtual void Unlock () = 0;

	// What it holds
	virtual const CVexString & GetLastError () const { return m_sLastError; }
	virtual const CVexString & GetLastWarning () const { return m_sLastWarning; }
	virtual const CVexSchema & GetMatchSchema () const { return m_tSchema; }
	/// The schema of a live index may change at any time. So rows and sorters are made over a copy, whose version goes
	/// with them: the index refuses those of another version.
	virtual int64_t CopySchema ( RowsOf_e eRows, CVexSchema & tCopy ) const;
	virtual const uint64_t * GetKillList () const = 0;
	virtual int GetKillListSize () const = 0;
	/// Only plain indexes know; a search without words finds all documents of a live one. So it is with BuildDocList().
	virtual bool HasDocid ( uint64_t uDocid ) const = 0;
	virtual bool IsRT () const { return false; }
	virtual bool IsPQ () const { return false; }
	virtual const int64_t * GetFieldLens () const { return nullptr; }
	virtual bool IsStarDict () const { return true; }
	virtual const CVexSourceStats & GetStats () const = 0;
	virtual void GetStatus ( CVexIndexStatus * pRes ) const = 0;
	/// The ids of all documents of a plain index; the caller frees the array with delete[].
	virtual bool BuildDocList ( uint64_t ** ppDocList, int64_t * pCount, CVexString * pError ) const;
	virtual bool ReplaceKillList ( const uint64_t * pKillist, int iCount );
	virtual void GetFieldFilterSettings ( CVexFieldFilterSettings & tSettings );

	// Searches
	/// True when a document that has the words does not pass the filters. The context of a search (src/query) knows.
	virtual bool EarlyReject ( CVexQueryContext * pCtx, CVexMatch & tMatch ) const;
	/// Words and conditions are those of the query, whose own sorter is the first. Each of the others finds what it
	/// would find alone.
	virtual bool MultiQuery ( const CVexQuery * pQuery, CVexQueryResult * pResult, int iSorters,
		IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const = 0;
	/// Several queries, each with a sorter of its own. The multiplier of one that failed is -1.
	virtual bool MultiQueryEx ( int iQueries, const CVexQuery * pQueries, CVexQueryResult ** ppResults,
		IVexMatchSorter ** ppSorters, const CVexMultiQueryArgs & tArgs ) const;
	virtual bool GetKeywords ( vex::Vector_T<CVexKeywordInfo> & dKeywords, const char * sQuery,
		const GetKeywordsSettings_t & tSettings, CVexString * pError ) const = 0;
	virtual void GetSuggest ( const SuggestArgs_t & /* tArgs */, SuggestResult_t & /* tRes */ ) const {}
	/// How rare the word is in all indexes that share a file of counts; 0 without one.
	float GetGlobalIDF ( const CVexString & sWord, int64_t iDocsLocal, bool bPlainIDF ) const;

	// Updates. Any thread may update and save, also beside searches.
	/// Of one document of the update, or of all for a negative number. Tells how many got a value, and -1 with the
	/// reason when nothing has changed.
	virtual int UpdateAttributes (
		const CVexAttrUpdate & tUpd, int iIndex, CVexString & sError, CVexString & sWarning ) = 0;
	virtual bool SaveAttributes ( CVexString & sError ) const = 0;
	virtual uint32_t GetAttributeStatus () const = 0;
	/// Nobody else may use a plain index meanwhile, nor during ReplaceKillList().
	virtual bool AddRemoveAttribute (
		bool bAddAttr, const CVexString & sAttrName, EVexAttr eAttrType, CVexString & sError ) = 0;

	// For people: dumps and the consistency check, which returns the number of failures
	virtual void DebugDumpHeader ( FILE * fp, const char * sHeaderName, bool bConfig ) = 0;
	virtual void DebugDumpDocids ( FILE * fp ) = 0;
	virtual void DebugDumpHitlist ( FILE * fp, const char * sKeyword, bool bID ) = 0;
	virtual void DebugDumpDict ( FILE * fp ) = 0;
	virtual int DebugCheck ( FILE * fp ) = 0;
	/// The next Prealloc() leaves the data on disk for the check to read.
	virtual void SetDebugCheck () {}

protected:
	virtual bool IsLoaded () const { return true; }

	static CVexAtomic_T<int64_t> m_tIdGenerator;

	std::atomic<int64_t> m_iIndexId; ///< names the loaded state of the index to the query cache
	CVexSchema m_tSchema;
	CVexString m_sLastError;
	CVexString m_sLastWarning;
	bool m_bInplaceSettings = false;
	int m_iHitGap = 0;
	int m_iDocinfoGap = 0;
	float m_fRelocFactor = 0.0f;
	float m_fWriteFactor = 0.0f;
	bool m_bKeepFilesOpen = false;
	bool m_bBinlog = true; ///< attribute updates go to the write-ahead log
	bool m_bStripperInited = true;
	CVexIndexSettings m_tSettings;
	CVexRefcountedPtr<IVexFieldFilter> m_pFieldFilter;
	CVexRefcountedPtr<IVexTokenizer> m_pTokenizer;
	CVexRefcountedPtr<IVexTokenizer> m_pQueryTokenizer;
	CVexRefcountedPtr<IVexTokenizer> m_pQueryTokenizerJson;
	CVexRefcountedPtr<CVexDict> m_pDict;
	int m_iMaxCachedDocs = 0;
	int m_iMaxCachedHits = 0;
	CVexString m_sIndexName;
	CVexString m_sFilename; ///< the base path: each file is this and an extension
	CVexString m_sGlobalIDFPath;
};

/// Gives a loaded index what its header lacks.
[[nodiscard]] bool vexFixupIndexSettings (
	CVexIndex * pIndex, const CVexConfigSection & hIndex, CVexString & sError, bool bStripPath = false );

/// Saved updates of multi-value attributes lie beside the index; a merge would lose them.
bool HasMvaUpdated ( const CVexString & sPath );

/// An index without documents, for the settings that other indexes take from it. The caller owns it.
CVexIndex * vexCreateIndexTemplate ();
/// A new plain index in memory; its files lie under the base path. The caller owns it.
CVexIndex * vexCreateIndexPhrase ( const char * sIndexName, const char * sFilename );
