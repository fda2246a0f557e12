// Writes the rows of the main query as SQL statements, to look into what was indexed.

#include "source/sql_source.h"

#include <ctime>
#include <string>

// Null and empty both become ''. The text it's is written as 'it\'s'.
static void DumpSqlValue ( FILE * pDump, const char * sValue )
{
	std::string sQuoted = "'";
	for ( ; sValue && *sValue; sValue++ )
	{
		if ( strchr ( "\t'\\", *sValue ) )
			sQuoted += '\\';
		sQuoted += *sValue;
	}
	fprintf ( pDump, "%s'", sQuoted.c_str () );
}

void CVexSource_SQL::DumpHeader ()
{
	FILE * pDump = m_pDumpRows;
	const time_t tNow = time ( nullptr );
	char sNow[32];
	// ctime_r ends its text with a line break, so the last # starts a line of its own. It needs at
	// least 26 bytes in sNow.
	fprintf ( pDump, "#\n# === source %s ts %d\n# %s#\n", GetName (), int ( tNow ), ctime_r ( &tNow, sNow ) );
	for ( int i = 0; i < m_tSchema.GetFieldsCount (); i++ )
		fprintf ( pDump, "# field %d: %s\n", i, m_tSchema.GetField ( i ).m_sName.cstr () );
	for ( int i = 0; i < m_tSchema.GetAttrsCount (); i++ )
	{
		const CVexColumnInfo & tAttr = m_tSchema.GetAttr ( i );
		fprintf ( pDump, "# %s = %s # attr %d\n", vexTypeDirective ( tAttr.m_eAttrType ), tAttr.m_sName.cstr (), i );
	}
	fprintf ( pDump, "#\n\nDROP TABLE IF EXISTS rows_%s;\nCREATE TABLE rows_%s (\n  id VARCHAR(32) NOT NULL,\n",
		GetName (), GetName () );
	// Column 0 is the id, declared above under a fixed name whatever the query calls it.
	for ( int i = 1; i < m_iSqlFields; i++ )
		fprintf ( pDump, "  %s VARCHAR(4096) NOT NULL,\n", SqlFieldName ( i ) );
	// Stands last, so that every column line before it can end with a comma.
	fprintf ( pDump, "  KEY(id) );\n\n" );
}

// Writes the columns in the order of DumpHeader's table, with the id first, as the statement names
// no columns.
void CVexSource_SQL::DumpRow ()
{
	fprintf ( m_pDumpRows, "INSERT INTO rows_%s VALUES (", GetName () );
	for ( int i = 0; i < m_iSqlFields; i++ )
	{
		if ( i )
			fputs ( ", ", m_pDumpRows );
		DumpSqlValue ( m_pDumpRows, SqlColumn ( i ) );
	}
	fputs ( ");\n", m_pDumpRows );
}
