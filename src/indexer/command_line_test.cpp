// What the program answers to wrong arguments and configurations, and to questions about itself.

#include "indexer/test_program.h"

#include <gtest/gtest.h>
#include <sstream>

TEST ( Indexer, KnowsEveryOptionThatItsHelpNames )
{
	TestProgram_c tProgram;
	// Every value that the help asks for is replaced by "1" below, and --config ends the program
	// if its file cannot be read.
	tProgram.Write ( "1", "" ); // where an option wants a file
	const ProgramRun_t tHelp = tProgram.Run ( "--quiet -h" );
	EXPECT_EQ ( 0, tHelp.m_iStatus );
	const size_t uUsage = tHelp.m_sOut.find ( "\nUsage: indexer [OPTIONS]" );
	ASSERT_NE ( std::string::npos, uUsage );

	int iOptions = 0;
	std::istringstream tLines ( tHelp.m_sOut.substr ( uUsage ) );
	for ( std::string sLine; std::getline ( tLines, sLine ); )
	{
		if ( !sLine.starts_with ( "-" ) )
			continue;
		// Takes the first spelling of an option, up to a comma or blank.
		std::string sArgs = sLine.substr ( 0, sLine.find_first_of ( ", \t" ) );
		for ( char cChar : sLine )
			if ( cChar == '<' )
				sArgs += " 1";
		iOptions++;
		// The merge comes first because --merge-dst-range is unknown without it. Other errors are
		// fine here, as long as the option is recognized.
		const ProgramRun_t tRun = tProgram.Run ( "--quiet --merge i j " + sArgs );
		EXPECT_EQ ( std::string::npos, tRun.m_sOut.find ( "unknown option" ) ) << sArgs;
	}
	// A new option in the help changes this number. It also proves that the loop has found the
	// lines at all.
	EXPECT_EQ ( 18, iOptions );

	// No arguments give the same text as -h, but count as an error.
	const ProgramRun_t tNothing = tProgram.Run ( "" );
	EXPECT_EQ ( 1, tNothing.m_iStatus );
	EXPECT_EQ ( tHelp.m_sOut, tNothing.m_sOut );
	// Switches ignore case, so -V works like -v, and it stops the parsing before --unknown is
	// reached.
	const ProgramRun_t tVersion = tProgram.Run ( "-V i --unknown" );
	EXPECT_EQ ( 0, tVersion.m_iStatus );
	// The help must begin with exactly what the version switch prints.
	EXPECT_EQ ( 0u, tHelp.m_sOut.find ( tVersion.m_sOut ) );
}

TEST ( Indexer, RefusesWrongArguments )
{
	TestProgram_c tProgram;
	tProgram.Configure ( "tsvpipe_field = f", "", "index j { path = j\n}" );
	// The message names the option and not the bad value: for the bound "2x" it is
	// --merge-dst-range.
	const auto fnNear = [] ( const char * sArg )
	{ return std::string ( "ERROR: malformed or unknown option near '" ) + sArg + "'.\n"; };
	// The first range fails because it stands before --merge, the second because of the bound
	// "2x". In a merge the first index is the destination and the second the source, as the two
	// messages about k show.
	const std::pair<const char *, std::string> dCases[] = {
		{ "--unknown i", fnNear ( "--unknown" ) },
		{ "--merge-dst-range a 1 2 --merge i j", fnNear ( "--merge-dst-range" ) },
		{ "--merge i j --merge-dst-range a 1 2x", fnNear ( "--merge-dst-range" ) },
		{ "--config x.conf --merge i k", "FATAL: no merge source index 'k'\n" },
		{ "--config x.conf --merge k i", "FATAL: no merge destination index 'k'\n" },
		{ "--config x.conf --merge i j x", "FATAL: there must be 2 indexes to merge specified\n" },
		// a level is one only when something follows it
		{ "--config x.conf --verbose debug", "WARNING: no such index 'debug', skipping.\n" },
		{ "--config x.conf --dump-rows no/such i", "FATAL: failed to open no/such: No such file or directory\n" },
	};
	for ( const auto & [sArgs, sMessage] : dCases )
	{
		const ProgramRun_t tRun = tProgram.Run ( std::string ( "--quiet " ) + sArgs );
		EXPECT_EQ ( 1, tRun.m_iStatus ) << sArgs;
		// The output is compared whole, so a further message would fail the case too.
		EXPECT_EQ ( sMessage, tRun.m_sOut ) << sArgs;
	}
}

TEST ( Indexer, RefusesWrongConfigurations )
{
	TestProgram_c tProgram;
	const std::string sSource = "source s { type = tsvpipe\ntsvpipe_command = true\ntsvpipe_field = f\n}\n";
	const std::string sIndex = "index i { source = s\npath = i\n}\n";
	const std::string sIndexError = "ERROR: index 'i': ";
	// Follows the error of the source itself: one source that cannot be set up is enough to refuse
	// the index.
	const std::string sSkipped = sIndexError + "failed to configure some of the sources, will not index.\n";
	// Pairs of a configuration and the whole expected output. Where the output is empty, only the
	// exit status 1 is checked.
	const std::pair<std::string, std::string> dCases[] = {
		{ "", "FATAL: no indexes found in config file 'x.conf'\n" },
		{ sIndex, "FATAL: no indexes found in config file 'x.conf'\n" },
		{ sSource + "index i { pathh = x\n}", "ERROR: unknown key name 'pathh' in x.conf line 5 col 16.\n"
											  "FATAL: failed to parse config file 'x.conf'\n" },
		{ sSource + sIndex + "index j : i { }", "FATAL: duplicate paths: index 'j' has the same path as 'i'.\n\n" },
		{ sSource + sIndex + "indexer { on_file_field_error = x\n}",
			"FATAL: unknown on_field_field_error value (must be one of ignore_field, skip_document, fail_index)\n" },
		{ sSource + sIndex + "common { on_json_attr_error = x\n}",
			"FATAL: unknown on_json_attr_error value (must be one of ignore_attr, fail_index)\n" },
		{ sSource + "index i { type = distributed", "" },
		{ sSource + "index i { type = x\n}", sIndexError + "unknown type 'x'; fix your config file.\n" },
		{ sSource + "index i { source = s\n}", sIndexError + "key 'path' not found.\n" },
		{ sSource + "index i { path = i\n}", sIndexError + "no valid sources configured; skipping.\n" },
		{ sSource + "index i { path = i\nsource = t\n}",
			sIndexError + "source 't' not found.\n" + sIndexError + "no valid sources configured; skipping.\n" },
		{ sSource + "index i { source = s\npath = i\nindex_zones = h1\n}",
			"FATAL: index 'i': index_zones requires html_strip=1\n" },
		{ sSource + "index i { source = s\npath = i\nbigram_index = x\n}",
			"FATAL: index 'i': unknown bigram_index=x (must be all, first_freq, or both_freq)\n" },
		{ sSource + "index i { source = s\npath = i\ncharset_table = a..\n}", "" },
		{ "source s { }\n" + sIndex, "ERROR: source 's': type not found; skipping.\n" + sSkipped },
		{ "source s { type = mysql\n}\n" + sIndex, "ERROR: source 's': unknown type 'mysql'; skipping.\n" + sSkipped },
		{ "source s { type = tsvpipe\n}\n" + sIndex,
			"ERROR: key 'tsvpipe_command' not found in source 's'\n" + sSkipped },
		{ "source s { type = pgsql\nsql_host = h\nsql_user = u\nsql_db = d\n}\n" + sIndex,
			"ERROR: key 'sql_pass' not found in source 's'\n" + sSkipped },
		{ "source s { type = pgsql\nodbc_dsn = x\nsql_query = q\nsql_attr_uint = gid\nsql_attr_bigint = GID\n}\n" +
				sIndex,
			"ERROR: duplicate attribute name: gid\n" + sSkipped },
		{ "source s { type = pgsql\nodbc_dsn = x\nsql_query = q\nunpack_zlib = x\n}\n" + sIndex,
			"ERROR: source 's': unpack is not supported, rebuild with zlib\n" + sSkipped },
	};
	// Each case replaces the whole configuration file, so none depends on the one before.
	for ( const auto & [sConfig, sMessage] : dCases )
	{
		tProgram.Write ( "x.conf", sConfig );
		const std::string sResult = tProgram.Index ();
		if ( sMessage.empty () )
			EXPECT_EQ ( 0u, sResult.find ( "[1] " ) ) << sConfig;
		else
			EXPECT_EQ ( "[1] " + sMessage, sResult ) << sConfig;
	}
}

TEST ( Indexer, FindsIndexesByPattern )
{
	TestProgram_c tProgram;
	// A configuration without any source is refused before the indexes are looked at, so there is
	// an empty one.
	std::string sConfig = "source s { }\n";
	// Indexes of this type are not built, so the program names each one that it selects in a
	// message about skipping it. That shows the result of the matching without building anything.
	for ( const char * sName : { "idx_", "idx_a", "idx_ab", "xabcdefghi", "yxabcdefghi" } )
		sConfig += std::string ( "index " ) + sName + " { type = distributed\n}\n";
	tProgram.Write ( "x.conf", sConfig );
	// "%" stands for no character or one, "?" for exactly one and "*" for any number, also none,
	// while "_" is an ordinary character. So 'idx_%' finds idx_ and idx_a but not idx_ab. A
	// pattern must cover the whole name, which leaves out yxabcdefghi. Names given in full come
	// before those found by patterns, and an index selected both ways is listed twice.
	const std::pair<const char *, std::string> dCases[] = { { "'idx_%'", "idx_ idx_a" },
		{ "'idx_?' idx_a", "idx_a idx_a" }, { "'x*a*b*c*d*e*f*g*h*i'", "xabcdefghi" }, { "'*ab' idx_", "idx_ idx_ab" },
		{ "--all", "idx_ idx_a idx_ab xabcdefghi yxabcdefghi" },
		{ "--all --quiet", "idx_ idx_a idx_ab xabcdefghi yxabcdefghi" } };
	for ( const auto & [sArgs, sNames] : dCases )
	{
		const ProgramRun_t tRun = tProgram.Run ( std::string ( "--config x.conf " ) + sArgs );
		// The status is 1 because no index was built.
		EXPECT_EQ ( 1, tRun.m_iStatus );
		std::string sFound;
		const std::string sSkipping = "skipping non-plain index '";
		// Collects the names from the messages in their order: u moves behind the opening quote,
		// and the name reaches up to the closing one. The next search starts from there.
		for ( size_t u = 0; ( u = tRun.m_sOut.find ( sSkipping, u ) ) != std::string::npos; )
		{
			u += sSkipping.size ();
			sFound += ( sFound.empty () ? "" : " " ) + tRun.m_sOut.substr ( u, tRun.m_sOut.find ( '\'', u ) - u );
		}
		EXPECT_EQ ( sNames, sFound ) << sArgs;
	}
}
