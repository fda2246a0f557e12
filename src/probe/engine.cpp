/*
 * Sets up the library's shared state from the configuration, then opens indexes by name on first
 * use and keeps them until the engine ends. Open looks in m_hIndexes first; otherwise it picks an
 * opener by the type in the index's section and stores the result only on success. OpenToChange
 * adds the demand that the index could be locked. The order in the constructor matters: settings
 * and caches come first, then the live index module, and the replay of the log last.
 */
#include "probe/engine.h"

#include "base/format.h"
#include "base/log.h"
#include "index/global_idf.h"
#include "match/query_cache.h"
#include "plainindex/update_arena.h"
#include "rt/rt_module.h"
#include "rt/stored_query.h"
#include "text/common_settings.h"
#include "text/dictionary/dictionary.h"

static constexpr int DEFAULT_ARENA = 1024 * 1024;

Engine_c::Engine_c ( const CVexConfig & hConf, const char * sConfigFile )
	: m_hConf ( hConf ), m_sConfigFile ( sConfigFile )
{
	vexConfigureCommon ( hConf );
	const CVexConfigSection * pServer = vexGetSection ( hConf, "lookupd" );
	// A returned text means that the arena could not be set up as asked; this is only a warning,
	// and the engine goes on.
	if ( const char * sError =
			 vexArenaInit ( pServer ? pServer->GetSize ( "mva_updates_pool", DEFAULT_ARENA ) : DEFAULT_ARENA ) )
		vexWarning ( "%s", sError );

	vex::Vector_T<CVexString> dGlobalIDFs;
	if ( const CVexConfigType * pIndexes = hConf ( "index" ) )
		for ( const auto & tIndex : *pIndexes )
			if ( tIndex.m_tValue.Exists ( "global_idf" ) )
				dGlobalIDFs.Add ( tIndex.m_tValue.GetStr ( "global_idf" ) );
	vexUpdateGlobalIDFs ( dGlobalIDFs );

	// An empty section takes the place of a missing one, so the calls below fall back to their
	// defaults without a case of their own.
	const CVexConfigSection hNone;
	const CVexConfigSection & hServer = pServer ? *pServer : hNone;
	const QcacheStatus_t tUsual;
	QcacheSetup ( hServer.GetSize64 ( "qcache_max_bytes", tUsual.m_iMaxBytes ),
		hServer.GetInt ( "qcache_thresh_msec", tUsual.m_iThreshMsec ),
		hServer.GetInt ( "qcache_ttl_sec", tUsual.m_iTtlSec ) );

	// the test mode: there is a write-ahead log only with a path
	vexRTInit ( hServer, true, vexGetSection ( hConf, "common" ) );
	vexRTConfigure ( hServer, true );
	// The replay finds its indexes only in m_hIndexes, and one that isn't open yields null. With
	// an active log they must therefore all be opened beforehand; without one, each can wait for
	// its first request.
	if ( g_pBinlog->IsActive () )
		OpenAll ();
	vexReplayBinlog (
		[this] ( const CVexString & sName )
		{
			const ServedIndex_t * pServed = m_hIndexes ( sName );
			return pServed ? pServed->m_pIndex.get () : nullptr;
		} );
}

// An index that can't be opened costs a warning and doesn't keep the others from opening.
void Engine_c::OpenAll ()
{
	const CVexConfigType * pIndexes = m_hConf ( "index" );
	if ( !pIndexes )
		return;
	for ( const auto & tIndex : *pIndexes )
	{
		CVexString sError;
		if ( !Open ( tIndex.m_tKey, sError ) )
			vexWarning ( "%s", sError.scstr () );
	}
}

// Flushes the log and lets each open live index decide whether its memory should go to disk.
// Indexes not opened yet are not touched.
void Engine_c::Tick ()
{
	vexFlushBinlog ();
	for ( auto & tIndex : m_hIndexes )
		if ( IVexRtIndex * pLive = tIndex.m_tValue.GetLive () )
			pLive->CheckRamFlush ();
}

Engine_c::~Engine_c ()
{
	// The indexes go first, while the module, the global IDFs and the word forms that they may use
	// still exist.
	m_hIndexes.Reset ();
	vexRTDone ();
	vexShutdownGlobalIDFs ();
	vexShutdownWordforms ();
}

void Engine_c::SetServerSettings ( CVexIndex & tIndex, const CVexConfigSection & hSection ) const
{
	tIndex.m_iExpandKeywords = hSection.GetInt ( "expand_keywords" );
	tIndex.SetGlobalIDFPath ( hSection.GetStr ( "global_idf" ) );
	// Without a server section the index keeps the expansion limit it was created with.
	if ( const CVexConfigSection * pServer = vexGetSection ( m_hConf, "lookupd" ) )
		tIndex.m_iExpansionLimit = pServer->GetInt ( "expansion_limit" );
}

bool Engine_c::OpenPlain ( const CVexString & sName, ServedIndex_t & tIndex, CVexString & sError )
{
	const CVexConfigSection & hSection = *tIndex.m_pSection;
	if ( !hSection.Exists ( "path" ) )
		return vexFail ( sError, "key 'path' not found" );
	tIndex.m_pIndex.reset ( vexCreateIndexPhrase ( sName.cstr (), hSection.GetStr ( "path" ) ) );
	CVexIndex & tPlain = *tIndex.m_pIndex;
	SetServerSettings ( tPlain, hSection );
	tPlain.SetPreopen ( hSection.GetInt ( "preopen" ) != 0 );
	// A failed lock doesn't stop the opening: the index can still be searched, and OpenToChange
	// later gives this reason for refusing changes.
	if ( !tPlain.Lock () )
		tIndex.m_sLockError = tPlain.GetLastError ();
	if ( !tPlain.Prealloc ( false ) )
		return vexFail ( sError, "%s", tPlain.GetLastError ().scstr () );
	// Comes after Prealloc, because it works on the settings of an index that has been loaded.
	if ( !vexFixupIndexSettings ( &tPlain, hSection, sError ) )
		return false;
	tPlain.Preread ();
	return true;
}

static bool ConfigureSchema ( const CVexConfigSection & hSection, const CVexString & sName, bool bLenient,
	CVexSchema & tSchema, CVexString & sError )
{
	if ( !vexRTSchemaConfigure ( hSection, tSchema, sError, bLenient ) )
		return false;
	// On success the text is a notice and not an error. It is logged and then cleared, so that a
	// caller doesn't take it for the reason of a later failure.
	if ( !sError.IsEmpty () ) // what it has set right
		vexWarning ( "index '%s': %s", sName.scstr (), sError.scstr () );
	sError = nullptr;
	return true;
}

bool Engine_c::OpenLive ( const CVexString & sName, ServedIndex_t & tIndex, CVexString & sError )
{
	// 128 shifted by 20 bits is 134217728 bytes, the limit when the section has no rt_mem_limit.
	static constexpr int64_t RAM_LIMIT = 128 << 20;
	const CVexConfigSection & hSection = *tIndex.m_pSection;
	if ( !hSection.Exists ( "path" ) )
		return vexFail ( sError, "key 'path' not found" );
	CVexSchema tSchema ( sName.cstr () );
	CVexIndexSettings tSettings;
	CVexDictSettings tDictSettings;
	vexConfDictionary ( hSection, tDictSettings );
	if ( !ConfigureSchema ( hSection, sName, false, tSchema, sError ) || !vexConfIndex ( hSection, tSettings, sError ) )
		return false;
	// The schema is handed over when the index is created, so the attributes for field lengths
	// have to be in it by now.
	if ( tSettings.m_bIndexFieldLengths && !AddFieldLens ( tSchema, false, sError ) )
		return false;
	tIndex.m_pIndex.reset ( vexCreateIndexRT ( tSchema, sName.cstr (), hSection.GetSize64 ( "rt_mem_limit", RAM_LIMIT ),
		hSection.GetStr ( "path" ), tDictSettings.m_bKeywordsDict ) );
	CVexIndex & tLive = *tIndex.m_pIndex;
	SetServerSettings ( tLive, hSection );
	// The settings go in before Prealloc loads the index.
	tLive.Setup ( tSettings );
	if ( !tLive.Prealloc ( false ) )
		return vexFail ( sError, "%s", tLive.GetLastError ().scstr () );
	return vexFixupIndexSettings ( &tLive, hSection, sError );
}

bool Engine_c::OpenPercolate ( const CVexString & sName, ServedIndex_t & tIndex, CVexString & sError )
{
	const CVexConfigSection & hSection = *tIndex.m_pSection;
	if ( !hSection.Exists ( "path" ) )
		return vexFail ( sError, "key 'path' not found" );
	CVexSchema tSchema ( sName.cstr () );
	CVexIndexSettings tSettings;
	// Unlike OpenLive, this asks for the lenient reading of the schema.
	if ( !ConfigureSchema ( hSection, sName, true, tSchema, sError ) || !vexConfIndex ( hSection, tSettings, sError ) )
		return false;
	tIndex.m_pIndex.reset ( CreateIndexPercolate ( tSchema, sName.cstr (), hSection.GetStr ( "path" ) ) );
	CVexIndex & tStored = *tIndex.m_pIndex;
	tStored.m_iExpandKeywords = hSection.GetInt ( "expand_keywords" );
	tStored.Setup ( tSettings );
	if ( !tStored.Prealloc ( false ) )
		return vexFail ( sError, "%s", tStored.GetLastError ().scstr () );
	return vexFixupIndexSettings ( &tStored, hSection, sError );
}

ServedIndex_t * Engine_c::Open ( const CVexString & sName, CVexString & sError )
{
	if ( ServedIndex_t * pOpen = m_hIndexes ( sName ) )
		return pOpen;
	const CVexConfigType * pIndexes = m_hConf ( "index" );
	// Filled as a local, so a failed opening leaves no trace in m_hIndexes, and the next request
	// for the name tries again.
	ServedIndex_t tIndex;
	tIndex.m_pSection = pIndexes ? ( *pIndexes ) ( sName ) : nullptr;
	if ( !tIndex.m_pSection )
	{
		sError = vexFormat ( "unknown index '%s'", sName.scstr () );
		return nullptr;
	}
	const CVexString sType = tIndex.m_pSection->GetStr ( "type", "plain" );
	// The openers write here, so that the final message can put the name of the index in front of
	// their reason.
	CVexString sReason;
	const bool bOpen = sType == "rt"		  ? OpenLive ( sName, tIndex, sReason )
					   : sType == "percolate" ? OpenPercolate ( sName, tIndex, sReason )
					   : sType == "plain"
						   ? OpenPlain ( sName, tIndex, sReason )
						   : vexFail ( sReason, "indexes of type '%s' can't be searched", sType.cstr () );
	if ( bOpen )
	{
		m_hIndexes.Add ( std::move ( tIndex ), sName );
		// Looked up again, because the caller needs the address of the stored entry; tIndex has
		// been moved from and ends with this call.
		return m_hIndexes ( sName );
	}
	sError = vexFormat ( "index '%s': %s", sName.cstr (), sReason.scstr () );
	return nullptr;
}

// Refuses an index whose lock failed, but leaves it open, so searches and checks still work on it.
ServedIndex_t * Engine_c::OpenToChange ( const CVexString & sName, CVexString & sError )
{
	ServedIndex_t * pIndex = Open ( sName, sError );
	if ( pIndex && !pIndex->m_sLockError.IsEmpty () )
	{
		sError = vexFormat ( "index '%s' can't be changed: %s", sName.cstr (), pIndex->m_sLockError.cstr () );
		return nullptr;
	}
	return pIndex;
}
