// Through the real driver manager: SQLite, PostgreSQL, and a small driver that stands for the one of MS SQL.

#include "source/odbc_source.h"

#include "base/test_folder.h"
#include "indexer/test_program.h"
#include "source/odbc_text.h"
#include "source/spawn_source.h"
#include "source/test_read_source.h"

#include <cstdlib>
#include <dlfcn.h>
#include <gtest/gtest.h>

/// The driver manager keeps its list of drivers for good, and the cryptography below libpq its settings.
extern "C" const char * __lsan_default_suppressions ()
{
	return "leak:libodbc\nleak:libcrypto\n";
}

namespace
{
std::string ReadKeys ( const std::string & sKeys )
{
	CVexConfigParser tParser;
	std::unique_ptr<CVexSource> pSource ( SpawnSource ( *ParseSection ( tParser, sKeys ), "s" ) );
	SourceReader_c tReader;
	return pSource ? tReader.Read ( *pSource ) : "not created";
}

std::string PostgresLogin ( const std::string & sDatabase = getenv ( "PGDATABASE" ) )
{
	return std::string ( "type = odbc\nodbc_dsn = DRIVER={PostgreSQL Unicode};SERVER=" ) + getenv ( "PGHOST" ) +
		   ";PORT=" + getenv ( "PGPORT" ) + ";UID=" + getenv ( "PGUSER" ) + ";PWD=" + getenv ( "PGPASSWORD" ) +
		   ";Database=" + sDatabase + "\n";
}

/// Returns one wide column for every query and logs the connection string.
const char DRIVER[] = R"(
#include <sql.h>
#include <sqlext.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
static SQLLEN * s_pInd; static char * s_pOut; static SQLLEN s_iSize; static int s_iRow;
SQLRETURN SQLAllocHandle ( SQLSMALLINT t, SQLHANDLE h, SQLHANDLE * p ) { *p = malloc ( 1 ); return SQL_SUCCESS; }
SQLRETURN SQLFreeHandle ( SQLSMALLINT t, SQLHANDLE h ) { free ( h ); return SQL_SUCCESS; }
SQLRETURN SQLSetEnvAttr ( SQLHENV h, SQLINTEGER a, SQLPOINTER v, SQLINTEGER l ) { return SQL_SUCCESS; }
SQLRETURN SQLGetInfo ( SQLHDBC h, SQLUSMALLINT t, SQLPOINTER v, SQLSMALLINT l, SQLSMALLINT * o ) { return SQL_ERROR; }
SQLRETURN SQLDriverConnect ( SQLHDBC h, SQLHWND w, SQLCHAR * s, SQLSMALLINT l, SQLCHAR * o, SQLSMALLINT m, SQLSMALLINT * r, SQLUSMALLINT c )
{
	FILE * fp = fopen ( getenv ( "TEST_ODBC_LOG" ), "w" );
	fprintf ( fp, "%.*s", l < 0 ? (int)strlen ( (char *)s ) : l, s );
	fclose ( fp );
	return SQL_SUCCESS;
}
SQLRETURN SQLDisconnect ( SQLHDBC h ) { return SQL_SUCCESS; }
SQLRETURN SQLExecDirect ( SQLHSTMT h, SQLCHAR * s, SQLINTEGER l ) { s_iRow = 0; return SQL_SUCCESS; }
SQLRETURN SQLNumResultCols ( SQLHSTMT h, SQLSMALLINT * n ) { *n = 2; return SQL_SUCCESS; }
SQLRETURN SQLDescribeCol ( SQLHSTMT h, SQLUSMALLINT c, SQLCHAR * n, SQLSMALLINT m, SQLSMALLINT * l, SQLSMALLINT * t, SQLULEN * z, SQLSMALLINT * d, SQLSMALLINT * u )
{
	strcpy ( (char *)n, c == 1 ? "ID" : "Title" );
	*l = strlen ( (char *)n );
	*t = c == 1 ? SQL_INTEGER : SQL_WVARCHAR;
	*z = c == 1 ? 10 : 4;
	return SQL_SUCCESS;
}
static char * s_pID; static SQLLEN * s_pIDInd;
SQLRETURN SQLBindCol ( SQLHSTMT h, SQLUSMALLINT c, SQLSMALLINT t, SQLPOINTER p, SQLLEN z, SQLLEN * i )
{
	if ( c == 1 ) { s_pID = p; s_pIDInd = i; } else { s_pOut = p; s_iSize = z; s_pInd = i; }
	return c == 1 || t == SQL_C_WCHAR ? SQL_SUCCESS : SQL_ERROR;
}
SQLRETURN SQLFetch ( SQLHSTMT h )
{
	static const unsigned short TEXTS[2][4] = { { 0x41C, 0x438, 0x440, '!' }, { 'a', ' ', 0xD83D, 0xDE00 } };
	if ( s_iRow == 2 )
		return SQL_NO_DATA;
	*s_pIDInd = sprintf ( s_pID, "%d", s_iRow + 1 );
	*s_pInd = 8;
	memset ( s_pOut, 0, s_iSize );
	memcpy ( s_pOut, TEXTS[s_iRow++], s_iSize < 8 ? s_iSize - 2 : 8 );
	return SQL_SUCCESS;
}
SQLRETURN SQLCloseCursor ( SQLHSTMT h ) { return SQL_SUCCESS; }
SQLRETURN SQLFreeStmt ( SQLHSTMT h, SQLUSMALLINT o ) { return SQL_SUCCESS; }
SQLRETURN SQLGetDiagRec ( SQLSMALLINT t, SQLHANDLE h, SQLSMALLINT n, SQLCHAR * s, SQLINTEGER * v, SQLCHAR * m, SQLSMALLINT z, SQLSMALLINT * l ) { return SQL_NO_DATA; }
)";
/// The driver manager reads its list of drivers once, so all tests share one that has the small driver too.
class OdbcSource : public testing::Test
{
protected:
	inline static std::unique_ptr<TestFolder_c> s_pFolder;

	static void SetUpTestSuite ()
	{
		// an unloaded library has no name to be recognised by
		dlopen ( "libodbc.so.2", RTLD_NOW | RTLD_NODELETE );
		s_pFolder = std::make_unique<TestFolder_c> ();
		ASSERT_TRUE ( s_pFolder->Compile ( "driver.so", DRIVER ) );
		s_pFolder->Write (
			"mine.ini", "[SQL Server Native Client 11.0]\nDriver = " + s_pFolder->Folder () + "/driver.so\n" );
		ASSERT_EQ ( 0, s_pFolder->Shell ( "cat /etc/odbcinst.ini mine.ini > odbcinst.ini" ) );
		setenv ( "ODBCSYSINI", s_pFolder->Folder ().c_str (), 1 );
		setenv ( "TEST_ODBC_LOG", ( s_pFolder->Folder () + "/log" ).c_str (), 1 );
	}
	static void TearDownTestSuite () { s_pFolder.reset (); }
};
} // namespace

TEST_F ( OdbcSource, SqliteColumns )
{
	TestFolder_c tFolder;
	const std::string sLogin = "type = odbc\nodbc_dsn = DRIVER={SQLite3};Database=" + tFolder.Folder () + "/t.db\n";
	const std::string sCreate =
		"sql_query_pre = CREATE TABLE docs ( id INTEGER, body TEXT, gid INTEGER )\n"
		"sql_query_pre = INSERT INTO docs VALUES ( 1, 'abcdefgh', 5 ), ( 2, 'abcdefgh', NULL ), ( 3, NULL, 7 )\n";
	const std::string sQuery = "sql_query = SELECT * FROM docs\nsql_attr_uint = gid\n";
	EXPECT_EQ ( "1 abcdefgh@0.1$ gid=5\n2 abcdefgh@0.1$ gid=0\n3 gid=7\n", ReadKeys ( sLogin + sCreate + sQuery ) );

	testing::internal::CaptureStdout ();
	EXPECT_EQ ( "1 abcd@0.1$ gid=5\n2 abcd@0.1$ gid=0\n3 gid=7\n",
		ReadKeys ( sLogin + sQuery + "sql_column_buffers = body=5, gid = 1K\n" ) );
	EXPECT_EQ ( "WARNING: 'body' column truncated (buffer=4, got=8); consider revising sql_column_buffers\n"
				"WARNING: source 's': 2 value(s) of column 'body' were cut\n",
		testing::internal::GetCapturedStdout () );

	// a part of a character is none, and a part of a number another one
	EXPECT_EQ ( "1 ми@0.1$ tags=7,100\n",
		ReadKeys ( sLogin +
				   "sql_query = SELECT 1, 'Мир' AS t, '7,100,5773' AS tags\nsql_attr_multi = uint tags from field\n"
				   "sql_column_buffers = t=6, tags=9\n" ) );

	// each step of a range is a query
	testing::internal::CaptureStdout ();
	EXPECT_EQ ( "1 abcdefgh@0.1$\n2 abcdefgh@0.1$\n3\n",
		ReadKeys ( sLogin +
				   "sql_query = SELECT id, body FROM docs WHERE id>=$start AND id<=$end\n"
				   "sql_query_range = SELECT 1, 300\nsql_range_step = 128\nsql_column_buffers = body=33M\n" ) );
	EXPECT_EQ ( "WARNING: row buffer is over 33554432 bytes; consider revising sql_column_buffers\n",
		testing::internal::GetCapturedStdout () );

	const std::string sError = ReadKeys ( sLogin + "sql_query = SELECT * FROM nowhere\n" );
	EXPECT_TRUE ( sError.starts_with ( "error: sql_query: " ) ) << sError;
	EXPECT_NE ( std::string::npos, sError.find ( "no such table: nowhere" ) ) << sError;
	EXPECT_NE ( std::string::npos, sError.find ( "(DSN=odbc://:***@:0/)" ) ) << sError;
}

TEST_F ( OdbcSource, TellsOfTextsInAnotherEncoding )
{
	TestFolder_c tFolder;
	tFolder.Write ( "latin", "M\xFCller" );
	tFolder.Write ( "wide", "Müller" );
	const std::string sLatin = "CAST ( x'4DFC6C6C6572' AS TEXT )";
	const std::string sFile = "' AS f\nsql_file_field = f\n";
	const struct
	{
		std::string m_sKeys;
		bool m_bWarns;
	} dCases[] = {
		{ "SELECT 1, 'Müller', 'ü' AS a\nsql_attr_string = a\n", false },
		{ "SELECT 1, " + sLatin + " UNION SELECT 2, " + sLatin + "\n", true },
		{ "SELECT 1, " + sLatin + " AS a\nsql_field_string = a\n", true },
		{ "SELECT 1, 'x', " + sLatin + " AS a\nsql_attr_string = a\n", true },
		{ "SELECT 1, 'x'\nsql_joined_field = j from query; SELECT 1, " + sLatin + "\n", true },
		{ "SELECT 1, '" + tFolder.Folder () + "/latin" + sFile, true },
		{ "SELECT 1, '" + tFolder.Folder () + "/wide" + sFile, false },
	};
	for ( const auto & tCase : dCases )
	{
		testing::internal::CaptureStdout ();
		ReadKeys ( "type = odbc\nodbc_dsn = DRIVER={SQLite3};Database=:memory:\nsql_query = " + tCase.m_sKeys );
		EXPECT_EQ ( tCase.m_bWarns ? "WARNING: source 's': document 1 has text in another encoding, but texts and "
									 "files are read as UTF-8; convert them, as 'iconv -f WINDOWS-1252 -t UTF-8' does\n"
								   : "",
			testing::internal::GetCapturedStdout () )
			<< tCase.m_sKeys;
	}
}

TEST_F ( OdbcSource, TextsOfSizedColumnsArriveWhole )
{
	const std::string sKeys =
		"sql_query = SELECT id, v, c FROM t ORDER BY id\nsql_field_string = v\nsql_attr_string = c\n";
	const std::string sFirst = "1 абвгдежзик@0.1$ v='абвгдежзик' c='größ'\n";
	EXPECT_EQ ( sFirst + "2 abcdefghij@0.1 klmno@0.2$ v='abcdefghij klmno' c='größer'\n",
		ReadKeys ( "type = odbc\nodbc_dsn = DRIVER={SQLite3};Database=:memory:\n"
				   "sql_query_pre = CREATE TABLE t ( id INTEGER, v VARCHAR(10), c CHAR(4) )\n"
				   "sql_query_pre = INSERT INTO t VALUES ( 1, 'абвгдежзик', 'größ' ), "
				   "( 2, 'abcdefghij klmno', 'größer' )\n" +
				   sKeys ) );
	if ( getenv ( "PGHOST" ) )
		EXPECT_EQ ( sFirst, ReadKeys ( PostgresLogin () +
									   "sql_query_pre = CREATE TEMPORARY TABLE t ( id int, v varchar(10), c char(4) )\n"
									   "sql_query_pre = INSERT INTO t VALUES ( 1, 'абвгдежзик', 'größ' )\n" +
									   sKeys ) );
}

TEST_F ( OdbcSource, NumbersAreNeverCut )
{
	// the size that drivers report for a number counts its digits only
	EXPECT_EQ ( "1 a@0.1$ gid=-2147483648\n",
		ReadKeys ( "type = odbc\nodbc_dsn = DRIVER={SQLite3};Database=:memory:\n"
				   "sql_query_pre = CREATE TABLE docs ( id INTEGER, gid INTEGER, t TEXT )\n"
				   "sql_query_pre = INSERT INTO docs VALUES ( 1, -2147483648, 'a' )\n"
				   "sql_query = SELECT * FROM docs\nsql_attr_bigint = gid\n" ) );
}

TEST_F ( OdbcSource, Postgres )
{
	if ( !getenv ( "PGHOST" ) )
		GTEST_SKIP () << "no PostgreSQL server";
	const std::string sLogin = PostgresLogin ();
	EXPECT_EQ ( "1 мир@0.1$ ok=1\n2 мир@0.1$ ok=1\njoined 1:x@1.1 2:x@1.1\n",
		ReadKeys ( sLogin + "sql_query = SELECT n, 'Мир' AS t, true AS ok FROM generate_series ( $start, $end ) n\n"
							"sql_query_range = SELECT 1, 2\nsql_attr_bool = ok\nsql_query_post = SELECT 1/0\n"
							"sql_joined_field = j from query; SELECT n, 'x' FROM generate_series ( 1, 3 ) n\n" ) );
	const std::string sError = ReadKeys ( sLogin + "sql_query = SELECT 1, 1/(n-2) FROM generate_series ( 1, 3 ) n\n" );
	EXPECT_NE ( std::string::npos, sError.find ( "division by zero" ) ) << sError;
}

TEST_F ( OdbcSource, TextsAreConvertedWithoutALocaleToo )
{
	if ( !getenv ( "PGHOST" ) )
		GTEST_SKIP () << "no PostgreSQL server";
	TestFolder_c tFolder;
	const std::string sDatabase = "latin" + std::to_string ( getpid () );
	ASSERT_EQ ( 0, tFolder.Shell ( "createdb -T template0 -E LATIN1 -l C " + sDatabase ) );
	const char * sLocale = getenv ( "LC_ALL" );
	const std::string sBefore = sLocale ? sLocale : "";
	setenv ( "LC_ALL", "C", 1 );
	EXPECT_EQ ( "1 v='ü'\n", ReadKeys ( PostgresLogin ( sDatabase ) + "sql_query = SELECT 1, '' AS t, chr(252) AS v\n"
																	  "sql_attr_string = v\n" ) );
	EXPECT_STREQ ( "C", getenv ( "LC_ALL" ) );
	setenv ( "LC_ALL", sBefore.c_str (), 1 ); // an empty one counts as none
	EXPECT_EQ ( 0, tFolder.Shell ( "dropdb " + sDatabase ) );
}

TEST_F ( OdbcSource, DriversMayChangeTheLocale )
{
	if ( !getenv ( "PGHOST" ) )
		GTEST_SKIP () << "no PostgreSQL server";
	// a Turkish "I" is no capital "i"
	TestProgram_c tProgram;
	ASSERT_EQ ( 0, tProgram.Shell ( "localedef -i tr_TR -f UTF-8 ./tr_TR.UTF-8" ) );
	tProgram.Write ( "x.conf", "source s {\n" + PostgresLogin () + "sql_query = SELECT 1, 'a' AS t, 7 AS \"GID\"\n" +
								   "sql_attr_uint = GID\n}\nindex i {\nsource = s\npath = i\n}\n" );
	// what the driver manager keeps is no leak of the program
	const ProgramRun_t tRun =
		tProgram.Run ( "--quiet --config x.conf i", "ASAN_OPTIONS=detect_leaks=0 LOCPATH=$PWD LC_ALL=tr_TR.UTF-8" );
	EXPECT_EQ ( "", tRun.m_sOut );
	EXPECT_EQ ( 0, tRun.m_iStatus );
}

TEST_F ( OdbcSource, MssqlReadsWideColumns )
{
	const std::string sKeys = "type = mssql\nsql_host = db1\nsql_pass = p}x\nsql_db = d\nsql_query = SELECT\n";
	const std::string sDriver = "DRIVER={SQL Server Native Client 11.0};SERVER={db1};";
	EXPECT_EQ ( "1 мир@0.1$\n2 a@0.1$\n", ReadKeys ( sKeys + "sql_user = u\n" ) );
	EXPECT_EQ ( sDriver + "UID={u};PWD={p}}x};Database={d}", s_pFolder->ReadText ( "log" ) );
	ReadKeys ( sKeys + "mssql_winauth = 1\nsql_user =\n" );
	EXPECT_EQ ( sDriver + "Database={d};Trusted_Connection=yes", s_pFolder->ReadText ( "log" ) );
	// room for two characters
	EXPECT_EQ ( "1 ми@0.1$\n2 a@0.1$\n", ReadKeys ( sKeys + "sql_user = u\nsql_column_buffers = title=6\n" ) );
}

TEST ( OdbcText, ColumnBuffers )
{
	const struct
	{
		const char * m_sText;
		const char * m_sResult;
	} dCases[] = {
		{ "", "" },
		{ " Text = 1M , title=100K,title=5, a-b=7 ", "text=1048576 title=102400 a-b=7 " },
		{ "text", "'=' expected in sql_column_buffers near ''" },
		{ "=5", "identifier expected in sql_column_buffers near '=5'" },
		{ "a=x", "number expected in sql_column_buffers near 'x'" },
		{ "a=5G", "comma expected in sql_column_buffers near 'G'" },
		{ "a=5,", "identifier expected in sql_column_buffers near ''" },
		{ "a=99999999999999999999", "a=1073741824 " },
	};
	for ( const auto & tCase : dCases )
	{
		ColumnBuffers_t hColBuffers;
		CVexString sError;
		std::string sResult;
		if ( vexParseColumnBuffers ( tCase.m_sText, hColBuffers, sError ) )
			for ( const auto & tEntry : hColBuffers )
				sResult += std::string ( tEntry.m_tKey.cstr () ) + "=" + std::to_string ( tEntry.m_tValue ) + " ";
		EXPECT_EQ ( tCase.m_sResult, sResult + sError.scstr () );
	}
}
