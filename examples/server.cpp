// A search server in small, as the start of your own: an index that is built anew every night, and a live one with what
// changed since, asked together. It reads lines, "search WORDS", "replace ID TEXT" or "delete ID", and ends with its
// input.
//
//   server examples/server.conf

#include "base/config_parser.h"
#include "index/keywords.h"
#include "index/packed_attrs.h"
#include "plainindex/index_files.h"
#include "rt/live_index.h"
#include "rt/rt_module.h"
#include "sort/sorter_factory.h"
#include "text/charset_parser.h"
#include "text/common_settings.h"

#include <atomic>
#include <csignal>
#include <fstream>
#include <iostream>
#include <shared_mutex>
#include <sstream>
#include <thread>

#include <unistd.h>

static bool Fail ( const CVexString & sError )
{
	std::cerr << "server: " << sError.scstr () << std::endl;
	return false;
}

static void Need ( bool bDone, const CVexString & sError )
{
	if ( bDone )
		return;
	Fail ( sError );
	_exit ( 1 );
}

static const CVexConfigSection & Section ( const CVexConfig & hConf, const char * sType, const char * sName )
{
	const CVexConfigType * pType = hConf ( sType );
	const CVexConfigSection * pSection = pType ? ( *pType ) ( sName ) : nullptr;
	Need ( pSection, "the configuration lacks a section" );
	return *pSection;
}

/// What a stranger typed, as plain words: behind a backslash no sign is an operator, and no word in capitals.
static CVexString PlainText ( const std::string & sTyped )
{
	std::string sText;
	for ( char c : sTyped )
	{
		if ( ispunct ( uint8_t ( c ) ) || isupper ( uint8_t ( c ) ) )
			sText += '\\';
		sText += c;
	}
	return sText.c_str ();
}

class Server_c
{
public:
	explicit Server_c ( const CVexConfig & hConf );
	~Server_c ();

	bool Search ( const std::string & sTyped );
	/// Without a text the document is deleted.
	bool Replace ( uint64_t uID, const std::string & sText );

private:
	const CVexConfigSection & m_hPlain;
	const CVexString m_sPath; ///< of the plain index
	int m_iPathLock = -1;
	std::unique_ptr<CVexIndex> m_pPlain;
	std::unique_ptr<IVexRtIndex> m_pLive;
	vex::Vector_T<uint64_t> m_dChanged; ///< ids of all documents in the live index, ascending
	std::shared_mutex m_tLock; ///< searches share it, so that none finds a document in both indexes, or in neither
	std::atomic<bool> m_bEnd{ false };
	std::thread m_tKeeper;

	void OpenLive ( const CVexConfigSection & hIndex );
	bool OpenPlain ();
	bool TakeNewFiles ();
	void KeepHouse ();
};

static sigset_t HangUp ()
{
	sigset_t tSignals;
	sigemptyset ( &tSignals );
	sigaddset ( &tSignals, SIGHUP );
	return tSignals;
}

Server_c::Server_c ( const CVexConfig & hConf )
	: m_hPlain ( Section ( hConf, "index", "birds" ) ), m_sPath ( m_hPlain.GetStr ( "path" ) )
{
	// "indexer --rotate" sends SIGHUP, which ends a server that doesn't handle it in the first night. Blocked before
	// there are threads, it waits for the one that asks for it.
	const sigset_t tHangUp = HangUp ();
	pthread_sigmask ( SIG_BLOCK, &tHangUp, nullptr );

	CVexString sError;
	const CVexConfigSection & hServer = Section ( hConf, "lookupd", "lookupd" );
	vexConfigureCommon ( hConf );
	vexRTInit ( hServer, false, vexGetSection ( hConf, "common" ) );
	vexRTConfigure ( hServer, false );
	OpenLive ( Section ( hConf, "index", "changes" ) );
	// Only now what a killed server had not saved is made again; and only behind it the files of the night are taken.
	vexReplayBinlog ( [this] ( const CVexString & sName ) { return sName == "changes" ? m_pLive.get () : nullptr; } );

	// BuildDocList() and HasDocid() know plain indexes only; a search without words finds all documents of a live one.
	const CVexQuery tAll;
	VexQueueSettings_t tSettings ( tAll, m_pLive->GetMatchSchema (), sError );
	tSettings.m_pCollection = &m_dChanged;
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	IVexMatchSorter * pIds = pSorter.get ();
	CVexQueryResult tResult;
	const KillListVector dNone;
	Need ( m_pLive->MultiQuery ( &tAll, &tResult, 1, &pIds, CVexMultiQueryArgs ( dNone, 1 ) ), tResult.m_sError );
	m_dChanged.Uniq ();

	// as long as we have this lock, indexer needs --rotate, and tells the process that the file names
	Need ( vexLockFileSet ( m_sPath, m_iPathLock, sError ), sError );
	std::ofstream ( hServer.GetStr ( "pid_file" ) ) << getpid () << std::endl;
	Need ( TakeNewFiles () || OpenPlain (), "the index 'birds' has to be built first" );
	m_tKeeper = std::thread ( [this] { KeepHouse (); } );
}

Server_c::~Server_c ()
{
	m_bEnd = true;
	kill ( getpid (), SIGHUP ); // wakes it
	m_tKeeper.join ();
	m_pLive.reset (); // it saves what it has in memory
	vexRTDone ();
	vexUnlockFileSet ( m_sPath, m_iPathLock );
}

void Server_c::OpenLive ( const CVexConfigSection & hIndex )
{
	CVexString sError;
	CVexSchema tSchema ( "changes" );
	CVexIndexSettings tSettings;
	Need ( vexRTSchemaConfigure ( hIndex, tSchema, sError, false ), sError );
	Need ( vexConfIndex ( hIndex, tSettings, sError ), sError );
	const int64_t iMemory = hIndex.GetSize64 ( "rt_mem_limit", 128 << 20 );
	m_pLive.reset ( vexCreateIndexRT ( tSchema, "changes", iMemory, hIndex.GetStr ( "path" ), true ) );
	m_pLive->Setup ( tSettings );
	Need ( m_pLive->Prealloc ( false ), m_pLive->GetLastError () );
	Need ( vexFixupIndexSettings ( m_pLive.get (), hIndex, sError ), sError );
}

/// Until it is done, and when it fails, searches go on in the old files.
bool Server_c::OpenPlain ()
{
	CVexString sError;
	std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "birds", m_sPath.cstr () ) );
	if ( !pIndex->Prealloc ( false ) )
		return Fail ( pIndex->GetLastError () );
	if ( !vexFixupIndexSettings ( pIndex.get (), m_hPlain, sError ) )
		return Fail ( sError );
	pIndex->Preread ();
	const std::lock_guard tLock ( m_tLock );
	m_pPlain.swap ( pIndex );
	return true;
}

/// False when there are none.
bool Server_c::TakeNewFiles ()
{
	CVexString sError;
	int iLock = -1;
	const CVexString sBeside = ( std::string ( m_sPath.cstr () ) + ".tmp" ).c_str ();
	if ( !vexLockFileSet ( sBeside, iLock, sError ) )
		return false; // indexer works on newer ones, and will tell
	IndexFiles_c tFiles ( 0, m_sPath );
	const bool bNew = tFiles.ReadVersion ( ".new" ) && tFiles.HasAllFiles ( ".new" );
	const bool bTaken = bNew && ( tFiles.RenameSuffix ( ".new", "" ) || Fail ( tFiles.ErrorMsg () ) );
	vexUnlockFileSet ( sBeside, iLock );
	return bTaken && OpenPlain ();
}

void Server_c::KeepHouse ()
{
	const sigset_t tHangUp = HangUp ();
	const timespec tSecond{ 1, 0 };
	while ( !m_bEnd )
	{
		if ( sigtimedwait ( &tHangUp, nullptr, &tSecond ) == SIGHUP )
			TakeNewFiles ();
		vexFlushBinlog ();
		m_pLive->CheckRamFlush ();
	}
}

bool Server_c::Search ( const std::string & sTyped )
{
	CVexString sError;
	CVexQuery tQuery;
	tQuery.m_sQuery = PlainText ( sTyped );

	const std::shared_lock tLock ( m_tLock );
	const CVexIndex * const dIndexes[] = { m_pPlain.get (), m_pLive.get () };

	// The rarer a word, the more it weighs: weights of two indexes compare only when both count the documents of both.
	VexStrHash_T<int64_t> hDocs;
	int64_t iTotalDocs = 0;
	for ( const CVexIndex * pIndex : dIndexes )
	{
		vex::Vector_T<CVexKeywordInfo> dWords;
		if ( !pIndex->GetKeywords ( dWords, tQuery.m_sQuery.scstr (), {}, &sError ) )
			return Fail ( sError );
		VexStrHash_T<bool> hSeen; // a word may be typed twice
		for ( const CVexKeywordInfo & tWord : dWords )
			if ( hSeen.Add ( true, tWord.m_sNormalized ) )
				hDocs.AddUnique ( tWord.m_sNormalized ) += tWord.m_iDocs;
		iTotalDocs += pIndex->GetStats ().m_iTotalDocuments;
	}

	// One sorter takes the matches of both. Those of the plain index come first, and read it until the live one, as the
	// last, makes all of them stand alone.
	VexQueueSettings_t tSettings ( tQuery, m_pPlain->GetMatchSchema (), sError );
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	if ( !pSorter )
		return Fail ( sError );
	IVexMatchSorter * pBest = pSorter.get ();
	CVexQueryResult tResult;
	for ( const CVexIndex * pIndex : dIndexes )
	{
		const bool bLast = pIndex == m_pLive.get ();
		KillListVector dHidden;
		if ( !bLast )
			dHidden.Add ( m_dChanged );
		CVexMultiQueryArgs tArgs ( dHidden, 1 );
		tArgs.m_pLocalDocs = &hDocs;
		tArgs.m_iTotalDocs = iTotalDocs;
		tArgs.m_bModifySorterSchemas = bLast;
		if ( !pIndex->MultiQuery ( &tQuery, &tResult, 1, &pBest, tArgs ) )
			return Fail ( tResult.m_sError );
	}

	std::cout << pSorter->GetTotalCount () << " found\n";
	tResult.m_tSchema = *pSorter->GetSchema ();
	vexFlattenQueue ( pBest, &tResult, 0 );
	const CVexAttrLocator tTitle = tResult.m_tSchema.GetAttr ( "title" )->m_tLocator;
	// these are up to m_iMaxMatches; to cut the page out of them is up to the caller
	const int64_t iEnd = std::min<int64_t> ( tQuery.m_iOffset + tQuery.m_iLimit, tResult.m_dMatches.GetLength () );
	for ( int64_t i = tQuery.m_iOffset; i < iEnd; i++ )
	{
		const uint8_t * pText = nullptr;
		const CVexMatch & tMatch = tResult.m_dMatches[i];
		const int iLength =
			vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( tTitle ) ), &pText );
		std::cout << tMatch.m_uDocID << ' ';
		std::cout.write ( reinterpret_cast<const char *> ( pText ), iLength ) << '\n';
	}
	return true;
}

/// Documents change in the live index alone; its ids hide the versions of the plain one. So a deleted one stays there,
/// without a text. What the source of a nightly build has as well may go when that build is taken.
bool Server_c::Replace ( uint64_t uID, const std::string & sText )
{
	CVexString sError;
	CVexString sWarning;
	CVexSchema tSchema;
	RtValues_t tValues;
	tValues.m_iSchemaVersion = m_pLive->CopySchema ( RowsOf_e::DOCUMENTS, tSchema );
	tValues.m_dStrings.Add ( { reinterpret_cast<const uint8_t *> ( sText.data () ), int64_t ( sText.size () ) } );
	std::vector<uint32_t> dRow ( size_t ( tSchema.GetRowSize () ) );
	CVexMatch tDoc;
	tDoc.m_uDocID = uID;
	tDoc.m_pStatic = dRow.data ();
	const VecTraits_T<const char> tTitle ( sText.data (), int64_t ( sText.size () ) );

	const std::lock_guard tLock ( m_tLock );
	if ( !m_pLive->AddDocument ( { &tTitle, 1 }, tDoc, true, "", tValues, sError, sWarning ) ||
		 !m_pLive->Commit ( nullptr, sError ) )
		return Fail ( sError );
	m_dChanged.Add ( uID );
	m_dChanged.Uniq ();
	std::cout << "done\n"; // it is in the log, so from here on a kill can't undo it
	return true;
}

int main ( int argc, char ** argv )
{
	CVexString sError;
	CVexConfigParser tParser;
	Need ( argc == 2, "usage: server CONFIG" );
	Need ( vexInitCharsetAliasTable ( sError ), sError );
	Need ( tParser.Parse ( argv[1] ), "it can't be used" );

	Server_c tServer ( tParser.m_tConfig );
	for ( std::string sLine; std::getline ( std::cin, sLine ); std::cout << std::flush )
	{
		std::istringstream tLine ( sLine );
		std::string sWhat;
		std::string sText;
		uint64_t uID = 0;
		tLine >> sWhat;
		if ( sWhat == "search" && std::getline ( tLine >> std::ws, sText ) )
			tServer.Search ( sText );
		else if ( sWhat == "replace" && tLine >> uID && std::getline ( tLine >> std::ws, sText ) )
			tServer.Replace ( uID, sText );
		else if ( sWhat == "delete" && tLine >> uID )
			tServer.Replace ( uID, "" );
		else
			std::cout << "search WORDS, replace ID TEXT, or delete ID\n";
	}
	return 0;
}
