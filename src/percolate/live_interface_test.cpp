// Live indexes and stored queries as a server has them: through the interfaces alone.

#include "base/config_parser.h"
#include "base/test_folder.h"
#include "index/match_sorter.h"
#include "index/packed_attrs.h"
#include "index/query.h"
#include "index/query_result.h"
#include "rt/logged_fixture.h"
#include "rt/rt_module.h"
#include "rt/stored_query.h"
#include "sort/sorter_factory.h"
#include "text/tokenizer.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <thread>

namespace
{
/// A server with its log, in a folder of its own.
class Server_c
{
public:
	CVexString m_sError;

	explicit Server_c ( const std::string & sFolder ) : m_sFolder ( sFolder )
	{
		std::filesystem::create_directories ( sFolder + "/log" );
		const std::string sText = "lookupd\n{\nbinlog_path = " + sFolder +
								  "/log\n}\nindex i\n{\ntype = rt\npath = i\nrt_field = title\nrt_attr_uint = gid\n}\n";
		EXPECT_TRUE ( m_tParser.Parse ( "test.conf", sText.c_str () ) );
		const CVexConfigSection & hServer = *vexGetSection ( m_tParser.m_tConfig, "lookupd" );
		vexRTInit ( hServer, true, nullptr );
		vexRTConfigure ( hServer, true );
	}
	~Server_c ()
	{
		m_hIndexes.clear ();
		vexRTDone ();
	}
	/// Once all indexes are open.
	void Start ()
	{
		vexReplayBinlog (
			[this] ( const CVexString & sName )
			{
				const auto tFound = m_hIndexes.find ( sName.cstr () );
				return tFound == m_hIndexes.end () ? nullptr : tFound->second.get ();
			} );
	}
	/// Not opened yet.
	std::unique_ptr<IVexRtIndex> Create ( const std::string & sName, bool bStored, const std::string & sFolder = "" )
	{
		CVexSchema tSchema ( sName.c_str () );
		CVexIndexSettings tSettings;
		EXPECT_TRUE ( vexRTSchemaConfigure ( Section (), tSchema, m_sError, false ) &&
					  vexConfIndex ( Section (), tSettings, m_sError ) );
		const std::string sPath = m_sFolder + "/" + sFolder + sName;
		std::unique_ptr<IVexRtIndex> pIndex;
		if ( bStored )
			pIndex.reset ( CreateIndexPercolate ( tSchema, sName.c_str (), sPath.c_str () ) );
		else
			pIndex.reset ( vexCreateIndexRT ( tSchema, sName.c_str (), 1 << 20, sPath.c_str (), true ) );
		pIndex->Setup ( tSettings );
		return pIndex;
	}
	bool SetUp ( IVexRtIndex & tIndex )
	{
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
		std::swap ( pIndex, m_hIndexes[sName] );
		return pIndex;
	}
	/// Its object goes, as at the end of a server.
	void Close ( const std::string & sName ) { m_hIndexes.erase ( sName ); }
	IVexRtIndex & Serve ( std::unique_ptr<IVexRtIndex> pIndex )
	{
		return *( m_hIndexes[pIndex->GetName ()] = std::move ( pIndex ) );
	}
	IVexRtIndex & Index ( const std::string & sName ) { return *m_hIndexes[sName]; }
	void DeleteFiles ( const std::string & sName ) const
	{
		std::vector<std::filesystem::path> dFiles;
		for ( const auto & tEntry : std::filesystem::directory_iterator ( m_sFolder ) )
			if ( tEntry.path ().filename ().string ().starts_with ( sName + "." ) )
				dFiles.push_back ( tEntry.path () );
		for ( const std::filesystem::path & tFile : dFiles )
			std::filesystem::remove ( tFile );
	}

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

/// What a server leaves that is killed now.
std::string CopyOfKilled ( const TestFolder_c & tFolder, const std::string & sServer, const std::string & sCopy )
{
	const std::string sKilled = tFolder.Folder () + "/" + sCopy;
	std::filesystem::copy ( tFolder.Folder () + "/" + sServer, sKilled, std::filesystem::copy_options::recursive );
	return sKilled;
}
} // namespace

TEST ( LiveInterface, LeadsATransactionToItsEnd )
{
	const TestFolder_c tFolder;
	Server_c tServer ( tFolder.Folder () );
	tServer.Open ( "live", false );
	tServer.Open ( "stored", true );
	tServer.Start ();
	for ( const char * sName : { "live", "stored" } )
	{
		IVexRtIndex & tIndex = tServer.Index ( sName );
		EXPECT_EQ ( nullptr, vexGetCurrentIndexRT () );
		ASSERT_TRUE ( tServer.Add ( tIndex, 1 ) ) << tServer.m_sError.scstr ();
		ASSERT_EQ ( &tIndex, vexGetCurrentIndexRT () );
		int iKilled = -1;
		EXPECT_TRUE ( vexGetCurrentIndexRT ()->Commit ( &iKilled, tServer.m_sError ) ) << tServer.m_sError.scstr ();
		EXPECT_EQ ( 0, iKilled );
		EXPECT_EQ ( nullptr, vexGetCurrentIndexRT () );

		// a connection that goes from thread to thread
		const std::unique_ptr<IVexRtAccum> pAccum = tIndex.CreateAccum ();
		std::thread ( [&] { EXPECT_TRUE ( tServer.Add ( tIndex, 2, pAccum.get () ) ); } ).join ();
		EXPECT_EQ ( nullptr, vexGetCurrentIndexRT () );
		EXPECT_TRUE ( tIndex.Commit ( nullptr, tServer.m_sError, pAccum.get () ) ) << tServer.m_sError.scstr ();

		const bool bLive = tIndex.IsRT ();
		EXPECT_EQ ( bLive ? "1 2 " : "", tServer.List ( tIndex ) );
		EXPECT_EQ ( bLive, tIndex.GetFlushAge () > 0 );
		EXPECT_TRUE ( tIndex.ForceDiskChunk ( tServer.m_sError ) ) << tServer.m_sError.scstr ();
		EXPECT_EQ ( 0, tIndex.GetFlushAge () );
		EXPECT_EQ ( bLive, tIndex.GetDiskChunk ( 0 ) != nullptr );
		EXPECT_EQ ( nullptr, tIndex.GetDiskChunk ( 1 ) );
		EXPECT_TRUE ( tIndex.Optimize ( tServer.m_sError ) );
		tIndex.GetStatus ( nullptr );
		CVexRefcountedPtr<IVexTokenizer> pTokenizer ( tIndex.CloneIndexingTokenizer () );
		EXPECT_TRUE ( pTokenizer );
	}
}

TEST ( LiveInterface, KeepsAChunkThatSomebodyHas )
{
	const TestFolder_c tFolder;
	Server_c tServer ( tFolder.Folder () );
	tServer.Open ( "live", false );
	tServer.Start ();
	IVexRtIndex & tIndex = tServer.Index ( "live" );
	for ( uint64_t uID : { 1, 2 } )
		ASSERT_TRUE ( tServer.Put ( "live", uID ) && tIndex.ForceDiskChunk ( tServer.m_sError ) );
	const std::shared_ptr<const CVexIndex> pChunk = tIndex.GetDiskChunk ( 0 );
	EXPECT_TRUE ( tIndex.Optimize ( tServer.m_sError ) ) << tServer.m_sError.scstr ();
	EXPECT_EQ ( nullptr, tIndex.GetDiskChunk ( 1 ) );
	EXPECT_EQ ( "1 ", tServer.List ( *pChunk ) );
	EXPECT_EQ ( "1 2 ", tServer.List ( *tIndex.GetDiskChunk ( 0 ) ) );
}

TEST ( LiveInterface, LeavesNothingOfADroppedIndex )
{
	for ( bool bStored : { false, true } )
		for ( bool bNewDocument : { false, true } )
		{
			const TestFolder_c tFolder;
			std::string sKilled;
			{
				Server_c tServer ( tFolder.Folder () + "/server" );
				tServer.Open ( "a", bStored );
				tServer.Open ( "other", false );
				tServer.Start ();
				ASSERT_TRUE ( tServer.Put ( "a", 1 ) && tServer.Put ( "a", 2 ) && tServer.Put ( "other", 5 ) );
				tServer.Index ( "a" ).ProhibitSave ();
				EXPECT_FALSE ( tServer.Put ( "a", 3 ) );
				EXPECT_STREQ ( "index 'a' was dropped", tServer.m_sError.scstr () );
				tServer.DeleteFiles ( "a" );
				std::unique_ptr<IVexRtIndex> pOld = tServer.Open ( "a", bStored );
				if ( bNewDocument )
				{
					EXPECT_TRUE ( tServer.Put ( "a", 9 ) ) << tServer.m_sError.scstr ();
					EXPECT_TRUE ( tServer.Index ( "a" ).ForceRamFlush ( false, tServer.m_sError ) );
				}
				EXPECT_EQ ( "1 2 ", tServer.List ( *pOld ) ); // the last search ends
				pOld.reset ();
				sKilled = CopyOfKilled ( tFolder, "server", "killed" );
			}
			Server_c tServer ( sKilled );
			tServer.Open ( "a", bStored );
			tServer.Open ( "other", false );
			tServer.Start ();
			EXPECT_EQ ( bNewDocument ? "9 " : "", tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
			EXPECT_EQ ( "5 ", tServer.List ( tServer.Index ( "other" ) ) );
		}
}

/// The folder of a killed server, whose log alone has what is in its index "a".
static std::string FillAndKill ( const TestFolder_c & tFolder, bool bStored )
{
	Server_c tServer ( tFolder.Folder () + "/server" );
	tServer.Open ( "a", bStored );
	tServer.Start ();
	EXPECT_TRUE ( tServer.Put ( "a", 1 ) && tServer.Put ( "a", 2 ) ) << tServer.m_sError.scstr ();
	return CopyOfKilled ( tFolder, "server", "killed" );
}

TEST ( LiveInterface, KeepsTheLogOfAnIndexThatCantBeOpened )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		const std::string sKilled = FillAndKill ( tFolder, bStored );
		const std::string sMeta = tFolder.ReadText ( "killed/a.meta" );
		for ( bool bSound : { false, true } )
		{
			tFolder.Write ( "killed/a.meta", bSound ? sMeta : sMeta.substr ( 0, 5 ) );
			Server_c tServer ( sKilled );
			tServer.Open ( "a", bStored, bSound );
			tServer.Start ();
			if ( bSound )
				EXPECT_EQ ( "1 2 ", tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
		}
	}
}

TEST ( LiveInterface, ForgetsTheLogOfADroppedIndexThatCouldntBeOpened )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		const std::string sKilled = FillAndKill ( tFolder, bStored );
		tFolder.Write ( "killed/a.meta", "cut" );
		Server_c tServer ( sKilled );
		tServer.Open ( "a", bStored, false );
		tServer.Start ();
		tServer.Index ( "a" ).ProhibitSave ();
		tServer.DeleteFiles ( "a" );
		tServer.Open ( "a", bStored );
		EXPECT_EQ ( "", tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
		EXPECT_TRUE ( tServer.Put ( "a", 9 ) ) << tServer.m_sError.scstr ();
		EXPECT_EQ ( "9 ", tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
	}
}

TEST ( LiveInterface, HasWhatWasLoggedInWhateverOrderItIsOpened )
{
	const struct
	{
		char m_cStep;
		std::function<void ( Server_c &, IVexRtIndex & )> m_fnDo;
	} dSteps[] = {
		{ 'p', [] ( Server_c &, IVexRtIndex & tIndex ) { EXPECT_TRUE ( tIndex.Prealloc ( false ) ); } },
		{ 's', [] ( Server_c &, IVexRtIndex & tIndex ) { tIndex.PostSetup (); } },
		{ 'f', [] ( Server_c & tServer, IVexRtIndex & tIndex ) { EXPECT_TRUE ( tServer.SetUp ( tIndex ) ); } },
		{ 'r', [] ( Server_c & tServer, IVexRtIndex & ) { tServer.Start (); } },
	};
	for ( bool bStored : { false, true } )
		for ( const std::string sOrder : { "psr", "prs", "rps", "pfr", "prf", "rpf", "psfr", "pfrs", "prsf" } )
		{
			SCOPED_TRACE ( sOrder + ( bStored ? ", stored queries" : ", documents" ) );
			const TestFolder_c tFolder;
			const std::string sKilled = FillAndKill ( tFolder, bStored );
			{
				Server_c tServer ( sKilled );
				IVexRtIndex & tIndex = tServer.Serve ( tServer.Create ( "a", bStored ) );
				for ( char cStep : sOrder )
					for ( const auto & tStep : dSteps )
						if ( tStep.m_cStep == cStep )
							tStep.m_fnDo ( tServer, tIndex );
				EXPECT_EQ ( "1 2 ", tServer.List ( tIndex ) );
				EXPECT_TRUE ( tServer.Put ( "a", 3 ) ) << tServer.m_sError.scstr ();
			}
			Server_c tServer ( sKilled );
			tServer.Open ( "a", bStored );
			tServer.Start ();
			EXPECT_EQ ( "1 2 3 ", tServer.List ( tServer.Index ( "a" ) ) );
		}
}

TEST ( LiveInterface, TakesAnotherObjectWhenTheLogCantBeReadToItsEnd )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		Server_c tServer ( FillAndKill ( tFolder, bStored ) );
		tServer.Start ();
		const std::string sLog = tFolder.ReadText ( "killed/log/binlog.001" );
		const std::string sMeta = tFolder.ReadText ( "killed/a.meta" );
		std::vector<std::string> dRecords = SplitRecords ( sLog );
		ASSERT_EQ ( 3u, dRecords.size () ); // the index and two changes
		tFolder.Write ( "killed/log/binlog.001",
			sLog.substr ( 0, BINLOG_HEADER ) + dRecords[0] + dRecords[1] + AtTimeOne ( dRecords[2] ) );
		{
			const std::unique_ptr<IVexRtIndex> pIndex = tServer.Create ( "a", bStored );
			ASSERT_TRUE ( pIndex->Prealloc ( false ) );
			EXPECT_FALSE ( tServer.SetUp ( *pIndex ) );
			EXPECT_NE ( std::string::npos, std::string_view ( tServer.m_sError.scstr () ).find ( "descending time" ) )
				<< tServer.m_sError.scstr ();
			tFolder.Write ( "killed/log/binlog.001", sLog );
			EXPECT_FALSE ( tServer.SetUp ( *pIndex ) ); // it has the first change
			EXPECT_FALSE ( pIndex->CheckLoaded ( tServer.m_sError ) );
		}
		EXPECT_EQ ( sMeta, tFolder.ReadText ( "killed/a.meta" ) );
		tServer.Open ( "a", bStored );
		EXPECT_EQ ( "1 2 ", tServer.List ( tServer.Index ( "a" ) ) );
	}
}

TEST ( LiveInterface, KeepsTheLogOfAnIndexWhileAnotherObjectOfItsNameIsThrownAway )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		std::string sKilled;
		{
			Server_c tServer ( FillAndKill ( tFolder, bStored ) );
			tServer.Open ( "a", bStored );
			tServer.Start ();
			const std::unique_ptr<IVexRtIndex> pOther = tServer.Create ( "a", bStored, "missing/" );
			EXPECT_FALSE ( pOther->Prealloc ( false ) );
			pOther->ProhibitSave ();
			sKilled = CopyOfKilled ( tFolder, "killed", "again" );
		}
		Server_c tServer ( sKilled );
		tServer.Open ( "a", bStored );
		tServer.Start ();
		EXPECT_EQ ( "1 2 ", tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
	}
}

TEST ( LiveInterface, LeavesNothingOfAnIndexThatWasDroppedToMakeRoom )
{
	for ( bool bStored : { false, true } )
		for ( bool bRoom : { true, false } )
		{
			const TestFolder_c tFolder;
			const std::string sFull = tFolder.Folder () + "/killed/log/binlog.meta.new"; // can't be written
			std::string sKilled;
			{
				Server_c tServer ( FillAndKill ( tFolder, bStored ) );
				tServer.Open ( "a", bStored );
				tServer.Open ( "other", false );
				tServer.Start ();
				EXPECT_TRUE ( tServer.Put ( "other", 5 ) );
				std::filesystem::create_directory ( sFull );
				tServer.Index ( "a" ).ProhibitSave ();
				tServer.Close ( "a" );
				tServer.DeleteFiles ( "a" );
				if ( !bRoom )
				{
					const std::unique_ptr<IVexRtIndex> pNew = tServer.Create ( "a", bStored );
					EXPECT_TRUE ( pNew->Prealloc ( false ) );
					EXPECT_FALSE ( tServer.SetUp ( *pNew ) );
					EXPECT_STREQ ( "index 'a': the log can't be written, and still has the changes of a dropped index",
						tServer.m_sError.scstr () );
				}
				std::filesystem::remove ( sFull );
				tServer.Open ( "a", bStored );
				EXPECT_TRUE ( tServer.Put ( "a", 9 ) ) << tServer.m_sError.scstr ();
				sKilled = CopyOfKilled ( tFolder, "killed", "again" );
			}
			Server_c tServer ( sKilled );
			tServer.Open ( "a", bStored );
			tServer.Open ( "other", false );
			tServer.Start ();
			EXPECT_EQ ( "9 ", tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
			EXPECT_EQ ( "5 ", tServer.List ( tServer.Index ( "other" ) ) );
		}
}

TEST ( LiveInterface, HasWhatCouldNotBeSavedWhenItWasClosed )
{
	for ( bool bStored : { false, true } )
	{
		const TestFolder_c tFolder;
		const std::string sKilled = FillAndKill ( tFolder, bStored );
		for ( const char * sAll : { "1 2 3 ", "1 2 3 4 " } )
		{
			Server_c tServer ( sKilled );
			tServer.Open ( "a", bStored );
			tServer.Start ();
			const std::string sFull = sKilled + ( bStored ? "/a.meta.new" : "/a.ram.new" );
			EXPECT_TRUE ( tServer.Put ( "a", uint64_t ( sAll[strlen ( sAll ) - 2] - '0' ) ) );
			std::filesystem::create_directory ( sFull );
			tServer.Close ( "a" );
			std::filesystem::remove ( sFull );
			tServer.Open ( "a", bStored );
			EXPECT_EQ ( sAll, tServer.List ( tServer.Index ( "a" ) ) ) << bStored;
		}
	}
}

TEST ( LiveInterface, LeavesAPlainIndexThatStoredQueriesCannotTake )
{
	const TestFolder_c tFolder;
	Server_c tServer ( tFolder.Folder () );
	tServer.Open ( "live", false );
	tServer.Open ( "stored", true );
	tServer.Start ();
	ASSERT_TRUE ( tServer.Put ( "live", 1 ) && tServer.Index ( "live" ).ForceDiskChunk ( tServer.m_sError ) );
	const std::shared_ptr<const CVexIndex> pPlain = tServer.Index ( "live" ).GetDiskChunk ( 0 );
	EXPECT_FALSE ( tServer.Index ( "stored" ).AttachDiskIndex ( *pPlain, tServer.m_sError ) );
	EXPECT_STREQ ( "not implemented", tServer.m_sError.scstr () );
	EXPECT_TRUE ( std::filesystem::exists ( tFolder.Folder () + "/live.0.vex" ) );
	EXPECT_EQ ( "1 ", tServer.List ( *pPlain ) );
}
