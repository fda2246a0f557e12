/*
 * Reads the rows of SQL queries through an ODBC driver manager that is loaded at run time, behind
 * the Sql...() calls of CVexSource_SQL. Connecting fills the shared table of functions, then makes
 * an environment and a connection; a query adds a statement and binds one buffer a column to it.
 * Each fetch lets the driver write into those buffers, and TakeValue() then makes zero-terminated
 * texts of them, which stay until the next fetch. The bound memory must not move while the
 * statement lives, and handles are freed in reverse order: statement, connection, environment. The
 * variant for MS SQL differs in building its own connection string and reading wide texts.
 */
#include "source/odbc_source.h"

#include "source/client_library.h"
#include "source/odbc_text.h"
#include "source/utf8_repair.h"

#include <cstdlib>
#include <map>
#include <optional>
#include <sql.h>
#include <sqlext.h>
#include <string>

namespace
{
// The names in InitDynamicOdbc() stand in the order of these pointers, and nothing else links the
// two. A new function has to go to the same place in both.
struct Odbc_t
{
	decltype ( &SQLFreeHandle ) FreeHandle;
	decltype ( &SQLDisconnect ) Disconnect;
	decltype ( &SQLCloseCursor ) CloseCursor;
	decltype ( &SQLGetDiagRec ) GetDiagRec;
	decltype ( &SQLSetEnvAttr ) SetEnvAttr;
	decltype ( &SQLAllocHandle ) AllocHandle;
	decltype ( &SQLFetch ) Fetch;
	decltype ( &SQLExecDirect ) ExecDirect;
	decltype ( &SQLNumResultCols ) NumResultCols;
	decltype ( &SQLDescribeCol ) DescribeCol;
	decltype ( &SQLBindCol ) BindCol;
	decltype ( &SQLDrivers ) Drivers;
	decltype ( &SQLDriverConnect ) DriverConnect;
};
// Shared by all ODBC sources. The pointers are null until InitDynamicOdbc() has succeeded, so
// nothing may be called through them before that.
Odbc_t g_tOdbc;

bool InitDynamicOdbc ()
{
	// Static, so that the library object outlives the single source: others may still use the
	// pointers when one disconnects.
	static CVexDynamicLibrary tLibrary ( "libodbc.so.2" );
	return LoadFunctions ( tLibrary, g_tOdbc,
		{ "SQLFreeHandle", "SQLDisconnect", "SQLCloseCursor", "SQLGetDiagRec", "SQLSetEnvAttr", "SQLAllocHandle",
			"SQLFetch", "SQLExecDirect", "SQLNumResultCols", "SQLDescribeCol", "SQLBindCol", "SQLDrivers",
			"SQLDriverConnect" } );
}

// SQL_SUCCESS_WITH_INFO, which also reports a cut text, and SQL_NO_DATA are no failures. Who needs
// to know the end of the rows must compare with SQL_NO_DATA.
bool IsFailure ( SQLRETURN iResult )
{
	return iResult == SQL_ERROR || iResult == SQL_INVALID_HANDLE;
}

/// The buffer for the texts of a column. Drivers tell its size in characters, in digits or, of long texts, some
/// default; and not every database holds its values to it.
int GetBufferSize ( SQLSMALLINT iType, SQLULEN uColumnSize )
{
	static constexpr SQLULEN VALUE = 1024;
	static constexpr SQLULEN TEXT = 64 * 1024;
	static constexpr SQLULEN LONG_TEXT = 1024 * 1024;
	static constexpr SQLULEN LARGEST = 8 * 1024 * 1024;
	SQLULEN uLeast = VALUE;
	switch ( iType )
	{
	case SQL_CHAR:
	case SQL_VARCHAR:
	case SQL_WCHAR:
	// A size of 0 means that the driver can't tell it, so the column is treated like a long text.
	case SQL_WVARCHAR: uLeast = uColumnSize ? TEXT : LONG_TEXT; break;
	case SQL_LONGVARCHAR:
	case SQL_WLONGVARCHAR: uLeast = LONG_TEXT; break;
	default: break;
	}
	// A character takes up to four bytes in UTF-8, and one more is for the final zero. A VARCHAR
	// of 20000 gets 80001 bytes, one of 255 is raised from 1021 to 65536, and a reported size of
	// 4294967295 ends at 8 MiB. Taking the smaller size before multiplying keeps the product from
	// overflowing.
	return int ( std::clamp ( std::min ( uColumnSize, LARGEST ) * 4 + 1, uLeast, LARGEST ) );
}

/// Drivers convert texts to the encoding of the environment that they connect in. The index reads UTF-8, but what
/// starts at night mostly has none.
class Utf8Environment_c
{
public:
	// Changes the variable for the whole process, so an object should live no longer than the call
	// that needs it. LC_ALL goes before the other locale variables.
	Utf8Environment_c ()
	{
		// The text is copied because setenv() may make the pointer from getenv() invalid.
		if ( const char * sBefore = getenv ( NAME ) )
			m_sBefore = sBefore;
		setenv ( NAME, "C.UTF-8", 1 );
	}
	~Utf8Environment_c ()
	{
		if ( m_sBefore )
			setenv ( NAME, m_sBefore->c_str (), 1 );
		else
			unsetenv ( NAME );
	}
	Utf8Environment_c ( const Utf8Environment_c & ) = delete;
	Utf8Environment_c & operator= ( const Utf8Environment_c & ) = delete;

private:
	static constexpr const char * NAME = "LC_ALL";
	// No value means that the variable was not set, which differs from set but empty; the
	// destructor restores either.
	std::optional<std::string> m_sBefore;
};

// ODBC declares its input texts without const. This is only for parameters that it reads, since
// the text may be a constant.
SQLCHAR * ToOdbc ( const char * sText )
{
	return reinterpret_cast<SQLCHAR *> ( const_cast<char *> ( sText ) );
}

class CVexSource_ODBC : public CVexSource_SQL
{
public:
	CVexSource_ODBC ( const CVexSourceParams_ODBC & tParams, const char * sName, ColumnBuffers_t && hColBuffers );
	// The destructor of the base could no longer reach the SqlDisconnect() of this class, so the
	// call has to be made here.
	~CVexSource_ODBC () override { SqlDisconnect (); }

protected:
	CVexString m_sOdbcDSN;
	bool m_bUnicode = false; ///< texts of wide characters are read as such
	SQLHANDLE m_hEnv = nullptr;

	/// Before the connection is made.
	virtual void OdbcPostConnect () {}

private:
	/// Bound to the current statement.
	struct QueryColumn_t
	{
		vex::Vector_T<uint8_t> m_dContents; ///< the text
		vex::Vector_T<uint8_t> m_dRaw;		///< what it is converted from, when that is wide
		CVexString m_sName;
		// Each fetch writes it: a number of bytes, SQL_NULL_DATA, or SQL_NO_TOTAL when the length
		// is unknown; the last two are negative. The driver holds its address while the column is
		// bound.
		SQLLEN m_iInd = 0; ///< the length that the driver reports
		int m_iBytes = 0;
		// What the driver is told, in bytes. The vectors are larger, see SPARE.
		int m_iBufferSize = 0;
		bool m_bUCS2 = false;
		bool m_bTruncated = false; ///< warned about
	};

	SQLHANDLE m_hDBC = nullptr;
	// Null while no result is open; SqlNumFields() then gives -1 and SqlColumn() null.
	SQLHANDLE m_hStmt = nullptr;
	CVexString m_sError;
	vex::Vector_T<QueryColumn_t> m_dColumns; ///< kept from query to query: the buffers are large
	const ColumnBuffers_t m_hColBuffers;
	bool m_bWarnedOfLargeRow = false;
	std::map<std::string, int> m_hCut; ///< how many values of a column did not fit

	bool SqlConnect () override;
	void SqlDisconnect () override;
	bool SqlQuery ( const char * sQuery ) override;
	void SqlDismissResult () override;
	// SqlFetchRow() returns false at the end of the rows as well as on failure; this tells which
	// it was.
	bool SqlIsError () override { return !m_sError.IsEmpty (); }
	const char * SqlError () override { return m_sError.scstr (); }
	int SqlNumFields () override { return m_hStmt ? int ( m_dColumns.GetLength () ) : -1; }
	const char * SqlFieldName ( int iColumn ) override { return m_dColumns[iColumn].m_sName.cstr (); }
	bool SqlFetchRow () override;
	const char * SqlColumn ( int iColumn ) override
	{
		return m_hStmt ? reinterpret_cast<const char *> ( m_dColumns[iColumn].m_dContents.Begin () ) : nullptr;
	}
	int SqlColumnLength ( int iColumn ) override { return m_dColumns[iColumn].m_iBytes; }

	bool OpenConnection ();
	void FreeConnection ();
	bool Execute ( const char * sQuery );
	bool BindColumn ( int iColumn );
	void TakeValue ( QueryColumn_t & tColumn );
	void WarnOfCutValues ();
	/// Keeps the reason, which is never empty, and returns false.
	bool Fail ( SQLSMALLINT iType, SQLHANDLE hHandle );
};

CVexSource_ODBC::CVexSource_ODBC (
	const CVexSourceParams_ODBC & tParams, const char * sName, ColumnBuffers_t && hColBuffers )
	: CVexSource_SQL ( sName ), m_sOdbcDSN ( tParams.m_sOdbcDSN ), m_hColBuffers ( std::move ( hColBuffers ) )
{
	Setup ( tParams, "odbc" );
}

// Must come right after the failed call, as the next call on the handle replaces its messages. The
// buffers start zeroed, so the fallback text is used also when GetDiagRec() itself fails.
bool CVexSource_ODBC::Fail ( SQLSMALLINT iType, SQLHANDLE hHandle )
{
	SQLCHAR sState[6] = {};
	SQLCHAR sMessage[1024] = {};
	SQLINTEGER iNative = 0;
	SQLSMALLINT iLength = 0;
	if ( !hHandle )
		m_sError = "invalid handle";
	else
	{
		g_tOdbc.GetDiagRec ( iType, hHandle, 1, sState, &iNative, sMessage, sizeof ( sMessage ), &iLength );
		m_sError = *sMessage ? reinterpret_cast<char *> ( sMessage ) : "the driver gives no reason";
	}
	return false;
}

bool CVexSource_ODBC::SqlConnect ()
{
	if ( !InitDynamicOdbc () )
	{
		if ( m_tParams.m_bPrintQueries )
			printf ( "SQL-CONNECT: FAIL (NO ODBC CLIENT LIB, tried libodbc.so.2)\n" );
		return false;
	}
	const bool bOk = OpenConnection ();
	if ( m_tParams.m_bPrintQueries )
		printf ( bOk ? "SQL-CONNECT: ok\n" : "SQL-CONNECT: FAIL\n" );
	// Leaves m_hEnv null, so that SqlDisconnect() does nothing for a connection that was never
	// made. The error text stays.
	if ( !bOk )
		FreeConnection ();
	return bOk;
}

bool CVexSource_ODBC::OpenConnection ()
{
	m_sError = "";
	if ( IsFailure ( g_tOdbc.AllocHandle ( SQL_HANDLE_ENV, nullptr, &m_hEnv ) ) )
		return Fail ( SQL_HANDLE_ENV, nullptr );
	// the value travels in place of a pointer
	if ( IsFailure (
			 g_tOdbc.SetEnvAttr ( m_hEnv, SQL_ATTR_ODBC_VERSION, SQLPOINTER ( SQL_OV_ODBC3 ), SQL_IS_INTEGER ) ) ||
		 IsFailure ( g_tOdbc.AllocHandle ( SQL_HANDLE_DBC, m_hEnv, &m_hDBC ) ) )
		return Fail ( SQL_HANDLE_ENV, m_hEnv );
	// The environment must exist by now, since FindDriver() lists the drivers through it, and
	// m_sOdbcDSN must be complete afterwards, since the next call connects with it.
	OdbcPostConnect ();
	SQLCHAR sUsed[2048];
	SQLSMALLINT iUsed = 0;
	const Utf8Environment_c tEnvironment;
	// With SQL_DRIVER_NOPROMPT an incomplete connection string is an error; no dialog asks for the
	// rest.
	return !IsFailure ( g_tOdbc.DriverConnect ( m_hDBC, nullptr, ToOdbc ( m_sOdbcDSN.scstr () ), SQL_NTS, sUsed,
			   sizeof ( sUsed ), &iUsed, SQL_DRIVER_NOPROMPT ) ) ||
		   Fail ( SQL_HANDLE_DBC, m_hDBC );
}

void CVexSource_ODBC::SqlDisconnect ()
{
	// Also covers the destructor after an explicit disconnect, and a source that never loaded the
	// library.
	if ( !m_hEnv )
		return;
	if ( m_tParams.m_bPrintQueries )
		printf ( "SQL-DISCONNECT\n" );
	WarnOfCutValues ();
	SqlDismissResult ();
	// The buffers may go only now that the statement they were bound to is freed.
	m_dColumns.Reset ();
	g_tOdbc.Disconnect ( m_hDBC );
	FreeConnection ();
}

void CVexSource_ODBC::WarnOfCutValues ()
{
	for ( const auto & [sColumn, iValues] : m_hCut )
		vexWarn ( "source '%s': %d value(s) of column '%s' were cut", GetName (), iValues, sColumn.c_str () );
	m_hCut.clear ();
}

// The connection belongs to the environment and has to be freed first. Either handle may be null
// after a connection that failed halfway.
void CVexSource_ODBC::FreeConnection ()
{
	if ( m_hDBC )
		g_tOdbc.FreeHandle ( SQL_HANDLE_DBC, std::exchange ( m_hDBC, nullptr ) );
	if ( m_hEnv )
		g_tOdbc.FreeHandle ( SQL_HANDLE_ENV, std::exchange ( m_hEnv, nullptr ) );
}

bool CVexSource_ODBC::SqlQuery ( const char * sQuery )
{
	// There is one statement at a time, so a new query ends the result of the one before.
	SqlDismissResult ();
	m_sError = "";
	if ( IsFailure ( g_tOdbc.AllocHandle ( SQL_HANDLE_STMT, m_hDBC, &m_hStmt ) ) )
	{
		if ( m_tParams.m_bPrintQueries )
			printf ( "SQL-QUERY: %s: FAIL (SQLAllocHandle failed)\n", sQuery );
		return Fail ( SQL_HANDLE_DBC, m_hDBC );
	}
	// After a failure the statement is kept, as Fail() reads the reason from it; the next
	// SqlDismissResult() frees it.
	const bool bOk = Execute ( sQuery ) || Fail ( SQL_HANDLE_STMT, m_hStmt );
	if ( m_tParams.m_bPrintQueries )
		printf ( "SQL-QUERY: %s: %s\n", sQuery, bOk ? "ok" : "FAIL" );
	return bOk;
}

bool CVexSource_ODBC::Execute ( const char * sQuery )
{
	static constexpr int64_t LARGE_ROW = 32 * 1024 * 1024;

	SQLSMALLINT iColumns = 0;
	if ( IsFailure ( g_tOdbc.ExecDirect ( m_hStmt, ToOdbc ( sQuery ), SQL_NTS ) ) ||
		 IsFailure ( g_tOdbc.NumResultCols ( m_hStmt, &iColumns ) ) )
		return false;
	// Must be done before the first BindColumn(), which gives the driver addresses inside the
	// elements; a later resize could move them.
	m_dColumns.Resize ( iColumns );
	int64_t iTotal = 0;
	for ( int i = 0; i < iColumns; i++ )
	{
		if ( !BindColumn ( i ) )
			return false;
		// Four columns of 8 MiB make exactly LARGE_ROW and cause no warning; any further column
		// does.
		iTotal += m_dColumns[i].m_iBufferSize;
	}
	// each step of a range is a query
	if ( iTotal > LARGE_ROW && !std::exchange ( m_bWarnedOfLargeRow, true ) )
		vexWarn ( "row buffer is over %d bytes; consider revising sql_column_buffers", int ( LARGE_ROW ) );
	return true;
}

bool CVexSource_ODBC::BindColumn ( int iColumn )
{
	// Room behind the size that the driver is told. When it leaves a full buffer without a zero,
	// TakeValue() still can write one at index m_iBufferSize.
	static constexpr int SPARE = 16;

	SQLCHAR sName[512] = {};
	SQLSMALLINT iNameLength = 0;
	SQLSMALLINT iType = 0;
	SQLULEN uColumnSize = 0;
	// ODBC counts columns from 1; number 0 is the bookmark column.
	const SQLUSMALLINT uNumber = SQLUSMALLINT ( iColumn + 1 );
	if ( IsFailure ( g_tOdbc.DescribeCol (
			 m_hStmt, uNumber, sName, sizeof ( sName ), &iNameLength, &iType, &uColumnSize, nullptr, nullptr ) ) )
		return false;

	QueryColumn_t & tColumn = m_dColumns[iColumn];
	CVexString sLower ( reinterpret_cast<char *> ( sName ) );
	// Sizes from the configuration are looked up by the name in lower case, and a size found there
	// is used without the limits of GetBufferSize().
	sLower.ToLower ();
	// a further step of the same query does not warn again
	if ( !( tColumn.m_sName == sLower ) )
		tColumn.m_bTruncated = false;
	tColumn.m_sName = sLower;
	// Without m_bUnicode even wide columns are bound as SQL_C_CHAR, and the driver converts them.
	tColumn.m_bUCS2 = m_bUnicode && ( iType == SQL_WLONGVARCHAR || iType == SQL_WVARCHAR || iType == SQL_WCHAR );
	const int * pConfigured = m_hColBuffers ( sLower );
	tColumn.m_iBufferSize = pConfigured ? *pConfigured : GetBufferSize ( iType, uColumnSize );

	// two bytes of a wide character become up to three
	const int64_t iSize = tColumn.m_iBufferSize + SPARE;
	// A wide column with a buffer of 65536 gets 65552 raw bytes and 98328 for the text.
	tColumn.m_dContents.Resize ( tColumn.m_bUCS2 ? iSize * 3 / 2 : iSize );
	tColumn.m_dContents[0] = '\0';
	if ( tColumn.m_bUCS2 )
		tColumn.m_dRaw.Resize ( iSize );
	tColumn.m_iInd = 0;
	tColumn.m_iBytes = 0;
	// SQL_C_CHAR makes the driver turn numbers and dates into texts as well. No data moves yet:
	// each later fetch fills the buffer and m_iInd.
	return !IsFailure ( g_tOdbc.BindCol ( m_hStmt, uNumber, tColumn.m_bUCS2 ? SQL_C_WCHAR : SQL_C_CHAR,
		tColumn.m_bUCS2 ? tColumn.m_dRaw.Begin () : tColumn.m_dContents.Begin (), tColumn.m_iBufferSize,
		&tColumn.m_iInd ) );
}

void CVexSource_ODBC::SqlDismissResult ()
{
	if ( !m_hStmt )
		return;
	// The result is ignored: a statement that returned no columns has no cursor to close, which
	// ODBC reports as an error. Freeing the statement ends the bindings, while the buffers stay
	// for the next query.
	g_tOdbc.CloseCursor ( m_hStmt );
	g_tOdbc.FreeHandle ( SQL_HANDLE_STMT, std::exchange ( m_hStmt, nullptr ) );
}

bool CVexSource_ODBC::SqlFetchRow ()
{
	if ( !m_hStmt )
		return false;
	const SQLRETURN iResult = g_tOdbc.Fetch ( m_hStmt );
	if ( IsFailure ( iResult ) )
		return Fail ( SQL_HANDLE_STMT, m_hStmt );
	// the end of the rows may come with a message, which is no error
	m_sError = "";
	// m_sError is empty here, so the caller sees an end and not a failure.
	if ( iResult == SQL_NO_DATA )
		return false;
	for ( QueryColumn_t & tColumn : m_dColumns )
		TakeValue ( tColumn );
	return true;
}

void CVexSource_ODBC::TakeValue ( QueryColumn_t & tColumn )
{
	uint8_t * pText = tColumn.m_dContents.Begin ();
	const int iSize = tColumn.m_iBufferSize;
	// The driver reports the full length even if it wrote less, and the final zero needs room too:
	// of a buffer of 1024, a text of 1023 bytes fits and one of 1024 is cut. The negative values
	// never count as cut.
	const bool bTruncated = tColumn.m_iInd >= iSize;
	if ( bTruncated )
		m_hCut[tColumn.m_sName.cstr ()]++;
	// Warns at the first cut value of a column; the total follows from WarnOfCutValues() at the
	// end.
	if ( bTruncated && !std::exchange ( tColumn.m_bTruncated, true ) )
		vexWarn ( "'%s' column truncated (buffer=%d, got=%d); consider revising sql_column_buffers",
			tColumn.m_sName.cstr (), iSize - 1, int ( tColumn.m_iInd ) );

	// NULL becomes an empty text, so SqlColumn() does not tell the two apart. For a cut text or an
	// unknown length m_iInd is no use, and the buffer size limits what is read.
	if ( tColumn.m_iInd == SQL_NULL_DATA )
		tColumn.m_iBytes = 0;
	else if ( tColumn.m_bUCS2 )
		tColumn.m_iBytes = vexWideToUTF8 (
			tColumn.m_dRaw.Begin (), bTruncated || tColumn.m_iInd < 0 ? iSize : int ( tColumn.m_iInd ), pText );
	else if ( bTruncated || tColumn.m_iInd < 0 ) // the driver does not know the length
		tColumn.m_iBytes = int ( strnlen ( reinterpret_cast<char *> ( pText ), size_t ( iSize ) ) );
	else
		tColumn.m_iBytes = int ( tColumn.m_iInd );
	// The driver may cut inside a character. If a two-byte one begins at index 1022 of a buffer of
	// 1024, only its first byte is left before the zero.
	if ( bTruncated )
		tColumn.m_iBytes = int ( vexGetWholeLength ( { pText, tColumn.m_iBytes } ) );
	pText[tColumn.m_iBytes] = '\0';
}

class CVexSource_MSSQL final : public CVexSource_ODBC
{
public:
	CVexSource_MSSQL ( const CVexSourceParams_ODBC & tParams, const char * sName, ColumnBuffers_t && hColBuffers )
		: CVexSource_ODBC ( tParams, sName, std::move ( hColBuffers ) ), m_bWinAuth ( tParams.m_bWinAuth )
	{
		// Wide texts are fetched as they are and converted in TakeValue(), whatever encoding the
		// driver would choose for narrow ones.
		m_bUnicode = true;
	}

private:
	const bool m_bWinAuth;

	void OdbcPostConnect () override;
	CVexString FindDriver () const;
};

// Takes the first native client in the order of the driver manager's list. If there is none, or
// the list can't be read, the name "SQL Server" is used without a check that it is installed.
CVexString CVexSource_MSSQL::FindDriver () const
{
	SQLCHAR sName[1024];
	SQLCHAR sAttrs[1024];
	SQLSMALLINT iName;
	SQLSMALLINT iAttrs;
	SQLUSMALLINT uDirection = SQL_FETCH_FIRST;
	while ( true )
	{
		const SQLRETURN iResult =
			g_tOdbc.Drivers ( m_hEnv, uDirection, sName, sizeof ( sName ), &iName, sAttrs, sizeof ( sAttrs ), &iAttrs );
		if ( iResult == SQL_NO_DATA || IsFailure ( iResult ) )
			return "SQL Server";
		CVexString sDriver ( reinterpret_cast<char *> ( sName ) );
		// Comparing only the beginning accepts names that go on with a version.
		if ( sDriver == "SQL Native Client" || sDriver.Begins ( "SQL Server Native Client" ) )
			return sDriver;
		uDirection = SQL_FETCH_NEXT;
	}
}

void CVexSource_MSSQL::OdbcPostConnect ()
{
	// A configured string is used unchanged. One built here is kept too, so connecting again does
	// not search for the driver again.
	if ( !m_sOdbcDSN.IsEmpty () )
		return;
	// Semicolons separate the keys of a connection string, so each value goes through
	// vexQuoteOdbc().
	const CVexString sServer = vexFormat (
		"DRIVER=%s;SERVER=%s", vexQuoteOdbc ( FindDriver () ).cstr (), vexQuoteOdbc ( m_tParams.m_sHost ).cstr () );
	// The login is left out only with m_bWinAuth and no user. With m_bWinAuth and a user, the
	// string has both UID and Trusted_Connection.
	const bool bLogin = !m_bWinAuth || !m_tParams.m_sUser.IsEmpty ();
	const CVexString sLogin = !bLogin ? ""
									  : vexFormat ( ";UID=%s;PWD=%s", vexQuoteOdbc ( m_tParams.m_sUser ).cstr (),
											vexQuoteOdbc ( m_tParams.m_sPass ).cstr () );
	m_sOdbcDSN = vexFormat ( "%s%s;Database=%s%s", sServer.cstr (), sLogin.scstr (),
		vexQuoteOdbc ( m_tParams.m_sDB ).cstr (), m_bWinAuth ? ";Trusted_Connection=yes" : "" );
}

template <typename SOURCE>
CVexSource * CreateSource ( const CVexSourceParams_ODBC & tParams, const char * sName, CVexString & sError )
{
	ColumnBuffers_t hColBuffers;
	// Sizes are parsed before the source is made, so a mistake in them gives null and sError, with
	// nothing to free.
	if ( !vexParseColumnBuffers ( tParams.m_sColBuffers.scstr (), hColBuffers, sError ) )
		return nullptr;
	return new SOURCE ( tParams, sName, std::move ( hColBuffers ) );
}
} // namespace

CVexSource * vexCreateSourceODBC ( const CVexSourceParams_ODBC & tParams, const char * sName, CVexString & sError )
{
	return CreateSource<CVexSource_ODBC> ( tParams, sName, sError );
}

CVexSource * vexCreateSourceMSSQL ( const CVexSourceParams_ODBC & tParams, const char * sName, CVexString & sError )
{
	return CreateSource<CVexSource_MSSQL> ( tParams, sName, sError );
}
