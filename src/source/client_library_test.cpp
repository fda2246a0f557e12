// A client library that is missing on a machine fails its own sources and nothing else.

#include "indexer/test_program.h"

#include <gtest/gtest.h>

// Builds four indexes in one run with three client libraries hidden. The three that need them must
// fail with their own messages, and the fourth must still be built.
TEST ( ClientLibrary, MissingLibrariesFailTheirSourcesOnly )
{
	TestProgram_c tProgram;
	// Preloaded, this dlopen() takes the place of the real one. It returns null for names that
	// contain libpq, libodbc or libexpat and passes the others on through RTLD_NEXT.
	ASSERT_TRUE ( tProgram.Compile ( "hide.so", R"(
		#define _GNU_SOURCE
		#include <dlfcn.h>
		#include <string.h>
		void * dlopen ( const char * sName, int iFlags )
		{
			void * ( *fnReal ) ( const char *, int ) = (void * ( * ) ( const char *, int ))dlsym ( RTLD_NEXT, "dlopen" );
			const int bHidden = sName && ( strstr ( sName, "libpq" ) || strstr ( sName, "libodbc" ) || strstr ( sName, "libexpat" ) );
			return bHidden ? 0 : fnReal ( sName, iFlags );
		}
	)" ) );

	tProgram.Write ( "rows", "1\ta\n" );
	std::string sConfig;
	// The type also names the source, the index and its path, so "tsvpipe" ends up in files called
	// tsvpipe.
	const auto fnAddIndex = [&] ( const std::string & sType, const std::string & sKeys )
	{
		sConfig += "source " + sType + "\n{\ntype = " + sType + "\n" + sKeys + "}\nindex " + sType +
				   "\n{\nsource = " + sType + "\npath = " + sType + "\n}\n";
	};
	const std::string sLogin = "sql_host = h\nsql_user = u\nsql_pass = secret\nsql_db = d\nsql_query = SELECT 1\n";
	fnAddIndex ( "pgsql", sLogin );
	fnAddIndex ( "odbc", sLogin );
	fnAddIndex ( "xmlpipe2", "xmlpipe_command = true\nxmlpipe_field = f\n" );
	fnAddIndex ( "tsvpipe", "tsvpipe_command = cat rows\ntsvpipe_field = f\n" );
	tProgram.Write ( "x.conf", sConfig );

	// sanitizers want to be loaded first
	const ProgramRun_t tRun = tProgram.Run (
		"--config x.conf --quiet --print-queries --all", "ASAN_OPTIONS=verify_asan_link_order=0 LD_PRELOAD=./hide.so" );
	// Indexes that fail leave the exit status at 0 here, so the failures show in the output alone.
	EXPECT_EQ ( 0, tRun.m_iStatus );
	// The password must appear as ***. The last warning belongs to tsvpipe, which declares a field
	// but no attributes.
	EXPECT_EQ ( "SQL-CONNECT: FAIL (NO POSGRES CLIENT LIB, tried libpq.so.5)\n"
				"ERROR: index 'pgsql': sql_connect: PgSQL source wasn't initialized. Wrong name in dlopen? "
				"(DSN=pgsql://u:***@h:5432/d).\n"
				"SQL-CONNECT: FAIL (NO ODBC CLIENT LIB, tried libodbc.so.2)\n"
				"ERROR: index 'odbc': sql_connect:  (DSN=odbc://u:***@h:0/d).\n"
				"ERROR: index 'xmlpipe2': xmlpipe: failed to load libexpat library (tried libexpat.so.1).\n"
				"WARNING: Attribute count is 0: switching to none docinfo\n",
		tRun.m_sOut );
	EXPECT_TRUE ( std::filesystem::exists ( tProgram.Folder () + "/tsvpipe.vxi" ) );
}
