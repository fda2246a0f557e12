// Reads documents through ODBC. The driver manager is loaded at the first connection.

#pragma once

#include "source/sql_source.h"

struct CVexSourceParams_ODBC : CVexSourceParams_SQL
{
	CVexString m_sOdbcDSN;	  ///< the connection string
	CVexString m_sColBuffers; ///< buffer sizes of columns: "text=1M, title=100K"
	bool m_bWinAuth = false;  ///< MS SQL: log in as the user of the system
};

/// Null with an error text when the column buffers can't be parsed. The caller owns the source.
CVexSource * vexCreateSourceODBC ( const CVexSourceParams_ODBC & tParams, const char * sName, CVexString & sError );
/// Finds an installed driver for MS SQL and makes the connection string, unless one is given.
CVexSource * vexCreateSourceMSSQL ( const CVexSourceParams_ODBC & tParams, const char * sName, CVexString & sError );
