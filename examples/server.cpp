// A search server in small, as the start of your own: an index that is built anew every night, and a live one with what
// changed since, asked together. It reads lines, "search WORDS", "replace ID TEXT" or "delete ID", and ends with its
// input. Yours may ask and change from any number of threads.
//
// A document of the live index hides that of the plain one for ever. Where your database gets these changes as well,
// its later ones are never found: the comment at m_dChanged tells what to do.
//
//   server examples/server.conf

#include "base/answer_stream.h"
#include "base/config_parser.h"
#include "base/file.h"
#include "base/log.h"
#include "base/utilities.h"
#include "index/keywords.h"
#include "index/packed_attrs.h"
#include "plainindex/index_files.h"
#include "plainindex/new_files.h"
#include "rt/live_index.h"
#include "rt/rt_module.h"
#include "sort/sorter_factory.h"
#include "text/charset_parser.h"
#include "text/common_settings.h"
#include "text/dictionary/dictionary.h"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <fstream>
#include <iostream>
#include <mutex>
#include <shared_mutex>
#include <sstream>
#include <thread>

#include <unistd.h>

static void Need ( bool bDone, const CVexString & sError )
{
	if ( !bDone )
		vexDie ( "%s", sError.scstr () );
}

static std::string Failed ( const CVexString & sError )
{
	return std::string ( "failed: " ) + sError.scstr () + '\n';
}

static const CVexConfigSection & Section ( const CVexConfig & hConf, const char * sType, const char * sName )
{
	const CVexConfigType * pType = hConf ( sType );
	const CVexConfigSection * pSection = pType ? ( *pType ) ( sName ) : nullptr;
	Need ( pSection, vexFormat ( "the configuration lacks section '%s' (type='%s')", sName, sType ) );
	return *pSection;
}

/// As of a file of words that has changed since the index was built.
static void WarnOf ( const CVexIndex & tIndex )
{
	if ( !tIndex.GetLastWarning ().IsEmpty () )
		vexWarning ( "index '%s': %s", tIndex.GetName (), tIndex.GetLastWarning ().cstr () );
}

/// Whether an index may cut it into several words: signs stand between its letters, as in AC/DC, don’t, צה״ל or
/// col·lecció, or it is Thai, Chinese, Japanese or Korean.
static bool HasParts ( std::string sWord )
{
	for ( std::string_view sSign : { "·", "־", "׳", "״" } )
		for ( size_t i = 0; ( i = sWord.find ( sSign, i ) ) != std::string::npos; )
			sWord.replace ( i, sSign.size (), "-" );
	const auto fnIsSign = [] ( char c ) { return ispunct ( uint8_t ( c ) ) != 0; };
	const auto tLetter = std::find_if_not ( sWord.begin (), sWord.end (), fnIsSign );
	const auto tSign = std::find_if ( tLetter, sWord.end (), fnIsSign );
	return std::find_if_not ( tSign, sWord.end (), fnIsSign ) != sWord.end () ||
		   std::any_of ( sWord.begin (), sWord.end (), [] ( char c ) { return uint8_t ( c ) >= 0xE2; } ) ||
		   sWord.find ( "\xE0\xB8" ) != std::string::npos || sWord.find ( "\xE0\xB9" ) != std::string::npos;
}

/// What a search may have, in bytes. One of 1 MB would take 150 MB of memory, and no limit of time ends that.
static constexpr size_t MAX_TYPED = 10000;

/// What a stranger typed, as plain words: behind a backslash no sign is an operator, and no word in capitals. Quotes
/// keep the parts of a word together, but others apart: a rule of wordforms, as "new york > nyc", would miss them
/// there.
static CVexString PlainText ( std::string sTyped )
{
	static constexpr std::string_view WIDE_BLANK = "\u3000"; // of Japanese and Chinese keyboards
	for ( size_t i = 0; ( i = sTyped.find ( WIDE_BLANK, i ) ) != std::string::npos; )
		sTyped.replace ( i, WIDE_BLANK.size (), " " );
	std::istringstream tTyped ( sTyped );
	std::string sText;
	for ( std::string sWord; tTyped >> sWord; sText += ' ' )
	{
		const char * sQuote = HasParts ( sWord ) ? "\"" : "";
		sText += sQuote;
		for ( char c : sWord )
		{
			if ( ispunct ( uint8_t ( c ) ) || isupper ( uint8_t ( c ) ) )
				sText += '\\';
			sText += c;
		}
		sText += sQuote;
	}
	return sText.c_str ();
}

/// The rarer a word, the more it weighs: weights of two indexes compare only when both count the documents of both.
class CountsOfBoth_c final : public IVexKeywordsStat
{
public:
	CountsOfBoth_c ( const CVexIndex & tPlain, const CVexIndex & tLive ) : m_tPlain ( tPlain ), m_tLive ( tLive ) {}
	bool FillKeywords ( vex::Vector_T<CVexKeywordInfo> & dWords ) const override
	{
		return m_tPlain.FillKeywords ( dWords ) && m_tLive.FillKeywords ( dWords );
	}

private:
	const CVexIndex & m_tPlain;
	const CVexIndex & m_tLive;
};

/// Ascending.
using Ids_t = vex::Vector_T<uint64_t>;

static void SetListed ( Ids_t & dIds, uint64_t uID, bool bListed )
{
	const int64_t iPlace = std::lower_bound ( dIds.begin (), dIds.end (), uID ) - dIds.begin ();
	const bool bFound = iPlace < dIds.GetLength () && dIds[iPlace] == uID;
	if ( bListed && !bFound )
		dIds.Insert ( iPlace, uID );
	else if ( !bListed && bFound )
		dIds.Remove ( iPlace );
}

/// The text of a deleted document: a sign that is no part of a word, and that no other text has.
static constexpr char DELETED[] = "\x7f";

class Server_c
{
public:
	explicit Server_c ( const CVexConfig & hConf );
	~Server_c ();

	// From any thread
	/// With the conditions, order and groups that SEARCHING.md tells of. On false the result has the error.
	[[nodiscard]] bool Find ( const CVexQuery & tQuery, CVexQueryResult & tResult );
	/// Gives the answer for what somebody typed; without words all documents.
	std::string Search ( const std::string & sTyped );
	/// Gives the answer. DELETED as its text deletes a document.
	std::string Replace ( uint64_t uID, const std::string & sText );

private:
	const CVexConfigSection & m_hPlain;
	const CVexString m_sPidFile;
	int m_iPathLock = -1;
	std::unique_ptr<CVexIndex> m_pPlain;
	std::unique_ptr<IVexRtIndex> m_pLive;
	/// All documents of the live index, which hide their older versions in the plain one. Where the source gets the
	/// changes as well, begin a second list when a build starts to read it. Together with the new files that one takes
	/// the place of this, and the live index deletes what only this one has.
	Ids_t m_dChanged;
	Ids_t m_dDeleted; ///< those of them that are deleted

	/// Searches share it, so that none finds a document in both indexes, or in neither.
	std::shared_mutex m_tLock;
	/// All pass it first, else a change would wait until nobody searches. So others wait for a long search, too: limit
	/// it by m_uMaxQueryMsec.
	std::mutex m_tTurn;
	std::atomic<bool> m_bEnd{ false };
	std::thread m_tKeeper;
	bool m_bBuilding = false; ///< new files may wait until a build ends
	/// The live index writes a disk chunk for each half of its memory, and each takes time from all searches.
	static constexpr int64_t MANY_CHUNKS = 8;
	std::atomic<int64_t> m_iMergeAt{ MANY_CHUNKS };
	std::jthread m_tMerger;

	bool OpenPlain ();
	void OpenLive ( const CVexConfigSection & hIndex );
	Ids_t FindLive ( const std::string & sCondition ) const;
	void TakeNewFiles ();
	void KeepHouse ();
	void MergeChunks ();
	void RemovePidFile () const;
};

static sigset_t Signals ()
{
	sigset_t tSignals;
	sigemptyset ( &tSignals );
	for ( int iSignal : { SIGHUP, SIGINT, SIGTERM } )
		sigaddset ( &tSignals, iSignal );
	return tSignals;
}

Server_c::Server_c ( const CVexConfig & hConf )
	: m_hPlain ( Section ( hConf, "index", "birds" ) ),
	  m_sPidFile ( Section ( hConf, "lookupd", "lookupd" ).GetStr ( "pid_file" ) ),
	  m_pPlain ( vexCreateIndexPhrase ( "birds", m_hPlain.GetStr ( "path" ) ) )
{
	// "indexer --rotate" sends SIGHUP, which ends a server that doesn't handle it in the first night. Blocked before
	// there are threads, it waits for the one that asks for it.
	const sigset_t tSignals = Signals ();
	pthread_sigmask ( SIG_BLOCK, &tSignals, nullptr );

	CVexString sError;
	const CVexConfigSection & hServer = Section ( hConf, "lookupd", "lookupd" );
	vexConfigureCommon ( hConf );
	vexRTInit ( hServer, false, vexGetSection ( hConf, "common" ) );
	vexRTConfigure ( hServer, false );
	// as long as we have this lock, indexer needs --rotate, and tells the process that the file names
	Need ( vexLockFileSet ( m_pPlain->GetFilename (), m_iPathLock, sError ), sError );
	if ( !OpenPlain () )
		TakeNewFiles ();
	Need ( m_pPlain->GetMatchSchema ().GetFieldsCount () > 0, "the index 'birds' has to be built first" );
	OpenLive ( Section ( hConf, "index", "changes" ) );
	// Only now what a killed server had not saved is made again; and only behind it the files of the night are taken.
	vexReplayBinlog ( [this] ( const CVexString & sName ) { return sName == "changes" ? m_pLive.get () : nullptr; } );
	m_dChanged = FindLive ( "id<>0" );
	m_dDeleted = FindLive ( std::string ( "title='" ) + DELETED + "'" );

	Need ( bool ( std::ofstream ( m_sPidFile.cstr () ) << getpid () << std::endl ), "the pid file can't be written" );
	TakeNewFiles ();
	m_tKeeper = std::thread ( [this] { KeepHouse (); } );
}

Server_c::~Server_c ()
{
	RemovePidFile ();
	m_bEnd = true;
	kill ( getpid (), SIGHUP ); // wakes it
	m_tKeeper.join ();
	vexGetShutdown () = true; // stops a merge
	m_tMerger = {};
	m_pLive.reset (); // it saves what it has in memory
	vexRTDone ();
	vexUnlockFileSet ( m_hPlain.GetStr ( "path" ), m_iPathLock );
}

/// Until it is done, and when it fails, searches go on in the old files.
bool Server_c::OpenPlain ()
{
	CVexString sError;
	std::unique_ptr<CVexIndex> pIndex ( vexCreateIndexPhrase ( "birds", m_hPlain.GetStr ( "path" ) ) );
	if ( !pIndex->Prealloc ( false ) )
		sError = pIndex->GetLastError ();
	if ( !sError.IsEmpty () || !vexFixupIndexSettings ( pIndex.get (), m_hPlain, sError ) )
	{
		vexWarning ( "%s", sError.cstr () );
		return false;
	}
	WarnOf ( *pIndex );
	pIndex->Preread ();
	const std::lock_guard tTurn ( m_tTurn );
	const std::lock_guard tLock ( m_tLock );
	m_pPlain.swap ( pIndex );
	return true;
}

/// With the columns of the plain index: one sorter takes the rows of both.
void Server_c::OpenLive ( const CVexConfigSection & hIndex )
{
	CVexString sError;
	const CVexSchema & tColumns = m_pPlain->GetMatchSchema ();
	m_pLive.reset ( vexCreateIndexRT ( tColumns, "changes", hIndex.GetSize64 ( "rt_mem_limit", 128 << 20 ),
		hIndex.GetStr ( "path" ), m_pPlain->GetDictionary ()->GetSettings ().m_bKeywordsDict ) );
	m_pLive->Setup ( m_pPlain->GetSettings () );
	Need ( m_pLive->Prealloc ( false ), m_pLive->GetLastError () );
	WarnOf ( *m_pLive );
	Need ( m_pLive->GetInternalSchema ().CompareTo ( tColumns, sError ), sError );
	Need ( vexFixupIndexSettings ( m_pLive.get (), hIndex, sError ), sError );
}

/// BuildDocList() and HasDocid() know plain indexes only.
Ids_t Server_c::FindLive ( const std::string & sCondition ) const
{
	Ids_t dIds;
	CVexQuery tQuery;
	CVexFilterSettings & tFilter = tQuery.m_dFilters.Add ();
	tFilter.m_eType = FILTER_EXPRESSION;
	tFilter.m_sAttrName = sCondition.c_str ();
	CVexQueryResult tResult;
	VexQueueSettings_t tSettings ( tQuery, m_pLive->GetMatchSchema (), tResult.m_sError );
	tSettings.m_pCollection = &dIds;
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	IVexMatchSorter * pIds = pSorter.get ();
	const KillListVector dNone;
	Need ( m_pLive->MultiQuery ( &tQuery, &tResult, 1, &pIds, CVexMultiQueryArgs ( dNone, 1 ) ), tResult.m_sError );
	dIds.Uniq ();
	return dIds;
}

void Server_c::TakeNewFiles ()
{
	CVexString sError;
	const CVexSchema * pColumns = m_pLive ? &m_pLive->GetInternalSchema () : nullptr;
	if ( vexTakeNewFiles ( *m_pPlain, pColumns, m_bBuilding, sError ) )
		OpenPlain ();
	else if ( !sError.IsEmpty () )
		vexWarning ( "%s", sError.cstr () );
}

void Server_c::KeepHouse ()
{
	const sigset_t tSignals = Signals ();
	const timespec tSecond{ 1, 0 };
	int iRest = 0; // seconds
	while ( !m_bEnd )
	{
		const int iSignal = sigtimedwait ( &tSignals, nullptr, &tSecond );
		if ( iSignal > 0 && iSignal != SIGHUP )
		{
			RemovePidFile ();
			_exit ( 0 ); // the log has what is only in memory
		}
		if ( iSignal == SIGHUP || m_bBuilding )
			TakeNewFiles ();
		vexFlushBinlog ();
		m_pLive->CheckRamFlush ();
		// the change that fills the memory would write it to the disk, and all searches would wait for that
		CVexIndexStatus tStatus;
		CVexString sError;
		m_pLive->GetStatus ( &tStatus );
		if ( iRest > 0 )
			iRest--;
		else if ( tStatus.m_iRamChunkSize > tStatus.m_iMemLimit / 2 && !m_pLive->ForceDiskChunk ( sError ) )
		{
			vexWarning ( "%s", sError.cstr () );
			iRest = 10; // each try takes the last room of a full disk from the changes
		}
		if ( tStatus.m_iNumChunks >= m_iMergeAt )
		{
			m_iMergeAt = INT64_MAX;
			m_tMerger = std::jthread ( [this] { MergeChunks (); } );
		}
	}
}

/// It may take long, while searches and changes go on. So must the keeper.
void Server_c::MergeChunks ()
{
	CVexString sError;
	if ( !m_pLive->Optimize ( sError ) )
		vexWarning ( "%s", sError.cstr () );
	CVexIndexStatus tStatus;
	m_pLive->GetStatus ( &tStatus );
	m_iMergeAt = tStatus.m_iNumChunks + MANY_CHUNKS; // some may have to stay
}

/// Else the next "indexer --rotate" signals whoever has the number by then.
void Server_c::RemovePidFile () const
{
	pid_t iPid = 0;
	std::ifstream ( m_sPidFile.cstr () ) >> iPid;
	if ( iPid == getpid () ) // and no other server's
		unlink ( m_sPidFile.cstr () );
}

bool Server_c::Find ( const CVexQuery & tQuery, CVexQueryResult & tResult )
{
	std::unique_lock tTurn ( m_tTurn );
	const std::shared_lock tLock ( m_tLock );
	tTurn.unlock ();
	const CountsOfBoth_c tCounts ( *m_pPlain, *m_pLive );
	const int64_t iTotalDocs = m_pPlain->GetStats ().m_iTotalDocuments + m_pLive->GetStats ().m_iTotalDocuments;
	vex::Vector_T<int64_t> dFieldLens; // for bm25f(), with index_field_lengths
	const int64_t * pPlainLens = m_pPlain->GetFieldLens ();
	const int64_t * pLiveLens = m_pLive->GetFieldLens ();
	for ( int i = 0; pPlainLens && pLiveLens && i < m_pPlain->GetMatchSchema ().GetFieldsCount (); i++ )
		dFieldLens.Add ( pPlainLens[i] + pLiveLens[i] );

	// One sorter takes the matches of both. Those of the plain index come first, and read it until the live one, as the
	// last, makes all of them stand alone.
	VexQueueSettings_t tSettings ( tQuery, m_pPlain->GetMatchSchema (), tResult.m_sError );
	const std::unique_ptr<IVexMatchSorter> pSorter ( vexCreateQueue ( tSettings ) );
	if ( !pSorter )
		return false;
	IVexMatchSorter * pBest = pSorter.get ();
	for ( const bool bLast : { false, true } )
	{
		const CVexIndex & tIndex = bLast ? *m_pLive : *m_pPlain;
		KillListVector dHidden;
		dHidden.Add ( bLast ? m_dDeleted : m_dChanged );
		CVexMultiQueryArgs tArgs ( dHidden, 1 );
		tArgs.m_pCounts = &tCounts;
		tArgs.m_iTotalDocs = tArgs.m_iFieldLenDocs = iTotalDocs;
		tArgs.m_pFieldLens = dFieldLens.Begin ();
		tArgs.m_uPackedFactorFlags = tSettings.m_uPackedFactorFlags;
		tArgs.m_bModifySorterSchemas = bLast;
		if ( !tIndex.MultiQuery ( &tQuery, &tResult, 1, &pBest, tArgs ) )
			return false;
	}
	tResult.m_iTotalMatches = pSorter->GetTotalCount ();
	tResult.m_tSchema = *pSorter->GetSchema ();
	vexFlattenQueue ( pBest, &tResult, 0 );
	return true;
}

std::string Server_c::Search ( const std::string & sTyped )
{
	if ( sTyped.size () > MAX_TYPED )
		return "failed: a search has up to " + std::to_string ( MAX_TYPED ) + " bytes\n";
	CVexQuery tQuery;
	CVexQueryResult tResult;
	tQuery.m_sQuery = PlainText ( sTyped );
	// All that is kept gets a copy of its texts, which may take longer than the search: no more than the page, then.
	// But groups need the default. Who orders by a column and shows no weight takes VEX_RANK_NONE, too.
	tQuery.m_iMaxMatches = tQuery.m_iOffset + tQuery.m_iLimit;
	if ( !Find ( tQuery, tResult ) )
		return Failed ( tResult.m_sError );
	std::ostringstream tAnswer;
	tAnswer << tResult.m_iTotalMatches << " found\n";
	const CVexAttrLocator tTitle = tResult.m_tSchema.GetAttr ( "title" )->m_tLocator;
	const int64_t iEnd = std::min<int64_t> ( tQuery.m_iOffset + tQuery.m_iLimit, tResult.m_dMatches.GetLength () );
	for ( int64_t i = tQuery.m_iOffset; i < iEnd; i++ )
	{
		const uint8_t * pText = nullptr;
		const CVexMatch & tMatch = tResult.m_dMatches[i];
		const int iLength =
			vexUnpackPtrAttr ( reinterpret_cast<const uint8_t *> ( tMatch.GetAttr ( tTitle ) ), &pText );
		tAnswer << tMatch.m_uDocID << ' ';
		tAnswer.write ( reinterpret_cast<const char *> ( pText ), iLength ) << '\n';
	}
	return tAnswer.str ();
}

/// Documents change in the live index alone, where a deleted one stays: its id hides the plain one.
std::string Server_c::Replace ( uint64_t uID, const std::string & sText )
{
	if ( !uID )
		return Failed ( "document id 0 is out of range" );
	CVexString sError;
	CVexString sWarning;
	CVexSchema tSchema;
	RtValues_t tValues;
	tValues.m_iSchemaVersion = m_pLive->CopySchema ( RowsOf_e::DOCUMENTS, tSchema );
	std::vector<uint32_t> dRow ( size_t ( tSchema.GetRowSize () ) );
	// the texts to search, each at the place of its field: put yours there by their names, too
	std::vector<VecTraits_T<const char>> dFields ( size_t ( tSchema.GetFieldsCount () ) );
	dFields[size_t ( tSchema.GetFieldIndex ( "title" ) )] = { sText.data (), int64_t ( sText.size () ) };
	// numbers of yours go into the row by vexSetRowAttr(), a float as std::bit_cast<uint32_t>(), lists into m_dMvas
	for ( int i = 0; i < tSchema.GetAttrsCount (); i++ )
		if ( const CVexColumnInfo & tColumn = tSchema.GetAttr ( i ); tColumn.m_sName == "title" )
			tValues.m_dStrings.Add (
				{ reinterpret_cast<const uint8_t *> ( sText.data () ), int64_t ( sText.size () ) } );
		else if ( tColumn.m_eAttrType == VEX_ATTR_STRING || tColumn.m_eAttrType == VEX_ATTR_JSON )
			tValues.m_dStrings.Add ();
	CVexMatch tDoc;
	tDoc.m_uDocID = uID;
	tDoc.m_pStatic = dRow.data ();
	if ( !m_pLive->AddDocument (
			 { dFields.data (), int64_t ( dFields.size () ) }, tDoc, true, "", tValues, sError, sWarning ) )
		return Failed ( sError );

	const std::lock_guard tTurn ( m_tTurn );
	const std::lock_guard tLock ( m_tLock );
	if ( !m_pLive->Commit ( nullptr, sError ) )
		return Failed ( sError );
	SetListed ( m_dChanged, uID, true );
	SetListed ( m_dDeleted, uID, sText == DELETED );
	return "done\n"; // it is in the log, so from here on a kill can't undo it
}

/// A line of the input; of a search that is too long no more than shows it. False at the end.
static bool ReadLine ( std::string & sLine )
{
	static constexpr std::string_view SEARCH = "search ";
	sLine.clear ();
	int iChar;
	while ( ( iChar = std::cin.get () ) != EOF && iChar != '\n' )
		if ( sLine.size () <= SEARCH.size () + MAX_TYPED || !sLine.starts_with ( SEARCH ) )
			sLine += char ( iChar );
	return iChar != EOF || !sLine.empty ();
}

int main ( int argc, char ** argv )
{
	FILE * fpAnswers = vexTakeStdout ();
	CVexString sError;
	CVexConfigParser tParser;
	Need ( argc == 2 && fpAnswers, "usage: server CONFIG" );
	Need ( vexInitCharsetAliasTable ( sError ), sError );
	Need ( vexIsReadable ( argv[1], &sError ), sError );
	Need ( tParser.Parse ( argv[1] ), "the configuration can't be used" );
	g_eLogLevel = VEX_LOG_WARNING; // else what went well is told as a warning, too

	Server_c tServer ( tParser.m_tConfig );
	for ( std::string sLine; ReadLine ( sLine ); fflush ( fpAnswers ) )
	{
		std::istringstream tLine ( sLine );
		std::string sWhat;
		std::string sText;
		uint64_t uID = 0;
		std::string sAnswer = "search WORDS, replace ID TEXT, or delete ID\n";
		tLine >> sWhat;
		tLine.get (); // the blank
		if ( sWhat == "search" )
			sAnswer = tServer.Search ( std::getline ( tLine, sText ) ? sText : "" );
		else if ( sWhat == "replace" && tLine >> uID )
			sAnswer = tServer.Replace ( uID, std::getline ( tLine >> std::ws, sText ) ? sText : "" );
		else if ( sWhat == "delete" && tLine >> uID )
			sAnswer = tServer.Replace ( uID, DELETED );
		fwrite ( sAnswer.data (), 1, sAnswer.size (), fpAnswers );
	}
	return 0;
}
