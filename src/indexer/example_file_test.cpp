#include "indexer/test_program.h"

#include <gtest/gtest.h>

#include <regex>

TEST ( ExampleFile, IsSearchedByTheExampleProgram )
{
	const TestProgram_c tProgram;
	BuildExample ( tProgram, "indexer.conf" );
	if ( IsSkipped () )
		return;
	const struct
	{
		const char * sQuery;
		const char * sPrinted;
	} dCases[] = {
		{ "hunting mice", "2 found\n     8  Tawny owl\n     9  Barn owl\n" },
		{ "penguin", "0 found\n" },
		{ "owl (", "query: syntax error, unexpected $end near ''\n" },
	};
	for ( const auto & tCase : dCases )
	{
		tProgram.Shell ( std::string ( VEX_BINARY_DIR "/search build/demo/birds '" ) + tCase.sQuery + "' >out 2>&1" );
		EXPECT_EQ ( tCase.sPrinted, tProgram.ReadText ( "out" ) ) << tCase.sQuery;
	}
}

/// A program with windows takes that of its user, who may write 0,5.
TEST ( ExampleFile, IsSearchedAlikeInEveryLocale )
{
#ifdef VEX_SANITIZED
	GTEST_SKIP () << "sanitizers want to be the first library";
#endif
	const TestProgram_c tProgram;
	BuildExample ( tProgram, "indexer.conf" );
	if ( IsSkipped () )
		return;
	if ( tProgram.Shell ( "localedef -i de_DE -f UTF-8 ./de_DE.UTF-8 2>/dev/null" ) )
		GTEST_SKIP () << "no sources of locales";
	ASSERT_TRUE ( tProgram.Compile ( "locale.so", "#include <locale.h>\n#include <stdlib.h>\n"
												  "__attribute__((constructor)) void Start(void)\n"
												  "{ if (!setlocale(LC_ALL, \"\")) abort(); }\n" ) );
	const std::string sSearch = "LOCPATH=$PWD LC_ALL=de_DE.UTF-8 LD_PRELOAD=$PWD/locale.so " VEX_BINARY_DIR
								"/search build/demo/birds '\"tawny hunts swan\"/0.6' select='wingspan*0.5' "
								"where='wingspan>0.5' rank='0.5+bm25' >out 2>&1";
	tProgram.Shell ( sSearch );
	EXPECT_EQ ( "1 found\n     8  49.5\n", tProgram.ReadText ( "out" ) );
}

TEST ( ExampleFile, IsSearchedWithLemmatizersFromAnyFolder )
{
	const TestProgram_c tProgram;
	BuildExample ( tProgram, "indexer.conf" );
	if ( IsSkipped () )
		return;
	ASSERT_EQ ( 0, tProgram.Shell ( VEX_BINARY_DIR "/make_pak en " VEX_SOURCE_DIR
												   "/src/text/morphology/testdata/lexicon-en.txt en.pak >log" ) );
	tProgram.Write ( "s.tsv", "7\tcats\n" );
	tProgram.Configure ( "tsvpipe_field = text", "morphology = lemmatize_en",
		"common {\nlemmatizer_base = " + tProgram.Folder () + "\n}" );
	ASSERT_EQ ( 0, tProgram.Run ( "--quiet --config x.conf i" ).m_iStatus );
	tProgram.Shell ( VEX_BINARY_DIR "/search i cat lemmas=. >out 2>&1" );
	EXPECT_EQ ( "1 found\n     7\n", tProgram.ReadText ( "out" ) );
}

TEST ( ExampleFile, TellsThatAFileOfWordsHasChanged )
{
	const TestProgram_c tProgram;
	tProgram.Write ( "s.tsv", "7\tcats\n" );
	tProgram.Write ( "forms", "cats > felines\n" );
	tProgram.Configure ( "tsvpipe_field = text", "wordforms = forms\nembedded_limit = 0" );
	ASSERT_EQ ( 0, tProgram.Run ( "--quiet --config x.conf i" ).m_iStatus );
	for ( const std::string sEdit : { "touch -d '1 hour ago' forms", "echo 'a > b' >>forms" } )
	{
		tProgram.Shell ( sEdit + "; " VEX_BINARY_DIR "/search i cats >out 2>&1" );
		EXPECT_EQ ( ( sEdit[0] == 't' ? "" : "warning: 'forms' differs from the original\n" ) +
						std::string ( "1 found\n     7\n" ),
			tProgram.ReadText ( "out" ) );
	}
}

/// Every kind of source that the example file shows delivers the same birds.
TEST ( ExampleFile, GivesTheSameWordsFromEverySource )
{
	if ( !getenv ( "PGHOST" ) )
		GTEST_SKIP () << "run through ./check, which starts a PostgreSQL server";
	// a database driver forgets some of its memory, and is unloaded before anybody could tell whose it was
	setenv ( "ASAN_OPTIONS", "detect_leaks=0", 1 );
	const TestProgram_c tProgram;
	const std::string sDatabase = "birds" + std::to_string ( getpid () );
	ASSERT_EQ ( 0, tProgram.Shell ( "cp -r " VEX_SOURCE_DIR "/examples . && mkdir -p build/demo && createdb " +
									sDatabase + " && psql -q " + sDatabase + " -f examples/birds.sql" ) );
	const std::string sHost = getenv ( "PGHOST" ), sPort = getenv ( "PGPORT" ), sUser = getenv ( "PGUSER" ),
					  sPassword = getenv ( "PGPASSWORD" );
	std::string sConfig = tProgram.ReadText ( "examples/indexer.conf" );
	const struct
	{
		const char * sPattern;
		std::string sAddress;
	} dAddresses[] = {
		{ "sql_host +=.*", "sql_host = " + sHost + "\nsql_port = " + sPort },
		{ "sql_user +=.*", "sql_user = " + sUser },
		{ "sql_pass +=.*", "sql_pass = " + sPassword },
		{ "sql_db +=.*", "sql_db = " + sDatabase },
		{ "Server=.*",
			"Server=" + sHost + ";Port=" + sPort + ";Database=" + sDatabase + ";Uid=" + sUser + ";Pwd=" + sPassword },
	};
	for ( const auto & tAddress : dAddresses )
		sConfig = std::regex_replace ( sConfig, std::regex ( tAddress.sPattern ), tAddress.sAddress );
	tProgram.Write ( "x.conf", sConfig );

	EXPECT_EQ ( "[0] ", tProgram.Index ( "--all" ) );
	std::string sWords;
	for ( const char * sIndex : { "birds", "birds_pgsql", "birds_odbc", "birds_csv", "birds_xml", "birds_changed" } )
	{
		EXPECT_TRUE (
			std::filesystem::exists ( tProgram.Path ( std::string ( "build/demo/" ) + sIndex + ".vex" ).cstr () ) );
		EXPECT_EQ ( "[0] ", tProgram.Index ( std::string ( "--buildstops words 1000 --buildfreqs " ) + sIndex ) );
		if ( sWords.empty () )
			sWords = tProgram.ReadText ( "words" );
		EXPECT_EQ ( sWords, tProgram.ReadText ( "words" ) ) << sIndex;
	}
	EXPECT_NE ( std::string::npos, sWords.find ( "swallow" ) );
	// the way of a night
	EXPECT_EQ ( "[0] ", tProgram.Index ( "--merge birds_pgsql birds_changed" ) );

	// a bird that changes during the build is not hidden in the large index before the small one has it
	ASSERT_EQ ( 0, tProgram.Shell ( "psql -q " + sDatabase +
									" -c 'CREATE EXTENSION dblink' -c \"UPDATE birds SET changed = '2001-01-01'\"" ) );
	const std::string sSection = "source birds_changed : birds_pgsql\n{\n";
	ASSERT_NE ( std::string::npos, sConfig.find ( sSection ) );
	sConfig.insert ( sConfig.find ( sSection ) + sSection.size (),
		"sql_query_post = SELECT dblink_exec ( 'host=" + sHost + " port=" + sPort + " user=" + sUser + " password=" +
			sPassword + " dbname=" + sDatabase + "', 'UPDATE birds SET changed = now() WHERE id = 8' )\n" );
	tProgram.Write ( "x.conf", sConfig );
	EXPECT_EQ ( "[0] ", tProgram.Index ( "birds_changed" ) );
	EXPECT_EQ ( "", tProgram.ReadText ( "build/demo/birds_changed.vxk" ) );
	tProgram.Shell ( "dropdb " + sDatabase );
}
