/*
 * Opens shared libraries and connects their exported functions to plugin objects.
 * LoadPluginLibrary() opens a file and checks its version; PluginLoadSymbols() then asks a plugin
 * for its list of symbols, looks each one up and stores it through a setter. A plugin object holds
 * a reference on its library, and the library is closed with its last reference. Nothing here
 * locks: the registry calls the loading functions under its mutex.
 */
#include "base/plugin_library.h"

#include "base/file.h"
#include "base/format.h"
#include "base/log.h"
#include "base/random.h"
#include "base/utf8_text.h"

#include <cerrno>
#include <cstring>
#include <dlfcn.h>

/// Of the interface that libraries are compiled against.
static constexpr int MIN_LIBRARY_VERSION = 9;

// Takes over the handle. The name is kept twice: as given, to find the file again, and in lower
// case as the key.
PluginLib_c::PluginLib_c ( void * pHandle, const char * sName )
	: m_pHandle ( pHandle ), m_sFileName ( sName ), m_sName ( sName )
{
	m_sName.ToLower ();
}

// After this no function pointer taken from the library may be called, which is why plugin objects
// hold references on it.
PluginLib_c::~PluginLib_c ()
{
	int iResult = dlclose ( m_pHandle );
	vexLogDebug ( "dlclose(%s)=%d", m_sName.cstr (), iResult );
}

PluginDesc_c::PluginDesc_c ( PluginLib_c * pLib ) : m_pLib ( CVexRefcountedPtr<PluginLib_c>::Share ( pLib ) ) {}
PluginDesc_c::~PluginDesc_c () = default;

const CVexString & PluginDesc_c::GetLibName () const
{
	return m_pLib->GetName ();
}

// The setter refers to a member of the plugin object, so the list must not outlive that object. A
// symbol that is not found arrives as null and is stored as such.
template <typename FN> static PluginDesc_c::Symbol_t Optional ( const char * sSuffix, FN & fnEntry )
{
	return { sSuffix, false, [&fnEntry] ( void * pSymbol ) { fnEntry = reinterpret_cast<FN> ( pSymbol ); } };
}

template <typename FN> static PluginDesc_c::Symbol_t Required ( const char * sSuffix, FN & fnEntry )
{
	PluginDesc_c::Symbol_t tSymbol = Optional ( sSuffix, fnEntry );
	tSymbol.m_bRequired = true;
	return tSymbol;
}

vex::Vector_T<PluginDesc_c::Symbol_t> PluginUDF_c::GetSymbols ()
{
	// The empty suffix stands for the function that bears the plugin's own name.
	return { Optional ( "init", m_fnInit ), Required ( "", m_fnFunc ), Optional ( "deinit", m_fnDeinit ) };
}

vex::Vector_T<PluginDesc_c::Symbol_t> PluginRanker_c::GetSymbols ()
{
	return { Optional ( "init", m_fnInit ), Optional ( "update", m_fnUpdate ), Required ( "finalize", m_fnFinalize ),
		Optional ( "deinit", m_fnDeinit ) };
}

vex::Vector_T<PluginDesc_c::Symbol_t> PluginTokenFilter_c::GetSymbols ()
{
	return { Optional ( "init", m_fnInit ), Optional ( "begin_document", m_fnBeginDocument ),
		Optional ( "begin_field", m_fnBeginField ), Required ( "push_token", m_fnPushToken ),
		Optional ( "get_extra_token", m_fnGetExtraToken ), Optional ( "end_field", m_fnEndField ),
		Optional ( "deinit", m_fnDeinit ) };
}

vex::Vector_T<PluginDesc_c::Symbol_t> PluginQueryTokenFilter_c::GetSymbols ()
{
	// None of these is required, so a library with nothing but a valid version function is
	// accepted, and users have to check each entry for null.
	return { Optional ( "init", m_fnInit ), Optional ( "pre_morph", m_fnPreMorph ),
		Optional ( "post_morph", m_fnPostMorph ), Optional ( "push_token", m_fnPushToken ),
		Optional ( "deinit", m_fnDeinit ) };
}

// After a failure the entries before the missing one are already set, so the caller has to throw
// the object away. Symbols are looked up with sName as given; the registry passes lower-cased
// names.
bool PluginLoadSymbols ( PluginDesc_c & tDesc, const char * sName, CVexString & sError )
{
	for ( const PluginDesc_c::Symbol_t & tSymbol : tDesc.GetSymbols () )
	{
		// "trim" and "push_token" give trim_push_token, while "f" with an empty suffix stays f.
		// Both formats take the same two arguments.
		CVexString sSymbol = vexFormat ( *tSymbol.m_sSuffix ? "%s_%s" : "%s%s", sName, tSymbol.m_sSuffix );
		void * pSymbol = dlsym ( tDesc.GetLib ().GetHandle (), sSymbol.cstr () );
		if ( !pSymbol && tSymbol.m_bRequired )
			return vexFail ( sError, "symbol %s() not found", sSymbol.cstr () );
		tSymbol.m_fnSet ( pSymbol );
	}
	return true;
}

static bool Rename ( const CVexString & sFrom, const CVexString & sTo, CVexString & sError )
{
	if ( !vex::rename ( sFrom.cstr (), sTo.cstr () ) )
		return true;
	return vexFail ( sError, "failed to rename file (src=%s, dst=%s, errno=%d, error=%s)", sFrom.cstr (), sTo.cstr (),
		errno, strerrorm ( errno ) );
}

// The caller owns one reference on the result. On failure it is null and sError is set.
PluginLib_c * LoadPluginLibrary ( const CVexString & sDir, const char * sLib, CVexString & sError, bool bReload )
{
	CVexString sPath = vexFormat ( "%s/%s", sDir.cstr (), sLib );
	CVexString sLoaded = sPath;
	if ( bReload )
	{
		sLoaded = vexFormat ( "%s/%s.%u", sDir.cstr (), sLib, vexRand () );
		if ( !Rename ( sPath, sLoaded, sError ) )
			return nullptr;
	}

	// With RTLD_LAZY, functions that the library itself lacks are noticed when they are first
	// called, not here.
	void * pHandle = dlopen ( sLoaded.cstr (), RTLD_LAZY );
	if ( !pHandle )
	{
		const char * sReason = dlerror ();
		vexFail ( sError, "dlopen() failed: %s", sReason ? sReason : "(null)" );
	}
	else
		vexLogDebug ( "dlopen(%s)=%p", sLoaded.cstr (), pHandle );
	CVexString sRenameError;
	// The file gets its name back even when it could not be opened; otherwise the next attempt
	// would not find it. The separate text keeps the reason from dlopen() unless this renaming
	// fails as well.
	if ( bReload && !Rename ( sLoaded, sPath, sRenameError ) )
	{
		sError = sRenameError;
		if ( pHandle )
			dlclose ( pHandle );
		return nullptr;
	}
	if ( !pHandle )
		return nullptr;

	// From here on pLib owns the handle, so a failed version check closes the library on return.
	CVexRefcountedPtr<PluginLib_c> pLib ( new PluginLib_c ( pHandle, sLib ) );
	// For "my.filters.so" this is "my", and the function looked up is my_ver().
	CVexString sBase ( std::string_view ( sLib, strcspn ( sLib, "." ) ) );
	auto fnVersion =
		reinterpret_cast<int ( * ) ()> ( dlsym ( pHandle, vexFormat ( "%s_ver", sBase.scstr () ).cstr () ) );
	if ( !fnVersion )
		vexFail ( sError, "symbol '%s_ver' not found in '%s': update your UDF implementation", sBase.scstr (), sLib );
	else if ( fnVersion () < MIN_LIBRARY_VERSION )
		vexFail (
			sError, "library '%s' was compiled using an older version of vexlorudf; it needs to be recompiled", sLib );
	else
		return pLib.Leak ();
	return nullptr;
}
