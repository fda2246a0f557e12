// Reads documents from an XML stream, the output of a command. The XML parser is loaded at the connection.

#pragma once

#include "base/config_value.h"

#include <cstdio>

class CVexSource;

/// Takes over the pipe, also on failure. Texts longer than iMaxFieldLen are cut. The caller owns the source.
CVexSource * vexCreateSourceXmlpipe2 (
	const CVexConfigSection & hSource, FILE * pPipe, const char * sName, int iMaxFieldLen, CVexString & sError );
