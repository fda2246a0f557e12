// What the command line and the "indexer" section set for the whole run.

#pragma once

#include "base/config_value.h"
#include "base/vector.h"

struct ToolSettings_t
{
	int m_iMemLimit = 128 * 1024 * 1024;
	int m_iWriteBuffer = 1024 * 1024;

	bool m_bQuiet = false;
	bool m_bProgress = true;

	bool m_bRotate = false;
	bool m_bRotateEach = false; ///< signal the server after each index
	bool m_bSendHUP = true;

	const char * m_sBuildStops = nullptr; ///< build no index, but write the most frequent words to this file
	int m_iTopStops = 100;
	bool m_bBuildFreqs = false;

	bool m_bKeepAttrs = false;
	CVexString m_sKeepAttrsPath; ///< empty for the index's own path
	vex::Vector_T<CVexString> m_dKeepAttrs;
};

extern ToolSettings_t g_tTool;

/// Applies the "indexer" section; dies of a wrong value.
void ConfigureTool ( const CVexConfigSection & hIndexer );
