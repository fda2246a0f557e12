// Against a real PostgreSQL server, whose address is in the PG* variables, and SQLite through ODBC.

#include "source/sql_source.h"

#include "base/test_folder.h"
#include "indexer/test_program.h"
#include "source/source_limits.h"
#include "source/spawn_source.h"
#include "source/test_read_source.h"

#include <cstdlib>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace
{
// Error output is merged into the result and the exit status is dropped, so a caller sees a
// failure only as text. For a command that prints nothing on success, an empty string means that
// it worked.
std::string Shell ( const std::string & sCommand )
{
	std::string sOut;
	FILE * pPipe = popen ( ( sCommand + " 2>&1" ).c_str (), "r" );
	char sPiece[4096];
	while ( size_t uRead = fread ( sPiece, 1, sizeof ( sPiece ), pPipe ) )
		sOut.append ( sPiece, uRead );
	pclose ( pPipe );
	return sOut;
}

/// A database of its own for each test, since tests run side by side.
class PgsqlSource : public testing::Test
{
protected:
	// The process id keeps processes that run side by side apart. Tests within one process use the
	// same name one after another, which works because TearDown() drops the database.
	const std::string m_sDatabase = "test" + std::to_string ( getpid () );

	void SetUp () override
	{
		if ( !getenv ( "PGHOST" ) )
			GTEST_SKIP () << "no PostgreSQL server";
		ASSERT_EQ ( "", Shell ( "createdb " + m_sDatabase ) );
	}
	void TearDown () override
	{
		// TearDown() also runs after a skipped SetUp(), when there is no database to drop, so the
		// condition must match the one there.
		if ( getenv ( "PGHOST" ) )
			EXPECT_EQ ( "", Shell ( "dropdb " + m_sDatabase ) );
	}

	// The statements stand between double quotes in a shell command. Single quotes reach the
	// server unchanged, but a double quote, a backtick or a dollar sign would be taken by the
	// shell. The options leave bare rows, without headers or alignment.
	std::string Sql ( const std::string & sStatements ) const
	{
		return Shell ( "psql -q -A -t -d " + m_sDatabase + " -c \"" + sStatements + "\"" );
	}
	// Only PGHOST decides whether tests are skipped, so with it the port, user and password
	// variables must be set as well: a null from getenv() must not be added to a string.
	std::string Login () const
	{
		return std::string ( "type = pgsql\nsql_host = " ) + getenv ( "PGHOST" ) +
			   "\nsql_port = " + getenv ( "PGPORT" ) + "\nsql_user = " + getenv ( "PGUSER" ) +
			   "\nsql_pass = " + getenv ( "PGPASSWORD" ) + "\nsql_db = " + m_sDatabase + "\n";
	}
	std::string Read ( const std::string & sKeys, const std::string & sIndexKeys = "" ) const
	{
		return ReadFrom ( Login (), sKeys, sIndexKeys );
	}
	static std::string ReadFrom (
		const std::string & sLogin, const std::string & sKeys, const std::string & sIndexKeys = "" )
	{
		CVexConfigParser tParser;
		std::unique_ptr<CVexSource> pSource ( SpawnSource ( *ParseSection ( tParser, sLogin + sKeys ), "s" ) );
		SourceReader_c tReader;
		tReader.m_sIndexKeys = sIndexKeys;
		return pSource ? tReader.Read ( *pSource ) : "not created";
	}
};
} // namespace

TEST_F ( PgsqlSource, DocumentsWithAttributes )
{
	// The second row has nulls almost everywhere and the third has the id 0, which must not become
	// a document.
	Sql (
		"create table docs ( id bigint, title text, ok bool, price float, gid int, big bigint, tags text, note text );"
		"insert into docs values ( 1, 'Hello world', true, 1.5, 9, -5, '3,1', 'n' ),"
		"( 2, null, false, null, null, null, null, null ), ( 0, 'x', false, 0, 0, 0, '', '' )" );
	// gid:3 keeps three bits, so 9 is read as 1. PRICE finds the column price, nulls become 0 or
	// an empty text, and the attribute without a column is left out. A sql_field_string is both:
	// note gives the word n in field 1 and the attribute note='n'. The query sorts the row with id
	// 0 last, so the text ends with document 2.
	EXPECT_EQ ( "1 hello@0.1 world@0.2$ n@1.1$ ok=1 price=1.500000 gid=1 big=-5 tags=3,1 note='n'\n"
				"2 ok=0 price=0.000000 gid=0 big=0 tags= note=''\n",
		Read ( "sql_query = SELECT * FROM docs ORDER BY id=0, id\nsql_attr_uint = gid:3\nsql_attr_bool = ok\n"
			   "sql_attr_float = PRICE\nsql_attr_bigint = big\nsql_field_string = note\nsql_attr_uint = missing\n"
			   "sql_attr_multi = uint tags from field\n" ) );
}

TEST_F ( PgsqlSource, MainQueryInSteps )
{
	Sql (
		"create table docs ( id int, title text ); insert into docs select n, 'w' from generate_series ( 1, 2500 ) n" );
	// The limit is copied when the source is configured, so it has to be set before Read(). It is
	// global and must be reset for the tests that follow in this process.
	g_tSourceLimits.m_bPrintQueries = true;
	testing::internal::CaptureStdout ();
	const std::string sDocuments = Read ( "sql_range_step = 1000\nsql_query_range = SELECT MIN(id), MAX(id) FROM docs\n"
										  "sql_query = SELECT * FROM docs WHERE id>=$start AND id<=$end\n"
										  "sql_query_pre = SELECT 0\nsql_query_post = SELECT 1\n" );
	const std::string sPrinted = testing::internal::GetCapturedStdout ();
	g_tSourceLimits.m_bPrintQueries = false;
	// Each document ends with a line break, so the breaks count the documents.
	EXPECT_EQ ( 2500, std::count ( sDocuments.begin (), sDocuments.end (), '\n' ) );
	// The order matters as much as the texts: the pre-query comes before the range is asked for,
	// and the post-query after the last step. Steps of 1000 over 1 to 2500 start at 1, 1001 and
	// 2001, and the last one is cut to end at 2500.
	EXPECT_EQ ( "SQL-CONNECT: ok\nSQL-QUERY: SELECT 0: ok\nSQL-QUERY: SELECT MIN(id), MAX(id) FROM docs: ok\n"
				"SQL-QUERY: SELECT * FROM docs WHERE id>=1 AND id<=1000: ok\n"
				"SQL-QUERY: SELECT * FROM docs WHERE id>=1001 AND id<=2000: ok\n"
				"SQL-QUERY: SELECT * FROM docs WHERE id>=2001 AND id<=2500: ok\n"
				"SQL-QUERY: SELECT 1: ok\nSQL-DISCONNECT\n",
		sPrinted );
}

// The range 1 to 200 in steps of 128 gives the starts 1 and 129, so $start selects the tables
// docs1 and docs129. Both are temporary and vanish with the connection that the pre-queries ran
// on.
TEST_F ( PgsqlSource, ColumnsStayTheSameFromStepToStep )
{
	// each step reads a table of its own, as if somebody had changed it in between
	const std::string sSteps =
		"sql_query_pre = CREATE TEMPORARY TABLE docs1 AS SELECT 1 AS id, 'a' AS title, 5 AS price, 6 AS stock\n"
		"sql_query = SELECT * FROM docs$start WHERE id<=$end\nsql_query_range = SELECT 1, 200\nsql_range_step = 128\n"
		"sql_attr_uint = price\nsql_attr_uint = stock\n";
	const std::string sError = "error: the columns have changed since the first step\n";
	// A column added behind the known ones does no harm. One that is missing, renamed or in
	// another place does, since columns are read by number: with the last two swapped, price would
	// silently get the value 8 of stock.
	const struct
	{
		const char * m_sSecond;
		std::string m_sResult;
	} dCases[] = {
		{ "129 AS id, 'b' AS title, 7 AS price, 8 AS stock", "129 b@0.1$ price=7 stock=8\n" },
		{ "129 AS id, 'b' AS title, 7 AS price, 8 AS stock, 9 AS added", "129 b@0.1$ price=7 stock=8\n" },
		{ "129 AS id, 'b' AS title, 8 AS stock", sError },
		{ "129 AS id, 'b' AS title, 7 AS price, 8 AS renamed", sError },
		{ "129 AS id, 'b' AS title, 8 AS stock, 7 AS price", sError },
	};
	// A database in memory is empty for each new connection, so cases cannot disturb each other
	// here either.
	const std::string sSqlite = "type = odbc\nodbc_dsn = DRIVER={SQLite3};Database=:memory:\n";
	// what the driver manager keeps for good is known by its name, which an unloaded library has no more
	dlopen ( "libodbc.so.2", RTLD_NOW | RTLD_NODELETE );
	// The first step is complete before the second is compared, so document 1 is delivered even
	// where the result is an error.
	for ( const std::string & sLogin : { Login (), sSqlite } )
		for ( const auto & tCase : dCases )
			EXPECT_EQ ( "1 a@0.1$ price=5 stock=6\n" + tCase.m_sResult,
				ReadFrom ( sLogin,
					sSteps + "sql_query_pre = CREATE TEMPORARY TABLE docs129 AS SELECT " + tCase.m_sSecond + "\n" ) )
				<< tCase.m_sSecond;
	// here a column has the name "'to $end'"
	EXPECT_EQ ( "1 to@0.1 128@0.2$\n129 to@0.1 200@0.2$\n",
		ReadFrom ( sSqlite,
			"sql_query = SELECT $start, 'to $end'\nsql_query_range = SELECT 1, 200\nsql_range_step = 128\n" ) );
}

TEST_F ( PgsqlSource, TellsOfTextsThatAreNoUTF8 )
{
	const std::string sLatin = "sql_query = SELECT 1, 'm-ller'";
	const std::string sWide = "sql_query = SELECT 1, 'ель'";
	// What counts is the encoding in force once the pre-queries have run, not the setting of the
	// database: the third case leaves LATIN1 by a pre-query and gets no warning, the last one
	// enters it and gets one.
	const struct
	{
		const char * m_sDatabase;
		std::string m_sKeys;
		bool m_bWarns;
	} dCases[] = {
		{ "LATIN1", sLatin, true },
		{ "LATIN1", "sql_client_encoding = UTF8\n" + sWide, false },
		{ "LATIN1", "sql_query_pre = SET client_encoding TO 'UTF8'\n" + sWide, false },
		{ "UTF8", sWide, false },
		{ "UTF8", "sql_query_pre = SET client_encoding TO 'LATIN1'\n" + sLatin, true },
	};
	for ( const auto & tCase : dCases )
	{
		// Such a setting applies to new sessions only, which is enough because each Read()
		// connects anew.
		Sql ( "alter database " + m_sDatabase + " set client_encoding = '" + tCase.m_sDatabase + "'" );
		testing::internal::CaptureStdout ();
		EXPECT_EQ ( tCase.m_bWarns ? "1 m@0.1 ller@0.2$\n" : "1 ель@0.1$\n", Read ( tCase.m_sKeys ) );
		EXPECT_EQ ( tCase.m_bWarns
						? "WARNING: source 's': the database sends texts in LATIN1, but they are read as UTF-8; "
						  "set sql_client_encoding to UTF8 to convert them, or to LATIN1 to read them as they are\n"
						: "",
			testing::internal::GetCapturedStdout () )
			<< tCase.m_sKeys;
	}
}

TEST_F ( PgsqlSource, RangesEnd )
{
	// the last step would pass the highest number, and the hook replaces the range
	Sql ( "create table docs ( id numeric, title text );"
		  "insert into docs values ( 18446744073709550000, 'a' ), ( 18446744073709551614, 'b' ), ( 7, 'c' )" );
	// The row with id 7 lies outside this range, so it can appear only if the numbers of a hook
	// have replaced those of the query.
	const std::string sQueries = "sql_query_range = SELECT MIN(id), MAX(id) FROM docs WHERE id>10\n"
								 "sql_query = SELECT * FROM docs WHERE id>=$start AND id<=$end\n";
	// With the default step of 1024 the second step starts at 18446744073709551024. Its full end
	// would be 18446744073709552047, beyond the 64-bit maximum of 18446744073709551615, so the end
	// must be limited without computing a sum that wraps to a small number.
	EXPECT_EQ ( "18446744073709550000 a@0.1$\n18446744073709551614 b@0.1$\n", Read ( sQueries ) );
	// Leading and repeated blanks, a fraction of zero and a closing semicolon are tolerated, and
	// all three outputs mean 5 to 9.
	for ( const char * sOutput : { "' 5  9'", "5 9.0", "'5 9;'" } )
		EXPECT_EQ ( "7 c@0.1$\n", Read ( sQueries + "hook_query_range = echo " + sOutput + "\n" ) );
	EXPECT_EQ ( "error: hook_query_range: min_id=9, max_id=5: min_id must be less than max_id\n",
		Read ( sQueries + "hook_query_range = echo 9 5\n" ) );
	// A number with an exponent is refused as a whole, not read as the 3 in front of it.
	EXPECT_EQ ( "error: hook_query_range: max_id=0: must be positive 32/64-bit unsigned integer\n",
		Read ( sQueries + "hook_query_range = echo 5 3e+15\n" ) );
	// behind both numbers a hook may end carelessly, but one that broke off has not found the whole range
	const struct
	{
		const char * m_sHook;
		const char * m_sHow;
		bool m_bFails;
	} dHooks[] = {
		{ "echo 5 9; test -e nowhere && echo more", "exited with status 1", false },
		{ "echo 5; exit 1", "exited with status 1", true },
		{ "echo no connection; exit 2", "exited with status 2", true },
		{ "echo 5 9; kill $$", "was killed by signal 15", true },
		{ "echo 5 9; sh -c 'kill $$'", "exited with status 143", true },
	};
	// In the last case only the inner shell is killed. The outer one survives and exits with 128 +
	// 15 = 143, which has to count as a kill too, although both numbers were written.
	for ( const auto & tHook : dHooks )
	{
		testing::internal::CaptureStdout ();
		const std::string sRead = Read ( sQueries + "hook_query_range = " + tHook.m_sHook + "\n" );
		const std::string sHow = std::string ( "hook_query_range: external hook " ) + tHook.m_sHow + "\n";
		// A tolerated exit status still gives a warning with the same words, and the range 5 to 9
		// is used.
		EXPECT_EQ ( tHook.m_bFails ? "error: " + sHow : "7 c@0.1$\n", sRead );
		EXPECT_EQ ( tHook.m_bFails ? "" : "WARNING: " + sHow, testing::internal::GetCapturedStdout () );
	}
	// Behind the numbers comes far more output than a pipe usually holds. It must neither block
	// the hook nor turn into a failure under set -e.
	EXPECT_EQ ( "7 c@0.1$\n", Read ( sQueries + "hook_query_range = set -e; echo 5 9; seq 100000\n" ) );
	// This command never ends by itself, so waiting for the end of its output would hang. The
	// source has to give up with an error.
	EXPECT_TRUE (
		Read ( sQueries + "hook_query_range = yes 5 9\n" ).starts_with ( "error: hook_query_range: external" ) );
	// what belongs to the documents follows them
	EXPECT_EQ ( "7 c@0.1$ m=\njoined 7:x@1.1\nm 7:1\n",
		Read ( sQueries + "hook_query_range = echo 5 9\n"
						  "sql_attr_multi = uint m from ranged-main-query; SELECT 7, 1 WHERE 7>=$start AND 7<=$end\n"
						  "sql_joined_field = j from ranged-main-query; SELECT 7, 'x' WHERE 7>=$start AND 7<=$end\n"
						  "sql_range_step = 9000000000000000000\n" ) );
	// MIN and MAX over no rows give one row of two nulls. That means an empty source, not a bad
	// range.
	Sql ( "truncate docs" );
	EXPECT_EQ ( "", Read ( sQueries ) );
}

TEST_F ( PgsqlSource, WarnsOfManySteps )
{
	// The range has 128000000 ids. Steps of 128 make exactly a million, which is still accepted,
	// while steps of 127 make 1007875. In the third case the range of the query would be fine and
	// only that of the hook is too long, so the check must use the final range.
	const struct
	{
		const char * m_sStep;
		bool m_bWarns;
	} dCases[] = { { "127", true }, { "128", false }, { "1024\nhook_query_range = echo 1 1500000000000000000", true } };
	for ( const auto & tCase : dCases )
	{
		testing::internal::CaptureStdout ();
		// The division by zero fails in the first step. Otherwise the cases without a fault would
		// run a million queries.
		EXPECT_TRUE ( Read ( std::string ( "sql_range_step = " ) + tCase.m_sStep +
							 "\nsql_query_range = SELECT 1, 128000000\nsql_query = SELECT 1/0 WHERE $start < $end\n" )
						  .starts_with ( "error: sql_range_query: " ) );
		// atoi() stops at the line break, so for the third case only the 1024 is compared.
		EXPECT_EQ ( tCase.m_bWarns ? "WARNING: sql_range_step=" + std::to_string ( atoi ( tCase.m_sStep ) ) +
										 ": too small; might hurt indexing performance!\n"
								   : "",
			testing::internal::GetCapturedStdout () );
	}
}

TEST_F ( PgsqlSource, FailuresAreReported )
{
	Sql (
		"create table docs ( id int, title text ); insert into docs select n, 'w' from generate_series ( 1, 300 ) n" );
	// Errors of the server name the connection, with asterisks in place of the password.
	const std::string sDsn = std::string ( "(DSN=pgsql://" ) + getenv ( "PGUSER" ) + ":***@" + getenv ( "PGHOST" ) +
							 ":" + getenv ( "PGPORT" ) + "/" + m_sDatabase + ")\n";
	const std::string sRange = "sql_query_range = SELECT MIN(id), MAX(id) FROM docs\n";
	const struct
	{
		// Failures of the kill-list, of joined fields and of multi-value attributes come after the
		// main query, so their expected texts begin with the documents. The case with id>129 gets
		// no rows from its first step, 1 to 128, and fails in the second, which contains 200.
		std::string m_sKeys;
		std::string m_sError;
	} dCases[] = {
		{ "sql_query = SELECT 1/0", "error: sql_query: ERROR:  division by zero\n " + sDsn },
		{ "sql_query = SELECT 1, 'a'\nsql_query_pre = SELECT 1/0",
			"error: sql_query_pre[0]: ERROR:  division by zero\n " + sDsn },
		{ "sql_query = SELECT 1\nsql_client_encoding = nonsense",
			"error: sql_connect: ERROR:  invalid value for parameter \"client_encoding\": \"nonsense\"\n " + sDsn },
		{ "sql_query = SELECT 1 WHERE 1>=$start\n" + sRange,
			"error: sql_query_range: : macro '$end' not found in match fetch query\n" },
		{ "sql_query = SELECT $start, $end\nsql_query_range = SELECT 1",
			"error: sql_query_range: : expected 2 columns (min_id/max_id), got 1\n" },
		{ "sql_query = SELECT $start, $end\nsql_query_range = SELECT 'x', 5",
			"error: sql_query_range: min_id='x': must be positive 32/64-bit unsigned integer\n" },
		{ "sql_query = SELECT $start, $end\nsql_query_range = SELECT 1, 3e15::float",
			"error: sql_query_range: max_id='3e+15': must be positive 32/64-bit unsigned integer\n" },
		{ "sql_query = SELECT $start, $end\nsql_query_range = SELECT -9, -5",
			"error: sql_query_range: min_id='-9': must be positive 32/64-bit unsigned integer\n" },
		{ "sql_query = SELECT $start, $end\nsql_range_step = 0\n" + sRange,
			"error: sql_range_step=0: must be non-zero positive\n" },
		{ "sql_query = SELECT id, 1/(id-200) FROM docs WHERE id>=$start AND id<=$end AND id>129\nsql_range_step = "
		  "128\n" +
				sRange,
			"error: sql_range_query: ERROR:  division by zero\n " + sDsn },
		{ "sql_query = SELECT 1, 2 AS Select\nsql_attr_uint = select",
			"error: select is not a valid attribute name\n" },
		{ "sql_query = SELECT 1, 2 AS a\nsql_attr_multi = uint A from query; SELECT 1, 2",
			"error: multi-valued attribute 'A' of wrong source-type found in query; must be 'field'\n" },
		{ "sql_query = SELECT 1, 'a' AS t\nsql_query_killlist = SELECT 1/0",
			"1 a@0.1$\nerror: killlist query failed: ERROR:  division by zero\n\n" },
		{ "sql_query = SELECT 1, 'a' AS t\nsql_joined_field = j from query; SELECT 1",
			"1 a@0.1$\nerror: joined field 'j': query MUST return exactly 2 columns, got 1\n" },
		{ "sql_query = SELECT id, title FROM docs WHERE id<3\n"
		  "sql_joined_field = j from query; SELECT id, 'x' FROM docs WHERE id<3 ORDER BY id DESC",
			"1 w@0.1$\n2 w@0.1$\nerror: joined field 'j': query MUST return document IDs in ASC order\n" },
		{ "sql_query = SELECT 1, 'a' AS t\nsql_attr_multi = uint m from query; SELECT 1",
			"1 a@0.1$ m=\nerror: multi-valued attr 'm' query returned 1 fields (expected 2)\n" },
		{ "sql_query = SELECT 1, 'a' AS t\nsql_attr_multi = uint m from ranged-main-query; SELECT $start, $end",
			"1 a@0.1$ m=\nerror: multi-valued attr 'm': empty main range query\n" },
	};
	for ( const auto & tCase : dCases )
		EXPECT_EQ ( tCase.m_sError, Read ( tCase.m_sKeys + "\n" ) );

	// the values so far must not pass for all of them
	const std::string sTags = "sql_attr_multi = uint m from ranged-query; SELECT id, 1/(id-200) FROM docs WHERE "
							  "id>=$start AND id<=$end; SELECT 1, 300\n";
	// The first step, 1 to 128, delivers its values and the second fails at 200.
	// IterateMultivaluedNext() has no error text to return, and a plain false would look like the
	// end, so the process exits. The macro runs this in a child process, which keeps the test
	// program alive.
	EXPECT_EXIT (
		Read ( "sql_query = SELECT 1, 'a' AS t\nsql_range_step = 128\n" + sTags ), testing::ExitedWithCode ( 1 ), "" );
}

TEST_F ( PgsqlSource, RowsWithoutAnyIdAreNoIndex )
{
	TestProgram_c tProgram;
	const std::string sNotice = "WARNING: Attribute count is 0: switching to none docinfo\n";
	// In the first case 'fox 1' is no number, so no row has an id, and indexing fails with status
	// 1. In the second, MAX over no rows yields a single row with a null id. An empty table can
	// cause that too, so it is only warned of and the status is 0.
	const struct
	{
		const char * m_sQuery;
		std::string m_sResult;
	} dCases[] = {
		{ "SELECT 'fox ' || n, n FROM generate_series ( 1, 1000 ) n",
			"[1] " + sNotice +
				"ERROR: index 'i': source 's': none of 1000 documents has an id, which the first column "
				"should be.\n" },
		{ "SELECT MAX ( n ), 'fox' FROM generate_series ( 1, 0 ) n",
			"[0] " + sNotice + "WARNING: source s: skipped 1 document(s) with zero/NULL ids\n" },
	};
	for ( const auto & tCase : dCases )
	{
		tProgram.Write ( "x.conf",
			"source s {\n" + Login () + "sql_query = " + tCase.m_sQuery + "\n}\nindex i {\nsource = s\npath = i\n}\n" );
		EXPECT_EQ ( tCase.m_sResult, tProgram.Index () );
	}
}

TEST_F ( PgsqlSource, ValuesOfOtherQueries )
{
	Sql ( "create table docs ( id int, title text ); insert into docs values ( 1, 'a' ), ( 2, 'b' ), ( 900, 'c' );"
		  "create table tags ( id int, tag bigint ); insert into tags values ( 1, 5 ), ( 1, -3 ), ( 900, 4 )" );
	// Without a range, m gets the values of all rows, and as an unsigned 32-bit number -3 becomes
	// 4294967296 - 3 = 4294967293. As bigint, r and w keep the sign. The range of w is its own, 1
	// to 9, so the tag of document 900 is missing there. These values do not come with the
	// documents, whose attributes are therefore empty.
	EXPECT_EQ ( "1 a@0.1$ m= r= w=\n2 b@0.1$ m= r= w=\n900 c@0.1$ m= r= w=\nkilled 8\nkilled 9\n"
				"m 1:5 1:4294967293 900:4\nr 1:5 1:-3 900:4\nw 1:5 1:-3\n",
		Read ( "sql_range_step = 500\nsql_query_range = SELECT 1, 900\n"
			   "sql_query = SELECT * FROM docs WHERE id>=$start AND id<=$end\n"
			   "sql_attr_multi = uint m from query; SELECT * FROM tags\n"
			   "sql_attr_multi = bigint r from ranged-main-query; SELECT * FROM tags WHERE id>=$start AND id<=$end\n"
			   "sql_attr_multi = bigint w from ranged-query; SELECT * FROM tags WHERE id>=$start AND id<=$end; SELECT "
			   "1, 9\n"
			   "sql_query_killlist = SELECT 8 UNION SELECT 9 ORDER BY 1\n" ) );
}

TEST_F ( PgsqlSource, SharesAnIndexWithSourcesThatHaveTheirValuesInRows )
{
	TestProgram_c tProgram;
	// Columns are id, title and values. The values stand in descending order to show that they are
	// sorted on the way.
	tProgram.Write ( "rows", "9\tb\t8 7\n" );
	const std::string sSources =
		"source q {\n" + Login () +
		"sql_query = SELECT 1, 'a' AS title\nsql_attr_multi = uint m from query; SELECT 1, 5\n}\n"
		"source r {\ntype = tsvpipe\ntsvpipe_command = cat rows\ntsvpipe_field = title\n"
		"tsvpipe_attr_multi = m\n}\n";
	// Whichever source comes first, the file has to be the same, with its documents in the order
	// of their ids.
	for ( const char * sOrder : { "source = q\nsource = r\n", "source = r\nsource = q\n" } )
	{
		tProgram.Write ( "x.conf", sSources + "index i {\npath = i\n" + sOrder + "}\n" );
		EXPECT_EQ ( "[0] ", tProgram.Index () );
		// Each entry is an id in two 32-bit words, the lower one first, then the number of values
		// and the values: document 1 has the single value 5, document 9 has 7 and 8.
		const uint32_t dExpected[] = { 1, 0, 1, 5, 9, 0, 2, 7, 8 };
		EXPECT_EQ ( std::string ( reinterpret_cast<const char *> ( dExpected ), sizeof ( dExpected ) ),
			tProgram.ReadText ( "i.vxm" ) )
			<< sOrder;
	}
}

TEST_F ( PgsqlSource, JoinedFields )
{
	// the rows of a document go on where the one before ended; those of unknown documents are skipped
	Sql ( "create table docs ( id int, ok bool, title text ); insert into docs values ( 1, true, 'zz' ), ( 700, false, "
		  "'y' );"
		  "create table tags ( id int, tag text, pos int );"
		  "insert into tags values ( 1, 't', 7 ), ( 1, '...', 8 ), ( 1, 'a b', 9 ), ( 5, 'q', 1 ), ( 700, 'c', 2 )" );
	// The second post-query fails on purpose. The documents are complete by then, so the results
	// below contain no error.
	const std::string sKeys = "sql_range_step = 500\nsql_query_range = SELECT 1, 700\n"
							  "sql_query = SELECT * FROM docs WHERE id>=$start AND id<=$end\nsql_attr_bool = ok\n"
							  "sql_query_post = UPDATE docs SET ok = ok\n"
							  "sql_query_post = SELECT 1/0\n";
	const std::string sDocuments = "1 zz@0.1$ ok=1\n700 y@0.1$ ok=0\n";
	const std::string sJoined = "joined 1:t@1.1 1:a@1.2 1:b@1.3 700:c@1.1\n";
	// The row '...' has no words and takes no position, so 'a b' continues behind t at 2 and 3.
	// Positions start again at 1 for document 700, and the row of id 5 has no document.
	EXPECT_EQ ( sDocuments + sJoined,
		Read ( sKeys + "sql_joined_field = tags from query; SELECT id, tag FROM tags ORDER BY id, pos\n" ) );
	EXPECT_EQ ( sDocuments + sJoined,
		Read ( sKeys + "sql_joined_field = tags from ranged-main-query;"
					   "SELECT id, tag FROM tags WHERE id>=$start AND id<=$end ORDER BY id, pos\n" ) );
	// With a payload the third column sets the position, and all words of a row share it: a and b
	// are both at 9. The second joined field becomes field 2. Its condition pos<8 and its range of
	// 1 to 600 leave only the row with t.
	EXPECT_EQ ( sDocuments + "joined 1:t@1.7 1:a@1.9 1:b@1.9 700:c@1.2 1:t@2.1\n",
		Read ( sKeys +
			   "sql_joined_field = tags from payload-query; SELECT id, tag, pos FROM tags ORDER BY id, pos\n"
			   "sql_joined_field = more from ranged-query; SELECT id, tag FROM tags WHERE pos<8 AND id>=$start AND "
			   "id<=$end ORDER BY id, pos; SELECT 1, 600\n" ) );
	// queries are changed by the rules of the index, so all texts must be
	EXPECT_EQ ( "1 z@0.1 z@0.2$ ok=1\n700 y@0.1$ ok=0\njoined 1:t@1.1 1:x@1.2 1:y@1.3 1:b@1.4 700:c@1.1\n",
		Read ( sKeys + "sql_joined_field = tags from query; SELECT id, tag FROM tags ORDER BY id, pos\n",
			"regexp_filter = zz => z z\nregexp_filter = a => x y" ) );
}

TEST_F ( PgsqlSource, LongJoinedFieldsTakeSeveralBatches )
{
	Sql (
		"create table docs ( id int, title text ); insert into docs select n, 'w' from generate_series ( 1, 1000 ) n" );
	// A thousand documents with a hundred words each give 100000 hits, and the last must be word
	// 100 of document 1000. Hits lost or repeated between batches would change the count.
	const std::string sRead = Read ( "sql_query = SELECT * FROM docs\nsql_joined_field = j from query;"
									 "SELECT id, repeat ( 'v ', 100 ) FROM docs ORDER BY id\n" );
	int iHits = 0;
	for ( size_t u = 0; ( u = sRead.find ( ":v@1.", u ) ) != std::string::npos; u++ )
		iHits++;
	EXPECT_EQ ( 100000, iHits );
	EXPECT_NE ( std::string::npos, sRead.find ( " 1000:v@1.100\n" ) );
}

TEST_F ( PgsqlSource, AfterTheIndexIsBuilt )
{
	TestFolder_c tFolder;
	Sql ( "create table seen ( id int ); create table docs ( id int, t text ); insert into docs values ( 3, 'a' ), ( "
		  "8, 'b' )" );
	// The macro is replaced by the bare number, so the server computes 8 + 1 in the second query.
	// In the hook it must be replaced before the shell runs, which would expand its own empty
	// variable.
	Read ( "sql_query = SELECT * FROM docs\nsql_query_post_index = INSERT INTO seen VALUES ( $maxid )\n"
		   "sql_query_post_index = INSERT INTO seen VALUES ( $maxid + 1 )\n"
		   "hook_connect = echo a; echo connected >> " +
		   tFolder.Folder () + "/log\nhook_post_index = echo b; echo max $maxid >> " + tFolder.Folder () + "/log\n" );
	EXPECT_EQ ( "8\n9\n", Sql ( "select id from seen order by id" ) );
	// The connect hook has left a single line, so it ran once, and what the hooks echo to their
	// own output did no harm.
	EXPECT_EQ ( "connected\nmax 8\n", tFolder.ReadText ( "log" ) );
}

TEST_F ( PgsqlSource, RowDump )
{
	// The title of the first row contains a quote, a tab and a backslash, which each get a
	// backslash in front in the dump. The null title of the second becomes an empty text.
	Sql ( "create table docs ( id int, title text, gid int ); insert into docs values ( 1, 'a''b' || chr ( 9 ) || 'c' "
		  "|| chr ( 92 ), 7 ), ( 2, "
		  "null, 8 )" );
	CVexConfigParser tParser;
	std::unique_ptr<CVexSource> pSource ( SpawnSource (
		*ParseSection ( tParser, Login () + "sql_query = SELECT * FROM docs\nsql_attr_uint = gid\n" ), "s" ) );
	TestFolder_c tFolder;
	FILE * pDump = fopen ( tFolder.Path ( "rows" ).cstr (), "w" );
	// The dump has to be set before reading starts. The file still belongs to the test, which
	// closes it afterwards so that everything is written before it is read back.
	pSource->SetDumpRows ( pDump );
	SourceReader_c ().Read ( *pSource );
	fclose ( pDump );
	const std::string sDump = tFolder.ReadText ( "rows" );
	// Whatever the dump holds before the first field line is left out of the comparison.
	EXPECT_EQ ( "# field 0: title\n# sql_attr_uint = gid # attr 0\n#\n\n"
				"DROP TABLE IF EXISTS rows_s;\nCREATE TABLE rows_s (\n  id VARCHAR(32) NOT NULL,\n"
				"  title VARCHAR(4096) NOT NULL,\n  gid VARCHAR(4096) NOT NULL,\n  KEY(id) );\n\n"
				"INSERT INTO rows_s VALUES ('1', 'a\\'b\\\tc\\\\', '7');\nINSERT INTO rows_s VALUES ('2', '', '8');\n",
		sDump.substr ( sDump.find ( "# field" ) ) );
}

TEST_F ( PgsqlSource, FieldsThatNameFiles )
{
	TestFolder_c tFolder;
	tFolder.Write ( "text", "from <b>a</b> file" );
	Sql ( "create table docs ( id int, path text ); insert into docs values ( 1, '" + tFolder.Folder () +
		  "/text' ), ( 2, '/nowhere' ), ( 3, null ), ( 4, '" + tFolder.Folder () + "/text' ), ( 5, '" +
		  tFolder.Folder () + "' ), ( 6, '" + tFolder.Folder () + "/pipe' )" );
	// Opening a named pipe for reading waits for a writer, so a source that took it for an
	// ordinary file would hang here.
	ASSERT_EQ ( 0, tFolder.Shell ( "mkfifo pipe" ) ); // which nobody writes to
	// Documents 2, 5 and 6 name a missing file, a folder and a pipe, and all three count as
	// errors. They stay without words, are skipped, or end the reading at the first of them. A
	// null names no file and is no error, so document 3 stays even when others are skipped.
	const struct
	{
		EVexFileFieldError m_eOnError;
		const char * m_sResult;
	} dCases[] = {
		{ VEX_FILE_FIELD_IGNORE,
			"1 from@0.1 b@0.2 a@0.3 b@0.4 file@0.5$\n2\n3\n4 from@0.1 b@0.2 a@0.3 b@0.4 file@0.5$\n5\n6\n" },
		{ VEX_FILE_FIELD_SKIP_DOCUMENT,
			"1 from@0.1 b@0.2 a@0.3 b@0.4 file@0.5$\n3\n4 from@0.1 b@0.2 a@0.3 b@0.4 file@0.5$\n" },
		{ VEX_FILE_FIELD_FAIL_INDEX, "1 from@0.1 b@0.2 a@0.3 b@0.4 file@0.5$\n"
									 "error: error reading file field data (docid=2, filename=/nowhere)\n" },
	};
	for ( const auto & tCase : dCases )
	{
		g_tSourceLimits.m_eOnFileFieldError = tCase.m_eOnError;
		EXPECT_EQ ( tCase.m_sResult, Read ( "sql_query = SELECT * FROM docs ORDER BY id\nsql_file_field = PATH\n" ) );
	}
	g_tSourceLimits.m_eOnFileFieldError = VEX_FILE_FIELD_IGNORE;

	// else the names of the files would be searched, and nobody would hear of it
	testing::internal::CaptureStdout ();
	// The misspelt name stands first, so the output also shows that the correct one behind it
	// causes no warning.
	Read ( "sql_query = SELECT id, path FROM docs WHERE id = 3\nsql_file_field = paht\nsql_file_field = path\n" );
	EXPECT_EQ ( "WARNING: file field 'paht' not found - IGNORING\n", testing::internal::GetCapturedStdout () );
}
