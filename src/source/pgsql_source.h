// Reads documents from a PostgreSQL server. The client library is loaded at the first connection.

#pragma once

#include "source/sql_source.h"

struct CVexSourceParams_PgSQL : CVexSourceParams_SQL
{
	CVexString m_sClientEncoding; ///< empty for the server's default

	CVexSourceParams_PgSQL () { m_iPort = 5432; }
};

/// The caller owns the source.
CVexSource * vexCreateSourcePgSQL ( const CVexSourceParams_PgSQL & tParams, const char * sName );
