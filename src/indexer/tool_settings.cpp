/*
 * Hands the settings of one configuration section to those who use them: some are stored in
 * g_tTool and g_tSourceLimits, others are passed on by calls for JSON, throttling and the
 * lemmatizer's cache. The stored sizes give their present values as defaults, so what was set
 * before the call stays where the section is silent.
 */
#include "indexer/tool_settings.h"

#include "base/io_throttle.h"
#include "base/log.h"
#include "source/source_limits.h"
#include "text/common_settings.h"
#include "text/morphology/lemmatize_word.h"

#include <algorithm>

ToolSettings_t g_tTool;

static constexpr int MIN_FILE_FIELD_BUFFER = 1024 * 1024;

static void ConfigureFileFieldError ( const CVexConfigSection & hIndexer )
{
	// Without the key the present choice stays. With it, a value other than the three words ends
	// the program.
	if ( !hIndexer.Exists ( "on_file_field_error" ) )
		return;
	CVexString sValue ( hIndexer.GetStr ( "on_file_field_error" ) );
	if ( sValue == "ignore_field" )
		g_tSourceLimits.m_eOnFileFieldError = VEX_FILE_FIELD_IGNORE;
	else if ( sValue == "skip_document" )
		g_tSourceLimits.m_eOnFileFieldError = VEX_FILE_FIELD_SKIP_DOCUMENT;
	else if ( sValue == "fail_index" )
		g_tSourceLimits.m_eOnFileFieldError = VEX_FILE_FIELD_FAIL_INDEX;
	else
		vexDie ( "unknown on_field_field_error value (must be one of ignore_field, skip_document, fail_index)" );
}

void ConfigureTool ( const CVexConfigSection & hIndexer )
{
	g_tTool.m_iMemLimit = hIndexer.GetSize ( "mem_limit", g_tTool.m_iMemLimit );
	g_tSourceLimits.m_iMaxXmlpipe2Field =
		hIndexer.GetSize ( "max_xmlpipe2_field", g_tSourceLimits.m_iMaxXmlpipe2Field );
	g_tTool.m_iWriteBuffer = hIndexer.GetSize ( "write_buffer", g_tTool.m_iWriteBuffer );
	// The minimum applies to the default as well as to a configured value: 65536 becomes 1048576.
	g_tSourceLimits.m_iMaxFileFieldBuffer = std::max (
		hIndexer.GetSize ( "max_file_field_buffer", g_tSourceLimits.m_iMaxFileFieldBuffer ), MIN_FILE_FIELD_BUFFER );
	ConfigureFileFieldError ( hIndexer );
	vexConfigureJson ( hIndexer );
	vexSetThrottling ( hIndexer.GetInt ( "max_iops" ), hIndexer.GetSize ( "max_iosize", 0 ) );
	vexAotSetCacheSize ( hIndexer.GetSize ( "lemmatizer_cache", 262144 ) );
}
