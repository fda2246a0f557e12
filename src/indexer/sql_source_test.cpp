// Against a real PostgreSQL server, whose address is in the PG* variables, and SQLite through ODBC.

#include "indexer/sql_source.h"

#include "base/test_folder.h"
#include "indexer/read_source.h"
#include "indexer/spawn_source.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <unistd.h>

namespace
{
// Error messages are mixed into the output, so an empty result means that the command had nothing
// to complain about. The redirection covers only the last command of a list.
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
	const std::string m_sDatabase = "test" + std::to_string ( getpid () );

	void SetUp () override
	{
		if ( !getenv ( "PGHOST" ) )
			GTEST_SKIP () << "no PostgreSQL server";
		ASSERT_EQ ( "", Shell ( "createdb " + m_sDatabase ) );
	}
	// GoogleTest calls this even when SetUp() skipped the test, so the variable is checked again.
	void TearDown () override
	{
		if ( getenv ( "PGHOST" ) )
			EXPECT_EQ ( "", Shell ( "dropdb " + m_sDatabase ) );
	}

	// The statements stand in double quotes for the shell: single quotes pass through, but a
	// double quote, a dollar sign or a backtick would be interpreted.
	std::string Sql ( const std::string & sStatements ) const
	{
		return Shell ( "psql -q -A -t -d " + m_sDatabase + " -c \"" + sStatements + "\"" );
	}
	// Needs all four PG* variables, though SetUp() checks only the host.
	std::string Login () const
	{
		return std::string ( "type = pgsql\nsql_host = " ) + getenv ( "PGHOST" ) +
			   "\nsql_port = " + getenv ( "PGPORT" ) + "\nsql_user = " + getenv ( "PGUSER" ) +
			   "\nsql_pass = " + getenv ( "PGPASSWORD" ) + "\nsql_db = " + m_sDatabase + "\n";
	}
	std::string Read ( const std::string & sKeys ) const
	{
		CVexConfigParser tParser;
		std::unique_ptr<CVexSource> pSource ( SpawnSource ( ParseSection ( tParser, Login () + sKeys ), "s" ) );
		SourceReader_c tReader;
		return pSource ? tReader.Read ( *pSource ) : "not created";
	}
};
} // namespace

TEST_F ( PgsqlSource, DocumentsWithAttributes )
{
	Sql (
		"create table docs ( id bigint, title text, ok bool, price float, gid int, big bigint, tags text, note text );"
		"insert into docs values ( 1, 'Hello world', true, 1.5, 9, -5, '3,1', 'n' ),"
		"( 2, null, false, null, null, null, null, null ), ( 0, 'x', false, 0, 0, 0, '', '' )" );
	// The attribute gid has 3 bits, so 9 (binary 1001) becomes 1. Nulls turn into 0 or empty text,
	// PRICE finds the column in spite of its case, and the attribute without a column is left out.
	// The row with id 0 is sorted last and gives no document.
	EXPECT_EQ ( "1 hello@0.1 world@0.2$ n@1.1$ ok=1 price=1.500000 gid=1 big=-5 tags=3,1 note='n'\n"
				"2 ok=0 price=0.000000 gid=0 big=0 tags= note=''\n",
		Read ( "sql_query = SELECT * FROM docs ORDER BY id=0, id\nsql_attr_uint = gid:3\nsql_attr_bool = ok\n"
			   "sql_attr_float = PRICE\nsql_attr_bigint = big\nsql_field_string = note\nsql_attr_uint = missing\n"
			   "sql_attr_multi = uint tags from field\n" ) );
}
