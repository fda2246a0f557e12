// What every data source of a run keeps to.

#pragma once

#include "source/document_source.h"

struct SourceLimits_t
{
	int m_iMaxXmlpipe2Field = 2 * 1024 * 1024;
	int m_iMaxFileFieldBuffer = 8 * 1024 * 1024;
	EVexFileFieldError m_eOnFileFieldError = VEX_FILE_FIELD_IGNORE;
	bool m_bPrintQueries = false;
};

inline SourceLimits_t g_tSourceLimits;
