/*
 * Reads process-wide settings out of the configuration into globals, and refuses configurations
 * that cannot work. The common section drives the lemmatizer folder, the JSON options and the
 * plugins; a separate check walks the indexes for shared paths. Wrong values end the process
 * instead of being returned as errors.
 */
#include "text/common_settings.h"

#include "base/log.h"
#include "base/plugin_host.h"
#include "base/utf8_text.h"
#include "text/field_filter.h"

static const char * const SHARED_FOLDER = "/usr/share/orvendel";
CVexString g_sLemmatizerBase ( SHARED_FOLDER );
bool g_bJsonStrict = false;
bool g_bJsonAutoconvNumbers = false;
bool g_bJsonKeynamesToLowercase = false;

CVexString vexGetSharedStopwords ( CVexString sFile )
{
	// Works on the by-value copy, so the caller's string keeps its folder.
	StripPath ( sFile );
	return vexFormat ( "%s/stopwords/%s", SHARED_FOLDER, sFile.scstr () );
}

void vexSetJsonOptions ( bool bStrict, bool bAutoconvNumbers, bool bKeynamesToLowercase )
{
	g_bJsonStrict = bStrict;
	g_bJsonAutoconvNumbers = bAutoconvNumbers;
	g_bJsonKeynamesToLowercase = bKeynamesToLowercase;
}

void vexConfigureJson ( const CVexConfigSection & hSection )
{
	// Without the key, wrong JSON texts are ignored, the same as with ignore_attr.
	bool bStrict = false;
	if ( hSection.Exists ( "on_json_attr_error" ) )
	{
		CVexString sValue ( hSection.GetStr ( "on_json_attr_error" ) );
		bStrict = sValue == "fail_index";
		if ( !bStrict && sValue != "ignore_attr" )
			vexDie ( "unknown on_json_attr_error value (must be one of ignore_attr, fail_index)" );
	}
	// Presence alone switches this on, because lowercase is the one value accepted.
	bool bLowercase = hSection.Exists ( "json_autoconv_keynames" );
	if ( bLowercase && CVexString ( hSection.GetStr ( "json_autoconv_keynames" ) ) != "lowercase" )
		vexDie ( "unknown json_autoconv_keynames value (must be 'lowercase')" );
	vexSetJsonOptions ( bStrict, hSection.GetInt ( "json_autoconv_numbers" ) != 0, bLowercase );
}

void vexConfigureCommon ( const CVexConfig & hConf )
{
	// Without a common section the globals keep their initial values and the plugins are not
	// initialised from here.
	const CVexConfigSection * pCommon = vexGetSection ( hConf, "common" );
	if ( !pCommon )
		return;

	g_sLemmatizerBase = pCommon->GetStr ( "lemmatizer_base" );
	vexConfigureRLP ( *pCommon );

	vexConfigureJson ( *pCommon );
	vexPluginInit ( pCommon->GetStr ( "plugin_dir" ) );
}

void vexCheckDuplicatePaths ( const CVexConfig & hConf )
{
	const CVexConfigType * pIndexes = hConf ( "index" );
	if ( !pIndexes )
		return;
	// Maps a path to the first index that has it. Add fails on a known path, and the lookup then
	// names that earlier index in the message. Indexes without a path are skipped.
	VexStrHash_T<CVexString> hPaths;
	for ( const auto & tIndex : *pIndexes )
	{
		const CVexVariant * pPath = tIndex.m_tValue ( "path" );
		if ( pPath && !hPaths.Add ( tIndex.m_tKey, pPath->m_sValue ) )
			vexDie ( "duplicate paths: index '%s' has the same path as '%s'.\n", tIndex.m_tKey.scstr (),
				hPaths ( pPath->m_sValue )->scstr () );
	}
}
