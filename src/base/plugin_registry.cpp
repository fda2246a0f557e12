/*
 * Holds the plugins of the process in two hashes, one of libraries and one of plugins, both
 * guarded by one mutex. Creating a plugin finds or loads its library, builds the object, resolves
 * its symbols and only then registers it. A library leaves the registry with its last registered
 * plugin, but stays open while users hold plugins from it. vexPluginInit() has to run first; until
 * then creating fails and lookups find nothing.
 */
#include "base/format.h"
#include "base/locks.h"
#include "base/log.h"
#include "base/ordered_hash.h"
#include "base/plugin_library.h"
#include "base/rank_mode.h"
#include "base/utilities.h"
#include "base/writer.h"

#include <atomic>
#include <cstring>
#include <strings.h>

// Indexed by PluginType_e, so the order must follow the enum. The same words are accepted by
// vexPluginGetType() and written by vexPluginSaveState(), so changing one makes saved statements
// unreadable.
static const char * const g_dPluginTypes[PLUGIN_TOTAL] = {
	"udf", "ranker", "index_token_filter", "query_token_filter" };

// Names are lower-cased on construction, so that comparing and hashing ignore case. The type is
// part of the key: a ranker and a function may share a name.
struct PluginKey_t
{
	PluginType_e m_eType = PLUGIN_TOTAL;
	CVexString m_sName;

	PluginKey_t () = default;
	PluginKey_t ( PluginType_e eType, const char * sName ) : m_eType ( eType ), m_sName ( sName )
	{
		m_sName.ToLower ();
	}
	bool operator== ( const PluginKey_t & rhs ) const { return m_eType == rhs.m_eType && m_sName == rhs.m_sName; }

	// The checksum of the type is the start value for that of the name, so equal names of
	// different types usually get different hashes.
	static uint32_t Hash ( const PluginKey_t & tKey )
	{
		return vexCRC32 (
			tKey.m_sName.scstr (), tKey.m_sName.Length (), vexCRC32 ( &tKey.m_eType, sizeof ( uint32_t ) ) );
	}
};

static CVexString g_sPluginDir;
static bool g_bPluginsEnabled = false;
// Atomic because vexPluginGetChanges() reads it without the mutex.
static std::atomic<int64_t> g_iPluginChanges{ 0 };
static CVexMutex g_tPluginMutex; ///< guards what follows
// Each hash holds one reference on each of its values. Users can outlive the registry: at exit nothing is closed.
static auto & g_hPluginLibs = *new CVexOrderedHash<PluginLib_c *, CVexString, CVexStrHashFunc, 256>;
static auto & g_hPlugins = *new CVexOrderedHash<PluginDesc_c *, PluginKey_t, PluginKey_t, 256>;

// Sets the folder and the flag without the mutex, and other functions read the flag before they
// lock. It therefore has to be called before threads use plugins. A null or empty folder leaves
// plugins off.
void vexPluginInit ( const char * sDir )
{
	if ( !sDir || !*sDir )
		return;
	g_sPluginDir = sDir;
	g_bPluginsEnabled = true;
}

PluginType_e vexPluginGetType ( const CVexString & sType )
{
	// functions are created by a statement of their own
	for ( uint32_t i = PLUGIN_RANKER; i < PLUGIN_TOTAL; i++ )
		if ( sType == g_dPluginTypes[i] )
			return PluginType_e ( i );
	// Tells the caller that the type is unknown; "udf" ends up here too.
	return PLUGIN_TOTAL;
}

// On success there are either no parts or exactly three, so callers may read the third without
// checking for options.
bool vexPluginParseSpec ( const CVexString & sSpec, vex::Vector_T<CVexString> & dParts, CVexString & sError )
{
	dParts.Reset ();
	vexSplit ( dParts, sSpec.cstr (), ":" );
	switch ( dParts.GetLength () )
	{
	case 0:
	case 3: return true;
	case 1: return vexFail ( sError, "filter name required in spec string; example: \"plugins.so:myfilter\"" );
	case 2: dParts.Add ( "" ); return true;
	default:
		return vexFail ( sError, "too many parts in spec string; must be in \"plugins.so:myfilter:options\" format" );
	}
}

static PluginDesc_c * CreatePlugin ( PluginLib_c * pLib, PluginType_e eType, EVexAttr eRetType )
{
	switch ( eType )
	{
	case PLUGIN_FUNCTION: return new PluginUDF_c ( pLib, eRetType );
	case PLUGIN_RANKER: return new PluginRanker_c ( pLib );
	case PLUGIN_INDEX_TOKEN_FILTER: return new PluginTokenFilter_c ( pLib );
	case PLUGIN_QUERY_TOKEN_FILTER: return new PluginQueryTokenFilter_c ( pLib );
	default: return nullptr;
	}
}

// Takes over the caller's reference on pDesc but only borrows pLib. Add() fails for a library that
// is already there, so the registry takes its one reference with the first plugin. The key must be
// free, and the mutex held.
static void Register ( const PluginKey_t & tKey, PluginDesc_c * pDesc, PluginLib_c * pLib )
{
	if ( g_hPluginLibs.Add ( pLib, pLib->GetName () ) )
		pLib->AddRef ();
	g_hPlugins.Add ( pDesc, tKey );
	pLib->m_iPlugins++;
}

// The result is borrowed: it is good only under the mutex unless the caller adds a reference.
static PluginDesc_c * Find ( const PluginKey_t & tKey )
{
	PluginDesc_c ** ppDesc = g_hPlugins ( tKey );
	return ppDesc ? *ppDesc : nullptr;
}

/// Under the mutex.
static bool Create ( const char * sLib, PluginType_e eType, const char * sName, EVexAttr eRetType, CVexString & sError )
{
	if ( !g_bPluginsEnabled )
		return vexFail ( sError, "plugin support disabled (requires a valid plugin_dir)" );
	// A name without delimiters can only mean a file directly in the plugin folder.
	if ( strpbrk ( sLib, "/\\" ) )
		return vexFail ( sError, "restricted character (path delimiter) in a library file name" );
	// The type is part of the loop condition, so other plugins skip the loop. Not each mode has a
	// name, hence the test for null.
	for ( int i = 0; eType == PLUGIN_RANKER && i < VEX_RANK_TOTAL; i++ )
	{
		const char * sReserved = vexGetRankerName ( EVexRankMode ( i ) );
		if ( sReserved && !strcasecmp ( sName, sReserved ) )
			return vexFail ( sError, "%s is a reserved ranker name", sReserved );
	}

	PluginKey_t tKey ( eType, sName );
	if ( Find ( tKey ) )
		return vexFail ( sError, "plugin '%s' already exists", tKey.m_sName.scstr () );

	CVexString sLibKey ( sLib );
	sLibKey.ToLower ();
	PluginLib_c ** ppLib = g_hPluginLibs ( sLibKey );
	// A reference beside the registry's. If a later step fails, a library loaded just now is
	// closed again, while one that was registered before stays open.
	auto pLib = CVexRefcountedPtr<PluginLib_c>::Share ( ppLib ? *ppLib : nullptr );
	if ( !pLib )
		pLib = LoadPluginLibrary ( g_sPluginDir, sLib, sError, false );
	if ( !pLib )
		return false;

	CVexRefcountedPtr<PluginDesc_c> pDesc ( CreatePlugin ( pLib.Ptr (), eType, eRetType ) );
	if ( !pDesc )
		return vexFail ( sError, "INTERNAL ERROR: unknown plugin type %d in CreatePlugin()", int ( eType ) );
	CVexString sSymbolError;
	if ( !PluginLoadSymbols ( *pDesc, tKey.m_sName.scstr (), sSymbolError ) )
		return vexFail ( sError, "%s in %s", sSymbolError.cstr (), sLib );
	// The plugin's reference passes to the registry. Registering comes last, so a plugin with
	// missing symbols is never visible to others.
	Register ( tKey, pDesc.Leak (), pLib.Ptr () );
	return true;
}

bool vexPluginCreate (
	const char * sLib, PluginType_e eType, const char * sName, EVexAttr eUDFRetType, CVexString & sError )
{
	CVexScopedLock<CVexMutex> tLock ( g_tPluginMutex );
	return Create ( sLib, eType, sName, eUDFRetType, sError );
}

// Gives the plugin of that name, creating it at first use. One that exists must come from the same
// library, compared without case.
PluginDesc_c * vexPluginAcquire ( const char * sLib, PluginType_e eType, const char * sName, CVexString & sError )
{
	// one lock for both steps: two first users at once would each create it
	CVexScopedLock<CVexMutex> tLock ( g_tPluginMutex );
	PluginKey_t tKey ( eType, sName );
	// With plugins off the search is skipped, and Create() below supplies the error text.
	PluginDesc_c * pDesc = g_bPluginsEnabled ? Find ( tKey ) : nullptr;
	if ( pDesc )
	{
		CVexString sLibKey ( sLib );
		sLibKey.ToLower ();
		if ( pDesc->GetLibName () != sLibKey )
		{
			vexFail ( sError, "unable to load plugin '%s' from '%s': it has already been loaded from library '%s'",
				sName, sLibKey.scstr (), pDesc->GetLibName ().cstr () );
			return nullptr;
		}
	}
	else if ( Create ( sLib, eType, sName, VEX_ATTR_NONE, sError ) )
		pDesc = Find ( tKey );
	// Added while the lock is held. After it, another thread could drop the plugin and free it
	// before the reference is counted.
	SafeAddRef ( pDesc );
	return pDesc;
}

PluginDesc_c * vexPluginGet ( PluginType_e eType, const char * sName )
{
	if ( !g_bPluginsEnabled )
		return nullptr;
	CVexScopedLock<CVexMutex> tLock ( g_tPluginMutex );
	PluginDesc_c * pDesc = Find ( PluginKey_t ( eType, sName ) );
	SafeAddRef ( pDesc );
	return pDesc;
}

bool vexPluginExists ( PluginType_e eType, const char * sName )
{
	if ( !g_bPluginsEnabled )
		return false;
	CVexScopedLock<CVexMutex> tLock ( g_tPluginMutex );
	return Find ( PluginKey_t ( eType, sName ) ) != nullptr;
}

bool vexPluginDrop ( PluginType_e eType, const char * sName, CVexString & sError )
{
	CVexScopedLock<CVexMutex> tLock ( g_tPluginMutex );
	PluginKey_t tKey ( eType, sName );
	// Takes over the registry's reference instead of adding one, so the plugin is freed on return
	// unless somebody still uses it.
	CVexRefcountedPtr<PluginDesc_c> pDesc ( Find ( tKey ) );
	if ( !pDesc )
		return vexFail ( sError, "plugin '%s' does not exist", sName );
	g_hPlugins.Delete ( tKey );
	g_iPluginChanges++;
	PluginLib_c ** ppLib = g_hPluginLibs ( pDesc->GetLibName () );
	// With two plugins the first drop leaves a count of 1 and the library stays; the second brings
	// it to 0. Then pLib takes over the registry's reference. The library is not closed yet, as
	// pDesc still holds one.
	if ( ppLib && !--( *ppLib )->m_iPlugins )
	{
		CVexRefcountedPtr<PluginLib_c> pLib ( *ppLib );
		g_hPluginLibs.Delete ( pLib->GetName () );
	}
	return true;
}

// sLib is compared as it stands with lower-cased names: "live.so" finds what was created from
// Live.so. Everything that can fail is done before the registry is touched, so an error leaves the
// old plugins in place.
bool vexPluginReload ( const char * sLib, CVexString & sError )
{
	CVexScopedLock<CVexMutex> tLock ( g_tPluginMutex );
	vex::Vector_T<PluginKey_t> dKeys;
	for ( const auto & tPlugin : g_hPlugins )
		if ( tPlugin.m_tValue->GetLibName () == sLib )
			dKeys.Add ( tPlugin.m_tKey );
	if ( dKeys.IsEmpty () )
		return vexFail ( sError, "no active plugins loaded from %s", sLib );

	// The library must be there, since a registered plugin was found for it. The pointer expects a
	// reference of its own, which the next line adds.
	CVexRefcountedPtr<PluginLib_c> pOldLib ( *g_hPluginLibs ( sLib ) );
	pOldLib->AddRef (); // beside the registry's
	CVexRefcountedPtr<PluginLib_c> pNewLib (
		LoadPluginLibrary ( g_sPluginDir, pOldLib->GetFileName ().cstr (), sError, true ) );
	if ( !pNewLib )
		return false;

	// Owns the new plugins until they are registered. Returning early frees them and closes the
	// new library.
	vex::Vector_T<CVexRefcountedPtr<PluginDesc_c>> dNew;
	for ( const PluginKey_t & tKey : dKeys )
	{
		// The library does not tell what a function returns, so the type is carried over from the
		// old plugin.
		PluginDesc_c * pDesc = CreatePlugin ( pNewLib.Ptr (), tKey.m_eType, Find ( tKey )->GetUdfRetType () );
		if ( !pDesc )
			vexDie ( "INTERNAL ERROR: unknown plugin type %d in vexPluginReload()", int ( tKey.m_eType ) );
		dNew.Add ( CVexRefcountedPtr<PluginDesc_c> ( pDesc ) );
		CVexString sSymbolError;
		if ( !PluginLoadSymbols ( *pDesc, tKey.m_sName.scstr (), sSymbolError ) )
			return vexFail ( sError, "failed to import plugin %s: %s", tKey.m_sName.scstr (), sSymbolError.cstr () );
	}

	// users of the old plugins keep the old library open
	for ( const PluginKey_t & tKey : dKeys )
	{
		// Gives back the registry's reference, which deleting the entry does not do. tKey is a
		// copy and stays valid when the object goes.
		Find ( tKey )->Release ();
		g_hPlugins.Delete ( tKey );
	}
	pOldLib->m_iPlugins = 0;
	// The old library has to go before Register() runs: the new one has the same key, and adding
	// it would fail while the old entry is there.
	g_hPluginLibs.Delete ( pOldLib->GetName () );
	pOldLib->Release ();
	for ( int64_t i = 0; i < dKeys.GetLength (); i++ )
		Register ( dKeys[i], dNew[i].Leak (), pNewLib.Ptr () );
	// One reload counts as one change, however many plugins it replaced.
	g_iPluginChanges++;
	vexLogDebug ( "reloaded %d plugins", int ( dKeys.GetLength () ) );
	return true;
}

int64_t vexPluginGetChanges ()
{
	return g_iPluginChanges;
}

// The words serve both the list and the saved CREATE FUNCTION statements, so they have to be type
// names which that statement understands.
static const char * UdfReturnType ( EVexAttr eType )
{
	switch ( eType )
	{
	case VEX_ATTR_INTEGER: return "INT";
	case VEX_ATTR_FLOAT: return "FLOAT";
	case VEX_ATTR_BIGINT: return "BIGINT";
	case VEX_ATTR_STRINGPTR: return "STRING";
	default: return "???";
	}
}

// Adds to dResult without clearing it. With plugins off it is left as it was.
void vexPluginList ( vex::Vector_T<PluginInfo_t> & dResult )
{
	if ( !g_bPluginsEnabled )
		return;
	CVexScopedLock<CVexMutex> tLock ( g_tPluginMutex );
	for ( const auto & tPlugin : g_hPlugins )
	{
		const PluginDesc_c & tDesc = *tPlugin.m_tValue;
		bool bFunction = tPlugin.m_tKey.m_eType == PLUGIN_FUNCTION;
		// One reference is the registry's own and is taken off. Users release theirs without the
		// mutex, so the number may be outdated as soon as it is read.
		dResult.Add ( { tPlugin.m_tKey.m_eType, tPlugin.m_tKey.m_sName, tDesc.GetLibName (),
			int ( tDesc.GetRefcount () ) - 1, bFunction ? UdfReturnType ( tDesc.GetUdfRetType () ) : "" } );
	}
}

void vexPluginSaveState ( CVexWriter & tWriter )
{
	CVexScopedLock<CVexMutex> tLock ( g_tPluginMutex );
	for ( const auto & tPlugin : g_hPlugins )
	{
		// the file's own name: another case is another file
		const char * sName = tPlugin.m_tKey.m_sName.scstr ();
		const char * sLib = tPlugin.m_tValue->GetLib ().GetFileName ().cstr ();
		// Only functions have a return type, so they get a statement of their own. A ranker r from
		// x.so becomes CREATE PLUGIN r TYPE 'ranker' SONAME 'x.so'.
		CVexString sStatement = tPlugin.m_tKey.m_eType == PLUGIN_FUNCTION
									? vexFormat ( "CREATE FUNCTION %s RETURNS %s SONAME '%s';\n", sName,
										  UdfReturnType ( tPlugin.m_tValue->GetUdfRetType () ), sLib )
									: vexFormat ( "CREATE PLUGIN %s TYPE '%s' SONAME '%s';\n", sName,
										  g_dPluginTypes[tPlugin.m_tKey.m_eType], sLib );
		tWriter.PutBytes ( sStatement.cstr (), sStatement.Length () );
	}
}
