// Percolate indexes for tests, made the way a server makes them.

#pragma once

#include "base/config_parser.h"
#include "base/test_folder.h"
#include "index/filter_fixture.h"
#include "index/match_sorter.h"
#include "index/packed_attrs.h"
#include "index/query.h"
#include "index/query_result.h"
#include "percolate/match_result.h"
#include "percolate/match_threads.h"
#include "percolate/percolate_index.h"
#include "rt/rt_module.h"
#include "sort/sorter_factory.h"

#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <string>
#include <vector>

// What List() reads back of one stored query. The defaulted comparison lets a test compare whole
// maps at once, and the defaults of the last two members let { "fox" } stand for a query without
// tags and filters.
struct StoredText_t
{
	std::string m_sQuery;
	std::string m_sTags = {};
	std::string m_sFilters = {};
	bool operator== ( const StoredText_t & ) const = default;
};
using StoredTexts_t = std::map<uint64_t, StoredText_t>;

// With an id of 0 the index chooses one; any other id is taken as given, see
// PercolateIndex_c::Query().
inline PercolateQueryArgs_t StoreArgs ( const char * sQuery, uint64_t uID = 0, const char * sTags = nullptr )
{
	PercolateQueryArgs_t tArgs;
	tArgs.m_sQuery = sQuery;
	tArgs.m_sTags = sTags;
	tArgs.m_uQueryID = uID;
	return tArgs;
}

class PercolateFixture_c
{
public:
	TestFolder_c m_tFolder;
	CVexString m_sError;

	/// One field and one attribute, with more keys of the section.
	explicit PercolateFixture_c ( const std::string & sKeys = "" )
	{
		g_iThreadWorth = 1; // tests have few queries
		SetKeys ( sKeys );
	}
	void SetKeys ( const std::string & sKeys )
	{
		m_pParser = std::make_unique<CVexConfigParser> ();
		// The given keys land inside the section, so several of them are parted by newlines, as in
		// "morphology = stem_en\nindex_exact_words = 1".
		const std::string sText = "index stored\n{\ntype = percolate\npath = stored\nrt_field = title\n"
								  "rt_attr_uint = gid\n" +
								  sKeys + "\n}\n";
		EXPECT_TRUE ( m_pParser->Parse ( "test.conf", sText.c_str () ) );
	}
	const CVexConfigSection & Section () { return *( *m_pParser->m_tConfig ( "index" ) ) ( "stored" ); }

	/// Before it is loaded.
	std::unique_ptr<PercolateIndex_c> Create ()
	{
		CVexSchema tSchema ( "stored" );
		CVexIndexSettings tSettings;
		EXPECT_TRUE ( vexRTSchemaConfigure ( Section (), tSchema, m_sError, true ) &&
					  vexConfIndex ( Section (), tSettings, m_sError ) )
			<< m_sError.scstr ();
		std::unique_ptr<PercolateIndex_c> pIndex (
			new PercolateIndex_c ( tSchema, "stored", m_tFolder.Path ( "stored" ).cstr () ) );
		pIndex->Setup ( tSettings );
		return pIndex;
	}
	/// Null with the reason in m_sError.
	std::unique_ptr<PercolateIndex_c> TryOpen ()
	{
		std::unique_ptr<PercolateIndex_c> pIndex = Create ();
		if ( !pIndex->Prealloc ( false ) )
		{
			// The reason belongs to the index, which is destroyed on return, so it is copied
			// first. The fixup below writes to m_sError itself.
			m_sError = pIndex->GetLastError ();
			return nullptr;
		}
		return vexFixupIndexSettings ( pIndex.get (), Section (), m_sError ) ? std::move ( pIndex ) : nullptr;
	}
	void Open ()
	{
		// The old index has to go first: its destructor saves the file that the new one reads, and
		// until then it holds the lock, so TryOpen() would fail.
		m_pIndex.reset ();
		m_pIndex = TryOpen ();
		ASSERT_TRUE ( m_pIndex ) << m_sError.scstr ();
	}
	void Close () { m_pIndex.reset (); }
	PercolateIndex_c & Index () { return *m_pIndex; }

	/// The id; 0 on failure.
	uint64_t Store ( const PercolateQueryArgs_t & tArgs )
	{
		// Query() parses, CommitPercolate() stores and takes over the pointer, even when it fails.
		// So nothing is left to free here.
		StoredQuery_i * pQuery = m_pIndex->Query ( tArgs, m_sError );
		uint64_t uID = 0;
		return pQuery && m_pIndex->CommitPercolate ( pQuery, m_sError, &uID ) ? uID : 0;
	}

	uint64_t Store ( const std::string & sQuery, uint64_t uID = 0 )
	{
		return Store ( StoreArgs ( sQuery.c_str (), uID ) );
	}

	/// As a search lists them.
	StoredTexts_t List ()
	{
		CVexQuery tQuery;
		tQuery.m_iMaxMatches = 1000000;
		CVexSchema tSchema;
		// The sorter is built for this copy of the schema, so the version that was read with it
		// goes along to MultiQuery().
		const int64_t iSchemaVersion = m_pIndex->CopySchema ( RowsOf_e::MATCHES, tSchema );
		VexQueueSettings_t tSettings ( tQuery, tSchema, m_sError );
		const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		IVexMatchSorter * pBorrowed = pSorter.get ();
		CVexQueryResult tResult;
		const KillListVector dNone;
		CVexMultiQueryArgs tArgs ( dNone, 1 );
		tArgs.m_iSchemaVersion = iSchemaVersion;
		EXPECT_TRUE ( m_pIndex->MultiQuery ( &tQuery, &tResult, 1, &pBorrowed, tArgs ) ) << tResult.m_sError.scstr ();
		tResult.m_tSchema = *pSorter->GetSchema ();
		vexFlattenQueue ( pSorter.get (), &tResult, 0 );
		StoredTexts_t hTexts;
		for ( const CVexMatch & tMatch : tResult.m_dMatches )
		{
			// The text comes with its length and may hold zero bytes, as the query column does, so
			// it isn't read as a C string.
			auto fnText = [&] ( const char * sColumn )
			{
				const uint8_t * pText = nullptr;
				const int iLength = vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( tMatch.GetAttr (
														   tResult.m_tSchema.GetAttr ( sColumn )->m_tLocator ) ),
					&pText );
				return std::string ( reinterpret_cast<const char *> ( pText ), size_t ( iLength ) );
			};
			std::string sQuery = fnText ( "query" );
			// a zero byte and the flag of the language
			const bool bPlain = sQuery.ends_with ( std::string ( "\0\1", 2 ) );
			EXPECT_TRUE ( bPlain || sQuery.ends_with ( std::string ( "\0\0", 2 ) ) );
			sQuery.resize ( sQuery.size () - 2 );
			if ( !bPlain )
				sQuery = "JSON: " + sQuery;
			hTexts[tMatch.m_uDocID] = { sQuery, fnText ( "tags" ), fnText ( "filters" ) };
		}
		return hTexts;
	}

	bool Add ( uint64_t uID, const std::string & sTitle, uint32_t uGid = 0, IVexRtAccum * pAccum = nullptr )
	{
		return AddFields ( uID, { { sTitle.data (), int64_t ( sTitle.size () ) } }, uGid, pAccum );
	}
	bool AddFields (
		uint64_t uID, std::vector<VecTraits_T<const char>> dFields, uint32_t uGid = 0, IVexRtAccum * pAccum = nullptr )
	{
		CVexSchema tSchema;
		RtValues_t tValues;
		// Version and layout are read together. AddDocument() refuses the row if the schema has
		// changed since.
		tValues.m_iSchemaVersion = m_pIndex->CopySchema ( RowsOf_e::DOCUMENTS, tSchema );
		// Filled with zeros, so attributes other than "gid" are 0.
		std::vector<uint32_t> dRow ( size_t ( tSchema.GetRowSize () ) );
		vexSetRowAttr ( dRow.data (), tSchema.GetAttr ( "gid" )->m_tLocator, uGid );
		CVexMatch tMatch;
		tMatch.m_uDocID = uID;
		tMatch.m_pStatic = dRow.data ();
		CVexString sWarning;
		return m_pIndex->AddDocument (
			{ dFields.data (), int64_t ( dFields.size () ) }, tMatch, true, "", tValues, m_sError, sWarning, pAccum );
	}

	/// The queries that match one document, by ids.
	std::vector<uint64_t> Match ( const std::string & sTitle )
	{
		PercolateMatchResult_t tResult;
		EXPECT_TRUE ( Add ( 1, sTitle ) && m_pIndex->MatchDocuments ( tResult, m_sError ) ) << m_sError.scstr ();
		std::vector<uint64_t> dIds;
		for ( const PercolateQueryDesc & tQuery : tResult.m_dQueryDesc )
			dIds.push_back ( tQuery.m_uQueryID );
		return dIds;
	}

private:
	std::unique_ptr<CVexConfigParser> m_pParser;
	// Declared after m_tFolder and so destroyed before it: the destructor of the index still saves
	// into that folder.
	std::unique_ptr<PercolateIndex_c> m_pIndex;
};
