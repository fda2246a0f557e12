#include "source/pgsql_source.h"

#include "source/client_library.h"

#include <libpq-fe.h>
#include <string>

namespace
{
struct Postgres_t
{
	decltype ( &PQgetvalue ) getvalue;
	decltype ( &PQgetlength ) getlength;
	decltype ( &PQclear ) clear;
	decltype ( &PQsetdbLogin ) setdbLogin;
	decltype ( &PQstatus ) status;
	decltype ( &PQsetClientEncoding ) setClientEncoding;
	decltype ( &PQexec ) exec;
	decltype ( &PQresultStatus ) resultStatus;
	decltype ( &PQntuples ) ntuples;
	decltype ( &PQfname ) fname;
	decltype ( &PQnfields ) nfields;
	decltype ( &PQfinish ) finish;
	decltype ( &PQerrorMessage ) errorMessage;
};
Postgres_t g_tPostgres;

bool InitDynamicPosgresql ()
{
	static CVexDynamicLibrary tLibrary ( "libpq.so.5" );
	return LoadFunctions ( tLibrary, g_tPostgres,
		{ "PQgetvalue", "PQgetlength", "PQclear", "PQsetdbLogin", "PQstatus", "PQsetClientEncoding", "PQexec",
			"PQresultStatus", "PQntuples", "PQfname", "PQnfields", "PQfinish", "PQerrorMessage" } );
}

class CVexSource_PgSQL final : public CVexSource_SQL
{
public:
	CVexSource_PgSQL ( const CVexSourceParams_PgSQL & tParams, const char * sName );
	~CVexSource_PgSQL () override { SqlDisconnect (); }

	bool IterateStart ( CVexString & sError ) override;

private:
	PGresult * m_pPgResult = nullptr;
	PGconn * m_tPgDriver = nullptr;
	CVexString m_sError; ///< of a connection that is gone
	int m_iPgRows = 0;
	int m_iPgRow = -1;
	CVexString m_sPgClientEncoding;
	vex::Vector_T<bool> m_dIsColumnBool; ///< of the main query
	bool m_bMainQuery = false;
	bool m_bCheckedEncoding = false;

	void CheckEncoding ();
	uint8_t ** NextDocument ( CVexString & sError ) override;

	bool SqlConnect () override;
	void SqlDisconnect () override;
	bool SqlQuery ( const char * sQuery ) override;
	void SqlDismissResult () override;
	bool SqlIsError () override { return m_iPgRow < m_iPgRows; }
	const char * SqlError () override;
	int SqlNumFields () override { return m_pPgResult ? g_tPostgres.nfields ( m_pPgResult ) : -1; }
	const char * SqlFieldName ( int iColumn ) override
	{
		return m_pPgResult ? g_tPostgres.fname ( m_pPgResult, iColumn ) : nullptr;
	}
	bool SqlFetchRow () override { return m_pPgResult && ++m_iPgRow < m_iPgRows; }
	const char * SqlColumn ( int iColumn ) override;
	int SqlColumnLength ( int iColumn ) override
	{
		return m_pPgResult ? g_tPostgres.getlength ( m_pPgResult, m_iPgRow, iColumn ) : 0;
	}
};

CVexSource_PgSQL::CVexSource_PgSQL ( const CVexSourceParams_PgSQL & tParams, const char * sName )
	: CVexSource_SQL ( sName ), m_sPgClientEncoding ( tParams.m_sClientEncoding )
{
	Setup ( tParams, "pgsql" );
}

bool CVexSource_PgSQL::IterateStart ( CVexString & sError )
{
	if ( !CVexSource_SQL::IterateStart ( sError ) )
		return false;
	m_dIsColumnBool.Resize ( SqlNumFields () );
	m_dIsColumnBool.Fill ( false );
	for ( int i = 0; i < m_tSchema.GetAttrsCount (); i++ )
		if ( m_tSchema.GetAttr ( i ).m_eAttrType == VEX_ATTR_BOOL )
			m_dIsColumnBool[m_tSchema.GetAttr ( i ).m_iIndex] = true;
	// not before: queries that ran first may have changed it
	if ( !std::exchange ( m_bCheckedEncoding, true ) )
		CheckEncoding ();
	return true;
}

uint8_t ** CVexSource_PgSQL::NextDocument ( CVexString & sError )
{
	m_bMainQuery = true;
	uint8_t ** dFields = CVexSource_SQL::NextDocument ( sError );
	m_bMainQuery = false;
	return dFields;
}

bool CVexSource_PgSQL::SqlConnect ()
{
	if ( !InitDynamicPosgresql () )
	{
		if ( m_tParams.m_bPrintQueries )
			printf ( "SQL-CONNECT: FAIL (NO POSGRES CLIENT LIB, tried libpq.so.5)\n" );
		return false;
	}
	m_tPgDriver = g_tPostgres.setdbLogin ( m_tParams.m_sHost.scstr (), std::to_string ( m_tParams.m_iPort ).c_str (),
		nullptr, nullptr, m_tParams.m_sDB.scstr (), m_tParams.m_sUser.scstr (), m_tParams.m_sPass.scstr () );
	const bool bOk = g_tPostgres.status ( m_tPgDriver ) != CONNECTION_BAD &&
					 ( m_sPgClientEncoding.IsEmpty () ||
						 g_tPostgres.setClientEncoding ( m_tPgDriver, m_sPgClientEncoding.cstr () ) != -1 );
	if ( m_tParams.m_bPrintQueries )
		printf ( bOk ? "SQL-CONNECT: ok\n" : "SQL-CONNECT: FAIL\n" );
	if ( bOk )
		return true;
	// the text goes with the connection
	m_sError = g_tPostgres.errorMessage ( m_tPgDriver );
	g_tPostgres.finish ( std::exchange ( m_tPgDriver, nullptr ) );
	return false;
}

/// Words are read as UTF-8. Texts are not converted unasked, for some databases hold UTF-8 under a wrong label.
void CVexSource_PgSQL::CheckEncoding ()
{
	PGresult * pResult = g_tPostgres.exec ( m_tPgDriver, "SHOW client_encoding" );
	if ( g_tPostgres.resultStatus ( pResult ) == PGRES_TUPLES_OK && g_tPostgres.ntuples ( pResult ) == 1 )
	{
		const std::string_view sEncoding = g_tPostgres.getvalue ( pResult, 0, 0 );
		const bool bWarns = m_sPgClientEncoding.IsEmpty () && sEncoding != "UTF8" && sEncoding != "SQL_ASCII";
		m_bKnownEncoding = bWarns || sEncoding == "UTF8";
		if ( bWarns )
			vexWarn (
				"source '%s': the database sends texts in %s, but they are read as UTF-8; set sql_client_encoding "
				"to UTF8 to convert them, or to %s to read them as they are",
				GetName (), sEncoding.data (), sEncoding.data () );
	}
	g_tPostgres.clear ( pResult );
}

void CVexSource_PgSQL::SqlDisconnect ()
{
	if ( !m_tPgDriver )
		return;
	if ( m_tParams.m_bPrintQueries )
		printf ( "SQL-DISCONNECT\n" );
	SqlDismissResult ();
	g_tPostgres.finish ( std::exchange ( m_tPgDriver, nullptr ) );
}

bool CVexSource_PgSQL::SqlQuery ( const char * sQuery )
{
	SqlDismissResult ();
	m_pPgResult = g_tPostgres.exec ( m_tPgDriver, sQuery );
	const ExecStatusType eStatus = g_tPostgres.resultStatus ( m_pPgResult );
	const bool bOk = eStatus == PGRES_COMMAND_OK || eStatus == PGRES_TUPLES_OK;
	if ( m_tParams.m_bPrintQueries )
		printf ( "SQL-QUERY: %s: %s\n", sQuery, bOk ? "ok" : "FAIL" );
	if ( bOk )
		m_iPgRows = g_tPostgres.ntuples ( m_pPgResult );
	return bOk;
}

void CVexSource_PgSQL::SqlDismissResult ()
{
	if ( m_pPgResult )
		g_tPostgres.clear ( std::exchange ( m_pPgResult, nullptr ) );
	m_iPgRows = 0;
	m_iPgRow = -1;
}

const char * CVexSource_PgSQL::SqlError ()
{
	if ( !g_tPostgres.errorMessage )
		return "PgSQL source wasn't initialized. Wrong name in dlopen?";
	return m_tPgDriver ? g_tPostgres.errorMessage ( m_tPgDriver ) : m_sError.scstr ();
}

/// A boolean arrives as "t" or "f".
const char * CVexSource_PgSQL::SqlColumn ( int iColumn )
{
	if ( !m_pPgResult )
		return nullptr;
	const char * sValue = g_tPostgres.getvalue ( m_pPgResult, m_iPgRow, iColumn );
	const bool bBool = m_bMainQuery && m_dIsColumnBool[iColumn];
	return bBool && !strcmp ( sValue, "t" ) ? "1" : sValue;
}
} // namespace

CVexSource * vexCreateSourcePgSQL ( const CVexSourceParams_PgSQL & tParams, const char * sName )
{
	return new CVexSource_PgSQL ( tParams, sName );
}
