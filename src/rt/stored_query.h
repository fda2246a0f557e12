// A stored query as plain data: what the files of a percolate index, the write-ahead log and peers hold of it. An index
// makes of it what can be matched, anew at every start.

#pragma once

#include "index/filter_settings.h"
#include "rt/live_index.h"

class BinlogReader_c;
class BinlogRecord_c;
class CVexReader;
class CVexWriter;
struct PercolateMatchResult_t;

struct StoredQueryDesc_t
{
	vex::Vector_T<CVexFilterSettings> m_dFilters;
	vex::Vector_T<FilterTreeItem_t> m_dFilterTree;
	CVexString m_sQuery; ///< as it was given
	CVexString m_sTags;	 ///< every run of letters, digits, '-' and '_' is a tag
	uint64_t m_uQueryID = 0;
	bool m_bQL = true; ///< the plain query language; otherwise its JSON form
};

/// The request to store a query.
struct PercolateQueryArgs_t : public StoredQueryDesc_t
{
	bool m_bReplace = false; ///< an older query may lose its id to this one
	bool m_bStored = false;	 ///< it was accepted before: its conditions may be impossible by now

	PercolateQueryArgs_t () = default;
	/// Of a stored query.
	explicit PercolateQueryArgs_t ( const StoredQueryDesc_t & tDesc ) : StoredQueryDesc_t ( tDesc ), m_bStored ( true )
	{
	}
};

/// One that an index has parsed, but not yet stored.
class StoredQuery_i
{
public:
	virtual ~StoredQuery_i () = default;
};

/// An index of stored queries. Documents that are added wait to be matched.
class PercolateIndex_i : public IVexRtIndex
{
public:
	using IVexRtIndex::IVexRtIndex;
	bool IsPQ () const override { return true; }

	/// Null with the reason. The caller owns the query until he hands it to CommitPercolate().
	virtual StoredQuery_i * Query ( const PercolateQueryArgs_t & tArgs, CVexString & sError ) const = 0;
	/// Publishes the query, or deletes it and returns false. Id 0 becomes the next free one.
	[[nodiscard]] virtual bool CommitPercolate (
		StoredQuery_i * pQuery, CVexString & sError, uint64_t * pID = nullptr ) = 0;
	// How many queries are gone; -1 when nothing has changed for the reason in the error.
	virtual int DeleteQueries ( VecTraits_T<const uint64_t> dIds, CVexString & sError ) = 0;
	/// Those that have any of the tags.
	virtual int DeleteQueries ( const CVexString & sTags, CVexString & sError ) = 0;

	/// Forgets the documents, too, once they are matched.
	[[nodiscard]] virtual bool MatchDocuments (
		PercolateMatchResult_t & tResult, CVexString & sError, IVexRtAccum * pAccum = nullptr ) = 0;
};

/// The schema is that of the documents; it gets a field and an attribute if it has none. The caller owns the index.
PercolateIndex_i * CreateIndexPercolate ( const CVexSchema & tSchema, const char * sIndexName, const char * sPath );

// Numbers are zipped the way of the writer, texts stand behind 4 bytes of length. Each load returns false for data that
// is shorter than it claims.
void SaveStoredQuery ( const StoredQueryDesc_t & tDesc, CVexWriter & tWriter );
void SaveStoredQuery ( const StoredQueryDesc_t & tDesc, BinlogRecord_c & tWriter );
void SaveStoredQuery ( const StoredQueryDesc_t & tDesc, vex::Vector_T<uint8_t> & dOut );
[[nodiscard]] bool LoadStoredQuery ( CVexReader & tReader, StoredQueryDesc_t & tDesc );
[[nodiscard]] bool LoadStoredQuery ( BinlogReader_c & tReader, StoredQueryDesc_t & tDesc );
[[nodiscard]] bool LoadStoredQuery ( VecTraits_T<const uint8_t> dBlob, StoredQueryDesc_t & tDesc );
/// As files of the versions 1 to 6 have it.
[[nodiscard]] bool LoadStoredQueryV6 ( uint32_t uVersion, CVexReader & tReader, StoredQueryDesc_t & tDesc );

/// The request to delete queries, for peers.
void SaveDeleteQuery ( VecTraits_T<const uint64_t> dIds, const CVexString & sTags, vex::Vector_T<uint8_t> & dOut );
[[nodiscard]] bool LoadDeleteQuery (
	VecTraits_T<const uint8_t> dBlob, vex::Vector_T<uint64_t> & dIds, CVexString & sTags );
