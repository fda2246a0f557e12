// A server of live indexes and stored queries with their log, which knows them through the interfaces alone.

#pragma once

#include "base/config_parser.h"
#include "index/match_sorter.h"
#include "index/query.h"
#include "index/query_result.h"
#include "rt/rt_module.h"
#include "rt/stored_query.h"
#include "sort/sorter_factory.h"

#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <memory>
#include <string>
#include <vector>

// Owns the indexes by name and brackets their life with vexRTInit and vexRTDone. A test makes the
// object, opens its indexes, calls Start to replay the log, and then works with them. Close
// followed by Open gives a new object over the same files.
class TestServer_c
{
public:
	CVexString m_sError;

	// The keys go into the server's section as they are, one to a line. An existing log folder is
	// kept, so a second server over the same folder meets the log of the first.
	explicit TestServer_c ( const std::string & sFolder, const std::string & sKeys = "" ) : m_sFolder ( sFolder )
	{
		std::filesystem::create_directories ( sFolder + "/log" );
		const std::string sText = "lookupd\n{\nbinlog_path = " + sFolder + "/log\n" + sKeys +
								  "\n}\nindex i\n{\ntype = rt\npath = i\nrt_field = title\nrt_attr_uint = gid\n}\n";
		EXPECT_TRUE ( m_tParser.Parse ( "test.conf", sText.c_str () ) );
		const CVexConfigSection & hServer = *vexGetSection ( m_tParser.m_tConfig, "lookupd" );
		vexRTInit ( hServer, true, nullptr );
		vexRTConfigure ( hServer, true );
	}
	~TestServer_c ()
	{
		// Members are destroyed after this body, so without this line the indexes would outlive
		// vexRTDone.
		m_hIndexes.clear ();
		vexRTDone ();
	}
	/// Once all indexes are open. The log finds them by itself, too.
	void Start ( bool bTell = true )
	{
		const FindIndex_fn fnFind = [&] ( const CVexString & sName )
		{
			// A search instead of operator[], which would leave an empty entry for a name that
			// isn't open.
			const auto tFound = m_hIndexes.find ( sName.cstr () );
			return tFound == m_hIndexes.end () ? nullptr : tFound->second.get ();
		};
		vexReplayBinlog ( bTell ? fnFind : nullptr );
	}
	/// Not opened yet.
	std::unique_ptr<IVexRtIndex> Create (
		const std::string & sName, bool bStored, const std::string & sFolder = "", int64_t iRamBudget = 1 << 20 )
	{
		// The name goes to the schema, but fields and settings come from the section of index i,
		// whatever the name is.
		CVexSchema tSchema ( sName.c_str () );
		CVexIndexSettings tSettings;
		EXPECT_TRUE ( vexRTSchemaConfigure ( Section (), tSchema, m_sError, false ) &&
					  vexConfIndex ( Section (), tSettings, m_sError ) );
		// A folder needs its own slash at the end: "sub/" and "i" give "sub/i" below the server's
		// folder, while "sub" would give "subi".
		const std::string sPath = m_sFolder + "/" + sFolder + sName;
		std::unique_ptr<IVexRtIndex> pIndex;
		if ( bStored )
			pIndex.reset ( CreateIndexPercolate ( tSchema, sName.c_str (), sPath.c_str () ) );
		else
			pIndex.reset ( vexCreateIndexRT ( tSchema, sName.c_str (), iRamBudget, sPath.c_str (), true ) );
		pIndex->Setup ( tSettings );
		return pIndex;
	}
	bool SetUp ( IVexRtIndex & tIndex )
	{
		// Drops the text of an earlier failure, so that what is there afterwards belongs to this
		// call.
		m_sError = nullptr;
		return vexFixupIndexSettings ( &tIndex, Section (), m_sError );
	}
	/// Returns the older object of that name. One that can't be opened stays, too.
	std::unique_ptr<IVexRtIndex> Open ( const std::string & sName, bool bStored, bool bSound = true )
	{
		std::unique_ptr<IVexRtIndex> pIndex = Create ( sName, bStored );
		EXPECT_EQ ( bSound, pIndex->Prealloc ( false ) ) << pIndex->GetLastError ().scstr ();
		if ( bSound )
			EXPECT_TRUE ( SetUp ( *pIndex ) ) << m_sError.scstr ();
		// The new object is opened while the older one still exists. After the swap pIndex has the
		// older one, or null for a new name, and a caller that ignores the result destroys it at
		// once.
		std::swap ( pIndex, m_hIndexes[sName] );
		return pIndex;
	}
	/// Its object goes, as at the end of a server.
	void Close ( const std::string & sName ) { m_hIndexes.erase ( sName ); }
	IVexRtIndex & Serve ( std::unique_ptr<IVexRtIndex> pIndex )
	{
		// std::move is a mere cast, so GetName still has its object; the pointer moves in the
		// assignment, after both sides are evaluated. An index already there under that name is
		// destroyed.
		return *( m_hIndexes[pIndex->GetName ()] = std::move ( pIndex ) );
	}
	// The name must be there already, from Open or Serve, since operator[] would make a null
	// entry.
	IVexRtIndex & Index ( const std::string & sName ) { return *m_hIndexes[sName]; }
	void DeleteFiles ( const std::string & sName ) const
	{
		// Names are collected first, as removing files during the iteration may disturb it. The
		// dot keeps "i" from taking the files of "i2".
		std::vector<std::filesystem::path> dFiles;
		for ( const auto & tEntry : std::filesystem::directory_iterator ( m_sFolder ) )
			if ( tEntry.path ().filename ().string ().starts_with ( sName + "." ) )
				dFiles.push_back ( tEntry.path () );
		for ( const std::filesystem::path & tFile : dFiles )
			std::filesystem::remove ( tFile );
	}

	// The document has the text "red fox" and zeros for attributes. It isn't committed here; Put
	// does that.
	bool Add ( IVexRtIndex & tIndex, uint64_t uID, IVexRtAccum * pAccum = nullptr )
	{
		CVexSchema tSchema;
		RtValues_t tValues;
		tValues.m_iSchemaVersion = tIndex.CopySchema ( RowsOf_e::DOCUMENTS, tSchema );
		std::vector<uint32_t> dRow ( size_t ( tSchema.GetRowSize () ) );
		CVexMatch tDoc;
		tDoc.m_uDocID = uID;
		tDoc.m_pStatic = dRow.data ();
		const VecTraits_T<const char> dField ( "red fox", 7 );
		CVexString sWarning;
		return tIndex.AddDocument ( { &dField, 1 }, tDoc, true, "", tValues, m_sError, sWarning, pAccum );
	}
	/// A document or, in an index of those, a stored query.
	bool Put ( const std::string & sName, uint64_t uID )
	{
		IVexRtIndex & tIndex = Index ( sName );
		if ( !tIndex.IsPQ () )
			return Add ( tIndex, uID ) && tIndex.Commit ( nullptr, m_sError );
		// IsPQ has just told that the object has this interface.
		PercolateIndex_i & tStored = static_cast<PercolateIndex_i &> ( tIndex );
		PercolateQueryArgs_t tArgs;
		tArgs.m_uQueryID = uID;
		tArgs.m_sQuery = "red fox";
		StoredQuery_i * pQuery = tStored.Query ( tArgs, m_sError );
		return pQuery && tStored.CommitPercolate ( pQuery, m_sError );
	}
	/// The ids of all that it holds.
	std::string List ( const CVexIndex & tIndex )
	{
		// Runs a query without words through a sorter built for the schema of this index. The ids
		// are sorted afterwards, so the text doesn't depend on the order of matches: 2 and 1 give
		// "1 2 ", with a space at the end, and an empty index gives "".
		CVexSchema tSchema;
		const KillListVector dNone;
		CVexMultiQueryArgs tArgs ( dNone, 1 );
		tArgs.m_iSchemaVersion = tIndex.CopySchema ( RowsOf_e::MATCHES, tSchema );
		const CVexQuery tQuery;
		VexQueueSettings_t tSettings ( tQuery, tSchema, m_sError );
		const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
		IVexMatchSorter * pOne = pSorter.get ();
		CVexQueryResult tResult;
		EXPECT_TRUE ( tIndex.MultiQuery ( &tQuery, &tResult, 1, &pOne, tArgs ) ) << tResult.m_sError.scstr ();
		tResult.m_tSchema = *pOne->GetSchema ();
		vexFlattenQueue ( pOne, &tResult, 0 );
		std::vector<uint64_t> dIds;
		for ( const CVexMatch & tMatch : tResult.m_dMatches )
			dIds.push_back ( tMatch.m_uDocID );
		std::sort ( dIds.begin (), dIds.end () );
		std::string sIds;
		for ( uint64_t uID : dIds )
			sIds += std::to_string ( uID ) + " ";
		return sIds;
	}

private:
	const std::string m_sFolder;
	CVexConfigParser m_tParser;
	std::map<std::string, std::unique_ptr<IVexRtIndex>> m_hIndexes;

	const CVexConfigSection & Section () { return *( *m_tParser.m_tConfig ( "index" ) ) ( "i" ); }
};
