// Alerts in small, as the start of your own: queries are stored, and each new text finds those that it answers. It
// reads lines, "store QUERY", "match TEXT" or "delete NUMBER", and ends with its input. SEARCHING.md tells what a query
// may have.
//
//   alerts examples/alerts.conf

#include "base/answer_stream.h"
#include "base/config_parser.h"
#include "base/file.h"
#include "base/log.h"
#include "percolate/match_result.h"
#include "rt/rt_module.h"
#include "rt/stored_query.h"
#include "text/charset_parser.h"
#include "text/common_settings.h"
#include "text/tokenizer.h"

#include <chrono>
#include <condition_variable>
#include <iostream>
#include <memory>
#include <mutex>
#include <sstream>
#include <thread>
#include <vector>

static void Need ( bool bDone, const CVexString & sError )
{
	if ( !bDone )
		vexDie ( "%s", sError.scstr () );
}

static std::string Failed ( const CVexString & sError )
{
	return std::string ( "failed: " ) + sError.scstr () + '\n';
}

static void Warn ( const CVexString & sWarning )
{
	if ( !sWarning.IsEmpty () )
		vexWarning ( "%s", sWarning.cstr () );
}

class Alerts_c
{
public:
	explicit Alerts_c ( const CVexConfig & hConf );
	~Alerts_c ();

	// From any thread; each gives the answer
	std::string Store ( const std::string & sQuery );
	std::string Match ( const std::string & sText );
	std::string Delete ( uint64_t uID );

private:
	std::unique_ptr<PercolateIndex_i> m_pQueries;
	std::jthread m_tKeeper;

	void KeepHouse ( const std::stop_token & tEnd );
};

Alerts_c::Alerts_c ( const CVexConfig & hConf )
{
	const CVexConfigSection * pServer = vexGetSection ( hConf, "lookupd" );
	const CVexConfigType * pIndexes = hConf ( "index" );
	const CVexConfigSection * pIndex = pIndexes ? ( *pIndexes ) ( "alerts" ) : nullptr;
	Need ( pServer && pIndex, "the configuration needs the sections 'index alerts' and 'lookupd'" );
	vexConfigureCommon ( hConf );
	vexRTInit ( *pServer, false, vexGetSection ( hConf, "common" ) );
	vexRTConfigure ( *pServer, false );

	CVexString sError;
	CVexSchema tColumns;
	CVexIndexSettings tSettings;
	Need ( vexRTSchemaConfigure ( *pIndex, tColumns, sError, true ), sError );
	Warn ( sError );
	Need ( vexConfIndex ( *pIndex, tSettings, sError ), sError );
	m_pQueries.reset ( CreateIndexPercolate ( tColumns, "alerts", pIndex->GetStr ( "path" ) ) );
	m_pQueries->Setup ( tSettings );
	Need ( m_pQueries->Prealloc ( false ), m_pQueries->GetLastError () );
	Warn ( m_pQueries->GetLastWarning () );
	Need ( vexFixupIndexSettings ( m_pQueries.get (), *pIndex, sError ), sError );

	// only now what a killed process had not saved is made again
	vexReplayBinlog ( [this] ( const CVexString & sName ) { return sName == "alerts" ? m_pQueries.get () : nullptr; } );
	m_tKeeper = std::jthread ( [this] ( const std::stop_token & tEnd ) { KeepHouse ( tEnd ); } );
}

Alerts_c::~Alerts_c ()
{
	m_tKeeper = {};
	m_pQueries.reset (); // it saves what only the log has
	vexRTDone ();
}

/// Gives the disk what the log has, and now and then saves all queries, so that the log can begin anew.
void Alerts_c::KeepHouse ( const std::stop_token & tEnd )
{
	std::mutex tLock;
	std::unique_lock tHeld ( tLock );
	std::condition_variable_any tWakes;
	while ( !tEnd.stop_requested () )
	{
		tWakes.wait_for ( tHeld, tEnd, std::chrono::seconds ( 1 ), [] { return false; } );
		vexFlushBinlog ();
		m_pQueries->CheckRamFlush ();
	}
}

std::string Alerts_c::Store ( const std::string & sQuery )
{
	static constexpr size_t MAX_QUERY = 10000; // one of 1 MB would take 150 MB of memory
	if ( sQuery.size () > MAX_QUERY )
		return "failed: a query has up to " + std::to_string ( MAX_QUERY ) + " bytes\n";
	// one of signs alone would be stored, but never match, and an empty one would match all texts
	const CVexRefcountedPtr<IVexTokenizer> pWords ( m_pQueries->CloneIndexingTokenizer () );
	pWords->SetBuffer ( reinterpret_cast<const uint8_t *> ( sQuery.data () ), int ( sQuery.size () ) );
	if ( !pWords->GetToken () )
		return "failed: the query has no words\n";

	// With m_uQueryID it gets a number of yours, else the next one, which a deleted query may have had.
	PercolateQueryArgs_t tArgs;
	tArgs.m_sQuery = sQuery.c_str ();
	CVexString sError;
	uint64_t uID = 0;
	StoredQuery_i * pQuery = m_pQueries->Query ( tArgs, sError );
	if ( !pQuery || !m_pQueries->CommitPercolate ( pQuery, sError, &uID ) )
		return Failed ( sError );
	return "stored " + std::to_string ( uID ) + '\n'; // it is in the log, so from here on a kill can't undo it
}

std::string Alerts_c::Match ( const std::string & sText )
{
	CVexString sError;
	CVexString sWarning;
	CVexSchema tSchema;
	RtValues_t tValues;
	tValues.m_iSchemaVersion = m_pQueries->CopySchema ( RowsOf_e::DOCUMENTS, tSchema );
	// it fills the first field; where you have more, or columns for conditions, do as Replace() of server.cpp does
	std::vector<uint32_t> dRow ( size_t ( tSchema.GetRowSize () ) );
	const VecTraits_T<const char> dField ( sText.data (), int64_t ( sText.size () ) );
	CVexMatch tDoc;
	tDoc.m_uDocID = 1;
	tDoc.m_pStatic = dRow.data ();
	PercolateMatchResult_t tResult;
	tResult.m_bGetQuery = true;
	if ( !m_pQueries->AddDocument ( { &dField, 1 }, tDoc, true, "", tValues, sError, sWarning ) ||
		 !m_pQueries->MatchDocuments ( tResult, sError ) )
		return Failed ( sError );
	Warn ( sWarning );
	Warn ( tResult.m_sMessages.sWarning () ); // of queries that can't be parsed any more

	std::ostringstream tAnswer;
	tAnswer << tResult.m_iQueriesMatched << " match\n";
	for ( const PercolateQueryDesc & tQuery : tResult.m_dQueryDesc )
		tAnswer << tQuery.m_uQueryID << ' ' << tQuery.m_sQuery.cstr () << '\n';
	return tAnswer.str ();
}

std::string Alerts_c::Delete ( uint64_t uID )
{
	CVexString sError;
	const int iDeleted = m_pQueries->DeleteQueries ( { &uID, 1 }, sError );
	if ( iDeleted < 0 )
		return Failed ( sError );
	return iDeleted ? "done\n" : "failed: no query has this number\n";
}

int main ( int argc, char ** argv )
{
	FILE * fpAnswers = vexTakeStdout ();
	CVexString sError;
	CVexConfigParser tParser;
	Need ( argc == 2 && fpAnswers, "usage: alerts CONFIG" );
	Need ( vexInitCharsetAliasTable ( sError ), sError );
	Need ( vexIsReadable ( argv[1], &sError ), sError );
	Need ( tParser.Parse ( argv[1] ), "the configuration can't be used" );
	g_eLogLevel = VEX_LOG_WARNING; // else what went well is told as a warning, too

	Alerts_c tAlerts ( tParser.m_tConfig );
	for ( std::string sLine; std::getline ( std::cin, sLine ); fflush ( fpAnswers ) )
	{
		if ( sLine.ends_with ( '\r' ) )
			sLine.pop_back ();
		std::istringstream tLine ( sLine );
		std::string sWhat;
		std::string sText;
		uint64_t uID = 0;
		std::string sAnswer = "store QUERY, match TEXT, or delete NUMBER\n";
		tLine >> sWhat >> std::ws;
		if ( sWhat == "store" )
			sAnswer = tAlerts.Store ( std::getline ( tLine, sText ) ? sText : "" );
		else if ( sWhat == "match" )
			sAnswer = tAlerts.Match ( std::getline ( tLine, sText ) ? sText : "" );
		else if ( sWhat == "delete" && tLine >> uID && ( tLine >> std::ws ).eof () )
			sAnswer = tAlerts.Delete ( uID );
		fwrite ( sAnswer.data (), 1, sAnswer.size (), fpAnswers );
	}
	return 0;
}
